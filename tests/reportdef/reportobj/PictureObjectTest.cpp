/*
 * Checks how picture objects are saved, loaded, scaled, drawn and changed during a run. The
 * fixture gives a report with a blob column and a details section for the objects; save() turns an
 * object into record bytes and load() makes a new object of them in the same report. A picture
 * from a column keeps its data in numbered streams of the report's document, so the tests change
 * record and streams together. A placed picture has the bytes of its item within the record. Sizes
 * and scales set between beginFormatEvent() and endFormatting() belong to the run, and save()
 * leaves them out.
 */
#include "ktlib/archive/Imploded.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "reportdef/TestSection.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

namespace {

class PictureObject : public testing::Test {
protected:
    PictureObject() { report.database.add(u"Staff", u"Photo", RDValueType::blob, 8); }

    static std::unique_ptr<RDOleItem> picture(std::int32_t width, std::int32_t height)
    {
        KTDIB bitmap {.width = width, .height = height};
        // The height has to be positive, since a negative one would turn into a huge size in the
        // cast.
        bitmap.bits.assign(bitmap.getRowSize() * static_cast<std::size_t>(height), std::byte {0x40});
        auto item = std::make_unique<RDOleItem>();
        EXPECT_TRUE(item->createFromDIB(bitmap).succeeded());
        return item;
    }
    std::vector<std::byte> save(RDReportObject& object)
    {
        TestArchive archive(report);
        EXPECT_TRUE(object.store(archive.toWrite()).succeeded());
        return archive.getContent();
    }
    std::unique_ptr<RDReportObject> load(const std::vector<std::byte>& content)
    {
        TestArchive archive(report, content);
        auto loaded = loadReportObject(archive.archive, section);
        EXPECT_TRUE(loaded.succeeded());
        return loaded.succeeded() ? loaded.take() : nullptr;
    }
    // Overwrites the first place where old is found, without moving what follows, so both
    // sequences should be equally long to keep the lengths in the record right. ASSERT_NE leaves
    // just this function; the calling test goes on with unchanged content.
    static void replace(
        std::vector<std::byte>& content, const std::vector<std::byte>& old, const std::vector<std::byte>& with)
    {
        auto found = std::search(content.begin(), content.end(), old.begin(), old.end());
        ASSERT_NE(found, content.end());
        std::copy(with.begin(), with.end(), found);
    }
    static std::vector<std::byte> bytes(std::initializer_list<int> values)
    {
        std::vector<std::byte> result;
        for (int value : values)
            result.push_back(static_cast<std::byte>(value));
        return result;
    }

    TestReport report;
    // Declared after report, because its initializer already uses it.
    RDSection& section = tall(report.details());
};

} // namespace

TEST_F(PictureObject, keepsThePicturesOfAColumn)
{
    auto& object = make<RDBlobFieldObject>(section, report.databaseField(u"Staff.Photo"));
    EXPECT_EQ(object.getName(), u"Photo1");
    object.setRect({100, 200, 2980, 3080});
    object.setNaturalSize({2880, 1440});
    auto data = std::make_shared<const std::vector<std::byte>>(5000, std::byte {7});
    object.setBlobData(data);

    std::vector<std::byte> content = save(object);
    std::unique_ptr<RDReportObject> loaded = load(content);
    EXPECT_EQ(loaded->dump(), object.dump());
    EXPECT_EQ(*static_cast<RDBlobFieldObject&>(*loaded).getBlobData(), *data);

    // Older files have the imploded stream alone.
    {
        // Number 1 belongs to the first picture of a new report, so this stream lies beside the
        // one that save() wrote for the same object.
        constexpr std::uint32_t create = plat::access::create | plat::access::write | plat::access::exclusive;
        auto stream = report.document.openStream(1, create, u"BLOB");
        const std::vector<std::byte> imploded = implode(*data);
        EXPECT_TRUE(stream->write(imploded.data(), imploded.size()).succeeded());
        EXPECT_TRUE(stream->close().succeeded());
    }
    std::vector<std::byte> older = content;
    // The two sequences differ in their fifth byte, 1 against 0. With 0 the record leads to the
    // BLOB stream, with 1 to zlibBLOB.
    replace(older, bytes({1, 0, 0, 0, 1, 0, 1, 0, 0, 0}), bytes({1, 0, 0, 0, 0, 0, 1, 0, 0, 0}));
    loaded = load(older);
    EXPECT_EQ(*static_cast<RDBlobFieldObject&>(*loaded).getBlobData(), *data);

    loadDamaged(report, older, [&](KTRecordArchive& archive) { (void)loadReportObject(archive, section); });

    // A stream that can't be unpacked is written back as it was.
    for (const auto& [name, record] : {std::pair(u"BLOB", older), std::pair(u"zlibBLOB", content)}) {
        // Each turn puts eight unreadable bytes in place of the stream that the record leads to.
        // The object still loads, but has no blob data.
        constexpr std::uint32_t create = plat::access::create | plat::access::write | plat::access::exclusive;
        std::vector<std::byte> unknown = bytes({9, 9, 9, 9, 9, 9, 9, 9});
        auto stream = report.document.openStream(1, create, name);
        EXPECT_TRUE(stream->write(unknown.data(), unknown.size()).succeeded());
        EXPECT_TRUE(stream->close().succeeded());
        loaded = load(record);
        ASSERT_NE(loaded, nullptr);
        EXPECT_EQ(static_cast<RDBlobFieldObject&>(*loaded).getBlobData(), nullptr);
        // With the stream gone, the bytes read below can come only from what the loaded object
        // kept.
        EXPECT_TRUE(report.document.removeStream(1, name).succeeded());
        EXPECT_EQ(save(*loaded), record);
        stream = report.document.openStream(1, plat::access::read | plat::access::exclusive, name);
        ASSERT_NE(stream, nullptr);
        std::vector<std::byte> kept(stream->getLength());
        EXPECT_TRUE(stream->read(kept.data(), kept.size()).succeeded());
        EXPECT_TRUE(stream->close().succeeded());
        EXPECT_EQ(kept, unknown);
        static_cast<RDBlobFieldObject&>(*loaded).setBlobData(data); // until the next run reads the picture
        EXPECT_EQ(*static_cast<RDBlobFieldObject&>(*load(save(*loaded))).getBlobData(), *data);
    }
}

TEST_F(PictureObject, numbersOfPicturesStayApart)
{
    // The last number before the count starts over: the objects get 99999 and then 1. Setting the
    // counter back to 1 makes the third object meet a number in use, so it has to take 2.
    report.document.nextStreamID = 99'999;
    report.databaseField(u"Staff.Photo").addHold();
    RDFieldDefinition& photo = report.databaseField(u"Staff.Photo");
    auto& last = make<RDBlobFieldObject>(section, photo);
    auto& first = make<RDBlobFieldObject>(section, photo); // begins again
    report.document.nextStreamID = 1;
    auto& next = make<RDBlobFieldObject>(section, photo);
    std::unordered_set<std::uint32_t> numbers;
    for (const RDBlobFieldObject* object : {&last, &first, &next})
        object->addStreamNumbers(numbers);
    EXPECT_EQ(numbers, (std::unordered_set<std::uint32_t> {99'999, 1, 2}));
    EXPECT_TRUE(next.prepareForRemoval()); // though it was never saved
}

TEST_F(PictureObject, goesWithItsColumn)
{
    RDFieldDefinition& photo = report.databaseField(u"Staff.Photo");
    make<RDBlobFieldObject>(section, photo);
    photo.setValueType(RDValueType::number, 8); // which can't be shown as a picture
    EXPECT_TRUE(section.getObjects().empty());
    // Placed after the change of type, so that this time it is the removal of the field that takes
    // the object away.
    make<RDBlobFieldObject>(section, photo);
    report.fieldManager.removeField(photo);
    EXPECT_TRUE(section.getObjects().empty());
}

TEST_F(PictureObject, isScaledAndCropped)
{
    auto& object = make<RDBlobFieldObject>(section, report.databaseField(u"Staff.Photo"));
    object.setNaturalSize({1000, 2000});
    // Scales are in thousandths of the natural size: 500 of 1000 gives 500, and 4000 of 2000 gives
    // 2000.
    object.setSize({500, 4000});
    EXPECT_EQ(object.getPictureFormat(), (KTPictureFormat {.scaleX = 500, .scaleY = 2000}));

    report.hints.clear();
    object.setPictureFormat(object.getPictureFormat());
    EXPECT_TRUE(report.hints.empty());
    // Cropping is measured in the natural size and comes before scaling: (1000 - 200) * 500 / 1000
    // = 400 wide. The height stays 2000. One change gives one hint, while setting an equal format
    // above gave none.
    object.setPictureFormat({.cropLeft = 200, .scaleX = 500, .scaleY = 1000});
    EXPECT_EQ(object.getSize(), (TwipSize {400, 2000}));
    EXPECT_EQ(report.hints, (std::vector {RDChange::objectBounds}));

    // Here the size is given and the scale follows: 1800 over the remaining 900 is 2000
    // thousandths, and 1000 over 2000 is 500.
    object.setCropRectangle({100, 0, 0, 0}, {1800, 1000});
    EXPECT_EQ(object.getPictureFormat(), (KTPictureFormat {.cropLeft = 100, .scaleX = 2000, .scaleY = 500}));
    // Puts back the design whose scaleY of 1000 is expected again after the run. During the run
    // 300 of 2000 gives 150.
    object.setPictureFormat({.cropLeft = 200, .scaleX = 500, .scaleY = 1000});

    // The run leaves the design alone.
    std::vector<std::byte> design = save(object);
    section.beginFormatEvent();
    object.setSize({300, 300});
    EXPECT_EQ(object.getPictureFormat().scaleY, 150);
    EXPECT_EQ(save(object), design);
    object.endFormatting();
    section.endFormatEvent();
    EXPECT_EQ(object.getPictureFormat().scaleY, 1000);

    // scaledExtent() goes from the shown size back to the natural one: 100 * 1000 / 500 = 200, and
    // the cropped 1 + 3 make 204; the height is 100 + 2 + 4 = 106. A scale of 0 can't be divided
    // by and leaves the width as shown, without the cropping. A result too large for 32 bits stops
    // at INT32_MAX.
    struct {
        TwipSize shown;
        KTPictureFormat format;
        TwipSize natural;
    } const cases[] = {
        {{100, 100}, {}, {100, 100}},
        {{100, 100}, {.cropLeft = 1, .cropTop = 2, .cropRight = 3, .cropBottom = 4, .scaleX = 500}, {204, 106}},
        {{100, 100}, {.cropLeft = 1, .scaleX = 0}, {100, 100}},
        {{INT32_MAX, 100}, {.scaleX = 1}, {INT32_MAX, 100}},
    };
    for (const auto& [shown, format, natural] : cases)
        EXPECT_EQ(RDGraphicObject::scaledExtent(shown, format), natural);
}

TEST_F(PictureObject, placedPicturesComeBack)
{
    auto& object = make<RDOleObject>(section, picture(30, 20));
    object.setSize(*object.getPreferredSize());
    std::vector<std::byte> content = save(object);
    EXPECT_EQ(load(content)->dump(), object.dump());
    loadDamaged(report, content, [&](KTRecordArchive& archive) { (void)loadReportObject(archive, section); });

    // What can't be understood shows blank, and is written back until the picture is replaced.
    std::vector<std::byte> item = object.getItem()->getObject()->toBytes();
    // As long as the real item, so that the record around it still fits and nothing but the
    // picture is unreadable.
    std::vector<std::byte> unknown(item.size(), std::byte {0xEE});
    replace(content, item, unknown);
    std::unique_ptr<RDReportObject> loaded = load(content);
    auto& ole = static_cast<RDOleObject&>(*loaded);
    EXPECT_TRUE(ole.getItem()->isUnreadable());
    EXPECT_EQ(save(ole), content);
    ole.setSize({1000, 1000});
    // A new size must not change the scale here, or the kept picture would be written back with a
    // scale that isn't its own.
    EXPECT_EQ(ole.getPictureFormat(), object.getPictureFormat()); // for the picture that is kept
    EXPECT_TRUE(ole.getItem()->createFromDIB({.width = 1, .height = 1, .bits = bytes({1, 2, 3, 0})}).succeeded());
    EXPECT_FALSE(ole.getItem()->isUnreadable());
}

TEST_F(PictureObject, drawsWhatIsLeftOfThePicture)
{
    plat::Bitmap halves {.width = 40, .height = 20}; // the left one red, the right one blue
    for (int i = 0; i < 40 * 20; ++i)
        halves.pixels.push_back(i % 40 < 20 ? 0xFFFF0000 : 0xFF0000FF);
    auto item = std::make_unique<RDOleItem>();
    ASSERT_TRUE(item->createFromDIB(KTDIB::fromBitmap(halves)).succeeded());
    auto& object = make<RDOleObject>(section, std::move(item));
    // 40 by 20 pixels are 600 by 300 twips, 15 to a pixel. Cropping 300 takes away the red half,
    // and half the scale leaves 150 by 150.
    object.setPictureFormat({.cropLeft = 300, .scaleX = 500, .scaleY = 500});
    EXPECT_EQ(object.getSize(), (TwipSize {150, 150}));

    plat::Bitmap page {.width = 20, .height = 20};
    page.pixels.resize(400);
    // The surface draws into the pixels of page, which are read below.
    std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(page);
    KTPort port(*surface);
    // 75 to 225 twips are pixels 5 to 15, hence five empty pixels, ten blue ones and five empty
    // ones. A red or mixed pixel would show as a question mark.
    object.drawItem(port, {75, 0, 225, 150});
    std::string row;
    for (std::uint32_t pixel : page.row(5))
        row += (pixel & 0xFFFFFF) == 0 ? '.' : (pixel & 0xFFFFFF) == 0xFF ? 'b' : '?';
    EXPECT_EQ(row, ".....bbbbbbbbbb.....");
}

TEST_F(PictureObject, followsItsItem)
{
    auto& object = make<RDOleObject>(section, picture(30, 20));
    object.setSize(*object.getPreferredSize());
    report.hints.clear();
    object.getItem()->OnChange(KTOleItem::Notification::changed);
    EXPECT_EQ(report.hints, (std::vector {RDChange::objectChanged}));

    section.setHeightValue(100);
    // The object now ends below its section, which is 100 high. A notification that leaves the
    // size as it was must not make the section grow.
    object.setPosition({0, 50});
    object.getItem()->OnChange(KTOleItem::Notification::changed);
    EXPECT_EQ(section.getHeight(), 100);
    // The base class sets the size but not the scale, so the two disagree. The next notification
    // works out the size again, and the section grows to hold it: 50 + 300 = 350.
    object.RDReportObject::setSize({10, 10}); // without scaling
    object.getItem()->OnChange(KTOleItem::Notification::changed);
    EXPECT_EQ(section.getHeight(), 50 + object.getPreferredSize()->height);
}

TEST_F(PictureObject, takesPicturesForTheRunAlone)
{
    auto& object = make<RDOleObject>(section, picture(1, 1));
    auto given = plat::createStandardPicture(
        plat::Picture::load(picture(2, 2)->getObject()->getData(plat::DataFormat::packedBitmap)));
    // Outside the format event the picture is refused and leaves no state behind.
    EXPECT_EQ(object.setFormattingPicture(given.get()), plat::E_FAIL);
    EXPECT_FALSE(object.hasRuntimeState());
    section.beginFormatEvent();
    EXPECT_EQ(object.setFormattingPicture(given.get()), plat::S_OK);
    EXPECT_EQ(object.getFormattingPicture(), given.get());
    object.endFormatting();
    EXPECT_FALSE(object.hasRuntimeState());
}
