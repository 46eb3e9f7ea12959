#include "platform/com/VariantConversion.h"
#include "platform/files/Text.h"
#include "platform/system/Log.h"
#include "query/base/QESQLScanner.h"
#include "query/drivers/QEODBCCursor.h"

#include <charconv>

static constexpr std::size_t blockMemory = 256 * 1024;
static constexpr std::size_t largestBlock = 500; // rows
static constexpr std::size_t firstBlock = 20; // so that it comes soon
static constexpr std::size_t longValueMemory = 4 * 1024 * 1024; // of one block
static constexpr std::size_t longValuePiece = 64 * 1024; // where the driver doesn't tell the length
static constexpr std::size_t longestPlace = 514; // bytes for a text in a block
static constexpr std::size_t numberPlace = 72; // bytes for the digits of a decimal, where the server has at most 65
static constexpr std::size_t longestNumberPlace = 320; // which holds all that has a nearest double
static constexpr std::size_t momentPlace = 48;
static constexpr std::size_t firstCursorRows = 250; // enough for a first page without a second exchange
static constexpr std::size_t cursorRows = 1000;

// --- Parameters

struct QEODBCStatement::Parameter {
    Parameter(QEPlainValue its, QEType type)
        : value(std::move(its))
        , place {.integer = 0}
        , sqlType(typeOfNull(type))
    {
        std::visit([&](const auto& content) { set(content, type); }, value.getContent());
    }

    QEPlainValue value; // owns texts and bytes
    std::string narrowText; // the digits of a decimal, or a text in UTF-8
    union {
        std::int64_t integer;
        double real;
        SQLCHAR flag;
        SQL_TIME_STRUCT time;
        SQL_TIMESTAMP_STRUCT dateTime; // which begins as a date does
    } place;

    // The description that ODBC needs.
    const void* data = nullptr; // null: the place above
    SQLLEN length = SQL_NULL_DATA;
    SQLSMALLINT cType = SQL_C_CHAR;
    SQLSMALLINT sqlType;
    SQLULEN size = 1;
    SQLSMALLINT scale = 0;

    void useUtf8(); // for a text
    void useDigits(); // for a number or a date-time

private:
    static SQLSMALLINT typeOfNull(QEType);

    void describe(SQLSMALLINT itsCType, SQLSMALLINT itsSqlType, std::size_t itsSize = 1, std::size_t itsLength = 0)
    {
        cType = itsCType;
        sqlType = itsSqlType;
        size = std::max<std::size_t>(itsSize, 1);
        length = static_cast<SQLLEN>(itsLength);
    }

    void set(std::monostate, QEType) { }
    void set(std::int64_t, QEType);
    void set(double, QEType);
    void set(const plat::Decimal&, QEType);
    void set(const QEMoment&, QEType);
    void set(std::u16string_view, QEType);
    void set(std::span<const std::byte>, QEType);
};

SQLSMALLINT QEODBCStatement::Parameter::typeOfNull(QEType type)
{
    switch (QEStorageOf(type)) {
    case QEStorage::integer:
        return type == QEType::boolean ? SQL_BIT : SQL_BIGINT;
    case QEStorage::real:
        return SQL_DOUBLE;
    case QEStorage::decimal:
        return SQL_DECIMAL;
    case QEStorage::moment:
        return type == QEType::date ? SQL_TYPE_DATE : type == QEType::time ? SQL_TYPE_TIME : SQL_TYPE_TIMESTAMP;
    case QEStorage::bytes:
        return SQL_VARBINARY;
    case QEStorage::text:
    case QEStorage::utf8:
        break;
    }
    return SQL_WVARCHAR;
}

void QEODBCStatement::Parameter::set(std::int64_t number, QEType type)
{
    if (type == QEType::boolean) {
        place.flag = number != 0;
        describe(SQL_C_BIT, SQL_BIT);
    } else {
        place.integer = number;
        describe(SQL_C_SBIGINT, SQL_BIGINT);
    }
}

void QEODBCStatement::Parameter::set(double number, QEType)
{
    place.real = number;
    describe(SQL_C_DOUBLE, SQL_DOUBLE);
}

void QEODBCStatement::Parameter::set(const plat::Decimal& decimal, QEType)
{
    narrowText = QEWriteDecimal(decimal);
    scale = decimal.scale;
    describe(SQL_C_CHAR, SQL_DECIMAL, narrowText.size(), narrowText.size());
}

void QEODBCStatement::Parameter::set(const QEMoment& moment, QEType)
{
    std::int32_t year = 0;
    std::int32_t month = 0;
    std::int32_t day = 0;
    std::int32_t hour = 0;
    std::int32_t minute = 0;
    std::int32_t second = 0;
    if (moment.date != noDate)
        DateToYearMonthDay(moment.date, year, month, day);
    if (moment.time != noTime)
        TimeToHourMinuteSecond(moment.time, hour, minute, second);
    auto part = [](std::int32_t number) { return static_cast<SQLUSMALLINT>(number); };
    if (moment.date == noDate) {
        place.time = {part(hour), part(minute), part(second)};
        describe(SQL_C_TYPE_TIME, SQL_TYPE_TIME, 8);
        return;
    }
    place.dateTime = {
        static_cast<SQLSMALLINT>(year), part(month), part(day), part(hour), part(minute), part(second), 0};
    if (moment.time == noTime)
        describe(SQL_C_TYPE_DATE, SQL_TYPE_DATE, 10);
    else
        describe(SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, 19);
}

void QEODBCStatement::Parameter::set(std::u16string_view text, QEType)
{
    data = text.data() ? text.data() : u"";
    describe(SQL_C_WCHAR, text.size() > 4000 ? SQL_WLONGVARCHAR : SQL_WVARCHAR, text.size(), text.size() * 2);
}

void QEODBCStatement::Parameter::set(std::span<const std::byte> bytes, QEType)
{
    data = bytes.data() ? static_cast<const void*>(bytes.data()) : "";
    describe(SQL_C_BINARY, bytes.size() > 8000 ? SQL_LONGVARBINARY : SQL_VARBINARY, bytes.size(), bytes.size());
}

void QEODBCStatement::Parameter::useUtf8()
{
    if (const auto* text = std::get_if<std::u16string_view>(&value.getContent())) {
        narrowText = plat::toUtf8(*text);
        describe(SQL_C_CHAR, SQL_VARCHAR, narrowText.size(), narrowText.size());
    }
}

// PostgreSQL's driver writes 0.1 as 0.10000000000000001, which is another number beside a decimal. To a date-time it
// adds its type unless the statement is prepared, and the difference to a date is then no number of days.
void QEODBCStatement::Parameter::useDigits()
{
    if (const double* number = std::get_if<double>(&value.getContent())) {
        narrowText = QEWriteNumber(*number);
        describe(SQL_C_CHAR, SQL_DOUBLE, narrowText.size(), narrowText.size());
    } else if (sqlType == SQL_TYPE_TIMESTAMP) {
        sqlType = SQL_VARCHAR;
        if (const auto* moment = std::get_if<QEMoment>(&value.getContent())) {
            narrowText = QEWriteMoment(*moment);
            describe(SQL_C_CHAR, SQL_VARCHAR, narrowText.size(), narrowText.size());
        }
    }
}

bool QEODBCStatement::suits(std::span<const QEBoundValue> parameters) const
{
    for (SQLUSMALLINT number = 1; const QEBoundValue& parameter : parameters) {
        SQLSMALLINT type = 0, scale = 0, nullable = 0;
        SQLULEN size = 0;
        QEResult<QEPlainValue> value = QEPlainValue::read(parameter);
        if (!SQL_SUCCEEDED(SQLDescribeParam(m_handle.get(), number++, &type, &size, &scale, &nullable))
            || value.failed())
            continue;
        const QEStorage inferred = QEStorageOf(QEODBCColumn({}, type, size).type);
        const double greatest = type == SQL_SMALLINT ? INT16_MAX : type == SQL_INTEGER ? INT32_MAX : 0x1p62;
        const auto* real = std::get_if<double>(&value->getContent());
        const bool isWhole = (real && *real == std::trunc(*real) && std::abs(*real) <= greatest)
            || std::holds_alternative<std::int64_t>(value->getContent());
        const bool isFraction = !isWhole && (real || std::holds_alternative<plat::Decimal>(value->getContent()));
        const bool isMoment = std::holds_alternative<QEMoment>(value->getContent());
        const bool isInterval = type == SQL_WVARCHAR && size == 24; // as PostgreSQL's driver describes it
        // As an interval, the days of "now() + {?days}" would be seconds.
        const bool isSuitable = isInterval ? !isMoment && !isFraction && !isWhole
            : isMoment                     ? inferred == QEStorage::moment || inferred == QEStorage::text
            : isFraction                   ? inferred != QEStorage::moment && inferred != QEStorage::integer
                                           : inferred != QEStorage::moment || !isWhole;
        if (!isSuitable)
            return false;
    }
    return true;
}

bool QEODBCStatement::takesWholeNumber(std::size_t parameter) const
{
    SQLSMALLINT type = 0, scale = 0, nullable = 0;
    SQLULEN size = 0;
    const auto number = static_cast<SQLUSMALLINT>(parameter + 1);
    return SQL_SUCCEEDED(SQLDescribeParam(m_handle.get(), number, &type, &size, &scale, &nullable))
        && QEStorageOf(QEODBCColumn({}, type, size).type) == QEStorage::integer;
}

QECode QEODBCStatement::bindParameters(SQLHSTMT handle)
{
    SQLUSMALLINT number = 0;
    for (Parameter& parameter : m_parameters) {
        const void* data = parameter.data ? parameter.data : &parameter.place;
        if (!parameter.narrowText.empty())
            data = parameter.narrowText.data();
        const SQLRETURN result =
            SQLBindParameter(handle, ++number, SQL_PARAM_INPUT, parameter.cType, parameter.sqlType, parameter.size,
                parameter.scale, const_cast<void*>(data), std::max<SQLLEN>(parameter.length, 0), &parameter.length);
        if (!SQL_SUCCEEDED(result))
            return QEODBCFail(SQL_HANDLE_STMT, handle);
    }
    return {};
}

// --- Columns

struct QEODBCStatement::Column {
    KTString name;
    QEType type = QEType::unknown;
    SQLSMALLINT cType = SQL_C_WCHAR;
    QEStorage storage = QEStorage::text;
    bool canBeLong = false;
    bool hasCapitals = false; // where the server has small letters
    bool isBound = true; // else its values are asked for one by one
    bool isSingle = false; // numbers in single precision

    // As the driver fills them: a place for each row, and how long its value is.
    std::size_t width = 0;
    std::vector<std::byte> places;
    std::vector<SQLLEN> lengths;
    SQLSMALLINT integerType = 0; // of a whole number that is wanted as digits; see QEODBCFindIntegerType
    std::vector<std::int64_t> integers;

    // As a block has them. Numbers are there already.
    std::size_t valueSize = 0;
    std::vector<std::byte> values;
    std::vector<std::uint8_t> nulls;
    std::vector<double> largeNumbers; // of decimals
    std::vector<std::byte> longValue; // of the only row, if the column isn't bound

    Column(const QEColumnInfo&, SQLSMALLINT sqlType, QEType wanted, const QEODBCServer&);

    std::size_t endSize() const { return cType == SQL_C_WCHAR ? sizeof(char16_t) : cType == SQL_C_CHAR ? 1 : 0; }
    bool isCut(std::size_t row) const
    {
        return lengths[row] == SQL_NO_TOTAL || lengths[row] > static_cast<SQLLEN>(width - endSize());
    }
    bool hasLongValue(std::size_t row) const { return canBeLong && !nulls[row] && isCut(row); }
    template <typename T>
    const T& at(std::size_t row) const
    {
        return *reinterpret_cast<const T*>(places.data() + row * width);
    }
    std::span<const std::byte> bytesAt(std::size_t row) const
    {
        const std::size_t size = isCut(row) ? width - endSize() : static_cast<std::size_t>(lengths[row]);
        return {places.data() + row * width, size};
    }
    std::string_view textAt(std::size_t row) const
    {
        auto bytes = bytesAt(row);
        return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
    }

    // What the driver is given to fill.
    struct Target {
        SQLSMALLINT type;
        SQLPOINTER places;
        SQLLEN width;
    };
    Target getTarget()
    {
        if (integerType != 0)
            return {integerType, integers.data(), sizeof(std::int64_t)};
        return {cType, places.data(), static_cast<SQLLEN>(width)};
    }

    void makeLower();
    void put(std::size_t row, std::span<const std::byte> bytes); // of a text or blob
    void convert(std::size_t rowCount);

private:
    void writeDigits(std::size_t row);
    template <typename Value, typename Read>
    void convertAs(std::size_t rowCount, Read read);
    std::string_view digitsAt(std::size_t row);
    std::optional<plat::Decimal> decimalAt(std::size_t row);
    void loseValue(std::size_t row);

    bool m_hasLostValue = false;
};

QEODBCStatement::Column::Column(
    const QEColumnInfo& info, SQLSMALLINT sqlType, QEType wanted, const QEODBCServer& server)
    : name(info.name)
{
    const QEType declared = info.type;
    type = QETypeToRead(declared, wanted);
    isSingle = sqlType == SQL_REAL;
    storage = QEStorageOf(type);
    // Drivers convert some types into others, but give up the whole block when a single value doesn't fit.
    const bool isAsDeclared = storage == QEStorageOf(declared);
    switch (storage) {
    case QEStorage::integer:
    case QEStorage::real:
        if (isAsDeclared) {
            cType = storage == QEStorage::integer ? SQL_C_SBIGINT : SQL_C_DOUBLE;
            width = valueSize = sizeof(std::int64_t);
            break;
        }
        storage = QEStorage::decimal;
        [[fallthrough]];
    case QEStorage::decimal: {
        const bool isFloating = sqlType == SQL_FLOAT || sqlType == SQL_REAL || sqlType == SQL_DOUBLE;
        const bool hasBits = sqlType == SQL_BINARY && type == QEType::uint64;
        cType = isFloating ? SQL_C_DOUBLE : hasBits ? SQL_C_BINARY : SQL_C_CHAR;
        width = isFloating ? sizeof(double) : server.isLikeMySQL ? numberPlace : longestNumberPlace;
        valueSize = sizeof(plat::Decimal);
        break;
    }
    case QEStorage::moment:
        // Places of a fixed type follow each other without gaps, whatever width is given.
        // The drivers that we know make up a value, or fail, where the database has one like 30:00 or "infinity".
        if (!isAsDeclared || server.dialect.hasUnreadableMoments) {
            cType = SQL_C_CHAR;
            width = momentPlace;
        } else if (type == QEType::date) {
            cType = SQL_C_TYPE_DATE;
            width = sizeof(SQL_DATE_STRUCT);
        } else if (type == QEType::time) {
            cType = SQL_C_TYPE_TIME;
            width = sizeof(SQL_TIME_STRUCT);
        } else {
            cType = SQL_C_TYPE_TIMESTAMP;
            width = sizeof(SQL_TIMESTAMP_STRUCT);
        }
        valueSize = sizeof(QEMoment);
        break;
    case QEStorage::text:
    case QEStorage::utf8:
        // Databases count characters, which take up to four bytes in either encoding.
        canBeLong = info.length == 0 || info.length > longestPlace;
        width = canBeLong ? longestPlace : 2 * std::size_t {info.length};
        hasCapitals = sqlType == SQL_GUID && server.isPostgreSQL;
        if (server.isLikeMySQL) {
            cType = SQL_C_CHAR;
            storage = QEStorage::utf8;
        }
        valueSize = sizeof(std::u16string_view);
        break;
    case QEStorage::bytes:
        cType = SQL_C_BINARY;
        width = longestPlace;
        canBeLong = true;
        valueSize = sizeof(std::span<const std::byte>);
        break;
    }
}

void QEODBCStatement::Column::writeDigits(std::size_t row)
{
    char* place = reinterpret_cast<char*>(places.data() + row * width);
    const auto number = static_cast<std::uint64_t>(integers[row]);
    const auto end = integerType == SQL_C_UBIGINT ? std::to_chars(place, place + width, number)
                                                  : std::to_chars(place, place + width, integers[row]);
    lengths[row] = end.ptr - place;
}

// Of texts in ASCII.
void QEODBCStatement::Column::makeLower()
{
    for (std::byte& each : places) {
        if (each >= std::byte {'A'} && each <= std::byte {'Z'})
            each |= std::byte {'a' - 'A'};
    }
}

void QEODBCStatement::Column::put(std::size_t row, std::span<const std::byte> bytes)
{
    if (storage == QEStorage::bytes)
        reinterpret_cast<std::span<const std::byte>*>(values.data())[row] = bytes;
    else if (storage == QEStorage::utf8)
        reinterpret_cast<std::string_view*>(values.data())[row] = {
            reinterpret_cast<const char*>(bytes.data()), bytes.size()};
    else
        reinterpret_cast<std::u16string_view*>(values.data())[row] = {
            reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / sizeof(char16_t)};
}

// Converts each buffer with `read`; a value is null if that returns nothing.
template <typename Value, typename Read>
void QEODBCStatement::Column::convertAs(std::size_t rowCount, Read read)
{
    auto* target = reinterpret_cast<Value*>(values.data());
    for (std::size_t row = 0; row < rowCount; ++row) {
        if (nulls[row])
            continue;
        if (std::optional<Value> value = read(row))
            target[row] = *value;
        else
            loseValue(row);
    }
}

void QEODBCStatement::Column::loseValue(std::size_t row)
{
    nulls[row] = true;
    if (!std::exchange(m_hasLostValue, true))
        plat::writeSystemLog(
            plat::LogLevel::warning, KTString(u"A value that is out of range is read as null in the column ") + name);
}

// Returns NaN if the text is no number, and infinity if no double is as large.
static double readLargeNumber(std::string_view text)
{
    double number = 0;
    const char* textEnd = text.data() + text.size();
    const auto [end, error] = std::from_chars(text.data(), textEnd, number);
    if (error == std::errc::result_out_of_range)
        return text.starts_with('-') ? -HUGE_VAL : HUGE_VAL;
    return error == std::errc() && end == textEnd ? number : std::numeric_limits<double>::quiet_NaN();
}

// PostgreSQL's driver writes the decimal sign of the process's locale, or the first byte of that.
std::string_view QEODBCStatement::Column::digitsAt(std::size_t row)
{
    static constexpr std::string_view ofNumbers =
        "0123456789.+- ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"; // also 1e5 and NaN
    const std::string_view text = textAt(row);
    const std::size_t sign = text.find_first_not_of(ofNumbers);
    if (sign != text.npos && sign > 0 && text[sign - 1] >= '0' && text[sign - 1] <= '9')
        places[row * width + sign] = std::byte {'.'};
    return text;
}

std::optional<plat::Decimal> QEODBCStatement::Column::decimalAt(std::size_t row)
{
    const bool isText = cType == SQL_C_CHAR || integerType != 0;
    largeNumbers[row] = 0;
    if (!isText && cType == SQL_C_BINARY) {
        std::uint64_t bits = 0;
        for (const std::byte each : bytesAt(row))
            bits = bits << 8 | std::to_integer<std::uint64_t>(each);
        return plat::Decimal {.low = bits};
    }
    if (auto decimal = isText ? QEReadDecimal(digitsAt(row)) : QEDecimalOf(at<double>(row)))
        return decimal;
    const double number = isText ? readLargeNumber(textAt(row)) : at<double>(row);
    if (std::isnan(number))
        return {};
    largeNumbers[row] = number;
    return plat::Decimal();
}

static std::optional<QEMoment> momentOf(const SQL_DATE_STRUCT& date)
{
    QEMoment moment {.date = YearMonthDayToDate(date.year, date.month, date.day)};
    return moment.date == noDate ? std::nullopt : std::optional(moment);
}

static std::optional<QEMoment> momentOf(const SQL_TIME_STRUCT& time)
{
    QEMoment moment {.time = HourMinuteSecondToTime(time.hour, time.minute, time.second)};
    return moment.time == noTime ? std::nullopt : std::optional(moment);
}

static std::optional<QEMoment> momentOf(const SQL_TIMESTAMP_STRUCT& value)
{
    auto date = momentOf(SQL_DATE_STRUCT {value.year, value.month, value.day});
    auto time = momentOf(SQL_TIME_STRUCT {value.hour, value.minute, value.second});
    if (!date || !time)
        return {};
    return QEMoment {.date = date->date, .time = time->time, .nanoseconds = value.fraction};
}

void QEODBCStatement::Column::convert(std::size_t rowCount)
{
    for (std::size_t row = 0; row < rowCount; ++row) {
        nulls[row] = lengths[row] == SQL_NULL_DATA;
        if (integerType != 0 && !nulls[row])
            writeDigits(row);
        if (isSingle && cType == SQL_C_DOUBLE && !nulls[row]) {
            const double meant = plat::widen(static_cast<float>(at<double>(row)));
            std::memcpy(places.data() + row * width, &meant, sizeof meant);
        }
    }
    switch (storage) {
    case QEStorage::integer:
        break;
    case QEStorage::real:
        for (std::size_t row = 0; row < rowCount; ++row) {
            if (!nulls[row] && std::isnan(at<double>(row)))
                loseValue(row);
        }
        break;
    case QEStorage::decimal:
        convertAs<plat::Decimal>(rowCount, [this](std::size_t row) { return decimalAt(row); });
        break;
    case QEStorage::moment:
        if (cType == SQL_C_TYPE_DATE)
            convertAs<QEMoment>(rowCount, [this](std::size_t row) { return momentOf(at<SQL_DATE_STRUCT>(row)); });
        else if (cType == SQL_C_TYPE_TIME)
            convertAs<QEMoment>(rowCount, [this](std::size_t row) { return momentOf(at<SQL_TIME_STRUCT>(row)); });
        else if (cType == SQL_C_TYPE_TIMESTAMP)
            convertAs<QEMoment>(rowCount, [this](std::size_t row) { return momentOf(at<SQL_TIMESTAMP_STRUCT>(row)); });
        else
            convertAs<QEMoment>(rowCount, [this](std::size_t row) { return QEReadMoment(textAt(row), type); });
        break;
    case QEStorage::text:
    case QEStorage::utf8:
    case QEStorage::bytes:
        if (hasCapitals)
            makeLower();
        for (std::size_t row = 0; row < rowCount; ++row) {
            if (!nulls[row])
                put(row, bytesAt(row));
        }
        break;
    }
}

void QEODBCStatement::layOut(std::span<const QEType> types)
{
    if (!m_columns.empty() && std::ranges::equal(types, m_types))
        return;
    m_types.assign(types.begin(), types.end());
    m_columns.clear();
    std::size_t rowMemory = 1;
    bool hasLongColumns = false;
    for (std::size_t i = 0; i < m_columnInfos.size(); ++i) {
        const QEColumnInfo& info = m_columnInfos[i];
        Column& column = m_columns.emplace_back(
            info, m_sqlTypes[i], i < types.size() ? types[i] : QEType::unknown, m_database.getServer());
        hasLongColumns = hasLongColumns || column.canBeLong;
        column.isBound = !hasLongColumns || m_database.readsLongValuesInBlocks();
        rowMemory += column.width;
    }
    m_blockSize = std::clamp<std::size_t>(blockMemory / rowMemory, 1, largestBlock);
    if (hasLongColumns && !m_database.readsLongValuesInBlocks())
        m_blockSize = 1;
    m_rowStates.resize(m_blockSize);
    for (Column& column : m_columns) {
        column.places.resize(m_blockSize * column.width);
        column.lengths.resize(m_blockSize);
        column.nulls.resize(m_blockSize);
        if (column.storage == QEStorage::decimal)
            column.largeNumbers.resize(m_blockSize);
        if (column.storage != QEStorage::integer && column.storage != QEStorage::real)
            column.values.resize(m_blockSize * column.valueSize);
    }
}

SQLSMALLINT QEODBCFindIntegerType(SQLHSTMT handle, std::size_t column)
{
    // In the lists of the catalogue, the number of a type is that of the standard and not what the server has sent.
    static constexpr std::u16string_view integers[] = {
        u"tinyint", u"smallint", u"mediumint", u"int", u"bigint", u"year"};
    const auto number = static_cast<SQLUSMALLINT>(column);
    char16_t typeName[32] = u"";
    SQLLEN isUnsigned = SQL_FALSE;
    SQLColAttributeW(handle, number, SQL_DESC_TYPE_NAME, typeName, sizeof typeName, nullptr, nullptr);
    SQLColAttributeW(handle, number, SQL_DESC_UNSIGNED, nullptr, 0, nullptr, &isUnsigned);
    if (std::ranges::none_of(integers, [&](auto name) { return KTString(typeName).startsWith(name, KTCase::ignore); }))
        return 0;
    return isUnsigned == SQL_TRUE ? SQL_C_UBIGINT : SQL_C_SBIGINT;
}

// A server may have described other types before the statement ran.
void QEODBCStatement::findIntegers()
{
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        Column& column = m_columns[i];
        if (column.cType != SQL_C_CHAR && column.cType != SQL_C_BINARY)
            continue;
        column.integerType = QEODBCFindIntegerType(m_reader, i + 1);
        if (column.integerType == 0)
            continue;
        column.integers.resize(m_blockSize);
        column.width = std::max(column.width, numberPlace);
        column.places.resize(m_blockSize * column.width);
    }
}

QECode QEODBCStatement::bindColumns()
{
    SQLHSTMT handle = m_reader;
    if (m_database.getServer().isLikeMySQL)
        findIntegers();
    SQLFreeStmt(handle, SQL_UNBIND);
    SQLSetStmtAttrW(handle, SQL_ATTR_ROWS_FETCHED_PTR, &m_rowCount, 0);
    SQLSetStmtAttrW(handle, SQL_ATTR_ROW_STATUS_PTR, m_rowStates.data(), 0);
    SQLUSMALLINT number = 0;
    for (Column& column : m_columns) {
        ++number;
        if (!column.isBound)
            continue;
        const Column::Target target = column.getTarget();
        const SQLRETURN result =
            SQLBindCol(handle, number, target.type, target.places, target.width, column.lengths.data());
        if (!SQL_SUCCEEDED(result))
            return QEODBCFail(SQL_HANDLE_STMT, handle);
    }
    return {};
}

// --- Running

// The rows of a cursor, which are fetched in pieces.
struct QEODBCStatement::Pieces {
    std::unique_ptr<QEODBCCursor> cursor; // null if the first piece is all
    QEODBCStatementHandle rows;
    std::size_t awaited = 0; // rows that the current piece still lacks
};

QEODBCStatement::QEODBCStatement(
    QEODBCDatabase& database, QEODBCStatementHandle handle, std::u16string_view sql, Place place)
    : m_database(database)
    , m_handle(std::move(handle))
    , m_sql(sql)
    , m_place(place)
{
}

template <typename Call>
SQLRETURN QEODBCStatement::run(SQLHSTMT handle, Call call)
{
    auto setRunning = [this](SQLHSTMT running) {
        const std::scoped_lock lock(m_runningMutex);
        m_running = running;
        m_cancelCount = 0;
    };
    setRunning(handle);
    const SQLRETURN result = call(handle);
    setRunning(nullptr);
    return result;
}

void QEODBCStatement::cancel()
{
    // Until the statement ends, this is called every millisecond. Only the 1st, 2nd, 4th, 8th... call reaches the
    // driver: it changes the statement's errors then, which its own thread may be reading when a connection was lost.
    const std::scoped_lock lock(m_runningMutex);
    if (!m_running || !std::has_single_bit(++m_cancelCount))
        return;
    // For the same reason, the driver must have returned when the connection to a silent server is shut.
    const auto now = std::chrono::steady_clock::now();
    if (now >= m_lastCancel + plat::patienceAfterCancel)
        m_lastCancel = now + plat::patienceAfterCancel / 2;
    if (now >= m_lastCancel)
        return;
    const plat::ServerWaitLimit limit(std::chrono::duration_cast<plat::Milliseconds>(m_lastCancel - now));
    m_database.stop(m_running);
}

QECode QEODBCStatement::prepare()
{
    m_hasRun = false;
    if (!SQL_SUCCEEDED(SQLPrepareW(m_handle.get(), QEToODBC(m_sql.c_str()), SQL_NTS)))
        return QEODBCFail(SQL_HANDLE_STMT, m_handle.get());
    TRY(describeColumns());
    m_isDescribedLate = m_columnInfos.empty();
    return {};
}

bool QEODBCStatement::lacksName() const
{
    static constexpr std::u16string_view states[] = {
        u"3F000", u"42P01", u"42S02", u"42703", u"42S22", u"42704", u"42883"};
    char16_t state[6] = u"";
    SQLGetDiagRecW(SQL_HANDLE_STMT, m_handle.get(), 1, QEToODBC(state), nullptr, nullptr, 0, nullptr);
    return std::ranges::count(states, std::u16string_view(state)) > 0;
}

static bool isComputed(SQLHSTMT handle, SQLUSMALLINT column)
{
    char16_t catalogue[256] = u"";
    SQLColAttributeW(handle, column, SQL_DESC_CATALOG_NAME, catalogue, sizeof catalogue, nullptr, nullptr);
    return catalogue[0] == u'\0';
}

// Whether values may be a part of what is selected. Those of conditions aren't.
static bool selectsParameters(const KTString& sql, const QEDialect& dialect)
{
    if (sql.find(u"?") == KTString::notFound)
        return false;
    enum class Clause : std::uint8_t { source, join, condition }; // A comma ends the condition of a join.
    std::vector<Clause> clauses; // the present one at each depth
    for (const QESQLToken& token : QEScanSQL(sql, dialect)) {
        const auto depth = static_cast<std::size_t>(token.depth);
        auto getInnerClause = [&](std::size_t count) { // in so many outer ones
            return count == 0 || clauses[count - 1] == Clause::source ? Clause::source : Clause::condition;
        };
        clauses.resize(depth + 1, getInnerClause(clauses.size()));
        auto isAnyOf = [&](std::initializer_list<std::string_view> keywords) {
            return std::ranges::any_of(keywords, [&](std::string_view keyword) { return token.isKeyword(keyword); });
        };
        if (isAnyOf({"SELECT", "FROM", "JOIN", "UNION"}) || (clauses[depth] == Clause::join && token.text == u","))
            clauses[depth] = getInnerClause(depth);
        else if (isAnyOf({"WHERE", "HAVING", "ON", "LIMIT"}))
            clauses[depth] = token.isKeyword("ON") ? Clause::join : Clause::condition;
        else if (token.text == u"?" && clauses[depth] == Clause::source)
            return true;
    }
    return false;
}

QECode QEODBCStatement::describeColumns()
{
    const bool hasShortTexts = m_database.getServer().isLikeMySQL // which describes parameters as if they were empty
        && selectsParameters(m_sql, m_database.getDialect());
    SQLHSTMT handle = m_handle.get();
    SQLSMALLINT count = 0;
    if (!SQL_SUCCEEDED(SQLNumResultCols(handle, &count)))
        return QEODBCFail(SQL_HANDLE_STMT, handle);
    m_columnInfos.clear();
    m_sqlTypes.clear();
    m_sqlSizes.clear();
    m_columns.clear();
    for (SQLUSMALLINT number = 1; number <= count; ++number) {
        char16_t name[256] = u"";
        char16_t typeName[128] = u"";
        SQLSMALLINT type = 0;
        SQLULEN size = 0;
        const SQLRETURN result =
            SQLDescribeColW(handle, number, QEToODBC(name), std::size(name), nullptr, &type, &size, nullptr, nullptr);
        if (!SQL_SUCCEEDED(result))
            return QEODBCFail(SQL_HANDLE_STMT, handle);
        m_sqlTypes.push_back(type);
        m_sqlSizes.push_back(size);
        SQLColAttributeW(handle, number, SQL_DESC_TYPE_NAME, typeName, sizeof typeName, nullptr, nullptr);
        const bool mayBeLonger = hasShortTexts && isComputed(handle, number);
        SQLLEN isUnsigned = SQL_FALSE; // The type's name says so only in the catalogue.
        if (type == SQL_SMALLINT || type == SQL_INTEGER || type == SQL_BIGINT)
            SQLColAttributeW(handle, number, SQL_DESC_UNSIGNED, nullptr, 0, nullptr, &isUnsigned);
        if (type == SQL_BINARY && isComputed(handle, number))
            typeName[0] = u'\0'; // MariaDB describes a subquery for bits as such, and returns digits.
        if (type == SQL_VARBINARY && size == 0 && mayBeLonger) { // as MariaDB describes "upper(?)"
            type = SQL_WVARCHAR;
            typeName[0] = u'\0';
        }
        auto describe = [&](SQLULEN length) {
            return m_database.makeColumn(name, type, length, KTString(typeName) + (isUnsigned ? u" unsigned" : u""));
        };
        QEColumnInfo& column = m_columnInfos.emplace_back(describe(mayBeLonger ? 0 : size));
        column.lengthWithoutParameters = mayBeLonger ? describe(size).length : 0;
    }
    return {};
}

// Whether a result has other columns than those for which the statement was prepared.
bool QEODBCStatement::hasOtherColumns(SQLHSTMT handle) const
{
    for (std::size_t i = 0; i < m_sqlTypes.size(); ++i) {
        char16_t name[256] = u"";
        SQLSMALLINT type = 0;
        SQLULEN size = 0;
        const SQLRETURN result = SQLDescribeColW(handle, static_cast<SQLUSMALLINT>(i + 1), QEToODBC(name),
            std::size(name), nullptr, &type, &size, nullptr, nullptr);
        if (!SQL_SUCCEEDED(result))
            return false;
        // A text without a limit is described by the longest one of the result.
        const QEStorage storage = QEStorageOf(m_columnInfos[i].type);
        const bool isText = storage == QEStorage::text || storage == QEStorage::bytes;
        const bool isLimited = isText && m_columnInfos[i].length > 0 && m_columnInfos[i].length < QELongestText;
        const bool isSameKind =
            type == m_sqlTypes[i] || (isText && QEStorageOf(QEODBCColumn({}, type, size).type) == storage);
        if (!isSameKind || (isLimited && size != m_sqlSizes[i]))
            return true;
    }
    return false;
}

// Whether a limit can be added at the end of the statement. Small queries run thousands of times, so it is read once.
bool QEODBCStatement::takesLimit()
{
    if (m_takesLimit)
        return *m_takesLimit;
    static constexpr std::string_view last[] = {"LIMIT", "OFFSET", "FETCH", "FOR", "INTO", "LOCK", "PROCEDURE"};
    auto isLast = [](const QESQLToken& token) {
        return token.depth == 0
            && (token.text == u";" || std::ranges::any_of(last, [&](auto word) { return token.isKeyword(word); }));
    };
    const QEDialect& dialect = m_database.getDialect();
    m_takesLimit = dialect.takesLimit && QEIsSelect(m_sql) && std::ranges::none_of(QEScanSQL(m_sql, dialect), isLast);
    return *m_takesLimit;
}

QECode QEODBCStatement::setLimited(bool isLimited)
{
    if (std::exchange(m_isLimited, isLimited) == isLimited)
        return {};
    const KTString sql = isLimited ? m_sql + u"\nLIMIT " + KTString::fromInteger(firstCursorRows) : m_sql;
    if (!SQL_SUCCEEDED(SQLPrepareW(m_handle.get(), QEToODBC(sql.c_str()), SQL_NTS)))
        return QEODBCFail(SQL_HANDLE_STMT, m_handle.get());
    return {};
}

// Other parameters can give millions of rows, which the driver would read into memory.
QEResult<bool> QEODBCStatement::executeIfShort()
{
    if (m_database.getServer().cursors == QEODBCServer::Cursors::none || !takesLimit())
        return false;
    TRY(setLimited(true));
    TRY(executePlainly());
    SQLLEN count = -1;
    SQLRowCount(m_handle.get(), &count);
    if (count >= 0 && count < static_cast<SQLLEN>(firstCursorRows))
        return true;
    SQLFreeStmt(m_handle.get(), SQL_CLOSE);
    return false;
}

QECode QEODBCStatement::execute(std::span<const QEBoundValue> parameters, std::span<const QEType> types)
{
    const plat::ServerWait wait;
    {
        const std::scoped_lock lock(m_runningMutex); // An earlier run may have been cancelled.
        m_lastCancel = {};
    }
    close();
    m_parameters.clear();
    m_parameters.reserve(parameters.size()); // the driver keeps the places
    for (const QEBoundValue& parameter : parameters)
        m_parameters.emplace_back(TRY(QEPlainValue::read(parameter)), parameter.type);
    if (m_database.getServer().isLikeMySQL)
        std::ranges::for_each(m_parameters, &Parameter::useUtf8);
    if (m_database.getServer().isPostgreSQL)
        std::ranges::for_each(m_parameters, &Parameter::useDigits);

    // A table may have changed since the statement was prepared. MariaDB's driver tells that only when it prepares it.
    const bool mayHaveChanged = std::exchange(m_hasRun, true) && !m_isDescribedLate;
    constexpr std::u16string_view changed = u"The columns have changed since the statement was prepared.";
    if (mayHaveChanged && m_database.getServer().isLikeMySQL) {
        const bool isLimited = m_wasShort && takesLimit();
        m_isLimited = !isLimited; // It is prepared again in any case.
        TRY(setLimited(isLimited));
        if (hasOtherColumns(m_handle.get()))
            return QEFail(qe::databaseError, changed);
    }

    m_givenRows = 0;
    // A cursor costs some calls, which a statement that gives a few rows again and again does without.
    const bool mayHaveCursor = !m_isDescribedLate && m_place == Place::alone;
    const bool isShort = m_wasShort && mayHaveCursor && TRY(executeIfShort());
    if (!isShort && mayHaveCursor && (TRY(openCursor(QEODBCRows::stored)) || TRY(openCursor(QEODBCRows::computed)))) {
        m_reader = m_pieces->rows.get();
    } else {
        if (!isShort) {
            TRY(setLimited(false));
            TRY(executePlainly());
        }
        if (m_columnInfos.empty())
            return {};
        m_reader = m_handle.get();
    }
    if (mayHaveChanged && !m_database.getServer().isLikeMySQL && hasOtherColumns(m_reader))
        return QEFail(qe::databaseError, changed);
    layOut(types);
    return bindColumns();
}

// Of a procedure, the first result that has columns counts.
QECode QEODBCStatement::executePlainly()
{
    SQLHSTMT handle = m_handle.get();
    TRY(bindParameters(handle));
    SQLRETURN result = run(handle, SQLExecute);
    if (result == SQL_NO_DATA) // No row was changed.
        result = SQL_SUCCESS;
    while (m_isDescribedLate && SQL_SUCCEEDED(result)) {
        TRY(describeColumns());
        if (!m_columnInfos.empty())
            break;
        result = run(handle, SQLMoreResults);
    }
    return SQL_SUCCEEDED(result) || result == SQL_NO_DATA ? QECode() : QEODBCFail(SQL_HANDLE_STMT, handle);
}

void QEODBCStatement::close()
{
    const plat::ServerWait wait;
    if (m_reader)
        SQLFreeStmt(m_reader, SQL_CLOSE);
    m_reader = nullptr;
    m_pieces.reset();
    m_rowCount = 0;
    m_nextRow = 0;
    if (m_isDescribedLate) // The next run of a procedure may return other columns.
        m_columnInfos.clear();
}

// Returns false if the statement can't have one. If it is simply wrong, running it without a cursor tells why.
QEResult<bool> QEODBCStatement::openCursor(QEODBCRows kind)
{
    std::unique_ptr<QEODBCCursor> cursor = QEODBCCursor::create(m_database, m_sql, m_columnInfos.size(), kind);
    if (!cursor)
        return false;
    for (const QEODBCCursor::Step& step : cursor->writeOpening()) {
        const QEODBCStatementHandle handle = TRY(m_database.makeHandle());
        if (step.takesParameters)
            TRY(bindParameters(handle.get()));
        const SQLRETURN result = executeDirectly(handle.get(), step.sql);
        if (SQL_SUCCEEDED(result) || result == SQL_NO_DATA)
            continue;
        // After a lost connection, every further statement fails without the server's words.
        if (QECode code = QEODBCFail(SQL_HANDLE_STMT, handle.get());
            code == qe::stopped || code == qe::sourceNotReached)
            return code;
        return false;
    }
    QEODBCStatementHandle rows = TRY(m_database.makeHandle());
    m_pieces.reset(new Pieces {std::move(cursor), std::move(rows)});
    TRY(fetchFromCursor(firstCursorRows));
    return true;
}

SQLRETURN QEODBCStatement::executeDirectly(SQLHSTMT handle, const KTString& sql)
{
    return run(handle, [&](SQLHSTMT its) { return QEODBCRun(its, sql, m_database.getServer().isLikeMySQL); });
}

QECode QEODBCStatement::fetchFromCursor(std::size_t rowCount)
{
    SQLHSTMT rows = m_pieces->rows.get();
    SQLFreeStmt(rows, SQL_CLOSE);
    m_pieces->awaited = rowCount;
    const SQLRETURN result = executeDirectly(rows, m_pieces->cursor->writeFetch(m_givenRows, rowCount));
    return SQL_SUCCEEDED(result) ? QECode() : QEODBCFail(SQL_HANDLE_STMT, rows);
}

// --- Reading

QECode QEODBCStatement::readRows()
{
    const std::size_t blockSize = m_givenRows == 0 ? std::min(firstBlock, m_blockSize) : m_blockSize;
    SQLSetStmtAttrW(m_reader, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(blockSize), 0);
    m_rowCount = 0;
    m_nextRow = 0;
    m_longValues.clear();

    SQLRETURN result = run(m_reader, SQLFetch);
    if (result == SQL_NO_DATA && m_pieces && m_pieces->cursor && m_pieces->awaited == 0) {
        TRY(fetchFromCursor(cursorRows));
        TRY(bindColumns());
        result = run(m_reader, SQLFetch);
    }
    if (result == SQL_NO_DATA) {
        m_wasShort = m_givenRows < firstCursorRows;
        close();
        return {};
    }
    if (SQL_SUCCEEDED(result) && m_rowCount == 0)
        m_rowCount = 1; // as drivers do that know no blocks
    // With a block of several rows the driver calls it a success when some of them failed.
    auto states = std::span(m_rowStates).first(std::min<std::size_t>(m_rowCount, m_rowStates.size()));
    const bool hasFailed = result == SQL_SUCCESS_WITH_INFO && std::ranges::find(states, SQL_ROW_ERROR) != states.end();
    if (!SQL_SUCCEEDED(result) || hasFailed)
        return QEODBCFail(SQL_HANDLE_STMT, m_reader);

    m_givenRows += m_rowCount;
    if (m_pieces && m_pieces->cursor)
        m_pieces->awaited -= m_rowCount;
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        if (m_columns[i].isBound)
            m_columns[i].convert(m_rowCount);
        else
            TRY(readUnbound(i));
    }
    return {};
}

QECode QEODBCStatement::readUnbound(std::size_t index)
{
    Column& column = m_columns[index];
    const Column::Target target = column.getTarget();
    const SQLRETURN result = SQLGetData(m_reader, static_cast<SQLUSMALLINT>(index + 1), target.type, target.places,
        target.width, column.lengths.data());
    if (!SQL_SUCCEEDED(result))
        return QEODBCFail(SQL_HANDLE_STMT, m_reader);
    column.convert(1);
    if (column.hasLongValue(0)) { // Its rest can't be read any more after the next column.
        column.longValue = TRY(readLongValue(index, 0));
        column.put(0, column.longValue);
    }
    return {};
}

QECode QEODBCStatement::fetch(QEBlock& block)
{
    const plat::ServerWait wait;
    block.rowCount = 0;
    if (m_nextRow == m_rowCount && m_reader)
        TRY(readRows());
    const std::size_t first = m_nextRow;
    TRY(readLongValues());
    block.rowCount = m_nextRow - first;
    block.columns.clear();
    for (const Column& column : m_columns) {
        const std::vector<std::byte>& values = column.values.empty() ? column.places : column.values;
        block.columns.push_back({.storage = column.storage,
            .values = values.data() + first * column.valueSize,
            .nulls = column.nulls.data() + first,
            .largeNumbers = column.largeNumbers.empty() ? nullptr : column.largeNumbers.data() + first});
    }
    return {};
}

// Advances to the row at which the block ends: the last one, unless long values fill the memory before.
QECode QEODBCStatement::readLongValues()
{
    const bool canBeLong = std::ranges::any_of(m_columns, &Column::canBeLong);
    std::size_t memory = 0;
    m_longValues.clear();
    while (m_nextRow < m_rowCount && memory < longValueMemory) {
        if (!canBeLong) {
            m_nextRow = m_rowCount;
            break;
        }
        for (std::size_t i = 0; i < m_columns.size(); ++i) {
            Column& column = m_columns[i];
            if (!column.isBound || !column.hasLongValue(m_nextRow))
                continue;
            m_longValues.push_back(TRY(readLongValue(i, m_nextRow)));
            memory += m_longValues.back().size();
            column.put(m_nextRow, m_longValues.back());
        }
        ++m_nextRow;
    }
    return {};
}

QEResult<std::vector<std::byte>> QEODBCStatement::readLongValue(std::size_t index, std::size_t row)
{
    const Column& column = m_columns[index];
    std::vector<std::byte> value;
    SQLLEN left = column.lengths[row];
    if (column.isBound) {
        // It comes once more from its beginning.
        if (!SQL_SUCCEEDED(SQLSetPos(m_reader, row + 1, SQL_POSITION, SQL_LOCK_NO_CHANGE)))
            return QEODBCFail(SQL_HANDLE_STMT, m_reader);
    } else {
        auto beginning = column.bytesAt(row);
        value.assign(beginning.begin(), beginning.end());
        if (left != SQL_NO_TOTAL)
            left -= std::ssize(value);
    }
    while (left != 0) {
        const std::size_t before = value.size();
        const bool isPromised = left != SQL_NO_TOTAL;
        const std::size_t room = isPromised ? static_cast<std::size_t>(left) : longValuePiece;
        value.resize(before + room + column.endSize());
        const SQLRETURN result = SQLGetData(m_reader, static_cast<SQLUSMALLINT>(index + 1), column.cType,
            value.data() + before, static_cast<SQLLEN>(room + column.endSize()), &left);
        if (result == SQL_NO_DATA && isPromised)
            return QEFail(qe::cannotRead, KTString(u"The driver has lost a value of the column ") + column.name + u".");
        if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA)
            return QEODBCFail(SQL_HANDLE_STMT, m_reader);
        const std::size_t got = result == SQL_NO_DATA ? 0
            : left == SQL_NO_TOTAL                    ? room
                                                      : std::min<std::size_t>(left, room);
        value.resize(before + got);
        if (result != SQL_SUCCESS_WITH_INFO)
            break;
        if (left != SQL_NO_TOTAL)
            left -= static_cast<SQLLEN>(got);
    }
    return value;
}
