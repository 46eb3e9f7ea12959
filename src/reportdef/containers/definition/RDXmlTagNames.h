#pragma once

#include "ktlib/base/KTString.h"
#include "reportdef/containers/Forward.h"

#include <set>

// The names of a report's elements in XML output.
class RDXmlTagNames {
public:
    explicit RDXmlTagNames(RDReportDefinition& report)
        : m_report(report)
    {
    }

    bool isFree(const KTString& name) const { return !m_names.contains(name.string()); }
    bool add(const KTString& name) { return m_names.insert(name.string()).second; }
    KTString makeUnique(const KTString& name, bool isFieldName) const;
    void clearGenerated(); // keeps those of the user
    void resolveAttributes(); // binds them to the objects that give their values
    void complete(); // before the report is exported

private:
    std::vector<RDXmlTag*> getTags(); // of the report and all its elements

    RDReportDefinition& m_report;
    std::set<std::u16string> m_names;
};
