/*
 * Looks up printers by driver, name, address and settings, against test queues that can answer,
 * block or keep silent. Equal requests share one Printer, and a printer that cannot be found still
 * yields an object that keeps its name and settings for layout and storing. Failures caused by a
 * silent service must not stick once it answers again. The store and load helpers pass a printer
 * through an archive in memory.
 */
#include "ktlib/pictures/Printer.h"
#include "ktlib/files/KTMemFile.h"
#include "platform/printing/TestQueues.h"
#include "platform/threads/Event.h"

#include <thread>

namespace {

class KTPrinterTest : public testing::Test {
protected:
    // Made anew for each test, so a hook or silence set in one does not reach the next.
    plat::TestQueues queues;
};

TEST_F(KTPrinterTest, isSharedByEqualSettings)
{
    plat::DeviceMode a4 {.paperSize = 9};
    std::shared_ptr<Printer> printer = Printer::GetPrinter(u"cups", u"Office", u"ipp://localhost/printers/Office", a4);
    EXPECT_TRUE(printer->isValid());
    EXPECT_EQ(printer, Printer::GetPrinter(u"cups", u"Office", u"ipp://localhost/printers/Office", a4));
    EXPECT_EQ(printer, Printer::GetDefaultPrinter(a4));
    // Settings belong to what is compared: another paper size gives another printer.
    EXPECT_NE(printer, Printer::GetDefaultPrinter(plat::DeviceMode {.paperSize = 1}));
    EXPECT_EQ(Printer::GetDefaultPrinter(), Printer::GetDefaultPrinter());
    EXPECT_EQ(printer->getPageSize(), (TwipSize {11906, 16838}));
    PageMargins margins;
    EXPECT_TRUE(printer->getMargins(margins));
    EXPECT_EQ(margins, (PageMargins {.left = 240, .right = 480, .top = 360, .bottom = 600}));
    EXPECT_EQ(printer->getMaxCopies(), 99);

    const std::shared_ptr<Printer> labels = Printer::GetPrinter(u"cups", u"Labels", u"", a4);
    EXPECT_FALSE(labels->getMargins(margins)); // It has no such paper.
    EXPECT_EQ(labels, Printer::GetPrinter(u"cups", u"Labels", u"", a4));
}

TEST_F(KTPrinterTest, hasAPlaceholderForLayoutWithoutAPrinter)
{
    std::shared_ptr<Printer> none = Printer::GetNoPrinter(plat::DeviceMode {.orientation = 2, .paperSize = 1});
    EXPECT_TRUE(none->isValid());
    EXPECT_TRUE(none->isNoPrinter());
    EXPECT_FALSE(Printer::GetPrinter(u"", u"", u"", {})->isValid());
    // Orientation 2 lays the paper on its side, so the longer edge of 15840 becomes the width.
    EXPECT_EQ(none->getPageSize(), (TwipSize {15840, 12240}));
    PageMargins margins;
    EXPECT_TRUE(none->getMargins(margins));
    EXPECT_EQ(margins, (PageMargins {0, 0, 0, 0}));
}

TEST_F(KTPrinterTest, othersNeedNotWaitForASilentService)
{
    plat::Event isAsked, isOtherReady;
    // Runs inside the question of the other thread and holds it there until this thread has got
    // its own printer. If GetPrinter kept others out while it asks, GetNoPrinter would block and
    // this wait would run out after five seconds.
    queues.onQuestion = [&] {
        isAsked.set();
        EXPECT_TRUE(isOtherReady.wait(std::chrono::seconds(5)));
    };
    const std::jthread asking([] { Printer::GetPrinter(u"cups", u"Office", u"", plat::DeviceMode()); });
    // Makes sure that the question is under way, or the test could pass without any overlap.
    isAsked.wait();
    Printer::GetNoPrinter(plat::DeviceMode());
    isOtherReady.set();
}

TEST_F(KTPrinterTest, isFoundOnceASilentServiceAnswers)
{
    auto get = [] { return Printer::GetPrinter(u"cups", u"Office", u"", plat::DeviceMode()); };
    queues.isSilent = true;
    const std::shared_ptr<Printer> held = get();
    EXPECT_FALSE(held->isValid());
    // While the service stays silent, a repeated request returns the same invalid object.
    EXPECT_EQ(get(), held);
    queues.isSilent = false;
    const std::shared_ptr<Printer> found = get();
    EXPECT_TRUE(found->isValid());

    PageMargins margins;
    queues.isSilent = true;
    // The printer is known by now, but its margins are still to be asked for. This failure must
    // not be remembered.
    EXPECT_FALSE(found->getMargins(margins));
    queues.isSilent = false;
    EXPECT_TRUE(get()->getMargins(margins));
}

std::vector<std::byte> store(const Printer& printer)
{
    KTMemFile file;
    KTRecordArchive archive(file);
    EXPECT_EQ(printer.store(archive), success);
    EXPECT_EQ(archive.flush(), success);
    return file.detach();
}

std::shared_ptr<Printer> load(const std::vector<std::byte>& bytes)
{
    KTMemFile file(bytes);
    KTRecordArchive archive(file);
    KTResult<std::shared_ptr<Printer>> loaded = Printer::load(archive);
    // Null stands for a failed load, so callers check before they use it.
    return loaded.succeeded() ? loaded.take() : nullptr;
}

TEST_F(KTPrinterTest, keepsThePrinterOfAnotherPlace)
{
    plat::DeviceMode mode {.orientation = 2, .paperSize = 9, .driverData = std::vector<std::byte>(100, std::byte {7})};
    mode.deviceName = {u'G', u'o', u'n', u'e'};
    std::shared_ptr<Printer> gone = Printer::GetPrinter(u"winspool", u"Gone", u"LPT1:", mode);
    EXPECT_FALSE(gone->isValid());
    // The page size follows from the settings alone, whereas margins need the printer itself.
    EXPECT_EQ(gone->getPageSize(), (TwipSize {16838, 11906}));
    PageMargins margins;
    EXPECT_FALSE(gone->getMargins(margins));

    std::vector<std::byte> stored = store(*gone);
    // Gives up the reference, so that the test itself does not keep the old object alive while the
    // bytes are loaded.
    gone = nullptr;
    std::shared_ptr<Printer> loaded = load(stored);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->getName(), u"Gone");
    EXPECT_EQ(loaded->getSettings(), mode);
    EXPECT_EQ(store(*loaded), stored);

    std::shared_ptr<Printer> none = Printer::GetNoPrinter(mode);
    // The placeholder is shared as well: loading it while it is held gives the same object.
    EXPECT_EQ(load(store(*none)), none);
}

} // namespace
