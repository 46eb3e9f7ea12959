#include "platform/storage/Storage.h"

#include "platform/files/File.h"
#include "platform/files/ScratchFolder.h"
#include "platform/storage/SampleStorage.h"

#include <thread>

using namespace plat;

class StorageTest : public testing::Test {
protected:
    ScratchFolder folder;
    std::u16string path = folder / u"report.rpt";
};

TEST_F(StorageTest, keepsWhatWasCommitted)
{
    SampleContent content;
    for (std::size_t length : {0, 1, 63, 64, 65, 4095, 4096, 4097, 65536, 65537, 300000})
        content["Stream " + std::to_string(length)] = sampleBytes(length);
    for (int i = 0; i < 300; ++i)
        content["Child/Inner/" + std::to_string(i)] = sampleBytes(i);
    writeSample(path, content);
    EXPECT_EQ(readSample(path), content);
}

TEST_F(StorageTest, namesIgnoreCaseAndKeepTheirBlanks)
{
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage({}, temporary, storage), S_OK);
    writeStream(*storage, u"Contents", "a");
    writeStream(*storage, u" 12", "b");
    writeStream(*storage, u"Ärger", "c");

    struct {
        std::u16string_view name;
        HResult result;
    } const cases[] = {
        {u"CONTENTS", S_OK},
        {u" 12", S_OK},
        {u"12", STG_E_FILENOTFOUND},
        {u"äRGER", S_OK},
        {u"Content", STG_E_FILENOTFOUND},
    };
    for (const auto& [name, result] : cases) {
        Ref<IStream> stream;
        EXPECT_EQ(storage->openStream(name, access::exclusive, stream), result) << toUtf8(name);
        EXPECT_EQ(static_cast<bool>(stream), result == S_OK);
    }
    Ref<IStream> stream;
    for (std::u16string_view name : {u"", u"a/b", u"a\\b", u"a:b", u"a!b", u"12345678901234567890123456789012"})
        EXPECT_EQ(storage->createStream(name, createWrite, stream), STG_E_INVALIDNAME) << toUtf8(name);
}

TEST_F(StorageTest, changesOfAReaderNeverReachTheFile)
{
    writeSample(path, {{"Contents", "old"}, {"Child/Deep", "old"}});
    std::string before;
    ASSERT_FALSE(readFile(path, before).failed());
    {
        Ref<IStorage> storage;
        ASSERT_EQ(openStorage(path, 0x10040, storage), S_OK);
        EXPECT_EQ(storage->destroyElement(u"Contents"), S_OK);
        EXPECT_EQ(storage->destroyElement(u"Contents"), STG_E_FILENOTFOUND);
        writeStream(*storage, u"New", "new");
        EXPECT_EQ(readStream(*storage, u"New"), "new");
        EXPECT_EQ(storage->commit(Commit::always), STG_E_ACCESSDENIED);
        EXPECT_EQ(storage->revert(), S_OK);
        EXPECT_EQ(readStream(*storage, u"Contents"), "old");
    }
    std::string after;
    ASSERT_FALSE(readFile(path, after).failed());
    EXPECT_EQ(before, after);
}

TEST_F(StorageTest, readersKeepTheFileTheyOpened)
{
    writeSample(path, {{"Contents", "old"}});
    Ref<IStorage> reader;
    Ref<IStorage> writer;
    ASSERT_EQ(openStorage(path, 0x10040, reader), S_OK);
    ASSERT_EQ(openStorage(path, 0x10042, writer), S_OK);
    writeStream(*writer, u"Contents", "new");
    ASSERT_EQ(writer->commit(Commit::onlyIfCurrent), S_OK);

    EXPECT_EQ(readStream(*reader, u"Contents"), "old");
    EXPECT_EQ(readStream(*writer, u"Contents"), "new");
    EXPECT_EQ(readSample(path), SampleContent({{"Contents", "new"}}));
}

TEST_F(StorageTest, commitNoticesThatTheFileChanged)
{
    writeSample(path, {{"Contents", "old"}});
    Ref<IStorage> first;
    Ref<IStorage> second;
    ASSERT_EQ(openStorage(path, 0x10042, first), S_OK);
    ASSERT_EQ(openStorage(path, 0x10042, second), S_OK);
    writeStream(*first, u"Contents", "first");
    writeStream(*second, u"Contents", "second");
    EXPECT_EQ(first->commit(Commit::onlyIfCurrent), S_OK);
    EXPECT_EQ(second->commit(Commit::onlyIfCurrent), STG_E_NOTCURRENT);
    EXPECT_EQ(readSample(path)["Contents"], "first");
    EXPECT_EQ(second->commit(Commit::always), S_OK);
    EXPECT_EQ(readSample(path)["Contents"], "second");
}

TEST_F(StorageTest, opensConflictWithinOneProcess)
{
    struct {
        std::uint32_t first;
        std::uint32_t second;
        HResult result;
    } const cases[] = {
        {0x10042, 0x10020, STG_E_LOCKVIOLATION}, // writes; refuses writers
        {0x10020, 0x10042, STG_E_LOCKVIOLATION},
        {0x10022, 0x10040, S_OK},
        {0x10040, 0x10022, S_OK},
        {0x10040, 0x12, STG_E_LOCKVIOLATION},
        {0x10020, 0x10020, S_OK},
    };
    writeSample(path, {{"Contents", "old"}});
    for (const auto& [first, second, result] : cases) {
        Ref<IStorage> a;
        Ref<IStorage> b;
        EXPECT_EQ(openStorage(path, first, a), S_OK);
        EXPECT_EQ(openStorage(path, second, b), result) << std::hex << first << ' ' << second;
    }
}

TEST_F(StorageTest, newStorageReplacesTheFileThatItsMakerHolds)
{
    writeSample(path, {{"Contents", "old"}});
    Ref<IStorage> old;
    Ref<IStorage> replacement;
    ASSERT_EQ(openStorage(path, 0x10022, old), S_OK);
    EXPECT_EQ(createStorage(path, 0x11022, replacement), STG_E_LOCKVIOLATION);
    ASSERT_EQ(createStorage(path, 0x11022, replacement, old.get()), S_OK);
    writeStream(*replacement, u"Contents", "new");
    EXPECT_EQ(readSample(path)["Contents"], "old");
    ASSERT_EQ(replacement->commit(Commit::onlyIfCurrent), S_OK);
    EXPECT_EQ(readStream(*old, u"Contents"), "old");
    EXPECT_EQ(readSample(path)["Contents"], "new");
    old = nullptr;
    EXPECT_EQ(openStorage(path, 0x10022, old), STG_E_LOCKVIOLATION);
}

TEST_F(StorageTest, failuresHaveTheirCodes)
{
    Ref<IStorage> storage;
    std::u16string text = folder / u"text.rpt";
    ASSERT_FALSE(replaceFile(text, "no storage at all").failed());
    EXPECT_EQ(isStorageFile(path), STG_E_FILENOTFOUND);
    EXPECT_EQ(isStorageFile(text), S_FALSE);
    EXPECT_EQ(openStorage(path, 0x10040, storage), STG_E_FILENOTFOUND);
    EXPECT_EQ(openStorage(text, 0x10040, storage), STG_E_DOCFILECORRUPT);
    EXPECT_EQ(createStorage(text, 0x10022, storage), STG_E_FILEALREADYEXISTS);
    EXPECT_EQ(createStorage(folder / u"missing/a.rpt", 0x11022, storage), STG_E_FILENOTFOUND);
    EXPECT_EQ(createStorage(text, 0x11022, storage), S_OK);
    storage = nullptr;
    EXPECT_EQ(isStorageFile(text), S_FALSE); // nothing was committed
}

TEST_F(StorageTest, storageOverCopiedBytesTakesItsFileAlong)
{
    writeSample(path, {{"Contents", "old"}});
    File other;
    ASSERT_FALSE(other.open(path, 0x42).failed()); // whoever copied the bytes may not have closed the file yet
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage(path, 0x4000012, storage), S_OK);
    EXPECT_EQ(readStream(*storage, u"Contents"), "old");
    storage = nullptr;
    EXPECT_FALSE(fileExists(path));
}

TEST_F(StorageTest, childCommitsIntoItsParent)
{
    writeSample(path, {{"Child/Contents", "old"}, {"Contents", "main"}});
    Ref<IStorage> parent;
    Ref<IStorage> child;
    ASSERT_EQ(openStorage(path, 0x10022, parent), S_OK);
    ASSERT_EQ(parent->openStorage(u"Child", 0x10012, child), S_OK);
    writeStream(*child, u"Contents", "dropped");
    child = nullptr;
    ASSERT_EQ(parent->openStorage(u"Child", 0x10012, child), S_OK);
    EXPECT_EQ(readStream(*child, u"Contents"), "old");

    Ref<IStream> stream;
    ASSERT_EQ(child->createStream(u"Contents", createWrite, stream), S_OK);
    ASSERT_EQ(stream->write("new", 3), S_OK);
    ASSERT_EQ(child->commit(Commit::onlyIfCurrent), S_OK);
    ASSERT_EQ(stream->write(" and more", 9), S_OK); // not committed any more
    EXPECT_EQ(readSample(path)["Child/Contents"], "old");
    ASSERT_EQ(parent->commit(Commit::always), S_OK);
    EXPECT_EQ(readSample(path), SampleContent({{"Child/Contents", "new"}, {"Contents", "main"}}));
    EXPECT_EQ(readStream(*child, u"Contents"), "new and more");
}

TEST_F(StorageTest, streamsAreWrittenAtAnyPlace)
{
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage({}, temporary, storage), S_OK);
    Ref<IStream> stream;
    ASSERT_EQ(storage->createStream(u"Scratch", 0x1012, stream), S_OK);
    std::string expected;
    std::uint32_t seed = 1;
    for (int i = 0; i < 400; ++i) {
        seed = seed * 1664525 + 1013904223;
        std::size_t position = (seed >> 8) % 300000;
        std::string bytes = sampleBytes((seed >> 4) % 5000);
        if (i % 50 == 49) {
            expected.resize(position);
            ASSERT_EQ(stream->setLength(position), S_OK);
        }
        expected.resize(std::max(expected.size(), position + bytes.size()));
        expected.replace(position, bytes.size(), bytes);
        ASSERT_EQ(stream->seek(position), S_OK);
        ASSERT_EQ(stream->write(bytes.data(), bytes.size()), S_OK);
    }
    EXPECT_TRUE(readStream(*storage, u"Scratch") == expected);
}

TEST_F(StorageTest, threadsUseStreamsOfOneStorage)
{
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage({}, temporary, storage), S_OK);
    auto work = [&](char16_t letter) {
        for (int i = 0; i < 40; ++i) {
            std::u16string name(1, letter);
            std::string expected = sampleBytes(static_cast<std::size_t>(letter) * 1000 + i);
            writeStream(*storage, name, expected);
            EXPECT_TRUE(readStream(*storage, name) == expected);
            if (i % 3 == 0) {
                EXPECT_EQ(storage->destroyElement(name), S_OK);
            }
        }
    };
    std::thread reader(work, u'r');
    std::thread writer(work, u'w');
    reader.join();
    writer.join();
}

TEST_F(StorageTest, bytesBecomeAStorageAgain)
{
    SampleContent content {{"\1Ole", sampleBytes(20)}, {"CONTENTS", sampleBytes(9000)}, {"Inner/Part", "x"}};
    writeSample(path,
        {{"Object/\1Ole", content["\1Ole"]}, {"Object/CONTENTS", content["CONTENTS"]}, {"Object/Inner/Part", "x"},
            {"Contents", "y"}});
    Ref<IStorage> storage;
    Ref<IStorage> object;
    ASSERT_EQ(openStorage(path, 0x10040, storage), S_OK);
    ASSERT_EQ(storage->openStorage(u"Object", 0x10, object), S_OK);
    std::vector<std::byte> bytes;
    ASSERT_EQ(storageToBytes(*object, bytes), S_OK);
    Ref<IStorage> copy;
    ASSERT_EQ(storageFromBytes(bytes, copy), S_OK);
    EXPECT_EQ(readAll(*copy), content);
}
