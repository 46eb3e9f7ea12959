#include "plugins/odbc/OdbcTable.h"

#include "platform/files/Text.h"
#include "plugins/common/PluginJob.h"

#include <charconv>
#include <cmath>

static SQLWCHAR* toOdbc(const char16_t* text)
{
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text ? text : u""));
}

OdbcTable::Handle::Handle(SQLSMALLINT kind, const Handle* parent)
    : m_handle(nullptr, {kind})
{
    SQLHANDLE handle = nullptr;
    if (!SQL_SUCCEEDED(SQLAllocHandle(kind, parent ? parent->m_handle.get() : nullptr, &handle)))
        throw PluginError {u"ODBC could not be started."};
    m_handle.reset(handle);
}

void OdbcTable::Handle::check(SQLRETURN result) const
{
    if (SQL_SUCCEEDED(result))
        return;
    char16_t message[SQL_MAX_MESSAGE_LENGTH] = {};
    SQLGetDiagRecW(
        m_handle.get_deleter().kind, *this, 1, nullptr, nullptr, toOdbc(message), std::size(message) - 1, nullptr);
    throw PluginError {*message ? message : u"The data source reported an error."};
}

OdbcTable::OdbcTable()
    : m_environment(SQL_HANDLE_ENV, nullptr)
{
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    m_connection.emplace(SQL_HANDLE_DBC, &m_environment);
}

OdbcTable::~OdbcTable()
{
    m_insert.reset();
    if (!m_isConnected)
        return;
    SQLEndTran(SQL_HANDLE_DBC, *m_connection, SQL_ROLLBACK);
    SQLUSMALLINT transactions = SQL_TC_NONE;
    SQLGetInfoW(*m_connection, SQL_TXN_CAPABLE, &transactions, sizeof transactions, nullptr);
    if (!m_uncommittedName.empty() && transactions != SQL_TC_ALL) { // the rollback has left the table
        PluginJob::guard(nullptr, [&] { run(u"DROP TABLE " + m_uncommittedName); });
        SQLEndTran(SQL_HANDLE_DBC, *m_connection, SQL_COMMIT);
    }
    SQLDisconnect(*m_connection);
}

void OdbcTable::run(const std::u16string& sql) const
{
    const Handle statement(SQL_HANDLE_STMT, &*m_connection);
    if (SQLRETURN result = SQLExecDirectW(statement, toOdbc(sql.c_str()), SQL_NTS); result != SQL_NO_DATA)
        statement.check(result);
}

std::u16string OdbcTable::quote(std::u16string_view name) const
{
    char16_t mark[4] = {};
    m_connection->check(SQLGetInfoW(*m_connection, SQL_IDENTIFIER_QUOTE_CHAR, mark, sizeof mark, nullptr));
    const bool canQuote = mark[0] > u' ';
    std::u16string quoted;
    for (char16_t unit : name) {
        if (!canQuote && !plat::isLetter(unit) && !plat::isDigit(unit))
            unit = u'_';
        quoted.append(unit == mark[0] ? 2 : 1, unit);
    }
    return canQuote ? mark[0] + quoted + mark[0] : quoted;
}

// Returns an empty text when the database has no such type.
std::u16string OdbcTable::findTypeName(SQLSMALLINT type, std::size_t length) const
{
    const Handle statement(SQL_HANDLE_STMT, &*m_connection);
    if (!SQL_SUCCEEDED(SQLGetTypeInfoW(statement, type)) || !SQL_SUCCEEDED(SQLFetch(statement)))
        return {};
    constexpr SQLUSMALLINT nameColumn = 1;
    char16_t name[128] = {};
    SQLLEN indicator = 0;
    statement.check(SQLGetData(statement, nameColumn, SQL_C_WCHAR, name, sizeof name, &indicator));
    SQLFreeStmt(statement, SQL_CLOSE);
    if (std::u16string_view(name) == u"timestamptz") // PostgreSQL would read the values in the session's time zone
        return u"timestamp";
    if (type == SQL_VARCHAR || type == SQL_WVARCHAR)
        return name + plat::fromUtf8("(" + std::to_string(length) + ")");
    return name + std::u16string(type == SQL_NUMERIC || type == SQL_DECIMAL ? u"(19,4)" : u"");
}

std::u16string OdbcTable::addParameter(const Column& column)
{
    using enum QPFValueType;
    constexpr std::size_t longestVarchar = 4000;
    constexpr SQLULEN dateTimeSize = 19;
    struct Choice {
        std::vector<SQLSMALLINT> sqlTypes; // the best one first
        SQLSMALLINT valueType;
    };
    const QPFValueType type = column.type;
    const Choice choice = type < int32u   ? Choice {{SQL_INTEGER}, SQL_C_DOUBLE}
        : type == int32u                  ? Choice {{SQL_BIGINT, SQL_DOUBLE}, SQL_C_DOUBLE}
        : type == number                  ? Choice {{SQL_DOUBLE, SQL_FLOAT}, SQL_C_DOUBLE}
        : type == currency                ? Choice {{SQL_NUMERIC, SQL_DECIMAL, SQL_DOUBLE}, SQL_C_DOUBLE}
        : type == boolean                 ? Choice {{SQL_BIT, SQL_SMALLINT}, SQL_C_BIT}
        : type == date                    ? Choice {{SQL_TYPE_DATE, SQL_TYPE_TIMESTAMP}, SQL_C_TYPE_DATE}
        : type == time                    ? Choice {{SQL_TYPE_TIME, SQL_TYPE_TIMESTAMP}, SQL_C_TYPE_TIME}
        : type == dateTime                ? Choice {{SQL_TYPE_TIMESTAMP}, SQL_C_TYPE_TIMESTAMP}
        : column.length <= longestVarchar ? Choice {{SQL_WVARCHAR, SQL_VARCHAR}, SQL_C_WCHAR}
                                          : Choice {{SQL_WLONGVARCHAR, SQL_LONGVARCHAR}, SQL_C_WCHAR};
    for (SQLSMALLINT sqlType : choice.sqlTypes) {
        if (std::u16string name = findTypeName(sqlType, column.length); !name.empty()) {
            m_parameters.push_back({isNumeric(type) ? SQLSMALLINT {SQL_DOUBLE} : sqlType, choice.valueType,
                isText(type) ? column.length : dateTimeSize});
            return name;
        }
    }
    throw PluginError {u"The data source has no type for the column " + column.name + u"."};
}

void OdbcTable::create(const QPFOdbcOptions& options, const std::vector<Column>& columns)
{
    m_connection->check(SQLConnectW(*m_connection, toOdbc(options.dataSource), SQL_NTS, toOdbc(options.user), SQL_NTS,
        toOdbc(options.password), SQL_NTS));
    m_isConnected = true;
    SQLSetConnectAttrW(*m_connection, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_OFF), 0);

    std::u16string definitions;
    std::u16string markers;
    for (const Column& column : columns) {
        definitions += (definitions.empty() ? u"" : u", ") + quote(column.name) + u" " + addParameter(column);
        markers += markers.empty() ? u"?" : u", ?";
    }
    const std::u16string name = quote(options.table);
    run(u"CREATE TABLE " + name + u" (" + definitions + u")");
    m_uncommittedName = name;

    const std::u16string insert = u"INSERT INTO " + name + u" VALUES (" + markers + u")";
    m_insert.emplace(SQL_HANDLE_STMT, &*m_connection);
    m_insert->check(SQLPrepareW(*m_insert, toOdbc(insert.c_str()), SQL_NTS));
}

// The further digits of 22.700300000000002 only show how its hundredths were divided.
static double roundFraction(double number)
{
    constexpr int reliableDigits = 15;
    char text[32];
    if (number != std::trunc(number)) {
        const char* end = std::to_chars(text, std::end(text), number, std::chars_format::general, reliableDigits).ptr;
        std::from_chars(text, end, number);
    }
    return number;
}

void OdbcTable::setValue(std::size_t column, const FieldValue& value)
{
    Parameter& parameter = m_parameters[column];
    auto setAll = [&](auto elements) {
        parameter.bytes.assign(std::as_bytes(elements).begin(), std::as_bytes(elements).end());
        parameter.length = std::ssize(parameter.bytes);
    };
    auto set = [&](const auto& one) { setAll(std::span(&one, 1)); };
    if (!value.bytes)
        return;
    if (isText(value.type)) {
        // MariaDB's driver changes some letters, such as "Ø", unless it counts the text's length itself.
        const std::u16string text(value.getText());
        setAll(std::span(text.c_str(), text.size() + 1));
        parameter.length = SQL_NTS;
        return;
    }
    if (isNumeric(value.type))
        return set(roundFraction(value.getNumber()));
    if (value.type == QPFValueType::boolean)
        return set(SQLCHAR {value.getBoolean()});

    SQL_TIMESTAMP_STRUCT at {};
    const auto date = value.getDate();
    const auto time = value.getTime();
    if (date) {
        at.year = static_cast<SQLSMALLINT>(int {date->year()});
        at.month = static_cast<SQLUSMALLINT>(unsigned {date->month()});
        at.day = static_cast<SQLUSMALLINT>(unsigned {date->day()});
    }
    if (time) {
        at.hour = static_cast<SQLUSMALLINT>(time->hours().count());
        at.minute = static_cast<SQLUSMALLINT>(time->minutes().count());
        at.second = static_cast<SQLUSMALLINT>(time->seconds().count());
    }
    if (date && value.type == QPFValueType::date)
        set(SQL_DATE_STRUCT {at.year, at.month, at.day});
    else if (date)
        set(at);
    else if (time && value.type == QPFValueType::time)
        set(SQL_TIME_STRUCT {at.hour, at.minute, at.second});
}

void OdbcTable::addRow()
{
    for (SQLUSMALLINT number = 1; Parameter & parameter : m_parameters) {
        parameter.bytes.reserve(1); // an empty text needs an address too
        m_insert->check(SQLBindParameter(*m_insert, number++, SQL_PARAM_INPUT, parameter.valueType, parameter.sqlType,
            parameter.size, 0, parameter.bytes.data(), std::ssize(parameter.bytes), &parameter.length));
    }
    m_insert->check(SQLExecute(*m_insert));
    for (Parameter& parameter : m_parameters)
        parameter.length = SQL_NULL_DATA;
}

void OdbcTable::commit()
{
    m_connection->check(SQLEndTran(SQL_HANDLE_DBC, *m_connection, SQL_COMMIT));
    m_uncommittedName.clear();
}
