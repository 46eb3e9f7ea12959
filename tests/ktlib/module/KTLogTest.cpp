/*
 * Checks a log that writes one formatted line for each entry and a diagnostic logger that groups
 * indented lines by piece of work, both used from four threads at once. The fixture points
 * settings and logs to a scratch folder, and options take effect when they are loaded, so each
 * test changes a setting first and then loads again. Afterwards the files are read back and
 * compared line by line.
 */
#include "ktlib/module/KTLog.h"
#include "ktlib/module/DiagnosticLogger.h"

#include "platform/files/File.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/threads/WorkerThread.h"

#include <filesystem>
#include <sstream>

#include <stdlib.h>

namespace {

class CallLog : public KTLog {
public:
    CallLog()
        : KTLog("test", "calls")
    {
    }

protected:
    const char* getHeader() const override { return "Thread\tFunction\tError\n"; }
    // The fields follow the order of an entry: thread, function, error. The header must name the
    // same columns.
    const char* getLineFormat() const override { return "0x%lx\t%s\t%lu\n"; }
    const char* getVerboseLineFormat() const override { return "Thread: 0x%lx\t Fn: %s\t ErrCode: %lu\n"; }
};

// Logs and settings in a folder of their own.
class KTLogTest : public testing::Test {
protected:
    KTLogTest()
    {
        // Must be set before the next call, which reads it, and before the first setting is
        // written.
        setenv("MOBELUX_SETTINGS", folder.c_str(), 1);
        plat::setSettingsLocation(u"mobelux", u"settings"); // looks at the variable again
        set(u"Folder", plat::fromUtf8(folder));
    }
    // Takes the variable away and has the location read again, so that later tests in this process
    // do not use the removed folder.
    ~KTLogTest() override
    {
        unsetenv("MOBELUX_SETTINGS");
        plat::setSettingsLocation(u"mobelux", u"settings");
    }

    void set(std::u16string_view name, std::u16string_view text)
    {
        EXPECT_FALSE(plat::writeSetting(plat::SettingsRoot::user, u"Logging", name, text).failed());
    }
    // The name is made of the program, the log and the process number. A file that is not there
    // gives no lines, which the callers see as a wrong count.
    std::vector<std::string> linesOf(const std::string& log)
    {
        std::string content;
        (void)plat::readFile(plat::fromUtf8(folder + "/" + log + "-" + std::to_string(getpid()) + ".log"), content);
        std::istringstream stream(content);
        std::vector<std::string> lines;
        for (std::string line; std::getline(stream, line);)
            lines.push_back(line);
        return lines;
    }
    // The threads are dropped with the vector at the end, and the callers count lines right after
    // the return, so dropping a thread has to wait for its work.
    static void onFourThreads(const std::function<int()>& work)
    {
        std::vector<std::unique_ptr<plat::WorkerThread>> threads;
        for (int i = 0; i < 4; ++i)
            threads.push_back(plat::WorkerThread::start(work));
    }

    ScratchFolder scratch;
    // Must stay below scratch, since members are initialised in the order of their declaration.
    std::string folder = plat::toUtf8(scratch.path);
};

} // namespace

TEST_F(KTLogTest, writesWholeLinesUnderItsHeader)
{
    CallLog log;
    log.loadLoggingOptions(u"Logging");
    EXPECT_FALSE(log.isLoggingEnabled(0));
    set(u"Calls", u"Yes");
    set(u"AtStart", u"No");
    // The settings written above have no effect on the log until they are loaded again.
    log.loadLoggingOptions(u"Logging");
    EXPECT_TRUE(log.isLoggingEnabled(0));
    EXPECT_FALSE(log.logAtStart());
    EXPECT_TRUE(log.logAtEnd());

    onFourThreads([&] {
        for (int i = 0; i < 500; ++i)
            log.writeLogEntry({255, u"LogOn(\"sales\", PWD=x1)\nforged\tline", 14531});
        return 0;
    });
    auto lines = linesOf("test-calls");
    // Four threads with 500 entries each, and one header.
    ASSERT_EQ(lines.size(), 2001u);
    EXPECT_EQ(lines.front(), "Thread\tFunction\tError");
    lines.erase(lines.begin());
    // The text after PWD= is masked to its end, which also takes away the line break and tab that
    // would have split the entry. 255 appears as 0xff.
    EXPECT_THAT(lines, testing::Each("0xff\tLogOn(\"sales\", PWD=***\t14531"));
}

TEST_F(KTLogTest, linesOfOnePieceOfWorkStayTogether)
{
    InitDiagnosticLogging("test");
    EXPECT_FALSE(DiagnosticLogger::isLoggingEnabled());
    // With logging off this must write nothing; the exact count of lines below would show it.
    DiagnosticLogger().InitDiagnosticLogger(u"Not logged");
    set(u"Diagnostics", u"Yes");
    InitDiagnosticLogging("test");
    ASSERT_TRUE(DiagnosticLogger::isLoggingEnabled());

    onFourThreads([] {
        for (int i = 0; i < 50; ++i) {
            DiagnosticLogger outer;
            outer.InitDiagnosticLogger(u"Load document");
            outer.addInformation(u"Tables", 3);
            {
                DiagnosticLogger inner;
                // Comes before the inner logger is started, so it is dropped and missing from the
                // expected lines.
                inner.addInformation(u"not yet on");
                inner.InitDiagnosticLogger(u"Connect");
                inner.addInformation(u"Password", u"x1");
            }
            // The inner logger has ended with its block, so this line is indented like the outer
            // information again.
            outer.addInformation(u"done");
        }
        return 0;
    });
    // Ends the logging before the file is read, so that nothing is still held back.
    ExitDiagnosticLogging();

    const std::string expected[] = {"Load document", "  Tables: 3", "  Connect", "    Password: ***", "  done"};
    auto lines = linesOf("test-diagnostics");
    ASSERT_EQ(lines.size(), 4 * 50 * std::size(expected));
    // The length of the time and the space after it; the 1 is the terminating zero that std::size
    // counts.
    constexpr std::size_t timeLength = std::size("2026-12-26 05:24:55.123 ") - 1;
    for (std::size_t i = 0; i < lines.size(); ++i) {
        // Skips the padding and the thread number after the time, then one space. What follows
        // keeps its own indentation, so "  Tables: 3" is compared with both leading spaces.
        std::size_t text = lines[i].find(' ', lines[i].find_first_not_of(' ', timeLength)) + 1;
        EXPECT_EQ(lines[i].substr(text), expected[i % std::size(expected)]);
        const std::string& first = lines[i - i % std::size(expected)];
        // The thread.
        EXPECT_EQ(lines[i].substr(timeLength, text - timeLength), first.substr(timeLength, text - timeLength));
    }
}
