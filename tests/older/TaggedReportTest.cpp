/*
 * Builds reports as streams of tagged records and checks what becomes of them on opening. A test
 * describes a report with the builders in namespace old and writes it as a plain file or as the
 * stream "CONTENTS" of a compound file. It then opens the file directly and looks at the converted
 * objects, or lets the application object export pages and compares their text. Both ways read the
 * same path, so the file must be written first, and open() replaces the document of the last call.
 */
#include "ktlib/drawing/LogicalFont.h"
#include "messages/ktlib.h"
#include "messages/older.h"
#include "older/ArchivedReport.h"
#include "older/OlderReportTest.h"
#include "print/FullDisk.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

class TaggedReport : public OlderReportTest {
protected:
    KTCode convert(const old::Report& report)
    {
        writeFile(report.write());
        return open();
    }
    void writeContents(const Bytes& records) const
    {
        writeCompoundFile(
            [&](auto& streams) { ArchivedReport::putNamedStream(*streams.getStorage(), u"CONTENTS", records); });
    }
    // A report of the oldest layout with these details.
    old::Report withDetails(const Tagged& details) const
    {
        // Tests change this report by index: areas[0] is the page header (2000), areas[1] the
        // details and areas[2] the page footer (7000).
        return {data.getPath(), {old::Area {2000}.write(), details, old::Area {7000}.write()}};
    }
    const RDArea& getDetails() const { return definition().RDReportDefinition::getDetailAreaPair()->getHeaderArea(); }
};

TEST_F(TaggedReport, printsGroupsTotalsAndGraphics)
{
    writeFile(old::salesByRegion(data.getPath()).write());
    const std::string pages = convertAndPrint();
    EXPECT_THAT(pages, HasSubstr("Annual sales|Regions|"));
    // Boston's 10.0 is missing here, unlike in the cross-tab below, so the total is 40.5 + 100.0 =
    // 140.5 and not 150.5. The second number of a city is twice its amount, which fits the 200.0
    // of "factor".
    EXPECT_THAT(pages,
        HasSubstr("City name 1|East|Salem 40.5 81.0|40.5|West|Yuma 80.0 160.0|Reno 20.0 40.0|100.0|Total 140.5|"
                  "Confidential|"));

    ASSERT_EQ(open(), success);
    EXPECT_EQ(document->getDocumentTitle(), u"Sales");
    EXPECT_EQ(document->getVersion(), (RDFileVersion {4, 5}));
    EXPECT_FALSE(document->IsModified());
    const RDPromptingVarFieldDefinition* factor = definition().getFieldManager().findPromptingVarFieldByName(u"factor");
    ASSERT_TRUE(factor);
    EXPECT_EQ(factor->getNthDefaultValue(0)->value, toValueBytes(200.0));
}

TEST_F(TaggedReport, printsItsCrossTabOnce)
{
    // The whole text is compared, so a second matrix would fail the test. A city without sales in
    // a region shows 0.0.
    writeFile(old::salesCrossTab(data.getPath()).write());
    EXPECT_EQ(convertAndPrint(),
        "Matrix|East West All regions|Boston 10.0 0.0 10.0|Reno 0.0 20.0 20.0|Salem 40.5 0.0 40.5|"
        "Yuma 0.0 80.0 80.0|All cities 50.5 100.0 150.5|");
}

TEST_F(TaggedReport, aChartShowsTheSimpleCrossTab)
{
    using namespace old;
    Report report = withDetails(
        all({words(crossTab, 1, 1, 0, 0, 0, 0, 0, 0, 0), column("amount"), column("region"), column("city")}));
    // The chart has no fields of its own. From the page header it must show the values of the
    // cross-tab in the details.
    const Tagged bars = all({record(chart, Bytes().u32(0).u16(0, 0xFFFF, 0, 1)), label(""), record(chartTexts)});
    report.areas[0] = Area {2000, {}, {placed(0, 0, 5000, 3000, bars)}}.write();
    writeFile(report.write());
    const std::string pages = convertAndPrint();
    EXPECT_THAT(pages, HasSubstr("Total 50.50 100.00 150.50|"));
    EXPECT_THAT(pages, testing::ContainsRegex("East.*East")); // in the chart, too
}

TEST_F(TaggedReport, printsItsSavedDataFromACompoundFile)
{
    using namespace old;
    Report report = withDetails(
        Area {4000, {row({object(column("region")), object(column("city"), {1500}), object(column("amount"), {3000})})}}
            .write());
    // The database has only East and West, so these regions on the pages prove that the saved rows
    // were used. The single byte F8 must come out as the letter ø.
    report.savedRows = {savedSalesRow("North", "Troms\xF8", 1.5), savedSalesRow("South", "Lima", 2)};
    writeContents(report.write());
    {
        // The inner block ends the life of disk before the report is printed normally.
        const FullDisk disk(0);
        EXPECT_THAT(application.invoke(u"OpenReport", CallKind::method, {::text(path)}).error,
            AllOf(HasSubstr("Disk full."), HasSubstr("TMPDIR")));
    }
    EXPECT_EQ(convertAndPrint(), "North Tromsø 1.5|South Lima 2.0|");
    ASSERT_EQ(open(KTOpenMode::readWithoutSavedData), success);
    EXPECT_FALSE(document->hasSavedData());
}

TEST_F(TaggedReport, showsEmbeddedObjectsAndBlobs)
{
    using namespace old;
    const Bytes bitmap = smallBitmap();
    const Tagged embedded = string(oleObject, "Object1").then(words(oleValues, 0, 0, 0));
    const Tagged blob = all({record(blobField, Bytes().u32(bitmap.size(), 0).u16(1, 0, 0)),
        string(databaseField, "sales.logo"), record(blobData, bitmap)});
    Report report =
        withDetails(Area {4000, {row({object(column("city"))})}, {placed(2000, 0, 2900, 300, blob)}}.write());
    report.areas[0] = Area {2000, {}, {placed(0, 0, 800, 800, embedded)}}.write();
    EXPECT_EQ(convert(report), codes::invalidTaggedRecord); // a plain file has no storages

    addLogo();
    // Lets go of the refused document before a compound file is created at the same path with
    // exclusive access.
    document.reset();
    writeCompoundFile([&](RDReportDocument& streams) {
        using namespace plat::access;
        Ref<plat::IStorage> object;
        ASSERT_EQ(streams.getStorage()->createStorage(u"Object1", create | readWrite | exclusive, object), plat::S_OK);
        ArchivedReport::putNamedStream(
            *object, u"\2OlePres000", Bytes().u32(-1, 8, 4, 1, -1, 0, 0, 500, 500, bitmap.size()).add(bitmap));
        ArchivedReport::putNamedStream(*streams.getStorage(), u"CONTENTS", report.write());
    });
    EXPECT_EQ(convertAndPrint(), "Boston|Reno|Salem|Yuma|");
    // The 2 by 2 picture is the embedded object. The 3 by 1 picture is Reno's, because printing
    // takes the blob from the database and not from blobData.
    EXPECT_EQ(listPictures(), "2x2 3x1 ");
    ASSERT_EQ(open(), success);
    // The blob is expected before the city field, though the details name the row first.
    const auto* shown = castTo<RDBlobFieldObject>(getDetails().getSection(0)->getObjects().front().get());
    ASSERT_TRUE(shown && shown->getBlobData());
    EXPECT_EQ(*shown->getBlobData(), bitmap);
}

TEST_F(TaggedReport, groupsKeepTheirSpecifiedOrderAndTheirTopN)
{
    using namespace old;
    Report report = withDetails(Area {4000}.write());
    const Tagged areas = all({Area {3000}.write(),
        Area {5000, {row({object(reference(words(groupNameField, 0, 0))), object(sum(3), {1500})})}}.write()});
    // Salem and Yuma are greater than 'S' and form "Late": 40.5 + 80.0 = 120.5. Boston and Reno
    // match no range and form "Rest": 10.0 + 20.0 = 30.0.
    report.groups = {all({words(groupOptions, 0, 0, 0, vxSpecifiedOrder, 1, 0, 0, 0), column("city"),
        record(valueRange, narrow("Late").add(narrow("{sales.city} > 'S'"))), string(otherValuesName, "Rest"), areas})};
    writeFile(report.write());
    EXPECT_EQ(convertAndPrint(), "Late 120.5|Rest 30.0|");

    // The 2 in these options leaves two groups, the largest by the sort below. Boston and Reno are
    // merged into "Small".
    report.groups = {
        all({words(groupOptions, 0, 0, 0, 0, 0, 0, 2, 0), column("city"), string(otherGroupsName, "Small"), areas})};
    report.groupSortFields = {words(sortDirection, vxDescendingOrder).then(sum(3))};
    report.trailer = record(comments);
    writeFile(report.write());
    EXPECT_EQ(convertAndPrint(), "Yuma 80.0|Salem 40.5|Small 30.0|");
}

TEST_F(TaggedReport, keepsItsPaperWithoutItsPrinter)
{
    using namespace old;
    Report report = withDetails(Area {4000}.write());
    // The first three numbers are the places of the texts in the value: four numbers take 8 bytes,
    // "d" with its terminator ends at 10, and "Laser" with its own at 16.
    const Tagged names =
        record(printerNames, Bytes().u16(8, 10, 16, 0).add(narrow("d")).add(narrow("Laser")).add(narrow("p")));
    // The third number after the name is the size of the whole value: 32 + 8 + 4 + 2 + 22 = 68
    // bytes.
    const Tagged landscape = record(deviceMode, narrow("Laser", 32).u16(0x30A, 0, 68, 0).u32(1).u16(2).zeros(22));
    for (const Tagged& printer : {landscape, all({names, landscape})}) {
        report.printer = printer;
        ASSERT_EQ(convert(report), success);
        EXPECT_GT(definition().page.getSize().width, definition().page.getSize().height);
    }
    // The device mode is enough by itself, but the names are refused without it.
    report.printer = names;
    EXPECT_EQ(convert(report), codes::invalidTaggedRecord);
}

TEST_F(TaggedReport, linesBecomeSections)
{
    using namespace old;
    const Tagged plain = row({object(label("plain"))});
    const Tagged growing = row({object(label("long"), {.growMode = 2})});
    const Tagged unknownGraphic = placed(0, 0, 10, 10, record(title));
    // A line that can grow ends its section: "growing, plain, plain" gives two sections, but a
    // growing line at the end gives just one. A graphic adds an underlaid section after the
    // ordinary ones. When blank lines are to be suppressed, each line gets its own section, and
    // the underlaid one comes first.
    const struct {
        Area area;
        const char* sections; // suppressed when blank, underlaid or ordinary
    } cases[] = {
        {{4000, {plain, plain, growing}}, "o"},
        {{4000, {growing, plain, plain}}, "oo"},
        {{4000, {growing, plain}, {unknownGraphic}}, "oou"},
        {{4000, {plain, plain, plain}, {}, false, true}, "bbb"},
        {{4000, {plain, plain, plain}, {unknownGraphic}, false, true}, "ubbb"},
    };
    for (const auto& [area, expected] : cases) {
        ASSERT_EQ(convert(withDetails(area.write())), success);
        std::string sections;
        for (const auto& section : getDetails().getSections())
            sections += section->isSuppressIfBlank() ? 'b' : section->getSectionOptions()->underlaySection ? 'u' : 'o';
        EXPECT_EQ(sections, expected);
        // The option moves to the sections, and the area itself doesn't keep it.
        EXPECT_FALSE(getDetails().options->suppressIfBlank);
    }
}

TEST_F(TaggedReport, drawingsFindTheSectionsOfTheirTextLines)
{
    using namespace old;
    const Tagged fixed = words(textLine, 0, 0, 300, 200);
    Report report =
        withDetails(Area {4000, {fixed, row({object(label("long"), {.growMode = 2})}), fixed, fixed}}.write());
    auto lineTo = [](int index) {
        return record(line, Bytes().u16(1, 0, 1, 20).u32(0).u16(1, 0, 500, 5, 1, index, 900, 70)).then(record(title));
    };
    report.lines = {lineTo(3)};
    ASSERT_EQ(convert(report), success);
    const auto& drawn = *definition().getObjects<RDLineObject>().at(0);
    EXPECT_EQ(drawn.getPosition(), (TwipPoint {490, 5}));
    EXPECT_EQ(drawn.getEndSection(), getDetails().getSection(1));
    EXPECT_EQ(drawn.endPoint, (TwipPoint {490, 370}));
    report.lines = {lineTo(5)};
    EXPECT_EQ(convert(report), codes::invalidTaggedRecord);
}

TEST_F(TaggedReport, formatsKeepTheirSeparators)
{
    using namespace old;
    // The byte A0 must become the no-break space U+00A0, while 0 must give an empty text and not
    // one with a null character.
    ASSERT_EQ(convert(withDetails(Area {4000,
                  {row({object(column("amount"), {.thousandSymbol = '\xA0'}),
                      object(column("amount"), {.decimals = 3, .thousandSymbol = 0, .isShort = true})})}}
                                      .write())),
        success);
    const RDFieldFormatInstance& spaced = definition().getObjects()[0]->getFieldFormat()->get();
    const RDFieldFormatInstance& widened = definition().getObjects()[1]->getFieldFormat()->get();
    EXPECT_EQ(spaced.currency.thousandSymbol, u"\u00A0");
    EXPECT_EQ(widened.currency.thousandSymbol, u"");
    EXPECT_EQ(widened.number.roundingType, vxRoundToThousandth);
    EXPECT_EQ(widened.number.currencySymbolType, vxCSTNoSymbol);
}

TEST_F(TaggedReport, fontsKeepTheirStyleAndWeight)
{
    using namespace old;
    // The style byte 5 has the bits 1 and 4, for italic and struck out. Bold isn't among them and
    // has to follow from the weight of 700.
    const Tagged struckItalic = record(font, narrow("Arial", 32).u16(0, 0, 0, 10).u8(5).u16(700));
    ASSERT_EQ(convert(withDetails(Area {4000, {row({all({Format().write(), struckItalic, column("city")})})}}.write())),
        success);
    const KTFontDesc found = definition().getObjects()[0]->getFontColour()->getFont()->getFontDesc();
    EXPECT_EQ(found.style & ~KTFontDesc::bold, KTFontDesc::italic | KTFontDesc::strikeOut);
    EXPECT_TRUE(found.isBold());
}

TEST_F(TaggedReport, labelsAndHiddenPageAreasAreKept)
{
    using namespace old;
    Report report = withDetails(Area {4000}.write());
    // A hidden area isn't dropped: it stays in the report, suppressed.
    report.areas[0] = Area {.kind = 2000, .hide = true}.write();
    report.areas[2] = words(area, 0, 7000, 0, 1, 1, 0, 0);
    report.trailer = all({words(savedRecords, 0), words(labelLayout, 3000, 14, 100, 0, 1)});
    ASSERT_EQ(convert(report), success);
    EXPECT_EQ(definition().getReportKind(), RDReportKind::multiColumn);
    EXPECT_EQ(definition().reportInformation.detailWidth, 3000);
    EXPECT_TRUE(definition().getPageAreaPair()->getHeaderArea().isSuppressed());
    const RDSectionOptions& footer = definition().getPageAreaPair()->getFooterArea().options;
    EXPECT_TRUE(footer->visible && footer->keepTogether && footer->printAtBottomOfPage && !footer->newPageBefore);
}

TEST_F(TaggedReport, wrongRecordsAreRefused)
{
    using namespace old;
    // The returned function outlives the parameter, so it has to hold the records by value.
    auto details = [](const Tagged& records) { return [=](Report& report) { report.areas[1] = records; }; };
    auto showing = [&](const Tagged& content) { return details(Area {4000, {row({object(content)})}}.write()); };
    auto drawing = [&](const Tagged& content) {
        return details(Area {4000, {}, {placed(0, 0, 9, 9, content)}}.write());
    };
    // An entry changes one part of a fresh report. An area record with six numbers is too short,
    // while one with eight is accepted. The group name lacks its second number, and the picture
    // claims UINT32_MAX bytes but brings none.
    const struct {
        std::function<void(Report&)> change;
        KTCode code;
    } cases[] = {
        {[](Report& report) { report.version = Bytes().u16(11, 0).u8('z'); }, success},
        {[](Report& report) { report.version = Bytes().u16(11, 1).u8(0); }, codes::invalidReportVersion},
        {[](Report& report) { report.version = Bytes().u16(0, 7).u8(0); }, codes::invalidReportVersion},
        {[](Report& report) { report.version.u8(0); }, codes::invalidTaggedRecord},
        {details(Area {3000}.write()), codes::invalidTaggedRecord},
        {details(words(area, 0, 4000, 0, 0, 0, 0)), codes::invalidTaggedRecord},
        {details(words(area, 0, 4000, 0, 0, 0, 0, 0, 0)), success},
        {showing(sum(9)), codes::notSupported},
        {showing(reference(record(databaseField))), codes::notSupported},
        {showing(reference(words(groupNameField, 0))), codes::invalidTaggedRecord},
        {drawing(record(picture, Bytes().u32(UINT32_MAX, 0).u16(0)).then(record(pictureName))),
            codes::invalidTaggedRecord},
        {drawing(all({record(chart, Bytes().u32(0).u16(0, 0, 7)), label(""), record(chartTexts)})),
            codes::notSupported},
    };
    for (const auto& row : cases) {
        Report report = withDetails(Area {4000}.write());
        row.change(report);
        EXPECT_EQ(convert(report), row.code) << &row - cases;
    }

    // Three files fail with three codes: one without tagged records, a compound file without
    // streams, and one whose "CONTENTS" has no records.
    writeFile(narrow("This is no report."));
    EXPECT_EQ(open(), codes::invalidTaggedRecord);
    writeCompoundFile([](auto&) {});
    EXPECT_EQ(open(), codes::invalidFileHandle);
    writeContents({});
    EXPECT_EQ(open(), codes::notAnOldReport);

    Report unsupported = withDetails(Area {4000}.write());
    unsupported.driver = "p2sessbase.dll";
    writeFile(unsupported.write());
    EXPECT_THAT(application.invoke(u"OpenReport", CallKind::method, {::text(path)}).error,
        HasSubstr(path + " takes its data from an older driver"));
}

TEST_F(TaggedReport, anyChangedByteIsSurvived)
{
    for (const Bytes& intact :
        {old::salesByRegion(data.getPath()).write(), old::salesCrossTab(data.getPath()).write()}) {
        // A zero byte moves the index by five, another byte by one, so some bytes behind zeros are
        // left out.
        for (std::size_t i = 0; i < intact.size(); i += intact[i] == std::byte {} ? 5 : 1) {
            Bytes changed = intact;
            // At every third place all bits are flipped, elsewhere only the lowest: a zero at 6
            // becomes FF, and one at 7 becomes 01. The result of open() is ignored, since a
            // changed report may still open. What counts is that the call returns.
            changed[i] ^= std::byte(i % 3 ? 1 : 0xFF);
            writeFile(changed);
            (void)open();
        }
    }
}
