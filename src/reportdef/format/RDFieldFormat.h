#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/format/RDFormatOptionsBase.h"
#include "values/RDFieldFormatInstance.h"
#include "values/RDFormatBasis.h"

class RDFieldFormat;

// One part of a field's format. Its values are kept by the whole format.
class RDFieldFormatPart : public RDFormatOptionsBase {
public:
    const void* getPlainValues() const override;
    void* changePlainValues() override;

protected:
    RDFieldFormatPart(RDFieldFormat& whole, RDFormatFamily family, std::span<const RDFormatProperty> properties,
        const RDFormatRecord& record)
        : RDFormatOptionsBase(family, properties, record)
        , m_whole(whole)
    {
    }

    RDFieldFormat& m_whole;

private:
    friend class RDFieldFormat;
    virtual const void* findIn(const RDFieldFormatInstance&) const = 0;
};

template <typename Instance>
class RDFieldSubFormat final : public RDFieldFormatPart {
public:
    const Instance& get() const;
    const Instance* operator->() const { return &get(); }
    Instance& change();
    void assign(const RDFieldSubFormat& other) // with its formulas
    {
        if (this == &other)
            return;
        change() = other.get();
        copyFormulas(other);
    }

private:
    friend class RDFieldFormat;
    RDFieldSubFormat(RDFieldFormat& whole, Instance RDFieldFormatInstance::*part, RDFormatFamily family,
        const RDFormatRecord& record)
        : RDFieldFormatPart(whole, family, Instance::getProperties(), record)
        , m_part(part)
    {
    }
    const void* findIn(const RDFieldFormatInstance& values) const override { return &(values.*m_part); }

    Instance RDFieldFormatInstance::*m_part;
};
using RDCommonFieldFormat = RDFieldSubFormat<RDCommonFieldFormatInstance>;
using RDNumericFieldFormat = RDFieldSubFormat<RDNumericFieldFormatInstance>;
using RDBooleanFieldFormat = RDFieldSubFormat<RDBooleanFieldFormatInstance>;
using RDDateFieldFormat = RDFieldSubFormat<RDDateFieldFormatInstance>;
using RDTimeFieldFormat = RDFieldSubFormat<RDTimeFieldFormatInstance>;
using RDDateTimeFieldFormat = RDFieldSubFormat<RDDateTimeFieldFormatInstance>;
using RDStringFieldFormat = RDFieldSubFormat<RDStringFieldFormatInstance>;

// How the values of a field are turned into text, for every type that they may have.
//
//   format.number->decimalPlaces              reads
//   format.number.change().setDecimalPlaces(2) writes
class RDFieldFormat final {
public:
    using Values = std::shared_ptr<const RDFieldFormatInstance>;

    RDFieldFormat();
    explicit RDFieldFormat(const RDFieldFormatInstance& values)
        : RDFieldFormat(std::make_shared<RDFieldFormatInstance>(values))
    {
    }
    RDFieldFormat(const RDFieldFormat&); // clones the formulas
    RDFieldFormat& operator=(const RDFieldFormat&);

    RDCommonFieldFormat common;
    RDNumericFieldFormat number;
    RDNumericFieldFormat currency;
    RDBooleanFieldFormat boolean;
    RDDateFieldFormat date;
    RDTimeFieldFormat time;
    RDDateTimeFieldFormat dateTime;
    RDStringFieldFormat string;

    const RDFieldFormatInstance& get() const { return *m_values; }
    const Values& getValues() const { return m_values; }
    RDFieldFormatInstance& change();
    // Returns the part that formulas of the kind belong to; null for kinds of other formats.
    RDFormatOptionsBase* getPart(RDFormattingKind formattingKind, RDValueType);

    // Returns the values for one record: the format's own when no formula changes anything.
    KTResult<Values> evaluateConditionFormulas(const RDEvaluation&, RDValueType) const;

    KTCode attachConditionFormulas(RDFieldDefinition* formattedField);
    KTCode attachConditionFormulasToObject(KTObject* owner, RDFieldDefinition* formattedField);
    void visitConditionFormulas(RDFieldVisit&) const;

    // A host or a user has changed something: the format no longer follows the locale.
    void markCustomised(RDValueType);
    // Applies the default of new fields with such values.
    void applyDefault(RDFormatBasis);
    // Fits the format to the present values of the field. What was chosen for the former ones stays as far as it suits
    // the new ones, and comes back with them. The first call only says for which values the format was made.
    void fitTo(RDFormatBasis);

    KTCode store(KTRecordArchive& archive) const { return store(archive, get()); }
    KTCode store(KTRecordArchive&, const RDFieldFormatInstance& inPlaceOfItsOwn) const; // with the same formulas
    KTCode load(KTRecordArchive&);
    void dump(KTString& out) const;
    static KTRecordLayout layout(); // of the first record, which is empty unless the field has had other values

private:
    explicit RDFieldFormat(Values);
    std::array<RDFieldFormatPart*, 8> getParts(); // in the order of their records
    std::array<const RDFieldFormatPart*, 8> getParts() const;
    // Returns the common part and the type's parts, padded with null. Types that have no text have no parts.
    std::array<const RDFieldFormatPart*, 4> getPartsOfType(RDValueType) const;
    KTCode storeFormerValues(KTRecordArchive&) const;
    KTCode loadFormerValues(KTRecordArchive&);

    Values m_values;
    std::optional<RDFormatBasis> m_basis; // of the values that the format was made for
    Values m_first; // as it began when it was fitted to them; null if it never was since it was made or opened
    using FormerValues = std::pair<RDFormatBasis, Values>;
    std::vector<FormerValues> m_formerValues; // as it was for other values
};

// Stores a format for readers of pages. Without the typed parts they get only the layout of texts.
KTCode storeEncapsulated(KTRecordArchive&, const RDFieldFormatInstance&, bool withTypedParts);

template <typename Instance>
const Instance& RDFieldSubFormat<Instance>::get() const
{
    return m_whole.get().*m_part;
}
template <typename Instance>
Instance& RDFieldSubFormat<Instance>::change()
{
    return m_whole.change().*m_part;
}
