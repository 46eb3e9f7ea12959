/*
 * Turns the compiled code of a selection formula into a tree of conditions on fields.
 * buildSelectionFromFormula passes the code, whole or split at its `and`s, to a
 * PFSelectionBuilder, whose stack holds terms where evaluation would hold values; formulas behind
 * the first are read by nested builders. makeNode then makes tree nodes of the resulting term. The
 * builders of one reading share a Walks, with their common budget and whether the result is still
 * exact. What can't be followed becomes an empty term, {}, called unknown here, and not an error.
 */
#include "print/selection/PFSelectionBuilder.h"

#include "print/parameters/DSDataSourceParameters.h"
#include "print/selection/PFSelectionTerm.h"
#include "print/selection/PFSimplifiedSelection.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

#include <ranges>

namespace {

using Term = PFSelectionTerm;
using Test = PFFieldValueCondition::Test;

// What the walks of a selection formula and of the formulas behind it share.
struct Walks {
    const PFSelectionOptions& options;
    KTCase letterCase;
    bool convertsNulls;
    // Cleared when a condition is weakened or a dropped statement might reject records, and not
    // set again during a reading. A doubt in a nested formula counts for the outermost one.
    bool isExact = true;
    // Formulas that use each other twice would double the work at every level.
    std::size_t instructionsLeft = 200000;
    // Each level of formulas within formulas is a nested call of walkCode, so this also bounds the
    // call stack.
    std::size_t depthLeft = 64;
};

// Walks code once from start to end, without following jumps, with terms on the stack in place of values.
class PFSelectionBuilder {
public:
    PFSelectionBuilder(const FLCode& code, Walks& walks)
        : m_code(code.instructions)
        , m_walks(walks)
    {
        m_stack.reserve(4); // enough for most formulas; moving terms takes long
    }

    Term walkCode(); // unknown when the code is too involved

private:
    bool step(const FLInstruction&);
    void compare(FLCompareOp);
    void joinBranches();
    Term pop();
    std::vector<Term> pop(std::size_t count); // in the order in which they were pushed
    void push(Term&& term) { m_stack.push_back(std::move(term)); }
    Term findField(const FLInstruction&);
    Term expandFormula(RDFormulaFieldDefinition&);
    Term getParameterValue(RDPromptingVarFieldDefinition&) const;

    const std::vector<FLInstruction>& m_code;
    std::size_t m_next = 0; // among them
    Walks& m_walks;
    std::vector<Term> m_stack;
    std::vector<std::size_t> m_joins; // where two branches meet again; the nearest is last
    bool m_hasFailed = false;
};

// Follows the code up to End and returns the one term left there. A spent budget, a refused
// instruction, a missing operand and leftover terms or joins all give the unknown term.
Term PFSelectionBuilder::walkCode()
{
    while (!m_hasFailed && m_next < m_code.size() && m_walks.instructionsLeft > 0) {
        --m_walks.instructionsLeft;
        // Joins come before the instruction at their target, which may be End. Two can share a
        // place when a second branch ends in a choice of its own; the inner one was added last and
        // goes first, so its result becomes the outer one's second branch.
        while (!m_joins.empty() && m_joins.back() == m_next)
            joinBranches();
        const FLInstruction& instruction = m_code[m_next++];
        if (instruction.opcode == FLOpcode::End)
            return m_stack.size() == 1 && m_joins.empty() && !m_hasFailed ? pop() : Term {};
        if (!step(instruction))
            break;
    }
    return {};
}

// Returns false for an instruction that can't be followed.
bool PFSelectionBuilder::step(const FLInstruction& instruction)
{
    using enum FLOpcode;
    const FLOpcodeRow& row = rowOf(instruction.opcode);
    switch (instruction.opcode) {
    case PushFieldValue:
        push(findField(instruction));
        return true;
    // A formula field kept by keepsFormulaFields gives an unknown term. One that was looked into
    // and is just a database field is tested as that field.
    case PushIsNull: {
        RDFieldDefinition* field = findField(instruction).getField();
        push(field && !isA<RDFormulaFieldDefinition>(*field) ? Term::ofCondition({*field, Test::isNull}) : Term {});
        return true;
    }
    case Pop:
        m_walks.isExact &= pop().isConstant(); // the statement may reject the record by reading a null value
        return true;
    case Not: {
        Term term = pop();
        term.negate();
        push(std::move(term));
        return true;
    }
    // With a count of 1, front and back are the same term, and the flags tell ofRange which end to
    // use.
    case MakeRange: {
        std::vector<Term> ends = pop(instruction.count);
        push(Term::ofRange(ends.front(), ends.back(), static_cast<std::uint8_t>(instruction.number)));
        return true;
    }
    case MakeArray:
    case ConcatArray:
        push(Term::ofList(pop(instruction.takes())));
        return true;
    case SubscriptString:
    case SubscriptStringRange: {
        std::vector<Term> operands = pop(2);
        push(Term::ofLeadingSubstring(operands[0], operands[1]));
        return true;
    }
    case DateToDateTimeStart:
        push(Term::ofDay(pop(), Term::Kind::startOfDay));
        return true;
    case ValueToRange:
        push(Term::ofDay(pop(), Term::Kind::wholeDay));
        return true;
    case DateRangeToDateTimeRange:
        if (Term term = pop(); term.kind == Term::Kind::wholeDay)
            push(std::move(term));
        else
            push({});
        return true;
    // The test stays on the stack until its branches join. Only Xor has no second branch: it jumps over a single Not.
    case JumpIfFalse:
        // m_next is already past the jump, so a target of m_next + 1 skips just one instruction.
        // Both operands of the Xor leave the stack for one unknown term, and the Not is stepped
        // over.
        if (m_next + 1 == instruction.number && m_code[m_next].opcode == Not) {
            ++m_next;
            pop(2);
            push({});
        }
        return true;
    // The walk goes on into the second branch instead of jumping. For `a and b` the stack at the
    // target thus holds a, b and false, which joinBranches takes as test, first and second.
    case Jump:
        m_joins.push_back(instruction.number);
        return true;
    // In an array, a value is looked for.
    case InNumberArray:
    case InCurrencyArray:
    case InBooleanArray:
    case InDateArray:
    case InTimeArray:
    case InDateTimeArray:
    case InStringArray:
        compare(FLCompareOp::in);
        return true;
    case NumberToCurrency:
    case NumberRangeToCurrencyRange:
    case NumberArrayToCurrencyArray:
    case NumberRangeArrayToCurrencyRangeArray:
        return true;
    default:
        break;
    }

    if (const auto* constant = std::get_if<FLFormulaValue>(&instruction.operand)) {
        push(Term::ofConstant(*constant));
    } else if (row.comparison && instruction.opcode != InString) {
        compare(*row.comparison);
    } else if (row.gives == 1) {
        // Other operators take their operands and leave one unknown term. The stack stays
        // balanced, so in `{T.x} > 5 and {T.a} + {T.b} = 3` the first condition is still found.
        pop(instruction.takes());
        push({});
    } else {
        return false; // a loop or a custom function
    }
    return true;
}

void PFSelectionBuilder::compare(FLCompareOp comparison)
{
    if (m_stack.size() < 2) {
        m_hasFailed = true;
        return;
    }
    Term& left = m_stack.end()[-2];
    left = Term::ofComparison(std::move(left), comparison, std::move(m_stack.back()), m_walks.letterCase);
    m_stack.pop_back();
}

void PFSelectionBuilder::joinBranches()
{
    m_joins.pop_back();
    std::vector<Term> parts = pop(3);
    push(Term::ofChoice(std::move(parts[0]), std::move(parts[1]), std::move(parts[2])));
}

Term PFSelectionBuilder::pop()
{
    if (m_stack.empty()) {
        m_hasFailed = true;
        return {};
    }
    Term top = std::move(m_stack.back());
    m_stack.pop_back();
    return top;
}

std::vector<Term> PFSelectionBuilder::pop(std::size_t count)
{
    std::vector<Term> terms(count);
    for (Term& term : std::views::reverse(terms))
        term = pop();
    return terms;
}

// --- Fields

Term PFSelectionBuilder::findField(const FLInstruction& instruction)
{
    auto& field = static_cast<RDFieldDefinition&>(*instruction.getObject<FLField>());
    if (isMemoType(field.getValueType()) || isBinaryType(field.getValueType()))
        return {};
    if (auto* parameter = castTo<RDPromptingVarFieldDefinition>(&field))
        return getParameterValue(*parameter);
    if (auto* formula = castTo<RDFormulaFieldDefinition>(&field))
        return m_walks.options.keepsFormulaFields ? Term::ofField(field) : expandFormula(*formula);
    const bool isColumn =
        (isA<RDDatabaseFieldDefinition>(field) || isA<RDSQLExpressionFieldDefinition>(field)) && field.isRecurring();
    return isColumn ? Term::ofField(field) : Term {};
}

Term PFSelectionBuilder::expandFormula(RDFormulaFieldDefinition& formula)
{
    if (formula.isPrintTime() || !formula.getCompiled() || m_walks.depthLeft == 0)
        return {};
    --m_walks.depthLeft;
    Term term = PFSelectionBuilder(formula.getCompiled()->code, m_walks).walkCode();
    ++m_walks.depthLeft;
    // Nodes are made with the null handling of the outermost formula. If only the inner formula
    // reads nulls as 0, its {T.x} = 0 holds for a null, which the node wouldn't show, so the term
    // is dropped. A constant doesn't depend on this.
    const bool treatsNullsAlike = (m_walks.options.convertsNulls || formula.convertsNulls()) == m_walks.convertsNulls;
    return treatsNullsAlike || term.isConstant() ? std::move(term) : Term {};
}

// Returns a value of the right shape for a parameter whose real value isn't known yet.
DSPromptingVarValue makeSampleValue(RDPromptingVarFieldDefinition& field)
{
    RDValueBytes bytes;
    if (KTResult<RDDefaultValue> first = field.getNthDefaultValue(0); !first.failed())
        bytes = first.take().value;
    if (bytes.empty()) {
        bytes.resize(sizeof(double)); // zero, false, midnight or the empty text
        if (field.getValueType() == RDValueType::date || field.getValueType() == RDValueType::dateTime)
            std::ranges::copy(toValueBytes(RDParameterLimits::firstDate), bytes.begin());
    }
    DSPromptingVarValue sample(&field);
    sample.setValue(bytes);
    return sample;
}

Term PFSelectionBuilder::getParameterValue(RDPromptingVarFieldDefinition& field) const
{
    const DSDataSourceParameters* parameters = m_walks.options.parameters;
    std::optional<DSPromptingVarValue> sample;
    // The sample is held by the optional declared above, so that `given` can point to it until the
    // function returns.
    const DSPromptingVarValue* given = parameters ? parameters->findPromptingVarValue(field.getParameterId())
                                                  : &sample.emplace(makeSampleValue(field));
    if (!given)
        return {};

    // Empty bytes give a value of kind none and so an unknown term, and one such entry makes a
    // whole list unknown.
    auto termOf = [&](auto bytes) { return Term::ofConstant(toFormulaValue(field.getValueType(), bytes)); };
    if (given->getNValues() == 1 && given->getNRanges() == 0 && !field.allowsMultipleValues()) // as nearly always
        return termOf(given->getValue(0));
    std::vector<Term> entries;
    for (std::size_t i = 0; i < given->getNValues(); ++i)
        entries.push_back(termOf(given->getValue(i)));
    for (std::size_t i = 0; i < given->getNRanges(); ++i) {
        auto [start, end, bounds] = given->getRange(i);
        entries.push_back(Term::ofRange(termOf(start), termOf(end), bounds));
    }
    // Stays a list even with one entry, and ofComparison has no order between a field and a list.
    if (field.allowsMultipleValues())
        return Term::ofList(std::move(entries));
    return entries.size() == 1 ? std::move(entries.front()) : Term {};
}

// --- From terms to nodes

// A text is never less than its beginning, so a lower bound of the beginning is one of the whole text.
std::optional<PFFieldValueCondition> widenToWholeText(const PFFieldValueCondition& condition, KTCase letterCase)
{
    if (!condition.isValueComparison() || condition.getRanges().size() != 1)
        return {};
    const auto& [low, high] = condition.getRanges()[0];
    // {T.s}[1 to 3] >= "abc" gives {T.s} >= "abc". A negated {T.s}[1 to 3] < "m" means at least
    // "m", so its upper end becomes the lower bound. A plain < "m" has no lower end and gives
    // nothing.
    std::optional<FieldValue> least = condition.isPositive() ? low : !low ? high : std::nullopt;
    if (!least)
        return {};
    // The end of a negated < "m" excludes "m", yet "m" itself passes, so the new bound must
    // include it. Where this lets one value too many through, makeNode has the reading marked
    // inexact anyway.
    least->isInclusive = true;
    return PFFieldValueCondition(condition.getField(), Test::inRanges, {{least, {}}}, letterCase);
}

PFSelectionNode makeLeaf(PFFieldValueCondition condition, Walks& walks)
{
    const PFFieldValueCondition::Fit fit = condition.fitToField();
    if (fit == PFFieldValueCondition::Fit::none)
        return {};
    walks.isExact &= fit == PFFieldValueCondition::Fit::exact;

    RDFieldDefinition& field = condition.getField();
    if (field.getValueType() == RDValueType::time || field.getValueType() == RDValueType::dateTime)
        condition.makeHalfOpen();
    if (!walks.convertsNulls)
        return PFSelectionNode::of(std::move(condition));

    // When nulls are read as default values, a null test no longer says what the column holds, and
    // in a comparison of two fields either could be null.
    if (condition.getTest() == Test::isNull || condition.hasFieldReference())
        return {};
    const FLFormulaValue inPlaceOfNull = defaultValueOf(formulaTypeOf(field.getValueType()));
    // With nulls read as 0, {T.x} > 5 rejects them and stays as it is. {T.x} < 5 accepts them and
    // becomes: {T.x} is null, or {T.x} < 5.
    if (!condition.mayAccept(inPlaceOfNull))
        return PFSelectionNode::of(std::move(condition));
    walks.isExact &= !inPlaceOfNull.isNullDate();
    return PFSelectionNode::join(PFSelectionNode::Kind::any,
        PFSelectionNode::of(PFFieldValueCondition(field, Test::isNull)), PFSelectionNode::of(std::move(condition)));
}

// Conditions are weakened only here, when no negation can follow any more.
PFSelectionNode makeNode(Term term, Walks& walks)
{
    term.makeCondition();
    if (std::optional<bool> constant = term.getBoolean())
        return PFSelectionNode::of(*constant);
    // Inexact whether or not a bound is found. Without one the condition is empty, and the term
    // ends as an empty node below.
    if (term.kind == Term::Kind::leadingSubstringCondition) {
        term.condition = widenToWholeText(*term.condition, walks.letterCase);
        walks.isExact = false;
    }
    if (term.condition)
        return makeLeaf(std::move(*term.condition), walks);
    if (term.children.empty())
        return {};
    PFSelectionNode node {term.kind == Term::Kind::all ? PFSelectionNode::Kind::all : PFSelectionNode::Kind::any};
    for (Term& child : term.children)
        node.children.push_back(makeNode(std::move(child), walks));
    return node;
}

// Jump targets count from the start of the code, so they are moved along: with first = 5, a jump
// to 9 becomes one to 4. A term thus has the same code wherever it stood, which the comparison by
// text in buildSelectionFromFormula needs.
FLCode copyPart(const FLCode& code, std::size_t first, std::size_t end)
{
    FLCode part;
    for (const FLInstruction& instruction : std::span(code.instructions).subspan(first, end - first)) {
        FLInstruction& copy = part.instructions.emplace_back(instruction);
        if (rowOf(copy.opcode).operands == FLOperands::target)
            copy.number -= static_cast<std::uint32_t>(first);
    }
    // walkCode gives a term only at End, so the part is closed here. Jumps to the part's end land
    // on this instruction.
    part.instructions.emplace_back();
    return part;
}

// Splits the code of "a and b", which is: a; JumpIfFalse L1; b; Jump L2; L1: PushBoolean false; L2.
std::vector<FLCode> splitAtAnd(const FLCode& code)
{
    const std::vector<FLInstruction>& steps = code.instructions;
    std::vector<FLCode> terms;
    std::vector<std::pair<std::size_t, std::size_t>> parts {{0, steps.size() - 1}};
    while (!parts.empty()) {
        const auto [first, end] = parts.back();
        parts.pop_back();
        auto jumps = [&](std::size_t place, FLOpcode opcode, std::size_t target) {
            return steps[place].opcode == opcode && steps[place].number == target;
        };
        // The smallest `a and b` takes five places: a, JumpIfFalse 4, b, Jump 5, false, with end =
        // 5. The search runs back from place 2, finds the JumpIfFalse at 1 and leaves the parts
        // [0, 1) and [2, 3).
        const auto* last = end - first > 4 ? std::get_if<FLFormulaValue>(&steps[end - 1].operand) : nullptr;
        std::size_t test = first;
        if (last && *last == FLFormulaValue::ofBoolean(false) && jumps(end - 2, FLOpcode::Jump, end)) {
            test = end - 3;
            while (test > first && !jumps(test, FLOpcode::JumpIfFalse, end - 1))
                --test;
        }
        if (test == first) {
            terms.push_back(copyPart(code, first, end));
        } else {
            // The right part goes in first, so the left one is taken next and the terms keep the
            // formula's order. Both may be split again.
            parts.emplace_back(test + 1, end - 2);
            parts.emplace_back(first, test);
        }
    }
    return terms;
}

// Whether the formula accepts a record whatever else was read, and each of its terms has a meaning of its own.
bool hasPlainTerms(const RDFormulaFieldDefinition& selection)
{
    auto varies = [](const RDFieldDefinition& field) {
        using enum FLDependency;
        const auto* formula = castTo<RDFormulaFieldDefinition>(&field);
        return formula
            && (formula->usesNonLocalVariables() || formula->has(randomNumbers) || formula->has(adjacentRecords)
                || formula->has(recordTimeUserFunctions));
    };
    // A variable could be set in one term and read in another, so a formula that declares
    // variables isn't split.
    return selection.getCompiled()->variables.empty() && !varies(selection) && !selection.isAnyBehind(varies);
}

} // namespace

void buildSelectionFromFormula(
    RDFormulaFieldDefinition& formula, const PFSelectionOptions& options, PFSelectionTree& tree)
{
    if (!formula.hasCode()) {
        if (!formula.isCompiled() && !formula.getText().isEmpty())
            tree.markInexact();
        return;
    }
    // Each call starts with new Walks and a new tree, so doubts and spent budget from the first
    // reading don't reach the second.
    auto readCode = [&](const FLCompiledFormula& compiled) {
        Walks walks {options, formula.getReport()->isCaseSensitive() ? KTCase::exact : KTCase::ignore,
            options.convertsNulls || formula.convertsNulls()};
        PFSelectionTree found;
        auto add = [&](const FLCode& code) {
            found.addNode(makeNode(PFSelectionBuilder(code, walks).walkCode(), walks));
        };
        if ((options.terms || options.knownTerms) && hasPlainTerms(formula)) {
            for (const FLCode& term : splitAtAnd(compiled.code)) {
                // The printed code identifies the term. It goes into `terms` before knownTerms is
                // asked, so a term left out of the tree is reported too.
                const std::u16string text(dump(term).view());
                if (options.terms)
                    options.terms->insert(text);
                if (!options.knownTerms || !options.knownTerms->contains(text))
                    add(term);
            }
        } else {
            add(compiled.code);
        }
        if (!walks.isExact)
            found.markInexact();
        return found;
    };
    PFSelectionTree found = readCode(*formula.getCompiled());
    // Values of parameters are found without compiling, which is what linked subreports need. Other constants aren't.
    if (!found.isExact() && options.constants) {
        PFSimplifiedSelection simplified(formula);
        // The second reading replaces the first entirely, even if it is inexact as well. Without
        // compiled code the first one stands.
        if (const FLCompiledFormula* compiled = simplified.compile(*options.constants))
            found = readCode(*compiled);
    }
    tree.add(std::move(found));
}
