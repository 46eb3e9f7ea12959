#pragma once

#include "ktlib/objects/KTRef.h"
#include "print/records/DSRecordLayout.h"
#include "print/records/SRMemoValue.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"

class FLRecordContext;
class SRRecord;

// The number of a row among the saved records, in the order in which they were read.
struct SRRow {
    std::uint32_t index = 0;
    bool operator==(const SRRow&) const = default;
};

// What a record needs of its data source, to fill itself when a value is asked for.
class SRRecordSource {
public:
    virtual const std::shared_ptr<const DSRecordLayout>& getRecordLayout() = 0;
    // Fills both stored parts with the row at record.getViewPosition(); see SRSavedRecords::readRecord.
    virtual KTCode readStoredParts(SRRecord&) = 0;
    // Sets the summaries of the record's group at that level, if the group is complete; see
    // DSGroupNodeRef::copySummaryValuesToRecord.
    virtual KTCode computeSummaries(SRRecord&, std::uint16_t level) = 0;
    // Returns the name of the record's group, which is that of the group's first record where their texts differ.
    virtual KTResult<KTString> getGroupName(SRRecord&, std::uint16_t level, const RDGroupOptions&) = 0;
    // Evaluates a print-time formula for the record and returns its result. `context` is that of the caller and has the
    // record as its current one, or it is null; then the source makes a temporary one.
    virtual KTResult<const void*> evaluateFormula(SRRecord&, RDFormulaFieldDefinition&, FLRecordContext* context) = 0;
    // Returns the value of a field that has no place in the record: a constant or a parameter. Null for any other.
    virtual KTResult<const void*> getConstantValue(RDFieldDefinition&) = 0;
    virtual bool convertsNullFieldsToDefault() const = 0; // for database fields
    virtual bool convertsOtherNullsToDefault() const = 0;

protected:
    ~SRRecordSource() = default;
};

// The values that are computed while a record is printed. A copy serves as a snapshot; assigning to one that was used
// before allocates nothing.
class SRRecordValueSnapshot {
private:
    friend class SRRecord;
    enum class State : std::uint8_t { unknown, null, present, presentAndLong };

    std::uint64_t m_layout = 0; // serial number
    std::vector<std::byte> m_part;
    std::vector<State> m_states; // by place
    std::vector<RDValueBytes> m_longTexts; // by place; as many as were needed
    std::vector<std::uint64_t> m_groups; // by level: the group whose name and summaries these are, 0 for none
};

// One record while a report is read, totalled and printed. Its stored parts are read, and its summaries, group names
// and most print-time formulas computed, when a value is first asked for. Record objects are meant to be reused: moving
// one to another row allocates nothing.
class SRRecord final : public KTCounted<SRRecord> {
public:
    static constexpr std::uint32_t noNumber = UINT32_MAX;
    static constexpr std::uint16_t noLevel = 0xFFFF;

    static KTRef<SRRecord> create(SRRecordSource&); // the source must outlive every use of the record
    SRRecord(const SRRecord&) = delete;
    SRRecord& operator=(const SRRecord&) = delete;

    // Binds the record to a source and to its current layout. When either is a new one, all values are dropped.
    void setDataSource(SRRecordSource&);
    SRRecordSource& getDataSource() const { return *m_source; }
    const DSRecordLayout& getLayout() const { return *m_layout; }

    // --- Position and group state
    std::uint32_t recordNumber = noNumber; // in the order in which the report presents its records
    bool isEndOfData = false;
    bool isGroupStart = false;
    bool isGroupEnd = false;
    std::uint16_t groupStartLevel = 0; // the outermost level whose group starts here
    std::uint16_t groupEndLevel = 0;
    std::uint16_t markedLevel = noLevel; // the outermost level at which it is among the others of a specified order
    bool wasSkippedTo = false; // the data context jumped here, to the end of a group
    std::vector<std::int32_t> hierarchyLevels; // by group level: the group's depth in its hierarchy, or -1

    void setGroupStartLevel(std::uint16_t level) { isGroupStart = true, groupStartLevel = level; }
    void setGroupEndLevel(std::uint16_t level) { isGroupEnd = true, groupEndLevel = level; }
    void setHierarchyLevel(std::uint16_t level, std::int32_t depth);
    void clearPosition(); // resets all of the above; the values stay

    // The position in the data view, which is the order in which records were totalled.
    std::uint32_t getViewPosition() const { return m_viewPosition; }
    // Makes this another record: the stored parts will be read again, and formulas on demand evaluated again.
    void moveTo(std::uint32_t viewPosition);
    // The totaller names the group that the record belongs to at each level, by a number that no other group has. The
    // name and summaries of a level are kept for as long as that number stays the same.
    void setGroup(std::uint16_t level, std::uint64_t identity);
    void markAsOthers(std::uint16_t level); // its group holds what top N left over; valid until the next move
    bool isMarkedAsOthers(std::uint16_t level) const;

    // --- Reading values. The result is null for a null value, and valid until the record is moved or the value is set.
    // A null becomes the default of its type when the report's options say so. See evaluateFormula for `context`.
    KTResult<const void*> getValue(RDFieldDefinition&, FLRecordContext* context = nullptr);
    KTResult<const void*> getValue(const DSBoundField& field, FLRecordContext* context = nullptr)
    {
        const DSFieldPlace* place = field.findPlace(*m_layout);
        return place ? getValue(*place, context) : getValueWithoutPlace(field.get());
    }
    KTResult<const void*> getValue(const DSFieldPlace& place, FLRecordContext* context = nullptr)
    {
        if (place.part != SRPart::printTime && m_hasStoredParts && !m_hasLongValues && !isEndOfData) {
            const std::byte* part = m_parts[static_cast<std::size_t>(place.part)].data();
            if (isBitSet(part, place.number)) [[likely]]
                return static_cast<const void*>(part + place.offset);
        }
        return findValue(place, context);
    }
    // Like getValue, but a summary that the server computed is taken from the row, not from the totals.
    KTResult<const void*> getStoredValue(const DSBoundField& field)
    {
        const DSFieldPlace* place = field.findPlace(*m_layout);
        return place ? getValue(place->stored ? *place->stored : *place) : getValueWithoutPlace(field.get());
    }
    KTResult<std::span<const std::byte>> getBytes(RDFieldDefinition&); // with the length, as pictures need; empty: null
    KTResult<KTRef<FLDataValue>> getFieldValue(RDFieldDefinition&, FLRecordContext* context = nullptr); // a copy
    KTCode getGroupNameText(const RDGroupOptions&, KTString& name);

    // --- Filling the stored parts
    void beginRow(); // all stored values become null, and the parts count as read
    void clearPart(SRPart); // a stored part
    // A reader may write values and presence bits straight into a stored part after beginRow().
    std::span<std::byte> getPart(SRPart part) { return m_parts[static_cast<std::size_t>(part)]; }
    // Copies a value of any length but pictures into a place of any part.
    void setValue(const DSFieldPlace&, const void* value);
    void setBytes(const DSFieldPlace&, std::span<const std::byte>); // a memo with its terminating 0, or a picture
    SRMemoValue& setLongValue(const DSFieldPlace&); // marks the value as present; the caller fills the holder
    SRMemoValue* findLongValue(const DSFieldPlace&); // null unless the stored value is held outside its part

    // --- Print-time values
    void setFieldValue(const RDFieldDefinition&, const void* value); // ignores a field without a print-time place
    enum class Carry { withoutFormulas, withFormulas };
    // Takes over the special variables of another record, the names and summaries of the groups that both share, and
    // optionally the formulas that are evaluated in sequence. Other formulas are forgotten.
    void carryPrintTimeValues(const SRRecord&, Carry);
    void clearComputedValues(); // the formulas on demand
    const SRRecordValueSnapshot& saveValues() const { return m_printTime; }
    void restoreValues(const SRRecordValueSnapshot&); // ignores one of another layout

private:
    using State = SRRecordValueSnapshot::State;

    SRRecord() = default;

    KTResult<const void*> getValueWithoutPlace(RDFieldDefinition*);
    KTResult<const void*> findValue(const DSFieldPlace&, FLRecordContext*);
    KTResult<const void*> findStoredValue(const DSFieldPlace&);
    KTResult<const void*> findPrintTimeValue(const DSFieldPlace&, FLRecordContext*);
    KTCode readStoredParts();
    KTCode compute(const DSFieldPlace&, FLRecordContext*);
    void setPrintTimeValue(const DSFieldPlace&, const void* value);
    void forgetPrintTimeValues(std::uint32_t firstPlace, std::uint32_t endPlace);
    void copyPrintTimeValues(const SRRecord&, std::uint32_t firstPlace, std::uint32_t endPlace);

    SRRecordSource* m_source = nullptr;
    std::shared_ptr<const DSRecordLayout> m_layout;
    std::array<std::vector<std::byte>, 2> m_parts; // the stored ones
    std::vector<SRMemoValue> m_longValues; // of the stored parts, by long index
    SRRecordValueSnapshot m_printTime;
    std::uint32_t m_viewPosition = noNumber;
    std::uint32_t m_othersLevels = 0; // one bit for each level
    bool m_hasStoredParts = false;
    bool m_hasLongValues = false; // a holder may be in use
};
