/*
 * Saves reports to files, opens them again and checks what came through. fill() puts many kinds of
 * content into one report, and most tests then save it or a smaller one under path and open it as
 * a second document. Subreport tests write a source report to sourcePath, import it, and save the
 * source again to see when the change is picked up. Other tests cover failed saves, refused names,
 * damaged records, threads, a shortage of files and printers.
 */
#include "MachineSettings.h"
#include "OrdersReport.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/pictures/Printer.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/printing/TestQueues.h"
#include "reportdef/TestContents.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

#include <fstream>
#include <thread>

using Subreports = RDReportDefinition::Subreports;
using Forced = RDSubreportSourceRef::Forced;
using namespace plat::access;

class ReportFile : public OrdersReport {
protected:
    // Something of everything that a file holds.
    void fill()
    {
        // The country group is added first and the group by date second. comesBackEqual looks for
        // the repeated header in group 0, which is the country.
        RDGroupAreaPair& countries = report.addGroup(country);
        RDGroupAreaPair& months = report.addGroup(date, 4, vxDescendingOrder);
        countries.repeatGroupHeader = true;
        report.addText(report.pageHeader(), u"Orders");
        report.addField(report.header(countries), *countries.getOptions().getGroupNameField());
        report.addField(report.details(), report.formula(u"Share", u"{Orders.Amount} / Sum({Orders.Amount})"));
        report.addField(report.footer(months), report.summary(amount, &months));
        // The line below starts in the first detail section and ends in this one, so the section
        // must exist before the line is made.
        RDSection& second = definition.addSection(report.details().getArea());
        make<RDLineObject>(
            report.details(), RDDrawingObject::Shape {.start = {10, 10}, .endSection = &second, .end = {10, 90}});
        report.pageHeader().autoCreateGuidelines();
        definition.addGuideline(1440);
        ASSERT_EQ(report.select(u"{Orders.Amount} > 5"), success);
        ASSERT_EQ(
            report.select(u"Sum({Orders.Amount}, {Orders.Country}) > 50", FLFormulaKind::groupSelection), success);
        definition.sorting.addRecordField(city, vxDescendingOrder);
        definition.sorting.addGroupField(report.summary(amount, &countries), vxDescendingOrder);
        definition.sorting.setBurstingField(0, std::make_unique<RDBurstingField>(&country));
        // One margin stays unset on purpose. The comparison of stored margins then shows whether
        // that state survives the file, too.
        definition.page.setMargins({720, 360, 1440, notSet});
        definition.options.enableSelectDistinctRecords = true;

        KTRef<RDReportAlert> alert = RDReportAlert::create(definition);
        alert->setName(u"Large");
        alert->setEnabled(true);
        RDFormulaFieldDefinition& condition =
            report.fields().createFormulaField({}, {.kind = FLFormulaKind::alertCondition});
        condition.setFormulaText(u"{Orders.Amount} > 1000", FLSyntax::vortane);
        alert->setConditionFormula(&condition);
        // Has to follow setConditionFormula, since the level is worked out from the condition.
        // This one reads a single record's amount, and the opened alert is expected to be at
        // record level.
        alert->computeEvaluationLevel();
        definition.alerts.add(*alert);

        // The child comes before its object, which is constructed with the child's ID.
        RDReportDocument& child = *document.createSubreport(u"Cities").take();
        link(report.addSubreport(report.reportFooter(), child), u"City");
    }

    void link(RDSubreportObject& object, const KTString& columnName)
    {
        TestBuilder child(RDReportDocument::of(*object.getSubreportDocument()));
        // The child has a database of its own. Columns are added only while it has none, so a
        // second link to the same child doesn't add them twice.
        if (auto& database = static_cast<TestDatabase&>(*child.definition.getDatabase()); database.columns.empty())
            addColumns(database);
        auto& parameter = *child.fields().addOrUpdatePromptingVarField(u"Pm-" + columnName, {.madeForLink = 1}).take();
        // Ties three fields together: the column in this report, the parameter in the child, and
        // the child's own column. For City, the child then selects by {Orders.City} = {?Pm-City}.
        ASSERT_EQ(definition.setSubreportLink(
                      object, parameter, &column(columnName), &child.databaseField(u"Orders." + columnName)),
            success);
    }

    // The records of "Contents" from the definition up to the subreport source, which holds the time.
    static std::vector<std::byte> getDefinitionRecords(TestReport& report)
    {
        TestArchive archive(report);
        EXPECT_EQ(report.definition.store(archive.toWrite()), success);
        return archive.getContent();
    }

    static std::string readFile(const KTString& path)
    {
        std::ifstream file(path.toUtf8(), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    void saveSource(const KTString& text, const KTString& selection = {})
    {
        // A report separate from the fixture's. It is gone when this function returns, so it
        // doesn't hold the file when a test imports it or saves the source again.
        TestReport source;
        addColumns(source.database);
        source.addText(source.pageHeader(), text);
        ASSERT_EQ(source.select(selection), success);
        ASSERT_EQ(source.document.saveAs(sourcePath), success);
    }

    // The subreport says "First", and its source "Second" from then on.
    void saveWithOldSubreport()
    {
        saveSource(u"First");
        RDReportDocument& child = *document.importSubreport(sourcePath).take();
        report.addSubreport(report.details(), child);
        child.subreportSource.mode = RDSubreportSourceRef::Mode::onOpening;
        child.subreportSource.setTimeStamp(RDReportDocument());
        // Saved between the two versions of the source, so the file itself holds the subreport
        // that says "First".
        ASSERT_EQ(document.saveAs(path), success);
        saveSource(u"Second");
        // Two saves in quick succession can get the same file time. An hour ahead makes the source
        // newer beyond doubt.
        std::filesystem::last_write_time(
            sourcePath.toUtf8(), std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    }

    KTString path = pathOf("orders.rpt");
    KTString sourcePath = pathOf("source.rpt");
};

TEST_F(ReportFile, comesBackEqual)
{
    fill();
    document.getSummInfo()->SetTitle(u"All orders");
    document.setPrintDate(2451545, RDReportDocument::Fixed::yes);
    // Assigned before the save, so that the file holds an ID which the opened report must keep and
    // must not give out again.
    std::int32_t id = document.assignMemberID(report.details());
    ASSERT_EQ(document.saveAs(path), success);
    EXPECT_FALSE(document.IsModified());
    EXPECT_EQ(document.getDocumentTitle(), u"All orders");

    TestReport opened(path);
    EXPECT_FALSE(opened.document.IsModified());
    EXPECT_EQ(opened.definition.dump().toUtf8(), definition.dump().toUtf8());
    EXPECT_EQ(opened.fields().dump().toUtf8(), report.fields().dump().toUtf8());
    EXPECT_EQ(opened.definition.options, definition.options);
    EXPECT_EQ(opened.definition.page.getStoredMargins(), definition.page.getStoredMargins());
    EXPECT_TRUE(opened.definition.getGroupAreaPair(0)->repeatGroupHeader);
    EXPECT_TRUE(opened.definition.getGroupSelectionFormula().hasCode());
    // The alert was named "Large", so this also shows that the lookup ignores case.
    EXPECT_TRUE(opened.definition.alerts.find(u"large")->isRecordLevel());
    EXPECT_EQ(opened.definition.sorting.getBurstingFields().size(), 1U);
    EXPECT_EQ(opened.document.getPrintDate(), 2451545);
    EXPECT_EQ(opened.details().getId(), id);
    EXPECT_GT(opened.document.assignMemberID(opened.pageHeader()), id);
    EXPECT_EQ(opened.database.reportPath, path);

    RDReportDocument* child = opened.document.findChildByName(u"Cities");
    ASSERT_TRUE(child);
    const auto& link = *opened.definition.getSubreportPromptingVarLinks(*child)->getItems().front();
    ASSERT_TRUE(link.isComplete());
    // The field must belong to the child of the opened report, not to the one that was saved.
    EXPECT_EQ(link.getSubreportField()->getDocument(), child);
    EXPECT_EQ(link.getSubreportField()->getFormulaName(), u"Orders.City");

    // Saving over the open file gives the same records again, and one group of history.
    ASSERT_EQ(opened.document.saveAs(path), success);
    TestReport again(path);
    // Only the size is compared with the first report, because the page header was given an ID in
    // the opened one just above. The bytes are compared with the report that this file was saved
    // from.
    EXPECT_EQ(getDefinitionRecords(again).size(), getDefinitionRecords(report).size());
    EXPECT_EQ(getDefinitionRecords(again), getDefinitionRecords(opened));
    EXPECT_EQ(again.definition.dump(), definition.dump());
    // The file has been saved twice by now, yet its history holds a single group.
    EXPECT_EQ(again.document.getSaveHistory().groups.size(), 1U);
}

TEST_F(ReportFile, joinsTheExtraSelectionToTheRecordSelection)
{
    struct {
        const char16_t *own, *extra, *stored;
    } const cases[] = {
        {u"{Orders.Amount} > 1", u"", u"{Orders.Amount} > 1"},
        {u"", u"{Orders.Amount} < 9", u"{Orders.Amount} < 9"},
        {u"{Orders.Amount} > 1", u"{Orders.Amount} < 9", u"({Orders.Amount} > 1) AND ({Orders.Amount} < 9)"},
        {u"true // always", u"{Orders.Amount} < 9", u"(true // always\r\n) AND ({Orders.Amount} < 9)"},
    };
    for (const auto& [own, extra, stored] : cases) {
        ASSERT_EQ(report.select(own), success);
        ASSERT_EQ(report.select(extra, FLFormulaKind::reportCondition), success);
        // Saving joins the two formulas in the file. In the fourth case the own selection ends in
        // a comment, so a line break has to come before the closing bracket, which would otherwise
        // be part of the comment.
        ASSERT_EQ(document.saveCopyAs(path), success);
        TestReport opened(path);
        EXPECT_EQ(opened.definition.getRecordSelectionFormula().getText(), stored);
        // The extra selection is empty after opening, as it is now part of the record selection.
        // Otherwise the next save would join it a second time.
        EXPECT_TRUE(opened.definition.getExtraSelectionFormula().getText().isEmpty());
    }
}

TEST_F(ReportFile, aCopyOrAFailedSaveChangesNothing)
{
    ASSERT_EQ(document.saveAs(path), success);
    std::string before = readFile(path);
    // Makes the document differ from its file, so that it has something to lose and counts as
    // modified.
    report.addText(report.details(), u"New");

    ASSERT_EQ(document.saveCopyAs(pathOf("copy.rpt")), success);
    // From here on the database reports an error when the document is saved. The next two saves
    // cover a file that exists and one that doesn't.
    report.database.saveResult = codes::dosError;
    EXPECT_EQ(document.saveAs(path), codes::dosError);
    EXPECT_EQ(document.saveAs(pathOf("other.rpt")), codes::dosError);
    EXPECT_TRUE(document.saveAs({}).failed());

    EXPECT_TRUE(document.IsModified());
    EXPECT_EQ(document.getPathName(), path);
    EXPECT_EQ(report.database.reportPath, path);
    EXPECT_EQ(readFile(path), before);
    // The two are orders.rpt and copy.rpt. A failed save must leave neither other.rpt nor a
    // temporary file behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}

TEST_F(ReportFile, carriesStreamsAndDataItems)
{
    // The two names differ in the dot. The stream with the dot is dropped once the report is saved
    // without its data, and the other one stays.
    for (const char16_t* name : {u"xdata", u"x.data"}) {
        KTMemFile content(std::vector<std::byte>(100'000, std::byte {7}));
        ASSERT_EQ(document.addPassThroughStream(name, content), success);
    }
    // A name of seven characters is accepted and one of eight is not. An empty value removes an
    // item, which fails for "absent" because there is none, and succeeds at the end of this test.
    EXPECT_EQ(document.setDataItem("u2fpdf7", 1, "pages=1"), success);
    EXPECT_EQ(document.setDataItem("toolong8", 1, "x"), codes::notSupported);
    EXPECT_EQ(document.setDataItem("absent", 1, ""), codes::notSupported);
    document.setSaveDataWithReport(true);
    ASSERT_EQ(document.saveAs(path), success);

    TestReport opened(path);
    EXPECT_TRUE(opened.document.openPassThroughStream(u"x.data"));
    // Opened with its data, then saved over the same file without it, which is when x.data has to
    // go.
    opened.document.setSaveDataWithReport(false);
    ASSERT_EQ(opened.document.saveAs(path), success);

    TestReport again(path);
    EXPECT_FALSE(again.document.getSaveDataWithReport());
    EXPECT_FALSE(again.document.openPassThroughStream(u"x.data"));
    EXPECT_EQ(again.document.openPassThroughStream(u"xdata")->getLength(), 100'000U);
    EXPECT_EQ(*again.document.getDataItem("u2fpdf7", 1), "pages=1");
    EXPECT_EQ(again.document.setDataItem("u2fpdf7", 1, ""), success);
    EXPECT_EQ(again.document.getDataItem("u2fpdf7", 1), nullptr);
}

TEST_F(ReportFile, refusesWhatItCannotOpen)
{
    ASSERT_EQ(document.saveCopyAs(pathOf("saved.rpt")), success);
    // The copies are made through the file system, not by saving. It must tell upper from lower
    // case, or com1.rpt and COM1.RPT would be the same file and the second copy would fail.
    for (const char* name : {"com1.rpt", "nul", "COM1.RPT", "com10.rpt"}) // from another system
        std::filesystem::copy_file(folder / "saved.rpt", folder / name);
    std::ofstream(folder / "text.rpt") << "no report";
    // Device names are refused even where such a file exists. The match is exact: upper case
    // passes, and so does com10, which has one digit too many.
    const std::pair<const char*, KTCode> cases[] = {
        {"com1.rpt", codes::invalidFileHandle},
        {"nul", codes::invalidFileHandle},
        {"COM1.RPT", success},
        {"com10.rpt", success},
        {"missing.rpt", codes::fileNotFound},
        {"text.rpt", codes::notSupported},
    };
    for (const auto& [name, code] : cases) {
        RDReportDocument opened;
        EXPECT_EQ(opened.open(pathOf(name), KTOpenMode::readOnly), code) << name;
        // A failed opening must leave the document without a definition, not with half of one.
        EXPECT_EQ(opened.hasDefinition(), code.succeeded()) << name;
    }
}

TEST_F(ReportFile, aTemporaryCopyOutlivesItsFile)
{
    KTMemFile content(std::vector<std::byte>(100'000));
    ASSERT_EQ(document.addPassThroughStream(u"kept", content), success);
    ASSERT_EQ(document.saveCopyAs(path), success);
    RDReportDocument opened;
    ASSERT_EQ(opened.open(path, KTOpenMode::readOnly, RDReportDocument::OpenMethod::temporaryCopy), success);
    // Empties the file while the document is open. Saving below needs the whole content, the large
    // stream included, so it can come only from the temporary copy.
    std::filesystem::resize_file(path.toUtf8(), 0);
    ASSERT_EQ(opened.saveAs(pathOf("again.rpt")), success);
    EXPECT_EQ(opened.openPassThroughStream(u"kept")->getLength(), 100'000U);
}

TEST_F(ReportFile, opensOnMoreThreadsThanThereAreSlots)
{
    fill();
    ASSERT_EQ(document.saveAs(path), success);
    // The threads are joined when the vector is destroyed at the end of the body. They are done
    // before the fixture and the path they use go away.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 20; ++i)
        threads.emplace_back([&] { EXPECT_EQ(RDReportDocument().open(path, KTOpenMode::readOnly), success); });
}

TEST_F(ReportFile, correctsNamesAndIds)
{
    for (int i = 0; i < 3; ++i) {
        RDReportDocument& child = *document.createSubreport({}).take();
        // createSubreport gets an empty name and the name is set afterwards, so all three children
        // are called "Sales" until the report is saved and opened.
        child.setSubreportName(u"Sales");
        report.addSubreport(report.details(), child);
    }
    // No object shows this child. It isn't among the names after opening, so it didn't come back
    // from the file.
    ASSERT_TRUE(document.createSubreport(u"Orphan").succeeded());
    report.reportHeader().setId(5); // a member of the Report object
    report.pageHeader().setId(20000);
    report.details().setId(20000);
    ASSERT_EQ(document.saveAs(path), success);

    TestReport opened(path);
    std::vector<KTString> names;
    for (const RDReportDocument* child : opened.document.getSubreports())
        names.push_back(child->getSubreportName());
    EXPECT_EQ(names, (std::vector<KTString> {u"Sales", u"Sales - 01", u"Sales - 01 - 02"}));
    // The page header keeps 20000. The details, which had the same number, and the report header,
    // whose 5 was taken, get the next free ones, 20001 and 20002.
    EXPECT_EQ(opened.document.assignMemberID(opened.pageHeader()), 20000);
    EXPECT_EQ(opened.document.assignMemberID(opened.details()), 20001);
    EXPECT_EQ(opened.document.assignMemberID(opened.reportHeader()), 20002);
}

TEST_F(ReportFile, survivesDamagedRecords)
{
    fill();
    ASSERT_EQ(document.saveAs(path), success);
    std::vector<std::byte> records = readContents(*document.getStorage());
    auto load = [&](std::span<const std::byte> content) {
        plat::Ref<plat::IStorage> storage;
        // Opened as transacted, so what is written to the storage doesn't reach the file unless it
        // is committed. Each round can start from the file as it was saved.
        EXPECT_EQ(KTStgOpenStorage(path, transacted | denyNone, storage), S_OK);
        writeContents(*storage, content);
        return RDReportDocument().openFromStorage(storage);
    };
    // The undamaged records must load through the same function, or the failures below would prove
    // nothing.
    ASSERT_EQ(load(records), success);
    // An odd step makes the index alternate between even and odd, so both changes are used: 0xFF
    // at 0, 0x01 at 7, 0xFF at 14. An even step would use 0xFF alone.
    constexpr std::size_t step = 7; // the fuzz target tries the rest
    for (std::size_t i = 0; i < records.size(); i += step) {
        // A shortened record has to be refused. A changed byte may still give a valid report, so
        // the second result is ignored and only the loading itself is tested.
        EXPECT_TRUE(load(std::span(records).first(i)).failed()) << i;
        std::vector<std::byte> damaged = records;
        damaged[i] ^= std::byte {i % 2 ? std::uint8_t {0x01} : std::uint8_t {0xFF}};
        (void)load(damaged);
    }
}

TEST_F(ReportFile, importsASubreport)
{
    saveSource(u"First");
    RDReportDocument& child = *document.importSubreport(sourcePath).take();
    RDSubreportObject& object = report.addSubreport(report.details(), child);
    EXPECT_EQ(child.getSubreportName(), u"source.rpt");
    // The source's page header and footer became the second sections of the report header and
    // footer. The text from its page header is therefore in section 1, which is RHb.
    EXPECT_EQ(shortNames(child.getDefinition().getSections()), "RHa RHb D RFa RFb");
    EXPECT_TRUE(child.getDefinition().getSection(1)->findTextObjectByText(u"First"));
    EXPECT_FALSE(document.reimportSubreport(object, Forced::no).take());

    std::filesystem::remove(sourcePath.toUtf8());
    // With the source gone, a forced import fails and must leave the old child in place, still the
    // only one and still complete enough to be saved.
    EXPECT_EQ(document.reimportSubreport(object, Forced::yes).code(), codes::dosError);
    EXPECT_EQ(document.getSubreports(), std::vector {&child});
    ASSERT_EQ(document.saveAs(path), success);
    EXPECT_TRUE(
        TestReport(path).definition.getSubreportDefinitions().at(0)->getSection(1)->findTextObjectByText(u"First"));

    definition.deleteObject(object);
    // The child goes with the last object that showed it.
    EXPECT_EQ(document.getNChildren(), 0U);
}

TEST_F(ReportFile, importsASubreportAgainWithItsLinks)
{
    saveSource(u"First");
    RDSubreportObject& object = report.addSubreport(report.details(), *document.importSubreport(sourcePath).take());
    RDReportDocument::of(object.getSubreportDocument())->setSubreportName(u"Mine");
    link(object, u"City");
    link(object, u"Country");

    // Saved to the same path with a selection of its own, which has to be combined with the
    // conditions of the two links.
    saveSource(u"Second", u"{Orders.Amount} > 5");
    ASSERT_TRUE(document.reimportSubreport(object, Forced::yes).take());
    ASSERT_EQ(document.getNChildren(), 1U);
    // Looked up again by name, since the import may have replaced the child document. The name
    // "Mine" has to survive, although the source file is called source.rpt.
    RDReportDefinition& child = document.findChildByName(u"Mine")->getDefinition();
    EXPECT_TRUE(child.getSection(1)->findTextObjectByText(u"Second"));
    // The links come first, each in brackets, and the source's own selection follows with a line
    // break before its closing bracket.
    EXPECT_EQ(child.getRecordSelectionFormula().getText().toUtf8(),
        "({Orders.City} = {?Pm-City})\r\nand\r\n({Orders.Country} = {?Pm-Country})\r\nand({Orders.Amount} > 5\r\n)");
    EXPECT_TRUE(definition.checkSubreportLinks());
    EXPECT_EQ(object.getLinkedFields(), (std::vector {&city, &country}));
}

TEST_F(ReportFile, noticesAChangedSource)
{
    saveSource(u"First");
    RDSubreportSourceRef source(sourcePath);
    source.refreshFileTime();
    source.mode = RDSubreportSourceRef::Mode::onOpening;
    EXPECT_FALSE(source.needsReimport(Forced::no));
    EXPECT_TRUE(source.needsReimport(Forced::yes));
    // Moves the file's time an hour past the one that was noted, without changing the content. The
    // time alone has to be enough.
    std::filesystem::last_write_time(
        sourcePath.toUtf8(), std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_TRUE(source.needsReimport(Forced::no));
    // In this mode a newer file isn't a reason by itself. The last check covers a reference
    // without a path, where even force finds nothing to read.
    source.mode = RDSubreportSourceRef::Mode::onRequest;
    EXPECT_FALSE(source.needsReimport(Forced::no));
    EXPECT_FALSE(RDSubreportSourceRef().needsReimport(Forced::yes));
}

// Otherwise a stranger's report could show those of others.
TEST_F(ReportFile, isReadAgainAsASourceOnlyWhereTheMachineWantsThat)
{
    saveWithOldSubreport();
    // Opens the file anew on each call, so the machine's setting is the only difference between
    // the two results.
    auto shows = [&](const char16_t* text) {
        RDReportDocument opened;
        EXPECT_EQ(opened.open(path, KTOpenMode::readOnly), success);
        return opened.getSubreports().at(0)->getDefinition().getSection(1)->findTextObjectByText(text) != nullptr;
    };
    EXPECT_TRUE(shows(u"First"));
    const MachineSettings settings("[NewObject]\nReimportSubrptsOnFileOpen=Yes");
    EXPECT_TRUE(shows(u"Second"));
}

TEST_F(ReportFile, isNotOpenedWithAnOldSubreportForLackOfFiles)
{
    if (newClassesNeedFiles)
        GTEST_SKIP();
    const MachineSettings settings("[NewObject]\nReimportSubrptsOnFileOpen=Yes");
    saveWithOldSubreport();

    // Starts as a failure so that the loop is entered. The limit then rises by one each round
    // until the report opens, which tries a shortage at each stage of the opening.
    KTCode code = codes::tooManyOpenFiles;
    for (rlim_t files = 1; code.failed(); ++files) {
        RDReportDocument opened;
        {
            // Lives in its own block, so that the limit is lifted before the checks below run.
            const NoMoreFiles limit(files);
            code = opened.open(path, KTOpenMode::readOnly);
        }
        if (code.failed()) {
            // Any other error ends the test. This also keeps the loop from running on when the
            // cause isn't the limit.
            ASSERT_EQ(code, codes::tooManyOpenFiles) << files;
        } else {
            // The first opening that succeeds must already have read the new source. Showing
            // "First" would mean that the shortage had been passed over in silence.
            EXPECT_TRUE(opened.getSubreports().at(0)->getDefinition().getSection(1)->findTextObjectByText(u"Second"));
        }
    }
}

TEST_F(ReportFile, printsOnItsOwnPrinterOnceASilentServiceAnswers)
{
    plat::TestQueues queues;
    definition.page.setPrinter(Printer::GetPrinter(u"cups", u"Labels", u"", plat::DeviceMode()));
    ASSERT_EQ(document.saveAs(path), success);
    definition.page.setPrinter(Printer::GetNoPrinter()); // so that the printer object is destroyed
    queues.isSilent = true;
    TestReport opened(path);
    // The service doesn't answer, so the report opens without a printer, although its file names
    // one.
    EXPECT_TRUE(opened.definition.page.getPrinter()->isNoPrinter());
    TestReport changed(path);
    // Sets the very printer it already has. This counts as a choice by the host, so the printer
    // from the file is given up and the default, "Office", is used later.
    changed.definition.page.setPrinter(changed.definition.page.getPrinter()); // as a host that chooses the substitute
    // Switched on so that a change of printer would have a reason to alter the margins. They are
    // noted here and must be the same once the real printer is found.
    opened.definition.settings.adjustMarginsToPrinter = true;
    const PageMargins margins = opened.definition.page.getStoredMargins();
    queues.isSilent = false;
    opened.definition.page.useDefaultPrinterIfNone();
    EXPECT_EQ(opened.definition.page.getPrinter()->getName(), u"Labels");
    EXPECT_EQ(opened.definition.page.getStoredMargins(), margins);
    changed.definition.page.useDefaultPrinterIfNone();
    EXPECT_EQ(changed.definition.page.getPrinter()->getName(), u"Office");
}

TEST_F(ReportFile, isSavedWithThePrinterFromBeforeAJob)
{
    plat::DeviceMode landscape;
    landscape.orientation = plat::DeviceMode::landscape;
    TwipSize portrait = definition.page.getSize();
    definition.page.setPrinter(Printer::GetNoPrinter(landscape), RDReportPage::PrinterUse::forJob);
    // The job has to change the page size first. Otherwise the last check would pass without
    // showing anything.
    ASSERT_NE(definition.page.getSize(), portrait);
    ASSERT_EQ(document.saveAs(path), success);
    // The file holds the page from before the job, although the document was saved while the job's
    // printer was set.
    EXPECT_EQ(TestReport(path).definition.page.getSize(), portrait);
}
