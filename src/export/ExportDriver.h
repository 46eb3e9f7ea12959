#pragma once

#include "export/interface/QPRecords.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTRef.h"

#include <chrono>

class DSExportProgressStatusSink;
class DSDataSourceBase;
class ExportRouter;
class ExportServices;
namespace plat {
class ProgressWindow;
}

// What the callbacks of a plug-in get as their first argument.
struct QPContext { };

// Runs the job of a format plug-in: reads the data, starts the job, feeds it and ends it. This base class feeds it
// nothing, which suits formats that need only the definition, and the copy of a report.
class ExportDriver : public QPContext {
public:
    static KTResult<std::unique_ptr<ExportDriver>> create(ExportRouter&, QPFFormatType);

    ExportDriver(ExportRouter&, QPFFormatType);
    virtual ~ExportDriver();

    KTCode process();

    virtual ExportServices* getServices() { return nullptr; } // only exports of records and pages have them
    bool exportsPages() const { return m_type == QPFFormatType::pages || m_type == QPFFormatType::pagesInMemory; }

protected:
    virtual KTCode prepare() { return success; } // before the job starts
    virtual KTCode run() { return success; }
    // Shows the progress and handles the host's events, at most once a second. Fails when the export was cancelled.
    KTCode reportProgress(std::uint32_t recordsDone);
    KTCode stopWithoutRecords(); // ends the export of a report that then shows nothing

    ExportRouter& m_router;
    QPFEngineCallbacks m_callbacks;

private:
    KTCode readRecords();
    void showStatus(KTCode message);

    const QPFFormatType m_type;
    std::shared_ptr<plat::ProgressWindow> m_window; // null when no progress is shown
    KTRef<DSExportProgressStatusSink> m_sink;
    std::uint32_t m_totalRecords = 0;
    std::chrono::steady_clock::time_point m_lastProgress = std::chrono::steady_clock::now();
};

std::unique_ptr<ExportDriver> createPageExportDriver(ExportRouter&, QPFFormatType);
std::unique_ptr<ExportDriver> createRecordExportDriver(ExportRouter&);
// Runs a whole job of the router's format over the records of a subreport, or only its formulas.
enum class SubreportOutput : bool { omitted, written };
KTCode exportSubreportRecords(ExportRouter&, DSDataSourceBase&, QPFJob*, SubreportOutput);
