// Numbers and amounts as text.
#include "ktlib/base/KTNumber.h"
#include "values/FLNumbers.h"
#include "values/PFFormattedValue.h"
#include "values/PFSuppressedZero.h"

#include <charconv>

static constexpr int mostDecimals = RDNumericFieldFormatInstance::mostDecimalPlaces;

// From here on numbers are shown with an exponent.
static constexpr double firstScientific = 1e17;

// Halves are rounded away from zero. Codes that aren't known don't round.
static double roundHundredths(double hundredths, VXRoundingType type)
{
    constexpr double exactBelow = 1e14;
    // The limit also keeps the cast to an integer in range; NaN fails the comparison and goes on
    // below.
    if (std::fabs(hundredths) < exactBelow) { // most numbers have nothing to round
        const auto whole = static_cast<std::int64_t>(hundredths);
        // Whole hundredths need no rounding to hundredths or finer, nor whole units to units: 1200
        // passes, 1250 to units doesn't. The way through the integer also turns a negative zero
        // into a plain one.
        if (whole == hundredths && (type <= vxRoundToHundredth || (type == vxRoundToUnit && whole % 100 == 0)))
            return static_cast<double>(whole);
    }
    hundredths = NormalizeNumber(hundredths);
    // The distance from vxRoundToUnit is the number of decimals kept: 2 for hundredths, 0 for
    // units and less than zero for tens and above.
    return type >= vxRoundToTenBillionth && type <= vxRoundToMillion ? flRoundAt(hundredths, vxRoundToUnit - type)
                                                                     : hundredths;
}

// --- The shape of the digits

PFNumberShape::PFNumberShape(const RDNumericFieldFormatInstance& format)
    : decimalPlaces(std::min<int>(format.decimalPlaces, mostDecimals))
    , roundingType(format.roundingType)
    , thousandSymbol(format.useThousandsSeparators ? format.thousandSymbol.view() : std::u16string_view())
    , decimalSymbol(format.decimalSymbol)
{
}

// Sets both together, so writeNumber neither cuts decimals off nor fills up with zeros behind the
// rounding. Counts out of range are clamped, such as the negative ones that showAllDecimals gets
// for large round numbers.
void PFNumberShape::showAndRoundTo(int decimals)
{
    decimalPlaces = std::clamp(decimals, 0, mostDecimals);
    roundingType = static_cast<VXRoundingType>(vxRoundToUnit - decimalPlaces);
}

// A double holds that many digits as they were; what follows is noise. Up to 2^53 hundredths, one more is exact.
static int countExactDigits(double number) { return number < 1e13 ? 15 : 16; }

void PFNumberShape::showAllDecimals(double hundredths)
{
    // Rounding first drops noise behind the tenth decimal, which would otherwise count as
    // significant.
    const double number = HundredthsToNumber(std::fabs(roundHundredths(hundredths, vxRoundToTenBillionth)));
    // Written as a negation so that NaN also leaves the shape as it is.
    if (!(number < firstScientific))
        return;
    char digits[32]; // 1.23400000000000e+02
    // One digit stands before the point, so the precision is one less than the digits wanted.
    const int precision = countExactDigits(number) - 1;
    char* end = std::to_chars(digits, std::end(digits), number, std::chars_format::scientific, precision).ptr;
    const std::string_view written(digits, static_cast<std::size_t>(end - digits));
    const std::size_t mantissaEnd = written.find('e');
    int exponent = 0;
    // std::from_chars reads a minus but no plus, so the plus is skipped.
    std::from_chars(digits + mantissaEnd + (written[mantissaEnd + 1] == '+' ? 2 : 1), end, exponent);
    const std::size_t last = written.find_last_not_of("0.", mantissaEnd - 1);
    // For 123.4 the last digit that counts is the 4 at index 4, which makes 3 decimals of the
    // mantissa; less the exponent 2, one decimal remains. Zero and mantissas of one digit have
    // none.
    const int significantDecimals = last == written.npos || last == 0 ? 0 : static_cast<int>(last) - 1;
    // The format's own decimals are the least that is shown: 5 with two places stays at two.
    showAndRoundTo(std::max(decimalPlaces, significantDecimals - exponent));
}

// --- Digits

static void append(KTString& text, std::string_view digits)
{
    for (const char digit : digits)
        text += static_cast<char16_t>(digit);
}

static void appendDecimals(KTString& text, std::string_view decimals, int zerosBehind, std::u16string_view point)
{
    // Without decimals there is no decimal sign either.
    if (decimals.empty() && zerosBehind <= 0)
        return;
    text += point;
    append(text, decimals);
    for (int i = 0; i < zerosBehind; ++i)
        text += u'0';
}

static void appendGrouped(KTString& text, std::string_view whole, std::u16string_view thousandSymbol)
{
    while (whole.size() > 3 && !thousandSymbol.empty()) {
        // The first group takes what is left over from threes, so no separator can lead: 7 digits
        // give 1, then 3, and the last 3 are written after the loop.
        const std::size_t count = (whole.size() - 1) % 3 + 1;
        append(text, whole.substr(0, count));
        text += thousandSymbol;
        whole.remove_prefix(count);
    }
    append(text, whole);
}

// Handles whole hundredths with integer arithmetic, from the last digit to the first. Returns false for other numbers.
static bool writeWholeHundredths(
    KTString& text, double hundredths, const PFNumberShape& shape, int decimals, bool useLeadingZero)
{
    constexpr double exactBelow = 9007199254740992.0; // 2^53
    // The number must not be negative, as writeNumber sees to. Hundredths hold no more than two
    // decimals, and the loop below writes symbols of one unit only; the rest goes the general way.
    if (!(hundredths < exactBelow) || hundredths != std::trunc(hundredths) || decimals > 2
        || shape.thousandSymbol.size() > 1 || shape.decimalSymbol.size() > 1)
        return false;
    const std::uint64_t unit = decimals == 0 ? 100 : decimals == 1 ? 10 : 1;
    auto digits = static_cast<std::uint64_t>(hundredths);
    // Hundredths that the decimals don't cover, such as 1250 with none, are refused before the
    // text is touched.
    if (digits % unit != 0)
        return false;
    digits /= unit;

    const int zerosBehind = shape.decimalPlaces - decimals;
    char16_t written[64];
    // The digits are built from the end of the buffer, so the zeros behind the rounded decimals
    // come first.
    char16_t* first = std::end(written) - zerosBehind;
    std::fill_n(first, zerosBehind, u'0');
    auto writeDigit = [&] {
        *--first = static_cast<char16_t>(u'0' + digits % 10);
        digits /= 10;
    };
    for (int i = 0; i < decimals; ++i)
        writeDigit();
    if (shape.decimalPlaces > 0 && !shape.decimalSymbol.empty())
        *--first = shape.decimalSymbol.front();
    // Writes the last whole digit, even a zero if one is wanted or nothing else would be shown: 50
    // hundredths give "0.50" or ".50".
    if (digits > 0 || useLeadingZero || shape.decimalPlaces == 0)
        writeDigit();
    for (int count = 1; digits > 0; ++count) {
        // One whole digit is written already, so the count starts at 1 and each separator follows
        // three digits: 123456789 hundredths give "1,234,567.89".
        if (count % 3 == 0 && !shape.thousandSymbol.empty())
            *--first = shape.thousandSymbol.front();
        writeDigit();
    }
    text += std::u16string_view(first, std::end(written));
    return true;
}

static void writeScientific(KTString& text, double number, const PFNumberShape& shape, int decimals)
{
    // There are no digits to lay out here. A sign, if any, stands in the texts beside the number.
    if (!std::isfinite(number))
        return append(text, "Infinity");
    char digits[64];
    char* end = std::to_chars(digits, std::end(digits), number, std::chars_format::scientific, decimals).ptr;
    const std::string_view written(digits, static_cast<std::size_t>(end - digits));
    const std::size_t exponent = written.find('e');
    append(text, written.substr(0, 1));
    // With no decimals there is no point, and a cut at 2 would start inside the exponent. From
    // "1.50e+17" it takes "50".
    appendDecimals(
        text, decimals > 0 ? written.substr(2, exponent - 2) : "", shape.decimalPlaces - decimals, shape.decimalSymbol);
    append(text, written.substr(exponent));
}

// Writes the magnitude of a number that is already rounded.
static void writeNumber(KTString& text, double hundredths, const PFNumberShape& shape, bool useLeadingZero)
{
    const int places = shape.decimalPlaces;
    const int kept = shape.roundingType == 0 ? 0 : RDNumericFieldFormatInstance::decimalsOfRounding(shape.roundingType);
    if (places < kept)
        hundredths = flTruncateAt(hundredths, places); // rounding twice would make 0.5 of 0.449
    // Only decimals that survived the rounding come from the number; the places behind them become
    // zeros. With four places and rounding to hundredths, 1.25 gives "1.2500".
    int decimals = kept > 0 ? std::min(kept, places) : places;

    hundredths = std::fabs(hundredths);
    if (writeWholeHundredths(text, hundredths, shape, decimals, useLeadingZero))
        return;
    const double number = HundredthsToNumber(hundredths);
    if (!(number < firstScientific))
        return writeScientific(text, number, shape, decimals);

    int wholeDigits = 0;
    for (double rest = number; rest >= 1; rest /= 10)
        ++wholeDigits;
    // Whole digits use up the exact ones: 1234567.891 has 7 of 15, so at most 8 decimals are
    // written and further places are filled with zeros.
    decimals = std::clamp(countExactDigits(number) - wholeDigits, 0, decimals);
    char digits[64];
    const char* end = std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, decimals).ptr;
    std::string_view written(digits, static_cast<std::size_t>(end - digits));
    const std::string_view whole = written.substr(0, written.find('.'));
    // A zero before the point may go only if decimals follow, or else nothing would be left.
    if (useLeadingZero || places == 0 || whole != "0")
        appendGrouped(text, whole, shape.thousandSymbol);
    // Removes the whole part and the point; without decimals there is no point, hence the limit.
    written.remove_prefix(std::min(whole.size() + 1, written.size()));
    appendDecimals(text, written, places - decimals, shape.decimalSymbol);
}

// True when the format has a text of its own for zero. It keeps clear of the decimals of other values.
static bool writeZeroText(KTString& text, const RDNumericFieldFormatInstance& format, int decimalPlaces)
{
    // The default name stands for no text of its own, and the digits are written as usual.
    if (format.zeroValueString == RDNumericFieldFormatInstance::defaultFormatName)
        return false;
    text += format.zeroValueString;
    for (int i = 0; i < decimalPlaces; ++i)
        text += u' ';
    return true;
}

// Decimals, if any are wanted, are zeros.
static void writeInteger(KTString& text, double number, double hundredths, const RDNumericFieldFormatInstance& format)
{
    PFNumberShape shape(format);
    // The callers have rounded already, so this only keeps writeNumber from cutting anything off.
    shape.roundingType = vxRoundToUnit;
    // Asks the number itself, not the rounded one: 4 rounded to tens shows the digit 0, not the
    // text for zero.
    if (number != 0 || !writeZeroText(text, format, shape.decimalPlaces))
        writeNumber(text, hundredths, shape, true);
}

void PFFormattedValue::formatDouble(double hundredths, const RDNumericFieldFormatInstance& format, bool showsSymbol)
{
    formatDouble(hundredths, format, PFNumberShape(format), showsSymbol);
}

void PFFormattedValue::formatDouble(
    double hundredths, const RDNumericFieldFormatInstance& format, const PFNumberShape& shape, bool showsSymbol)
{
    // Rounding comes before the choice of the sign, so -0.004 rounded to hundredths is a zero
    // without a minus.
    hundredths = roundHundredths(hundredths, shape.roundingType);
    // startNumber empties mainText and puts in what stands in front, so the digits must come after
    // it and before endNumber. A reversed sign marks the positive numbers instead.
    startNumber(format, format.displayReverseSign ? hundredths > 0 : hundredths < 0, showsSymbol);
    if (hundredths != 0 || !writeZeroText(mainText, format, shape.decimalPlaces))
        writeNumber(mainText, hundredths, shape, format.useLeadingZero);
    endNumber();
}

void PFFormattedValue::formatInteger(std::int32_t number, const RDNumericFieldFormatInstance& format)
{
    const double rounded = roundHundredths(flTimes100(number), format.roundingType);
    startNumber(format, format.displayReverseSign ? rounded > 0 : rounded < 0, layout.showsCurrencySymbol);
    writeInteger(mainText, number, rounded, format);
    endNumber();
}

void PFFormattedValue::formatInteger(std::uint32_t number, const RDNumericFieldFormatInstance& format)
{
    // An unsigned number has no sign to choose, and the rounding of the format isn't applied to
    // it.
    startNumber(format, std::nullopt, layout.showsCurrencySymbol);
    writeInteger(mainText, number, flTimes100(number), format);
    endNumber();
}

bool isSuppressedZero(RDValueType type, const void* value, const RDFieldFormatInstance& format)
{
    const RDNumericFieldFormatInstance& numeric = type == RDValueType::currency ? format.currency : format.number;
    // A missing value is not a zero, so it isn't suppressed here.
    if (!numeric.suppressIfZero || !value || !isNumericType(type))
        return false;
    // Rounds as the formatting does, so a value that would merely look like zero is suppressed
    // too: 0.004 at two decimals.
    auto isZero = [&](double hundredths) { return roundHundredths(hundredths, numeric.roundingType) == 0; };
    switch (type) {
    case RDValueType::int8u: // which aren't rounded
        return readValue<std::uint8_t>(value) == 0;
    case RDValueType::int16u:
        return readValue<std::uint16_t>(value) == 0;
    case RDValueType::int32u:
        return readValue<std::uint32_t>(value) == 0;
    case RDValueType::int8s:
        return isZero(flTimes100(readValue<std::int8_t>(value)));
    case RDValueType::int16s:
        return isZero(flTimes100(readValue<std::int16_t>(value)));
    case RDValueType::int32s:
        return isZero(flTimes100(readValue<std::int32_t>(value)));
    default:
        // The remaining numeric types are read as a double that already holds hundredths.
        return isZero(readValue<double>(value));
    }
}

// --- Symbols and signs beside the digits

static void append(PFSideText& side, std::u16string_view text, bool isShown)
{
    // The layout gets the text even if it isn't shown, so positive and negative numbers can keep
    // the same space beside them.
    side.layout += text;
    if (isShown)
        side.shown += text;
}

static void putInFront(PFSideText& side, std::u16string_view text, bool isShown)
{
    side.layout = KTString(text) + side.layout;
    if (isShown)
        side.shown = KTString(text) + side.shown;
}

// A fixed symbol and a floating one go to separate sides, which startNumber and endNumber treat
// differently. Any other type of symbol adds nothing.
void PFFormattedValue::addCurrencySymbol(const RDNumericFieldFormatInstance& format, bool isShown)
{
    const bool isLeading = format.isCurrencyLeading();
    if (format.currencySymbolType == vxCSTFixedSymbol) {
        append(isLeading ? fixedLeading : fixedTrailing, format.currencySymbol, isShown);
        (isLeading ? fixedLeadingIsInsideSign : fixedTrailingIsInsideSign) = format.isCurrencyInsideNegative();
    } else if (format.currencySymbolType == vxCSTFloatingSymbol) {
        append(isLeading ? floatingLeading : floatingTrailing, format.currencySymbol, isShown);
    }
}

// Must run after addCurrencySymbol, because the sign is placed relative to a symbol that is
// already in the side text. Brackets pass through both halves, one for each side.
void PFFormattedValue::addSign(const RDNumericFieldFormatInstance& format, bool isShown)
{
    const bool isFixed = format.currencySymbolType == vxCSTFixedSymbol;
    const VXNegativeType type = format.negativeType;
    if (type == vxLeadingMinus || type == vxBracketed) {
        const char16_t* sign = type == vxBracketed ? u"(" : u"-";
        if (format.currencyPosition == vxLeadingCurrencyOutsideNegative)
            putInFront(isFixed ? fixedLeading : floatingLeading, sign, isShown);
        else
            append(floatingLeading, sign, isShown);
    }
    if (type == vxTrailingMinus || type == vxBracketed) {
        const char16_t* sign = type == vxBracketed ? u")" : u"-";
        if (format.currencyPosition == vxTrailingCurrencyOutsideNegative)
            append(isFixed ? fixedTrailing : floatingTrailing, sign, isShown);
        else
            putInFront(floatingTrailing, sign, isShown);
    }
}

static void moveTo(KTString& text, PFSideText& side)
{
    // A text that is only reserved stays in the layout. One that is shown moves into the main text
    // and leaves both, or else it would take its space twice.
    if (side.shown.isEmpty())
        return;
    text += side.shown;
    side.layout.clear();
    side.shown.clear();
}

// Numbers that never have a sign reserve no space for one.
void PFFormattedValue::startNumber(
    const RDNumericFieldFormatInstance& format, std::optional<bool> isNegative, bool showsSymbol)
{
    // The side texts are only added to from here on, so they must be empty before a number starts,
    // or symbols and signs would pile up.
    layout.allowsClipping = format.allowFieldClipping;
    // A symbol is hidden only if the format wants one per page and the caller says it isn't due;
    // its space is still reserved.
    addCurrencySymbol(format, showsSymbol || !format.useOneSymbolPerPage);
    if (isNegative)
        addSign(format, *isNegative);
    // These texts come after the sign, so they end up outside it: the first behind the number, the
    // second in front.
    if (!format.auxiliaryTextFirst.isEmpty())
        append(floatingTrailing, format.auxiliaryTextFirst, true);
    if (!format.auxiliaryTextSecond.isEmpty())
        putInFront(floatingLeading, format.auxiliaryTextSecond, true);

    mainText.clear();
    if (layout.isPlainText)
        moveTo(mainText, fixedLeading);
    // The fixed text has gone in before, so it stands outermost. With right alignment only the
    // floating text joins the digits.
    if (layout.isPlainText || layout.alignment == vxRightAlign)
        moveTo(mainText, floatingLeading);
}

void PFFormattedValue::endNumber()
{
    // Mirrors startNumber: the floating text follows the digits first and the fixed one comes
    // last. In a field that isn't plain text, the fixed one stays beside the main text.
    if (layout.isPlainText || layout.alignment == vxLeftAlign)
        moveTo(mainText, floatingTrailing);
    if (layout.isPlainText)
        moveTo(mainText, fixedTrailing);
}
