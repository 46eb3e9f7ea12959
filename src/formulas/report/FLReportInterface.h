#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/objects/KTRef.h"

class RDBusinessCalendar;

// The cursor through which formulas reach the record that is evaluated. It is reference-counted.
class FLRecordContext {
public:
    virtual void addRef() = 0;
    virtual void release() = 0;

    virtual FLFormulaVariableValueSet* getVariableValueSet() = 0;
    virtual void* getCurrentValueHolder() = 0;
    virtual KTCode getFieldBytes(FLRecord, FLField&, const void*& bytes, KTRef<FLDataValue>& holder) = 0;
    virtual KTCode getFieldValues(FLRecord, FLField&, FLFieldValues& out) = 0;
    virtual const FLFieldValues* findParameterValues(FLField&) { return nullptr; }
    virtual bool isInRepeatedGroupHeader() = 0;
    virtual bool isOnFirstRecord() = 0;
    virtual bool isOnLastRecord() = 0;
    virtual std::uint16_t getDrillDownGroupLevel() = 0;
    virtual std::int32_t getHierarchyLevel(std::int32_t groupingLevel) = 0; // from 1 on
    virtual std::int32_t countHierarchicalChildren(std::int32_t groupLevel) = 0;

protected:
    ~FLRecordContext() = default;
};

// The part of a report's formula interface that needs no report definition: records, conditions of groups, the
// calendar and new names. The report's own interface adds fields and groups.
class FLReportInterface : public FLFormulaInterface {
public:
    FLReportInterface();

    // The record that formulas see, or null between evaluations. Code that evaluates a formula during another
    // evaluation must restore the previous context.
    FLRecordContext* getEvaluationContext() const { return m_context.get(); }
    void setEvaluationContext(KTRef<FLRecordContext> context) { m_context = std::move(context); }
    void setEvaluationOwner(FLFormulaVariableValueSet* sharedVariables) { m_sharedVariables = sharedVariables; }

    // The variables of the report.
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&, bool threadSafe); // initialises the interface, too

    FLFormulaVariableManager* getSharedVariableManager() override;
    FLUserFunctionManager* getSharedUserFunctionManager() override;
    FLFormulaVariableValueSet* getVariableValueSet() override;
    FLFormulaVariableValueSet* getEvaluationOwner() override { return m_sharedVariables; }

    std::optional<std::uint32_t> findDateGroupCondition(std::u16string_view name) override;
    std::optional<std::uint32_t> findTimeGroupCondition(std::u16string_view name) override;
    std::optional<std::uint32_t> findDateTimeGroupCondition(std::u16string_view name) override;
    std::optional<std::uint32_t> findBooleanGroupCondition(std::u16string_view name) override;
    bool hasContextUnlessDocumentFlag(bool flag) override { return m_context && (flag || !hasDocumentFlag()); }
    bool hasContextAndFlag(bool flag) override { return m_context && flag; }

    // Without a context there is no value, no position and no level.
    KTCode getFieldBytes(FLRecord, FLField&, const void*& bytes, KTRef<FLDataValue>& holder) override;
    KTCode getFieldValues(FLRecord, FLField&, FLFieldValues& out) override;
    const FLFieldValues* findParameterValues(FLField& field) override
    {
        return m_context ? m_context->findParameterValues(field) : nullptr;
    }
    bool isInRepeatedGroupHeader() override { return m_context && m_context->isInRepeatedGroupHeader(); }
    bool isOnFirstRecord() override { return m_context && m_context->isOnFirstRecord(); }
    bool isOnLastRecord() override { return m_context && m_context->isOnLastRecord(); }
    KTResult<std::uint16_t> getDrillDownGroupLevel() override;
    KTResult<std::int32_t> getHierarchyLevel(std::int32_t groupingLevel) override;
    KTResult<std::int32_t> countHierarchicalChildren(std::int32_t groupLevel) override;
    void* getCurrentValueHolder() override { return m_context ? m_context->getCurrentValueHolder() : nullptr; }
    FLDataValue* findGridValue(FLGridContext*, std::u16string_view name) override;

    bool hasBusinessCalendar() override { return getBusinessCalendar() != nullptr; }
    KTCode getNextBusinessDays(std::int32_t start, std::int32_t count, std::vector<std::int32_t>& out) override;
    KTResult<bool> isBusinessDay(std::int32_t date) override;

    KTCode checkNewCustomFunctionName(std::u16string_view name) override;

protected:
    virtual FLFormulaInterface* getMainReport() { return nullptr; } // null in the main report itself
    virtual const RDBusinessCalendar* getBusinessCalendar() { return nullptr; }
    virtual bool hasDocumentFlag() { return false; } // keeps the values of parameters out of compiled formulas

private:
    KTRef<FLRecordContext> m_context;
    FLFormulaVariableValueSet* m_sharedVariables = nullptr;
    KTRef<FLFormulaVariableValueSet> m_ownVariables; // when no context brings others
};
