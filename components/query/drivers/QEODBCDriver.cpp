#include "messages/query.h"
#include "platform/com/SafeArray.h"
#include "query/drivers/QEDrivers.h"
#include "query/drivers/QELogonPage.h"
#include "query/drivers/QEODBC.h"

#include <fstream>

static constexpr SQLULEN logonSeconds = 30;

// --- Failures

static plat::HResult codeOf(std::u16string_view state, std::u16string_view text)
{
    static constexpr struct {
        std::u16string_view state; // or the class that it begins with
        plat::HResult code;
    } codes[] = {
        {u"28", qe::logonRefused},
        {u"08", qe::sourceNotReached},
        {u"IM", qe::cannotOpen},
        {u"HY008", qe::cancelled},
        {u"57014", qe::cancelled}, // this and the next one are what PostgreSQL says
        {u"42703", qe::columnMissing},
        {u"42S22", qe::columnMissing},
        {u"HY001", plat::E_OUTOFMEMORY},
        {u"HY013", plat::E_OUTOFMEMORY},
    };
    auto row = std::ranges::find_if(codes, [state](auto& each) { return state.starts_with(each.state); });
    if (row == std::end(codes))
        return qe::databaseError;
    // Some drivers report a refused logon as a server that they can't reach.
    if (row->code == qe::sourceNotReached && KTString(text).findIgnoringCase(u"authentication") != KTString::notFound)
        return qe::logonRefused;
    return row->code;
}

QECode QEODBCFail(SQLSMALLINT kind, SQLHANDLE handle)
{
    std::vector<QEErrorRecord> records;
    for (SQLSMALLINT number = 1;; ++number) {
        char16_t state[6] = u"";
        char16_t text[SQL_MAX_MESSAGE_LENGTH] = u"";
        SQLINTEGER vendorCode = 0;
        if (!SQL_SUCCEEDED(SQLGetDiagRecW(
                kind, handle, number, QEToODBC(state), &vendorCode, QEToODBC(text), std::size(text), nullptr)))
            break;
        records.push_back({codeOf(state, text), text, vendorCode});
    }
    return records.empty() ? QEFail(qe::databaseError) : QEFail(std::move(records));
}

// --- Connection texts

QEODBCConnection::~QEODBCConnection()
{
    if (m_isOpen && m_handle)
        SQLDisconnect(m_handle.get());
}

QECode QEODBCConnection::open(std::u16string_view connectionText)
{
    if (!m_handle)
        return QEFail(plat::E_OUTOFMEMORY);
    SQLSetConnectAttrW(m_handle.get(), SQL_ATTR_LOGIN_TIMEOUT, reinterpret_cast<SQLPOINTER>(logonSeconds), 0);
    SQLRETURN result = SQLDriverConnectW(m_handle.get(), nullptr, QEToODBC(connectionText.data()),
        static_cast<SQLSMALLINT>(connectionText.size()), nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
    if (!SQL_SUCCEEDED(result))
        return QEODBCFail(SQL_HANDLE_DBC, m_handle.get());
    m_isOpen = true;
    return {};
}

// Lists the driver manager's drivers or data sources, each with its attributes or its driver.
using KnownNames = std::vector<std::pair<KTString, KTString>>;
static KnownNames listKnown(SQLHENV environment, decltype(&SQLDriversW) list)
{
    KnownNames names;
    char16_t name[256];
    char16_t more[4096];
    SQLUSMALLINT direction = SQL_FETCH_FIRST;
    while (SQL_SUCCEEDED(list(
        environment, direction, QEToODBC(name), std::size(name), nullptr, QEToODBC(more), std::size(more), nullptr))) {
        names.emplace_back(name, more);
        direction = SQL_FETCH_NEXT;
    }
    return names;
}

static bool contains(const KnownNames& names, std::u16string_view name)
{
    return std::ranges::any_of(names, [name](const auto& known) { return known.first.equalsNoCase(name); });
}

// A connection text in the making. The first value for a keyword holds.
class ConnectionText {
public:
    void add(std::u16string_view keyword, std::u16string_view value)
    {
        if (value.empty() || keyword.find_first_of(u";={}") != keyword.npos || has(keyword))
            return;
        KTString text = value;
        // Some drivers take quotes for a part of the value, so they are written only where needed.
        if (value.find_first_of(u";{}") != value.npos || value.front() == u' ' || value.back() == u' ') {
            text.replace(u"}", u"}}");
            text = KTString(u"{") + text + u"}";
        }
        m_parts.emplace_back(keyword, std::move(text));
    }

    bool has(std::u16string_view keyword) const { return contains(m_parts, keyword); }

    KTString get() const
    {
        KTString text;
        for (const auto& [keyword, value] : m_parts)
            text += keyword + u"=" + value + u";";
        return text;
    }

private:
    KnownNames m_parts;
};

// The keywords of a file data source. The driver manager isn't given the file itself: it would load whatever library
// the file names.
static QECode readFileSource(const KTString& path, std::vector<std::pair<KTString, KTString>>& options)
{
    std::ifstream file(path.toUtf8());
    if (!file)
        return QEFail(qe::sourceNotReached, path);
    for (std::string line; std::getline(file, line);) {
        std::size_t sign = line.find('=');
        if (sign == line.npos || line.starts_with(';'))
            continue;
        if (line.ends_with('\r'))
            line.pop_back();
        KTString keyword = KTString::fromUtf8(line.substr(0, sign));
        KTString value = KTString::fromUtf8(line.substr(sign + 1));
        keyword.trim();
        value.trim();
        options.emplace_back(std::move(keyword), std::move(value));
    }
    return {};
}

static QEResult<KTString> writeConnectionText(SQLHENV environment, const QELogon& logon)
{
    std::vector<std::pair<KTString, KTString>> options = logon.options;
    KTString serverKeyword = logon.serverKeyword;
    KTString server = logon.server;
    if (serverKeyword.equalsNoCase(u"FILEDSN")) {
        TRY(readFileSource(server, options));
        server.clear();
    }
    const KTString* driver = nullptr;
    for (const auto& [keyword, value] : options) {
        if (!driver && keyword.equalsNoCase(u"DRIVER"))
            driver = &value;
    }
    // Only drivers that are installed: the driver manager would load any library whose path it gets.
    if (driver && !contains(listKnown(environment, SQLDriversW), *driver))
        return QEFail(qe::cannotOpen, *driver);
    if (serverKeyword.isEmpty())
        serverKeyword = driver ? u"SERVER" : u"DSN";

    ConnectionText text;
    text.add(serverKeyword, server);
    text.add(logon.databaseKeyword.isEmpty() ? KTString(u"DATABASE") : logon.databaseKeyword, logon.database);
    text.add(u"UID", logon.user);
    text.add(u"PWD", logon.password);
    text.add(u"Debug", u"0"); // These two would have PostgreSQL's driver write down what it is told.
    text.add(u"CommLog", u"0");
    for (const auto& [keyword, value] : options) {
        if (!keyword.equalsNoCase(u"SAVEFILE") && !keyword.equalsNoCase(u"FILEDSN")) // which write and read files
            text.add(keyword, value);
    }
    // How the driver of PostgreSQL gives every type as what it is, texts of any length, and keeps a transaction alive
    // when one of its statements fails. Other drivers pass over words that they don't know.
    text.add(u"BoolsAsChar", u"0");
    text.add(u"TextAsLongVarchar", u"0");
    text.add(u"MaxVarcharSize", u"65534");
    text.add(u"Protocol", u"7.4-2");
    return text.get();
}

// --- The driver

namespace {

class ODBCDriver final : public QEDriver {
public:
    ODBCDriver()
        : m_environment(nullptr)
    {
        if (m_environment) {
            auto* version = reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3);
            SQLSetEnvAttr(m_environment.get(), SQL_ATTR_ODBC_VERSION, version, 0);
        }
    }

private:
    std::u16string_view getName() const override { return u"vxdb_odbc.dll"; }
    std::u16string_view getServerType() const override { return u"ODBC"; }

    void describeLogon(QEPropertyBag& properties) const override
    {
        QELogonPage page(properties);
        std::vector<plat::Variant> sources;
        for (const auto& source : listKnown(m_environment.get(), SQLDataSourcesW))
            sources.emplace_back(source.first.view());
        QEProperty& source = page.add(u"DSN", codes::logonDataSource, QEControl::choiceOrText);
        source.getChildren().set(u"PropInfo_ListValues", plat::SafeArray(std::move(sources))).setType(QEType::string);
        page.add(u"Database", codes::logonDatabase);
        page.add(u"UserId", codes::logonUser);
        page.add(u"Password", codes::logonPassword, QEControl::edit, qe::secretProperty);
    }

    QEResult<std::unique_ptr<QEDatabase>> open(const QELogon& logon) const override
    {
        QEODBCConnection connection(m_environment.get());
        TRY(connection.open(TRY(writeConnectionText(m_environment.get(), logon))));
        return std::make_unique<QEODBCDatabase>(std::move(connection));
    }

    QEODBCHandle<SQL_HANDLE_ENV> m_environment;
};

} // namespace

const QEDriver* QEGetODBCDriver()
{
    static const ODBCDriver driver;
    return &driver;
}
