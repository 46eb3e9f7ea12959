#include "reportdef/reportobj/RDContainerRef.h"

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/reportobj/RDRecordMakers.h"

static constexpr std::uint16_t sectionRecord = 190;
static constexpr std::uint16_t recordVersion = 0x0700;

static std::unique_ptr<RDContainerRef> makeSectionRef(RDSection* section, TwipPoint offset)
{
    return std::make_unique<RDSectionContainerRef>(section, offset);
}

static RDRecordMakers<RDContainerRefMaker>& getMakers()
{
    static RDRecordMakers<RDContainerRefMaker> makers {{sectionRecord, &makeSectionRef}};
    return makers;
}

void registerContainerRefMaker(std::uint16_t recordType, RDContainerRefMaker maker)
{
    getMakers().add(recordType, maker);
}

KTCode RDContainerRef::store(KTRecordArchive& archive) const
{
    if (getRecordType() == 0)
        return KTRStoreError(codes::notImplemented);
    TRY(archive.startRecord(getRecordType(), recordVersion, 1));
    TRY(archive.store(getOffset()));
    return archive.endRecord();
}

KTResult<std::unique_ptr<RDContainerRef>> RDContainerRef::loadNext(KTRecordArchive& archive, RDSection* section)
{
    std::uint16_t type = 0;
    std::uint16_t version = 0;
    std::uint32_t length = 0;
    TRY(archive.loadTSLVHeader(type, version, length));
    RDContainerRefMaker maker = getMakers().find(type);
    if (!maker || version > recordVersion)
        return KTRStoreError(codes::versionMismatch);
    TwipPoint offset;
    TRY(archive.load(offset));
    TRY(archive.skipRestOfRecord());
    return maker(section, {std::max(offset.x, 0), std::max(offset.y, 0)});
}
