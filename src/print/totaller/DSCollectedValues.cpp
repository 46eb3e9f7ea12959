/*
 * Stores the values of a running total in a list that copies share, each copy seeing the range
 * from m_first to m_end. Adding appends to the list, or just moves m_end when the same value is
 * already there; a different value gives the copy a list of its own. count adapts one shared
 * counted list to the range of whoever asks.
 */
#include "print/totaller/DSCollectedValues.h"

#include "print/totaller/DSCountedValueList.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// The values in the order of the records.
struct DSCollectedValues::List {
    union Value {
        // A fixed size above 8 would overflow this.
        std::array<std::byte, 8> bytes; // of any type with a fixed size
        const std::u16string* text; // in `texts`
    };

    static const void* read(RDValueType type, const Value& value)
    {
        return isTextType(type) ? static_cast<const void*>(value.text->c_str()) : value.bytes.data();
    }
    void add(RDValueType type, const void* value)
    {
        Value& added = values.emplace_back();
        // Elements of an unordered_set keep their address when it grows, so the pointer stays
        // valid, and equal texts are stored once.
        if (isTextType(type))
            added.text = &*texts.emplace(textOfValue(value)).first;
        else
            std::memcpy(added.bytes.data(), value, getFixedValueSize(type));
    }

    std::vector<Value> values;
    std::unordered_set<std::u16string> texts;
    std::shared_ptr<DSCountedValueList> counted; // of the values from countedFirst to countedEnd
    std::size_t countedFirst = 0;
    std::size_t countedEnd = 0;
};

static bool areSame(RDValueType type, const void* a, const void* b)
{
    return isTextType(type) ? textOfValue(a) == textOfValue(b) : std::memcmp(a, b, getFixedValueSize(type)) == 0;
}

// Whoever goes back to an earlier page walks over the same records again, and mostly finds the same values.
void DSCollectedValues::add(RDValueType type, const void* value)
{
    if (!m_list)
        m_list = std::make_shared<List>();
    const bool isKnown = m_end < m_list->values.size();
    if (isKnown && !areSame(type, List::read(type, m_list->values[m_end]), value)) {
        // Other copies still refer to the old list, so it is left unchanged. Only this copy's
        // range moves: 3 to 5 becomes 0 to 2 before the new value is added.
        auto own = std::make_shared<List>();
        for (std::size_t i = m_first; i < m_end; ++i)
            own->add(type, List::read(type, m_list->values[i]));
        m_list = std::move(own);
        m_end -= std::exchange(m_first, 0);
        m_list->add(type, value);
    } else if (!isKnown) {
        m_list->add(type, value);
    }
    ++m_end;
}

DSCountedValueList* DSCollectedValues::count(const DSSummaryInfo& info) const
{
    if (m_first == m_end)
        return nullptr;
    List& list = *m_list;
    // Values are added or removed only at the end, so another start needs a new list.
    if (!list.counted || list.countedFirst != m_first) {
        list.counted = DSCountedValueList::create(info);
        list.counted->keepAllValues();
        list.countedFirst = list.countedEnd = m_first;
    }
    auto read = [&](std::size_t index) { return List::read(info.inputType, list.values[index]); };
    while (list.countedEnd < m_end)
        list.counted->add(read(list.countedEnd++));
    // Going back from an end of 10 to 8 removes the values 9 and 8.
    while (list.countedEnd > m_end)
        list.counted->remove(read(--list.countedEnd));
    // The list keeps ownership, and the next count by any copy may change the result.
    return list.counted.get();
}
