/*
 * Runs one prepared SQLite statement and hands its rows over in blocks of columns. execute() binds
 * the parameters, takes the first step and chooses a reader for each column; fetch() then lets
 * readRow() fill the cells that makeRoom() has laid out, and moves on with findRow(). m_hasRow
 * links them: it is set while SQLite stands on a row that no block has taken yet. Texts of a
 * block's last row may still lie in SQLite's own memory, so a block is good only until the next
 * call of fetch(), execute() or close().
 */
#include "query/drivers/QESQLite.h"

#include "query/drivers/QEValues.h"

// The field isn't null.
static std::string_view textIn(sqlite3_value* field)
{
    // The text has to be asked for before its length: the first call may convert the value to
    // UTF-8, and the second then counts the bytes of that form.
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(field));
    if (!text)
        throw std::bad_alloc();
    return {text, static_cast<std::size_t>(sqlite3_value_bytes(field))};
}

// How the value of a column is read for each storage. What can't be read that way counts as null.
struct QESQLiteStatement::Readers {
    // Blobs and nulls are no numbers, and a text is one only if all of it can be read so. Integers
    // beyond 2^53 may lose their last digits here.
    static std::optional<double> numberIn(sqlite3_value* field)
    {
        const int type = sqlite3_value_type(field);
        if (type == SQLITE_FLOAT || type == SQLITE_INTEGER)
            return sqlite3_value_double(field);
        if (type != SQLITE_TEXT)
            return {};
        return QEReadNumber(textIn(field));
    }

    static void integer(sqlite3_value* field, const QECells& cells, Row row)
    {
        // Read directly, since a double would turn 9007199254740993 into 9007199254740992.
        if (sqlite3_value_type(field) == SQLITE_INTEGER)
            return cells.put<std::int64_t>(row.number, sqlite3_value_int64(field));
        auto number = numberIn(field);
        // 2^63 is the first number that std::int64_t can't hold, and converting it would be
        // undefined. Halves go to the even side: the text "2.5" gives 2, and "3.5" gives 4.
        if (number && std::abs(*number) < 0x1p63)
            cells.put(row.number, static_cast<std::int64_t>(roundeven(*number)));
    }

    static void flag(sqlite3_value* field, const QECells& cells, Row row)
    {
        std::optional<bool> value;
        // A number decides first, so the text "0.0" is false. Only a text that is no number is
        // looked up among the words.
        if (auto number = numberIn(field))
            value = *number != 0;
        else if (sqlite3_value_type(field) == SQLITE_TEXT)
            value = QEReadFlag(textIn(field));
        if (value)
            cells.put<std::int64_t>(row.number, *value);
    }

    static void real(sqlite3_value* field, const QECells& cells, Row row)
    {
        if (auto number = numberIn(field))
            cells.put(row.number, *number);
    }

    static void decimal(sqlite3_value* field, const QECells& cells, Row row)
    {
        // The type is taken before the text, because SQLite leaves it undefined after a
        // conversion. An integer goes through its text to keep all digits.
        const int type = sqlite3_value_type(field);
        std::optional<plat::Decimal> value;
        if (type == SQLITE_FLOAT)
            value = QEDecimalOf(sqlite3_value_double(field));
        else if (type == SQLITE_INTEGER || type == SQLITE_TEXT)
            value = QEReadDecimal(textIn(field));
        // What exceeds a decimal is put as a double. 1e30, for example, needs more than 96 bits,
        // so QEDecimalOf() gives nothing and putLarge() gets the number.
        if (value)
            cells.put(row.number, *value);
        else if (auto number = numberIn(field))
            cells.putLarge(row.number, *number);
    }

    template <QEType type>
    static void moment(sqlite3_value* field, const QECells& cells, Row row)
    {
        std::optional<QEMoment> value;
        // A text that holds just a number isn't taken for a moment. Only values that SQLite stores
        // as numbers go to QESQLiteMoment().
        if (sqlite3_value_type(field) == SQLITE_TEXT)
            value = QEReadMoment(textIn(field), type);
        else if (auto number = numberIn(field))
            value = QESQLiteMoment(*number, type);
        if (value)
            cells.put(row.number, *value);
    }

    static void text(sqlite3_value* field, const QECells& cells, Row row)
    {
        if (sqlite3_value_type(field) != SQLITE_NULL)
            cells.put(row.number, row.texts.keep(textIn(field)));
    }

    static void bytes(sqlite3_value* field, const QECells& cells, Row row)
    {
        if (sqlite3_value_type(field) == SQLITE_NULL)
            return;
        const auto* data = static_cast<const char*>(sqlite3_value_blob(field));
        const std::string_view kept = row.texts.keep({data, static_cast<std::size_t>(sqlite3_value_bytes(field))});
        cells.put(row.number, std::as_bytes(std::span(kept)));
    }

    static Reader choose(QEType type)
    {
        switch (QEStorageOf(type)) {
        case QEStorage::integer:
            // Both have the same storage, but readRow() tells them apart by the function, and lets
            // only columns read by integer() switch to fractions.
            return type == QEType::boolean ? flag : integer;
        case QEStorage::real:
            return real;
        case QEStorage::decimal:
            return decimal;
        case QEStorage::moment:
            return type == QEType::date ? moment<QEType::date>
                : type == QEType::time  ? moment<QEType::time>
                                        : moment<QEType::dateTime>;
        case QEStorage::bytes:
            return bytes;
        case QEStorage::text:
        case QEStorage::utf8:
            break;
        }
        return text;
    }
};

void QESQLiteTexts::allocate()
{
    // The memory stays for later blocks and runs. It needs no initial content, as keep() fills
    // each part before it gives out a view of it.
    if (!m_memory)
        m_memory = std::make_unique_for_overwrite<char[]>(size);
}

std::string_view QESQLiteTexts::keep(std::string_view value)
{
    // What doesn't fit isn't copied: the result is then the caller's own view, which the next step
    // of SQLite makes invalid. Setting m_used to the whole size records this, and fetch() ends the
    // block with that row. Because of the >=, copies alone never use up the last byte.
    if (!m_memory || value.size() >= size - m_used) {
        m_used = size;
        return value;
    }
    char* copy = m_memory.get() + m_used;
    std::ranges::copy(value, copy);
    m_used += value.size();
    return {copy, value.size()};
}

// What a value says about a column without a declared type. Its other rows may have fractions where this one has none.
static std::string_view declarationOf(int valueType)
{
    switch (valueType) {
    case SQLITE_INTEGER:
    case SQLITE_FLOAT:
        return "REAL";
    case SQLITE_TEXT:
        return "TEXT";
    case SQLITE_BLOB:
        return "BLOB";
    default:
        return "";
    }
}

QESQLiteStatement::QESQLiteStatement(QESQLiteDatabase& database, QESQLiteHandle<sqlite3_stmt> handle)
    : m_database(database)
    , m_handle(std::move(handle))
    , m_declared(describe())
    , m_columns(m_declared)
{
    // m_declared stays as the statement was prepared, while m_columns also takes on the types that
    // the rows of a run show.
    m_schemaVersion = getSchemaVersion();
}

// An expression on a column doesn't tell when the column has changed.
KTString QESQLiteStatement::getSchemaVersion() const
{
    // Columns declared without a type or as NUM are unknown too. If there are none, describe()
    // alone shows a change.
    const bool hasExpression = std::ranges::find(m_declared, QEType::unknown, &QEColumnInfo::type) != m_declared.end();
    return hasExpression ? m_database.getSchemaVersion() : KTString();
}

std::vector<QEColumnInfo> QESQLiteStatement::describe() const
{
    std::vector<QEColumnInfo> columns;
    const int count = sqlite3_column_count(m_handle.get());
    for (int i = 0; i < count; ++i) {
        const auto* name = static_cast<const char16_t*>(sqlite3_column_name16(m_handle.get(), i));
        if (!name)
            throw std::bad_alloc();
        // SQLite has no declaration for an expression, and the type is unknown then.
        const char* declaration = sqlite3_column_decltype(m_handle.get(), i);
        columns.push_back(QESQLiteColumn(name, declaration ? declaration : ""));
    }
    return columns;
}

std::string QESQLiteWholeDigits(std::uint64_t number)
{
    // Zeros fill it up to 20 digits, the length of 18446744073709551615. So such texts sort like
    // their numbers, and 00000000000000000005 comes before 00000000000000000010.
    std::string digits = std::to_string(number);
    digits.insert(0, std::numeric_limits<std::uint64_t>::digits10 + 1 - digits.size(), '0');
    return digits;
}

int QESQLiteBinder::operator()(const plat::Decimal& value) const
{
    // SQLite has no decimals, and keeps the nearest number of one that was written into it. So this one has to be the
    // same, which holds as long as both parts of the quotient are exact.
    static constexpr int greatestExactPower = 22;
    const bool isWhole = value.high == 0 && value.scale == 0 && !value.sign;
    // A double holds whole numbers below 2^53 and powers of ten up to 10^22 exactly, so the
    // division rounds only once: 12.34 has low 1234 and scale 2, and is bound as 1234 / 100. Other
    // values go as an integer if they are whole, not negative and fit, or else as text.
    if (value.high != 0 || value.low >= (1ull << 53) || value.scale > greatestExactPower) {
        if (isWhole && std::in_range<std::int64_t>(value.low))
            return (*this)(static_cast<std::int64_t>(value.low));
        return (*this)(std::string_view(isWhole ? QESQLiteWholeDigits(value.low) : QEWriteDecimal(value)));
    }
    const double number = static_cast<double>(value.low) / std::pow(10.0, value.scale);
    return (*this)(value.sign ? -number : number);
}

int QESQLiteBinder::operator()(const QEMoment& value) const { return (*this)(std::string_view(QEWriteMoment(value))); }

// Without data a text or blob would be null.
int QESQLiteBinder::operator()(std::string_view value) const
{
    // SQLITE_TRANSIENT makes SQLite copy the text during the call. The strings that the operators
    // above pass are gone right after it, and so is each value in execute() before the statement
    // runs.
    return sqlite3_bind_text64(
        statement, place, value.data() ? value.data() : "", value.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

int QESQLiteBinder::operator()(std::u16string_view value) const
{
    const char16_t* data = value.data() ? value.data() : u"";
    // The length is in bytes, not in characters.
    return sqlite3_bind_text64(statement, place, reinterpret_cast<const char*>(data), value.size() * sizeof(char16_t),
        SQLITE_TRANSIENT, SQLITE_UTF16LE);
}

int QESQLiteBinder::operator()(std::span<const std::byte> value) const
{
    const void* data = value.data() ? static_cast<const void*>(value.data()) : "";
    return sqlite3_bind_blob64(statement, place, data, value.size(), SQLITE_TRANSIENT);
}

QECode QESQLiteStatement::execute(std::span<const QEBoundValue> parameters, std::span<const QEType> types)
{
    // SQLite refuses new values while a statement is running, so it is reset first.
    close();
    m_cancelCount = 0;
    sqlite3_stmt* statement = m_handle.get();

    // A place without a new value would keep that of the last run, because a reset doesn't clear
    // it.
    if (std::ssize(parameters) != sqlite3_bind_parameter_count(statement))
        return QEFail(plat::E_INVALIDARG, u"The number of values differs from that of the parameters.");
    for (int place = 1; const QEBoundValue& parameter : parameters) {
        const QEPlainValue value = TRY(QEPlainValue::read(parameter));
        if (std::visit(QESQLiteBinder {statement, place++}, value.getContent()) != SQLITE_OK)
            return m_database.fail();
    }

    // The first step is taken here and not in fetch(), since SQLite notices a changed schema only
    // then, and the first row has to tell the types of columns that declare none.
    m_hasRow = TRY(m_database.step(statement, this));
    // SQLite has prepared it anew when the database has changed, and maybe the columns with it.
    if (sqlite3_stmt_status(statement, SQLITE_STMTSTATUS_REPREPARE, true) > 0
        && (describe() != m_declared || getSchemaVersion() != m_schemaVersion))
        return QEFail(qe::columnMissing, u"The columns have changed since the statement was prepared.");

    m_readers.clear();
    m_untyped.clear();
    m_blockColumns.clear();
    m_room = 0; // since the columns may have changed
    for (int i = 0; i < std::ssize(m_columns); ++i) {
        auto index = static_cast<std::size_t>(i);
        QEType type = QETypeToRead(m_declared[index].type, index < types.size() ? types[index] : QEType::unknown);
        if (type == QEType::unknown) { // An earlier run may have had a row of another kind.
            QEColumnInfo& column = m_columns[index];
            // Without a row, or with a null in it, the type stays unknown. readRow() then waits
            // for a value to complete m_columns, but the column is still read as text for the
            // whole run.
            column = QESQLiteColumn(column.name, m_hasRow ? declarationOf(sqlite3_column_type(statement, i)) : "");
            type = column.type;
            if (type == QEType::unknown)
                m_untyped.push_back(index);
        }
        const QEStorage storage = QEStorageOf(type);
        m_readers.push_back(Readers::choose(type));
        m_blockColumns.push_back({.storage = storage == QEStorage::text ? QEStorage::utf8 : storage});
    }
    return {};
}

void QESQLiteStatement::makeRoom(std::size_t rowCount)
{
    if (rowCount <= m_room)
        return;
    const std::size_t size = QECells::getMemorySize(rowCount);
    // The memory only grows, and each column has an equal part of it. Cells point into it, so they
    // are made anew below, and the block's columns with them.
    if (m_memorySize < m_readers.size() * size) {
        m_memorySize = m_readers.size() * size;
        m_memory = std::make_unique_for_overwrite<std::byte[]>(m_memorySize);
    }
    m_cells.clear();
    for (std::size_t i = 0; i < m_readers.size(); ++i) {
        m_cells.emplace_back(&m_memory[i * size], rowCount);
        m_blockColumns[i] = m_cells[i].asColumn(m_blockColumns[i].storage);
    }
    // A single row needs no copies, since SQLite keeps its values until the next step, which comes
    // with the next block at the earliest.
    if (rowCount > 1)
        m_texts.allocate();
    m_room = rowCount;
}

QECode QESQLiteStatement::findRow()
{
    // Stepping a finished statement would start it again from its first row.
    if (!m_hasRow && sqlite3_stmt_busy(m_handle.get())) // which it isn't any more after the last row
        m_hasRow = TRY(m_database.step(m_handle.get(), this));
    return {};
}

bool QESQLiteStatement::readRow(std::size_t number)
{
    // This has to come before the readers, which may convert a value and so make its type
    // undefined. A column leaves the list with its first value that isn't null.
    std::erase_if(m_untyped, [this](std::size_t index) {
        QEColumnInfo& column = m_columns[index];
        column =
            QESQLiteColumn(column.name, declarationOf(sqlite3_column_type(m_handle.get(), static_cast<int>(index))));
        return column.type != QEType::unknown;
    });
    for (std::size_t i = 0; i < m_readers.size(); ++i) {
        const QECells& cells = m_cells[i];
        // A reader puts nothing for a value that it can't read, so what an earlier block left in
        // the cell has to go first.
        cells.clear(number);
        // SQLite allows reading such a value directly, because the connection is opened without a mutex.
        sqlite3_value* value = sqlite3_column_value(m_handle.get(), static_cast<int>(i));
        // A block's column has one storage, which its first row sets. A later row that needs the
        // other one ends the block: it isn't counted, m_hasRow stays set, and the next block
        // starts with it as row 0. If 1, 2 and 2.5 follow each other within a block, it ends after
        // 2, and the next one holds real numbers. Nulls fit both.
        if (m_readers[i] == Readers::integer) {
            const int type = sqlite3_value_type(value);
            const QEStorage storage = type == SQLITE_FLOAT ? QEStorage::real : QEStorage::integer;
            if (number == 0)
                m_blockColumns[i].storage = storage;
            else if (storage != m_blockColumns[i].storage && type != SQLITE_NULL)
                return false;
            if (type == SQLITE_FLOAT) {
                cells.put(number, sqlite3_value_double(value));
                continue;
            }
        }
        m_readers[i](value, cells, {number, m_texts});
    }
    return true;
}

QECode QESQLiteStatement::fetch(QEBlock& block)
{
    constexpr std::size_t mostRows = 80; // so that a reader of 200 rows needs few others
    block.rowCount = 0;
    if (m_failure.failed()) {
        plat::setErrorInfo(std::exchange(m_failureInfo, {}));
        return std::exchange(m_failure, {});
    }
    TRY(findRow());
    // Unless something ends them earlier, blocks have 1, 1, 2, 4 and so on up to 64 rows, 128
    // together, and then 80 each. Who needs only the first row doesn't wait for more.
    const std::size_t wantedRows = std::clamp<std::size_t>(m_givenRows, 1, mostRows);
    makeRoom(wantedRows == 1 ? 1 : mostRows);
    m_texts.clear();
    std::size_t count = 0;
    while (m_hasRow && readRow(count)) {
        // The row is taken from here on. A full block ends without another step, which would
        // destroy the views that keep() didn't copy.
        m_hasRow = false;
        if (++count == wantedRows || m_texts.isFull())
            break;
        const QECode code = findRow();
        // A cancelled run drops the rows read so far, as block.rowCount is still 0.
        if (code.failed() && isCancelled())
            return code;
        if (code.failed()) { // after rows that are sound
            // The next call reports it, with the error information of this moment, which other
            // calls could replace until then.
            m_failure = code;
            m_failureInfo = plat::getErrorInfo();
        }
    }
    block.columns = m_blockColumns;
    block.rowCount = count;
    m_givenRows += count;
    return {};
}

// It is called each millisecond until the statement has stopped. SQLite counts the rows of a table in one go, which in
// a damaged file never ends, and looks only for an interrupt then. That would also end other reports' statements, so it
// is the last resort.
void QESQLiteStatement::cancel()
{
    constexpr int patience = 1000;
    // With a call each millisecond this happens after about a second.
    if (++m_cancelCount > patience)
        m_database.interrupt();
}

void QESQLiteStatement::close()
{
    // The result isn't needed: it only repeats the failure of the last step. Values of the current
    // row that weren't copied are invalid after this.
    sqlite3_reset(m_handle.get());
    m_hasRow = false;
    m_givenRows = 0;
    m_failure = {};
    m_failureInfo = nullptr;
    m_takenMemory = 0;
}
