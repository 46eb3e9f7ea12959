#pragma once

#include "cube/OlapAggregates.h"
#include "cube/OlapResult.h"

// Computes the cells of one view. A *slot* is the index of a dimension in the cube's description; the measures have the
// last one.
class OlapCells {
public:
    // A member for each slot. Null stands for level 0, whose hierarchy then needn't be read.
    using Coordinates = std::vector<const OlapMember*>;
    // Members with their slots. Where the cube has no such member, there is no tuple.
    using Tuple = std::vector<std::pair<std::size_t, const OlapMember*>>;

    static KTResult<std::unique_ptr<OlapCells>> create(const OlapView&);

    std::size_t getMeasuresSlot() const { return m_hierarchies.size() - 1; }
    std::span<const std::size_t> getSlots(OlapAxisNumber axis) const // of its dimensions; the innermost is first
    {
        return axis == OlapAxisNumber::rows ? m_rowSlots : m_columnSlots;
    }
    KTResult<const OlapHierarchy*> getHierarchy(std::size_t slot);
    KTResult<std::optional<Tuple>> findTuple(std::span<const KTString> memberNames);

    // The current members of the pages axis. If the cube lacks one of them, all cells are empty.
    const Coordinates& getPage() const { return m_page; }
    bool hasPage() const { return m_hasPage; }

    KTResult<const OlapAggregates*> getAggregates(const std::u16string& levels);
    std::optional<double> getResult(std::span<const OlapFigure>, const OlapMember* measure) const;
    KTResult<OlapResult::Cell> getCell(const Coordinates&);
    KTResult<OlapResult::Cell> getCell(const OlapPosition& row, const OlapPosition& column);

private:
    KTResult<std::size_t> findSlot(const KTString& dimension) const;
    KTResult<std::span<const OlapFigure>> findFigures(const Coordinates&);

    std::shared_ptr<OlapSession> m_session;
    std::vector<std::shared_ptr<const OlapHierarchy>> m_hierarchies; // null until they are needed
    std::map<std::u16string, std::shared_ptr<const OlapAggregates>> m_aggregates;
    std::vector<std::size_t> m_rowSlots;
    std::vector<std::size_t> m_columnSlots;
    Coordinates m_page;
    bool m_hasPage = true;

    // These are reused for each cell.
    Coordinates m_coordinates;
    std::u16string m_levels;
    OlapAggregates::Key m_key;
};
