#pragma once

#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "ktlib/objects/KTRef.h"
#include "print/Forward.h"
#include "print/totaller/DSGroupNodeRef.h"

#include <chrono>
#include <ranges>

class KTRecordArchive;
struct DSGroupTreeRequest;
struct DSStoredBase;

// How DSDataSourceBase::getRecord treats records that the group selection rejects.
struct DSRecordWalk {
    bool testsGroupSelection = true;
    bool isForward = true;
    std::uint32_t limit = UINT32_MAX; // the last record that may be tried
    bool leftRange = false; // out: no record up to the limit was accepted
};

// Holds one use of a data source, and becomes null when the data source is destroyed in spite of it.
class DSDataSourceUse final : public KTObject {
public:
    DSDataSourceUse() = default;
    explicit DSDataSourceUse(DSDataSourceBase* source) { set(source); }
    DSDataSourceUse(const DSDataSourceUse&) = delete;
    DSDataSourceUse& operator=(const DSDataSourceUse&) = delete;
    ~DSDataSourceUse() override { set(nullptr); }

    void set(DSDataSourceBase*);
    DSDataSourceBase* get() const { return m_source; }
    DSDataSourceBase* operator->() const { return m_source; }
    explicit operator bool() const { return m_source != nullptr; }

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    DSDataSourceBase* m_source = nullptr;
};

// The records of one report document for one set of parameters. A DSDataSource reads and keeps them; a
// DSDrillDownDataSource shows one group of another data source.
//
// The DataSourceManager owns all data sources. It destroys one when its last use is released, but also at other times,
// so a holder must be a dependent or hold it through a DSDataSourceUse.
class DSDataSourceBase : public KTObjectWithDependencies {
public:
    DSDataSourceBase(const DSDataSourceBase&) = delete;
    DSDataSourceBase& operator=(const DSDataSourceBase&) = delete;
    ~DSDataSourceBase() override;

    // --- Surroundings
    RDReportDocument& getReportDocument() const;
    DataSourceManager& getDataSourceManager() const { return m_manager; }
    DSReportDefinitionInterface& getDefinitionInterface() const { return *m_definition; }
    DSReportState* getReportState() const { return m_state.get(); }
    DSDataSourceParameters& getParameters() const { return *m_parameters; }
    std::shared_ptr<const DSDataSourceParameters> shareParameters() const { return m_parameters; }
    // Returns the data source that holds the records: this one, or the one that a drill-down view looks into. What only
    // a DSDataSource can do is called through it.
    virtual DSDataSource& getReader() = 0;
    const DSDataSource& getReader() const { return const_cast<DSDataSourceBase*>(this)->getReader(); }
    DSDataSourceBase* getParent() const { return m_parent.get(); } // of a drill-down or of an alert view

    // --- Uses
    void addUse() { ++m_useCount; }
    void release(); // the last one destroys the data source
    std::uint32_t getUseCount() const { return m_useCount; }

    // --- State
    bool isComplete() const; // all records are read, sorted and totalled
    bool isDataValid() const; // nothing is left to do; also true for the part that was read before a cancel
    bool isFirstPassFinished() const;
    bool hasRecords() const;
    bool hasAllRecords() const; // false when the run was cancelled and its records are used
    bool needsTwoPasses() const;
    bool isBusy() const; // a pass is running
    bool isHalted() const; // the report was changed while it was read, so there are no records until the next check
    bool hasFailed() const; // the last reading ended with an error
    virtual std::uint32_t getNSavedRecords() = 0;
    virtual std::uint32_t getNRecordsTotalled() = 0; // those that passed the record selection
    std::uint32_t getNRecords() const; // those that were read

    // --- Reading
    virtual KTCode handleReportChanges(DSReportState&, const DSReportChanges&);
    // Reads, sorts and totals all records that are still missing. A null sink means the data source's own.
    KTCode startBackgroundProcessing(DSStatusSink* = nullptr);
    // Fills the record, reading further as needed. `number` moves on over rejected records.
    virtual KTCode getRecord(std::uint32_t& number, SRRecord&, DSStatusSink*, DSRecordWalk&) = 0;
    void invalidateDataSource(); // the next run reads again
    void endReading(); // closes the query
    // The records of the data source that this one replaces are kept until it has some of its own.
    void succeed(DSDataSourceBase& former);
    DSDataSourceBase* getPredecessor() const { return m_predecessor.get(); } // null when there are none to keep
    void finishReport(); // after the last page; closes the connections if a setting asks for that
    DSStatusSink* getStatusSink() const { return m_sink.get(); }
    void setStatusSink(DSStatusSink*);

    // --- Cancelling. The flags may be set from any thread.
    enum class Poll { whenDue, now };
    enum class Subreports { excluded, included };
    // Handles the host's pending messages at intervals. Returns true if the run is cancelled.
    bool checkForInterruption(Poll = Poll::whenDue);
    bool isCancelled() const;
    void setCancelled(bool, Subreports = Subreports::excluded); // also cancels the running query
    // A cancel during a one-pass reading, or one that the user confirms, turns into this flag: the records that were
    // read so far are used as if they were all. isComplete() then stays false.
    bool usesPartialData() const;
    void setUsePartialData(bool);

    // --- Groups. A node is empty when there are no records, and behind the last one, where a section stands if the
    // group selection has left none. It numbers records as getReader() does.
    using GroupNode = KTResult<std::optional<DSGroupNodeRef>>;
    // The group of a level around a record. In a hierarchy, `position` chooses an ancestor of the record's own group.
    GroupNode getGroupIterator(std::uint16_t level, std::uint32_t recordNumber, std::int32_t position = -1);
    GroupNode getGroupIteratorForPath(const DSGroupPath&);
    DSGroupPath getGroupPath(const DSGroupNodeRef&) const; // in the whole report, also in a drill-down
    // Whether a selection that is tested while printing, such as the group selection, may leave out records.
    bool mayHideRecords() const;
    // Returns whether it leaves any record of the group, or of those below it in a hierarchy.
    KTResult<bool> isGroupShown(const DSGroupNodeRef&);
    // Writes the group tree for a viewer. It holds the groups that have been read so far.
    KTCode exportTotaller(KTRecordArchive&, DSGroupTreeRequest);

    // --- Drill-down
    bool isDrillDown() const;
    bool isOwnDrillDownView() const; // a drill-down that has a query of its own
    std::uint16_t getDrillDownLevel() const; // 0 for the whole report
    const DSGroupPath& getDrillDownGroupPath() const;
    virtual std::uint32_t getFirstRecordNumber() { return 0; } // in the numbering of getReader()
    // The depth of the drilled group in its hierarchy, or nullopt if it is in none.
    std::optional<std::int32_t> getHierarchyLimit();
    KTResult<DSDataSourceBase*> getDataSourceForLevel(std::uint16_t level); // that of an outer drill-down level

    // --- Formula variables
    FLFormulaVariableValueSet& getFormulaVariables();

    // --- Subreports. Their data sources are attached to the one that they were read for, and released with it.
    void attachObject(DSDataSourceBase&);
    enum class Release { all, ofEarlierReadings };
    void releaseSubreportDataSources(Release, const RDReportDocument* only = nullptr);
    // Says which reading gave the report its records, also in a drill-down. It is 0 if they were saved with it.
    std::uint32_t getReading() const;

    // --- Triggered alerts
    void addTriggeredAlert(RDReportAlert&, const KTString& message);
    std::uint32_t getTriggerCount(const RDReportAlert&, Subreports) const;
    KTString getTriggerMessage(const RDReportAlert&, std::uint32_t index, Subreports) const;

    // --- Storage (DSDataSourceStorage.cpp)
    enum class Kind : std::int32_t { reading = 1, drillDownView = 2 };
    KTCode storeDataSource(KTRecordArchive&);
    // Adds the data source to the manager, unless its kind or its parent is unknown.
    static KTCode loadDataSource(KTRecordArchive&, DataSourceManager&, DSDataSet&);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- For designers
    KTDate getDataDate() const;
    bool removeTriggeredAlert(const RDReportAlert&, Subreports);
    std::vector<RDReportAlert*> getTriggeredAlerts(Subreports) const;
    // Finds a subgroup by its name. With `childIndex` it looks one level deeper, inside that subgroup.
    GroupNode findGroupByValue(
        std::uint16_t level, std::uint32_t recordNumber, std::optional<std::uint32_t> childIndex, const KTString& name);
    KTString getGroupPathText(const DSGroupPath&); // "/Country[USA]/City[Boston]"

protected:
    DSDataSourceBase(DataSourceManager&, const DSDataSet&, DSDataSourceParameters);
    DSDataSourceBase(DataSourceManager&, const DSDataSet&, DSDataSourceParameters, std::uint32_t serialNumber);

    DSDataSet* getDataSet() const { return m_dataSet; }
    virtual Kind getKind() const = 0;
    virtual KTCode storeRecords(KTRecordArchive&) = 0;
    virtual KTCode loadRecords(KTRecordArchive&) = 0;
    virtual bool takeLoadedParent(DSDataSourceBase*) = 0; // returns whether the data source can be used
    DSStoredBase makeStoredBase() const;
    KTCode takeStoredBase(const DSStoredBase&);
    KTCode checkParent();
    void clearTriggeredAlerts();
    void releasePredecessor() { m_predecessor.set(nullptr); }
    DSStatusSink* chooseSink(DSStatusSink* sink) const { return sink ? sink : m_sink.get(); }

    DataSourceManager& m_manager;
    KTRef<DSReportDefinitionInterface> m_definition;
    KTRef<DSReportState> m_state;
    std::shared_ptr<DSDataSourceParameters> m_parameters; // They don't change once the source has been made or loaded.

private:
    friend class DataSourceManager;

    struct Attachment {
        DSDataSourceBase* source; // with one use
        std::uint64_t number; // rises whenever a subreport's data source is asked for
        std::uint32_t reading; // the owner's at that time
    };
    struct IndexKey {
        std::size_t valuesHash = 0;
        std::optional<std::size_t> sharedValuesHash;
        std::uint32_t serialNumber = 0;
        auto operator<=>(const IndexKey&) const = default;
    };
    struct TriggeredAlert {
        struct Run { // of records or groups with the same message
            KTString message;
            std::uint32_t count;
        };

        KTRef<RDReportAlert> alert;
        std::uint32_t count;
        std::vector<Run> runs;
    };

    bool isSaveCancelled() const;
    bool handleCancel();
    void attach(DSDataSourceBase&, std::uint32_t reading);
    void detach(DSDataSourceBase&);
    void packAttachments();
    void releaseOutdatedSubreports();
    auto getReachedSubreports() const // since the present totals were begun
    {
        return m_attachments | std::views::values
            | std::views::filter([this](const Attachment& each) { return each.number > m_lastBeforeTotals; });
    }
    void dropPackedAttachments(Release, const RDReportDocument* only);

    const DataSourceManager& m_mainManager;
    const bool m_isInSubreport;
    const std::uint32_t m_serialNumber; // rises in the order of creation
    std::uint32_t m_useCount = 0;
    bool m_isBeingRemoved = false;
    DSDataSet* m_dataSet = nullptr;
    IndexKey m_indexKey; // under which the manager lists it
    DSDataSourceUse m_parent; // that of the next outer drill-down level, or the one whose records an alert view shows
    std::vector<DSDataSourceBase*> m_children; // those whose parent this is
    DSDataSourceUse m_predecessor;
    KTRef<DSStatusSink> m_sink;
    std::map<std::uint32_t, Attachment> m_attachments; // by the serial number of their data source; not those packed
    std::uint64_t m_lastAttachment = 0;
    std::uint64_t m_lastBeforeTotals = 0; // the last attachment of earlier totals
    std::size_t m_attachmentsBeforePacking = 0;
    std::uint32_t m_releasedUpTo = 0; // the reading for which attachments of others were released last
    std::vector<TriggeredAlert> m_triggeredAlerts;

    std::atomic<bool> m_isCancelled = false;
    std::atomic<bool> m_usesPartialData = false;
    bool m_hasAskedAboutPartialData = false;
    std::uint32_t m_pollCount = 0;
    std::chrono::steady_clock::time_point m_lastPump;
};
