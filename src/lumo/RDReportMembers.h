#pragma once

#include "ktlib/base/KTString.h"
#include "platform/com/TypeInfo.h"
#include "reportdef/Forward.h"
#include "reportdef/containers/Forward.h"

// Script hosts reach the sections and objects of a report as if they were properties of the Report object. Those of a
// subreport are named after the subreport's object: "Subreport1_Text1". The lookups return null if there is no match.

RDNamedObjectWithProxy* findMemberByName(RDReportDefinition&, std::u16string_view name);
RDNamedObjectWithProxy* findSubreportMember(RDReportDefinition&, std::u16string_view name);
RDNamedObjectWithProxy* findMemberById(RDReportDefinition&, std::int32_t id);
bool isInterfaceMember(std::u16string_view name); // of IReport itself

// Describes the Report object with those properties.
class RDDynamicClassInfo {
public:
    explicit RDDynamicClassInfo(RDReportDocument&);

    plat::Ref<plat::ITypeInfo> getClassInfo() const { return m_class; }
    // Follows a change of the report, and counts it in the document. `leaving` is about to be destroyed.
    void update(const RDNamedObjectWithProxy* leaving);

private:
    void setMembers(const RDNamedObjectWithProxy* leaving);

    RDReportDocument& m_document;
    plat::Ref<plat::TypeInfo> m_interface;
    plat::Ref<plat::TypeInfo> m_class;
    std::map<std::int32_t, KTString> m_names; // of the properties that were added, by id
};
