#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// Hyperlink types that occur in files but that hosts can't set.
constexpr VXHyperlinkType hyperlinkDisabled {10};
constexpr VXHyperlinkType hyperlinkToAbsoluteReport {11};
constexpr VXHyperlinkType hyperlinkToRelativeReport {12};

// The target of a hyperlink to another object or report. Each text may be a formula, which is kept compiled.
class RDHyperlinkInfo {
public:
    enum Part : std::uint8_t { reportURI, bookmark, dataContext };
    static constexpr std::array parts {reportURI, bookmark, dataContext};

    explicit RDHyperlinkInfo(RDReportObject& owner)
        : m_owner(owner)
    {
    }
    RDHyperlinkInfo(RDReportObject& owner, const RDHyperlinkInfo& source); // copies the formulas too

    static bool isNeededFor(VXHyperlinkType); // other types keep their address in the object's format

    // The text of a formula reflects renamed fields.
    const KTString& getText(Part part) const { return m_formulas[part] ? m_formulas[part]->getText() : m_texts[part]; }
    RDFormulaFieldDefinition* getFormula(Part part) const { return m_formulas[part].get(); }
    void setText(Part, const KTString&);
    void attachFormulas(); // call it after the owner's field was replaced
    void recheckFormulas(); // drops those that no longer compile
    bool isEmpty(VXHyperlinkType) const; // true when there is no target
    void visitFields(RDFieldVisit&) const;

private:
    static bool compile(RDFormulaFieldDefinition&);

    RDReportObject& m_owner;
    std::array<KTString, parts.size()> m_texts; // for the parts that have no formula
    std::array<RDFieldUse<RDFormulaFieldDefinition>, parts.size()> m_formulas;
};
