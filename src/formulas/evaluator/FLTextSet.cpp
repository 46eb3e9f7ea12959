#include "formulas/evaluator/FLTextSet.h"

// Keys of long texts are hashes, and two texts may share one. Those of short texts are their letters.
static constexpr std::uint64_t isHash = std::uint64_t {1} << 63;

// The same for texts that differ in case or in trailing blanks only; none for others than ASCII.
static std::optional<std::uint64_t> keyOf(std::u16string_view text)
{
    while (text.ends_with(u' ') || text.ends_with(u'\t'))
        text.remove_suffix(1);
    constexpr std::uint64_t spread = 0x9E3779B97F4A7C15;
    bool isShort = text.size() <= sizeof(std::uint64_t);
    std::uint64_t key = 0;
    std::uint32_t units = 0;
    for (char16_t unit : text) {
        units |= unit;
        bool isCapital = static_cast<std::uint32_t>(unit - u'A') < 26;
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
    FLTextSet set;
    for (const FLFormulaValue& element : array.elements()) {
        std::optional<std::uint64_t> key = keyOf(element.text);
        if (!key)
            return {};
        set.m_keys.push_back(*key);
    }
    return set;
}

std::optional<bool> FLTextSet::contains(std::u16string_view text, bool caseSensitive) const
{
    std::optional<std::uint64_t> key = keyOf(text);
    if (!key)
        return {};
    bool isThere = false; // looks at all, as a way out in between can't be foreseen and costs more
    for (std::uint64_t one : m_keys)
        isThere |= one == *key;
    if ((caseSensitive || *key & isHash) && isThere)
        return {};
    return isThere;
}
