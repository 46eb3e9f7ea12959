// ToText, and the operator & that joins whatever its operands are.
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/texts/FLFormatPictures.h"
#include "messages/formulas.h"
#include "values/PFFormattedValue.h"
#include "values/RDDefaultFieldFormats.h"

static const RDFieldFormatInstance& defaultFormat(RDValueType type)
{
    return *RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type);
}

static const RDNumericFieldFormatInstance& defaultFormat(const FLFormulaValue& amount)
{
    return amount.kind == FLValueKind::currency ? defaultFormat(RDValueType::currency).currency
                                                : defaultFormat(RDValueType::number).number;
}

// formatDouble() gets hundredths. Numbers and currency are passed on as they are, so they hold
// hundredths already, while the integer 7 has to become 700. The factor is a double, which keeps
// large integers from overflowing.
static double hundredthsOf(const FLFormulaValue& amount)
{
    return amount.kind == FLValueKind::integer ? amount.integer * 100.0 : amount.number;
}

// The value as a field of its type would show it. It becomes a text in place, whose memory is used again.
static bool makeText(FLFormulaEvaluator& evaluator, FLFormulaValue& value)
{
    if (value.kind == FLValueKind::string)
        return true;
    constexpr std::uint32_t english = 1033; // Formulas compare the text with "True" in all languages.
    PFFormattedValue formatted({.isPlainText = true});
    // The text's memory travels through mainText and back, so value.text must not be read between
    // the two moves.
    formatted.mainText = std::move(value.text);
    KTCode code;
    switch (value.kind) {
    case FLValueKind::number:
    case FLValueKind::currency:
    case FLValueKind::integer:
        formatted.formatDouble(hundredthsOf(value), defaultFormat(value), false);
        break;
    case FLValueKind::boolean:
        code = formatted.formatBoolean(value.boolean, defaultFormat(RDValueType::boolean).boolean, english);
        break;
    case FLValueKind::date:
        code = formatted.formatDate(value.date, defaultFormat(RDValueType::date).date);
        break;
    case FLValueKind::time:
        formatted.formatTime(value.time, defaultFormat(RDValueType::time).time);
        break;
    case FLValueKind::dateTime:
        code = formatted.formatDateTime(value.date, value.time, defaultFormat(RDValueType::dateTime));
        break;
    default:
        return evaluator.raiseError(codes::errorInFormulaCode);
    }
    value.text = std::move(formatted.mainText);
    value.kind = FLValueKind::string;
    return code.succeeded() || evaluator.raiseReceivedError(code);
}

namespace {

// The arguments of ToText behind the value, in their order.
class Arguments {
public:
    // Values are addressed by their depth on the stack, 0 being the top. In ToText(x, 2, ",") x is
    // at depth 2, so m_left starts at 2 and the next argument is at m_left - 1 = 1. A push shifts
    // the depths, so all arguments must be taken before the result is pushed.
    Arguments(FLFormulaEvaluator& evaluator, const FLFunctionCall& call)
        : m_evaluator(evaluator)
        , m_left(call.argumentCount - 1)
    {
    }

    bool isEmpty() const { return m_left == 0; }
    bool isNextText() const { return m_left > 0 && m_evaluator.peekValue(m_left - 1).kind == FLValueKind::string; }
    std::u16string_view takeText(std::u16string_view fallback)
    {
        return m_left > 0 ? m_evaluator.getString(--m_left) : fallback;
    }
    // There is no fallback here: call it while isEmpty() is false, or the depth becomes -1.
    std::optional<std::int32_t> takeInteger() { return m_evaluator.getInteger(--m_left); }

private:
    FLFormulaEvaluator& m_evaluator;
    int m_left;
};

} // namespace

// The result lies on top of the arguments and takes their place.
static bool returnTop(FLFormulaEvaluator& evaluator, const FLFunctionCall& call)
{
    // With three arguments the result is the fourth of four values, and that one is kept.
    evaluator.keepArgument(call.argumentCount + 1, call.argumentCount + 1);
    return true;
}

// The arguments for a number are an optional picture, the decimals, the thousands and the decimal separator.
static bool formatNumber(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, const FLFormulaValue& value)
{
    const RDNumericFieldFormatInstance& format = defaultFormat(value);
    PFNumberShape shape(format);
    Arguments arguments(evaluator, call);
    // A text right behind the value counts as the picture, so separators can be given just after
    // the decimals.
    const bool hasPicture = arguments.isNextText();
    const std::u16string_view picture = hasPicture ? arguments.takeText({}) : std::u16string_view();
    std::int32_t decimals = RDNumericFieldFormatInstance::mostDecimalPlaces;
    if (!arguments.isEmpty()) {
        const std::optional<std::int32_t> given = arguments.takeInteger();
        if (!given || *given < 0 || *given > decimals)
            return evaluator.raiseError(codes::decimalPlacesOutOfRange);
        decimals = *given;
    }
    if (hasPicture) {
        // The picture can lower the decimals but not raise them. In "0.00" the part from the point
        // on has 3 characters, which makes 2 decimals; without a point, 0 - 1 is raised to 0.
        const std::size_t places = picture.substr(std::min(picture.find(u'.'), picture.size())).size(); // and the point
        decimals = std::min(decimals, std::max(static_cast<std::int32_t>(places) - 1, 0));
    }
    // Rounding has to happen here because formatNumberPicture() cuts decimals that have no place.
    // With 1 decimal and "0.00", 2.34 becomes 2.3 and is shown as "2.30".
    shape.showAndRoundTo(decimals);
    FLPictureSymbols symbols;
    symbols.thousands = arguments.takeText(format.thousandSymbol);
    symbols.decimal = arguments.takeText(format.decimalSymbol);
    if (!arguments.isEmpty())
        return evaluator.raiseError(codes::errorInFormulaCode);

    // From here on the depths in arguments are off by one. The value and the texts taken from the
    // arguments are still read after the push, so the evaluator must leave them in place.
    KTString& result = evaluator.push(FLValueKind::string).text;
    PFFormattedValue formatted;
    if (!hasPicture) {
        // A thousands separator from the arguments has no effect if the default format groups no
        // digits.
        shape.thousandSymbol = format.useThousandsSeparators ? symbols.thousands : std::u16string_view();
        shape.decimalSymbol = symbols.decimal;
        formatted.layout.isPlainText = true;
        formatted.mainText = std::move(result);
        formatted.formatDouble(hundredthsOf(value), format, shape, true);
        result = std::move(formatted.mainText);
        return returnTop(evaluator, call);
    }
    // The picture code needs bare digits with "." as point and adds the wanted separators itself.
    shape.thousandSymbol = {};
    shape.decimalSymbol = u".";
    formatted.formatDouble(hundredthsOf(value), format, shape, true);
    // The fixed leading symbol stays in front of the picture's blanks, while the floating one goes
    // with the first digit.
    result.assign(formatted.fixedLeading.shown);
    symbols.leading = formatted.floatingLeading.shown;
    if (!formatNumberPicture(result, picture, formatted.mainText, symbols))
        return evaluator.raiseError(codes::badNumberPicture);
    result += formatted.floatingTrailing.shown;
    result += formatted.fixedTrailing.shown;
    return returnTop(evaluator, call);
}

// The arguments for a date or time are the picture, the text before noon and the text after it.
static bool formatDateTime(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, const FLFormulaValue& value)
{
    const bool hasDate = value.kind != FLValueKind::time;
    const bool hasTime = value.kind != FLValueKind::date;
    Arguments arguments(evaluator, call);
    const std::u16string_view picture = arguments.takeText({});
    const auto& time = defaultFormat(hasDate ? RDValueType::dateTime : RDValueType::time).time;
    FLPictureDesignators designators {time.amString, time.pmString};
    // A date takes no designators, so further arguments are left over and raise the error below.
    if (hasTime) {
        designators.am = arguments.takeText(designators.am);
        designators.pm = arguments.takeText(designators.pm);
    }
    if (!arguments.isEmpty())
        return evaluator.raiseError(codes::errorInFormulaCode);

    KTString& result = evaluator.push(FLValueKind::string).text;
    result.clear();
    const FLPictureParts parts = !hasTime ? FLPictureParts::date
        : !hasDate                        ? FLPictureParts::time
                                          : FLPictureParts::both;
    // An empty picture has no bad token and would pass as valid, so it is refused here.
    const bool isValid = !picture.empty()
        && formatDateTimePicture(
            result, picture, parts, hasDate ? value.date : noDate, hasTime ? value.time : noTime, designators);
    if (!isValid)
        return evaluator.raiseError(!hasTime ? codes::badDatePicture
                : !hasDate                   ? codes::badTimePicture
                                             : codes::badDateTimePicture);
    return returnTop(evaluator, call);
}

static bool toText(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // The value is the first argument and thus the deepest of them.
    const FLFormulaValue& value = evaluator.peekValue(call.argumentCount - 1);
    if (call.argumentCount == 1)
        return makeText(evaluator, evaluator.keepArgument(1));
    if (value.isNumeric())
        return formatNumber(evaluator, call, value);
    if (value.kind == FLValueKind::date || value.kind == FLValueKind::time || value.kind == FLValueKind::dateTime)
        return formatDateTime(evaluator, call, value);
    return evaluator.raiseError(codes::errorInFormulaCode);
}

bool concatenateTexts(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    // The right operand lies on top, as it was pushed last. Both are turned into texts where they
    // lie, and the left one then grows and stays as the result.
    FLFormulaValue& right = evaluator.peekValue(0);
    FLFormulaValue& left = evaluator.peekValue(1);
    if (!makeText(evaluator, right) || !makeText(evaluator, left))
        return false;
    // Checked before joining, so that no text above the limit is built.
    if (left.text.view().size() + right.text.view().size() > longestString)
        return evaluator.raiseError(codes::stringResultTooLong);
    left.text += right.text;
    evaluator.keepArgument(2);
    return true;
}

std::span<const FLFunctionRow> getTextFunctions()
{
    // The table is static because the span just points to it. concatenateTexts() has no row, as it
    // serves the operator & and is called without a function name.
    static constexpr FLFunctionRow functions[] = {{FLFunctionId::ToText, toText}};
    return functions;
}
