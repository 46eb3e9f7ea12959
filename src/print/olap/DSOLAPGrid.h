#pragma once

#include "print/crosstab/DSValueGrid.h"
#include "reportdef/olapgrid/Forward.h"

#include <map>

class KTRecordArchive;

// The result of an OLAP grid at one place of the report. A node stands for a member, and precedes the nodes below it.
// Those of outer dimensions, and ancestors that the view doesn't show, are suppressed: they only head other nodes.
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

    // --- The stored form. The archive serves only as a stream of plain values that knows the report.
    KTCode store(KTRecordArchive&) const;
    static KTResult<std::unique_ptr<DSOLAPGrid>> load(KTRecordArchive&, const RDOlapGridObject&);

    std::string dump() const; // a line for the columns and one for each row

private:
    KTCode storeNode(KTRecordArchive&, const DSGridHeaderNode&) const;
    KTCode loadNode(KTRecordArchive&, RDGridAxis);
    KTCode loadCells(KTRecordArchive&);

    RDPerAxis<std::vector<Member>> m_members;
};
