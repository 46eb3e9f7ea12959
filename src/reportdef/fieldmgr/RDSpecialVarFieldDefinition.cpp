#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "messages/definition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/report/RDRecordFields.h"

namespace {

struct KindRow {
    const char16_t* form; // in formulas
    KTCode name;
    RDValueType type;
    bool isPrintTime = false; // else known before records are read
    std::uint32_t size = 0; // of texts that are shorter than any other
};

} // namespace

// Null for kinds that are unknown.
static const KindRow* findRow(std::int32_t kind)
{
    using enum RDValueType;
    constexpr std::uint32_t localeSize = 28;
    static constexpr KindRow rows[RDSpecialVarFieldDefinition::kindCount] = {
        {u"PrintDate", codes::printDateField, date},
        {u"PrintTime", codes::printTimeField, time},
        {u"ModificationDate", codes::modificationDateField, date},
        {u"ModificationTime", codes::modificationTimeField, time},
        {u"DataDate", codes::dataDateField, date},
        {u"DataTime", codes::dataTimeField, time},
        {u"RecordNumber", codes::recordNumberField, int32u, true},
        {u"PageNumber", codes::pageNumberField, int32u, true},
        {u"GroupNumber", codes::groupNumberField, int32u, true},
        {u"TotalPageCount", codes::totalPageCountField, int32u, true},
        {u"ReportTitle", codes::reportTitleField, string},
        {u"ReportComments", codes::reportCommentsField, string},
        {u"RecordSelection", codes::recordSelectionField, string},
        {u"GroupSelection", codes::groupSelectionField, string},
        {u"Filename", codes::fileNameField, string},
        {u"FileAuthor", codes::fileAuthorField, string},
        {u"FileCreationDate", codes::fileCreationDateField, date},
        {u"PageNofM", codes::pageNofMField, string, true},
        {u"HPageNumber", codes::horizontalPageNumberField, int32u},
        {u"CurrentUserName", codes::currentUserNameField, string},
        {u"CurrentUserID", codes::currentUserIdField, int32u},
        {u"CurrentTimeZone", codes::currentTimeZoneField, string},
        {u"PrintTimeZone", codes::printTimeZoneField, string},
        {u"DataTimeZone", codes::dataTimeZoneField, string},
        {u"ContentLocale", codes::contentLocaleField, string, true, localeSize},
        {u"SelectionLocale", codes::selectionLocaleField, string, false, localeSize},
    };
    auto index = static_cast<std::size_t>(kind);
    return index < std::size(rows) ? &rows[index] : nullptr;
}

RDSpecialVarFieldDefinition::RDSpecialVarFieldDefinition(RDFieldManager* manager, std::int32_t kind)
    : RDFieldDefinition(manager)
{
    setKind(kind);
}

void RDSpecialVarFieldDefinition::setKind(std::int32_t kind)
{
    m_kind = kind;
    const KindRow* row = findRow(kind);
    if (row && row->type != RDValueType::string)
        storeValueType(row->type, getFixedValueSize(row->type));
    else
        storeValueType(RDValueType::string, row && row->size > 0 ? row->size : mostTextBytes);
}

bool RDSpecialVarFieldDefinition::isConstant() const
{
    const KindRow* row = findRow(m_kind);
    return row && !row->isPrintTime;
}

bool RDSpecialVarFieldDefinition::isPrintTime() const
{
    const KindRow* row = findRow(m_kind);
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
    if (const KindRow* row = findRow(m_kind))
        name.loadString(row->name);
    return name;
}

KTString RDSpecialVarFieldDefinition::getFormulaForm() const
{
    const KindRow* row = findRow(m_kind);
    return row ? row->form : u"";
}

// --- What "Page 3 of 7" is made of

template <typename Handle>
void RDSpecialVarFieldDefinition::followPageNumbers(std::vector<Handle>& handles, bool isOn)
{
    if (!isOn) {
        auto released = std::exchange(handles, {}); // a listener may use this field again
        return;
    }
    // In a template, gcc 12 crashes on the names that "using enum" has brought into the class.
    if (m_kind != FLSpecialField::pageNofM || !getFieldManager())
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
    static constexpr KTRecordField fields[] = {
        pageValues(),
        written<&Field::getSpecialVariableKind>("kind"),
        flagBits<Field, &Field::isUsed>("flags"),
    };
    return KTRecordLayout {.type = PageRecordType::specialVarField, .version = 0x0550, .level = 2, .fields = fields};
}
