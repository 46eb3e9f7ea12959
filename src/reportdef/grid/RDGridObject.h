#pragma once

#include "reportdef/grid/RDGridObjectDefinition.h"
#include "reportdef/grid/RDGridStyle.h"

// The base of cross-tabs and OLAP grids. Its size follows from its content: the row labels on the left, the column
// labels on top, and one cell for each pair of levels. The objects inside it move with it.
class RDGridObject : public RDReportObject {
public:
    bool isFreelyPlaced() const override { return false; }
    bool isCompositeQuery() const override { return true; }

    virtual RDGridObjectDefinition& getDefinition() const = 0;
    std::uint8_t getGridId() const { return m_gridId; } // unique among the grids of its kind in the report
    std::uint16_t getGroupLevel() const; // of the report's group whose records it shows; 0 for the whole report

    RDGridStyle style;
    bool fitsNames = false; // nobody has sized it, so its columns are printed as wide as their names need
    bool getShowCellMargins() const;
    void setShowCellMargins(bool); // also lays the grid out

    // --- Layout (RDGridObjectLayout.cpp). Nothing changes while the section is being formatted.
    virtual void layout();
    virtual TwipSize getGridOffset() const { return {}; } // from the object's corner to that of the label areas
    void setRect(const TwipRect&) override; // only the position counts
    virtual Twips getLineWidth(RDGridLine) const; // the room that such a line takes
    // The width of the row labels and the height of the column labels, with their lines.
    TwipSize getHeaderSize() const { return m_headerSize; }
    virtual RDGridLength getLabelExtent(RDGridAxis axis) const { return across(axis, m_headerSize); } // as printed
    TwipPoint getArrangedPosition() const { return m_arrangedPosition; } // where it was at the last layout

    // --- Editing (RDGridObjectEditing.cpp)
    bool resizeObject(RDReportObject& contained, TwipSize) override;
    struct Hit {
        enum Code {
            outside = -1,
            rowBorder,
            columnBorder,
            bothBorders,
            row,
            column,
            cell,
            rowHeaderObject,
            columnHeaderObject,
            cellObject
        };
        Code code = outside;
        RDPerAxis<std::optional<std::size_t>> level = {};
        RDReportObject* object = nullptr;
    };
    void validateGroupReferences() override;
    std::optional<RDValueType> findGroupValueType(std::u16string_view name) const override;

    // --- The objects inside. The inner numbers of their paths are the row level, the column level, the index in the
    // cell and an RDGridGroup::HeaderKind.
    std::vector<RDReportObject*> getContainedObjects() const;
    bool containsObject(const RDReportObject&) const override;
    bool getPathOfContainedObject(const RDReportObject&, RDObjectPath&) const override;
    RDReportObject* getContainedObjectAt(const RDObjectPath&) const override;
    RDGridGroup* findGroupOfObject(const RDReportObject& headerObject) const; // null when there is none
    void adopt(RDReportObject&) const; // makes the object's position relative to the grid
    KTCode loadContained(KTRecordArchive&, RDReportObject&) const;

    // --- These also reach the objects inside.
    KTCode setSection(RDSection*) override;
    void visitConditionFormulas(RDFieldVisit&) const override;
    void recheckHyperlinkFormulas() override;
    void upgradeHyperlinkType() override;
    void propagateRefresh() override;
    void applyDefaultFormats() override;
    void applySystemDefaultFormats() override;
    KTCode finishLoading() override;

    std::optional<KTRecordLayout> getPageLayout() const override;

    // --- For designers
    Twips getMinimumRowHeight() const;
    Twips findResizeLimit(const RDReportObject& contained) const; // the height that the objects beside it need
    void renameGroup(RDGridGroup&, const KTString& name); // highlighting that names the group follows
    Hit hitTest(TwipPoint) const;

protected:
    using RDReportObject::RDReportObject;
    using enum RDGridLine;

    static KTRecordLayout gridLayout(); // the inner record that all grids share
    virtual KTRecordType getColumnRecordType() const = 0;
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;

    std::uint8_t m_gridId = 0;

private:
    RDGridLength measurePlainLabels(RDGridAxis);
    RDGridLength measureIndentedLabels(RDGridAxis);
    RDGridLength measureIndentedLabel(RDGridGroup&);
    RDGridLength measureLabels(RDGridAxis);
    void positionGroups(RDGridAxis);
    void resizeHeaderObject(RDGridGroup&, RDReportObject&, TwipSize);
    void resizeSummaryLabel(RDGridGroup&, std::size_t index, TwipSize);
    KTCode storeCounts(KTRecordArchive&) const;
    KTCode loadCounts(KTRecordArchive&);
    KTCode storePageValues(KTRecordArchive&) const;

    TwipSize m_headerSize;
    TwipPoint m_arrangedPosition;
    RDPerAxis<std::uint16_t> m_groupsToLoad; // the counts from the record
    std::uint16_t m_cellsToLoad = 0;
    bool m_hasColumnIndentInRecord = true; // false only while the record of an older file is read
};
