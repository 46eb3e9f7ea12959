#pragma once

#include "formulas/base/FLFormulaValue.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/calendar/KTCalendar.h"

class KTRecordArchive;
struct KTRecordLayout;

// A constant that highlighting compares with, of one of the types that fields have.
class HighlightingValue {
public:
    HighlightingValue() = default; // an empty value, for load()
    // Returns nothing for types without such values, such as memos. Without data it returns the type's initial value.
    static std::optional<HighlightingValue> create(RDValueType, const void* data = nullptr);

    RDValueType getValueType() const;
    bool isOfType(RDValueType) const; // also true when it can be converted
    bool isNumeric() const { return m_value.isNumeric(); }
    bool isDateWithoutTime() const { return m_value.kind == FLValueKind::dateTime && m_value.time == noTime; }
    bool convertTo(RDValueType);

    bool isEqual(const HighlightingValue&, bool caseSensitive = false) const;
    bool isLess(const HighlightingValue&, bool caseSensitive = false) const;
    KTString getDisplayText() const;
    KTString getFormulaText() const; // as a literal

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&); // the next value, whatever its type

private:
    struct Row;
    static std::span<const Row> getRows(); // the kinds of values and their records

    FLFormulaValue m_value;
    bool m_isInteger = false; // a number without decimals
};

KTString textToFormulaText(KTString); // in quotes
