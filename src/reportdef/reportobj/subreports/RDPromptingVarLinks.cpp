/*
 * Keeps the links that pass fields of the main report to parameters of a subreport, and stores and
 * loads them. A link is made complete by addItem, or it is loaded with mere numbers for the
 * subreport's side, which resolve turns into fields once the subreport is at hand. Until then it
 * counts as incomplete, and storing the list would drop it. While a link is complete, type changes
 * of its columns may change the parameter's type. When one of its fields goes away, the link
 * becomes incomplete but stays in the list until it is removed.
 */
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/report/RDRecordFields.h"

// --- One link

RDPromptingVarLinkItem::RDPromptingVarLinkItem(
    RDPromptingVarFieldDefinition* parameter, RDFieldDefinition* mainReportField, RDFieldDefinition* subreportField)
{
    m_parameter.set(parameter);
    m_mainReportField.set(mainReportField);
    m_subreportField.set(subreportField);
}

// A Boolean of one database is a number in another one. Formulas go on with what they were written for.
static bool keepsTypeForFormulas(RDPromptingVarFieldDefinition& parameter, const RDFieldDefinition& linked)
{
    const RDValueType from = parameter.getValueType();
    const RDValueType to = linked.getValueType();
    RDFieldDefinition* const asked[] = {&parameter};
    // For example, a Boolean parameter stays Boolean when its column becomes a number, provided
    // that a formula of the subreport uses it. Without such a formula it may change.
    return ((from == RDValueType::boolean && isNumericType(to)) || (isNumericType(from) && to == RDValueType::boolean))
        && std::ranges::any_of(parameter.getFieldManager()->getFields<RDFormulaFieldDefinition>(),
            [&](auto* formula) { return formula->dependsOnAny(asked); });
}

// What is a Boolean in one database is a number in another one. Then the value becomes what it is compared with.
RDValueType getTypeOfParameter(const RDFieldDefinition& mainField, const RDFieldDefinition& selected)
{
    // Boolean against a number gives number, a number against Boolean gives Boolean, and any other
    // pair with a numeric main field gives number. All remaining types are taken from the main
    // field as they are.
    const RDValueType type = mainField.getValueType();
    const RDValueType other = selected.getValueType();
    if (type == RDValueType::boolean && isNumericType(other))
        return RDValueType::number;
    if (isNumericType(type))
        return other == RDValueType::boolean ? other : RDValueType::number;
    return type;
}

// A parameter takes the type of each value that the host gives, and so does a formula with it.
static bool hasTypeOfValue(RDFieldDefinition& field)
{
    // Asks the field's own manager, so for a link's main field these are the parameters of the
    // main report, not those of the subreport.
    const auto parameters = field.getFieldManager()->getFields<RDPromptingVarFieldDefinition>();
    return field.dependsOnAny(std::vector<RDFieldDefinition*>(parameters.begin(), parameters.end()));
}

// The parameter follows the columns, so that it loses nothing of their values.
void RDPromptingVarLinkItem::followTypes(const KTObject& changed)
{
    KTCode code = success;
    // A parameter typed by its link looks at the main field alone. One that was made for the link
    // weighs both columns, and it skips its own changes, which would otherwise set its type again.
    if (m_parameter->isTypedByLink) {
        if (m_mainReportField.get() == &changed && !keepsTypeForFormulas(*m_parameter, *m_mainReportField))
            code = m_parameter->setTypeByLink(*m_mainReportField);
    } else if (m_parameter->isMadeForLink() && m_subreportField && m_parameter.get() != &changed
        && !hasTypeOfValue(*m_mainReportField)) {
        const RDValueType type = getTypeOfParameter(*m_mainReportField, *m_subreportField);
        const RDValueType other = m_subreportField->getValueType();
        // No value is converted here: the null value only tests whether a conversion between the
        // two types exists, and one direction is enough.
        const bool areComparable = convertValue(type, nullptr, other) || convertValue(other, nullptr, type);
        const bool wouldLoseDays = type == RDValueType::dateTime && other == RDValueType::date;
        if (areComparable && !wouldLoseDays) // or the other one may change later
            code = m_parameter->setValueType(type);
    }
    if (code.failed())
        KTRIgnoreError(); // A picture has no value that could be passed.
}

void RDPromptingVarLinkItem::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObject::dependeeChanged(sender, change);
    if (change.as<ValueTypeChanged>() && isComplete())
        followTypes(sender);
    if (change.code != KTChange::goingAway)
        return;
    // Whichever field goes, both columns are cleared, which makes the link incomplete. The
    // parameter is kept unless it is the one that goes, so that findItem can still find the link
    // by its ID.
    m_subreportField.set(nullptr);
    if (m_parameter.get() == &sender)
        m_parameter.set(nullptr);
    m_mainReportField.set(nullptr);
}

KTCode RDPromptingVarLinkItem::storeFields(KTRecordArchive& archive) const
{
    if (!isComplete())
        return KTRStoreError(codes::subreportLinkIncomplete, KTRStoreError(codes::notSupported));
    // loadFields reads these values in the same order, so both must change together. The flag is
    // true when the subreport's field is missing, and then the record ends with it.
    TRY(archive.store(m_parameter->getParameterId()));
    TRY(storeFieldRef(archive, m_mainReportField.get()));
    TRY(archive.store(!m_subreportField));
    if (!m_subreportField)
        return success;
    const std::uint16_t index =
        TRY(m_subreportField->getFieldManager()->getFieldIndex(*m_subreportField, RDFieldManager::Indexing::stored));
    // A lookup can succeed and still find no index. Storing that value would leave a reference
    // that can't be resolved later.
    if (index == RDFieldManager::noIndex)
        return KTRStoreError(codes::fieldReferenceInvalid);
    TRY(archive.storeEnum(m_subreportField->getFieldKindCode()));
    return archive.store(index);
}

KTCode RDPromptingVarLinkItem::loadFields(KTRecordArchive& archive)
{
    // The parameter and the subreport's field stay numbers until resolve, which gets the subreport
    // to look them up in. Only the main report's field is looked up right away.
    TRY(archive.load(m_parameterID));
    TRY(loadFieldRef(archive, m_mainReportField, &isA<RDFieldDefinition>));
    bool lacksSubreportField = true;
    TRY(archive.load(lacksSubreportField));
    if (lacksSubreportField)
        return success;
    // Having a kind at all is what tells resolve that the record names a field.
    TRY(archive.loadEnum(m_subreportFieldKind.emplace()));
    return archive.load(m_subreportFieldIndex);
}

KTRecordLayout RDPromptingVarLinkItem::layout()
{
    using Item = RDPromptingVarLinkItem;
    static constexpr KTRecordField fields[] = {byHand<&Item::storeFields, &Item::loadFields>("fields")};
    return {.type = RecordType::subreportLink, .level = 1, .fields = fields};
}

// Old files name the subreport's field only in the parameter's name: "?Pm-Orders.Amount??01".
RDFieldDefinition* RDPromptingVarLinkItem::deriveSubreportField(RDFieldManager& fields) const
{
    constexpr std::u16string_view prefix = u"?Pm-";
    KTString name = m_parameter->getFormulaName();
    // A name that contains the main field says nothing about the subreport's field, so nothing is
    // derived from it.
    if (!name.startsWith(prefix, KTCase::exact) || name.find(m_mainReportField->getFormulaName()) != KTString::notFound)
        return nullptr;
    name = name.view().substr(prefix.size(), name.view().find(u"??") - prefix.size());

    // The first dot parts table and column, here "Orders" and "Amount". This may add the column to
    // the subreport's fields. If it fails, the whole name is still tried below, as other fields
    // may have a dot in their names.
    if (const std::int32_t dot = name.find(u"."); dot != KTString::notFound) {
        auto column = fields.getOrCreateDatabaseField(name.left(dot), name.mid(dot + 1));
        if (column.succeeded() && *column)
            return *column;
    }
    for (const RDFieldKind kind : {RDFieldKind::summary, RDFieldKind::formula, RDFieldKind::groupName}) {
        auto candidates = fields.getFields(kind);
        if (auto found = std::ranges::find(candidates, name, &RDFieldDefinition::getFormulaName);
            found != candidates.end())
            return *found;
    }
    return nullptr;
}

void RDPromptingVarLinkItem::resolve(RDReportDefinition& subreport)
{
    RDFieldManager& fields = subreport.getFieldManager();
    // The parameter has to come first: isComplete tests it, and deriveSubreportField reads its
    // name without a check for null.
    m_parameter.set(fields.findPromptingVarFieldByParameterID(m_parameterID));
    if (m_subreportFieldKind)
        m_subreportField.set(fields.getFieldByKindAndIndex(*m_subreportFieldKind, m_subreportFieldIndex));
    else if (isComplete())
        m_subreportField.set(deriveSubreportField(fields));
}

// --- The list

RDPromptingVarLinkItem* RDSubreportPromptingVarLinkObject::findItem(std::uint16_t parameterID) const
{
    // Matches through the parameter itself, so a loaded link isn't found before it is resolved.
    auto found = std::ranges::find_if(m_items, [=](const auto& item) { return item->matchesParameterID(parameterID); });
    return found == m_items.end() ? nullptr : found->get();
}

RDPromptingVarLinkItem& RDSubreportPromptingVarLinkObject::addItem(RDPromptingVarFieldDefinition& parameter,
    RDFieldDefinition& mainReportField, RDFieldDefinition* subreportField, std::size_t index)
{
    // Without the limit, the default index of SIZE_MAX would lead far past the end. The returned
    // reference outlasts later insertions, since the list holds pointers.
    auto place = m_items.begin() + static_cast<std::ptrdiff_t>(std::min(index, m_items.size()));
    return **m_items.insert(
        place, std::make_unique<RDPromptingVarLinkItem>(&parameter, &mainReportField, subreportField));
}

void RDSubreportPromptingVarLinkObject::detachItem(RDPromptingVarLinkItem& item)
{
    // Compares addresses, so an item of another list is left alone.
    auto found = std::ranges::find(m_items, &item, &std::unique_ptr<RDPromptingVarLinkItem>::get);
    if (found == m_items.end())
        return;
    const std::unique_ptr<RDPromptingVarLinkItem> removed = std::move(*found); // destroyed once the list is consistent
    m_items.erase(found);
}

void RDSubreportPromptingVarLinkObject::removeIncompleteItems()
{
    // Runs backwards, because detachItem moves the later items up by one.
    for (std::size_t i = m_items.size(); i-- > 0;) {
        if (!m_items[i]->isComplete())
            detachItem(*m_items[i]);
    }
}

void RDSubreportPromptingVarLinkObject::addLoadedItem(std::uint16_t parameterID, RDFieldDefinition* mainReportField,
    std::optional<RDFieldKind> subreportFieldKind, std::uint16_t subreportFieldIndex)
{
    auto& item = *m_items.emplace_back(std::make_unique<RDPromptingVarLinkItem>(nullptr, mainReportField));
    item.m_parameterID = parameterID;
    item.m_subreportFieldKind = subreportFieldKind;
    item.m_subreportFieldIndex = subreportFieldIndex;
}

void RDSubreportPromptingVarLinkObject::resolve(RDReportDefinition& subreport)
{
    for (const auto& item : m_items)
        item->resolve(subreport);
}

KTRecordLayout RDSubreportPromptingVarLinkObject::countLayout()
{
    static constexpr KTRecordField fields[] = {countOf<&RDSubreportPromptingVarLinkObject::m_items>("count")};
    return {.type = RecordType::linkCount, .level = 1, .fields = fields};
}

KTRecordLayout RDSubreportPromptingVarLinkObject::layout()
{
    using Links = RDSubreportPromptingVarLinkObject;
    // The count goes into a record within the outer one, and the links follow as parts up to the
    // end record.
    static constexpr KTRecordField fields[] = {innerRecord<&Links::countLayout>("links")};
    static constexpr KTRecordField parts[] = {elementsOf<&Links::m_items>("links")};
    return {.type = RecordType::subreportLinks,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfSubreportLinks};
}

KTCode RDSubreportPromptingVarLinkObject::store(KTRecordArchive& archive)
{
    // Must come before the record is written: the count has to match the links that follow, and
    // storeFields fails for an incomplete one.
    removeIncompleteItems();
    return storeRecord(archive, *this);
}

KTCode RDSubreportPromptingVarLinkObject::load(KTRecordArchive& archive)
{
    const KTCode code = loadRecord(archive, *this);
    // An item stays null when its record is missing.
    const bool isIncomplete = std::erase(m_items, nullptr) > 0;
    return code.succeeded() && isIncomplete ? KTRStoreError(codes::invalidTaggedRecord) : code;
}
