/*
 * Turns what a user entered for a prompt into stored text, or into a complaint that can be shown.
 * checkPromptValues tests the number of values first, then hands them one by one to a
 * ValueChecker, which sorts them into nulls, ranges and single values. Texts, including both ends
 * of a range, go through checkText: conversion, list, edit mask, then limits. The values are
 * rewritten in place, so after a complaint the earlier ones are already in stored form.
 * describePromptRules words the same limits and mask as advance notice.
 */
#include "prompting/PromptChecks.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/promptpage.h"
#include "platform/files/Text.h"

#include <unordered_set>

// --- Edit masks

namespace {

// One position of a parsed mask, which takes at most one UTF-16 unit. isLiteral keeps an escaped
// character apart from a symbol: \0 takes just the character 0, while 0 takes any ASCII digit.
struct MaskPlace {
    enum class Case { kept, upper, lower };

    char16_t symbol;
    bool isLiteral;
    Case letterCase;

    bool isOptional() const { return !isLiteral && std::u16string_view(u"9?aC#").find(symbol) != std::u16string::npos; }
    bool accepts(char16_t unit) const;
};

bool MaskPlace::accepts(char16_t unit) const
{
    const bool isDigit = plat::isAsciiDigit(unit);
    if (isLiteral)
        return unit == symbol;
    switch (symbol) {
    case u'0':
        return isDigit;
    case u'9':
        return isDigit || unit == u' ';
    case u'#':
        return isDigit || unit == u' ' || unit == u'+' || unit == u'-';
    case u'L':
    case u'?':
        return KTIsAlphaDigit(unit) && !KTIsDigit(unit);
    case u'A':
    case u'a':
        return KTIsAlphaDigit(unit);
    case u'&':
    case u'C':
        return true;
    default:
        return unit == symbol;
    }
}

// The signs > and < add no place but set the case of the unescaped places after them, until the
// next such sign. Escaped characters keep their case, and a backslash that ends the mask stands
// for itself.
std::vector<MaskPlace> parseMask(std::u16string_view mask)
{
    std::vector<MaskPlace> places;
    MaskPlace::Case letterCase = MaskPlace::Case::kept;
    for (std::size_t i = 0; i < mask.size(); ++i) {
        if (mask[i] == u'>' || mask[i] == u'<')
            letterCase = mask[i] == u'>' ? MaskPlace::Case::upper : MaskPlace::Case::lower;
        else if (mask[i] == u'\\' && i + 1 < mask.size())
            places.push_back({mask[++i], true, MaskPlace::Case::kept});
        else
            places.push_back({mask[i], false, letterCase});
    }
    return places;
}

} // namespace

// Matches from the back, because taking a character as early as possible can go wrong. With mask
// 90 and text 5, the optional 9 could take the 5, but then 0 would have nothing left. So the 9 is
// skipped and 0 takes the 5.
std::optional<KTString> applyEditMask(std::u16string_view mask, std::u16string_view text)
{
    const std::vector<MaskPlace> places = parseMask(mask);
    if (text.size() > places.size())
        return std::nullopt;
    // fits[p][t] says whether the places from p on take the text from t on.
    std::vector fits(places.size() + 1, std::vector<bool>(text.size() + 1));
    auto takes = [&](std::size_t p, std::size_t t) {
        return t < text.size() && places[p].accepts(text[t]) && fits[p + 1][t + 1];
    };
    fits.back().back() = true;
    // Row p reads row p + 1, hence the descending order. The one true entry to start from is the
    // end of the mask at the end of the text, so leftover text can't match.
    for (std::size_t p = places.size(); p-- > 0;) {
        for (std::size_t t = 0; t <= text.size(); ++t)
            fits[p][t] = takes(p, t) || (places[p].isOptional() && fits[p + 1][t]);
    }
    if (!fits[0][0])
        return std::nullopt;

    KTString result;
    // fits[p][t] stays true throughout this walk. A place that doesn't take the character is
    // therefore an optional one, and the whole text has been used at the end.
    for (std::size_t p = 0, t = 0; p < places.size(); ++p) {
        if (!takes(p, t))
            continue;
        KTString character(text[t++]);
        if (places[p].letterCase == MaskPlace::Case::upper)
            character.makeUpper();
        else if (places[p].letterCase == MaskPlace::Case::lower)
            character.makeLower();
        result += character;
    }
    return result;
}

static bool hasEditMask(const Prompt& prompt)
{
    // A secret mask is no pattern for the text, so it is neither applied nor described.
    return prompt.kind == PromptValueKind::string && !prompt.editMask.isEmpty() && !isSecretMask(prompt.editMask);
}

// --- Limits

enum class LimitSide { minimum, maximum };

// Returns an empty text where there is no limit.
static KTString getPromptLimit(const Prompt& prompt, LimitSide side)
{
    if (!prompt.hasRangeLimit || prompt.kind == PromptValueKind::boolean)
        return {};
    return side == LimitSide::minimum ? prompt.minimum : prompt.maximum;
}

static KTString describeLimit(const Prompt& prompt, LimitSide side, const PromptingContext& context)
{
    const KTString limit = getPromptLimit(prompt, side);
    const bool isMinimum = side == LimitSide::minimum;
    if (prompt.kind == PromptValueKind::string)
        return promptMessage(isMinimum ? codes::promptMinimumLength : codes::promptMaximumLength, limit);
    return promptMessage(isMinimum ? codes::promptMinimum : codes::promptMaximum, context.display(prompt.kind, limit));
}

// For a string the limit applies to its length: with a minimum of 3, "ab" is compared as the
// number 2 and refused. A value equal to the limit passes.
static bool exceedsLimit(const Prompt& prompt, LimitSide side, KTString value)
{
    const KTString limit = getPromptLimit(prompt, side);
    PromptValueKind kind = prompt.kind;
    if (kind == PromptValueKind::string) {
        kind = PromptValueKind::number;
        value.formatInt32s(value.getCharCount());
    }
    const std::partial_ordering order = comparePromptValues(kind, value, limit);
    return !limit.isEmpty() && (side == LimitSide::minimum ? order < 0 : order > 0);
}

KTString describePromptRules(const Prompt& prompt, const PromptingContext& context)
{
    KTString rules;
    for (const LimitSide side : {LimitSide::minimum, LimitSide::maximum}) {
        if (!getPromptLimit(prompt, side).isEmpty())
            rules += describeLimit(prompt, side, context) + u" ";
    }
    if (hasEditMask(prompt))
        rules += promptMessage(codes::promptMask, prompt.editMask);
    rules.trim();
    return rules;
}

// --- Values

// Browsers write "T" between a date and a time, and leave out seconds that are 0.
static std::optional<KTString> toStoredForm(PromptValueKind kind, KTString text)
{
    constexpr std::int32_t longestText = 65534;
    if (kind == PromptValueKind::string) {
        const bool fits = text.getCharCount() <= longestText && text.view().find(u'\0') == std::u16string::npos;
        return fits ? std::optional(text) : std::nullopt;
    }
    text.trim();
    if (kind == PromptValueKind::time || kind == PromptValueKind::dateTime) {
        text.replace(u"T", u" ");
        // A single colon means that the seconds were left out: 09:30 becomes 09:30:00.
        if (std::ranges::count(text.view(), u':') == 1)
            text += u":00";
    }
    // Going to a value and back gives differently typed texts of one value the same form, which
    // the comparison with the list relies on.
    KTResult<plat::Variant> value = promptTextToValue(kind, text);
    KTResult<KTString> stored = value.failed() ? value.code() : promptValueToText(kind, *value);
    if (stored.failed()) {
        // The failure becomes a complaint to the user, so the error stored for it is dropped.
        KTRIgnoreError();
        return std::nullopt;
    }
    // The value can be read here because stored would have failed along with it. A number such as
    // 1e307 is finite itself but overflows a double when multiplied by 100, so it is refused.
    const double* number = value->getIf<double>();
    if (stored->isEmpty() || (number && !std::isfinite(*number * 100))) // the engine holds hundredths
        return std::nullopt;
    return stored.take();
}

static KTCode getKindComplaint(PromptValueKind kind)
{
    if (kind == PromptValueKind::number || kind == PromptValueKind::currency)
        return codes::promptNotANumber;
    const bool isMoment = kind != PromptValueKind::string && kind != PromptValueKind::boolean;
    return isMoment ? codes::promptNotADate : codes::promptNotAValue;
}

namespace {

// The checks return a complaint, or an empty text.
class ValueChecker {
public:
    ValueChecker(const Prompt& prompt, const PromptingContext& context)
        : m_prompt(prompt)
        , m_context(context)
    {
        for (const PromptRow& row : prompt.rows)
            m_listed.insert(row.value);
    }

    KTString check(PromptValue&) const;

private:
    KTString checkText(KTString&) const;
    KTString checkRange(PromptValue&) const;

    const Prompt& m_prompt;
    const PromptingContext& m_context;
    // Views into the prompt's rows, which must stay unchanged as long as the checker is in use.
    // Checking changes the prompt's values but not its rows.
    std::unordered_set<std::u16string_view> m_listed;
};

// A listed value needs neither allowsCustomValues nor a fitting mask, but the limits still apply
// to it. The text is replaced before the limits are tested, since they are compared with the
// stored form.
KTString ValueChecker::checkText(KTString& text) const
{
    std::optional<KTString> stored = toStoredForm(m_prompt.kind, text);
    if (!stored)
        return promptMessage(getKindComplaint(m_prompt.kind));
    if (!m_listed.contains(*stored)) {
        if (!m_prompt.allowsCustomValues)
            return promptMessage(codes::promptNotInList);
        if (hasEditMask(m_prompt) && !(stored = applyEditMask(m_prompt.editMask, text)))
            return promptMessage(codes::promptMask, m_prompt.editMask);
    }
    text = *stored;
    for (const LimitSide side : {LimitSide::minimum, LimitSide::maximum}) {
        if (exceedsLimit(m_prompt, side, text))
            return describeLimit(m_prompt, side, m_context);
    }
    return {};
}

// An open end is skipped, so whatever text it holds goes unchecked. The ends are compared after
// both are in stored form; equal ends are accepted, even if a bound is excluded.
KTString ValueChecker::checkRange(PromptValue& range) const
{
    if (!m_prompt.allowsRangeValues)
        return promptMessage(codes::promptRangeRefused);
    const bool hasStart = range.startBound != PromptValue::Bound::none;
    const bool hasEnd = range.endBound != PromptValue::Bound::none;
    KTString complaint = hasStart ? checkText(range.start) : KTString();
    if (complaint.isEmpty() && hasEnd)
        complaint = checkText(range.end);
    if (complaint.isEmpty() && hasStart && hasEnd && comparePromptValues(m_prompt.kind, range.start, range.end) > 0)
        return promptMessage(codes::promptRangeReversed);
    return complaint;
}

KTString ValueChecker::check(PromptValue& value) const
{
    if (value.isNull)
        return m_prompt.allowsNull ? KTString() : promptMessage(codes::promptNullRefused);
    if (value.isRange)
        return checkRange(value);
    // A single value is refused just when ranges are allowed and discrete values are not.
    if (m_prompt.allowsRangeValues && !m_prompt.allowsDiscreteValues)
        return promptMessage(codes::promptRangeNeeded);
    return checkText(value.start);
}

} // namespace

KTString checkPromptValues(Prompt& prompt, const PromptingContext& context)
{
    if (prompt.values.empty())
        return promptMessage(codes::promptValueMissing);
    if (prompt.values.size() > 1 && !prompt.allowsMultipleValues)
        return promptMessage(codes::promptOnlyOneValue);
    // A prompt that allows ranges may have 32767 values instead of 65535, even if they are all
    // single ones.
    if (prompt.values.size() > (prompt.allowsRangeValues ? UINT16_MAX / 2 : UINT16_MAX)) // what a file can hold
        return promptMessage(codes::promptTooManyValues);
    const ValueChecker checker(prompt, context);
    for (PromptValue& value : prompt.values) {
        if (KTString complaint = checker.check(value); !complaint.isEmpty())
            return complaint;
    }
    return {};
}
