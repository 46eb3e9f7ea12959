/*
 * Runs tests under settings of their own and checks what these do to a report on a shop file. The
 * helper writes the settings to a scratch folder, points two environment variables at it and calls
 * the test body in a child process, whose exit code brings the verdict back. The bodies look at
 * the debug files of a query, a selection on a shifted date and the attributes that a moved table
 * keeps.
 */
#include "data/DataReport.h"
#include "platform/files/ScratchFolder.h"

#include <fstream>

using testing::HasSubstr;

// Some settings are read only once, so each test runs in a process of its own. That has a new temporary folder.
static void runWithSettings(const char* settings, void (*test)(const ScratchFolder&))
{
    const auto run = [&] {
        const ScratchFolder folder;
        std::ofstream(plat::toUtf8(folder / u"user.ini")) << settings;
        setenv("MOBELUX_SETTINGS", plat::toUtf8(folder.path).c_str(), 1);
        setenv("TMPDIR", plat::toUtf8(folder.path).c_str(), 1);
        test(folder);
        // A failed expectation in the child is unknown to the parent. So its parts go to stderr
        // and Failed() becomes the exit code: true gives 1, which ExitedWithCode(0) rejects.
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i)
            std::cerr << result.GetTestPartResult(i);
        return result.Failed();
    };
    // This style starts the program anew for the child, where a plain fork would inherit settings
    // that the parent has already read.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(std::_Exit(run()), testing::ExitedWithCode(0), "");
}

TEST(DatabaseSettings, debugFilesArePrivateAndHoldNoPassword)
{
    runWithSettings("[QueryEngine]\nWriteRowsetToXml=1\nWriteSessionToXml=2\nWriteQueryInfoToXml=1\n",
        [](const ScratchFolder& folder) {
            ShopFile file;
            DataReport report;
            report.addShop(file.getConnectionText() + u";UserId=joe;Password=sesame");
            report.show({u"customers.name"});
            EXPECT_EQ(report.rows(), "Ada|Bob|Cy");
            EXPECT_EQ(report.ownDocument.saveAs(folder / u"shop.rpt"), success);
            for (auto [name, part] :
                {std::pair(u"qerowset.xml", "Bob"), {u"qesession.xml", "joe"}, {u"qequeryinfo.xml", "SELECT"}}) {
                const std::filesystem::path path = folder / name;
                const std::string content(std::istreambuf_iterator<char>(std::ifstream(path).rdbuf()), {});
                // The text that must be present shows that the file was written at all; without it
                // an empty file would also pass as free of the password.
                EXPECT_THAT(content, AllOf(HasSubstr(part), Not(HasSubstr("sesame"))));
                using std::filesystem::perms;
                EXPECT_EQ(std::filesystem::status(path).permissions(), perms::owner_read | perms::owner_write);
            }
        });
}

TEST(DatabaseSettings, aShiftedDateFindsItsOwnRecord)
{
    runWithSettings("[Database]\nNumberOfYearToShift=1\n", [](const ScratchFolder&) {
        ShopFile file;
        DataReport report;
        report.add(file.getConnectionText(), {.location = u"orders"});
        report.show({u"orders.day"});
        // The selected date is the one that the row shows, so the row comes back only if filter
        // and output agree about the shift.
        EXPECT_EQ(report.rows([&](DBDatabaseQuery& query) {
            const KTDate day = QEReadMoment("2023-01-31", QEType::date)->date;
            return query.setSelectionFilter(
                plat::makeObject<QESelection>(TRY(report.database.getEngineField(*report.getShownFields()[0])),
                    QEComparison::equal, valueToVariant(&day, RDValueType::date)));
        }),
            "2023-01-31");
    });
}

static void moveTableAndExpectItsUser(const KTString& driver)
{
    ShopFile file, other;
    DataReport report;
    DBDatabaseTable& table = report.add(file.getConnectionText() + u";UserId=joe", {.location = u"orders"});
    // The new text names no user, so joe can only come from the old connection, while the data
    // file stands in both and the new one must win.
    const KTString connection = other.getConnectionText() + u";PreQEServerName=new";
    EXPECT_EQ(report.database.setTableLocationWithConnectionString(u"orders", {}, connection, driver), success);
    EXPECT_EQ(table.getConnectionInfo().getAttributeValue(db::userId), u"joe");
    EXPECT_EQ(table.getConnectionInfo().getAttributeValue(db::dataFile).toUtf8(), other.getPath());
}

TEST(DatabaseSettings, aMovedTableKeepsTheAttributesThatItsNewConnectionLacks)
{
    runWithSettings("[DatabaseOptions]\nMergeConnectionProperties=yes\n",
        [](const ScratchFolder&) { moveTableAndExpectItsUser({}); });
    // No setting this time: naming the driver in the call must lead to the same result.
    runWithSettings("", [](const ScratchFolder&) { moveTableAndExpectItsUser(u"vxdb_ado.dll"); });
}
