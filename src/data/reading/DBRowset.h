#pragma once

#include "data/connections/DBConnectionInfo.h"
#include "query/run/QERowset.h"
#include "reportdef/Forward.h"

// Where the value of a field lies in a record.
struct DBFieldPlace {
    const RDFieldDefinition* field = nullptr; // a database field, an SQL expression or a summary
    std::uint32_t offset = 0;
    std::uint32_t presenceBit = 0; // bit n % 8 of byte n / 8; it is set if the field has a value
};

// A text that didn't fit into its slot. The slot holds an empty text, which the 32-bit number -1 follows in the largest
// slots.
struct DBLongText {
    const DBFieldPlace* place;
    std::u16string_view text; // valid until the next row is read
};

class DBBoundFields;
class DBDebugFile;

// Reads the rows of a query into records, one after the other. It starts on the first row:
//
//   DBRowset rowset(definition);
//   TRY(query.execute(places, record, rowset, {}));
//   DBBoundFields fields = rowset.bindFieldColumns(places, record);
//   for (; !rowset.isAtEnd(); TRY(rowset.moveNext()))
//       fields.readFieldValues(presenceBits);
//
// The query engine decodes most values straight into the record when it moves to a row, so the record must stay at its
// address, and its previous content is lost by moveNext().
class DBRowset {
public:
    explicit DBRowset(DBDatabaseDefinition&);
    ~DBRowset();

    void setEngineRowset(QERef<QERowset>);
    bool isAtEnd() const { return !m_rowset || m_rowset->isAtEnd(); }
    KTCode moveNext();
    std::uint32_t getRowCount() const; // 0 while it is unknown

    KTResult<QERowsetColumn*> findFieldColumn(const RDFieldDefinition&) const;
    // A field without a column reads as null. The places, the record and this rowset must outlive the result.
    DBBoundFields bindFieldColumns(std::span<const DBFieldPlace>, std::byte* record) const;

private:
    void logRow() const;

    DBDatabaseDefinition& m_definition;
    DBConnectionUseGuard m_guard;
    QERef<QERowset> m_rowset;
    std::unique_ptr<DBDebugFile> m_log; // only if a debug switch asks for the rows
};

// Describes a field's slot for the query engine, which also needs the field's name if it is to find the column.
QEBinding makeBinding(const DBFieldPlace&, std::byte* record);

// The fields of a record together with their columns in a rowset. Reading a row allocates nothing.
class DBBoundFields {
public:
    // Completes the record for the current row and sets the presence bits, unless that pointer is null. A null value
    // leaves its slot zeroed. Memos and blobs aren't read, and always count as present. Texts too long for their slots
    // are listed in `longTexts`, which is emptied first; without a list they are cut.
    void readFieldValues(std::uint8_t* presenceBits, std::vector<DBLongText>* longTexts = nullptr);

    // These read one value of the current row; `index` is that of its place.
    std::optional<KTString> readMemoValue(std::size_t index) const; // at most 65,534 characters; nothing for null
    std::span<const std::byte> readBlobValue(std::size_t index) const; // valid until the next row; empty for null

private:
    friend class DBRowset;

    enum class Reading : std::uint8_t { missing, direct, directText, copied, text, momentAsText, onDemand };
    struct Item {
        const DBFieldPlace* place;
        QERowsetColumn* column;
        QEBinding slot;
        Reading reading;
        std::uint32_t valueSize;
        KTString longText;
    };

    bool read(Item&, std::vector<DBLongText>*);
    bool isCut(const Item&) const;
    bool readText(Item&, std::vector<DBLongText>*);
    bool readMomentAsText(const Item&) const;
    void shiftDate(const Item&) const;
    void trim(std::u16string_view&) const;
    std::size_t trimInPlace(const QEBinding&) const;

    std::vector<Item> m_items;
    std::int32_t m_yearShift = 0; // in days
    bool m_trimsTexts = true;
};
