/*
 * Feeds damaged compound files and property sets to the storage code, which must answer with an
 * error code or with what is still readable, but not crash or believe impossible sizes. The tests
 * write a sound sample, read it back as bytes, change or cut these, and open the result. Some
 * places are patched by their offsets in the header or in a directory entry. Where a damaged
 * storage still opens, the tests go on to read, copy or extend it.
 */
#include "platform/files/Bytes.h"
#include "platform/files/File.h"
#include "platform/files/ScratchFolder.h"
#include "platform/storage/CompoundFile.h"
#include "platform/storage/PropertySet.h"
#include "platform/storage/SampleStorage.h"

using namespace plat;

// Reads whatever can be read. Sizes that a damaged file claims must not be believed.
static void readEverything(IStorage& storage, std::size_t fileSize)
{
    // Each element is tried both as a storage and as a stream, since damage may have changed its
    // kind. A refusal is fine here.
    for (const StorageElement& element : storage.getElements()) {
        Ref<IStorage> child;
        Ref<IStream> stream;
        if (storage.openStorage(element.name, access::exclusive, child) == S_OK)
            readEverything(*child, fileSize);
        if (storage.openStream(element.name, access::exclusive, stream) != S_OK)
            continue;
        // Checked before the allocation below, which would otherwise take as much memory as the
        // damaged length asks for.
        ASSERT_LE(stream->getLength(), fileSize);
        std::vector<std::byte> bytes(stream->getLength());
        std::size_t done = 0;
        (void)stream->read(bytes.data(), bytes.size(), done);
        // Any stream is tried as a property set too. The code doesn't matter, only that loading
        // comes to an end.
        PropertySet set;
        (void)set.load(storage, element.name);
    }
}

static void openDamaged(std::string_view bytes)
{
    Ref<IStorage> storage;
    if (storageFromBytes(std::as_bytes(std::span(bytes)), storage) == S_OK)
        readEverything(*storage, bytes.size());
}

TEST(DamagedFiles, giveACode)
{
    ScratchFolder folder;
    std::u16string path = folder / u"sample.rpt";
    {
        // The storage is released at the end of this block, before the file is read.
        Ref<IStorage> storage;
        ASSERT_EQ(createStorage(path, 0x11022, storage), S_OK);
        PropertySet set;
        set.setText(2, u"Title");
        set.setTime(12, FileTime());
        ASSERT_EQ(set.store(*storage, PropertySet::summaryInformation), S_OK);
        // The format keeps streams below 4096 bytes in small sectors and longer ones in ordinary
        // sectors, so these lengths cover both.
        ASSERT_EQ(writeElements(*storage,
                      {{"Contents", sampleBytes(5000)}, {"Child/Short", "x"}, {"Child/Long", sampleBytes(700)}}),
            S_OK);
    }
    std::string whole;
    ASSERT_FALSE(readFile(path, whole).failed());
    // For each place there is a file that ends there and three with another byte: zero, the lowest
    // bit flipped, and all bits set. A 0x41 becomes 0x00, 0x40 and 0xFF.
    for (std::size_t place = 0; place < whole.size(); ++place) {
        openDamaged(std::string_view(whole).substr(0, place));
        for (int value : {0, whole[place] ^ 1, 0xFF}) {
            std::string changed = whole;
            changed[place] = static_cast<char>(value);
            openDamaged(changed);
        }
    }
}

TEST(DamagedFiles, oneValueIsNotReadForManyProperties)
{
    constexpr std::uint32_t count = 100;
    constexpr std::uint32_t clipboard = 71;
    ByteWriter writer;
    writer.write(std::uint16_t {0xFFFE});
    writer.writeZeros(42);
    // 2 and 42 bytes come before this offset and 4 are its own, so the section starts right behind
    // it, at 48.
    writer.write(std::uint32_t {48});
    writer.writeZeros(4);
    writer.write(count);
    for (std::uint32_t id = 2; id < count + 2; ++id) {
        writer.write(id);
        // Offsets count from the start of the section: 8 bytes for its size and count, then 100
        // entries of 8, so all entries point at 808, the one value behind the table. Read for each
        // of them, its 1000 bytes would become 100,000 from a stream of 1864.
        writer.write(8 + 8 * count);
    }
    writer.write(clipboard);
    writer.write(std::uint32_t {1000});
    writer.writeZeros(1000);

    Ref<IStorage> storage;
    Ref<IStream> stream;
    ASSERT_EQ(createStorage(u"", 0x11022, storage), S_OK);
    ASSERT_EQ(storage->createStream(u"set", 0x1011, stream), S_OK);
    ASSERT_EQ(stream->write(writer.getBytes().data(), writer.getPosition()), S_OK);
    PropertySet set;
    EXPECT_EQ(set.load(*storage, u"set"), STG_E_DOCFILECORRUPT);
    // A failed load leaves no properties behind.
    EXPECT_TRUE(set.getBlock(2).empty());
}

TEST(DamagedFiles, cutOnesAreToldWhenTheyAreRead)
{
    ScratchFolder folder;
    std::u16string path = folder / u"sample.rpt";
    writeSample(path, {{"Contents", sampleBytes(50000)}});
    std::string whole;
    ASSERT_FALSE(readFile(path, whole).failed());
    // Without its last 1000 bytes the file still opens as a storage. The loss is told when the
    // stream is opened.
    ASSERT_FALSE(replaceFile(path, whole.substr(0, whole.size() - 1000)).failed());
    Ref<IStorage> storage;
    Ref<IStream> stream;
    ASSERT_EQ(openStorage(path, 0x10040, storage), S_OK);
    EXPECT_EQ(storage->openStream(u"Contents", access::exclusive, stream), STG_E_DOCFILECORRUPT);
}

TEST(DamagedFiles, aCopyIsNoLongerThanTheFileBecauseAStreamClaimsIt)
{
    constexpr std::size_t placeOfVersion = 26; // in the header
    constexpr std::size_t placeOfSize = 120; // in an entry of the directory, which begins with the name
    // In sectors of 4096 bytes this is 1000 sectors less than 2 to the power of 32, so one
    // stream's count still fits 32 bits and that of 1024 streams doesn't.
    constexpr std::uint64_t claimed = 0xFFF'FFC1'8000;
    for (const int streamCount : {1, 1024}) { // The sectors that so many claim can't be numbered with 32 bits.
        ScratchFolder folder;
        std::u16string path = folder / u"sample.rpt";
        SampleContent content;
        for (int i = 0; i < streamCount; ++i)
            content["Contents" + std::to_string(i)] = "x";
        writeSample(path, content);
        std::string whole;
        ASSERT_FALSE(readFile(path, whole).failed());
        whole[placeOfVersion] = 4; // whose streams may be longer than 4 GB
        // Names are stored as UTF-16, and the length is given because a literal with zeros inside
        // would end at the first one. The beginning they share finds the entries of all the
        // streams.
        const std::string name("C\0o\0n\0t\0e\0", 10);
        for (std::size_t entry = whole.find(name); entry != whole.npos; entry = whole.find(name, entry + 1))
            std::memcpy(whole.data() + entry + placeOfSize, &claimed, sizeof claimed);
        Ref<IStorage> storage;
        ASSERT_EQ(storageFromBytes(std::as_bytes(std::span(whole)), storage), S_OK);
        std::size_t written = 0;
        // Counts the bytes instead of keeping them. The error has to come before more is written
        // than the damaged file holds.
        const HResult result = writeCompoundFile(*storage, [&](const void*, std::size_t count) {
            written += count;
            return S_OK;
        });
        EXPECT_EQ(result, STG_E_DOCFILECORRUPT);
        EXPECT_LE(written, whole.size());
    }
}

// Rounded up to whole sectors, such a length is more than 64 bits hold.
TEST(DamagedFiles, aStreamCantClaimAlmostAllNumbers)
{
    constexpr std::size_t smallSector = 512;
    constexpr std::size_t largeSector = 4096;
    constexpr std::size_t placeOfVersion = 26;
    constexpr std::size_t placeOfSectorShift = 30;
    constexpr std::size_t placeOfSize = 120;
    // This is 4000 below 2 to the power of 64. Adding 4095 to round up to a sector would wrap
    // around to 95, which makes no sectors at all.
    constexpr std::uint64_t claimed = -std::uint64_t {4000};
    ScratchFolder folder;
    const std::u16string path = folder / u"sample.rpt";
    writeSample(path, {{"Contents", sampleBytes(5000)}, {"Other", sampleBytes(5000)}});
    std::string small;
    ASSERT_FALSE(readFile(path, small).failed());
    small.replace(small.find(std::string("C\0o\0n\0t\0e\0", 10)) + placeOfSize, sizeof claimed,
        reinterpret_cast<const char*>(&claimed), sizeof claimed);
    std::string whole;
    // Each sector grows from 512 to 4096 bytes by adding zeros, the header's included. The sector
    // numbers in the file therefore stay right.
    for (std::size_t sector = 0; sector < small.size(); sector += smallSector)
        whole += small.substr(sector, smallSector) + std::string(largeSector - smallSector, '\0');
    whole[placeOfVersion] = 4;
    // The header stores the sector size as a power of two, here 12.
    whole[placeOfSectorShift] = std::countr_zero(largeSector);
    Ref<IStorage> storage;
    ASSERT_EQ(storageFromBytes(std::as_bytes(std::span(whole)), storage), S_OK);
    std::size_t written = 0;
    const HResult result = writeCompoundFile(*storage, [&](const void*, std::size_t count) {
        written += count;
        // Stops a writer that believes the length. The test then fails with another code instead
        // of running on.
        return written > whole.size() ? STG_E_MEDIUMFULL : S_OK;
    });
    EXPECT_EQ(result, STG_E_DOCFILECORRUPT);
}

TEST(DamagedFiles, emptySummaryHasNoProperties)
{
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage(u"", 0x11022, storage), S_OK);
    // One stream is empty, the other has a header of 28 bytes that counts no sections. Both load
    // as a set without properties.
    for (const std::string& content : {std::string(), "\xFE\xFF" + std::string(26, '\0')}) {
        writeStream(*storage, PropertySet::summaryInformation, content);
        EXPECT_EQ(PropertySet().load(*storage, PropertySet::summaryInformation), S_OK);
    }
}

TEST(DamagedFiles, storageWithoutANameIsKept)
{
    ScratchFolder folder;
    std::u16string path = folder / u"sample.rpt";
    // The count is in bytes and includes the closing zero, so 0 and 2 both stand for an empty
    // name.
    for (char nameSize : {0, 2}) {
        writeSample(path, {{"Contents", "report"}, {"Child/Inner", "x"}});
        std::string whole;
        ASSERT_FALSE(readFile(path, whole).failed());
        constexpr std::size_t nameBytes = 64; // followed by their count
        std::size_t entry = whole.find(std::string_view("C\0h\0i\0l\0d", 9));
        // Clears the whole name and sets the low byte of its count right behind it.
        whole.replace(entry, nameBytes + 1, std::string(nameBytes, '\0') + nameSize);
        ASSERT_FALSE(replaceFile(path, whole).failed());
        {
            Ref<IStorage> storage;
            ASSERT_EQ(openStorage(path, 0x10022, storage), S_OK);
            // Adding an element changes the file, and the nameless storage has to come through
            // that with its content. Its stream then reads as "/Inner", an empty name before the
            // slash.
            ASSERT_EQ(writeElements(*storage, {{"More", "y"}}), S_OK);
        }
        EXPECT_EQ(readSample(path), (SampleContent {{"Contents", "report"}, {"/Inner", "x"}, {"More", "y"}}));
    }
}
