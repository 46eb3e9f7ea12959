/*
 * Takes the records of one run and tells, for a record number, which record stands there and which
 * groups start and end with it. Records pass through the collector, which is given m_groups to
 * work on, and questions about records and groups are answered from m_groups. The collector exists
 * only while totalling goes on: finishTotalling drops it, and a reloaded totaller never has one,
 * so both count as finished. Storing needs a finished totaller, while records and groups can be
 * asked for earlier.
 */
#include "print/totaller/DSTotaller.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "print/records/DSReportStreamPool.h"
#include "print/status/DSStatusSink.h"
#include "print/totaller/DSGroupCollector.h"
#include "print/totaller/DSSpilledTotaller.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

using OptionalNode = std::optional<DSGroupNodeRef>;

// The groups are built from the members because the parameters have been moved from by then, so
// m_info and m_storage must stay declared before m_groups.
DSTotaller::DSTotaller(
    std::shared_ptr<const DSTotallerInfo> info, SRRecordSource& source, std::shared_ptr<SRTempStorage> storage)
    : m_info(std::move(info))
    , m_source(source)
    , m_storage(std::move(storage))
    , m_groups(std::make_unique<DSSpilledTotaller>(*m_info, m_storage))
{
    static std::atomic<std::uint64_t> lastSerialNumber;
    // Each totaller gets a range of 2^32 identities, the first starting at 4294967296, so adding a
    // 32-bit group index never reaches the next range. Groups with the same index on different
    // levels share one identity.
    m_firstIdentity = ++lastSerialNumber << 32;
}

DSTotaller::~DSTotaller() = default;

std::unique_ptr<DSTotaller> DSTotaller::create(std::shared_ptr<const DSTotallerInfo> info, Input input,
    SRRecordSource& source, std::shared_ptr<SRTempStorage> storage, std::vector<DSRestoredGroup> restored)
{
    std::unique_ptr<DSTotaller> totaller(new DSTotaller(std::move(info), source, std::move(storage)));
    totaller->m_collector =
        DSGroupCollector::create(*totaller->m_info, input, *totaller->m_groups, std::move(restored));
    return totaller;
}

// --- Totalling

KTCode DSTotaller::addRecord(SRRecord& record)
{
    return m_collector ? m_collector->addRecord(record) : KTRStoreError(codes::notSupported);
}

bool DSTotaller::prefersSortedRecords() const { return m_collector && m_collector->prefersSortedRecords(); }

KTCode DSTotaller::finishTotalling()
{
    if (!m_collector)
        return KTRStoreError(codes::notSupported);
    // The collector is dropped last, since its absence means finished. If its own finish fails it
    // stays, and the totaller remains unfinished.
    TRY(m_collector->finish());
    m_groups->finish();
    m_collector.reset();
    return success;
}

// --- Records

std::uint32_t DSTotaller::getRecordCount() const { return m_groups->getRecordCount(); }

std::uint64_t DSTotaller::getSize() const
{
    std::uint64_t size = 0;
    for (std::uint16_t level = 0; level < m_info->getNLevels(); ++level)
        size += m_groups->getLevel(level).getSize();
    return size;
}

void DSTotaller::setRecordGroupFlags(std::uint32_t recordNumber, SRRecord& record)
{
    // Flags from an earlier position are cleared first, also for a record number past the end,
    // where the record isn't moved.
    record.isEndOfData = recordNumber >= getRecordCount();
    record.isGroupStart = record.isGroupEnd = false;
    record.markedLevel = SRRecord::noLevel;
    if (record.isEndOfData)
        return;
    record.moveTo(m_groups->getViewPosition(recordNumber));
    // The outermost level comes last, since it is the one that the record keeps.
    for (std::uint16_t number = m_info->getNLevels(); number-- > 0;) {
        DSSpillLevel& level = m_groups->getLevel(number);
        const std::uint32_t index = level.findNode(recordNumber);
        const DSSpillLevel::Node& node = level.getNodes()[index];
        record.setGroup(number, m_firstIdentity + index);
        if (recordNumber == node.firstRecord)
            record.setGroupStartLevel(number);
        // The end record is the one after the last, so an end record of 15 flags record 14. While
        // a group may still grow, its last record so far must not be flagged.
        if (level.isComplete(index) && recordNumber + 1 == m_groups->getEndRecord(number, index))
            record.setGroupEndLevel(number);
        if (node.flags & DSSpillLevel::othersGroup)
            record.markAsOthers(number);
        if (node.flags & DSSpillLevel::markedByOrderFormula)
            record.markedLevel = number;
        if (const DSSpillLevel::HierarchyNode* hierarchy = level.getHierarchyNode(index))
            record.setHierarchyLevel(number, static_cast<std::int32_t>(hierarchy->level));
    }
}

// There is one such record, so each call moves the one handed out before. The number is set here,
// as setRecordGroupFlags doesn't set it.
SRRecord& DSTotaller::moveOwnRecordTo(std::uint32_t recordNumber)
{
    if (!m_record)
        m_record = SRRecord::create(m_source);
    m_record->setDataSource(m_source);
    m_record->recordNumber = recordNumber;
    setRecordGroupFlags(recordNumber, *m_record);
    return *m_record;
}

bool DSTotaller::isGroupComplete(std::uint16_t number, std::uint32_t recordNumber)
{
    // Once finished, even a record number past the end counts as complete; before that, a record
    // that hasn't arrived doesn't.
    if (isFinished() || recordNumber >= getRecordCount())
        return isFinished();
    DSSpillLevel& level = m_groups->getLevel(std::min<std::uint16_t>(number, m_info->getNLevels() - 1));
    return level.isComplete(level.findNode(recordNumber));
}

// --- Groups

static KTCode failToFind(KTCode cause, std::source_location location = std::source_location::current())
{
    return KTRStoreError(codes::findingGroup, KTRStoreError(cause, {}, {}, location), {}, location);
}

std::uint32_t DSTotaller::getNodeCount(std::uint16_t level) const
{
    if (level == 0)
        return 1;
    return level < m_info->getNLevels() ? static_cast<std::uint32_t>(m_groups->getLevel(level).getNodes().size()) : 0;
}

KTResult<OptionalNode> DSTotaller::getNodeForRecord(std::uint16_t level, std::uint32_t recordNumber)
{
    // Tested first, so an empty report gives no node and no error, whatever the level and number.
    if (getRecordCount() == 0)
        return OptionalNode();
    if (level >= m_info->getNLevels())
        return failToFind(codes::groupOutOfRange);
    if (recordNumber >= getRecordCount())
        return failToFind(codes::recordOutsideGroups);
    return DSGroupNodeRef(*this, level, m_groups->getLevel(level).findNode(recordNumber));
}

KTResult<OptionalNode> DSTotaller::getNodeForViewPosition(std::uint16_t level, std::uint32_t viewPosition)
{
    // A position that has no record number becomes noNumber, which must lie beyond any record
    // count to end as recordOutsideGroups.
    return getNodeForRecord(level, m_groups->findRecordNumber(viewPosition).value_or(SRRecord::noNumber));
}

KTResult<OptionalNode> DSTotaller::getNodeForPath(const DSGroupPath& path)
{
    if (getRecordCount() == 0)
        return OptionalNode();
    // An empty path gives the report itself. With the numbers 2 and 0, getChild(2) is asked of the
    // report and getChild(0) of the group it returned.
    DSGroupNodeRef node(*this, 0, 0);
    for (const std::uint32_t number : path.getNumbers())
        node = TRY(node.getChild(number));
    return node;
}

// --- Storage

KTResult<SRStreamInfo> DSTotaller::storeTotaller(DSReportStreamPool& pool, DSStatusSink* sink)
{
    if (!isFinished())
        return KTRStoreError(codes::notSupported);
    if (sink)
        sink->showSavingSummaries();
    auto getName = [this](std::uint32_t index) -> std::optional<KTString> {
        if (KTResult<KTString> name = DSGroupNodeRef(*this, 1, index).getGroupName(); name.succeeded())
            return name.take();
        KTRIgnoreError(); // a name formula that fails must not fail the save
        return std::nullopt;
    };
    auto store = [&]() -> KTResult<SRStreamInfo> {
        SRTempStream spill(m_storage);
        // False means that the totals don't fit the stored form. That is a success with an empty
        // stream info, and nothing has been written to the pool yet.
        if (!TRY(m_groups->store(spill, getName, m_storage)))
            return SRStreamInfo {};
        if (sink)
            sink->showCompressingSummaries();
        return pool.writeRange(u"TotallerStream", storedVersion,
            [&](SRStreamCompressor& compressor) { return compressor.compress(spill, 0, spill.getLength()).code(); });
    };
    KTResult<SRStreamInfo> stored = store();
    if (stored.failed())
        return KTRStoreError(codes::storingTotaller, stored.code());
    return stored;
}

// The stored form doesn't say which groups hold the other values of a specified order.
KTCode DSTotaller::markSpecifiedOthers()
{
    for (std::uint16_t number = 1; number < m_info->getNLevels(); ++number) {
        const DSSubtotalInfo& info = m_info->getSubtotalInfo(number);
        DSSpillLevel& level = m_groups->getLevel(number);
        for (std::uint32_t index = 0; info.marksOthers && index < level.getNodes().size(); ++index) {
            // The first record speaks for its group, because the records of a group share the
            // value of the order formula they are grouped by.
            SRRecord& record = moveOwnRecordTo(level.getNodes()[index].firstRecord);
            const void* code = TRY(record.getStoredValue(info.groupingField));
            if (code && toGroupCode(valueToDouble(RDValueType::number, code)) == RDGroupOptions::othersOfSpecifiedOrder)
                level.addFlags(index, DSSpillLevel::markedByOrderFormula);
        }
    }
    return success;
}

KTResult<std::unique_ptr<DSTotaller>> DSTotaller::reloadTotaller(const SRStoredRange& range,
    std::shared_ptr<const DSTotallerInfo> info, SRRecordSource& source, std::shared_ptr<SRTempStorage> storage,
    DSStatusSink* sink)
{
    if (sink)
        sink->showLoadingSummaries();
    // Made before the next line moves the storage away.
    SRTempStream image(storage);
    std::unique_ptr<DSTotaller> totaller(new DSTotaller(std::move(info), source, std::move(storage)));
    auto load = [&] {
        TRY(range.expand({.length = range.getInfo().length}, image));
        TRY(totaller->m_groups->load(image));
        // Needs the loaded nodes, and reads records from the source for the levels that mark
        // others.
        return totaller->markSpecifiedOthers();
    };
    if (const KTCode code = load(); code.failed())
        return KTRStoreError(codes::reloadingTotaller, code);
    return totaller;
}
