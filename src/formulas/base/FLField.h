#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

class FLFormula;

enum class FLFieldKind : std::uint8_t {
    database,
    formula,
    customFunction,
    parameter,
    specialVariable,
    groupName,
    summary,
    runningTotal,
    sqlExpression,
};

// When the value of a field is known. The order is the order in time.
enum class FLFieldTime : std::uint8_t { constant, recurring, printTime };

// Returns the formula type of a value type, or none if formulas can't handle it (pictures, for example).
FLType formulaTypeOf(RDValueType);

// The interface through which formulas access a field definition.
class FLField {
public:
    virtual KTString getFormulaForm() const = 0; // as written in a formula: {Orders.Amount}, {@Total}
    virtual FLFieldKind getFieldKind() const = 0;
    virtual RDValueType getValueType() const = 0;
    virtual std::uint32_t getValueSize() const = 0; // bytes; texts with their terminating 0
    virtual FLFieldTime getEvaluationTime() const = 0;
    virtual bool holdsRanges() const { return false; }
    virtual bool holdsMultipleValues() const { return false; }

    // Every reference to a field counts as a use of it. FLFieldUse calls these automatically.
    virtual void addUse() = 0;
    virtual void removeUse() = 0;

    // These apply to certain kinds of fields only.
    virtual FLFormula* getFormula() { return nullptr; } // formulas and custom functions
    virtual FLField* getSummarizedField() const { return nullptr; } // summaries and running totals
    virtual bool dependsOn(const FLField&) const { return false; } // running totals
    virtual int getSpecialVariableKind() const { return -1; }
    virtual FLField* getConditionField() const { return nullptr; } // what a named group is made of
    virtual KTString getGridGroupName() const { return {}; } // empty: no group of a grid

protected:
    ~FLField() = default;
};

class FLFieldUse {
public:
    FLFieldUse() = default;
    explicit FLFieldUse(FLField* field)
        : m_field(field)
    {
        if (m_field)
            m_field->addUse();
    }
    FLFieldUse(const FLFieldUse& other)
        : FLFieldUse(other.m_field)
    {
    }
    FLFieldUse(FLFieldUse&& other) noexcept
        : m_field(std::exchange(other.m_field, nullptr))
    {
    }
    ~FLFieldUse()
    {
        if (m_field)
            m_field->removeUse();
    }
    FLFieldUse& operator=(FLFieldUse other) noexcept
    {
        std::swap(m_field, other.m_field);
        return *this;
    }

    FLField* get() const { return m_field; }
    FLField* operator->() const { return m_field; }
    FLField& operator*() const { return *m_field; }
    explicit operator bool() const { return m_field != nullptr; }

private:
    FLField* m_field = nullptr;
};

// The value of a field in one record, a default attribute, or the cell of a grid.
class FLDataValue {
public:
    virtual void addRef() = 0;
    virtual void release() = 0;

    // The bytes in the layout of the field's value type: hundredths as double, dates and times as i32, texts as
    // UTF-16 with a terminating 0. Null: there is no value.
    virtual KTCode getValueBuffer(const void*& buffer) = 0;
    virtual FLField* getFieldDefinition() const = 0;

protected:
    ~FLDataValue() = default;
};
