/*
 * Checks that texts have one strict order, whichever way it is reached. StrCmp and StrCmpI on
 * UTF-16, ComparePlainUtf8 on UTF-8 and the bytes of the keys from AppendSortKey must agree. The
 * expected order is worked out separately on ICU's root collator, with texts folded first where
 * case is ignored. Two of the tests compare all pairs of a set of difficult texts; the others take
 * ASCII pairs and a short list that can be read.
 */
#include "ktlib/base/KTPlainOrder.h"
#include "ktlib/base/KTText.h"

#include <unicode/coll.h>
#include <unicode/unistr.h>

#include <random>

namespace {

// The standard library's compare promises only a sign, while the checks below ask for exactly -1,
// 0 or 1.
int sign(int order) { return (order > 0) - (order < 0); }

std::string keyOf(std::u16string_view text, KTCase letterCase)
{
    std::string key;
    AppendSortKey(key, text, letterCase);
    return key;
}

// Gives the text that ignoring case amounts to, so that StrCmpI can be checked as an exact
// comparison of two folded texts. Folding alone would turn U+0130 into i with a combining dot and
// leave U+0131 as it is, so the forms of i are made equal before it.
std::u16string foldedBy(const icu::UnicodeString& text)
{
    icu::UnicodeString folded = text;
    // The order counts: U+0130 followed by U+0307 first becomes i with U+0307, which the last pass
    // then reduces to i.
    for (const char16_t* turkish : {u"\x0130", u"\x0131", u"I\x0307", u"i\x0307"})
        folded.findAndReplace(icu::UnicodeString(turkish), icu::UnicodeString(u'i'));
    folded.foldCase();
    // The length is passed because a text may hold U+0000, where a plain pointer would end it.
    return std::u16string(folded.getBuffer(), static_cast<std::size_t>(folded.length()));
}

// True for printable ASCII and for tab to carriage return. The other control characters are left
// out because the root rules ignore them: "a" and "a" with U+0001 tie there, and this test puts
// the plain one first.
bool isPlain(std::u16string_view text)
{
    return std::ranges::all_of(
        text, [](char16_t unit) { return (unit >= u' ' && unit <= u'~') || (unit >= 9 && unit <= 13); });
}

// The definition itself: ICU's root rules, then texts of ordinary ASCII characters, then by code unit.
int expectedOrder(std::u16string_view a, std::u16string_view b)
{
    // Static, so that the collator is made once and not for each of millions of comparisons.
    static const std::unique_ptr<icu::Collator> root = [] {
        UErrorCode status = U_ZERO_ERROR;
        return std::unique_ptr<icu::Collator>(icu::Collator::createInstance(icu::Locale::getRoot(), status));
    }();
    UErrorCode status = U_ZERO_ERROR;
    int order = root->compare(a.data(), static_cast<int>(a.size()), b.data(), static_cast<int>(b.size()), status);
    if (order == 0)
        order = isPlain(b) - isPlain(a);
    // The last step gives 0 only for identical texts, which makes the order strict.
    return order != 0 ? order : sign(a.compare(b));
}

// Texts that lie close to one another: equal letters in both cases, half surrogate pairs, characters that the rules
// ignore, combining marks, and pairs that are one letter together.
std::vector<std::u16string> nastyTexts()
{
    // U+0000 needs the constructor with a count, since a literal would end at it and give an empty
    // text. The two surrogate halves can also be drawn one after the other and then form a real
    // pair.
    static const std::u16string parts[] = {u"a", u"a", u"A", u"b", u"B", u"l", u"L", u" ", u"-", u"1",
        std::u16string(1, u'\0'), u"\x0001", u"\x00AD", u"\x200D", u"\xFFFE", u"\x00B7", u"\x0301", u"\x0323",
        u"\x00E1", u"\x00C1", u"\x212A", u"k", u"\x00DF", u"ss", u"\xD83D", u"\xDE00", u"\xD83D\xDE00", u"\x4E00",
        u"\x0E40", u"\x0E01", u"\x1100", u"\x1161", u"\xAC00", u"\x037E", u";", u"\xFF41", u"\x0130", u"\x0131", u"i",
        u"I"};
    std::mt19937 random(5);
    std::vector<std::u16string> texts {u""};
    for (int i = 0; i < 1500; ++i) {
        std::u16string text;
        // Lengths run from 0 to 4, short enough that equal texts and equal beginnings turn up
        // often.
        for (auto length = random() % 5; length > 0; --length)
            text += parts[random() % std::size(parts)];
        texts.push_back(text);
    }
    // These differ only in their last unit, so a comparison must read all 300.
    for (char16_t last : {u'a', u'B', u'\xE1'}) {
        texts.emplace_back(300, u'a'); // too long for any short cut
        texts.back().back() = last;
    }
    return texts;
}

} // namespace

TEST(TextOrder, ofUtf8IsTheSameWhereItIsDecided)
{
    std::vector<std::pair<std::string, KTString>> texts;
    for (const std::u16string& text : nastyTexts()) {
        // Half a surrogate pair has no UTF-8 form. The wide text is therefore made from the UTF-8
        // and not from the original, so that both sides hold the same characters.
        std::string utf8 = KTString(text).toUtf8();
        texts.emplace_back(utf8, KTString::fromUtf8(utf8));
    }
    for (const auto& [a, wideA] : texts) {
        for (const auto& [b, wideB] : texts) {
            const auto exact = ComparePlainUtf8(a, b, KTCase::exact);
            const auto ignoring = ComparePlainUtf8(a, b, KTCase::ignore);
            // No value means that the comparison leaves the pair undecided, which is allowed
            // unless both texts are plain; a value must match the full comparison.
            ASSERT_TRUE(!exact || *exact == StrCmp(wideA, wideB)) << a << " " << b;
            ASSERT_TRUE(!ignoring || *ignoring == StrCmpI(wideA, wideB)) << a << " " << b;
            ASSERT_TRUE((exact && ignoring) || !isPlain(wideA) || !isPlain(wideB)) << a << " " << b;
        }
    }
}

// The keys give a strict total order by their nature, so texts that compare as their keys do have one too.
TEST(TextOrder, isTheOrderOfTheKeysAndOfTheRules)
{
    auto texts = nastyTexts();
    std::vector<std::string> keys;
    std::vector<std::string> foldedKeys;
    std::vector<std::u16string> folded;
    for (const auto& text : texts) {
        keys.push_back(keyOf(text, KTCase::exact));
        foldedKeys.push_back(keyOf(text, KTCase::ignore));
        folded.push_back(foldedBy(icu::UnicodeString(text.data(), static_cast<int>(text.size()))));
    }
    for (std::size_t i = 0; i < texts.size(); ++i) {
        // Each pair comes in both directions and each text also meets itself, so a comparison that
        // is not symmetric shows up.
        for (std::size_t j = 0; j < texts.size(); ++j) {
            int exact = StrCmp(texts[i], texts[j]);
            int ignoring = StrCmpI(texts[i], texts[j]);
            // A lambda, because the streamed part of an assertion runs only when it fails and
            // printing every pair would be slow.
            auto show = [&] { return testing::PrintToString(texts[i]) + " " + testing::PrintToString(texts[j]); };
            ASSERT_EQ(exact, expectedOrder(texts[i], texts[j])) << show();
            ASSERT_EQ(exact, sign(keys[i].compare(keys[j]))) << show();
            ASSERT_EQ(exact == 0, texts[i] == texts[j]) << show();
            ASSERT_EQ(ignoring, expectedOrder(folded[i], folded[j])) << show();
            ASSERT_EQ(ignoring, sign(foldedKeys[i].compare(foldedKeys[j]))) << show();
            // Texts of different length may be equal here, as U+00DF and "ss" are.
            ASSERT_EQ(ignoring == 0, folded[i] == folded[j]) << show();
        }
    }
}

// The short cut for ASCII texts relies on what the rules say of single characters.
TEST(TextOrder, knowsEveryPairOfAsciiCharacters)
{
    std::vector<std::u16string> texts;
    for (char16_t a = 0; a < 128; ++a) {
        for (char16_t b = 0; b < 128; ++b)
            texts.push_back({a, b});
    }
    // There are 16384 texts, too many for all pairs. Once they are sorted, it is enough that each
    // neighbour is strictly less by the rules and by the keys.
    std::ranges::sort(texts, [](const auto& a, const auto& b) { return StrCmp(a, b) < 0; });
    for (std::size_t i = 1; i < texts.size(); ++i) {
        ASSERT_LT(expectedOrder(texts[i - 1], texts[i]), 0) << testing::PrintToString(texts[i]);
        ASSERT_LT(keyOf(texts[i - 1], KTCase::exact), keyOf(texts[i], KTCase::exact));
    }
    for (const auto& text : texts) {
        std::u16string lower = foldedBy(icu::UnicodeString(text.data(), static_cast<int>(text.size())));
        ASSERT_EQ(keyOf(text, KTCase::ignore), keyOf(lower, KTCase::exact)) << testing::PrintToString(text);
    }
}

TEST(TextOrder, readsAsPeopleExpect)
{
    // Letters count first, then accents, then case: U+00E4 stands before "ab", but U+00E4 with z
    // after "Ab", because z is beyond b. Digits are taken one by one, so "10" comes before "2".
    const std::u16string_view rising[] = {u"", u" x", u"_", u"-", u"1", u"10", u"2", u"a", u"A", u"\x00E4", u"ab",
        u"aB", u"Ab", u"\x00E4z", u"b", u"\x03B1", u"\x4E00"};
    for (std::size_t i = 1; i < std::size(rising); ++i)
        EXPECT_EQ(KTString(rising[i]).Compare(rising[i - 1]), 1) << i;
    // The literal is cut in two because the e would otherwise be read as part of the hex escape.
    EXPECT_EQ(KTString(u"Stra\x00DF"
                       u"e")
                  .CompareNoCase(u"STRASSE"),
        0);
    for (const char16_t* city : {u"istanbul", u"\x0130STANBUL", u"ISTANBUL", u"\x0131stanbul", u"I\x0307stanbul"})
        EXPECT_EQ(KTString(city).CompareNoCase(u"\x0130stanbul"), 0) << KTString(city).toUtf8();
    EXPECT_FALSE(GetCollationVersion().isEmpty());
}
