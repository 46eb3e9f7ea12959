/*
 * Describes a value of the engine by its kind alone: type, size, names and time of evaluation are
 * looked up in the table of FLSpecialField. Kinds that the table lacks are kept, but count as
 * texts without a name. A field made from the page count also takes handles on the page number and
 * the total while it is used or held, and gives them up afterwards or when those fields go away.
 */
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/report/RDRecordFields.h"

RDSpecialVarFieldDefinition::RDSpecialVarFieldDefinition(RDFieldManager* manager, std::int32_t kind)
    : RDFieldDefinition(manager)
{
    setKind(kind);
}

void RDSpecialVarFieldDefinition::setKind(std::int32_t kind)
{
    m_kind = kind;
    // Also runs on loading, so the type always follows the kind. A text kind without a size in the
    // table, like an unknown kind, gets the full mostTextBytes.
    const FLSpecialField* row = FLSpecialField::find(kind);
    if (row && row->type != RDValueType::string)
        storeValueType(row->type, getFixedValueSize(row->type));
    else
        storeValueType(RDValueType::string, row && row->size > 0 ? row->size : mostTextBytes);
}

bool RDSpecialVarFieldDefinition::isConstant() const
{
    // An unknown kind is neither constant nor print-time.
    const FLSpecialField* row = FLSpecialField::find(m_kind);
    return row && !row->isPrintTime;
}

bool RDSpecialVarFieldDefinition::isPrintTime() const
{
    const FLSpecialField* row = FLSpecialField::find(m_kind);
    return row && row->isPrintTime;
}

bool RDSpecialVarFieldDefinition::isEqual(const KTObject& other) const
{
    auto* field = castTo<RDSpecialVarFieldDefinition>(&other);
    return field && field->m_kind == m_kind;
}

KTString RDSpecialVarFieldDefinition::getDisplayName() const
{
    KTString name;
    if (const FLSpecialField* row = FLSpecialField::find(m_kind))
        name.loadString(row->displayName);
    return name;
}

KTString RDSpecialVarFieldDefinition::getFormulaForm() const
{
    const FLSpecialField* row = FLSpecialField::find(m_kind);
    return row ? row->name : u"";
}

// --- The page count

template <typename Handle>
void RDSpecialVarFieldDefinition::followPageNumbers(std::vector<Handle>& handles, bool isOn)
{
    if (!isOn) {
        // Empties the member before the handles are destroyed, so that handles added meanwhile go
        // into a fresh list and survive.
        auto released = std::exchange(handles, {}); // a listener may use this field again
        return;
    }
    // In a template, gcc 12 crashes on the names that "using enum" has brought into the class.
    const FLSpecialField* row = FLSpecialField::find(m_kind);
    // The total page count is left out because it would take a handle on itself. Without a manager
    // there is nowhere to get the two fields from.
    if (m_kind == FLSpecialField::totalPageCount || !row || !row->needsPageCount || !getFieldManager())
        return;
    for (const std::int32_t kind : {FLSpecialField::pageNumber, FLSpecialField::totalPageCount})
        handles.emplace_back(*this, &getFieldManager()->getOrCreateSpecialVarField(kind));
}

void RDSpecialVarFieldDefinition::onUse(bool isUsed) { followPageNumbers(m_used, isUsed); }

void RDSpecialVarFieldDefinition::onHold(bool isHeld) { followPageNumbers(m_held, isHeld); }

void RDSpecialVarFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldDefinition::dependeeChanged(sender, change);
    if (change.code != KTChange::goingAway)
        return;
    // Both lists may refer to the departing field, and a handle left behind would outlive it.
    std::erase_if(m_used, [&](const auto& field) { return field.get() == &sender; });
    std::erase_if(m_held, [&](const auto& field) { return field.get() == &sender; });
}

// --- Storage

KTRecordLayout RDSpecialVarFieldDefinition::layout()
{
    using Field = RDSpecialVarFieldDefinition;
    static constexpr KTRecordField fields[] = {
        baseRecord<Field, RDFieldDefinition>("field"),
        exchanged<&Field::getSpecialVariableKind, &Field::setKind>("kind"),
    };
    return {.type = RecordType::specialVarField, .level = 2, .fields = fields};
}

std::optional<KTRecordLayout> RDSpecialVarFieldDefinition::getPageLayout() const
{
    using Field = RDSpecialVarFieldDefinition;
    // The kind has only a getter here, as this layout is for writing.
    static constexpr KTRecordField fields[] = {
        pageValues(),
        written<&Field::getSpecialVariableKind>("kind"),
        flagBits<Field, &Field::isUsed>("flags"),
    };
    return KTRecordLayout {.type = PageRecordType::specialVarField, .version = 0x0550, .level = 2, .fields = fields};
}
