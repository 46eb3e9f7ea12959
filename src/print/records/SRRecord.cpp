#include "print/records/SRRecord.h"

#include "print/records/DSGroupPath.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "values/RDSummaryOperation.h"

using Origin = DSFieldPlace::Origin;

static constexpr const void* noValue = nullptr;

KTRef<SRRecord> SRRecord::create(SRRecordSource& source)
{
    KTRef<SRRecord> record = new SRRecord;
    record->setDataSource(source);
    return record;
}

void SRRecord::setDataSource(SRRecordSource& source)
{
    const std::shared_ptr<const DSRecordLayout>& layout = source.getRecordLayout();
    if (m_source == &source && m_layout == layout)
        return;
    m_source = &source;
    m_layout = layout;
    for (const SRPart part : {SRPart::database, SRPart::formula})
        m_parts[static_cast<std::size_t>(part)].assign(layout->getLength(part), std::byte {});
    m_longValues.assign(layout->getLongValueCount(), {});
    m_hasStoredParts = m_hasLongValues = false;

    m_printTime.m_layout = layout->getSerialNumber();
    m_printTime.m_part.assign(layout->getLength(SRPart::printTime), std::byte {});
    m_printTime.m_states.assign(layout->getPlaces(SRPart::printTime).size(), State::unknown);
    m_printTime.m_longTexts.clear();
    m_printTime.m_groups.assign(layout->getLevels().size(), 0);
}

// --- Position

void SRRecord::setHierarchyLevel(std::uint16_t level, std::int32_t depth)
{
    if (level >= hierarchyLevels.size())
        hierarchyLevels.resize(level + 1, -1);
    hierarchyLevels[level] = depth;
}

void SRRecord::clearPosition()
{
    recordNumber = noNumber;
    isEndOfData = isGroupStart = isGroupEnd = wasSkippedTo = false;
    groupStartLevel = groupEndLevel = 0;
    markedLevel = noLevel;
    hierarchyLevels.clear();
}

void SRRecord::moveTo(std::uint32_t viewPosition)
{
    m_viewPosition = viewPosition;
    m_othersLevels = 0;
    m_hasStoredParts = false;
    clearComputedValues();
}

void SRRecord::setGroup(std::uint16_t level, std::uint64_t identity)
{
    if (level >= m_printTime.m_groups.size() || m_printTime.m_groups[level] == identity)
        return;
    m_printTime.m_groups[level] = identity;
    const DSRecordLayout::Level& places = m_layout->getLevels()[level];
    forgetPrintTimeValues(places.firstPrintTimePlace, places.endPrintTimePlace);
}

void SRRecord::markAsOthers(std::uint16_t level)
{
    if (level < std::numeric_limits<decltype(m_othersLevels)>::digits)
        m_othersLevels |= 1u << level;
}

bool SRRecord::isMarkedAsOthers(std::uint16_t level) const
{
    return level < std::numeric_limits<decltype(m_othersLevels)>::digits && (m_othersLevels >> level & 1) != 0;
}

// --- Reading values

KTResult<const void*> SRRecord::getValue(RDFieldDefinition& field, FLRecordContext* context)
{
    const DSFieldPlace* place = m_layout->find(field);
    return place ? getValue(*place, context) : getValueWithoutPlace(&field);
}

KTResult<const void*> SRRecord::getValueWithoutPlace(RDFieldDefinition* field)
{
    return field ? m_source->getConstantValue(*field) : noValue;
}

static bool isCount(const RDFieldDefinition& field)
{
    const auto& summary = static_cast<const RDSummaryFieldDefinition&>(field);
    const RDSummaryOperationRow* row = findSummaryOperationRow(summary.getOperation());
    return row && row->result == RDSummaryResult::count && !summary.isPercentage();
}

KTResult<const void*> SRRecord::findValue(const DSFieldPlace& place, FLRecordContext* context)
{
    if (isEndOfData && place.origin == Origin::summary) {
        const bool hasNoRecords = context && context->isOnFirstRecord();
        return hasNoRecords && isCount(*place.field) ? getDefaultFieldValue(place.type) : noValue;
    }
    if (isEndOfData && place.origin == Origin::stored)
        return noValue;
    return place.part == SRPart::printTime ? findPrintTimeValue(place, context) : findStoredValue(place);
}

KTCode SRRecord::readStoredParts()
{
    if (KTCode code = m_source->readStoredParts(*this); code.failed()) {
        m_hasStoredParts = false;
        return code;
    }
    m_hasStoredParts = true;
    for (std::uint32_t levels = m_othersLevels; levels != 0; levels &= levels - 1) {
        static constexpr double othersCode = 100.0 * std::int32_t {RDGroupOptions::othersOfGroupSort};
        auto level = static_cast<std::size_t>(std::countr_zero(levels));
        const DSFieldPlace* place =
            level < m_layout->getLevels().size() ? m_layout->getLevels()[level].orderFormula : nullptr;
        if (place && place->type == RDValueType::number)
            setValue(*place, &othersCode);
    }
    return success;
}

KTResult<const void*> SRRecord::findStoredValue(const DSFieldPlace& place)
{
    if (!m_hasStoredParts)
        TRY(readStoredParts());
    const std::byte* part = getPart(place.part).data();
    if (!isBitSet(part, place.number)) {
        const bool isColumn = place.field && isA<RDDatabaseFieldDefinition>(*place.field);
        const bool converts =
            isColumn ? m_source->convertsNullFieldsToDefault() : m_source->convertsOtherNullsToDefault();
        const void* value = converts ? getDefaultFieldValue(place.type) : nullptr;
        if (!value)
            return noValue;
        setValue(place, value);
    }
    if (SRMemoValue* holder = findLongValue(place))
        return static_cast<const void*>(TRY(holder->load()).data());
    return place.size > 0 ? part + place.offset : noValue;
}

KTResult<const void*> SRRecord::findPrintTimeValue(const DSFieldPlace& place, FLRecordContext* context)
{
    if (m_printTime.m_states[place.number] == State::unknown)
        TRY(compute(place, context));
    switch (m_printTime.m_states[place.number]) {
    case State::present:
        return static_cast<const void*>(m_printTime.m_part.data() + place.offset);
    case State::presentAndLong:
        return static_cast<const void*>(m_printTime.m_longTexts[place.number].data());
    case State::unknown:
    case State::null:
        break;
    }
    return m_source->convertsOtherNullsToDefault() ? getDefaultFieldValue(place.type) : noValue;
}

KTCode SRRecord::compute(const DSFieldPlace& place, FLRecordContext* context)
{
    switch (place.origin) {
    case Origin::formulaOnDemand:
        setPrintTimeValue(place,
            TRY(m_source->evaluateFormula(*this, static_cast<RDFormulaFieldDefinition&>(*place.field), context)));
        break;
    case Origin::specialVariable:
        setPrintTimeValue(place, getDefaultFieldValue(place.type));
        break;
    case Origin::groupName:
        if (const RDGroupOptions* options = static_cast<RDGroupNameFieldDefinition&>(*place.field).getGroupOptions();
            options && !isEndOfData) {
            const KTString name = TRY(m_source->getGroupName(*this, place.level, *options));
            setPrintTimeValue(place, name.isEmpty() ? nullptr : name.c_str());
        }
        break;
    case Origin::summary:
        return m_source->computeSummaries(*this, place.level);
    case Origin::stored:
    case Origin::formulaInSequence:
        break;
    }
    return success;
}

KTResult<std::span<const std::byte>> SRRecord::getBytes(RDFieldDefinition& field)
{
    auto* value = static_cast<const std::byte*>(TRY(getValue(field)));
    const DSFieldPlace* place = m_layout->find(field);
    if (SRMemoValue* holder = value && place ? findLongValue(*place) : nullptr)
        return holder->load();
    return std::span(value, getValueLength(field.getValueType(), value));
}

KTResult<KTRef<FLDataValue>> SRRecord::getFieldValue(RDFieldDefinition& field, FLRecordContext* context)
{
    if (!isBinaryType(field.getValueType()))
        return makeDataValue(field, TRY(getValue(field, context)));
    const std::span<const std::byte> bytes = TRY(getBytes(field));
    return KTRef<FLDataValue>(bytes.empty() ? nullptr : new DSCachedDataValue(field, {bytes.begin(), bytes.end()}));
}

// --- Stored parts

void SRRecord::beginRow()
{
    clearPart(SRPart::database);
    clearPart(SRPart::formula);
    m_hasStoredParts = true;
    m_hasLongValues = false;
}

void SRRecord::clearPart(SRPart part)
{
    const std::span<const DSFieldPlace> places = m_layout->getPlaces(part);
    std::ranges::fill(getPart(part).first(places.size() / 8 + 1), std::byte {});
    if (!m_hasLongValues)
        return;
    for (const DSFieldPlace& place : places) {
        if (place.longIndex != DSFieldPlace::noLongValue)
            m_longValues[place.longIndex].clear();
    }
}

void SRRecord::setValue(const DSFieldPlace& place, const void* value)
{
    if (place.part == SRPart::printTime)
        return setPrintTimeValue(place, value);
    const std::size_t length = !value ? 0 : isTextType(place.type) ? getValueLength(place.type, value) : place.size;
    setBytes(place, {static_cast<const std::byte*>(value), length});
}

void SRRecord::setBytes(const DSFieldPlace& place, std::span<const std::byte> bytes)
{
    if (bytes.size() > place.size)
        return setLongValue(place).setBuffer(bytes);
    if (SRMemoValue* holder = findLongValue(place))
        holder->clear();
    std::byte* part = getPart(place.part).data();
    if (bytes.empty())
        return clearBit(part, place.number);
    std::memmove(part + place.offset, bytes.data(), bytes.size());
    setBit(part, place.number);
}

SRMemoValue& SRRecord::setLongValue(const DSFieldPlace& place)
{
    assert(place.longIndex != DSFieldPlace::noLongValue);
    setBit(getPart(place.part).data(), place.number);
    m_hasLongValues = true;
    return m_longValues[place.longIndex];
}

SRMemoValue* SRRecord::findLongValue(const DSFieldPlace& place)
{
    if (!m_hasLongValues || place.longIndex == DSFieldPlace::noLongValue)
        return nullptr;
    SRMemoValue& holder = m_longValues[place.longIndex];
    return holder.isSet() ? &holder : nullptr;
}

// --- Print-time values

void SRRecord::setFieldValue(const RDFieldDefinition& field, const void* value)
{
    if (const DSFieldPlace* place = m_layout->find(field); place && place->part == SRPart::printTime)
        setPrintTimeValue(*place, value);
}

void SRRecord::setPrintTimeValue(const DSFieldPlace& place, const void* value)
{
    State& state = m_printTime.m_states[place.number];
    const std::size_t length = !value ? 0 : isTextType(place.type) ? getValueLength(place.type, value) : place.size;
    if (length == 0) {
        state = State::null;
    } else if (length <= place.size) {
        std::memmove(m_printTime.m_part.data() + place.offset, value, length);
        state = State::present;
    } else {
        if (place.number >= m_printTime.m_longTexts.size())
            m_printTime.m_longTexts.resize(place.number + 1);
        RDValueBytes& text = m_printTime.m_longTexts[place.number];
        auto* bytes = static_cast<const std::byte*>(value);
        if (bytes != text.data())
            text.assign(bytes, bytes + length);
        state = State::presentAndLong;
    }
}

void SRRecord::forgetPrintTimeValues(std::uint32_t firstPlace, std::uint32_t endPlace)
{
    std::fill(m_printTime.m_states.begin() + firstPlace, m_printTime.m_states.begin() + endPlace, State::unknown);
}

void SRRecord::copyPrintTimeValues(const SRRecord& other, std::uint32_t firstPlace, std::uint32_t endPlace)
{
    if (firstPlace == endPlace)
        return;
    const SRRecordValueSnapshot& from = other.m_printTime;
    const std::span<const DSFieldPlace> places = m_layout->getPlaces(SRPart::printTime);
    const std::uint32_t start = places[firstPlace].offset;
    const std::uint32_t end = places[endPlace - 1].offset + places[endPlace - 1].size;
    std::copy(from.m_part.begin() + start, from.m_part.begin() + end, m_printTime.m_part.begin() + start);
    std::copy(from.m_states.begin() + firstPlace, from.m_states.begin() + endPlace,
        m_printTime.m_states.begin() + firstPlace);
    for (std::size_t i = firstPlace; i < std::min<std::size_t>(endPlace, from.m_longTexts.size()); ++i) {
        if (from.m_states[i] != State::presentAndLong)
            continue;
        if (i >= m_printTime.m_longTexts.size())
            m_printTime.m_longTexts.resize(i + 1);
        m_printTime.m_longTexts[i] = from.m_longTexts[i];
    }
}

void SRRecord::carryPrintTimeValues(const SRRecord& other, Carry carry)
{
    if (other.m_layout != m_layout || &other == this)
        return;
    const std::span<const DSRecordLayout::Level> levels = m_layout->getLevels();
    std::uint32_t first = m_layout->getFirstPrintTimePlace(
        carry == Carry::withFormulas ? Origin::formulaInSequence : Origin::specialVariable);
    forgetPrintTimeValues(0, first);
    // The places of the levels follow each other, so records of the same groups need a single copy.
    for (std::size_t level = 0; level < levels.size(); ++level) {
        std::uint64_t& group = m_printTime.m_groups[level];
        if (group == 0)
            group = other.m_printTime.m_groups[level];
        if (group != other.m_printTime.m_groups[level]) {
            copyPrintTimeValues(other, first, levels[level].firstPrintTimePlace);
            first = levels[level].endPrintTimePlace;
        }
    }
    copyPrintTimeValues(other, first, levels.back().endPrintTimePlace);
}

void SRRecord::clearComputedValues()
{
    forgetPrintTimeValues(0, m_layout->getFirstPrintTimePlace(Origin::formulaInSequence));
}

void SRRecord::restoreValues(const SRRecordValueSnapshot& snapshot)
{
    if (snapshot.m_layout != m_printTime.m_layout || &snapshot == &m_printTime)
        return;
    // The record may be in other groups than the one that the snapshot was taken of.
    std::array<std::uint64_t, maxGroupLevels + 1> groups;
    const std::size_t count = std::min(groups.size(), m_printTime.m_groups.size());
    std::copy_n(m_printTime.m_groups.begin(), count, groups.begin());
    m_printTime = snapshot;
    for (std::uint16_t level = 0; level < count; ++level) {
        if (groups[level] != 0)
            setGroup(level, groups[level]);
    }
}
