// Pages are written in the page format, as bytes and as values, and read back by the reader of the plug-ins.
#include "platform/pictures/Picture.h"
#include "platform/pictures/PictureFiles.h"
#include "plugins/pagereader/RecordReader.h"
#include "print/format/encapsulation/ReadPage.h"
#include "print/totaller/DSGroupTree.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

#include <gtest/gtest.h>

#include <regex>
#include <unistd.h>

namespace {

using Format = RDReportObjectFormatInstance;
using Properties = PFEncapsulationProperties;
constexpr Twips line = TestPages::line;

// The member data comes before run, which is built from it, and its path also serves for the
// temporary picture file.
class PageFormat : public testing::Test {
protected:
    // Every kind of object, with texts, a box and subreports that are cut by page breaks.
    void designMixedReport()
    {
        RDGroupAreaPair& pair = run.group(u"region");
        RDSection& details = run.report.details();
        run.report.addText(run.use(run.report.pageHeader()), u"Title");
        run.put(run.report.header(pair), run.field(u"region"));
        run.put(details, run.field(u"amount"), {0, 0, 1000, line});
        RDFieldObject& note = run.put(details, run.field(u"note"), {1100, 0, 2100, line});
        RDReportObject& subreport = run.putSubreport(details, data, {2200, 0, 3200, line}).object;
        RDReportObject& remark = run.report.addText(
            run.use(run.report.footer(pair)), u"a constant text of very many words and lines", {0, 0, 700, line});
        // These three may grow and needn't stay together, so their contents can run over the end
        // of a page that is only seven lines high.
        for (RDReportObject* object : std::initializer_list<RDReportObject*> {&note, &subreport, &remark}) {
            run.set(*object, &Format::canGrow);
            run.set(*object, &Format::keepTogether, false);
        }
        run.putSubreport(run.report.footer(pair), data, {2200, 0, 3200, line}).object.isOnDemand = true;
        // The box begins in the group header and ends in the footer, so it goes on over each page
        // break within the group.
        run.putBox(run.report.header(pair), {{50, 50}, &run.report.footer(pair), {3500, 100}});
        run.putLine(run.report.footer(pair), {{100, 200}, nullptr, {3000, 200}});
        putPicture(run.report.header(pair));
    }

    // Its left half is red and its right half blue.
    RDOleObject& putPicture(RDSection& section)
    {
        plat::Bitmap bitmap {.width = 20, .height = 10};
        // The pixels go row by row, 20 to a row, so pixel % 20 is the column and columns 0 to 9
        // become red.
        for (int pixel = 0; pixel < 200; ++pixel)
            bitmap.pixels.push_back(pixel % 20 < 10 ? 0xFFFF0000 : 0xFF0000FF);
        const std::string path = data.getPath() + ".bmp";
        TestPages::writeFile(path, saveAsBitmapFile(bitmap));
        auto item = std::make_unique<RDOleItem>(run.report.document);
        require(item->createFromImageFile(KTString::fromUtf8(path)));
        std::remove(path.c_str());
        // The size is that of the bitmap at 15 twips per pixel: 20 * 15 = 300 wide and 10 * 15 =
        // 150 high.
        return run.report.definition.insertObject(
            std::make_unique<RDOleObject>(section, std::move(item)), run.use(section), {2000, 0, 2300, 150});
    }

    // Returns the bytes of a page that was formatted without field values, whereas read() below
    // asks the formatter for them when the properties do.
    std::vector<std::byte> write(std::uint32_t number, const Properties& properties = {}, std::uint32_t part = 1)
    {
        const PFPagePtr page = run.page(number);
        return require(storeToPageArchive(*page, part, *run.info, properties));
    }
    pages::Page read(std::uint32_t number, const Properties& properties = {}, std::uint32_t part = 1)
    {
        // Values must already be in the formatted page to be written, so the option of the
        // formatter follows the property.
        const PFPagePtr page = run.page(number, {.includeFieldValues = properties.has(Properties::fieldValues)});
        return readBothWays(*page, *run.info, properties, part);
    }

    // The records cover the cases that matter for the pages: a note that needs many lines, one
    // with a line break, null amounts and days, and subreports with one item, none and six.
    DataFile data {R"(
        create table t (region varchar(9), name varchar(9), amount double, note varchar(200), day date);
        insert into t values ('East', 'a', -1234.5, 'short', '2020-01-02'),
            ('East', 'b', 7, 'a note that is long enough to fill many lines of its narrow field and the page', null),
            ('West', 'c', null, 'one' || char(10) || 'two', null);
        create table s (name varchar(9), item varchar(9));
        insert into s values ('a', 'i1'), ('c', 'i2'), ('c', 'i3'), ('c', 'i4'), ('c', 'i5'), ('c', 'i6'), ('c', 'i7');)"};
    TestPages run {data, {4000, 7 * line}};
};

// Leaves out what a reader doesn't get or shows otherwise.
std::string simplify(const KTString& dump)
{
    // Turns the short name of a section, as in "GH1a at 0,0", into "Section at 0,0", the form in
    // which the reader's dump shows every section.
    static const std::regex section(R"(\b(RH|PH|GH\d|D|GF\d|RF|PF)[a-z]? at)");
    // Removes the marks of objects that are open above or below, sizes after "of", and empty
    // texts. Both dumps go through this, so the rest must match exactly.
    static const std::regex extra(R"( open (above|below)| of \d+x\d+| "")");
    return std::regex_replace(std::regex_replace(dump.toUtf8(), section, "Section at"), extra, "");
}

TEST_F(PageFormat, aPageIsReadBackAsItWasFormatted)
{
    designMixedReport();
    const std::vector<PFPagePtr> all = run.pages();
    // Makes sure that the design really breaks over pages; on fewer pages the comparison would
    // prove little.
    ASSERT_GT(all.size(), 4U);
    for (const PFPagePtr& formatted : all) {
        const pages::Page page = read(formatted->pageNumber);
        EXPECT_EQ(simplify(page.dump()), simplify(formatted->dump()));
        EXPECT_EQ(page.isLastPage, formatted == all.back());
        // The count is known on every page, even the first, because run.pages() had gone to the
        // last page before any was written.
        EXPECT_EQ(page.knownPageCount, all.size());
    }
}

TEST_F(PageFormat, fieldsHaveTheirValuesAndFormatsOnRequest)
{
    RDSection& details = run.report.details();
    run.put(details, run.field(u"amount"));
    run.put(details, run.field(u"day"));
    run.put(details, u"{t.name} + '!'");
    run.set(run.put(details, u"true"), &Format::visible, false);
    // Without the request a field carries no value, and the hidden fourth field isn't written at
    // all, which leaves three objects.
    EXPECT_TRUE(std::holds_alternative<std::monostate>(read(1).sections.at(0).objects.at(0).field->value));
    EXPECT_EQ(read(1).sections.at(0).objects.size(), 3U);

    const pages::Page page =
        read(1, {.valueFormat = Properties::fieldValues | Properties::hiddenFields, .includesTypedFormats = true});
    const std::vector<pages::Object>& objects = page.sections.at(0).objects;
    ASSERT_EQ(objects.size(), 4U);
    const pages::Field& amount = objects[0].field.value();
    EXPECT_EQ(std::get<double>(amount.value), -1234.5);
    EXPECT_EQ(amount.name, u"t.amount");
    EXPECT_EQ(amount.format->number.decimalPlaces, 2);
    // Days are counted from 30 December 1899, and 2 January 2020 is day 43832.
    EXPECT_EQ(std::get<pages::Date>(objects[1].field->value).day, pages::Date::dayOf30December1899 + 43832);
    EXPECT_EQ(std::get<KTString>(objects[2].field->value), u"a!");
    EXPECT_EQ(objects[2].field->kind, pages::FieldKind::formula);
    EXPECT_FALSE(objects[3].isVisible);
}

TEST_F(PageFormat, linesKnowTheirPlacesAndFonts)
{
    // The object is three lines high, so both lines fit although it can't grow. The line feed
    // starts a new paragraph, so the second line is the first line of paragraph 1.
    RDFieldObject& field = run.put(run.report.details(), u"'to' + chr(10) + 'the right'", {0, 0, 2000, 3 * line});
    RDReportObjectFormat format = field.getObjectFormat();
    format.change().horizontalAlignment = vxRightAlign;
    field.setObjectFormat(format);

    const pages::Text text = read(1).sections.at(0).objects.at(0).text;
    ASSERT_EQ(text.getText(), u"to\nthe right");
    const pages::Line& second = text.paragraphs[1].lines.at(0);
    const LogicalFont& font = *run.report.getFont();
    // The second line begins one font height and one line spacing below the top of the object.
    EXPECT_EQ(second.top, font.getHeight() + font.getLineSpacing());
    // The line ends at the right edge, 2000, so it begins there less its own width. The tolerance
    // of 3 twips allows for rounding.
    EXPECT_NEAR(second.segments.at(0).left, 2000 - font.getWidth(u"the right"), 3);
    EXPECT_EQ(second.runs.at(0).font->face, font.getFontDesc().face);
    EXPECT_EQ(second.runs.at(0).font->size, font.getFontDesc().size);
}

TEST_F(PageFormat, picturesAreCroppedAndStoredOnce)
{
    RDOleObject& object = putPicture(run.report.details());
    // The picture is 300 twips wide for 20 pixels, so cutting 150 from the left removes 10 pixels,
    // the whole red half. That leaves a width of 10 and blue as the first colour.
    object.setPictureFormat({.cropLeft = 150});
    run.put(run.report.details(), run.field(u"name"));
    const pages::Page page = read(1);
    const auto picture = page.sections.at(0).objects.at(0).picture;
    ASSERT_TRUE(picture);
    // Sections 0 and 2 are the details of the first and third record. Both objects must share one
    // picture, not hold equal copies.
    EXPECT_EQ(page.sections.at(2).objects.at(0).picture, picture);
    EXPECT_EQ(picture->getBitmap()->width, 10);
    EXPECT_EQ(picture->getBitmap()->pixels.front() & 0xFFFFFF, 0x0000FFU);

    const pages::Page quick = read(1, {.placeholders = Properties::allowsPlaceholders});
    EXPECT_TRUE(quick.hasPlaceholders);
    EXPECT_EQ(quick.sections.at(0).objects.at(0).kind, pages::Object::Kind::placeholder);
}

TEST_F(PageFormat, aWidePageComesWholeOrInParts)
{
    constexpr auto kind = RDFormattingKind::deltaX;
    RDSection& header = run.use(run.report.reportHeader());
    // All three fields are placed at 0 and moved to the right by a formula, so the page becomes
    // wider than the printable 4000 only when it is formatted.
    for (const auto& [text, left] : {std::pair {u"'left'", u"0"}, {u"'edge'", u"3500"}, {u"'right'", u"5000"}}) {
        RDFieldObject& field = run.put(header, text, {0, 0, 1000, line});
        RDReportObjectFormat format = field.getObjectFormat();
        format.setFormula(&run.report.condition(kind, RDResultKind::number, left), kind);
        field.setObjectFormat(format);
    }
    // The last field ends at 6000, and the width is rounded up to two full pieces of 4000.
    EXPECT_EQ(read(1).size.width, 8000);
    EXPECT_EQ(read(1).sections.at(0).objects.size(), 3U);

    const Properties split {.valueFormat = Properties::horizontalPages};
    // The field from 3500 to 4500 crosses the cut at 4000 and belongs to the first part, where it
    // begins. It isn't repeated in the second.
    EXPECT_EQ(read(1, split, 1).sections.at(0).objects.size(), 2U);
    // Positions are relative to the part: 5000 - 4000 = 1000.
    EXPECT_EQ(read(1, split, 2).dump().toUtf8(), R"(page 1
  Section at 0,0 size 4000x240
    Field at 1000,0 size 1000x240 "right"
)");
    // There are only two parts, so asking for a third is an error and not an empty page.
    EXPECT_THROW(write(1, split, 3), std::runtime_error);
}

// Returns the types of the view's records, and loads the last stamp.
std::vector<PageRecordType> listViewRecords(std::span<const std::byte> file, PageViewStampRecord& stamp)
{
    using enum PageRecordType;
    pages::RecordReader reader(file);
    std::vector<PageRecordType> types;
    // Reads the type of each record up to the end of the file; records of other types are passed
    // over without being loaded.
    for (PageRecordType type; (type = require(reader.next())) != endOfFile;) {
        if (type == view || type == viewStamp || type == treeView || type == treeViewStamp)
            types.push_back(type);
        // Both kinds of stamp have the same fields and differ only in their type, so one layout
        // serves for both once it carries the type that was just read.
        KTRecordLayout layout = PageViewStampRecord::layout();
        layout.type = type;
        if (type == viewStamp || type == treeViewStamp)
            require(reader.load(stamp, layout));
    }
    return types;
}

TEST_F(PageFormat, aViewIsStampedInPagesAndInGroupTrees)
{
    using Type = PageRecordType;
    run.group(u"region");
    run.put(run.report.details(), run.field(u"name"));
    // The same view is written twice below, first with a page and then with a group tree, and must
    // be found in each under the record types of its kind.
    const PFPageViewContext view {.groupPath = {1}, .groupName = u"West", .drillDownLevel = 2};
    const PFPagePtr page = run.page(1);
    const std::vector<std::byte> written = require(storeToPageArchive(*page, 1, *run.info, {}, &view));
    PageViewStampRecord stamp;
    EXPECT_EQ(listViewRecords(written, stamp), (std::vector {Type::view, Type::viewStamp}));
    EXPECT_EQ(stamp.groupName, u"West");
    EXPECT_EQ(stamp.drillDownLevel, 2);
    EXPECT_EQ(stamp.processId, static_cast<std::uint32_t>(getpid()));
    EXPECT_LE(std::abs(std::int64_t {stamp.time} - std::time(nullptr)), 1100);
    EXPECT_EQ(require(pages::readPage(written)).view->groupName, u"West");

    KTMemFile file;
    KTRecordArchive archive(file, pageFormatVersion);
    // The callback writes the view into the archive that already receives the tree, so both are in
    // one file.
    require(run.check().exportTotaller(archive, {.writeTrailer = [&](KTRecordArchive& tree) {
        return writeDrillContext(tree, view, PageViewKind::groupTree);
    }}));
    const std::vector<std::byte> tree = file.detach();
    EXPECT_EQ(listViewRecords(tree, stamp), (std::vector {Type::treeView, Type::treeViewStamp}));
    // The two groups are the regions East and West.
    EXPECT_EQ(require(pages::readGroupTree(tree)).groupCount, 2U);
}

TEST_F(PageFormat, damagedPagesGiveErrors)
{
    designMixedReport();
    const std::vector<std::byte> intact = write(1);
    ASSERT_TRUE(pages::readPage(intact).succeeded());
    // An intact page must still be refused when it is read as a group tree.
    EXPECT_TRUE(pages::readGroupTree(intact).failed());
    for (std::size_t position = 0; position < intact.size(); ++position) {
        EXPECT_TRUE(pages::readPage(std::span(intact).first(position)).failed()) << position;
        std::vector<std::byte> changed = intact;
        // Odd positions have all their bits flipped and even ones only two, so both large and
        // small changes of a value are tried.
        changed[position] ^= std::byte(position % 2 ? 0xFF : 0x05);
        if (const KTResult<pages::Page> page = pages::readPage(changed); page.succeeded()) {
            // A changed byte may leave the page readable. Its dump is then made as well, so that
            // what was read is also used.
            EXPECT_FALSE(page->dump().isEmpty());
        }
    }
}

} // namespace
