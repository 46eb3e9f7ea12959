#pragma once

#include "print/records/SRRecord.h"
#include "print/totaller/DSGroupNodeRef.h"
#include "print/totaller/DSTotallerInfo.h"

class DSGroupCollector;
class DSReportStreamPool;
class DSSpilledTotaller;
class DSStatusSink;
class SRStoredRange;
class SRTempStorage;
struct SRStreamInfo;

// The groups of one run and their totals. It is given every selected record once, and then gives for each record number
// which record that is and which groups start and end there.
//
// A record has two numbers. Its view position is its place in the sorted and filtered data view. Its record number is
// its place in the report, which differs when groups are sorted by totals, cut to N or arranged as a hierarchy.
class DSTotaller {
public:
    enum class Input {
        // The records come in the order of the data view. Unless groups are reordered, each group can be asked for at
        // once, and leaves memory when it is complete.
        sorted,
        // The records come in any order, and the data view is sorted afterwards. No group is known before the end.
        unsorted,
    };

    // The source must outlive the totaller. `restored` gives the groups of the levels that aren't totalled.
    static std::unique_ptr<DSTotaller> create(std::shared_ptr<const DSTotallerInfo>, Input, SRRecordSource&,
        std::shared_ptr<SRTempStorage>, std::vector<DSRestoredGroup> restored = {});
    ~DSTotaller();

    const DSTotallerInfo& getTotallerInfo() const { return *m_info; }

    // --- Totalling. After a failure the totaller must be discarded.
    // Also writes the keys of groups in original order into the record, so call it before the record is saved.
    KTCode addRecord(SRRecord&);
    KTCode finishTotalling();
    bool isFinished() const { return !m_collector; }
    // Returns whether unsorted records have brought so many groups that it takes less memory and time to begin again
    // once the records are sorted.
    bool prefersSortedRecords() const;

    // --- Records
    std::uint32_t getRecordCount() const; // those that can be asked for; top N may have discarded some
    // Moves the record to that record number and sets its group flags, or isEndOfData when there is no such record.
    // The end of a group is flagged only when the group is complete.
    void setRecordGroupFlags(std::uint32_t recordNumber, SRRecord&);
    // Returns whether the record's group at that level, and so all its totals, are complete.
    bool isGroupComplete(std::uint16_t level, std::uint32_t recordNumber);

    // --- Groups. There is no group without records, not even the report. A level, a record or a position beyond
    // the existing ones is an error.
    std::uint32_t getNodeCount(std::uint16_t level) const;
    std::uint64_t getSize() const; // of all groups and their totals, in bytes
    KTResult<std::optional<DSGroupNodeRef>> getNodeForRecord(std::uint16_t level, std::uint32_t recordNumber);
    KTResult<std::optional<DSGroupNodeRef>> getNodeForViewPosition(std::uint16_t level, std::uint32_t viewPosition);
    KTResult<std::optional<DSGroupNodeRef>> getNodeForPath(const DSGroupPath&);

    // --- Storage of a finished totaller, in "TotallerStream". Storing changes nothing in this object.
    static constexpr std::uint16_t storedVersion = 0x0900;
    // The stream number is 0 when the totals exceed what the stored form can say; they are then computed on opening.
    KTResult<SRStreamInfo> storeTotaller(DSReportStreamPool&, DSStatusSink* = nullptr);
    // Fails when the data is damaged, or was made for other levels.
    static KTResult<std::unique_ptr<DSTotaller>> reloadTotaller(const SRStoredRange&,
        std::shared_ptr<const DSTotallerInfo>, SRRecordSource&, std::shared_ptr<SRTempStorage>,
        DSStatusSink* = nullptr);

private:
    friend class DSGroupNodeRef;

    DSTotaller(std::shared_ptr<const DSTotallerInfo>, SRRecordSource&, std::shared_ptr<SRTempStorage>);
    SRRecord& moveOwnRecordTo(std::uint32_t recordNumber);
    KTCode markSpecifiedOthers();

    std::shared_ptr<const DSTotallerInfo> m_info;
    SRRecordSource& m_source;
    std::shared_ptr<SRTempStorage> m_storage;
    std::unique_ptr<DSSpilledTotaller> m_groups;
    std::unique_ptr<DSGroupCollector> m_collector; // until totalling is finished
    KTRef<SRRecord> m_record; // for names and values; made on first use
    DSSummaryValue m_value; // buffers for reading totals
    RDValueBytes m_bytes;
    std::uint64_t m_firstIdentity; // of its groups; see SRRecord::setGroup
};
