/*
 * Tests the lines, shadow, colours and condition formulas that surround a report object. The
 * fixture's TestReport supplies the condition formulas, the database field and the current record,
 * while an RDAdornmentType holds the plain values, which are altered through change(). Those
 * values either go through an archive and back, or through evaluateConditionFormulas(), which
 * gives the values for one record and leaves the border itself as it was. The tests of bounds work
 * on the bare RDAdornmentTypeInstance, where no formulas are involved.
 */
#include "messages/formulas.h"
#include "reportdef/TestReport.h"
#include "reportdef/format/RDAdornmentType.h"

using Border = RDAdornmentTypeInstance;

class BorderFormat : public testing::Test {
protected:
    // The two colours differ, and so do the two numbers of the corner, so values swapped on their
    // way through a record show up when the borders are compared.
    static RDAdornmentType filled()
    {
        RDAdornmentType border;
        border.change() = {.leftLineStyle = vxLSSingleLine,
            .rightLineStyle = vxLSDoubleLine,
            .topLineStyle = vxLSDashLine,
            .bottomLineStyle = vxLSDotLine,
            .tightHorizontal = true,
            .tightVertical = true,
            .hasDropShadow = true,
            .borderColour = 0x112233,
            .backgroundColour = 0x445566,
            .lineWidth = 30,
            .fillStyle = Border::FillStyle::cross,
            .gapEnabled = false,
            .placement = Border::Placement::inside,
            .cornerSize = {70, 80},
            .reservedValue = 9};
        return border;
    }

    TestReport report;
};

TEST_F(BorderFormat, comesBackFromItsRecord)
{
    RDAdornmentType border = filled();
    border.setConditionFormula(
        &report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, u"SingleLine"),
        RDFormattingKind::leftLineStyle);
    border.setConditionFormula(
        &report.condition(RDFormattingKind::backgroundColour, RDResultKind::backgroundColour, u"255"),
        RDFormattingKind::backgroundColour);
    // The archive works on the same report as the border, so a stored reference leads back to the
    // very same formula object. That is why pointers can be compared below.
    TestArchive archive(report);
    ASSERT_TRUE(border.store(archive.toWrite()).succeeded());
    RDAdornmentType loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(loaded.get(), border.get());
    EXPECT_EQ(loaded.getConditionFormula(RDFormattingKind::leftLineStyle),
        border.getConditionFormula(RDFormattingKind::leftLineStyle));

    KTString dump, loadedDump;
    border.dump(dump);
    loaded.dump(loadedDump);
    EXPECT_EQ(loadedDump, dump);

    // Nothing is expected of load() here, which may refuse the content or accept it. Where it
    // succeeds, the values must still do for getOuterBounds(), tried with a rectangle that already
    // ends at INT32_MAX, where adding an unlimited line width would overflow.
    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) {
        RDAdornmentType any;
        if (any.load(damaged).succeeded())
            (void)any->getOuterBounds({0, 0, INT32_MAX, INT32_MAX});
    });
}

TEST(Border, reachesNoFartherThanAnObject)
{
    for (const Twips width : {INT32_MIN, INT32_MIN + 20, INT32_MAX}) {
        RDAdornmentTypeInstance border {.lineWidth = width, .placement = RDAdornmentTypeInstance::Placement::outside};
        border.leftLineStyle = border.topLineStyle = border.rightLineStyle = border.bottomLineStyle = vxLSDoubleLine;
        const TwipRect bounds = border.getOuterBounds({0, 0, 100, 100});
        // The limit is the far edge of the object plus twice 2 to the 24th: 100 + 33554432 =
        // 33554532. Without a limit on the width, the double lines would carry the edges out of
        // the integer range.
        for (const Twips edge : {bounds.left, bounds.top, bounds.right, bounds.bottom})
            EXPECT_LE(std::abs(edge), 100 + 2 * (1 << 24)) << width;
    }
}

// What older files lack keeps its default.
TEST_F(BorderFormat, recordsOfOlderFilesAreShorter)
{
    // The sum is 44 bytes and ends with the placement. The next 8 bytes bring the corner size (52)
    // and the last 4 the reserved value (56), so each case cuts the same content at another place.
    constexpr std::size_t size = 4 * 4 + 3 * 2 + 2 * 4 + 4 + 4 + 2 + 4;
    const struct {
        std::size_t size;
        TwipSize corner;
        std::uint32_t reserved;
    } cases[] = {{size, {}, 0}, {size + 8, {70, 80}, 0}, {size + 12, {70, 80}, 9}};
    RDAdornmentType border = filled();
    TestArchive whole(report);
    ASSERT_TRUE(storeRecord(whole.toWrite(), border.get()).succeeded());
    std::vector<std::byte> content = whole.getContent();
    for (const auto& older : cases) {
        TestArchive archive(report);
        KTRecordArchive& writer = archive.toWrite();
        ASSERT_TRUE(writer.startRecord(RecordType {236}, 0x0700, 1).succeeded());
        // startRecord() has written a new header, so the one at the front of the copied content is
        // skipped.
        ASSERT_TRUE(writer.storeBlock(content.data() + KTRecordArchive::headerSize, older.size).succeeded());
        ASSERT_TRUE(writer.endRecord().succeeded());
        Border loaded;
        ASSERT_TRUE(loadRecord(archive.toRead(), loaded).succeeded());
        // A new border is not placed inside, so even the shortest record must really have
        // delivered this value.
        EXPECT_EQ(loaded.placement, Border::Placement::inside);
        EXPECT_EQ(loaded.cornerSize, older.corner);
        EXPECT_EQ(loaded.reservedValue, older.reserved);
    }
}

TEST_F(BorderFormat, formulasDecideForEachRecord)
{
    report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
    RDAdornmentType border;
    border.change().rightLineStyle = vxLSDotLine;
    border.setConditionFormula(&report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle,
                                   u"if {Orders.Amount} > 10 then DoubleLine else DefaultAttribute"),
        RDFormattingKind::leftLineStyle);
    border.setConditionFormula(
        &report.condition(RDFormattingKind::dropShadow, RDResultKind::boolean, u"{Orders.Amount} > 100"),
        RDFormattingKind::dropShadow);
    const RDFieldDefinition& amount = report.databaseField(u"Orders.Amount");

    // Numbers are held in hundredths, so this is an amount of 5, which meets neither condition.
    // Without the factor the formulas would see a hundredth of what is meant.
    report.record.set(amount, 5 * 100.0);
    RDAdornmentType::Values plain = *border.evaluateConditionFormulas(report.evaluation());
    EXPECT_EQ(plain, border.getValues()); // nothing new: the very same values

    report.record.set(amount, 500 * 100.0);
    // An amount of 500 meets both conditions. The right line has no formula and passes through
    // unchanged, and changedByFormulas names just the two values that formulas replaced.
    RDAdornmentType::Values changed = *border.evaluateConditionFormulas(report.evaluation());
    EXPECT_EQ(changed->leftLineStyle, vxLSDoubleLine);
    EXPECT_EQ(changed->rightLineStyle, vxLSDotLine);
    EXPECT_TRUE(changed->hasDropShadow);
    EXPECT_EQ(changed->changedByFormulas, Border::leftChanged | Border::dropShadowChanged);
    EXPECT_EQ(border->leftLineStyle, vxLSNoLine);
    EXPECT_EQ(*border.evaluateConditionFormulas({}), border.getValues()); // without a record

    // A second formula of the same kind takes the place of the first. Its result 5 is no line
    // style, which fails the whole evaluation instead of falling back to the plain line.
    border.setConditionFormula(&report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, u"5"),
        RDFormattingKind::leftLineStyle);
    EXPECT_EQ(border.evaluateConditionFormulas(report.evaluation()).code(), codes::badFormulaResult);
}

TEST_F(BorderFormat, formulasByKind)
{
    RDAdornmentType border;
    RDFormulaFieldDefinition& width = report.condition(RDFormattingKind::lineWidth, RDResultKind::colour, u"40");
    // A border has no place for formulas of these kinds. They are dropped without an error, so a
    // caller learns of it only by looking at the formulas afterwards.
    for (RDFormattingKind kind :
        {RDFormattingKind::tightVertical, RDFormattingKind::lineWidth, RDFormattingKind::fillStyle,
            RDFormattingKind::suppressObject, RDFormattingKind::suppressIfDuplicated, RDFormattingKind::none})
        border.setConditionFormula(&width, kind);
    EXPECT_TRUE(border.getFormulas().isEmpty());

    border.setConditionFormula(
        &report.condition(RDFormattingKind::topLineStyle, RDResultKind::lineStyle, u"SingleLine"),
        RDFormattingKind::topLineStyle);
    EXPECT_TRUE(border.hasHeightAffectingFormulas());
    RDAdornmentType copy = border;
    // The copy has a formula object of its own, yet compareProperty() reports no difference,
    // because it goes by what the formulas say and not by their identity.
    EXPECT_NE(copy.getConditionFormula(RDFormattingKind::topLineStyle),
        border.getConditionFormula(RDFormattingKind::topLineStyle));
    EXPECT_FALSE(copy.compareProperty(0x80000, border));

    // keepCommon() drops a property on which the two borders disagree and returns true when it has
    // dropped one. Making the values equal again doesn't bring the property back, hence the
    // difference found below.
    copy.change().topLineStyle = vxLSDashLine;
    EXPECT_TRUE(copy.keepCommon(0x8, border));
    copy.change().topLineStyle = border->topLineStyle;
    EXPECT_TRUE(copy.differsInOther(0x8, border)); // which still has the property
    // Only the formula of the copy gets the new text. The two now disagree, so keepCommon()
    // removes the formula from the copy.
    copy.getConditionFormula(RDFormattingKind::topLineStyle)->setFormulaText(u"NoLine", FLSyntax::vortane);
    EXPECT_TRUE(copy.keepCommon(0x80000, border));
    EXPECT_EQ(copy.getConditionFormula(RDFormattingKind::topLineStyle), nullptr);
    EXPECT_FALSE(copy.keepCommon(0x80000, border)); // it isn't there any more
}

TEST_F(BorderFormat, boundsWithLinesAndShadow)
{
    const TwipRect object {1000, 1000, 2000, 2000};
    // One border is changed step by step, so each expectation builds on the lines and the shadow
    // set before it.
    Border border;
    EXPECT_EQ(border.getOuterBounds(object), object);
    border.leftLineStyle = vxLSSingleLine;
    EXPECT_EQ(border.getOuterBounds(object), (TwipRect {960, 1000, 2000, 2000}));
    // The single line moved the left edge by 40, from 1000 to 960, and the double line moves it by
    // 80. The shadow adds 80 at the right and at the bottom.
    border.leftLineStyle = vxLSDoubleLine;
    border.hasDropShadow = true;
    EXPECT_EQ(border.getOuterBounds(object), (TwipRect {920, 1000, 2080, 2080}));
    // Left line and shadow are still set, and only the placement differs: the left edge is back at
    // 1000, and the right one goes out by 120 instead of 80.
    border.placement = Border::Placement::outsideExchanged;
    EXPECT_EQ(border.getOuterBounds(object), (TwipRect {1000, 1000, 2120, 2060}));
    border.placement = Border::Placement::inside;
    EXPECT_EQ(border.getOuterBounds(object), (TwipRect {1000, 1000, 2060, 2060}));
}
