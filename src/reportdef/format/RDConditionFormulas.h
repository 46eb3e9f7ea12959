#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "values/RDFormatProperty.h"

// Applies the operation to every element, continues after errors and returns the last one. The list may change
// meanwhile: attaching a formula compiles it and others, and a format adapts to their new types.
template <typename List, typename Operation>
KTCode doWithAll(List&& list, Operation operation)
{
    KTCode last;
    for (std::size_t i = 0; i < std::size(list); ++i) {
        if (const KTCode code = operation(list[i]); code.failed())
            last = code;
    }
    return last;
}

// The results of a format's formulas for one record. The texts point into the formulas, so they must be applied before
// a formula runs again.
class RDFormatChanges {
public:
    bool isEmpty() const { return !m_hasNews; } // nothing differs from the plain values
    void applyTo(void* values) const;

private:
    friend class RDConditionFormulas;
    struct Change {
        const RDFormatProperty* property;
        std::int64_t number;
        std::u16string_view text;
    };
    static constexpr std::size_t mostChanges = 16; // no format has more formulas

    std::array<Change, mostChanges> m_changes;
    std::size_t m_count = 0;
    bool m_hasNews = false;
    bool m_isFinal = false; // the remaining formulas are skipped
};

// The formulas of one format, by the rows of its table of properties. Most formats have none, and then this is an empty
// list. `values` is always the plain struct that the table describes.
class RDConditionFormulas {
public:
    explicit RDConditionFormulas(std::span<const RDFormatProperty> properties)
        : m_properties(properties)
    {
    }
    RDConditionFormulas(RDConditionFormulas&&) noexcept = default;
    RDConditionFormulas& operator=(RDConditionFormulas&&) noexcept = default;

    bool isEmpty() const { return m_slots.empty(); }
    bool hasCode() const; // true when at least one formula is compiled
    bool hasCode(RDFormattingKind formattingKind) const;
    RDFormulaFieldDefinition* get(RDFormattingKind formattingKind) const; // null: none
    // A null formula removes the present one. Kinds that are not in the table are ignored.
    void set(RDFormattingKind formattingKind, RDFormulaFieldDefinition*);
    void clear() { std::vector<Slot>().swap(m_slots); } // empty before dependents are notified
    void copyFrom(const RDConditionFormulas&); // clones the formulas; copying onto itself changes nothing

    // Runs the formulas in the order of the table. One without code is skipped; the first that fails ends the
    // evaluation.
    KTCode evaluate(const RDEvaluation&, const void* values, RDFormatChanges&) const;

    // Tells the formulas which field or object they format. Returns the last error.
    KTCode attach(RDFieldDefinition* formattedField);
    KTCode attachToObject(KTObject* owner, RDFieldDefinition* formattedField);
    void visitFields(RDFieldVisit&) const;
    void dump(KTString& out) const; // a line for each formula

private:
    struct Slot {
        const RDFormatProperty* property;
        RDFieldUse<RDFormulaFieldDefinition> formula;
    };
    const RDFormatProperty* findProperty(RDFormattingKind formattingKind) const;
    static KTCode evaluate(const Slot&, const RDEvaluation&, const void* values, RDFormatChanges&);

    std::span<const RDFormatProperty> m_properties;
    std::vector<Slot> m_slots; // in the order of the table
};

// Sets `changed` when the values for one record differ from the plain ones. Each list starts from the results of the
// one before.
template <typename Instance>
KTCode evaluateFormulas(std::initializer_list<const RDConditionFormulas*> lists, const RDEvaluation& evaluation,
    const Instance& plain, std::shared_ptr<Instance>& changed)
{
    if (!evaluation.record)
        return success;
    for (const RDConditionFormulas* formulas : lists) {
        if (formulas->isEmpty())
            continue;
        RDFormatChanges changes;
        TRY(formulas->evaluate(evaluation, changed ? changed.get() : &plain, changes));
        if (changes.isEmpty())
            continue;
        if (!changed)
            changed = std::make_shared<Instance>(plain);
        changes.applyTo(changed.get());
    }
    return success;
}
