/*
 * Stores and loads the place of a report object in its container. The record type tells a section,
 * a grid and a grid's heading apart, and the record holds the bare offset. On loading, the type
 * selects the class to create, and a grid reference starts without its grid, so until then its
 * position is the offset alone.
 */
#include "reportdef/reportobj/RDContainerRef.h"

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/RDTwips.h"

static constexpr std::uint16_t recordVersion = 0x0700;

KTRecordType RDSectionContainerRef::getRecordType() const { return RecordType::sectionContainer; }

KTRecordType RDGridContainerRef::getRecordType() const
{
    return m_container == Container::grid ? RecordType::gridContainer : RecordType::gridHeadingContainer;
}

TwipPoint RDGridContainerRef::getPosition() const
{
    const TwipPoint grid = m_grid ? m_grid->getPosition() : TwipPoint();
    // The sum is formed in 64 bits so that it can't overflow before toTwips narrows it. A grid at
    // 500 and an offset of 20 give 520.
    return {toTwips(std::int64_t {grid.x} + getOffset().x), toTwips(std::int64_t {grid.y} + getOffset().y)};
}

KTCode RDContainerRef::store(KTRecordArchive& archive) const
{
    if (!getRecordType())
        return KTRStoreError(codes::notImplemented);
    TRY(archive.startRecord(getRecordType(), recordVersion, 1));
    TRY(archive.store(getOffset()));
    return archive.endRecord();
}

KTResult<std::unique_ptr<RDContainerRef>> RDContainerRef::loadNext(KTRecordArchive& archive, RDSection* section)
{
    KTRecordType type;
    std::uint16_t version = 0;
    std::uint32_t length = 0;
    TRY(archive.loadTSLVHeader(type, version, length));
    using Container = RDGridContainerRef::Container;
    // This value matters only when isInGrid is true.
    const Container container = type == RecordType::gridContainer ? Container::grid : Container::sectionHeading;
    const bool isInGrid = type == RecordType::gridContainer || type == RecordType::gridHeadingContainer;
    // Older versions are accepted, newer ones are not.
    if ((!isInGrid && type != RecordType::sectionContainer) || version > recordVersion)
        return KTRStoreError(codes::versionMismatch);

    TwipPoint offset;
    TRY(archive.load(offset));
    TRY(archive.skipRestOfRecord());
    // Negative offsets from a file are raised to 0, so (-40, 120) becomes (0, 120).
    offset = {std::max(offset.x, 0), std::max(offset.y, 0)};
    std::unique_ptr<RDContainerRef> result;
    if (isInGrid)
        result = std::make_unique<RDGridContainerRef>(container, section, offset);
    else
        result = std::make_unique<RDSectionContainerRef>(section, offset);
    return result;
}
