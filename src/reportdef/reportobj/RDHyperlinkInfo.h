#pragma once

#include "ktlib/base/KTString.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"

#include <array>

struct KTRecordLayout;

// Where a hyperlink to another object or report leads. Each text may be a formula, which is kept compiled.
class RDHyperlinkInfo {
public:
    enum Part : std::uint8_t { reportURI, bookmark, dataContext };

    explicit RDHyperlinkInfo(RDReportObject& owner)
        : m_owner(owner)
    {
    }

    const KTString& getText(Part part) const { return m_texts[part]; }
    RDFormulaFieldDefinition* getFormula(Part part) const { return m_formulas[part].get(); }
    void setText(Part, const KTString&);
    void attachFormulas(); // after the owner shows another field
    void recheckFormulas(); // drops those that no longer compile
    bool isEmpty(bool needsReport) const;
    void visitFields(RDFieldVisit&) const;

private:
    static bool compile(RDFormulaFieldDefinition&);

    RDReportObject& m_owner;
    std::array<KTString, 3> m_texts;
    std::array<RDFieldUse<RDFormulaFieldDefinition>, 3> m_formulas;
};
