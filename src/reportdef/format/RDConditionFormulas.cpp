/*
 * Keeps the condition formulas of a format in a list sorted by their rows in the property table,
 * and works out from them the values for one record. evaluate runs the compiled formulas in that
 * order against the plain struct and collects the results in an RDFormatChanges, which applyTo
 * later writes into the struct it is given. Nothing is written while the formulas run, so each
 * starts from the plain value of its property. Compiling or destroying a formula can change the
 * list, and set and copyFrom are built to bear that.
 */
#include "reportdef/format/RDConditionFormulas.h"

void RDFormatChanges::applyTo(void* values) const
{
    // Backwards, so that of decimal places and rounding, which change each other, the places have the last word.
    for (std::size_t i = m_count; i-- > 0;) {
        const Change& change = m_changes[i];
        if (change.property->getNumber)
            change.property->setNumber(values, change.number);
        else
            *static_cast<KTString*>(change.property->field.find(values)) = change.text;
    }
}

// --- Slots

const RDFormatProperty* RDConditionFormulas::findProperty(RDFormattingKind formattingKind) const
{
    // Without this, asking for none would return the first row whose own kind is none.
    if (formattingKind == RDFormattingKind::none)
        return nullptr;
    auto found = std::ranges::find(
        m_properties, formattingKind, [](const RDFormatProperty& property) { return property.formula.kind; });
    return found == m_properties.end() ? nullptr : &*found;
}

bool RDConditionFormulas::hasCode() const
{
    return std::ranges::any_of(m_slots, [](const Slot& slot) { return slot.formula->hasCode(); });
}

bool RDConditionFormulas::hasCode(RDFormattingKind formattingKind) const
{
    const RDFormulaFieldDefinition* formula = get(formattingKind);
    return formula && formula->hasCode();
}

RDFormulaFieldDefinition* RDConditionFormulas::get(RDFormattingKind formattingKind) const
{
    for (const Slot& slot : m_slots) {
        if (slot.property->formula.kind == formattingKind)
            return slot.formula.get();
    }
    return nullptr;
}

void RDConditionFormulas::set(RDFormattingKind formattingKind, RDFormulaFieldDefinition* formula)
{
    const RDFormatProperty* property = findProperty(formattingKind);
    // This also covers removing a formula that isn't there, as both sides are null then.
    if (!property || formula == get(formattingKind))
        return;
    // Rows are compared by address, which gives the order of the table because they lie in one
    // array.
    auto findPlace = [&] { return std::ranges::lower_bound(m_slots, property, {}, &Slot::property); };
    auto isTaken = [&](auto place) { return place != m_slots.end() && place->property == property; };

    // The exchange takes place outside of the list, which may change when a formula is destroyed or is compiled.
    Slot slot {property, {}};
    if (auto place = findPlace(); isTaken(place)) {
        slot = std::move(*place);
        m_slots.erase(place);
    }
    // The former formula is let go here, when its slot is already out of the list. With null, the
    // emptied slot simply ends with this function.
    slot.formula.set(formula);
    if (!formula)
        return;
    // The place is searched again because the list may have changed since the first search. If the
    // property has got a slot meanwhile, the new formula replaces that one instead of adding a
    // second.
    if (auto place = findPlace(); isTaken(place))
        *place = std::move(slot);
    else
        m_slots.insert(place, std::move(slot));
}

void RDConditionFormulas::copyFrom(const RDConditionFormulas& other)
{
    if (this == &other)
        return;
    std::vector<Slot> copies;
    copies.reserve(other.m_slots.size());
    for (std::size_t i = 0; i < other.m_slots.size(); ++i) { // a clone is compiled, which may change that list, too
        const Slot& slot = other.m_slots[i];
        // A formula for which clone returns null is left out, so the copy can be shorter than its
        // source.
        if (RDFormulaFieldDefinition* copy = RDFormulaFieldDefinition::clone(slot.formula.get()))
            copies.push_back({slot.property, RDFieldUse<RDFormulaFieldDefinition>(copy)});
    }
    // The former formulas are destroyed with copies at the end of the function, when the list
    // already holds the new ones.
    m_slots.swap(copies);
}

// --- Evaluating

// A number that is no whole one counts in hundredths.
static KTCode evaluateNumber(RDFormulaFieldDefinition& formula, const RDConditionFormula& rule,
    const RDEvaluation& evaluation, std::int64_t& number)
{
    if (formula.getValueType() == RDValueType::boolean) {
        bool flag = number != 0;
        TRY(formula.evaluateBoolean(evaluation, flag));
        number = flag;
        return success;
    }
    // A rule whose lowest is not below its highest sets no range, and its result is handled as
    // hundredths below.
    if (rule.lowest < rule.highest)
        return formula.evaluateWhole(evaluation, rule.lowest, rule.highest, number);

    // The limit keeps the result within 64 bits and below about 9e15, up to which a double holds
    // every whole number. So 1250.5 becomes 1251, and 3e15 becomes 1e15.
    constexpr double limit = 1e15;
    double hundredths = static_cast<double>(number);
    TRY(formula.evaluateNumber(evaluation, hundredths));
    number = std::llround(std::clamp(hundredths, -limit, limit));
    return success;
}

KTCode RDConditionFormulas::evaluate(
    const Slot& slot, const RDEvaluation& evaluation, const void* values, RDFormatChanges& changes)
{
    RDFormulaFieldDefinition& formula = *slot.formula;
    if (!formula.hasCode())
        return success;
    const RDFormatProperty& property = *slot.property;
    RDFormatChanges::Change change {&property, 0, {}};
    if (property.getNumber) {
        auto convert = [&](std::int64_t number) {
            return property.formula.convert ? property.formula.convert(number) : number;
        };
        const std::int64_t plain = property.getNumber(values);
        change.number = convert(plain);
        TRY(evaluateNumber(formula, property.formula, evaluation, change.number));
        // The same convert is used in both directions, so it must undo itself. One that swaps 0
        // and 1 shows a plain 0 to the formula as 1, and turns the formula's answer 0 back into 1.
        change.number = convert(change.number);
        changes.m_hasNews |= change.number != plain;
        // isFinal gets the number as the struct stores it, after the second conversion.
        changes.m_isFinal = property.formula.isFinal && property.formula.isFinal(change.number);
    } else {
        const auto& plain = *static_cast<const KTString*>(property.field.find(const_cast<void*>(values)));
        change.text = plain;
        TRY(formula.evaluateText(evaluation, change.text));
        changes.m_hasNews |= change.text != plain.view();
    }
    // A result equal to the plain value is recorded too, but doesn't count as news. The index is
    // not checked, so a table with more than 16 formulas needs a larger mostChanges.
    changes.m_changes[changes.m_count++] = change;
    return success;
}

KTCode RDConditionFormulas::evaluate(const RDEvaluation& evaluation, const void* values, RDFormatChanges& changes) const
{
    for (const Slot& slot : m_slots) {
        // On an error the results gathered so far stay in changes, and the caller must not apply
        // them.
        TRY(evaluate(slot, evaluation, values, changes));
        if (changes.m_isFinal)
            break;
    }
    return success;
}

// --- All of them

KTCode RDConditionFormulas::attach(RDFieldDefinition* formattedField)
{
    return doWithAll(m_slots, [&](Slot& slot) { return slot.formula->setContextValue(formattedField); });
}

KTCode RDConditionFormulas::attachToObject(KTObject* owner, RDFieldDefinition* formattedField)
{
    return doWithAll(m_slots, [&](Slot& slot) { return slot.formula->setContextObject(owner, formattedField); });
}

void RDConditionFormulas::visitFields(RDFieldVisit& visit) const
{
    for (const Slot& slot : m_slots)
        slot.formula->visitFields(visit);
}

void RDConditionFormulas::dump(KTString& out) const
{
    for (const Slot& slot : m_slots)
        out += describe(slot.property->formula.kind).name + u": " + slot.formula->getText() + u"\n";
}
