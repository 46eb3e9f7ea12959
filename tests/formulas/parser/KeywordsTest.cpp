/*
 * Checks which words can serve as names and how the two syntaxes look up their keywords and
 * functions. Lookup ignores case, and a word reserved in either syntax is reserved for both.
 */
#include "formulas/parser/FLKeywords.h"

#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLUserFunctionManager.h"

TEST(Keywords, namesAreValidWhenTheyReadAsOneWord)
{
    for (const std::u16string& name :
        {std::u16string(u"_a"), std::u16string(u"größe2"), std::u16string(u"ชื่อ"), std::u16string(254, u'x')})
        EXPECT_TRUE(isValidName(name));
    // An underscore needs something after it, a digit cannot come first, and 254 characters is the
    // longest name.
    for (const std::u16string& name : {std::u16string(), std::u16string(u"_"), std::u16string(u"2a"),
             std::u16string(u"a b"), std::u16string(255, u'x')})
        EXPECT_FALSE(isValidName(name));
}

TEST(Keywords, wordsOfBothSyntaxesAreReserved)
{
    FLUserFunctionManager userFunctions;
    for (const char16_t* name :
        {u"red", u"vxRed", u"DIM", u"numberVar", u"Array", u"preservE", u"yes", u"PreviousValue"})
        EXPECT_TRUE(isReservedName(name, userFunctions)) << KTString(name).toUtf8();
    EXPECT_FALSE(isReservedName(u"Twice", userFunctions));
}

TEST(Keywords, syntaxesHaveWordsOfTheirOwn)
{
    EXPECT_EQ(lookUpFunctionName(u"PREVIOUS", FLSyntax::vortane), FLFunctionId::PreviousValue);
    EXPECT_EQ(lookUpFunctionName(u"Previous", FLSyntax::basic), std::nullopt);
    EXPECT_EQ(lookUpFunctionName(u"previousvalue", FLSyntax::basic), FLFunctionId::PreviousValue);
    EXPECT_EQ(lookUpKeyword(u"Dim", FLSyntax::vortane), std::nullopt);
    EXPECT_EQ(lookUpKeyword(u"NumberVar", FLSyntax::basic), std::nullopt);
    EXPECT_EQ(functionNameOf(FLFunctionId::CurrentDate), u"CurrentDate");
    // The word differs between the syntaxes, Previous in one and PreviousValue in the other, so no
    // single name is returned.
    EXPECT_EQ(functionNameOf(FLFunctionId::PreviousValue), u"");
}
