/*
 * Creates the fields of a converted report and the options and formats that depend on them. Source
 * fields come first, group names and summaries later, when area pairs and cross-tabs exist. Each
 * field passes through add, which holds it and maps the archived object to it, and findField and
 * getField resolve later references through that map. Formatting formulas stay out of it: they are
 * copied for each format, and their lengths are summed for the limit that claim checks.
 */
#include "formulas/base/FLTypes.h"
#include "formulas/report/FLGroupConditions.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "older/version5/Builder.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"

namespace v5 {

// --- Fields

void Builder::add(const Field& old, RDFieldDefinition& field)
{
    // The hold keeps the field alive while nothing in the report uses it yet. An archived field
    // that is added again replaces its entry.
    m_fields[&old] = &m_heldFields.hold(field);
    // A heading that is empty or equal to the name isn't set, so the field keeps its default
    // heading.
    if (!old.heading.isEmpty() && old.heading != old.name)
        field.setHeadingText(old.heading);
}

RDFieldDefinition* Builder::findField(const KTObject* old) const
{
    // An entry in the map counts only while its field is still held. Null and unknown keys give
    // null.
    RDFieldDefinition* field = findBuilt(m_fields, old);
    return m_heldFields.contains(field) ? field : nullptr;
}

KTResult<RDFieldDefinition*> Builder::getField(const Field* old) const
{
    // For references that the report can't do without. Where a missing field may simply be
    // skipped, findField is used instead.
    RDFieldDefinition* field = findField(old);
    if (!field)
        return refuseArchive();
    return field;
}

KTCode Builder::buildSourceFields(const FieldManager& lists)
{
    for (const DatabaseField* old : lists.databaseFields)
        add(*old, m_fieldManager.getOrCreateDatabaseField(old->column));
    for (const Formula* old : lists.formulas) {
        // A formula is created anew for each entry, so a repeated one is refused. Database and
        // special fields are looked up first, and a repeated entry just finds the same field.
        TRY(claim(*old));
        RDFormulaFieldDefinition& formula =
            m_fieldManager.createFormulaField(old->name, {.kind = old->kind, .resultKind = old->resultKind});
        formula.setFormulaText(old->text, FLSyntax::vortane);
        formula.setValueType(old->type, old->size);
        // A formula left out here stays unknown to findField, so a reference to it counts as
        // missing.
        if (old->kind != FLFormulaKind::groupOrder) // its group takes it over only if nothing holds it
            add(*old, formula);
    }
    for (const SpecialField* old : lists.specialFields) {
        // The kind comes unchecked from the file. Valid ones run from 0 up to, but not including,
        // horizontalPageNumber.
        if (old->kind < 0 || old->kind >= RDSpecialVarFieldDefinition::horizontalPageNumber)
            return refuseArchive();
        add(*old, m_fieldManager.getOrCreateSpecialVarField(old->kind));
    }
    // Must follow the loop, so that the stored special fields keep their places and the remaining
    // ones come after them.
    m_fieldManager.createAllSpecialVarFields();
    for (const Parameter* old : lists.parameters) {
        if (const KTCode code = buildParameter(*old); code.failed())
            return KTRStoreError(codes::fieldStorageFailed, code);
    }
    return success;
}

KTCode Builder::buildParameter(const Parameter& old)
{
    TRY(claim(old));
    RDParameterSettings settings = old.settings;
    // Finds fields that were added before. A link to another parameter is thus resolved only if
    // that one comes earlier in the list; otherwise the stored settings stay as they are.
    if (const RDFieldDefinition* linked = findField(old.linkedField))
        settings.linkedFieldName = linked->getFormulaName();
    RDPromptingVarFieldDefinition& parameter = *TRY(m_fieldManager.addOrUpdatePromptingVarField(old.name, settings));
    parameter.takeStoredId(old.id);
    parameter.parameterType = old.parameterType;
    parameter.setAllowNullValue(settings.allowsNull);
    add(old, parameter);
    return success;
}

KTCode Builder::buildGroupFields(const FieldManager& lists)
{
    // The number of a cross-tab's group has the id of the cross-tab in its high byte, and that has changed.
    std::array<std::uint8_t, UINT8_MAX + 1> gridIDs {};
    // The table leads from the old id to the new one, and ids that no cross-tab has lead to 0.
    for (const auto& [old, crossTab] : m_crossTabs)
        gridIDs[static_cast<const CrossTab*>(old)->gridID] = crossTab->getGridId();
    for (const GroupName* old : lists.groupNames) {
        std::uint16_t number = old->groupNumber;
        // Other kinds of group keep their number. If the cross-tab with id 3 now has id 1, the
        // number 0x0302 becomes 0x0102.
        if (old->groupKind == RDGroupKind::crossTabRow || old->groupKind == RDGroupKind::crossTabColumn)
            number = static_cast<std::uint16_t>(gridIDs[number >> 8] << 8 | (number & UINT8_MAX));
        add(*old, m_fieldManager.getOrCreateGroupNameField(old->groupKind, number));
    }

    for (const Summary* old : lists.summaries) {
        // A summary can't do without its field, so one that isn't found refuses the whole archive.
        RDSummarySettings settings {.field = TRY(getField(old->field)), .operation = old->operation};
        settings.crossTab = findBuilt(m_crossTabs, old->crossTab);
        // The cross-tab has precedence, and a group stored beside it is ignored.
        settings.group = settings.crossTab ? nullptr : findBuilt(m_pairs, old->group);
        // Refuses a summary of a summary, and one whose group and cross-tab are both unknown.
        if (isA<RDSummaryFieldDefinition>(*settings.field) || (!settings.group && !settings.crossTab))
            return refuseArchive();
        add(*old, m_fieldManager.getOrCreateSummaryField(settings));
    }
    return success;
}

KTResult<std::unique_ptr<RDGroupOptions>> Builder::createOptions(const GroupOptions& old)
{
    RDFieldDefinition* field = findField(old.field);
    const RDValueType type = field ? field->getValueType() : RDValueType::none;
    // A condition that doesn't suit the type of the field is replaced by 0. That includes a
    // missing field, whose type is none, and a boolean field that isn't in original order.
    const bool hasCondition =
        hasGroupCondition(type, old.condition) && (type != RDValueType::boolean || old.direction == vxOriginalOrder);
    auto options = std::make_unique<RDGroupOptions>(field, hasCondition ? old.condition : 0, old.direction);
    if (old.ranges) {
        RDValueRangeList list {.others = old.ranges->others};
        for (const ValueRange* range : old.ranges->ranges) {
            // Since ranges are claimed, options that have any can be converted only once.
            TRY(claim(*range));
            list.ranges.push_back(range->range);
        }
        options->setValueRanges(std::move(list));
    }
    options->setSpecifiedOrderOthersName(old.otherValuesName);
    options->setGroupSortLimits(old.topN, old.discardsOthers, false);
    options->setGroupSortOthersName(old.otherGroupsName);
    // A negative number means that no summary sorts the groups. Without a limit on their number
    // the key is left out as well.
    if (old.sortSummary >= 0 && old.topN > 0)
        options->setSortKeys(
            {{static_cast<std::uint32_t>(old.direction), static_cast<std::uint32_t>(old.sortSummary)}});
    options->useEndOfPeriod = old.useEndOfPeriod;
    options->suppressSubtotal = old.suppressSubtotal;
    return options;
}

KTCode Builder::buildVariables(const FormulaInterface& old)
{
    // A report without variables is valid and leaves the manager untouched.
    if (!old.variables)
        return success;
    FLFormulaVariableManager& variables = m_definition.getFormulaInterface().getVariableManager();
    for (const Variable* variable : old.variables->variables) {
        TRY(claim(*variable));
        // The type is a plain number from the file, so one that is neither scalar, range nor array
        // is refused.
        if (!isScalarType(variable->type) && !isRangeType(variable->type) && !isArrayType(variable->type))
            return refuseArchive();
        // Of several variables with one name the first wins, and a global one that exists already
        // is kept.
        if (!variables.findVariable(variable->name, FLScope::global, nullptr))
            variables.addVariable(variable->name, variable->type, FLScope::global, nullptr);
    }
    return success;
}

// --- Formats

// A formatting formula belongs to one format, so each gets its own.
RDFieldHold<RDFormulaFieldDefinition> Builder::createCondition(const Formula& old, RDFormattingKind kind)
{
    RDFieldHold<RDFormulaFieldDefinition> formula(&m_fieldManager.createFormattingFormula(
        old.text, {.kind = FLFormulaKind::formatting, .resultKind = old.resultKind, .formattingKind = kind}));
    // Counts each copy, also those of the same archived formula, since claim limits the sum.
    m_conditionLength += old.text.view().size();
    formula->setValueType(old.type, old.size);
    formula->setNameFromFormattingFormulaKind(kind);
    return formula;
}

void Builder::addConditions(RDFormatOptionsBase& format, const Conditions& conditions)
{
    // The temporary hold lasts until the end of the statement, so the formula is alive throughout
    // the call.
    for (const auto& [kind, old] : conditions)
        format.setLoadedFormula(kind, createCondition(*old, kind).get());
}

void Builder::fillOptions(RDSectionOptions& options, const SectionOptions& old)
{
    RDSectionOptionsInstance values = old.values;
    // These three tell where the new section stands. They are kept from the new options, so that
    // stored values can't contradict its place.
    values.areaKind = options->areaKind;
    values.isHeader = options->isHeader;
    values.isSection = options->isSection;
    options.change() = values;
    addConditions(options, old.conditions);
}

RDFontColour Builder::createFontColour(const FontColour* old)
{
    // Null gives the font of a default description and the colour 0, without conditions.
    RDFontColour fontColour(
        m_definition.getFontManager().findFont(old ? old->font : KTFontDesc()), old ? old->colour : 0);
    if (old)
        addConditions(fontColour, old->conditions);
    return fontColour;
}

RDFieldFormat Builder::createFieldFormat(const FieldFormat& old)
{
    // The plain values come first, and then each part of the format gets its own list of
    // conditions.
    RDFieldFormat format(old.values);
    addConditions(format.common, old.common);
    addConditions(format.currency, old.currency);
    addConditions(format.number, old.number);
    addConditions(format.boolean, old.boolean);
    addConditions(format.date, old.date);
    addConditions(format.time, old.time);
    addConditions(format.dateTime, old.dateTime);
    addConditions(format.string, old.string);
    return format;
}

} // namespace v5
