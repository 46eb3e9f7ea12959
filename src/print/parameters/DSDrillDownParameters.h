#pragma once

#include "print/records/DSGroupPath.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// The group on which a drill-down view was opened.
class DSDrillDownParameters final : public KTObject {
public:
    static constexpr std::uint16_t noLevel = 0xFFFF;
    static constexpr std::uint32_t unknown = 0xFFFFFFFF;

    DSDrillDownParameters();
    DSDrillDownParameters(const DSDrillDownParameters&);
    DSDrillDownParameters& operator=(const DSDrillDownParameters&) = delete;
    ~DSDrillDownParameters() override;

    std::uint16_t level = noLevel;
    std::uint32_t recordCount = unknown;
    std::uint32_t firstRecord = unknown;
    bool isMerged = false; // the group represents several values
    DSGroupPath groupPath;

    // The field that the group is made by and a secondary one, each with the group's value (empty: null).
    RDFieldDefinition* getFirstField() const { return m_firstField.get(); }
    std::span<const std::byte> getFirstValue() const { return m_firstValue; }
    void setFirstField(RDFieldDefinition*, std::span<const std::byte> value);
    RDFieldDefinition* getSecondField() const { return m_secondField.get(); }
    void setSecondField(RDFieldDefinition*, std::span<const std::byte> value);

    bool isSameDrillDown(const DSDrillDownParameters&) const; // compares the four numbers and the path
    bool isSameGroup(const DSDrillDownParameters&) const; // the values of the group as well

    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&);
    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    RDFieldHold<> m_firstField {*this};
    RDValueBytes m_firstValue;
    RDFieldHold<> m_secondField {*this};
    RDValueBytes m_secondValue;
};
