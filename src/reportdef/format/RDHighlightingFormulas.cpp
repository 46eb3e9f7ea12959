/*
 * Turns the highlighting items of a field into formatting formulas that are built in memory and
 * marked as not saved. The clauses are joined in the order of the items, and DefaultAttribute ends
 * the chain for when none matches.
 */
#include "reportdef/format/RDHighlightingFormulas.h"

#include "reportdef/fieldmgr/RDFieldManager.h"

KTCode RDHighlightingFormulas::build(RDConditionFormulas& formulas, std::span<const RDHighlightedPart> parts) const
{
    formulas.clear();
    return doWithAll(parts, [&](const RDHighlightedPart& part) { return add(formulas, part); });
}

KTCode RDHighlightingFormulas::add(RDConditionFormulas& formulas, const RDHighlightedPart& part) const
{
    KTString chain;
    for (const auto& item : items) {
        if (std::optional<KTString> result = part.getResult(*item))
            appendHighlightingClause(chain, *item, *result);
    }
    // No item changes this part, so the list gets no formula for it.
    if (chain.isEmpty())
        return success;
    const RDFormulaPurpose purpose {.kind = FLFormulaKind::formatting,
        .resultKind = part.resultKind,
        .formattingKind = part.formattingKind,
        .formattedField = shownField,
        .owner = owner,
        .isHighlighting = true,
        .isSaved = false};
    RDFormulaFieldDefinition& formula = manager.createFormattingFormula(chain + u"DefaultAttribute;", purpose);
    formulas.set(part.formattingKind, &formula);
    // The formula is in the list before its check, so one that fails stays there.
    return formula.check();
}
