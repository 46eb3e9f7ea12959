#pragma once

#include "formulas/base/FLNode.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// A constant as a formula expert edits it: a simple value, a range, or an array of either.
class FormulaExpertValue {
public:
    // These return nothing for a node that is no constant, a type that is not simple, or a text that doesn't parse.
    static std::optional<FormulaExpertValue> fromFormulaNode(const FLNode&);
    static std::optional<FormulaExpertValue> fromText(std::u16string_view, FLType);
    static std::optional<FormulaExpertValue> fromDataValue(RDValueType, RDValueBytes);

    FLType getKind() const { return m_kind; }
    KTString getDisplayText() const;
    KTString getFormulaText(FLSyntax) const;

    bool isEqual(const FormulaExpertValue&) const; // a range or array equals only itself
    bool isGreaterThan(const FormulaExpertValue&, KTCase) const; // false for other kinds, Booleans, ranges and arrays

private:
    enum class Shape { simple, range, array };

    static std::optional<FormulaExpertValue> makeRange(const FLNode&, FLNodeKind boundKind);
    static std::optional<FormulaExpertValue> makeArray(FLType, const FLNode* list);
    const FormulaExpertValue* getLowerBound() const;
    const FormulaExpertValue* getUpperBound() const;
    bool isSingleValueRange() const;
    std::optional<std::int32_t> getWholeNumber() const;
    KTString getRangeDisplayText() const;
    KTString getRangeFormulaText(FLSyntax) const;

    Shape m_shape = Shape::simple;
    FLType m_kind = FLType::none;
    RDValueType m_type = RDValueType::none; // these two belong to a simple value
    RDValueBytes m_bytes;
    std::vector<FormulaExpertValue> m_parts; // the elements of an array, or the one or two bounds of a range
    std::uint8_t m_rangeFlags = 0;
};

// Returns the items of a list of arguments or elements; none for null.
std::vector<const FLNode*> getListItems(const FLNode* list);
