/*
 * Tests how condition formulas are reached by the numbers and property names of the public
 * interface instead of by RDFormattingKind. A name is turned into a type number, and the number
 * then picks a slot in the given format and the kind of result its formula has. Setting a text
 * makes the formula in the report's fields on first use and reuses it afterwards, while reading
 * makes none. The same two functions serve number formats, fonts and object formats.
 */
#include "reportdef/format/RDConditionFormulaTypes.h"

#include "reportdef/TestReport.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/format/RDReportObjectFormat.h"

// Gives -1 for a name that isn't known, so the tests can compare plain numbers.
static std::int32_t typeOf(std::u16string_view name)
{
    return static_cast<std::int32_t>(conditionFormulaTypeFromPropertyName(name).value_or(RDConditionFormulaType {-1}));
}

TEST(ConditionFormulaTypes, byNameOfTheProperty)
{
    // Upper and lower case make no difference, but the whole name has to match: one more letter,
    // as in Hyperlinks, and nothing is found.
    EXPECT_EQ(typeOf(u"hyperLINK"), 67);
    EXPECT_EQ(typeOf(u"BackColor"), 45);
    EXPECT_EQ(typeOf(u"Hyperlinks"), -1);
    EXPECT_EQ(typeOf(u""), -1);
}

TEST(ConditionFormulaTypes, setTheTextOfAFormula)
{
    TestReport report;
    RDFieldFormat format;
    auto set = [&](std::int32_t type, const char16_t* text) {
        return setConditionFormulaText(
            format.number, RDConditionFormulaType {type}, text, FLSyntax::vortane, report.fields());
    };
    auto get = [&](std::int32_t type) { return getConditionFormula(format.number, RDConditionFormulaType {type}); };

    // Types that a number format has no slot for are accepted and ignored. Success therefore
    // doesn't mean that a formula exists, and none may be left behind in the report's fields
    // either.
    for (std::int32_t otherType : {113, 20, 48, -1}) {
        EXPECT_TRUE(set(otherType, u"1").succeeded());
        EXPECT_EQ(get(otherType), nullptr);
    }
    EXPECT_TRUE(format.number.getFormulas().isEmpty());
    EXPECT_TRUE(report.fields().getFields(RDFieldKind::formula).empty());

    EXPECT_TRUE(set(100, u"3").succeeded());
    RDFormulaFieldDefinition* formula = get(100);
    ASSERT_NE(formula, nullptr);
    EXPECT_TRUE(formula->hasCode());
    EXPECT_EQ(format.number.getConditionFormula(RDFormattingKind::decimalPlaces), formula);

    // The formula object stays the same and only loses its code, so the pointer taken above
    // remains good for the checks that follow.
    EXPECT_TRUE(set(100, u"if then").succeeded()); // kept, though it says nothing
    EXPECT_EQ(get(100), formula);
    EXPECT_FALSE(formula->hasCode());
    EXPECT_EQ(formula->getText(), u"if then");
    EXPECT_TRUE(set(100, u"4").succeeded());
    EXPECT_TRUE(formula->hasCode());
}

// All are made as formulas for the colour, and only the type tells what they give.
TEST(ConditionFormulaTypes, ofFonts)
{
    TestReport report;
    RDFontColour font;
    const struct {
        std::int32_t type;
        RDFormattingKind slotKind;
        RDResultKind resultKind;
    } rows[] = {{vxColorConditionFormulaType, RDFormattingKind::fontColour, RDResultKind::colour},
        {vxFontConditionFormulaType, RDFormattingKind::fontName, RDResultKind::fontName},
        {vxFontStyleConditionFormulaType, RDFormattingKind::fontStyle, RDResultKind::fontStyle},
        {vxFontSizeConditionFormulaType, RDFormattingKind::fontSize, RDResultKind::fontSize},
        {vxFontStrikeOutConditionFormulaType, RDFormattingKind::fontStrikeOut, RDResultKind::fontStrikeOut},
        {vxFontUnderLineConditionFormulaType, RDFormattingKind::fontUnderline, RDResultKind::fontUnderline}};
    for (const auto& [number, slotKind, resultKind] : rows) {
        RDConditionFormulaType type {number};
        // DefaultAttribute compiles for each of these result kinds, so one text serves all rows.
        EXPECT_TRUE(
            setConditionFormulaText(font, type, u"DefaultAttribute", FLSyntax::vortane, report.fields()).succeeded());
        RDFormulaFieldDefinition* formula = getConditionFormula(font, type);
        ASSERT_NE(formula, nullptr) << number;
        EXPECT_EQ(formula, font.getConditionFormula(slotKind));
        EXPECT_EQ(formula->getResultKind(), resultKind);
        EXPECT_TRUE(formula->hasCode());
    }
    // Six rows, six formulas: the two lookups in each round added nothing.
    EXPECT_EQ(report.fields().getFields(RDFieldKind::formula).size(), std::size(rows)); // reading makes none
}

TEST(ConditionFormulaTypes, ofObjectsAreChangesOfTheReport)
{
    TestReport report;
    RDReportObjectFormat format;
    RDConditionFormulaType suppress {60};
    EXPECT_TRUE(setConditionFormulaText(format, suppress, u"True", FLSyntax::vortane, report.fields()).succeeded());
    EXPECT_TRUE(report.document.IsModified());
    // Making the formula and giving it its text must be announced as one change of text, not as
    // two.
    EXPECT_EQ(std::ranges::count(report.hints, RDChange::formulaText), 1);
}
