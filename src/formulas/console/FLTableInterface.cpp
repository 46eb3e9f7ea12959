/*
 * Holds fields with fixed values and formulas in memory, so that formulas can be compiled and
 * evaluated with no report behind them. A field's values come as texts, which the formula parser
 * turns into trees and valueOfTree folds into values. Fields and formulas share one table of
 * names, where findFieldByName looks up what a formula refers to. While a formula runs, Records
 * hands out the stored bytes of a field, and evaluates a formula that is used as a field on
 * demand. run compiles, evaluates only if that succeeded, and turns the result or the error into
 * text.
 */
#include "formulas/console/FLTableInterface.h"

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLTypes.h"
#include "formulas/parser/FLParser.h"

FLTableInterface::~FLTableInterface()
{
    setEvaluationContext(nullptr); // while its variables are there
    // Formulas use each other.
    for (FLTableFormula& formula : m_formulas)
        formula.discardCompiledState();
}

// --- Fields

namespace {

// Returns the value of a literal or an array of literals, or nullopt for other trees.
std::optional<FLFormulaValue> valueOfTree(const FLNode& node, FLType type);

// One end may be null for an open range, but never both. The missing end borrows the value of the
// other, and the flags tell that it doesn't count: up to 5 becomes 5 to 5 with noLow. That tree is
// evaluated twice, since both values are moved into the result.
std::optional<FLFormulaValue> rangeOfTrees(const FLNode* low, const FLNode* high, std::uint8_t flags, FLType type)
{
    auto lowValue = valueOfTree(low ? *low : *high, type);
    auto highValue = valueOfTree(high ? *high : *low, type);
    if (!lowValue || !highValue)
        return {};
    return FLFormulaValue::ofRange(std::move(*lowValue), std::move(*highValue), flags);
}

std::optional<FLFormulaValue> arrayOfTree(const FLNode& node, FLType type)
{
    std::vector<FLFormulaValue> elements;
    for (std::uint32_t i = 0; i < listLength(node.first.get()); ++i) {
        // Elements are evaluated with the type of the whole array, as valueOfTree compares
        // literals with its base type only.
        auto element = valueOfTree(*listItem(node.first.get(), i), type);
        if (!element)
            return {};
        elements.push_back(std::move(*element));
    }
    return FLFormulaValue::ofArray(std::move(elements), kindOfType(elementTypeOf(type)), kindOfType(baseTypeOf(type)));
}

// Folds a tree from the leaves up. A nullopt from a child passes up through negations, ranges and
// arrays, so one misfit refuses the whole value.
std::optional<FLFormulaValue> valueOfTree(const FLNode& node, FLType type)
{
    constexpr std::uint8_t toHigh = rangeFlags::noLow, fromLow = rangeFlags::noHigh;
    const FLNode *first = node.first.get(), *second = node.second.get();
    const FLType base = baseTypeOf(type);
    switch (node.kind) {
    case FLNodeKind::numberLiteral:
        if (base != FLType::number && base != FLType::currency)
            return {};
        return FLFormulaValue::ofNumber(node.low.number, kindOfType(base));
    case FLNodeKind::negate: {
        auto value = valueOfTree(*first, type);
        if (value)
            value->number = -value->number;
        return value;
    }
    case FLNodeKind::currencyOf:
        return valueOfTree(*first, type);
    case FLNodeKind::booleanLiteral:
        return base == FLType::boolean ? std::optional(FLFormulaValue::ofBoolean(node.boolean)) : std::nullopt;
    case FLNodeKind::stringLiteral:
        return base == FLType::string ? std::optional(FLFormulaValue::ofString(node.low.text)) : std::nullopt;
    case FLNodeKind::dateTimeLiteral:
        // The node has room for a date and a time, and the wanted type picks the part: a date
        // field drops the time of the literal.
        if (base == FLType::date)
            return FLFormulaValue::ofDate(node.low.date);
        if (base == FLType::time)
            return FLFormulaValue::ofTime(node.low.time);
        return base == FLType::dateTime ? std::optional(FLFormulaValue::ofDateTime(node.low.date, node.low.time))
                                        : std::nullopt;
    case FLNodeKind::rangeTo:
        return rangeOfTrees(first, second, rangeFlags::bothIncluded, type);
    case FLNodeKind::rangeToExcludingLow:
        return rangeOfTrees(first, second, rangeFlags::highIncluded, type);
    case FLNodeKind::rangeToExcludingHigh:
        return rangeOfTrees(first, second, rangeFlags::lowIncluded, type);
    case FLNodeKind::rangeToExcludingBoth:
        return rangeOfTrees(first, second, 0, type);
    case FLNodeKind::upTo:
        return rangeOfTrees(nullptr, first, toHigh | rangeFlags::bothIncluded, type);
    case FLNodeKind::upToExcluding:
        // The flag of the high end is left out, which excludes the operand; noLow tells that the
        // low end, though marked as included, has no limit.
        return rangeOfTrees(nullptr, first, toHigh | rangeFlags::lowIncluded, type);
    case FLNodeKind::upFrom:
        return rangeOfTrees(first, nullptr, fromLow | rangeFlags::bothIncluded, type);
    case FLNodeKind::upFromExcluding:
        return rangeOfTrees(first, nullptr, fromLow | rangeFlags::highIncluded, type);
    case FLNodeKind::arrayLiteral:
        return isArrayType(type) ? arrayOfTree(node, type) : std::nullopt;
    default:
        return {};
    }
}

} // namespace

// The field is registered last, so a wrong type or value returns early and leaves the table as it
// was.
FLTableField* FLTableInterface::addField(std::string_view name, std::string_view type, std::string_view previous,
    std::string_view current, std::string_view next)
{
    const bool isMemo = type == "memo", isBlob = type == "blob";
    const FLType formulaType = isMemo || isBlob ? FLType::string : parseValueTypeName(KTString::fromUtf8(type));
    if (formulaType == FLType::none)
        return nullptr;

    auto field = std::make_unique<FLTableField>(KTString::fromUtf8(name), formulaType);
    if (isMemo)
        field->valueType = RDValueType::persistentMemo;
    if (isBlob)
        field->valueType = RDValueType::blob;
    if (name.starts_with('?')) {
        field->kind = FLFieldKind::parameter;
        field->time = FLFieldTime::constant;
    }
    FLRecord record = FLRecord::previous;
    for (const std::string_view literal : {previous, current, next}) {
        if (!literal.empty() && literal != "null") {
            // Parsing as a formula accepts the spelling of literals that formulas use. A text that
            // parses into something else, such as a sum, gets no value from valueOfTree and
            // refuses the field.
            auto tree = parseFormula(*this, FLTableFormula(KTString::fromUtf8(literal)));
            auto value = tree.succeeded() && *tree ? valueOfTree(**tree, formulaType) : std::nullopt;
            if (!value)
                return nullptr;
            field->setValue(record, value);
        }
        // Needs previous, current and next to be consecutive in FLRecord; the step after next
        // gives a number that isn't used.
        record = static_cast<FLRecord>(static_cast<int>(record) + 1);
    }
    // The pointer stays valid when m_fields grows, as only the owning pointers move. A later field
    // of the same name takes over the entry, while the earlier one lives on.
    m_names[makeNameKey(field->name)] = field.get();
    return m_fields.emplace_back(std::move(field)).get();
}

FLTableFormula& FLTableInterface::addFormula(
    std::string_view name, std::string_view text, FLSyntax syntax, FLFormulaKind kind)
{
    // A deque doesn't move its elements when it grows at the end, so this reference and the
    // pointer in m_names stay valid.
    FLTableFormula& formula = m_formulas.emplace_back(KTString::fromUtf8(text), syntax, kind, KTString::fromUtf8(name));
    // With Double as the name, a formula is found as @Double and a custom function as !Double.
    m_names[makeNameKey((formula.isCustomFunction() ? u"!" : u"@") + formula.name)] = &formula;
    return formula;
}

KTResult<FLField*> FLTableInterface::findFieldByName(std::u16string_view name)
{
    auto found = m_names.find(makeNameKey(name));
    // An unknown name gives a null field as the result, not an error code of its own.
    return found == m_names.end() ? nullptr : found->second;
}

// --- Values

// One record with its neighbours, and the variables of a run.
class FLTableInterface::Records final : public KTCounted<FLTableInterface::Records, FLRecordContext> {
public:
    explicit Records(FLTableInterface& table)
        : m_table(table)
        , m_variables(new FLFormulaVariableValueSet(FLFormulaVariableValueSet::Kind::any))
    {
    }

    FLFormulaVariableValueSet* getVariableValueSet() override { return m_variables.get(); }
    void* getCurrentValueHolder() override { return nullptr; }
    KTCode getFieldBytes(FLRecord record, FLField& field, const void*& bytes, KTRef<FLDataValue>&) override
    {
        if (!field.getFormula()) {
            bytes = static_cast<FLTableField&>(field).getBytes(record);
            return success;
        }
        auto& formula = static_cast<FLTableFormula&>(field);
        TRY(m_table.getEvaluator().evaluate(formula, m_table.caseSensitive));
        // The pointer leads into the result kept by the formula, so it holds only until that
        // changes. Null bytes stand for a null value.
        bytes = formula.getResult().isPresent ? formula.getResult().bytes.data() : nullptr;
        return success;
    }
    KTCode getFieldValues(FLRecord record, FLField& field, FLFieldValues& out) override
    {
        if (!field.getFormula())
            static_cast<FLTableField&>(field).listValues(record, out);
        return success;
    }
    bool isInRepeatedGroupHeader() override { return false; }
    bool isOnFirstRecord() override { return false; }
    bool isOnLastRecord() override { return false; }
    std::uint16_t getDrillDownGroupLevel() override { return 0; }
    std::int32_t getHierarchyLevel(std::int32_t) override { return -1; }
    std::int32_t countHierarchicalChildren(std::int32_t) override { return -1; }

private:
    FLTableInterface& m_table;
    KTRef<FLFormulaVariableValueSet> m_variables;
};

FLTableInterface::FLTableInterface()
{
    std::ignore = initialize(false);
    // Records refers back to this table, so the destructor takes it away before the members go.
    setEvaluationContext(new Records(*this));
}

// --- Running formulas

KTCode FLTableInterface::compile(FLTableFormula& formula)
{
    // Kinds differ in what settles the result type: the formula itself, the value type it already
    // carries, or number. There is no default, so a compiler can warn of a kind that is missing;
    // selections leave the switch and are compiled below.
    switch (formula.kind) {
    case FLFormulaKind::formulaField:
    case FLFormulaKind::groupOrder:
    case FLFormulaKind::runningTotalCondition:
    case FLFormulaKind::customFunction:
        return getCompiler().compile(formula);
    case FLFormulaKind::formatting:
    case FLFormulaKind::whileReading:
    case FLFormulaKind::alertCondition:
    case FLFormulaKind::alertMessage:
        return getCompiler().compileWithResultType(formula, formula.getValueType());
    case FLFormulaKind::topNValue:
    case FLFormulaKind::groupSortOrder:
        return getCompiler().compileWithResultType(formula, RDValueType::number);
    case FLFormulaKind::recordSelection:
    case FLFormulaKind::groupSelection:
    case FLFormulaKind::recordSearch:
    case FLFormulaKind::groupSearch:
    case FLFormulaKind::reportCondition:
        break;
    }
    return getCompiler().compileSelection(formula);
}

FLFormulaOutcome FLTableInterface::run(FLTableFormula& formula, const FLEvaluationContext& context)
{
    // Errors left from an earlier run would otherwise mix with those read below.
    SetKTErrorChain({});
    KTCode code = compile(formula);
    if (code.succeeded())
        code = getEvaluator().evaluate(formula, caseSensitive, context);
    if (code.failed()) {
        const KTErrorChain errors = GetKTErrorChain(code);
        auto error = findFormulaErrorInfo(errors, &formula);
        if (!error)
            return {errors.getFirstErrorString(), true, 0, 0};
        return {error->getText(), true, error->getTextStart(), error->getTextEnd()};
    }

    const FLFormulaResult& result = formula.getResult();
    if (!result.isPresent)
        return {u"null"};
    FLFormulaEvaluator& evaluator = getEvaluator();
    // The evaluator's stack decodes the bytes by their type. The literal is made while the value
    // is on top, and the pop leaves the stack as it was.
    evaluator.pushFieldBytes(formula.getValueType(), result.bytes.data());
    FLFormulaOutcome outcome {evaluator.peekValue(0).toLiteral()};
    evaluator.popValues(1);
    return outcome;
}

std::string FLTableInterface::evaluate(std::string_view text, FLSyntax syntax, FLFormulaKind kind)
{
    FLTableFormula formula(KTString::fromUtf8(text), syntax, kind);
    const FLFormulaOutcome outcome = run(formula);
    if (!outcome.isError)
        return outcome.text.toUtf8();
    // The end is exclusive: for an error from 18 to 22 in {Orders.Amount} + true, 4 characters are
    // cut out, which gives true. An error without a place, 0 to 0, shows empty brackets.
    const KTString place = formula.text.mid(
        static_cast<std::int32_t>(outcome.textStart), static_cast<std::int32_t>(outcome.textEnd - outcome.textStart));
    return "error: " + outcome.text.toUtf8() + " <" + place.toUtf8() + ">";
}
