/*
 * Loads a host without a spelling entry and checks that 7 is spelt all the same, and released by
 * the matching function.
 */
#include "formulas/userfunctions/UdfHost.h"

TEST(UdfHost, getsNoTextThatTheBuiltInHostHasSpelled)
{
    UdfHost host {};
    ASSERT_TRUE(loadUdfHost(HOST_WITHOUT_WORDS, host));
    const UdfText words(host.UdfHostTranslateNumberToWordsUnicode(7, 0, 0), host.freeSpelledNumber);
    EXPECT_EQ(std::u16string_view(words.get()), u"seven");
}
