#pragma once

#include "ktlib/base/KTResult.h"
#include "values/designers/PFTextToValue.h"

// A value that a parameter offers.
struct CPromptValueData {
    std::vector<std::byte> value; // in the layout of the list's type
    KTString valueText; // the value as it is displayed, which is its key in the list
    KTString description;

    KTString getDisplayText() const { return description.isEmpty() ? valueText : valueText + u" - " + description; }
};

// A list of values of one type with their descriptions, which can be kept in a text file:
//
//   %%%%Sort<tab>na            aa, ad, na, nd, da or dd: the sort methods from 1 to 6
//   %%%%ShowDescOnly<tab>1
//   value<tab>description
//
// Files are written in UTF-16 with a byte-order mark. One without a mark is read in the system's code page.
class CPickList {
public:
    enum class SortMethod : std::int32_t {
        none,
        textAscending,
        textDescending,
        numberAscending,
        numberDescending,
        dateAscending,
        dateDescending,
        unordered,
    };

    RDValueType valueType = RDValueType::none;
    bool showsDescriptionOnly = false;
    bool isSortedByDescription = false;
    bool ignoresCase = false; // in sorting

    SortMethod getSortMethod() const { return m_sortMethod; }
    void setSortMethod(std::int32_t); // an unknown one becomes `none`

    // Returns the entries in the order of the sort method. Those that it can't tell apart stay as they were added.
    std::vector<CPromptValueData> getEntries() const;
    // Replaces an entry with the same text. Returns false for a value that has no text.
    bool addValue(std::span<const std::byte> value, KTString description);
    void removeAll(); // also resets the type and the flags, but not the sort method

    // An empty path does nothing. Loading adds to the entries, and skips lines that hold no value of the type.
    KTCode loadFromPath(const KTString& path);
    KTCode saveToPath(const KTString& path) const; // a failure leaves an earlier file as it was

private:
    struct Entry {
        CPromptValueData data;
        std::size_t age; // counts up as entries are added
    };

    void addLine(std::u16string_view valueText, KTString description);
    std::optional<double> getSortNumber(const CPromptValueData&) const;

    SortMethod m_sortMethod = SortMethod::none;
    std::unordered_map<KTString, Entry> m_entries; // by their value text
    std::size_t m_nextAge = 0;
};
