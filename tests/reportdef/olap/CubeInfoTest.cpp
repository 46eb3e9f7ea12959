/*
 * Exercises cube connections from their text up to the records a report keeps of them: comparing
 * texts, recognising providers, opening with or without a question to the user, and storing
 * through a cube manager. Tests that need a cube that really opens take the connection text of a
 * TestCube and bend one entry of it. Questions reach a CubeUser, which has to exist before the
 * cube is opened. Transfers write one report's cubes to an archive, rewind it and load it into
 * another report.
 */
#include "components/cube/TestCube.h"
#include "ktlib/archive/RecordType.h"
#include "main/ScratchSettings.h"
#include "messages/definition.h"
#include "messages/olap.h"
#include "platform/files/Path.h"
#include "platform/system/UserInterface.h"
#include "reportdef/TestReport.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olap/RDOLAPCubeManager.h"

namespace {

// Stands in for the user for as long as it lives. The destructor sets the interface to null and
// does not restore an earlier one, so two of these cannot be nested.
class CubeUser final : public plat::UserInterface {
public:
    CubeUser() { plat::setUserInterface(this); }
    ~CubeUser() override { plat::setUserInterface(nullptr); }

    bool editCubeConnection(plat::WindowNumber, plat::CubeConnection& connection) override
    {
        // Counted before the answer runs, so that a question also counts when the answer throws.
        ++questions;
        return answer(connection);
    }
    void showHelp(std::uint32_t context) override { helpContext = context; }

    // By default the user declines, which openCube treats as a cancel.
    std::function<bool(plat::CubeConnection&)> answer = [](auto&) { return false; };
    int questions = 0;
    std::uint32_t helpContext = 0;
};

// Stores the cubes of one report, and loads them into the other.
void transferCubes(TestReport& from, TestReport& to)
{
    TestArchive records(from);
    // An ASSERT in a helper leaves only the helper; the calling test goes on after a failure here.
    ASSERT_EQ(from.definition.getCubeManager().store(records.archive), success);
    ASSERT_EQ(records.archive.rewind(), success);
    ASSERT_EQ(to.definition.getCubeManager().load(records.archive), success);
}

} // namespace

// Entries may come in another order, their values may differ in case, and the password is left out
// of account. The part before the first semicolon and the part after # must match exactly, so H
// and #N both make a difference. In the second case A=0 is overruled by the later A=1, and the
// comma before B does no harm.
TEST(CubeInfo, comparesConnectionTexts)
{
    const struct {
        const char16_t* other;
        bool isEqual;
    } cases[] = {
        {u"h;B=\"X;y\";A=1;PWD=\"#\"#n", true},
        {u"h;A=0;A=1;,B=\"x;y\"#n", true},
        {u"H;A=1;B=\"x;y\"#n", false},
        {u"h;A=1;B=\"x;y\"", false},
        {u"h;A=1;B=\"x;y\"#N", false},
        {u"h;A=1#n", false},
        {u"h;A=1;B=\"x;y\";C=#n", false},
    };
    // The comparison works on enciphered texts, so both sides have to pass through the cipher
    // first.
    auto encipher = [](const KTString& text) { return encipherOlapPassword(text, OlapCipher::scrambled); };
    const KTString text = encipher(u"h;A=1;B=\"x;y\";PWD=\"a\"#n");
    for (const auto& [other, isEqual] : cases) {
        EXPECT_EQ(RDOlapCubeInfo::equalsConnectionText(text, encipher(other)), isEqual) << KTString(other).toUtf8();
        // Asked in both directions, because an entry that only one side has, such as the empty C=,
        // must count whichever side it is on.
        EXPECT_EQ(RDOlapCubeInfo::equalsConnectionText(encipher(other), text), isEqual);
    }
    // Case is ignored and so is the second character, here 2 against D. A name of one letter has
    // no second character, and still differs from an empty name.
    EXPECT_TRUE(RDOlapCubeInfo::equalsDriverName(u"p2olap.dll", u"PDOLAP.DLL"));
    EXPECT_TRUE(RDOlapCubeInfo::equalsDriverName(u"p", u"P"));
    EXPECT_FALSE(RDOlapCubeInfo::equalsDriverName(u"p", u""));
}

TEST(CubeInfo, knowsItsProvider)
{
    RDOlapCubeInfo cube = RDOlapCubeInfo::describe(u"x:sap:;zu_oledb;provider=\"MSOLAP\"");
    EXPECT_TRUE(cube.isSap());
    cube.provider = u"Tolbeck Info Cube";
    EXPECT_TRUE(cube.isOleDbForOlap());
    // The new text has no provider entry, and neither check holds any more.
    cube.setConnectionText(u"x:SAP:;zu_oledb");
    EXPECT_FALSE(cube.isOleDbForOlap() || cube.isSap());
    cube.provider = u"Hyperion Essbase 12";
    EXPECT_TRUE(cube.isEssbase());
    // The name now ends in 123, which shows that matching its beginning alone would be too
    // generous.
    cube.provider += u"3";
    EXPECT_FALSE(cube.isEssbase());

    cube.userName = u"a\"b";
    cube.password = u"c";
    KTString logon;
    cube.appendLogonText(logon);
    // A quote within a value is doubled, so a"b is written as "a""b".
    EXPECT_EQ(logon, u"USR=\"a\"\"b\";PWD=\"c\"");
}

TEST(CubeInfo, asksOnlyWhenTheCubeDoesNotOpen)
{
    TestCube files;
    CubeUser user;
    RDOlapCubeInfo good = RDOlapCubeInfo::describe(files.getConnectionText());
    EXPECT_EQ(good.verifyConnection(), success);
    // Verifying leaves no connection behind; only openCube keeps one.
    EXPECT_FALSE(good.isConnected());
    EXPECT_TRUE(*good.openCube());
    EXPECT_EQ(user.questions, 0);

    // The last entry of a name wins, so the added DATASOURCE replaces the good one while the rest
    // of the text stays usable.
    RDOlapCubeInfo moved = RDOlapCubeInfo::describe(files.getConnectionText() + u";DATASOURCE=gone.db");
    EXPECT_EQ(moved.verifyConnection(), codes::olapConnectionFailed);
    EXPECT_EQ(*moved.openCube(), nullptr) << "a cancel is no error";
    OlapView view;
    EXPECT_EQ(bindViewToCube(moved, view).code(), codes::olapCubeUnavailable);
    // Binding reports its own code, and the failed connection stays beneath it in the error chain
    // as the cause.
    EXPECT_EQ(GetKTErrorChain().getNewest()->getPrevious()->getCode(), codes::olapConnectionFailed);

    // An exception from the window must not leave openCube; it comes back as a code.
    user.answer = [](auto&) -> bool { throw std::runtime_error("no window"); };
    EXPECT_EQ(moved.openCube().code(), codes::olapPromptFailed);
    // The user agrees but changes nothing, so the connection fails again and openCube gives up
    // with that error.
    user.answer = [](auto&) { return true; };
    EXPECT_EQ(moved.openCube().code(), codes::olapConnectionFailed);

    user.answer = [&](plat::CubeConnection& connection) {
        EXPECT_EQ(connection.dataSource, u"gone.db");
        connection.dataSource = KTString::fromUtf8(files.data.getPath()).string();
        connection.showHelp();
        return true;
    };
    EXPECT_TRUE(*moved.openCube());
    // The corrected data source was written back into the cube's own text, otherwise this would
    // still compare gone.db.
    EXPECT_TRUE(RDOlapCubeInfo::equalsConnectionText(moved.getEncipheredText(), good.getEncipheredText()));
    EXPECT_EQ(user.helpContext, 2010000008U);
}

TEST(CubeInfo, asksNobodyOnceTheJobIsCancelled)
{
    CubeUser user;
    TestReport report;
    // The cube comes from the report's manager, which ties it to the document whose job is
    // cancelled below.
    auto cube = report.definition.getCubeManager().addOrFindCube(
        RDOlapCubeInfo::describe(u"olap:sqlite:;DATASOURCE=gone.db;CUBE=gone.cube"));
    report.document.isJobCancelled = true;
    // This is a failure, unlike a user's cancel, which succeeds with a null cube.
    EXPECT_TRUE(cube->openCube().failed());
    EXPECT_EQ(user.questions, 0);
}

TEST(CubeInfo, triesNoLogonWhenTheSettingSaysSo)
{
    ScratchSettings settings("[DatabaseOptions]\nAlwaysAttemptOlapLogon=NO\n");
    TestCube files;
    RDOlapCubeInfo cube = RDOlapCubeInfo::describe(files.getConnectionText());
    EXPECT_EQ(cube.verifyConnection(), codes::olapConnectionFailed);
    // No CubeUser is installed here, so opening ends as it does after a cancel: no error and no
    // cube.
    EXPECT_EQ(*cube.openCube(), nullptr);
    // With a password the logon is tried in spite of the setting, and the same cube now verifies.
    cube.password = u"secret";
    EXPECT_EQ(cube.verifyConnection(), success);
}

TEST(CubeInfo, findsItsFilesBesideTheReport)
{
    TestCube files;
    const plat::PathParts data = plat::splitPath(KTString::fromUtf8(files.data.getPath()));
    // Only the bare file name goes into the connection text. The folder must be found through the
    // report's path, which names a sales.rpt that this test never creates.
    const KTString name = data.name + data.extension;
    TestReport report;
    report.document.SetPathName(data.folder + u"sales.rpt");
    auto cube = report.definition.getCubeManager().addOrFindCube(
        RDOlapCubeInfo::describe(u"olap:sqlite:;DATASOURCE=" + name + u";CUBE=" + name + u".cube"));
    EXPECT_TRUE(*cube->openCube());
}

TEST(CubeManager, sharesCubesAndStoresThoseInUse)
{
    TestCube files;
    TestReport report;
    RDOLAPCubeManager& manager = report.definition.getCubeManager();
    (void)manager.addOrFindCube(RDOlapCubeInfo::describe(u"unused;"));
    // The cube added just before is held by nobody, so storing has to pass over it.
    RDOlapCubeInfo described = RDOlapCubeInfo::describe(files.getConnectionText());
    auto cube = manager.addOrFindCube(described);
    (*described.openCube())->properties[u"Caption set"] = u"German";
    EXPECT_EQ(manager.addOrFindCube(described), cube);
    // The manager's cube and the description share one session, so the caption set given through
    // one is there for the other.
    EXPECT_EQ(cube->getCubeSession(), described.getCubeSession());

    // The state passes through a report that never opens the cube.
    TestReport second;
    transferCubes(report, second);
    // The unused cube was added first, yet this one has index 0, because only cubes in use are
    // numbered. A null cube gets 1, the index after the last.
    EXPECT_EQ(manager.getIndexOf(cube.get()), 0);
    EXPECT_EQ(manager.getIndexOf(nullptr), 1);
    // Holding the cube keeps it in use; without this the second transfer would have nothing to
    // store.
    auto held = second.definition.getCubeManager().getCube(0);
    auto third = std::make_unique<TestReport>();
    transferCubes(second, *third);
    auto loaded = third->definition.getCubeManager().getCube(0);
    EXPECT_FALSE(third->definition.getCubeManager().getCube(1));
    // The cube has to outlive the report it was loaded into.
    third.reset();
    // The loaded caption set is kept aside until the cube opens, and only then becomes a property
    // of the session.
    EXPECT_FALSE(loaded->hasCaptionSetProperty());
    ASSERT_TRUE(*loaded->openCube());
    EXPECT_EQ(loaded->getCaptionSet(), KTString(u"German"));
}

TEST(CubeManager, storesNoPasswordAndNoUserName)
{
    // Passwords are emptied under each of their names, whether quoted, in braces or bare. The
    // braces hold s};t, since }} stands for one brace, and the # in s#t belongs to the password
    // and starts no suffix. The last text has no password entry and must come back unchanged, long
    // and non-Latin as it is; its empty second value says so.
    const std::pair<KTString, KTString> cases[] = {
        {u"h;USER=a;PASSWD=\"s;#\"#n", u"h;USER=\"a\";PASSWD=\"\"#n"},
        {u"h;Pwd={s}};t};sslpassword=s", u"h;Pwd=\"\";sslpassword=\"\""},
        {u"h;USER=a;PWD=s#t;CUBE=c", u"h;USER=\"a\";PWD=\"\";CUBE=\"c\""},
        {u"PWD=s;USER=a", u"PWD=;USER=\"a\""},
        {u"another provider's ; text = " + std::u16string(300, u'\u0100'), u""},
    };
    for (const auto& [text, stored] : cases) {
        TestReport report;
        auto cube = report.definition.getCubeManager().addOrFindCube(RDOlapCubeInfo::describe(text));
        // This name is set beside the text and must not reach the records, while a USER entry
        // within the text does.
        cube->userName = u"ann";
        TestReport loaded;
        transferCubes(report, loaded);
        EXPECT_EQ(loaded.definition.getCubeManager().getCube(0)->getConnectionText(), stored.isEmpty() ? text : stored);
        EXPECT_EQ(loaded.definition.getCubeManager().getCube(0)->userName, u"");
        // Storing removes passwords from a copy; the cube in use still needs its own.
        EXPECT_EQ(cube->getConnectionText(), text);
    }
}

TEST(CubeManager, convertsTheTextsOfOlderFiles)
{
    // Up to version 9 the URI entry is taken out of its quotes and becomes the whole text, with #
    // and the cube name added unless it already has a #. So "a:b:;S=1" gives a:b:;S=1#Sales, but
    // a#b stays. A text without URI is kept, and so is everything from version 10.
    const struct {
        std::uint16_t version;
        const char16_t* stored;
        const char16_t* text;
    } cases[] = {
        {9, u"x;URI=\"a:b:;S=1\"", u"a:b:;S=1#Sales"},
        {9, u"URI=\"a#b\";USR=\"ann\"", u"a#b"},
        {9, u"plain", u"plain"},
        {9, u"URI=", u"#Sales"},
        {10, u"x;URI=\"a\"", u"x;URI=\"a\""},
    };
    for (const auto& [version, stored, text] : cases) {
        TestReport report;
        report.document.setVersion({version});
        TestArchive records(report);
        ASSERT_EQ(records.archive.startRecord(RecordType::cubeInfo, 0x0700, 2), success);
        // The record is written by hand, in the order in which load reads the values; the cube
        // name is the fifth and the stored text the last.
        for (const char16_t* value : {u"", u"", u"", u"", u"Sales", u"ann", stored})
            ASSERT_EQ(records.archive.store(value), success);
        ASSERT_EQ(records.archive.endRecord(), success);
        ASSERT_EQ(records.archive.rewind(), success);
        RDOlapCubeInfo cube(&report.definition);
        ASSERT_EQ(cube.load(records.archive), success);
        EXPECT_EQ(cube.getConnectionText(), text);
    }
}
