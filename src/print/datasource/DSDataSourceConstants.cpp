// The values that are the same for all records of a run.

#include "ktlib/base/KTText.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/locale/KTLocale.h"
#include "main/OptionGroups.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"

namespace {

// Supplies the field values that stay the same from record to record. getConstantValue is the way
// in: it takes parameters from the current parameter values, looks up other fields in m_constants,
// computes what is not there yet, and only then replaces a null by a default.
// evaluateConstantFormulas empties that store of all but database fields and fills it again,
// together with the variables that the formulas leave behind. stampDataDate sets the dates and
// times that computeSpecialValue reads, so it also drops the special values stored before.
RDValueBytes textValue(const KTString& text)
{
    // Longer text is cut, not refused, so the field still has a value.
    constexpr std::size_t longestText = 65534;
    return textToValueBytes(KTUTF16SafeLeft(text, longestText));
}

// No bytes means null to getConstantValue, so a selection formula without text reads as null and
// may still be converted to a default value.
RDValueBytes textValueUnlessEmpty(const KTString& text) { return text.isEmpty() ? RDValueBytes() : textValue(text); }

// A parameter of the database that only allows a choice from a list may show the description of the chosen text.
bool showsDescription(const RDPromptingVarFieldDefinition& parameter)
{
    // getParameterValue looks only at the first value and compares it as text. The tests therefore
    // leave just parameters with a single discrete string that cannot be null, a list or a range.
    return getFormatOptionGroup().enableDDCParameterOption && parameter.getValueType() == RDValueType::string
        && parameter.parameterType == RDPromptingVarFieldDefinition::connectionParameter
        && parameter.isEditingDisallowed() && parameter.allowsDiscreteValues() && !parameter.allowsNullValue()
        && !parameter.allowsMultipleValues() && !parameter.allowsRangeValues() && parameter.isShowDescriptionOnly();
}

// Returns the description of the first choice whose text equals the value. The result is empty
// when nothing matches, and the caller then shows the value itself.
KTString findDescription(const RDPromptingVarFieldDefinition& parameter, std::u16string_view value)
{
    KTString description;
    for (std::size_t index = 0; index < parameter.getNDefaultValues(); ++index) {
        KTResult<RDDefaultValue> choice = parameter.getNthDefaultValue(index);
        // A choice that can't be read or has no bytes is passed over. The test for empty bytes has
        // to come before they are read as text.
        if (choice.succeeded() && !choice->value.empty() && textOfValue(choice->value.data()) == value) {
            parameter.getNthValueDescription(index, description);
            break;
        }
    }
    return description;
}

} // namespace

bool DSDataSource::convertsNullFieldsToDefault() const
{
    // Asked at each read and not when a value is stored, so a changed option also applies to
    // values that are already in m_constants.
    return m_definition->getDefinition().options.convertNullFieldToDefault;
}

bool DSDataSource::convertsOtherNullsToDefault() const
{
    return m_definition->getDefinition().options.convertOtherNullsToDefault;
}

// Special fields and constant formulas are computed when they are first read.
KTResult<const void*> DSDataSource::getConstantValue(RDFieldDefinition& field)
{
    // A field that is not constant gives nullptr without any conversion, just as a null value does
    // when conversion is off. Callers that must tell the two apart need to ask isConstant
    // themselves.
    if (!field.isConstant())
        return static_cast<const void*>(nullptr);
    const void* value = nullptr;
    if (field.isPromptingVarField()) {
        // The parameter's value is fetched anew each time; only a description that stands in for
        // it is kept in m_constants.
        value = getParameterValue(static_cast<RDPromptingVarFieldDefinition&>(field));
    } else if (value = m_constants.getValue(field); !value && !m_constants.has(field)) {
        // A null alone doesn't lead here, since the field must also have no entry. Otherwise a
        // formula whose result is null would be evaluated again at each read.
        if (field.isSpecialVarField()) {
            RDValueBytes bytes = computeSpecialValue(field.getSpecialVariableKind());
            m_constants.setValue(field, bytes.empty() ? nullptr : bytes.data());
        } else if (field.isFormulaField()) {
            auto& formula = static_cast<RDFormulaFieldDefinition&>(field);
            const KTRef<DSDataContext> context(&getReadingContext()); // a pass that this completes releases it
            // A failure leaves before anything is stored, so the next read tries the formula
            // again.
            m_constants.setValue(field, TRY_AS(codes::constantFormulasFailed, evaluateIn(*context, formula)));
        }
        // Read back from the store because the bytes computed above end with their block.
        value = m_constants.getValue(field);
    }
    // The default is put in after the store has been consulted, so m_constants keeps the null
    // itself. Database fields follow one option and the other constant fields a second one.
    if (!value && (field.isDatabaseField() ? convertsNullFieldsToDefault() : convertsOtherNullsToDefault()))
        return getDefaultFieldValue(field.getValueType());
    return value;
}

const void* DSDataSource::getParameterValue(RDPromptingVarFieldDefinition& parameter)
{
    const std::span<const std::byte> value = m_parameters->getFirstPromptingValue(parameter.getParameterId());
    if (value.empty())
        return nullptr;
    if (!showsDescription(parameter))
        return value.data();
    // The search through the choices is made once. Its result stays until forgetSpecialValues or
    // evaluateConstantFormulas removes the entry.
    if (!m_constants.has(parameter)) {
        const KTString description = findDescription(parameter, textOfValue(value.data()));
        // Without a description the value itself is stored, which also keeps the search from being
        // repeated.
        m_constants.setValue(
            parameter, description.isEmpty() ? static_cast<const void*>(value.data()) : description.c_str());
    }
    return m_constants.getValue(parameter);
}

// They are evaluated in order and with fresh variables, which the formulas of the records then start from.
KTCode DSDataSource::evaluateConstantFormulas()
{
    // The entries must go first. getConstantValue would otherwise return the stored results
    // without running the formulas, and the variables cleared below would stay without their
    // assignments.
    m_constants.removeIf([](const RDFieldDefinition& field) { return !field.isDatabaseField(); });
    getReadingVariables().removeAllValues();
    for (RDFormulaFieldDefinition* formula : m_state->getConstantFormulas()) {
        // The report state evaluates those that give a group's N or direction, with their default values.
        const FLFormulaKind kind = formula->getFormulaKind();
        if (kind != FLFormulaKind::topNValue && kind != FLFormulaKind::groupSortOrder)
            TRY_AS(codes::constantRecordFailed, getConstantValue(*formula));
    }
    // Taken after the last formula, so the copy holds all that they assigned. If a formula fails,
    // the method returns earlier and the previous copy stays.
    m_constantVariables = TRY(captureReadingVariables());
    return success;
}

void DSDataSource::forgetSpecialValues()
{
    // Constant formulas keep their entries here. Parameters are included because a stored
    // description belongs to the value chosen at that time.
    m_constants.removeIf(
        [](const RDFieldDefinition& field) { return field.isSpecialVarField() || field.isPromptingVarField(); });
}

// The first run fixes the print date, and each reading from the database the data date.
void DSDataSource::stampDataDate()
{
    KTDate today = noDate;
    KTTime now = noTime;
    // Date and time are taken in one call, so all the stamps below come from the same moment.
    GetToday(today, now);
    RDReportDocument& document = getReportDocument().getMainReport();
    if (document.getPrintDate() == noDate)
        document.setPrintDate(today);
    if (document.getPrintTime() == noTime)
        document.setPrintTime(now);
    // Valid records with a known date and time need no new stamp, and the special values already
    // stored remain right.
    if (m_valid.records && m_dataDate != noDate && m_dataTime != noTime)
        return;

    // New data gets the current date, and valid records keep the date they have. Valid records
    // without a date take the print date: if that was set yesterday, the data date is yesterday
    // too, not today.
    m_dataDate = !m_valid.records ? today : m_dataDate != noDate ? m_dataDate : document.getPrintDate();
    m_dataTime = !m_valid.records ? now : m_dataTime != noTime ? m_dataTime : document.getPrintTime();
    m_dataTimeZone.clear();
    // The old date or time may already be stored as a special value, and would be returned in
    // place of the new one.
    forgetSpecialValues();
}

RDValueBytes DSDataSource::computeSpecialValue(int kind)
{
    using Special = RDSpecialVarFieldDefinition;
    RDReportDocument& document = getReportDocument();
    const RDReportDefinition& definition = document.getDefinition();
    const KTSummInfo* summary = document.getSummInfo();
    // A subreport gives its own name as the title, but null for the comments, file name, author
    // and creation date.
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
        return toValueBytes(m_dataDate);
    case Special::dataTime:
        return toValueBytes(m_dataTime);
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
        // A missing summary gives an empty author, whereas a missing creation date below gives
        // null, which the conversion option can still replace.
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
        // Written to the document at the first request, so later reads return the same zone.
        if (document.getTimeZoneText().isEmpty())
            document.setTimeZoneText(GetMachineTimeZoneString());
        return textValue(document.getTimeZoneText());
    case Special::dataTimeZone:
        return textValue(getDataTimeZone());
    case Special::selectionLocale: {
        // For instance, "en_US 12" gives "en_US". Without a blank, find returns npos and substr
        // keeps the whole text.
        const std::u16string_view locale = document.getDataLocaleText(); // the name, a blank and a version
        return textValue(locale.substr(0, locale.find(u' ')));
    }
    default:
        return {};
    }
}

const KTString& DSDataSource::getDataTimeZone()
{
    // Asked of the machine at the first use after stampDataDate has cleared it, then kept until
    // the next stamp.
    if (m_dataTimeZone.isEmpty())
        m_dataTimeZone = GetMachineTimeZoneString();
    return m_dataTimeZone;
}
