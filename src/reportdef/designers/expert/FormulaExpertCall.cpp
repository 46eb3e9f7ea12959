/*
 * Describes a formula that consists of one call of a custom function, as that function and a list
 * of arguments. The call is taken from the checked tree, and each argument becomes either a field
 * or a constant value, which can then give its text for display or for a formula. A formula of any
 * other form gives an empty result, while a failure to simplify an argument is returned as an
 * error.
 */
#include "reportdef/designers/expert/FormulaExpertCall.h"

#include "formulas/code/FLFormulaSimplifier.h"
#include "messages/promptpage.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

FormulaExpertArgument::FormulaExpertArgument(FLFieldUse field)
    : m_kind(Kind::field)
    , m_field(std::move(field))
{
}

FormulaExpertArgument::FormulaExpertArgument(Kind kind, FormulaExpertValue value)
    : m_kind(kind)
    , m_value(std::move(value))
{
}

KTString FormulaExpertArgument::getDisplayText() const
{
    // The constructors set either a field or a value, so without a field the value must be there.
    if (m_field)
        return static_cast<const RDFieldDefinition&>(*m_field).getDisplayName();
    KTString prefix;
    if (m_kind == Kind::optionalValue)
        prefix.loadString(codes::useOptionalValue);
    return prefix + m_value->getDisplayText();
}

KTString FormulaExpertArgument::getFormulaText(FLSyntax syntax) const
{
    return m_field ? m_field->getFormulaForm() : m_value->getFormulaText(syntax);
}

// In Basic syntax the checked tree assigns to the variable "formula" and then reads it. Returns the assigned value.
static const FLNode* findAssignedResult(const FLNode& tree)
{
    auto isResult = [](const FLNode& node) {
        // The variable may be wrapped in a node that reads its value, so both forms are accepted.
        const FLNode& variable = node.kind == FLNodeKind::variableValue ? *node.first : node;
        return variable.kind == FLNodeKind::variable && variable.scope == FLScope::local
            && variable.low.text.equalsNoCase(u"formula");
    };
    // The order matters: the kinds are checked before the children that only such nodes are
    // expected to have.
    const bool fits = tree.kind == FLNodeKind::sequence && tree.first->kind == FLNodeKind::assign
        && isResult(*tree.first->first) && isResult(*tree.second);
    return fits ? tree.first->second.get() : nullptr;
}

static const FLNode& skipConversions(const FLNode& node)
{
    const FLNode* inner = &node;
    // Conversions can be nested, so they are peeled off one by one. The comparison relies on the
    // enumeration keeping all conversions between toRange and toDateTimeRangeArray.
    while (inner->first
        && (inner->kind == FLNodeKind::currencyOf
            || (inner->kind >= FLNodeKind::toRange && inner->kind <= FLNodeKind::toDateTimeRangeArray)))
        inner = inner->first.get();
    return *inner;
}

KTResult<std::optional<FormulaExpertCall>> analyseFormulaExpertCall(
    FLFormula& formula, const FLNode* tree, FLFormulaInterface& formulaInterface)
{
    // A missing tree stays null in either syntax and leads to the empty result below.
    const FLNode* call = tree && formula.getSyntax() == FLSyntax::basic ? findAssignedResult(*tree) : tree;
    if (!call || call->kind != FLNodeKind::functionCall || call->first->function != FLFunctionId::CustomFunction)
        return std::nullopt;

    FormulaExpertCall description {.function = call->first->field};
    for (const FLNode* argument : getListItems(call->second.get())) {
        // A field is shown as itself, even if its value is known now.
        if (const FLNode& inner = skipConversions(*argument); inner.kind == FLNodeKind::fieldReference) {
            description.arguments.emplace_back(inner.field);
            continue;
        }
        // Simplifying changes the tree it is given, so it works on a copy. The conversions stay
        // in, so that the constant gets the type the function expects.
        FLNodePtr folded = copyTree(*argument);
        TRY(FLFormulaSimplifier(formulaInterface).simplify(formula, {.keepsParameters = true}, folded));
        std::optional<FormulaExpertValue> value = folded ? FormulaExpertValue::fromFormulaNode(*folded) : std::nullopt;
        // One argument that can't be reduced to a constant rules out the whole call.
        if (!value)
            return std::nullopt;
        description.arguments.emplace_back(FormulaExpertArgument::Kind::constant, std::move(*value));
    }
    return description;
}
