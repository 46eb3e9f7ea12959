#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLNode.h"

#include <unordered_set>

enum class FLFunctionMatch : std::int32_t;
struct FLFunctionSignature;
struct FLRequirement;

// Turns the text of one formula into code. It lives for one compile: parses the text, gives every node of the tree its
// type and puts conversions where they are needed, finds out what the formula depends on, folds and encodes the tree,
// and hands everything to the formula at the end. The first error ends the compile.
//
// Checks return false after an error, so that they can be joined by &&. They receive the pointer that owns a node (its
// "slot"), because they may replace the node.
class FLFormulaChecker {
public:
    // These implement FLFormulaCompiler.
    static KTCode compile(FLFormulaInterface&, FLFormula&);
    static KTCode createSummary(FLFormulaInterface&, FLFormula&, FLNodePtr& root);
    static KTResult<FLFieldUse> findField(FLFormulaInterface&, std::u16string_view text);

    // Returns the typed tree before anything is folded, or null for a formula without statements.
    static KTResult<FLNodePtr> checkedTree(FLFormulaInterface&, FLFormula&);

    // Returns the overloads of a function. Constants have none.
    static std::span<const FLFunctionSignature> getSignatures(FLFunctionId);

    ~FLFormulaChecker();
    FLFormulaChecker(const FLFormulaChecker&) = delete;
    FLFormulaChecker& operator=(const FLFormulaChecker&) = delete;

private:
    // The results of the formulas compiled so far. A formula that still waits for others has nullopt.
    using Results = std::unordered_map<const FLFormula*, std::optional<KTCode>>;

    FLFormulaChecker(FLFormulaInterface&, FLFormula*, Results&);

    // --- The stages from text to code (FLFormulaChecker.cpp)
    bool parse();
    void findReferencedFormulas(const FLNode* tree);
    void compileReferences();
    bool checkResult(); // of the whole formula
    bool translate();
    bool describeCustomFunction();
    bool finish();
    void hold(FLFormulaVariable*);

    // --- Shared helpers

    // Records the error at the node's text, unless the compile has one already. Always returns false.
    bool reportError(KTCode, const FLNode* at, const KTString& argument = {}, KTCode cause = {});
    bool reportErrorAt(
        KTCode, std::uint32_t textStart, std::uint32_t textEnd, const KTString& argument = {}, KTCode cause = {});
    bool pass(KTCode); // for operations that record their errors themselves
    void depend(FLDependency dependency) { m_result.add(dependency); }
    FLFormulaKind getKind() const { return m_formula ? m_formula->getFormulaKind() : FLFormulaKind::formulaField; }
    bool isCustomFunction() const { return getKind() == FLFormulaKind::customFunction; }
    bool isAlertFormula() const;
    bool mustBeConstant() const; // of formulas that are evaluated before there are records

    // --- Types of expressions (FLFormulaCheckerTypes.cpp)

    static constexpr std::size_t maxItems = 1000; // of an array

    // Checks the whole formula.
    bool checkTree();
    // Checks the tree in the slot and gives it its type.
    bool checkExpression(FLNodePtr& slot);
    bool checkNode(FLNodePtr& slot); // whose children are checked
    // An operand that is a variable, or a sequence that ends with one, reads the variable's value.
    void readVariable(FLNodePtr& slot);

    bool require(const FLNode&, const FLRequirement&);
    bool requireType(const FLNode&, FLType);
    bool requireValue(FLNodePtr& slot, const FLRequirement&); // read first

    // Conversions where they are needed. They report what can't be converted.
    enum class DayTime : bool { start, end };
    bool toCurrency(FLNodePtr& slot);
    bool toDateTime(FLNodePtr& slot, DayTime = DayTime::start);
    bool toRange(FLNodePtr& slot);
    bool toArray(FLNodePtr& slot);
    // The dates in a literal array of date-times become ranges of the whole day.
    bool toWholeDays(FLNodePtr& array);
    // Converts both operands to currency if one is a currency amount.
    bool matchCurrency(FLNodePtr& left, FLNodePtr& right);
    // Like matchCurrency; in addition both become date-times when one is.
    bool promote(FLNodePtr& left, FLNodePtr& right, DayTime ofLeft = DayTime::start, DayTime ofRight = DayTime::start);
    // Converts the value to the declared type, or reports what is needed.
    bool coerce(FLNodePtr& slot, FLType);
    // Converts all to the one type that can hold each of them.
    bool coerceToCommonType(std::span<FLNodePtr* const> values, FLType& common);

    // Operators (FLFormulaCheckerOperators.cpp). Their operands are read.
    bool checkOperator(FLNodePtr& slot);
    bool checkNot(FLNodePtr& slot);
    bool checkSign(FLNodePtr& slot);
    bool checkCurrencyOf(FLNodePtr& slot);
    bool checkBoth(FLNode&, const FLRequirement&, FLType result);
    bool checkArithmetic(FLNode&, const FLRequirement& left);
    bool checkAdd(FLNode&);
    bool checkSubtract(FLNode&);
    bool makeComparison(FLNode&, FLType operands, FLType result); // or a range, whose ends are compared
    bool checkPattern(FLNode&);
    bool checkLess(FLNode&);
    bool checkEqual(FLNode&);
    bool checkIn(FLNode&);
    bool checkRange(FLNode&);

    // Variables and statements (FLFormulaCheckerStatements.cpp)
    bool checkVariable(FLNode& variable);
    void giveType(FLNode& variable, const FLNode& value); // unless it has one
    bool checkAssign(FLNode&);
    bool checkAssignElement(FLNode&);
    bool checkReDim(FLNode&);
    bool checkSubscript(FLNode&);
    bool checkArray(FLNode&);
    bool checkBranches(FLNode& thenElse);
    bool checkForStart(FLNode&);
    bool checkFor(FLNode&);

    // --- Calls of built-in functions (FLFormulaCheckerFunctions.cpp)

    // Checks the call by its row in the table of functions.
    bool checkFunctionCall(FLNodePtr& call);
    bool checkArguments(FLNodePtr& call, std::span<const FLFunctionSignature>);
    bool checkArgumentCount(const FLNode& call, std::size_t least, std::size_t most);
    // Fetches the arguments of the call, with null for missing ones, and reports a wrong count.
    bool fetchArguments(FLNodePtr& call, std::uint32_t least, std::span<FLNodePtr*> arguments);
    bool checkChoiceCall(FLNodePtr& call);
    bool checkMakeArrayCall(FLNodePtr& call);
    bool checkBoundCall(FLNodePtr& call);

    // --- Calls that ask the report (FLFormulaCheckerReport.cpp, FLFormulaCheckerSummaries.cpp). Their arguments are
    // checked and read; how many there are and of which kind is checked here.
    bool checkEvaluationTimeCall(FLNodePtr& call); // BeforeReadingRecords and its like
    bool checkRecordCall(FLNodePtr& call); // EvaluateAfter, Previous, IsNull and their like
    bool checkDefaultAttribute(FLNodePtr& call);
    bool checkCurrentFieldValue(FLNodePtr& call);
    bool checkGridRowColumnValue(FLNodePtr& call);
    bool checkSpecialVariableCall(FLNodePtr& call); // PageNumber, DataDate and their like
    bool checkAlertCall(FLNodePtr& call);
    bool checkUserFunctionCall(FLNodePtr& call);
    bool checkCustomFunctionCall(FLNodePtr& call);
    bool checkSummaryCall(FLNodePtr& call); // Sum and its like, also of arrays
    bool checkGroupNameCall(FLNodePtr& call);
    bool checkGroupingLevel(FLNodePtr& call);
    // For functions whose result is known only while records are printed. Reports an error at the node if the formula
    // is evaluated earlier.
    bool requirePrintTime(const FLNode& call);

    const FLNode* fetchOnlyArgument(FLNodePtr& call); // null: reported
    FLField* requireField(const FLNode& argument); // null: reported
    bool giveValueType(FLNode&, RDValueType);
    bool replaceByField(FLNodePtr& call, const KTResult<FLField*>&, KTCode fault);
    bool reportWrongUserFunction(const FLNode& call, FLFunctionMatch, std::uint16_t index);
    bool checkSummaryOfArray(FLNode& call, const FLNode& array);
    bool createSummary(FLNodePtr& call, FLSummaryRequest, std::span<FLNodePtr* const> group);
    bool createPercentage(FLNodePtr& call, FLSummaryRequest, std::span<FLNodePtr* const> groups);
    bool requireSummarizable(const FLNode& argument, FLField*& out);
    bool findGroup(const FLNode& call, const FLNode* condition, const FLNode* conditionName, RDAreaPair*& out);

    // --- Fields and evaluation times (FLFormulaCheckerFields.cpp)

    // Gives a field reference its type. A formula behind it has been compiled before.
    bool checkFieldReference(FLNode& reference);
    bool checkReferencedFormula(FLFormula&, const FLNode& at);
    bool refersToWaitingFormula(const FLFormula&); // this one, or one that waits for it

    // Collects what the checked tree depends on, and checks that all of it is known when the formula is evaluated.
    bool findDependencies();
    bool findDependencies(const FLNode&); // of the node alone
    bool addVariable(const FLNode&);
    bool addFieldReference(const FLNode&);
    void addField(FLField&);
    bool addSpecialVariable(FLField&);
    bool addRunningTotal(FLField&, const FLNode& at);
    bool addSummarizedField(FLField&, const FLNode& at);
    bool addDependenciesOf(FLFormula&, const FLNode& at);
    bool isAlertConstant(FLField&, const FLNode& at);
    // Records the dependency. Returns false if it is known only after the formula is evaluated.
    bool require(FLDependency);

    FLFormulaInterface& m_interface;
    FLFormula* m_formula; // null while a field is looked up by a text
    Results& m_results;
    KTCode m_error; // the first
    FLNodePtr m_root;
    std::vector<FLFormula*> m_referencedFormulas; // to be compiled before, the next one last
    std::unordered_set<const FLFormula*> m_visitedFormulas; // known not to refer to waiting ones
    std::vector<FLFormulaVariable*> m_heldVariables; // kept alive even while they are unused
    std::optional<std::pair<std::uint32_t, std::uint32_t>> m_recordTimeCall; // text of a call that can't be printed
    FLNameMap<FLType> m_variableTypes; // of those declared without one
    KTString m_resultVariable; // the variable that holds the result in the Basic syntax, else empty
    FLEvaluationTime m_time = FLEvaluationTime::notStated;
    FLCompiledFormula m_result; // what was found out so far; also the scopes of variables that are written
};
