#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "values/RDValueType.h"

// The parts of a record. The first two are the stored parts, which the saved records keep.
enum class SRPart : std::uint8_t { database, formula, printTime };

// Where the value of one field lies in a record.
struct DSFieldPlace {
    static constexpr std::uint32_t noLongValue = UINT32_MAX;

    enum class Origin : std::uint8_t {
        stored,
        formulaOnDemand, // a print-time formula that depends on fields alone; it is evaluated when it is first read
        formulaInSequence, // any other print-time formula; it keeps the value of its last evaluation
        specialVariable,
        groupName,
        summary,
    };

    RDFieldDefinition* field = nullptr; // null for the key of a group in original order
    RDValueType type = RDValueType::none;
    SRPart part = SRPart::database;
    Origin origin = Origin::stored;
    std::uint16_t level = 0; // of a group name, a summary or a key
    std::uint32_t number = 0; // among the places of its part; in a stored part also its presence bit
    std::uint32_t offset = 0; // in its part, aligned for the type
    std::uint32_t size = 0; // of the slot; 0 for memos and pictures
    std::uint32_t longIndex = noLongValue; // texts, memos and pictures have a holder for values that exceed the slot
    const DSFieldPlace* stored = nullptr; // the field's place in a stored part: this one, another one or none
};

// What a layout is made for. The order within each list is kept.
struct DSLayoutFields {
    // Columns that are read for each record, memos and pictures among them, SQL expressions, and the summaries that the
    // server computes.
    std::vector<RDFieldDefinition*> database;
    std::vector<RDFieldDefinition*> recurringFormulas;
    // Formulas, special variables and summaries. Running totals have no place, and the groups bring their names.
    std::vector<RDFieldDefinition*> printTime;
    std::vector<const RDGroupOptions*> groups; // from level 1 on
};

// The places of all values in the records of one data set. A layout never changes: a change of the report leads to a
// new one, to which records and saved records adapt by themselves. It doesn't hold its fields; the report state does.
//
// A stored part begins with one presence bit for each place (a set bit means that there is a value). Constant fields
// have no place; see SRDataSourceRecord.
class DSRecordLayout {
public:
    struct Level {
        const DSFieldPlace* originalOrderKey = nullptr; // the group's position among its siblings, as int32u
        const DSFieldPlace* orderFormula = nullptr;
        std::uint32_t firstPrintTimePlace = 0; // the level's name and summaries
        std::uint32_t endPrintTimePlace = 0;
    };

    // Fails with versionMismatch when a field is listed twice for one part.
    static KTResult<std::shared_ptr<const DSRecordLayout>> create(const DSLayoutFields&);
    DSRecordLayout(const DSRecordLayout&) = delete;
    DSRecordLayout& operator=(const DSRecordLayout&) = delete;

    // Returns null for a field without a place. For a summary that the server computes it returns the print-time place.
    const DSFieldPlace* find(const RDFieldDefinition&) const;
    // The same for the field of a special variable.
    const DSFieldPlace* find(FLSpecialField::Kind kind) const
    {
        return m_specialPlaces[static_cast<std::size_t>(kind)];
    }
    std::span<const DSFieldPlace> getPlaces(SRPart part) const { return m_places[static_cast<std::size_t>(part)]; }
    std::uint32_t getLength(SRPart part) const { return m_lengths[static_cast<std::size_t>(part)]; } // bytes
    std::uint32_t getLongValueCount() const { return m_longValueCount; }
    std::span<const Level> getLevels() const { return m_levels; } // from level 0 on
    // The print-time places are ordered by origin, those of the levels last. This returns where an origin begins.
    std::uint32_t getFirstPrintTimePlace(DSFieldPlace::Origin) const;
    std::uint64_t getSerialNumber() const { return m_serialNumber; } // never 0, and never that of another layout

private:
    DSRecordLayout();
    void addStoredPlaces(const DSLayoutFields&);
    void addPrintTimePlaces(const DSLayoutFields&);
    void assignOffsets(SRPart);
    KTCode indexPlaces(const DSLayoutFields&);

    std::array<std::vector<DSFieldPlace>, 3> m_places;
    std::array<std::uint32_t, 3> m_lengths {};
    std::vector<Level> m_levels;
    std::unordered_map<const RDFieldDefinition*, const DSFieldPlace*> m_placeOfField;
    std::array<const DSFieldPlace*, FLSpecialField::kindCount> m_specialPlaces {};
    std::uint32_t m_longValueCount = 0;
    std::uint64_t m_serialNumber;
};

// Returns whether the groups of a level follow the order in which their records arrive. That holds for original order,
// and for Boolean conditions such as "every Yes", which compare a record with the one before it.
bool keepsArrivalOrder(const RDGroupOptions&);

// A field whose place is looked up once for each layout, for code that reads it from many records. It holds the field,
// and becomes empty when the field is removed from the report.
class DSBoundField final : public KTObject {
public:
    DSBoundField(RDFieldDefinition* field = nullptr)
        : m_field(*this, field)
    {
    }
    DSBoundField(const DSBoundField& other)
        : DSBoundField(other.get())
    {
    }
    DSBoundField& operator=(const DSBoundField&);

    RDFieldDefinition* get() const { return m_field.get(); }
    RDFieldDefinition* operator->() const { return get(); }
    RDFieldDefinition& operator*() const { return *get(); }
    explicit operator bool() const { return get() != nullptr; }
    bool operator==(const DSBoundField& other) const { return get() == other.get(); }

    const DSFieldPlace* findPlace(const DSRecordLayout& layout) const
    {
        if (layout.getSerialNumber() != m_layout) [[unlikely]]
            bind(layout);
        return m_place;
    }

    KTCode store(KTRecordArchive&) const; // as a field reference
    KTCode store(KTRecordArchive& archive) override { return std::as_const(*this).store(archive); }
    KTCode load(KTRecordArchive&);
    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    void bind(const DSRecordLayout&) const;

    RDFieldHold<> m_field;
    mutable std::uint64_t m_layout = 0; // the serial number of the layout that m_place belongs to
    mutable const DSFieldPlace* m_place = nullptr;
};
