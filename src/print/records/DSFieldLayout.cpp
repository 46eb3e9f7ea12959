/*
 * Works out the keys by which records are sorted or grouped, and turns the key values of a record
 * into one string of bytes. addGroup and addSortField build the list of descriptors;
 * DSSortKeyMaker copies that list, and append walks it for each record, fetches the values and
 * lets appendValue encode them. The bytes of one key directly follow those of the key before, so
 * each key must show where it ends: numbers by their fixed length, texts by a terminator.
 */
#include "print/records/DSFieldLayout.h"

#include "ktlib/base/KTText.h"
#include "ktlib/calendar/KTPeriods.h"
#include "print/records/SRRecord.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

const DSFieldPlace* SRFieldDescriptor::findPlace(const DSRecordLayout& layout) const
{
    // A key in original order has no field, so it is found through its level. Entry 0 is the whole
    // report, so level 2 needs a layout with at least three entries; a shorter one gives null.
    if (originalOrderLevel > 0) {
        const std::span<const DSRecordLayout::Level> levels = layout.getLevels();
        return originalOrderLevel < levels.size() ? levels[originalOrderLevel].originalOrderKey : nullptr;
    }
    const DSFieldPlace* place = field.findPlace(layout);
    return place ? place->stored : nullptr;
}

// --- The list of keys

static SRFieldDescriptor describe(RDFieldDefinition& field, VXSortDirection direction, std::uint32_t condition)
{
    return {.field = &field,
        .valueType = field.getValueType(),
        .part = isA<RDFormulaFieldDefinition>(field) ? SRPart::formula : SRPart::database,
        .direction = direction,
        .condition = condition};
}

static void addUnlessKnown(std::vector<SRFieldDescriptor>& descriptors, const SRFieldDescriptor& descriptor)
{
    for (std::size_t i = 0; i < descriptors.size(); ++i) {
        // The second key of a pair is skipped for some records, so an equal key further down still
        // has work to do. The same field with another direction or condition is a different key
        // and is added.
        const bool alwaysCounts = i == 0 || !descriptors[i - 1].isFirstOfPair;
        if (alwaysCounts && descriptors[i] == descriptor)
            return;
    }
    descriptors.push_back(descriptor);
}

void DSFieldLayout::addGroup(const RDGroupOptions& options, std::uint16_t level)
{
    if (keepsArrivalOrder(options))
        descriptors.push_back({.originalOrderLevel = level, .valueType = RDValueType::int32u, .part = SRPart::formula});
    else
        addGroupValues(options);
}

void DSFieldLayout::addGroupValues(const RDGroupOptions& options)
{
    RDFieldDefinition* field = options.getConditionField();
    RDFieldDefinition* formula = options.getSpecifiedOrderFormula();
    if (options.getSortDirection() == vxSpecifiedOrder && formula) {
        // The two keys must stay next to each other, because append skips the entry right after
        // the first of a pair. That is why neither goes through addUnlessKnown.
        descriptors.push_back(describe(*formula, vxAscendingOrder, 0));
        if (field && options.keepsOtherValuesInOwnGroups()) {
            descriptors.back().isFirstOfPair = true;
            descriptors.push_back(describe(*field, vxAscendingOrder, options.getCondition()));
        }
    } else if (field) {
        // Specified order without a formula also ends up here and becomes ascending.
        const VXSortDirection direction =
            options.getSortDirection() == vxDescendingOrder ? vxDescendingOrder : vxAscendingOrder;
        addUnlessKnown(descriptors, describe(*field, direction, options.getCondition()));
    }
}

void DSFieldLayout::addSortField(RDFieldDefinition& field, VXSortDirection direction)
{
    addUnlessKnown(descriptors, describe(field, direction, getFinestCondition(field.getValueType())));
}

bool DSFieldLayout::uses(SRPart part) const
{
    return std::ranges::find(descriptors, part, &SRFieldDescriptor::part) != descriptors.end();
}

// --- Sort keys

// Returns the first moment of the period as an ordered number.
static double toPeriodNumber(RDValueType type, const void* value, std::uint32_t condition)
{
    if (type != RDValueType::date && type != RDValueType::time && type != RDValueType::dateTime)
        return toOrderedNumber(type, value);
    std::array<std::int32_t, 2> parts {};
    // A dateTime consists of two 32-bit numbers, the date and then the time; a date or a time
    // alone fills just the first. Working on a copy keeps the periods from overwriting the value
    // in the record.
    std::memcpy(parts.data(), value, type == RDValueType::dateTime ? sizeof parts : sizeof parts[0]);
    std::int32_t last = 0;
    auto period = static_cast<DateTimePeriodKind>(condition);
    if (type == RDValueType::time) {
        GetTimePeriod(parts[0], static_cast<TimePeriodKind>(condition), parts[0], last);
    } else if (type == RDValueType::date) {
        GetDatePeriod(parts[0], static_cast<DatePeriodKind>(condition), parts[0], last);
    } else if (isTimePeriod(period)) {
        GetTimePeriod(parts[1], ConvertToTimePeriodKind(period), parts[1], last);
    } else {
        GetDatePeriod(parts[0], ConvertToDatePeriodKind(period), parts[0], last);
        parts[1] = 0;
    }
    return toOrderedNumber(type, parts.data());
}

// The highest bit is flipped for positive numbers and all bits for negative ones, so that the bytes are in order.
static void appendNumber(std::string& key, double number)
{
    constexpr std::uint64_t signBit = std::uint64_t {1} << 63;
    auto bits = std::bit_cast<std::uint64_t>(number + 0.0); // the sum turns -0 into 0
    // The swap puts the highest byte first, where the comparison of strings begins. The first
    // bytes are 3F FF for -2, 40 0F for -1, 80 00 for 0 and BF F0 for 1.
    bits = __builtin_bswap64(bits & signBit ? ~bits : bits | signBit);
    key.append(reinterpret_cast<const char*>(&bits), sizeof bits);
}

DSSortKeyMaker::DSSortKeyMaker(const DSFieldLayout& layout)
    : m_layout(layout)
    , m_caches(layout.descriptors.size())
{
}

// Each hash value has one entry, and another text that falls on it replaces the old one. The
// returned reference therefore holds only until the next call with the same cache.
const std::string& DSSortKeyMaker::getTextKey(TextCache& cache, std::u16string_view text)
{
    constexpr std::size_t fewestEntries = 16;
    constexpr std::size_t mostEntries = 0x4000;
    // An empty cache passes this test at once and gets 16 entries. Later it grows fourfold, up to
    // 16384, after as many misses as it has entries, and loses its keys each time. The size must
    // stay a power of two for the mask below.
    if (cache.misses >= cache.entries.size() && cache.entries.size() < mostEntries) {
        cache.entries.assign(std::max(fewestEntries, cache.entries.size() * 4), {});
        cache.misses = 0;
    }
    TextCache::Entry& entry = cache.entries[std::hash<std::u16string_view>()(text) & (cache.entries.size() - 1)];
    if (!entry.key.empty() && entry.text == text)
        return entry.key;

    ++cache.misses;
    m_scratch.clear();
    AppendSortKey(m_scratch, text, m_layout.letterCase);
    // Two zeros end the key, so a zero inside it is followed by a one. No key is then the beginning of another.
    entry.text = text;
    // The bytes 41 00 42 become 41 00 01 42 00 00. Even an empty text gets the two final zeros, so
    // an empty key can mark an unused entry.
    entry.key.clear();
    for (const char byte : m_scratch) {
        entry.key += byte;
        if (byte == '\0')
            entry.key += '\1';
    }
    return entry.key.append(2, '\0');
}

void DSSortKeyMaker::appendValue(std::string& key, std::size_t i, RDValueType type, const void* value)
{
    const SRFieldDescriptor& descriptor = m_layout.descriptors[i];
    const std::size_t start = key.size();
    // A missing value is the single byte 0 and a present one starts with 1, so missing values come
    // first in ascending order.
    key += static_cast<char>(value != nullptr);
    if (value && isTextType(type))
        key += getTextKey(m_caches[i], textOfValue(value));
    else if (value)
        appendNumber(key, toPeriodNumber(type, value, descriptor.condition));

    // Inverting from `start` on reverses the order of this key and leaves the earlier ones alone.
    // A missing value becomes FF and a present one starts with FE, so missing values now come
    // last.
    if (descriptor.direction == vxDescendingOrder)
        std::transform(key.begin() + start, key.end(), key.begin() + start, std::bit_not<char>());
}

KTCode DSSortKeyMaker::append(std::string& key, SRRecord& record)
{
    for (std::size_t i = 0; i < m_layout.descriptors.size(); ++i) {
        const SRFieldDescriptor& descriptor = m_layout.descriptors[i];
        const DSFieldPlace* place = descriptor.findPlace(record.getLayout());
        // A field without a stored place is read through the field itself. An error returns at
        // once and leaves the bytes appended so far in `key`.
        const void* value = place ? TRY(record.getValue(*place)) : TRY(record.getValue(descriptor.field));
        const RDValueType type = place ? place->type : value ? descriptor.field->getValueType() : RDValueType::none;
        appendValue(key, i, type, value);
        // Records that skip the second key already differ in the formula's bytes from those that
        // use it, so the strings remain comparable despite their different number of keys.
        if (descriptor.isFirstOfPair
            && (!value || toGroupCode(valueToDouble(type, value)) != RDGroupOptions::groupOfOwnValue))
            ++i;
    }
    return success;
}
