/*
 * Sends calls of functions and constants through check and compares the text that comes back. That
 * text is either the typed tree of an accepted formula, in which conversions appear as calls of
 * their own, or an error message followed by the offending piece of source in angle brackets. Two
 * tests walk the function ids and take what they expect from the checker's own signatures. The
 * third compares a fixed table, which pins results and messages that depend on the number and
 * types of the arguments.
 */
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLSpecialField.h"
#include "formulas/checker/CheckerFixture.h"
#include "formulas/checker/FLFunctionSignature.h"

using FunctionCallsTest = CheckerTest;

// Both loops cast the integers from 0 to 367 to FLFunctionId, so the ids must be contiguous from
// 0. An id of 368 or more is not reached by either loop until this number is raised.
static constexpr int functionCount = 368;

TEST_F(FunctionCallsTest, everyFunctionHasASignatureOrIsAConstantOrAField)
{
    for (int i = 0; i < functionCount; ++i) {
        auto id = static_cast<FLFunctionId>(i);
        // An empty list means that the id can't be called with arguments, so it must be found as a
        // constant or as a special field instead.
        const bool hasSignature = !FLFormulaChecker::getSignatures(id).empty();
        // The number i is printed on failure because it is the id itself, which leads straight to
        // the entry without a signature.
        EXPECT_TRUE(hasSignature || findConstant(id) || FLSpecialField::find(id)) << i;
        // A constant must not have a signature as well. An id with both a signature and a special
        // field passes.
        EXPECT_FALSE(hasSignature && findConstant(id)) << i;
    }
}

// With the fewest and with the most arguments that it takes, and each of the first kind that fits.
TEST_F(FunctionCallsTest, everySignatureCanBeCalled)
{
    // A map is walked in the order of its keys, so the first kind that fits is the one lowest in
    // the order of FLType, whatever the order of writing here. There is no sample for a range or
    // for an array of currency amounts, so an argument has to accept at least one of these ten
    // types.
    static const std::map<FLType, std::string> arguments {{FLType::number, "{n}"}, {FLType::currency, "{c}"},
        {FLType::boolean, "{b}"}, {FLType::date, "{d}"}, {FLType::time, "{t}"}, {FLType::dateTime, "{dt}"},
        {FLType::string, "{s}"}, {FLType::numberArray, "{n array}"}, {FLType::dateArray, "{d array}"},
        {FLType::stringArray, "{s array}"}};

    for (int i = 0; i < functionCount; ++i) {
        for (const FLFunctionSignature& signature : FLFormulaChecker::getSignatures(static_cast<FLFunctionId>(i))) {
            // A signature with its own check gets no call from this loop, so its behaviour has to
            // be pinned by rows in argumentsAndResults.
            if (signature.check)
                continue;
            // Where both numbers are equal the same call is simply checked twice. With 0 the inner
            // loop adds nothing and the call is the name with empty parentheses.
            for (int count : {signature.leastArguments, signature.mostArguments}) {
                std::string call = KTString(functionNameOf(signature.function)).toUtf8() + "(";
                for (int n = 0; n < count; ++n) {
                    // Looks at the declared types of argument n, so a signature must describe its
                    // arguments up to mostArguments.
                    auto fits = [&](auto& one) { return signature.arguments[n].types.contains(one.first); };
                    call += (n > 0 ? ", " : "") + std::ranges::find_if(arguments, fits)->second;
                }
                std::string tree = check(call + ")");
                // A refused call ends with its place in angle brackets, whereas a tree ends with a
                // parenthesis, a type or a value. The closing parenthesis is printed here because
                // call itself was left without it.
                EXPECT_FALSE(tree.ends_with('>')) << call << "): " << tree;
            }
        }
    }
}

TEST_F(FunctionCallsTest, argumentsAndResults)
{
    // The number of arguments allowed can depend on the type of the first. CDate(1, 2) has too
    // few, since numbers select the form with three, but CDate({s}, 1, 2) has too many, since a
    // string stands alone. Too few arguments are reported at the whole call, too many at the first
    // one in excess.
    struct {
        const char* text;
        // Choose shows how results of different kinds meet. Among 1, {c} and 2 to 3 there is a
        // currency amount and a range, so all become currency ranges: 1 is first made a range and
        // then converted, {c} is only made a range, and 2 to 3 is only converted.
        const char* tree;
    } const cases[] = {
        {"vxPi", "3.1415926536"},
        {"vxNoColor", "4294967295"},
        {"vxBottomAligned", "8"},
        {"vxRed(1)", "Too many arguments have been given to this function. <1>"},

        {"Abs({c})", "Abs:currency({c}:currency)"},
        {"Round({n}, -2)", "Round:number({n}:number, -2)"},
        {"Remainder({c}, {n})", "Remainder:currency({c}:currency, {n}:number)"},
        {"Remainder({n}, {c})", "A number is required here. <{c}>"},
        {"Remainder({s}, {n})", "A number, or currency amount is required here. <{s}>"},
        {"Ceiling({c}, {c})", "Ceiling:currency({c}:currency, {c}:currency)"},
        {"Ceiling({n}, {c})", "A number is required here. <{c}>"},
        {"MIRR({n}, 1, 1)", "A number array or currency array is required here. <{n}>"},
        {"XNPV(0.1, {c array}, {d array})",
            "XNPV:number(0.1, {c array}:currencyArray, ToDateTimeArray:dateTimeArray({d array}:dateArray))"},
        {"VDB(9, 1, 5, 0, 1, {b})", "VDB:number(9, 1, 5, 0, 1, {b}:boolean)"},
        {"VDB(9, 1, 5, 0, 1, {b}, {b})", "A number is required here. <{b}>"},
        {"VDB(9, 1, 5, 0, 1, {n array})", "This array must be subscripted.  For example: Array [i]. <{n array}>"},
        {"Color(1, 2)", "Not enough arguments have been given to this function. <Color(1, 2)>"},

        {"Choose({n}, 1, {c}, 2 to 3)",
            "Choose:currencyRange({n}:number, ToCurrencyRange:currencyRange(ToRange:numberRange(1)), "
            "ToRange:currencyRange({c}:currency), ToCurrencyRange:currencyRange(RangeTo:numberRange(2, 3)))"},
        {"IIf({b}, {d array}, {dt})",
            "IIf:dateTimeArray({b}:boolean, ToDateTimeArray:dateTimeArray({d array}:dateArray), "
            "ToArray:dateTimeArray({dt}:dateTime))"},
        {"IIf({b}, 1)", "Not enough arguments have been given to this function. <IIf({b}, 1)>"},
        {"Switch({b}, 1, {b}, \"a\")", "A number is required here. <\"a\">"},
        {"Switch({b}, 1, {b})", "Not enough arguments have been given to this function. <Switch({b}, 1, {b})>"},
        {"Switch({b}, 1, 2, 3)", "A boolean is required here. <2>"},
        {"MakeArray({n}, $1)", "Array:currencyArray(CurrencyOf:currency({n}:number), $1)"},
        {"MakeArray()", "Not enough arguments have been given to this function. <MakeArray()>"},
        {"HasLowerBound({n array})", "true"},
        {"IncludesUpperBound({s range})", "IncludesUpperBound:boolean({s range}:stringRange)"},
        {"HasUpperBound({b})", "A number, currency amount, date, time, or date-time is required here. <{b}>"},

        {"CDate({s})", "CDate:date({s}:string)"},
        {"CDate(1, 2)", "Not enough arguments have been given to this function. <CDate(1, 2)>"},
        {"CDate({s}, 1, 2)", "Too many arguments have been given to this function. <1>"},
        {"CTime({d})", "A date-time is required here. <{d}>"},
        {"CDateTime(1, 2, 3, 4)", "Not enough arguments have been given to this function. <CDateTime(1, 2, 3, 4)>"},
        {"CDateTime({d}, {t})", "CDateTime:dateTime({d}:date, {t}:time)"},
        {"CDateTime({d}, 1)", "A time is required here. <1>"},
        {"CDateTime({t})", "A date is required here. <{t}>"},
        {"DateDiff(\"d\", {d}, {dt})", "DateDiff:number(\"d\", ToDateTimeAtStart:dateTime({d}:date), {dt}:dateTime)"},
        {"Hour({dt array})", "This array must be subscripted.  For example: Array [i]. <{dt array}>"},

        {"ToText({n}, 2, \",\")", "ToText:string({n}:number, 2, \",\")"},
        {"ToText({c}, \"#\", 2, \",\", \".\")", "ToText:string({c}:currency, \"#\", 2, \",\", \".\")"},
        {"ToText({n}, 2, \"\", \"\", \"\")", "Too many arguments have been given to this function. <\"\">"},
        {"ToText({n}, {d})", "A string is required here. <{d}>"},
        {"ToText({n}, \"#\", {s})", "A number is required here. <{s}>"},
        {"ToText({b}, 1)", "Too many arguments have been given to this function. <1>"},
        {"ToText({t}, {s array})", "A string is required here. <{s array}>"},
        {"ToText({t}, \"\", \"\", \"\", 5)", "Too many arguments have been given to this function. <5>"},
        {"ToText({c array})", "This array must be subscripted.  For example: Array [i]. <{c array}>"},
        {"ToText({d range}, 1, 2)",
            "A number, currency amount, boolean, date, time, date-time, or string is required here. <{d range}>"},
        {"InStr({n}, {s})", "Not enough arguments have been given to this function. <InStr({n}, {s})>"},
        {"InStr({s}, {s}, 1, 1)", "Too many arguments have been given to this function. <1>"},
        {"InStr({b}, {s})", "A string is required here. <{b}>"},
        {"URLEncode({s}, 1, {s}, {s}, {s})", "Too many arguments have been given to this function. <{s}>"},
        {"URLEncode({s}, 1, {b})", "A string or number is required here. <{b}>"},
        {"UBound({n})", "An array is required here. <{n}>"},
        {"Left({s})", "Not enough arguments have been given to this function. <Left({s})>"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(check(text), tree) << text;

    // Stands outside the table because the rows use the default syntax and kind of formula, while
    // this refusal depends on the kind being a custom function. The place is just the name,
    // without the parentheses.
    EXPECT_EQ(check("function () Rnd()", FLSyntax::vortane, FLFormulaKind::customFunction),
        "This function cannot be used within a custom function. <Rnd>");
}
