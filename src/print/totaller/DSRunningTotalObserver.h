#pragma once

#include "formulas/report/FLReportInterface.h"
#include "print/totaller/DSCollectedValues.h"
#include "print/totaller/DSSummaryValueArray.h"

// What running totals need of the data context that walks the records.
class DSRecordCursor : public FLRecordContext {
public:
    virtual SRRecord* getPreviousRecord() = 0; // null at the first record
    virtual SRRecord* getCurrentRecord() = 0;
    // Returns a second cursor at the same position, without an observer and with its own copy of the variables.
    virtual KTResult<KTRef<DSRecordCursor>> createLookAhead() = 0;
    virtual KTCode moveAhead() = 0; // to the next record, skipping none

protected:
    ~DSRecordCursor() = default;
};

// The running totals of a report with their conditions, as they were defined when the run began.
class DSRunningTotalInfoList {
public:
    static KTResult<std::shared_ptr<const DSRunningTotalInfoList>> create(
        std::span<RDRunningTotalFieldDefinition* const>, KTCase);

    struct Condition;
    ~DSRunningTotalInfoList();

private:
    friend class DSRunningTotalObserver;
    friend class DSGroupSummaryValues;

    DSRunningTotalInfoList();

    DSSummaryInfoList m_summaries;
    std::vector<Condition> m_evaluateConditions;
    std::vector<Condition> m_resetConditions;
};

// The state of all running totals at one record. Pages keep a copy of it; assigning to one that was used before
// allocates nothing.
class DSGroupSummaryValues {
public:
    DSGroupSummaryValues() = default; // no running totals
    explicit DSGroupSummaryValues(std::shared_ptr<const DSRunningTotalInfoList> list);

private:
    friend class DSRunningTotalObserver;

    // Results are computed only for those totals that somebody reads.
    struct Totals {
        DSSummaryValueArray values; // but for those that pick their result from all values
        std::vector<DSCollectedValues> collected; // these, by their slot
        DSSummaryValueArray periodTotals; // the bases of percentages, computed ahead
    };

    std::shared_ptr<const DSRunningTotalInfoList> m_list;
    Totals m_current;
    Totals m_previous; // at the previous record
    bool m_hasPrevious = false;
};

// Computes the running totals while a data context moves from record to record.
class DSRunningTotalObserver {
public:
    explicit DSRunningTotalObserver(std::shared_ptr<const DSRunningTotalInfoList> = {});

    const DSGroupSummaryValues& getValues() const { return m_state; }
    void copyValues(const DSGroupSummaryValues& values) { m_state = values; }

    KTCode recordChanged(DSRecordCursor&); // call it once for each record, when its group flags are known
    // Returns null when there is no value. The bytes are valid until that total is asked for again at the same record.
    const void* getValue(const RDFieldDefinition& field) { return getValue(field, m_state.m_current, m_bytes); }
    const void* getPreviousValue(const RDFieldDefinition&); // at the previous record

private:
    using Totals = DSGroupSummaryValues::Totals;
    struct Values {
        const void* value = nullptr;
        const void* secondValue = nullptr;
    };
    enum class Period : bool { begins, goesOn };
    KTResult<bool> isMet(const DSRunningTotalInfoList::Condition&, std::size_t index, DSRecordCursor&) const;
    KTResult<Values> readValues(std::size_t index, DSRecordCursor&, Period) const; // nulls if the record doesn't count
    KTCode add(std::size_t index, Values);
    void clear(std::size_t index);
    KTCode computePeriodTotal(std::size_t index, DSRecordCursor&);
    const void* getValue(const RDFieldDefinition&, const Totals&, std::vector<RDValueBytes>&);

    DSGroupSummaryValues m_state;
    DSSummaryValue m_value;
    DSSummaryValue m_base;
    std::vector<RDValueBytes> m_bytes; // by running total
    std::vector<RDValueBytes> m_previousBytes;
};
