#pragma once

#include "reportdef/grid/Forward.h"
#include "reportdef/grid/RDGridAxis.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"

// One level of the rows or of the columns of a grid. It owns the objects that label the groups of that level.
class RDGridGroup {
public:
    static constexpr std::uint32_t noColour = 0xFFFFFFFF;
    static constexpr Twips defaultLabelWidth = 1440;

    RDGridGroup(RDGridObject&, RDGridAxis);
    virtual ~RDGridGroup();

    RDGridObject& getGrid() const { return m_grid; }
    RDGridAxis getAxis() const { return m_axis; }
    std::size_t getIndex() const { return m_index; } // its level; in a cross-tab 0 is the grand total
    std::span<RDGridCell* const> getCells() const { return m_cells; } // in the order of the other axis
    KTString getName() const; // by which formulas refer to its value; by default that of the condition field
    void setName(const KTString& name) { m_name = name; }

    std::uint32_t backgroundColour = noColour;
    bool isActive = true; // only active groups have cells
    // The grid's layout sets these.
    TwipPoint position; // in the section
    TwipSize size; // of its cells together
    TwipSize headerOffset; // across: from the cells to its labels, without its margins

    // --- Condition
    virtual RDFieldDefinition* getConditionField() const = 0;
    virtual RDFieldDefinition* getGroupNameField() const = 0; // the field that its header object shows
    virtual bool suppressesSubtotal() const { return false; }
    virtual bool suppressesLabel() const { return false; }
    virtual bool usesSpecifiedOrder() const { return false; }
    virtual bool isTotalGroup() const = 0; // its cells hold totals, so it shows its total label

    // --- Objects. The first two may be null.
    RDFieldObjectInCrossTab* getHeaderFieldObject() const { return m_headerField.get(); }
    RDTextObjectInCrossTab* getTotalLabel() const { return m_totalLabel.get(); }
    // Label i names summarised field i. There are none unless the style shows them and the fields follow this axis.
    std::span<const std::unique_ptr<RDTextObjectInCrossTab>> getSummaryLabels() const { return m_summaryLabels; }
    std::vector<RDReportObject*> getHeaderObjects() const; // all of the above
    // The places of header objects in an object path.
    enum HeaderKind : std::uint16_t { totalLabel = 0, headerField = 1, firstSummaryLabel = 2 };
    RDReportObject* getHeaderObjectAt(std::size_t kind) const;
    std::optional<std::uint16_t> getHeaderObjectLocation(const RDReportObject&) const;

    KTCode createHeaderObjects(); // replaces the header field object and the total label
    KTCode createSummaryLabels();
    void deleteSummaryLabels() { m_summaryLabels.clear(); }
    void deleteSummaryLabel(std::size_t index);
    void resetHeaderSizes();
    void alignHeadings();

    // --- Geometry. An "extent" is measured across the axis, and includes the margins on both sides.
    TwipSize getMargins() const; // around each header object: the margins of its cells plus their inner gaps
    RDGridLength getHeaderExtent() const { return getExtent(headerOffset); }
    RDGridLength getHeaderFieldExtent() const { return getExtentOf(m_headerField.get()); } // 0 without the object
    RDGridLength getTotalLabelExtent() const { return getExtentOf(m_totalLabel.get()); }
    RDGridLength getSummaryLabelExtent() const; // all have the same
    RDGridLength getSummaryLabelRoom() const; // the same with the line beside them

    // --- Steps of the grid's layout
    void recomputeSize();
    void normalizeInnerGaps();
    void fitHeaderObjects(RDGridLength ofHeaderField); // along the axis, with the margins
    void setHeaderExtent(RDGridLength);
    void setTotalLabelExtent(RDGridLength);
    // `labelEdge` is where the label area ends, across the axis. `start` is where the header field object begins.
    void positionHeaderObjects(RDGridLength labelEdge, RDGridLength start);
    void resizeObjectInCells(std::size_t index, RDGridLength); // along the axis

    // --- Storage
    virtual KTCode store(KTRecordArchive&) const = 0;
    virtual KTCode load(KTRecordArchive&) = 0;

    // --- For designers
    TwipSize getSpan() const; // its own size along the axis, and that of the labels of all levels across it
    TwipRect getHeaderFieldRect() const;
    TwipRect getTotalLabelRect() const;

protected:
    // Called when the group has got another index or axis.
    virtual void keyGroupOptions() { }
    void deleteHeaderObjects();
    // The record that all kinds share, inside the one for rows or columns, and the objects that follow the condition.
    KTCode storeGroupRecord(KTRecordArchive& archive) const { return storeRecord(archive, getOuterLayout(), this); }
    KTCode loadGroupRecord(KTRecordArchive&);
    KTCode storeHeaderObjects(KTRecordArchive&) const;
    KTCode loadHeaderObjects(KTRecordArchive&, std::size_t summaryLabelCount);

private:
    friend class RDGridObjectDefinition;

    static KTRecordLayout layout();
    KTRecordLayout getOuterLayout() const;
    bool hasHeaderField() const { return m_headerField != nullptr; }
    void expectHeaderField(bool isThere) { m_loadsHeaderField = isThere; }
    bool hasTotalLabel() const { return m_totalLabel != nullptr; }
    void expectTotalLabel(bool isThere) { m_loadsTotalLabel = isThere; }
    const RDGridCell* findMarginCell() const;
    RDGridLength getExtent(TwipSize content) const;
    RDGridLength getExtentOf(const RDReportObject* object) const { return object ? getExtent(object->getSize()) : 0; }
    void sizeSummaryLabel(RDTextObject&, std::size_t index);
    RDGridLength positionSummaryLabels(RDGridLength labelEdge);
    void placeObject(RDReportObject*, RDGridLength placeAlong, RDGridLength placeAcross) const;

    RDGridObject& m_grid;
    RDGridAxis m_axis;
    std::uint8_t m_index = 0;
    KTString m_name;
    std::vector<RDGridCell*> m_cells;
    std::unique_ptr<RDFieldObjectInCrossTab> m_headerField;
    std::unique_ptr<RDTextObjectInCrossTab> m_totalLabel;
    std::vector<std::unique_ptr<RDTextObjectInCrossTab>> m_summaryLabels;
    bool m_loadsHeaderField = false; // these two come from the record
    bool m_loadsTotalLabel = false;
};
