/*
 * Runs a document class through its life with a small subclass, Letter, whose contents are a text,
 * numbered picture streams and children of its own kind. Saving leads to storeContents, which
 * writes a record, copies the pictures into new streams, stores the children and commits;
 * loadContents reads the same fields in the same order. A picture is kept as a stream number
 * together with the storage that holds it, so reading one shows whether a save left the document
 * tied to a storage that still has its streams. The fixture saves one known file, and expectWhole
 * compares a loaded, saved or copied letter with it.
 */
#include "ktlib/documents/KTDoc.h"

#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "platform/files/File.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/files/ScratchFolder.h"

static constexpr std::uint32_t createWrite = 0x1011;
static constexpr std::uint32_t readOnly = 0x10;

// A document with a text in its main stream, and pictures that stay in their streams until they are asked for.
class Letter final : public KTDoc {
public:
    // A letter without a parent sets up summary information; the constructor for children does
    // not, so the tests ask the main letter alone for a title.
    Letter() { initSummInfo(); }
    Letter(KTDoc& parent, std::uint32_t id)
        : KTDoc(parent, id)
    {
    }

    KTString text;
    struct Picture {
        std::uint32_t stream;
        // Counted reference to where the stream lives. It keeps the picture readable after its
        // file has been removed, and during a save, when getStorage() may already be the target.
        plat::Ref<plat::IStorage> storage;
    };
    std::vector<Picture> pictures;
    // Returned by storeContents when everything is written but not yet committed, which is the
    // latest point at which a save can still fail there. Its default value lets the save through.
    KTCode failure; // of the next save
    std::string calls;

    // The default mode makes the document read-only, and a different mode makes it read/write.
    // Path and storage are set before loadContents, which takes its streams from getStorage().
    KTCode open(const KTString& path, std::uint32_t mode = 0x10040)
    {
        plat::Ref<plat::IStorage> storage;
        TRY(codeOfStorage(KTStgOpenStorage(path, mode, storage)));
        openMode = mode == 0x10040 ? KTOpenMode::readOnly : KTOpenMode::readWrite;
        SetPathName(path);
        setStorage(std::move(storage));
        return loadContents(false);
    }

    // The bytes go into the current storage at once, but the number gets into the Contents record
    // only with the next save.
    void addPicture(const std::string& bytes)
    {
        std::uint32_t number = assignStreamID();
        auto stream = openStream(number, createWrite, u"BLOB");
        EXPECT_TRUE(stream->write(bytes.data(), bytes.size()).succeeded());
        pictures.push_back({number, getStorage()});
    }

    // A stream that cannot be opened or read gives "missing" rather than a crash, so a comparison
    // shows it as a plain difference. The index must be within pictures.
    std::string readPicture(std::size_t index)
    {
        auto stream = openStream(pictures[index].stream, readOnly, u"BLOB", pictures[index].storage.get());
        std::string bytes(stream ? stream->getLength() : 0, '\0');
        return stream && stream->read(bytes.data(), bytes.size()).succeeded() ? bytes : "missing";
    }

    // The fields have to be written in the order in which loadContents reads them. The record is
    // ended and the stream closed before the children are stored, and commitStorage comes last, so
    // an earlier failure returns without a commit.
    KTCode storeContents(std::uint32_t options) override
    {
        KTOleStreamFile stream;
        TRY(stream.createStream(*getStorage(), u"Contents", 0x1012));
        KTRecordArchive archive(stream, 0x0700, 0, this);
        TRY(archive.storeStreamHeader());
        TRY(archive.startRecord(RecordType {100}, 0x0700, 4));
        TRY(store(archive));
        TRY(archive.store(text));
        TRY(archive.store(static_cast<std::uint32_t>(pictures.size())));
        for (Picture& picture : pictures) {
            // The source is opened in the picture's own storage and the copy in the current one.
            // These can be the same storage, as when a container saves a letter in place, so the
            // copy needs a number of its own.
            auto source = openStream(picture.stream, readOnly, u"BLOB", picture.storage.get());
            std::uint32_t number = assignStreamID();
            auto copy = openStream(number, createWrite, u"BLOB");
            if (!source || !copy)
                return KTRStoreError(codes::fileNotFound);
            TRY(source->copyEntireStreamTo(*copy));
            TRY(archive.store(number));
            // With remember set, the picture is read from its copy from now on. Without it the
            // letter keeps pointing at the old stream, so writing a copy elsewhere does not move
            // the document.
            if (remember)
                picture = {number, getStorage()};
        }
        TRY(archive.endRecord());
        TRY(archive.compress());
        TRY(stream.close());
        TRY(storeChildren(options));
        TRY(failure);
        return commitStorage();
    }

    // Reads what storeContents wrote. The picture bytes stay in their streams; just the numbers
    // are loaded, each paired with the storage being read.
    KTCode loadContents(bool discard) override
    {
        KTOleStreamFile stream;
        TRY(stream.openStream(*getStorage(), u"Contents", readOnly));
        KTRecordArchive archive(stream, 0x0700, 0, this);
        TRY(archive.loadStreamHeader());
        std::uint16_t version = KTRecordArchive::anyVersion;
        std::uint32_t length = 0;
        TRY(archive.loadNextRecordHeader(RecordType {100}, version, RecordType {101}, length));
        TRY(load(archive));
        TRY(archive.load(text));
        std::uint32_t count = 0;
        // The second argument is also the size of one entry, since a picture is stored as a single
        // 32-bit number.
        TRY(archive.loadCount(count, sizeof count));
        // The resize stands in the init part so that it runs before the loop takes its range;
        // resizing later would invalidate the iterators.
        for (pictures.resize(count); Picture & picture : pictures) {
            TRY(archive.load(picture.stream));
            picture.storage = getStorage();
        }
        TRY(archive.endDecompress());
        return loadChildren(discard);
    }

    // Noted before the base class lets go, while handsOnStorage notes after it has taken the
    // storage back, so "off on " means one full release and return in that order.
    void handsOffStorage() override
    {
        calls += "off ";
        KTDoc::handsOffStorage();
    }
    void handsOnStorage() override
    {
        KTDoc::handsOnStorage();
        calls += "on ";
    }

protected:
    // Makes each child a Letter, which is what allows the unchecked casts from createChild and
    // getNthChild in the tests.
    std::unique_ptr<KTDoc> makeChild(std::uint32_t id) override { return std::make_unique<Letter>(*this, id); }
};

class KTDocTest : public testing::Test {
protected:
    // The error chain is reached through free functions and outlives a test, so records left by an
    // earlier one would spoil checks of its first code or its emptiness.
    void SetUp() override { SetKTErrorChain({}); }

    Letter& addChild(Letter& letter, const char16_t* text)
    {
        auto& child = static_cast<Letter&>(*letter.createChild());
        child.text = text;
        child.addPicture(std::string(5000, 'c'));
        return child;
    }

    // The children get the numbers 1, 2 and 3, and the middle one is removed before the save. The
    // file therefore holds 1 and 3, a gap that shows whether numbers are kept or made up again
    // from positions.
    void makeFile()
    {
        Letter letter;
        letter.text = u"main";
        letter.getSummInfo()->SetTitle(u"Größe");
        letter.addPicture("small");
        letter.addPicture(std::string(100000, 'x'));
        addChild(letter, u"first");
        Letter& removed = addChild(letter, u"removed");
        addChild(letter, u"second");
        EXPECT_TRUE(letter.removeChild(removed).succeeded());
        ASSERT_TRUE(letter.onSaveDocument(path, 0).succeeded());
        // One save must let go of the storage once and take it back once.
        EXPECT_EQ(letter.calls, "off on ");
    }

    // Expects the state that makeFile left. The child at index 1 has the number 3, so index and
    // number cannot be mixed up unnoticed. A failed ASSERT leaves this function but not the test
    // that called it.
    void expectWhole(Letter& letter)
    {
        EXPECT_EQ(letter.text, u"main");
        ASSERT_EQ(letter.pictures.size(), 2u);
        EXPECT_EQ(letter.readPicture(0), "small");
        EXPECT_EQ(letter.readPicture(1), std::string(100000, 'x'));
        ASSERT_EQ(letter.getNChildren(), 2u);
        auto& second = static_cast<Letter&>(*letter.getNthChild(1));
        EXPECT_EQ(second.text, u"second");
        EXPECT_EQ(second.getChildID(), 3u);
        EXPECT_EQ(letter.childFromID(3), &second);
        EXPECT_EQ(second.readPicture(0), std::string(5000, 'c'));
        EXPECT_EQ(letter.getSummInfo()->GetTitle(), u"Größe");
        EXPECT_EQ(letter.getSummInfo()->getCreateDate(), GetTodayDate());
    }

    ScratchFolder folder;
    KTString path = folder / u"letter.rpt";
};

TEST_F(KTDocTest, savedOntoItsOwnPathKeepsEverything)
{
    makeFile();
    // The first mode opens the letter read-only and the second read/write; both must be able to
    // save onto the path they came from. The second round reads the file that the first one left.
    for (std::uint32_t mode : {0x10040, 0x10022}) {
        Letter letter;
        ASSERT_TRUE(letter.open(path, mode).succeeded());
        // Several saves in a row, because each one copies the pictures out of the storage that the
        // save before it left behind.
        for (int i = 0; i < 3; ++i) {
            letter.SetModifiedFlag();
            ASSERT_TRUE(letter.onSaveDocument(letter.getPathName()).succeeded()) << std::hex << mode;
            EXPECT_FALSE(letter.IsModified());
            expectWhole(letter);
        }
    }
    Letter letter;
    ASSERT_TRUE(letter.open(path).succeeded());
    expectWhole(letter);
    EXPECT_EQ(letter.timeStampDate, GetTodayDate());
    // Two children are left, so a number taken from their count would be 3 and clash with the
    // second one. The next number has to follow the highest given out.
    EXPECT_EQ(letter.createChild()->getChildID(), 4u);
}

TEST_F(KTDocTest, savedCopyLeavesTheDocumentAsItWas)
{
    makeFile();
    Letter letter;
    ASSERT_TRUE(letter.open(path).succeeded());
    letter.SetModifiedFlag();
    // A value that no save would write by itself, so a stamp set while the copy was written would
    // show.
    letter.timeStampDate = 7;
    plat::Ref<plat::IStorage> storage = letter.getStorage();
    KTString copy = folder / u"copy.rpt";
    letter.remember = false;
    ASSERT_TRUE(letter.onSaveDocument(copy, 0).succeeded());
    EXPECT_TRUE(letter.getStorage() == storage);
    EXPECT_TRUE(letter.IsModified());
    EXPECT_EQ(letter.timeStampDate, 7);
    EXPECT_EQ(letter.getPathName(), path);
    EXPECT_EQ(letter.getDocumentTitle(), u"Größe"); // that of the summary comes before the file name
    // With the file gone from its folder, the pictures have to come from the storage that the
    // letter still holds, not from opening the path again.
    ASSERT_FALSE(plat::removeFile(path).failed());
    expectWhole(letter);

    Letter other;
    ASSERT_TRUE(other.open(copy).succeeded());
    expectWhole(other);
}

// Fails one save after its contents are written and another because the folder does not exist.
// Neither may touch the file, the modified flag or the pictures, and the letter must still be able
// to save afterwards.
TEST_F(KTDocTest, failedSaveChangesNothing)
{
    makeFile();
    std::string before;
    ASSERT_FALSE(plat::readFile(path, before).failed());
    Letter letter;
    ASSERT_TRUE(letter.open(path).succeeded());
    letter.failure = codes::diskFull;
    letter.SetModifiedFlag();
    EXPECT_FALSE(letter.onSaveDocument(letter.getPathName()).succeeded());
    EXPECT_FALSE(letter.onSaveDocument(folder / u"missing/letter.rpt", 0).succeeded());
    // The code belongs to the second save, although the one before it failed with diskFull.
    EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::fileNotFound);
    EXPECT_TRUE(letter.IsModified());
    expectWhole(letter);

    std::string after;
    ASSERT_FALSE(plat::readFile(path, after).failed());
    EXPECT_EQ(before, after);
    // A failed save must leave no temporary file beside the letter.
    EXPECT_EQ(folder.getNames().size(), 1u);
    letter.failure = success;
    EXPECT_TRUE(letter.onSaveDocument(letter.getPathName()).succeeded());
    expectWhole(letter);
}

TEST_F(KTDocTest, savingAsksOthersWhoRefuseWriters)
{
    makeFile();
    Letter letter;
    ASSERT_TRUE(letter.open(path).succeeded());
    plat::Ref<plat::IStorage> other;
    ASSERT_EQ(KTStgOpenStorage(path, 0x10020, other), plat::S_OK);
    EXPECT_FALSE(letter.onSaveDocument(letter.getPathName()).succeeded());
    EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::fileInUse);
    // Dropping the last reference closes the other storage, and with it ends the refusal that made
    // the first save fail.
    other = nullptr;
    EXPECT_TRUE(letter.onSaveDocument(letter.getPathName()).succeeded());
}

// The entries differ in number, in one letter, in case or in characters such as a slash and a
// colon, and each must get a stream of its own.
TEST_F(KTDocTest, streamsAreKnownByNumberAndExactName)
{
    Letter letter;
    struct {
        std::uint32_t number;
        const char16_t* name;
    } const streams[] = {
        {0, u"ExportFormatOptionsStream"},
        {1, u"ExportFormatOptionsStream"},
        {99999, u"ExportFormatOptionsStream"},
        {4000000000, u"ExportFormatOptionsStream"},
        {1, u"ExportFormatOptionsStreams"},
        {1, u"exportformatoptionsstream"},
        {1, u"a/b"},
        {1, u"a:b"},
        {1, u""},
        {11, u""},
    };
    for (const auto& [number, name] : streams) {
        // Looked for before it is made, so an entry that fell together with an earlier one would
        // be found here. If case did not count, the lower-case name would open the stream of
        // number 1.
        EXPECT_EQ(letter.openStream(number, readOnly, name), nullptr);
        auto stream = letter.openStream(number, createWrite, name);
        ASSERT_NE(stream, nullptr);
        EXPECT_TRUE(stream->write(&number, sizeof number).succeeded());
    }
    for (const auto& [number, name] : streams) {
        EXPECT_TRUE(letter.removeStream(number, name).succeeded());
        // A second removal reports that nothing is there. Together with the check of the chain
        // below, this shows that missing streams are returned as codes but not recorded as errors.
        EXPECT_EQ(letter.removeStream(number, name), codes::fileNotFound);
    }
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
}

// After 99999 the numbers start again at 1. Since 1 and 2 are taken, even under different names,
// the next one is 3. The wrapped flag is set by the request that starts again, not by the one that
// gets the last number.
TEST_F(KTDocTest, streamNumbersStartAgainAndPassOverThoseInUse)
{
    Letter letter;
    ASSERT_NE(letter.openStream(1, createWrite, u"BLOB"), nullptr);
    ASSERT_NE(letter.openStream(2, createWrite, u"CHART"), nullptr);
    letter.nextStreamID = 99999;
    EXPECT_EQ(letter.assignStreamID(), 99999u);
    EXPECT_FALSE(letter.streamIDsWrapped);
    EXPECT_EQ(letter.assignStreamID(), 3u);
    EXPECT_TRUE(letter.streamIDsWrapped);
}

TEST_F(KTDocTest, aSaveInWhichNumbersStartAgainKeepsAllStreams)
{
    constexpr std::size_t count = 3000; // would take very long if all streams were looked through for each number
    Letter letter;
    for (std::size_t i = 0; i < count; ++i)
        letter.addPicture(std::to_string(i));
    // From 99000 to 99999 there are 1000 numbers, while a save asks for 3000, so the numbering
    // starts again in the middle of the first save. The second save then copies from the streams
    // that got those numbers.
    letter.nextStreamID = 99000;
    for (int save = 0; save < 2; ++save) {
        ASSERT_TRUE(letter.onSaveDocument(path, 0).succeeded());
        for (std::size_t i = 0; i < count; ++i)
            ASSERT_EQ(letter.readPicture(i), std::to_string(i));
    }
}

// Plays the container: it supplies the storage, asks for a save, makes the letter let go and then
// names the storage to go on with. The first round saves into the letter's own storage and the
// second into another, which the letter must hold at the end.
TEST_F(KTDocTest, containerKeepsTheStorage)
{
    plat::Ref<plat::IStorage> own;
    plat::Ref<plat::IStorage> other;
    ASSERT_EQ(plat::createStorage({}, 0x4011012, own), plat::S_OK);
    ASSERT_EQ(plat::createStorage({}, 0x4011012, other), plat::S_OK);
    Letter letter;
    ASSERT_TRUE(letter.createEmpty(own).succeeded());
    letter.text = u"main";
    letter.getSummInfo()->SetTitle(u"Größe");
    letter.addPicture("small");
    letter.addPicture(std::string(100000, 'x'));
    // The deleted child used up number 1, so "first" gets 2 and "second" gets the 3 that
    // expectWhole asks for.
    letter.deleteChild(addChild(letter, u"removed"));
    addChild(letter, u"first");
    addChild(letter, u"second");

    for (const auto& [storage, isOwn] : {std::pair(own, true), std::pair(other, false)}) {
        letter.SetModifiedFlag();
        letter.sameAsLoad = letter.remember = isOwn;
        ASSERT_TRUE(letter.SaveToStorage(storage).succeeded());
        letter.handsOffStorage();
        letter.saveCompleted(storage);
        EXPECT_FALSE(letter.IsModified());
        Letter copy;
        copy.setStorage(storage);
        ASSERT_TRUE(copy.loadContents(false).succeeded());
        expectWhole(copy);
    }
    EXPECT_TRUE(letter.getStorage() == other);
}

TEST_F(KTDocTest, keepsTheStorageThatNoContainerBringsBack)
{
    makeFile();
    Letter letter;
    ASSERT_TRUE(letter.open(path).succeeded());
    ASSERT_FALSE(plat::removeFile(path).failed());
    letter.handsOffStorage();
    // Without a storage from the container the letter has to go on with the one it had; the file
    // is already removed and could not be opened again.
    letter.saveCompleted(nullptr);
    EXPECT_NE(letter.openStream(letter.pictures[0].stream, readOnly, u"BLOB"), nullptr);
}

TEST_F(KTDocTest, saysThatTooManyFilesAreOpen)
{
    makeFile();
    Letter letter;
    KTCode code;
    {
        // The limit covers the call to open alone. makeFile has to come before it, as it needs
        // files itself.
        const NoMoreFiles limit;
        code = letter.open(path);
    }
    EXPECT_EQ(code, codes::tooManyOpenFiles);
}

// Destroying the letter must clear the item's pointer, which would otherwise dangle.
TEST_F(KTDocTest, itemsMayOutliveTheirDocument)
{
    KTDocItem item;
    {
        Letter letter;
        item.setDocument(&letter);
    }
    EXPECT_EQ(item.getDocument(), nullptr);
}

TEST_F(KTDocTest, delistedChildCanComeBack)
{
    Letter letter;
    Letter& child = addChild(letter, u"first");
    Letter& other = addChild(letter, u"second");
    // Ownership moves to kept, so the reference child stays valid while the letter no longer lists
    // it. The other child moves up to index 0, and removing the delisted one is refused.
    std::unique_ptr<KTDoc> kept = letter.delistChild(child);
    EXPECT_EQ(letter.getNthChild(0), &other);
    EXPECT_EQ(letter.childFromID(1), nullptr);
    EXPECT_EQ(letter.removeChild(child), codes::notSupported);
    letter.enlistChild(std::move(kept));
    EXPECT_EQ(letter.childFromID(1), &child);
    EXPECT_EQ(child.readPicture(0), std::string(5000, 'c'));
}

TEST_F(KTDocTest, olderFormBringsTheChildren)
{
    makeFile();
    Letter letter;
    ASSERT_TRUE(letter.open(path).succeeded());
    KTMemFile file;
    {
        KTMainArchive archive(file, KTArchive::Mode::store, 4096, &letter);
        EXPECT_TRUE(letter.serialize(archive, false).succeeded());
        // The writing archive is closed and gone before the file is rewound, since both archives
        // work at the file's one position.
        EXPECT_TRUE(archive.close().succeeded());
    }
    ASSERT_TRUE(file.seek(0).succeeded());
    KTMainArchive archive(file, KTArchive::Mode::load, 4096, &letter);
    Letter copy;
    // Letter reads its text in loadContents, out of a storage, so the children can only come back
    // whole if the copy has the letter's storage before serialize runs.
    copy.setStorage(letter.getStorage());
    ASSERT_TRUE(copy.serialize(archive, false).succeeded());
    // serialize knows nothing of the members that Letter adds, so the main text and pictures are
    // taken over by hand to let expectWhole check the rest.
    copy.text = letter.text;
    copy.pictures = letter.pictures;
    expectWhole(copy);
}
