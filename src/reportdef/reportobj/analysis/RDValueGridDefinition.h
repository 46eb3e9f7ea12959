#pragma once

#include "ktlib/objects/KTObject.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/RDFollowed.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/olapgrid/RDOlapGridQualifyDimCondition.h"

// Returns whether the total of no records is 0, as it is of sums and counts. Others have none.
bool isZeroOfNothing(const RDFieldDefinition* total);
bool isPercentage(const RDFieldDefinition* total); // of a whole, which is 100

enum class RDValueGridKind : std::int32_t { detail = 0, group = 1, crossTab = 2, olap = 3 };

// A value grid defines which data a chart or map shows.
class RDValueGridDefinitionBase : public KTObject {
public:
    explicit RDValueGridDefinitionBase(RDReportDefinition& report)
        : m_report(report)
    {
    }

    virtual RDValueGridKind getKind() const = 0;
    virtual std::int32_t getLayoutKind() const { return m_layoutKind; }
    void setLayoutKind(std::int32_t kind) { m_layoutKind = kind; }
    std::uint16_t getGroupLevel() const { return m_groupLevel; } // of the area that holds the object
    virtual std::uint16_t getShownGroupLevel() const { return m_groupLevel; } // of the group that the values belong to
    virtual void setAreaPair(RDAreaPair*);
    virtual void setSerialNumber(std::uint16_t) { }

    virtual std::size_t getConditionCount() const = 0;
    virtual std::array<RDGroupOptions*, 2> getConditions() const { return {}; } // the first two
    virtual void forgetMissingConditions() { } // which were chosen, and would return with their groups
    virtual bool isSingleSeries() const = 0;
    virtual bool isComplete() const { return true; }
    virtual bool canComputeWhileReading() const { return false; }
    virtual bool hasPercentageValue() const { return false; }
    virtual bool hasOnly(bool (*)(const RDFieldDefinition* total)) const { return false; } // such totals as its values
    virtual bool isZeroOfNothing() const { return hasOnly(&::isZeroOfNothing); }
    virtual bool hasDataDependentContent() const { return false; }
    virtual void visitFields(RDFieldVisit&) const = 0;

    virtual KTRecordLayout getLayout() const = 0;
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&);
    virtual KTCode resolveAfterLoad() { return success; } // called when groups and grids are loaded

    // --- For designers
    virtual bool isNotCompositeQuery() const { return true; }
    virtual bool hasPrintTimeSource() const { return false; }
    virtual void visitConditionFields(std::vector<RDFieldDefinition*>&, bool /*sorted*/) const { }

protected:
    // The empty record after a value grid. Unlike other closing records, it has a level.
    template <RecordType type>
    static KTRecordLayout endLayout()
    {
        static const KTRecordLayout layout = makeEndLayout(type);
        return layout;
    }
    static KTRecordLayout makeEndLayout(RecordType);

    RDReportDefinition& m_report;
    std::int32_t m_layoutKind = 1;
    std::uint16_t m_groupLevel = 0;
};

// Summaries and the groups that they are shown by.
class RDStandardValueGridDefinition : public RDValueGridDefinitionBase, public RDSummaryOwner {
public:
    using RDValueGridDefinitionBase::RDValueGridDefinitionBase;

    std::size_t getNValueFields() const { return m_valueFields.size(); }
    RDFieldDefinition* getValueField(std::size_t index) const; // null past the end
    std::optional<std::size_t> indexOfValueField(const RDFieldDefinition&) const;
    KTString getValueName(std::size_t index) const; // as readers of a chart know it, different for each column
    virtual void setValueField(std::size_t index, RDFieldDefinition&);
    virtual void addValueField(RDFieldDefinition&);
    virtual void removeValueField(std::size_t index);
    virtual void removeAllValueFields();

    // Conditions are copies of the options that are given.
    std::size_t getConditionCount() const override { return m_conditions.size(); }
    RDGroupOptions* getGroupOptions(std::size_t index) const; // null past the end
    RDFieldDefinition* getConditionField(std::size_t index) const override;
    std::array<RDGroupOptions*, 2> getConditions() const override;
    virtual void setCondition(std::size_t index, const RDGroupOptions&) = 0;
    virtual void addCondition(const RDGroupOptions&) = 0;
    virtual void removeCondition(std::size_t index) = 0;
    virtual void removeAllConditions() { m_conditions.clear(); }

    bool isComplete() const override;
    bool canComputeWhileReading() const override { return true; }
    bool hasOnly(bool (*)(const RDFieldDefinition*)) const override;
    void visitFields(RDFieldVisit&) const override;

    bool showsTotals = false; // of older charts on detail records
    bool lacksTotalsOption = false; // the file was written before there was one

protected:
    virtual bool showsValuesOfRecords(std::size_t /*value*/) const { return false; } // in place of their total
    void removeLeavingField(const KTObject&);

    std::vector<RDFieldUse<>> m_valueFields;
    std::vector<std::unique_ptr<RDGroupOptions>> m_conditions;
};

// Totals of the report's groups. It follows the groups below the area that holds the object.
class RDGroupValueGridDefinition final : public RDStandardValueGridDefinition {
public:
    using RDStandardValueGridDefinition::RDStandardValueGridDefinition;
    ~RDGroupValueGridDefinition() override;

    RDValueGridKind getKind() const override { return RDValueGridKind::group; }
    bool isSingleSeries() const override { return m_conditions.size() == 1 && m_valueFields.size() == 1; }
    void setAreaPair(RDAreaPair*) override;
    void setCondition(std::size_t index, const RDGroupOptions&) override;
    void addCondition(const RDGroupOptions&) override;
    void removeCondition(std::size_t index) override;
    void removeAllConditions() override;
    void forgetMissingConditions() override { m_pendingConditionCount = 0; }
    void followGroups(const KTObject* leaving = nullptr); // ignores the group that is being removed
    void rebuildValueFields(); // as totals of the last condition's group or, without one, the chart's own
    std::vector<RDAreaPair*> getGroupsBelow(const KTObject* leaving = nullptr) const; // below the object's area
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    KTCode resolveAfterLoad() override;
    static KTRecordLayout layout();

private:
    using TrackedPair = std::unique_ptr<RDFollowed<RDAreaPair>>;

    TrackedPair track(const RDGroupOptions&);
    void rebuildConditions(const KTObject* leaving = nullptr);
    std::uint32_t getStoredConditionCount() const;
    void setStoredConditionCount(std::uint32_t count) { m_pendingConditionCount = count; }

    std::vector<TrackedPair> m_trackedPairs; // one for each condition, null if it belongs to no group
    std::uint32_t m_pendingConditionCount = 0; // chosen levels for which no group exists at present
};

// Values of the records themselves. The summaries belong to it.
class RDDetailValueGridDefinition final : public RDStandardValueGridDefinition {
public:
    using RDStandardValueGridDefinition::RDStandardValueGridDefinition;
    ~RDDetailValueGridDefinition() override;

    RDValueGridKind getKind() const override { return RDValueGridKind::detail; }
    bool isSingleSeries() const override;
    bool isNotCompositeQuery() const override { return canComputeWhileReading(); }
    bool canComputeWhileReading() const override;
    bool hasPrintTimeSource() const override;
    bool hasPercentageValue() const override;
    bool hasOnly(bool (*)(const RDFieldDefinition*)) const override;
    bool isZeroOfNothing() const override;
    void setSerialNumber(std::uint16_t) override;

    RDSummaryFieldDefinition& addSummary(const RDSummarySettings&); // creates the summary and adds it as a value
    void setValueField(std::size_t index, RDFieldDefinition&) override;
    void addValueField(RDFieldDefinition&) override;
    void removeValueField(std::size_t index) override;
    void removeAllValueFields() override;
    void setCondition(std::size_t index, const RDGroupOptions&) override;
    void addCondition(const RDGroupOptions&) override;
    void removeCondition(std::size_t index) override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    bool isForEachRecord() const { return m_forEachRecord; } // every record is a point, and there are no conditions
    void setForEachRecord(bool);
    RDFieldDefinition* getExtraField() const { return m_extraField.get(); }
    void setExtraField(RDFieldDefinition* field) { m_extraField.set(field); }
    // The values by which the groups of the first and of the second condition are sorted.
    std::array<std::vector<std::unique_ptr<RDSortField>>, 2> conditionSorting;
    // Not 0 for values that are shown record by record. There is one for each value, and the last one holds for new
    // values.
    std::vector<std::uint32_t> summariseFlags;
    void setUnsummarised(bool isOn) { summariseFlags.assign(std::max<std::size_t>(m_valueFields.size(), 1), isOn); }
    bool isUnsummarised(std::size_t value) const { return value < summariseFlags.size() && summariseFlags[value] != 0; }
    // These come from charts in older files and become values and conditions when the groups are loaded.
    std::vector<RDFieldDefinition*> pendingValueSources;
    RDFieldDefinition* pendingConditionField = nullptr;

    void visitFields(RDFieldVisit&) const override;
    void visitConditionFields(std::vector<RDFieldDefinition*>&, bool sorted) const override;

    KTRecordLayout getLayout() const override { return layout(); }
    KTCode resolveAfterLoad() override;
    static KTRecordLayout layout();
    using SortFields = std::vector<std::unique_ptr<RDSortField>>;
    KTCode storeSortFields(KTRecordArchive&, const SortFields&) const;

private:
    bool showsValuesOfRecords(std::size_t value) const override { return m_forEachRecord || isUnsummarised(value); }
    RDSummaryFieldDefinition& keepSummary(std::unique_ptr<RDSummaryFieldDefinition>);
    void removeUnneededSummaries();
    void removeSortFieldsOf(const RDFieldDefinition&);
    void numberConditions();
    KTCode takePendingConditionField();
    bool hasSortedOrHierarchicalGroups() const;

    std::uint32_t getValueCount() const { return static_cast<std::uint32_t>(m_valueFields.size()); }
    void setValueCount(std::uint32_t count) { m_valuesToLoad = count; }
    std::uint32_t getStoredConditionCount() const { return static_cast<std::uint32_t>(m_conditions.size()); }
    void setStoredConditionCount(std::uint32_t);
    bool getShowsTotals() const { return showsTotals; }
    void setShowsTotals(bool);
    KTCode storeContent(KTRecordArchive&) const;
    KTCode loadContent(KTRecordArchive&);
    void dumpContent(KTString& out) const;
    KTCode loadSortFields(KTRecordArchive&, SortFields&);

    std::uint32_t m_valuesToLoad = 0;
    std::uint32_t m_conditionsToLoad = 0;
    std::vector<std::unique_ptr<RDSummaryFieldDefinition>> m_summaries; // as long as something needs them
    bool m_forEachRecord = false;
    std::array<std::uint16_t, 2> m_numbers {}; // of the conditions, for the names of their groups; 0: none yet
    RDFieldUse<> m_extraField {*this};
};

// A summarised field of a cross-tab, by its rows or columns.
class RDCrossTabValueGridDefinition final : public RDValueGridDefinitionBase {
public:
    using RDValueGridDefinitionBase::RDValueGridDefinitionBase;
    RDCrossTabValueGridDefinition(RDReportDefinition&, RDCrossTabObject*, std::uint16_t summaryIndex,
        std::int32_t layoutKind, bool usesSecondCondition);

    RDValueGridKind getKind() const override { return RDValueGridKind::crossTab; }
    std::int32_t getLayoutKind() const override; // as far as the cross-tab has rows and columns for it
    // Where the conditions come from
    enum Layout : std::int32_t { rows, columns, rowsThenColumns, columnsThenRows, noCondition };
    void setConditions(Layout layout, std::size_t count)
    {
        m_layoutKind = layout;
        m_usesSecondCondition = count > 1;
    }
    RDCrossTabObject* getGridObject() const { return m_grid.get(); }
    void setGridObject(RDCrossTabObject*);
    RDFieldDefinition* getSummary() const { return m_summary; }
    bool isSecondConditionInUse() const;
    void forgetMissingConditions() override { m_usesSecondCondition = isSecondConditionInUse(); }
    std::size_t getConditionCount() const override { return m_usesSecondCondition ? 2 : 1; }
    std::array<RDGroupOptions*, 2> getConditions() const override;
    bool isSingleSeries() const override { return !isSecondConditionInUse(); }
    bool isComplete() const override { return m_summary != nullptr; }
    bool hasOnly(bool (*isSuch)(const RDFieldDefinition*)) const override { return isSuch(m_summary); }
    std::uint16_t getShownGroupLevel() const override; // the chart may lie outside of its cross-tab's area
    void visitFields(RDFieldVisit&) const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    KTCode resolveAfterLoad() override;
    static KTRecordLayout layout();

private:
    std::uint8_t getGridId() const;
    void setGridId(std::uint8_t id) { m_gridId = id; }
    std::uint16_t findSummaryIndex() const;
    void setSummaryIndex(std::uint16_t index) { m_summaryIndex = index; }
    bool hasGridObject() const { return static_cast<bool>(m_grid); }
    void setHasGridObject(bool has) { m_hasGridObject = has; }
    void takeSummary();

    std::uint8_t m_gridId = 0; // as stored, until the grids are loaded
    bool m_hasGridObject = true; // likewise
    RDFollowed<RDCrossTabObject> m_grid {*this};
    std::uint16_t m_summaryIndex = 0;
    RDFieldDefinition* m_summary = nullptr;
    bool m_usesSecondCondition = false;
};

// The settings of an older chart, from which the grid that it shows works out its conditions.
struct RDOlapGridConditions {
    enum Layout : std::int32_t { rows, columns, rowsThenColumns, columnsThenRows };
    static constexpr std::int32_t asShown = 1; // the value kind of a chart that takes the members as the grid has them

    std::int32_t layout = columns;
    std::int32_t valueKind = 0;
    bool usesSecondCondition = false;
    std::array<KTString, 2> dimensionNames;
    std::array<std::uint32_t, 2> values {};
};

// Values of an OLAP grid.
class RDOlapValueGridDefinition final : public RDValueGridDefinitionBase {
public:
    // How the dimension of a condition lies on the grid.
    enum class Selection : std::uint32_t { none = 0, onRow = 1, onColumn = 2, allRows = 3, allColumns = 4 };
    struct Condition {
        KTString dimensionName;
        std::uint32_t value = 0;
        Selection selection = Selection::none;
        bool operator==(const Condition&) const = default;
    };

    using RDValueGridDefinitionBase::RDValueGridDefinitionBase;

    RDValueGridKind getKind() const override { return RDValueGridKind::olap; }
    RDOlapGridObject* getGridObject() const { return m_grid.get(); }
    void setGridObject(RDOlapGridObject*);
    std::array<Condition, 2> conditions;
    RDOlapQualifyConditions qualifications; // of dimensions that aren't on the axes
    std::vector<KTString> storedNames; // only kept for the definition's creator
    std::int32_t valueKind = 0;
    bool usesSecondCondition = false;

    std::size_t getConditionCount() const override { return usesSecondCondition ? 2 : 1; }
    bool isSingleSeries() const override { return !usesSecondCondition; }
    bool hasSelection(Selection) const;
    bool isConversionPending() const { return m_hasChanged; }
    std::uint32_t getGridChangeCount() const { return m_gridChangeCount; } // each change may bring other values
    bool takeChangedFlag() { return std::exchange(m_hasChanged, false); }
    bool hasDataDependentContent() const override;
    KTCode refreshFromGrid();
    // Returns the highest value that can be selected in the dimension of that condition, for maps that look for their
    // regions level by level; 0 when the grid doesn't have the dimension.
    KTResult<std::uint16_t> matchGridDimensions(std::size_t conditionIndex);
    // Returns a view that is derived from the grid's, with the first condition on its columns. It opens the cube.
    KTResult<OlapView> buildQuery() const;
    bool showsOneDimensionTwice() const; // at two of its levels
    // Returns the captions of the members on that level which lie below a member of the first condition.
    KTResult<std::vector<KTString>> getChildMemberNames(const KTString& displayText, std::uint16_t level) const;
    void visitFields(RDFieldVisit&) const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    KTCode store(KTRecordArchive&) override;
    KTCode resolveAfterLoad() override;
    static KTRecordLayout layout();

private:
    void updateFromGridChange(KTChange::Code code);
    // Returns whether the condition uses it.
    bool followDimension(const RDOlapDimension&, std::size_t index, bool onRow);
    KTCode applySelectionToDimension(OlapView&, const KTString& dimension) const;
    KTCode arrangeQueryAxes(OlapView&) const;

    std::uint8_t getGridId() const;
    void setGridId(std::uint8_t id) { m_gridId = id; }
    bool hasGridObject() const { return static_cast<bool>(m_grid); }
    void setHasGridObject(bool has) { m_hasGridObject = has; }
    KTCode storeConditions(KTRecordArchive&) const;
    KTCode loadConditions(KTRecordArchive&);
    void dumpConditions(KTString& out) const;
    KTCode storeQualifications(KTRecordArchive&) const;
    KTCode loadQualifications(KTRecordArchive&);
    void dumpQualifications(KTString& out) const;

    std::uint8_t m_gridId = 0; // as stored, until the grids are loaded
    bool m_hasGridObject = true; // likewise
    RDFollowed<RDOlapGridObject> m_grid {*this};
    bool m_olderSelection = false; // of older files: the selections are allColumns and allRows
    bool m_hasChanged = false;
    std::uint32_t m_gridChangeCount = 0;
};
