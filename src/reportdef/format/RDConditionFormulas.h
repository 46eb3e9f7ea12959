#pragma once

#include "reportdef/fieldmgr/RDEvaluation.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"
#include "reportdef/format/instances/RDFormatProperty.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

// Goes on after an error, and answers the last one. The operation may change the list: a formula that is attached is
// compiled, others with it, and a format follows the types of those.
template <typename List, typename Operation>
KTCode doWithAll(List&& list, Operation operation)
{
    KTCode last;
    for (std::size_t i = 0; i < std::size(list); ++i) {
        if (KTCode code = operation(list[i]); code.failed())
            last = code;
    }
    return last;
}

// What the formulas of a format give for one record. Texts are those of the formulas, so they are to be applied before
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
    bool m_isFinal = false; // the formulas behind the last one have nothing to decide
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
    bool hasCode() const; // some formula has something to say
    bool hasCode(std::uint32_t formattingKind) const;
    RDFormulaFieldDefinition* get(std::uint32_t formattingKind) const; // null: none
    // Null: none. Kinds that aren't in the table: nothing.
    void set(std::uint32_t formattingKind, RDFormulaFieldDefinition*);
    void clear() { std::vector<Slot>().swap(m_slots); } // empty before formulas go, as others hear of that
    void copyFrom(const RDConditionFormulas&); // clones of the formulas; copying onto itself changes nothing

    // In the order of the table. A formula without code is passed over; the first that fails ends the evaluation.
    KTCode evaluate(const RDEvaluation&, const void* values, RDFormatChanges&) const;

    // The field or the object whose format this is; formulas ask for it. The last error is answered.
    KTCode attach(RDFieldDefinition* formattedField);
    KTCode attachToObject(void* owner, RDFieldDefinition* formattedField);
    void visitFields(RDFieldVisit&) const;
    void dump(KTString& out) const; // a line for each formula

private:
    struct Slot {
        const RDFormatProperty* property;
        RDFieldUse<RDFormulaFieldDefinition> formula;
    };
    const RDFormatProperty* findProperty(std::uint32_t formattingKind) const;
    static KTCode evaluate(const Slot&, const RDEvaluation&, const void* values, RDFormatChanges&);

    std::span<const RDFormatProperty> m_properties;
    std::vector<Slot> m_slots; // in the order of the table
};

// Makes the values for one record, if they aren't the plain ones. Each list begins with what the one before gave.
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
