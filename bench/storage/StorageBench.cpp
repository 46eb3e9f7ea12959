/*
 * Measures how fast a storage file is opened and how much memory saving one takes. The sample file
 * is made when a benchmark first asks for it, and both reading benchmarks then share it, so they
 * do the same work on the same bytes. Saving writes a larger file of its own in every round and
 * sets the growth of the process's peak memory against the length of that file.
 */
#include "../PeakMemory.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "platform/storage/Storage.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <gsf/gsf.h>

#include <string>

// A storage file with 10,000 streams is opened and one of them read, here and with libgsf used directly.

using namespace plat;

static constexpr int streamCount = 10000;
// Shorter than 4096 bytes, the length from which a compound file gives a stream sectors of its
// own; the streams that `factor` lengthens are above it.
static constexpr std::size_t streamLength = 3000;

static std::u16string nameOf(int number) { return fromUtf8(std::to_string(number) + ".SavedRecordsStream"); }

// Every tenth stream is `factor` times as long.
static void fill(IStorage& storage, std::size_t factor)
{
    // One buffer serves all streams, and the short ones take its first 3000 bytes, so `factor`
    // must be at least 1.
    std::string bytes(streamLength * factor, 'x');
    for (int i = 0; i < streamCount; ++i) {
        Ref<IStream> stream;
        if (storage.createStream(nameOf(i), 0x1011, stream) == S_OK)
            (void)stream->write(bytes.data(), i % 10 == 0 ? bytes.size() : streamLength);
    }
}

static const std::u16string& sampleFile()
{
    static const std::u16string path = [] {
        std::u16string name = tempFolder() + u"storage-bench.rpt";
        Ref<IStorage> storage;
        if (createStorage(name, 0x11022, storage) == S_OK) {
            fill(*storage, 10);
            (void)storage->commit(Commit::always);
        }
        // An exit handler is a plain function and can't capture `name`, so the path is built again
        // here and must stay the same as above.
        std::atexit([] { (void)removeFile(tempFolder() + u"storage-bench.rpt"); });
        return name;
    }();
    return path;
}

static void openAndReadOne(benchmark::State& state)
{
    const std::u16string& path = sampleFile();
    // Number 5000 is a multiple of ten, so this is a long stream: 30,000 bytes.
    std::u16string name = nameOf(streamCount / 2);
    std::vector<char> bytes;
    for (auto _ : state) {
        // Declared inside the loop, so that each round lets go of the storage and opens it anew.
        Ref<IStorage> storage;
        Ref<IStream> stream;
        std::size_t done = 0;
        if (openStorage(path, 0x10040, storage) != S_OK || storage->openStream(name, 0x10, stream) != S_OK)
            state.SkipWithError("not opened");
        bytes.resize(stream->getLength());
        (void)stream->read(bytes.data(), bytes.size(), done);
        benchmark::DoNotOptimize(bytes.data());
    }
}
BENCHMARK(openAndReadOne)->Unit(benchmark::kMillisecond);

static void openAndReadOneWithGsf(benchmark::State& state)
{
    gsf_init();
    std::string path = toUtf8(sampleFile());
    std::string name = toUtf8(nameOf(streamCount / 2));
    for (auto _ : state) {
        GsfInput* input = gsf_input_stdio_new(path.c_str(), nullptr);
        GsfInfile* storage = gsf_infile_msole_new(input, nullptr);
        GsfInput* stream = gsf_infile_child_by_name(storage, name.c_str());
        // Without a buffer of the caller's, libgsf returns a pointer into memory of the stream,
        // which must be used before the stream is released.
        benchmark::DoNotOptimize(gsf_input_read(stream, static_cast<std::size_t>(gsf_input_size(stream)), nullptr));
        g_object_unref(stream);
        g_object_unref(storage);
        g_object_unref(input);
    }
}
BENCHMARK(openAndReadOneWithGsf)->Unit(benchmark::kMillisecond);

// The file has some 300 MiB. Short streams share a fixed amount of memory, and the others need none.
static void saveAll(benchmark::State& state)
{
    std::u16string path = tempFolder() + u"storage-bench-save.rpt";
    resetPeakMemory();
    // Taken right after the reset, so that what the process already holds is not counted as the
    // cost of saving.
    const double before = getPeakMebibytes();
    for (auto _ : state) {
        Ref<IStorage> storage;
        if (createStorage(path, 0x11022, storage) != S_OK)
            state.SkipWithError("not created");
        fill(*storage, 100);
        if (storage->commit(Commit::always) != S_OK)
            state.SkipWithError("not saved");
    }
    const double fileMebibytes = static_cast<double>(std::filesystem::file_size(toUtf8(path))) / (1024 * 1024);
    state.counters["memoryShare"] = (getPeakMebibytes() - before) / fileMebibytes;
    (void)removeFile(path);
}
BENCHMARK(saveAll)->Unit(benchmark::kMillisecond);
