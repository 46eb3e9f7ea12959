#include "print/saveddata/SRSavedRecords.h"

#include "messages/totals.h"
#include "print/saveddata/SRBatchManager.h"
#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SRKeySorter.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

SRSavedRecords::SRSavedRecords(std::shared_ptr<SRTempStorage> storage)
    : m_storage(std::move(storage))
    , m_database(std::make_shared<SRBatchManager>(SRPart::database, m_storage))
    , m_burstingIndexes(std::make_unique<SRBurstingIndexSet>(m_storage, m_division))
{
    resetFormulaRecords();
}

SRSavedRecords::~SRSavedRecords() = default;

// --- Adding

KTCode SRSavedRecords::addRecord(SRRecord& record)
{
    const bool hadFormulas = hasFormulaRecords();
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
    m_burstingIndexes->release(SRPart::formula);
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
    m_burstingIndexes->releaseFieldsMissingFrom(layout);
}

bool SRSavedRecords::holds(const RDFieldDefinition& field) const
{
    SRBatchManager& manager = field.isFormulaField() ? *m_formulas : *m_database;
    return manager.getPacker().findColumn(&field, 0, field.getValueType()).has_value();
}

bool SRSavedRecords::holdsAllOf(const DSRecordLayout& layout, SRPart part) const
{
    const SRRowPacker& packer = (part == SRPart::database ? m_database : m_formulas)->getPacker();
    return getRecordCount() == 0 || std::ranges::all_of(layout.getPlaces(part), [&](const DSFieldPlace& place) {
        return packer.findColumn(place.field, place.level, place.type).has_value();
    });
}

bool SRSavedRecords::isDamaged() const { return m_database->isDamaged() || m_formulas->isDamaged(); }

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
    const KTRef<SRRecord> record = SRRecord::create(source);
    const Parts parts = keys.uses(SRPart::formula) ? Parts::both : Parts::database;
    DSSortKeyMaker keyMaker(keys);
    SRKeySorter sorter(m_storage);
    std::string key;
    for (std::uint32_t index = 0, count = getRecordCount(); index < count;) {
        key.clear();
        TRY(readRecord({index}, *record, parts));
        TRY(keyMaker.append(key, *record));
        TRY(inContext(codes::sortingSavedRecords, sorter.add(key, {index})));
        if ((++index % SRBatchDivision::recordsPerBatch == 0 || index == count) && goOn && !goOn(index))
            return std::vector<SRRow>();
    }
    return inContext(codes::sortingSavedRecords, sorter.finish());
}

// --- Bursting indexes

SRBurstingIndex* SRSavedRecords::findBurstingIndex(const RDFieldDefinition& field) const
{
    return m_division.getRowCount() == getRecordCount() ? m_burstingIndexes->find(field) : nullptr;
}

void SRSavedRecords::setLetterCase(KTCase letterCase) { m_burstingIndexes->setLetterCase(letterCase); }

KTCode SRSavedRecords::updateBurstingIndexes(std::span<RDFieldDefinition* const> fields, SRRecordSource& source)
{
    const KTRef<SRRecord> record = SRRecord::create(source);
    getBatchDivision(record->getLayout());
    for (const SRPart part : {SRPart::database, SRPart::formula}) {
        std::vector<const DSFieldPlace*> places;
        for (const DSFieldPlace& place : record->getLayout().getPlaces(part)) {
            if (place.field && place.size > 0 && std::ranges::count(fields, place.field) > 0 && holds(*place.field)
                && (part == SRPart::database || hasFormulaRecords()))
                places.push_back(&place);
        }
        TRY(m_burstingIndexes->update(part, places, *this, *record));
    }
    return success;
}
