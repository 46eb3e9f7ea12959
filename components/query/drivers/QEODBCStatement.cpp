#include "query/drivers/QEODBC.h"

static constexpr std::size_t blockMemory = 256 * 1024;
static constexpr std::size_t largestBlock = 500; // rows
static constexpr std::size_t firstBlock = 20; // so that it comes soon
static constexpr std::size_t longValueMemory = 4 * 1024 * 1024; // of one block
static constexpr std::size_t longValuePiece = 64 * 1024; // where the driver doesn't tell the length
static constexpr std::size_t longestPlace = 514; // bytes for a text in a block
static constexpr std::size_t firstCursorRows = 100;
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
    std::string digits; // of a decimal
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
    digits = QEWriteDecimal(decimal);
    scale = decimal.scale;
    describe(SQL_C_CHAR, SQL_DECIMAL, digits.size(), digits.size());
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

QECode QEODBCStatement::bindParameters(SQLHSTMT handle)
{
    SQLUSMALLINT number = 0;
    for (Parameter& parameter : m_parameters) {
        const void* data = parameter.data ? parameter.data : &parameter.place;
        if (!parameter.digits.empty())
            data = parameter.digits.data();
        SQLRETURN result =
            SQLBindParameter(handle, ++number, SQL_PARAM_INPUT, parameter.cType, parameter.sqlType, parameter.size,
                parameter.scale, const_cast<void*>(data), std::max<SQLLEN>(parameter.length, 0), &parameter.length);
        if (!SQL_SUCCEEDED(result))
            return QEODBCFail(SQL_HANDLE_STMT, handle);
    }
    return {};
}

// --- Columns

struct QEODBCStatement::Column {
    QEType type = QEType::unknown;
    SQLSMALLINT cType = SQL_C_WCHAR;
    QEStorage storage = QEStorage::text;
    bool canBeLong = false;
    bool isBound = true; // else its values are asked for one by one

    // As the driver fills them: a place for each row, and how long its value is.
    std::size_t width = 0;
    std::vector<std::byte> places;
    std::vector<SQLLEN> lengths;

    // As a block has them. Numbers are there already.
    std::size_t valueSize = 0;
    std::vector<std::byte> values;
    std::vector<std::uint8_t> nulls;

    Column(QEType declared, SQLSMALLINT sqlType, std::uint32_t length, QEType wanted);

    std::size_t endSize() const { return cType == SQL_C_WCHAR ? sizeof(char16_t) : cType == SQL_C_CHAR ? 1 : 0; }
    bool isCut(std::size_t row) const
    {
        return lengths[row] == SQL_NO_TOTAL || lengths[row] > static_cast<SQLLEN>(width - endSize());
    }
    template <typename T>
    const T& at(std::size_t row) const
    {
        return *reinterpret_cast<const T*>(places.data() + row * width);
    }
    std::span<const std::byte> bytesAt(std::size_t row) const
    {
        std::size_t size = isCut(row) ? width - endSize() : static_cast<std::size_t>(lengths[row]);
        return {places.data() + row * width, size};
    }
    std::string_view textAt(std::size_t row) const
    {
        auto bytes = bytesAt(row);
        return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
    }

    void put(std::size_t row, std::span<const std::byte> bytes); // of a text or blob
    void convert(std::size_t rowCount);

private:
    template <typename Value, typename Read>
    void convertAs(std::size_t rowCount, Read read);
};

QEODBCStatement::Column::Column(QEType declared, SQLSMALLINT sqlType, std::uint32_t length, QEType wanted)
{
    type = QETypeToRead(declared, wanted);
    storage = QEStorageOf(type);
    // Drivers convert some types into others, but give up the whole block when a single value doesn't fit.
    bool isAsDeclared = storage == QEStorageOf(declared);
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
        bool isFloating = sqlType == SQL_FLOAT || sqlType == SQL_REAL || sqlType == SQL_DOUBLE;
        cType = isFloating ? SQL_C_DOUBLE : SQL_C_CHAR;
        width = isFloating ? sizeof(double) : 64;
        valueSize = sizeof(plat::Decimal);
        break;
    }
    case QEStorage::moment:
        // Places of a fixed type follow each other without gaps, whatever width is given.
        if (!isAsDeclared) {
            cType = SQL_C_CHAR;
            width = 64;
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
        // Databases count characters, some of which take two units here.
        canBeLong = length == 0 || length > longestPlace;
        width = canBeLong ? longestPlace : std::min(2 * std::size_t {length}, longestPlace);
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

void QEODBCStatement::Column::put(std::size_t row, std::span<const std::byte> bytes)
{
    if (storage == QEStorage::bytes)
        reinterpret_cast<std::span<const std::byte>*>(values.data())[row] = bytes;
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
        std::optional<Value> value = read(row);
        nulls[row] = !value;
        if (value)
            target[row] = *value;
    }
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
    for (std::size_t row = 0; row < rowCount; ++row)
        nulls[row] = lengths[row] == SQL_NULL_DATA;
    switch (storage) {
    case QEStorage::integer:
    case QEStorage::real:
        break;
    case QEStorage::decimal:
        if (cType == SQL_C_DOUBLE)
            convertAs<plat::Decimal>(rowCount, [this](std::size_t row) { return QEDecimalOf(at<double>(row)); });
        else
            convertAs<plat::Decimal>(rowCount, [this](std::size_t row) { return QEReadDecimal(textAt(row)); });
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
            info.type, m_sqlTypes[i], info.length, i < types.size() ? types[i] : QEType::unknown);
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
        if (column.storage != QEStorage::integer && column.storage != QEStorage::real)
            column.values.resize(m_blockSize * column.valueSize);
    }
}

QECode QEODBCStatement::bindColumns()
{
    SQLHSTMT handle = m_reader;
    SQLFreeStmt(handle, SQL_UNBIND);
    SQLSetStmtAttrW(handle, SQL_ATTR_ROWS_FETCHED_PTR, &m_rowCount, 0);
    SQLSetStmtAttrW(handle, SQL_ATTR_ROW_STATUS_PTR, m_rowStates.data(), 0);
    SQLUSMALLINT number = 0;
    for (Column& column : m_columns) {
        ++number;
        if (!column.isBound)
            continue;
        SQLRETURN result = SQLBindCol(handle, number, column.cType, column.places.data(),
            static_cast<SQLLEN>(column.width), column.lengths.data());
        if (!SQL_SUCCEEDED(result))
            return QEODBCFail(SQL_HANDLE_STMT, handle);
    }
    return {};
}

// --- Running

// A cursor of the database. Its rows are fetched in pieces.
struct QEODBCStatement::Cursor {
    QEODBCDatabase& database;
    KTString name;
    QEODBCStatementHandle rows;
    std::size_t awaited = 0; // rows that the current piece still lacks

    ~Cursor() { database.endCursor(name); }
};

QEODBCStatement::QEODBCStatement(QEODBCDatabase& database, QEODBCStatementHandle handle, std::u16string_view sql)
    : m_database(database)
    , m_handle(std::move(handle))
    , m_sql(sql)
{
}

QEODBCStatement::~QEODBCStatement() = default;

template <typename Call>
SQLRETURN QEODBCStatement::run(SQLHSTMT handle, Call call)
{
    auto setRunning = [this](SQLHSTMT running) {
        std::scoped_lock lock(m_runningMutex);
        m_running = running;
    };
    setRunning(handle);
    SQLRETURN result = call(handle);
    setRunning(nullptr);
    return result;
}

void QEODBCStatement::cancel()
{
    std::scoped_lock lock(m_runningMutex);
    if (m_running)
        SQLCancel(m_running);
}

QECode QEODBCStatement::prepare()
{
    if (!SQL_SUCCEEDED(SQLPrepareW(m_handle.get(), QEToODBC(m_sql.c_str()), SQL_NTS)))
        return QEODBCFail(SQL_HANDLE_STMT, m_handle.get());
    return describeColumns();
}

QECode QEODBCStatement::describeColumns()
{
    SQLHSTMT handle = m_handle.get();
    SQLSMALLINT count = 0;
    if (!SQL_SUCCEEDED(SQLNumResultCols(handle, &count)))
        return QEODBCFail(SQL_HANDLE_STMT, handle);
    for (SQLUSMALLINT number = 1; number <= count; ++number) {
        char16_t name[256] = u"";
        char16_t typeName[128] = u"";
        SQLSMALLINT type = 0;
        SQLULEN size = 0;
        SQLRETURN result =
            SQLDescribeColW(handle, number, QEToODBC(name), std::size(name), nullptr, &type, &size, nullptr, nullptr);
        if (!SQL_SUCCEEDED(result))
            return QEODBCFail(SQL_HANDLE_STMT, handle);
        SQLColAttributeW(handle, number, SQL_DESC_TYPE_NAME, typeName, sizeof typeName, nullptr, nullptr);
        m_columnInfos.push_back(QEODBCColumn(name, type, size, typeName));
        m_sqlTypes.push_back(type);
    }
    return {};
}

QECode QEODBCStatement::execute(std::span<const QEBoundValue> parameters, std::span<const QEType> types)
{
    close();
    m_parameters.clear();
    m_parameters.reserve(parameters.size()); // the driver keeps the places
    for (const QEBoundValue& parameter : parameters)
        m_parameters.emplace_back(TRY(QEPlainValue::read(parameter)), parameter.type);

    m_givenRows = 0;
    // A cursor costs some calls, which a statement that gives a few rows again and again does without.
    if (m_database.hasCursors() && !m_columnInfos.empty() && !m_wasShort && openCursor().succeeded()) {
        TRY(fetchFromCursor(firstCursorRows));
        m_reader = m_cursor->rows.get();
    } else {
        TRY(bindParameters(m_handle.get()));
        SQLRETURN result = run(m_handle.get(), SQLExecute);
        if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA)
            return QEODBCFail(SQL_HANDLE_STMT, m_handle.get());
        if (m_columnInfos.empty()) // procedures may tell what they give only now
            TRY(describeColumns());
        if (m_columnInfos.empty())
            return {};
        m_reader = m_handle.get();
    }
    layOut(types);
    return bindColumns();
}

void QEODBCStatement::close()
{
    if (m_reader)
        SQLFreeStmt(m_reader, SQL_CLOSE);
    m_reader = nullptr;
    m_cursor.reset();
    m_rowCount = 0;
    m_nextRow = 0;
}

// Fails for statements that can't have one, such as calls of procedures.
QECode QEODBCStatement::openCursor()
{
    QEODBCStatementHandle declaration = TRY(m_database.makeHandle());
    QEODBCStatementHandle rows = TRY(m_database.makeHandle());
    std::unique_ptr<Cursor> cursor(new Cursor {m_database, TRY(m_database.beginCursor()), std::move(rows)});
    KTString sql = KTString(u"DECLARE ") + cursor->name + u" NO SCROLL CURSOR FOR " + m_sql;
    TRY(bindParameters(declaration.get()));
    SQLRETURN result = run(
        declaration.get(), [&sql](SQLHSTMT handle) { return SQLExecDirectW(handle, QEToODBC(sql.c_str()), SQL_NTS); });
    if (!SQL_SUCCEEDED(result))
        return QEODBCFail(SQL_HANDLE_STMT, declaration.get());
    m_cursor = std::move(cursor);
    return {};
}

QECode QEODBCStatement::fetchFromCursor(std::size_t rowCount)
{
    SQLHSTMT rows = m_cursor->rows.get();
    SQLFreeStmt(rows, SQL_CLOSE);
    KTString sql;
    sql.formatInt32u(static_cast<std::uint32_t>(rowCount));
    sql = KTString(u"FETCH ") + sql + u" FROM " + m_cursor->name;
    m_cursor->awaited = rowCount;
    SQLRETURN result =
        run(rows, [&sql](SQLHSTMT handle) { return SQLExecDirectW(handle, QEToODBC(sql.c_str()), SQL_NTS); });
    return SQL_SUCCEEDED(result) ? QECode() : QEODBCFail(SQL_HANDLE_STMT, rows);
}

// --- Reading

QECode QEODBCStatement::readRows()
{
    std::size_t blockSize = m_givenRows == 0 ? std::min(firstBlock, m_blockSize) : m_blockSize;
    SQLSetStmtAttrW(m_reader, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(blockSize), 0);
    m_rowCount = 0;
    m_nextRow = 0;
    m_longValues.clear();

    SQLRETURN result = run(m_reader, SQLFetch);
    if (result == SQL_NO_DATA && m_cursor && m_cursor->awaited == 0) {
        TRY(fetchFromCursor(cursorRows));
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
    bool hasFailed = result == SQL_SUCCESS_WITH_INFO && std::ranges::find(states, SQL_ROW_ERROR) != states.end();
    if (!SQL_SUCCEEDED(result) || hasFailed)
        return QEODBCFail(SQL_HANDLE_STMT, m_reader);

    m_givenRows += m_rowCount;
    if (m_cursor)
        m_cursor->awaited -= m_rowCount;
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        if (!m_columns[i].isBound)
            TRY(readUnbound(i));
        m_columns[i].convert(m_rowCount);
    }
    return {};
}

QECode QEODBCStatement::readUnbound(std::size_t index)
{
    Column& column = m_columns[index];
    SQLRETURN result = SQLGetData(m_reader, static_cast<SQLUSMALLINT>(index + 1), column.cType, column.places.data(),
        static_cast<SQLLEN>(column.width), column.lengths.data());
    return SQL_SUCCEEDED(result) ? QECode() : QEODBCFail(SQL_HANDLE_STMT, m_reader);
}

QECode QEODBCStatement::fetch(QEBlock& block)
{
    block.rowCount = 0;
    if (m_nextRow == m_rowCount && m_reader)
        TRY(readRows());
    std::size_t first = m_nextRow;
    TRY(readLongValues());
    block.rowCount = m_nextRow - first;
    block.columns.clear();
    for (const Column& column : m_columns) {
        const std::vector<std::byte>& values = column.values.empty() ? column.places : column.values;
        block.columns.push_back({.storage = column.storage,
            .values = values.data() + first * column.valueSize,
            .nulls = column.nulls.data() + first});
    }
    return {};
}

// Advances to the row at which the block ends: the last one, unless long values fill the memory before.
QECode QEODBCStatement::readLongValues()
{
    bool canBeLong = std::ranges::any_of(m_columns, &Column::canBeLong);
    std::size_t memory = 0;
    m_longValues.clear();
    while (m_nextRow < m_rowCount && memory < longValueMemory) {
        if (!canBeLong) {
            m_nextRow = m_rowCount;
            break;
        }
        for (std::size_t i = 0; i < m_columns.size(); ++i) {
            Column& column = m_columns[i];
            if (!column.canBeLong || column.nulls[m_nextRow] || !column.isCut(m_nextRow))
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
        std::size_t before = value.size();
        std::size_t room = left == SQL_NO_TOTAL ? longValuePiece : static_cast<std::size_t>(left);
        value.resize(before + room + column.endSize());
        SQLRETURN result = SQLGetData(m_reader, static_cast<SQLUSMALLINT>(index + 1), column.cType,
            value.data() + before, static_cast<SQLLEN>(room + column.endSize()), &left);
        if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA)
            return QEODBCFail(SQL_HANDLE_STMT, m_reader);
        std::size_t got = result == SQL_NO_DATA ? 0 : left == SQL_NO_TOTAL ? room : std::min<std::size_t>(left, room);
        value.resize(before + got);
        if (result != SQL_SUCCESS_WITH_INFO)
            break;
        if (left != SQL_NO_TOTAL)
            left -= static_cast<SQLLEN>(got);
    }
    return value;
}
