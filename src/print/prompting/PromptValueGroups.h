#pragma once

#include "prompting/PromptObjects.h"

class DSPromptingVarValue;
class RDPromptingVarFieldDefinition;
class RDReportDocument;

// What is known before a report's lists of values are read, as groups whose names say what they hold:
//
//   Logon:Driver Name=…;Server Name=…;Database Name=…;   an open connection, by its names and its "Handle"
//   Parameter:name;type;prompt text;                     the current value of a parameter of the database
//
// The handles are valid while this object exists.
class PromptValueGroups {
public:
    static constexpr std::u16string_view parameterPrefix = u"Parameter:";

    explicit PromptValueGroups(RDReportDocument&);
    PromptValueGroups(const PromptValueGroups&) = delete;
    PromptValueGroups& operator=(const PromptValueGroups&) = delete;
    ~PromptValueGroups();

    KTCode addConnectionLogons(); // a connection that can't be opened gets no group
    KTCode addParameterValueGroup(const DSPromptingVarValue&);
    std::span<const PromptGroup> getGroups() const { return m_groups; }

    KTCode reopenConnections() const; // those that were logged off while the user was thinking
    KTResult<std::vector<DSPromptingVarValue>> getParameterValues() const;

private:
    RDReportDocument& m_document;
    std::vector<PromptGroup> m_groups;
    std::vector<std::uint32_t> m_handles;
};
