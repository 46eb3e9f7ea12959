/*
 * Prints through Pages and looks at what reaches the print service or the file. Most tests first
 * create a TestQueues, which stands in for the service while it lives; the last two leave it out
 * and point CUPS at a port that refuses or never answers. A document goes through startDocument,
 * pages and endDocument, and nothing is delivered before it is finished.
 */
#include "TestQueues.h"

#include "platform/drawing/PaperSize.h"
#include "platform/drawing/Surface.h"
#include "platform/files/File.h"
#include "platform/printing/Printer.h"

#include <filesystem>
#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace plat {
namespace {

// The document must have been started. Each page is ended before the next one starts, and the
// surface is asked for again on each.
void printTwoPages(Pages& pages)
{
    for (int page = 0; page < 2; ++page) {
        EXPECT_TRUE(pages.startPage());
        pages.getSurface().drawRectangle({0, 0, 600, 600});
        EXPECT_TRUE(pages.endPage());
    }
}

TEST(Printer, sendsTheDocumentAsOneJobWithItsOptions)
{
    TestQueues queues;
    // A reference, so it shows the jobs that arrive later.
    const std::vector<TestQueues::Sent>& sent = queues.sent;
    DeviceMode mode {.orientation = DeviceMode::landscape, .paperSize = a4Paper, .source = 2, .colour = 1, .duplex = 3};
    std::unique_ptr<Pages> pages = createPages(u"Office", mode);
    const SurfaceInfo& info = pages->getSurface().getInfo();
    // At 720 dots per inch a dot is two of the sheet's units: 16838 by 11906 becomes 8419 by 5953.
    // The margins of 600 at the bottom and 240 at the left become 300 and 120, since the sheet
    // lies on its side.
    EXPECT_EQ(info.horizontalDpi, 720);
    EXPECT_EQ(info.physicalSize, (Size {8419, 5953}));
    EXPECT_EQ(info.printableOffset, (Point {300, 120})); // the sheet's bottom and left margin

    EXPECT_TRUE(pages->setCopies(3, true));
    EXPECT_TRUE(pages->startDocument(u"Mobelux - Sales"));
    // Once the document has started, the copies are fixed; the job below still asks for 3.
    EXPECT_FALSE(pages->setCopies(1, false));
    printTwoPages(*pages);
    EXPECT_TRUE(sent.empty());
    EXPECT_TRUE(pages->endDocument(Ending::finish));

    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(sent[0].queue, u"Office");
    EXPECT_EQ(sent[0].job.title, u"Mobelux - Sales");
    // The sheet stays upright although the page is landscape.
    EXPECT_EQ(sent[0].job.sheet, (Size {11906, 16838}));
    EXPECT_EQ(sent[0].job.source, "tray-2");
    // The first two options come from setCopies, the sides from duplex 3 and the monochrome mode
    // from colour 1. Their order doesn't matter.
    EXPECT_THAT(sent[0].job.options,
        testing::UnorderedElementsAre(PrintOption {"copies", "3"},
            PrintOption {"multiple-document-handling", "separate-documents-collated-copies"},
            PrintOption {"sides", "two-sided-short-edge"}, PrintOption {"print-color-mode", "monochrome"}));
    EXPECT_TRUE(sent[0].document.starts_with("%PDF-"));
    // The page tree of the PDF counts both pages.
    EXPECT_NE(sent[0].document.find("/Count 2"), std::string::npos);
}

TEST(Printer, findsPaperSourcesByTheNamesOfTheirDrivers)
{
    constexpr std::int16_t upper = 1, lower = 2, manual = 4, automatic = 7, cassette = 14;
    // Numbers in names are compared whole, so "cassette-12" is not taken for the first tray, nor
    // is "roll-1". An empty result means that the job names no source, as for the automatic one.
    const struct {
        std::vector<std::string> offered;
        std::int16_t source;
        const char* found;
    } cases[] = {
        {{"auto", "1-tray", "2-tray", "bypass-tray"}, lower, "2-tray"},
        {{"auto", "1-tray", "2-tray", "bypass-tray"}, manual, "bypass-tray"},
        {{"Cassette1", "Cassette2", "multi-tray"}, upper, "Cassette1"},
        {{"cassette-1", "cassette-12"}, cassette, "cassette-1"},
        {{"cassette-12"}, upper, ""},
        {{"roll-1", "main"}, upper, "main"},
        {{"tray-1"}, automatic, ""},
    };
    for (const auto& [offered, source, found] : cases) {
        // A fresh service for each case, so that the job is at index 0. The sources are set before
        // the pages are created, in time for whichever call asks for them.
        TestQueues queues;
        queues.sources = offered;
        std::unique_ptr<Pages> pages = createPages(u"Office", {.source = source});
        EXPECT_TRUE(pages->startDocument(u"Report"));
        printTwoPages(*pages);
        EXPECT_TRUE(pages->endDocument(Ending::finish));
        EXPECT_EQ(queues.sent.at(0).job.source, found) << offered[0] << " " << source;
    }
}

TEST(Printer, leavesNothingOfAnAbortedDocument)
{
    TestQueues queues;
    std::filesystem::path folder = std::filesystem::temp_directory_path() / "mobelux-printer-test";
    std::filesystem::create_directory(folder);
    // The empty name prints to the queue, the other one to a file.
    for (std::u16string file : {std::u16string(), (folder / "out.pdf").u16string()}) {
        std::unique_ptr<Pages> pages = createPages(u"Office", {});
        ASSERT_TRUE(pages->startDocument(u"Report", file));
        printTwoPages(*pages);
        EXPECT_TRUE(pages->endDocument(Ending::abort));
        EXPECT_FALSE(pages->startPage());

        // The new pages are created before the assignment destroys the aborted ones. They are
        // themselves destroyed at the end of this round, with a page still open, which must count
        // as an abort.
        pages = createPages(u"Office", {}); // forgotten in the middle of a page
        ASSERT_TRUE(pages->startDocument(u"Report", file));
        EXPECT_TRUE(pages->startPage());
    }
    EXPECT_TRUE(queues.sent.empty());
    // Not even a partly written file may stay behind under another name.
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    std::filesystem::remove_all(folder);
}

TEST(Printer, findsPrintersByTheirDeviceName)
{
    TestQueues queues;
    EXPECT_EQ(getPrinters().size(), 2U);
    EXPECT_EQ(getDefaultPrinter()->device, u"Office");
    // Upper and lower case make no difference, and the names come back as the service spells them.
    std::optional<PrinterNames> office = findPrinter(u"OFFICE");
    ASSERT_TRUE(office);
    EXPECT_EQ(*office, (PrinterNames {u"cups", u"Office", u"ipp://localhost/printers/Office", true}));
    EXPECT_FALSE(findPrinter(u"Gone"));
    EXPECT_EQ(getMostCopies(u"Office"), 99);
    // An unknown printer still gets an answer of one copy, and still gets its Pages; the failure
    // appears when the document starts.
    EXPECT_EQ(getMostCopies(u"Gone"), 1);
    EXPECT_FALSE(createPages(u"Gone", {})->startDocument(u"Report"));
}

TEST(Printer, hasSettingsOfItsOwn)
{
    TestQueues queues;
    // The default sheets come from the service. That of Office is recognized as A4; 5760 by 2880
    // matches no known sheet, so it is kept as a length and width and must come back exactly.
    EXPECT_EQ(getDefaultMode(u"Office").paperSize, a4Paper);
    EXPECT_EQ(getDefaultMode(u"Labels").paperSize, userPaper);
    EXPECT_EQ(getDefaultMode(u"Labels").getPageSize(), (Size {5760, 2880}));
}

TEST(Printer, printsToAFileWithoutAnyService)
{
    setenv("CUPS_SERVER", "127.0.0.1:9", 1); // nothing answers there
    EXPECT_TRUE(getPrinters().empty());
    EXPECT_FALSE(getDefaultPrinter());
    EXPECT_FALSE(getPrinterMargins(u"Office", {}));

    std::filesystem::path path = std::filesystem::temp_directory_path() / "mobelux-printer-test.pdf";
    std::unique_ptr<Pages> pages = createPages(u"", {});
    ASSERT_TRUE(pages->startDocument(u"Report", path.u16string()));
    printTwoPages(*pages);
    // The file appears under its name only when the document is finished.
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(pages->endDocument(Ending::finish));
    std::string content;
    EXPECT_FALSE(readFile(path.u16string(), content).failed());
    EXPECT_TRUE(content.starts_with("%PDF-"));
    std::filesystem::remove(path);

    pages = createPages(u"", {});
    // A file that can't be created throws, while an unknown queue only makes startDocument return
    // false.
    EXPECT_THROW(pages->startDocument(u"Report", u"/no/such/folder/out.pdf"), FileException);
}

TEST(Printer, aSilentServiceIsGivenUpAfterACancel)
{
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address {};
    socklen_t size = sizeof address;
    // Listening without a bind lets the system choose a free port, which getsockname then tells.
    // Nobody accepts, so a client gets its connection but never a reply.
    ASSERT_EQ(listen(listener, 9), 0);
    ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
    setenv("CUPS_SERVER", ("127.0.0.1:" + std::to_string(ntohs(address.sin_port))).c_str(), 1);
    std::thread([] { // CUPS remembers the server for each thread.
        // The limit has to live through both questions, hence the named object.
        const ServerWaitLimit limit(Milliseconds {20});
        EXPECT_TRUE(getPrinters().empty());
        EXPECT_FALSE(getPrinterMargins(u"Office", {}));
    })
        .join();
    close(listener);
}

} // namespace
} // namespace plat
