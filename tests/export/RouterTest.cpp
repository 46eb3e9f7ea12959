/*
 * Runs report exports against a probe library that is opened from one path as both the format and
 * the destination plugin. The fixture builds a small grouped report and a reference to the probe's
 * own state; a test sets fields or callbacks there, calls runExport, and then reads back what the
 * probe recorded. That works because the test and the export code share one loaded instance of the
 * probe. Probe settings stay in force from one runExport to the next within a test, so the order
 * of assignments matters. Some tests skip the router and call the plugin libraries or the
 * registries of items directly.
 */
#include "MachineSettings.h"
#include "charts/object/RDChartObject.h"
#include "export/ExportRouter.h"
#include "export/interface/QPOptions.h"
#include "export/probe/Probe.h"
#include "ktlib/base/KTScope.h"
#include "lumo/Host.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/files/Text.h"
#include "platform/system/Library.h"
#include "platform/threads/ServerWait.h"
#include "plugins/pagereader/PageReader.h"
#include "print/TestRun.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

using testing::HasSubstr;
using Texts = ExportDestinationLibrary::Texts;
using Threads = ExportPluginLibrary::Threads;

constexpr const char16_t* probePath = u"" PROBE_PATH;

// Exports three records in two groups to the probe.
class Router : public testing::Test {
protected:
    Router()
    {
        run.report.addGroup(run.report.databaseField(u"t.kind"));
        amount =
            &run.report.addField(run.report.details(), run.report.databaseField(u"t.amount"), {2000, 0, 3000, 220});
    }

    // Assigning {} through the returned pointer resets the probe's state, which would otherwise
    // carry over from an earlier test while the library stays loaded. The result is a reference
    // into the library, so it is valid no longer than the library is.
    Probe& loadProbe()
    {
        EXPECT_TRUE(library.load(probePath));
        return *reinterpret_cast<Probe* (*)()>(library.symbol("QPGetProbe"))() = {};
    }

    // Opens both plugins anew, prepares a router and hands it to use, which by default runs the
    // export. A test passes its own function to look at the prepared state or to store options
    // without exporting. Just calls and threads are cleared here; failingCall, failure, version
    // and the callbacks keep their values.
    KTCode runExport(const std::function<KTCode(ExportRouter&)>& use = &ExportRouter::runExport)
    {
        probe.calls.clear();
        probe.threads.clear();
        ExportFormatLibrary format(probePath, threads);
        auto destination = ExportDestinationLibrary::create(probePath, threads, texts);
        const QPFFormatList* formats = format.call(qpf::getExportFormats);
        // A format library that gives no list of formats ends the run here, before there is a
        // router.
        if (!formats)
            return codes::exportPluginMissing;
        // The selection holds plain pointers to both libraries. They are declared before the
        // router, so they are destroyed after it.
        const ExportSelection selection {{&format, formats->formats.elements[0]}, nullptr,
            {destination.get(), destination->getExportDestinations()->destinations.elements[0]},
            std::make_shared<QPDDiskOptions>()};
        auto router = TRY(ExportRouter::prepareExport(run.check(), run.getReference().getParameters(), selection, 0));
        return use(*router);
    }

    static std::string textOf(KTCode code) { return GetKTErrorChain(code).getNewest()->getText().toUtf8(); }

    // Relies on the details area being the last one in the report given to the plugin. Call it
    // from a callback of the running export, since it reads through the probe's pointer to the
    // report.
    const QPFSectionRecord& details() const { return *probe.report->areas.end()[-1]->sections.elements[0]; }

    Late application {createObject<plat::IDispatch>(classes::Application)}; // brings thread-safe mode
    // Grouped by kind, the records get the group numbers 0, 0 and 1. The one negative amount lets
    // a test tell a conditional format that applies from one that doesn't.
    DataFile data {
        "create table t (kind varchar(5), amount double); insert into t values ('a', 1), ('a', -2), ('b', 3)"};
    TestRun run {data, u"t"};
    RDFieldObject* amount = nullptr;
    ScratchFolder folder;
    plat::Library library;
    // Must stay below library, because members are initialised in the order of their declaration
    // and loadProbe uses library.
    Probe& probe = loadProbe();
    Threads threads = Threads::any;
    Texts texts = Texts::wide;
};

TEST_F(Router, callsPluginsInOrderInEveryForm)
{
    const std::string path = folder / "out";
    // With a name given by the probe, the export is delivered to that path and the file stays.
    // Without one, the file is a temporary one that is gone after the run.
    probe.fileName = plat::fromUtf8(path);
    for (Threads how : {Threads::any, Threads::one}) {
        for (Texts form : {Texts::wide, Texts::narrow}) {
            threads = how;
            texts = form;
            // A file left by the previous pass would let the check of the contents succeed even if
            // this pass wrote none.
            std::filesystem::remove(path);
            require(runExport());
            EXPECT_EQ(probe.calls,
                std::string(form == Texts::wide ? "initFormat" : "initFormat narrow")
                    + " initDestination start record0 record1 last1 end deliver termDestination termFormat");
            // With Threads::any the plugins run on the test's own thread, so the set holds one id.
            // With Threads::one it holds two, neither of them the test's.
            EXPECT_EQ(probe.threads.contains(std::this_thread::get_id()), how == Threads::any);
            EXPECT_EQ(probe.threads.size(), how == Threads::any ? 1U : 2U);
            EXPECT_EQ(probe.suggestedName, u"Untitled.prb");
            EXPECT_EQ(probe.deliveredPath, probe.fileName);
            EXPECT_EQ(contentOf(path), "rrr");
        }
    }
}

TEST_F(Router, aCancelEndsTheWaitsOfAPluginOnAThreadOfItsOwn)
{
    threads = Threads::one;
    // No one writes to the socket pair or closes it during the poll, so a result of 1 means that
    // the wait was ended from outside. A plain timeout after 3000 ms would give 0.
    probe.onRecord = [](const QPFEngineCallbacks&) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        pollfd entry {.fd = ends[0], .events = POLLIN, .revents = 0};
        const plat::ServerWait wait;
        EXPECT_EQ(poll(&entry, 1, 3000), 1);
        close(ends[0]);
        close(ends[1]);
    };
    // The limit is set for the test's thread while the poll runs on the plugin's, so the export
    // has to carry it across. It must outlive runExport.
    const plat::ServerWaitLimit limit(plat::currentThreadId(), plat::Milliseconds {20});
    require(runExport());
}

TEST_F(Router, endsStreamsAndJobsAsTheExportEnds)
{
    // Each row makes one call fail and gives the expected end of the call log. What had been set
    // up is aborted in reverse order: a failing initFormat leaves nothing to undo, a failing
    // initDestination just the format. After record1 the job is aborted too, but not after close,
    // as end has already run.
    const struct {
        const char* failing;
        QPStatus status;
        KTCode code;
        const char* lastCalls;
    } cases[] = {
        {"", QPStatus::ok, success, "last1 end close deliver termDestination termFormat"},
        {"initFormat", QPStatus::cancelled, codes::userCancelled, "initFormat"},
        {"initDestination", QPStatus::failed, codes::exportFailed, "initDestination abortFormat"},
        {"record1", QPStatus::fileError, codes::exportFailed, "record1 abort abortDestination abortFormat"},
        {"close", QPStatus::fileError, codes::exportFailed, "end close abortDestination abortFormat"},
        {"deliver", QPStatus::failed, codes::exportDeliveryFailed, "deliver abortDestination abortFormat"},
    };
    probe.usesStreams = true;
    for (const auto& [failing, status, code, lastCalls] : cases) {
        probe.failingCall = failing;
        probe.failure = status;
        EXPECT_EQ(runExport(), code) << failing;
        EXPECT_THAT(probe.calls, testing::EndsWith(lastCalls));
    }
    // Compares the start alone, because runExport doesn't clear streamed and later rows can add to
    // what the first one wrote.
    EXPECT_THAT(probe.streamed, testing::StartsWith("rrr"));
    // The status is still the failed of the last row, and the message is the plugin's own. With
    // outOfMemory, set next and kept for the loop below, a general text is expected instead.
    probe.failingCall = "start";
    EXPECT_THAT(textOf(runExport()), HasSubstr("The format says no."));
    probe.failure = QPStatus::outOfMemory;
    EXPECT_THAT(textOf(runExport()), HasSubstr("Memory full."));
    for (const char* options : {"chosen", "there"}) { // of the format and the destination
        probe.failingCall = options;
        const KTCode code = runExport([](ExportRouter& router) { return router.storeFormatOptions(); });
        EXPECT_THAT(textOf(code), HasSubstr("Memory full."));
    }
}

TEST_F(Router, removesItsTemporaryFileAndRefusesUnknownVersions)
{
    require(runExport());
    EXPECT_FALSE(probe.deliveredPath.empty());
    EXPECT_FALSE(std::filesystem::exists(probe.deliveredPath));
    probe.version = 0x700;
    EXPECT_EQ(runExport(), codes::exportPluginMissing);
}

// Every runExport opens the plugins again, so options seen by the second run can only have come
// through the report, which the runs share.
TEST_F(Router, theReportKeepsTheOptionsOfAFormat)
{
    require(runExport([&](ExportRouter& router) {
        EXPECT_EQ(probe.report->storedOptions, nullptr);
        EXPECT_EQ(require(router.getEncodedOptions()).destination, "there");
        return router.storeFormatOptions();
    }));
    require(runExport([&](ExportRouter&) {
        EXPECT_STREQ(probe.report->storedOptions, "chosen");
        return success;
    }));
    EXPECT_EQ(probe.encoded, nullptr); // the format has got it back
    // Now the encoded options aren't handed back to the format, so its pointer is still set after
    // the run.
    probe.callerFrees = true;
    require(runExport(&ExportRouter::storeFormatOptions));
    EXPECT_NE(probe.encoded, nullptr);
}

TEST_F(Router, optionsCanBeKeptOutsideAReport)
{
    ExportFormatLibrary format(probePath, threads);
    const auto destination = ExportDestinationLibrary::create(probePath, threads, texts);
    EXPECT_TRUE(format.canConvertOptionsToString(nullptr));
    EXPECT_EQ(format.optionsToString(0, nullptr), u"text");
    EXPECT_NE(format.stringToOptions(0, u"text"), nullptr);
    EXPECT_EQ(format.stringToOptions(0, u"other"), nullptr);
    const QPOptions narrow;
    EXPECT_EQ(format.a2wFormatOptions(0, &narrow), &narrow);
    EXPECT_EQ(format.w2aFormatOptions(0, &narrow), nullptr); // The probe can't.
    // Five bytes, the length of "there", which is what the probe gives as its destination options.
    EXPECT_EQ(destination->serializeOptions(0, nullptr).value().size(), 5U);
    // A plugin that doesn't implement the conversion leads to false or an empty result, not to an
    // error.
    probe.failingCall = "keep";
    probe.failure = QPStatus::notImplemented;
    EXPECT_FALSE(format.canConvertOptionsToString(nullptr));
    EXPECT_FALSE(format.optionsToString(0, nullptr));
    EXPECT_FALSE(format.serializeOptions(0, nullptr));
}

TEST_F(Router, theDiskDestinationIsPreparedForANewFile)
{
    std::filesystem::create_directory(folder / "bin");
    // Both names link to the same probe, so one library is found as the disk destination and as a
    // format.
    for (const char* name : {"bin/eqddisk.so", "bin/eqfprobe.so"})
        std::filesystem::create_symlink(PROBE_PATH, folder / name);
    const MachineSettings settings("[Components]\nCommonFiles = " + plat::toUtf8(folder.path) + "\n");
    // Plugins loaded earlier must go first, so that they are looked up again under the folder set
    // above. The unload at the end keeps the linked ones from reaching later tests.
    unloadExportPlugins();
    const KTAtEnd unload(&unloadExportPlugins);
    const ExportDiskDestination prepared = require(prepareDiskDestination(folder / u"new.pdf"));
    EXPECT_STREQ(plat::toUtf8(std::u16string(prepared.options->path)).c_str(), (folder / "new.pdf").c_str());
    EXPECT_EQ(std::u16string(prepared.entry->name), u"Probe");
    // An empty path is no error: the destination is prepared without options.
    EXPECT_EQ(require(prepareDiskDestination({})).options, nullptr);
    // The link made above serves as a file that already exists. The reason is kept one step back
    // in the error chain, behind the general code.
    const KTCode code = prepareDiskDestination(folder / u"bin/eqddisk.so").code();
    EXPECT_EQ(code, codes::diskDestinationFailed);
    EXPECT_EQ(GetKTErrorChain(code).getNewest()->getPrevious()->getCode(), codes::exportFileExists);
}

// A second item under a taken name is refused and the first stays. Formats and destinations have
// separate names, so "File" can be registered once in each.
TEST_F(Router, aNameKeepsItsFirstItemUntilThePluginsAreUnloaded)
{
    const KTAtEnd unload(&unloadExportPlugins);
    const QPDDestinationEntry first, second;
    EXPECT_TRUE(registerDestinationItem(u"File", {.entry = &first}));
    EXPECT_FALSE(registerDestinationItem(u"File", {.entry = &second}));
    EXPECT_TRUE(registerFormatItem(u"File", {}));
    EXPECT_EQ(getDestinationItems().at(u"File").entry, &first);
    unloadExportPlugins();
    EXPECT_TRUE(getDestinationItems().empty() && getFormatItems().empty());
}

TEST_F(Router, servicesReturnWhatHoldsForTheCurrentRecord)
{
    amount->setConditionFormula(RDFormattingKind::fontColour,
        &run.report.condition(
            RDFormattingKind::fontColour, RDResultKind::colour, u"if CurrentFieldValue < 0 then 255 else 0"));
    amount->setConditionFormula(RDFormattingKind::decimalPlaces,
        &run.report.condition(
            RDFormattingKind::decimalPlaces, RDResultKind::number, u"if {t.kind} = 'a' then 0 else 1"));
    amount->setHyperlinkText(u"'https://localhost/' + {t.kind}", /*isFormula*/ true);
    run.show(u"PageNumber");
    // The callback, and with it the calls back into the engine, now runs on a plugin thread. The
    // strings it fills are read after runExport has returned.
    threads = Threads::one;

    std::string seen;
    std::string links;
    probe.onRecord = [&](const QPFEngineCallbacks& engine) {
        auto call = [&](auto service, auto... arguments) {
            EXPECT_EQ(service(engine.context, arguments...), QPStatus::ok);
        };
        const QPFFieldReferenceRecord* field = details().objects.elements[0]->field;
        EXPECT_EQ(std::u16string(field->field->name), u"{t.amount}");
        EXPECT_NE(field->font->colour.formula, nullptr);
        EXPECT_EQ(field->format->date, nullptr);

        // Sections must be entered and left in pairs: leaving without entering and entering twice
        // are both refused. The leaveSections at the end of the callback restores this state for
        // the next record.
        EXPECT_EQ(engine.leaveSections(engine.context), QPStatus::badArgument);
        call(engine.enterSection, &details(), true);
        EXPECT_EQ(engine.enterSection(engine.context, &details(), true), QPStatus::badArgument);
        const QPFFormattedValueRecord* value = nullptr;
        const QPFFontRecord* font = nullptr;
        const QPFFieldFormatRecord* format = nullptr;
        std::uint16_t flags = 0;
        std::uint32_t group = 0;
        call(engine.getGroupValue, 0, &group);
        call(engine.getFont, field->font, &font);
        call(engine.getFieldFormat, field->format, &format);
        call(engine.getElementValue, field, &value, &flags);
        // Gives group, value, colour and decimal places. The second record yields "0 -2 255 0":
        // group 0, negative and so 255, kind a and so no decimals. The third yields "1 3.0 0 1".
        seen += std::to_string(group) + " "
            + plat::toUtf8(std::u16string(value->floatingLeading.shown) + value->mainText) + " "
            + std::to_string(font->colour.value) + " " + std::to_string(format->number->decimalPlaces.value) + "|";

        const char16_t* link = nullptr;
        call(engine.getHyperlink, details().objects.elements[0], &link);
        links += plat::toUtf8(link) + " ";

        // A value that isn't in the data. Being negative it gets colour 255 even at the first
        // record, whose own amount is 1.
        const double other = -1234'50;
        call(engine.getFontForValue, field->font, &font, &other);
        EXPECT_EQ(font->colour.value, 255U);
        // Changes the format record that the plugin was given. The text made from it uses the new
        // symbol and two decimals, not the 0 or 1 of the condition, while getElementValue still
        // gives "3.0" for a later record.
        field->format->number->decimalSymbol.value = u"~";
        call(engine.getElementValueFromText, field, true, &other, &value);
        EXPECT_EQ(std::u16string(value->floatingLeading.shown) + value->mainText, u"-1,234~50");
        call(engine.getElementValue, details().objects.elements[1]->field, &value, &flags);
        EXPECT_EQ(value->mainText[0], u'7');
        call(engine.leaveSections);
    };
    require(runExport());
    EXPECT_EQ(seen, "0 1 0 0|0 -2 255 0|1 3.0 0 1|");
    EXPECT_EQ(links, "https://localhost/a https://localhost/a https://localhost/b ");
}

TEST_F(Router, aChartIsHandedOverAsAMetafileOfItsGroup)
{
    RDReportDefinition& definition = run.report.definition;
    RDSection& section = *definition.getGroupAreaPair(0)->getArea(RDAreaSide::header).getSections().front();
    auto values = std::make_unique<RDDetailValueGridDefinition>(definition);
    // Taken before values is moved into the chart; the object itself stays where it is, so the
    // reference remains good for the calls below.
    RDDetailValueGridDefinition& shown = *values;
    definition.insertObject(
        std::make_unique<RDChartObject>(section, RDChartDefinition::create(definition, std::move(values))), section,
        {0, 0, 5760, 2880});
    shown.addCondition(RDGroupOptions(&run.report.databaseField(u"t.amount")));
    shown.addSummary({.field = &run.report.databaseField(u"t.amount")});

    std::string subtitles;
    probe.onRecord = [&](const QPFEngineCallbacks& engine) {
        for (const QPFAreaRecord* area : probe.report->areas) {
            for (const QPFObjectRecord* object : area->sections.elements[0]->objects) {
                if (object->kind != QPFObjectKind::chart)
                    continue;
                const QPFPictureRecord* picture = nullptr;
                ASSERT_EQ(engine.getObjectPicture(engine.context, object, &picture), QPStatus::ok);
                // The length is in bytes, hence the division by 2. The text is searched for
                // directly in the metafile, and five units take in "For " and the one letter of
                // the kind.
                const std::u16string_view units(static_cast<const char16_t*>(picture->bytes), picture->length / 2);
                ASSERT_NE(units.find(u"For "), units.npos);
                subtitles += plat::toUtf8(units.substr(units.find(u"For "), 5)) + "|";
            }
        }
    };
    require(runExport());
    // The chart is asked for at each of the three records, so group a appears twice.
    EXPECT_EQ(subtitles, "For a|For a|For b|");
}

TEST_F(Router, aFormatOfPagesGetsPrivateFilesAndSomeServices)
{
    run.report.addText(run.report.details(), u"left", {0, 20, 1000, 260});
    probe.format.type = QPFFormatType::pages;
    std::vector<std::string> paths;
    auto readPrivate = [&](const char16_t* path) {
        using std::filesystem::perms;
        // Kept so that the end of the test can check that these files were removed with the
        // export.
        paths.push_back(plat::toUtf8(path));
        EXPECT_EQ(std::filesystem::status(paths.back()).permissions(), perms::owner_read | perms::owner_write);
        return contentOf(paths.back());
    };
    probe.onPage = [&](const QPFEngineCallbacks& engine, const char16_t* path) {
        const std::string page = readPrivate(path);
        EXPECT_THAT(require(pages::readPage(std::as_bytes(std::span(page)))).dump().toUtf8(), HasSubstr("-2.00"));
        // Reuses path for the second file, so the page has to be read before this call.
        ASSERT_EQ(engine.getTotallerFile(engine.context, &path), QPStatus::ok);
        const std::string tree = readPrivate(path);
        EXPECT_EQ(require(pages::readGroupTree(std::as_bytes(std::span(tree)))).groupCount, 2U);

        const QPFTextRecord* text = nullptr;
        // Starts at 9 so that the 0 expected below proves that the service wrote it.
        std::uint32_t group = 9;
        EXPECT_EQ(engine.enterSection(engine.context, &details(), true), QPStatus::unavailable);
        EXPECT_EQ(engine.getTextObjectText(engine.context, details().objects.elements[1]->text, &text), QPStatus::ok);
        EXPECT_EQ(engine.getGroupValue(engine.context, 0, &group), QPStatus::ok);
        EXPECT_EQ(group, 0U);
    };
    require(runExport());
    EXPECT_THAT(probe.calls, HasSubstr("start lastPage1 end"));
    for (const std::string& path : paths)
        EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(Router, olderFormatsGetLinesInsteadOfSections)
{
    run.report.addText(run.report.details(), u"left", {0, 20, 1000, 260});
    run.report.addText(run.report.details(), u"below", {0, 480, 1000, 720});
    // A format of this version finds areas empty and gets areaLayouts, in which objects are
    // gathered into lines.
    probe.version = qpVersion::areaLayouts;
    require(runExport([&](ExportRouter&) {
        EXPECT_EQ(probe.report->areas.count, 0);
        std::string kinds;
        for (const QPFAreaLayoutRecord* area : probe.report->areaLayouts)
            kinds += std::to_string(static_cast<int>(area->kind));
        EXPECT_EQ(kinds, "6150423");
        std::u16string lines;
        for (const QPFLayoutLineRecord* line : probe.report->areaLayouts.end()[-1]->lines) {
            for (const QPFFieldObjectRecord* object : line->objects)
                lines += object->field->name;
            lines += u'|';
        }
        // "left" spans 20 to 260 and the amount 0 to 220, so they overlap and share a line,
        // ordered from the left although the amount was added first. "below" starts at 480 and
        // gets its own line. The last bar stands for a line without objects.
        EXPECT_EQ(lines, u"left{t.amount}|below||");
        return success;
    }));
}

} // namespace
