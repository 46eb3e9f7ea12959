/*
 * Checks the record archive, which frames values in nested records with a type, version, level and
 * length. Most tests store records through the fixture's archive, rewind it and search with find,
 * which enters the record it finds; loads are then bounded by that record until it is left. The
 * fixture adds up the consumed bytes over successive calls, so the expected counts include headers
 * and skipped records. Further tests cover writers whose stream fails, and streams that are
 * compressed as a whole.
 */
#include "ktlib/archive/KTRecordArchive.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

namespace {

class KTRecordArchiveTest : public testing::Test {
protected:
    // The error chain outlives a single test, so it is emptied here for the tests that expect
    // nothing in it.
    void SetUp() override { SetKTErrorChain({}); }

    // The version is passed on as a reference but is a copy here, so a test that wants the
    // record's own version has to call loadNextRecordHeader itself. A stop type of 0 lets the
    // search run to the end. Both length and consumed are members, and a nested find overwrites
    // length.
    KTCode find(std::uint16_t type, std::uint16_t stopType = 0, std::uint16_t version = 0x700)
    {
        return archive.loadNextRecordHeader(RecordType {type}, version, RecordType {stopType}, length, &consumed);
    }
    // A record that holds one number.
    void storeNumber(std::uint16_t type, std::int32_t number)
    {
        ASSERT_EQ(archive.startRecord(RecordType {type}, 0x700, 1), success);
        ASSERT_EQ(archive.store(number), success);
        ASSERT_EQ(archive.endRecord(), success);
    }
    std::int32_t loadNumber()
    {
        // No test stores -1, so a failed load can't pass for the expected number.
        std::int32_t number = -1;
        EXPECT_EQ(archive.load(number, &consumed), success);
        return number;
    }

    KTMemFile file;
    KTRecordArchive archive {file};
    std::uint32_t length = 0;
    std::uint32_t consumed = 0;
};

} // namespace

TEST_F(KTRecordArchiveTest, framingIsFixed)
{
    ASSERT_EQ(archive.startRecord(RecordType {158}, 0x0701, 4), success);
    ASSERT_EQ(archive.store(u"Ab"), success);
    ASSERT_EQ(archive.startRecord(RecordType {337}, 0x0700, 2), success);
    ASSERT_EQ(archive.store(true), success);
    ASSERT_EQ(archive.endRecord(), success);
    ASSERT_EQ(archive.storeCompressed(300U), success);
    ASSERT_EQ(archive.storeCompressed(-2), success);
    ASSERT_EQ(archive.endRecord(), success);
    ASSERT_EQ(archive.flush(), success);

    // The outer length is 23: 4 for the character count, 4 for two wide characters, 10 + 2 for the
    // inner record, 2 for 300 and 1 for -2. Compressed numbers go out 7 bits at a time, lowest
    // first, with the top bit set while more follow: 300 gives 0x2C + 0x80 = 0xAC, then 2. Signed
    // ones are folded first, so -2 becomes 2 * 2 - 1 = 3.
    const std::uint8_t expected[] = {158, 0, 1, 7, 4, 0, 23, 0, 0, 0, // type, version, level, length
        2, 0, 0, 0, 'A', 0, 'b', 0, //
        81, 1, 0, 7, 2, 0, 2, 0, 0, 0, 1, 0, //
        0xAC, 2, 3};
    EXPECT_THAT(file.getContent(), testing::ElementsAreArray(std::as_bytes(std::span(expected))));
}

TEST_F(KTRecordArchiveTest, failedSearchStaysAndRecordsNothing)
{
    storeNumber(10, 1);
    storeNumber(11, 2);
    storeNumber(12, 3);
    ASSERT_EQ(archive.rewind(), success);

    EXPECT_EQ(find(12, 11), codes::recordNotFound); // the stop type comes first
    EXPECT_EQ(find(99), codes::recordNotFound); // the end comes first
    EXPECT_EQ(consumed, 0U);
    // Not finding a record is an ordinary answer for a reader that tries optional records, so it
    // must leave no error behind.
    EXPECT_TRUE(GetKTErrorChain().isEmpty());

    ASSERT_EQ(find(11, 11), success); // wanted and stop type at once
    // The skipped record 10 counts with its 14 bytes, and the header of record 11 with 10. The two
    // failed searches added nothing.
    EXPECT_EQ(consumed, 14U + 10);
    EXPECT_EQ(loadNumber(), 2);

    ASSERT_EQ(archive.rewind(), success);
    // The record has version 0x700, which is above what this caller accepts. The header isn't used
    // up by the refusal, as the next search finds the same record without a rewind.
    EXPECT_EQ(find(10, 0, 0x6FF), codes::versionMismatch);
    std::uint16_t version = KTRecordArchive::anyVersion;
    ASSERT_EQ(archive.loadNextRecordHeader(RecordType {10}, version, RecordType {0}, length), success);
    EXPECT_EQ(version, 0x700);
}

TEST_F(KTRecordArchiveTest, recordsNestAndLeaveTheRightNumberOfBytes)
{
    ASSERT_EQ(archive.startRecord(RecordType {1}, 0x700, 4), success);
    ASSERT_EQ(archive.store(std::int32_t {7}), success);
    storeNumber(2, 8);
    ASSERT_EQ(archive.store(std::int32_t {9}), success);
    storeNumber(3, 10); // a newer writer's
    ASSERT_EQ(archive.endRecord(), success);
    storeNumber(4, 11);
    ASSERT_EQ(archive.rewind(), success);

    ASSERT_EQ(find(1), success);
    EXPECT_EQ(length, 4U + 14 + 4 + 14);
    EXPECT_EQ(loadNumber(), 7);
    // The next find overwrites length, and the outer one is needed again at the end.
    std::uint32_t outerLength = length;
    ASSERT_EQ(find(2), success);
    EXPECT_EQ(archive.getNBytesLeftInRecord(), 4U);
    EXPECT_EQ(loadNumber(), 8);
    EXPECT_EQ(archive.getNBytesLeftInRecord(), 0U);
    std::int32_t beyond = 5;
    // The stream goes on behind record 2, but a load may not cross the end of the innermost
    // record. On failure neither the value nor consumed changes, which the later count relies on.
    EXPECT_EQ(archive.load(beyond, &consumed), codes::endOfFile);
    EXPECT_EQ(beyond, 5);
    ASSERT_EQ(archive.skipRestOfRecord(), success);
    EXPECT_EQ(archive.getNBytesLeftInRecord(), 4U + 14);
    EXPECT_EQ(loadNumber(), 9);
    // Outer header, the 7, all of record 2 and the 9. Skipping the rest of record 2 added nothing,
    // as it was read to its end.
    EXPECT_EQ(consumed, 10U + 4 + 14 + 4);

    EXPECT_EQ(find(4), codes::recordNotFound); // lies outside
    ASSERT_EQ(find(3), success); // and is left half read
    // By now consumed is 42, since it also counts the outer header, while outerLength is 36. The
    // call must still leave both the half-read record 3 and the outer record, or record 4 would
    // stay out of reach.
    ASSERT_EQ(archive.skipRestOfRecord(consumed, outerLength), success);
    ASSERT_EQ(find(4), success);
    EXPECT_EQ(loadNumber(), 11);
}

TEST_F(KTRecordArchiveTest, readerThatStopsAtTheEndOfItsRecordDisturbsNobody)
{
    ASSERT_EQ(archive.startRecord(RecordType {1}, 0x700, 4), success);
    storeNumber(2, 8);
    ASSERT_EQ(archive.endRecord(), success);
    storeNumber(3, 9);
    ASSERT_EQ(archive.rewind(), success);

    ASSERT_EQ(find(1), success);
    ASSERT_EQ(find(2), success);
    EXPECT_EQ(loadNumber(), 8);
    // Records 2 and 1 both end right here, so the search leaves both without a call of
    // skipRestOfRecord. With bytes left in the outer record it would have stayed inside, as the
    // search for record 4 does in the test before.
    ASSERT_EQ(find(3), success);
    EXPECT_EQ(loadNumber(), 9);
}

TEST_F(KTRecordArchiveTest, pendingHeaderServesBothKindsOfCaller)
{
    ASSERT_EQ(archive.startRecord(RecordType {1}, 0x700, 4), success);
    storeNumber(2, 8);
    ASSERT_EQ(archive.endRecord(), success);
    storeNumber(3, 9);
    ASSERT_EQ(archive.rewind(), success);
    KTRecordType type;
    std::uint16_t version = 0;

    ASSERT_EQ(archive.loadTSLVHeader(type, version, length), success);
    EXPECT_EQ(type, RecordType {1});
    EXPECT_TRUE(archive.isTSLVRecordOfType(RecordType {1}));
    // The header was already read, so the search has to hand out that same one instead of going on
    // behind it. Its 10 bytes are counted only now, as loadTSLVHeader gets no counter.
    ASSERT_EQ(find(1), success); // looked at the type, then searches
    EXPECT_EQ(consumed, 10U);
    EXPECT_EQ(length, 14U);
    ASSERT_EQ(archive.skipRestOfRecord(), success);

    ASSERT_EQ(archive.loadTSLVHeader(type, version, length), success);
    EXPECT_EQ(type, RecordType {3});
    EXPECT_EQ(loadNumber(), 9); // reads the content at once
    EXPECT_EQ(archive.loadTSLVHeader(type, version, length), codes::recordNotFound);

    ASSERT_EQ(archive.rewind(), success);
    ASSERT_EQ(archive.loadTSLVHeader(type, version, length), success);
    // The pending header isn't of the wanted type, yet record 1 must not be skipped as a whole,
    // because record 2 lies inside it.
    ASSERT_EQ(find(2), success); // the content begins with a record
    EXPECT_EQ(loadNumber(), 8);

    ASSERT_EQ(archive.rewind(), success);
    ASSERT_EQ(archive.loadTSLVHeader(type, version, length), success);
    // Skipping with a pending header passes over the content of that record, so record 3 comes
    // next. Asking for the type doesn't use the header up and can be repeated.
    ASSERT_EQ(archive.skipRestOfRecord(), success);
    EXPECT_TRUE(archive.isTSLVRecordOfType(RecordType {3}));
    EXPECT_FALSE(archive.isTSLVRecordOfType(RecordType {1}));
}

TEST_F(KTRecordArchiveTest, allValuesComeBack)
{
    ASSERT_EQ(archive.store(std::int8_t {-1}), success);
    ASSERT_EQ(archive.store(std::uint16_t {65535}), success);
    ASSERT_EQ(archive.store(-0.25), success);
    ASSERT_EQ(archive.store(TwipRect {1, 2, 3, 4}), success);
    ASSERT_EQ(archive.store(static_cast<const char16_t*>(nullptr)), success);
    ASSERT_EQ(archive.store(KTString(u"naïve")), success);
    // The values lie at the edges of the encoding. Folded, 63 becomes 126 and still fits 7 bits,
    // -65 becomes 129 and needs a second byte, and INT32_MIN becomes the largest unsigned number.
    const std::int32_t signedNumbers[] = {0, -1, 1, 63, -65, INT32_MAX, INT32_MIN};
    for (std::int32_t number : signedNumbers)
        ASSERT_EQ(archive.storeCompressed(number), success);
    ASSERT_EQ(archive.storeCompressed(UINT32_MAX), success);
    std::vector<std::byte> large(200000, std::byte {7}); // does not fit the buffer
    ASSERT_EQ(archive.storeBlock(large.data(), large.size()), success);
    ASSERT_EQ(archive.rewind(), success);

    std::int8_t small = 0;
    std::uint16_t word = 0;
    double number = 0;
    TwipRect rect;
    KTString text = u"old";
    EXPECT_EQ(archive.load(small, &consumed), success);
    EXPECT_EQ(archive.load(word, &consumed), success);
    EXPECT_EQ(archive.load(number, &consumed), success);
    EXPECT_EQ(archive.load(rect, &consumed), success);
    EXPECT_EQ(small, -1);
    EXPECT_EQ(word, 65535);
    EXPECT_EQ(number, -0.25);
    EXPECT_EQ(rect, (TwipRect {1, 2, 3, 4}));
    EXPECT_EQ(archive.load(text, &consumed), success);
    // A null text is stored like an empty one, and loading it has to replace the old content.
    EXPECT_EQ(text, u"");
    EXPECT_EQ(archive.load(text, &consumed), success);
    EXPECT_EQ(text, u"naïve");
    // The rectangle takes 4 * 4 bytes, the null text only its count of 4, and the last text 4 + 5
    // * 2.
    EXPECT_EQ(consumed, 1U + 2 + 8 + 16 + 4 + 14);
    for (std::int32_t expected : signedNumbers) {
        std::int32_t loaded = 0;
        EXPECT_EQ(archive.loadCompressed(loaded), success);
        EXPECT_EQ(loaded, expected);
    }
    EXPECT_EQ(archive.loadCompressed(word), codes::invalidTaggedRecord); // does not fit, so it is still there
    std::uint32_t largest = 0;
    EXPECT_EQ(archive.loadCompressed(largest), success);
    EXPECT_EQ(largest, UINT32_MAX);
    std::vector<std::byte> loaded(large.size());
    EXPECT_EQ(archive.loadBlock(loaded.data(), loaded.size()), success);
    EXPECT_EQ(loaded, large);
}

TEST_F(KTRecordArchiveTest, countsAreCheckedAgainstWhatIsLeft)
{
    ASSERT_EQ(archive.startRecord(RecordType {1}, 0x700, 1), success);
    // The record holds nothing but this count, so it promises 0x7FFFFFFF elements with no byte
    // behind it. Such a count has to be refused before anything is allocated or read for it.
    ASSERT_EQ(archive.store(std::uint32_t {0x7FFFFFFF}), success);
    ASSERT_EQ(archive.endRecord(), success);
    storeNumber(2, 8);
    ASSERT_EQ(archive.rewind(), success);

    ASSERT_EQ(find(1), success);
    std::uint32_t count = 3;
    EXPECT_EQ(archive.loadCount(count, 1), codes::endOfFile);
    KTString text = u"old";
    EXPECT_EQ(archive.load(text), codes::endOfFile);
    EXPECT_EQ(text, u"old");
    EXPECT_EQ(count, 3U);
    // Both failures left the position in front of the count, so it can still be read as a plain
    // number.
    EXPECT_EQ(loadNumber(), 0x7FFFFFFF);
}

TEST_F(KTRecordArchiveTest, recordsLongerThanTheBufferGetTheirLength)
{
    ASSERT_EQ(archive.startRecord(RecordType {1}, 0x700, 1), success);
    for (int i = 0; i < 50000; ++i)
        ASSERT_EQ(archive.store(i), success);
    // The length is known only here, after 200000 bytes of content, when the header has long left
    // the buffer and has to be completed in the file. The search for record 2 steps over record 1
    // by that length and would miss with a wrong one.
    ASSERT_EQ(archive.endRecord(), success);
    storeNumber(2, 8);
    ASSERT_EQ(archive.rewind(), success);
    ASSERT_EQ(find(2), success);
    EXPECT_EQ(loadNumber(), 8);
}

// A stream that takes no more after some bytes.
class FullFile : public KTFileBase {
public:
    KTCode read(void*, std::size_t, std::size_t&) override { return codes::endOfFile; }
    // Counts the attempts and records the error, so a test can tell a repeated code from a
    // repeated write.
    KTCode write(const void*, std::size_t) override
    {
        ++writes;
        return KTRStoreError(codes::diskFull);
    }
    KTCode seek(std::uint64_t) override { return success; }
    std::uint64_t getPosition() const override { return 0; }
    std::uint64_t getLength() const override { return 0; }
    KTCode setLength(std::uint64_t) override { return success; }
    KTCode close() override { return success; }
    void abort() override { }

    int writes = 0;
};

TEST_F(KTRecordArchiveTest, firstFailureOfAWriterStays)
{
    FullFile full;
    {
        KTRecordArchive writer(full);
        EXPECT_EQ(writer.startRecord(RecordType {1}, 0x700, 1), success); // in the buffer
        EXPECT_EQ(writer.flush(), codes::diskFull);
        EXPECT_EQ(writer.store(std::int32_t {1}), codes::diskFull);
        EXPECT_EQ(writer.endRecord(), codes::diskFull);
    }
    // Neither the later calls nor the end of the writer's scope may try again: a write after a
    // lost one would leave a gap in the stream.
    EXPECT_EQ(full.writes, 1);
    KTRIgnoreError();
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
}

TEST_F(KTRecordArchiveTest, streamsAreReadCompressedAndPlain)
{
    for (bool isCompressed : {false, true}) {
        KTMemFile stream;
        KTRecordArchive writer(stream);
        ASSERT_EQ(writer.storeStreamHeader(), success);
        for (std::int32_t i = 0; i < 1000; ++i) {
            ASSERT_EQ(writer.startRecord(RecordType {5}, 0x700, 1), success);
            ASSERT_EQ(writer.store(i), success);
            ASSERT_EQ(writer.endRecord(), success);
        }
        ASSERT_EQ(isCompressed ? writer.compress() : writer.flush(), success);
        // The records take 1000 * 14 = 14000 bytes, so the stream gets below 5000 only when it is
        // compressed.
        EXPECT_EQ(stream.getLength() < 5000, isCompressed);
        EXPECT_NE(writer.getEncryptionIV(), KTRecordArchive::Vector());

        ASSERT_EQ(stream.seek(0), success);
        KTRecordArchive reader(stream);
        EXPECT_EQ(reader.isCompressed(), isCompressed);
        // Only the compressed stream needs this call before its records can be read. The plain one
        // is read directly, and its vector must be known all the same.
        ASSERT_EQ(isCompressed ? reader.loadStreamHeader() : success, success);
        EXPECT_TRUE(reader.isTSLVRecordOfType(RecordType {5}));
        std::int32_t last = -1;
        std::uint16_t version = 0x700;
        // The loop ends when no further record is found, so only the last number shows that all
        // were reached.
        while (reader.loadNextRecordHeader(RecordType {5}, version, RecordType {0}, length).succeeded())
            ASSERT_EQ(reader.load(last), success);
        EXPECT_EQ(last, 999);
        EXPECT_EQ(reader.getEncryptionIV(), writer.getEncryptionIV());
        EXPECT_EQ(isCompressed ? reader.endDecompress() : success, success);
    }
}

TEST_F(KTRecordArchiveTest, otherStreamsAreNotCompressed)
{
    // Asking must not spoil an empty stream for writing, as the record is stored through the same
    // archive next.
    EXPECT_FALSE(archive.isCompressed()); // empty
    storeNumber(100, 1);
    ASSERT_EQ(archive.rewind(), success);
    EXPECT_FALSE(archive.isCompressed());
    // The check has to look at the first bytes without using them up, so the record's header is
    // still there.
    EXPECT_TRUE(archive.isTSLVRecordOfType(RecordType {100}));
    // Each stream is 40 bytes of one repeated word, long enough that the answer has to come from
    // the content and not from a lack of bytes.
    for (std::uint16_t firstWord : {0x0500, 0x0501, 0x0502, 0x1000}) {
        KTMemFile older;
        for (int i = 0; i < 20; ++i)
            ASSERT_EQ(older.write(&firstWord, 2), success);
        ASSERT_EQ(older.seek(0), success);
        EXPECT_FALSE(KTRecordArchive(older).isCompressed()) << firstWord;
    }
}
