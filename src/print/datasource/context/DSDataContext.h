#pragma once

#include "ktlib/objects/KTRef.h"
#include "print/Forward.h"
#include "print/datasource/context/DSRecordPosition.h"
#include "print/records/SRRecord.h"
#include "print/totaller/DSGroupNodeRef.h"
#include "print/totaller/DSRunningTotalObserver.h"

// The cursor over the records of a data source. It holds the previous, the current and the next record, works out from
// them where groups start and end, and is the context in which formulas see field values.
//
// Group level 0 is the whole report and 1 the outermost group. A record that starts groups at level s starts all groups
// from s inwards; the same goes for their end.
//
// When its data source is destroyed, the context is at the end of data.
class DSDataContext final : public KTObject, public KTCounted<DSDataContext, DSRecordCursor> {
public:
    static KTRef<DSDataContext> create(DSDataSourceBase&); // without records; call moveTo next

    DSDataSourceBase* getDataSource() const { return m_dataSource; } // null once it was destroyed

    // --- Set by page generation and export
    bool isFormattingPages = false;
    bool includesFieldValues = false;
    bool isInHeader = false; // of a page or a group
    bool isRepeatedHeader = false; // the result of InRepeatedGroupHeader
    std::uint32_t groupLevel = 0; // the level that is being formatted; part of the position

    // --- Moving. With `lastLevel`, the records inside a group of that level are skipped: its first record is followed
    // by its last. A null sink means that of the data source.
    using LastLevel = std::optional<std::uint16_t>;
    // Also restores the formula variables: to the given values, or to those with which the run starts to print.
    KTCode moveTo(const DSRecordPosition&, const FLFormulaVariableValueSet* variables = nullptr,
        DSStatusSink* = nullptr, LastLevel = {});
    KTCode moveToKeepingVariables(const DSRecordPosition&, DSStatusSink* = nullptr, LastLevel = {});
    KTCode moveToNextRecord(DSStatusSink* = nullptr, LastLevel = {}); // stops at the record's own level, if it has one
    // The move of page generation. It first evaluates the formulas whose values Previous() will ask for.
    KTCode advanceRecord(DSStatusSink* = nullptr, LastLevel = {});
    void savePosition(DSRecordPosition&) const;

    // --- The current record
    SRRecord* getCurrentRecord() override { return m_current.get(); }
    std::uint32_t getRecordNumber() const; // from 0, in report order
    std::uint32_t getGroupNumber() const { return m_groupCounter; } // from 0; a new group at any level counts
    bool isEndOfData() const { return !m_current || m_current->isEndOfData; }
    bool isLastRecordShown() const; // true only for a report without records
    bool isGroupStart() const { return m_current && m_current->isGroupStart; }
    bool isGroupEnd() const { return m_current && m_current->isGroupEnd; }
    std::uint16_t getGroupStartLevel() const { return m_current ? m_current->groupStartLevel : 0; }
    std::uint16_t getGroupEndLevel() const { return m_current ? m_current->groupEndLevel : 0; }
    std::optional<std::uint16_t> getRecordGroupLevel() const; // the level at which its group is shown collapsed
    void markGroupBoundaries(); // makes it start and end groups; for a report without records

    // --- Groups
    KTResult<std::optional<DSGroupNodeRef>> getGroupNode(std::uint16_t level);
    KTResult<DSGroupPath> getGroupPath(std::uint16_t level);
    KTResult<KTString> getGroupName(std::uint16_t level);
    // These return `recordNumber` itself when its group can't be found.
    std::uint32_t getGroupEndRecord(std::uint32_t recordNumber, std::uint16_t level);

    // Returns the cross-tab's result for the group around the current record, and reads that group to its end if need
    // be. The grid is null for a cross-tab without summaries, and when the run was cancelled.
    KTResult<std::shared_ptr<const DSCrossTabGrid>> getCrossTabGrid(const RDCrossTabObject&);

    // --- Hierarchical groups
    struct HierarchyDepth {
        std::int32_t depth = 0;
        bool isFound = true;
        std::int32_t closingCount = 0; // the hierarchy levels that end after the current record
    };
    std::int32_t getHierarchyPosition(std::uint16_t level) const; // -1 when there is none
    void setHierarchyPosition(std::uint16_t level, std::int32_t position);
    HierarchyDepth getHierarchyDepth(std::uint16_t level);
    // Until it is left, and at most until the next move, values come from the last record of the hierarchy node at that
    // position.
    KTCode selectHierarchyRecord(std::uint16_t level, std::int32_t position);
    void leaveHierarchyRecord();
    bool isHierarchyRecordRejected() const { return m_isHierarchyRecordRejected; } // its footer is to be skipped

    // --- Values. Bytes have the layout of the field's value type; null means no value.
    // This is the way for values that are used at once: it allocates nothing. The bytes stay valid until the context
    // moves or evaluates the formulas of a section.
    KTResult<const void*> getValueBytes(RDFieldDefinition&, FLRecord = FLRecord::current);
    // The same for the current record, without looking the field up.
    KTResult<const void*> getValueBytes(const DSBoundField& field)
    {
        SRRecord* record = getValueRecord();
        if (const DSFieldPlace* place = record ? field.findPlace(record->getLayout()) : nullptr) [[likely]]
            return record->getValue(*place, this);
        return field ? getValueOutsideRecord(*field.get(), FLRecord::current) : static_cast<const void*>(nullptr);
    }
    KTResult<std::span<const std::byte>> getPictureBytes(RDFieldDefinition&); // empty for null
    // Returns a copy that can be kept, or null.
    KTResult<KTRef<FLDataValue>> getFieldValue(RDFieldDefinition&, FLRecord = FLRecord::current);
    void setFieldValue(const RDFieldDefinition&, const void* bytes); // of a print-time field in the current record

    void setPageNumber(std::uint32_t);
    void setTotalPageCount(std::optional<std::uint32_t> total, std::uint32_t page); // also "Page N of M"
    // Evaluates the print-time formulas that are due when the section is formatted.
    KTCode evaluatePassFormulas(const RDSection&);

    // The print-time values of the current record, for a section that is continued on the next page.
    void saveRecordValues(SRRecordValueSnapshot&) const;
    void restoreRecordValues(const SRRecordValueSnapshot&);

    // --- Formula variables
    // Sets them to the given values, or to those with which the run starts to print.
    KTCode prepareFormulaVariables(const FLFormulaVariableValueSet* values = nullptr);
    // Returns a copy of their current values, optionally of the listed variables only.
    KTResult<KTRef<FLFormulaVariableValueSet>> createFormulaVariable(
        FLFormulaVariableValueSet::Kind, const std::vector<FLFormulaVariable*>* only = nullptr);

    // --- Running totals
    // The observer is notified after each move to the next record, but not by moveTo.
    void setRecordObserver(std::shared_ptr<DSRunningTotalObserver> observer) { m_observer = std::move(observer); }
    DSRunningTotalObserver* getRecordObserver() const { return m_observer.get(); }
    KTCode notifyRecordObserver() { return m_observer && !isEndOfData() ? m_observer->recordChanged(*this) : success; }

    // --- Around the cursor
    bool checkCancel(); // see DSDataSourceBase::checkForInterruption

    // --- DSRecordCursor
    SRRecord* getPreviousRecord() override { return m_previous.get(); }
    KTResult<KTRef<DSRecordCursor>> createLookAhead() override;
    KTCode moveAhead() override;

    // --- FLRecordContext
    FLFormulaVariableValueSet* getVariableValueSet() override { return m_variables.get(); }
    void* getCurrentValueHolder() override;
    KTCode getFieldBytes(FLRecord, FLField&, const void*& bytes, KTRef<FLDataValue>& holder) override;
    KTCode getFieldValues(FLRecord, FLField&, FLFieldValues& out) override;
    const FLFieldValues* findParameterValues(FLField&) override;
    bool isInRepeatedGroupHeader() override { return isRepeatedHeader; }
    bool isOnFirstRecord() override { return !m_previous; }
    bool isOnLastRecord() override { return !m_next || m_next->isEndOfData; }
    std::uint16_t getDrillDownGroupLevel() override;
    std::int32_t getHierarchyLevel(std::int32_t groupingLevel) override;
    std::int32_t countHierarchicalChildren(std::int32_t groupLevel) override;

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    friend class DSFormulaContexts; // those of a data source, with variables of their own
    friend class DSRecordVisit;

    friend KTCounted;
    enum class Selection : bool { skipped, tested };

    DSDataContext(DSDataSourceBase&, KTRef<FLFormulaVariableValueSet> variables);
    ~DSDataContext() override;

    // Moving (DSDataContext.cpp)
    KTCode position(const DSRecordPosition&, DSStatusSink*, LastLevel);
    KTResult<KTRef<SRRecord>> restoreRecord(const DSRecordPosition::Entry&, std::uint32_t shownNumber, DSStatusSink*);
    KTCode step(DSStatusSink*, LastLevel);
    KTCode readRecord(SRRecord&, std::uint32_t number, Selection, DSStatusSink*);
    KTCode readNext(DSStatusSink*, LastLevel);
    void deriveGroupEnd();
    void dropRecords();
    std::optional<DSGroupNodeRef> findGroup(std::uint16_t level, std::uint32_t recordNumber);

    // Values (DSDataContextValues.cpp)
    SRRecord* getValueRecord() const { return m_hierarchyRecord ? m_hierarchyRecord.get() : m_current.get(); }
    SRRecord* getRecord(FLRecord) const;
    KTResult<const void*> getValueOutsideRecord(RDFieldDefinition&, FLRecord);
    void setNumber(SRRecord&, FLSpecialField::Kind, std::optional<std::uint32_t>);
    void numberCurrentRecord();
    void setContentLocale(SRRecord&);

    DSDataSourceBase* m_dataSource;
    DSDataSource* m_reader; // of m_dataSource
    KTRef<FLFormulaVariableValueSet> m_variables;
    KTRef<SRRecord> m_previous;
    KTRef<SRRecord> m_current;
    KTRef<SRRecord> m_next;
    KTRef<SRRecord> m_hierarchyRecord; // while it is set, it supplies the values of the current record
    std::shared_ptr<DSRunningTotalObserver> m_observer;
    std::uint32_t m_recordCounter = 0;
    std::uint32_t m_groupCounter = 0;
    bool m_isHierarchyRecordRejected = false;
};
