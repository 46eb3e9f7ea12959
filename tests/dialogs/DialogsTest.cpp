/*
 * Plays the user in the export, printing, page setup, field mapping and message dialogs, and
 * checks what then reaches the report, the printer queue or the caller. A test typically fills
 * TestScreen::scripts with callbacks, one per expected dialog in the order they open, and only
 * then makes the call that opens them. A callback works the controls by their labels, and when a
 * button opens a further dialog, the next callback runs inside that click. Results are read back
 * through report properties, the pages of a written PDF or the returned answer.
 */
#include "dialogs/TestScreen.h"
#include "dialogs/designers/HighlightingComboBox.h"
#include "lumo/Engine.h"
#include "lumo/Host.h"
#include "messages/ktlib.h"
#include "platform/com/ModuleServices.h"
#include "platform/printing/Printer.h"
#include "platform/printing/TestQueues.h"
#include "reportdef/TestReport.h"

#include <thread>

namespace {

using testing::HasSubstr;

// A report of four pages that show 1, 2, 3 and 4.
class Dialogs : public HostTest {
protected:
    // The tall detail section puts one record on a page, so the digit of orders.id tells which
    // page was output.
    Dialogs()
    {
        addTable(u"orders");
        addField(u"{orders.id}");
        details().put(u"Height", 9000);
    }

    // Reduces the text of the PDF at output to its digits 1 to 9, in page order. Pages 2 and 3
    // give "23", and two uncollated copies of page 1 give "11". Anything else in the report that
    // printed such a digit would be counted too.
    std::string pagesShown() const
    {
        std::string digits = outputOf("pdftotext " + output + " -");
        std::erase_if(digits, [](char c) { return c < '1' || c > '9'; });
        return digits;
    }
    // This is a state to compare with the vxPrinting constants, not a percentage.
    std::int32_t progress() const { return report(u"PrintingStatus")(u"Progress").number(); }

    const std::string output = folder / "out.pdf";
    // The same path as UTF-16, for typing into dialogs. It is initialised from output and so has
    // to be declared after it.
    const std::u16string outputPath = KTString::fromUtf8(output).string();
    TestScreen screen;
};

// One export passes through three dialogs: format and destination, the options of the format, and
// the file name.
TEST_F(Dialogs, exportAsksForFormatDestinationAndOptions)
{
    // The path that the "..." button of the third dialog brings back.
    screen.chosenPath = outputPath;
    screen.scripts = {
        [](const User& user) {
            EXPECT_TRUE(std::ranges::is_sorted(user[u"Format:"].items));
            // Application is picked first so that the forced change of destination shows: the ODBC
            // table format moves the choice to Disk file and locks it, and picking PDF unlocks it
            // again.
            user.pick(u"Destination:", u"Application");
            user.pick(u"Format:", u"ODBC table");
            // itemsOf marks the selected entry with an asterisk.
            EXPECT_THAT(itemsOf(user[u"Destination:"]), HasSubstr("Disk file*"));
            EXPECT_FALSE(user[u"Destination:"].isEnabled);
            user.pick(u"Format:", u"Portable Document Format (PDF)");
            EXPECT_TRUE(user[u"Destination:"].isEnabled);
            EXPECT_TRUE(user.all(KTControl::Kind::textArea)[0]->text.starts_with(u"The pages"));
            user.click(u"OK");
        },
        [](const User& user) {
            EXPECT_FALSE(user[u"First page:"].isEnabled);
            user.click(u"Only a range of pages");
            // Text that is no number blocks OK. Typing again replaces the earlier text, so the
            // range ends up as 2 to 3.
            user.type(u"First page:", u"two");
            EXPECT_FALSE(user[u"OK"].isEnabled);
            user.type(u"First page:", u"2");
            user.type(u"Last page:", u"3");
            user.click(u"OK");
        },
        [](const User& user) {
            // No file name is filled in yet, so OK has to wait for the chosen path.
            EXPECT_FALSE(user[u"OK"].isEnabled);
            user.click(u"...");
            user.click(u"OK");
        },
    };
    report(u"Export");
    EXPECT_EQ(pagesShown(), "23");

    // The second export opens with the format of the first one still selected.
    screen.scripts = {[](const User& user) {
        EXPECT_THAT(itemsOf(user[u"Format:"]), HasSubstr("(PDF)*"));
        user.click(u"Cancel");
    }};
    report(u"Export");
    EXPECT_EQ(progress(), vxPrintingCancelled);
}

// OK depends on both a source and a description file, and changing the kind of source asks for a
// new source.
TEST_F(Dialogs, aCubeConnectionNeedsItsSourceAndDescription)
{
    int helpCount = 0;
    plat::CubeConnection connection {.dataSource = u"sales.db", .showHelp = [&] { ++helpCount; }};
    screen.scripts = {[](const User& user) {
        // Both controls have to be disabled, as either one being enabled makes the condition true.
        // The data source is already given, so only the description file is lacking.
        EXPECT_FALSE(user[u"OK"].isEnabled || user[u"User:"].isEnabled);
        user.type(u"Description file:", u"sales.cube");
        EXPECT_TRUE(user[u"OK"].isEnabled);
        user.pick(u"Data in:", u"ODBC source");
        EXPECT_FALSE(user[u"OK"].isEnabled);
        user.type(u"ODBC source:", u"Warehouse");
        user.type(u"Password:", u"secret");
        // Help runs the callback and leaves the dialog open for the OK that follows.
        user.click(u"Help");
        user.click(u"OK");
    }};
    EXPECT_TRUE(plat::userInterface().editCubeConnection(0, connection));
    EXPECT_EQ(connection.source, plat::CubeConnection::Source::odbc);
    // Joining the three values checks them in one comparison. Warehouse has replaced the initial
    // sales.db.
    EXPECT_EQ(connection.dataSource + connection.password + connection.descriptionFile, u"Warehousesecretsales.cube");
    EXPECT_EQ(helpCount, 1);
}

TEST_F(Dialogs, promptedOptionsReachTheHostUnlessTheUserCancels)
{
    const Late options = report(u"ExportOptions");
    // Cancel has to come first: once the OK round has stored "||", a later cancelled round would
    // find it there and fail.
    for (const std::u16string_view lastButton : {u"Cancel", u"OK"}) {
        screen.scripts = {
            [](const User& user) {
                user.pick(u"Format:", u"Character-separated values");
                user.pick(u"Destination:", u"Disk file");
                user.click(u"OK");
            },
            [](const User& user) {
                user.type(u"Separate values with:", u"||");
                user.type(u"Enclose texts in:", u"''");
                // Two quote characters are refused, while the separator may be longer than one
                // character.
                EXPECT_FALSE(user[u"OK"].isEnabled);
                user.type(u"Enclose texts in:", u"'");
                user.click(u"OK");
            },
            [&](const User& user) {
                user.type(u"File name:", outputPath);
                user.click(lastButton);
            },
        };
        const bool isOk = lastButton == u"OK";
        EXPECT_EQ(options.tryCall(u"PromptForExportOptions"), isOk ? plat::S_OK : resultOf(codes::userCancelled));
        // Compares two truths: the new separator must be present after OK and absent after Cancel.
        EXPECT_EQ(options(u"CharFieldDelimiter").string() == "||", isOk);
    }
    EXPECT_EQ(options(u"CharStringDelimiter").string(), "'");
    EXPECT_EQ(options(u"DiskFileName").string(), output);
}

TEST_F(Dialogs, aTypedFileNameGetsItsExtensionAndReplacesNothingUnasked)
{
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // export looks for it.
    std::ofstream(output) << "older";
    // No has to precede Yes, because the Yes round overwrites the "older" content that the No
    // round checks.
    for (const std::u16string_view answer : {u"No", u"Yes"}) {
        auto pressOk = [](const User& user) { user.click(u"OK"); };
        screen.scripts = {
            [&](const User& user) {
                user.pick(u"Format:", u"Portable Document Format (PDF)");
                user.pick(u"Destination:", u"Disk file");
                pressOk(user);
            },
            pressOk,
            [&](const User& user) {
                // Cuts ".pdf" off the path. The dialog has to add it again, or the existing file
                // would neither raise the question nor be replaced.
                user.type(u"File name:", outputPath.substr(0, outputPath.rfind(u'.')));
                pressOk(user);
                // The question about replacing is answered by the last script during the click
                // above. After No the dialog is still open without a result and must be cancelled,
                // while after Yes it is already done.
                if (!user.dialog.result)
                    user.click(u"Cancel");
            },
            [&](const User& user) { user.click(answer); },
        };
        report(u"Export");
        EXPECT_EQ(contentOf(output) == "older", answer == u"No");
    }
}

TEST_F(Dialogs, everyFormatIsDescribedAndWorksheetsHaveOptions)
{
    const Late options = report(u"ExportOptions");
    screen.scripts = {
        [](const User& user) {
            for (const std::u16string& format : user[u"Format:"].items) {
                user.pick(u"Format:", format);
                // The format name is added to the failure message, since the loop would not show
                // which one lacks a description.
                EXPECT_FALSE(user.all(KTControl::Kind::textArea)[0]->text.empty()) << KTString(format).toUtf8();
            }
            user.pick(u"Format:", u"Excel, data only");
            user.pick(u"Destination:", u"Disk file");
            user.click(u"OK");
        },
        [](const User& user) {
            EXPECT_FALSE(user[u"Last page:"].isEnabled);
            user.type(u"Column width in twips:", u"900");
            user.pick(u"Page headers and footers:", u"On each page");
            user.click(u"OK");
        },
        [&](const User& user) {
            user.type(u"File name:", outputPath);
            user.click(u"OK");
        },
    };
    options(u"PromptForExportOptions");
    EXPECT_EQ(options(u"ExcelConstantColumnWidth").number(), 900);
    EXPECT_EQ(options(u"ExcelExportPageAreaPair").number(), vxExportPageAreaPairForEachPage);
}

// Runs without prompts, so no scripts are queued; watchProgress sees the progress box instead.
TEST_F(Dialogs, progressBoxesShowTheWorkAndCancelIt)
{
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    options.put(u"DiskFileName", text(output));
    std::u16string counts;
    // Each call overwrites counts, so after the export it holds the last state shown: 4 pages in
    // total and 100 percent.
    screen.watchProgress = [&](const User& user) { counts = user[u"Total"].text + u" " + user[u"% Complete"].text; };
    report(u"Export", false);
    EXPECT_EQ(counts, u"4 100");

    screen.watchProgress = [](const User& user) {
        if (user.all(KTControl::Kind::text)[1]->text.ends_with(u"Page 2"))
            user.click(u"Cancel Printing");
        // Checked after the click as well: pressing the cancel button does not itself give the box
        // a result.
        EXPECT_FALSE(user.dialog.result);
    };
    report(u"PrintOutEx", false, 1, true, 1, -1, text(folder / "printed.pdf"));
    EXPECT_EQ(progress(), vxPrintingCancelled);
}

TEST(ProgressDialog, aShortJobNeedsNoScreen)
{
    // Throws if a screen is requested. With a delay of one hour, neither setting a text nor
    // destroying the box may do so.
    auto getScreen = []() -> KTScreen* { throw std::logic_error("too early"); };
    ProgressDialog(getScreen, 0, ProgressDialog::Kind::printing, {}, std::chrono::hours(1))
        .setText(ProgressDialog::Line::page, u"Page 1");
}

// The same work runs on a second thread and then on the test's own, and the kind of screen
// requested must differ.
TEST(ProgressDialog, aBackgroundJobLeavesTheDisplayAlone)
{
    std::vector<DialogUserInterface::Need> needs;
    auto getScreen = [&](DialogUserInterface::Need need) -> KTScreen* {
        needs.push_back(need);
        // Without a screen, showProgress must still return an object on which setBusy can be
        // called.
        return nullptr;
    };
    DialogUserInterface dialogs(getScreen, {});
    auto work = [&] { dialogs.showProgress(0, plat::ProgressWindow::Kind::exporting, {})->setBusy(true); };
    // Joining before the second run fixes the order of the entries and keeps the two threads from
    // changing needs at the same time.
    std::thread(work).join();
    work();
    EXPECT_THAT(
        needs, testing::ElementsAre(DialogUserInterface::Need::loadedScreen, DialogUserInterface::Need::screen));
}

TEST_F(Dialogs, printTakesPrinterPagesAndCopies)
{
    plat::TestQueues queues;
    screen.scripts = {[](const User& user) {
        EXPECT_FALSE(user[u"Current page"].isEnabled);
        user.pick(u"Name:", u"Labels");
        user.click(u"Pages:");
        // The edit box for page ranges is fetched by kind and typed into directly, as the button
        // "Pages:" has the label.
        KTControl& ranges = *user.all(KTControl::Kind::edit)[0];
        // In turn: nothing, page zero, a reversed range, an empty part, a range without a start, a
        // letter, and a number too large for 32 bits.
        for (const char16_t* wrong : {u"", u"0", u"3-2", u"1,,2", u"-2", u"1-x", u"99999999999"}) {
            user.dialog.type(ranges, wrong);
            EXPECT_FALSE(user[u"Print"].isEnabled);
        }
        // A range with an open end runs to the last page, so of four pages this selects 1, 3 and
        // 4.
        user.dialog.type(ranges, u"1, 3-");
        user.type(u"Number of copies:", u"2");
        // The click switches collating off. Two copies then come out as 113344, where collated
        // ones would be 134134.
        user.click(u"Collate");
        user.click(u"Print");
    }};
    report(u"PrintOut", true);
    // Stops the test here if nothing was sent, because the next lines read the first entry.
    ASSERT_EQ(queues.sent.size(), 1U);
    EXPECT_EQ(queues.sent[0].queue, u"Labels");
    // Stores the queued document where pagesShown looks for it.
    std::ofstream(output) << queues.sent[0].document;
    EXPECT_EQ(pagesShown(), "113344");

    screen.scripts = {[](const User& user) {
        user.pick(u"Name:", u"Office");
        // Apply keeps the chosen printer but sends nothing, so the queue count stays at 1.
        user.click(u"Apply");
    }};
    report(u"PrintOut", true);
    EXPECT_EQ(queues.sent.size(), 1U);
    EXPECT_EQ(report(u"PrinterName").string(), "Office");
}

TEST_F(Dialogs, pageSetupChangesPrinterAndPaperButNoMargins)
{
    plat::TestQueues queues;
    report(u"SelectPrinter", u"", u"Office", u"");
    screen.scripts = {
        [](const User& user) {
            EXPECT_FALSE(user[u"Left:"].isEnabled || user[u"Adjust Automatically"].isEnabled);
            user.pick(u"Size:", u"A5");
            user.click(u"Landscape");
            // Opens the printer dialog, which the second script answers before this one goes on to
            // its OK.
            user.click(u"Printer...");
            user.click(u"OK");
        },
        [](const User& user) {
            user.pick(u"Name:", u"Labels");
            user.click(u"OK");
        },
        [](const User& user) {
            // This choice is cancelled, so Labels from the first call must remain the printer.
            user.click(u"No Printer (optimize for screen display)");
            EXPECT_FALSE(user[u"Printer..."].isEnabled);
            user.click(u"Cancel");
        },
    };
    // The result is false when the user accepts and true when the user cancels. The first call
    // uses two scripts, the second call the last one.
    EXPECT_FALSE(report(u"PrinterSetupEx", 0).isTrue());
    EXPECT_TRUE(report(u"PrinterSetupEx", 0).isTrue());
    EXPECT_EQ(report(u"PrinterName").string(), "Labels");
    EXPECT_EQ(report(u"PaperSize").number(), vxPaperA5);
    EXPECT_EQ(report(u"PaperOrientation").number(), vxLandscape);
}

// Calls the page setup directly, where margins can be edited, unlike in the setup opened through
// the report.
TEST(PageSetup, marginsFollowThePaperUntilOneIsTyped)
{
    plat::TestQueues queues;
    TestScreen screen;
    plat::PageSetup setup {.printer = {u"Office"}, .left = 1441, .top = 720, .right = 1441, .bottom = 720};
    screen.scripts = {[](const User& user) {
        const KTControl::Sample& sample = user.all(KTControl::Kind::pageSample)[0]->sample;
        const std::int32_t printedWidth = sample.width - sample.left - sample.right;
        user.click(u"Adjust Automatically");
        user.pick(u"Size:", u"A3");
        // Automatic adjustment keeps the printed width, up to rounding, and gives the extra width
        // of A3 to the margins.
        EXPECT_NEAR(sample.width - sample.left - sample.right, printedWidth, 3);
        // Typing a margin ends the automatic adjustment, and 900 does not fit on the paper, so OK
        // is blocked too.
        user.type(u"Top:", u"900");
        EXPECT_FALSE(user[u"Adjust Automatically"].isChecked || user[u"OK"].isEnabled);
        user.type(u"Top:", u"2");
        user.click(u"OK");
    }};
    ASSERT_TRUE(screen.dialogs.choosePageSetup(0, setup));
    // The dialog may measure in centimetres or inches, so a typed 2 is either 1134 or 2880 twips.
    EXPECT_THAT(setup.top, testing::AnyOf(2 * 567, 2 * 1440));
    EXPECT_GT(setup.left, 3000);
    // The width of A3, 297 mm, in twips.
    EXPECT_EQ(setup.paperWidth, 16838);
}

TEST_F(Dialogs, mapFieldsPairsWhatTheNamesDont)
{
    addField(u"{orders.amount}");
    report.put(u"FieldMappingType", std::int32_t {vxPromptFieldMapping});
    // The report still refers to amount, which no longer exists, so verifying has to ask for a
    // replacement. The text column note serves to test the type filter.
    data.run("alter table orders rename amount to total; alter table orders add note varchar(9)");
    screen.scripts = {
        [](const User& user) { user.click(u"Cancel"); },
        [](const User& user) {
            const std::vector trees = user.all(KTControl::Kind::tree);
            // Lists the four trees: unmapped report fields, unmapped database fields, then the
            // mapped fields of both sides in matching order.
            auto shown = [&] {
                return itemsOf(*trees[0]) + "|" + itemsOf(*trees[1]) + "|" + itemsOf(*trees[2]) + "|"
                    + itemsOf(*trees[3]);
            };
            // The id fields are already paired by name. The column note is left out while only
            // matching types are offered.
            EXPECT_EQ(shown(), "amount*|customer total|id|id");
            EXPECT_FALSE(user[u"Map"].isEnabled || user[u"Unmap"].isEnabled);
            // Switches the type filter off, which makes note available for the numeric amount.
            user.click(u"Match type");
            user.pick(*trees[1], u"note");
            user.click(u"Map");
            EXPECT_EQ(shown(), "|customer total|id amount*|id note*");
            user.click(u"Unmap");
            user.pick(*trees[1], u"total");
            user.click(u"Map");
            // Picking one half of a pair also selects the other half, hence the asterisk on both
            // id entries.
            user.pick(*trees[3], u"id");
            EXPECT_EQ(shown(), "|customer note|id* amount|id* total");
            user.click(u"OK");
        },
    };
    // The first Verify is cancelled and leaves the field as it was; the second asks again and
    // applies the mapping to total.
    for (const char* field : {"{orders.amount}", "{orders.total}"}) {
        report(u"Database")(u"Verify");
        EXPECT_EQ(details()(u"ReportObjects")[2](u"Field")(u"Name").string(), field);
    }
}

// The close box gives the answer of the last button: ok when it is the only one, no for yesNo, and
// cancel for yesNoCancel.
TEST(MessageBox, closingCountsAsTheLastButton)
{
    using enum plat::Answer;
    const struct {
        plat::Buttons buttons;
        const char16_t* pressed; // null: the close box
        plat::Answer answer;
    } cases[] = {{plat::Buttons::ok, nullptr, ok}, {plat::Buttons::yesNo, u"Yes", yes},
        {plat::Buttons::yesNo, nullptr, no}, {plat::Buttons::yesNoCancel, u"No", no},
        {plat::Buttons::yesNoCancel, nullptr, cancel}};
    TestScreen screen;
    for (const auto& row : cases) {
        screen.scripts = {[&](const User& user) { row.pressed ? user.click(row.pressed) : user.dialog.onCancel(); }};
        EXPECT_EQ(screen.dialogs.showMessage(0, {u"Title", u"Sure?", row.buttons}), row.answer);
    }
}

TEST_F(Dialogs, aHostAnswersInTheirPlace)
{
    struct : plat::UserInterface {
        // Counts the call and returns false, since the incremented count is not zero. That
        // declines the export.
        bool chooseExport(plat::WindowNumber, plat::ExportChoice&) override { return !++questions; }
        int questions = 0;
    } host;
    plat::getModuleServices().setUserInterface(&host);
    report(u"Export");
    // The host is a local object, so its pointer is withdrawn before it goes out of scope.
    plat::getModuleServices().setUserInterface(nullptr);
    EXPECT_EQ(host.questions, 1);
}

TEST(HighlightingComboBox, findsTheEntryOfWhatIsTested)
{
    // A plain TEST has no HostTest fixture, so the engine is started here before the report is
    // built.
    startEngine();
    TestReport report;
    // Runs parallel to the entries of the box below. The null stands for "Value of this field",
    // which names no other field.
    RDFieldDefinition* const fields[] = {nullptr, &report.formula(u"Net", u"1"), &report.formula(u"Region", u"2")};
    const RDFieldHold<> hold(fields[2]);
    const KTControl box {.items = {u"Value of this field", u"Net", u"Region"}};
    HighlightingItem item(HighlightingItem::Tested::ownField, HighlightingOperator::equal, {}, {});
    item.field.set(fields[1]);
    item.gridValueName = u"Region";
    // The item also has the field Net set, but what is tested decides, so the first entry is
    // found.
    EXPECT_EQ(selectInComboBox(item, box, fields), (HighlightingEntry {0, nullptr}));
    item.tested = HighlightingItem::Tested::otherField;
    // The field list is empty here, so the entry has to be found through the item's own field and
    // its name.
    EXPECT_EQ(selectInComboBox(item, box, {}), (HighlightingEntry {1, fields[1]}));
    item.tested = HighlightingItem::Tested::gridValue;
    EXPECT_EQ(selectInComboBox(item, box, fields), (HighlightingEntry {2, fields[2]}));
    // Only a prefix of Region, which must not match; the result is then a default entry.
    item.gridValueName = u"Reg";
    EXPECT_EQ(selectInComboBox(item, box, fields), HighlightingEntry());
}

} // namespace
