/*
 * Renames alerts, grid rows or columns and custom functions, and compares the rewritten texts of
 * the formulas that use them. The tests set the compiled state by hand, because for alerts and
 * custom functions it decides which formulas are considered; the text of those is then searched
 * for the places to change. Formulas that need no change are absent from the result.
 */
#include "formulas/parser/FLRenaming.h"

#include "formulas/parser/ParserFixture.h"

namespace {

// An alert whose name contains quotes, so that they have to be doubled inside a formula's string.
class TestAlert final : public FLAlert {
public:
    // The alert lives on the test's stack, so releasing a reference must not delete it.
    void addRef() override { }
    void release() override { }
    KTString getName() const override { return u"Low \"stock\""; }
    bool isEnabled() const override { return true; }
    KTString getDefaultMessage() const override { return {}; }
    FLField* getConditionFormula() const override { return nullptr; }
    FLField* getMessageFormula() const override { return nullptr; }
};

std::vector<std::string> textsOf(const std::vector<FLRenamedFormula>& changes)
{
    std::vector<std::string> texts;
    for (const FLRenamedFormula& change : changes)
        texts.push_back(change.text.toUtf8());
    return texts;
}

} // namespace

using RenamingTest = ParserTest;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(RenamingTest, writesTheNewAlertNameWhereverItIsNamed)
{
    TestAlert alert;
    // The name is replaced only as the argument of an alert function, also in parentheses and in
    // other letter case. The comment, the plain string at the end, other alert names and the field
    // argument keep their text.
    FLTableFormula user(
        u"// \"Low \"\"stock\"\"\"\n"
        u"(IsAlertEnabled ( ('low \"STOCK\"') ) or false)\r\n and AlertMessage(\"Low \"\"stock\"\"\") = 'x' "
        u"and IsAlertTriggered(\"other\") and IsAlertTriggered({A.x}) and \"Low \"\"stock\"\"\" = 'y'");
    FLTableFormula other(u"IsAlertEnabled(\"Low \"\"stock\"\"\")");
    FLTableFormula broken(u"IsAlertEnabled(\"Low \"\"stock\"\"\"");
    user.setCompiled({.alerts = {&alert}});
    // This formula names the alert in its text, but its compiled state doesn't list it, so it
    // stays as it is. The next one lists the alert but lacks a parenthesis and can't be parsed.
    other.setCompiled({});
    broken.setCompiled({.alerts = {&alert}});
    FLFormula* formulas[] = {&user, &other, &broken};

    EXPECT_THAT(textsOf(renameAlert(table, alert, u"\"New\"", formulas)),
        ElementsAre("// \"Low \"\"stock\"\"\"\n"
                    "(IsAlertEnabled ( (\"\"\"New\"\"\") ) or false)\r\n and AlertMessage(\"\"\"New\"\"\") = 'x' "
                    "and IsAlertTriggered(\"other\") and IsAlertTriggered({A.x}) and \"Low \"\"stock\"\"\" = 'y'"));
}

TEST_F(RenamingTest, writesTheNewNameOfARowOrColumn)
{
    FLTableFormula user(u"Formula = GridRowColumnValue(\"Country\") & \"Country\"", FLSyntax::basic);
    // The empty state lists nothing, so the name is found in the text alone, where COUNTRY matches
    // "Country".
    user.setCompiled({});
    FLFormula* formulas[] = {&user};
    EXPECT_THAT(textsOf(renameGridName(table, u"COUNTRY", u"Land", formulas)),
        ElementsAre("Formula = GridRowColumnValue(\"Land\") & \"Country\""));
}

TEST_F(RenamingTest, writesTheNewNameOfACustomFunction)
{
    twice.syntax = FLSyntax::basic;
    twice.text = u"Rem twice\nFunction  TWICE (n As Number) As Number ' twice\n"
                 u"For twice = 1 To 2\nIf (twice)=1 Then twice = \"twice\"\nNext twice\nEnd Function";
    FLTableFormula user(u"numberVar n := twice(twice(1)); 'twice'");
    FLTableFormula userOfUser(u"Formula = Twice(2)", FLSyntax::basic);
    FLTableFormula shadowing(u"numberVar twice := 1; twice");
    twice.setCompiled({});
    user.setCompiled({.fields = {FLFieldUse(&twice)}});
    userOfUser.setCompiled({.fields = {FLFieldUse(&user), FLFieldUse(&twice)}});
    // The state lists the function, but a variable of the same name hides it in the text, so
    // nothing is renamed here.
    shadowing.setCompiled({.fields = {FLFieldUse(&twice)}});
    FLFormula* formulas[] = {&twice, &user, &shadowing, &userOfUser};

    // Who uses a formula comes before it.
    EXPECT_THAT(textsOf(renameCustomFunction(table, twice, u"Double2", formulas)),
        ElementsAre("Formula = Double2(2)", "numberVar n := Double2(Double2(1)); 'twice'",
            "Rem twice\nFunction  Double2 (n As Number) As Number ' twice\n"
            "For Double2 = 1 To 2\nIf (Double2)=1 Then Double2 = \"twice\"\nNext Double2\nEnd Function"));

    // Only letter case is ignored: these are two names.
    twice.name = u"Maße";
    twice.text = u"Function Maße\nDim Masse\nMASSE = 1\nmaße = Masse\nEnd Function";
    // Full case folding would turn ß into ss and rename the variable Masse as well.
    EXPECT_THAT(textsOf(renameCustomFunction(table, twice, u"Size2", std::span(formulas, 1))),
        ElementsAre("Function Size2\nDim Masse\nMASSE = 1\nSize2 = Masse\nEnd Function"));

    // Without the compiled state of the function itself nothing is renamed, not even in formulas
    // that still list it.
    twice.discardCompiledState();
    EXPECT_THAT(renameCustomFunction(table, twice, u"Double2", formulas), IsEmpty());
}
