#pragma once

#include "print/crosstab/DSValueGrid.h"

// The result of a cross-tab for one group of the report. Get it from DSDataContext::getCrossTabGrid. It refers to the
// cross-tab's definition, so drop it when the design changes.
class DSCrossTabGrid final : public DSValueGrid {
public:
    explicit DSCrossTabGrid(const RDCrossTabObject&);

    const RDCrossTabObject& getCrossTab() const;
    const RDGroupOptions& getGroupOptions(const DSGridHeaderNode&) const;

    const void* getGroupValue(const DSGridHeaderNode&) const override;
    bool hasOwnName(const DSGridHeaderNode&) const override;
    KTString getGroupName(const DSGridHeaderNode&) const override; // empty for the grand total
    KTString getHeadingText(const DSGridHeaderNode&) const override;
    const void* getValueOfNothing(std::size_t index) const override { return m_valuesOfNothing[index]; }

    std::string dump() const; // a line for the columns and one for each row, in display order

private:
    std::int32_t getGroupCode(const DSGridHeaderNode&) const;

    std::vector<const void*> m_valuesOfNothing; // 0 for sums and counts, and null for others
};

// Returns the fields whose values a node keeps as its grouping value and its secondary value. Both may be null.
std::array<RDFieldDefinition*, 2> getGroupingFields(const RDGroupOptions&);
