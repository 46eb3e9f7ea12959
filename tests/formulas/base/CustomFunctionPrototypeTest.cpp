/*
 * Checks that the names of value types and booleans survive the way to text and back, and that a
 * copied prototype keeps its declarations but none of its syntax trees.
 */
#include "formulas/base/FLCustomFunctionPrototype.h"

#include "formulas/base/FLTypes.h"

TEST(CustomFunctionPrototype, namesOfTypes)
{
    EXPECT_EQ(formatValueTypeName(FLType::currencyRange), u"currency range");
    EXPECT_EQ(formatValueTypeName(FLType::dateTimeRangeArray), u"dateTime range array");
    EXPECT_EQ(parseValueTypeName(u"Currency"), FLType::currency);
    // The parser takes this misspelling as well, while formatValueTypeName writes the word in
    // full.
    EXPECT_EQ(parseValueTypeName(u"curreny range"), FLType::currencyRange);
    for (const char16_t* name : {u"", u"function", u"boolean range", u"numbers"})
        EXPECT_EQ(parseValueTypeName(name), FLType::none);

    // Runs through plain numbers, so some of them are no scalar, range or array type. These must
    // give an empty name, which in turn parses to none, so the round trip holds for them too.
    for (std::uint32_t i = 0; i < 32; ++i) {
        auto type = static_cast<FLType>(i);
        bool hasName = isScalarType(type) || isRangeType(type) || isArrayType(type);
        KTString name = formatValueTypeName(type);
        EXPECT_EQ(name.isEmpty(), !hasName) << i;
        EXPECT_EQ(parseValueTypeName(name), hasName ? type : FLType::none);
    }
}

TEST(CustomFunctionPrototype, booleanTexts)
{
    EXPECT_EQ(parseBooleanText(u"FALSE"), false);
    EXPECT_EQ(parseBooleanText(formatBooleanText(true)), true);
    // The result is an optional: a text that is not recognised gives no value, which differs from
    // false.
    EXPECT_EQ(parseBooleanText(u"0"), std::nullopt);
}

TEST(CustomFunctionPrototype, clonesWithoutTrees)
{
    FLCustomFunctionPrototype prototype;
    prototype.returnType = FLType::string;
    prototype.body = newStringLiteral(u"a", 0, 3);
    prototype.arguments.push_back({u"x", FLType::number, nullptr});
    prototype.arguments.push_back({u"y", FLType::date, newDateLiteral(1, 0, 1)});
    // Only x counts as required, because y has a default value.
    EXPECT_EQ(prototype.getRequiredArgumentCount(), 1);

    auto clone = clonePrototype(&prototype);
    EXPECT_EQ(clone->returnType, FLType::string);
    EXPECT_EQ(clone->body, nullptr);
    ASSERT_EQ(clone->arguments.size(), 2);
    EXPECT_EQ(clone->arguments[1].name, u"y");
    EXPECT_EQ(clone->arguments[1].defaultValue, nullptr);
    EXPECT_EQ(clonePrototype(nullptr), nullptr);
}
