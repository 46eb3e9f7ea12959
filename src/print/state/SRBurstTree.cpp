#include "print/state/SRBurstTree.h"

#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/selection/PFSelectionTree.h"

using Kind = PFSelectionNode::Kind;

static KTResult<std::vector<bool>> findCandidateRows(const PFSelectionNode& node, SRSavedRecords& records)
{
    // A pattern can tell texts apart that are one value of the index.
    const bool isIndexable = node.condition && node.condition->isValueComparison();
    if (SRBurstingIndex* index = isIndexable ? records.findBurstingIndex(node.condition->getField()) : nullptr) {
        // What a null means depends on the report's options and on the order of the terms, so the formula decides.
        KTResult<std::vector<bool>> rows = index->testRows([&](std::span<const std::byte> value) {
            return value.empty() || node.condition->mayAccept(toFormulaValue(index->getColumn().valueType, value));
        });
        if (rows.succeeded())
            return rows;
        KTRIgnoreError(); // the formula does without a damaged index
    }
    std::vector<bool> rows(records.getRecordCount(), node.kind != Kind::any && node.kind != Kind::alwaysFalse);
    for (const PFSelectionNode& child : node.children) {
        std::vector<bool> ofChild = TRY(findCandidateRows(child, records));
        for (std::size_t row = 0; row < rows.size(); ++row)
            rows[row] = node.kind == Kind::any ? rows[row] || ofChild[row] : rows[row] && ofChild[row];
    }
    return rows;
}

KTResult<std::vector<bool>> findCandidateRows(const PFSelectionTree& tree, SRSavedRecords& records)
{
    return findCandidateRows(tree.getRoot(), records);
}
