/*
 * Keeps the three texts of a hyperlink target and, for those that are formulas, the compiled
 * formula that works for the owner object. setText() decides by the first character and by a trial
 * compilation; where no formula results, getText() returns the text as it was set. Later,
 * attachFormulas() connects the formulas to the owner's current field, and recheckFormulas() turns
 * those that no longer compile into plain text.
 */
#include "reportdef/reportobj/RDHyperlinkInfo.h"

#include "ktlib/base/KTError.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/reportobj/RDReportObject.h"

// Goes through setText(), so the copy gets formulas of its own, compiled for the new owner.
RDHyperlinkInfo::RDHyperlinkInfo(RDReportObject& owner, const RDHyperlinkInfo& source)
    : RDHyperlinkInfo(owner)
{
    for (const Part part : parts)
        setText(part, source.getText(part));
}

bool RDHyperlinkInfo::isNeededFor(VXHyperlinkType type)
{
    constexpr std::array types {vxHyperlinkDrilldown, vxHyperlinkReportObject, hyperlinkDisabled,
        hyperlinkToAbsoluteReport, hyperlinkToRelativeReport};
    return std::ranges::find(types, type) != types.end();
}

static bool isFormula(const KTString& text)
{
    // Only the first character counts: "{Customer.Name}" is tried as a formula, "Customer 5"
    // isn't.
    return !text.isEmpty() && std::u16string_view(u"{'\"@!#?%").find(text[0]) != std::u16string_view::npos;
}

// Tries both syntaxes. A failure is not an error: the text is then taken literally.
bool RDHyperlinkInfo::compile(RDFormulaFieldDefinition& formula)
{
    // These errors are put back at the end, so a failed attempt leaves no trace for the caller.
    const KTErrorChain errors = GetKTErrorChain();
    bool compiles = formula.check().succeeded();
    if (!compiles) {
        const KTString text = formula.getText();
        formula.setFormulaText(text, formula.getSyntax() == FLSyntax::vortane ? FLSyntax::basic : FLSyntax::vortane);
        compiles = formula.check().succeeded();
    }
    SetKTErrorChain(errors);
    return compiles;
}

void RDHyperlinkInfo::setText(Part part, const KTString& text)
{
    RDFieldUse<RDFormulaFieldDefinition>& formula = m_formulas[part];
    // Kept even if a formula follows, because getText() falls back to it when there is none.
    m_texts[part] = text;
    RDReportDefinition* report = m_owner.getReport();
    if (!isFormula(text) || !report) {
        formula.set(nullptr);
        return;
    }
    if (formula && formula->getText() == text)
        return;

    const RDFormulaPurpose purpose {.kind = FLFormulaKind::formatting,
        .resultKind = RDResultKind::text,
        .formattedField = m_owner.getFieldDefinition(),
        .owner = &m_owner,
        .isSaved = false};
    RDFieldUse<RDFormulaFieldDefinition> candidate(&report->getFieldManager().createFormattingFormula(text, purpose));
    formula.set(compile(*candidate) ? candidate.get() : nullptr);
}

void RDHyperlinkInfo::attachFormulas()
{
    for (RDFieldUse<RDFormulaFieldDefinition>& formula : m_formulas) {
        if (formula)
            // A formula that doesn't compile is kept.
            (void)formula->setContextObject(&m_owner, m_owner.getFieldDefinition());
    }
}

void RDHyperlinkInfo::recheckFormulas()
{
    for (const Part part : parts) {
        RDFieldUse<RDFormulaFieldDefinition>& formula = m_formulas[part];
        if (!formula || formula->hasCode() || compile(*formula))
            continue;
        // Taken over before the formula goes, since the formula's text reflects renamed fields and
        // m_texts doesn't.
        m_texts[part] = formula->getText();
        formula.set(nullptr);
    }
}

bool RDHyperlinkInfo::isEmpty(VXHyperlinkType type) const
{
    // The bookmark is needed for every type, the report's address only for the two that lead to
    // another report.
    const bool needsReport = type == hyperlinkToAbsoluteReport || type == hyperlinkToRelativeReport;
    return getText(bookmark).isEmpty() || (needsReport && getText(reportURI).isEmpty());
}

void RDHyperlinkInfo::visitFields(RDFieldVisit& visit) const
{
    for (const RDFieldUse<RDFormulaFieldDefinition>& formula : m_formulas) {
        if (formula)
            formula->visitFields(visit);
    }
}
