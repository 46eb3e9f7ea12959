// Numbers: arithmetic, rounding, chance.
#include "formulas/base/FLFunctionTables.h"
#include "formulas/functions/FLArguments.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

// Leaves a number in place of all arguments, of the kind that the first one has.
static bool returnInKind(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, double hundredths)
{
    FLFormulaValue& result = evaluator.keepArgument(call.argumentCount);
    if (result.kind == FLValueKind::integer)
        result.kind = FLValueKind::number;
    result.number = hundredths;
    return true;
}

// --- Arithmetic

static bool remainder(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const double number = evaluator.getNumber(1);
    const double divisor = evaluator.getNumber(0);
    if (divisor == 0)
        return evaluator.raiseError(codes::divisionByZero);
    constexpr double firstInexact = 0x1p53; // larger numbers of hundredths are rounded, and count as whole numbers
    if (std::fabs(number) >= firstInexact && std::fmod(divisor, 100) == 0)
        return returnInKind(evaluator, call, flTimes100(std::fmod(std::round(number / 100), divisor / 100)));
    const double count = NormalizeNumber(number / divisor);
    const double whole = std::trunc(count);
    return returnInKind(evaluator, call, whole == count ? 0 : AddNumbers(number, -whole * divisor));
}

static bool abs(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnInKind(evaluator, call, std::fabs(evaluator.getNumber(0)));
}

static bool integerPart(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnInKind(evaluator, call, flTimes100(std::floor(flWithoutNoise(evaluator.getNumber(0)))));
}

static bool sign(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const double number = evaluator.getNumber(0);
    return returnNumber(evaluator, call, (number > 0) - (number < 0));
}

template <double function(double)>
static bool elementary(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnNumber(evaluator, call, function(flFromHundredths(evaluator.getNumber(0))));
}

static bool squareRoot(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    if (evaluator.getNumber(0) < 0)
        return evaluator.raiseError(codes::sqrNegative);
    return elementary<std::sqrt>(evaluator, call);
}

static bool logarithm(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    if (evaluator.getNumber(0) <= 0)
        return evaluator.raiseError(codes::logNotPositive);
    return elementary<std::log>(evaluator, call);
}

bool power(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const double base = flFromHundredths(evaluator.getNumber(1));
    const double exponent = flFromHundredths(evaluator.getNumber(0));
    // For these, std::pow raises a signal in hosts that have asked for it.
    if ((base < 0 && exponent != std::trunc(exponent)) || (base == 0 && exponent < 0))
        return evaluator.raiseError(codes::numericOverflow);
    return returnNumber(evaluator, call, std::pow(base, exponent));
}

// A positive seed asks for the next number, 0 for the last one again, a negative one starts a sequence of its own.
static bool random(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    FLRandomGenerator& generator = evaluator.getRandomGenerator();
    const double seed = hasArgument(call, 1) ? flFromHundredths(evaluator.getNumber(0)) : 1;
    if (seed > 0)
        generator.next();
    else if (seed < 0)
        generator.seed(seed);
    return returnNumber(evaluator, call, generator.value());
}

static bool toBoolean(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnBoolean(evaluator, call, evaluator.getNumber(0) != 0);
}

static bool color(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t color = 0; // black without arguments
    for (int argument = call.argumentCount; argument > 0; --argument) { // blue, the last one, is the highest byte
        std::int32_t part = 0;
        if (!readInteger(evaluator, call, argument, part, 0, 255))
            return evaluator.raiseError(codes::characterNumberOutOfRange);
        color = color * 256 + part;
    }
    return returnNumber(evaluator, call, color);
}

// --- Roman numerals

namespace {

struct RomanDigits {
    int value;
    int form; // the lowest one that may write the value so
    std::u16string_view letters;
};

} // namespace

static constexpr RomanDigits romanDigits[] = {{1000, 0, u"M"}, {999, 4, u"IM"}, {995, 3, u"VM"}, {990, 2, u"XM"},
    {950, 1, u"LM"}, {900, 0, u"CM"}, {500, 0, u"D"}, {499, 4, u"ID"}, {495, 3, u"VD"}, {490, 2, u"XD"},
    {450, 1, u"LD"}, {400, 0, u"CD"}, {100, 0, u"C"}, {99, 2, u"IC"}, {95, 1, u"VC"}, {90, 0, u"XC"}, {50, 0, u"L"},
    {49, 2, u"IL"}, {45, 1, u"VL"}, {40, 0, u"XL"}, {10, 0, u"X"}, {9, 0, u"IX"}, {5, 0, u"V"}, {4, 0, u"IV"},
    {1, 0, u"I"}};

static bool roman(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    double rest = std::trunc(flWithoutNoise(evaluator.getNumber(depthOf(call, 1))));
    if (!(rest >= 0 && rest <= 3999))
        return evaluator.raiseArgumentError(u"Roman", 1, call.argumentCount);
    const double form = hasArgument(call, 2) ? std::trunc(flWithoutNoise(evaluator.getNumber(0))) : 0;
    if (!(form >= 0 && form <= 4))
        return evaluator.raiseArgumentError(u"Roman", 2, call.argumentCount);

    KTString& numeral = startResult(evaluator);
    for (const RomanDigits& digits : romanDigits) {
        for (; digits.value <= rest && digits.form <= form; rest -= digits.value)
            numeral += digits.letters;
    }
    return returnResult(evaluator, call);
}

// --- Rounding

template <double rounding(double, int)>
static bool roundAtDecimals(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t decimals = 0;
    if (!readInteger(evaluator, call, 2, decimals, -20, 10))
        return evaluator.raiseError(codes::decimalPlacesOutOfRange);
    return returnInKind(evaluator, call, rounding(evaluator.getNumber(depthOf(call, 1)), decimals));
}

// To a multiple of the second argument. Negative numbers are rounded as positive ones are.
static bool roundToMultiple(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const double number = evaluator.getNumber(depthOf(call, 1));
    const double unit = hasArgument(call, 2) ? std::fabs(evaluator.getNumber(0)) : 100;
    if (unit == 0) {
        if (call.id == FLFunctionId::Floor && number != 0)
            return evaluator.raiseError(codes::divisionByZero);
        return returnInKind(evaluator, call, 0);
    }

    double count = NormalizeNumber(std::fabs(number) / unit);
    if (call.id == FLFunctionId::Ceiling)
        count = std::ceil(count);
    else if (call.id == FLFunctionId::Floor)
        count = std::floor(count);
    else
        count = flRoundToWhole(count);
    return returnInKind(evaluator, call, number < 0 ? 0 - count * unit : count * unit);
}

std::span<const FLFunctionRow> getMathFunctions()
{
    using enum FLFunctionId;
    static constexpr FLFunctionRow functions[] = {
        {Remainder, remainder},
        {Abs, abs},
        {Int, integerPart},
        {Sgn, sign},
        {Sin, elementary<std::sin>},
        {Cos, elementary<std::cos>},
        {Tan, elementary<std::tan>},
        {Atn, elementary<std::atan>},
        {Sqr, squareRoot},
        {Exp, elementary<std::exp>},
        {Log, logarithm},
        {Rnd, random},
        {Roman, roman},
        {Round, roundAtDecimals<flRoundAt>},
        {Truncate, roundAtDecimals<flTruncateAt>},
        {RoundUp, roundAtDecimals<flRoundAwayAt>},
        {Ceiling, roundToMultiple},
        {Floor, roundToMultiple},
        {MRound, roundToMultiple},
        {Color, color},
        {CBool, toBoolean},
    };
    return functions;
}
