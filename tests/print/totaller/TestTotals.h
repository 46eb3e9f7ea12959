/*
 * Drives a totaller from typed rows and prints what it holds. Groups and summaries are added
 * first; then begin builds the totaller, add feeds it one row at a time, and run does both and
 * goes on to finishTotalling. The object also passes itself on as a source of values, so that
 * reading cells of its one record can come back to readStoredParts and computeSummaries.
 */
#pragma once

#include "print/TestRecords.h"
#include "print/records/SRTempStorage.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/totaller/DSTotaller.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

using Operation = RDSummaryOperation;
using namespace std::string_literals;

// Saves, sorts and totals rows as a data source does.
class TestTotals : public TestRecords {
public:
    // Changes the options of a new group before it joins the report.
    void addGroup(RDFieldDefinition& field, const std::function<void(RDGroupOptions&)>& change = {})
    {
        RDGroupOptions options(&field);
        if (change)
            change(options);
        // Points at the options owned by the group in the report, not at the local copy, which
        // dies on return.
        fields.groups.push_back(&report.definition.addGroup(options).take()->getOptions());
        if (RDFieldDefinition* formula = fields.groups.back()->getSpecifiedOrderFormula())
            fields.recurringFormulas.push_back(formula);
    }
    RDSummaryFieldDefinition& addSummary(std::size_t level, RDSummarySettings settings)
    {
        settings.group = report.definition.getAreaPairOfLevel(level);
        RDSummaryFieldDefinition& summary = report.fields().getOrCreateSummaryField(settings);
        fields.printTime.push_back(&use(summary));
        return *definition.summaries.emplace_back(&summary);
    }
    void sortGroupsBy(RDFieldDefinition& summary, VXSortDirection direction)
    {
        definition.groupSortFields.push_back(&report.definition.sorting.addGroupField(summary, direction));
    }

    // Everything built by an earlier run is replaced, but definition and restored keep their
    // contents, so a test can change them and run again. The groups are copied here, so one added
    // later waits for the next begin.
    void begin(DSTotaller::Input input)
    {
        layOut();
        definition.groups = fields.groups;
        info = DSTotallerInfo::create(definition).take();
        saved = std::make_unique<SRSavedRecords>(storage);
        // An empty order makes readStoredParts take the records as they arrived; a leftover one
        // would apply the sort of the last run.
        order.clear();
        totaller = DSTotaller::create(info, input, *this, storage, restored);
        record = SRRecord::create(*this);
    }
    KTCode add(const Row& row)
    {
        fill(*record, row);
        // The totaller and the store get the same records in the same order, so a position in one
        // finds its record in the other.
        TRY(totaller->addRecord(*record));
        return saved->addRecord(*record);
    }
    KTCode run(const std::vector<Row>& rows, DSTotaller::Input input = DSTotaller::Input::unsorted)
    {
        begin(input);
        for (const Row& row : rows)
            TRY(add(row));
        DSFieldLayout keys {definition.letterCase};
        // Levels count from 1 but the vector from 0; level 0 is the whole report and has no sort
        // key.
        for (std::uint16_t level = 1; level <= fields.groups.size(); ++level)
            keys.addGroup(*fields.groups[level - 1], level);
        if (input == DSTotaller::Input::unsorted)
            order = TRY(saved->sort(keys, *this));
        return totaller->finishTotalling();
    }

    // All calls share one record, so the next call changes what an earlier reference shows.
    SRRecord& at(std::uint32_t recordNumber)
    {
        record->clearPosition();
        record->recordNumber = recordNumber;
        totaller->setRecordGroupFlags(recordNumber, *record);
        return *record;
    }
    DSGroupNodeRef node(std::vector<std::uint32_t> path) { return **totaller->getNodeForPath(DSGroupPath(path)); }

    // Walks the records as the pages do: "a[1 2]=3 b[4]=4", with the values of one field and the totals of the levels.
    std::string print(RDFieldDefinition& detail, std::vector<RDFieldDefinition*> totalOfLevel = {})
    {
        std::ostringstream out;
        auto show = [&](RDFieldDefinition& field) {
            Cell cell = readCell(*record, field);
            if (auto* text = std::get_if<std::u16string>(&cell))
                out << KTString(*text).toUtf8();
            else if (auto* number = std::get_if<double>(&cell))
                out << *number;
            else
                out << '-';
        };
        std::size_t deepest = fields.groups.size();
        for (std::uint32_t number = 0; !at(number).isEndOfData; ++number) {
            out << (number > 0 ? " " : "");
            for (std::size_t level = std::max<int>(record->groupStartLevel, 1);
                 record->isGroupStart && level <= deepest; ++level) {
                show(*fields.groups[level - 1]->getGroupNameField());
                out << '[';
            }
            show(detail);
            // The decrement follows the comparison, so the body runs from the deepest level down
            // to groupEndLevel itself: with two groups and an end at level 1 it sees 2, then 1.
            // Only an end at level 0 prints the grand total.
            for (std::size_t level = deepest + 1; record->isGroupEnd && level-- > record->groupEndLevel;) {
                out << (level > 0 ? "]" : "");
                if (level < totalOfLevel.size() && totalOfLevel[level]) {
                    out << (level > 0 ? "=" : " total ");
                    show(*totalOfLevel[level]);
                }
            }
        }
        return out.str();
    }

    KTCode readStoredParts(SRRecord& target) override
    {
        // Maps a sorted position to the row saved there; without a sort the position is the row.
        return saved->readRecord(
            order.empty() ? SRRow {target.getViewPosition()} : order[target.getViewPosition()], target);
    }
    KTCode computeSummaries(SRRecord& target, std::uint16_t level) override
    {
        return TRY(totaller->getNodeForViewPosition(level, target.getViewPosition()))
            ->copySummaryValuesToRecord(target);
    }

    DSTotallerDefinition definition;
    std::vector<DSRestoredGroup> restored;
    std::shared_ptr<SRTempStorage> storage = std::make_shared<SRTempStorage>();
    std::shared_ptr<const DSTotallerInfo> info;
    std::unique_ptr<SRSavedRecords> saved;
    std::vector<SRRow> order;
    std::unique_ptr<DSTotaller> totaller;
    KTRef<SRRecord> record;
};
