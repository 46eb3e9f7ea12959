#pragma once

#include "platform/files/FileIdentity.h"
#include "query/base/QEPatience.h"
#include "query/drivers/QEDrivers.h"
#include "query/drivers/QEValues.h"

#include <sqlite3.h>

// Declarations shared by the files of the SQLite driver.

struct QESQLiteDeleter {
    void operator()(sqlite3* database) const { sqlite3_close_v2(database); }
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
template <typename T>
using QESQLiteHandle = std::unique_ptr<T, QESQLiteDeleter>;

class QESQLiteStatement;

// Exists while this thread calls SQLite, which looks at its interrupt only at jumps between its instructions, and never
// while it prepares a statement. But it asks for memory all the time. It gets none any more when the call was cancelled
// or its statement holds too much, and then gives up.
class QESQLiteCall {
public:
    explicit QESQLiteCall(QESQLiteStatement* = nullptr); // null while none exists yet
    ~QESQLiteCall();
    QESQLiteCall(const QESQLiteCall&) = delete;
    QESQLiteCall& operator=(const QESQLiteCall&) = delete;

    static bool isThisThreadCancelled();
    // For a collation, which can't report a failure: it notes that it lacked memory, and then the call fails.
    static void noteMissingMemory();
    bool lacksMemory() const { return m_lacksMemory; }

private:
    // Runs when the library is loaded. It has no effect if the host has already used SQLite; then a hostile statement
    // can ignore a cancel.
    [[gnu::constructor]] static void watchMemory();
    bool isCancelled() const;
    bool mayTake(int size) const;
    static void* allocate(int size);
    static void* reallocate(void*, int size);
    static void release(void*);

    const QESQLiteStatement* m_statement;
    const QEPatience* m_patience = QEPatience::getInnermost(); // SQLite asks for memory hundreds of times
    std::int64_t m_ownMemory;
    std::int64_t& m_memory; // in bytes; below 0 when it frees what others took
    bool m_lacksMemory = false;
    QESQLiteCall* m_outer;
};

class QESQLiteDatabase final : public QEScratchDatabase {
public:
    QESQLiteDatabase(QESQLiteHandle<sqlite3>, std::string path, const plat::FileIdentity&, bool isReadOnly);

    const QEDialect& getDialect() const override { return m_dialect; }
    // False when another file has taken the place of the one that is open, or when that has been written to. SQLite
    // notices only what programs write by way of SQLite; after another file was copied over this one, it would go on
    // with what it has kept of the old one.
    bool isAlive() override;
    bool beginReading() override;
    bool endReading() override;
    QEResult<std::vector<QETableInfo>> getTables() override { return findTables({}); }
    QEResult<std::vector<QETableInfo>> findTables(const KTString& name) override; // all for an empty name
    QEResult<std::vector<QEColumnInfo>> getColumns(const QETableInfo&) override;
    QEResult<std::vector<QEIndexInfo>> getIndexes(const QETableInfo&) override;
    QEResult<std::vector<QEParameterInfo>> getParameters(const QETableInfo&) override;
    QECode noticeChanges() override;
    QEResult<std::unique_ptr<QEStatement>> prepare(std::u16string_view sql) override;
    QECode fill(std::u16string_view table, std::span<const QEColumnInfo>, QEStatement& running,
        std::span<const std::size_t> places) override;

    KTString getSchemaVersion(); // another one after each change of a table; empty if it can't be read
    QECode readSchema(); // which the first statement would do in a transaction of its own
    QECode execute(const char* sql); // without values and rows
    void interrupt() { sqlite3_interrupt(m_handle.get()); } // all running statements
    bool executeQuietly(const char* sql); // the same, but keeps what is known of an earlier failure
    QECode fail() const; // makes a failure from SQLite's last error
    // Moves a statement to its next row and returns whether there is one. Fails if its owner is cancelled meanwhile.
    QEResult<bool> step(sqlite3_stmt*, QESQLiteStatement* owner = nullptr);
    // The length in bytes of the longest value that the statement may handle. Between two looks at its interrupt SQLite
    // can run through a whole statement, so a long one must handle short values.
    int findLongestValue(sqlite3_stmt*) const;

private:
    // While it exists, statements may do anything.
    class OwnStatements {
    public:
        explicit OwnStatements(QESQLiteDatabase& database)
            : m_database(database)
            , m_before(std::exchange(database.m_runsOwnStatements, true))
        {
        }
        ~OwnStatements() { m_database.m_runsOwnStatements = m_before; }
        OwnStatements(const OwnStatements&) = delete;
        OwnStatements& operator=(const OwnStatements&) = delete;

    private:
        QESQLiteDatabase& m_database;
        bool m_before;
    };
    static int authorize(void* database, int action, const char* name, const char*, const char*, const char*);

    QEResult<QESQLiteHandle<sqlite3_stmt>> compile(std::u16string_view sql);
    void allowValues(int length);
    bool usesLog();
    QECode insertAll(
        sqlite3_stmt* insert, std::span<const QEColumnInfo>, QEStatement& running, std::span<const std::size_t> places);
    // One text for each column of each row.
    QEResult<std::vector<std::vector<KTString>>> list(std::u16string_view sql, std::u16string_view value = {});

    QESQLiteHandle<sqlite3> m_handle;
    QESQLiteHandle<sqlite3_stmt> m_beginOfReading;
    QESQLiteHandle<sqlite3_stmt> m_endOfReading;
    const std::string m_path; // as it was given, so perhaps that of a link; empty for a scratch database
    const plat::FileIdentity m_file; // before it was opened
    std::chrono::steady_clock::time_point m_lastCheck; // by isAlive()
    std::uint64_t m_lastCall = 0; // of a host, in which it was
    QEDialect m_dialect;
    bool m_runsOwnStatements = false;
    int m_patternCount = 0; // of LIKE and GLOB in the statement that was prepared last
    int m_longestValue = 0; // that SQLite allows at the moment
    std::optional<bool> m_usesLog; // unknown until somebody asks
};

// Holds the texts and bytes of a block's rows. SQLite itself keeps only those of the current row.
class QESQLiteTexts {
public:
    void clear() { m_used = 0; }
    void allocate();
    // Returns a copy of the value, or the value itself if there is no room. Then its row must be the last of the block.
    std::string_view keep(std::string_view);
    bool isFull() const { return m_used == size; }

private:
    static constexpr std::size_t size = 1 << 14;

    std::unique_ptr<char[]> m_memory; // null until it is allocated
    std::size_t m_used = size;
};

// The first block has one row, and the next ones more and more, so that none reads further ahead than the reader has
// come.
class QESQLiteStatement final : public QEStatement {
public:
    QESQLiteStatement(QESQLiteDatabase&, QESQLiteHandle<sqlite3_stmt>);

    // Columns without a declared type have that of the first row's value once the statement has run.
    std::span<const QEColumnInfo> getColumns() const override { return m_columns; }
    QECode execute(std::span<const QEBoundValue>, std::span<const QEType>) override;
    QECode fetch(QEBlock&) override;
    void close() override;
    void cancel() override;
    bool isCancelled() const { return m_cancelCount > 0; }
    int getLongestValue() const { return m_longestValue; }

private:
    friend class QESQLiteCall;
    struct Row { // in which a reader puts a value
        std::size_t number; // in the block
        QESQLiteTexts& texts;
    };
    using Reader = void (*)(sqlite3_value*, const QECells&, Row);
    struct Readers;

    std::vector<QEColumnInfo> describe() const;
    KTString getSchemaVersion() const;
    void makeRoom(std::size_t rowCount);
    QECode findRow();
    bool readRow(std::size_t number); // false if its values need another block

    QESQLiteDatabase& m_database;
    QESQLiteHandle<sqlite3_stmt> m_handle;
    std::vector<QEColumnInfo> m_declared; // The type of expressions is unknown.
    KTString m_schemaVersion; // for which it was prepared; only with expressions
    std::vector<QEColumnInfo> m_columns;
    std::vector<std::size_t> m_untyped; // the columns of this run that have had no value yet
    bool m_hasRow = false; // SQLite has a row that no block has yet

    // --- The block
    std::vector<Reader> m_readers; // one for each column, as in the next two
    std::vector<QECells> m_cells;
    std::vector<QEBlockColumn> m_blockColumns;
    std::unique_ptr<std::byte[]> m_memory; // of the cells
    std::size_t m_memorySize = 0;
    QESQLiteTexts m_texts;
    std::size_t m_room = 0; // in rows
    std::size_t m_givenRows = 0; // in this run
    QECode m_failure; // found behind the rows of the last block
    plat::Ref<plat::IErrorInfo> m_failureInfo;

    std::atomic<int> m_cancelCount = 0; // calls of cancel() for this run
    int m_longestValue = m_database.findLongestValue(m_handle.get());
    std::int64_t m_takenMemory = 0; // by SQLite for this run
};

// Binds a value to a parameter marker, counted from 1. Returns SQLite's result code.
struct QESQLiteBinder {
    sqlite3_stmt* statement;
    int place;

    int operator()(std::monostate) const { return sqlite3_bind_null(statement, place); }
    int operator()(std::int64_t value) const { return sqlite3_bind_int64(statement, place, value); }
    int operator()(double value) const { return sqlite3_bind_double(statement, place, value); }
    int operator()(const plat::Decimal&) const;
    int operator()(const QEMoment&) const;
    int operator()(std::string_view) const;
    int operator()(std::u16string_view) const;
    int operator()(std::span<const std::byte>) const;
};

// The form in which it keeps whole numbers beyond 63 bits. Texts of one length have the order of their numbers, and are
// greater than all numbers.
std::string QESQLiteWholeDigits(std::uint64_t);

// --- Types. SQLite allows any value in any column, so the type is derived from the declaration.
QEColumnInfo QESQLiteColumn(std::u16string_view name, std::string_view declaration);
std::string QESQLiteDeclaration(const QEColumnInfo&); // the inverse of QESQLiteColumn

// --- The engine's order of texts as collations, and functions that bring dates into one form.
inline constexpr char QESQLiteExactCollation[] = "kt_text";
inline constexpr char QESQLiteCaselessCollation[] = "kt_text_nocase";
inline constexpr char QESQLiteMinimumCollation[] = "kt_text_minimum";
inline constexpr char QESQLiteMaximumCollation[] = "kt_text_maximum";
int QESQLiteAddFunctions(sqlite3*); // SQLite's result code
std::optional<QEMoment> QESQLiteMoment(double number, QEType); // Julian days, or a time since 1970
