#include "formulas/evaluator/FLConstantSet.h"

// Keys of long texts are hashes, and two texts may share one. Those of short texts are their letters.
static constexpr std::uint64_t isHash = std::uint64_t {1} << 63;

// The same for texts that differ in case or in trailing blanks only; none for others than ASCII. Inline, since a call
// returns an optional in memory, written in two parts and read as one, for which processors wait.
[[gnu::always_inline]] static inline std::optional<std::uint64_t> keyOf(std::u16string_view text)
{
    while (text.ends_with(u' ') || text.ends_with(u'\t'))
        text.remove_suffix(1);
    constexpr std::uint64_t spread = 0x9E3779B97F4A7C15;
    const bool isShort = text.size() <= sizeof(std::uint64_t);
    std::uint64_t key = 0;
    std::uint32_t units = 0;
    for (const char16_t unit : text) {
        units |= unit;
        const bool isCapital = static_cast<std::uint32_t>(unit - u'A') < 26;
        key = (isShort ? key << 8 : key * spread) + unit + (isCapital ? u'a' - u'A' : 0);
    }
    if (units >= 0x80)
        return {};
    return isShort ? key : key | isHash;
}

std::optional<FLTextSet> FLTextSet::create(const FLFormulaValue& array)
{
    if (array.kind != FLValueKind::array || array.parts->elementKind != FLValueKind::string)
        return {};
    std::vector<std::pair<std::uint64_t, const KTString*>> texts;
    for (const FLFormulaValue& element : array.elements()) {
        std::optional<std::uint64_t> key = keyOf(element.text);
        if (!key)
            return {};
        texts.emplace_back(*key, &element.text);
    }
    std::ranges::sort(texts);
    FLTextSet set;
    for (const auto& [key, text] : texts) {
        set.m_keys.push_back(key);
        set.m_texts.push_back(text);
    }
    return set;
}

std::optional<bool> FLTextSet::contains(std::u16string_view text, bool caseSensitive) const
{
    std::optional<std::uint64_t> key = keyOf(text);
    if (!key)
        return {};
    constexpr std::size_t few = 32;
    bool isThere = false;
    if (m_keys.size() > few) {
        isThere = std::ranges::binary_search(m_keys, *key);
    } else { // looks at all, as a way out in between can't be foreseen and costs more
        for (const std::uint64_t one : m_keys)
            isThere |= one == *key;
    }
    if (!isThere || !(caseSensitive || *key & isHash))
        return isThere;
    const auto same = std::ranges::equal_range(m_keys, *key);
    const auto texts = std::span(m_texts).subspan(static_cast<std::size_t>(same.begin() - m_keys.begin()), same.size());
    return std::ranges::any_of(
        texts, [&](const KTString* one) { return compareStrings(text, FLCompareOp::equal, *one, caseSensitive); });
}

std::optional<FLNumberSet> FLNumberSet::create(const FLFormulaValue& array)
{
    if (array.kind != FLValueKind::array || array.parts->elementKind != FLValueKind::number)
        return {};
    FLNumberSet set;
    for (const FLFormulaValue& element : array.elements()) {
        if (!std::isfinite(element.number))
            return {};
        set.m_numbers.push_back(element.number);
    }
    std::ranges::sort(set.m_numbers);
    return set;
}

bool FLNumberSet::contains(double number) const
{
    const double margin = std::fabs(number) * 1e-12; // Only closer neighbours can count as equal.
    for (auto near = std::ranges::lower_bound(m_numbers, number - margin);
         near != m_numbers.end() && *near <= number + margin; ++near) {
        if (compareNumbers(number, FLCompareOp::equal, *near))
            return true;
    }
    return false;
}
