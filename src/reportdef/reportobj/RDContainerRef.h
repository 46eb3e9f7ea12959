#pragma once

#include "ktlib/archive/KTRecordType.h"
#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTResult.h"
#include "reportdef/Forward.h"

class KTRecordArchive;

// Refers to the container of a report object and holds the object's position in it. It doesn't own the container.
class RDContainerRef {
public:
    virtual ~RDContainerRef() = default;

    virtual RDSection* getSection() const = 0; // the section that holds the object, directly or not
    virtual TwipPoint getPosition() const = 0; // in that section
    virtual void setPosition(TwipPoint) { }
    virtual void setContainer(RDSection*) { }
    virtual bool isGridSectionHeadingRef() const { return false; }

    // Only the offset is stored, since the reader knows the container.
    virtual KTRecordType getRecordType() const = 0; // none: such references aren't stored
    virtual TwipPoint getOffset() const { return {}; }
    KTCode store(KTRecordArchive&) const;
    // Loads the next record as a reference into the given section. It fails with versionMismatch for another type of
    // record.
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
    KTRecordType getRecordType() const override;
    TwipPoint getOffset() const override { return m_offset; }

private:
    RDSection* m_section;
    TwipPoint m_offset;
};

// A position inside a grid or inside the heading above a grid. It is relative to the grid, which isn't known yet while
// the record is loaded.
class RDGridContainerRef final : public RDSectionContainerRef {
public:
    enum class Container { grid, sectionHeading };

    RDGridContainerRef(Container container, RDSection* section, TwipPoint offset, const RDReportObject* grid = nullptr)
        : RDSectionContainerRef(section, offset)
        , m_container(container)
        , m_grid(grid)
    {
    }

    TwipPoint getPosition() const override; // moves with the grid
    bool isGridSectionHeadingRef() const override { return m_container == Container::sectionHeading; }
    KTRecordType getRecordType() const override;

private:
    Container m_container;
    const RDReportObject* m_grid;
};
