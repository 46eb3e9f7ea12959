#include "print/saveddata/SRSavedRecords.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRBatchManager.h"
#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SRKeySorter.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

// Records what was being done when a step failed, and returns the step's own code.
static KTCode inContext(KTCode context, KTCode code, std::source_location location = std::source_location::current())
{
    if (code.failed())
        (void)KTRStoreError(context, code, {}, location);
    return code;
}

SRSavedRecords::SRSavedRecords(std::shared_ptr<SRTempStorage> storage)
    : m_storage(std::move(storage))
    , m_database(std::make_shared<SRBatchManager>(SRPart::database, m_storage))
{
    resetFormulaRecords();
}

SRSavedRecords::~SRSavedRecords() = default;

// --- Adding

KTCode SRSavedRecords::addRecord(SRRecord& record)
{
    bool hadFormulas = hasFormulaRecords();
    TRY(inContext(codes::addingDatabasePart, m_database->addRecord(record)));
    return hadFormulas ? addFormulaRecord(record) : m_formulas->getFailure();
}

std::uint32_t SRSavedRecords::getRecordCount() const { return m_database->getRecordCount(); }

std::uint64_t SRSavedRecords::getRowsSize() const { return m_database->getRowsSize() + m_formulas->getRowsSize(); }

std::uint64_t SRSavedRecords::getLongValuesSize() const
{
    return m_database->getLongValuesSize() + m_formulas->getLongValuesSize();
}

void SRSavedRecords::resetFormulaRecords()
{
    m_formulas = std::make_shared<SRBatchManager>(SRPart::formula, m_storage);
    std::erase_if(m_burstingIndexes, [](const auto& index) { return index->getColumn().part == SRPart::formula; });
}

KTCode SRSavedRecords::addFormulaRecord(SRRecord& record)
{
    return inContext(codes::addingFormulaPart, m_formulas->addRecord(record));
}

bool SRSavedRecords::hasFormulaRecords() const { return m_formulas->getRecordCount() == getRecordCount(); }

void SRSavedRecords::setRecordLayout(const DSRecordLayout& layout)
{
    m_database->getPacker().releaseColumnsMissingFrom(layout);
    m_formulas->getPacker().releaseColumnsMissingFrom(layout);
    std::erase_if(m_burstingIndexes, [&](const auto& index) { return !index->getColumn().findPlace(layout); });
}

bool SRSavedRecords::holds(const RDFieldDefinition& field) const
{
    SRBatchManager& manager = field.isFormulaField() ? *m_formulas : *m_database;
    return std::ranges::any_of(manager.getPacker().getColumns(), [&](const SRFieldDescriptor& column) {
        return column.field.get() == &field && column.valueType == field.getValueType();
    });
}

// --- Reading

KTCode SRSavedRecords::readRecord(SRRow row, SRRecord& record, Parts parts)
{
    record.beginRow();
    if (row.index >= getRecordCount() && m_isReadingComplete) {
        record.isEndOfData = true;
        return success;
    }
    TRY(inContext(codes::readingDatabasePart, m_database->readRecord(row, record)));
    if (parts == Parts::database || record.getLayout().getPlaces(SRPart::formula).empty())
        return success;
    return inContext(codes::readingFormulaPart, m_formulas->readRecord(row, record));
}

KTResult<std::vector<SRRow>> SRSavedRecords::sort(
    const DSFieldLayout& keys, SRRecordSource& source, const std::function<bool(std::uint32_t)>& goOn)
{
    KTRef<SRRecord> record = SRRecord::create(source);
    Parts parts = keys.uses(SRPart::formula) ? Parts::both : Parts::database;
    DSSortKeyMaker keyMaker(keys);
    SRKeySorter sorter(m_storage);
    std::string key;
    for (std::uint32_t index = 0, count = getRecordCount(); index < count;) {
        key.clear();
        TRY(readRecord({index}, *record, parts));
        TRY(keyMaker.append(key, *record));
        TRY(inContext(codes::sortingSavedRecords, sorter.add(key, {index})));
        if ((++index % recordsPerBatch == 0 || index == count) && goOn && !goOn(index))
            return std::vector<SRRow>();
    }
    KTResult<std::vector<SRRow>> rows = sorter.finish();
    TRY(inContext(codes::sortingSavedRecords, rows.code()));
    return rows;
}

// --- Bursting indexes

static bool isCurrent(const SRBurstingIndex& index, std::uint32_t recordCount)
{
    const SRFieldDescriptor& column = index.getColumn();
    return column.field && column.valueType == column.field->getValueType() && index.getRecordCount() == recordCount;
}

SRBurstingIndex* SRSavedRecords::findBurstingIndex(const RDFieldDefinition& field) const
{
    for (const auto& index : m_burstingIndexes) {
        if (index->getColumn().field.get() == &field && isCurrent(*index, getRecordCount()))
            return index.get();
    }
    return nullptr;
}

KTCode SRSavedRecords::updateBurstingIndexes(std::span<RDFieldDefinition* const> fields, SRRecordSource& source)
{
    std::erase_if(m_burstingIndexes, [&](const auto& index) {
        const SRFieldDescriptor& column = index->getColumn();
        return std::ranges::find(fields, column.field.get()) == fields.end() || !isCurrent(*index, getRecordCount());
    });
    KTRef<SRRecord> record = SRRecord::create(source);
    std::vector<std::unique_ptr<SRBurstingIndex>> added;
    for (RDFieldDefinition* field : fields) {
        const DSFieldPlace* place = record->getLayout().find(*field);
        if (place && place->part != SRPart::printTime && !isBinaryType(place->type) && holds(*field)
            && !findBurstingIndex(*field) && (place->part == SRPart::database || hasFormulaRecords()))
            added.push_back(std::make_unique<SRBurstingIndex>(place, m_storage));
    }
    for (std::uint32_t row = 0; !added.empty() && row < getRecordCount(); ++row) {
        TRY(readRecord({row}, *record, hasFormulaRecords() ? Parts::both : Parts::database));
        for (const auto& index : added) {
            // A null is indexed as such, whatever the report's options make of it.
            const DSFieldPlace& place = *index->getColumn().findPlace(record->getLayout());
            bool isPresent = isBitSet(record->getPart(place.part).data(), place.number);
            TRY(index->addValue(isPresent ? TRY(record->getValue(place)) : nullptr));
        }
    }
    for (auto& index : added)
        m_burstingIndexes.emplace_back(std::move(index))->finish();
    return success;
}

// --- Storage

namespace {

// The record that opens the saved records. One record for each part and each bursting index follows it.
struct Header {
    bool isReadingComplete = false;

    static const KTRecordLayout& layout()
    {
        static constexpr KTRecordField fields[] = {stored<&Header::isReadingComplete>("isReadingComplete")};
        static constexpr KTRecordLayout layout {.type = SRRecordType::savedRecords,
            .version = 0x0702,
            .level = 1,
            .fields = fields,
            .stopType = SRRecordType::endOfDataSource};
        return layout;
    }
};

constexpr KTRecordLayout endLayout {
    .type = SRRecordType::endOfSavedRecords, .version = 0x0701, .level = 0, .stopType = SRRecordType::endOfDataSource};

} // namespace

KTCode SRSavedRecords::store(KTRecordArchive& archive, DSReportStreamPool& pool, DSStatusSink* sink)
{
    TRY(storeRecord(archive, Header {m_isReadingComplete}));
    if (sink)
        sink->showSavingDataRecords();
    TRY(inContext(codes::savedRecordsStorage, m_database->store(archive, pool)));
    if (sink)
        sink->showSavingFormulaRecords();
    TRY(inContext(codes::savedRecordsStorage, m_formulas->store(archive, pool)));
    for (const auto& index : m_burstingIndexes)
        TRY(inContext(codes::savedRecordsStorage, index->store(archive, pool)));
    if (sink)
        sink->clearStatusSink();
    return storeRecord(archive, endLayout, this);
}

KTResult<std::unique_ptr<SRSavedRecords>> SRSavedRecords::load(
    KTRecordArchive& archive, DSReportStreamPool& pool, std::shared_ptr<SRTempStorage> storage)
{
    Header header;
    TRY(loadRecord(archive, header));
    auto records = std::make_unique<SRSavedRecords>(std::move(storage));
    records->m_isReadingComplete = header.isReadingComplete;
    TRY(inContext(codes::savedRecordsStorage, records->m_database->load(archive, pool)));
    TRY(inContext(codes::savedRecordsStorage, records->m_formulas->load(archive, pool)));
    while (archive.isTSLVRecordOfType(SRRecordType::burstingIndex)) {
        auto index = std::make_unique<SRBurstingIndex>(nullptr, records->m_storage);
        if (index->load(archive, pool).failed()) {
            KTRIgnoreError(); // the rows do without it
            break;
        }
        records->m_burstingIndexes.push_back(std::move(index));
    }
    TRY(loadRecord(archive, endLayout, records.get()));
    if (!records->hasFormulaRecords())
        records->resetFormulaRecords();
    return records;
}
