/*
 * Supplies the values that stay the same during a run: parameters, special fields, constant
 * formulas and constant database fields. getValue is the way in; it computes special fields and
 * formulas when they are first asked for and keeps the results in values. evaluateFormulas starts
 * over with empty variables and keeps a snapshot of them as the formulas leave them. The
 * describeSurroundings methods turn locale, print date, print time and special fields into texts
 * that differ when these have changed.
 */
#include "print/datasource/DSRunConstants.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/locale/KTLocale.h"
#include "main/MD5.h"
#include "main/OptionGroups.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"

namespace {

RDValueBytes textValue(const KTString& text)
{
    constexpr std::size_t longestText = 65534;
    return textToValueBytes(KTUTF16SafeLeft(text, longestText));
}

// Empty bytes stand for null, so an empty text becomes null here, while textValue makes it an
// empty string.
RDValueBytes textValueUnlessEmpty(const KTString& text) { return text.isEmpty() ? RDValueBytes() : textValue(text); }

// A parameter of the database that only allows a choice from a list may show the description of the chosen text.
bool showsDescription(const RDPromptingVarFieldDefinition& parameter)
{
    // Where null, several values or a range are allowed, there needn't be one single text to look
    // up, so such parameters show the value itself.
    return getFormatOptionGroup().enableDDCParameterOption && parameter.getValueType() == RDValueType::string
        && parameter.parameterType == RDPromptingVarFieldDefinition::connectionParameter
        && parameter.isEditingDisallowed() && parameter.allowsDiscreteValues() && !parameter.allowsNullValue()
        && !parameter.allowsMultipleValues() && !parameter.allowsRangeValues() && parameter.isShowDescriptionOnly();
}

KTString findDescription(const RDPromptingVarFieldDefinition& parameter, std::u16string_view value)
{
    KTString description;
    for (std::size_t index = 0; index < parameter.getNDefaultValues(); ++index) {
        KTResult<RDDefaultValue> choice = parameter.getNthDefaultValue(index);
        // A choice that can't be read or is null is passed over. The first match ends the search
        // even if it has no description, and the caller then falls back on the value.
        if (choice.succeeded() && !choice->value.empty() && textOfValue(choice->value.data()) == value) {
            parameter.getNthValueDescription(index, description);
            break;
        }
    }
    return description;
}

} // namespace

KTResult<const void*> DSRunConstants::getValue(RDFieldDefinition& field)
{
    // Null is returned here without the default that a constant null may get below.
    if (!field.isConstant())
        return static_cast<const void*>(nullptr);
    const void* value = nullptr;
    if (auto* parameter = castTo<RDPromptingVarFieldDefinition>(&field)) {
        value = getParameterValue(*parameter);
    } else if (value = values.getValue(field); !value && !values.has(field)) {
        // Reached only while the field has no entry. An entry can hold null, so a check of the
        // value alone would compute a null result again at each request.
        if (isA<RDSpecialVarFieldDefinition>(field)) {
            RDValueBytes bytes = computeSpecialValue(field.getSpecialVariableKind());
            // The bytes end with this block, so the value is read back from the store below.
            values.setValue(field, bytes.empty() ? nullptr : bytes.data());
        } else if (auto* formula = castTo<RDFormulaFieldDefinition>(&field)) {
            // A pass that this completes releases the context.
            const KTRef<DSDataContext> context(&m_source.getContexts().getReadingContext());
            // If the evaluation fails, nothing is stored, so the next request evaluates the
            // formula again instead of finding a null.
            values.setValue(
                field, TRY_AS(codes::constantFormulasFailed, DSFormulaContexts::evaluateIn(*context, *formula)));
        }
        value = values.getValue(field);
    }
    // The default is returned but not stored, so the entry itself stays null. Database fields
    // follow a setting of their own.
    if (!value
        && (isA<RDDatabaseFieldDefinition>(field) ? m_source.convertsNullFieldsToDefault()
                                                  : m_source.convertsOtherNullsToDefault()))
        return getDefaultFieldValue(field.getValueType());
    return value;
}

const void* DSRunConstants::getParameterValue(RDPromptingVarFieldDefinition& parameter)
{
    const std::span<const std::byte> value =
        m_source.getParameters().getFirstPromptingValue(parameter.getParameterId());
    if (value.empty())
        return nullptr;
    if (!showsDescription(parameter))
        return value.data();
    // The description is looked up once and kept until forgetSpecialValues or evaluateFormulas
    // removes it. If "DE" has the description "Germany", the parameter shows "Germany"; without a
    // description it shows "DE".
    if (!values.has(parameter)) {
        const KTString description = findDescription(parameter, textOfValue(value.data()));
        values.setValue(
            parameter, description.isEmpty() ? static_cast<const void*>(value.data()) : description.c_str());
    }
    return values.getValue(parameter);
}

KTCode DSRunConstants::evaluateFormulas()
{
    DSFormulaContexts& contexts = m_source.getContexts();
    // Database constants stay, as getValue has no way to compute them. Special fields,
    // descriptions of parameters and formula results go, even those stored as null.
    values.removeIf([](const RDFieldDefinition& field) { return !isA<RDDatabaseFieldDefinition>(field); });
    // Otherwise the formulas would go on from the variables that an earlier evaluation left.
    contexts.getReadingVariables().removeAllValues();
    // Kept so that a failed formula in the loop leaves nothing behind in the error chain.
    const KTErrorChain errors = GetKTErrorChain();
    for (RDFormulaFieldDefinition* formula : m_source.getReportState()->getConstantFormulas()) {
        // The report state evaluates those that give a group's N or direction, with their default values.
        const FLFormulaKind kind = formula->getFormulaKind();
        if (kind == FLFormulaKind::topNValue || kind == FLFormulaKind::groupSortOrder)
            continue;
        // Others may guard against the failure, as by an "if" that leaves it out. Who does read it gets the error.
        if (getValue(*formula).failed())
            SetKTErrorChain(errors);
    }
    // Taken after the loop, so that the snapshot includes what the constant formulas did to the
    // variables.
    variables = TRY(contexts.captureReadingVariables());
    return success;
}

// Builds a text such as "1033 d45000 t3600", followed directly by the hash of the special fields.
// The letters tell a date from a time when only one of them is there.
KTString DSRunConstants::describeSurroundings(DSSurroundings::Of of)
{
    const DSSurroundings& seen = m_source.getReportState()->getSurroundings(of);
    const RDReportDocument& document = m_source.getReportDocument();
    KTString text;
    // Names of groups and the labels of charts follow the locale, too.
    if (seen.hasFormulas || of == DSSurroundings::constantFormulas)
        text += KTString::fromInteger(GetLocaleID());
    if (seen.hasDate)
        text += u" d" + KTString::fromInteger(document.getPrintDate());
    if (seen.hasTime)
        text += u" t" + KTString::fromInteger(document.getPrintTime());
    return text + describeSpecialValues(of);
}

KTString DSRunConstants::describeSpecialValues(DSSurroundings::Of of)
{
    // The values are computed afresh, since those in the store may be older. The bytes are joined
    // before they are hashed, so the order of the fields matters, and a null adds nothing.
    RDValueBytes bytes;
    for (RDFieldDefinition* field : m_source.getReportState()->getSurroundings(of).specialFields)
        std::ranges::copy(computeSpecialValue(field->getSpecialVariableKind()), std::back_inserter(bytes));
    return md5Text(bytes);
}

std::array<KTString, DSSurroundings::count> DSRunConstants::describeSurroundings()
{
    using enum DSSurroundings::Of;
    // Callers can tell the texts apart only by their position.
    return {describeSurroundings(constantFormulas), describeSurroundings(recurringFormulas),
        describeSurroundings(selections)};
}

void DSRunConstants::forgetSpecialValues()
{
    // Parameters have entries only for their descriptions. Formulas computed from any of these
    // keep their results until evaluateFormulas runs.
    values.removeIf([](const RDFieldDefinition& field) {
        return isA<RDSpecialVarFieldDefinition>(field) || isA<RDPromptingVarFieldDefinition>(field);
    });
}

RDValueBytes DSRunConstants::computeSpecialValue(int kind)
{
    using Special = RDSpecialVarFieldDefinition;
    RDReportDocument& document = m_source.getReportDocument();
    const RDReportDefinition& definition = document.getDefinition();
    const KTSummInfo* summary = document.getSummInfo();
    // A subreport has its own name as its title, and null for comments, file name, author and
    // creation date.
    const bool isMain = !document.isSubreport();
    switch (kind) {
    case Special::printDate:
        return toValueBytes(document.getPrintDate());
    case Special::printTime:
        return toValueBytes(document.getPrintTime());
    case Special::modificationDate:
        return toValueBytes(document.timeStampDate);
    case Special::modificationTime:
        return toValueBytes(document.timeStampTime);
    case Special::dataDate:
        return toValueBytes(m_source.getData().date);
    case Special::dataTime:
        return toValueBytes(m_source.getData().time);
    case Special::reportTitle:
        return textValue(isMain ? document.getDocumentTitle() : document.getSubreportName());
    case Special::reportComments:
        return isMain ? textValue(document.getDocumentComments()) : RDValueBytes();
    case Special::recordSelection:
        return textValueUnlessEmpty(definition.getRecordSelectionFormula().getText());
    case Special::groupSelection:
        return textValueUnlessEmpty(definition.getGroupSelectionFormula().getText());
    case Special::fileName:
        return isMain ? textValue(document.getPathName()) : RDValueBytes();
    case Special::fileAuthor:
        // In a main report a missing summary gives an empty text, not null.
        return isMain ? textValue(summary ? summary->GetAuthor() : KTString()) : RDValueBytes();
    case Special::fileCreationDate:
        return isMain && summary && summary->getCreateDate() != noDate ? toValueBytes(summary->getCreateDate())
                                                                       : RDValueBytes();
    case Special::horizontalPageNumber:
        return toValueBytes(std::uint32_t {1});
    case Special::currentUserID:
        return toValueBytes(std::uint32_t {0});
    case Special::currentUserName: // only a report server knows a user and that user's time zone
    case Special::currentTimeZone:
        return textValue({});
    case Special::printTimeZone:
        // Asking for this value can change the document: if it has no time zone yet, that of the
        // machine is stored, and later calls use it.
        if (document.getTimeZoneText().isEmpty())
            document.setTimeZoneText(GetMachineTimeZoneString());
        return textValue(document.getTimeZoneText());
    case Special::dataTimeZone:
        return textValue(m_source.getData().getTimeZone());
    case Special::selectionLocale: {
        // A text such as "en_US 7" becomes "en_US". Without a blank, find returns npos and the
        // whole text is kept.
        const std::u16string_view locale = document.getDataLocaleText(); // the name, a blank and a version
        return textValue(locale.substr(0, locale.find(u' ')));
    }
    default:
        return {};
    }
}
