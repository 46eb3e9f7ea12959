#include "print/totaller/DSRunningTotalObserver.h"

#include "ktlib/base/KTError.h"
#include "print/records/SRRecord.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

using Kind = RDRunningTotalCondition::Kind;

static KTResult<const void*> readCurrentValue(DSRecordCursor& cursor, const DSBoundField& field)
{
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
            return cursor.getCurrentRecord()->isGroupStart && cursor.getCurrentRecord()->groupStartLevel <= level;
        case Kind::formula:
            if (KTResult<bool> result = evaluateFormula(cursor); result.succeeded())
                return result;
            KTRIgnoreError(); // a formula that fails counts as false
            break;
        }
        return false;
    }

    KTResult<bool> hasFieldChanged(DSRecordCursor& cursor) const
    {
        if (!field)
            return false;
        SRRecord* previous = cursor.getPreviousRecord();
        const void* before = previous ? TRY(previous->getValue(field)) : nullptr;
        return compareValues(before, TRY(readCurrentValue(cursor, field)), field->getValueType(), letterCase) != 0;
    }

    KTResult<bool> evaluateFormula(DSRecordCursor& cursor) const
    {
        auto* formula = static_cast<RDFormulaFieldDefinition*>(field.get());
        if (!formula || !formula->hasCode() || formula->getValueType() != RDValueType::boolean)
            return false;
        SRRecord& record = *cursor.getCurrentRecord();
        const DSFieldPlace* place = field.findPlace(record.getLayout());
        if (place && place->origin != DSFieldPlace::Origin::formulaInSequence) {
            auto* value = static_cast<const std::int16_t*>(TRY(record.getValue(*place, &cursor)));
            return value && *value != 0;
        }
        bool isTrue = false;
        TRY(formula->evaluateBoolean({.record = &cursor}, isTrue));
        if (std::int16_t value = isTrue; place)
            record.setValue(*place, &value);
        return isTrue;
    }

    Kind kind;
    DSBoundField field; // or the formula
    std::uint16_t level;
    KTCase letterCase;
};

// --- The list and its state

DSRunningTotalInfoList::DSRunningTotalInfoList() = default;

DSRunningTotalInfoList::~DSRunningTotalInfoList() = default;

KTResult<std::shared_ptr<const DSRunningTotalInfoList>> DSRunningTotalInfoList::create(
    std::span<RDRunningTotalFieldDefinition* const> fields, KTCase letterCase)
{
    std::shared_ptr<DSRunningTotalInfoList> list(new DSRunningTotalInfoList);
    for (RDRunningTotalFieldDefinition* field : fields) {
        TRY(list->m_summaries.add({*field, letterCase}));
        list->m_evaluateConditions.emplace_back(*field->getEvaluateCondition(), letterCase);
        list->m_resetConditions.emplace_back(*field->getResetCondition(), letterCase);
    }
    return list;
}

DSGroupSummaryValues::DSGroupSummaryValues(std::shared_ptr<const DSRunningTotalInfoList> list)
{
    if (!list || list->m_summaries.empty())
        return;
    m_list = std::move(list);
    m_values = DSSummaryValueArray(m_list->m_summaries);
    m_previousValues.resize(m_list->m_summaries.size());
    if (std::ranges::any_of(m_list->m_summaries, &DSSummaryInfo::isPercentage))
        m_periodTotals = m_values;
}

// --- The observer

DSRunningTotalObserver::DSRunningTotalObserver(std::shared_ptr<const DSRunningTotalInfoList> list)
    : m_state(std::move(list))
{
}

KTCode DSRunningTotalObserver::evaluate(std::size_t index, DSRecordCursor& cursor, DSSummaryValueArray& values) const
{
    const DSRunningTotalInfoList::Condition& condition = m_state.m_list->m_evaluateConditions[index];
    if (condition.kind != Kind::none && !TRY(condition.fires(cursor)))
        return success;
    const DSSummaryInfo& info = m_state.m_list->m_summaries[index];
    const void* value = TRY(readCurrentValue(cursor, info.summarizedField));
    return values.accumulate(
        index, value, info.secondField ? TRY(readCurrentValue(cursor, info.secondField)) : nullptr);
}

KTCode DSRunningTotalObserver::computePeriodTotal(std::size_t index, DSRecordCursor& start)
{
    m_state.m_periodTotals.clearValue(index);
    const KTRef<DSRecordCursor> cursor = TRY(start.createLookAhead());
    do {
        TRY(evaluate(index, *cursor, m_state.m_periodTotals));
        if (cursor->isOnLastRecord())
            break;
        TRY(cursor->moveAhead());
    } while (!TRY(m_state.m_list->m_resetConditions[index].fires(*cursor)));
    return success;
}

KTCode DSRunningTotalObserver::recordChanged(DSRecordCursor& cursor)
{
    const SRRecord* record = m_state.m_list ? cursor.getCurrentRecord() : nullptr;
    if (!record || record->isEndOfData)
        return success;
    const DSRunningTotalInfoList& list = *m_state.m_list;
    for (std::size_t i = 0; i < list.m_summaries.size(); ++i) {
        const RDFieldDefinition& total = *list.m_summaries[i].summaryField.get();
        auto* value = static_cast<const std::byte*>(cursor.getPreviousRecord() ? getValue(total) : nullptr);
        m_state.m_previousValues[i].assign(value, value + getValueLength(total.getValueType(), value));
    }
    for (std::size_t i = 0; i < list.m_summaries.size(); ++i) {
        if (TRY(list.m_resetConditions[i].fires(cursor)) || !cursor.getPreviousRecord()) {
            m_state.m_values.clearValue(i);
            if (list.m_summaries[i].isPercentage)
                TRY(computePeriodTotal(i, cursor));
        }
        TRY(evaluate(i, cursor, m_state.m_values));
    }
    return success;
}

const void* DSRunningTotalObserver::getPreviousValue(const RDFieldDefinition& field) const
{
    const std::optional<std::size_t> index = m_state.m_list ? m_state.m_list->m_summaries.indexOf(field) : std::nullopt;
    return index && !m_state.m_previousValues[*index].empty() ? m_state.m_previousValues[*index].data() : nullptr;
}

const void* DSRunningTotalObserver::getValue(const RDFieldDefinition& field)
{
    std::optional<std::size_t> index = m_state.m_list ? m_state.m_list->m_summaries.indexOf(field) : std::nullopt;
    if (!index)
        return nullptr;
    m_state.m_values.getResult(*index, m_value);
    if (m_state.m_list->m_summaries[*index].isPercentage) {
        m_state.m_periodTotals.getResult(*index, m_base);
        m_value.divideBy(m_base);
    }
    m_bytes.resize(std::max(m_bytes.size(), *index + 1));
    return m_value.toBytes(field.getValueType(), m_bytes[*index]);
}
