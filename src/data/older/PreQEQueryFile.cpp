/*
 * Reads the records of a query file into a `PreQEQueryFile`: the header, the tables, the base
 * query, the further queries that the header counts, and then the trailer, result columns and
 * prompts. `QueryFileReader` stores tables, fields, items and links under the numbers that the
 * file gives them, and later records refer back to these numbers. So the order matters: links are
 * resolved against fields and indexes already read, while sort fields and selections copy items of
 * queries already read.
 */
#include "data/older/PreQEQueryFile.h"

#include "reportdef/fieldmgr/values/RDTypedValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace {

using Number = PreQEQueryFile::Number;

// The leading bytes of each record, as far as they are used.
#pragma pack(push, 1)
struct HeaderBytes {
    // Packing matters here: the one-byte `revision` puts `unused` at byte 5 and `queryCount` at
    // byte 9. With normal alignment both would be read from the wrong place.
    std::uint16_t major, minor;
    std::uint8_t revision;
    std::uint32_t unused;
    std::uint16_t queryCount;
};
// In the record of a server table one more word follows, the number of its parameters.
struct TableBytes {
    Number number;
    std::uint16_t unused[2], fieldCount, indexCount;
};
struct FieldBytes {
    Number number;
    std::uint16_t valueType, length, unused[3], nativeType, trailing[3];
};
struct IndexBytes {
    Number number;
    std::uint32_t fields[16]; // only the low half of each counts
    std::uint16_t unused[5], fieldCount;
};
struct QueryBytes {
    Number number;
    std::uint16_t tableCount, unused[3], linkCount;
};
struct ReportQueryBytes : QueryBytes {
    std::uint16_t sortCount, selectionCount, expressionCount, option;
};
struct QueryTableBytes {
    Number number, table;
    std::uint16_t itemCount;
};
struct ItemBytes {
    Number number, field;
    std::uint16_t summary, secondCode;
};
struct LinkBytes {
    // Both arrays have this fixed room, and the two counts say how much of it is used.
    static constexpr std::size_t mostFields = 10;
    Number number, fromTable, toTable, fromFields[mostFields], toIndexes[mostFields];
    std::uint16_t fromCount, toCount, unused[2], linkType;
};
struct SortBytes {
    Number number, item;
    std::uint32_t direction;
};
struct SelectionBytes {
    Number number, item;
    std::uint16_t comparison, unused[2], valueCount;
};
struct ResultColumnBytes {
    std::uint16_t valueType, unused[2], length;
};
#pragma pack(pop)

PreQEField makeQueryColumn(KTString name, std::uint16_t valueType, std::uint32_t length)
{
    // The file counts characters for strings, but `PreQEField` counts UTF-16 bytes, so a string of
    // length 30 gets 60. Other types keep their length.
    const bool isText = RDValueType {valueType} == RDValueType::string;
    return {std::move(name), {}, valueType, isText ? length * std::uint32_t {sizeof(char16_t)} : length};
}

// Older writers gave several entries the number 1. Those after the first are keyed by their negative position.
Number keyOfEntry(Number number, bool isFirst, Number position) { return number == 1 && !isFirst ? -position : number; }

// Serves for one pass over one stream, because `read` moves the result out at the end. Its methods
// expect the stream at their first record and, when they succeed, leave it after their last,
// except for `readResultColumns`, which goes back.
class QueryFileReader {
public:
    explicit QueryFileReader(TLVDescriptor& stream)
        : m_reader(stream)
    {
    }
    KTResult<PreQEQueryFile> read();

private:
    using enum PreQETag;

    template <typename Bytes>
    KTResult<Bytes> readAs(PreQETag tag)
    {
        return TRY(m_reader.read(tag, sizeof(Bytes))).template get<Bytes>(0);
    }
    KTResult<KTString> text(PreQETag tag) { return m_reader.readTextIfNext(tag); }
    KTCode skipIfNext(std::initializer_list<PreQETag>);
    KTResult<std::uint16_t> skipList(PreQETag, std::size_t recordsPerEntry);
    KTCode skipExtensions(PreQETag, std::size_t recordsPerEntry);

    KTResult<std::uint16_t> readHeader();
    KTResult<PreQEConnection> readConnection();
    KTCode readServerTable();
    KTCode skipOtherTable();
    KTCode readColumns(const TableBytes&, std::map<Number, PreQEQueryFile::Field>&, std::map<Number, Number>& keys);
    KTCode readBaseQuery(PreQEQueryFile::QueryTables&);
    KTCode readReportQuery();
    KTCode readQueryOptions();
    KTCode readQueryTable(PreQEQueryFile::QueryTables&);
    KTResult<std::pair<Number, PreQEQueryFile::Item>> readItem();
    KTResult<std::pair<Number, PreQEQueryFile::Link>> readLink();
    KTCode readSortField();
    KTCode readSelection();
    std::optional<PreQEQueryFile::Item> findItem(Number) const;
    KTCode readTrailer();
    KTCode readResultColumns();
    KTCode readPrompts();

    PreQERecordReader m_reader;
    PreQEQueryFile m_file;
    // From the number of an index to the number of its first field, or to -1 if it has no fields.
    // `readLink` needs it to turn indexes into fields.
    std::map<Number, Number> m_firstFieldOfIndex;
    PreQEQueryFile::QueryTables m_secondTables; // of a further base query
    // Set by `readHeader`, which must run before `skipExtensions` is asked for anything.
    bool m_hasExtensions = false;
    bool m_isOfDictionary = false;
};

KTCode QueryFileReader::skipIfNext(std::initializer_list<PreQETag> tags)
{
    // Goes through the tags once, in the order given, and passes over those that are absent. A
    // record that comes out of this order stays unread.
    for (const PreQETag tag : tags)
        TRY(m_reader.skip(m_reader.isNext(tag) ? 1 : 0));
    return success;
}

// Returns the number of its entries.
KTResult<std::uint16_t> QueryFileReader::skipList(PreQETag tag, std::size_t recordsPerEntry)
{
    // The count record is followed by the entries, so a count of 3 with two records each skips six
    // more. Without a count record nothing is consumed.
    const std::uint16_t count = m_reader.isNext(tag) ? TRY(readAs<std::uint16_t>(tag)) : 0;
    TRY(m_reader.skip(count * recordsPerEntry));
    return count;
}

KTCode QueryFileReader::skipExtensions(PreQETag tag, std::size_t recordsPerEntry)
{
    return m_hasExtensions ? skipList(tag, recordsPerEntry).code() : success;
}

// Returns the number of queries that follow the base query.
KTResult<std::uint16_t> QueryFileReader::readHeader()
{
    constexpr std::array newestVersion {1, 1, 66};
    // A lock record of 0 is consumed and reading goes on; any other value refuses the file.
    if (m_reader.isNext(queryLock) && TRY(readAs<std::uint16_t>(queryLock)) != 0)
        return refuseOlderRecords();
    const auto bytes = TRY(readAs<HeaderBytes>(queryHeader));
    // Arrays compare element by element from the left, so 1.1.66 passes, 1.1.67 is refused, and
    // 1.0 passes with any revision.
    if (std::array<int, 3> {bytes.major, bytes.minor, bytes.revision} > newestVersion)
        return refuseOlderRecords();
    m_hasExtensions = bytes.minor >= 1;
    TRY(skipIfNext({queryTitle, queryComment}));
    while (m_reader.isNext(formulaName))
        TRY(skipIfNext({formulaName, formulaText, itemName, itemHeading}));
    // The braces make a copy here and in similar places below, since a reference can't bind to a
    // member of a packed struct.
    return std::uint16_t {bytes.queryCount};
}

// --- Tables

KTResult<PreQEConnection> QueryFileReader::readConnection()
{
    const PreQERecord record = m_reader.isNext(connectionTexts) ? TRY(m_reader.readAny()) : PreQERecord();
    PreQEConnection connection;
    DBServerLogonRecord& logon = connection.logon;
    std::size_t offset = 0;
    // The four texts stand one after another, each closed by a zero byte. The step is measured on
    // the narrow text, not on the converted one, whose length may differ: "abc" at 0 puts the next
    // text at 4.
    for (KTString* each : {&logon.serverType, &logon.serverName, &logon.databaseName, &logon.userId}) {
        *each = record.getText(offset);
        offset += record.getNarrowText(offset).size() + 1;
    }
    for (KTString* each : {&logon.databaseName, &logon.userId}) {
        if (isPreQENull(*each))
            each->clear();
    }
    return connection;
}

KTCode QueryFileReader::readColumns(
    const TableBytes& table, std::map<Number, PreQEQueryFile::Field>& fields, std::map<Number, Number>& keys)
{
    for (std::uint16_t count = table.fieldCount; count > 0; --count) {
        const auto bytes = TRY(readAs<FieldBytes>(column));
        PreQEQueryFile::Field field {
            makeQueryColumn(TRY(text(columnName)), bytes.valueType, bytes.length), table.number, bytes.nativeType};
        TRY(skipIfNext({columnTable}));
        field.description = TRY(text(columnHeading));
        // `emplace` keeps the first field if a number comes twice. The maps are parameters so that
        // `skipOtherTable` can pass ones that it throws away.
        fields.emplace(Number {bytes.number}, std::move(field));
    }
    for (std::uint16_t count = table.indexCount; count > 0; --count) {
        const auto bytes = TRY(readAs<IndexBytes>(key));
        if (bytes.fieldCount > sizeof bytes.fields / sizeof(std::uint32_t))
            return refuseOlderRecords();
        // Only the first field of an index is kept, and of it only the low 16 bits: 0x00020005
        // becomes 5. An index without fields gets -1.
        keys.emplace(Number {bytes.number}, bytes.fieldCount > 0 ? static_cast<std::uint16_t>(bytes.fields[0]) : -1);
        TRY(skipIfNext({keyExpression, keyName, keyTag}));
    }
    return success;
}

KTCode QueryFileReader::readServerTable()
{
    const PreQERecord record = TRY(m_reader.read(serverTable, sizeof(TableBytes) + sizeof(std::uint16_t)));
    const auto bytes = record.get<TableBytes>(0);
    const KTString driver = TRY(text(sourceDriver));
    PreQEQueryFile::Table& table = m_file.tables[Number {bytes.number}];
    table.alias = TRY(text(sourceAlias));
    table.name = TRY(text(sourceName));
    TRY(skipIfNext({sourceFolder, sourceOtherName}));
    table.location = TRY(text(sourceLocation));
    if (table.alias.isEmpty())
        table.alias = table.name;

    // The connection is read for each server table to move the stream on, but only the first one
    // is kept. The driver stands before it in the stream and is added here.
    PreQEConnection connection = TRY(readConnection());
    connection.driver = driver;
    if (!m_file.connection)
        m_file.connection = std::move(connection);
    TRY(readColumns(bytes, m_file.fields, m_firstFieldOfIndex));
    for (auto parameters = record.get<std::uint16_t>(sizeof bytes); parameters > 0; --parameters)
        TRY(m_reader.read(sourceParameter)); // it has addresses in place of its name and its value
    return success;
}

KTCode QueryFileReader::skipOtherTable()
{
    const PreQETag kind = m_reader.peek();
    const auto bytes = TRY(readAs<TableBytes>(kind));
    // Unlike in `readServerTable`, these records are demanded even though their texts aren't used.
    // A linked table has four more.
    for (const PreQETag tag : {sourceDriver, sourceAlias, sourceName, sourceFolder, sourceOtherName, sourceLocation})
        TRY(m_reader.read(tag));
    if (kind == linkedTable) {
        for (const PreQETag tag : {linkedDriver, linkedName, sourceFolder, sourceOtherName})
            TRY(m_reader.read(tag));
    }
    // Columns and indexes go into local maps and vanish with them. The table never enters
    // `m_file.tables`, which is how `readLink` recognizes links to such tables.
    std::map<Number, PreQEQueryFile::Field> fields;
    std::map<Number, Number> keys;
    return readColumns(bytes, fields, keys);
}

// --- Queries

KTResult<std::pair<Number, PreQEQueryFile::Item>> QueryFileReader::readItem()
{
    const bool isExpression = m_reader.isNext(expressionItem);
    // Zeroed because an expression's record supplies only the number; its summary and distinct
    // mark then stay 0 and false.
    ItemBytes bytes {};
    if (isExpression)
        bytes.number = TRY(readAs<Number>(expressionItem));
    else
        bytes = TRY(readAs<ItemBytes>(columnItem));
    PreQEQueryFile::Item item;
    item.name = TRY(text(itemName));
    item.heading = TRY(text(itemHeading));
    item.summary = bytes.summary;
    item.isDistinct = bytes.secondCode != 0;
    if (isExpression)
        item.expression = TRY(text(expressionText));
    else
        item.field = Number {bytes.field};
    return std::pair(Number {bytes.number}, std::move(item));
}

KTCode QueryFileReader::readQueryTable(PreQEQueryFile::QueryTables& tables)
{
    const auto bytes = TRY(readAs<QueryTableBytes>(queryTable));
    PreQEQueryFile::QueryTable& table = tables[Number {bytes.number}];
    table.table = bytes.table;
    TRY(skipIfNext({queryTableName, queryTableSecondName}));
    bool isFirstExpression = true;
    // `position` counts entries of every kind, not only expressions. If the expressions at
    // positions 2 and 4 both have the number 1, the first keeps 1 and the second is stored under
    // -4. Without this the second would overwrite the first.
    for (Number position = 0; position < bytes.itemCount; ++position) {
        if (const PreQETag tag = m_reader.peek(); tag == columnItem || tag == expressionItem) {
            auto [number, item] = TRY(readItem());
            if (item.expression)
                number = keyOfEntry(number, std::exchange(isFirstExpression, false), position);
            table.items[number] = std::move(item);
        } else if (tag == formulaItem) {
            TRY(skipIfNext({formulaItem, itemName, formulaName, itemHeading}));
        } else if (tag == pictureItem) {
            // Formulas and pictures are passed over, yet they use up a position. So does an
            // extension list found in place of an item, which falls through to the skip below. Any
            // other record ends the table early.
            TRY(skipIfNext({pictureItem, itemName}));
        } else if (!m_hasExtensions || tag != itemExtensions) {
            break;
        }
        TRY(skipExtensions(itemExtensions, 1));
    }
    return skipExtensions(tableExtensions, 1);
}

KTResult<std::pair<Number, PreQEQueryFile::Link>> QueryFileReader::readLink()
{
    const auto bytes = TRY(readAs<LinkBytes>(join));
    // Must come before the loops, which use these counts to index arrays of ten.
    if (std::max<std::size_t>(std::size_t {bytes.fromCount}, std::size_t {bytes.toCount}) > LinkBytes::mostFields)
        return refuseOlderRecords();
    PreQEQueryFile::Link link {.fromTable = bytes.fromTable, .toTable = bytes.toTable, .linkType = bytes.linkType};
    // A link to a table that `skipOtherTable` dropped is still returned, but with empty field
    // lists, and its field numbers aren't checked.
    const bool hasTables = m_file.tables.contains(link.fromTable) && m_file.tables.contains(link.toTable);
    for (std::size_t i = 0; hasTables && i < bytes.fromCount; ++i) {
        // A 0 that names no field is an unused slot and is passed over; any other unknown number
        // refuses the file.
        if (const Number field = bytes.fromFields[i]; m_file.fields.contains(field))
            link.fromFields.push_back(field);
        else if (field != 0)
            return refuseOlderRecords();
    }
    for (std::size_t i = 0; hasTables && i < bytes.toCount; ++i) {
        auto index = m_firstFieldOfIndex.find(Number {bytes.toIndexes[i]});
        if (index == m_firstFieldOfIndex.end())
            return refuseOlderRecords();
        // The link gets the first field of the index, or -1 if the index has none.
        link.toFields.push_back(index->second);
    }
    TRY(skipIfNext({joinText}));
    return std::pair(Number {bytes.number}, std::move(link));
}

std::optional<PreQEQueryFile::Item> QueryFileReader::findItem(Number number) const
{
    // The first hit wins: tables of the report query come before those of the base query, and a
    // further base query comes last. The result is a copy, so it doesn't depend on the maps
    // afterwards.
    for (const PreQEQueryFile::QueryTables* tables : {&m_file.reportTables, &m_file.baseTables, &m_secondTables}) {
        for (const auto& [tableNumber, table] : *tables) {
            if (auto found = table.items.find(number); found != table.items.end())
                return found->second;
        }
    }
    return std::nullopt;
}

KTCode QueryFileReader::readSortField()
{
    const auto bytes = TRY(readAs<SortBytes>(sortField));
    std::optional<PreQEQueryFile::Item> item = findItem(bytes.item);
    // A sort field is useless without its item, so the file is refused, whereas `readSelection`
    // keeps a selection whose item is unknown.
    if (!item)
        return refuseOlderRecords();
    m_file.sortFields[Number {bytes.number}] = {std::move(*item), bytes.direction};
    return success;
}

KTCode QueryFileReader::readSelection()
{
    const auto bytes = TRY(readAs<SelectionBytes>(condition));
    // The file may announce more values than it has records for. With a count of 5 and one record
    // the list ends up with min(5, 1 + 2) = 3 values, the last two empty, so a huge count can't
    // make a huge list.
    PreQEQueryFile::Selection selection {findItem(bytes.item), bytes.comparison, {}};
    while (selection.values.size() < bytes.valueCount && m_reader.isNext(conditionValue))
        selection.values.push_back(TRY(text(conditionValue)));
    // Values without a record are empty. A range needs two of them, and more would make no difference.
    selection.values.resize(std::min<std::size_t>(std::size_t {bytes.valueCount}, selection.values.size() + 2));
    m_file.selections[Number {bytes.number}] = std::move(selection);
    return success;
}

KTCode QueryFileReader::readBaseQuery(PreQEQueryFile::QueryTables& tables)
{
    const auto bytes = TRY(readAs<QueryBytes>(baseQuery));
    TRY(skipIfNext({queryName, queryNote}));
    for (std::uint16_t count = bytes.tableCount; count > 0; --count)
        TRY(readQueryTable(tables));
    // The links of a base query are checked and then dropped; only those of a report query are
    // stored.
    for (std::uint16_t count = bytes.linkCount; count > 0; --count)
        TRY(readLink());
    return skipExtensions(queryExtensions, 2);
}

KTCode QueryFileReader::readReportQuery()
{
    const auto bytes = TRY(readAs<ReportQueryBytes>(reportQuery));
    m_file.isDistinct = bytes.option != 0;
    TRY(skipIfNext({queryName, queryNote}));
    const KTString keyword = TRY(text(dictionaryKeyword));
    // Once one report query has such a keyword, the mark stays set for the rest of the file.
    // `readQueryOptions` and `readTrailer` depend on it.
    m_isOfDictionary |= keyword.equalsNoCase(u"GLANCERY") || keyword.equalsNoCase(u"GLANCEDB");

    for (std::uint16_t count = bytes.tableCount; count > 0; --count)
        TRY(readQueryTable(m_file.reportTables));
    for (Number position = 0; position < bytes.linkCount; ++position) {
        auto [number, link] = TRY(readLink());
        // Three links that all have the number 1 are stored under 1, -1 and -2, so none replaces
        // another.
        m_file.links[keyOfEntry(number, position == 0, position)] = std::move(link);
    }
    for (std::uint16_t count = bytes.sortCount; count > 0; --count)
        TRY(readSortField());
    for (std::uint16_t count = bytes.selectionCount; count > 0; --count)
        TRY(readSelection());
    // These expressions are read only to get past them.
    for (std::uint16_t count = bytes.expressionCount; count > 0; --count)
        TRY(readItem());
    // The test is on a range of tags, so it relies on the order of the values in `PreQETag`.
    while (m_reader.peek() >= statement && m_reader.peek() <= statementEnd)
        TRY(m_reader.skip());
    return readQueryOptions();
}

KTCode QueryFileReader::readQueryOptions()
{
    m_file.sqlText = TRY(text(querySQL));
    // A connection given by the query itself replaces the one taken from the first server table.
    if (m_reader.isNext(connectionTexts))
        m_file.connection = TRY(readConnection());
    TRY(skipIfNext({queryOptionText, querySecondOptionText, queryOptions}));
    if (m_isOfDictionary && m_reader.isNext(dictionaryData))
        TRY(m_reader.skip(2));
    // One more table may follow here. It is read into a map that is thrown away.
    if (PreQEQueryFile::QueryTables dropped; m_reader.isNext(queryTable))
        TRY(readQueryTable(dropped));
    TRY(skipExtensions(queryExtensions, 2));
    m_file.columnHeadings = TRY(text(columnHeadings));
    return success;
}

// --- What follows the queries

KTCode QueryFileReader::readTrailer()
{
    TRY(skipList(formulaExtensions, 2));
    const bool hasHeadings = TRY(skipList(headingExtensions, 1)) > 0;
    // Heading entries are a reason to refuse only in a query of a dictionary and are otherwise
    // skipped. Join extensions are refused in both cases.
    return (hasHeadings && m_isOfDictionary) || m_reader.isNext(joinExtensions) ? refuseOlderRecords() : success;
}

KTCode QueryFileReader::readResultColumns()
{
    // The result columns are searched for rather than expected next. The stream then returns here,
    // so that `readPrompts` searches from the same place.
    const std::uint64_t start = m_reader.getStream().getPosition();
    if (!m_reader.seek(resultColumns))
        return success;
    for (std::uint16_t count = TRY(readAs<std::uint16_t>(resultColumns)); count > 0; --count) {
        const auto bytes = TRY(readAs<ResultColumnBytes>(resultColumn));
        std::uint32_t length = bytes.length;
        // The stated length of a number is capped by the size of its type: 20 for a type of 8
        // bytes becomes 8.
        if (const RDValueType type {bytes.valueType}; isNumericType(type))
            length = std::min<std::uint32_t>(length, getFixedValueSize(type));
        m_file.resultColumns.push_back(makeQueryColumn(TRY(text(resultColumnName)), bytes.valueType, length));
    }
    return SeekToTLV(m_reader.getStream(), start);
}

KTCode QueryFileReader::readPrompts()
{
    enum Word : std::size_t { hasValue, valueType = 2, end };
    constexpr std::size_t textSize = 256;
    // Three words make 6 bytes. The texts of 256 bytes each then start at 6 and 262 and the value
    // at 518, so a record needs 1030 bytes.
    constexpr std::size_t nameOffset = end * sizeof(std::uint16_t);
    constexpr std::size_t valueOffset = nameOffset + 2 * textSize;

    // Seeks the first prompt and then takes only those that follow it directly.
    for (m_reader.seek(prompt); m_reader.isNext(prompt);) {
        const PreQERecord record = TRY(m_reader.read(prompt, valueOffset + 2 * textSize));
        const RDValueType type {record.getWord(valueType)};
        // Stays empty for a prompt without a value. Texts are converted, while other types are
        // copied as raw bytes in the size of their type.
        RDValueBytes value;
        if (record.getWord(hasValue) != 0 && isTextType(type))
            value = textToValueBytes(record.getText(valueOffset, textSize));
        else if (record.getWord(hasValue) != 0)
            std::ranges::copy(record.getBytes(valueOffset, getFixedValueSize(type)), std::back_inserter(value));
        // All text types are stored as plain strings.
        m_file.prompts.push_back({record.getText(nameOffset, textSize), record.getText(nameOffset + textSize, textSize),
            isTextType(type) ? RDValueType::string : type, std::move(value)});
    }
    return success;
}

KTResult<PreQEQueryFile> QueryFileReader::read()
{
    std::uint16_t queryCount = TRY(readHeader());
    // The kinds of tables are recognized by a range of tags, which must stay together in
    // `PreQETag` with `serverTable` last.
    while (m_reader.peek() >= fileTable && m_reader.peek() <= serverTable)
        TRY(m_reader.isNext(serverTable) ? readServerTable() : skipOtherTable());
    TRY(readBaseQuery(m_file.baseTables));
    // The header's count is only an upper limit: the loop also ends at the first record that
    // starts no query.
    for (; queryCount > 0 && (m_reader.isNext(reportQuery) || m_reader.isNext(baseQuery)); --queryCount)
        TRY(m_reader.isNext(reportQuery) ? readReportQuery() : readBaseQuery(m_secondTables));
    TRY(readTrailer());
    TRY(readResultColumns());
    TRY(readPrompts());
    // A member isn't moved by a plain `return`, so the move is spelled out. The reader's own copy
    // is used up by it.
    return std::move(m_file);
}

} // namespace

KTResult<PreQEQueryFile> PreQEQueryFile::read(TLVDescriptor& stream) { return QueryFileReader(stream).read(); }
