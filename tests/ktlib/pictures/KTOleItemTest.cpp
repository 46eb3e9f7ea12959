/*
 * Puts bitmaps into OLE items and checks their size, drawing, notifications and stored form. A
 * picture comes from a KTDIB, from an image file or from a record archive, and after each of these
 * the item must report the natural size or fail with a clear code. WatchedItem counts the
 * notifications, so failed attempts can be seen to send none. Storing and loading take place
 * inside a record that the caller has opened, with the header already read when load is called.
 */
#include "ktlib/pictures/KTOleItem.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "platform/files/File.h"
#include "platform/pictures/PictureFiles.h"

#include <filesystem>

namespace {

// Counts what it is told, as engines resize their objects then.
class WatchedItem final : public KTOleItem {
public:
    void OnChange(Notification notification, std::uint32_t) override
    {
        EXPECT_EQ(notification, Notification::changed);
        ++changes;
    }
    int changes = 0;
};

// The pixels hold alpha in the top byte, so this is opaque red.
KTDIB redBitmap(std::int32_t width, std::int32_t height)
{
    plat::Bitmap bitmap {.width = width, .height = height};
    bitmap.pixels.assign(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), 0xFFFF0000);
    return KTDIB::fromBitmap(bitmap);
}

TEST(KTOleItem, showsAPlacedPicture)
{
    WatchedItem item;
    // An item without a picture has no natural size.
    EXPECT_FALSE(item.getNaturalSize());
    EXPECT_EQ(item.createFromDIB(redBitmap(96, 48)), success);
    EXPECT_EQ(item.changes, 1);
    // One pixel counts as 15 twips: 96 gives 1440 and 48 gives 720.
    EXPECT_EQ(item.getNaturalSize(), (TwipSize {1440, 720}));
    EXPECT_EQ(item.getObject()->getKind(), plat::OleKind::staticPicture);
    KTString source;
    EXPECT_EQ(item.getLinkSource(source), codes::notSupported);

    plat::Bitmap page {.width = 20, .height = 20};
    page.pixels.resize(400);
    std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(page);
    KTPort port(*surface);
    // 150 by 300 twips cover 10 by 20 pixels, so column 5 turns red and column 15 keeps its zero.
    EXPECT_TRUE(item.draw(port, {0, 0, 150, 300}));
    EXPECT_EQ(page.row(5)[5] & 0xFFFFFF, 0xFF0000U);
    EXPECT_EQ(page.row(5)[15] & 0xFFFFFF, 0U);
}

TEST(KTOleItem, takesPictureFilesOnly)
{
    std::filesystem::path path = std::filesystem::temp_directory_path() / "mobelux-item-test.txt";
    WatchedItem item;
    EXPECT_EQ(item.createFromImageFile(path.u16string()), codes::fileNotFound);
    EXPECT_FALSE(plat::replaceFile(path.u16string(), "no picture").failed());
    // The path stays the same and only the content changes: text is refused and a bitmap accepted,
    // whatever the extension says.
    EXPECT_EQ(item.createFromImageFile(path.u16string()), codes::notSupported);
    std::vector<std::byte> file = saveAsBitmapFile(redBitmap(10, 10));
    EXPECT_FALSE(
        plat::replaceFile(path.u16string(), {reinterpret_cast<const char*>(file.data()), file.size()}).failed());
    EXPECT_EQ(item.createFromImageFile(path.u16string()), success);
    EXPECT_EQ(item.changes, 1);
    // The next run expects fileNotFound at first, so the file must not stay behind.
    std::filesystem::remove(path);
}

TEST(KTOleItem, isStoredInsideARecordOfItsCaller)
{
    auto store = [](KTOleItem& item) {
        KTMemFile file;
        KTRecordArchive archive(file);
        EXPECT_EQ(archive.startRecord(RecordType {189}, 0x700, 1), success);
        EXPECT_EQ(item.store(archive), success);
        EXPECT_EQ(archive.endRecord(), success);
        // Flushed before the bytes are taken out of the file, so that nothing is left in the
        // archive.
        EXPECT_EQ(archive.flush(), success);
        return file.detach();
    };
    auto load = [](KTOleItem& item, std::vector<std::byte> bytes) {
        KTMemFile file(std::move(bytes));
        KTRecordArchive archive(file);
        std::uint16_t version = 0x700;
        std::uint32_t length = 0;
        EXPECT_EQ(archive.loadNextRecordHeader(RecordType {189}, version, RecordType {101}, length), success);
        return item.load(archive);
    };
    KTOleItem item;
    EXPECT_EQ(item.createFromDIB(redBitmap(96, 48)), success);
    std::vector<std::byte> bytes = store(item);
    WatchedItem loaded;
    EXPECT_EQ(load(loaded, bytes), success);
    EXPECT_EQ(loaded.getNaturalSize(), (TwipSize {1440, 720}));
    // Storing what was loaded must give the same bytes again.
    EXPECT_EQ(store(loaded), bytes);

    // A damaged one can still be made a blank picture.
    bytes[KTRecordArchive::headerSize + 4] = std::byte {99};
    WatchedItem damaged;
    EXPECT_TRUE(load(damaged, bytes).failed());
    EXPECT_EQ(damaged.createFromDIB(redBitmap(1, 1)), success);

    KTOleItem empty;
    // The record of an item without a picture loads as well, even into an item that holds one.
    EXPECT_EQ(load(damaged, store(empty)), success);
}

} // namespace
