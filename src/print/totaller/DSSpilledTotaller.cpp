#include "print/totaller/DSSpilledTotaller.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"

#include <numeric>

// Returns the index of the entry that holds the record. `last` is the result of the search before.
template <typename Entry>
static std::uint32_t locate(const std::vector<Entry>& entries, std::uint32_t recordNumber, std::uint32_t& last)
{
    auto beginsAfter = [&](std::size_t index) {
        return index >= entries.size() || entries[index].firstRecord > recordNumber;
    };
    if (!beginsAfter(last) && beginsAfter(last + 1))
        return last;
    if (!beginsAfter(last + 1) && beginsAfter(last + 2))
        return ++last;
    auto next = std::ranges::upper_bound(entries, recordNumber, {}, &Entry::firstRecord);
    return last = static_cast<std::uint32_t>(next - entries.begin() - 1);
}

// --- Levels

DSSpillLevel::DSSpillLevel(const DSSubtotalInfo& info, const std::shared_ptr<SRTempStorage>& storage)
    : m_info(info)
    , m_values(storage)
    , m_unpacked(info.summaries.size())
{
}

std::uint32_t DSSpillLevel::findNode(std::uint32_t recordNumber) { return locate(m_nodes, recordNumber, m_lastFound); }

void DSSpillLevel::linkHierarchy()
{
    std::vector<std::uint32_t> ancestors;
    for (std::uint32_t index = 0; index <= m_hierarchy.size(); ++index) {
        bool isEnd = index == m_hierarchy.size();
        for (std::size_t depth = isEnd ? 0 : m_hierarchy[index].level; ancestors.size() > depth; ancestors.pop_back())
            m_hierarchy[ancestors.back()].descendantCount = index - ancestors.back() - 1;
        if (isEnd)
            break;
        m_hierarchy[index].parent = ancestors.empty() ? HierarchyNode::none : ancestors.back();
        ancestors.push_back(index);
    }
}

// --- Packed totals: two bits for each summary that say what follows for it, then what they announce.

namespace {

enum class Packing : unsigned { full = 0, noValue = 1, zero = 2, compact = 3 }; // compact: a float that loses nothing

constexpr std::size_t packingsPerByte = 4;

Packing choosePacking(const DSSummaryValue& value, bool isText)
{
    if (!value.hasValue)
        return Packing::noValue;
    if (isText)
        return Packing::full;
    if (value.number == 0)
        return Packing::zero;
    bool fitsFloat =
        std::abs(value.number) <= std::numeric_limits<float>::max() && static_cast<float>(value.number) == value.number;
    return fitsFloat ? Packing::compact : Packing::full;
}

template <typename T>
void append(std::vector<std::byte>& bytes, std::span<const T> values)
{
    bytes.insert(bytes.end(), std::as_bytes(values).begin(), std::as_bytes(values).end());
}

template <typename T>
void appendOne(std::vector<std::byte>& bytes, const T& value)
{
    append(bytes, std::span(&value, 1));
}

template <typename T>
bool take(std::span<const std::byte>& bytes, T& value)
{
    if (bytes.size() < sizeof value)
        return false;
    value = readValue<T>(bytes);
    bytes = bytes.subspan(sizeof value);
    return true;
}

bool unpack(std::span<const std::byte>& bytes, Packing packing, bool isText, DSSummaryValue& value)
{
    value.hasValue = packing != Packing::noValue;
    value.number = 0;
    value.text.clear();
    if (packing == Packing::compact) {
        float number = 0;
        bool isThere = take(bytes, number);
        value.number = number;
        return isThere;
    }
    if (packing != Packing::full)
        return true;
    if (!isText)
        return take(bytes, value.number);
    std::uint32_t length = 0;
    if (!take(bytes, length) || length > bytes.size() / sizeof(char16_t))
        return false;
    value.text.resize(length);
    std::memcpy(value.text.data(), bytes.data(), length * sizeof(char16_t));
    bytes = bytes.subspan(length * sizeof(char16_t));
    return true;
}

} // namespace

KTCode DSSpillLevel::writeValues(std::span<const DSSummaryValue> values)
{
    m_packed.assign((values.size() + packingsPerByte - 1) / packingsPerByte, std::byte {});
    for (std::size_t i = 0; i < values.size(); ++i) {
        const DSSummaryValue& value = values[i];
        bool isText = isTextType(m_info.summaries[i].resultType);
        Packing packing = choosePacking(value, isText);
        m_packed[i / packingsPerByte] |= static_cast<std::byte>(packing) << (i % packingsPerByte * 2);
        if (packing == Packing::compact) {
            appendOne(m_packed, static_cast<float>(value.number));
        } else if (packing == Packing::full && !isText) {
            appendOne(m_packed, value.number);
        } else if (packing == Packing::full) {
            appendOne(m_packed, static_cast<std::uint32_t>(value.text.size()));
            append<char16_t>(m_packed, value.text);
        }
    }
    return m_values.append(m_packed);
}

KTResult<std::span<const DSSummaryValue>> DSSpillLevel::readValues(std::uint32_t index)
{
    assert(isComplete(index));
    if (m_unpackedNode == index)
        return m_unpacked;
    m_unpackedNode.reset();
    std::uint64_t start = index > 0 ? m_nodes[index - 1].valuesEnd : 0;
    std::span<const std::byte> packings = TRY(m_values.view(start, m_nodes[index].valuesEnd - start));
    std::size_t packingsLength = (m_unpacked.size() + packingsPerByte - 1) / packingsPerByte;
    if (packings.size() < packingsLength)
        return KTRStoreError(codes::readingSummaryValues);
    std::span<const std::byte> bytes = packings.subspan(packingsLength);
    for (std::size_t i = 0; i < m_unpacked.size(); ++i) {
        Packing packing {std::to_integer<unsigned>(packings[i / packingsPerByte]) >> (i % packingsPerByte * 2) & 3};
        if (!unpack(bytes, packing, isTextType(m_info.summaries[i].resultType), m_unpacked[i]))
            return KTRStoreError(codes::readingSummaryValues);
    }
    m_unpackedNode = index;
    return m_unpacked;
}

// --- Building

DSSpilledTotaller::DSSpilledTotaller(const DSTotallerInfo& info, const std::shared_ptr<SRTempStorage>& storage)
{
    for (std::uint16_t level = 0; level < info.getNLevels(); ++level)
        m_levels.push_back(std::make_unique<DSSpillLevel>(info.getSubtotalInfo(level), storage));
}

void DSSpilledTotaller::openGroup(std::uint16_t level, std::uint32_t flags)
{
    getLevel(level).m_nodes.push_back({m_recordCount, flags, 0});
}

void DSSpilledTotaller::setHierarchy(std::uint16_t level, std::uint32_t hierarchyLevel, std::uint32_t childCount)
{
    getLevel(level).m_hierarchy.push_back({hierarchyLevel, childCount});
}

void DSSpilledTotaller::addRecords(DSRecordRun run)
{
    if (m_runs.empty() || m_runs.back().viewPosition + (m_recordCount - m_runs.back().firstRecord) != run.viewPosition)
        m_runs.push_back({m_recordCount, run.viewPosition});
    m_recordCount += run.count;
}

KTCode DSSpilledTotaller::closeGroup(std::uint16_t number, std::span<const DSSummaryValue> values)
{
    DSSpillLevel& level = getLevel(number);
    if (KTCode code = level.writeValues(values); code.failed())
        return KTRStoreError(codes::addingGroupNode, code);
    level.m_nodes[level.m_completeCount++].valuesEnd = level.m_values.getLength();
    return success;
}

void DSSpilledTotaller::finish()
{
    for (const auto& level : m_levels)
        level->linkHierarchy();
}

// --- Reading

std::uint32_t DSSpilledTotaller::getEndRecord(std::uint16_t level, std::uint32_t index) const
{
    std::span<const DSSpillLevel::Node> nodes = m_levels[level]->getNodes();
    return index + 1 < nodes.size() ? nodes[index + 1].firstRecord : m_recordCount;
}

std::uint32_t DSSpilledTotaller::getRunEnd(std::size_t index) const
{
    return index + 1 < m_runs.size() ? m_runs[index + 1].firstRecord : m_recordCount;
}

std::uint32_t DSSpilledTotaller::getViewPosition(std::uint32_t recordNumber)
{
    const Run& run = m_runs[locate(m_runs, recordNumber, m_lastRun)];
    return run.viewPosition + (recordNumber - run.firstRecord);
}

std::optional<std::uint32_t> DSSpilledTotaller::findRecordNumber(std::uint32_t viewPosition)
{
    auto positionOf = [this](std::uint32_t index) { return m_runs[index].viewPosition; };
    if (m_runsByPosition.size() != m_runs.size()) {
        m_runsByPosition.resize(m_runs.size());
        std::iota(m_runsByPosition.begin(), m_runsByPosition.end(), 0u);
        std::ranges::sort(m_runsByPosition, {}, positionOf);
    }
    auto next = std::ranges::upper_bound(m_runsByPosition, viewPosition, {}, positionOf);
    if (next == m_runsByPosition.begin())
        return std::nullopt;
    const Run& run = m_runs[next[-1]];
    std::uint32_t offset = viewPosition - run.viewPosition;
    return offset < getRunEnd(next[-1]) - run.firstRecord ? std::optional(run.firstRecord + offset) : std::nullopt;
}

std::vector<DSRecordRun> DSSpilledTotaller::getRuns(std::uint32_t firstRecord, std::uint32_t endRecord)
{
    std::vector<DSRecordRun> runs;
    while (firstRecord < endRecord) {
        std::uint32_t end = std::min(endRecord, getRunEnd(locate(m_runs, firstRecord, m_lastRun)));
        runs.push_back({getViewPosition(firstRecord), end - firstRecord});
        firstRecord = end;
    }
    return runs;
}
