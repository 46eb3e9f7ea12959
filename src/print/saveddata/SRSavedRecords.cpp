/*
 * Keeps the records of a run as two sets of rows, database and formula values, in which the same
 * index means the same record. While no formula part has values, a counter stands in for the
 * formula rows; comparing its number, or theirs, with the record count tells whether the formulas
 * are complete. Additions go to the database rows first, and to the formula rows only if these had
 * kept up. After a reset, the formula parts are added again from the first row on.
 */
#include "print/saveddata/SRSavedRecords.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/saveddata/SRBatchManager.h"
#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SRKeySorter.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

SRSavedRecords::SRSavedRecords(std::shared_ptr<SRTempStorage> storage)
    : m_storage(std::move(storage))
    , m_database(std::make_shared<SRBatchManager>(SRPart::database, m_storage))
{
}

SRSavedRecords::~SRSavedRecords() = default;

// --- Adding

KTCode SRSavedRecords::addRecord(SRRecord& record)
{
    // This must be asked before the database part is added, since afterwards that part is one
    // ahead. With no records 0 equals 0, so the first record gets its formula part.
    const bool hadFormulas = hasFormulaRecords();
    TRY(m_database->addRecord(record));
    if (hadFormulas)
        return addFormulaRecord(record);
    // The formula parts are behind, either after a reset or because an addition failed. A failure
    // is returned again here, so that it isn't lost.
    return m_formulas ? m_formulas->getFailure() : success;
}

std::uint32_t SRSavedRecords::getRecordCount() const { return m_database->getRecordCount(); }

std::uint64_t SRSavedRecords::getRowsSize() const
{
    return m_database->getRowsSize() + (m_formulas ? m_formulas->getRowsSize() : 0);
}

std::uint64_t SRSavedRecords::getLongValuesSize() const
{
    return m_database->getLongValuesSize() + (m_formulas ? m_formulas->getLongValuesSize() : 0);
}

void SRSavedRecords::resetFormulaRecords()
{
    m_formulas.reset();
    m_emptyFormulaParts = 0;
    releaseBurstingIndexes(SRPart::formula);
}

KTCode SRSavedRecords::addFormulaRecord(SRRecord& record)
{
    if (!m_formulas) {
        // The first formula part decides for all: once one has been counted as empty, later ones
        // are counted too, whatever their layout has. Three such records give the count 3, which
        // makes the formulas complete.
        if (m_emptyFormulaParts > 0 || record.getLayout().getPlaces(SRPart::formula).empty()) {
            ++m_emptyFormulaParts;
            return success;
        }
        m_formulas = std::make_shared<SRBatchManager>(SRPart::formula, m_storage);
    }
    return m_formulas->addRecord(record);
}

std::uint32_t SRSavedRecords::getFormulaPartCount() const
{
    return m_formulas ? m_formulas->getRecordCount() : m_emptyFormulaParts;
}

bool SRSavedRecords::hasFormulaRecords() const { return getFormulaPartCount() == getRecordCount(); }

void SRSavedRecords::setRecordLayout(const DSRecordLayout& layout)
{
    m_database->getPacker().releaseColumnsMissingFrom(layout);
    if (m_formulas)
        m_formulas->getPacker().releaseColumnsMissingFrom(layout);
    if (m_burstingIndexes)
        m_burstingIndexes->releaseFieldsMissingFrom(layout);
}

bool SRSavedRecords::holds(const RDFieldDefinition& field) const
{
    SRBatchManager* part = findPart(isA<RDFormulaFieldDefinition>(field) ? SRPart::formula : SRPart::database);
    return part && part->getPacker().findColumn(&field, 0, field.getValueType());
}

bool SRSavedRecords::holdsAllOf(const DSRecordLayout& layout, SRPart part) const
{
    SRBatchManager* rows = findPart(part);
    // Without records there is nothing that could be lacking. If there are no formula rows, a
    // layout with formula places isn't covered, but one without them is.
    return getRecordCount() == 0 || std::ranges::all_of(layout.getPlaces(part), [&](const DSFieldPlace& place) {
        return rows && rows->getPacker().findColumn(place.field, place.level, place.type);
    });
}

bool SRSavedRecords::isDamaged() const { return m_database->isDamaged() || (m_formulas && m_formulas->isDamaged()); }

// --- Reading

KTCode SRSavedRecords::readRecord(SRRow row, SRRecord& record, Parts parts)
{
    record.beginRow();
    if (row.index >= getRecordCount() && m_isReadingComplete) {
        record.isEndOfData = true;
        return success;
    }
    TRY(m_database->readRecord(row, record));
    if (parts == Parts::database || record.getLayout().getPlaces(SRPart::formula).empty())
        return success;
    // A row counted as empty is read successfully, with no formula values. After a reset the count
    // is 0, so the error keeps formulas not yet computed from passing as nulls.
    if (!m_formulas)
        return row.index < m_emptyFormulaParts ? success : KTRStoreError(codes::recordIndexOutOfRange);
    return m_formulas->readRecord(row, record);
}

KTResult<std::vector<SRRow>> SRSavedRecords::sort(
    const DSFieldLayout& keys, SRRecordSource& source, const std::function<bool(std::uint32_t)>& goOn)
{
    const KTRef<SRRecord> record = SRRecord::create(source);
    // Formula parts are read only if a key needs them, so the rows can be sorted by database
    // fields while formulas are missing.
    const Parts parts = keys.uses(SRPart::formula) ? Parts::both : Parts::database;
    DSSortKeyMaker keyMaker(keys);
    SRKeySorter sorter(m_storage);
    std::string key;
    for (std::uint32_t index = 0, count = getRecordCount(); index < count;) {
        key.clear();
        TRY(readRecord({index}, *record, parts));
        TRY(keyMaker.append(key, *record));
        TRY(sorter.add(key, {index}));
        // The increment is the step of the loop, so it must stay in front of the test for goOn.
        // With batches of 1000 and 2500 rows, goOn would get 1000, 2000 and 2500.
        if ((++index % SRBatchDivision::recordsPerBatch == 0 || index == count) && goOn && !goOn(index))
            return std::vector<SRRow>();
    }
    std::vector<SRRow> order = TRY(sorter.finish());
    for (SRBatchManager* part : {m_database.get(), m_formulas.get()}) {
        if (part && part->prepareOrder(order).failed())
            KTRIgnoreError(); // the rows can be read all the same
    }
    return order;
}

// --- Bursting indexes

SRBurstingIndexSet& SRSavedRecords::getBurstingIndexes()
{
    if (!m_burstingIndexes)
        m_burstingIndexes = std::make_unique<SRBurstingIndexSet>(m_storage, m_division);
    return *m_burstingIndexes;
}

void SRSavedRecords::releaseBurstingIndexes(SRPart part)
{
    if (m_burstingIndexes)
        m_burstingIndexes->release(part);
}

SRBurstingIndex* SRSavedRecords::findBurstingIndex(const RDFieldDefinition& field) const
{
    // Records added since the division was made aren't in the indexes, and a search would miss
    // them without any sign.
    const bool coversAllRows = m_burstingIndexes && m_division.getRowCount() == getRecordCount();
    return coversAllRows ? m_burstingIndexes->find(field) : nullptr;
}

void SRSavedRecords::setLetterCase(KTCase letterCase) { getBurstingIndexes().setLetterCase(letterCase); }

KTCode SRSavedRecords::updateBurstingIndexes(std::span<RDFieldDefinition* const> fields, SRRecordSource& source)
{
    const KTRef<SRRecord> record = SRRecord::create(source);
    // Called for its effect: if rows were added, it makes a new division and releases the old
    // indexes before update makes new ones.
    getBatchDivision(record->getLayout());
    for (const SRPart part : {SRPart::database, SRPart::formula}) {
        std::vector<const DSFieldPlace*> places;
        for (const DSFieldPlace& place : record->getLayout().getPlaces(part)) {
            // A formula index needs a formula part for each row. Fields that were not asked for or
            // not saved are left out, and update is called even with an empty list so that it can
            // drop what is no longer wanted.
            if (place.field && place.size > 0 && std::ranges::count(fields, place.field) > 0 && holds(*place.field)
                && (part == SRPart::database || hasFormulaRecords()))
                places.push_back(&place);
        }
        TRY(getBurstingIndexes().update(part, places, *this, *record));
    }
    return success;
}

// --- Packing

bool SRSavedRecords::canPack() const
{
    // The packed form has no way to say that formulas are incomplete: unpack takes missing formula
    // columns to mean that all formula parts are empty.
    return m_isReadingComplete && hasFormulaRecords() && m_database->canPack()
        && (!m_formulas || m_formulas->canPack());
}

SRSavedRecords::PackedColumns SRSavedRecords::getPackedColumns() const
{
    return {m_database->getPacker().shareColumns(), m_formulas ? m_formulas->getPacker().shareColumns() : nullptr};
}

void SRSavedRecords::pack(plat::ByteWriter& bytes) const
{
    m_database->pack(bytes);
    if (m_formulas)
        m_formulas->pack(bytes);
}

void SRSavedRecords::unpack(plat::ByteReader& bytes, const PackedColumns& columns)
{
    const auto& [ofDatabase, ofFormulas] = columns;
    m_database->unpack(bytes, ofDatabase);
    if (ofFormulas) {
        m_formulas = std::make_shared<SRBatchManager>(SRPart::formula, m_storage);
        m_formulas->unpack(bytes, ofFormulas);
    } else {
        // The count comes from the database rows, so these must be unpacked first. It marks the
        // formulas as complete, and they aren't computed again.
        m_emptyFormulaParts = getRecordCount();
    }
    m_isReadingComplete = true;
}
