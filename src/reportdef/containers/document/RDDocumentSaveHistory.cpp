/*
 * Records in what environment a document was saved, as groups of keys and values. On each save,
 * recordSave either renews the date of a group that describes the present environment or appends a
 * new group, so the history grows with the environments and not with the saves. For storage, the
 * history and its groups use the same pair of list functions, one inside the other. The log method
 * writes the groups to the diagnostic log.
 */
#include "reportdef/containers/document/RDDocumentSaveHistory.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"

#include <ctime>
#include <ranges>
#include <sys/utsname.h>

static constexpr char16_t savedDateKey[] = u"Saved Date";
static constexpr char16_t buildVersion[] = u"11.0.0.0";

RDHistoryItem* RDHistoryGroup::findItem(const KTString& key)
{
    auto found = std::ranges::find(items, key, &RDHistoryItem::key);
    return found == items.end() ? nullptr : &*found;
}

static KTString formatNow()
{
    const std::time_t now = std::time(nullptr);
    std::tm local {};
    localtime_r(&now, &local);
    char text[64];
    // The length comes from strftime, so only the characters it wrote are converted. The offset
    // from UTC is included because the time is local.
    return KTString::fromUtf8({text, std::strftime(text, sizeof text, "%Y.%m.%d %H:%M:%S %z", &local)});
}

// The kernel's release is left out, or each update of the system would add a group.
static std::vector<RDHistoryItem> describeEnvironment()
{
    utsname system {};
    // If uname fails, both values become Unknown, and such saves still share a group.
    const bool isKnown = uname(&system) == 0;
    return {
        {u"Build Version", buildVersion},
        {u"Print Engine", u"VXVBR"},
        {u"OS", KTString::fromUtf8(isKnown ? system.sysname : "Unknown")},
        {u"Architecture", KTString::fromUtf8(isKnown ? system.machine : "Unknown")},
    };
}

void RDDocumentSaveHistory::recordSave()
{
    std::vector<RDHistoryItem> items = describeEnvironment();
    // The newest group is tried first. It matches if it has a date and each item of the present
    // environment with an equal value; further items in it don't matter. If only the architecture
    // differs, for example, no match is found there and the search goes on to older groups.
    for (RDHistoryGroup& group : groups | std::views::reverse) {
        auto isShared = [&](const RDHistoryItem& item) {
            const RDHistoryItem* own = group.findItem(item.key);
            return own && own->value == item.value;
        };
        if (RDHistoryItem* date = group.findItem(savedDateKey); date && std::ranges::all_of(items, isShared)) {
            date->value = formatNow();
            return;
        }
    }
    // The date is added only now, because it would have kept the comparison above from matching.
    items.insert(items.begin(), {savedDateKey, formatNow()});
    groups.push_back({std::move(items)});
}

void RDDocumentSaveHistory::log(const KTString& subreportName) const
{
    // Leaves before any text is put together if nothing would be logged.
    if (!DiagnosticLogger::isLoggingEnabled())
        return;
    DiagnosticLogger logger;
    logger.InitDiagnosticLogger(
        u"Document Save History: " + (subreportName.isEmpty() ? u"Main Report" : subreportName));
    for (std::size_t i = 0; i < groups.size(); ++i) {
        logger.addInformation(KTString::fromUtf8("History Group: " + std::to_string(i)));
        DiagnosticLogger inner;
        inner.InitDiagnosticLogger(u"History Group");
        for (const RDHistoryItem& item : groups[i].items)
            inner.addInformation(item.key + u" = " + item.value);
    }
}

// --- Storage

KTRecordLayout RDHistoryItem::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDHistoryItem::key>("key"), stored<&RDHistoryItem::value>("value")};
    return {.type = RecordType::historyItem, .level = 1, .fields = fields, .stopType = RecordType::endOfHistoryGroup};
}

// Both lists are a record with a 32-bit count, the elements, and an end record.
static KTRecordLayout countLayout(RecordType type)
{
    // The object described is the bare count, so the accessor returns the pointer that it was
    // given.
    static constexpr KTRecordField fields[] = {
        {"count", &storedKind<std::uint32_t, std::uint32_t>, [](void* count) { return count; }}};
    return {.type = type, .level = 1, .fields = fields};
}

template <typename T>
static KTCode storeList(KTRecordArchive& archive, const std::vector<T>& list, RecordType begin, RecordType end)
{
    auto count = static_cast<std::uint32_t>(list.size());
    TRY(storeRecord(archive, countLayout(begin), &count));
    for (const T& element : list)
        TRY(storeValue<T>(archive, element));
    // The end record has no fields; the count is passed only because an object is expected.
    return storeRecord(archive, {.type = end, .level = 0}, &count);
}

// The list grows only by elements that were really read, whatever the count says.
template <typename T>
static KTCode loadList(KTRecordArchive& archive, std::vector<T>& list, RecordType begin, RecordType end)
{
    // A failure returns at once and leaves the elements read before it in the list. When the end
    // record is read, the count has reached 0.
    std::uint32_t count = 0;
    TRY(loadRecord(archive, countLayout(begin), &count));
    for (; count > 0; --count) {
        T element;
        TRY(loadValue<T>(archive, element));
        list.push_back(std::move(element));
    }
    return loadRecord(archive, {.type = end, .level = 0}, &count);
}

KTCode RDHistoryGroup::store(KTRecordArchive& archive) const
{
    return storeList(archive, items, RecordType::historyGroup, RecordType::endOfHistoryGroup);
}

// Appends to the items without clearing them, which suits the new, empty group that loadList makes
// for each element.
KTCode RDHistoryGroup::load(KTRecordArchive& archive)
{
    return loadList(archive, items, RecordType::historyGroup, RecordType::endOfHistoryGroup);
}

KTCode RDDocumentSaveHistory::store(KTRecordArchive& archive) const
{
    return storeList(archive, groups, RecordType::saveHistory, RecordType::endOfSaveHistory);
}

KTCode RDDocumentSaveHistory::load(KTRecordArchive& archive)
{
    groups.clear();
    const KTCode code = loadList(archive, groups, RecordType::saveHistory, RecordType::endOfSaveHistory);
    // A history whose record isn't found is accepted as empty. Once a group has been read, the
    // same code means that the list broke off, and it is returned as an error.
    return code == codes::recordNotFound && groups.empty() ? success : code;
}
