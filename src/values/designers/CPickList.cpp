/*
 * Keeps values under their displayed text and gives them out in the order of a sort method. Adding
 * a value turns its bytes into text, which becomes the key, and stamps the entry with a rising
 * age. The hash map has no order of its own, so the ages bring back the order of adding, both for
 * unsorted lists and for entries that compare equal. The type has to be set before values are
 * added, as their bytes are read by it.
 */
#include "values/designers/CPickList.h"

#include "ktlib/calendar/KTCalendar.h"
#include "values/PFValueText.h"

void CPickList::setSortMethod(std::int32_t method)
{
    const bool isKnown = method >= 0 && method <= static_cast<std::int32_t>(SortMethod::unordered);
    m_sortMethod = isKnown ? static_cast<SortMethod>(method) : SortMethod::none;
}

bool CPickList::addValue(std::span<const std::byte> value, KTString description)
{
    // Only a pointer is passed on, so the bytes must hold a whole value of the list's type.
    std::optional<KTString> text =
        value.empty() ? std::nullopt : valueToDisplayText(valueType, value.data(), {.showsAllDecimals = true});
    // An entry that replaces another gets a new age too, so it moves behind its equals.
    if (text)
        m_entries.insert_or_assign(*text, Entry {{{value.begin(), value.end()}, *text, description}, m_nextAge++});
    return text.has_value();
}

void CPickList::removeAll()
{
    const SortMethod method = m_sortMethod;
    *this = {};
    m_sortMethod = method;
}

// --- Order

// Returns nothing if the sort method doesn't apply to the list's type, or the description is no such value.
std::optional<double> CPickList::getSortNumber(const CPromptValueData& entry) const
{
    auto bytes = isSortedByDescription ? textToValue(valueType, entry.description) : entry.value;
    // Types that can't be read from text give empty bytes, which must not reach the reads below.
    if (!bytes || bytes->empty())
        return std::nullopt;
    if (m_sortMethod == SortMethod::numberAscending || m_sortMethod == SortMethod::numberDescending) {
        const bool isNumber = valueType == RDValueType::number || valueType == RDValueType::currency;
        return isNumber ? std::optional(readValue<double>(bytes->data())) : std::nullopt;
    }
    if (valueType == RDValueType::date || valueType == RDValueType::time)
        return readValue<std::int32_t>(bytes->data());
    if (valueType != RDValueType::dateTime)
        return std::nullopt;
    auto [date, time] = readValue<std::array<std::int32_t, 2>>(bytes->data());
    return static_cast<double>(date) * secondsPerDay + time;
}

std::vector<CPromptValueData> CPickList::getEntries() const
{
    struct Item {
        const Entry* entry;
        std::optional<double> number;
    };
    const bool isOrdered = m_sortMethod != SortMethod::none && m_sortMethod != SortMethod::unordered;
    const bool isByText = m_sortMethod == SortMethod::textAscending || m_sortMethod == SortMethod::textDescending;
    // The descending methods have the even numbers 2, 4 and 6. `none` is even too, but then all
    // entries compare equal and only their age decides.
    const bool isDescending = static_cast<std::int32_t>(m_sortMethod) % 2 == 0;
    std::vector<Item> items;
    for (const auto& [text, entry] : m_entries)
        items.push_back({&entry, isOrdered && !isByText ? getSortNumber(entry.data) : std::nullopt});

    auto compare = [&](const Item& a, const Item& b) -> std::weak_ordering {
        if (!isByText)
            return std::weak_order(a.number.value_or(0), b.number.value_or(0));
        auto key = isSortedByDescription ? &CPromptValueData::description : &CPromptValueData::valueText;
        const KTString& text = a.entry->data.*key;
        return (ignoresCase ? text.CompareNoCase(b.entry->data.*key) : text.Compare(b.entry->data.*key)) <=> 0;
    };
    std::ranges::sort(items, [&](const Item& a, const Item& b) {
        // Tested before the direction is applied, so this holds for descending order as well.
        if (a.number.has_value() != b.number.has_value()) // entries without a number come last
            return a.number.has_value();
        const std::weak_ordering order = isDescending ? compare(b, a) : compare(a, b);
        // No two entries share an age, so the order is total and needs no stable sort.
        return order == 0 ? a.entry->age < b.entry->age : order < 0;
    });
    std::vector<CPromptValueData> entries;
    for (const Item& item : items)
        entries.push_back(item.entry->data);
    return entries;
}
