/*
 * Checks how errors of formulas are recorded, found again and shown. Each recordFormulaError()
 * takes the formula, the place in its text and, if there was one, the code of the error that
 * caused it, which links the two in a chain. The chain is kept outside the formulas, so the causes
 * have to be recorded first.
 */
#include "formulas/base/FLFormulaErrorInfo.h"

#include "formulas/console/FLTableFormula.h"
#include "messages/formulas.h"
#include "platform/system/UserInterface.h"

TEST(FormulaErrorInfo, findsTheErrorOfAFormula)
{
    FLTableFormula function(u"", FLSyntax::vortane, FLFormulaKind::customFunction), formula(u""), other(u"");
    // Begins with an empty chain, so that nothing an earlier test recorded can be found.
    SetKTErrorChain({});
    // The result can be dropped because the next call names this error by its code.
    std::ignore = recordFormulaError(codes::numberRequired, &function, 1, 2);
    KTCode code = recordFormulaError(codes::errorInCustomFunction, &formula, 3, 4, codes::numberRequired);
    KTErrorChain errors = GetKTErrorChain(code);

    // Each formula is found with its own place, although both errors are in one chain.
    EXPECT_EQ(findFormulaErrorInfo(errors, &formula)->getTextStart(), 3);
    EXPECT_EQ(findFormulaErrorInfo(errors, &function)->getTextEnd(), 2);
    EXPECT_EQ(findFormulaErrorInfo(errors, &other)->getFormula(), &function); // the oldest
    EXPECT_EQ(findFormulaErrorInfo({}, &formula), nullptr);
    // Recording a success gives a success and no error.
    EXPECT_TRUE(recordFormulaError({}, &formula, 0, 0).succeeded());
}

// With the errors of the custom functions behind them.
TEST(FormulaErrorInfo, displaysTheErrorsOfAFormula)
{
    // Collects the messages as text instead of showing them, and answers each with ok.
    struct : plat::UserInterface {
        std::u16string shown;
        plat::Answer showMessage(plat::WindowNumber, const plat::MessageBox& message) override
        {
            shown += message.title + u" / " + message.text + u"\n";
            return plat::Answer::ok;
        }
    } person;
    // The pointer is kept beyond this call and person is a local object, so it has to be taken
    // back before the test ends.
    plat::setUserInterface(&person);
    FLTableFormula function(u"", FLSyntax::vortane, FLFormulaKind::customFunction), formula(u""), other(u"");
    // Becomes the oldest link of the chain. It belongs to an ordinary formula, and the messages
    // expected below don't include it.
    std::ignore = recordFormulaError(codes::openParenthesisExpected, &other, 0, 0);
    std::ignore = recordFormulaError(codes::divisionByZero, &function, 0, 0, codes::openParenthesisExpected);
    KTCode code = recordFormulaError(codes::errorInCustomFunction, &formula, 0, 0, codes::divisionByZero);
    displayFormulaErrors(GetKTErrorChain(code), &formula);
    // The newest error comes first, then its cause in the custom function. The title tells an
    // error of compiling from one of evaluating.
    EXPECT_EQ(person.shown,
        u"Vortane Reports: Formula Compiler Error / There is an error in this custom function. Please edit it for more "
        u"details.\n"
        u"Vortane Reports: Formula Evaluator Error / Division by zero.\n");
    // Displaying also empties the chain, so the same errors aren't shown again.
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
    plat::setUserInterface(nullptr);
}
