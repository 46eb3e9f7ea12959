#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTResult.h"
#include "reportdef/Forward.h"

#include <memory>

class KTRecordArchive;

// What contains a report object, and where in it the object lies. It knows its container without owning it.
class RDContainerRef {
public:
    virtual ~RDContainerRef() = default;

    virtual RDSection* getSection() const = 0; // that finally holds the object
    virtual TwipPoint getPosition() const = 0; // in that section
    virtual void setPosition(TwipPoint) { }
    virtual void setContainer(RDSection*) { }
    virtual bool isGridSectionHeadingRef() const { return false; }

    // The offset in the container alone: readers know the container.
    virtual std::uint16_t getRecordType() const = 0; // 0: such references aren't stored
    virtual TwipPoint getOffset() const { return {}; }
    KTCode store(KTRecordArchive&) const;
    // Makes the reference that the next record stands for, in the container given. versionMismatch for another record.
    static KTResult<std::unique_ptr<RDContainerRef>> loadNext(KTRecordArchive&, RDSection*);
};

class RDSectionContainerRef : public RDContainerRef {
public:
    explicit RDSectionContainerRef(RDSection* section, TwipPoint offset = {})
        : m_section(section)
        , m_offset(offset)
    {
    }

    RDSection* getSection() const override { return m_section; }
    TwipPoint getPosition() const override { return m_offset; }
    void setPosition(TwipPoint position) override { m_offset = position; }
    void setContainer(RDSection* section) override { m_section = section; }
    std::uint16_t getRecordType() const override { return 190; }
    TwipPoint getOffset() const override { return m_offset; }

private:
    RDSection* m_section;
    TwipPoint m_offset;
};

// Inside a grid, or inside the heading above one. Both place their objects by the grid, which readers don't know yet.
class RDGridContainerRef final : public RDSectionContainerRef {
public:
    enum class Container : std::uint16_t { grid = 330, sectionHeading = 331 }; // the types of their records

    RDGridContainerRef(Container container, RDSection* section, TwipPoint offset, const RDReportObject* grid = nullptr)
        : RDSectionContainerRef(section, offset)
        , m_container(container)
        , m_grid(grid)
    {
    }

    TwipPoint getPosition() const override; // moves with the grid
    bool isGridSectionHeadingRef() const override { return m_container == Container::sectionHeading; }
    std::uint16_t getRecordType() const override { return static_cast<std::uint16_t>(m_container); }

private:
    Container m_container;
    const RDReportObject* m_grid;
};
