#include "Precompiled.h"
#include "Target.h"
#include "older/OldSavedData.h"
#include "print/TestRun.h"
#include "reportdef/containers/document/RDOldSavedData.h"

namespace {

// The input replaces one stream of intact data.
bool loadVersion5(TestRun& run, Bytes OldSampleData::*stream, std::span<const std::byte> input)
{
    OldSampleData data {
        .drillDown = oldDrillDown({1}), .parameters = oldReportParameters({oldParameters(), oldParameters({}, {1})})};
    data.*stream = Bytes().add(input);
    KTMemFile list(data.store(run.report.document));
    KTArchive archive(list, KTArchive::Mode::load);
    return require(run.getManager().loadV60DataSources(archive, 0x501, RDDataSources::Wanted::yes));
}

// The input begins with the sizes, the counts, the places of the columns and the lengths of the order and the memos.
// These two streams follow, and then the records.
bool loadVersion4(TestRun& run, std::span<const std::byte> input)
{
    using Numbers = std::array<std::uint8_t, 12>;
    if (input.size() < sizeof(Numbers))
        return false;
    const auto numbers = readValue<Numbers>(input);
    input = input.subspan(sizeof numbers);
    auto takeStream = [&](std::size_t length) {
        const auto bytes = input.first(std::min(length, input.size()));
        input = input.subspan(bytes.size());
        return bytes.empty() ? nullptr : std::make_unique<KTMemFile>(Bytes().add(bytes));
    };
    RDOldSavedData old;
    old.headerSize = numbers[0];
    old.recordSize = numbers[1];
    old.recordCount = numbers[2];
    old.orderCount = numbers[3];
    for (std::size_t i = 0; i < run.shown.size(); ++i)
        old.columns.push_back({run.shown[i], numbers[4 + 2 * i], numbers[5 + 2 * i]});
    old.order = takeStream(numbers[10]);
    old.memos = takeStream(numbers[11]);
    old.records = takeStream(SIZE_MAX);
    return run.getManager().adoptOldSavedData(old);
}

} // namespace

// The first byte says what the input is. Data that is accepted must also be readable.
void readInput(std::span<const std::byte> input)
{
    static const DataFile data("create table t (name varchar(5), amount real, note clob)");
    if (input.empty())
        return;
    TestRun run(data, u"t");
    for (const char16_t* name : {u"t.name", u"t.amount", u"t.note"})
        run.show(run.report.databaseField(name));
    run.report.addGroup(*run.shown[0]);
    const std::size_t kind = std::to_integer<std::size_t>(input[0]) % (oldSampleStreams.size() + 1);
    input = input.subspan(1);
    if (kind < oldSampleStreams.size() ? loadVersion5(run, oldSampleStreams[kind], input) : loadVersion4(run, input))
        run.list();
}
