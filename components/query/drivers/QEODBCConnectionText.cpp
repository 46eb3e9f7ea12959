// Writes the text with which an ODBC connection is opened. Its parts may come from a report file, so they must not be
// able to make the driver manager or a driver load a library or write a file.
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/system/Log.h"
#include "query/drivers/QEODBC.h"

#include <filesystem>
#include <fstream>

// --- What is installed

QEODBCNames QEODBCListKnown(SQLHENV environment, decltype(&SQLDriversW) list)
{
    QEODBCNames names;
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

static const QEODBCNames::value_type* findIn(const QEODBCNames& names, std::u16string_view name)
{
    auto place = std::ranges::find_if(names, [name](const auto& known) { return known.first.equalsNoCase(name); });
    return place == names.end() ? nullptr : &*place;
}

// --- Keywords

// Besides those for the driver, the server, the database, the user and the password.
static constexpr std::u16string_view harmlessKeywords =
    u"Server,Servername,Host,Hostname,Address,Port,Socket,TCPIP,Database,DBQ,Schema,Description,APP,WSID,Language,"
    u"ReadOnly,Timeout,Encrypt,TrustServerCertificate,Trusted_Connection,ApplicationIntent,MultiSubnetFailover,"
    u"TDS_Version,SSLMode,SSLCA,SSLCAPath,SSLCert,SSLKey,SSLCipher,SSLVerify,SSLCRL,SSLCRLPath,TLSVersion,TLSPeerFP,"
    u"TLSKeyPwd,ForceTLS,Option,InitStmt,Conn_Timeout,Read_Timeout,Write_Timeout,Auto_Reconnect,ConnSettings,Protocol,"
    u"BoolsAsChar,TextAsLongVarchar,UnknownsAsLongVarchar,MaxVarcharSize,MaxLongVarcharSize,UnknownSizes,"
    u"ByteaAsLongVarBinary,LFConversion,ShowSystemTables,UseServerSidePrepare,KeepaliveTime,KeepaliveInterval,pqopt";
// Beside a data source that the machine knows, a report may not say where to connect or how safely: the source may hold
// a password, which would go there.
static constexpr std::u16string_view placeKeywords =
    u"Server,Servername,Host,Hostname,Address,Port,Socket,TCPIP,Encrypt,TrustServerCertificate,SSLMode,SSLCA,SSLCAPath,"
    u"SSLCert,SSLKey,SSLCipher,SSLVerify,SSLCRL,SSLCRLPath,TLSVersion,TLSPeerFP,TLSKeyPwd,ForceTLS,pqopt";
// Within "pqopt", which PostgreSQL's driver hands to its client library. There "sslkey" can name a library.
static constexpr std::u16string_view harmlessClientOptions =
    u"password,sslmode,sslrootcert,sslcert,sslcrl,sslpassword,channel_binding,gssencmode,application_name,"
    u"connect_timeout,keepalives,keepalives_idle,keepalives_interval,keepalives_count,target_session_attrs";

static bool isAscii(std::u16string_view text)
{
    return std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; });
}

static bool isListed(std::u16string_view list, std::u16string_view keyword)
{
    auto isIt = [keyword](std::u16string_view word) { return plat::equalsIgnoreCase(word, keyword); };
    return isAscii(keyword) && std::ranges::any_of(plat::splitIntoWords(list, u", "), isIt);
}

// Each word must be a whole option, so that the client library can't find one that we didn't see.
static bool areHarmlessClientOptions(std::u16string_view options)
{
    return std::ranges::all_of(plat::splitIntoWords(options, u" \t\r\n\v\f"), [](std::u16string_view word) {
        const std::size_t sign = word.find(u'=');
        return sign != word.npos && sign + 1 < word.size() && word.find_first_of(u"'\\") == word.npos
            && isListed(harmlessClientOptions, word.substr(0, sign));
    });
}

// --- The text

namespace {

// A connection text in the making. The first value for a keyword holds.
class ConnectionText {
public:
    QECode add(std::u16string_view keyword, std::u16string_view value);
    KTString get() const;

private:
    QEODBCNames m_parts;
};

} // namespace

// The driver manager parses a copy of the text in which only the low byte of each character is left.
static std::u16string narrowed(std::u16string_view text)
{
    std::u16string bytes(text);
    for (char16_t& unit : bytes)
        unit &= 0xFF;
    return bytes;
}

// Whether some parser could take a part of this value for the next keyword, although it is in braces.
static bool canLeaveBraces(std::u16string_view value, std::u16string_view bytes)
{
    if (std::ranges::count(bytes, u'}') != std::ranges::count(value, u'}'))
        return true;
    return bytes.find(u'=', bytes.find(u';', bytes.find(u'}'))) != bytes.npos; // Not all of them know "}}".
}

QECode ConnectionText::add(std::u16string_view keyword, std::u16string_view value)
{
    if (value.empty() || findIn(m_parts, keyword))
        return {};
    const std::u16string bytes = narrowed(value);
    // Some drivers take braces for a part of the value, so they are written only where needed. PostgreSQL's driver
    // decodes a password without them like a URL.
    const bool needsBraces = bytes.find_first_of(u";{") != bytes.npos || value.find(u'}') != value.npos
        || value.front() == u' ' || value.back() == u' '
        || (keyword == u"PWD" && value.find_first_of(u"+%") != value.npos) || plat::equalsIgnoreCase(keyword, u"pqopt");
    if (value.find(u'\0') != value.npos || (needsBraces && canLeaveBraces(value, bytes)))
        return QEFail(qe::cannotOpen, KTString(u"The value of ") + keyword + u" can't be passed to the driver.");
    KTString text = value;
    text.replace(u"}", u"}}");
    m_parts.emplace_back(keyword, needsBraces ? KTString(u"{") + text + u"}" : text);
    return {};
}

KTString ConnectionText::get() const
{
    KTString text;
    for (const auto& [keyword, value] : m_parts)
        text += keyword + u"=" + value + u";";
    return text;
}

// The keywords of a file data source. The driver manager isn't given the file itself: it would load whatever library
// the file names.
static QECode readFileSource(const KTString& path, QEODBCNames& options)
{
    constexpr std::uintmax_t largest = 1 << 20;
    std::error_code error;
    const std::string name = path.toUtf8();
    std::ifstream file;
    if (std::filesystem::is_regular_file(name, error) && std::filesystem::file_size(name, error) <= largest)
        file.open(name);
    if (!file.is_open())
        return QEFail(qe::sourceNotReached, path);
    for (std::string line; std::getline(file, line);) {
        const std::size_t sign = line.find('=');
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

static std::u16string readTrustedKeywords()
{
    return plat::readSetting(plat::SettingsRoot::machine, u"QueryEngine", u"ODBCKeywords").value_or(u"");
}

static void logIgnored(const KTString& keyword)
{
    plat::writeSystemLog(plat::LogLevel::warning, KTString(u"This ODBC keyword is ignored: ") + keyword);
}

static void removePlaces(QEODBCNames& options)
{
    const std::u16string trusted = readTrustedKeywords();
    std::erase_if(options, [&](const auto& option) {
        const bool isRefused = isListed(placeKeywords, option.first) && !isListed(trusted, option.first);
        if (isRefused)
            logIgnored(option.first);
        return isRefused;
    });
}

// Drops what may stand before a statement. A comment that begins with "!" is run by the server.
static std::u16string_view skipToStatement(std::u16string_view sql)
{
    while (!sql.empty()) {
        std::size_t length = sql.find_first_not_of(u" \t\r\n\v\f(");
        if (sql.starts_with(u"/*!") || sql.starts_with(u"/*M!"))
            length = sql.find_first_not_of(u"/*M!0123456789");
        else if (sql.starts_with(u"/*"))
            length = sql.find(u"*/", 2) == sql.npos ? sql.npos : sql.find(u"*/", 2) + 2;
        else if (sql.starts_with(u"--") || sql.starts_with(u'#'))
            length = sql.find(u'\n');
        if (length == 0)
            break;
        sql.remove_prefix(std::min(length, sql.size()));
    }
    return sql;
}

QECode QEODBCCheckStatement(std::u16string_view sql)
{
    constexpr std::u16string_view load = u"LOAD";
    for (;;) {
        if (plat::equalsIgnoreCase(skipToStatement(sql).substr(0, load.size()), load))
            return QEFail(qe::databaseError, u"A report can't load files into a server.");
        const std::size_t end = sql.find(u';');
        if (end == sql.npos)
            return {};
        sql.remove_prefix(end + 1);
    }
}

static QECode addOptions(ConnectionText& text, const QEODBCNames& options)
{
    const std::u16string trusted = readTrustedKeywords();
    for (const auto& [keyword, value] : options) {
        if (keyword.equalsNoCase(u"DRIVER"))
            continue;
        if (keyword.equalsNoCase(u"InitStmt"))
            TRY(QEODBCCheckStatement(value));
        const bool isTrusted = isListed(trusted, keyword);
        if (!isTrusted && keyword.equalsNoCase(u"pqopt") && !areHarmlessClientOptions(value)) // Leaving it out might
            return QEFail(qe::cannotOpen, u"An option in pqopt isn't allowed."); // turn encryption off.
        if (isTrusted || isListed(harmlessKeywords, keyword) || isListed(u"DSN,UID,PWD", keyword))
            TRY(text.add(keyword, value));
        else
            logIgnored(keyword);
    }
    return {};
}

QEResult<KTString> QEODBCWriteConnectionText(SQLHENV environment, const QELogon& logon)
{
    QEODBCNames options = logon.options;
    KTString serverKeyword = logon.serverKeyword;
    KTString server = logon.server;
    const bool usesDriver = findIn(options, u"DRIVER") != nullptr;
    if (serverKeyword.isEmpty() ? !usesDriver : isListed(u"DSN,FILEDSN", serverKeyword))
        removePlaces(options);
    if (serverKeyword.equalsNoCase(u"FILEDSN")) {
        TRY(readFileSource(server, options));
        server.clear();
    }
    const auto* driver = findIn(options, u"DRIVER");
    if (serverKeyword.isEmpty())
        serverKeyword = driver ? u"SERVER" : u"DSN";

    ConnectionText text;
    TRY(text.add(serverKeyword, server));
    if (driver) {
        // Only drivers that are installed: the driver manager would load any library whose path it gets.
        const QEODBCNames drivers = QEODBCListKnown(environment, SQLDriversW);
        const auto* installed = findIn(drivers, driver->second);
        if (!installed)
            return QEFail(qe::cannotOpen, driver->second);
        TRY(text.add(u"DRIVER", installed->first));
    }
    TRY(text.add(logon.databaseKeyword.isEmpty() ? KTString(u"DATABASE") : logon.databaseKeyword, logon.database));
    TRY(text.add(u"UID", logon.user));
    TRY(text.add(u"PWD", logon.password));
    TRY(addOptions(text, options));

    // Drivers pass over the words that they don't know.
    static constexpr std::pair<std::u16string_view, std::u16string_view> defaults[] = {
        // PostgreSQL's driver writes no log, gives every type as what it is and texts of any length, and keeps a
        // transaction alive when one of its statements fails.
        {u"Debug", u"0"}, {u"CommLog", u"0"}, {u"BoolsAsChar", u"0"}, {u"TextAsLongVarchar", u"0"},
        {u"MaxVarcharSize", u"65534"}, {u"Protocol", u"7.4-2"},
        {u"CONN_TIMEOUT", u"30"}, // MariaDB's driver waits for ever otherwise, if a server accepts but says nothing
    };
    for (const auto& [keyword, value] : defaults)
        TRY(text.add(keyword, value));
    if (text.get().getCharCount() > std::numeric_limits<SQLSMALLINT>::max())
        return QEFail(qe::cannotOpen, u"The connection text is too long.");
    return text.get();
}
