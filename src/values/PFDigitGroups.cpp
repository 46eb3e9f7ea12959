/*
 * Takes typed numbers apart into a whole part without separators and the decimals, and brings the
 * signs around them into a plain form. splitNumber works with given separators and asks areGroups
 * whether a separator really parts thousands. splitForeignNumber tries it with other pairs and
 * accepts ASCII digits only, so other digits have to go through asTyped first. Decimals,
 * currencies and shortened prices are returned as views into the caller's text, which must outlive
 * them.
 */
#include "values/PFDigitGroups.h"

#include "ktlib/base/KTText.h"
#include "platform/files/Text.h"

#include <unicode/uchar.h>

// Groups of thousands, or as in India: 12,34,567.
static bool areGroups(std::u16string_view whole, std::u16string_view separator)
{
    constexpr std::size_t thousand = 3;
    const std::size_t first = whole.find(separator);
    // A leading zero rules out groups, so "0,125" can't be read as 125. The test against three
    // also covers a separator that isn't there, since npos is larger.
    if (first == 0 || first > thousand || whole.front() == u'0')
        return false;
    // Only a comma allows groups of two, and the last group still needs three digits: "12,34,567"
    // passes, "1,234,56" doesn't.
    const std::size_t shortest = separator == u"," ? thousand - 1 : thousand;
    for (whole.remove_prefix(first + separator.size());;) {
        const std::size_t end = whole.find(separator);
        if (end == whole.npos)
            return whole.size() == thousand;
        if (end < shortest || end > thousand)
            return false;
        whole.remove_prefix(end + separator.size());
    }
}

std::optional<PFSplitNumber> splitNumber(std::u16string_view text, const PFNumberSeparators& separators)
{
    auto splitAt = [&](std::size_t point, std::size_t size) {
        const std::u16string_view whole = text.substr(0, point);
        // Without a point the whole text becomes the whole part, and the limit keeps substr from
        // starting behind the end, which would throw.
        return PFSplitNumber {std::u16string(whole), text.substr(std::min(whole.size() + size, text.size()))};
    };
    // An empty sign would be found at position 0 and leave no whole part.
    const std::size_t point = separators.decimal.empty() ? text.npos : text.find(separators.decimal);
    PFSplitNumber number = splitAt(point, separators.decimal.size());
    const std::u16string_view thousands = separators.thousands;
    std::size_t found = thousands.empty() ? number.whole.npos : number.whole.find(thousands);
    if (found == number.whole.npos)
        return number;
    if (!areGroups(number.whole, thousands)) {
        // The separator can be the decimal sign only if no other one was found and it occurs once.
        // With "." for thousands, "7.25" becomes 7 and 25, while "1.2.3" fails.
        const bool isPoint = point == text.npos && (thousands == u"." || thousands == u",");
        return isPoint && text.find(thousands, found + 1) == text.npos ? std::optional(splitAt(found, 1))
                                                                       : std::nullopt;
    }
    // After the erasure the next digit stands at the same position, so the search goes on from
    // there.
    for (; found != number.whole.npos; found = number.whole.find(thousands, found))
        number.whole.erase(found, thousands.size());
    return number;
}

std::optional<PFSplitNumber> splitForeignNumber(std::u16string_view text, std::u16string_view decimal)
{
    // The decimal sign of the locale goes first. If it is a comma, "1,234.50" fails with it,
    // because "234.50" isn't all digits, and then succeeds with a point and commas for thousands.
    for (const std::u16string_view point : {decimal, std::u16string_view(u"."), std::u16string_view(u",")}) {
        for (const std::u16string_view thousands : {u".", u",", u" ", u"'"}) {
            // The point of another country is known only by the separators before it.
            if (thousands == point || (point != decimal && text.find(thousands) == text.npos))
                continue;
            // Decimals tell which sign is which.
            std::optional<PFSplitNumber> number = splitNumber(text, {thousands, point});
            if (number && !number->decimals.empty() && std::ranges::all_of(number->whole, plat::isAsciiDigit)
                && std::ranges::all_of(number->decimals, plat::isAsciiDigit))
                return number;
        }
    }
    return std::nullopt;
}

char16_t asTyped(char16_t unit)
{
    switch (unit) {
    case u'\u00A0':
    case u'\u2009':
    case u'\u202F':
        return u' ';
    case u'\u2019':
        return u'\'';
    case u'\u2212':
    case u'\u2013':
        return u'-';
    case u'\u066B':
        return u'.';
    case u'\u066C':
        return u',';
    default:
        // ICU gives the value of a digit in any script, so U+0663 becomes '3'.
        return unit >= 0x80 && plat::isDigit(unit) ? static_cast<char16_t>(u'0' + u_charDigitValue(unit))
                                                   : plat::toUsualWidth(unit);
    }
}

static bool isInvisible(char16_t unit)
{
    return plat::isInvisibleMark(unit) || (unit >= u'\u200B' && unit <= u'\u200D'); // blanks and joiners
}

std::u16string asTyped(std::u16string_view text)
{
    std::u16string typed(text);
    // The result can be shorter than the text given, so positions in one don't hold in the other.
    std::erase_if(typed, isInvisible);
    for (char16_t& unit : typed)
        unit = asTyped(unit);
    return typed;
}

std::u16string_view currencyIn(std::u16string_view typed, std::u16string_view currency)
{
    auto find = [&] {
        return std::ranges::search(typed, currency, {}, KTFoldCase, KTFoldCase).begin() - typed.begin();
    };
    std::ptrdiff_t found = find();
    // A currency that ends in a point gets a second try without it, so "kr." also finds the "Kr"
    // in "5 Kr".
    if (found == std::ssize(typed) && currency.ends_with(u'.')) {
        currency.remove_suffix(1);
        found = find();
    }
    // If nothing was found, the position is the size of the text, which substr accepts and answers
    // with an empty view.
    return typed.substr(static_cast<std::size_t>(found), currency.size());
}

std::u16string_view withoutDashesForCents(std::u16string_view typed)
{
    // This is the last unit that isn't a dash. In "12.--" it is the point at 2, with a digit
    // before it and dashes behind; in "12-" it is a digit, so the text stays whole.
    const std::size_t point = typed.find_last_not_of(u'-');
    const bool hasDashes = point != typed.npos && point > 0 && point + 1 < typed.size();
    return hasDashes && (typed[point] == u',' || typed[point] == u'.') && plat::isAsciiDigit(typed[point - 1])
        ? typed.substr(0, point)
        : typed;
}
