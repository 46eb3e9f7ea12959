#include "formulas/checker/FLFormulaChecker.h"
#include "reportdef/TestReport.h"
#include "reportdef/designers/expert/FormulaExpertCall.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

namespace {

// Returns the one argument of the call as it is displayed and as it is written in both syntaxes.
std::string describeCall(const KTString& parameterType, const KTString& text, FLSyntax syntax = FLSyntax::vortane)
{
    TestReport report;
    report.formula(u"Other", u"1");
    RDCustomFunctionFieldDefinition& function = report.fields().getOrCreateCustomFunctionField(u"F");
    function.setFormulaText(u"Function (" + parameterType + u" a) 1", FLSyntax::vortane);
    RDFormulaFieldDefinition& formula = report.formula(u"Call", u"");
    formula.setFormulaText(text, syntax);
    KTResult<FLNodePtr> tree = FLFormulaChecker::checkedTree(report.formulaInterface, formula);
    if (tree.failed())
        return GetKTErrorChain(tree.code()).getFirstErrorString().toUtf8();
    std::optional<FormulaExpertCall> call =
        analyseFormulaExpertCall(formula, tree->get(), report.formulaInterface).take();
    if (!call)
        return "none";
    EXPECT_EQ(call->function.get(), &function);
    const FormulaExpertArgument& argument = call->arguments.at(0);
    return (argument.getDisplayText() + u"|" + argument.getFormulaText(FLSyntax::vortane) + u"|"
        + argument.getFormulaText(FLSyntax::basic))
        .toUtf8();
}

TEST(FormulaExpert, readsCallsBack)
{
    const struct {
        const char16_t* type;
        const char16_t* formula;
        const char* texts;
    } cases[] = {
        {u"numberVar", u"F(1 + 2)", "3|3|3"},
        {u"stringVar", u"F('a\"b')", R"(a"b|"a""b"|"a""b")"},
        {u"currencyVar", u"F({@Other})", "@Other|{@Other}|{@Other}"},
        {u"numberVar range", u"F(1 _to 5)", "1 < value <= 5|1 _To 5|1 _To 5"},
        {u"numberVar range", u"F(2 to 2)", "2|2|2"},
        {u"numberVar range", u"F(upFrom 7)", "value >= 7|upFrom 7|Is >= 7"},
        {u"numberVar range", u"F(upTo_ 7)", "value < 7|upTo_ 7|Is < 7"},
        {u"numberVar array", u"F([1, 2, 3])", "1 2 3 |[1, 2, 3]|Array (1, 2, 3)"},
        {u"numberVar", u"F(RecordNumber + 1)", "none"},
        {u"numberVar", u"F(1) + 1", "none"},
        {u"numberVar", u"Abs(1)", "none"},
    };
    for (const auto& [type, formula, texts] : cases)
        EXPECT_EQ(describeCall(type, formula), texts);
    EXPECT_EQ(describeCall(u"numberVar", u"Formula = F(4)", FLSyntax::basic), "4|4|4");
    EXPECT_EQ(describeCall(u"numberVar", u"formula = 1\nformula = F(4)", FLSyntax::basic), "none");
}

TEST(FormulaExpert, parsesAndComparesValues)
{
    auto value = [](const char16_t* text, FLType kind) { return FormulaExpertValue::fromText(text, kind).value(); };
    EXPECT_FALSE(FormulaExpertValue::fromText(u"1", FLType::function));
    EXPECT_FALSE(FormulaExpertValue::fromText(u"x", FLType::number));
    EXPECT_TRUE(value(u"10", FLType::number).isGreaterThan(value(u"9", FLType::number), KTCase::exact));
    EXPECT_FALSE(value(u"10", FLType::currency).isGreaterThan(value(u"9", FLType::number), KTCase::exact));
    EXPECT_TRUE(value(u"B", FLType::string).isGreaterThan(value(u"a", FLType::string), KTCase::ignore));
    EXPECT_FALSE(value(u"a", FLType::string).isEqual(value(u"A", FLType::string)));
    FormulaExpertArgument optional(FormulaExpertArgument::Kind::optionalValue, value(u"True", FLType::boolean));
    EXPECT_EQ(optional.getDisplayText(), u"Use Optional Value:True");
}

} // namespace
