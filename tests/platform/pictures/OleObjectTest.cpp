/*
 * Builds storages with the streams that programs leave for embedded and linked objects, and checks
 * what OleObject makes of them. writeStream() and presentation() supply the streams, drawing() and
 * flag() the pictures in them, and OleObject::fromStorage() reads the result. One test goes on to
 * change the linked file step by step, another turns an object into bytes and back. After a stream
 * was added, the object is read from the storage anew.
 */
#include "Scene.h"

#include "platform/com/Exceptions.h"
#include "platform/files/Access.h"
#include "platform/files/Bytes.h"
#include "platform/files/File.h"
#include "platform/files/LinkUpdate.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/OleObject.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/PictureFiles.h"
#include "platform/storage/Storage.h"

#include <filesystem>

namespace plat {
namespace {

constexpr Guid paintClass {"{D3E34B21-9D75-101A-8C3D-00AA001A1652}"};

void writeStream(IStorage& storage, std::u16string_view name, const std::vector<std::byte>& bytes)
{
    Ref<IStream> stream;
    // Opened for exclusive use and released when the function returns, so the stream is free again
    // before an object is read.
    ASSERT_EQ(storage.createStream(name, access::write | access::exclusive | access::create, stream), S_OK);
    ASSERT_EQ(stream->write(bytes.data(), bytes.size()), S_OK);
}

std::vector<std::byte> presentation(std::uint32_t aspect, Size extent, std::span<const std::byte> data)
{
    ByteWriter writer;
    // The second value is 8 for bitmaps and drawings alike, so which one it is has to come from
    // the data itself. The aspect is 1 for the contents and 4 for an icon.
    for (std::uint32_t value : {0xFFFFFFFFU, 8U, 4U, aspect, 0xFFFFFFFFU, 2U, 0U})
        writer.write(value);
    writer.write(extent.width);
    writer.write(extent.height);
    writer.write(static_cast<std::uint32_t>(data.size()));
    writer.writeBytes(data);
    return writer.take();
}

std::vector<std::byte> drawing()
{
    // Each call records the scene anew and must give the same bytes, since a test compares a
    // stored drawing with a second call.
    std::unique_ptr<MetafileSurface> surface = MetafileSurface::create(nullptr);
    drawScene(*surface);
    Metafile metafile = surface->close();
    return {metafile.getBytes().begin(), metafile.getBytes().end()};
}

class OleObjectTest : public testing::Test {
protected:
    OleObjectTest()
    {
        EXPECT_EQ(createStorage(u"", access::readWrite | access::exclusive | access::create, storage), S_OK);
    }

    Ref<IStorage> storage;
};

TEST_F(OleObjectTest, showsThePictureThatItsProgramLeft)
{
    EXPECT_EQ(storage->setClassId(paintClass), S_OK);
    std::vector<std::byte> bitmap = PackedBitmap::fromBitmap(flag()).toBytes();
    // It comes first but must be passed over: neither its extent of 100 by 100 nor its metafile
    // may show up in the object.
    writeStream(*storage, u"\2OlePres000", presentation(4, {100, 100}, drawing())); // an icon
    writeStream(*storage, u"\2OlePres001", presentation(1, {2540, 1270}, bitmap));
    std::optional<OleObject> object = OleObject::fromStorage(*storage);
    ASSERT_TRUE(object);
    EXPECT_EQ(object->getKind(), OleKind::embedded);
    EXPECT_EQ(object->getClassId(), paintClass);
    EXPECT_EQ(object->getExtent(), (Size {2540, 1270}));
    EXPECT_EQ(object->getData(DataFormat::packedBitmap), bitmap);
    EXPECT_FALSE(object->offers(DataFormat::enhancedMetafile));

    // A drawing is preferred to pixels.
    writeStream(*storage, u"\2OlePres002", presentation(1, {5080, 2540}, drawing()));
    object = OleObject::fromStorage(*storage);
    ASSERT_TRUE(object);
    EXPECT_EQ(object->getData(DataFormat::enhancedMetafile), drawing());
    EXPECT_FALSE(object->getData(DataFormat::packedBitmap).empty());
}

TEST_F(OleObjectTest, showsNativePictureData)
{
    EXPECT_FALSE(OleObject::fromStorage(*storage));
    std::vector<std::byte> file = saveAsBitmapFile(flag());
    // Four bytes come before the file. They are zero here, and the picture has to be found all the
    // same.
    std::vector<std::byte> native(4);
    native.insert(native.end(), file.begin(), file.end());
    writeStream(*storage, u"\1Ole10Native", native);
    std::optional<OleObject> object = OleObject::fromStorage(*storage);
    ASSERT_TRUE(object);
    EXPECT_EQ(difference(*object->getPicture().getBitmap(), flag()), 0);
}

TEST_F(OleObjectTest, followsItsLink)
{
    // The file must not exist yet, as the first update is expected to fail. That is also why the
    // test removes it at the end.
    std::filesystem::path path = std::filesystem::temp_directory_path() / "mobelux-link-test.bmp";
    ByteWriter link;
    for (std::uint32_t value : {0x02000001, 1, 1, 0, 0, 0, 1})
        link.write(value);
    const std::array fileMoniker = Guid("{00000303-0000-0000-C000-000000000046}").toBytes();
    link.writeBytes(std::as_bytes(std::span(fileMoniker)));
    std::string narrow = path.string();
    link.write<std::uint16_t>(0);
    link.write(static_cast<std::uint32_t>(narrow.size() + 1));
    link.writeBytes(std::as_bytes(std::span(narrow.c_str(), narrow.size() + 1)));
    link.writeZeros(24);
    // Covers what follows: 4 bytes of length, 2 for the number 3 and two for each character. The
    // narrow size stands for the number of characters, which holds for an ASCII path.
    link.write(static_cast<std::uint32_t>(6 + 2 * narrow.size()));
    link.write(static_cast<std::uint32_t>(2 * narrow.size()));
    link.write<std::uint16_t>(3);
    link.writeUnits(path.u16string());
    writeStream(*storage, u"\1Ole", link.take());
    writeStream(*storage, u"\2OlePres000", presentation(1, {2540, 1270}, drawing()));

    std::optional<OleObject> object = OleObject::fromStorage(*storage);
    ASSERT_TRUE(object);
    EXPECT_EQ(object->getKind(), OleKind::linked);
    EXPECT_EQ(object->getLinkSource(), path.u16string());
    // It isn't passed to anything, yet updateLink() heeds it while it exists: bytesLeft is what
    // all links together may still read, and refused lists files that gave no picture.
    LinkUpdate update;
    EXPECT_FALSE(object->updateLink());
    EXPECT_TRUE(object->offers(DataFormat::enhancedMetafile)); // the old picture stays

    std::vector<std::byte> file = saveAsBitmapFile(flag());
    EXPECT_FALSE(replaceFile(path.u16string(), {reinterpret_cast<const char*>(file.data()), file.size()}).failed());
    if (!newClassesNeedFiles) {
        // Running out of files must throw, since a mere false would look like a missing file. The
        // limit has to end before the next update.
        const NoMoreFiles limit;
        EXPECT_THROW(object->updateLink(), FileException);
    }
    EXPECT_TRUE(object->updateLink());
    EXPECT_FALSE(object->offers(DataFormat::enhancedMetafile));
    std::optional<OleObject> other = OleObject::fromStorage(*storage);
    EXPECT_TRUE(other->updateLink());
    EXPECT_EQ(&other->getPicture(), &object->getPicture()) << "many links share the memory";

    // Less than the file's size, so this succeeds only if nothing is read again.
    update.bytesLeft = 10;
    EXPECT_TRUE(object->updateLink()) << "that file is there already";
    // These are just 10 bytes, the whole allowance. The first update reads and refuses them; the
    // second must not add them to the list again.
    EXPECT_FALSE(replaceFile(path.u16string(), "no picture").failed());
    EXPECT_FALSE(object->updateLink());
    EXPECT_EQ(update.refused.size(), 1U);
    EXPECT_FALSE(other->updateLink());
    EXPECT_EQ(update.refused.size(), 1U) << "it is read once";
    EXPECT_FALSE(replaceFile(path.u16string(), {reinterpret_cast<const char*>(file.data()), file.size()}).failed());
    EXPECT_FALSE(object->updateLink()) << "all links together have read enough";
    // A gigabyte, so that the 65 megabytes below are refused for the size of the file and not for
    // want of allowance.
    update.bytesLeft = 1 << 30;

    std::filesystem::resize_file(path, 65 << 20);
    EXPECT_FALSE(object->updateLink()) << "too large";
    std::filesystem::remove(path);
    std::filesystem::create_symlink("/dev/zero", path); // which has no end
    EXPECT_FALSE(object->updateLink());
    std::filesystem::remove(path);
}

TEST_F(OleObjectTest, keepsItsStorageWhenStored)
{
    EXPECT_EQ(storage->setClassId(paintClass), S_OK);
    writeStream(*storage, u"\2OlePres000", presentation(1, {2540, 1270}, drawing()));
    writeStream(*storage, u"Private", {std::byte {42}});
    std::optional<OleObject> object = OleObject::fromStorage(*storage);
    ASSERT_TRUE(object);
    std::vector<std::byte> bytes = object->toBytes();
    std::optional<OleObject> loaded = OleObject::fromBytes(bytes);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->toBytes(), bytes);
    EXPECT_EQ(loaded->getClassId(), paintClass);
    EXPECT_EQ(loaded->getExtent(), (Size {2540, 1270}));
    // Whatever is cut off, starting with no bytes at all, must be refused and not taken for a
    // smaller object. Steps of 7 also end in the middle of fields.
    for (std::size_t size = 0; size < bytes.size(); size += 7)
        EXPECT_FALSE(OleObject::fromBytes(std::span(bytes).first(size))) << size;
}

} // namespace
} // namespace plat
