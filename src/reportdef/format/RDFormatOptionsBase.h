#pragma once

#include "reportdef/format/RDConditionFormulas.h"

// How a family of conditional formats is stored: the record of the plain values, then a reference for each formula.
struct RDFormatRecord {
    RecordType type;
    std::uint16_t level;
    KTRecordLayout (*values)();
    // Formatting-formula kinds in the order of the references. A kind that the table of properties doesn't have is
    // stored as an empty reference.
    std::span<const RDFormattingKind> references;
};

// A format whose properties may each have a formula that decides anew for every record: the plain values, and the
// formulas. All families of formats derive from this class; a caller that knows only a formula's kind needs no more.
//
// A property is named by its bit in the table: the low half for plain values, the high half for formulas. The mask
// tells which of them this format has, which lets a caller collect what several formats have in common.
class RDFormatOptionsBase {
public:
    virtual ~RDFormatOptionsBase() = default;
    RDFormatOptionsBase& operator=(const RDFormatOptionsBase&) = delete;

    RDFormatFamily getFamily() const { return m_family; }
    std::span<const RDFormatProperty> getProperties() const { return m_properties; }
    virtual const void* getPlainValues() const = 0; // the plain struct that the table of properties describes
    virtual void* changePlainValues() = 0;

    // --- Formulas. Kinds of other families, and kinds that only files may set, read as null and are not set.
    RDFormulaFieldDefinition* getConditionFormula(RDFormattingKind formattingKind) const;
    void setConditionFormula(RDFormulaFieldDefinition*, RDFormattingKind formattingKind);
    void setLoadedFormula(RDFormattingKind, RDFormulaFieldDefinition*); // of any kind; one that doesn't fit is dropped
    void removeFormula(RDFormattingKind kind) { m_formulas.set(kind, nullptr); } // of any kind that the format has
    const RDConditionFormulas& getFormulas() const { return m_formulas; }
    virtual KTCode attachConditionFormulas(RDFieldDefinition* formattedField);
    virtual KTCode attachConditionFormulasToObject(KTObject* owner, RDFieldDefinition* formattedField);
    virtual void visitConditionFormulas(RDFieldVisit&) const;
    // These clone or move the formulas of a format of the same family.
    void copyFormulas(const RDFormatOptionsBase&);
    void takeFormulas(RDFormatOptionsBase&);

    // --- Storage
    const RDFormatRecord& getRecord() const { return m_record; }
    virtual KTCode store(KTRecordArchive&) const;
    virtual KTCode load(KTRecordArchive&);
    KTCode storeWith(KTRecordArchive&, const void* plainValues) const; // stores these values instead
    virtual void dump(KTString& out) const; // values, then formulas

    // --- For designers: the properties that several formats have in common
    bool hasProperty(std::uint32_t bit) const { return (m_mask & bit) != 0; }
    bool compareProperty(std::uint32_t bit, const RDFormatOptionsBase& other) const; // true: they differ
    bool differsFrom(std::uint32_t bit, const RDFormatOptionsBase& other) const; // false when it isn't held here
    bool differsInOther(std::uint32_t bit, const RDFormatOptionsBase& other) const
    {
        return other.differsFrom(bit, *this);
    }
    bool keepCommon(std::uint32_t bit, const RDFormatOptionsBase& other); // drops it if it differs; true then

protected:
    RDFormatOptionsBase(RDFormatFamily, std::span<const RDFormatProperty>, const RDFormatRecord&);

    RDConditionFormulas m_formulas;

private:
    bool isReachable(RDFormattingKind formattingKind) const;

    std::span<const RDFormatProperty> m_properties;
    const RDFormatRecord& m_record;
    RDFormatFamily m_family;
    std::uint32_t m_mask; // all bits of the table in a new format
};
