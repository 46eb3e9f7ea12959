#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/containers/Forward.h"

class FLAlert;

// The alerts of a report, by descending evaluation level.
class RDReportAlerts {
public:
    explicit RDReportAlerts(RDReportDefinition&);
    ~RDReportAlerts();

    std::span<FLAlert* const> get() const { return m_list; }
    std::vector<RDReportAlert*> getOwn() const; // the same
    std::vector<RDReportAlert*> getAll() const; // those of the subreports follow
    RDReportAlert* find(const KTString& name) const; // without regard to case
    bool add(RDReportAlert&); // false when the name is taken
    bool remove(RDReportAlert&);
    void sort(); // also those of the subreports
    void groupsRenumbered();
    void clear();

private:
    void sortOwn();

    RDReportDefinition& m_report;
    std::vector<KTRef<RDReportAlert>> m_alerts;
    std::vector<FLAlert*> m_list; // the same alerts
};
