#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"

#include <array>

// Links to objects of reports that hosts don't make themselves
constexpr VXHyperlinkType hyperlinkDisabled {10};
constexpr VXHyperlinkType hyperlinkToAbsoluteReport {11};
constexpr VXHyperlinkType hyperlinkToRelativeReport {12};

// Where a hyperlink to another object or report leads. Each text may be a formula, which is kept compiled.
class RDHyperlinkInfo {
public:
    enum Part : std::uint8_t { reportURI, bookmark, dataContext };
    static constexpr std::array parts {reportURI, bookmark, dataContext};

    explicit RDHyperlinkInfo(RDReportObject& owner)
        : m_owner(owner)
    {
    }
    RDHyperlinkInfo(RDReportObject& owner, const RDHyperlinkInfo& source); // with formulas of its own

    static bool isNeededFor(VXHyperlinkType); // others have their address in the object's format

    // That of a formula follows the names in it.
    const KTString& getText(Part part) const { return m_formulas[part] ? m_formulas[part]->getText() : m_texts[part]; }
    RDFormulaFieldDefinition* getFormula(Part part) const { return m_formulas[part].get(); }
    void setText(Part, const KTString&);
    void attachFormulas(); // after the owner shows another field
    void recheckFormulas(); // drops those that no longer compile
    bool isEmpty(VXHyperlinkType) const; // leads nowhere
    void visitFields(RDFieldVisit&) const;

private:
    static bool compile(RDFormulaFieldDefinition&);

    RDReportObject& m_owner;
    std::array<KTString, parts.size()> m_texts; // of those without a formula
    std::array<RDFieldUse<RDFormulaFieldDefinition>, parts.size()> m_formulas;
};
