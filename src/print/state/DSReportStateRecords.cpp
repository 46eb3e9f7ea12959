/*
 * Stores the state of a report run as a sequence of typed records and builds it again from them.
 * On storing, makeStoredLayout works out offsets and presence bits for the values, and StateWriter
 * writes a header and then the lists with those numbers. On loading, StateReader goes through the
 * same sequence, fills a new snapshot and gathers the offsets in an SRStoredLayout, and
 * takeUnstoredItems adds what comes from the report definition. Writer and reader share the
 * ItemList constants, so that record types and the order of the leading lists agree on both sides.
 * A change to the sequence in storeLists needs its counterpart in loadLists.
 */
#include "print/state/DSReportState.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/records/SRRecordType.h"
#include "print/state/DSAnalysisObjectItem.h"
#include "print/state/DSReportSnapshot.h"
#include "print/state/DSUsedFields.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/fieldmgr/RDFieldIndexes.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/grid/RDCrossTabObject.h"

// The items give the offsets that their values have in the report file; see SRStoredLayout. The layout of the records
// in memory is made anew from the fields.

namespace {

// The numbers go into the file as record types, so an entry has to keep its number for stored
// reports to stay readable. A list has a type for its opening record, which holds the count, and
// another for its end.
enum class StateRecord : std::uint16_t {
    endOfStream = 2,
    header = 5,
    columnItem = 7,
    formulaItem = 8,
    savedDataStatus = 9,
    endOfState = 10,
    columns = 11,
    endOfColumns = 12,
    recurringFormulas = 13,
    endOfRecurringFormulas = 14,
    constantFormulas = 15,
    endOfConstantFormulas = 16,
    printTimeFormulas = 17,
    endOfPrintTimeFormulas = 18,
    summaries = 19,
    summaryItem = 20,
    endOfSummaries = 21,
    specialFields = 22,
    specialFieldItem = 23,
    endOfSpecialFields = 24,
    groups = 25,
    endOfGroups = 26,
    groupItem = 27,
    endOfGroupItem = 28,
    crossTabs = 30,
    endOfCrossTabs = 31,
    links = 34,
    link = 35,
    endOfLinks = 36,
    keys = 37,
    endOfKeys = 39,
    sortFields = 40,
    sortField = 41,
    endOfSortFields = 42,
    sqlExpressions = 61,
    endOfSQLExpressions = 62,
    sqlExpressionItem = 63,
    fieldOffset = 64,
    valueOffset = 65,
    customFunctionItem = 116,
    customFunctions = 117,
    endOfCustomFunctions = 118,
};

constexpr std::uint16_t narrowVersion = 0x0701;
constexpr std::uint16_t wideVersion = 0x0702; // lengths and offsets have 32 bits
// Stands for the number of a field that has neither a place nor a column, and for the index of a
// group whose area pair isn't found in the definition.
constexpr std::uint16_t noNumber = 0xFFFF;
constexpr std::uint8_t hasRecordSelection = 1;
constexpr std::uint8_t hasGroupSelection = 2;
constexpr std::int32_t noOlderSavedData = 2;
// The size of the slot for a text among the special fields, whatever the length of its value.
// Other types take their fixed size.
constexpr std::uint32_t specialTextSize = 510;

// The order matters twice: storeLists writes the items in it, and makeStoredLayout gives out slots
// in it. The header stores the number of entries, so a kind whose field isn't found still gets an
// item and a slot.
constexpr std::int32_t storedSpecialFields[] = {RDSpecialVarFieldDefinition::printDate,
    RDSpecialVarFieldDefinition::printTime, RDSpecialVarFieldDefinition::dataDate,
    RDSpecialVarFieldDefinition::dataTime, RDSpecialVarFieldDefinition::modificationDate,
    RDSpecialVarFieldDefinition::modificationTime, RDSpecialVarFieldDefinition::reportTitle,
    RDSpecialVarFieldDefinition::reportComments, RDSpecialVarFieldDefinition::recordSelection,
    RDSpecialVarFieldDefinition::groupSelection, RDSpecialVarFieldDefinition::fileName,
    RDSpecialVarFieldDefinition::fileAuthor, RDSpecialVarFieldDefinition::fileCreationDate};

// A stored list of DSFieldItem.
struct ItemList {
    StateRecord type;
    StateRecord end;
    StateRecord item;
    RDFieldKind kind;
    // Without a value, the list takes items of its kind whatever their evaluation time, as for
    // custom functions.
    std::optional<FLFieldTime> time = {}; // of formulas
    // The reader may find no such list in the file and then goes on without it. The writer writes
    // the list even if it is empty.
    bool isOptional = false;

    // Decides whether the items live in the snapshot's columns or in its formulas, both when
    // storing and when loading.
    bool holdsColumns() const { return kind == RDFieldKind::database || kind == RDFieldKind::sqlExpression; }
};

constexpr ItemList columnList {
    StateRecord::columns, StateRecord::endOfColumns, StateRecord::columnItem, RDFieldKind::database};
constexpr ItemList recurringList {StateRecord::recurringFormulas, StateRecord::endOfRecurringFormulas,
    StateRecord::formulaItem, RDFieldKind::formula, FLFieldTime::recurring};
constexpr ItemList constantList {StateRecord::constantFormulas, StateRecord::endOfConstantFormulas,
    StateRecord::formulaItem, RDFieldKind::formula, FLFieldTime::constant};
constexpr ItemList printTimeList {StateRecord::printTimeFormulas, StateRecord::endOfPrintTimeFormulas,
    StateRecord::formulaItem, RDFieldKind::formula, FLFieldTime::printTime};
constexpr ItemList functionList {StateRecord::customFunctions, StateRecord::endOfCustomFunctions,
    StateRecord::customFunctionItem, RDFieldKind::customFunction, {}, true};
constexpr ItemList expressionList {StateRecord::sqlExpressions, StateRecord::endOfSQLExpressions,
    StateRecord::sqlExpressionItem, RDFieldKind::sqlExpression, {}, true};
// The order in the file, for writer and reader alike. The expression list isn't here, because it
// comes after the special fields.
constexpr const ItemList* leadingLists[] = {&columnList, &recurringList, &constantList, &printTimeList, &functionList};

// --- Storing

class StateWriter {
    using enum StateRecord;

public:
    // The writer keeps references to its arguments, and m_columns points into the columns of the
    // stored layout. So the layout must outlive the writer, and its columns mustn't be added to or
    // moved meanwhile.
    StateWriter(KTRecordArchive& archive, const DSReportSnapshot& snapshot, const DSRecordLayout& layout,
        const SRStoredLayout& stored, const DSReportDefinitionInterface& run)
        : m_archive(archive)
        , m_snapshot(snapshot)
        , m_layout(layout)
        , m_stored(stored)
        , m_run(run)
    {
        for (const SRStoredPart* part : {&stored.database, &stored.formulas, &stored.constantColumns,
                 &stored.specialFields, &stored.constantFormulas}) {
            for (const SRStoredPart::Column& column : part->columns) {
                // Keys of groups in original order are left out, as they have no item to look them
                // up. If a field has columns in several parts, the first part in the list above
                // wins, since try_emplace doesn't replace an entry.
                if (column.field && column.originalOrderLevel == 0)
                    m_columns.try_emplace(column.field.get(), &column);
            }
        }
    }

    KTCode storeHeader(const DSQueryPlan&);
    KTCode storeLists(const DSFieldLayout& keyLayout);

private:
    template <typename... Values>
    KTCode store(const Values&... values)
    {
        return storeValues(m_archive, values...);
    }
    template <typename... Values>
    KTCode storeRecordOf(StateRecord type, const Values&... values)
    {
        TRY(m_archive.startRecord(type, narrowVersion, sizeof...(values) > 0));
        TRY(store(values...));
        return m_archive.endRecord();
    }
    // Writes a record with the count, then the items, then an empty end record. The reader's
    // loadList relies on the count, so storeItem has to write one item per call, even if there is
    // little to say about it.
    template <typename Items, typename StoreItem>
    KTCode storeList(StateRecord type, StateRecord end, const Items& items, StoreItem storeItem)
    {
        TRY(m_archive.startRecord(type, narrowVersion, 1));
        // The limit is that of the 16-bit count into which loadList reads.
        TRY(storeCount(m_archive, std::size(items), UINT16_MAX));
        TRY(m_archive.endRecord());
        for (const auto& item : items)
            TRY(storeItem(item));
        return storeRecordOf(end);
    }

    const SRStoredPart::Column* findColumn(const RDFieldDefinition*) const;
    std::vector<const DSFieldItem*> getItems(const ItemList&) const;
    KTCode startItem(StateRecord, const RDFieldDefinition*);
    KTCode storeItem(StateRecord, const RDFieldDefinition*, const DSFieldItem&);
    KTCode storeItems(const ItemList&);
    KTCode storeSummaries();
    KTCode storeSummary(const DSSummaryItem&);
    KTCode storeGroup(RDGroupAreaPair&);

    KTRecordArchive& m_archive;
    const DSReportSnapshot& m_snapshot;
    const DSRecordLayout& m_layout;
    const SRStoredLayout& m_stored;
    std::unordered_map<const RDFieldDefinition*, const SRStoredPart::Column*> m_columns; // the same by their fields
    const DSReportDefinitionInterface& m_run;
};

// The field may be null. The constructor enters no null key, so the result is then null too.
const SRStoredPart::Column* StateWriter::findColumn(const RDFieldDefinition* field) const
{
    const auto found = m_columns.find(field);
    return found == m_columns.end() ? nullptr : found->second;
}

// Picks the snapshot's items that belong to the list. The pointers go into the snapshot and hold
// as long as its vectors don't change.
std::vector<const DSFieldItem*> StateWriter::getItems(const ItemList& list) const
{
    std::vector<const DSFieldItem*> items;
    for (const DSFieldItem& item : list.holdsColumns() ? m_snapshot.columns : m_snapshot.formulas) {
        // For a list without a time, value_or compares the item's time with itself, so the time
        // excludes nothing.
        if (item.field && item.field->getFieldKindCode() == list.kind && item.time == list.time.value_or(item.time))
            items.push_back(&item);
    }
    // Formulas go out in the order of their presence bits, which needn't be that of the snapshot.
    // Items without a column count as 0, and the stable sort keeps their order among themselves.
    // Columns stay in the order of the snapshot.
    if (!list.holdsColumns())
        std::ranges::stable_sort(items, {}, [&](const DSFieldItem* item) {
            const SRStoredPart::Column* column = findColumn(item->field.get());
            return column ? column->slot.presenceBit : 0;
        });
    return items;
}

// Writes the counts, the lengths of the five parts and some flags. The order and widths of the
// values must match loadHeader, which reads them by position.
KTCode StateWriter::storeHeader(const DSQueryPlan& plan)
{
    auto countOf = [&](const ItemList& list) { return static_cast<std::uint16_t>(getItems(list).size()); };
    std::uint16_t constantCount = 0;
    std::uint16_t perRecordCount = 0;
    std::uint16_t memoCount = 0;
    for (const DSFieldItem* item : getItems(columnList)) {
        const bool isLong = isMemoType(item->type) || isBinaryType(item->type);
        // A memo or binary column counts as a memo even if it is constant. A constant number, a
        // constant memo and a recurring text thus give 1 constant, 1 memo and 1 per record.
        ++(isLong ? memoCount : item->time == FLFieldTime::constant ? constantCount : perRecordCount);
    }
    auto keyCount = static_cast<std::uint16_t>(std::ranges::count_if(
        m_stored.formulas.columns, [](const auto& column) { return column.originalOrderLevel > 0; }));
    const std::uint32_t lengths[] = {m_stored.constantColumns.length, m_stored.database.length,
        m_stored.constantFormulas.length, m_stored.formulas.length, m_stored.specialFields.length};
    // The version holds for the whole record, so one long part widens all five lengths. With a
    // part of 70000 bytes they take 5 * 4 = 20 bytes, otherwise 5 * 2 = 10.
    const bool isWide = std::ranges::max(lengths) > UINT16_MAX;

    TRY(m_archive.startRecord(header, isWide ? wideVersion : narrowVersion, 2));
    TRY(store(constantCount, perRecordCount, memoCount, countOf(constantList)));
    // This count includes the keys of groups in original order, which lie in the formula part as
    // well. The reader needs it to find where the presence bits end.
    TRY(store(static_cast<std::uint16_t>(m_stored.formulas.columns.size()), countOf(printTimeList)));
    TRY(store(static_cast<std::uint16_t>(std::size(storedSpecialFields)), keyCount));
    for (const std::uint32_t length : lengths)
        TRY(isWide ? store(length) : store(static_cast<std::uint16_t>(length)));
    // Both flags are set, 1 | 2 = 3, since storeLists writes an item for either selection whether
    // or not the report has a formula for it.
    TRY(store(std::uint8_t {hasRecordSelection | hasGroupSelection}, KTString(), countOf(expressionList)));
    TRY(store(static_cast<std::uint16_t>(collectAnalysisObjects(m_run).size()), plan.isSorted, plan.isSelected));
    return m_archive.endRecord();
}

// Opens an item's record, and writes the two nested ones that every item begins with.
KTCode StateWriter::startItem(StateRecord type, const RDFieldDefinition* field)
{
    // The numbers from the layout in memory are a fallback for fields without a stored column.
    // With neither, the item gets noNumber, slot 0 and offset 0.
    const DSFieldPlace* place = field ? m_layout.find(*field) : nullptr;
    std::uint16_t number = place ? static_cast<std::uint16_t>(place->number) : noNumber;
    std::uint16_t slot = place ? number : 0;
    std::uint32_t offset = place ? place->offset : 0;
    if (const SRStoredPart::Column* column = findColumn(field)) {
        slot = column->slot.presenceBit;
        // A memo is numbered by its memo index; for other values the number repeats the presence
        // bit. StateReader::addColumn undoes this by dropping the number of a value that isn't a
        // memo.
        number = column->slot.isMemo() ? column->slot.memoIndex : slot;
        offset = column->slot.offset;
    }
    std::uint16_t index = RDFieldManager::noIndex;
    if (field)
        index = TRY(field->getFieldManager()->getFieldIndex(*field, RDFieldManager::Indexing::stored));

    // Three records are opened inside each other: the item, its value offset and its field offset.
    // The inner two are closed here. The item's own stays open, so the caller must add its values
    // and end it.
    TRY(m_archive.startRecord(type, narrowVersion, 4));
    // This width depends on the offset of the one item, not on the header's version: 65535 still
    // goes out in 16 bits, 65536 needs 32. The reader takes the width from this record's version.
    TRY(m_archive.startRecord(valueOffset, offset > UINT16_MAX ? wideVersion : narrowVersion, 4));
    TRY(m_archive.startRecord(fieldOffset, narrowVersion, 4));
    TRY(storeFieldRef(m_archive, field));
    TRY(store(number, false, index, field ? field->getFieldKindCode() : RDFieldKind::formula));
    TRY(m_archive.endRecord());
    TRY(store(slot));
    TRY(offset > UINT16_MAX ? store(offset) : store(static_cast<std::uint16_t>(offset)));
    // True if the place refers to another place as its stored one. The reader uses it for
    // summaries, to tell whether the value has a column in the database part.
    TRY(store(place && place->stored && place->stored != place));
    return m_archive.endRecord();
}

KTCode StateWriter::storeItem(StateRecord type, const RDFieldDefinition* field, const DSFieldItem& item)
{
    TRY(startItem(type, field));
    // The constant flag comes before the text, and loadItems reads an expression in that order.
    // For columns and formulas the reader skips what is written here and takes the time from the
    // field or from the list.
    if (type == columnItem || type == sqlExpressionItem)
        TRY(store(item.time == FLFieldTime::constant));
    if (type == sqlExpressionItem)
        TRY(store(item.text));
    if (type == formulaItem)
        TRY(store(item.time));
    return m_archive.endRecord();
}

KTCode StateWriter::storeItems(const ItemList& list)
{
    return storeList(list.type, list.end, getItems(list),
        [&](const DSFieldItem* item) { return storeItem(list.item, item->field.get(), *item); });
}

// Also serves the analysis objects, through the shared writers in storeLists. The order of the
// values must match loadSummary.
KTCode StateWriter::storeSummary(const DSSummaryItem& item)
{
    TRY(startItem(summaryItem, item.field.get()));
    const auto* summary = castTo<RDSummaryFieldDefinition>(item.field.get());
    const RDCrossTabObject* crossTab = summary ? summary->getCrossTab() : nullptr;
    TRY(store(item.groupLevel, crossTab != nullptr));
    // The position of the cross-tab among those of the definition. It is there only if the flag
    // before it is true, so the reader has to check the flag before it reads on.
    if (auto all = m_run.getDefinition().crossTabs; crossTab)
        TRY(store(static_cast<std::uint16_t>(std::ranges::find(all, crossTab) - all.begin())));
    TRY(storeFieldRef(m_archive, item.summarizedField.get()));
    TRY(store(item.operation, std::int32_t {0}));
    TRY(storeFieldRef(m_archive, item.secondField.get()));
    TRY(store(item.parameter, std::uint16_t {0}, item.hierarchicalType, item.percentageLevel, item.isPercentage));
    if (crossTab)
        TRY(store(crossTab->getGridId()));
    return m_archive.endRecord();
}

KTCode StateWriter::storeSummaries()
{
    // Summaries of cross-tabs go into the same list, after the others, so that one count covers
    // them all. The flag in each item lets the reader part them again. The copy is needed because
    // the snapshot is const.
    std::vector<DSSummaryItem> items = m_snapshot.summaries;
    for (const DSCrossTabItem& crossTab : m_snapshot.crossTabs)
        std::ranges::copy(crossTab.summaries, std::back_inserter(items));
    return storeList(summaries, endOfSummaries, items, [&](const auto& item) { return storeSummary(item); });
}

KTCode StateWriter::storeGroup(RDGroupAreaPair& group)
{
    auto index = static_cast<std::uint16_t>(m_run.getDefinition().getAreaPairIndex(group).value_or(noNumber));
    TRY(storeRecordOf(groupItem, true, index));
    // The options write their own records, between the group's item and its end record.
    TRY(group.getGroupOptions()->store(m_archive));
    return storeRecordOf(endOfGroupItem);
}

// Writes the lists in the order in which loadLists searches for them. A search only goes forward,
// so a list moved ahead of its predecessor would be passed over on loading.
KTCode StateWriter::storeLists(const DSFieldLayout& keyLayout)
{
    for (const ItemList* list : leadingLists)
        TRY(storeItems(*list));
    TRY(storeSummaries());
    TRY(storeList(specialFields, endOfSpecialFields, storedSpecialFields, [&](std::int32_t kind) {
        return storeItem(specialFieldItem, m_run.getDefinition().getFieldManager().findSpecialVarField(kind), {});
    }));
    TRY(storeItems(expressionList));
    TRY(storeList(groups, endOfGroups, m_run.getGroupAreaPairs(), [&](auto* group) { return storeGroup(*group); }));
    TRY(storeList(crossTabs, endOfCrossTabs, m_run.getCrossTabs(),
        [&](RDCrossTabObject* crossTab) { return DSCrossTabItem::store(m_archive, *crossTab); }));
    // The selections are written without a field, so their items refer to no formula. On loading
    // they are skipped, and the formulas come from the report definition.
    TRY(storeItem(formulaItem, nullptr, m_snapshot.recordSelection));
    TRY(storeItem(formulaItem, nullptr, m_snapshot.groupSelection));
    TRY(storeList(
        links, endOfLinks, m_snapshot.links, [&](const KTString& text) { return storeRecordOf(link, text); }));
    TRY(storeList(keys, endOfKeys, keyLayout.descriptors,
        [&](const auto& key) { return m_stored.storeDescriptor(m_archive, key); }));
    TRY(storeList(sortFields, endOfSortFields, m_snapshot.recordSort, [&](const DSSortItem& item) {
        TRY(m_archive.startRecord(sortField, narrowVersion, 1));
        TRY(storeFieldRef(m_archive, item.field.get()));
        TRY(store(item.direction));
        return m_archive.endRecord();
    }));
    TRY(storeRecordOf(savedDataStatus, noOlderSavedData));
    const DSSharedItemWriters shared {[&](const DSSummaryItem& item) { return storeSummary(item); },
        [&](RDCrossTabObject& crossTab) { return DSCrossTabItem::store(m_archive, crossTab); }};
    // These have no count of their own here. The header holds it, taken from the same
    // collectAnalysisObjects.
    for (const RDAnalysisObject* object : collectAnalysisObjects(m_run))
        TRY(storeAnalysisObjectItem(m_archive, *object, shared));
    return storeRecordOf(endOfState);
}

// --- Loading

class StateReader {
    using enum StateRecord;

public:
    // The reader fills the snapshot and the layout through references, so both must stay in place
    // until its last call, which is addOriginalOrderKeys.
    StateReader(KTRecordArchive& archive, DSReportSnapshot& snapshot, SRStoredLayout& stored)
        : m_archive(archive)
        , m_snapshot(snapshot)
        , m_stored(stored)
    {
    }

    KTCode loadHeader(DSQueryPlan&);
    KTCode loadLists();
    void addOriginalOrderKeys(const DSRecordLayout&);

private:
    template <typename... Values>
    KTCode load(Values&... values)
    {
        return loadValues(m_archive, values...);
    }
    template <typename... Values>
    KTCode loadIfThere(Values&... values) // older records end earlier
    {
        // Stops at the first value for which the record has no bytes left, or at a failure. The
        // values after it keep what the caller has put in them, so they need sensible defaults
        // beforehand.
        KTCode code;
        ((code = code.failed() || m_archive.getNBytesLeftInRecord() == 0 ? code : load(values)), ...);
        return code;
    }

    KTCode open(StateRecord);
    KTCode pass(StateRecord);
    KTCode loadList(StateRecord type, StateRecord end, const std::function<KTCode()>& loadItem);
    KTResult<DSBoundField> openItem(StateRecord, RDFieldKind);
    KTCode loadItems(const ItemList&);
    void addColumn(SRStoredPart&, RDFieldDefinition&) const; // where the last item has said
    KTCode loadSummary();
    KTCode loadGroup();
    KTCode loadCrossTab();

    KTRecordArchive& m_archive;
    DSReportSnapshot& m_snapshot;
    SRStoredLayout& m_stored;
    std::uint16_t m_formulaCount = 0; // with the keys of the groups in original order
    std::uint16_t m_keyCount = 0;
    // Each openItem overwrites it, so addColumn has to be called before the next item is opened.
    SRFieldSlot m_slot; // of the last item
    bool m_isStoredSummary = false; // likewise
    // Waits here from the list of summaries until loadCrossTab, because the cross-tabs come later
    // in the file.
    std::vector<DSSummaryItem> m_crossTabSummaries;
};

// Leaves the record open for the caller to read and to close. Version and length are dropped here;
// a caller that needs the version asks the archive while the record is open.
KTCode StateReader::open(StateRecord type)
{
    std::uint16_t version = wideVersion;
    std::uint32_t length = 0;
    return m_archive.loadNextRecordHeader(type, version, endOfStream, length);
}

KTCode StateReader::pass(StateRecord type)
{
    TRY(open(type));
    return m_archive.skipRestOfRecord();
}

// Calls loadItem as often as the count says, and each call must consume one whole item. With a
// count of 0 it goes straight on to the end record.
KTCode StateReader::loadList(StateRecord type, StateRecord end, const std::function<KTCode()>& loadItem)
{
    TRY(open(type));
    std::uint16_t count = 0;
    TRY(m_archive.loadCountOfRecords(count));
    TRY(m_archive.skipRestOfRecord());
    for (; count > 0; --count)
        TRY(loadItem());
    return pass(end);
}

KTCode StateReader::loadHeader(DSQueryPlan& plan)
{
    constexpr std::size_t lengthCount = 5; // the data sources have their own
    std::uint16_t ignored = 0;
    TRY(open(header));
    TRY(load(ignored, ignored, ignored, ignored, m_formulaCount, ignored, ignored, m_keyCount));
    // The lengths are read only to get past them: 10 bytes in a narrow record, 20 in a wide one.
    std::vector<std::byte> numbers(lengthCount * (m_archive.getRecordVersion() < wideVersion ? 2 : 4));
    TRY(m_archive.loadBlock(numbers.data(), numbers.size()));
    std::uint8_t flags = 0;
    KTString text;
    std::uint16_t expressionCount = 0;
    std::uint16_t chartCount = 0;
    TRY(load(flags, text));
    // A record that ends early leaves the plan's flags as they were.
    TRY(loadIfThere(expressionCount, chartCount, plan.isSorted, plan.isSelected));
    return m_archive.skipRestOfRecord();
}

// Leaves the item's own record open. The result is empty for an item without a field of the kind. Otherwise it may be
// all that keeps the field alive, since the report needn't use it any more.
KTResult<DSBoundField> StateReader::openItem(StateRecord type, RDFieldKind kind)
{
    DSBoundField field;
    // Opens from the outside in, as startItem has written them.
    for (const StateRecord record : {type, valueOffset, fieldOffset})
        TRY(open(record));
    TRY(field.load(m_archive));
    TRY(load(m_slot.memoIndex));
    // Closes the field offset, so that the record version asked for below is that of the value
    // offset. Asked earlier, it would give the wrong width for the offset.
    TRY(m_archive.skipRestOfRecord());
    TRY(load(m_slot.presenceBit));
    const SRWidth width = m_archive.getRecordVersion() < wideVersion ? SRWidth::bits16 : SRWidth::bits32;
    m_slot.offset = static_cast<std::uint32_t>(TRY(loadNumber(m_archive, width)));
    // Without the reset, an item whose record ends before this flag would take over that of the
    // item before it.
    m_isStoredSummary = false;
    TRY(loadIfThere(m_isStoredSummary));
    TRY(m_archive.skipRestOfRecord());
    return field && field->getFieldKindCode() == kind ? field : DSBoundField();
}

// Type and size come from the field as it is now, offset and presence bit from the file.
void StateReader::addColumn(SRStoredPart& part, RDFieldDefinition& field) const
{
    SRFieldSlot slot {field.getValueType(), m_slot.offset, SRStoredPart::getSlotSize(field), m_slot.presenceBit};
    slot.memoIndex = slot.isMemo() ? m_slot.memoIndex : 0;
    part.columns.push_back({&field, 0, slot});
}

// The keys have no items. They come first in the formula part.
void StateReader::addOriginalOrderKeys(const DSRecordLayout& layout)
{
    std::vector<SRStoredPart::Column> keys;
    for (const DSFieldPlace& place : layout.getPlaces(SRPart::formula)) {
        auto number = static_cast<std::uint16_t>(keys.size());
        // A place without a field is a key. The keys follow the presence bits, which take whole
        // bytes. With 10 formulas, keys included, and keys of 4 bytes, the third has number 2 and
        // lies at (10 + 7) / 8 + 2 * 4 = 10.
        if (!place.field)
            keys.push_back({nullptr, place.level,
                {place.type, (m_formulaCount + 7u) / 8 + number * place.size, place.size, number}});
    }
    // If the layout has another number of keys than the header, none is added, since their offsets
    // couldn't be matched with the file.
    if (keys.size() == m_keyCount)
        m_stored.formulas.columns.insert(m_stored.formulas.columns.begin(), keys.begin(), keys.end());
}

KTCode StateReader::loadItems(const ItemList& list)
{
    // Looks at the next record without searching. A search for a list that isn't there would run
    // past the lists that follow.
    if (list.isOptional && !m_archive.isTSLVRecordOfType(list.type))
        return success;
    return loadList(list.type, list.end, [&] {
        const DSBoundField held = TRY(openItem(list.item, list.kind));
        if (RDFieldDefinition* field = held.get()) {
            const FLFieldTime time =
                list.holdsColumns() ? field->getEvaluationTime() : list.time.value_or(FLFieldTime::constant);
            // Items whose field is gone or of another kind don't get this far: they leave neither
            // an item nor a column, and only their record is closed.
            DSFieldItem& item =
                (list.holdsColumns() ? m_snapshot.columns : m_snapshot.formulas).emplace_back(*field, time);
            // Print-time formulas and custom functions get no column, so no offset is kept for
            // them.
            if (list.holdsColumns())
                addColumn(item.isConstantColumn() ? m_stored.constantColumns : m_stored.database, *field);
            else if (list.time && time != FLFieldTime::printTime)
                addColumn(time == FLFieldTime::constant ? m_stored.constantFormulas : m_stored.formulas, *field);
            bool isConstant = false;
            if (list.item == sqlExpressionItem)
                TRY(load(isConstant, item.text));
        }
        return m_archive.skipRestOfRecord();
    });
}

KTCode StateReader::loadSummary()
{
    DSSummaryItem item {.field = TRY(openItem(summaryItem, RDFieldKind::summary))};
    // Has to happen while m_slot and m_isStoredSummary still belong to this item.
    if (item.field && m_isStoredSummary)
        addColumn(m_stored.database, *item.field.get());
    bool isInCrossTab = false;
    std::int32_t unusedOperation = 0;
    std::uint16_t unusedWord = 0;
    TRY(load(item.groupLevel, isInCrossTab));
    if (isInCrossTab)
        TRY(load(unusedWord)); // the summary knows its cross-tab
    TRY(item.summarizedField.load(m_archive));
    TRY(load(item.operation, unusedOperation));
    TRY(item.secondField.load(m_archive));
    TRY(loadIfThere(item.parameter, unusedWord, item.hierarchicalType, item.percentageLevel, item.isPercentage));
    if (const auto* summary = castTo<RDSummaryFieldDefinition>(item.field.get()); summary && item.isPercentage)
        item.crossTabAxis = summary->getCrossTabAxis(); // it isn't stored
    // A summary without its field is dropped, though its values have been read.
    if (item.field)
        (isInCrossTab ? m_crossTabSummaries : m_snapshot.summaries).push_back(item);
    return m_archive.skipRestOfRecord();
}

KTCode StateReader::loadGroup()
{
    // The flag and the index in the item are skipped; the group is described by its options alone.
    TRY(pass(groupItem));
    RDGroupOptions options;
    TRY(options.load(m_archive));
    m_snapshot.groups.push_back(DSGroupItem::of(options));
    return pass(endOfGroupItem);
}

KTCode StateReader::loadCrossTab()
{
    DSCrossTabItem& item = m_snapshot.crossTabs.emplace_back();
    TRY(item.load(m_archive));
    // Summaries find their cross-tab by its grid id, so the item must be loaded first. The cast
    // holds because openItem returns no field of another kind than a summary.
    std::ranges::copy_if(m_crossTabSummaries, std::back_inserter(item.summaries), [&](const DSSummaryItem& summary) {
        const RDCrossTabObject* owner = static_cast<RDSummaryFieldDefinition*>(summary.field.get())->getCrossTab();
        return owner && owner->getGridId() == item.gridId;
    });
    return success;
}

// A search skips the records before the one that it looks for: special fields, selections and keys.
KTCode StateReader::loadLists()
{
    for (const ItemList* list : leadingLists)
        TRY(loadItems(*list));
    TRY(loadList(summaries, endOfSummaries, [&] { return loadSummary(); }));
    // Gets past the whole list of special fields, whose slots aren't taken from the file. It also
    // brings the archive to where the optional expression list would begin, which loadItems must
    // see as the next record.
    TRY(pass(endOfSpecialFields));
    TRY(loadItems(expressionList));
    TRY(loadList(groups, endOfGroups, [&] { return loadGroup(); }));
    TRY(loadList(crossTabs, endOfCrossTabs, [&] { return loadCrossTab(); }));
    TRY(loadList(links, endOfLinks, [&] {
        TRY(open(link));
        TRY(load(m_snapshot.links.emplace_back()));
        return m_archive.skipRestOfRecord();
    }));
    // The search for this list passes over the two selections' successors, the keys;
    // buildKeyLayout makes those anew after loading.
    TRY(loadList(sortFields, endOfSortFields, [&] {
        DSSortItem& item = m_snapshot.recordSort.emplace_back();
        TRY(open(sortField));
        TRY(item.field.load(m_archive));
        TRY(load(item.direction));
        return m_archive.skipRestOfRecord();
    }));
    // The saved data status and the analysis objects lie before this record and are passed over.
    // The analysis objects are made from the definition in takeUnstoredItems.
    return pass(endOfState);
}

// The rest isn't stored. It was up to date when the report was saved.
void takeUnstoredItems(DSReportSnapshot& snapshot, const DSReportDefinitionInterface& run)
{
    RDReportDefinition& report = run.getDefinition();
    snapshot.readsRecords = run.readsRecords();
    snapshot.comparison = DSComparisonSettings::of(report);
    snapshot.recordSelection = {report.getRecordSelectionFormula(), FLFieldTime::recurring};
    snapshot.groupSelection = {report.getGroupSelectionFormula(), FLFieldTime::recurring};
    snapshot.viewTimeSelection = {report.getExtraSelectionFormula(), FLFieldTime::recurring};
    snapshot.analysisObjects = DSAnalysisObjectItem::allOf(run);
    snapshot.alerts = DSAlertItem::of(report);
    snapshot.groupSort = DSSortItem::of(run.getGroupSortFields());
    snapshot.origins = collectOrigins(report);
    for (auto* total : run.getFieldManagerInterface().getFields<RDRunningTotalFieldDefinition>())
        snapshot.runningTotals.push_back(DSRunningTotalItem::of(*total));
}

} // namespace

// Gives the values the places that they have in the file. Constant columns and special fields
// share one numbering of offsets and bits: the bits of the columns come first, then those of the
// special fields, then the values.
SRStoredLayout DSReportState::makeStoredLayout(const SRDataSourceRecord& constants) const
{
    constexpr std::uint32_t gap = SRStoredLayout::specialFieldBitsSize;
    SRStoredLayout layout {SRStoredPart::of(*m_layout, SRPart::database), SRStoredPart::of(*m_layout, SRPart::formula)};
    layout.constantFormulas = constants.placeFormulas(m_constantFormulas);

    const std::vector<RDFieldDefinition*> fields = getConstantDatabaseFields();
    SRStoredPart& columns = layout.constantColumns;
    // Begins with the bytes for the presence bits: 7 fields take 1 byte, 8 or 10 fields take 2.
    columns.length = static_cast<std::uint32_t>(fields.size() / 8 + 1);
    for (RDFieldDefinition* field : fields) {
        const RDValueType type = field->getValueType();
        // The offset moves up by the gap, which leaves room for the bits of the special fields
        // ahead of the values.
        columns.add(field, type, std::max(field->getValueSize(), SRStoredPart::getSlotSize(*field))).offset += gap;
    }

    layout.specialFields.length = gap;
    for (const std::int32_t kind : storedSpecialFields) {
        RDFieldDefinition* field = m_definition->getDefinition().getFieldManager().findSpecialVarField(kind);
        // A kind without a field still takes a slot, with no type, so that the later ones keep
        // their positions in the list.
        const RDValueType type = field ? field->getValueType() : RDValueType::none;
        SRFieldSlot& slot =
            layout.specialFields.add(field, type, isTextType(type) ? specialTextSize : getFixedValueSize(type));
        // Puts the special fields behind the constant columns. The columns' length must be final
        // by now, so their loop has to come first.
        slot.offset += columns.length;
        // The special fields' bits start at the next whole byte after the columns' bits. With 10
        // columns that is (10 + 7) / 8 * 8 = 16, so the first special field's bit 0 becomes 16.
        slot.presenceBit = static_cast<std::uint16_t>(slot.presenceBit + (fields.size() + 7) / 8 * 8);
    }
    return layout;
}

KTCode DSReportState::store(KTRecordArchive& archive, const SRDataSourceRecord& constants) const
{
    // An invalid state is refused before anything is written to the archive.
    if (!isValid())
        return KTRStoreError(codes::notSupported);
    const SRStoredLayout stored = makeStoredLayout(constants);
    const RDFieldIndexes indexes;
    StateWriter writer(archive, *m_snapshot, *m_layout, stored, *m_definition);
    TRY(writer.storeHeader(m_lastPlan));
    return writer.storeLists(m_keyLayout);
}

// Reads into a new snapshot and a new layout, so m_snapshot stays as it was if a record can't be
// read.
KTCode DSReportState::load(KTRecordArchive& archive)
{
    auto snapshot = std::make_unique<DSReportSnapshot>();
    SRStoredLayout stored;
    StateReader reader(archive, *snapshot, stored);
    TRY(reader.loadHeader(m_lastPlan));
    TRY(reader.loadLists());
    takeUnstoredItems(*snapshot, *m_definition);

    m_snapshot = std::move(snapshot);
    takeQueriedRows();
    m_isFreshlyLoaded = true;
    // Drops what was made for the former snapshot before the layout is built from the new one.
    m_totallerInfo.reset();
    m_runningTotals.reset();
    TRY(rebuildLayout());
    // Needs the rebuilt layout, because the keys are found among its places. It must also come
    // before the move below, since the reader still writes to the local layout.
    reader.addOriginalOrderKeys(*m_layout);
    m_loadedLayout = std::move(stored);
    buildKeyLayout();
    return success;
}
