// Texts made into numbers, and numbers into words.
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/functions/FLArguments.h"
#include "formulas/functions/FLNumberText.h"
#include "ktlib/locale/KTLocale.h"
#include "messages/formulas.h"
#include "platform/files/Text.h"
#include "values/FLNumbers.h"
#include "values/RDDefaultFieldFormats.h"

// Turns texts and other values into numbers or amounts, and numbers into words. A handler reads
// its arguments from the evaluator's stack and either replaces them with one result or raises an
// error. Texts for IsNumeric, ToNumber and CCur go through readText, which takes its separators
// and first currency symbol from the default field formats, so a change there reaches all three.
// Numbers are pushed in hundredths; toWords scales its number back to plain units before spelling
// it.
static const RDNumericFieldFormatInstance& getNumberFormat()
{
    return RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(RDValueType::number)->number;
}

static const RDNumericFieldFormatInstance& getCurrencyFormat()
{
    return RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(RDValueType::currency)->currency;
}

namespace {

// A code may have several words, as CNY and MAD do, and a word may serve several codes, as 元 does
// for CNY and TWD. So a word means nothing without its code.
struct CurrencyWord {
    std::u16string_view code;
    std::u16string_view word;
};

} // namespace

// Where people often write neither the symbol nor the code.
static constexpr CurrencyWord currencyWords[] = {{u"AED", u"درهم"}, {u"CNY", u"RMB"}, {u"CNY", u"元"},
    {u"EGP", u"جنيه"}, {u"EUR", u"Euro"}, {u"INR", u"Rs."}, {u"JPY", u"円"}, {u"KRW", u"원"}, {u"MAD", u"DH"},
    {u"MAD", u"درهم"}, {u"RON", u"lei"}, {u"RUB", u"руб."}, {u"SAR", u"ريال"}, {u"TRY", u"TL"}, {u"TWD", u"元"},
    {u"UAH", u"грн."}, {u"VND", u"đ"}};

// The text as a number, written as fields show numbers and amounts by default.
static std::optional<double> readText(std::u16string_view text)
{
    const RDNumericFieldFormatInstance& numbers = getNumberFormat();
    const RDNumericFieldFormatInstance& amounts = getCurrencyFormat();
    const auto readWith = [&](std::u16string_view currency) {
        return readNumberText(text,
            {currency, {numbers.thousandSymbol, numbers.decimalSymbol},
                {amounts.thousandSymbol, amounts.decimalSymbol}});
    };
    std::optional<double> number = readWith(amounts.currencySymbol);
    // Further attempts need a text with both a letter and a digit; "abc" and "12.5" go no further.
    // The code comes from the user's locale, whereas the symbol tried above belongs to the default
    // currency format.
    if (KTString code; !number && std::ranges::any_of(text, plat::isLetter) && std::ranges::any_of(text, plat::isDigit)
        && GetLocaleInfoW(plat::LocaleItem::currencyCode, code) && !code.isEmpty()) {
        number = readWith(code); // People write "12,50 EUR" as well as "12,50 €".
        // Only words of the user's own currency are tried, in table order, until one fits: for CNY
        // first RMB, then 元.
        for (const CurrencyWord& word : currencyWords) {
            if (!number && word.code == code.view())
                number = readWith(word.word);
        }
    }
    return number;
}

static bool returnHundredths(
    FLFormulaEvaluator& evaluator, const FLFunctionCall& call, double hundredths, FLValueKind kind)
{
    // Infinity and NaN are refused before anything is popped, so the arguments are still on the
    // stack when the error is raised.
    if (!std::isfinite(hundredths))
        return evaluator.raiseError(codes::numericOverflow);
    evaluator.popValues(call.argumentCount);
    evaluator.pushNumber(hundredths, kind);
    return true;
}

static bool val(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnHundredths(evaluator, call, readLeadingNumber(getText(evaluator, call, 1)), FLValueKind::number);
}

static bool isNumeric(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnBoolean(evaluator, call, readText(getText(evaluator, call, 1)).has_value());
}

// ToNumber and CCur
static bool toNumber(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLValueKind kind = call.id == FLFunctionId::CCur ? FLValueKind::currency : FLValueKind::number;
    const FLFormulaValue& value = evaluator.peekValue(0);
    // True is 1, hence 100 in hundredths.
    if (value.kind == FLValueKind::boolean)
        return returnHundredths(evaluator, call, value.boolean ? 100 : 0, kind);
    if (value.kind != FLValueKind::string)
        return returnHundredths(evaluator, call, evaluator.getNumber(0), kind);
    // The reader's result is already in hundredths and is pushed without scaling.
    std::optional<double> hundredths = readText(value.text);
    return hundredths ? returnHundredths(evaluator, call, *hundredths, kind)
                      : evaluator.raiseError(codes::stringNotNumeric);
}

static bool toWords(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const double number = flFromHundredths(evaluator.getNumber(depthOf(call, 1)));
    const bool isAmount = evaluator.peekValue(depthOf(call, 1)).kind == FLValueKind::currency;
    // The default number of decimals depends on the argument's kind: amounts follow the currency
    // format, plain numbers the number format. A second argument replaces it within -20 to 10.
    std::int32_t decimals = (isAmount ? getCurrencyFormat() : getNumberFormat()).decimalPlaces;
    if (!readInteger(evaluator, call, 2, decimals, -20, 10))
        return evaluator.raiseError(codes::decimalPlacesOutOfRange);
    std::int32_t form = 0;
    if (!readInteger(evaluator, call, 3, form, 0, 2))
        return evaluator.raiseError(codes::wordsFormInvalid);
    KTResult<KTString> words = evaluator.getInterface().getUserFunctions().numberToWords(number, decimals, form);
    if (words.succeeded())
        return returnString(evaluator, call, *words);
    // Two library failures get messages of their own for formulas; other codes are passed on
    // unchanged.
    if (words.code() == codes::libraryMissing)
        return evaluator.raiseError(codes::numberSpellerMissing);
    if (words.code() == codes::libraryDamaged)
        return evaluator.raiseError(codes::numberSpellerDamaged);
    return evaluator.raiseError(words.code());
}

std::span<const FLFunctionRow> getConversionFunctions()
{
    using enum FLFunctionId;
    // The table must be static, since the returned span only points to it.
    static constexpr FLFunctionRow functions[] = {
        {Val, val},
        {IsNumeric, isNumeric},
        {ToNumber, toNumber},
        {CCur, toNumber},
        {ToWords, toWords},
    };
    return functions;
}
