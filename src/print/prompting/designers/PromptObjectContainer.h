#pragma once

#include "prompting/PromptObjects.h"

class PromptManager;
class RDReportDefinition;
class RDReportDocument;

// Access to a report's prompting objects of all three kinds. The alternatives are in the order of PromptObjectKind.
enum class PromptObjectKind { parameter, promptGroup, listOfValuesSource };
using PromptObject = std::variant<PromptParameter, PromptGroup, PromptValueSource>;
using PromptObjectRef = std::variant<PromptParameter*, PromptGroup*, PromptValueSource*>;

// Takes "Parameter", "PromptGroup" or "LOVDS".
KTResult<PromptObjectKind> promptTypeNameToKind(std::u16string_view);

// Lists and changes the objects, and keeps the report's parameter fields in step with them.
class PromptObjectContainer {
public:
    explicit PromptObjectContainer(RDReportDefinition&);

    std::size_t getCount() const;
    KTResult<PromptObjectRef> getItem(std::size_t index) const; // parameters, then groups, then sources
    KTResult<KTString> add(PromptObject); // returns its new URI; a parameter also gets a field
    KTCode update(PromptObject); // replaces the object with the same URI
    bool isNameUnique(std::u16string_view name, PromptObjectKind) const;

private:
    RDReportDefinition& m_report;
    PromptManager& m_prompts;
};

// Turns URIs into the objects of one document.
class RDPromptObjectResolver {
public:
    static constexpr std::u16string_view schemes[] = {objectScheme, repositoryScheme};

    explicit RDPromptObjectResolver(const RDReportDocument&);
    KTResult<PromptObjectRef> resolveURI(std::u16string_view uri, std::u16string_view typeName) const;

private:
    PromptManager& m_prompts;
};
