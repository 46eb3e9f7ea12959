/*
 * Checks what a report file keeps and when it may be written. Most tests save the full report of
 * the fixture, often empty the database, and compare the words and pictures of a PDF export, so
 * that rows still printed must come from the file. Others cover storages of a container, forbidden
 * names, import as a subreport, titles, and many threads or programs that use one file.
 */
#include "lumo/FullReport.h"
#include "messages/ktlib.h"
#include "platform/com/Persistence.h"
#include "platform/storage/Storage.h"

#include <thread>

using namespace plat;
using File = FullReport;

// Groups run by country, and names within them backwards, hence Cruz before Ames. The amounts are
// the orders of each customer, and Cruz has none. A number after a group counts its customers. The
// pictures are one in the report header and one in each of three subreports, which makes 4.
static constexpr char allPages[] = "Customer DE BODE 40.00 1 US CRUZ AMES 10.00 20.00 80.00 2 4 pictures\n";

TEST_F(File, keepsTheDataOfSubreportsWhenSavedOverItself)
{
    EXPECT_EQ(print(report), allPages);
    reopen();
    // From here on the database has no rows, so whatever is printed was saved with the report.
    data.run("delete from orders; delete from customers");
    for (std::int32_t openMethod : {0, 1}) {
        report = application(u"OpenReport", text(path), openMethod);
        report(u"Save", text(path));
        // The second save finds a file that the first has just replaced, and the data must survive
        // that as well.
        report(u"Save", text(path));
        EXPECT_EQ(print(report), allPages);
    }
    reopen();
    EXPECT_EQ(print(report), allPages);
}

TEST_F(File, opensWithDataOfASummaryThatItNoLongerShows)
{
    print(report);
    // Deletes the count in the group footer, so 1 and 2 are missing from the expected words while
    // the saved rows still have to serve the rest.
    section(u"GF1")(u"DeleteObject", 1);
    reopen();
    EXPECT_EQ(print(report), "Customer DE BODE 40.00 US CRUZ AMES 10.00 20.00 80.00 4 pictures\n");
}

TEST_F(File, keepsItsDataBesideASubreportWithoutTables)
{
    // This subreport has no table and thus no rows of its own. It must not keep the main report
    // from using its saved ones.
    const Late inner = report(u"Sections")[u"RH"](u"AddSubreportObject", u"empty", 0, 0)(u"OpenSubreport");
    inner(u"Sections")[u"RH"](u"AddTextObject", u"Note", 0, 0);
    const auto pages = print(report);
    reopen();
    data.run("delete from orders; delete from customers");
    EXPECT_EQ(print(report), pages);
}

TEST_F(File, keepsTheDataOfSubreportsInAReportWithoutTables)
{
    // The new main report has no table, so the only rows to save are those of the subreport.
    report = application(u"NewReport");
    const Late inner = section(u"RH")(u"AddSubreportObject", u"Orders", 0, 0)(u"OpenSubreport");
    inner(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    inner(u"Sections")[u"D"](u"AddFieldObject", u"{orders.amount}", 0, 0);
    const std::string pages = print(report);
    // Makes sure that there was data to keep. Two empty exports would also be equal.
    EXPECT_THAT(pages, testing::HasSubstr("80.00"));
    reopen();
    data.run("delete from orders; delete from customers");
    EXPECT_EQ(print(report), pages);
}

TEST_F(File, movesWithItsDataToAnotherStorageOfItsContainer)
{
    Ref<IStorage> first, second;
    ASSERT_EQ(createStorage({}, access::create | access::readWrite, first), S_OK);
    ASSERT_EQ(createStorage({}, access::create | access::readWrite, second), S_OK);
    print(report);
    ASSERT_EQ(report.as<IPersistStorage>()->save(first.get(), false), S_OK);
    // The first storage now holds the only copy of the rows.
    data.run("delete from orders; delete from customers");

    const Late embedded {createObject<IDispatch>(classes::Report)};
    const Ref<IPersistStorage> persistence = embedded.as<IPersistStorage>();
    ASSERT_EQ(persistence->load(first.get()), S_OK);
    // Changes the report, so that the save into its own storage has something to write.
    embedded.put(u"ReportAuthor", u"Container");
    EXPECT_EQ(persistence->save(first.get(), true), S_OK);
    // A null storage means that the object goes on with the one it has.
    EXPECT_EQ(persistence->saveCompleted(nullptr), S_OK);
    EXPECT_EQ(persistence->save(second.get(), false), S_OK);
    // The object must let go of its storage here and may use none until saveCompleted hands it the
    // next. The test then drops the first storage, so the pages printed below can draw on the
    // second alone.
    EXPECT_EQ(persistence->handsOffStorage(), S_OK);
    first = nullptr;
    EXPECT_EQ(persistence->saveCompleted(second.get()), S_OK);
    EXPECT_EQ(print(embedded), allPages);
    // A subreport is part of its report and refuses to be saved as a document by itself.
    EXPECT_TRUE(failed(embedded(u"OpenSubreport", u"Orders").as<IPersistStorage>()->save(second.get(), false)));
}

TEST_F(File, isNotWrittenUnderANameThatCannotBeOpened)
{
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", std::int32_t {vxEFTVortaneReport});
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    // Windows reserves these names for devices, with or without an extension. Both ways of writing
    // a file must refuse them and leave nothing behind.
    for (const char* name : {"com3.rpt", "nul"}) {
        options.put(u"DiskFileName", text(folder / name));
        EXPECT_EQ(report.tryCall(u"Export", false), resultOf(codes::badPath)) << name;
        EXPECT_EQ(report.tryCall(u"SaveAs", text(folder / name), +vxDefaultFileFormat), resultOf(codes::badPath));
        EXPECT_FALSE(std::filesystem::exists(folder / name));
    }
}

TEST_F(File, isImportedAsASubreport)
{
    details()(u"DeleteObject", 2); // its subreport
    report(u"Save", text(path));
    report = application(u"NewReport");
    const Late imported = details()(u"ImportSubreport", text(path), 0, 0)(u"OpenSubreport");
    // The import must have taken in everything, since the file is gone before the report is
    // printed.
    std::filesystem::remove(path);
    // Raises the least id to 2, which leaves Bode and Cruz, one in each country. The one picture
    // is that of the imported report header.
    imported(u"ParameterFields")[1](u"AddCurrentValue", 2.0);
    EXPECT_EQ(print(report), "Customer DE BODE 1 US CRUZ 1 1 pictures\n");
}

TEST_F(File, namesWhatItImportsByTitleOrFile)
{
    // A report that has a subreport itself is not what is imported here, so it goes before the
    // file is saved.
    details()(u"DeleteObject", 2); // its subreport
    std::string names;
    for (const char16_t* title : {u"", u"Customers"}) {
        report.put(u"ReportTitle", title);
        report(u"SaveAs", text(path), +vxDefaultFileFormat);
        const Late main = application(u"NewReport");
        for (int i = 0; i < 3; ++i)
            names += main(u"Sections")[u"D"](u"ImportSubreport", text(path), 0, 0)(u"SubreportName").string() + ", ";
    }
    const std::string file = std::filesystem::path(path).filename();
    // The title is used if there is one and it is still free, otherwise the file name, and then
    // the file name with a number. Three imports titled Customers thus become Customers,
    // report.rpt and report.rpt - 01.
    EXPECT_EQ(names, file + ", " + file + " - 01, " + file + " - 02, Customers, " + file + ", " + file + " - 01, ");
}

TEST_F(File, printsTheTitleThatTheHostGaveIt)
{
    section(u"RF")(u"AddFieldObject", u"ReportTitle", 0, 0);
    // The second round starts from a report that was opened with the first title, so a saved title
    // must give way to a new one.
    for (const char* title : {"Customers", "Changed"}) {
        report.put(u"ReportTitle", text(title));
        EXPECT_THAT(print(report), testing::HasSubstr(title));
        reopen();
        EXPECT_THAT(print(report), testing::HasSubstr(title));
    }
}

TEST_F(File, keepsItsHeadingsBelowTheTitleOfAStyle)
{
    const Late heading = section(u"PH")(u"ReportObjects")[1];
    report.put(u"ReportTitle", u"Title");
    report.put(u"ReportFormatStyle", std::int32_t {vxRFStandardStyle});
    const Late objects = section(u"PH")(u"ReportObjects");
    ASSERT_EQ(objects(u"Count").number(), 3);
    for (std::int32_t added : {2, 3}) {
        // The heading was fetched before the style was applied, but its position is read only now,
        // so a move made by the style counts.
        EXPECT_LE(objects[added](u"Top").number() + objects[added](u"Height").number(), heading(u"Top").number());
    }
}

TEST_F(File, isExportedOnManyThreadsAtOnce)
{
    print(report);
    report(u"Save", text(path));
    // Releases the objects of the fixture, so that each thread works with an application and a
    // report of its own.
    report = application = {};
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 20; ++thread) {
        // The number is captured by value because the loop goes on changing it while the threads
        // run.
        threads.emplace_back([&, thread] {
            const Late own = Late(createObject<IDispatch>(classes::Application))(u"OpenReport", text(path));
            const std::string name = std::to_string(thread);
            EXPECT_EQ(print(own, name + ".pdf"), allPages);
            own(u"Save", text(folder / name));
        });
    }
}

TEST_F(File, isSavedByManyThreadsWhichLearnOfEachOther)
{
    addOrders();
    report(u"SaveAs", text(path), +vxDefaultFileFormat);
    std::mutex lock;
    std::set<std::string> errors {""};
    {
        // The threads are joined at the end of this block, so the set of errors and the file are
        // looked at only when all saves are over.
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 8; ++thread) {
            threads.emplace_back([&] {
                const Late own {createObject<plat::IDispatch>(classes::Application)};
                for (int round = 0; round < 10; ++round) {
                    const Late opened = own(u"OpenReport", text(path));
                    const std::string error =
                        opened.invoke(u"SaveAs", CallKind::method, {text(path), +vxDefaultFileFormat}).error;
                    const std::scoped_lock locked(lock);
                    errors.insert(error);
                }
            });
        }
    }
    // Which saves collide depends on timing, so the test demands no collision. It allows just
    // success, which has an empty text, and the message about a changed file.
    EXPECT_THAT(errors, testing::IsSubsetOf({std::string(), "The file has changed since it was opened.\n" + path}));
    // The file must still be whole after 80 competing saves: the field, the subreport and the
    // amount that addOrders added.
    EXPECT_EQ(application(u"OpenReport", text(path))(u"Sections")[u"D"](u"ReportObjects")(u"Count").number(), 3);
}

TEST_F(File, isNotOverwrittenWhenAnotherProgramHasChangedIt)
{
    addOrders();
    report(u"SaveAs", text(path), +vxDefaultFileFormat);
    // Both reports are opened from the same state of the file. The save by one makes the other
    // outdated.
    const Late slow = application(u"OpenReport", text(path));
    const Late quick = application(u"OpenReport", text(path));
    auto save = [](const Late& which, const std::string& file) {
        return which.tryCall(u"SaveAs", text(file), +vxDefaultFileFormat);
    };
    quick.put(u"ReportTitle", u"Quick");
    EXPECT_EQ(save(quick, path), S_OK);
    EXPECT_EQ(save(quick, path), S_OK); // its own save is no change by others
    EXPECT_EQ(save(slow, path), resultOf(codes::fileHasChanged));
    EXPECT_EQ(application(u"OpenReport", text(path))(u"ReportTitle").string(), "Quick");
    // Under another name there is nothing of others to lose, so the outdated report can still be
    // saved.
    EXPECT_EQ(save(slow, folder / "other.rpt"), S_OK);
    std::filesystem::remove(path);
    // Nothing is left at the path that could be overwritten. The report also knows this new file
    // as its own from now on.
    EXPECT_EQ(save(slow, path), S_OK);

    // The other program may write into the file itself, and put back its time.
    const auto time = std::filesystem::last_write_time(path);
    // Opening for both reading and writing does not truncate. One byte is written over the first,
    // and the size stays the same.
    std::fstream(path, std::ios::in | std::ios::out).put('\xD0');
    std::filesystem::last_write_time(path, time);
    EXPECT_EQ(save(slow, path), resultOf(codes::fileHasChanged));
}

TEST_F(File, isAnotherThanThatOfANameInOtherLetterCase)
{
    report.put(u"ReportTitle", u"Small");
    report(u"SaveAs", text(folder / "a.rpt"), +vxDefaultFileFormat);
    report.put(u"ReportTitle", u"Large");
    report(u"SaveAs", text(folder / "A.rpt"), +vxDefaultFileFormat);
    // Needs a file system that tells a.rpt from A.rpt. The second save must not have replaced the
    // first file.
    EXPECT_EQ(application(u"OpenReport", text(folder / "a.rpt"))(u"ReportTitle").string(), "Small");
    EXPECT_EQ(application(u"OpenReport", text(folder / "A.rpt"))(u"ReportTitle").string(), "Large");
}
