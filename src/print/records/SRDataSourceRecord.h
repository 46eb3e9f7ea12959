#pragma once

#include "print/records/SRStoredLayout.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

class RDFormulaFieldDefinition;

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

    // --- The two images that the report file has of it. Each begins with presence bits.
    // The values of the constant formulas follow each other in their real length, so each record places them itself.
    SRStoredPart placeFormulas(std::span<RDFormulaFieldDefinition* const>) const;
    RDValueBytes makeImage(const SRStoredPart&) const;
    RDValueBytes makeColumnImage(const SRStoredLayout&) const; // the constant columns and the special fields
    KTCode loadFormulaImage(std::span<const std::byte>, const SRStoredPart&);
    KTCode loadColumnImage(std::span<const std::byte>, const SRStoredPart&); // special fields are computed anew

private:
    struct Value {
        DSBoundField field;
        RDValueType type = RDValueType::none;
        RDValueBytes bytes;
    };

    void writeValues(std::span<std::byte> image, const SRStoredPart&) const;
    KTResult<std::size_t> loadValue(std::span<const std::byte> image, const SRStoredPart::Column&, std::size_t offset);

    std::unordered_map<const RDFieldDefinition*, Value> m_values;
};
