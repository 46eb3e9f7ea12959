#pragma once

#include "reportdef/grid/RDGridObject.h"
#include "reportdef/olapgrid/RDOlapGridDefinition.h"
#include "reportdef/olapgrid/RDOlapGridSectionHeadingObject.h"

// A named dimension of a cube, and the range of values that can be selected in it.
struct RDOlapDimension {
    KTString name;
    std::uint16_t lowest = 0;
    std::uint16_t highest = 0;
};

// Shows a view of a cube. It has no grand totals and no total labels; the row of a member holds its total. The object's
// rectangle includes the labels of the page dimensions.
class RDOlapGridObject final : public RDGridObject {
public:
    static KTResult<std::unique_ptr<RDOlapGridObject>> createEmpty(RDSection&); // without cube, view and groups
    static void registerMaker(); // lets reports load OLAP grids

    explicit RDOlapGridObject(RDSection* = nullptr); // for loading
    ~RDOlapGridObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::olapGrid; }
    KTString getKindName() const override { return u"OlapGrid"; }
    KTString getDefaultToolTip() const override;

    RDOlapGridDefinition& getDefinition() const override { return *m_definition; }
    RDOlapGridSectionHeadingObject& getLabelsObject() const { return *m_labels; }

    // Opens the cube and links the view to it. A grid of the older form is converted by that.
    KTCode bindToCube();

    // --- Layout
    void layout() override;
    TwipSize getGridSize() const { return m_gridSize; } // without the labels
    TwipSize getGridOffset() const override { return m_labels->getRoom(); }
    RDGridLength getLabelExtent(RDGridAxis) const override;
    RDGridLength getIndentedExtent(RDGridAxis, const RDOlapGridDefinition::Dimension&) const; // of its labels

    // --- These also reach the labels.
    bool resizeObject(RDReportObject& contained, TwipSize) override;
    bool containsObject(const RDReportObject&) const override;
    bool getPathOfContainedObject(const RDReportObject&, RDObjectPath&) const override;
    RDReportObject* getContainedObjectAt(const RDObjectPath&) const override;
    KTCode setSection(RDSection*) override;
    void visitConditionFormulas(RDFieldVisit&) const override;
    void propagateRefresh() override;

    // --- Storage (RDOlapGridObjectRecords.cpp)
    KTRecordLayout getLayout() const override;
    KTCode store(KTRecordArchive&) override;
    KTCode finishLoading() override;

    // --- As charts see it. Its dependents are notified when it is destroyed and when its dimensions or axes change.
    // The innermost is first. Consecutive levels of one dimension count once.
    std::vector<RDOlapDimension> describeDimensions(RDGridAxis) const;
    bool isInOlderForm() const { return m_definition->isInOlderForm(); } // until its cube is first opened
    void chooseChartDimensions(RDOlapGridConditions&) const; // only for the older form
    RDFieldDefinition* getValueField() const { return m_definition->getSummarizedField(0); } // null: no values
    bool hasDataDependentContent() const override { return m_definition->usesReportFields(); }
    // These open the cube.
    KTResult<std::shared_ptr<OlapView>> getBoundView();
    KTResult<RDOlapVerification> verifyAgainstCube();

    // --- For designers
    // Returns a grid with the dimensions of the view, and a label for each page dimension. The caller inserts it into
    // the section. It fails when the cube can't be opened, and when the report has 255 OLAP grids.
    using Levels = RDOlapGridDefinition::Levels;
    static KTResult<std::unique_ptr<RDOlapGridObject>> create(
        RDSection&, const RDOlapCubeInfo&, std::shared_ptr<OlapView>, Levels = Levels::shown);
    KTCode pivot();
    // Makes the labels of all page dimensions anew, from their conditions.
    KTCode showLabels(const RDOlapGridSectionHeadingObject::Settings& = {});

private:
    struct StoredValues;

    void enterReport();
    void completeDimensionNames();

    KTRecordType getColumnRecordType() const override;
    bool hasItsOwnFields() const;
    KTCode storeValues(KTRecordArchive&) const;
    KTCode loadValues(KTRecordArchive&);
    KTCode storeEnd(KTRecordArchive&) const;
    KTCode loadEnd(KTRecordArchive&);
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;

    std::unique_ptr<RDOlapGridDefinition> m_definition;
    std::unique_ptr<RDOlapGridSectionHeadingObject> m_labels;
    TwipSize m_gridSize;
    RDReportDefinition* m_listedIn = nullptr;
    bool m_isBound = false; // the last binding has succeeded as a whole
    RecordType m_recordType; // differs from the current one only while an older record is loaded
    std::shared_ptr<StoredValues> m_loaded; // while it is loaded
};
