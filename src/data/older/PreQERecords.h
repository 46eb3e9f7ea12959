#pragma once

#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/base/KTResult.h"

// "PreQE" is what reports and query files stored about their databases before there was a query engine.

enum class PreQETag : std::uint16_t {
    none = 0,

    // --- The database records of a report
    header = 0x2000,
    tableCount = 0x2003,
    tableName = 0x2004,
    tableFolder = 0x2005,
    tableDriver = 0x2006,
    fieldCount = 0x2007,
    fieldName = 0x2008,
    fieldDescriptor = 0x2009,
    indexCount = 0x200A,
    indexDescriptor = 0x200B,
    indexFields = 0x200C,
    linkCount = 0x200D,
    linkTable = 0x200E,
    linkField = 0x200F,
    linkDescriptor = 0x2010,
    tableAlias = 0x2011,
    tableDescriptor = 0x2012,
    linkFieldCount = 0x2013,
    indexExpression = 0x2014,
    indexKeyLength = 0x2015,
    indexName = 0x2016,
    indexTag = 0x2017,
    alternateLocation = 0x2018,
    serverType = 0x2019,
    serverName = 0x201A,
    databaseName = 0x201B,
    userId = 0x201C,
    tableLocation = 0x201F,
    tableUserId = 0x2020,
    tableSession = 0x2021,
    objectName = 0x2022,
    sqlClauses = 0x2023,
    sqlText = 0x2024,
    fieldDescription = 0x2029,
    parameterCount = 0x202A,
    parameterName = 0x202B,
    parameterDescriptor = 0x202C,
    parameterValue = 0x202D,
    options = 0x2036,
    embeddedQueryFile = 0x2038,
    versionStamp = 0x2044,
    tableBlobName = 0x2045,
    tableBlobKind = 0x2046,
    tableBlobBytes = 0x2047,
    valueCount = 0x2049,
    valueLength = 0x204A,
    valueBytes = 0x204B,
    valueIsRange = 0x204C,
    valueBounds = 0x204D,
    serverBlobNumber = 0x204E,
    serverBlobKind = 0x204F,
    serverBlobBytes = 0x2050,
    serverBlobMark = 0x2051,
    subLocation = 0x2052,
    firstFieldNote = 0x203A,
    lastFieldNote = 0x2041,

    // --- Query files
    queryHeader = 0x5000,
    queryTitle = 0x5001,
    queryComment = 0x5002,
    fileTable = 0x5003,
    dictionaryTable = 0x5004,
    linkedTable = 0x5005,
    serverTable = 0x5006,
    sourceAlias = 0x5007,
    sourceLocation = 0x5008,
    sourceName = 0x5009,
    sourceFolder = 0x500A,
    sourceOtherName = 0x500B,
    sourceDriver = 0x500C,
    connectionTexts = 0x500D,
    linkedName = 0x5011,
    column = 0x5012,
    columnName = 0x5013,
    columnTable = 0x5014,
    columnHeading = 0x5015,
    key = 0x5016,
    keyTag = 0x5019,
    keyName = 0x501A,
    keyExpression = 0x501B,
    sourceParameter = 0x501C,
    formulaName = 0x501E,
    formulaText = 0x501F,
    baseQuery = 0x5020,
    queryName = 0x5021,
    queryNote = 0x5022,
    queryTable = 0x5023,
    queryTableName = 0x5024,
    queryTableSecondName = 0x5025,
    columnItem = 0x5026,
    formulaItem = 0x5027,
    itemName = 0x5029,
    itemHeading = 0x502A,
    join = 0x502B,
    joinText = 0x502C,
    reportQuery = 0x502D,
    sortField = 0x502F,
    condition = 0x5031,
    conditionValue = 0x5032,
    statement = 0x5033,
    statementPart = 0x5034,
    statementEnd = 0x5035,
    querySQL = 0x5036,
    expressionItem = 0x5037,
    expressionText = 0x5038,
    linkedDriver = 0x5039,
    queryOptionText = 0x503A,
    dictionaryKeyword = 0x503B,
    querySecondOptionText = 0x503C,
    queryOptions = 0x503D,
    dictionaryData = 0x503E,
    pictureItem = 0x5040,
    columnHeadings = 0x5041,
    queryLock = 0x5042,
    formulaExtensions = 0x401E,
    queryExtensions = 0x4021,
    tableExtensions = 0x4026,
    itemExtensions = 0x4028,
    headingExtensions = 0x402A,
    joinExtensions = 0x402C,
    resultColumns = 0x601E,
    resultColumn = 0x601F,
    resultColumnName = 0x6020,
    prompt = 0x1042,
};

// The value of one record. Whatever lies beyond its end reads as zero or as an empty text.
struct PreQERecord {
    template <typename T>
    T get(std::size_t offset) const
    {
        T value {};
        if (offset + sizeof value <= bytes.size())
            std::memcpy(&value, bytes.data() + offset, sizeof value);
        return value;
    }
    std::uint16_t getWord(std::size_t index) const { return get<std::uint16_t>(index * sizeof(std::uint16_t)); }
    std::span<const std::byte> getBytes(std::size_t offset, std::size_t length = SIZE_MAX) const;
    std::string_view getNarrowText(std::size_t offset = 0, std::size_t length = SIZE_MAX) const; // up to a zero
    KTString getText(std::size_t offset = 0, std::size_t length = SIZE_MAX) const;

    MemoryHandle bytes;
};

// Reads a stream of tagged records. A record that is required and missing gives notSupported.
class PreQERecordReader {
public:
    explicit PreQERecordReader(TLVDescriptor& stream)
        : m_stream(stream)
    {
    }

    TLVDescriptor& getStream() const { return m_stream; }
    PreQETag peek() const; // `none` at the end, and before a record that is cut short
    bool isNext(PreQETag tag) const { return peek() == tag; }
    bool seek(PreQETag); // moves to the next such record, or stays if there is none
    KTCode skip(std::size_t count = 1);

    KTResult<PreQERecord> readAny();
    KTResult<PreQERecord> read(PreQETag, std::size_t leastLength = 0); // it must be the next one
    KTResult<KTString> readTextIfNext(PreQETag); // empty if another record is next
    // These pass over other records, and over those of the tag that are too short.
    KTResult<PreQERecord> find(PreQETag, std::size_t leastLength = 0);
    KTResult<std::uint16_t> findWord(PreQETag tag) { return TRY(find(tag, sizeof(std::uint16_t))).getWord(0); }
    KTResult<KTString> findText(PreQETag);

private:
    TLVDescriptor& m_stream;
};

KTCode refuseOlderRecords(std::source_location = std::source_location::current());
KTCode refuseOlderSource(KTCode); // The report is sound, but what its data come through can't be used.
