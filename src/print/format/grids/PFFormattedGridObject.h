#pragma once

#include "print/format/grids/PFGridSizes.h"

// The rows of a grid that fit on one page, under the headings of its columns. If columns are kept together, a wide grid
// has a piece for each horizontal page. The object's rectangle encloses them all.
class PFFormattedGridObject : public PFFormattedReportObject {
public:
    PFFormattedGridObject(const PFReportObjectInfo&, Look);

    const PFGridInfo& getGridInfo() const { return *m_info.grid; }
    std::span<const PFGridPiece> getPieces() const { return m_pieces; } // from left to right
    // Returns the objects of all cells and headings in reading order, or only those made for one report object.
    virtual std::vector<const PFFormattedReportObject*> collectObjects(const RDReportObject* only = nullptr) const;

    struct Hit {
        enum class Kind { nothing, heading, cell, summaryLabel, pageLabels, pageLabel };
        Kind kind = Kind::nothing;
        const PFFormattedReportObject* object = nullptr;
        RDPerAxis<const DSGridHeaderNode*> nodes = {}; // a heading or a label has only that of its own axis
    };
    virtual Hit hitTest(TwipPoint inSection) const;

    KTCode format(PFObjectRequest&) override;
    bool overflows(Twips limit) const override { return m_mustMove || PFFormattedReportObject::overflows(limit); }
    KTResult<bool> fitAtPageBreak(PFObjectRequest&) override;
    bool shiftsLaterObjects() const override { return true; }
    bool isBlank() const override { return !isVisible() || (!m_sizes && !isDeferred); }
    // Positions count through the texts of all objects in reading order.
    std::int32_t findText(std::u16string_view, std::int32_t start, KTCase, bool wholeWord) const override;

protected:
    void draw(KTPort&, const TwipRect& content) const override;
    void dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const override;

private:
    friend class PFFormattedOlapGridObject; // which lays its labels out around the pieces

    using Part = PFGridSizes::Part;
    struct SearchedObject {
        const PFFormattedReportObject* object;
        std::int32_t start;
        std::int32_t end;
    };

    KTResult<std::shared_ptr<const PFGridSizes>> fetchSizes(
        const PFObjectRequest&) const; // null if there are no values
    virtual KTCode layOutForPage(PFObjectRequest&);
    KTResult<std::vector<Part>> divideColumns(const PFObjectRequest&) const;
    std::vector<PFGridSlot> takeFittingRows(const PFObjectRequest&, Twips growthOfColumnLabels) const;
    KTCode addPieces(
        std::span<const Part>, std::span<const PFGridSlot> rows, const PFGridLaneGrowth&, PFObjectRequest&);
    std::span<const DSGridHeaderNode* const> getShown(RDGridAxis) const;

    std::shared_ptr<const PFGridSizes> m_sizes; // null if there are no values
    std::size_t m_firstRow = 0;
    std::vector<PFGridPiece> m_pieces;
    bool m_mustMove = false; // the headings and the first row don't fit on this page
    mutable std::vector<SearchedObject> m_searched; // filled by the first search
};
