#pragma once

#include "ktlib/objects/KTRef.h"
#include "print/Forward.h"
#include "print/datasource/DSDataSourceBase.h"

struct PFRecordCounts {
    std::uint32_t read = 0;
    std::uint32_t selected = 0;
    std::uint32_t printed = 0;
};

// Carries one run of a report to its output. This base class counts records and can be cancelled; it makes no pages.
class PFReportRoute {
public:
    PFReportRoute(DSDataSourceBase&, DSReportParameters&);
    PFReportRoute(const PFReportRoute&) = delete;
    PFReportRoute& operator=(const PFReportRoute&) = delete;
    virtual ~PFReportRoute();

    RDReportDocument& getDocument() const { return m_document; }
    DSDataSourceBase* getDataSource() const { return m_source.get(); } // null once it was destroyed
    DSReportParameters& getReportParameters() const { return m_parameters; }

    void cancel(); // on the run's thread; also stops the data source
    bool isCancelled() const;
    bool pollForCancel(); // the same, after the host has handled its events, such as a click in the progress window
    bool showsProgress = true;
    void setStatusSink(DSStatusSink*);
    DSStatusSink* getStatusSink() const { return m_sink.get(); }

    PFRecordCounts getCounts() const;

protected:
    virtual std::uint32_t getRecordsPrinted() const { return 0; }

    DSDataSourceUse m_source;

private:
    RDReportDocument& m_document;
    DSReportParameters& m_parameters;
    KTRef<DSStatusSink> m_sink;
    bool m_isCancelled = false;
};
