/*
 * Keeps the links through which a subreport's parameters get values from fields of the main
 * report, and undoes them. Removing a link takes more than deleting its entry: removeLink() first
 * has dropTerms() cut the comparisons with the parameter out of the selection formulas, then
 * detaches the link, and last removes a parameter that was made for it and that nothing uses any
 * more. dropTerms() finds the terms in the parsed tree but cuts them from the written text, where
 * TermScanner finds the joining words.
 */
#include "formulas/parser/FLParser.h"
#include "formulas/parser/FLScanner.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/files/Text.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

void RDSubreportObject::setPromptingVarLinks(std::unique_ptr<RDSubreportPromptingVarLinkObject> links)
{
    m_links.swap(links); // the old links are destroyed last
}

// Links without a main report field are left out, so positions in the result need not match the
// indexes that removeLink() takes.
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
    // Without links the list is empty, all_of() is true and the answer is false.
    return !std::ranges::all_of(getLinkedFields(), &RDFieldDefinition::isConstant);
}

// --- Removing links

static bool comparesWith(const FLNode& term, const FLField& parameter)
{
    // A term of another kind stays, even if the parameter occurs deep inside it, and can keep the
    // parameter in use.
    if (term.kind != FLNodeKind::equal && term.kind != FLNodeKind::in)
        return false;
    auto isParameter = [&](const FLNodePtr& operand) {
        return operand && operand->kind == FLNodeKind::fieldReference && operand->field.get() == &parameter;
    };
    return isParameter(term.first) || isParameter(term.second);
}

namespace {

// Finds words between the terms of a formula; comments are passed over.
class TermScanner final : FLScanner {
public:
    TermScanner(FLFormulaInterface& formulaInterface, const RDFormulaFieldDefinition& formula, std::u16string_view text)
        : FLScanner(formulaInterface, &formula, formula.getSyntax(), text)
    {
        advance();
    }

    std::uint32_t findAnd()
    {
        while (!is(FLTokenKind::andOperator) && !is(FLTokenKind::end))
            advance();
        return m_token.textStart;
    }
    bool isAtEnd() const { return is(FLTokenKind::end); }

private:
    void advance()
    {
        // The rest of a comment is skipped unread, so an "and" inside it isn't taken for the
        // operator.
        for (nextToken(); is(FLTokenKind::rem) || is(FLTokenKind::lineEnd); nextToken()) {
            if (is(FLTokenKind::rem))
                skipToLineEnd();
        }
    }
};

} // namespace

// Takes the terms that compare something with the parameter out of a selection formula, with the words that join them.
// Comments and the other terms stay as they were written. A formula that doesn't parse stays as it is.
static void dropTerms(RDReportDefinition& report, RDFormulaFieldDefinition& formula, const FLField& parameter)
{
    // Put back after parsing, so that a formula that doesn't parse leaves no error behind.
    const KTErrorChain errors = GetKTErrorChain();
    auto tree = parseFormula(report.getFormulaInterface(), formula);
    SetKTErrorChain(errors);
    if (tree.failed() || !*tree)
        return;
    const FLNode* whole = tree->get();
    if (whole->kind == FLNodeKind::assign && whole->second) // formula = …
        whole = whole->second.get();

    std::vector<const FLNode*> nodes {whole}; // the terms and what joins them, each after the one that it is part of
    // Goes by index because insert() can move the elements. Only "and" is split: a comparison
    // inside an "or" is no term of its own and stays.
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        if (nodes[i]->kind == FLNodeKind::andOperator)
            nodes.insert(nodes.end(), {nodes[i]->first.get(), nodes[i]->second.get()});
    }

    std::u16string text(formula.getText().view());
    std::map<std::uint32_t, std::uint32_t> cuts; // from start to end
    std::unordered_set<const FLNode*> dropped;
    auto cutTerm = [&](const FLNode& term, std::uint32_t gapStart, std::uint32_t gapEnd) {
        constexpr std::size_t lengthOfAnd = 3;
        const std::u16string gap = text.substr(gapStart, gapEnd - gapStart);
        if (plat::trim(gap, u" \t\r\n").size() == lengthOfAnd) {
            // One cut takes the term and the "and" beside it. In "{a} = 1 and {?p} = {b}" the
            // second term is at 12 to 22 and the gap at 7 to 12, so 7 to 22 goes and "{a} = 1" is
            // left.
            cuts[std::min(term.textStart, gapStart)] = std::max(term.textEnd, gapEnd);
            return;
        }
        // The gap has comments, too.
        const std::uint32_t word = gapStart + TermScanner(report.getFormulaInterface(), formula, gap).findAnd();
        // Two separate cuts, so that the comments between them survive. The scanner saw only the
        // gap, so its position counts from gapStart.
        cuts[word] = word + lengthOfAnd;
        cuts[term.textStart] = term.textEnd;
    };
    // Backwards, so both sides of an "and" are decided before the "and" itself. If both go, it
    // counts as dropped and its parent cuts it as one term.
    for (const FLNode* node : nodes | std::views::reverse) {
        if (node->kind != FLNodeKind::andOperator) {
            if (comparesWith(*node, parameter))
                dropped.insert(node);
            continue;
        }
        const FLNode& first = *node->first;
        const FLNode& second = *node->second;
        if (dropped.contains(&first) && dropped.contains(&second))
            dropped.insert(node);
        else if (dropped.contains(&first) || dropped.contains(&second))
            cutTerm(dropped.contains(&first) ? first : second, first.textEnd, second.textStart);
    }
    if (dropped.empty())
        return;
    // No "and" above the whole expression could cut it, so it is cut here.
    if (dropped.contains(whole))
        cuts = {{whole->textStart, whole->textEnd}};

    // Cuts can lie within others, which then reach farther.
    KTString rest;
    std::uint32_t kept = 0;
    for (const auto& [start, end] : cuts) {
        if (start > kept)
            rest += std::u16string_view(text).substr(kept, start - kept);
        kept = std::max(kept, end);
    }
    rest += std::u16string_view(text).substr(kept);
    // With every term gone, the text is kept only if nothing but comments is left. A remaining
    // "formula =" would have no value, so it is cleared too.
    if (dropped.contains(whole)
        && (plat::trim(rest, u" \t\r\n").empty()
            || !TermScanner(report.getFormulaInterface(), formula, rest).isAtEnd()))
        rest.clear();
    formula.setFormulaText(rest, formula.getSyntax());
    if (const KTCode code = formula.check(); code.failed())
        report.reportError(code);
}

KTCode RDSubreportObject::removeLink(std::size_t index)
{
    if (!m_links || index >= m_links->getItems().size())
        return KTRStoreError(codes::notSupported);
    RDReportDefinition* definition = getSubreportDefinition();
    RDPromptingVarFieldDefinition* parameter = definition ? m_links->getItems()[index]->getParameterField() : nullptr;
    if (parameter && !parameter->isMadeForLink())
        parameter = nullptr; // the user's own, which stays
    if (parameter) {
        // Must come before the link is detached, as that can delete the parameter, and before
        // isUsed() is asked, as these terms use it.
        for (const FLFormulaKind kind : {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection}) {
            if (RDFormulaFieldDefinition* formula = definition->getOwnFormula(kind))
                dropTerms(*definition, *formula, *parameter);
        }
    }
    // From here on the parameter may be gone. count() compares only its address, and isUsed() is
    // called only if the address was found.
    m_links->detachItem(*m_links->getItems()[index]);
    // It may have been deleted with the link. One that formulas use stays, and can be linked again.
    if (parameter && std::ranges::count(definition->getFieldManager().getFields(RDFieldKind::promptingVar), parameter)
        && !parameter->isUsed())
        definition->getFieldManager().removeField(*parameter);
    return success;
}

KTCode RDSubreportObject::dropInvalidLinks()
{
    // From the last to the first, so that a removal doesn't shift the links still to be visited:
    // with three links, i is 2, 1 and 0.
    for (std::size_t i = m_links ? m_links->getItems().size() : 0; i-- > 0;) {
        if (!m_links->getItems()[i]->isComplete())
            TRY(removeLink(i));
    }
    return success;
}
