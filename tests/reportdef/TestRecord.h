/*
 * Answers what formulas ask about the current record from values that a test has set, without a
 * database or a run of the report. set() keeps a copy of the bytes for a field. getFieldBytes()
 * hands out that copy, or evaluates the field's formula with this same object as the context, so
 * that a formula can read the other fields. Evaluations share one set of variables.
 */
#pragma once

#include "formulas/base/FLFormulaVariable.h"
#include "formulas/report/FLReportInterface.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// The values of one record, by field. Fields without one are null; formulas are evaluated.
class TestRecord final : public FLRecordContext {
public:
    // The count never deletes the object, so it has to outlive the references to it.
    void addRef() override { ++references; }
    void release() override { --references; } // it belongs to the test
    FLFormulaVariableValueSet* getVariableValueSet() override { return &m_variables; }
    void* getCurrentValueHolder() override { return nullptr; }
    KTCode getFieldBytes(FLRecord, FLField& field, const void*& bytes, KTRef<FLDataValue>&) override
    {
        // A formula goes before a value set for the same field. The bytes aren't copied: they
        // belong to the formula's result or to the stored value and hold until that is evaluated
        // or set again. A null pointer together with success means a null value.
        if (FLFormula* formula = field.getFormula()) {
            TRY(static_cast<RDFormulaFieldDefinitionBase*>(formula)->evaluate({KTRef<FLRecordContext>(this)}));
            bytes = formula->getResult().isPresent ? formula->getResult().bytes.data() : nullptr;
            return success;
        }
        auto found = m_values.find(&field);
        bytes = found == m_values.end() ? nullptr : found->second.data();
        return success;
    }
    KTCode getFieldValues(FLRecord, FLField&, FLFieldValues&) override { return success; }
    bool isInRepeatedGroupHeader() override { return false; }
    bool isOnFirstRecord() override { return true; }
    bool isOnLastRecord() override { return true; }
    std::uint16_t getDrillDownGroupLevel() override { return 0; }
    std::int32_t getHierarchyLevel(std::int32_t) override { return 1; }
    std::int32_t countHierarchicalChildren(std::int32_t) override { return 0; }

    // In the layout of the field's type: hundredths for a number.
    template <KTPlainValue T>
    void set(const FLField& field, T value)
    {
        auto* bytes = reinterpret_cast<const std::byte*>(&value);
        m_values[&field].assign(bytes, bytes + sizeof value);
    }
    void set(const FLField& field, const char16_t* text)
    {
        auto* bytes = reinterpret_cast<const std::byte*>(text);
        // The closing zero is stored too: "tea" takes (3 + 1) * 2 = 8 bytes.
        m_values[&field].assign(bytes, bytes + (std::char_traits<char16_t>::length(text) + 1) * sizeof *text);
    }

    int references = 0;

private:
    FLFormulaVariableValueSet m_variables {FLFormulaVariableValueSet::Kind::reading};
    std::unordered_map<const FLField*, std::vector<std::byte>> m_values;
};
