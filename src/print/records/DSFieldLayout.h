#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"
#include "print/records/DSRecordLayout.h"

class SRRecord;

// One key by which records are sorted or grouped, or one column of the saved records.
struct SRFieldDescriptor {
    DSBoundField field; // empty for the key of a group in original order
    std::uint16_t originalOrderLevel = 0; // the level of that group
    RDValueType valueType = RDValueType::none;
    SRPart part = SRPart::database;
    VXSortDirection direction = vxAscendingOrder;
    std::uint32_t condition = 0; // the period of dates and times
    // The field is the order formula of a group whose other values form groups of their own. The next key counts only
    // for records with such values.
    bool isFirstOfPair = false;

    const DSFieldPlace* findPlace(const DSRecordLayout&) const; // in a stored part; null when there is none
    bool operator==(const SRFieldDescriptor&) const = default;
};

// The keys by which records are sorted, the most significant first.
struct DSFieldLayout {
    KTCase letterCase = KTCase::exact;
    std::vector<SRFieldDescriptor> descriptors;

    // Neither adds a key that is there already.
    void addGroup(const RDGroupOptions&, std::uint16_t level);
    void addSortField(RDFieldDefinition&, VXSortDirection);
    // Adds what tells the groups apart, even when they keep their order of arrival.
    void addGroupValues(const RDGroupOptions&);

    bool isEmpty() const { return descriptors.empty(); }
    bool uses(SRPart) const;
    bool operator==(const DSFieldLayout&) const = default;
};

// Turns the key fields of records into bytes that compare, as std::string does, in the order of the records. Records
// have equal bytes exactly when all their keys are equal. The sort and the totaller both use it, so they always agree.
class DSSortKeyMaker {
public:
    explicit DSSortKeyMaker(const DSFieldLayout&);

    KTCode append(std::string& key, SRRecord&);
    // Appends a value that no record holds.
    void appendValue(std::string& key, std::size_t descriptor, RDValueType, const void* value);

private:
    // Making a text's key is slow, and the texts of key fields tend to repeat.
    struct TextCache {
        struct Entry {
            std::u16string text;
            std::string key; // empty while the entry is unused
        };
        std::vector<Entry> entries; // by the hash of the text
        std::size_t misses = 0; // since it last grew
    };

    const std::string& getTextKey(TextCache&, std::u16string_view);

    DSFieldLayout m_layout;
    std::vector<TextCache> m_caches; // by descriptor
    std::string m_scratch;
};
