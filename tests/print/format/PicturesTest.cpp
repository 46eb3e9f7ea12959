// Pictures from the design, from columns and from files.
#include "platform/com/Exceptions.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/pictures/PictureFiles.h"
#include "platform/storage/Storage.h"
#include "print/FullDisk.h"
#include "print/format/TestPages.h"
#include "print/graphics/PFObjectInstanceManager.h"
#include "reportdef/containers/document/RDKeptRecords.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace {

constexpr std::uint32_t red = 0xFF0000;
constexpr std::uint32_t green = 0x00FF00;
constexpr std::uint32_t blue = 0x0000FF;
constexpr std::uint32_t white = 0xFFFFFF;

// A square of one opaque colour, as the bytes of a bitmap file. The colours above have no alpha,
// so it is added here.
std::vector<std::byte> makePicture(std::uint32_t colour, std::int32_t size = 160)
{
    plat::Bitmap bitmap;
    bitmap.width = bitmap.height = size;
    bitmap.pixels.assign(static_cast<std::size_t>(size * size), 0xFF000000 | colour);
    return saveAsBitmapFile(bitmap);
}

// Overwrites one byte of a stream in a report file. Returns whether there is such a stream.
bool damage(const KTString& path, std::u16string_view name, std::uint64_t position)
{
    // The same mode serves for the storage and the stream, as both are written.
    constexpr std::uint32_t mode = plat::access::readWrite | plat::access::exclusive;
    Ref<plat::IStorage> storage;
    plat::openStorage(path, mode, storage);
    for (const plat::StorageElement& element : storage->getElements()) {
        Ref<plat::IStream> stream;
        // The name need only contain the given text. A stream that can't be opened is passed over
        // like one with another name.
        if (element.name.find(name) == name.npos || plat::failed(storage->openStream(element.name, mode, stream)))
            continue;
        stream->seek(position);
        stream->write("\xF7", 1);
        // The damage counts only if it has reached the file, so a failed flush or commit gives
        // false.
        return !plat::failed(stream->flush()) && !plat::failed(storage->commit(plat::Commit::always));
    }
    return false;
}

// Each test has a folder with two good pictures, red and green, and one file that is no picture.
// The design's own picture is blue, so a blue spot would show that the location formula wasn't
// followed.
class Pictures : public testing::Test {
protected:
    Pictures()
    {
        std::filesystem::create_directories(folder);
        TestPages::writeFile(folder + "design.bmp", makePicture(blue));
        TestPages::writeFile(folder + "a1.bmp", makePicture(red));
        TestPages::writeFile(folder + "a2.bmp", std::as_bytes(std::span("no picture")));
        TestPages::writeFile(folder + "a3.bmp", makePicture(green));
    }
    ~Pictures() override { std::filesystem::remove_all(folder); }

    KTString path(const std::string& name) const { return KTString::fromUtf8(folder + name); }

    // Puts a picture in each details section whose file is named by the record: for a1 the formula
    // gives the folder followed by a1.bmp. Section and picture are both 300 high, so a page of
    // 1200 holds four.
    void putPictureByLocation(TestPages& run) const
    {
        auto item = std::make_unique<RDOleItem>(run.report.document);
        require(item->createFromImageFile(path("design.bmp")));
        RDSection& details = run.use(run.report.details());
        details.setHeightValue(300);
        auto& object = run.report.definition.insertObject(
            std::make_unique<RDOleObject>(details, std::move(item)), details, {0, 0, 300, 300});
        constexpr auto kind = RDFormattingKind::graphicLocation;
        RDReportObjectFormat format = object.getObjectFormat();
        format.setFormula(
            &run.report.condition(kind, RDResultKind::text, u"'" + path("") + u"' + {t.name} + '.bmp'"), kind);
        object.setObjectFormat(format);
    }

    // The report shows the pictures and keeps them with its records.
    void saveWithPictures(const KTString& file) const
    {
        TestPages run(data, {3000, 1200});
        putPictureByLocation(run);
        // Formats the page first, so that the pictures are fetched before the report is saved.
        run.page(1);
        run.report.document.setSaveDataWithReport(true);
        require(run.report.document.saveAs(file));
    }

    static std::vector<std::uint32_t> firstColours(TestPages& run)
    {
        const plat::Bitmap drawn = run.draw(1);
        std::vector<std::uint32_t> colours;
        // The centres of the four sections: 150, 450, 750 and 1050.
        for (Twips y = 150; y < 1200; y += 300)
            colours.push_back(run.colourAt(drawn, {150, y}));
        return colours;
    }

    const std::string folder = testing::TempDir() + "page-pictures-" + std::to_string(getpid()) + "/";
    const DataFile data {sevenRecords};
};

// The file doesn't exist until the cancel is over. The picture can be found afterwards only if the
// first, empty answer wasn't remembered.
TEST_F(Pictures, thatACancelHasKeptFromBeingFetchedAreFetchedLater)
{
    TestPages run(data, {3000, 1200});
    PFObjectInstanceManager& pictures = PFObjectInstanceManager::of(run.report.document);
    run.report.document.isJobCancelled = true;
    EXPECT_EQ(pictures.getGraphic(path("later.bmp")), nullptr);
    run.report.document.isJobCancelled = false;
    TestPages::writeFile(folder + "later.bmp", makePicture(red));
    EXPECT_NE(pictures.getGraphic(path("later.bmp")), nullptr);
}

TEST_F(Pictures, fromFilesAreSavedWithTheData)
{
    // White is the paper, where no picture is drawn.
    const std::vector expected {red, white, green, white}; // not the picture of the design
    TestPages run(data, {3000, 1200});
    putPictureByLocation(run);
    EXPECT_EQ(firstColours(run), expected);
    run.report.document.setSaveDataWithReport(true);
    require(run.report.document.saveAs(path("first.rpt")));
    // From here on, red and green can come only from the saved reports.
    std::filesystem::remove(folder + "a1.bmp");
    std::filesystem::remove(folder + "a3.bmp");

    TestPages first(path("first.rpt"));
    // Saved before any page is drawn, so the pictures must pass from one file to the next without
    // having been shown.
    require(first.report.document.saveAs(path("second.rpt")));
    EXPECT_EQ(firstColours(first), expected);
    TestPages second(path("second.rpt"));
    EXPECT_EQ(firstColours(second), expected);
}

// After a run that has failed, a save may read the records by itself.
TEST_F(Pictures, fromFilesAreSavedWithRecordsThatTheSaveReads)
{
    TestPages run(data, {3000, 1200});
    putPictureByLocation(run);
    require(run.report.select(u"{t.name} = 'a1'"));
    run.page(1);
    require(run.report.select(u"{t.name} <= 'a3'")); // which the first reading has left out
    run.report.document.setSaveDataWithReport(true);
    // Set by hand, to get the state after a failed run without having one.
    run.report.document.attachments.get<RDKeptRecords>().outlastFailedRun = true;
    require(run.report.document.saveAs(path("first.rpt")));
    // Red then proves that the save itself fetched the picture, for the selection it had to read
    // anew.
    std::filesystem::remove(folder + "a1.bmp");
    TestPages opened(path("first.rpt"));
    EXPECT_EQ(firstColours(opened).front(), red);
}

TEST_F(Pictures, fromFilesAreFetchedAgainForOtherRecords)
{
    TestPages run(data, {3000, 1200});
    putPictureByLocation(run);
    require(run.report.select(u"{t.name} = 'a1'"));
    EXPECT_EQ(firstColours(run).front(), red);
    // The same path now has another picture. Green shows that the new reading went back to the
    // file instead of using the red one it had.
    TestPages::writeFile(folder + "a1.bmp", makePicture(green));
    require(run.report.select(u"{t.name} <= 'a3'")); // which the first reading has left out
    run.startAnew();
    EXPECT_EQ(firstColours(run).front(), green);
}

TEST_F(Pictures, fromFilesComeBackWithTheirRecordsWhenAReadingFails)
{
    TestPages run(data, {3000, 1200});
    putPictureByLocation(run);
    require(run.report.select(u"{t.name} = 'a1'"));
    EXPECT_EQ(firstColours(run).front(), red);
    // Without the file, the red at the end must be the picture kept from the first reading.
    std::filesystem::remove(folder + "a1.bmp");
    // A name of two characters makes this a division by zero, so the reading fails midway through
    // the records.
    require(run.report.select(u"{t.name} <> 'a0' and 1 / (Length({t.name}) - 2) > 0"));
    run.startAnew();
    EXPECT_THROW(run.page(1), std::runtime_error);
    require(run.report.select(u"{t.name} = 'a1'"));
    run.startAnew();
    EXPECT_EQ(firstColours(run).front(), red);
}

TEST_F(Pictures, fromFilesAreShownAlsoWhenTheDiskIsFull)
{
    // The side in pixels, against 160 for the other pictures, so there are about 39 times as many
    // pixels.
    constexpr std::int32_t tooLargeForMemory = 1000;
    TestPages::writeFile(folder + "a1.bmp", makePicture(red, tooLargeForMemory));
    auto expectShown = [](TestPages& run) {
        // The disk is full only while the page is drawn. The saves happen outside and have room.
        const FullDisk disk(0);
        EXPECT_EQ(firstColours(run).front(), red);
    };
    {
        TestPages run(data, {3000, 1200});
        putPictureByLocation(run);
        expectShown(run);
        run.report.document.setSaveDataWithReport(true);
        require(run.report.document.saveAs(path("shown.rpt")));
    }
    // This needs a1.bmp, so it comes before the file is removed. The reports opened afterwards
    // have only what was saved.
    saveWithPictures(path("first.rpt"));
    std::filesystem::remove(folder + "a1.bmp");
    TestPages shown(path("shown.rpt"));
    EXPECT_EQ(firstColours(shown).front(), red);
    TestPages opened(path("first.rpt"));
    expectShown(opened);
    // The picture was last read while the disk was full, and must still go complete into the next
    // file.
    require(opened.report.document.saveAs(path("second.rpt")));
    TestPages second(path("second.rpt"));
    EXPECT_EQ(firstColours(second).front(), red);
}

TEST_F(Pictures, fromFilesAreNotLeftOutWhenTooManyFilesAreOpen)
{
    if (newClassesNeedFiles)
        GTEST_SKIP();
    TestPages run(data, {3000, 1200});
    PFObjectInstanceManager& pictures = PFObjectInstanceManager::of(run.report.document);
    {
        const NoMoreFiles limit;
        // A lack of file handles must be an error, not a missing picture. Once the limit is gone,
        // the same path gives the picture, so the failure isn't remembered either.
        EXPECT_THROW(pictures.getGraphic(path("a1.bmp")), plat::FileException);
    }
    EXPECT_TRUE(pictures.getGraphic(path("a1.bmp")));
}

TEST_F(Pictures, ofASubreportThatIsReadByItselfAreFetchedAgainForOtherRecords)
{
    TestPages run(data, {3000, 1200});
    TestBuilder inner(*require(run.report.document.createSubreport(u"inner")));
    run.report.addSubreport(run.report.details(), inner.document);
    TestRun::addTable(inner.document, data, u"t");
    inner.addField(inner.details(), inner.databaseField(u"t.name"));
    DataSourceManager& manager = DataSourceManager::of(inner.document);
    // Reads the subreport's records through its own data source, without formatting a page, and
    // then asks for the picture. The change must be announced before the reference is obtained and
    // checked, so that the reading sees the new selection.
    auto readAndFetch = [&](const KTString& selection) {
        require(inner.select(selection));
        inner.document.notifyReportChanged();
        DSDataSourceRef& reference = *require(manager.obtainReference(false));
        DSDataSourceBase* source = require(reference.obtainDataSource());
        require(manager.checkForChanges(source, &reference.getParameters()));
        require(source->startBackgroundProcessing());
        return PFObjectInstanceManager::of(inner.document).getGraphic(path("a1.bmp"));
    };
    const auto first = readAndFetch(u"{t.name} = 'a1'");
    // The same selection gives the very same picture. Only other records lead to another one,
    // though the file hasn't changed.
    EXPECT_EQ(readAndFetch(u"{t.name} = 'a1'"), first);
    EXPECT_NE(readAndFetch(u"{t.name} <= 'a3'"), first);
}

TEST_F(Pictures, thatAreDamagedInTheReportFileAreMissing)
{
    saveWithPictures(path("whole.rpt"));
    std::filesystem::remove(folder + "a1.bmp");
    int damagedStreams = 0;
    for (std::u16string_view name : {u"DynamicGraphicIndex", u"DynamicGraphicValue"}) {
        // Positions 0, 7 and so on to 119 are 18 for each name, so 36 in all.
        for (std::uint64_t position = 0; position < 120; position += 7) {
            // A fresh copy each time, since the damage is done in place and would add up.
            std::filesystem::copy_file(
                folder + "whole.rpt", folder + "damaged.rpt", std::filesystem::copy_options::overwrite_existing);
            damagedStreams += damage(path("damaged.rpt"), name, position);
            TestPages opened(path("damaged.rpt"));
            const std::uint32_t first = firstColours(opened).front();
            // Either the damage didn't matter or the picture is missing. Any other colour, or an
            // exception, fails the test.
            EXPECT_TRUE(first == red || first == white) << position;
        }
    }
    // Makes sure that streams were really found and changed, as the checks above would also pass
    // with whole files.
    EXPECT_GT(damagedStreams, 20);
}

TEST_F(Pictures, fromColumnsGrowAndAreCutAtThePageEnd)
{
    std::string hex;
    // Writes each byte as two digits for an SQL blob literal: 0xF7 gives 15 and 7, so "f7".
    for (std::byte byte : makePicture(red))
        hex +=
            {"0123456789abcdef"[std::to_integer<int>(byte) / 16], "0123456789abcdef"[std::to_integer<int>(byte) % 16]};
    // A picture, no value, a single byte that is no picture, and the picture again.
    const DataFile blobs(
        ("create table t (p blob); insert into t values (x'" + hex + "'), (null), (x'00'), (x'" + hex + "')").c_str());
    // The first three sections take 600 + 360 + 360 = 1320, which leaves 220 of the last picture's
    // 600 for this page and 380 for the next.
    TestPages run(blobs, {3000, 1540});
    RDSection& details = run.use(run.report.details());
    // A scale of a quarter.
    auto& object = run.report.definition.insertObject(
        std::make_unique<RDBlobFieldObject>(details, run.field(u"p")), details, {0, 0, 360, 360});
    run.set(object, &RDReportObjectFormatInstance::canGrow);
    // Both the picture and its section must be allowed to split, or the last one would not be cut.
    run.set(object, &RDReportObjectFormatInstance::keepTogether, false);
    run.set(details, &RDSectionOptionsInstance::keepTogether, false);
    EXPECT_EQ(run.dump(), R"(
page 1
  D at 0,0 size 3000x600
    Blob at 0,0 size 600x600 of 2400x2400
  D at 0,600 size 3000x360
    Blob at 0,600 size 360x360 empty
  D at 0,960 size 3000x360
    Blob at 0,960 size 360x360 empty
  D at 0,1320 size 3000x220
    Blob at 0,1320 size 600x220 of 2400x2400
page 2
  D at 0,0 size 3000x380
    Blob at 0,0 size 600x380 of 2400x2400
)");
    const plat::Bitmap rest = run.draw(2);
    // The rest of the picture ends at 380, so 300 is still within it and 450 is below.
    EXPECT_EQ(run.colourAt(rest, {300, 300}), red);
    EXPECT_EQ(run.colourAt(rest, {300, 450}), 0xFFFFFFu);

    // Without the blank sections all fits on one page.
    run.set(details, &RDSectionOptionsInstance::suppressIfBlank);
    run.startAnew();
    EXPECT_EQ(run.dump(), R"(
page 1
  D at 0,0 size 3000x600
    Blob at 0,0 size 600x600 of 2400x2400
  D at 0,600 size 3000x600
    Blob at 0,600 size 600x600 of 2400x2400
)");
}

} // namespace
