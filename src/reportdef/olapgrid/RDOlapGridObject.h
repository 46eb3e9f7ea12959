#pragma once

#include "reportdef/grid/RDGridObject.h"
#include "reportdef/olapgrid/RDOlapGridDefinition.h"
#include "reportdef/olapgrid/RDOlapGridSectionHeadingObject.h"

// Shows a view of a cube. It has no grand totals and no total labels; the row of a member holds its total. The object's
// rectangle includes the labels of the page dimensions.
class RDOlapGridObject final : public RDGridObject, public RDOlapGrid {
public:
    // Returns a grid with the dimensions of the view, and a label for each page dimension. The caller inserts it into
    // the section. It fails when the cube can't be opened, and when the report has 255 OLAP grids.
    using Levels = RDOlapGridDefinition::Levels;
    static KTResult<std::unique_ptr<RDOlapGridObject>> create(
        RDSection&, const RDOlapCubeInfo&, std::shared_ptr<OlapView>, Levels = Levels::shown);
    static KTResult<std::unique_ptr<RDOlapGridObject>> createEmpty(RDSection&); // without cube, view and groups
    static void registerMaker(); // lets reports load OLAP grids, and the conditions of charts on them

    explicit RDOlapGridObject(RDSection* = nullptr); // for loading
    ~RDOlapGridObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::olapGrid; }
    KTString getKindName() const override { return u"OlapGrid"; }
    KTString getToolTipText() const override;

    RDOlapGridDefinition& getDefinition() const override { return *m_definition; }
    RDOlapGridSectionHeadingObject& getLabelsObject() const { return *m_labels; }

    // Opens the cube and links the view to it. A grid of the older form is converted by that.
    KTCode bindToCube();
    KTCode pivot();
    // Makes the labels of all page dimensions anew, from their conditions.
    KTCode showLabels(const RDOlapGridSectionHeadingObject::Settings& = {});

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
    const KTRecordLayout& getLayout() const override;
    KTCode store(KTRecordArchive&) override;
    KTCode finishLoading() override;

    // --- RDOlapGrid
    KTObjectWithDependencies& asObject() override { return *this; }
    std::uint8_t getGridId() const override { return m_gridId; }
    std::vector<RDOlapDimension> getRowDimensions() const override { return describeDimensions(RDGridAxis::rows); }
    std::vector<RDOlapDimension> getColumnDimensions() const override
    {
        return describeDimensions(RDGridAxis::columns);
    }
    bool isInOlderForm() const override { return m_definition->isInOlderForm(); }
    bool qualifiesDimensions() const override { return m_definition->qualifiesDimensions; }
    void chooseChartDimensions(RDOlapGridConditions&) const override;
    KTResult<std::shared_ptr<OlapView>> getBoundView() override;
    KTResult<RDOlapVerification> verifyAgainstCube() override;
    RDFieldDefinition* getValueField() const override { return m_definition->getSummarizedField(0); }
    void visitFields(RDFieldVisit& visit) override { visitConditionFormulas(visit); }
    bool hasDataDependentContent() const override { return m_definition->usesReportFields(); }

private:
    struct StoredValues;

    std::vector<RDOlapDimension> describeDimensions(RDGridAxis) const;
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
