#pragma once

#include "print/crosstab/DSValueGrid.h"
#include "reportdef/olapgrid/Forward.h"

class KTRecordArchive;
class OlapResult;

// The result of an OLAP grid at one place of the report. A node stands for a member, and precedes the nodes below it.
// Those of outer dimensions, and ancestors that the view doesn't show, are suppressed: they only head other nodes.
//
// A grid that comes from its cube has all its nodes, but the cells of a row only after `readCells` was called for it.
class DSOLAPGrid final : public DSValueGrid {
public:
    // Where a node comes from in the cube.
    struct Member {
        KTString identifyingText;
        KTString filters = {}; // these two describe what acts on the other axis through its cells
        KTString sorts = {};
    };

    explicit DSOLAPGrid(const RDOlapGridObject&);

    const RDOlapGridObject& getOlapGrid() const;
    const Member& getMember(const DSGridHeaderNode& node) const { return m_members[node.axis][node.index]; }
    std::map<std::u16string, KTString> pageTexts; // of the members that parameters have named, by dimension

    const void* getGroupValue(const DSGridHeaderNode& node) const override { return node.groupingValue.data(); }
    bool hasOwnName(const DSGridHeaderNode&) const override { return false; }
    KTString getGroupName(const DSGridHeaderNode&) const override;

    // --- Filling: all columns, then each row with its cells
    KTCode appendMember(DSGridHeaderNode, const KTString& displayText, Member); // fails when the axis is full
    void appendNumber(std::uint16_t column, double hundredths);
    void linkMembers(); // after the last node

    // --- Reading cells. It makes earlier DSGridCell values, and pointers to their values, invalid.
    // The nodes that aren't suppressed stand for the positions of the result, in their order.
    void takeCellsFrom(std::shared_ptr<OlapResult>);
    KTCode readCells(std::span<const DSGridHeaderNode* const> rows); // those that were read before are skipped
    KTCode readAllCells();
    std::size_t getNUnreadRows() const { return m_cellSource ? m_cellSource->unreadCount : 0; }
    bool hasFailed() const { return m_cellSource && m_cellSource->hasFailed; } // its last read

    // --- The stored form, which needs all cells. The archive serves only as a stream of plain values that knows the
    // report.
    KTCode store(KTRecordArchive&) const;
    static KTResult<std::unique_ptr<DSOLAPGrid>> load(KTRecordArchive&, const RDOlapGridObject&);

    std::string dump() const; // a line for the columns and one for each row

private:
    struct CellSource {
        std::shared_ptr<OlapResult> result;
        std::vector<std::optional<std::uint32_t>> unreadPositions = {}; // by row node
        std::size_t unreadCount = 0;
        std::vector<std::uint16_t> columnNodes = {}; // by position
        std::vector<std::optional<double>> cells = {}; // of the row that is being read
        bool hasFailed = false;
    };

    KTCode readRow(std::size_t row);
    KTCode storeNode(KTRecordArchive&, const DSGridHeaderNode&) const;
    KTCode loadNode(KTRecordArchive&, RDGridAxis);
    KTCode loadCells(KTRecordArchive&);

    RDPerAxis<std::vector<Member>> m_members;
    std::optional<CellSource> m_cellSource; // until all rows were read
};
