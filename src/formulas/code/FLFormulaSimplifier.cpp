#include "formulas/code/FLFormulaSimplifier.h"

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLTypes.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/code/FLTreeVisitor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"

// --- Finding what is constant

// Lists the largest constant parts of a tree in the order of the text. A list counts as a part, too, of one value for
// each item.
class FLFormulaSimplifier::ConstantFinder final : public FLTreeVisitor {
public:
    explicit ConstantFinder(const FLFormulaSimplifier& simplifier)
        : m_simplifier(simplifier)
    {
        m_firstParts.reserve(usualHeight);
    }

    std::vector<FLNodePtr*> parts;

private:
    void enter(FLNode&) override { m_firstParts.push_back(parts.size()); }

    bool leave(FLNodePtr& slot) override
    {
        const bool isSecondConstant = takeAnswer(slot->second);
        const bool isFirstConstant = takeAnswer(slot->first);
        const bool isConstant = isConstantNode(*slot, isFirstConstant, isSecondConstant);
        if (isConstant && slot->kind != FLNodeKind::thenElse) { // which has no value of its own
            parts.resize(m_firstParts.back());
            parts.push_back(&slot);
        }
        m_firstParts.pop_back();
        m_answers.push_back(isConstant);
        return true;
    }

    bool takeAnswer(const FLNodePtr& child)
    {
        if (!child)
            return true;
        const bool isConstant = m_answers.back();
        m_answers.pop_back();
        return isConstant;
    }

    bool isConstantNode(const FLNode& node, bool isFirstConstant, bool isSecondConstant) const
    {
        using enum FLNodeKind;
        switch (node.kind) {
        case fieldReference:
            return node.field && m_simplifier.isConstantField(*node.field);
        case functionCall:
            return isSecondConstant && m_simplifier.isConstantFunction(*node.first);
        case previousCall:
        case nextCall:
        case previousIsNullCall:
        case isNullCall:
        case nextIsNullCall:
            return isSecondConstant;
        case sequence:
        case listCell:
        case ifStatement:
        case thenElse:
        case arrayLiteral:
        case subscript:
        case unaryPlus:
        case negate:
            return isFirstConstant && isSecondConstant;
        default:
            if (isLiteral(node))
                return true;
            const bool isOperator = (node.kind >= percent && node.kind <= greater) || node.kind == equal
                || (node.kind >= andOperator && node.kind <= imp) || node.kind == like || node.kind == startsWith
                || (node.kind >= toRange && node.kind <= toDateTimeRangeArray);
            return isOperator && isFirstConstant && isSecondConstant;
        }
    }

    const FLFormulaSimplifier& m_simplifier;
    std::vector<std::size_t> m_firstParts; // of the open nodes
    std::vector<bool> m_answers; // of closed nodes whose parents are open
};

bool FLFormulaSimplifier::isConstantFunction(const FLNode& name) const
{
    if (name.function == FLFunctionId::UserFunction) {
        const FLUserFunctionManager& functions = m_interface.getUserFunctions();
        const FLUserFunctionInfo* info = functions.getFunctionInfo(name.userFunction);
        // One that keeps state, such as a counter, gives something else with each call.
        return isRunConstantUserFunction(name, functions) && !info->keepsState && !info->isPrintTime;
    }
    if (name.function == FLFunctionId::CustomFunction) { // it may call a function that keeps state
        const FLFormula* function = name.field ? name.field->getFormula() : nullptr;
        const FLCompiledFormula* compiled = function ? function->getCompiled() : nullptr;
        return m_options.foldsRunConstants && compiled && !compiled->usesNonLocalVariables;
    }
    return name.constancy >= (m_options.foldsRunConstants ? FLConstancy::run : FLConstancy::always);
}

bool FLFormulaSimplifier::isConstantField(FLField& field) const
{
    if (!m_triesParts)
        return false;
    const bool isCompiledForEachRun = m_formula->isCompiledForEachRun();
    if (field.getFieldKind() == FLFieldKind::parameter) {
        FLFieldValues values;
        return !m_options.keepsParameters && m_interface.hasContextUnlessDocumentFlag(isCompiledForEachRun)
            && m_interface.getFieldValues(FLRecord::current, field, values).succeeded() && !values.values.empty();
    }
    return field.getEvaluationTime() == FLFieldTime::constant && m_interface.hasContextAndFlag(isCompiledForEachRun);
}

// --- Values in place of trees

// Forgets the errors that were recorded since then.
static void dropErrorsSince(const KTErrorChain& then)
{
    for (auto newest = GetKTErrorChain().getNewest(); newest && newest != then.getNewest();
         newest = GetKTErrorChain().getNewest())
        KTRIgnoreError();
}

KTCode FLFormulaSimplifier::foldConstants(FLNodePtr& root)
{
    ConstantFinder finder(*this);
    finder.visit(root);
    for (FLNodePtr* part : finder.parts) {
        if (!isLiteralList(**part) && !isConstantArray(**part))
            TRY(evaluateConstant(*part));
    }
    return success;
}

// A part whose value can't be had, as it divides by zero, is left to the run of the formula, which may never come to
// it. The parts of it are tried once.
KTCode FLFormulaSimplifier::evaluateConstant(FLNodePtr& slot)
{
    const KTErrorChain errorsBefore = GetKTErrorChain();
    std::vector<FLFormulaValue> values;
    if (run(*slot, listLength(slot.get()), values).succeeded())
        return makeLiterals(slot, values);
    dropErrorsSince(errorsBefore);
    if (!m_triesParts)
        return success;
    const KTValueScope parts(m_triesParts, false);
    TRY(foldConstants(slot->first));
    return foldConstants(slot->second);
}

KTCode FLFormulaSimplifier::run(FLNode& tree, std::uint32_t resultCount, std::vector<FLFormulaValue>& results)
{
    FLCode code;
    TRY(m_encoder.encode(*m_formula, &tree, code));
    return m_interface.getEvaluator().run(
        *m_formula, code, m_interface.isDefinitionFlagClear(), static_cast<std::uint16_t>(resultCount), results);
}

// In characters: what one formula gets for the values in it, and what each of them takes besides its text. Values that
// a formula spells out itself always fit.
static constexpr std::size_t maxRoom = 1 << 22;
static constexpr std::size_t roomForNode = 32;

// Whether the value may replace the expression that computes it. Code can't hold texts with a zero in them. Nor
// should a short formula grow without bounds, as many a ReplicateString ("x", 65000) would make it.
bool FLFormulaSimplifier::takeRoomFor(const FLFormulaValue& value)
{
    if (value.kind == FLValueKind::range || value.kind == FLValueKind::array)
        return std::ranges::all_of(value.elements(), [this](const auto& element) { return takeRoomFor(element); });
    const std::u16string_view text = value.kind == FLValueKind::string ? value.text.view() : std::u16string_view();
    const std::size_t size = roomForNode + text.size();
    if (size > m_room || text.find(u'\0') != text.npos)
        return false;
    m_room -= size;
    return true;
}

namespace {

struct LiteralKind {
    FLNodeKind single = FLNodeKind::none;
    FLNodeKind range = FLNodeKind::none;
    FLType type = FLType::none;
};

constexpr LiteralKind literalKinds[] = {
    {}, // by the kind of the value
    {FLNodeKind::numberLiteral, FLNodeKind::numberRangeLiteral, FLType::number},
    {FLNodeKind::currencyLiteral, FLNodeKind::currencyRangeLiteral, FLType::currency},
    {FLNodeKind::integerLiteral, FLNodeKind::integerRangeLiteral, FLType::number},
    {FLNodeKind::booleanLiteral, FLNodeKind::none, FLType::boolean},
    {FLNodeKind::dateLiteral, FLNodeKind::dateRangeLiteral, FLType::date},
    {FLNodeKind::timeLiteral, FLNodeKind::timeRangeLiteral, FLType::time},
    {FLNodeKind::dateTimeLiteral, FLNodeKind::dateTimeRangeLiteral, FLType::dateTime},
    {FLNodeKind::stringLiteral, FLNodeKind::stringRangeLiteral, FLType::string},
    {}, // ranges have the kind of their ends
    {FLNodeKind::arrayLiteral},
};

} // namespace

static FLNode::End endOf(FLFormulaValue& value)
{
    FLNode::End end;
    switch (value.kind) {
    case FLValueKind::number:
    case FLValueKind::currency:
        end.number = value.number;
        break;
    case FLValueKind::integer:
        end.integer = value.integer;
        break;
    case FLValueKind::date:
        end.date = value.date;
        break;
    case FLValueKind::time:
        end.time = value.time;
        break;
    case FLValueKind::dateTime:
        end.date = value.date;
        end.time = value.time;
        break;
    case FLValueKind::string:
        end.text = std::move(value.text);
        break;
    default:
        break;
    }
    return end;
}

// The literal takes the place of the node in the text. None for values that no formula can write.
static FLNodePtr newLiteral(FLFormulaValue& value, const FLNode& replaced)
{
    const bool isRange = value.kind == FLValueKind::range;
    const LiteralKind& kind = literalKinds[static_cast<std::size_t>(isRange ? value.parts->elementKind : value.kind)];
    auto literal = std::make_unique<FLNode>(isRange ? kind.range : kind.single, replaced.textStart, replaced.textEnd);
    if (isRange) {
        literal->type = rangeTypeOf(kind.type);
        literal->flags = value.parts->flags;
        literal->low = endOf(value.low());
        literal->high = endOf(value.high());
    } else if (value.kind == FLValueKind::array) {
        literal->type = replaced.type;
        std::vector<FLNodePtr> elements;
        for (FLFormulaValue& element : value.elements())
            elements.push_back(newLiteral(element, replaced));
        if (!std::ranges::all_of(elements, [](const FLNodePtr& element) { return element != nullptr; }))
            return nullptr;
        literal->first = makeList(FLNodeKind::listCell, std::move(elements));
        std::ignore = updateHeight(*literal); // never more than 2
    } else {
        literal->type = kind.type;
        literal->boolean = value.kind == FLValueKind::boolean && value.boolean;
        literal->low = endOf(value);
        if (kind.type == FLType::string)
            literal->size = static_cast<std::uint32_t>(literal->low.text.view().size() + 1) * sizeof(char16_t);
    }
    return literal->kind == FLNodeKind::none ? nullptr : std::move(literal);
}

KTCode FLFormulaSimplifier::makeLiterals(FLNodePtr& items, std::vector<FLFormulaValue>& values)
{
    std::vector<FLNodePtr*> slots = listSlots(items);
    if (values.size() != slots.size()) // no value: a field is null
        return success;
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (!takeRoomFor(values[i]))
            continue;
        FLNodePtr literal = newLiteral(values[i], **slots[i]);
        if (!literal)
            return recordFormulaError(codes::notSupported, m_formula, (*slots[i])->textStart, (*slots[i])->textEnd);
        *slots[i] = std::move(literal);
    }
    return success;
}

// --- Conditions that are known

static bool isBoolean(const FLNodePtr& node, bool value)
{
    return node && node->kind == FLNodeKind::booleanLiteral && node->boolean == value;
}

// One of its children takes the place of the node.
static void replaceByChild(FLNodePtr& slot, FLNodePtr FLNode::*child)
{
    FLNodePtr kept = std::move((*slot).*child);
    slot = std::move(kept);
}

static bool neverRuns(const FLNode& loop)
{
    FLNode* items[3];
    if (!unpackList(loop.first.get(), items) || !items[0])
        return false;
    const FLNode* values[] = {items[0]->second.get(), items[1], items[2]};
    if (!std::ranges::all_of(values, [](auto* node) { return node && node->kind == FLNodeKind::numberLiteral; }))
        return false;
    auto [start, end, step] = values;
    const FLCompareOp beyond = step->low.number >= 0 ? FLCompareOp::greater : FLCompareOp::less;
    return compareNumbers(start->low.number, beyond, end->low.number);
}

class FLFormulaSimplifier::BooleanFolder final : public FLTreeVisitor {
public:
    explicit BooleanFolder(FLFormulaSimplifier& simplifier)
        : m_simplifier(simplifier)
    {
    }

private:
    bool leave(FLNodePtr& slot) override
    {
        FLNodePtr& first = slot->first;
        FLNodePtr& second = slot->second;
        switch (slot->kind) {
        case FLNodeKind::andOperator:
            if (isBoolean(first, false) || isBoolean(second, true))
                replaceByChild(slot, &FLNode::first);
            else if (isBoolean(first, true))
                replaceByChild(slot, &FLNode::second);
            break;
        case FLNodeKind::orOperator:
            if (isBoolean(first, true) || isBoolean(second, false))
                replaceByChild(slot, &FLNode::first);
            else if (isBoolean(first, false))
                replaceByChild(slot, &FLNode::second);
            break;
        case FLNodeKind::xorOperator:
        case FLNodeKind::eqv: {
            const bool neutral = slot->kind == FLNodeKind::eqv;
            if (isBoolean(first, neutral))
                replaceByChild(slot, &FLNode::second);
            else if (isBoolean(second, neutral))
                replaceByChild(slot, &FLNode::first);
            break;
        }
        case FLNodeKind::imp:
            if (isBoolean(first, true)) {
                replaceByChild(slot, &FLNode::second);
            } else if (isBoolean(first, false)) {
                first->boolean = true;
                replaceByChild(slot, &FLNode::first);
            }
            break;
        case FLNodeKind::ifStatement:
            if (isBoolean(first, true) || isBoolean(first, false)) {
                const bool condition = first->boolean;
                replaceByChild(slot, &FLNode::second);
                replaceByChild(slot, condition ? &FLNode::first : &FLNode::second);
            } else {
                m_simplifier.foldSelect(slot);
            }
            break;
        case FLNodeKind::forLoop:
            if (neverRuns(*slot))
                slot = newBooleanLiteral(true, slot->textStart, slot->textEnd);
            break;
        case FLNodeKind::whileDo:
        case FLNodeKind::whileWend:
            if (isBoolean(first, false)) {
                first->boolean = true;
                replaceByChild(slot, &FLNode::first);
            }
            break;
        default:
            break;
        }
        return true;
    }

    FLFormulaSimplifier& m_simplifier;
};

// --- Select
//
// The parser makes an if of each case: the first condition is (hidden variable := value) in [what the case names], the
// others are (hidden variable) in [...]. The checker may have put conversions above the variable.

static bool isHiddenVariable(const FLNodePtr& node)
{
    return node && node->kind == FLNodeKind::variable && node->low.text.startsWith(u"__selectExprVar", KTCase::ignore);
}

// The place in the condition of an if where the hidden variable is assigned or read.
static FLNodePtr* findSelected(const FLNodePtr& ifNode, FLNodeKind kind)
{
    if (!ifNode || ifNode->kind != FLNodeKind::ifStatement || ifNode->first->kind != FLNodeKind::in)
        return nullptr;
    FLNodePtr* slot = &ifNode->first->first;
    while ((*slot)->kind == FLNodeKind::currencyOf || (*slot)->kind >= FLNodeKind::toRange)
        slot = &(*slot)->first;
    return (*slot)->kind == kind && isHiddenVariable((*slot)->first) ? slot : nullptr;
}

// As long as the value is known and the case names known values, the case is either taken or left out.
void FLFormulaSimplifier::foldSelect(FLNodePtr& slot)
{
    while (FLNodePtr* selected = findSelected(slot, FLNodeKind::assign)) {
        FLNode& condition = *slot->first;
        if (!isConstantArray(*(*selected)->second) || !isConstantArray(*condition.second))
            return;
        FLNodePtr assignment = std::move(*selected);
        *selected = std::move(assignment->second);
        const KTErrorChain errorsBefore = GetKTErrorChain();
        std::vector<FLFormulaValue> results;
        const KTCode error = run(condition, 1, results);
        assignment->second = std::move(*selected);
        if (error.failed() || results.size() != 1) {
            dropErrorsSince(errorsBefore);
            *selected = std::move(assignment);
            return;
        }
        replaceByChild(slot, &FLNode::second);
        if (results.front().boolean)
            return replaceByChild(slot, &FLNode::first);
        replaceByChild(slot, &FLNode::second);
        if (FLNodePtr* reader = findSelected(slot, FLNodeKind::variableValue))
            *reader = std::move(assignment);
    }
}

// --- All of it

// In the Basic syntax a formula assigns its result to a variable, whose value is read at its end.
static void removeResultVariable(FLNodePtr& root)
{
    if (root->kind != FLNodeKind::sequence)
        return;
    const FLNodePtr& assignment = root->first;
    const FLNodePtr& result = root->second;
    if (!assignment || assignment->kind != FLNodeKind::assign || !result || result->kind != FLNodeKind::variableValue)
        return;
    const FLNode& variable = *assignment->first;
    if (variable.kind != FLNodeKind::variable || variable.scope != FLScope::local
        || !variable.low.text.equalsNoCase(result->first->low.text))
        return;
    replaceByChild(root, &FLNode::first);
    replaceByChild(root, &FLNode::second);
}

KTCode FLFormulaSimplifier::simplify(FLFormula& formula, const FLSimplifierOptions& options, FLNodePtr& root)
{
    m_formula = &formula;
    m_options = options;
    m_triesParts = true;
    m_room = maxRoom;
    if (!root)
        return success;
    TRY(foldConstants(root));
    removeResultVariable(root);
    BooleanFolder(*this).visit(root);
    return success;
}
