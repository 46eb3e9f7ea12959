#include "messages/formulas.h"
#include "reportdef/TestReport.h"
#include "reportdef/format/RDPageTexts.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "reportdef/format/RDSectionOptions.h"

using Format = RDReportObjectFormatInstance;

namespace {

constexpr std::uint32_t suppressKind = 52;
constexpr std::uint32_t alignmentKind = 53;
constexpr std::uint32_t closeKind = 56;
constexpr std::uint32_t toolTipKind = 58;
constexpr std::uint32_t hyperlinkKind = 76;
constexpr std::uint32_t rotationKind = 80;

} // namespace

class ObjectFormat : public testing::Test {
protected:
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
    for (const auto& [kind, text] : {std::pair {52u, u"True"}, {53u, u"1"}, {55u, u"False"}, {56u, u"True"},
             {57u, u"False"}, {58u, u"\"a\""}, {76u, u"\"b\""}, {80u, u"90"}, {87u, u"\"c\""}, {89u, u"\"d\""},
             {91u, u"1"}, {92u, u"2"}, {93u, u"\"e\""}}) {
        bool isText = text[0] == u'"';
        format.setFormula(&report.condition(kind, isText ? 23 : text[0] > u'9' ? 22 : 24, text), kind);
    }
    format.change().evaluatedToolTipText = u"never stored";

    RDReportObjectFormat loaded;
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(loaded.get(), values);
    for (std::uint32_t kind : {52, 53, 55, 56, 57, 58, 76, 80, 87, 89, 91, 92, 93})
        EXPECT_EQ(loaded.getFormulas().get(kind), format.getFormulas().get(kind)) << kind;
    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) {
        RDReportObjectFormat any;
        (void)any.load(damaged);
    });
}

TEST_F(ObjectFormat, unknownAlignmentsInFilesAreTheDefault)
{
    format.change().horizontalAlignment = static_cast<VXAlignment>(7);
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(format.load(archive.toRead()).succeeded());
    EXPECT_EQ(format->horizontalAlignment, vxDefaultAlign);
}

TEST_F(ObjectFormat, formulasDecideForEachRecord)
{
    const struct {
        std::uint32_t kind;
        std::int32_t resultKind;
        const char16_t* text;
        std::function<void(Format&)> change; // what they make of a new format
    } cases[] = {
        {suppressKind, 22, u"True", [](Format& f) { f.visible = false, f.changedByFormulas = Format::visibleChanged; }},
        {suppressKind, 22, u"DefaultAttribute", [](Format&) {}},
        {closeKind, 22, u"DefaultAttribute", [](Format&) {}},
        {closeKind, 22, u"False",
            [](Format& f) { f.splitAdornment = true, f.changedByFormulas = Format::splitAdornmentChanged; }},
        {alignmentKind, 3, u"8",
            [](Format& f) {
                f.horizontalAlignment = static_cast<VXAlignment>(8);
                f.changedByFormulas = Format::alignmentChanged;
            }},
        {toolTipKind, 23, u"\"tip\"", [](Format& f) { f.evaluatedToolTipText = u"tip"; }},
        {rotationKind, 24, u"90.7",
            [](Format& f) {
                f.textRotation = 90;
                f.canGrow = false;
                f.changedByFormulas = Format::rotationChanged | Format::canGrowChanged;
            }},
        {91, 24, u"-1.5", [](Format& f) { f.deltaX = -150; }},
        {93, 23, u"\"picture\"", [](Format& f) { f.graphicLocation = u"picture"; }},
    };
    for (const auto& test : cases) {
        format = RDReportObjectFormat();
        format.change().canGrow = true;
        format.setFormula(&report.condition(test.kind, test.resultKind, test.text), test.kind);
        Format expected = format.get();
        test.change(expected);
        EXPECT_EQ(evaluated(), expected) << test.kind << " " << KTString(test.text).toUtf8();
        EXPECT_TRUE(format->visible);
    }
    format.setConditionFormula(&report.condition(alignmentKind, 3, u"9"), alignmentKind);
    EXPECT_EQ(format.evaluateConditionFormulas(report.evaluation()).code(), codes::badFormulaResult);
}

TEST_F(ObjectFormat, rotatedTextNeverGrowsOnceFormulasDecide)
{
    format.change().canGrow = true;
    format.change().textRotation = 90;
    EXPECT_TRUE(evaluated().canGrow); // without formulas: as designed
    format.setConditionFormula(&report.condition(suppressKind, 22, u"False"), suppressKind);
    EXPECT_FALSE(evaluated().canGrow);
}

TEST_F(ObjectFormat, tellsWhetherTheShownValueDecides)
{
    report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
    RDFormulaFieldDefinition& condition = report.condition(suppressKind, 22, u"{Orders.Amount} > 5");
    format.setConditionFormula(&condition, suppressKind);
    EXPECT_TRUE(format.hasConditionFormulas());
    EXPECT_FALSE(format.hasValueDependentConditions());
    condition.setFormulaText(u"CurrentFieldValue > 5", FLSyntax::vortane);
    EXPECT_TRUE(condition.setContextValue(&report.databaseField(u"Orders.Amount")).succeeded());
    EXPECT_TRUE(format.hasValueDependentConditions());
}

TEST_F(ObjectFormat, noHyperlinkWithoutType)
{
    format.change().hyperlinkText = u"http://localhost";
    format.setConditionFormula(&report.condition(hyperlinkKind, 23, u"\"a\""), hyperlinkKind);
    format.setHyperlinkType(vxHyperlinkWebsite);
    EXPECT_NE(format.getConditionFormula(hyperlinkKind), nullptr);
    format.setHyperlinkType(vxHyperlinkUndefined);
    EXPECT_EQ(format->hyperlinkText, u"");
    EXPECT_EQ(format.getConditionFormula(hyperlinkKind), nullptr);
}

TEST_F(ObjectFormat, hostsSetOnlySomeFormulasByKind)
{
    for (std::uint32_t kind : {54u, rotationKind, 41u, 69u}) {
        format.setConditionFormula(&report.condition(kind, 24, u"90"), kind);
        EXPECT_EQ(format.getConditionFormula(kind), nullptr) << kind;
    }
    EXPECT_TRUE(format.getFormulas().isEmpty());
}

// --- Sections

class SectionOptions : public testing::Test {
protected:
    using Option = RDSectionOptions::Option;

    static std::string getApplicable(const RDSectionOptions& options)
    {
        std::string letters;
        for (int i = 0; i <= static_cast<int>(Option::areaRestriction); ++i)
            letters += options.isOptionApplicable(static_cast<Option>(i)) ? static_cast<char>('a' + i) : '.';
        return letters;
    }

    TestReport report;
};

TEST_F(SectionOptions, beginByTheirPlace)
{
    using enum RDAreaPairKind;
    const struct {
        RDAreaPairKind kind;
        bool isHeader;
        bool isSection;
        const char* isOn; // newPageBefore, newPageAfter, keepTogether, printAtBottomOfPage
        const char* applicable; // a letter for each option
    } cases[] = {
        {page, true, false, "0010", "a.....g...k..."},
        {page, false, false, "0111", "a.....g...k..n"},
        {page, false, true, "0010", "a....fg.ij.lm."},
        {report, true, false, "1000", "ab.de.gh..k..."},
        {report, false, false, "0100", "abc.e.gh..k..."},
        {report, true, true, "0010", "a.cdefghij.lm."},
        {group, true, false, "0000", "abcde.gh..k..."},
        {detail, true, true, "0010", "a.cdefghij.lm."},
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

    RDSectionOptions restricted(group, true, false);
    restricted.change().areaRestriction = true;
    EXPECT_EQ(getApplicable(restricted), "ab............");
    EXPECT_EQ(getApplicable(RDSectionOptions(group, true, true, true)), "..............");
    EXPECT_EQ(getApplicable(RDMergedSectionOptions(report, true, true)), "ab.defghijklm.");
}

TEST_F(SectionOptions, comeBackFromTheirRecord)
{
    RDSectionOptions options(RDAreaPairKind::group, true, false);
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
    for (std::uint32_t kind = 59; kind <= 67; ++kind)
        options.setConditionFormula(&report.condition(kind, 22, u"True"), kind);
    options.setConditionFormula(&report.condition(68, 2, u"255"), 68);
    options.setFormula(&report.condition(0, 24, u"5"), RDSectionOptions::areaNumberKind);
    options.setFormula(&report.condition(87, 23, u"\"c\""), RDSectionOptions::cssClassKind);

    RDSectionOptions loaded(RDAreaPairKind::detail, false, true);
    TestArchive archive(report);
    ASSERT_TRUE(options.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    values.backgroundColour = 0x345678;
    EXPECT_EQ(loaded.get(), values);
    for (std::uint32_t kind : {59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 87, 94})
        EXPECT_EQ(loaded.getFormulas().get(kind), options.getFormulas().get(kind)) << kind;

    // Copies have formulas of their own, and all but the area's number.
    RDSectionOptions copy = options;
    EXPECT_EQ(copy->areaNumber, 0);
    copy.change().areaNumber = options->areaNumber;
    EXPECT_EQ(copy.get(), options.get());
    EXPECT_NE(copy.getFormulas().get(94), nullptr);
    EXPECT_NE(copy.getFormulas().get(94), options.getFormulas().get(94));
}

TEST_F(SectionOptions, formulasDecideForEachRecord)
{
    RDSectionOptions options(RDAreaPairKind::detail, true, true);
    options.setConditionFormula(&report.condition(60, 22, u"True"), 60);
    RDSectionOptionsInstance values = **options.evaluateConditionFormulas(report.evaluation());
    EXPECT_FALSE(values.showArea);
    EXPECT_EQ(values.changedByFormulas, 0u); // nobody asks for this one

    options.setConditionFormula(&report.condition(59, 22, u"True"), 59);
    options.setFormula(&report.condition(0, 24, u"-3"), RDSectionOptions::areaNumberKind);
    values = **options.evaluateConditionFormulas(report.evaluation());
    EXPECT_FALSE(values.visible);
    EXPECT_EQ(values.areaNumber, -3);
    EXPECT_EQ(values.changedByFormulas,
        RDSectionOptionsInstance::visibleChanged | RDSectionOptionsInstance::areaNumberChanged);

    options.setConditionFormula(&report.condition(68, 2, u"0.5"), 68);
    EXPECT_EQ(options.evaluateConditionFormulas(report.evaluation()).code(), codes::badFormulaResult);
    EXPECT_TRUE(options->visible);
}

TEST_F(SectionOptions, mergedFromAreaAndSection)
{
    RDSectionOptions area(RDAreaPairKind::group, true, false);
    area.change().areaNumber = 4;
    area.change().cssClass = u"area";
    area.change().newPageAfter = true;
    area.setConditionFormula(&report.condition(59, 22, u"True"), 59);
    RDSectionOptions section(RDAreaPairKind::group, true, true);
    section.change().cssClass = u"section";
    section.change().underlaySection = true;
    section.change().auxFlagC = 5;
    section.setConditionFormula(&report.condition(67, 22, u"False"), 67);

    RDMergedSectionOptions merged(area, section);
    EXPECT_EQ(merged->areaNumber, 4);
    EXPECT_EQ(merged->cssClass, u"area");
    EXPECT_TRUE(merged->newPageAfter);
    EXPECT_TRUE(merged->keepTogether);
    EXPECT_TRUE(merged->underlaySection);
    EXPECT_EQ(merged->auxFlagC, 5);
    EXPECT_EQ(merged.getConditionFormula(59), nullptr);
    EXPECT_NE(merged.getConditionFormula(67), nullptr);
}

// --- Pages

// Readers of pages know a text by its place in the archive's table.
TEST_F(SectionOptions, pagesNameTextsByTheirPlace)
{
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
    ASSERT_TRUE(archive.flush().succeeded());
    std::vector<std::byte> content(file.getContent().begin() + KTRecordArchive::headerSize, file.getContent().end());
    const std::byte expected[] = {
        std::byte {0x34}, std::byte {0x12}, std::byte {0xEF}, std::byte {0xCD}, std::byte {0xAB}, std::byte {0x89}};
    EXPECT_TRUE(std::ranges::equal(content, expected));

    TestArchive withoutTexts(report);
    EXPECT_TRUE(storeRecord(withoutTexts.toWrite(), RDSectionOptionsInstance::pageLayout(), &values).failed());
}
