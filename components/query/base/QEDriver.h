#pragma once

#include "query/base/QEBlock.h"
#include "query/base/QECode.h"
#include "query/base/QEDialect.h"
#include "query/base/QELogon.h"

#include <memory>
#include <span>
#include <vector>

class QEPropertyBag;

// What the engine needs of a database. A driver opens databases, a database tells what it holds and prepares
// statements, a statement runs and gives its rows in blocks. None of them knows the engine's own objects.
//
// All of it belongs to one thread at a time, which may change between calls. Only cancel() comes from anywhere.

enum class QETableKind : std::int32_t { table = 1, view = 2, synonym = 3, systemTable = 4, procedure = 5, command = 7 };

enum class QEDirection : std::int32_t { unknown = 0, input = 1, output = 2, inputOutput = 3, returned = 4 };

// Where a table lies and what it is called there. Qualifiers go from the outside inwards: catalogue, schema.
struct QETableInfo {
    QETableKind kind = QETableKind::table;
    std::vector<KTString> qualifiers;
    KTString name;
    KTString description;

    KTString getQualifiedName() const; // "sales.dbo.Orders"
    bool operator==(const QETableInfo&) const = default;
};

// A column of a table or of a result.
struct QEColumnInfo {
    KTString name;
    QEType type = QEType::unknown; // unknown when only the values can tell
    std::uint32_t length =
        0; // bytes in the report engine: a text's has room for its end mark; 0 where the type says it
    KTString description;
    // The driver makes its texts of other values: UUIDs, JSON, intervals. The database doesn't compare them as texts.
    bool isMadeText = false;
};

struct QEIndexInfo {
    KTString name;
    std::vector<KTString> columns;
    bool isUnique = false;
};

// A parameter of a stored procedure.
struct QEParameterInfo {
    KTString name;
    QEType type = QEType::unknown;
    std::uint32_t length = 0;
    QEDirection direction = QEDirection::input;
    plat::Variant defaultValue;
};

// A value for a parameter marker. The type says what the value stands for: a date without a time is no moment.
struct QEBoundValue {
    plat::Variant value; // empty or null: no value
    QEType type = QEType::unknown;
};

class QEStatement {
public:
    virtual ~QEStatement() = default; // frees what its last run still holds

    // The columns of the result, as the database declares them; none for a statement without one.
    virtual std::span<const QEColumnInfo> getColumns() const = 0;
    // Runs the statement, again after an earlier run, whose rows are gone then. Types tell what the caller takes the
    // columns for, in their order; where there is none, or it is unknown, the declared one holds.
    virtual QECode execute(std::span<const QEBoundValue> parameters, std::span<const QEType> types = {}) = 0;
    // The next rows; none after the last one. A block ends early when long values fill its memory, and the first one is
    // small, so that it comes soon.
    virtual QECode fetch(QEBlock&) = 0;
    // Lets go of the rows of a run, so that a statement that is kept for later holds nothing of its database.
    virtual void close() = 0;
    // Makes execute or fetch, running on another thread, answer qe::cancelled soon. Without one it does nothing.
    virtual void cancel() = 0;
};

class QEDatabase {
public:
    virtual ~QEDatabase() = default; // all its statements are gone before

    virtual const QEDialect& getDialect() const = 0;
    // False when the server has gone: who finds that out opens the database anew.
    virtual bool isAlive() = 0;

    virtual QEResult<std::vector<QETableInfo>>
    getTables() = 0; // tables, views and procedures, without the system's own
    virtual QEResult<std::vector<QEColumnInfo>> getColumns(const QETableInfo&) = 0; // none: there is no such table
    virtual QEResult<std::vector<QEIndexInfo>> getIndexes(const QETableInfo&) = 0;
    virtual QEResult<std::vector<QEParameterInfo>> getParameters(const QETableInfo& procedure) = 0;

    // Markers are "?" in the order of the values.
    virtual QEResult<std::unique_ptr<QEStatement>> prepare(std::u16string_view sql) = 0;
};

class QEDriver {
public:
    virtual ~QEDriver() = default;

    virtual std::u16string_view getName() const = 0; // as reports name its library: "vxdb_odbc.dll"
    virtual std::u16string_view getServerType() const = 0; // for people: "ODBC"
    virtual bool usesFiles() const { return false; } // QELogon::database is then the whole path of a data file
    // What a person who logs on is asked for: tabs of properties with their descriptors.
    virtual void describeLogon(QEPropertyBag&) const = 0;
    virtual QEResult<std::unique_ptr<QEDatabase>> open(const QELogon&) const = 0;
};
