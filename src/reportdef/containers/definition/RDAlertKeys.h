#pragma once

#include "reportdef/containers/Forward.h"

class FLField;

// An index of a report's alerts, by name and by formula. It is attached to the document and built on first use.
class RDAlertKeys {
public:
    static RDAlertKeys& of(const RDReportDefinition&);
    static void forget(const RDReportDefinition&); // after an alert was removed or got another name

    RDReportAlert* find(std::u16string_view name) const; // without regard to case
    RDReportAlert* findByFormula(const FLField&); // its condition or message
    void add(RDReportAlert&);

private:
    std::unordered_map<std::u16string, RDReportAlert*> m_names;
    std::unordered_map<const FLField*, RDReportAlert*> m_formulas; // some may have left their alerts since
};
