#include "formulas/parser/FLParser.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

void RDSubreportObject::setPromptingVarLinks(std::unique_ptr<RDSubreportPromptingVarLinkObject> links)
{
    m_links.swap(links); // the old links are destroyed last
}

std::vector<RDFieldDefinition*> RDSubreportObject::getLinkedFields() const
{
    std::vector<RDFieldDefinition*> fields;
    for (std::size_t i = 0; m_links && i < m_links->getItems().size(); ++i) {
        if (RDFieldDefinition* field = m_links->getItems()[i]->getMainReportField())
            fields.push_back(field);
    }
    return fields;
}

bool RDSubreportObject::hasLinkNeedingRecord() const
{
    return !std::ranges::all_of(getLinkedFields(), &RDFieldDefinition::isConstant);
}

// --- Removing links

// What "and" joins, from the first to the last.
static std::vector<const FLNode*> splitAtAnd(const FLNode& whole)
{
    std::vector<const FLNode*> terms;
    std::vector<const FLNode*> waiting {&whole};
    while (!waiting.empty()) {
        const FLNode* node = waiting.back();
        waiting.pop_back();
        if (node->kind == FLNodeKind::andOperator) {
            waiting.push_back(node->second.get());
            waiting.push_back(node->first.get());
        } else {
            terms.push_back(node);
        }
    }
    return terms;
}

static bool comparesWith(const FLNode& term, const FLField& parameter)
{
    if (term.kind != FLNodeKind::equal && term.kind != FLNodeKind::in)
        return false;
    auto isParameter = [&](const FLNodePtr& operand) {
        return operand && operand->kind == FLNodeKind::fieldReference && operand->field.get() == &parameter;
    };
    return isParameter(term.first) || isParameter(term.second);
}

// Takes the terms that compare something with the parameter out of a selection formula. A formula that doesn't parse
// stays as it is.
static void dropTerms(RDReport& report, RDFormulaFieldDefinition& formula, const FLField& parameter)
{
    KTErrorChain errors = GetKTErrorChain();
    auto tree = parseFormula(report.getFormulaInterface(), formula);
    SetKTErrorChain(errors);
    if (tree.failed() || !*tree)
        return;
    const FLNode* whole = tree->get();
    if (whole->kind == FLNodeKind::assign && whole->second) // formula = …
        whole = whole->second.get();

    const KTString& text = formula.getText();
    auto textOf = [&](std::size_t start, std::size_t end) { return text.view().substr(start, end - start); };
    std::vector<const FLNode*> terms = splitAtAnd(*whole);
    std::size_t count = terms.size();
    std::erase_if(terms, [&](const FLNode* term) { return comparesWith(*term, parameter); });
    if (terms.size() == count)
        return;

    KTString rest;
    for (const FLNode* term : terms) {
        rest += rest.isEmpty() ? textOf(0, whole->textStart) : u" and\r\n";
        rest += textOf(term->textStart, term->textEnd);
    }
    if (!rest.isEmpty())
        rest += textOf(whole->textEnd, text.view().size());
    formula.setFormulaText(rest, formula.getSyntax());
    if (KTCode code = formula.check(); code.failed())
        report.reportError(code);
}

KTCode RDSubreportObject::removeLink(std::size_t index)
{
    if (!m_links || index >= m_links->getItems().size())
        return KTRStoreError(codes::notSupported);
    RDReport* definition = getSubreportDefinition();
    RDPromptingVarFieldDefinition* parameter = definition ? m_links->getItems()[index]->getParameterField() : nullptr;
    if (parameter && !parameter->isMadeForLink())
        parameter = nullptr; // the user's own, which stays
    if (parameter) {
        for (FLFormulaKind kind : {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection}) {
            if (RDFormulaFieldDefinition* formula = definition->getOwnFormula(kind))
                dropTerms(*definition, *formula, *parameter);
        }
    }
    m_links->detachItem(*m_links->getItems()[index]);
    // It may have been deleted with the link.
    if (parameter && std::ranges::count(definition->getFieldManager().getFields(RDFieldKind::promptingVar), parameter))
        definition->getFieldManager().removeField(*parameter);
    return success;
}

KTCode RDSubreportObject::dropInvalidLinks()
{
    for (std::size_t i = m_links ? m_links->getItems().size() : 0; i-- > 0;) {
        if (!m_links->getItems()[i]->isComplete())
            TRY(removeLink(i));
    }
    return success;
}
