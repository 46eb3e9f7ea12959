/*
 * Turns the field records of an old tagged report into fields of the report definition: formulas,
 * sort fields, summaries, parameters and group options. A reference is a header record followed by
 * a record whose tag tells the kind of field; readFieldReference reads both, and resolveField
 * finds or creates the field. Resolved fields are kept in m_heldFields, and database fields and
 * formulas also enter the column list of m_savedData. The methods share one position in m_records,
 * so each has to consume its own records even when nobody wants the result.
 */
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "older/tagged/RDOldFormatConverter.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// --- Formulas and sorting

KTResult<KTString> RDOldFormatConverter::readFormulaText()
{
    // Looking ahead lets one reader serve formula fields and selection formulas. If neither tag is
    // next, the read is still made for selectionText.
    return m_records.readText(
        m_records.isNext(RDOldTag::formulaText) ? RDOldTag::formulaText : RDOldTag::selectionText);
}

KTCode RDOldFormatConverter::readFormulas()
{
    RDOldRecord counts = TRY(m_records.read(RDOldTag::formulas, {2, 4}));
    for (std::uint16_t count = counts.word(); count > 0; --count)
        TRY(readFormula());
    // Resolving a parameter already enters it into the field manager, so this loop has nothing
    // left to do but check the type.
    for (std::uint16_t count = counts.word(); count > 0; --count) {
        if (!isA<RDPromptingVarFieldDefinition>(*TRY(readRequiredField())))
            return refuseOldRecord();
    }
    return success;
}

KTCode RDOldFormatConverter::readFormula()
{
    RDOldRecord header = TRY(m_records.read(RDOldTag::formulaHeader, {10, 12, 14}));
    auto type = header.enumeration<RDValueType>();
    const std::uint32_t size = header.word();
    header.skip(3 * sizeof(std::uint16_t)); // what it depends on, which compiling finds again
    std::uint16_t referenceCount = header.word();
    auto kind = header.enumeration<FLFormulaKind>();
    const KTString name = TRY(m_records.readText(RDOldTag::formulaName));

    RDFieldManager& fields = m_definition.getFieldManager();
    RDFormulaFieldDefinition* formula = fields.findFormulaFieldByName(name);
    if (!formula)
        formula = &fields.createFormulaField(name, {.kind = kind});
    // A field found by name takes over the kind of this record; a new one was created with it.
    m_heldFields.hold(*formula).setFormulaKind(kind);
    formula->setFormulaText(TRY(readFormulaText()), FLSyntax::vortane);
    // The record gives the size of a string in characters and the field takes bytes, so 20 becomes
    // 40. Sizes of other types go in unchanged.
    formula->setValueType(type, correctValueSize(type, type == RDValueType::string ? size * sizeof(char16_t) : size));
    // The count keeps the loop from taking references that belong to the next item, and the look
    // ahead ends it early when fewer are there.
    for (; referenceCount > 0 && m_records.isNext(RDOldTag::fieldReference); --referenceCount)
        TRY(skipFieldReference());
    return success;
}

KTCode RDOldFormatConverter::readSortFields(
    std::uint16_t count, RDSortField& (RDReportSorting::*add)(RDFieldDefinition&, VXSortDirection))
{
    // An entry is a direction record and then a reference. The member pointer decides whether it
    // joins the record or the group sort fields.
    for (; count > 0; --count) {
        auto direction = TRY(m_records.read(RDOldTag::sortDirection, {2})).enumeration<VXSortDirection>();
        (m_definition.sorting.*add)(*TRY(readRequiredField()), direction);
    }
    return success;
}

// --- References

KTResult<RDOldFormatConverter::Reference> RDOldFormatConverter::readFieldReference(Summaries summaries)
{
    RDOldRecord header = TRY(m_records.read(RDOldTag::fieldReference));
    // A header has either its first word alone or all three words; one of 4 bytes, with a size but
    // no offset, is refused.
    if (header.size() != 2 && header.size() < 6)
        return refuseOldRecord();
    header.skip(sizeof(std::uint16_t));
    const SavedColumn column {header.word(), header.word()};

    RDOldRecord record = TRY(m_records.readAny());
    if (record.tag == RDOldTag::text)
        return Reference {.text = record.text()};
    // resolveSummary reads the field it summarises with this setting, so a summary can't nest in
    // another and the recursion stays bounded.
    if (record.tag == RDOldTag::summaryField && summaries == Summaries::refused)
        return refuseOldRecord();
    RDFieldDefinition* field = TRY(resolveField(record, column));
    return Reference {.field = field ? &m_heldFields.hold(*field) : nullptr};
}

KTResult<RDFieldDefinition*> RDOldFormatConverter::readRequiredField(Summaries summaries)
{
    RDFieldDefinition* field = TRY(readFieldReference(summaries)).field;
    // Plain text also gives a reference without a field, so it is refused here like a record of an
    // unknown kind.
    if (!field)
        return refuseOldRecord();
    return field;
}

KTCode RDOldFormatConverter::skipFieldReference()
{
    // A summary record is followed by a whole reference to the field it summarises. Skipping a
    // summary of a database field thus takes four records: header, summary, header, field.
    do
        TRY(m_records.read(RDOldTag::fieldReference));
    while (TRY(m_records.readAny()).tag == RDOldTag::summaryField);
    return success;
}

// Returns null for a record that names no field.
KTResult<RDFieldDefinition*> RDOldFormatConverter::resolveField(RDOldRecord& record, SavedColumn column)
{
    RDFieldManager& fields = m_definition.getFieldManager();
    switch (record.tag) {
    case RDOldTag::databaseField:
    case RDOldTag::longDatabaseField:
        return resolveDatabaseField(record, column);
    case RDOldTag::formulaName:
        return addSavedColumn(fields.createFormulaField(record.text(), {}), column);
    case RDOldTag::summaryField:
        return resolveSummary(record);
    case RDOldTag::specialField: {
        constexpr std::int32_t laterKinds = 2; // the date and the time of the data
        if (record.size() < 2)
            return refuseOldRecord();
        // Kinds from dataDate upwards have moved by two: the old number dataDate becomes dataDate
        // + 2, while dataDate - 1 stays.
        const std::int32_t kind = record.word();
        return &fields.getOrCreateSpecialVarField(
            kind < RDSpecialVarFieldDefinition::dataDate ? kind : kind + laterKinds);
    }
    case RDOldTag::groupNameField: {
        if (record.size() < 4)
            return refuseOldRecord();
        // Read in a statement of its own, because two reads among the arguments of one call could
        // happen in either order.
        auto kind = record.enumeration<RDGroupKind>();
        return &fields.getOrCreateGroupNameField(kind, record.word());
    }
    case RDOldTag::parameterField:
        return resolveParameter(record);
    default:
        return nullptr;
    }
}

RDFieldDefinition* RDOldFormatConverter::addSavedColumn(RDFieldDefinition& field, SavedColumn column)
{
    // Columns gather while references are read, so readHeader has to set m_savedData before the
    // first of them.
    if (m_savedData)
        m_savedData->columns.push_back({&m_heldFields.hold(field), column.size, column.offset});
    return &field;
}

KTResult<RDFieldDefinition*> RDOldFormatConverter::resolveDatabaseField(RDOldRecord& record, SavedColumn column)
{
    // The long form has 8 bytes ahead of the name, so a long record of 8 bytes holds no name and
    // is not supported.
    const std::size_t nameStart = record.tag == RDOldTag::longDatabaseField ? 8 : 0;
    if (record.size() <= nameStart)
        return KTRStoreError(codes::notSupported);
    RDDatabaseFieldDefinition* field =
        TRY(m_definition.getFieldManager().getOrCreateDatabaseFieldByName(record.skip(nameStart).text()));
    if (!field)
        return refuseOldRecord();
    return addSavedColumn(*field, column);
}

KTResult<RDFieldDefinition*> RDOldFormatConverter::resolveSummary(RDOldRecord& record)
{
    constexpr std::uint16_t ofCrossTab = 0xFFFF;
    if (record.size() < 8)
        return refuseOldRecord();
    RDSummarySettings settings;
    settings.operation = record.enumeration<RDSummaryOperation>();
    settings.parameter = record.word();
    // Operation and parameter take 4 bytes and 4 more are skipped, so the area number ends at byte
    // 10. A shorter record has none and counts as a summary in the cross-tab.
    const std::uint16_t areaNumber = record.size() < 10 ? ofCrossTab : record.skip(4).word();
    // This has to come before the return for a missing cross-tab, or the reference would be left
    // in the stream for the next reader.
    settings.field = TRY(readRequiredField(Summaries::refused));

    if (areaNumber == ofCrossTab) {
        if (!m_crossTab)
            return nullptr;
        settings.crossTab = m_crossTab;
    } else {
        const RDArea* area = getAreaForOldArea(areaNumber);
        if (!area)
            return KTRStoreError(codes::notSupported);
        settings.group = &area->getAreaPair();
    }
    return &m_definition.getFieldManager().getOrCreateSummaryField(settings);
}

KTResult<RDFieldDefinition*> RDOldFormatConverter::resolveParameter(RDOldRecord& record)
{
    constexpr std::size_t textSize = 256;
    // 2 bytes skipped, 2 of type, 2 skipped and two texts of 256 make 518.
    constexpr std::size_t valueStart = 518;
    if (record.size() < valueStart)
        return refuseOldRecord();
    RDParameterSettings settings;
    settings.valueType = record.skip(2).enumeration<RDValueType>();
    const KTString name = record.skip(2).text(textSize);
    settings.promptText = record.text(textSize);

    RDValueBytes value;
    const auto stored = std::span(record.value).subspan(valueStart);
    if (settings.valueType == RDValueType::string)
        value = textToValueBytes(record.text());
    else if (const std::size_t size = getFixedValueSize(settings.valueType); size <= stored.size())
        value.assign(stored.begin(), stored.begin() + static_cast<std::ptrdiff_t>(size));
    // The list exists even without a value, which happens when the record is too short for the
    // fixed size of the type.
    settings.pickList.emplace();
    if (!value.empty())
        settings.pickList->values.push_back({std::move(value), {}});
    return TRY(m_definition.getFieldManager().addOrUpdatePromptingVarField(name, settings));
}

// --- Groups

KTCode RDOldFormatConverter::readGroupOptions(RDGroupOptions& options)
{
    RDOldRecord record = TRY(m_records.read(RDOldTag::groupOptions));
    // 8 bytes end after the sort direction; 16 also hold the range count, the top N number and its
    // flag. Any other size leaves the options as they are.
    if (record.size() != 8 && record.size() != 16)
        return success;
    const std::uint16_t condition = record.skip(4).word();
    options.setSortDirection(record.enumeration<VXSortDirection>());
    std::uint16_t rangeCount = record.word();
    const std::int16_t topN = record.skip(2).signedWord();
    options.setGroupSortLimits(topN, record.flag(), false);

    if (m_records.isNext(RDOldTag::fieldReference)) {
        RDFieldDefinition* field = TRY(readFieldReference()).field;
        options.setConditionField(field);
        // In files from before version 4, a boolean condition field means original order, whatever
        // direction the record gave.
        if (field && field->getValueType() == RDValueType::boolean && m_header.version.major < 4)
            options.setSortDirection(vxOriginalOrder);
    }
    options.setCondition(condition);

    RDValueRangeList ranges;
    for (; rangeCount > 0; --rangeCount) {
        RDOldRecord range = TRY(m_records.read(RDOldTag::valueRange));
        ranges.ranges.push_back({range.text(), range.text()});
    }
    options.setValueRanges(std::move(ranges));
    if (m_records.isNext(RDOldTag::otherValuesName))
        options.setSpecifiedOrderOthersName(TRY(m_records.readText(RDOldTag::otherValuesName)));
    if (m_records.isNext(RDOldTag::otherGroupsName))
        options.setGroupSortOthersName(TRY(m_records.readText(RDOldTag::otherGroupsName)));

    // The group's name field and its order formula, which the options find by themselves.
    for (int count = 2; count > 0 && m_records.isNext(RDOldTag::fieldReference); --count)
        TRY(readFieldReference());
    return success;
}
