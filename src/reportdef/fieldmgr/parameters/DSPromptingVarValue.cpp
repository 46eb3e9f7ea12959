/*
 * Holds the answer to one parameter as a flat list of byte values, with one entry of bounds for
 * each pair of them in range mode. New values pass through copyValue() and then
 * makeRoomForValue(), which decides whether the present ones stay. The values for formulas and the
 * hash index are caches made on demand, so code that removes or replaces values must drop both.
 * Loading reads the bytes first and looks up the field afterwards, by the id and type kept in
 * between.
 */
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"

#include "ktlib/base/KTError.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"

DSPromptingVarValue::DSPromptingVarValue(RDPromptingVarFieldDefinition* field) { setPromptingVarField(field); }

DSPromptingVarValue::DSPromptingVarValue(const DSPromptingVarValue& other)
    : KTObject(other)
{
    *this = other;
}

DSPromptingVarValue& DSPromptingVarValue::operator=(const DSPromptingVarValue& other)
{
    m_field.set(other.m_field.get());
    m_lostUnusedField = other.m_lostUnusedField;
    m_pendingId = other.m_pendingId;
    m_pendingType = other.m_pendingType;
    copyValuesFrom(other);
    return *this;
}

DSPromptingVarValue::~DSPromptingVarValue() = default;

RDPromptingVarFieldDefinition* DSPromptingVarValue::getPromptingVarField() const
{
    return static_cast<RDPromptingVarFieldDefinition*>(m_field.get());
}

void DSPromptingVarValue::setPromptingVarField(RDPromptingVarFieldDefinition* field)
{
    // Values of one mode make no sense in the other, so they go before the mode flips. A null
    // field leaves both values and mode alone.
    if (field && field->allowsRangeValues() != m_isRangeMode) {
        clearValues();
        m_isRangeMode = !m_isRangeMode;
    }
    // The cached objects were made for the previous field.
    m_fieldValues = {};
    m_field.set(field);
}

bool DSPromptingVarValue::matches(std::uint16_t parameterId) const
{
    return m_field && getPromptingVarField()->getParameterId() == parameterId;
}

void DSPromptingVarValue::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (&sender != m_field.get())
        return;
    // The code is compared first, so a field that is going away isn't asked for its range mode.
    const bool isRangeModeChanged =
        change.code == KTChange::promptingChanged && getPromptingVarField()->allowsRangeValues() != m_isRangeMode;
    if (change.code == KTChange::goingAway || change.code == KTChange::valueTypeChanged || isRangeModeChanged) {
        // Must be read before m_field is reset below.
        m_lostUnusedField = !m_field->isUsed();
        clearValues();
        m_field.set(nullptr);
    }
}

// --- Reading

bool DSPromptingVarValue::holdsNullValue() const
{
    // A range that is open at both ends isn't null: it puts two empty entries into m_values.
    return m_hasValue && m_values.empty() && m_field && getPromptingVarField()->allowsNullValue();
}

DSPromptingVarValue::Range DSPromptingVarValue::getRange(std::size_t index) const
{
    // Range 1 has its ends in m_values[2] and m_values[3] and its bounds in m_bounds[1].
    return index < getNRanges() ? Range {m_values[2 * index], m_values[2 * index + 1], m_bounds[index]} : Range {};
}

// Looks up the start in a hash index, then compares start, end and bounds in full, since the
// ranges 1 to 5 and 1 to 9 share a hash. Bounds must agree bit for bit, so a wanted range with an
// open end needs the noLow or noHigh flag that addRange() sets.
bool DSPromptingVarValue::contains(const Range& wanted) const
{
    auto entryAt = [&](std::size_t index) {
        return m_isRangeMode ? getRange(index) : Range {getValue(index), getValue(index)};
    };
    auto hashOf = [](Bytes bytes) {
        return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    };
    // The size of the index tells how many entries it covers. With 3 indexed and 2 added since,
    // only entries 3 and 4 are hashed. This is why adding may leave the index alone, while
    // removing must clear it.
    for (std::size_t index = m_indexesByHash.size(); index < getNValues() + getNRanges(); ++index)
        m_indexesByHash.emplace(hashOf(entryAt(index).start), index);

    auto [first, last] = m_indexesByHash.equal_range(hashOf(wanted.start));
    return std::any_of(first, last, [&](const auto& candidate) {
        const Range entry = entryAt(candidate.second);
        return entry.bounds == wanted.bounds && std::ranges::equal(entry.start, wanted.start)
            && std::ranges::equal(entry.end, wanted.end);
    });
}

const FLFieldValues& DSPromptingVarValue::getFieldValues() const
{
    // Comparing sizes is enough because the methods that change values also empty this cache.
    if (!m_field || m_fieldValues.values.size() == m_values.size())
        return m_fieldValues;
    FLFieldValues made {.flags = m_bounds};
    for (std::size_t i = 0; i < m_values.size(); ++i) {
        // Formulas read both ends of a range, so an open end repeats the other one.
        const RDValueBytes& value = m_isRangeMode && m_values[i].empty() ? m_values[i ^ 1] : m_values[i];
        made.values.emplace_back(new DSCachedDataValue(*m_field, value));
    }
    return m_fieldValues = std::move(made);
}

// --- Changing

void DSPromptingVarValue::makeRoomForValue()
{
    // For a parameter with multiple values, a default answer is still replaced as a whole.
    // clearValues() also drops the selected objects, so these must be set after the value.
    if (m_isAnsweredByDefault || !m_field || !getPromptingVarField()->allowsMultipleValues())
        clearValues();
    m_fieldValues = {};
    m_hasValue = true;
}

// Returns a copy. Of a text it keeps only the characters, so that equal texts have equal bytes.
static RDValueBytes copyValue(const RDFieldDefinition* field, DSPromptingVarValue::Bytes bytes)
{
    const bool isText = field && field->getValueType() == RDValueType::string && !bytes.empty();
    return isText ? textToValueBytes(readText(bytes)) : RDValueBytes(bytes.begin(), bytes.end());
}

void DSPromptingVarValue::addValue(Bytes bytes)
{
    // Copied before makeRoomForValue(), which may destroy the value that the bytes refer to.
    RDValueBytes value = copyValue(m_field.get(), bytes);
    makeRoomForValue();
    // Nothing is stored for null; m_hasValue alone records it. Values already present in a
    // parameter with multiple values remain.
    if (value.empty())
        return;
    if (m_isRangeMode) {
        m_values.push_back(value);
        m_bounds.push_back(rangeFlags::bothIncluded);
    }
    m_values.push_back(std::move(value));
}

KTCode DSPromptingVarValue::addRange(Bytes start, Bytes end, std::uint8_t bounds)
{
    if (!m_isRangeMode)
        return KTRStoreError(codes::notSupported);
    // Empty ends are marked as open whatever the caller passed.
    bounds |= (start.empty() ? rangeFlags::noLow : 0) | (end.empty() ? rangeFlags::noHigh : 0);
    RDValueBytes ends[] = {copyValue(m_field.get(), start), copyValue(m_field.get(), end)};
    makeRoomForValue();
    std::ranges::move(ends, std::back_inserter(m_values));
    m_bounds.push_back(bounds);
    return success;
}

void DSPromptingVarValue::setValue(Bytes bytes)
{
    RDValueBytes value(bytes.begin(), bytes.end()); // the bytes may be one of the present values
    clearValues();
    addValue(value);
}

// Leaves the field and the range mode as they are.
void DSPromptingVarValue::clearValues()
{
    m_values.clear();
    m_bounds.clear();
    m_indexesByHash.clear();
    m_hasValue = m_isAnsweredByDefault = false;
    m_promptEngineValues.clear();
    m_fieldValues = {};
}

void DSPromptingVarValue::copyValuesFrom(const DSPromptingVarValue& other)
{
    m_values = other.m_values;
    m_bounds = other.m_bounds;
    m_indexesByHash.clear();
    // The mode comes along even if this object's field has the other one; isComplete() then
    // returns false.
    m_isRangeMode = other.m_isRangeMode;
    m_hasValue = other.m_hasValue;
    m_isAnsweredByDefault = other.m_isAnsweredByDefault;
    m_promptEngineValues = other.m_promptEngineValues;
    m_fieldValues = {};
}

// Both objects must have a field. Values of a different type are converted one by one, and a
// single failure drops them all, so that no mixture of types remains.
bool DSPromptingVarValue::takeLinkedValues(const DSPromptingVarValue& other)
{
    copyValuesFrom(other);
    const RDValueType from = other.m_field->getValueType();
    const RDValueType to = m_field->getValueType();
    if (from == to)
        return true;
    // Among date-times, a day belongs to a range as a whole or not at all.
    auto endsDay = [this](std::size_t index) {
        const bool isHigh = index % 2 != 0;
        const std::uint8_t included = isHigh ? rangeFlags::highIncluded : rangeFlags::lowIncluded;
        // An included high end and an excluded low end fall on the last second of their day, the
        // others on the first. From May 5 to May 7, both included, ends at 23:59:59 on May 7; with
        // both excluded, it starts after 23:59:59 on May 5 and stops before 0:00 on May 7.
        return m_isRangeMode && ((m_bounds[index / 2] & included) != 0) == isHigh;
    };
    for (std::size_t i = 0; i < m_values.size(); ++i) {
        const void* value = m_values[i].empty() ? nullptr : m_values[i].data();
        std::optional<RDValueBytes> converted = convertValue(from, value, to, endsDay(i) ? secondsPerDay - 1 : 0);
        if (!converted) {
            clearValues();
            return false;
        }
        m_values[i] = std::move(*converted);
    }
    return true;
}

void DSPromptingVarValue::keepLastValue()
{
    const std::size_t count = getNValues() + getNRanges();
    if (count < 2)
        return;
    // Of 3 ranges, the first 4 of 6 values go and the last 2 stay, with the last of the 3 bounds.
    // m_hasValue stays as it was.
    m_values.erase(m_values.begin(), m_values.end() - (m_isRangeMode ? 2 : 1));
    if (m_isRangeMode)
        m_bounds.erase(m_bounds.begin(), m_bounds.end() - 1);
    m_indexesByHash.clear();
    m_promptEngineValues.clear();
    m_fieldValues = {};
}

void DSPromptingVarValue::answerByDefault(const DSPromptingVarValue& answer)
{
    copyValuesFrom(answer);
    // Set after copying, which overwrites the flag with that of the answer.
    m_isAnsweredByDefault = true;
}

// --- Comparing

bool DSPromptingVarValue::isComplete(Strictness strictness) const
{
    const RDPromptingVarFieldDefinition* field = getPromptingVarField();
    // A parameter that neither the report uses nor the database asks for is not complete, whatever
    // its values.
    if (!field || (!field->isUsed() && !field->isAskedByDatabase()))
        return false;
    if (strictness == Strictness::strict && m_values.empty() && !holdsNullValue())
        return false;
    return m_isRangeMode == field->allowsRangeValues();
}

bool DSPromptingVarValue::hasSameValues(const DSPromptingVarValue& other) const
{
    // Order counts: 1, 2 differs from 2, 1. The field, the selected objects and the default flag
    // are not compared.
    return m_isRangeMode == other.m_isRangeMode && m_hasValue == other.m_hasValue && m_values == other.m_values
        && m_bounds == other.m_bounds;
}

std::size_t DSPromptingVarValue::getHash() const
{
    // Bounds and mode are left out, so ranges that differ only there share a hash, and
    // hasSameValues() must decide.
    std::size_t hash = m_values.size();
    for (const RDValueBytes& value : m_values)
        hash = hash * 31 + std::hash<std::string_view>()({reinterpret_cast<const char*>(value.data()), value.size()});
    return hash;
}

// --- Storage

namespace {

enum class ValueRecord : std::uint16_t { endOfStream = 2, parameterValue = 49 };
// Up to this version a record is read as one discrete value, without mode, count, bounds or flags.
constexpr std::uint16_t singleValueVersion = 0x0700;
constexpr std::uint16_t recordVersion = 0x0702; // earlier values have lengths of 16 bits

} // namespace

// Writes in the order in which loadDeferred() and loadValues() read. A field is required, since
// the id and the type come from it.
KTCode DSPromptingVarValue::store(KTRecordArchive& archive)
{
    const RDPromptingVarFieldDefinition* field = getPromptingVarField();
    if (!field)
        return KTRStoreError(codes::notSupported);
    TRY(archive.startRecord(ValueRecord::parameterValue, recordVersion, 4));
    TRY(archive.store(std::uint32_t {field->getParameterId()}));
    TRY(archive.storeEnum(field->getValueType()));
    TRY(archive.store(m_isRangeMode));
    // Counts single values, so 2 ranges are stored as 4. It is read back into 16 bits.
    TRY(storeCount(archive, m_values.size(), UINT16_MAX));
    for (const RDValueBytes& value : m_values)
        TRY(storeValueOfType(archive, field->getValueType(), value));
    TRY(storeValue<std::uint16_t>(archive, m_bounds));
    TRY(archive.store(std::int16_t {0})); // reserved
    TRY(archive.store(m_hasValue));
    TRY(archive.store(!m_promptEngineValues.empty()));
    if (!m_promptEngineValues.empty())
        TRY(storeValue<std::uint32_t>(archive, m_promptEngineValues));
    TRY(archive.store(m_isAnsweredByDefault));
    return archive.endRecord();
}

KTCode DSPromptingVarValue::loadValues(KTRecordArchive& archive)
{
    const std::uint16_t version = archive.getRecordVersion();
    std::uint16_t count = 1;
    if (version > singleValueVersion) {
        TRY(archive.load(m_isRangeMode));
        TRY(archive.loadCount(count, sizeof(std::uint16_t)));
    }
    for (; count > 0; --count) {
        RDValueBytes value = TRY(loadValueOfType(archive, m_pendingType, version < recordVersion));
        // In range mode an empty value is an open end and must stay, or the later pairs would
        // shift. A discrete one means null, for which m_hasValue is enough.
        if (m_isRangeMode || !value.empty())
            m_values.push_back(std::move(value));
    }
    if (version <= singleValueVersion)
        return success;

    TRY(loadValue<std::uint16_t>(archive, m_bounds));
    // 6 values need exactly 3 bounds, and discrete values need none. getRange() relies on this
    // when it indexes both lists.
    if (m_bounds.size() * 2 != (m_isRangeMode ? m_values.size() : 0))
        return KTRStoreError(codes::versionMismatch);
    bool reserved = false;
    bool hasPromptEngineValues = false;
    for (bool* flag : {&reserved, &m_hasValue, &hasPromptEngineValues}) { // older records end earlier
        if (archive.getNBytesLeftInRecord() > 0)
            TRY(archive.load(*flag));
    }
    // Values that are present outweigh a stored flag that denies them.
    m_hasValue |= !m_values.empty();
    if (hasPromptEngineValues)
        TRY(loadValue<std::uint32_t>(archive, m_promptEngineValues));
    return archive.getNBytesLeftInRecord() > 0 ? archive.load(m_isAnsweredByDefault) : success;
}

// Starts from an empty object, so a field that was set before is dropped too. The values have no
// field until resolvePendingValues() succeeds.
KTCode DSPromptingVarValue::loadDeferred(KTRecordArchive& archive)
{
    *this = DSPromptingVarValue();
    std::uint16_t version = recordVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(ValueRecord::parameterValue, version, ValueRecord::endOfStream, length));
    TRY(archive.load(m_pendingId));
    TRY(archive.loadEnum(m_pendingType));
    // Assumed for records that end before this flag; loadValues() overwrites it where it is
    // stored.
    m_hasValue = true;
    if (KTCode code = loadValues(archive); code.failed()) {
        clearValues();
        return code;
    }
    return archive.skipRestOfRecord();
}

KTCode DSPromptingVarValue::resolvePendingValues(const RDFieldManager& fields)
{
    RDPromptingVarFieldDefinition* field =
        m_pendingId <= UINT16_MAX ? fields.findPromptingVarFieldByParameterID(m_pendingId) : nullptr;
    // The bytes were read in the layout of the pending type, so a field of another type can't take
    // them.
    if (!field || field->getValueType() != m_pendingType)
        return KTRStoreError(codes::versionMismatch);
    // Set directly, because setPromptingVarField() would clear the loaded values if the field's
    // range mode differed.
    m_field.set(field);
    return success;
}

KTCode DSPromptingVarValue::load(KTRecordArchive& archive)
{
    // Checked before anything is read, so without a report the archive and the present values stay
    // untouched.
    RDReportDefinition* report = RDReportDefinition::of(archive);
    if (!report)
        return KTRStoreError(codes::notSupported);
    TRY(loadDeferred(archive));
    return resolvePendingValues(report->getFieldManager());
}
