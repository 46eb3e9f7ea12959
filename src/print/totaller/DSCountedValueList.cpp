/*
 * Counts how often each distinct value of a field occurs, and answers questions about rank,
 * frequency and percentile from those counts. create() picks one of two stores: a vector of
 * numbers, or a hash table of narrowed texts. Both put off sorting, and getSortedEntries() brings
 * the order up to date when the base class needs to walk the counts. A list with a rank also sorts
 * once it has grown well past that rank, and then drops the entries beyond it. A removed value may
 * stay behind with a count of 0, which the distinct count has to leave out.
 */
#include "print/totaller/DSCountedValueList.h"

#include "ktlib/base/KTText.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"

#include <numeric>

namespace {

// Values of a fixed size, as ordered numbers. A known value is counted in the sorted front of the list. A new one is
// appended, and the appended ones are sorted in when there are many.
class NumberList final : public DSCountedValueList {
public:
    explicit NumberList(const DSSummaryInfo& info)
        : DSCountedValueList(info)
        , m_type(info.inputType)
    {
    }
    std::shared_ptr<DSCountedValueList> clone() const override { return std::make_shared<NumberList>(*this); }

    void add(const void* value) override
    {
        // A NaN is neither less than nor equal to a number, which would upset the order that the
        // binary search relies on, so it is left out.
        if (const double number = toOrderedNumber(m_type, value); !std::isnan(number))
            add({number, 1});
    }
    void remove(const void* value) override
    {
        // A NaN equals no entry, so both searches miss it and the list stays as it is, which
        // matches add().
        const double number = toOrderedNumber(m_type, value);
        auto hasNumber = [&](const Entry& entry) { return entry.value == number; };
        if (const auto known = findSorted(number); known != m_entries.end()) {
            // An entry in the sorted front stays there with a count of 0, as erasing it would move
            // those behind it and change m_sortedCount. If the value returns, add() takes it out
            // of m_removedCount again.
            m_removedCount += --known->count == 0;
        } else if (const auto last = std::find_if(m_entries.rbegin(), m_entries.rend(), hasNumber);
                   last != m_entries.rend() && --last->count == 0) {
            // base() of a reverse iterator points one past its element, so it takes the step first
            // to get the element itself. Only the unsorted tail shrinks here, and m_sortedCount
            // stays right.
            m_entries.erase(std::next(last).base());
        }
    }
    void merge(const DSCountedValueList& other) override
    {
        for (const Entry entry : static_cast<const NumberList&>(other).m_entries)
            add(entry);
    }

    std::size_t getDistinctCount() override
    {
        // A running total asks after every record, and sorting all in each time would take too long.
        const std::size_t appended = m_entries.size() - m_sortedCount;
        // With 10,000 sorted entries, up to 100 appended ones are only combined among themselves;
        // the 101st has them merged in, as 10,201 exceeds 10,000. Combining is enough for the
        // count, because add() appends a value only when the sorted front lacks it.
        if (appended * appended > m_sortedCount)
            getSortedEntries();
        else
            combineAppended();
        return m_entries.size() - m_removedCount;
    }

private:
    static constexpr auto isLess = [](const Entry& a, const Entry& b) { return a.value < b.value; };

    // Searches the sorted front only. The end of m_entries means that the value isn't there,
    // though it may still be among the appended ones.
    std::vector<Entry>::iterator findSorted(double number)
    {
        const auto sortedEnd = m_entries.begin() + static_cast<std::ptrdiff_t>(m_sortedCount);
        const auto found = std::lower_bound(m_entries.begin(), sortedEnd, Entry {number, 0}, isLess);
        return found != sortedEnd && found->value == number ? found : m_entries.end();
    }

    void add(Entry entry)
    {
        if (const auto known = findSorted(entry.value); known != m_entries.end()) {
            m_removedCount -= known->count == 0;
            known->count += entry.count;
            return;
        }
        // The tail isn't searched, so a value can stand in it several times until
        // combineAppended() adds up the counts.
        m_entries.push_back(entry);
        if (isWorthTrimming(m_entries.size())) {
            const std::span<const Entry> kept = getEntriesWithinRank();
            // The kept entries are a part of m_entries itself, and for the largest they lie at its
            // end, so source and target may overlap. They are sorted, and become the new front.
            std::memmove(m_entries.data(), kept.data(), kept.size_bytes());
            m_entries.resize(m_sortedCount = kept.size());
        } else if (m_entries.size() > 2 * m_sortedCount + 16) {
            // Sorting waits until the tail outgrows the front by more than 16, so that its cost is
            // spread over many additions: an empty list sorts at 17 entries, one with 100 sorted
            // entries at 217.
            getSortedEntries();
        }
    }

    void combineAppended()
    {
        std::sort(m_entries.begin() + static_cast<std::ptrdiff_t>(m_sortedCount), m_entries.end(), isLess);
        std::size_t size = m_sortedCount;
        // Folds equal neighbours into one entry: 5, 3, 5 with a count of 1 each were sorted to 3,
        // 5, 5 and become 3 once and 5 twice. The place written to never overtakes the one read,
        // so this works within the vector.
        for (const Entry entry : std::span(m_entries).subspan(m_sortedCount)) {
            if (size > m_sortedCount && m_entries[size - 1].value == entry.value)
                m_entries[size - 1].count += entry.count;
            else
                m_entries[size++] = entry;
        }
        m_entries.resize(size);
    }

    std::span<const Entry> getSortedEntries() override
    {
        // Repeats must be gone before the merge, so that each value has a single entry afterwards.
        // The returned span points into m_entries, and the next addition may invalidate it.
        combineAppended();
        std::inplace_merge(
            m_entries.begin(), m_entries.begin() + static_cast<std::ptrdiff_t>(m_sortedCount), m_entries.end(), isLess);
        m_sortedCount = m_entries.size();
        return m_entries;
    }

    void getValue(const Entry& entry, DSSummaryValue& result) const override { result.number = entry.value; }

    RDValueType m_type;
    std::vector<Entry> m_entries;
    std::size_t m_sortedCount = 0;
    std::uint32_t m_removedCount = 0; // of the entries without any occurrence
};

// Lists keep each character in groups of seven bits, which halves most texts. The highest bit says that more follow.
constexpr unsigned bitsPerGroup = 7;
constexpr unsigned moreFollows = 1u << bitsPerGroup;

// The lowest group comes first: E9 hex becomes the bytes E9 and 01. A character below 128 takes
// one byte, one below 16,384 two, and the others three.
void narrowText(std::u16string_view text, std::string& narrow)
{
    narrow.clear();
    for (unsigned character : text) {
        for (; character >= moreFollows; character >>= bitsPerGroup)
            narrow += static_cast<char>(character | moreFollows);
        // The last group of a character from 128 up is never 0, and the groups before it have the
        // highest bit set. So a byte 0 stands only for a character 0, and can mark the end of a
        // stored text.
        narrow += static_cast<char>(character);
    }
}

std::u16string_view widenText(std::string_view narrow, std::u16string& text)
{
    text.clear();
    unsigned character = 0;
    unsigned shift = 0;
    for (const unsigned char group : narrow) {
        // For the bytes E9 and 01, the first gives 69 hex and the second adds 1 shifted by 7,
        // which is E9 hex again.
        character |= (group & ~moreFollows) << shift;
        shift = group & moreFollows ? shift + bitsPerGroup : 0;
        if (shift == 0)
            text += static_cast<char16_t>(std::exchange(character, 0));
    }
    return text;
}

// Texts in a hash table. Of texts that differ only in a case that doesn't count, the least is kept, whatever the order
// of the records is.
class TextList final : public DSCountedValueList {
public:
    explicit TextList(const DSSummaryInfo& info)
        : DSCountedValueList(info)
        , m_letterCase(info.letterCase)
    {
    }
    std::shared_ptr<DSCountedValueList> clone() const override { return std::make_shared<TextList>(*this); }

    void add(const void* value) override
    {
        narrowText(textOfValue(value), getBuffers().narrow);
        // The hash is made from the wide text. hash() writes to the key buffer only, so the narrow
        // text stays intact meanwhile.
        add(getBuffers().narrow, hash(textOfValue(value)), 1);
    }
    void remove(const void* value) override
    {
        narrowText(textOfValue(value), getBuffers().narrow);
        const std::uint32_t index = findText(getBuffers().narrow, hash(textOfValue(value)));
        // The text keeps its slot at a count of 0. A search ends at the first free slot, so
        // freeing this one could hide texts that were placed behind it.
        m_removedCount += index != freeSlot && --m_texts[index].count == 0;
    }
    void merge(const DSCountedValueList& list) override
    {
        const auto& other = static_cast<const TextList&>(list);
        // The stored hashes are taken over as they are, so both lists must treat letter case
        // alike.
        for (const Text& text : other.m_texts)
            add(other.view(text), text.hash, text.count);
    }
    std::size_t getDistinctCount() override { return m_texts.size() - m_removedCount; }

private:
    struct Text {
        std::size_t start; // in m_characters, where it has a terminating 0
        std::uint32_t hash;
        std::uint32_t count;
    };
    static constexpr std::uint32_t freeSlot = UINT32_MAX;

    // There may be a list for each of very many groups, so they share these.
    struct Buffers {
        // Each buffer has its own use, because they are needed together: narrow holds the text
        // that is looked up while hash() fills key and compare() fills both wide ones.
        std::string narrow;
        std::string key;
        std::u16string wide[2];
    };
    static Buffers& getBuffers()
    {
        thread_local Buffers buffers;
        return buffers;
    }

    // The view reaches up to the terminating 0. It is lost when m_characters grows.
    std::string_view view(const Text& text) const { return m_characters.data() + text.start; }

    int compare(std::string_view a, std::string_view b) const
    {
        auto& [first, second] = getBuffers().wide;
        return (m_letterCase == KTCase::exact ? StrCmp : StrCmpI)(widenText(a, first), widenText(b, second), 0);
    }

    std::uint32_t hash(std::u16string_view text) const
    {
        if (m_letterCase == KTCase::exact)
            return static_cast<std::uint32_t>(std::hash<std::u16string_view>()(text));
        // findText() compares only texts with equal hashes. Texts that count as the same must
        // therefore get the same hash, which their letters alone wouldn't give.
        std::string& key = getBuffers().key;
        key.clear();
        AppendSortKey(key, text, m_letterCase);
        return static_cast<std::uint32_t>(std::hash<std::string>()(key));
    }

    template <typename IsWanted>
    std::uint32_t& findSlot(std::uint32_t hash, IsWanted isWanted)
    {
        // Tries one slot after the other, and the mask wraps around: hash 13 in 8 slots tries 5,
        // 6, 7 and then 0. The loop needs a free slot to end at, which add() provides by filling
        // at most half of the table.
        for (std::size_t slot = hash;; ++slot) {
            std::uint32_t& index = m_slots[slot & (m_slots.size() - 1)];
            if (index == freeSlot || isWanted(m_texts[index]))
                return index;
        }
    }

    // Returns the slot with the index of the text, or the free slot where it belongs, so that
    // add() can write to it directly.
    std::uint32_t& findText(std::string_view text, std::uint32_t hash)
    {
        return findSlot(hash, [&](const Text& known) {
            return known.hash == hash
                && (view(known) == text || (m_letterCase == KTCase::ignore && compare(view(known), text) == 0));
        });
    }

    void add(std::string_view text, std::uint32_t hash, std::uint32_t count)
    {
        if (m_texts.size() >= m_slots.size() / 2) {
            m_slots.assign(std::max<std::size_t>(8, 2 * m_slots.size()), freeSlot);
            // The known texts are distinct, so none is compared and each goes to the next free
            // slot. This comes before findText(), whose reference into m_slots would be lost here.
            for (std::uint32_t i = 0; i < m_texts.size(); ++i)
                findSlot(m_texts[i].hash, [](const Text&) { return false; }) = i;
        }
        std::uint32_t& index = findText(text, hash);
        if (index != freeSlot) {
            Text& known = m_texts[index];
            m_removedCount -= known.count == 0;
            known.count += count;
            // "Abc" replaces "abc", as A has the lower code. The index stays the same, so m_slots
            // and m_sorted remain valid; the old characters stay unused until the next trim.
            if (text < view(known)) {
                known.start = m_characters.size();
                m_characters.append(text).push_back('\0');
            }
            return;
        }
        index = static_cast<std::uint32_t>(m_texts.size());
        m_texts.push_back({m_characters.size(), hash, count});
        m_characters.append(text).push_back('\0');
        if (isWorthTrimming(m_texts.size()))
            trim();
    }

    void trim()
    {
        const std::span<const Entry> within = getEntriesWithinRank();
        // The span points into m_sorted, which is cleared below, so the entries are copied. The
        // texts and characters move to locals because add() fills the members anew.
        const std::vector<Entry> kept(within.begin(), within.end());
        std::vector<Text> texts = std::exchange(m_texts, {});
        std::string characters = std::exchange(m_characters, {});
        m_slots.clear();
        m_sorted.clear();
        for (const Entry entry : kept) {
            const Text& text = texts[static_cast<std::size_t>(entry.value)];
            add(characters.data() + text.start, text.hash, text.count);
        }
    }

    // The texts that are new since the last call are sorted by their keys, and then merged in.
    std::span<const Entry> getSortedEntries() override
    {
        // Texts are only appended between two calls, and trim() clears m_sorted along with them,
        // so the texts from this index on are the new ones.
        const std::size_t oldCount = m_sorted.size();
        std::vector<std::pair<std::string, std::size_t>> keys(m_texts.size() - oldCount);
        for (std::size_t i = 0; i < keys.size(); ++i) {
            keys[i].second = oldCount + i;
            AppendSortKey(keys[i].first, widenText(view(m_texts[oldCount + i]), getBuffers().wide[0]), m_letterCase);
        }
        std::ranges::sort(keys);
        for (const auto& [key, index] : keys)
            m_sorted.push_back({static_cast<double>(index), 0});

        // The value of an entry is the index of its text, which a double holds exactly.
        auto textOf = [&](const Entry& entry) -> const Text& { return m_texts[static_cast<std::size_t>(entry.value)]; };
        std::inplace_merge(m_sorted.begin(), m_sorted.begin() + static_cast<std::ptrdiff_t>(oldCount), m_sorted.end(),
            [&](const Entry& a, const Entry& b) { return compare(view(textOf(a)), view(textOf(b))) < 0; });
        // Old entries need this too, since their counts may have changed after they were sorted.
        for (Entry& entry : m_sorted)
            entry.count = textOf(entry).count;
        return m_sorted;
    }

    void getValue(const Entry& entry, DSSummaryValue& result) const override
    {
        widenText(view(m_texts[static_cast<std::size_t>(entry.value)]), result.text);
    }

    KTCase m_letterCase;
    std::string m_characters; // narrowed
    std::vector<Text> m_texts;
    std::uint32_t m_removedCount = 0; // of the texts without any occurrence
    std::vector<std::uint32_t> m_slots; // indexes of texts; its size is a power of two
    std::vector<Entry> m_sorted; // as of the last time that the order was needed
};

} // namespace

DSCountedValueList::DSCountedValueList(const DSSummaryInfo& info)
    : m_end(info.operation == RDSummaryOperation::nthLargest ? End::largest : End::smallest)
{
    // Without a rank nothing is trimmed, as the other operations need the whole list.
    if (info.operation == RDSummaryOperation::nthLargest || info.operation == RDSummaryOperation::nthSmallest)
        m_rank = info.parameter;
}

std::shared_ptr<DSCountedValueList> DSCountedValueList::create(const DSSummaryInfo& info)
{
    if (info.inputType == RDValueType::string)
        return std::make_shared<TextList>(info);
    return canHold(info.inputType) ? std::make_shared<NumberList>(info) : nullptr;
}

// Returns how many entries from that end it takes to reach the rank, or one more than there are.
template <typename Entries>
static std::size_t countUpToRank(const Entries& entries, std::uint64_t rank, DSCountedValueList::End end)
{
    // With counts 2, 1, 3 and rank 3, it takes two entries from the smallest end, but one from the
    // largest. Entries with a count of 0 are passed over without getting nearer to the rank.
    std::uint64_t reached = 0;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        reached += entries[end == DSCountedValueList::End::smallest ? i : entries.size() - 1 - i].count;
        if (reached >= rank)
            return i + 1;
    }
    return entries.size() + 1;
}

std::span<const DSCountedValueList::Entry> DSCountedValueList::getEntriesWithinRank()
{
    const std::span<const Entry> entries = getSortedEntries();
    // The minimum covers a list that doesn't reach the rank yet, which is kept whole.
    const std::size_t count = std::min(countUpToRank(entries, *m_rank, m_end), entries.size());
    return m_end == End::smallest ? entries.first(count) : entries.last(count);
}

void DSCountedValueList::getNth(std::uint32_t n, End end, DSSummaryValue& result)
{
    const std::span<const Entry> entries = getSortedEntries();
    const std::size_t count = countUpToRank(entries, n, end);
    if (count > entries.size())
        return;
    result.hasValue = true;
    getValue(entries[end == End::smallest ? count - 1 : entries.size() - count], result);
}

void DSCountedValueList::getNthMostFrequent(std::uint32_t n, DSSummaryValue& result)
{
    std::span<const Entry> entries = getSortedEntries();
    if (n == 0 || n > entries.size())
        return;
    std::vector<std::uint32_t> order(entries.size());
    std::iota(order.begin(), order.end(), 0u);
    // Only the place n - 1 has to be right, so a full sort isn't needed. With counts 2, 5, 5 the
    // order is 1, 2, 0, and n = 2 gives the last entry.
    std::ranges::nth_element(order, order.begin() + n - 1, [&](std::uint32_t a, std::uint32_t b) {
        return entries[a].count != entries[b].count ? entries[a].count > entries[b].count : a < b;
    });
    // Removed values come last in this order, so a count of 0 here means that fewer than n values
    // are left.
    if (entries[order[n - 1]].count == 0)
        return;
    result.hasValue = true;
    getValue(entries[order[n - 1]], result);
}

void DSCountedValueList::getPercentile(std::uint32_t percent, DSSummaryValue& result)
{
    std::span<const Entry> entries = getSortedEntries();
    std::uint64_t count = 0;
    for (const Entry& entry : entries)
        count += entry.count;
    // This also keeps the bounds of the clamp below in order, which need a count of at least 1.
    if (count == 0)
        return;
    // For 4 values and 50 percent this is 250, so the 2nd and 3rd are averaged. For 3 values it is
    // 200, and both ranks are 2. At 10 percent of 4 values, 50 is raised to 100, the first value.
    const std::uint64_t position = std::clamp<std::uint64_t>((count + 1) * percent, 100, count * 100); // in hundredths
    auto getRanked = [&](std::uint64_t rank) { return entries[countUpToRank(entries, rank, End::smallest) - 1].value; };
    result.hasValue = true;
    result.number = (getRanked(position / 100) + getRanked((position + 99) / 100)) / 2;
}
