#pragma once

#include "cube/OlapView.h"
#include "reportdef/grid/RDGridObjectDefinition.h"
#include "reportdef/olapgrid/RDOlapDimensionSelection.h"
#include "reportdef/olapgrid/RDOlapGridQualifyDimCondition.h"

OlapAxisNumber toAxisNumber(RDGridAxis);

// One level of a dimension on the rows or columns. Only the levels of the innermost dimension are active.
class RDOlapGridGroup final : public RDGridGroup {
public:
    RDOlapGridGroup(RDGridObject&, RDGridAxis, RDOlapGenerationFieldDefinition* = nullptr);
    ~RDOlapGridGroup() override;

    // The levels of one dimension share these. Both may be null.
    std::shared_ptr<RDOlapDimensionSelection> selection; // only in a grid of the older form
    std::shared_ptr<RDOlapLevelRange> levelRange;

    RDOlapGenerationFieldDefinition* getConditionField() const override { return m_condition.field.get(); }
    RDFieldDefinition* getGroupNameField() const override { return getConditionField(); }
    RDOlapDimensionFieldDefinition* getDimensionField() const; // null without a field
    bool isTotalGroup() const override; // the next level is of the same dimension

    KTCode store(KTRecordArchive&) const override;
    KTCode load(KTRecordArchive&) override;

private:
    struct Condition final : KTObject {
        RDFieldUse<RDOlapGenerationFieldDefinition> field {*this};

        void dependeeChanged(KTObject& sender, const KTChange&) override;
        static KTRecordLayout layout();
    };

    KTRecordLayout getLayout() const;
    KTCode storeComponents(KTRecordArchive&) const;
    KTCode loadComponents(KTRecordArchive&);

    Condition m_condition;
};

// The rows, columns and cells of an OLAP grid, and the query behind them. The view decides which members are shown; the
// groups say how they look. A cell has at most one object.
// What a grid has found when it was compared with its cube.
struct RDOlapVerification {
    bool lacksDimension = false; // of its rows or columns
    bool lostPageDimension = false; // which the grid has dropped
};

class RDOlapGridDefinition final : public RDGridObjectDefinition {
public:
    using RDGridObjectDefinition::RDGridObjectDefinition;

    RDOlapGridObject& getGridObject() const;
    RDOlapGridGroup& getGroup(RDGridAxis, std::size_t level) const;

    // Tell the grid's dependents with KTChange::dimensionsChanged after changing any of these.
    std::shared_ptr<RDOlapCubeInfo> cubeInfo; // null if the file named none
    std::shared_ptr<OlapView> view;
    RDOlapQualifyConditions qualifyConditions; // one for each page dimension
    std::vector<std::unique_ptr<RDOlapGridFieldLink>> fieldLinks;
    // Members then show their captions, unless their dimension says otherwise. A file may have any number for true.
    std::int16_t qualifiesDimensions = true;

    bool usesReportFields() const; // what it shows depends on the record or on links
    bool isInOlderForm() const; // its groups hold the selections that belong into the view

    // --- Dimensions. Each is a run of consecutive groups.
    struct Dimension {
        RDOlapDimensionFieldDefinition* field; // may be null
        std::size_t firstGroup;
        std::size_t groupCount;
    };
    std::vector<Dimension> getDimensions(RDGridAxis) const; // from the outermost inwards
    std::optional<Dimension> findDimension(RDGridAxis, const OlapDimension&) const;
    std::size_t getFirstLevelOfLastDimension(RDGridAxis) const override;
    std::size_t getNLabelLevels(RDGridAxis axis) const override { return getNLevels(axis); }
    std::optional<OlapLevels> findLevelRange(RDGridAxis, const KTString& dimension) const;
    bool hasLevelRanges() const; // each dimension has one for all its groups

    // --- These need the view bound to its cube.
    enum class Levels : bool { shown, all }; // down to the deepest one that the view shows, or all of the cube
    KTCode addDimensionsOfView(Levels); // to an empty definition
    KTCode buildLevelRanges();
    KTResult<RDOlapVerification> verifyAgainstView(); // the conditions follow the view's page dimensions
    KTCode pivot() override;

private:
    KTCode addDimension(RDGridAxis, const OlapDimension&, Levels);
    KTResult<bool> addMissingConditions(); // returns whether there were any

    std::unique_ptr<RDGridGroup> createGroup(RDGridAxis) override;
    KTCode storeCell(KTRecordArchive&, const RDGridCell&) const override;
    KTCode loadCell(KTRecordArchive&, RDGridCell&) override;
};
