#include "Target.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/files/KTMemFile.h"

namespace {

struct Part {
    KTString text;
    std::optional<std::uint16_t> number;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&Part::text>("text"), stored<&Part::number>("number")};
        return {.type = RecordType {2}, .version = 0xFFFF, .level = 1, .fields = fields, .stopType = RecordType {9}};
    }
};

struct Whole {
    std::vector<Part> inside;
    std::vector<Part> outside;
    std::vector<std::byte> bytes;
    std::uint32_t number = 0;
    std::vector<std::int32_t> numbers;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&Whole::inside>("inside"),
            countOf<&Whole::outside>("nOutside"),
            stored<&Whole::bytes, std::uint32_t>("bytes"),
            compressed<&Whole::number>("number"),
            stored<&Whole::numbers>("numbers"),
        };
        static constexpr KTRecordField parts[] = {elementsOf<&Whole::outside>("outside")};
        return {.type = RecordType {1},
            .version = 0xFFFF,
            .level = 1,
            .fields = fields,
            .parts = parts,
            .end = RecordType {3},
            .stopType = RecordType {9}};
    }
};

// One step of a reader that may do anything.
void step(KTRecordArchive& archive, std::uint8_t choice)
{
    KTRecordType type = static_cast<RecordType>(choice / 16);
    std::uint16_t version = KTRecordArchive::anyVersion;
    std::uint32_t length = 0;
    std::uint32_t before = archive.getNBytesLeftInRecord();
    KTString text;
    Whole whole;
    Part part;
    switch (choice % 16) {
    case 0:
    case 1:
        if (archive.loadNextRecordHeader(type, version, RecordType {9}, length).failed()
            && before != archive.getNBytesLeftInRecord())
            __builtin_trap(); // the position moved
        break;
    case 2:
    case 3:
        (void)archive.loadTSLVHeader(type, version, length);
        break;
    case 4:
        (void)archive.isTSLVRecordOfType(type);
        break;
    case 5:
        (void)archive.skipRestOfRecord();
        break;
    case 6:
        (void)archive.skipRestOfRecord(0, choice / 16);
        break;
    case 7:
        (void)archive.load(text);
        break;
    case 8:
        (void)archive.load(version);
        break;
    case 9:
        (void)archive.loadCompressed(version);
        break;
    case 10:
    case 11:
        (void)loadRecord(archive, part);
        break;
    default:
        (void)loadRecord(archive, whole);
        break;
    }
}

} // namespace

// The first bytes choose what is done with the rest.
void readInput(std::span<const std::byte> input)
{
    std::size_t steps = std::min<std::size_t>(input.size(), 16);
    KTMemFile file(std::vector(input.begin() + static_cast<std::ptrdiff_t>(steps), input.end()));
    KTRecordArchive archive(file);
    if (archive.isCompressed() && archive.loadStreamHeader().failed())
        return;
    for (std::byte choice : input.first(steps))
        step(archive, std::to_integer<std::uint8_t>(choice));
}
