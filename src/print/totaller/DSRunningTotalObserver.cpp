/*
 * Keeps running totals up to date as a cursor moves through the records. For each new record,
 * recordChanged saves the totals as the previous ones. It then asks the reset condition of every
 * total, clears those that begin anew, and adds the record where the evaluate condition is met. A
 * percentage also needs the total of its whole period, which a second cursor computes ahead when
 * the period begins. Results are worked out only when getValue asks for them. The definitions are
 * shared and constant, while the state can be copied.
 */
#include "print/totaller/DSRunningTotalObserver.h"

#include "ktlib/base/KTError.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "print/records/SRRecord.h"
#include "print/totaller/DSCountedValueList.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

using Kind = RDRunningTotalCondition::Kind;

static KTResult<const void*> readCurrentValue(DSRecordCursor& cursor, const DSBoundField& field)
{
    // Testing for a missing field first keeps isA from dereferencing null.
    if (!field || !isA<RDRunningTotalFieldDefinition>(*field))
        return cursor.getCurrentRecord()->getValue(field, &cursor);
    const void* bytes = nullptr;
    KTRef<FLDataValue> holder; // stays empty: the observer owns the bytes of running totals
    TRY(cursor.getFieldBytes(FLRecord::current, *field.get(), bytes, holder));
    return bytes;
}

// --- Conditions

struct DSRunningTotalInfoList::Condition {
    Condition(const RDRunningTotalCondition& condition, KTCase comparison)
        : kind(condition.getKind())
        , field(kind == Kind::formula ? condition.getFormula() : condition.getField())
        , level(condition.getGroup() ? condition.getGroup()->getGroupLevel() : condition.getGroupNumber())
        , letterCase(comparison)
    {
    }

    KTResult<bool> fires(DSRecordCursor& cursor) const
    {
        switch (kind) {
        case Kind::none:
            break;
        case Kind::changeOfField:
            return hasFieldChanged(cursor);
        case Kind::changeOfGroup:
            // A new outer group starts new inner groups too. A condition on level 2 is met when
            // the start level is 1 or 2, but not when it is 3.
            return cursor.getCurrentRecord()->isGroupStart && cursor.getCurrentRecord()->groupStartLevel <= level;
        case Kind::formula:
            return evaluateFormula(cursor);
        }
        return false;
    }

    KTResult<bool> hasFieldChanged(DSRecordCursor& cursor) const
    {
        if (!field)
            return false;
        SRRecord* previous = cursor.getPreviousRecord();
        // Lengths can differ here, so the bytes are compared as ranges. Without a previous record
        // the comparison is with an empty range.
        if (isBinaryType(field->getValueType())) { // whose values have a length of their own
            const auto before = previous ? TRY(previous->getBytes(*field)) : std::span<const std::byte>();
            return !std::ranges::equal(before, TRY(cursor.getCurrentRecord()->getBytes(*field)));
        }
        const void* before = previous ? TRY(previous->getValue(field)) : nullptr;
        return compareValues(before, TRY(readCurrentValue(cursor, field)), field->getValueType(), letterCase) != 0;
    }

    KTResult<bool> evaluateFormula(DSRecordCursor& cursor) const
    {
        auto* formula = static_cast<RDFormulaFieldDefinition*>(field.get());
        // A formula that is missing, empty or not boolean counts as not met: as a reset condition
        // it never resets, and as an evaluate condition it lets no record count.
        if (!formula || !formula->hasCode() || formula->getValueType() != RDValueType::boolean)
            return false;
        SRRecord& record = *cursor.getCurrentRecord();
        const DSFieldPlace* place = field.findPlace(record.getLayout());
        // The record may already hold the result. A place marked formulaInSequence is not trusted
        // to hold it yet, so the formula is evaluated below.
        if (place && place->origin != DSFieldPlace::Origin::formulaInSequence) {
            auto* value = static_cast<const std::int16_t*>(TRY(record.getValue(*place, &cursor)));
            return value && *value != 0;
        }
        bool isTrue = false;
        TRY(formula->evaluateBoolean({.record = &cursor}, isTrue));
        // The result is stored as a 16-bit number, the form in which booleans are read from a
        // record above.
        if (std::int16_t value = isTrue; place)
            record.setValue(*place, &value);
        return isTrue;
    }

    // Has to be declared before the field, whose initializer reads it.
    Kind kind;
    DSBoundField field; // or the formula
    std::uint16_t level;
    KTCase letterCase;
};

// --- The list and its state

DSRunningTotalInfoList::DSRunningTotalInfoList() = default;

// Defined here because the vectors can destroy their conditions only where Condition is a complete
// type.
DSRunningTotalInfoList::~DSRunningTotalInfoList() = default;

KTResult<std::shared_ptr<const DSRunningTotalInfoList>> DSRunningTotalInfoList::create(
    std::span<RDRunningTotalFieldDefinition* const> fields, KTCase letterCase)
{
    // The constructor is private, so std::make_shared couldn't call it.
    std::shared_ptr<DSRunningTotalInfoList> list(new DSRunningTotalInfoList);
    // The three lists grow in step, because one index is used for a total and for both its
    // conditions. Each field must have both conditions, as they are dereferenced here.
    for (RDRunningTotalFieldDefinition* field : fields) {
        TRY(list->m_summaries.add({*field, letterCase}));
        list->m_evaluateConditions.emplace_back(*field->getEvaluateCondition(), letterCase);
        list->m_resetConditions.emplace_back(*field->getResetCondition(), letterCase);
    }
    return list;
}

DSGroupSummaryValues::DSGroupSummaryValues(std::shared_ptr<const DSRunningTotalInfoList> list)
{
    // The list stays null when there is nothing to total, and the observer takes that as the sign
    // to do nothing.
    if (!list || list->m_summaries.empty())
        return;
    m_list = std::move(list);
    m_current.values = DSSummaryValueArray(m_list->m_summaries);
    m_current.collected.resize(m_list->m_summaries.getListCount());
    // The bases get room only if some total is a percentage. Nothing else reads them.
    if (std::ranges::any_of(m_list->m_summaries, &DSSummaryInfo::isPercentage))
        m_current.periodTotals = m_current.values;
}

// --- The observer

DSRunningTotalObserver::DSRunningTotalObserver(std::shared_ptr<const DSRunningTotalInfoList> list)
    : m_state(std::move(list))
{
}

// A host can't find the formula of a condition by its name.
KTResult<bool> DSRunningTotalObserver::isMet(
    const DSRunningTotalInfoList::Condition& condition, std::size_t index, DSRecordCursor& cursor) const
{
    const KTResult<bool> result = condition.fires(cursor);
    if (result.succeeded())
        return result;
    const KTString name = m_state.m_list->m_summaries[index].summaryField->getName();
    return KTRStoreErrorAt(
        KTString::fromMessage(codes::runningTotalPlace, {name}), codes::passFormulasFailed, result.code());
}

// For a total that begins anew, nothing has come before, so every field and group counts as changed.
KTResult<DSRunningTotalObserver::Values> DSRunningTotalObserver::readValues(
    std::size_t index, DSRecordCursor& cursor, Period period) const
{
    const DSRunningTotalInfoList::Condition& condition = m_state.m_list->m_evaluateConditions[index];
    // A formula is asked even at the start of a period, since it judges the record itself and not
    // a change.
    const bool counts = condition.kind == Kind::none || (condition.kind != Kind::formula && period == Period::begins)
        || TRY(isMet(condition, index, cursor));
    if (!counts)
        return Values();
    const DSSummaryInfo& info = m_state.m_list->m_summaries[index];
    Values values;
    values.value = TRY(readCurrentValue(cursor, info.summarizedField));
    if (info.secondField)
        values.secondValue = TRY(readCurrentValue(cursor, info.secondField));
    return values;
}

KTCode DSRunningTotalObserver::add(std::size_t index, Values values)
{
    const DSSummaryInfo& info = m_state.m_list->m_summaries[index];
    // The lists of collected values go by slot, everything else by the index of the total.
    if (info.storage != DSSummaryInfo::Storage::ownList)
        return m_state.m_current.values.accumulate(index, values.value, values.secondValue);
    if (!values.value)
        return success;
    if (!DSCountedValueList::canHold(info.inputType))
        return KTRStoreError(codes::memoryFull);
    // This comes after the test for null, so a record without a value leaves the earlier one in
    // place: 5, null and 7 leave the list with 5, 5 and 7.
    if (info.restartsWithEachRecord)
        clear(index);
    m_state.m_current.collected[info.slot].add(info.inputType, values.value);
    return success;
}

void DSRunningTotalObserver::clear(std::size_t index)
{
    const DSSummaryInfo& info = m_state.m_list->m_summaries[index];
    if (info.storage == DSSummaryInfo::Storage::ownList)
        m_state.m_current.collected[info.slot].clear();
    else
        m_state.m_current.values.clearValue(index);
}

// Adds up the whole period that begins at the current record, without moving the caller's cursor.
// For the values 10, 30 and 60 before the next reset the base is 100, by which the running sums
// 10, 40 and 100 are later divided.
KTCode DSRunningTotalObserver::computePeriodTotal(std::size_t index, DSRecordCursor& start)
{
    DSSummaryValueArray& total = m_state.m_current.periodTotals;
    total.clearValue(index);
    const KTRef<DSRecordCursor> cursor = TRY(start.createLookAhead());
    Period period = Period::begins;
    // The first record is added before any reset condition is asked, because it is the one that
    // began the period. A later record that meets the condition ends the loop without being added.
    do {
        const Values values = TRY(readValues(index, *cursor, period));
        TRY(total.accumulate(index, values.value, values.secondValue));
        if (cursor->isOnLastRecord())
            break;
        TRY(cursor->moveAhead());
        period = Period::goesOn;
    } while (!TRY(isMet(m_state.m_list->m_resetConditions[index], index, *cursor)));
    return success;
}

KTCode DSRunningTotalObserver::recordChanged(DSRecordCursor& cursor)
{
    // At the end of the data the state is left alone, so the last totals can still be read.
    const SRRecord* record = m_state.m_list ? cursor.getCurrentRecord() : nullptr;
    if (!record || record->isEndOfData)
        return success;
    m_state.m_hasPrevious = cursor.getPreviousRecord() != nullptr;
    // Has to happen before any total is cleared or added to, or the previous values would already
    // include this record.
    m_state.m_previous = m_state.m_current;
    const DSRunningTotalInfoList& list = *m_state.m_list;
    for (std::size_t i = 0; i < list.m_summaries.size(); ++i) {
        // Without a previous record every total begins, even if it has no reset condition. This
        // also starts the totals afresh when the cursor is back at the first record.
        const bool begins = TRY(isMet(list.m_resetConditions[i], i, cursor)) || !m_state.m_hasPrevious;
        if (begins) {
            // Clearing comes before adding, so the record that causes a reset is the first of the
            // new period: after 10 and 20, a reset at 5 gives 5 and not 35.
            clear(i);
            if (list.m_summaries[i].isPercentage)
                TRY(computePeriodTotal(i, cursor));
        }
        TRY(add(i, TRY(readValues(i, cursor, begins ? Period::begins : Period::goesOn))));
    }
    return success;
}

const void* DSRunningTotalObserver::getPreviousValue(const RDFieldDefinition& field)
{
    return m_state.m_hasPrevious ? getValue(field, m_state.m_previous, m_previousBytes) : nullptr;
}

// Works through shared scratch values, but the result ends up in the caller's vector. Since
// current and previous values have a vector each, reading one doesn't overwrite the other.
const void* DSRunningTotalObserver::getValue(
    const RDFieldDefinition& field, const Totals& totals, std::vector<RDValueBytes>& bytes)
{
    std::optional<std::size_t> index = m_state.m_list ? m_state.m_list->m_summaries.indexOf(field) : std::nullopt;
    if (!index)
        return nullptr;
    const DSSummaryInfo& info = m_state.m_list->m_summaries[*index];
    if (info.storage == DSSummaryInfo::Storage::ownList)
        pickResult(info, totals.collected[info.slot].count(info), m_value);
    else
        totals.values.getResult(*index, m_value);
    // Sum and base come from the same Totals, so a previous value is divided by the base of its
    // own period, even if a new one has begun since.
    if (info.isPercentage) {
        totals.periodTotals.getResult(*index, m_base);
        m_value.divideBy(m_base);
    }
    // After the first call the size stays the same for the same list, so pointers to the bytes of
    // other totals remain valid.
    bytes.resize(m_state.m_list->m_summaries.size());
    return m_value.toBytes(field.getValueType(), bytes[*index]);
}
