#pragma once

#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/olap/Forward.h"

// The fields of OLAP grids. Their values come from the grid that shows them, never from a record, and formulas can't
// name them. They live as long as they are used or held.
class RDOlapFieldDefinition : public RDFieldDefinition {
public:
    using RDFieldDefinition::RDFieldDefinition;

    FLFieldKind getFieldKind() const override { return FLFieldKind::database; }
    bool isPrintTime() const override { return true; }

protected:
    bool livesByUsers() const override { return true; }
};

// One dimension of one cube.
class RDOlapDimensionFieldDefinition final : public RDOlapFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::olapDimension;

    explicit RDOlapDimensionFieldDefinition(RDFieldManager*, std::shared_ptr<RDOlapCubeInfo> = nullptr);

    RDFieldKind getFieldKindCode() const override { return kindCode; }

    RDOlapCubeInfo* getCubeInfo() const { return m_cube.get(); } // null if the file named none
    const KTString& getDimensionName() const { return m_dimensionName; }
    const KTString& getUniqueName() const { return m_uniqueName; } // empty in older files
    const KTString& getKey() const { return m_uniqueName.isEmpty() ? m_dimensionName : m_uniqueName; }
    void setNames(const KTString& dimensionName, const KTString& uniqueName);

    KTRecordLayout getLayout() const override;

private:
    std::uint16_t getCubeIndex() const;
    void setCubeIndex(std::uint16_t);

    std::shared_ptr<RDOlapCubeInfo> m_cube;
    KTString m_dimensionName;
    KTString m_uniqueName;
};

// One level of a dimension. A row or column of a grid shows its members.
class RDOlapGenerationFieldDefinition final : public RDOlapFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::olapGeneration;

    explicit RDOlapGenerationFieldDefinition(RDFieldManager*); // for loading
    RDOlapGenerationFieldDefinition(RDFieldManager*, RDOlapDimensionFieldDefinition&, std::int16_t level);

    RDFieldKind getFieldKindCode() const override { return kindCode; }

    RDOlapDimensionFieldDefinition* getDimensionField() const { return m_dimension.get(); } // null if the file has none
    std::int16_t getLevel() const { return m_level; } // from 1, although its name counts from 0
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override;

private:
    std::uint16_t getDimensionIndex() const;
    void setDimensionIndex(std::uint16_t);
    void rebuildName();

    RDFieldUse<RDOlapDimensionFieldDefinition> m_dimension {*this};
    std::int16_t m_level = -1;
};

// The value of a cell. All OLAP grids of a report share it.
class RDOlapGridSummaryFieldDefinition final : public RDOlapFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::olapGridSummary;

    explicit RDOlapGridSummaryFieldDefinition(RDFieldManager*);

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    KTRecordLayout getLayout() const override;
};

// These return the manager's field, which they create if there is none yet.
RDOlapDimensionFieldDefinition& getOrCreateOlapDimensionField(
    RDFieldManager&, const std::shared_ptr<RDOlapCubeInfo>&, const OlapDimension&);
RDOlapGenerationFieldDefinition& getOrCreateOlapGenerationField(RDOlapDimensionFieldDefinition&, std::int16_t level);
RDOlapGridSummaryFieldDefinition& getOlapGridSummaryField(RDFieldManager&);
