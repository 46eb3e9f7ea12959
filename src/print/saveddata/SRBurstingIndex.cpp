#include "print/saveddata/SRBurstingIndex.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/records/DSDataValue.h"
#include "print/records/SRRecordType.h"
#include "reportdef/fieldmgr/RDValueTypes.h"

static constexpr std::uint16_t streamVersion = 0x0800;
static constexpr std::size_t mostRememberedValues = 0x10000;

SRBurstingIndex::SRBurstingIndex(const DSFieldPlace* place, const std::shared_ptr<SRTempStorage>& storage)
    : m_values {SRTempStream(storage)}
    , m_rows {SRTempStream(storage)}
{
    if (place)
        m_column = {.field = place->field, .valueType = place->type, .part = place->part};
}

KTCode SRBurstingIndex::addValue(const void* value)
{
    if (m_numberOfValue.size() == mostRememberedValues)
        m_numberOfValue.clear();
    auto length = static_cast<std::uint32_t>(getValueLength(m_column.valueType, value));
    m_key.assign(value ? static_cast<const char*>(value) : "", length);
    auto [entry, isNew] = m_numberOfValue.try_emplace(m_key, m_valueCount);
    if (isNew) {
        TRY(m_values.content.write(&length, sizeof length));
        TRY(m_values.content.write(m_key.data(), length));
        ++m_valueCount;
    }
    ++m_recordCount;
    return m_rows.content.write(&entry->second, sizeof entry->second);
}

static KTResult<std::uint32_t> readNumber(SRTempStream& stream, std::uint64_t position)
{
    return readValue<std::uint32_t>(TRY(stream.view(position, sizeof(std::uint32_t))));
}

KTResult<std::vector<bool>> SRBurstingIndex::testRows(const std::function<bool(std::span<const std::byte>)>& test)
{
    TRY(m_values.expand());
    TRY(m_rows.expand());
    std::uint32_t fixedSize = getFixedValueSize(m_column.valueType);
    std::vector<bool> valuePasses;
    RDValueBytes value; // a copy is aligned
    for (std::uint64_t position = 0; position < m_values.content.getLength();) {
        std::uint32_t length = TRY(readNumber(m_values.content, position));
        if (length > 0 && fixedSize > 0 && length != fixedSize)
            return KTRStoreError(codes::invalidTaggedRecord);
        std::span<const std::byte> bytes = TRY(m_values.content.view(position + sizeof length, length));
        value.assign(bytes.begin(), bytes.end());
        valuePasses.push_back(test(value));
        position += sizeof length + length;
    }

    std::vector<bool> rowPasses;
    for (std::uint64_t row = 0; row < m_recordCount; ++row) {
        std::uint32_t number = TRY(readNumber(m_rows.content, row * sizeof number));
        if (number >= valuePasses.size())
            return KTRStoreError(codes::invalidTaggedRecord);
        rowPasses.push_back(valuePasses[number]);
    }
    return rowPasses;
}

// --- Storage

KTCode SRBurstingIndex::Stream::expand()
{
    return stored && content.getLength() == 0 ? stored->expand({.length = stored->getInfo().length}, content) : success;
}

KTResult<SRStreamInfo> SRBurstingIndex::Stream::store(DSReportStreamPool& pool, const KTString& name)
{
    if (stored)
        return pool.copyRange(stored);
    return pool.writeRange(name, streamVersion,
        [&](SRStreamCompressor& compressor) { return compressor.compress(content, 0, content.getLength()).code(); });
}

struct SRBurstingIndex::Stored {
    SRFieldDescriptor column;
    std::uint32_t recordCount = 0;
    SRStreamInfo rows;
    SRStreamInfo values;

    static const KTRecordLayout& layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&Stored::column>("column"),
            stored<&Stored::recordCount>("recordCount"),
            stored<&Stored::rows>("rows"),
            stored<&Stored::values>("values"),
        };
        static constexpr KTRecordLayout layout {.type = SRRecordType::burstingIndex,
            .version = 0x0702,
            .level = 1,
            .fields = fields,
            .stopType = SRRecordType::endOfSavedRecords};
        return layout;
    }
};

KTCode SRBurstingIndex::store(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    bool isDatabase = m_column.part == SRPart::database;
    Stored stored {.column = m_column, .recordCount = m_recordCount};
    stored.rows = TRY(m_rows.store(pool, isDatabase ? u"DBBatchIndexStream" : u"FormulaBatchIndexStream"));
    stored.values = TRY(m_values.store(pool, isDatabase ? u"DBBurstValueStream" : u"FormulaBurstValueStream"));
    return storeRecord(archive, stored);
}

KTCode SRBurstingIndex::load(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    Stored stored;
    TRY(loadRecord(archive, stored));
    if (stored.rows.version > streamVersion || stored.values.version > streamVersion)
        return KTRStoreError(codes::versionMismatch);
    m_column = stored.column;
    m_recordCount = stored.recordCount;
    m_rows.stored = TRY(pool.openRange(stored.rows));
    m_values.stored = TRY(pool.openRange(stored.values));
    return success;
}
