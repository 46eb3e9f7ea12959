#pragma once

#include "cube/OlapCells.h"

// Makes the positions of one axis. A combination of shown members has an *ordinal*: its place among all combinations,
// in which the innermost dimension changes fastest. A *group* is the combinations that differ only in that dimension.
class OlapAxisBuilder {
public:
    using Ordinal = std::uint64_t;

    OlapAxisBuilder(const OlapView&, OlapAxisNumber, OlapCells&);
    static KTCode refuseSize(std::size_t limit);

    // These are the steps, in order.
    KTCode listMembers();
    KTCode listAllEntries(); // or:
    void listEntries(std::vector<Ordinal>);
    KTCode applyVisibility();
    KTCode applyFilters();
    void keepOnly(std::vector<Ordinal>);
    KTCode build(OlapResultAxis&);

    std::span<const OlapMember* const> getShownMembers(std::size_t dimension) const
    {
        return m_dimensions[dimension].members;
    }
    // `key` has the index of a member for each slot. There is no ordinal if one of them isn't shown.
    std::optional<Ordinal> findOrdinal(std::u32string_view key) const;
    bool isKept(Ordinal) const;

private:
    static constexpr std::uint32_t notShown = UINT32_MAX;

    struct Dimension {
        std::size_t slot;
        std::vector<const OlapMember*> members;
        std::vector<std::uint32_t> ranks; // the place in `members` for each member of the hierarchy
    };
    struct Entry {
        Ordinal ordinal;
        bool isKept = true; // false: it is hidden or filtered out, and counts only in subtotals
    };
    using Values = std::vector<OlapResult::Cell>; // one for each entry

    const OlapMember& getInnermost(const Entry&) const;
    void place(const Entry&, OlapCells::Coordinates&) const;
    std::vector<std::span<Entry>> getGroups();
    KTResult<Values> readValues(const std::vector<KTString>& target);
    void keepExtremes(std::span<Entry> group, const Values&, const OlapFilter&);
    KTCode readSortKeys();
    void appendSorted(std::span<const Entry* const> inTreeOrder, std::vector<const Entry*>&) const;
    std::vector<const OlapMember*> getParts(std::span<const Entry> group, OlapSubtotal::Kind) const;
    void addPosition(OlapResultAxis&, const Entry&);
    void addSubtotals(OlapResultAxis&, std::span<const Entry> group, OlapSubtotal::Placement);
    KTCode addHeadingText(
        OlapResultAxis&, const std::vector<KTString>& target, const KTString&, std::u16string_view OlapPosition::*);
    KTCode addHeadingTexts(OlapResultAxis&);

    const OlapView& m_view;
    const OlapAxis& m_axis;
    const OlapAxis& m_otherAxis;
    std::span<const std::size_t> m_slots;
    OlapCells& m_cells;
    std::vector<Dimension> m_dimensions;
    Ordinal m_combinationCount = 1;
    std::vector<Entry> m_entries; // by ordinal
    std::vector<Values> m_sortKeys; // negated for a descending sort
    OlapCells::Coordinates m_coordinates;
};
