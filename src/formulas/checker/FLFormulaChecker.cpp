/*
 * Takes a formula from its text to the code stored in it, after doing the same for the formulas it
 * refers to. The entry points build one checker on the stack; parse fills its tree and its list of
 * references, compileReferences works through that list with further checkers, and finish types,
 * simplifies and encodes the tree. The checkers of one compile share a map of results, which also
 * shows who is still waiting, while each keeps its own first error. Findings gather in m_result
 * and reach the formula only after the last stage has succeeded.
 */
#include "formulas/checker/FLFormulaChecker.h"

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLTypes.h"
#include "formulas/code/FLFormulaEncoder.h"
#include "formulas/code/FLFormulaSimplifier.h"
#include "formulas/code/FLStringSizeEstimator.h"
#include "formulas/code/FLTreeVisitor.h"
#include "formulas/parser/FLParser.h"
#include "messages/formulas.h"

// Some kinds of formulas are evaluated at one time, whatever they say.
static FLEvaluationTime evaluationTimeOf(FLFormulaKind kind)
{
    switch (kind) {
    case FLFormulaKind::recordSelection:
    case FLFormulaKind::whileReading:
        return FLEvaluationTime::whileReadingRecords;
    case FLFormulaKind::groupSelection:
        return FLEvaluationTime::whilePrintingRecords;
    default:
        return FLEvaluationTime::notStated;
    }
}

// The initializer of m_time calls getKind, which reads m_formula, so m_formula must stay declared
// before m_time in the class. A null formula counts as a formula field and so states no time.
FLFormulaChecker::FLFormulaChecker(FLFormulaInterface& formulaInterface, FLFormula* formula, Results& results)
    : m_interface(formulaInterface)
    , m_formula(formula)
    , m_results(results)
    , m_time(evaluationTimeOf(getKind()))
{
    // Basic code returns a value by assigning to a name: a custom function to its own, other
    // formulas to "Formula".
    if (formula && formula->getSyntax() == FLSyntax::basic)
        m_resultVariable = isCustomFunction() ? formula->getName() : KTString(u"Formula");
}

FLFormulaChecker::~FLFormulaChecker()
{
    // Undoes hold call by call; a variable that was held twice is in the list twice and is
    // released twice.
    for (FLFormulaVariable* variable : m_heldVariables)
        variable->releaseHold();
}

// --- Errors

bool FLFormulaChecker::reportError(KTCode code, const FLNode* at, const KTString& argument, KTCode cause)
{
    return reportErrorAt(code, at ? at->textStart : 0, at ? at->textEnd : 0, argument, cause);
}

bool FLFormulaChecker::reportErrorAt(
    KTCode code, std::uint32_t textStart, std::uint32_t textEnd, const KTString& argument, KTCode cause)
{
    // Later errors aren't even recorded, so the recorded details keep matching m_error.
    if (!m_error.failed())
        m_error = recordFormulaError(code, m_formula, textStart, textEnd, cause, argument);
    return false;
}

bool FLFormulaChecker::pass(KTCode code)
{
    // The answer covers the whole compile: after an earlier error, even a successful code gives
    // false.
    if (code.failed() && !m_error.failed())
        m_error = code;
    return !m_error.failed();
}

bool FLFormulaChecker::isAlertFormula() const
{
    return getKind() == FLFormulaKind::alertCondition || getKind() == FLFormulaKind::alertMessage;
}

bool FLFormulaChecker::mustBeConstant() const
{
    return getKind() == FLFormulaKind::topNValue || getKind() == FLFormulaKind::groupSortOrder;
}

// --- From text to code

KTCode FLFormulaChecker::compile(FLFormulaInterface& formulaInterface, FLFormula& formula)
{
    Results results;
    FLFormulaChecker checker(formulaInterface, &formula, results);
    if (checker.parse()) {
        checker.compileReferences();
        checker.finish();
    }
    return checker.m_error;
}

KTResult<FLNodePtr> FLFormulaChecker::checkedTree(FLFormulaInterface& formulaInterface, FLFormula& formula)
{
    Results results;
    // finish isn't called for this formula, so it is left without compiled state, as parse has
    // discarded the earlier one. The formulas it refers to are compiled in full.
    FLFormulaChecker checker(formulaInterface, &formula, results);
    if (checker.parse()) {
        checker.compileReferences();
        if (checker.checkTree())
            return std::move(checker.m_root);
    }
    return checker.m_error;
}

// The formula loses what an earlier compile has found. Its variables stay alive, as it may still use them.
bool FLFormulaChecker::parse()
{
    // The holds must come before discardCompiledState, which ends the formula's own use of these
    // variables. They last until the checker is destroyed.
    if (const FLCompiledFormula* compiled = m_formula->getCompiled()) {
        for (FLFormulaVariable* variable : compiled->variables)
            hold(variable);
    }
    m_formula->discardCompiledState();
    // A formula without statements keeps this type and size, because checkResult then returns
    // before setting others.
    m_result.valueType = m_formula->asField().getValueType();
    m_result.valueSize = m_formula->asField().getValueSize();

    KTResult<FLNodePtr> tree = parseFormula(m_interface, *m_formula);
    if (tree.failed())
        return pass(tree.code());
    m_root = tree.take();
    findReferencedFormulas(m_root.get());
    return true;
}

// In the order of the text, but the last one first.
void FLFormulaChecker::findReferencedFormulas(const FLNode* tree)
{
    visitNodes(tree, [this](const FLNode& node) {
        if (FLFormula* formula = node.field ? node.field->getFormula() : nullptr)
            m_referencedFormulas.push_back(formula);
        return true;
    });
    // compileReferences takes from the back: for a text that names A and then B the list becomes
    // B, A, and A is compiled first. Duplicates may stay, as the map of results filters them.
    std::ranges::reverse(m_referencedFormulas);
}

void FLFormulaChecker::hold(FLFormulaVariable* variable)
{
    variable->hold();
    m_heldVariables.push_back(variable);
}

// Formulas that refer to each other wait in a list and not in calls of this function, so a chain of them may be long.
void FLFormulaChecker::compileReferences()
{
    // A stack for a depth-first walk: the last checker is the current one, and those below it,
    // down to this one, wait for it.
    std::vector<std::unique_ptr<FLFormulaChecker>> others;
    // Marks this formula as waiting. If A refers to B and B back to A, B finds A in the map and
    // skips it, so the loop ends, and A still has nullopt when B is checked.
    m_results[m_formula] = std::nullopt;
    for (;;) {
        FLFormulaChecker& current = others.empty() ? *this : *others.back();
        if (current.m_referencedFormulas.empty()) {
            if (others.empty())
                return;
            current.finish();
            // The result replaces nullopt before pop_back, which destroys the checker that
            // `current` refers to.
            m_results[current.m_formula] = current.m_error;
            others.pop_back();
            continue;
        }

        FLFormula& next = *current.m_referencedFormulas.back();
        current.m_referencedFormulas.pop_back();
        // try_emplace enters the formula as waiting. It fails for one that is waiting, finished or
        // failed already, so a formula is parsed at most once per compile.
        if (next.getKnown() || !m_results.try_emplace(&next).second)
            continue;
        std::unique_ptr<FLFormulaChecker> checker(new FLFormulaChecker(m_interface, &next, m_results));
        if (!checker->parse()) {
            m_results[&next] = checker->m_error;
            continue;
        }
        others.push_back(std::move(checker));
    }
}

bool FLFormulaChecker::finish()
{
    // The order matters: checkResult needs the type of the root, and translate asks for the
    // dependencies and may move the tree away.
    if (!checkTree() || !checkResult() || !findDependencies() || !translate())
        return false;

    if (getKind() == FLFormulaKind::whileReading && m_result.getEvaluationTime() == FLFieldTime::constant)
        depend(FLDependency::recurring);
    if (isAlertFormula())
        depend(FLDependency::printTime);
    const bool isPrinted =
        getKind() == FLFormulaKind::formatting || m_result.getEvaluationTime() == FLFieldTime::printTime;
    // Whether such a call is allowed depends on the evaluation time of the whole formula, so it is
    // judged only here, after the dependencies above have been added.
    if (m_recordTimeCall && isPrinted)
        return reportErrorAt(codes::notInPrintTimeFormula, m_recordTimeCall->first, m_recordTimeCall->second);

    m_formula->setCompiled(std::move(m_result));
    return true;
}

// The type of the last item is that of the formula.
bool FLFormulaChecker::checkResult()
{
    if (!m_root)
        return true;
    // This may replace the root node, so references into the tree are taken only afterwards.
    readVariable(m_root);

    // A custom function has no field value; its return type goes into the prototype instead.
    auto give = [this](RDValueType type, std::uint32_t size) {
        m_result.valueType = isCustomFunction() ? RDValueType::none : type;
        m_result.valueSize = isCustomFunction() ? 0 : size;
        return true;
    };
    const FLNode& last = lastItemOf(*m_root);
    switch (m_root->type) {
    case FLType::number:
        return give(RDValueType::number, 8);
    case FLType::currency:
        return give(RDValueType::currency, 8);
    case FLType::boolean:
        return give(RDValueType::boolean, 2);
    case FLType::date:
        return give(RDValueType::date, 4);
    case FLType::time:
        return give(RDValueType::time, 4);
    case FLType::dateTime:
        return give(RDValueType::dateTime, 8);
    // Only an upper bound, which translate replaces by an estimate once the tree is simplified.
    case FLType::string:
        return give(RDValueType::string, FLStringSizeEstimator::maxSize);
    case FLType::unassigned:
        return isCustomFunction() ? reportError(codes::functionNotAssigned, &last, m_formula->getName())
                                  : reportError(codes::formulaNotAssigned, &last);
    case FLType::unassignedArray:
        return isCustomFunction() ? reportError(codes::errorInParseTree, m_root.get())
                                  : reportError(codes::formulaNotAssigned, &last);
    case FLType::none:
    case FLType::function:
        return reportError(codes::errorInParseTree, m_root.get());
    default:
        if (isCustomFunction())
            return give(RDValueType::none, 0);
        return reportError(isArrayType(m_root->type) ? codes::resultIsArray : codes::resultIsRange, &last);
    }
}

namespace {

// Finds texts such as "5 March", which lie in the year of the run. The simplifier has read all others.
class DateTextFinder final : public FLTreeVisitor {
public:
    bool isFound = false;

private:
    bool leave(FLNodePtr& slot) override
    {
        using enum FLFunctionId;
        if (slot->kind == FLNodeKind::functionCall) {
            const FLFunctionId id = slot->first->function;
            const std::vector<FLNodePtr*> arguments = listSlots(slot->second);
            // CDate("5 March") matches; CDate(2020, 3, 5) doesn't, having three arguments and no
            // text.
            isFound |= (id == CDate || id == CDateTime || id == IsDate || id == IsDateTime) && arguments.size() == 1
                && (*arguments.front())->kind == FLNodeKind::stringLiteral;
        }
        return !isFound;
    }
};

} // namespace

bool FLFormulaChecker::translate()
{
    if (m_root && getKind() == FLFormulaKind::formulaField && !pass(m_formula->examineTree(*m_root)))
        return false;
    FLFormulaSimplifier simplifier(m_interface);
    FLSimplifierOptions options {.keepsParameters = m_formula->keepsParametersOpen()};
    // Fields are as wide as their values can get, also on other days.
    FLNodePtr onAnyDay;
    // The width is measured on a copy in which values fixed only for this run aren't folded.
    // Otherwise a month name could be measured as "May", too narrow for "September". The copy must
    // be made before m_root itself is simplified.
    if (m_root && m_result.valueType == RDValueType::string && !isCustomFunction()
        && (m_result.has(FLDependency::currentDate) || m_result.has(FLDependency::currentTime))) {
        onAnyDay = copyTree(*m_root);
        if (!pass(simplifier.simplify(*m_formula, options, onAnyDay)))
            return false;
    }
    options.foldsRunConstants = true;
    if (!pass(simplifier.simplify(*m_formula, options, m_root)))
        return false;
    // Searched after simplifying, since before it texts with a complete date would still be in the
    // tree and would make the formula depend on the current date, too.
    DateTextFinder dateTexts;
    if (m_root)
        dateTexts.visit(m_root);
    if (dateTexts.isFound)
        depend(FLDependency::currentDate);
    if (!pass(FLFormulaEncoder(m_interface).encode(*m_formula, m_root.get(), m_result.code)))
        return false;
    // Must follow the encoding, because describeCustomFunction may take the tree out of m_root.
    if (isCustomFunction())
        return describeCustomFunction();
    if (m_result.valueType == RDValueType::string && m_root) {
        auto size =
            FLStringSizeEstimator::estimate(m_interface, *m_formula, m_result.variables, onAnyDay ? onAnyDay : m_root);
        if (size.failed())
            return pass(size.code());
        m_result.valueSize = std::min(*size, FLStringSizeEstimator::maxSize);
    }
    return true;
}

bool FLFormulaChecker::describeCustomFunction()
{
    auto prototype = std::make_shared<FLCustomFunctionPrototype>();
    FLNode* definition = m_root.get();
    // The definition is either the root itself or the first child of the root.
    if (definition && definition->kind != FLNodeKind::functionDefinition)
        definition = definition->first.get();
    if (definition && definition->kind == FLNodeKind::functionDefinition) {
        for (const FLNodePtr* slot : listSlots(definition->first)) {
            const FLNode& parameter = **slot;
            const bool isOptional = parameter.kind == FLNodeKind::optionalParameter;
            const FLNode& variable = isOptional ? *parameter.first : parameter;
            // Defaults are tested after simplifying, so what counts is the folded value and not
            // how it was written.
            if (isOptional && !isConstantArray(*parameter.second))
                return reportError(codes::constantRequired, parameter.second.get());
            // A null default marks a parameter that must be passed. Defaults are copied, as the
            // prototype outlives this tree.
            prototype->arguments.push_back(
                {variable.low.text, variable.type, isOptional ? copyTree(*parameter.second) : nullptr});
        }
    }
    if (m_root) {
        prototype->returnType = m_root->type;
        // Only functions that return text or an array of texts keep their tree. The move leaves
        // m_root null, so the return type is read first.
        if (m_root->type == FLType::string || m_root->type == FLType::stringArray)
            prototype->body = std::move(m_root);
    }
    m_result.prototype = std::move(prototype);
    return true;
}
