// Stored records against the same values written and read through a plain buffer.

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/files/KTMemFile.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int recordCount = 1'000'000;

// Without a stated underlying type this is an int, so plainBuffer passes four bytes for it.
enum class Kind { text, line, box };

struct Record {
    std::int32_t left = -1440;
    std::int32_t top = 720;
    std::uint16_t style = 3;
    bool isVisible = true;
    Kind kind = Kind::box;
    double amount = 4150.25;
    TwipSize size {3000, 240};
    std::uint32_t colour = 0xFFFFFF;
    KTString name = u"Customer Name";
    std::uint8_t flags = 5;

    // Tells storeRecord and loadRecord which members to pass and in what order. plainBuffer lists
    // the same members by hand, so a member added here belongs there too.
    static KTRecordLayout layout()
    {
        // Static, so that the array still exists when the layout that names it has been returned.
        static constexpr KTRecordField fields[] = {
            stored<&Record::left>("left"),
            stored<&Record::top>("top"),
            stored<&Record::style>("style"),
            stored<&Record::isVisible>("isVisible"),
            stored<&Record::kind>("kind"),
            stored<&Record::amount>("amount"),
            stored<&Record::size>("size"),
            stored<&Record::colour>("colour"),
            stored<&Record::name>("name"),
            stored<&Record::flags>("flags"),
        };
        return {.type = RecordType {158}, .version = 0x700, .level = 4, .fields = fields};
    }
};

void archive(benchmark::State& state)
{
    for (auto _ : state) {
        KTMemFile file;
        KTRecordArchive archive(file);
        Record record;
        // Failures are gathered with &=, which still makes the call after an earlier failure. The
        // loops therefore do the same work in any case, and the error is reported once at the end.
        bool isWhole = true;
        for (int i = 0; i < recordCount; ++i)
            isWhole &= storeRecord(archive, record).succeeded();
        // Loading has to start at the first record, while the writing left the archive behind the
        // last one.
        isWhole &= archive.rewind().succeeded();
        for (int i = 0; i < recordCount; ++i)
            isWhole &= loadRecord(archive, record).succeeded();
        if (!isWhole)
            state.SkipWithError("failed");
        benchmark::DoNotOptimize(record);
    }
}
BENCHMARK(archive)->Unit(benchmark::kMillisecond);

// The bytes of each record, its header among them, in ten pieces.
void plainBuffer(benchmark::State& state)
{
    for (auto _ : state) {
        KTMemFile file;
        KTFileBuffer buffer(file);
        Record record;
        // Stands in for the archive's record header at the same size, so both benchmarks move a
        // header for each record.
        std::array<std::byte, KTRecordArchive::headerSize> header {};
        bool isWhole = true;
        // The window is tried first. The full write runs just when that returns false, and a
        // failure counts only if both fail.
        auto writeBytes = [&](const void* bytes, std::size_t count) {
            isWhole &= buffer.writeInWindow(bytes, count) || buffer.write(bytes, count).succeeded();
        };
        auto readBytes = [&](void* bytes, std::size_t count) {
            isWhole &= buffer.readInWindow(bytes, count) || buffer.read(bytes, count).succeeded();
        };
        auto write = [&](const auto& value) { writeBytes(&value, sizeof value); };
        auto read = [&](auto& value) { readBytes(&value, sizeof value); };
        // One list serves writing and reading, so the order of the pieces can't differ between the
        // two.
        auto passFixed = [&](auto& pass) {
            pass(header);
            pass(record.left);
            pass(record.top);
            pass(record.style);
            // The flag travels as a 16-bit number, not as a bool.
            std::int16_t flag = record.isVisible;
            pass(flag);
            pass(record.kind);
            pass(record.amount);
            pass(record.size);
            pass(record.colour);
        };
        for (int i = 0; i < recordCount; ++i) {
            passFixed(write);
            std::u16string_view name = record.name;
            // The length goes first and counts UTF-16 units, not bytes: "Customer Name" gives 13,
            // followed by 26 bytes.
            write(static_cast<std::uint32_t>(name.size()));
            writeBytes(name.data(), name.size() * sizeof(char16_t));
            write(record.flags);
        }
        isWhole &= buffer.seek(0).succeeded();
        for (int i = 0; i < recordCount; ++i) {
            passFixed(read);
            std::uint32_t length = 0;
            read(length);
            // The string must have its full length before the bytes are read into its memory.
            std::u16string name(length, u'\0');
            readBytes(name.data(), length * sizeof(char16_t));
            record.name = std::move(name);
            read(record.flags);
        }
        if (!isWhole)
            state.SkipWithError("failed");
        benchmark::DoNotOptimize(record);
    }
}
BENCHMARK(plainBuffer)->Unit(benchmark::kMillisecond);

} // namespace
