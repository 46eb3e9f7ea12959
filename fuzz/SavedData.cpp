#include "Target.h"
#include "print/saveddata/SRBatchManager.h"
#include "print/totaller/DSSpilledTotaller.h"
#include "print/totaller/TestTotals.h"

// The report file has these compressed and enciphered, so damage to the file itself never gets this far.

namespace {

struct Report : TestTotals {
    Report()
    {
        RDFieldDefinition& name = column(u"name", Type::string, 600);
        RDFieldDefinition& amount = column(u"amount", Type::number);
        addGroup(name, [&](RDGroupOptions& options) { options.setHierarchy(true, &name, &amount); });
        addSummary(0, {.field = &name, .operation = Operation::maximum});
        addSummary(1, {.field = &amount});
        begin(DSTotaller::Input::unsorted);
    }
};

void readSpill(Report& report, std::span<const std::byte> input)
{
    SRTempStream spill(report.storage);
    DSSpilledTotaller groups(*report.info, report.storage);
    if (spill.append(input).failed() || groups.load(spill).failed() || groups.getRecordCount() == 0)
        return;
    (void)groups.getRuns(0, groups.getRecordCount());
    (void)groups.getLevel(1).readValues(groups.getLevel(1).findNode(groups.getRecordCount() - 1));
}

// The input is the count of records, their compact size and one triple, and then the image.
void readBatch(Report& report, std::span<const std::byte> input)
{
    using Numbers = std::array<std::uint16_t, 5>;
    if (input.size() < sizeof(Numbers))
        return;
    auto [count, size, source, length, destination] = readValue<Numbers>(input);
    TestStreamDocument document;
    DSReportStreamPool pool(document);
    SRStoredBatches stored = SRStoredBatches::createEmpty(SRPart::database);
    stored.rows = *pool.writeRange(stored.rows.name, 0, input.subspan(sizeof(Numbers)));
    stored.batches.push_back({count, size, {0, stored.rows.length}, {source, length, destination}});
    auto rows = std::make_shared<SRBatchManager>(SRPart::database, report.storage);
    if (rows->load(stored, pool, SRStoredPart::of(*report.getRecordLayout(), SRPart::database)).failed())
        return;
    for (SRRow row; row.index < count; ++row.index) {
        report.record->beginRow();
        if (rows->readRecord(row, *report.record).failed())
            return;
        (void)report.record->getBytes(*report.fields.database.front());
    }
}

} // namespace

void readInput(std::span<const std::byte> input)
{
    Report report;
    readSpill(report, input);
    readBatch(report, input);
}
