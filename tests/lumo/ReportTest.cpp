/*
 * Uses a report as a host would, through late-bound calls and COM interfaces, and checks result
 * codes, files, printed text and events. Most tests build a design on the fixture's report, run it
 * or send it through reopen(), and then look at what is left. Event handlers run inside the call
 * that sets them off, so their captured variables can be checked as soon as it returns. Some tests
 * let go of the fixture's report and application on purpose, to see what the remaining handles
 * keep alive.
 */
#include "automation/Model.h"
#include "ktlib/files/KTFile.h"
#include "lumo/ChangeEvents.h"
#include "lumo/DatabaseOption.h"
#include "lumo/Host.h"
#include "messages/automation.h"
#include "messages/host.h"
#include "messages/ktlib.h"
#include "platform/com/Components.h"
#include "platform/com/Persistence.h"
#include "platform/com/TypeInfo.h"
#include "platform/files/Access.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/storage/Storage.h"

#include <set>
#include <thread>

using namespace plat;
using Report = HostTest;

// --- Opening and saving

TEST_F(Report, tellsWhyAFileCannotBeOpened)
{
    EXPECT_EQ(application.tryCall(u"OpenReport", text(path)), resultOf(codes::fileNotFound));

    report(u"Save", text(path));
    // Tried after saving, so that the second argument is the reason for the refusal and not a
    // missing file.
    EXPECT_EQ(application.tryCall(u"OpenReport", text(path), 2), E_INVALIDARG);
    if (!newClassesNeedFiles) {
        const NoMoreFiles limit; // The folder can't be searched for a name in other letter case.
        const std::string other = folder / "REPORT.RPT";
        EXPECT_EQ(application.tryCall(u"OpenReport", text(other)), resultOf(codes::tooManyOpenFiles));
    }
    // Replaces the good report with text. The temporary stream is closed at the end of the
    // statement, so the file is complete when it is opened.
    std::ofstream(path) << std::string(4096, 'x');
    const Late::Outcome outcome = application.invoke(u"OpenReport", CallKind::method, {text(path)});
    EXPECT_EQ(outcome.result, resultOf(codes::invalidTaggedRecord));
    EXPECT_THAT(outcome.error, testing::HasSubstr("Invalid TLV record."));
}

TEST_F(Report, survivesDamagedFiles)
{
    addOrders();
    details()(u"AddSubreportObject", u"Sub", 0, 0);
    // Reading the records first puts saved data into the file, so the damage can hit that as well
    // as the design.
    countRecords();
    report(u"Save", text(path));
    const std::string sound = contentOf(path);
    // Tries two kinds of damage at every 37th byte: one changed byte, and a file that ends there.
    // At place 37, byte 37 is changed in the first file, and the second has just the first 37
    // bytes. Place 0 gives an empty file.
    for (std::size_t place = 0; place < sound.size(); place += 37) {
        std::string changed = sound;
        // Flips the highest and the lowest bit, so the byte differs from the old one whatever it
        // was.
        changed[place] ^= '\x81';
        for (const std::string& damaged : {changed, sound.substr(0, place)}) {
            std::ofstream(path, std::ios::binary) << damaged;
            const Late::Outcome outcome = application.invoke(u"OpenReport", CallKind::method, {text(path)});
            // A damaged file may still open. The rule is that the result and the object agree: a
            // failure comes without an object, and a success with one.
            EXPECT_EQ(failed(outcome.result), !Late(outcome.value).object()) << place;
        }
    }
}

TEST_F(Report, isSavedOverTheFileThatItsDataComesFrom)
{
    addOrders();
    EXPECT_EQ(countRecords(), 4);
    // From the second round on, the saved report is one that was itself opened with saved data.
    // The records must get through each saving, although the table is empty since the first round.
    for (int round = 0; round < 3; ++round) {
        reopen();
        data.run("delete from orders");
        EXPECT_TRUE(report(u"HasSavedData").isTrue());
    }
    // Printing uses the four saved records and doesn't ask the empty table. After DiscardSavedData
    // the database is read again and gives none.
    EXPECT_EQ(countPages(), 1);
    EXPECT_EQ(report(u"PrintingStatus")(u"NumberOfRecordSelected").number(), 4);
    report(u"DiscardSavedData");
    EXPECT_FALSE(report(u"HasSavedData").isTrue());
    EXPECT_EQ(countRecords(), 0);
}

TEST_F(Report, livesInAContainersStorageOrStream)
{
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage({}, access::create | access::readWrite, storage), S_OK);
    Ref<IStream> stream;
    ASSERT_EQ(storage->createStream(u"Host", access::create | access::readWrite, stream), S_OK);
    report.put(u"ReportTitle", u"Embedded");
    // S_OK means changed and S_FALSE unchanged. The true given to save() asks the report to clear
    // this mark, which is checked after saving.
    EXPECT_EQ(report.as<IPersistStreamInit>()->isDirty(), S_OK);
    std::uint64_t sizeMax = 0;
    EXPECT_EQ(report.as<IPersistStreamInit>()->getSizeMax(sizeMax), S_OK);
    ASSERT_EQ(report.as<IPersistStreamInit>()->save(stream.get(), true), S_OK);
    // getSizeMax() gives an upper bound, so the written length may be smaller.
    EXPECT_LE(stream->getLength(), sizeMax);
    EXPECT_EQ(report.as<IPersistStreamInit>()->isDirty(), S_FALSE);

    const Late fromStream {createObject<IDispatch>(classes::Report)};
    // An object made by its class has no report until something is loaded, and its members fail
    // until then.
    EXPECT_TRUE(failed(fromStream.tryCall(u"Sections")));
    // Writing left the position behind the data, so loading from there would find nothing.
    ASSERT_EQ(stream->seek(0), S_OK);
    ASSERT_EQ(fromStream.as<IPersistStreamInit>()->load(stream.get()), S_OK);
    ASSERT_EQ(fromStream.as<IPersistStorage>()->save(storage.get(), false), S_OK);
    // After save() an object may not write to its storage until saveCompleted() is called. Null
    // says that it keeps the storage it has.
    ASSERT_EQ(fromStream.as<IPersistStorage>()->saveCompleted(nullptr), S_OK);

    const Late fromStorage {createObject<IDispatch>(classes::Report)};
    ASSERT_EQ(fromStorage.as<IPersistStorage>()->load(storage.get()), S_OK);
    // An object can be loaded once; a second load is refused and leaves the first report in place,
    // as the title shows.
    EXPECT_EQ(fromStorage.as<IPersistStorage>()->load(storage.get()), CO_E_ALREADYINITIALIZED);
    EXPECT_EQ(fromStorage(u"ReportTitle").string(), "Embedded");
    EXPECT_TRUE(fromStorage(u"Application").object());
}

// --- Life

TEST_F(Report, livesAsLongAsItsSubreportIsHeld)
{
    report.put(u"ReportTitle", u"Main");
    details()(u"AddSubreportObject", u"Sub", 0, 0);
    reopen();
    // The name of a subreport is compared with its letter case, so "sub" doesn't find "Sub".
    EXPECT_EQ(report.tryCall(u"OpenSubreport", u"sub"), resultOf(codes::invalidSubreportName));
    Late subreport = report(u"OpenSubreport", u"Sub");
    // Opening by name and opening through the object in the section give the same object, not two
    // copies.
    EXPECT_TRUE(subreport.is(details()(u"ReportObjects")[1](u"OpenSubreport")));
    EXPECT_TRUE(subreport(u"Application").is(application));
    EXPECT_FALSE(report(u"Parent").object());

    // Drops both of the fixture's handles. From here the subreport alone keeps the main report and
    // the module in use, and releasing it makes the module free to unload.
    report = application = {};
    EXPECT_EQ(subreport(u"Parent")(u"ReportTitle").string(), "Main");
    EXPECT_EQ(canUnloadModule(), S_FALSE);
    subreport = {};
    EXPECT_EQ(canUnloadModule(), S_OK);
}

TEST_F(Report, runsOnManyThreadsAtOnce)
{
    addOrders();
    report(u"Save", text(path));
    report = application = {}; // The engine starts and ends with the threads' objects.

    // The threads are joined when this vector is destroyed at the end of the test, so the path
    // that they capture by reference is still there.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 20; ++thread) {
        threads.emplace_back([&] {
            for (int round = 0; round < 5; ++round) {
                // The application is a temporary, gone after this statement, while the report
                // opened by it is used further. With 20 threads and 5 rounds this happens 100
                // times.
                const Late own = Late(createObject<IDispatch>(classes::Application))(u"OpenReport", text(path));
                // Leaves no saved records to fall back on, so the thread has to read the database
                // itself.
                own(u"DiscardSavedData");
                EXPECT_EQ(own(u"PrintingStatus")(u"NumberOfPages").number(), 1);
                EXPECT_EQ(own(u"PrintingStatus")(u"NumberOfRecordSelected").number(), 4);
            }
        });
    }
}

// --- The design

TEST_F(Report, addsSwapsAndDeletesGroups)
{
    const Late fields = addTable(u"customers")(u"Fields");
    auto addGroup = [&](std::int32_t index, const Late& field, VXSortDirection direction = vxAscendingOrder) {
        return report.tryCall(u"AddGroup", index, field, std::int32_t {vxGCAnyValue}, std::int32_t {direction});
    };
    auto fieldOf = [&](const char16_t* area) {
        return report(u"Areas")[area](u"GroupConditionField")(u"Name").string();
    };

    // The index counts from 0, so 1 lies behind the end of an empty list. -1 appends and 0 inserts
    // in front, which makes the country, added last, the outer group.
    EXPECT_EQ(addGroup(1, fields[2]), resultOf(codes::invalidGroupNumber));
    EXPECT_EQ(addGroup(0, fields[2], vxSpecifiedOrder), resultOf(codes::invalidSortDirection));
    EXPECT_EQ(addGroup(-1, fields[2]), S_OK);
    EXPECT_EQ(addGroup(0, fields[3]), S_OK);
    EXPECT_EQ(fieldOf(u"GH1"), "{customers.country}");

    // Groups are numbered from 1 here, unlike the index of AddGroup. The swap puts the name first,
    // and deleting group 1 then leaves the country.
    report(u"SwapGroups", 1, 2);
    reopen();
    EXPECT_EQ(fieldOf(u"GH1"), "{customers.name}");
    EXPECT_EQ(report.tryCall(u"DeleteGroup", 3), E_INVALIDARG);
    report(u"DeleteGroup", 1);
    EXPECT_EQ(report(u"NumberOfGroup").number(), 1);
    EXPECT_EQ(fieldOf(u"GH1"), "{customers.country}");
}

TEST_F(Report, keepsASelectionThatHasAnError)
{
    addOrders();
    // The second attempt puts the text that the report already holds. It has to fail as well and
    // not pass as unchanged.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_TRUE(failed(report.tryPut(u"RecordSelectionFormula", u"{orders.amount} >")));
    // The faulty text stays, so the host can show it for correction, but records can't be read
    // until a valid one replaces it.
    EXPECT_EQ(report(u"RecordSelectionFormula").string(), "{orders.amount} >");
    EXPECT_TRUE(failed(report.tryCall(u"ReadRecords")));
    report.put(u"RecordSelectionFormula", u"{orders.amount} > 15");
    EXPECT_EQ(countRecords(), 3);
}

TEST_F(Report, keepsItsSyntaxWhenAnotherDoesNotExist)
{
    report.put(u"FormulaSyntax", +vxBasicSyntaxFormula);
    // The refused value must not disturb the syntax that was set before.
    EXPECT_EQ(report.tryPut(u"FormulaSyntax", 7), E_INVALIDARG);
    EXPECT_EQ(report(u"FormulaSyntax").number(), vxBasicSyntaxFormula);
}

TEST_F(Report, leavesRoomBetweenItsMargins)
{
    // In twips, 567 to the centimetre. The paper's 1000 is the same width in tenths of a
    // millimetre.
    constexpr std::int32_t width = 5670; // 10 cm
    report(u"SetUserPaperSize", 2000, 1000);
    report.put(u"LeftMargin", 1000);
    // With 1000 on the left, a right margin of 4570 leaves 100 twips and is refused. 4470 leaves
    // 200 and is accepted.
    EXPECT_EQ(report.tryPut(u"RightMargin", width - 1100), E_INVALIDARG);
    EXPECT_EQ(report.tryPut(u"RightMargin", width - 1200), S_OK);
    EXPECT_EQ(report.tryPut(u"TopMargin", -2), E_INVALIDARG);
    EXPECT_EQ(report.tryCall(u"SelectPrinter", u"", u"No such printer", u""), resultOf(codes::invalidPrinter));
    EXPECT_EQ(report.tryCall(u"SetUserPaperSize", 0, 1000), E_INVALIDARG);
    EXPECT_EQ(report.tryCall(u"SetUserPaperSize", 2000, -1), E_INVALIDARG);
    // The refused sizes above leave the user-defined paper in force.
    EXPECT_EQ(report(u"PaperSize").number(), vxPaperUser);
}

TEST_F(Report, bindsUnboundFieldsByName)
{
    const Late field = details()(u"AddUnboundFieldObject", std::int32_t {vxStringField}, 0, 0);
    field.put(u"Name", u"amount");
    addTable(u"orders");
    // The names match, but the field holds text and the column numbers, so matching by name and
    // value leaves the field as it was. Matching by name alone binds it and changes its type.
    report(u"AutoSetUnboundFieldSource", std::int32_t {vxBMTNameAndValue});
    EXPECT_EQ(field(u"Field")(u"ValueType").number(), vxStringField);
    report(u"AutoSetUnboundFieldSource", std::int32_t {vxBMTName});
    EXPECT_EQ(field(u"Field")(u"ValueType").number(), vxNumberField);

    // A source set by hand doesn't protect the field: binding by name replaces it with the column
    // that has the field's name.
    field(u"SetUnboundFieldSource", u"{ORDERS.customer}");
    report(u"AutoSetUnboundFieldSource", std::int32_t {vxBMTName});
    EXPECT_EQ(field(u"Field")(u"Text").string(), "{orders.amount}");

    const Late own = report(u"FormulaFields")(u"Add", u"Twice", u"{orders.customer} * 2");
    // This object has the name of a column but shows a formula of the report's own. Binding must
    // leave that formula's text alone.
    details()(u"AddFieldObject", u"{@Twice}", 0, 0).put(u"Name", u"customer");
    report(u"AutoSetUnboundFieldSource", std::int32_t {vxBMTName});
    EXPECT_EQ(own(u"Text").string(), "{orders.customer} * 2");
}

// --- Sections and objects as members

static bool hasMember(const Late& report, std::u16string_view name)
{
    // Asks for the type anew in each call, so members added or removed since the last one are
    // seen. A failure at one of the steps counts as not having the member.
    Ref<ITypeInfo> type, members;
    bool isSource = false;
    std::int32_t id = 0;
    return report.as<IProvideDynamicClassInfo>()->getDynamicClassInfo(&type, nullptr) == S_OK
        && type->getInterface(0, members, isSource) == S_OK && members->getIDsOfNames({&name, 1}, &id) == S_OK;
}

TEST_F(Report, hasItsObjectsAsMembers)
{
    EXPECT_TRUE(hasMember(report, u"Database"));
    const Late title = details()(u"AddTextObject", u"Hello", 0, 0);
    // An object can't take the name of a member that the report has already.
    EXPECT_TRUE(failed(title.tryPut(u"Name", u"Database")));
    title.put(u"Name", u"Title");
    EXPECT_TRUE(report(u"TITLE").is(title));
    EXPECT_TRUE(hasMember(report, u"Title"));

    // A host may keep the number of a member. It is taken from the report before reopening and
    // used on the one after it, so it has to stay the same in the file.
    const std::u16string_view name = u"Title";
    std::int32_t id = 0;
    ASSERT_EQ(report.object()->getIDsOfNames({&name, 1}, &id), S_OK);
    reopen();
    Variant byId;
    ASSERT_EQ(callMember(*report.object(), id, CallKind::get, {}, &byId), S_OK);
    EXPECT_EQ(Late(byId)(u"Text").string(), "Hello");

    EXPECT_TRUE(hasMember(report, u"Title"));
    details()(u"DeleteObject", byId);
    EXPECT_FALSE(hasMember(report, u"Title"));
    // The member is gone from the type description and from late-bound calls alike.
    EXPECT_EQ(report.tryCall(u"Title"), DISP_E_UNKNOWNNAME);
}

TEST_F(Report, losesTheSectionsOfADeletedGroupAsMembers)
{
    report(u"AddGroup", 0, addTable(u"orders")(u"Fields")[2], std::int32_t {vxGCAnyValue}, 0);
    // The new names make the sections members. Deleting the group has to take away both, header
    // and footer, though neither was deleted by itself.
    report(u"Sections")[u"GH1"].put(u"Name", u"Above");
    report(u"Sections")[u"GF1"].put(u"Name", u"Below");
    EXPECT_TRUE(hasMember(report, u"Above"));
    report(u"DeleteGroup", 1);
    EXPECT_FALSE(hasMember(report, u"Above"));
    EXPECT_FALSE(hasMember(report, u"Below"));
}

// --- Events

namespace {

// Passes the changes of a report on to a function, so that a test can write its sink as a lambda.
// The handler may be set after connecting, but has to be there before the first change: calling an
// empty std::function throws.
class ChangeSink final : public Implements<Object, IReportChangeSink> {
public:
    HResult onChange(std::int32_t code, IUnknown* data) override { return handler(code, data); }
    IReportChangeSink* asSink() { return this; }

    std::function<HResult(std::int32_t, IUnknown*)> handler;
};

} // namespace

TEST_F(Report, tellsItsChangesToSinksThatMayLeaveAndKeepTheData)
{
    constexpr std::int32_t sectionHeightChanged = 1000;
    const Ref<ChangeSink> sink = makeObject<ChangeSink>();
    // Optional, so that the handler can end the connection while it is being called.
    std::optional<Connection> connection(std::in_place, report, IReportChangeSink::iid, sink->asSink());
    Ref<ISectionHeightChange> kept;
    Ref<ISection> section;
    sink->handler = [&](std::int32_t code, IUnknown* data) {
        EXPECT_EQ(code, sectionHeightChanged);
        kept = query<ISectionHeightChange>(data);
        connection.reset();
        return kept ? kept->getSection(section) : E_FAIL;
    };

    const std::int32_t before = details()(u"Height").number();
    details().put(u"Height", 1000);
    // The sink has left during the first change, so this one must not reach it. Otherwise the old
    // height kept below would be 1000 and not the one from before.
    details().put(u"Height", 2000);
    ASSERT_TRUE(kept);
    EXPECT_TRUE(details().is(Late(section)));
    std::int32_t oldHeight = 0;
    EXPECT_EQ(kept->getOldHeight(oldHeight), S_OK);
    EXPECT_EQ(oldHeight, before);
    // The call that gave the section inside the handler fails after the event, while the old
    // height can still be read.
    EXPECT_EQ(kept->getSection(section), E_POINTER);
}

TEST_F(Report, isChangedAlsoIfASinkThrows)
{
    addOrders();
    const Ref<ChangeSink> sink = makeObject<ChangeSink>();
    // The exception must not reach the caller or stop the change: putting the height and deleting
    // the object both have to succeed.
    sink->handler = [](std::int32_t, IUnknown*) -> HResult { throw std::runtime_error("a fault of the host"); };
    const Connection connection(report, IReportChangeSink::iid, sink->asSink());
    EXPECT_EQ(details().tryPut(u"Height", 1000), S_OK);
    EXPECT_EQ(details().tryCall(u"DeleteObject", 1), S_OK);
    EXPECT_EQ(details()(u"ReportObjects")(u"Count").number(), 0);
}

TEST_F(Report, tellsTheBoundsAndTheFlagOfAChange)
{
    const Ref<ChangeSink> sink = makeObject<ChangeSink>();
    const Connection connection(report, IReportChangeSink::iid, sink->asSink());
    std::string told;
    sink->handler = [&](std::int32_t code, IUnknown* data) {
        // Writes nothing for a null reference, so the handler can try the four interfaces in turn,
        // and those which the data lacks add no text.
        auto tell = [&]<typename Change>(const Ref<Change>& change) {
            bool flag = false;
            if (!change || change->getFlag(flag) != S_OK)
                return;
            told += std::to_string(code) + (flag ? " set" : " clear");
            std::int32_t left = 0, top = 0, right = 0, bottom = 0;
            // Compiles the part on bounds just for the interfaces that have them.
            if constexpr (requires { change->getBounds(left, top, right, bottom); }) {
                EXPECT_EQ(change->getBounds(left, top, right, bottom), S_OK);
                told += " from " + std::to_string(left);
            }
        };
        tell(query<IObjectInsertChange>(data));
        tell(query<IObjectBoundsChange>(data));
        tell(query<IObjectAttributeChange>(data));
        tell(query<ISectionChange>(data));
        return S_OK;
    };
    const Late object = details()(u"AddTextObject", u"Order", 100, 0);
    // The exchange also empties the text, so the next check sees its own change alone.
    EXPECT_EQ(std::exchange(told, {}), "1001 clear from 100");
    const struct {
        Late changed;
        std::u16string_view member;
        Variant value;
        std::string told;
    } cases[] = {
        {object, u"Left", 300, "1003 set from 100"},
        {object, u"CanGrow", true, "1021 set"},
        {object, u"CanGrow", false, "1021 clear"},
        {details(), u"Suppress", true, "1028 set"},
        {details(), u"NewPageAfter", true, "1028 clear"},
    };
    for (const auto& one : cases) {
        one.changed.put(one.member, one.value);
        EXPECT_EQ(std::exchange(told, {}), one.told);
    }
}

TEST_F(Report, tellsTheOldTextOfAFormulaAndTheColumnsThatTheHostLooksAt)
{
    const Late columns = addTable(u"orders")(u"Fields");
    const Late formula = report(u"FormulaFields")(u"Add", u"one", u"1");
    const Ref<ChangeSink> sink = makeObject<ChangeSink>();
    const Connection connection(report, IReportChangeSink::iid, sink->asSink());
    std::vector<std::int32_t> codes;
    Bstr oldText;
    sink->handler = [&](std::int32_t code, IUnknown* data) {
        codes.push_back(code);
        const Ref<IFormulaTextChange> change = query<IFormulaTextChange>(data);
        return change ? change->getOldText(oldText) : S_OK;
    };
    formula.put(u"Text", u"2");
    // Taking a column without using it is already enough to be told to the sink.
    columns[1];
    EXPECT_THAT(codes, testing::ElementsAre(1012, 1067, 1068));
    EXPECT_TRUE(oldText.view() == u"1");
}

TEST_F(Report, hasSinksThatLookAtTheTypesOfFormulas)
{
    addTable(u"orders");
    const Late formulas = report(u"FormulaFields");
    const Ref<ChangeSink> sink = makeObject<ChangeSink>();
    const Connection connection(report, IReportChangeSink::iid, sink->asSink());
    int events = 0;
    // Reads the types in the middle of a change, when formulas may be half replaced or faulty.
    // Their failures are ignored; what counts is that the report copes with being asked.
    sink->handler = [&](std::int32_t, IUnknown*) {
        ++events;
        for (std::int32_t position = 1, count = formulas(u"Count").number(); position <= count; ++position)
            (void)formulas[position].tryCall(u"ValueType");
        return S_OK;
    };
    formulas(u"Add", u"twice", u"{orders.amount} * 2");
    formulas(u"Add", u"counter", u"global numberVar n := n + {@twice}; n");
    formulas(u"Add", u"faulty", u"{@counter} + 'a'");
    formulas(u"Add", u"last", u"Previous({@twice}) + {@counter}");
    // Changes the first formula, which the later ones build on, from a number to text, back to a
    // number, and at last to one with a syntax error.
    for (const char16_t* replaced : {u"{orders.id} * 2", u"'text'", u"{orders.amount} * Random", u"1 +"})
        formulas[1].put(u"Text", replaced);
    addField(u"{@last}");
    details()(u"DeleteObject", 1);
    // Guards against changes and looks at types that keep setting each other off.
    EXPECT_LT(events, 1000);
}

TEST_F(Report, lettingTheHostCancelAJobWithoutDataAsksTheDatabaseAgain)
{
    addOrders();
    report.put(u"RecordSelectionFormula", u"{orders.amount} > 5000");
    const Late options = report(u"ExportOptions");
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    const std::string file = folder / "document";
    // The three options name the same file, so one check fits whichever of them a format uses.
    for (const char16_t* name : {u"DiskFileName", u"HTMLFileName", u"XMLFileName"})
        options.put(name, text(file));
    int events = 0;
    const ReportEvent event(report, IReportEvent::NoData, [&](auto& arguments) {
        ++events;
        *arguments[0].template getIf<VariantBool>() = true;
    });
    for (const VXExportFormatType format : {vxEFTPortableDocFormat, vxEFTCommaSeparatedValues, vxEFTText, vxEFTXML,
             vxEFTDataInterchange, vxEFTVortaneReport, vxEFTHTML40, vxEFTExcel97}) {
        SCOPED_TRACE(format);
        // Also removes the order of 6000 that the round before has added, so each format starts
        // without a matching record.
        data.run("delete from orders where amount > 5000");
        options.put(u"FormatType", std::int32_t {format});
        report(u"Export", false);
        EXPECT_EQ(std::exchange(events, 0), 1);
        EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
        EXPECT_FALSE(report(u"HasSavedData").isTrue());
        EXPECT_FALSE(std::filesystem::exists(file));

        // Nothing is discarded in between. If the cancelled job had kept its empty result as saved
        // data, this export would miss the new order and raise the event again.
        data.run("insert into orders values (99, 1, 6000)");
        report(u"Export", false);
        EXPECT_EQ(events, 0);
        EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCompleted);
        EXPECT_TRUE(std::filesystem::remove(file));
        report(u"DiscardSavedData");
    }
}

TEST_F(Report, printsNothingWithoutRecordsWhenItWasMadeSo)
{
    {
        // The option lasts for this block, so it is in force just while the report is made. The
        // report has to keep it from then on, also through reopening.
        const DatabaseOption option("SuppressPrintingIfNoRecordsSelected");
        report = application(u"NewReport");
    }
    addOrders();
    reopen();
    const Late options = report(u"ExportOptions");
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    options.put(u"DiskFileName", text(folder / "report.pdf"));
    // The target doesn't exist yet. Exports have to write and delete the file behind the link and
    // leave the link itself.
    std::filesystem::create_symlink("published.pdf", folder / "report.pdf");
    constexpr const char16_t* none = u"{orders.amount} < 0";
    // The last file isn't to be taken for today's.
    for (const VXExportFormatType format : {vxEFTPortableDocFormat, vxEFTCommaSeparatedValues}) {
        options.put(u"FormatType", std::int32_t {format});
        // The third run is the one that matters: it finds the file written by the second and has
        // to remove it, since it has no records itself.
        for (const auto& [selection, isWritten] : {std::pair {none, false}, {u"", true}, {none, false}}) {
            report.put(u"RecordSelectionFormula", selection);
            report(u"Export", false);
            EXPECT_EQ(std::filesystem::exists(folder / "published.pdf"), isWritten) << format;
            EXPECT_TRUE(std::filesystem::is_symlink(folder / "report.pdf"));
        }
    }

    for (const auto& [selection, isWritten] : {std::pair {u"", true}, {none, false}}) {
        report.put(u"RecordSelectionFormula", selection);
        report(u"PrintOutEx", false, 1, false, 1, 99, text(folder / "printed.pdf"));
        EXPECT_EQ(std::filesystem::exists(folder / "printed.pdf"), isWritten);
    }

    options.put(u"FormatType", std::int32_t {vxEFTHTML40});
    options.put(u"HTMLFileName", text(folder / "site.html"));
    options.put(u"HTMLEnableSeparatedPages", true);
    // Stands for an earlier export with more pages and pictures. The selection is still the one
    // without records, so these files have to go too.
    for (const char* earlier : {"site.html", "site.page2.html", "site.picture1.png", "site.picture2.jpg"})
        std::ofstream(folder / earlier) << "yesterday's";
    report(u"Export", false);
    // Without a match grep fails, and "|| true" keeps the command from failing with it.
    EXPECT_EQ(outputOf("ls -A " + (folder / "") + " | grep site || true"), "");
}

TEST_F(Report, showsItsQueryToHandlersOfEvents)
{
    addOrders();
    // Adds 496 orders with amounts from 5 to 500. Those from 16 up are selected, which makes 485,
    // and with 3 of the first orders the count is 488.
    data.run("with recursive n(i) as (select 5 union all select i + 1 from n where i < 500) "
             "insert into orders select i, 1, i from n");
    report.put(u"RecordSelectionFormula", u"{orders.amount} > 15");
    const std::string query = report(u"SQLQueryString").string();
    std::set<std::string> seen;
    const ReportEvent event(
        report, IReportEvent::BeforeFormatPage, [&](auto&) { seen.insert(report(u"SQLQueryString").string()); });
    EXPECT_GT(countPages(), 2);
    // One element means that the query read during the job was the same on each page, and the same
    // as before it.
    EXPECT_THAT(seen, testing::ElementsAre(query));
    EXPECT_EQ(report(u"PrintingStatus")(u"NumberOfRecordSelected").number(), 488);
}

TEST_F(Report, keepsTheVariablesOfAFormatEventOnANewPage)
{
    addTable(u"orders");
    const Late field = report(u"Database")(u"Tables")[1](u"Fields")[2];
    report(u"AddGroup", 0, field, +vxGCAnyValue, +vxAscendingOrder);
    report(u"Areas")[u"GH1"].put(u"NewPageBefore", true);
    report(u"AddReportVariable", std::int32_t {vxRVNumber}, u"x");
    // Each printing raises x by 1, so the numbers show the order of evaluation. The handler sets
    // 40, so 41 marks the first printing after it, and the numbers go on from there over the
    // change of page.
    report(u"FormulaFields")(u"Add", u"x", u"WhilePrintingRecords; global numberVar x := x + 1; ToText(x, 0)");
    for (const char16_t* name : {u"PH", u"GH1", u"D"}) // The header of the page comes first.
        report(u"Sections")[name](u"AddFieldObject", u"{@x}", 0, 0);
    const FormatEvent event(
        report(u"Sections")[u"GH1"], [&](const Late&) { report(u"SetReportVariableValue", u"x", 40.0); });
    EXPECT_EQ(print(), "1 2 41 42 43 44 45 41");
}

TEST_F(Report, sharesVariablesWithFormulasWhileItRuns)
{
    addOrders();
    report(u"AddReportVariable", std::int32_t {vxRVNumber}, u"total");
    // The letter case of the name doesn't matter, and another type doesn't make it a different
    // variable.
    EXPECT_EQ(report.tryCall(u"AddReportVariable", std::int32_t {vxRVString}, u"Total"),
        resultOf(codes::reportVariableExists));
    // The values exist while the report runs; outside of a job they can't be read.
    EXPECT_EQ(report.tryCall(u"GetReportVariableValue", u"total"), E_ACCESSDENIED);
    report(u"FormulaFields")(u"Add", u"sum", u"WhilePrintingRecords; NumberVar total := total + {orders.amount}");
    addField(u"{@sum}");

    std::string total;
    const ReportEvent before(report, IReportEvent::BeforeFormatPage, [&](auto&) {
        EXPECT_EQ(report.tryCall(u"SetReportVariableValue", u"total", u"text"), E_INVALIDARG);
        report(u"SetReportVariableValue", u"total", 0.5);
    });
    const ReportEvent after(report, IReportEvent::AfterFormatPage,
        [&](auto&) { total = report(u"GetReportVariableValue", u"total").string(); });
    countPages();
    // The handler starts the total at 0.5, the formula adds amounts of 150 while the page is
    // formatted, and the second handler reads the sum. The refused text has left no trace.
    EXPECT_EQ(total, "150.5");
}
