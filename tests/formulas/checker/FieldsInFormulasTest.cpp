/*
 * Compiles formulas against a table of fields and groups and checks what the compiler hands over:
 * the fields used, flags for what the result depends on, or an error and the text it points at.
 * The fixture turns either outcome into one string, so that tables of cases can pair a formula
 * with its result. Formulas, their code and their variables stay in the table for the length of a
 * test. Later tests use this: they change a text after others have been compiled, so the order of
 * compiling and discarding matters.
 */
#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/checker/GroupedTable.h"
#include "formulas/parser/FLParser.h"

namespace {

// What the compile handed over: the fields, and the flags by name.
std::string describe(const FLCompiledFormula& compiled)
{
    // Stands in the order of the bits in dependencies. A new dependency needs its name at the same
    // place here, or the loop below runs past the end or prints the wrong names.
    static constexpr const char* flags[] = {"recurring", "summaries", "runningTotals", "printTime", "parameters",
        "adjacentRecords", "currentDate", "stringComparison", "defaultAttribute", "currentFieldValue",
        "spelledOutNumbers", "alerts", "totalPageCount", "memoFields", "pageValues", "groupLevels",
        "recordTimeUserFunctions", "randomNumbers", "userIdentity"};
    // Fields are followed by a blank and flags preceded by one, with a bar between: "{Amount} |
    // recurring". Without fields and flags just "|" remains.
    std::string text;
    for (const FLFieldUse& field : compiled.fields)
        text += field->getFormulaForm().toUtf8() + " ";
    text += "|";
    for (std::size_t i = 0; i < dependencyCount; ++i) {
        if (compiled.dependencies[i])
            text += std::string(" ") + flags[i];
    }
    return text;
}

class FieldsInFormulas : public testing::Test {
protected:
    // Gives the description of the compiled formula, or the message followed by the marked part of
    // the text in angle brackets. The formula lives only for this call, but what it refers to in
    // the table stays compiled.
    std::string compile(
        std::string_view text, FLSyntax syntax = FLSyntax::vortane, FLFormulaKind kind = FLFormulaKind::formulaField)
    {
        FLTableFormula formula(KTString::fromUtf8(text), syntax, kind);
        KTCode code = table.compile(formula);
        if (code.succeeded())
            return describe(*formula.getCompiled());
        // A failed compile must leave no code behind that could be run by mistake.
        EXPECT_EQ(formula.getCompiled(), nullptr);
        // The chain may hold several errors, so this looks for the one that belongs to this
        // formula.
        auto error = findFormulaErrorInfo(GetKTErrorChain(code), &formula);
        // The error gives a start and an end, while mid wants a length.
        KTString place = formula.text.mid(static_cast<std::int32_t>(error->getTextStart()),
            static_cast<std::int32_t>(error->getTextEnd() - error->getTextStart()));
        return error->getText().toUtf8() + " <" + place.toUtf8() + ">";
    }
    std::string compileAs(FLFormulaKind kind, std::string_view text) { return compile(text, FLSyntax::vortane, kind); }

    GroupedTable table;
};

} // namespace

TEST_F(FieldsInFormulas, dependencies)
{
    // A field used twice is listed once. A summary is listed in place of its field, so
    // Sum({Amount}) is not recurring by itself. Group -1 stands for the whole report, 1 for the
    // group by Country and 2 for the one by Day. A percentage names two groups: "2 of 1" compares
    // a month with its country. Sums over arrays are worked out in the formula and create no
    // summary.
    const struct {
        const char* formula;
        const char* result;
    } cases[] = {
        {"1 + 2", "|"},
        {"{Amount} + {Amount} * 2", "{Amount} | recurring"},
        {"{Limit} * 2", "{Limit} |"},
        {"{Notes}", "{Notes} | recurring memoFields"},
        {"{?Wanted}", "{?Wanted} | parameters"},
        {"{#Running}", "{#Running} | recurring runningTotals"},
        {"Previous({Amount})", "{Amount} | recurring printTime adjacentRecords"},
        {"IsNull({Amount})", "{Amount} | recurring"},
        {"CurrentDate", "| currentDate"},
        {"{Country} < \"x\"", "{Country} | recurring stringComparison"},
        {"shared numberVar x := 1", "| printTime"},
        {"OnFirstRecord", "| printTime"},
        {"IsAlertEnabled(\"Late\")", "| printTime alerts"},

        {"Sum({Amount})", "{summary 0 of {Amount} in group -1} | summaries"},
        {"Sum({Amount}, {Country})", "{summary 0 of {Amount} in group 1} | summaries"},
        {"Count({Country}, {Day}, \"monthly\")", "{summary 6 of {Country} in group 2} | summaries"},
        {"NthLargest(3, {Day})", "{summary 15 of {Day} with 3 in group -1} | summaries"},
        {"Correlation({Amount}, {Amount}, {Country})", "{summary 10 of {Amount} and {Amount} in group 1} | summaries"},
        {"PercentOfSum({Amount}, {Country})", "{summary 0 of {Amount} in group 1 of -1} | summaries"},
        {"PercentOfSum({Amount}, {Day}, \"monthly\", {Country})",
            "{summary 0 of {Amount} in group 2 of 1} | summaries"},
        {"GroupName({Country})", "{name of group 1} | printTime"},
        {"GroupingLevel({Day})", "{Day} | groupLevels"},
        {"TotalPageCount", "{special 9} | printTime totalPageCount pageValues"},
        {"CurrentVEUserName", "{special 19} | printTime pageValues userIdentity"},
        {"Sum([1, 2]) + Maximum([1, 2])", "|"},
    };
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(compile(formula), result) << formula;
}

TEST_F(FieldsInFormulas, refusals)
{
    // The brackets show the part that is to blame, which may be one argument or the whole call.
    // Sum({Country}) marks the field because of its type, while Sum({Amount}, {Notes}) marks the
    // call because no group fits. The PercentOfSum case asks for group 1 as a part of group 2, the
    // reverse of the one that works above.
    const struct {
        const char* formula;
        const char* result;
    } cases[] = {
        {"BeforeReadingRecords; {Amount}", "This field cannot be used because it must be evaluated later. <{Amount}>"},
        {"WhileReadingRecords; Sum({Amount})",
            "This function cannot be used because it must be evaluated later. <Sum({Amount})>"},
        {"WhileReadingRecords; {#Running}",
            "This field cannot be used because it must be evaluated later. <{#Running}>"},
        {"WhileReadingRecords; WhilePrintingRecords",
            "The formula cannot be evaluated at the time specified. <WhilePrintingRecords>"},
        {"WhileReadingRecords; shared numberVar x",
            "A 'shared' variable can only be used while printing records. <shared numberVar x>"},
        {"Sum({Country})", "A number field or currency amount field is required here. <{Country}>"},
        {"Sum(1 + 2)", "A field is required here. <1 + 2>"},
        {"Sum({Limit})", "This field cannot be summarized. <{Limit}>"},
        {"Maximum({Notes})", "This field cannot be summarized. <{Notes}>"},
        {"Sum({Amount}, {Notes})", "There must be a group that matches this field. <Sum({Amount}, {Notes})>"},
        {"Sum({Amount}, {Limit})", "This field cannot be used as a group condition field. <{Limit}>"},
        {"Sum({Amount}, {Country}, \"monthly\")", "A group condition is not allowed here. <\"monthly\">"},
        {"Sum({Amount}, {Day}, \"often\")", "This group condition is not known. <\"often\">"},
        {"Sum({Amount}, {Day}, \"a\" + \"b\")", "A group condition must be a string. <\"a\" + \"b\">"},
        {"Mode({?Several})", "A field is required here. <{?Several}>"},
        {"PthPercentile(101, {Amount})", "This number must be an integer between 0 and 100. <101>"},
        {"NthLargest(0, {Amount})", "This number must be an integer between 1 and 100. <0>"},
        {"PercentOfSum({Amount}, {Country}, {Day}, \"monthly\")",
            "The summary / running total field could not be created. <PercentOfSum({Amount}, {Country}, {Day}, "
            "\"monthly\")>"},
        {"Previous({#Running})", "This field has no previous or next value. <{#Running}>"},
        {"IsAlertEnabled(\"Early\")", "The alert name was not recognized. <\"Early\">"},
        {"DefaultAttribute", "This function can only be used in formatting formulas. <DefaultAttribute>"},
        {"CurrentFieldValue", "This function can only be used in field formatting formulas. <CurrentFieldValue>"},
    };
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(compile(formula), result) << formula;
}

TEST_F(FieldsInFormulas, kindsOfFormulas)
{
    using enum FLFormulaKind;
    // The kind of a formula alone fixes when it is evaluated: the same Sum compiles in a formula
    // field without a word about time.
    EXPECT_EQ(compileAs(recordSelection, "Sum({Amount}) > 1"),
        "This function cannot be used because it must be evaluated later. <Sum({Amount})>");
    EXPECT_EQ(compileAs(groupSelection, "Previous({Amount}) > 1"),
        "This function cannot be used because it must be evaluated later. <Previous({Amount})>");
    EXPECT_EQ(compileAs(customFunction, "Function () {Amount}"),
        "Fields cannot be used within a custom function. <{Amount}>");
    EXPECT_EQ(
        compileAs(alertCondition, "numberVar x := 1"), "Alert formulas can only use local variables. <numberVar x>");
    // A condition for an alert may use only what stays the same over its group, so a field that
    // changes from record to record is refused.
    EXPECT_EQ(compileAs(alertCondition, "{Country} = \"x\""),
        "This field is not constant over the group that the Alert applies to. <{Country}>");
    EXPECT_EQ(compileAs(alertCondition, "{Day} = CurrentDate"),
        "The other formula is using a group level where this field is not constant. <{Day}>");
    // The same text is refused in a formula field, as shown among the refusals.
    EXPECT_EQ(compileAs(formatting, "DefaultAttribute"), "| defaultAttribute");
}

// A failure of the report is listed beneath the message.
TEST_F(FieldsInFormulas, reportsWhyAFieldIsMissing)
{
    // Makes the table fail when it is asked for a field, so the compiler meets an error that is
    // not its own.
    table.refusesFields = true;
    FLTableFormula formula(u"Sum({Amount})");
    KTErrorChain errors = GetKTErrorChain(table.compile(formula));
    // Stops the test here if there is no error, since the next lines look through the pointers.
    ASSERT_NE(errors.getNewest(), nullptr);
    ASSERT_NE(errors.getNewest()->getPrevious(), nullptr);
    // The newest entry is the compiler's message and the one before it the cause that the table
    // gave.
    EXPECT_EQ(errors.getNewest()->getPrevious()->getCode(), codes::memoryFull);
}

TEST_F(FieldsInFormulas, formulasThatReferToThemselves)
{
    constexpr const char* message = "A formula cannot refer to itself, either directly or indirectly. ";
    table.addFormula("A", "{@B} + 1");
    table.addFormula("B", "{@C} + 1");
    FLTableFormula& last = table.addFormula("C", "1");
    // Compiles B and C along the way. The result lists just {@A}, the field named in the text
    // itself, and no flags, as C is a constant.
    EXPECT_EQ(compile("{@A}"), "{@A} |");

    // Closes the ring C, A, B, C. A and B are not compiled again, so the way round has to be found
    // through the fields of their code.
    last.text = u"{@A}"; // the others have their code
    EXPECT_EQ(table.compile(last), KTCode(29226));
    // Without their code, the ring has to be found while A and B are compiled from their texts.
    for (FLField* field : {*table.findFieldByName(u"@A"), *table.findFieldByName(u"@B")})
        field->getFormula()->discardCompiledState();
    // The error marks the field in the formula that was compiled, not the place deeper down where
    // the ring closes.
    EXPECT_EQ(compile("1 + {@A}"), message + std::string("<{@A}>"));
    EXPECT_EQ(compile("if true then {@B}"), message + std::string("<{@B}>"));

    // Round by way of one that has its code and one that has none yet.
    FLTableFormula& start = table.addFormula("Start", "1");
    // The ring will be Start, Between, End, Start. End is compiled before Start changes and so has
    // code, while Between has none, so the search must go on from a text to a code.
    FLTableFormula& end = table.addFormula("End", "{@Start}");
    table.addFormula("Between", "{@End}");
    EXPECT_TRUE(table.compile(end).succeeded());
    start.text = u"{@Between}";
    EXPECT_EQ(table.compile(start), KTCode(29226));

    FLTableFormula& part = table.addFormula("Part", "{Amount}");
    FLTableFormula& total = table.addFormula("Total", "Sum({@Part})");
    EXPECT_EQ(compile("{@Total}"), "{@Total} | summaries");
    // Tells the summary which field it sums, so that the way from Total leads back to Part. The
    // formula has to be compiled before this, as the summary is the first field of its code.
    static_cast<FLTableField&>(*total.getCompiled()->fields[0]).summarizedField = &part.asField();
    // Part now uses Total, and Total sums Part. The search must look at the summarized field as
    // well as at the fields named directly.
    part.text = u"{@Total} + 1"; // round by way of the sum
    EXPECT_EQ(table.compile(part), KTCode(29226));
}

// Each formula uses the two next ones, so the ways through them are beyond number.
TEST_F(FieldsInFormulas, manyFormulas)
{
    // F0 uses F1 and F2, F1 uses F2 and F3, and so on. The ways from F0 to the last two add up
    // like Fibonacci numbers to about four trillion, so this ends in time only if each formula is
    // dealt with once.
    for (bool isFunction : {false, true}) {
        for (int i = 0; i < 60; ++i) {
            std::string one = std::to_string(i + 1), two = std::to_string(i + 2);
            std::string text =
                isFunction ? "Function () F" + one + "() + F" + two + "()" : "{@F" + one + "} + {@F" + two + "}";
            // The text names formulas that are added later, so nothing may be compiled before the
            // loops are done.
            table.addFormula("F" + std::to_string(i), text, FLSyntax::vortane,
                isFunction ? FLFormulaKind::customFunction : FLFormulaKind::formulaField);
        }
        // The functions end in a type error. It has to come up through the 60 levels without being
        // worked out again on each way.
        const char* last = isFunction ? "Function () true + 1" : "1";
        for (const char* name : {"F60", "F61"})
            table.addFormula(name, last, FLSyntax::vortane,
                isFunction ? FLFormulaKind::customFunction : FLFormulaKind::formulaField);
    }
    EXPECT_EQ(compile("{@F0}"), "{@F0} |");
    // The message names the function called here, although the error lies in the last ones. The
    // field {@F0} and the function F0 exist side by side.
    EXPECT_EQ(compile("F0()"), "There is an error in this custom function. Please edit it for more details. <F0>");
}

TEST_F(FieldsInFormulas, longChainOfFormulas)
{
    // Deep enough that a compiler calling itself for each formula would risk running out of stack.
    constexpr int count = 20'000;
    for (int i = 0; i < count; ++i)
        table.addFormula("F" + std::to_string(i), "{@F" + std::to_string(i + 1) + "}");
    table.addFormula("F" + std::to_string(count), "{Amount}");
    // The flag comes from {Amount} at the far end, so it must be handed on through each formula of
    // the chain.
    EXPECT_EQ(compile("{@F0}"), "{@F0} | recurring");
}

// The type that others rely on stays when the result has the wrong one.
TEST_F(FieldsInFormulas, keepsTheWantedType)
{
    FLTableFormula formula(u"\"a\"", FLSyntax::vortane, FLFormulaKind::formatting);
    // The text gives a string where a boolean is wanted. The compile fails, but the formula still
    // reports the boolean type, and no code is kept.
    EXPECT_EQ(table.getCompiler().compileWithResultType(formula, RDValueType::boolean), KTCode(29254));
    EXPECT_EQ(formula.getValueType(), RDValueType::boolean);
    EXPECT_EQ(formula.getCompiled(), nullptr);
}

TEST_F(FieldsInFormulas, variablesBelongToTheReport)
{
    FLTableFormula first(u"numberVar x := 1"), second(u"stringVar x := \"a\"");
    EXPECT_TRUE(table.compile(first).succeeded());
    // A variable without a scope word is seen by both formulas, so the second may not declare x
    // with another type while the first holds it as a number.
    EXPECT_EQ(table.compile(second), KTCode(29232));

    // Only this formula uses x now, so compiling it again may turn x into a string. After that the
    // second formula agrees with it.
    first.text = u"stringVar x := \"b\""; // alone it may change its mind
    EXPECT_TRUE(table.compile(first).succeeded());
    EXPECT_TRUE(table.compile(second).succeeded());
    // The code holds the uses of variables. Once both formulas have dropped theirs, x is gone from
    // the manager.
    first.discardCompiledState();
    second.discardCompiledState();
    EXPECT_EQ(table.getVariableManager().getVariableCount(false), 0);
}

TEST_F(FieldsInFormulas, fieldsByName)
{
    // The text must be one field or a call that stands for one. Results made of digits are error
    // codes: a string, a function's bare name, a sum, an unknown field and an empty text each fail
    // with a code of their own.
    const struct {
        const char16_t* text;
        const char* result;
    } cases[] = {
        {u"{Amount}", "{Amount}"},
        {u"Sum ({Amount}, {Country})", "{summary 0 of {Amount} in group 1}"},
        {u"GroupName({Country})", "{name of group 1}"},
        {u"PageNumber", "{special 7}"},
        {u"PrintDate", "{special 0}"},
        {u"\"Amount\"", "29208"},
        {u"Abs", "29238"},
        {u"{Amount} + 1", "29138"},
        {u"{Unknown}", "29134"},
        {u"", "29133"},
    };
    for (const auto& [text, result] : cases) {
        // The result holds a use of its field and is declared inside the loop, so the use ends
        // with each round.
        KTResult<FLFieldUse> field = table.getCompiler().parseFieldName(text);
        std::string found = field.failed() ? std::to_string(field.code().value()) : (*field)->getFormulaForm().toUtf8();
        EXPECT_EQ(found, result) << KTString(text).toUtf8();
    }
    // A use left over from a case that failed, such as {Amount} + 1, would show up here.
    EXPECT_EQ(table.find(u"Amount")->uses, 0);
}

TEST_F(FieldsInFormulas, summaryForATree)
{
    FLTableFormula formula(u"Sum({Amount})");
    // Parsed but not checked, so the tree still holds the plain call to Sum.
    auto tree = parseFormula(table, formula);
    ASSERT_TRUE(tree.succeeded());
    EXPECT_TRUE(table.getCompiler().createSummaryFromCall(formula, *tree).succeeded());
    // The call in the given tree has been replaced by a reference to the new summary, with the
    // type written after the colon.
    EXPECT_EQ(dump(**tree).toUtf8(), "{summary 0 of {Amount} in group -1}:number");
}
