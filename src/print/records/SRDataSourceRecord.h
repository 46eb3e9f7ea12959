#pragma once

#include "print/records/DSRecordLayout.h"
#include "reportdef/fieldmgr/RDTypedValue.h"

// The values that are the same for every record: constant columns, constant formulas and constant special variables.
// They are kept by field and in their real length, so they outlast changes of the layout.
class SRDataSourceRecord {
public:
    bool has(const RDFieldDefinition&) const; // also true for a value that was set to null
    // Returns null for a null value, a value that was never set, or one that was set when the field had another type.
    const void* getValue(const RDFieldDefinition&) const;
    void setValue(RDFieldDefinition&, const void* value);
    void remove(const RDFieldDefinition& field) { m_values.erase(&field); }
    void clear() { m_values.clear(); }
    // Drops the values of the fields that pass the test, and with them the holds on these fields.
    void removeIf(const std::function<bool(const RDFieldDefinition&)>&);
    bool isEmpty() const { return m_values.empty(); }
    std::size_t getSize() const // of all values, in bytes
    {
        std::size_t size = 0;
        for (const auto& [field, value] : m_values)
            size += value.bytes.size();
        return size;
    }

    // The values with references to their fields, inside a record of the caller.
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);

private:
    struct Value {
        DSBoundField field;
        RDValueType type = RDValueType::none;
        RDValueBytes bytes;
    };

    std::unordered_map<const RDFieldDefinition*, Value> m_values;
};
