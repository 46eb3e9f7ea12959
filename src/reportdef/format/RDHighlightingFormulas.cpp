#include "reportdef/format/RDHighlightingFormulas.h"

#include "reportdef/fieldmgr/RDFieldManager.h"

KTCode RDHighlightingFormulas::add(std::uint32_t formattingKind, std::int32_t resultKind, Result getResult) const
{
    KTString chain;
    for (const auto& item : items) {
        if (std::optional<KTString> result = getResult(*item))
            appendHighlightingClause(chain, *item, *result);
    }
    if (chain.isEmpty())
        return success;
    RDFormulaPurpose purpose {FLFormulaKind::formatting, resultKind, formattingKind, shownField, owner};
    RDFormulaFieldDefinition* formula = TRY(manager.createFormattingFormula(chain + u"DefaultAttribute;", purpose));
    formulas.set(formattingKind, formula);
    return formula->check();
}
