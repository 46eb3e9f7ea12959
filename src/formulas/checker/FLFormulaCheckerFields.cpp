// Fields in formulas, and when a formula can be evaluated because of what it refers to.
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLSpecialField.h"
#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/code/FLStringSizeEstimator.h"
#include "messages/formulas.h"

// --- References

bool FLFormulaChecker::checkFieldReference(FLNode& reference)
{
    // A custom function is refused before the field is looked at, so the code below may count on a
    // formula or, with m_formula null, on a search for a field.
    if (isCustomFunction())
        return reportError(codes::fieldsNotInCustomFunction, &reference);
    FLField& field = *reference.field;
    // Without m_formula nothing is being compiled that could close a circle, so a search skips
    // this test.
    if (FLFormula* formula = m_formula ? field.getFormula() : nullptr) {
        if (!checkReferencedFormula(*formula, reference))
            return false;
    }

    const RDValueType valueType = field.getValueType();
    if (valueType == RDValueType::string) {
        // A size of 0 stands for a field that holds ranges; a plain string field gives its own
        // value size, and memos below get the largest size there is.
        reference.size = field.holdsRanges() ? 0 : field.getValueSize();
    } else if (isMemoType(valueType)) {
        reference.size = FLStringSizeEstimator::maxSize;
    } else if (valueType == RDValueType::blob && !m_formula) {
        reference.type = FLType::string; // a search for a field accepts any type
        reference.size = FLStringSizeEstimator::maxSize;
        return true;
    }
    // This call serves as the test whether a formula can use the value at all. The type it sets is
    // replaced just below by the one of the field, which can differ from that of a single value.
    if (!giveValueType(reference, valueType))
        return false;
    reference.type = fieldFormulaType(field);
    return true;
}

bool FLFormulaChecker::giveValueType(FLNode& node, RDValueType valueType)
{
    node.type = formulaTypeOf(valueType);
    if (node.type != FLType::none)
        return true;
    // The node keeps the type none here. A blob gets its own message because a user can pick such
    // a field; other value types without a formula type count as a broken tree.
    return reportError(valueType == RDValueType::blob ? codes::blobInFormula : codes::errorInParseTree, &node);
}

bool FLFormulaChecker::checkReferencedFormula(FLFormula& formula, const FLNode& at)
{
    // An entry without a code belongs to a formula whose check has begun but not ended. Such a
    // formula, or one with no entry, passes only if it has a compiled form and nothing it leads to
    // is still waiting.
    auto result = m_results.find(&formula);
    if (result == m_results.end() || !result->second) {
        if (!formula.getKnown() || refersToWaitingFormula(formula))
            return reportError(codes::formulaRefersToItself, &at);
        return true;
    }
    const KTCode code = *result->second;
    // A circle found in the other formula is passed on to each formula that refers to it, while
    // its other errors are not.
    if (code == codes::formulaRefersToItself)
        return reportError(code, &at);
    // The errors of formulas stay with them, but a function can't be called.
    if (code.failed() && formula.getFormulaKind() == FLFormulaKind::customFunction)
        return reportError(codes::errorInCustomFunction, &at, {}, code);
    return true;
}

bool FLFormulaChecker::refersToWaitingFormula(const FLFormula& formula)
{
    // The walk keeps its own stack instead of calling itself, so long chains of formulas don't
    // deepen the call stack. The formula given is itself the first one tested.
    std::vector<const FLFormula*> open {&formula};
    while (!open.empty()) {
        const FLFormula* next = open.back();
        open.pop_back();
        auto result = m_results.find(next);
        // This test comes before the one for visited formulas, so a waiting formula is recognized
        // even if it was walked through earlier.
        if (result != m_results.end() && !result->second)
            return true;
        const FLCompiledFormula* compiled = next->getKnown();
        // The set is a member and isn't cleared here, so later calls don't open the same formula
        // again. It also ends the walk when formulas lead back to each other.
        if (!compiled || !m_visitedFormulas.insert(next).second)
            continue;
        for (const FLFieldUse& field : compiled->fields) {
            // A summary leads to the formula it summarizes. If A uses the sum of B, then B is
            // pushed, although the field in A is the summary.
            FLField* summarized = field->getSummarizedField();
            if (const FLFormula* referenced = summarized ? summarized->getFormula() : field->getFormula())
                open.push_back(referenced);
        }
    }
    return false;
}

// --- Dependencies

bool FLFormulaChecker::findDependencies()
{
    return visitNodes(m_root.get(), [this](const FLNode& node) { return findDependencies(node); });
}

bool FLFormulaChecker::findDependencies(const FLNode& node)
{
    switch (node.kind) {
    case FLNodeKind::functionName:
        // A function name can carry a field too. Its use is recorded, but none of the tests for a
        // field reference are made.
        if (node.field)
            addField(*node.field);
        return true;
    case FLNodeKind::previousCall:
    case FLNodeKind::nextCall:
    case FLNodeKind::previousIsNullCall:
    case FLNodeKind::nextIsNullCall:
        // Group selection is refused whatever m_time says, so this has to come before the general
        // test for print time.
        if (getKind() == FLFormulaKind::groupSelection)
            return reportError(codes::functionEvaluatedLater, &node);
        return requirePrintTime(node);
    case FLNodeKind::alertReference:
        if (!require(FLDependency::alerts))
            return reportError(codes::functionEvaluatedLater, &node);
        // Repeated references give repeated entries here, unlike the lists of fields and
        // variables, which hold each one once.
        m_result.alerts.push_back(node.alert);
        return true;
    case FLNodeKind::variable:
        return addVariable(node);
    case FLNodeKind::fieldReference:
        return addFieldReference(node);
    default:
        return true;
    }
}

bool FLFormulaChecker::require(FLDependency dependency)
{
    const bool isPrinted = dependency == FLDependency::printTime || dependency == FLDependency::alerts;
    // An alert formula is refused before depend is called, so neither of these two dependencies is
    // recorded for it.
    if (isPrinted && isAlertFormula())
        return false;
    // The dependency is recorded even when the answer below is false. With whileReadingRecords, a
    // summary is noted and then refused.
    depend(dependency);
    // This dependency runs against the others: it is refused while printing records and allowed at
    // the earlier times.
    if (dependency == FLDependency::recordTimeUserFunctions)
        return m_time != FLEvaluationTime::whilePrintingRecords;
    return m_time != FLEvaluationTime::beforeReadingRecords && m_time != FLEvaluationTime::whileReadingRecords;
}

bool FLFormulaChecker::requirePrintTime(const FLNode& call)
{
    return require(FLDependency::printTime) || reportError(codes::functionEvaluatedLater, &call);
}

bool FLFormulaChecker::addVariable(const FLNode& node)
{
    // In an alert formula a shared variable already fails here, because print time is refused
    // there; the next test is the one that catches variables of the remaining scopes that aren't
    // local.
    if (node.scope == FLScope::shared && !require(FLDependency::printTime))
        return reportError(codes::sharedOnlyWhilePrinting, &node);
    if (node.scope != FLScope::local && isAlertFormula())
        return reportError(codes::alertOnlyLocalVariables, &node);

    FLFormulaVariableManager& manager = m_interface.getVariableManager();
    FLFormulaVariable* variable = manager.findVariable(node.low.text, node.scope, m_formula);
    // A variable keeps one type for its name and scope. If nobody uses it, a declaration with
    // another type may take over the name; otherwise the formula is at fault.
    if (variable && variable->getType() != node.type) {
        if (variable->isInUse())
            return reportError(codes::variableHasOtherType, &node);
        variable->setName({}); // lookups no longer find it; its last hold destroys it
        variable = nullptr;
    }
    if (!variable)
        variable = manager.addVariable(node.low.text, node.type, node.scope, m_formula);
    // One hold goes with one entry in the result, however often the formula names the variable.
    // Whoever gives up the result has to release by the same count.
    if (std::ranges::find(m_result.variables, variable) == m_result.variables.end()) {
        hold(variable);
        m_result.variables.push_back(variable);
    }
    return true;
}

void FLFormulaChecker::addField(FLField& field)
{
    if (std::ranges::find(m_result.fields, &field, &FLFieldUse::get) == m_result.fields.end())
        m_result.fields.emplace_back(&field);
}

static bool isMemo(const FLField& field) { return isMemoType(field.getValueType()); }

bool FLFormulaChecker::addFieldReference(const FLNode& at)
{
    FLField& field = *at.field;
    // The use is recorded before any test, so the list of fields also has those that are refused
    // below.
    addField(field);
    const FLFieldTime time = field.getEvaluationTime();
    if (mustBeConstant() && time != FLFieldTime::constant)
        return reportError(codes::constantRequired, &at);
    if (time == FLFieldTime::recurring) {
        depend(FLDependency::recurring);
        if (m_time == FLEvaluationTime::beforeReadingRecords)
            return reportError(codes::fieldEvaluatedLater, &at);
    }
    if (isMemo(field))
        depend(FLDependency::memoFields);
    // From here on an alert formula needs m_formula, which isAlertConstant dereferences.
    if (isAlertFormula() && !isAlertConstant(field, at))
        return false;

    switch (field.getFieldKind()) {
    case FLFieldKind::database:
    case FLFieldKind::sqlExpression:
        return true;
    case FLFieldKind::formula:
    case FLFieldKind::customFunction:
        // Fields of these two kinds must have a formula, as the pointer is used untested.
        return addDependenciesOf(*field.getFormula(), at);
    case FLFieldKind::specialVariable:
        // Values known at print time get their own message in a group selection. The content
        // locale is let through to the general test, where m_time still decides.
        if (getKind() == FLFormulaKind::groupSelection && time == FLFieldTime::printTime
            && field.getSpecialVariableKind() != FLSpecialField::contentLocale)
            return reportError(codes::notInGroupSelection, &at);
        return addSpecialVariable(field) || reportError(codes::functionEvaluatedLater, &at);
    case FLFieldKind::summary:
        if (!require(FLDependency::summaries))
            return reportError(codes::functionEvaluatedLater, &at);
        return addSummarizedField(field, at);
    case FLFieldKind::runningTotal:
        return addRunningTotal(field, at);
    case FLFieldKind::groupName:
        // A group formed by this very formula takes its name from the formula's value, so using
        // that name would close a circle.
        if (m_formula && field.getConditionField() == &m_formula->asField())
            return reportError(codes::formulaRefersToItself, &at);
        return requirePrintTime(at);
    case FLFieldKind::parameter:
        depend(FLDependency::parameters);
        return true;
    }
    return true;
}

bool FLFormulaChecker::isAlertConstant(FLField& field, const FLNode& at)
{
    const bool isRecurring = field.getEvaluationTime() == FLFieldTime::recurring;
    // The first question is about this formula alone, the second about its place in the list; in
    // both, the message depends on whether the field changes from record to record.
    if (!m_interface.isEvaluatedWithin(field, *m_formula))
        return reportError(isRecurring ? codes::fieldNotConstantForAlert : codes::previousFieldNotConstant, &at);
    if (!m_interface.isEvaluatedWithinList(field, *m_formula)) {
        const KTCode code = isRecurring ? codes::otherFormulaLevelNotConstant : codes::otherFormulaFieldNotConstant;
        return reportError(code, &at);
    }
    return true;
}

bool FLFormulaChecker::addSpecialVariable(FLField& field)
{
    const FLFieldTime time = field.getEvaluationTime();
    if (time == FLFieldTime::recurring) {
        depend(FLDependency::recurring);
        if (m_time == FLEvaluationTime::beforeReadingRecords)
            return false;
    }
    const FLSpecialField* row = FLSpecialField::find(field.getSpecialVariableKind());
    // A kind without a row in the table needs no page count, so a null row isn't an error.
    if (row && row->needsPageCount && !require(FLDependency::totalPageCount))
        return false;
    // When print time is refused, the page values are not recorded, because the second call is
    // then skipped.
    return time != FLFieldTime::printTime || (require(FLDependency::printTime) && require(FLDependency::pageValues));
}

bool FLFormulaChecker::addRunningTotal(FLField& field, const FLNode& at)
{
    if (getKind() == FLFormulaKind::groupSelection)
        return reportError(codes::fieldEvaluatedLater, &at);
    // The running total may reach this formula through other fields, so it is asked for all it
    // depends on. That needs m_formula to be set.
    if (field.dependsOn(m_formula->asField()))
        return reportError(codes::runningTotalUsesFormula, &at);
    // A missing field is an error for a running total, whereas addSummarizedField accepts it for a
    // summary and adds nothing.
    if (!field.getSummarizedField())
        return reportError(codes::summaryFieldNotCreated, &at);
    if (!require(FLDependency::runningTotals))
        return reportError(codes::fieldEvaluatedLater, &at);
    return addSummarizedField(field, at);
}

bool FLFormulaChecker::addSummarizedField(FLField& summary, const FLNode& at)
{
    FLField* field = summary.getSummarizedField();
    if (!field)
        return true;
    // The summary inherits what its field depends on, as the field itself isn't added to the list
    // of fields.
    if (field->getEvaluationTime() == FLFieldTime::recurring)
        depend(FLDependency::recurring);
    if (isMemo(*field))
        depend(FLDependency::memoFields);
    FLFormula* formula = field->getFormula();
    return !formula || addDependenciesOf(*formula, at);
}

// The formula is known only when all is known that the other one refers to.
bool FLFormulaChecker::addDependenciesOf(FLFormula& other, const FLNode& at)
{
    const FLCompiledFormula* compiled = other.getKnown();
    if (!compiled)
        return true;

    // What the other formula doesn't depend on costs nothing. What it does depend on is recorded
    // for this formula as well, so dependencies pass along a chain of formulas.
    auto allows = [&](FLDependency dependency) { return !compiled->has(dependency) || require(dependency); };
    if (compiled->has(FLDependency::memoFields))
        depend(FLDependency::memoFields);
    if (compiled->has(FLDependency::recurring))
        depend(FLDependency::recurring);
    bool isTooLate = compiled->has(FLDependency::recurring) && m_time == FLEvaluationTime::beforeReadingRecords;
    // These kinds decide about records or run while they are read, so a formula known at print
    // time is too late for them, whatever it depends on.
    const bool needsReading = getKind() == FLFormulaKind::groupSelection || getKind() == FLFormulaKind::whileReading;
    if (needsReading && compiled->getEvaluationTime() == FLFieldTime::printTime)
        isTooLate = true;

    // The chain stops at the first refusal, and what follows isn't recorded. Alerts are asked
    // about for formula fields and alert formulas; other kinds neither record nor refuse them.
    const bool isAllowed = !isTooLate && allows(FLDependency::summaries) && allows(FLDependency::printTime)
        && allows(FLDependency::runningTotals) && allows(FLDependency::totalPageCount)
        && ((getKind() != FLFormulaKind::formulaField && !isAlertFormula()) || allows(FLDependency::alerts))
        && allows(FLDependency::pageValues);
    return isAllowed || reportError(codes::formulaEvaluatedLater, &at);
}
