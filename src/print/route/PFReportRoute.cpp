/*
 * Holds the source, document and parameters of one run and tells whether it was cancelled. cancel
 * marks the route, the main report and the source together, while isCancelled also notices a
 * source that has gone, was halted or uses partial data.
 */
#include "print/route/PFReportRoute.h"

#include "platform/threads/TaskQueue.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/document/RDReportDocument.h"

PFReportRoute::PFReportRoute(DSDataSourceBase& source, DSReportParameters& parameters)
    : m_source(&source)
    , m_document(source.getReportDocument())
    , m_parameters(parameters)
{
}

PFReportRoute::~PFReportRoute() = default;

void PFReportRoute::cancel()
{
    m_isCancelled = m_document.getMainReport().isJobCancelled = true;
    if (m_source)
        m_source->setCancelled(true, DSDataSourceBase::Subreports::included);
}

// A data source turns a cancel during its reading into "use what was read". For a route that is still a cancel.
bool PFReportRoute::isCancelled() const
{
    return m_isCancelled || !m_source || m_source->isCancelled() || m_source->usesPartialData() || m_source->isHalted();
}

bool PFReportRoute::pollForCancel()
{
    if (showsProgress)
        plat::pumpAll();
    // Asked after the pumping, which may itself have run cancel.
    return isCancelled();
}

void PFReportRoute::setStatusSink(DSStatusSink* sink) { m_sink = KTRef<DSStatusSink>(sink); }

PFRecordCounts PFReportRoute::getCounts() const
{
    // This also keeps getRecordsPrinted from running without a source.
    if (!m_source)
        return {};
    return {m_source->getNRecords(), m_source->getNRecordsTotalled(), getRecordsPrinted()};
}
