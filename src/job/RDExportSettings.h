#pragma once

#include "interfaces/Enumerations.h"
#include "job/RDExportOptionsRecord.h"
#include "job/RDViewerRequests.h"
#include "ktlib/base/KTResult.h"
#include "platform/system/UserInterface.h"
#include "platform/threads/ServerWait.h"
#include "print/Forward.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/format/encapsulation/PFEncapsulationProperties.h"
#include "print/route/PFPrintOptions.h"
#include "print/route/PFReportRoute.h"
#include "print/route/PFViewRequest.h"
#include "reportdef/Forward.h"
#include "reportdef/fieldmgr/RDFollowed.h"

class PFInfo;
class PFViewerRoute;
namespace plat {
class Variant;
}

// Runs the jobs of one report: printing, exporting, reading records and counting pages. It binds the report's
// parameters to a data source, sends the run down an output route, and keeps the state and the counts for the host.
//
// One job runs at a time, on the caller's thread. While it does, every operation that would start another one fails
// with E_ACCESSDENIED. A job that was cancelled succeeds, and leaves the state vxPrintingCancelled.
class RDExportSettings final : public KTObject {
public:
    static RDExportSettings& of(RDReportDocument&); // creates it on first use; it lives as long as the document

    explicit RDExportSettings(RDReportDocument&);
    ~RDExportSettings() override;

    // --- Settings
    bool enableParameterPrompting = true;
    bool displayProgressDialog = true;
    RDExportOptionsRecord exportOptions;
    struct PageEngineOptions {
        std::uint16_t imageOptions = PFEncapsulationProperties::bitmapImages;
        std::optional<std::uint32_t> valueFormat; // until it is set, pages have laid-out strings and no values
        std::uint32_t placeholders = 0;
    };
    PageEngineOptions pageEngineOptions;
    plat::WindowNumber getDialogParent() const { return m_dialogParent; }
    KTCode setDialogParentWindow(plat::WindowNumber); // 0 for none

    // --- State. Any thread may call these four.
    VXPrintingProgress getProgress() const { return m_state; }
    bool isRunning() const { return m_state == vxPrintingInProgress; }
    void cancel();
    static bool isAnyRunning(); // a job of any report in the process
    // While it exists, cancel() ends the queries and formulas of the report and its subreports. Each job has one; what
    // reads without a job makes one for the main report. It has no effect within another.
    class Cancellable {
    public:
        explicit Cancellable(RDExportSettings&);
        ~Cancellable();
        Cancellable(const Cancellable&) = delete;
        Cancellable& operator=(const Cancellable&) = delete;

    private:
        RDExportSettings* const m_job; // null within another
    };

    PFRecordCounts getRecordCounts(); // of the running job, else of the last one

    // --- Data
    enum class Discard : bool { no, yes }; // the saved data and the parameter binding
    KTCode readRecords(Discard = Discard::no);
    void discardSavedData();
    // Fills `rowset` with up to `rowCount` rows of the fields and of the report's formulas, and sets their number.
    KTCode getNextRows(std::int32_t startRow, std::int32_t& rowCount, plat::Variant& rowset,
        std::span<RDFieldDefinition* const> fields);
    KTResult<KTString> getSQLQueryString();
    KTCode setSQLQueryString(const KTString&); // an empty text changes nothing

    // --- Pages. Without a screen, a dialog accepts what the host has set.
    enum class Prompt : bool { no, yes };
    KTCode printOut(PFPrintOptions, Prompt);
    KTResult<std::uint32_t> getNumberOfPages();
    KTCode exportReport(Prompt);
    KTCode promptForExportOptions();

    // --- For viewers
    RDViewerRequests viewer {*this};
    using Bytes = RDViewerRequests::Bytes;
    // These two show their dialog, and keep the record selection of the viewer's last request.
    KTCode printForViewer(const PFPageViewContext&);
    KTCode exportForViewer(const PFPageViewContext&);
    KTResult<Bytes> exportToBytes(const PFPageViewContext&); // in the format of the export options

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    friend class RDViewerRequests;

    // What a job works on.
    struct Run {
        DSReportParameters* parameters = nullptr;
        DSDataSourceBase* source = nullptr;
    };
    enum class FirstPass : bool { asNeeded, read };

    // Runs the work as a job, and sets the state by its outcome.
    enum class JobKind : std::uint8_t {
        ofHost, // takes back a record selection that a viewer has given
        outputOfView,
        pageRequest, // continues with the pages of the one before it
        laterRows, // continues with the rows of an earlier job, and leaves the pages alone
    };
    KTCode runJob(JobKind, const std::function<KTCode()>& work);
    KTCode runJob(const std::function<KTCode()>& work) { return runJob(JobKind::ofHost, work); }
    void discardEmptyData();
    KTCode runRoute(PFReportRoute&, const std::function<KTCode()>& work); // it is the current route meanwhile
    KTCode refuseWhileRunning() const;
    void renewPages(JobKind); // drops the pages of earlier jobs that may differ from those of the next one
    void setState(VXPrintingProgress);
    void setCancelTarget(DSDataSourceBase*);
    void setJobThread(std::uint32_t id); // 0: no job runs

    bool mayPrompt() const { return enableParameterPrompting && m_isPromptPending; }
    KTCode bindReportParameters(Discard);
    KTResult<Run> obtainDataSource(FirstPass, Discard = Discard::no);
    KTResult<Run> prepareBoundSource(FirstPass);

    KTResult<Run> obtainViewSource(const PFPageViewContext&); // it becomes the binding, and its records are read
    KTCode beginGroupView(Run view, PFViewerRoute& report, const DSGroupPath&);
    KTCode beginSubreportView(Run view, const FLFormulaVariableValueSet* sharedValues);
    static PFInfo& obtainPages(Run);
    KTCode runViewerRoute(const PFPageViewContext&, const std::function<KTCode(PFViewerRoute&)>& work);

    bool choosePrinter(PFPrintOptions&, Prompt); // false ends the job as cancelled
    KTCode print(Run, const PFPrintOptions&);
    KTCode chooseExport(RDExportOptionsRecord&); // fails with userCancelled
    KTCode runExport(RDExportOptionsRecord&, const PFPageViewContext& = {});

    RDReportDocument& m_document;
    std::atomic<VXPrintingProgress> m_state = vxPrintingNotStarted;
    JobKind m_lastJobKind = JobKind::ofHost;
    // The pages that are kept may have been changed by a host's event handlers.
    bool m_hadListeners = false;
    std::uint32_t m_listenerChanges = 0; // plat::ConnectionPoint::getChangeCount() at the last job
    bool m_isPromptPending = true; // false after the user cancelled a prompt, until the next job
    plat::WindowNumber m_dialogParent = 0;
    RDFollowed<DSDataSourceRef> m_binding {*this};
    KTRef<DSStatusSink> m_statusSink;
    PFRecordCounts m_counts;

    PFReportRoute* m_route = nullptr;

    std::atomic<bool> m_isCancelled = false;
    std::mutex m_cancelLock; // held by cancel(), and by the job's thread while it changes the target
    DSDataSourceBase* m_cancelTarget = nullptr; // we are its dependent
    std::uint32_t m_jobThread = 0;
    std::optional<plat::ServerWaitLimit> m_jobLimit; // from a cancel until the job's end
};
