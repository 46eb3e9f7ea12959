/*
 * Tests font and colour with their condition formulas, and the highlighting built on top of them.
 * FontFormat prepares one known font, and describe() turns the evaluated values into a short text,
 * so a wrong face, size, style or colour shows at once. Records are tested in full, and also as
 * older files have them, written by hand in reload(). HighlightedLook adds items that compare a
 * database amount with a limit; build() has to run once the items are complete, and what they
 * decide goes before the format's own formulas.
 */
#include "messages/formulas.h"
#include "reportdef/TestFieldSet.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/format/HighlightingItem.h"
#include "reportdef/format/RDAdornmentType.h"
#include "reportdef/format/RDConditionFormulaTypes.h"
#include "reportdef/format/RDFontColour.h"

class FontFormat : public testing::Test {
protected:
    FontFormat()
    {
        KTFontDesc description(KTFontDesc::everything, u"Liberation Sans", 0, 0);
        // Font sizes are in twentieths of a point here, while formulas give points: 12 from a
        // formula becomes 240.
        description.size = 210; // 10.5 points
        description.weight = KTFontDesc::boldWeight;
        description.style = KTFontDesc::underline;
        format.setFont(report.fonts.findFont(description));
        format.setColour(0x112233);
    }

    void setFormula(RDFormattingKind kind, const KTString& text)
    {
        // The table says which kind of result belongs to the kind of formula. The kind must be one
        // of its rows, since the iterator is used as found.
        auto row = std::ranges::find(getConditionFormulaRows(), kind, &RDConditionFormulaRow::kind);
        format.setConditionFormula(&report.condition(kind, row->resultKind, text), kind);
    }
    // For evaluations that have to succeed, as it takes the values out of the result directly.
    // Failures are tested on the format itself.
    RDFontColour::Values evaluate() { return *format.evaluateConditionFormulas(report.evaluation(), report.fonts); }

    TestReport report;
    RDFontColour format;
};

// "Liberation Sans 210 1 under 0x112233"
static std::string describe(const RDFontColourInstance& values)
{
    const KTFontDesc& font = values.font->getFontDesc();
    std::ostringstream out;
    // Hexadecimal output stays on once set, so the colour comes last; before it, size and style
    // would be printed in that base too.
    out << font.face.toUtf8() << " " << font.size << " " << values.getStyleNumber()
        << ((font.style & KTFontDesc::underline) != 0 ? " under" : "")
        << ((font.style & KTFontDesc::strikeOut) != 0 ? " struck" : "") << " 0x" << std::hex << values.colour;
    return out.str();
}

TEST_F(FontFormat, formulasDecideForEachRecord)
{
    // The last column tells what a formula changed: 1 the colour, 2 the font, 0 nothing.
    // DefaultAttribute + 1 starts from the plain 10.5 points and gives 11.5 * 20 = 230. Sizes are
    // limited at both ends: half a point becomes 20, one whole point, and 5000 points become
    // 32760. A font that can't be found leaves the plain one in place and is no error.
    const struct {
        RDFormattingKind kind;
        const char16_t* text;
        const char* result;
        std::uint32_t changed;
    } cases[] = {
        {RDFormattingKind::fontColour, u"255", "Liberation Sans 210 1 under 0xff", 1},
        {RDFormattingKind::fontSize, u"12", "Liberation Sans 240 1 under 0x112233", 2},
        {RDFormattingKind::fontSize, u"10", "Liberation Sans 200 1 under 0x112233", 2}, // not the same as 10.5
        {RDFormattingKind::fontSize, u"DefaultAttribute + 1", "Liberation Sans 230 1 under 0x112233", 2},
        {RDFormattingKind::fontSize, u"0.5", "Liberation Sans 20 1 under 0x112233", 2},
        {RDFormattingKind::fontSize, u"5000", "Liberation Sans 32760 1 under 0x112233", 2},
        {RDFormattingKind::fontStrikeOut, u"True", "Liberation Sans 210 1 under struck 0x112233", 2},
        {RDFormattingKind::fontUnderline, u"False", "Liberation Sans 210 1 0x112233", 2},
        {RDFormattingKind::fontStyle, u"vxItalic", "Liberation Sans 210 2 under 0x112233", 2},
        {RDFormattingKind::fontStyle, u"4", "Liberation Sans 210 1 under 0x112233", 0},
        {RDFormattingKind::fontName, u"\"DejaVu Serif\"", "DejaVu Serif 210 1 under 0x112233", 2},
        {RDFormattingKind::fontName, u"\"No such font\"", "Liberation Sans 210 1 under 0x112233", 0},
        {RDFormattingKind::fontName, u"DefaultAttribute", "Liberation Sans 210 1 under 0x112233", 0},
    };
    for (const auto& test : cases) {
        // Kept to put the format back after each case. Otherwise the formulas of earlier cases
        // would take part in the later ones.
        RDFontColour plain = format;
        setFormula(test.kind, test.text);
        RDFontColour::Values values = evaluate();
        EXPECT_EQ(describe(*values), test.result) << KTString(test.text).toUtf8();
        EXPECT_EQ(values->changedByFormulas, test.changed) << KTString(test.text).toUtf8();
        // Evaluating works on values of its own, so the format must look as before.
        EXPECT_EQ(describe(format.get()), describe(plain.get()));
        format = plain;
    }
    EXPECT_EQ(evaluate(), format.getValues());
    setFormula(RDFormattingKind::fontSize, u"DefaultAttribute");
    EXPECT_EQ(evaluate(), format.getValues()); // nothing new: the very same values
    setFormula(RDFormattingKind::fontColour, u"-1");
    EXPECT_EQ(format.evaluateConditionFormulas(report.evaluation(), report.fonts).code(), codes::badFormulaResult);
}

TEST_F(FontFormat, comesBackFromItsRecords)
{
    setFormula(RDFormattingKind::fontColour, u"255");
    // All six kinds get a formula, so none of the stored references stays empty. The 2 serves as a
    // size in points and as a number for the style.
    for (RDFormattingKind kind : {RDFormattingKind::fontSize, RDFormattingKind::fontStyle})
        setFormula(kind, u"2");
    for (RDFormattingKind kind : {RDFormattingKind::fontStrikeOut, RDFormattingKind::fontUnderline})
        setFormula(kind, u"True");
    setFormula(RDFormattingKind::fontName, u"\"Arial\"");
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    RDFontColour loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_TRUE(loaded.get().isSameFontColour(format.get()));
    KTString dump;
    KTString loadedDump;
    format.dump(dump);
    loaded.dump(loadedDump);
    EXPECT_EQ(loadedDump, dump);
    // Equal dumps might still hide formulas that no longer work, so both formats are evaluated as
    // well.
    EXPECT_EQ(describe(**loaded.evaluateConditionFormulas(report.evaluation(), report.fonts)), describe(*evaluate()));

    RDFontColour copy = format;
    // A copy owns its formulas, but the comparison of the property goes by content and finds no
    // difference.
    EXPECT_NE(
        copy.getConditionFormula(RDFormattingKind::fontName), format.getConditionFormula(RDFormattingKind::fontName));
    EXPECT_FALSE(copy.compareProperty(0x100000, format));

    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) {
        RDFontColour any;
        (void)any.load(damaged);
    });
}

// Stores the format with these references to its formulas, and loads it again.
static RDFontColour reload(
    TestReport& report, const RDFontColour& format, const std::function<void(KTRecordArchive&)>& storeReferences)
{
    // Writes by hand the records that load() reads: the plain values and the references in one
    // record, then the font, then an empty second record. The references come from the caller and
    // belong inside the first record, before endRecord(). The plain values are checked here, so
    // the tests look at the formulas alone.
    TestArchive archive(report);
    KTRecordArchive& writer = archive.toWrite();
    EXPECT_TRUE(writer.startRecord(RecordType {257}, 0x0700, 1).succeeded());
    EXPECT_TRUE(storeRecord(writer, RDFontAttributes::layout(), format.getPlainValues()).succeeded());
    storeReferences(writer);
    EXPECT_TRUE(writer.endRecord().succeeded());
    EXPECT_TRUE(report.fonts.storeFont(writer, format.getFont()).succeeded());
    EXPECT_TRUE(writer.startRecord(RecordType {258}, 0x0700, 0).succeeded());
    EXPECT_TRUE(writer.endRecord().succeeded());

    RDFontColour loaded;
    EXPECT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(describe(loaded.get()), describe(format.get()));
    return loaded;
}

TEST_F(FontFormat, filesBeforeFontFormulasEndAfterTheColour)
{
    using enum RDFormattingKind;
    setFormula(fontColour, u"255");
    // The record ends after a single reference. The formulas that would follow must come out as
    // null, and loading must still succeed.
    const RDFontColour loaded = reload(report, format, [&](KTRecordArchive& writer) {
        EXPECT_TRUE(storeFieldRef(writer, format.getConditionFormula(fontColour)).succeeded());
    });
    EXPECT_EQ(loaded.getConditionFormula(fontColour), format.getConditionFormula(fontColour));
    EXPECT_EQ(loaded.getConditionFormula(fontSize), nullptr);
}

TEST_F(FontFormat, formulasAreFoundByTheirPlacesAlone)
{
    using enum RDFormattingKind;
    setFormula(fontSize, u"12");
    const RDFontColour loaded = reload(report, format, [&](KTRecordArchive& writer) {
        // The order of the kinds is the order of the references in the record. A changed order
        // would hand the size formula to another slot.
        for (const auto kind : {fontColour, fontSize, fontStrikeOut, fontUnderline, fontStyle, fontName}) {
            const RDFormulaFieldDefinition* formula = format.getConditionFormula(kind);
            EXPECT_TRUE(writer.store(u"").succeeded());
            EXPECT_TRUE(writer.storeEnum(formula ? formula->getFieldKindCode() : RDFieldKind()).succeeded());
            // A formula is stored as the index it has among the report's fields, and noIndex
            // stands for a slot without one.
            EXPECT_TRUE(
                writer.store(formula ? *report.fields().getFieldIndex(*formula) : RDFieldManager::noIndex).succeeded());
        }
    });
    EXPECT_EQ(loaded.getConditionFormula(fontSize), format.getConditionFormula(fontSize));
    EXPECT_EQ(loaded.getConditionFormula(fontColour), nullptr);
}

// --- Highlighting

class HighlightedLook : public FontFormat {
protected:
    HighlightedLook()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        amount = &report.databaseField(u"Orders.Amount");
    }

    HighlightingItem& addItem(double above)
    {
        // Number values are held in hundredths, so a limit of 10 is passed as 1000.
        double hundredths = above * 100;
        items.push_back(std::make_unique<HighlightingItem>(HighlightingItem::Tested::otherField,
            HighlightingOperator::greater, *HighlightingValue::create(RDValueType::number, &hundredths),
            *HighlightingValue::create(RDValueType::number)));
        // The items are held by pointer, so this reference stays valid while further items are
        // added and the vector moves its content.
        HighlightingItem& item = *items.back();
        item.field.set(amount);
        // An item says nothing about colours until a test gives it one. A zero would not do, as it
        // is a colour itself.
        item.fontColour = item.backgroundColour = RDFontColourInstance::keepsDefault;
        return item;
    }
    void build()
    {
        // Font and border make their formulas separately from the same items, each from the part
        // of the look it is responsible for.
        EXPECT_TRUE(format.buildHighlightingFormulas(report.fields(), items, nullptr, nullptr).succeeded());
        EXPECT_TRUE(border.buildHighlightingFormulas(report.fields(), items, nullptr, nullptr).succeeded());
    }

    RDDatabaseFieldDefinition* amount;
    std::vector<std::unique_ptr<HighlightingItem>> items;
    RDAdornmentType border;
};

// For each part of the look the first item that has something to say.
TEST_F(HighlightedLook, firstMatchDecidesOverTheFormatsOwnFormulas)
{
    // The items stand in order of precedence, with falling limits: above 100, above 10, above 1.
    // An amount of 500 matches all three.
    addItem(100).fontStyle = 2;
    HighlightingItem& second = addItem(10);
    second.fontColour = 0xFF;
    second.fontStyle = 4;
    second.borderStyle = 8;
    second.backgroundColour = RDFontColourInstance::noColour;
    addItem(1).fontColour = 0xFFFF;
    build();
    // The format's own formula and values are set after build() and must still give way where an
    // item decides.
    setFormula(RDFormattingKind::fontColour, u"5");
    border.change().backgroundColour = 7;
    border.setConditionFormula(
        &report.condition(RDFormattingKind::bottomLineStyle, RDResultKind::lineStyle, u"DottedLine"),
        RDFormattingKind::bottomLineStyle);

    // At 500 the style comes from the first item, which has no colour, so the colour is the second
    // item's. At 50 the second item gives both. At 5 only the third matches; it sets the font
    // colour and leaves the border to its own formula and background. At 0 nothing matches, and
    // the font takes the 5 from its own formula.
    const struct {
        double amount;
        const char* font;
        VXLineStyle top;
        VXLineStyle bottom;
        std::uint32_t background;
    } cases[] = {
        {500, "Liberation Sans 210 2 under 0xff", vxLSSingleLine, vxLSDoubleLine, RDAdornmentTypeInstance::noColour},
        {50, "Liberation Sans 210 3 under 0xff", vxLSSingleLine, vxLSDoubleLine, RDAdornmentTypeInstance::noColour},
        {5, "Liberation Sans 210 1 under 0xffff", vxLSNoLine, vxLSDotLine, 7},
        {0, "Liberation Sans 210 1 under 0x5", vxLSNoLine, vxLSDotLine, 7},
    };
    for (const auto& test : cases) {
        report.record.set(*amount, test.amount * 100);
        EXPECT_EQ(describe(*evaluate()), test.font) << test.amount;
        RDAdornmentType::Values borders = *border.evaluateConditionFormulas(report.evaluation());
        EXPECT_EQ(borders->topLineStyle, test.top) << test.amount;
        EXPECT_EQ(borders->bottomLineStyle, test.bottom) << test.amount;
        EXPECT_EQ(borders->backgroundColour, test.background) << test.amount;
    }
    EXPECT_TRUE(border.hasHeightAffectingFormulas());

    // Copies are made without it.
    report.record.set(*amount, 500 * 100.0);
    // The amount of 500 would match every item, yet the copy shows only its own formula for the
    // colour and the plain style.
    EXPECT_EQ(describe(**RDFontColour(format).evaluateConditionFormulas(report.evaluation(), report.fonts)),
        "Liberation Sans 210 1 under 0x5");
}

// They are made anew for each report that is opened. In the file they would be more with every save.
TEST_F(HighlightedLook, formulasAreNotInTheFieldSet)
{
    addItem(10).fontColour = 0xFF;
    build();
    // Made after the highlighting formulas. If those were counted in the stored index though they
    // are not written, the reference would miss this formula when it is loaded.
    RDFormulaFieldDefinition& behind = report.formula(u"Tax", u"1");
    TestArchive archive(report);
    ASSERT_TRUE(report.fields().storeFieldSet(archive.toWrite()).succeeded());
    // The reference follows the field set in the same archive, so the set has to be loaded first
    // for the reference to find its field.
    ASSERT_TRUE(storeFieldRef(archive.archive, &behind).succeeded());

    TestReport loaded;
    loaded.database.add(u"Orders", u"Amount", RDValueType::number, 8);
    TestArchive copy(loaded, archive.getContent());
    ASSERT_TRUE(loaded.fields().loadFieldSet(copy.archive).succeeded());
    RDFieldUse<RDFormulaFieldDefinition> formula;
    ASSERT_TRUE(loadFieldRef(copy.archive, formula, &isA<RDFormulaFieldDefinition>).succeeded());
    // Only Tax arrives. The formula for the highlighted colour stayed behind.
    EXPECT_EQ(loaded.fields().getFields(RDFieldKind::formula).size(), 1u);
    ASSERT_TRUE(formula);
    EXPECT_EQ(formula->getName(), u"Tax");
}

// Each part of the look has a formula of its own.
TEST_F(HighlightedLook, partsWithoutFaultWork)
{
    addItem(10).fontColour = 0xFF;
    // The condition now compares a number with a text, so the colour formula can't be made. The
    // style formula comes from another item and doesn't depend on it.
    items.front()->value1 = *HighlightingValue::create(RDValueType::string); // a number is never above a text
    addItem(10).fontStyle = 2;
    // The fault is reported, but the rest is built all the same: the style changes to 2 and the
    // colour stays the plain one.
    EXPECT_TRUE(format.buildHighlightingFormulas(report.fields(), items, nullptr, nullptr).failed());
    report.record.set(*amount, 500 * 100.0);
    EXPECT_EQ(describe(*evaluate()), "Liberation Sans 210 2 under 0x112233");
}

TEST_F(HighlightedLook, itemsThatKeepEverythingMakeNoFormulas)
{
    addItem(1);
    build();
    report.record.set(*amount, 500 * 100.0);
    // The amount does match, but the item has nothing to say. The same handle comes back, and the
    // border isn't taken for one whose height may change.
    EXPECT_EQ(evaluate(), format.getValues());
    EXPECT_FALSE(border.hasHeightAffectingFormulas());
}
