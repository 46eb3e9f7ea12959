#include "Precompiled.h"
#include "Target.h"
#include "older/OldSavedData.h"
#include "print/TestRun.h"
#include "reportdef/containers/RDOldSavedData.h"

namespace {

enum class Input : std::uint8_t { dataSource, parameters, batches, version4, count };

bool loadVersion5(TestRun& run, Input kind, const Bytes& input)
{
    RDReportDocument& document = run.report.document;
    const Bytes source = oldDataSource({{0, 1}, {1, 7}, {2, 15}}, 23, 1, 1);
    const Bytes batches = oldBatch(2, {Bytes().u8(7).zeros(22)});
    putStream(document, 1, u"DataSource0", kind == Input::dataSource ? asMainArchive(input) : source);
    putStream(document, 1, u"SavedRecordsStream", imploded(kind == Input::batches ? input : batches));
    putStream(document, 1, u"MemoValuesStream", imploded(input));
    putStream(document, 0, u"ReportParametersStream",
        kind == Input::parameters ? asMainArchive(input) : oldReportParameters());
    KTMemFile list(oldDataSourceList());
    KTArchive archive(list, KTArchive::Mode::load);
    return require(run.getManager().loadV60DataSources(archive, 0x501, RDDataSources::Wanted::yes));
}

// The input begins with the sizes, the count and the places of the columns. The rest serves as all three streams.
bool loadVersion4(TestRun& run, std::span<const std::byte> input)
{
    using Numbers = std::array<std::uint8_t, 10>;
    if (input.size() < sizeof(Numbers))
        return false;
    const auto numbers = readValue<Numbers>(input);
    auto makeStream = [&] { return std::make_unique<KTMemFile>(Bytes().add(input.subspan(sizeof numbers))); };
    RDOldSavedData old {numbers[0], numbers[1], numbers[2], noDate, noTime, {}, makeStream(), makeStream(),
        numbers[3] > 0 ? makeStream() : nullptr, numbers[3]};
    for (std::size_t i = 0; i < run.shown.size(); ++i)
        old.columns.push_back({run.shown[i], numbers[4 + 2 * i], numbers[5 + 2 * i]});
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
    const auto kind = static_cast<Input>(std::to_integer<int>(input[0]) % static_cast<int>(Input::count));
    input = input.subspan(1);
    if (kind == Input::version4 ? loadVersion4(run, input) : loadVersion5(run, kind, Bytes().add(input)))
        run.list();
}
