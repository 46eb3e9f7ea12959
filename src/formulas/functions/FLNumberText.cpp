#include "formulas/functions/FLNumberText.h"

#include "ktlib/base/KTText.h"
#include "platform/files/Text.h"

namespace {

// Puts a number together digit by digit.
class Digits {
public:
    void add(char16_t digit)
    {
        m_isEmpty = false;
        if (m_decimals < 0) {
            m_value = m_value * 10 + (digit - u'0');
        } else if (m_value < 1e17) { // what follows makes no difference
            m_value = m_value * 10 + (digit - u'0');
            ++m_decimals;
        }
    }
    void startDecimals() { m_decimals = 0; }
    bool isEmpty() const { return m_isEmpty; }
    double getHundredths() const
    {
        // A whole number and a power of ten are exact, so that 0.29 becomes 29.
        const int decimals = std::max(m_decimals, 0);
        return decimals <= 2 ? m_value * std::pow(10.0, 2 - decimals) : m_value / std::pow(10.0, decimals - 2);
    }

private:
    double m_value = 0;
    int m_decimals = -1; // before the point
    bool m_isEmpty = true;
};

} // namespace

static void trimLeft(std::u16string_view& text)
{
    while (!text.empty() && plat::isBlank(text.front()))
        text.remove_prefix(1);
}

static void trimRight(std::u16string_view& text)
{
    while (!text.empty() && plat::isBlank(text.back()))
        text.remove_suffix(1);
}

// Takes the symbol from one end of the text, with the blanks beside it.
static bool takeCurrency(std::u16string_view& text, std::u16string_view symbol)
{
    if (symbol.empty())
        return false;
    if (text.starts_with(symbol)) {
        text.remove_prefix(symbol.size());
        trimLeft(text);
        return true;
    }
    if (text.ends_with(symbol)) {
        text.remove_suffix(symbol.size());
        trimRight(text);
        return true;
    }
    return false;
}

static bool takeMinus(std::u16string_view& text)
{
    if (text.starts_with(u'-')) {
        text.remove_prefix(1);
    } else if (text.ends_with(u'-')) {
        text.remove_suffix(1);
    } else if (text.size() >= 2 && text.starts_with(u'(') && text.ends_with(u')')) {
        text = text.substr(1, text.size() - 2);
        trimLeft(text);
        trimRight(text);
    } else {
        return false;
    }
    return true;
}

static bool takeSeparator(std::u16string_view& text, std::u16string_view separator)
{
    if (separator.empty() || !StringStartsWith(text, separator, KTCase::ignore))
        return false;
    text.remove_prefix(separator.size());
    return true;
}

static void takeDigits(std::u16string_view& text, Digits& digits)
{
    for (; !text.empty() && plat::isAsciiDigit(text.front()); text.remove_prefix(1))
        digits.add(text.front());
}

std::optional<double> readNumberText(std::u16string_view text, const FLNumberSymbols& symbols)
{
    auto takeAnyCurrency = [&] { return takeCurrency(text, symbols.currency) || takeCurrency(text, u"$"); };
    trimLeft(text);
    trimRight(text);
    bool isAmount = takeAnyCurrency();
    const bool isNegative = takeMinus(text);
    isAmount = isAmount || takeAnyCurrency();

    FLNumberSymbols::Separators separators = isAmount ? symbols.ofAmounts : symbols.ofNumbers;
    if (separators.decimal.empty() || separators.decimal == u" ")
        separators.decimal = symbols.ofNumbers.decimal;

    Digits digits;
    do
        takeDigits(text, digits);
    while (takeSeparator(text, separators.thousands));
    if (takeSeparator(text, separators.decimal)) {
        digits.startDecimals();
        takeDigits(text, digits);
    }
    if (!text.empty() || digits.isEmpty())
        return {};
    return isNegative ? 0 - digits.getHundredths() : digits.getHundredths();
}

double readLeadingNumber(std::u16string_view text)
{
    trimLeft(text);
    Digits digits;
    bool isNegative = false;
    bool hasPoint = false;
    for (const char16_t unit : text) {
        if (plat::isAsciiDigit(unit)) {
            digits.add(unit);
        } else if (unit == u'.' && !hasPoint) {
            hasPoint = true;
            digits.startDecimals();
        } else if (unit == u'-' && !isNegative) {
            isNegative = true;
        } else if (unit != u' ') {
            break;
        }
    }
    return isNegative ? 0 - digits.getHundredths() : digits.getHundredths();
}
