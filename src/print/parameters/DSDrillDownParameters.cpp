/*
 * Keeps the group of a drill-down view: its position numbers, its path and up to two fields with
 * the group's values. A value is raw bytes that only its field's type explains, so the two are
 * set, reset and stored together. When a field goes away or changes its type, dependeeChanged
 * discards what depended on it. Storing and loading go through the same sequence and have to be
 * changed together.
 */
#include "print/parameters/DSDrillDownParameters.h"

#include "print/parameters/DSParameterRecords.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"

DSDrillDownParameters::DSDrillDownParameters() = default;

// The holds are bound to their owner, so the copy keeps its own and fills them through the setters
// instead of copying them.
DSDrillDownParameters::DSDrillDownParameters(const DSDrillDownParameters& other)
    : KTObject(other)
    , level(other.level)
    , recordCount(other.recordCount)
    , firstRecord(other.firstRecord)
    , isMerged(other.isMerged)
    , groupPath(other.groupPath)
{
    setFirstField(other.getFirstField(), other.m_firstValue);
    setSecondField(other.getSecondField(), other.m_secondValue);
}

DSDrillDownParameters::~DSDrillDownParameters() = default;

// Without a field the value is dropped, even if one was passed, so that no bytes remain without a
// type.
void DSDrillDownParameters::setFirstField(RDFieldDefinition* field, std::span<const std::byte> value)
{
    m_firstValue = field ? RDValueBytes(value.begin(), value.end()) : RDValueBytes();
    m_firstField.set(field);
}

void DSDrillDownParameters::setSecondField(RDFieldDefinition* field, std::span<const std::byte> value)
{
    m_secondValue = field ? RDValueBytes(value.begin(), value.end()) : RDValueBytes();
    m_secondField.set(field);
}

bool DSDrillDownParameters::isSameDrillDown(const DSDrillDownParameters& other) const
{
    return level == other.level && recordCount == other.recordCount && firstRecord == other.firstRecord
        && isMerged == other.isMerged && groupPath == other.groupPath;
}

// Fields are compared by identity, so two different field objects never match, even if they are
// alike.
bool DSDrillDownParameters::isSameGroup(const DSDrillDownParameters& other) const
{
    return isSameDrillDown(other) && m_firstField.get() == other.m_firstField.get()
        && m_secondField.get() == other.m_secondField.get() && m_firstValue == other.m_firstValue
        && m_secondValue == other.m_secondValue;
}

// Changes other than removal and a new value type are ignored. For these two, the record numbers
// are reset whichever field sent the change.
void DSDrillDownParameters::dependeeChanged(KTObject& sender, const KTChange& change)
{
    const bool isRemoved = change.code == KTChange::goingAway;
    if (!isRemoved && change.code != KTChange::valueTypeChanged)
        return;
    firstRecord = unknown;
    recordCount = 0;
    // A removed field is cleared, while a field with a new type stays and loses only its value,
    // whose bytes were of the old type. Both slots are checked because they may hold the same
    // field.
    if (&sender == getFirstField())
        setFirstField(isRemoved ? nullptr : getFirstField(), {});
    if (&sender == getSecondField())
        setSecondField(isRemoved ? nullptr : getSecondField(), {});
}

// --- Storage

static constexpr std::uint16_t recordVersion = 0x0702; // earlier values have lengths of 16 bits

// An empty slot has a type too, so storing and loading need no special case for it.
static RDValueType typeOf(const RDFieldSlot& slot)
{
    return slot ? slot.getField()->getValueType() : RDValueType::none;
}

// The field goes first because loading needs its type to read the value.
static KTCode storeFieldAndValue(KTRecordArchive& archive, const RDFieldSlot& slot, const RDValueBytes& value)
{
    TRY(storeFieldRef(archive, slot.getField()));
    return storeValueOfType(archive, typeOf(slot), value);
}

static KTCode loadFieldAndValue(KTRecordArchive& archive, RDFieldSlot& slot, RDValueBytes& value)
{
    TRY(loadFieldRef(archive, slot, &isA<RDFieldDefinition>));
    // A record of version 0x0701 is below 0x0702 and is read with the short lengths, one of 0x0702
    // is not.
    value = TRY(loadValueOfType(archive, typeOf(slot), archive.getRecordVersion() < recordVersion));
    return success;
}

KTCode DSDrillDownParameters::store(KTRecordArchive& archive)
{
    TRY(archive.startRecord(DSParameterRecord::drillDown, recordVersion, 2));
    TRY(archive.store(level));
    TRY(archive.store(firstRecord));
    TRY(archive.store(recordCount));
    TRY(archive.store(isMerged));
    TRY(storeFieldAndValue(archive, m_firstField, m_firstValue));
    TRY(storeFieldAndValue(archive, m_secondField, m_secondValue));
    TRY(storeGroupPath(archive, groupPath));
    return archive.endRecord();
}

KTCode DSDrillDownParameters::load(KTRecordArchive& archive)
{
    TRY(openParameterRecord(archive, DSParameterRecord::drillDown, recordVersion));
    TRY(archive.load(level));
    TRY(archive.load(firstRecord));
    TRY(archive.load(recordCount));
    TRY(archive.load(isMerged));
    TRY(loadFieldAndValue(archive, m_firstField, m_firstValue));
    TRY(loadFieldAndValue(archive, m_secondField, m_secondValue));
    TRY(loadGroupPath(archive, groupPath));
    // Passes over anything that the record holds beyond these items.
    return archive.skipRestOfRecord();
}
