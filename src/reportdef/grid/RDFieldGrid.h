#pragma once

#include "reportdef/grid/Forward.h"
#include "reportdef/grid/RDGridAxis.h"
#include "reportdef/reportobj/RDFieldObject.h"

enum class RDSummaryOrientation : std::int32_t { stacked = 0, sideBySide = 1 };

// The field objects of one cell, one for each summarised field. They stand below or beside each other.
class RDFieldGrid {
public:
    static constexpr Twips leastHorizontalGap = 16;

    TwipSize gaps; // the room that the borders of the objects need
    RDSummaryOrientation orientation = RDSummaryOrientation::stacked;

    // Returns the axis along which the objects follow each other.
    RDGridAxis getAxis() const
    {
        return orientation == RDSummaryOrientation::stacked ? RDGridAxis::rows : RDGridAxis::columns;
    }

    // --- Objects
    std::size_t size() const { return m_objects.size(); }
    RDFieldObjectInCrossTab& operator[](std::size_t index) const { return *m_objects[index]; }
    std::span<const std::unique_ptr<RDFieldObjectInCrossTab>> getObjects() const { return m_objects; }
    std::optional<std::size_t> indexOf(const RDReportObject&) const;
    void add(std::unique_ptr<RDFieldObjectInCrossTab> object) { m_objects.push_back(std::move(object)); }
    std::unique_ptr<RDFieldObjectInCrossTab> remove(std::size_t index);
    void swap(std::size_t a, std::size_t b) { m_objects[a].swap(m_objects[b]); }

    // --- Geometry
    RDGridLength getSpacing(RDGridAxis) const; // between two objects
    TwipSize measure(); // with the gaps; stacked objects all get the width of the widest
    void place(TwipPoint offsetInGrid);
    void setObjectLength(std::size_t index, RDGridAxis, RDGridLength); // also of the objects in line with it
    void spread(RDGridAxis, RDGridLength); // divides the length among the objects

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&, RDGridObject&);

private:
    std::vector<std::unique_ptr<RDFieldObjectInCrossTab>> m_objects;
};
