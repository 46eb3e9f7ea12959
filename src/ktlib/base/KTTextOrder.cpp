// The order of texts: ICU's root rules. Most texts are plain ASCII, and for them the same order comes from a small
// table that is learnt from ICU itself.
//
// Texts may differ and still be equal by the rules, through characters that these ignore or take for the same. Plain
// texts never do so among themselves, so they come first and need no more; the others follow by code unit.
#include "ktlib/base/KTPlainOrder.h"
#include "ktlib/base/KTText.h"
#include "platform/locale/IcuMemory.h"

#include <unicode/coll.h>
#include <unicode/locid.h>
#include <unicode/ustring.h>
#include <unicode/uversion.h>

namespace {

const icu::Collator& rootCollator()
{
    static const std::unique_ptr<icu::Collator> collator = [] {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::Collator> made(icu::Collator::createInstance(icu::Locale::getRoot(), status));
        if (U_FAILURE(status)) // The root rules are part of ICU itself, so only memory can be missing.
            throw std::bad_alloc();
        return made;
    }();
    return *collator;
}

void appendIcuKey(std::string& key, std::u16string_view text)
{
    auto length = static_cast<std::int32_t>(text.size());
    const std::size_t start = key.size();
    std::size_t room = 2 * text.size() + 16; // enough for nearly all
    while (true) {
        key.resize(start + room);
        auto* target = reinterpret_cast<std::uint8_t*>(key.data() + start);
        auto used = static_cast<std::size_t>(
            rootCollator().getSortKey(text.data(), length, target, static_cast<std::int32_t>(room)));
        if (used == 0) // Even an empty text has a key.
            throw std::bad_alloc();
        const bool fits = used <= room;
        room = used;
        if (fits)
            break;
    }
    key.resize(start + room);
}

// What the root rules say of ASCII characters. No rule looks at two of them together, so the primary part of a key is
// that of its characters one after another, and what follows for lower-case text depends on its length alone.
class PlainText {
public:
    static constexpr std::size_t longestTail = 64;

    // Orders characters; the lowest bit tells capital letters. 0: not plain.
    std::array<std::uint32_t, 128> weights {};
    std::array<std::uint32_t, 128> foldedWeights {};
    std::array<std::string, longestTail + 1> tails; // of a key, by the length of the text

    static const PlainText& get()
    {
        static const PlainText learnt;
        return learnt;
    }

private:
    PlainText()
    {
        std::string key;
        for (char16_t c = 0; c < 128; ++c) {
            key.clear();
            appendIcuKey(key, {&c, 1});
            const std::size_t primaryLength = key.find('\1');
            if (primaryLength == 1 || primaryLength == 2) // controls have none
                weights[c] = primaryOf(key, primaryLength) << 1 | (c >= u'A' && c <= u'Z');
        }
        for (std::size_t c = 0; c < 128; ++c)
            foldedWeights[c] = weights[c] & ~1u;
        std::u16string text;
        for (std::string& tail : tails) {
            key.clear();
            appendIcuKey(key, text);
            tail = key.substr(key.find('\1')); // which ends the primary part
            text += u'a';
        }
    }

    static std::uint32_t primaryOf(const std::string& key, std::size_t length)
    {
        return static_cast<std::uint8_t>(key[0]) << 8 | (length == 2 ? static_cast<std::uint8_t>(key[1]) : 0);
    }
};

using Weights = std::array<std::uint32_t, 128>;

std::uint32_t weightAt(std::u16string_view text, std::size_t index, const Weights& weights)
{
    return text[index] < 128 ? weights[text[index]] : 0;
}

std::uint32_t weightAt(std::string_view text, std::size_t index, const Weights& weights)
{
    auto byte = static_cast<unsigned char>(text[index]);
    return byte < 128 ? weights[byte] : 0;
}

// Whether the character before this place keeps its own meaning: no mark is put on it, and no "·" after an "l" makes
// another letter of both.
bool standsAlone(std::u16string_view text, std::size_t next)
{
    static constexpr char16_t firstMark = 0x300;
    static constexpr char16_t middleDot = 0xB7;
    return next >= text.size() || (text[next] < firstMark && text[next] != middleDot);
}

bool standsAlone(std::string_view text, std::size_t next)
{
    return next >= text.size() || static_cast<unsigned char>(text[next]) < 128;
}

// The order as far as plain characters decide it, else none. The texts are views of UTF-16 or UTF-8.
template <typename Text>
std::optional<std::int16_t> comparePlain(Text a, Text b, const Weights& weights)
{
    std::int16_t caseOrder = 0;
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t i = 0;
    while (i < common && a[i] == b[i] && a[i] >= ' ' && a[i] <= '~') // these all have a weight
        ++i;
    for (; i < common; ++i) {
        const std::uint32_t weightA = weightAt(a, i, weights);
        const std::uint32_t weightB = weightAt(b, i, weights);
        if (weightA == 0 || weightB == 0)
            return std::nullopt;
        if (weightA == weightB)
            continue;
        std::int16_t order = weightA < weightB ? -1 : 1;
        if (weightA >> 1 != weightB >> 1)
            return standsAlone(a, i + 1) && standsAlone(b, i + 1) ? std::optional(order) : std::nullopt;
        if (caseOrder == 0)
            caseOrder = order;
    }
    if (a.size() == b.size())
        return caseOrder;
    // The longer text comes later if its next character counts at all.
    if (weightAt(a.size() > b.size() ? a : b, common, weights) == 0)
        return std::nullopt;
    return a.size() < b.size() ? -1 : 1;
}

bool isPlain(std::u16string_view text)
{
    const Weights& weights = PlainText::get().weights;
    return std::ranges::all_of(text, [&](char16_t unit) { return unit < 128 && weights[unit] != 0; });
}

std::int16_t compareByIcu(std::u16string_view a, std::u16string_view b)
{
    UErrorCode status = U_ZERO_ERROR;
    int order = rootCollator().compare(
        a.data(), static_cast<std::int32_t>(a.size()), b.data(), static_cast<std::int32_t>(b.size()), status);
    plat::requireIcuMemory(status);
    if (order == 0)
        order = isPlain(b) - isPlain(a);
    if (order == 0)
        order = a.compare(b);
    return static_cast<std::int16_t>((order > 0) - (order < 0));
}

// The text after case folding, without allocation when it is short.
class Folded {
public:
    explicit Folded(std::u16string_view text)
    {
        const std::size_t length = fold(text, m_short.data(), m_short.size());
        if (length <= m_short.size()) {
            m_text = {m_short.data(), length};
            return;
        }
        m_long.resize(length);
        fold(text, m_long.data(), length);
        m_text = m_long;
    }
    Folded(const Folded&) = delete;
    Folded& operator=(const Folded&) = delete;

    std::u16string_view view() const { return m_text; }

private:
    static std::size_t fold(std::u16string_view text, char16_t* target, std::size_t room)
    {
        constexpr char16_t dotAbove = 0x307; // U+0130 is also written as "I" with it.
        std::u16string changed;
        if (std::ranges::any_of(text, [](char16_t unit) { return isTurkishI(unit) || unit == dotAbove; })) {
            for (const char16_t unit : text) {
                if (unit != dotAbove || !changed.ends_with(u'i'))
                    changed += isTurkishI(unit) || unit == u'I' ? u'i' : unit;
            }
            text = changed;
        }
        UErrorCode status = U_ZERO_ERROR;
        return static_cast<std::size_t>(u_strFoldCase(target, static_cast<std::int32_t>(room), text.data(),
            static_cast<std::int32_t>(text.size()), U_FOLD_CASE_DEFAULT, &status));
    }

    std::array<char16_t, 256> m_short;
    std::u16string m_long;
    std::u16string_view m_text;
};

void appendKey(std::string& key, std::u16string_view text)
{
    appendIcuKey(key, text);
    if (isPlain(text))
        return;
    for (const char16_t unit : text) {
        key += static_cast<char>(unit >> 8);
        key += static_cast<char>(unit);
    }
}

// The same bytes as appendKey would give for the folded text. False: the text isn't plain or is too long, and nothing
// was appended.
bool appendPlainFoldedKey(std::string& key, std::u16string_view text)
{
    const PlainText& plain = PlainText::get();
    if (text.size() > PlainText::longestTail)
        return false;
    std::array<char, 2 * PlainText::longestTail> bytes;
    char* out = bytes.data();
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::uint32_t primary = weightAt(text, i, plain.foldedWeights) >> 1;
        if (primary == 0)
            return false;
        *out++ = static_cast<char>(primary >> 8);
        if ((primary & 0xFF) != 0)
            *out++ = static_cast<char>(primary);
    }
    key.append(bytes.data(), out);
    key += plain.tails[text.size()];
    return true;
}

} // namespace

std::int16_t StrCmp(std::u16string_view a, std::u16string_view b, std::uint32_t)
{
    if (auto order = comparePlain(a, b, PlainText::get().weights))
        return *order;
    return compareByIcu(a, b);
}

std::int16_t StrCmpI(std::u16string_view a, std::u16string_view b, std::uint32_t)
{
    if (auto order = comparePlain(a, b, PlainText::get().foldedWeights))
        return *order;
    return compareByIcu(Folded(a).view(), Folded(b).view());
}

std::optional<std::int16_t> ComparePlainUtf8(std::string_view a, std::string_view b, KTCase letterCase)
{
    const PlainText& plain = PlainText::get();
    return comparePlain(a, b, letterCase == KTCase::exact ? plain.weights : plain.foldedWeights);
}

void AppendSortKey(std::string& key, std::u16string_view text, KTCase letterCase)
{
    if (letterCase == KTCase::exact)
        appendKey(key, text);
    else if (!appendPlainFoldedKey(key, text))
        appendKey(key, Folded(text).view());
}

KTString GetCollationVersion()
{
    auto toText = [](const UVersionInfo version) {
        char text[U_MAX_VERSION_STRING_LENGTH];
        u_versionToString(version, text);
        return KTString::fromUtf8(text);
    };
    UVersionInfo rules;
    rootCollator().getVersion(rules);
    UVersionInfo characters; // case folding follows these
    u_getUnicodeVersion(characters);
    constexpr std::u16string_view ownRules = u"/i"; // the Turkish letters
    return toText(rules) + u"/" + toText(characters).view() + ownRules;
}
