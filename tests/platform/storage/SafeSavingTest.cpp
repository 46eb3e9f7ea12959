#include "platform/files/ScratchFolder.h"
#include "platform/storage/SampleStorage.h"

#include <csignal>
#include <fstream>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace plat;

class SafeSavingTest : public testing::Test {
protected:
    void SetUp() override { writeSample(path, oldContent); }

    HResult save()
    {
        Ref<IStorage> storage;
        HResult result = openStorage(path, 0x10022, storage);
        return failed(result) ? result : writeElements(*storage, newContent);
    }

    // Lets a child process do something and gives how it ended.
    template <typename Body>
    static int inChild(const Body& body, std::chrono::microseconds life = {})
    {
        pid_t child = fork();
        if (child == 0)
            _exit(body());
        if (life.count() > 0) {
            usleep(static_cast<useconds_t>(life.count()));
            kill(child, SIGKILL);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return status;
    }

    static void limitFileSize(rlim_t size)
    {
        rlimit limit {size, size};
        setrlimit(RLIMIT_FSIZE, &limit);
        limit = {0, 0};
        setrlimit(RLIMIT_CORE, &limit);
    }

    ScratchFolder folder;
    std::u16string path = folder / u"report.rpt";
    SampleContent oldContent {{"Contents", sampleBytes(20000)}, {"Child/Contents", "old"}};
    SampleContent newContent {{"Contents", sampleBytes(300000)}, {"Child/Contents", "new"}, {"More", "x"}};
};

TEST_F(SafeSavingTest, eachWriteMayFailOrBeTheLast)
{
    std::size_t ends = 0;
    for (bool dies : {false, true}) {
        for (rlim_t size = 0; size < 400000; size += dies ? 37000 : 9000) {
            int status = inChild([&] {
                signal(SIGXFSZ, dies ? SIG_DFL : SIG_IGN);
                limitFileSize(size);
                return failed(save()) ? 1 : 0;
            });
            bool saved = WIFEXITED(status) && WEXITSTATUS(status) == 0;
            ends += saved;
            EXPECT_EQ(WIFSIGNALED(status), dies && !saved);
            EXPECT_TRUE(readSample(path) == (saved ? newContent : oldContent)) << size;
            if (saved)
                writeSample(path, oldContent);
        }
    }
    EXPECT_GT(ends, 0u);
}

TEST_F(SafeSavingTest, processMayBeKilledAtAnyMoment)
{
    auto start = std::chrono::steady_clock::now();
    ASSERT_EQ(inChild([&] { return failed(save()); }), 0);
    auto whole = std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start);
    for (int step = 1; step <= 60; ++step) {
        writeSample(path, oldContent);
        inChild([&] { return failed(save()); }, whole * step / 50);
        SampleContent found = readSample(path);
        EXPECT_TRUE(found == oldContent || found == newContent) << step;
    }
}

// The most memory that the process has used since the last call, in MB.
static std::size_t takePeakMemory()
{
    std::ifstream status("/proc/self/status");
    std::string word;
    std::size_t kilobytes = 0;
    while (status >> word && word != "VmHWM:") { }
    status >> kilobytes;
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024;
}

TEST_F(SafeSavingTest, fileIsNotHeldInMemory)
{
    constexpr std::size_t megabytes = 200;
    std::string part = sampleBytes(1 << 20);
    Ref<IStorage> storage;
    ASSERT_EQ(openStorage(path, 0x10022, storage), S_OK);
    takePeakMemory();
    std::size_t before = takePeakMemory();
    for (std::u16string_view name : {u"One", u"Two"}) {
        Ref<IStream> stream;
        ASSERT_EQ(storage->createStream(name, createWrite, stream), S_OK);
        for (std::size_t i = 0; i < megabytes / 2; ++i)
            ASSERT_EQ(stream->write(part.data(), part.size()), S_OK);
    }
    // Many short streams too
    for (int i = 0; i < 1000; ++i)
        writeStream(*storage, fromUtf8(std::to_string(i)), std::string_view(part).substr(0, 60000));
    ASSERT_EQ(storage->commit(Commit::always), S_OK);
    EXPECT_LT(takePeakMemory(), before + 50);
}
