/*
 * Tests how object formats and section options are stored, evaluated, copied and merged. Both keep
 * designed values beside formulas filed by kind: change() edits the design, setFormula and
 * setConditionFormula attach formulas, and evaluateConditionFormulas gives a separate result that
 * leaves the design alone. Bits in changedByFormulas mark values that a formula decided, though
 * some formulas set none. The section tests also cover which options apply in which place, and the
 * page layout, which names texts by index.
 */
#include "messages/formulas.h"
#include "reportdef/TestReport.h"
#include "reportdef/format/RDPageTexts.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "reportdef/format/RDSectionOptions.h"

using Format = RDReportObjectFormatInstance;

namespace {

} // namespace

class ObjectFormat : public testing::Test {
protected:
    // Copies the result out so that it can be compared as a value. Use it only where evaluation
    // succeeds; tests of bad results call evaluateConditionFormulas themselves to get the code.
    Format evaluated() { return **format.evaluateConditionFormulas(report.evaluation()); }

    TestReport report;
    RDReportObjectFormat format;
};

TEST_F(ObjectFormat, comesBackFromItsRecord)
{
    Format values {.visible = false,
        .horizontalAlignment = vxJustified,
        .keepTogether = false,
        .splitAdornment = true,
        .canGrow = true,
        .toolTipText = u"tip",
        .hyperlinkText = u"http://localhost",
        .hyperlinkType = vxHyperlinkWebsite,
        .textRotation = 270,
        .cssClass = u"css",
        .auxFlag3 = true,
        .auxWord1 = 1,
        .auxWord2 = 2,
        .auxValue = 3};
    format.change() = values;
    for (const auto& [kind, text] : {std::pair {RDFormattingKind::suppressObject, u"True"},
             {RDFormattingKind::horizontalAlignment, u"1"}, {RDFormattingKind::keepObjectTogether, u"False"},
             {RDFormattingKind::closeAtPageBreak, u"True"}, {RDFormattingKind::canGrow, u"False"},
             {RDFormattingKind::toolTipText, u"\"a\""}, {RDFormattingKind::hyperlinkText, u"\"b\""},
             {RDFormattingKind::rotation, u"90"}, {RDFormattingKind::cssClass, u"\"c\""},
             {RDFormattingKind::displayString, u"\"d\""}, {RDFormattingKind::deltaX, u"1"},
             {RDFormattingKind::deltaWidth, u"2"}, {RDFormattingKind::graphicLocation, u"\"e\""}}) {
        // The first character tells the kind of result: a quote means text, a character beyond '9'
        // such as the T of True means boolean, and the rest, such as 90, are numbers.
        bool isText = text[0] == u'"';
        format.setFormula(&report.condition(kind,
                              isText               ? RDResultKind::text
                                  : text[0] > u'9' ? RDResultKind::boolean
                                                   : RDResultKind::number,
                              text),
            kind);
    }
    // Set after values was copied in, so the comparison with values below fails if the evaluated
    // tip gets into the record.
    format.change().evaluatedToolTipText = u"never stored";

    RDReportObjectFormat loaded;
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(loaded.get(), values);
    // The loaded format has to refer to the same formula objects of the report, not to equal ones.
    // Copying is different and makes new ones, as the sections show below.
    for (RDFormattingKind kind : {RDFormattingKind::suppressObject, RDFormattingKind::horizontalAlignment,
             RDFormattingKind::keepObjectTogether, RDFormattingKind::closeAtPageBreak, RDFormattingKind::canGrow,
             RDFormattingKind::toolTipText, RDFormattingKind::hyperlinkText, RDFormattingKind::rotation,
             RDFormattingKind::cssClass, RDFormattingKind::displayString, RDFormattingKind::deltaX,
             RDFormattingKind::deltaWidth, RDFormattingKind::graphicLocation})
        EXPECT_EQ(loaded.getFormulas().get(kind), format.getFormulas().get(kind)) << static_cast<int>(kind);
    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) {
        RDReportObjectFormat any;
        (void)any.load(damaged);
    });
}

TEST_F(ObjectFormat, unknownAlignmentsInFilesAreTheDefault)
{
    // Loaded into the object it was stored from, so the default has to overwrite the 7; if load
    // merely passed over the value, the 7 would still be there.
    format.change().horizontalAlignment = static_cast<VXAlignment>(7);
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(format.load(archive.toRead()).succeeded());
    EXPECT_EQ(format->horizontalAlignment, vxDefaultAlign);
}

TEST_F(ObjectFormat, formulasDecideForEachRecord)
{
    // DefaultAttribute leaves the design alone, closeAtPageBreak is kept the other way round as
    // splitAdornment, and a tip goes into evaluatedToolTipText beside the designed one. 90.7 is
    // cut to 90, and deltaX is held in hundredths, so -1.5 gives -150. Rotation sets two bits
    // because it also takes canGrow away; the tip, deltaX and graphicLocation set none.
    const struct {
        RDFormattingKind kind;
        RDResultKind resultKind;
        const char16_t* text;
        std::function<void(Format&)> change; // what they make of a new format
    } cases[] = {
        {RDFormattingKind::suppressObject, RDResultKind::boolean, u"True",
            [](Format& f) { f.visible = false, f.changedByFormulas = 0x1; }},
        {RDFormattingKind::suppressObject, RDResultKind::boolean, u"DefaultAttribute", [](Format&) {}},
        {RDFormattingKind::closeAtPageBreak, RDResultKind::boolean, u"DefaultAttribute", [](Format&) {}},
        {RDFormattingKind::closeAtPageBreak, RDResultKind::boolean, u"False",
            [](Format& f) { f.splitAdornment = true, f.changedByFormulas = 0x2; }},
        {RDFormattingKind::horizontalAlignment, RDResultKind::horizontalAlignment, u"3",
            [](Format& f) {
                f.horizontalAlignment = vxRightAlign;
                f.changedByFormulas = 0x8;
            }},
        // a vertical one
        {RDFormattingKind::horizontalAlignment, RDResultKind::horizontalAlignment, u"8", [](Format&) {}},
        {RDFormattingKind::toolTipText, RDResultKind::text, u"\"tip\"",
            [](Format& f) { f.evaluatedToolTipText = u"tip"; }},
        {RDFormattingKind::rotation, RDResultKind::number, u"90.7",
            [](Format& f) {
                f.textRotation = 90;
                f.canGrow = false;
                f.changedByFormulas = 0x14;
            }},
        {RDFormattingKind::deltaX, RDResultKind::number, u"-1.5", [](Format& f) { f.deltaX = -150; }},
        {RDFormattingKind::graphicLocation, RDResultKind::text, u"\"picture\"",
            [](Format& f) { f.graphicLocation = u"picture"; }},
    };
    for (const auto& test : cases) {
        // A new format drops the formula of the row before. canGrow is then switched on so that
        // its loss through rotation can be seen.
        format = RDReportObjectFormat();
        format.change().canGrow = true;
        format.setFormula(&report.condition(test.kind, test.resultKind, test.text), test.kind);
        Format expected = format.get();
        test.change(expected);
        EXPECT_EQ(evaluated(), expected) << static_cast<int>(test.kind) << " " << KTString(test.text).toUtf8();
        // Evaluation must not write into the design: the first row hides the object in the result
        // only.
        EXPECT_TRUE(format->visible);
    }
    // The 8 above was passed over, but 9 makes the evaluation fail.
    format.setConditionFormula(
        &report.condition(RDFormattingKind::horizontalAlignment, RDResultKind::horizontalAlignment, u"9"),
        RDFormattingKind::horizontalAlignment);
    EXPECT_EQ(format.evaluateConditionFormulas(report.evaluation()).code(), codes::badFormulaResult);
}

TEST_F(ObjectFormat, rotatedTextNeverGrowsOnceFormulasDecide)
{
    format.change().canGrow = true;
    format.change().textRotation = 90;
    EXPECT_TRUE(evaluated().canGrow); // without formulas: as designed
    // This formula decides nothing about rotation, yet its presence alone makes the evaluation
    // take canGrow from text turned by 90.
    format.setConditionFormula(&report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"False"),
        RDFormattingKind::suppressObject);
    EXPECT_FALSE(evaluated().canGrow);
}

TEST_F(ObjectFormat, tellsWhetherTheShownValueDecides)
{
    report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
    RDFormulaFieldDefinition& condition =
        report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"{Orders.Amount} > 5");
    // Reading a column makes the condition vary by record, but that doesn't count as depending on
    // the shown value; CurrentFieldValue does.
    format.setConditionFormula(&condition, RDFormattingKind::suppressObject);
    EXPECT_TRUE(format.hasConditionFormulas());
    EXPECT_FALSE(format.hasValueDependentConditions());
    // The format refers to the condition itself, so the new text shows in its answers without
    // setting the formula again. setContextValue names the field that CurrentFieldValue stands
    // for.
    condition.setFormulaText(u"CurrentFieldValue > 5", FLSyntax::vortane);
    EXPECT_TRUE(condition.setContextValue(&report.databaseField(u"Orders.Amount")).succeeded());
    EXPECT_TRUE(format.hasValueDependentConditions());
}

TEST_F(ObjectFormat, noHyperlinkWithoutType)
{
    format.change().hyperlinkText = u"http://localhost";
    format.setConditionFormula(&report.condition(RDFormattingKind::hyperlinkText, RDResultKind::text, u"\"a\""),
        RDFormattingKind::hyperlinkText);
    format.setHyperlinkType(vxHyperlinkWebsite);
    EXPECT_NE(format.getConditionFormula(RDFormattingKind::hyperlinkText), nullptr);
    // The undefined type clears the designed text and its formula together, while the real type
    // before it left the formula in place.
    format.setHyperlinkType(vxHyperlinkUndefined);
    EXPECT_EQ(format->hyperlinkText, u"");
    EXPECT_EQ(format.getConditionFormula(RDFormattingKind::hyperlinkText), nullptr);
}

TEST_F(ObjectFormat, hostsSetOnlySomeFormulasByKind)
{
    // setConditionFormula ignores these kinds without an error, so a caller only finds out by
    // asking for the formula. Rotation is among them although object formats can have such a
    // formula, which is why the tests above attach it with setFormula.
    for (RDFormattingKind kind : {RDFormattingKind::verticalAlignment, RDFormattingKind::rotation,
             RDFormattingKind::leftLineStyle, RDFormattingKind::fontColour}) {
        format.setConditionFormula(&report.condition(kind, RDResultKind::number, u"90"), kind);
        EXPECT_EQ(format.getConditionFormula(kind), nullptr) << static_cast<int>(kind);
    }
    EXPECT_TRUE(format.getFormulas().isEmpty());
}

// --- Sections

class SectionOptions : public testing::Test {
protected:
    // Gives a letter for each option that applies, by its position in getProperties. The letter
    // moves on for the others too, so "agk" means the first, seventh and eleventh option. A
    // property added in the middle shifts all letters behind it, and with them the expected
    // strings.
    static std::string getApplicable(const RDSectionOptions& options)
    {
        std::string letters;
        char letter = 'a';
        for (const RDFormatProperty& option : RDSectionOptionsInstance::getProperties()) {
            if (options.isOptionApplicable(option.formula.kind))
                letters += letter;
            ++letter;
        }
        return letters;
    }

    TestReport report;
};

TEST_F(SectionOptions, beginByTheirPlace)
{
    using enum RDAreaPairKind;
    // As an example, the page footer area has 0111 and so starts with newPageAfter, keepTogether
    // and printAtBottomOfPage on, while a section of it starts with keepTogether alone.
    const struct {
        RDAreaPairKind kind;
        bool isHeader;
        bool isSection;
        const char* isOn; // newPageBefore, newPageAfter, keepTogether, printAtBottomOfPage
        const char* applicable; // a letter for each option
    } cases[] = {
        {page, true, false, "0010", "agk"},
        {page, false, false, "0111", "agk"},
        {page, false, true, "0010", "afgijl"},
        {report, true, false, "1000", "abdeghk"},
        {report, false, false, "0100", "abceghk"},
        {report, true, true, "0010", "acdefghijl"},
        {group, true, false, "0000", "abcdeghk"},
        {detail, true, true, "0010", "acdefghijl"},
    };
    for (const auto& test : cases) {
        RDSectionOptions options(test.kind, test.isHeader, test.isSection);
        std::string isOn;
        for (bool flag :
            {options->newPageBefore, options->newPageAfter, options->keepTogether, options->printAtBottomOfPage})
            isOn += flag ? '1' : '0';
        std::string place = std::to_string(static_cast<int>(test.kind)) + (test.isHeader ? " header" : " footer")
            + (test.isSection ? " section" : " area");
        EXPECT_EQ(isOn, test.isOn) << place;
        EXPECT_EQ(getApplicable(options), test.applicable) << place;
    }

    // A group header area has abcdeghk in the table; areaRestriction leaves a and b of these, and
    // the fourth constructor argument leaves a section nothing.
    RDSectionOptions restricted(group, true, false);
    restricted.change().areaRestriction = true;
    EXPECT_EQ(getApplicable(restricted), "ab");
    EXPECT_EQ(getApplicable(RDSectionOptions(group, true, true, true)), "");
    // Joins what the table gives for the area, abdeghk, and for the section, acdefghijl, but
    // without c, which only the section has.
    EXPECT_EQ(getApplicable(RDMergedSectionOptions(report, true, true)), "abdefghijkl");
}

TEST_F(SectionOptions, comeBackFromTheirRecord)
{
    RDSectionOptions options(RDAreaPairKind::group, true, false);
    // A reference into options, not a copy: whatever is written to values later changes options as
    // well.
    RDSectionOptionsInstance& values = options.change();
    values.visible = values.showArea = false;
    values.newPageBefore = values.suppressIfBlank = values.underlaySection = true;
    values.backgroundColour = 0x12345678;
    values.areaNumber = -7;
    values.sectionWord = 8;
    values.auxFlagA = 1;
    values.auxFlagB = 2;
    values.auxFlagC = 3;
    values.cssClass = u"css";
    for (RDFormattingKind kind : {RDFormattingKind::suppressSection, RDFormattingKind::hideForDrillDown,
             RDFormattingKind::newPageBefore, RDFormattingKind::newPageAfter, RDFormattingKind::keepSectionTogether,
             RDFormattingKind::suppressIfBlank, RDFormattingKind::resetPageNumberAfter,
             RDFormattingKind::printAtBottomOfPage, RDFormattingKind::underlaySection})
        options.setConditionFormula(&report.condition(kind, RDResultKind::boolean, u"True"), kind);
    options.setConditionFormula(
        &report.condition(RDFormattingKind::sectionColour, RDResultKind::backgroundColour, u"255"),
        RDFormattingKind::sectionColour);
    // The formula itself is made with the kind none; it is filed under the kind given to
    // setFormula.
    options.setFormula(
        &report.condition(RDFormattingKind::none, RDResultKind::number, u"5"), RDFormattingKind::areaNumber);
    options.setFormula(
        &report.condition(RDFormattingKind::cssClass, RDResultKind::text, u"\"c\""), RDFormattingKind::cssClass);

    // Built for another place than options, so that starting values can't pass for loaded ones.
    RDSectionOptions loaded(RDAreaPairKind::detail, false, true);
    TestArchive archive(report);
    ASSERT_TRUE(options.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    // The colour comes back without its top byte: 0x12345678 is read as 0x345678. This has to
    // follow store, since it changes options too.
    values.backgroundColour = 0x345678;
    EXPECT_EQ(loaded.get(), values);
    for (RDFormattingKind kind : {RDFormattingKind::suppressSection, RDFormattingKind::hideForDrillDown,
             RDFormattingKind::newPageBefore, RDFormattingKind::newPageAfter, RDFormattingKind::keepSectionTogether,
             RDFormattingKind::suppressIfBlank, RDFormattingKind::resetPageNumberAfter,
             RDFormattingKind::printAtBottomOfPage, RDFormattingKind::underlaySection, RDFormattingKind::sectionColour,
             RDFormattingKind::cssClass, RDFormattingKind::areaNumber})
        EXPECT_EQ(loaded.getFormulas().get(kind), options.getFormulas().get(kind)) << static_cast<int>(kind);

    // Copies have formulas of their own, and all but the area's number.
    RDSectionOptions copy = options;
    EXPECT_EQ(copy->areaNumber, 0);
    // With the number put back, one comparison covers all the other values.
    copy.change().areaNumber = options->areaNumber;
    EXPECT_EQ(copy.get(), options.get());
    EXPECT_NE(copy.getFormulas().get(RDFormattingKind::areaNumber), nullptr);
    EXPECT_NE(
        copy.getFormulas().get(RDFormattingKind::areaNumber), options.getFormulas().get(RDFormattingKind::areaNumber));
}

TEST_F(SectionOptions, formulasDecideForEachRecord)
{
    RDSectionOptions options(RDAreaPairKind::detail, true, true);
    options.setConditionFormula(&report.condition(RDFormattingKind::hideForDrillDown, RDResultKind::boolean, u"True"),
        RDFormattingKind::hideForDrillDown);
    RDSectionOptionsInstance values = **options.evaluateConditionFormulas(report.evaluation());
    EXPECT_FALSE(values.showArea);
    EXPECT_EQ(values.changedByFormulas, 0u); // nobody asks for this one

    options.setConditionFormula(&report.condition(RDFormattingKind::suppressSection, RDResultKind::boolean, u"True"),
        RDFormattingKind::suppressSection);
    options.setFormula(
        &report.condition(RDFormattingKind::none, RDResultKind::number, u"-3"), RDFormattingKind::areaNumber);
    values = **options.evaluateConditionFormulas(report.evaluation());
    EXPECT_FALSE(values.visible);
    EXPECT_EQ(values.areaNumber, -3);
    // One bit is for visible and one for areaNumber. The hideForDrillDown formula is still
    // attached and adds none.
    EXPECT_EQ(values.changedByFormulas, 0x1 | 0x200);

    // 0.5 is refused as a colour, and that fails the evaluation as a whole although the other
    // three formulas are good. The design still says visible, since the suppressing formula acts
    // on results only.
    options.setConditionFormula(
        &report.condition(RDFormattingKind::sectionColour, RDResultKind::backgroundColour, u"0.5"),
        RDFormattingKind::sectionColour);
    EXPECT_EQ(options.evaluateConditionFormulas(report.evaluation()).code(), codes::badFormulaResult);
    EXPECT_TRUE(options->visible);
}

TEST_F(SectionOptions, mergedFromAreaAndSection)
{
    RDSectionOptions area(RDAreaPairKind::group, true, false);
    area.change().areaNumber = 4;
    area.change().cssClass = u"area";
    area.change().newPageAfter = true;
    area.setConditionFormula(&report.condition(RDFormattingKind::suppressSection, RDResultKind::boolean, u"True"),
        RDFormattingKind::suppressSection);
    RDSectionOptions section(RDAreaPairKind::group, true, true);
    section.change().cssClass = u"section";
    section.change().underlaySection = true;
    section.change().auxFlagC = 5;
    section.setConditionFormula(&report.condition(RDFormattingKind::underlaySection, RDResultKind::boolean, u"False"),
        RDFormattingKind::underlaySection);

    RDMergedSectionOptions merged(area, section);
    // Number, class and newPageAfter come from the area, even though the section has a class of
    // its own. underlaySection and auxFlagC come from the section, and so does keepTogether, which
    // is off in a new group header area.
    EXPECT_EQ(merged->areaNumber, 4);
    EXPECT_EQ(merged->cssClass, u"area");
    EXPECT_TRUE(merged->newPageAfter);
    EXPECT_TRUE(merged->keepTogether);
    EXPECT_TRUE(merged->underlaySection);
    EXPECT_EQ(merged->auxFlagC, 5);
    // Formulas are not joined like values: the area's suppression isn't taken over, but the
    // section's underlay formula is.
    EXPECT_EQ(merged.getConditionFormula(RDFormattingKind::suppressSection), nullptr);
    EXPECT_NE(merged.getConditionFormula(RDFormattingKind::underlaySection), nullptr);
}

// --- Pages

// Readers of pages know a text by its place in the archive's table.
TEST_F(SectionOptions, pagesNameTextsByTheirPlace)
{
    // An archive that is also the table of texts, so that storing a page layout can ask it for an
    // index. Only css has a place here; any other text would show as 0xFFFF in the bytes.
    class PageArchive final : public KTRecordArchive, public RDPageTexts {
    public:
        using KTRecordArchive::KTRecordArchive;
        std::uint16_t getTextIndex(const KTString& text) override { return text == u"css" ? 0x1234 : 0xFFFF; }
    };
    RDSectionOptionsInstance values;
    values.cssClass = u"css";
    values.changedByFormulas = 0x89ABCDEF;
    KTMemFile file;
    PageArchive archive(file);
    ASSERT_TRUE(storeRecord(archive, RDSectionOptionsInstance::pageLayout(), &values).succeeded());
    // Flushed before the content is read, so that no bytes are still held back in the archive. The
    // archive's own header is then left out of the comparison.
    ASSERT_TRUE(archive.flush().succeeded());
    std::vector<std::byte> content(file.getContent().begin() + KTRecordArchive::headerSize, file.getContent().end());
    // Both numbers are written low byte first: 0x1234 as 34 12, then 0x89ABCDEF as EF CD AB 89.
    // Comparing the whole content also shows that the page layout writes nothing else.
    const std::byte expected[] = {
        std::byte {0x34}, std::byte {0x12}, std::byte {0xEF}, std::byte {0xCD}, std::byte {0xAB}, std::byte {0x89}};
    EXPECT_TRUE(std::ranges::equal(content, expected));

    TestArchive withoutTexts(report);
    // An archive without such a table has no index to give, so storing has to fail and not write
    // something in its place.
    EXPECT_TRUE(storeRecord(withoutTexts.toWrite(), RDSectionOptionsInstance::pageLayout(), &values).failed());
}
