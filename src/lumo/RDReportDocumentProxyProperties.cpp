/*
 * Gives the host the report's options, database switches, summary texts, print date, formula
 * syntax and format style as properties. A setter typically stores the value and then makes the
 * change known: reportChanged takes a change code, announceProperty serves properties of the
 * report as a whole, and invalidateData drops saved records. Option and summary properties go
 * through rows that name a member or a pair of accessors, so one getRow and one setRow serve each
 * group. Several setters compare old and new first, so that an unchanged value causes no work.
 */
#include "automation/base/VCOMBases.h"
#include "data/DBDatabaseDefinition.h"
#include "ktlib/automation/KTVariant.h"
#include "ktlib/calendar/KTCalendar.h"
#include "lumo/RDReportDocumentProxy.h"
#include "print/datasource/manager/DSVerifyDatabase.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/containers/styles/RDFormatStyle.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

using Proxy = RDReportDocumentProxy;

// --- Switches of the options

const Proxy::OptionRow Proxy::useIndexForSpeed {&RDReportOptions::useIndexForSpeed};
const Proxy::OptionRow Proxy::convertNullFieldToDefault {&RDReportOptions::convertNullFieldToDefault};
// A row with a change code has that change reported by setRow. The two rows above have none, so
// setting them discards the saved data directly.
const Proxy::OptionRow Proxy::verifyOnEveryPrint {&RDReportOptions::verifyOnEveryPrint, RDChange::reportOptions};
const Proxy::OptionRow Proxy::enableAsyncQuery {&RDReportOptions::enableAsyncQuery, RDChange::tables};
// A second name for the option of enableAsyncQuery: setting either property changes what both
// return.
const Proxy::OptionRow Proxy::enablePerformQueriesAsynchronously {&RDReportOptions::enableAsyncQuery, RDChange::tables};
const Proxy::OptionRow Proxy::enableSelectDistinctRecords {
    &RDReportOptions::enableSelectDistinctRecords, RDChange::tables};

// For changes after which the records saved with the report can't be used any more.
static void invalidateData(RDReportDocument& document)
{
    document.SetModifiedFlag();
    document.discardSavedData();
}

bool Proxy::getRow(const OptionRow& row) const { return getDefinition().options.*row.option; }

void Proxy::setRow(const OptionRow& row, const VCOMValue& value)
{
    // Any number other than 0 switches the option on.
    const bool isOn = std::get<std::int64_t>(value) != 0;
    // exchange stores the new value and returns the old one. If both are equal nothing is
    // reported, and the saved data survives.
    if (std::exchange(getDefinition().options.*row.option, isOn) == isOn)
        return;
    if (row.change)
        reportChanged(*m_document, *row.change);
    else
        invalidateData(*m_document);
}

void Proxy::setTranslateDosStrings(bool translates)
{
    if (translates)
        invalidateData(*m_document);
}

bool Proxy::getMorePrintEngineErrorMessages() const { return getDefinition().options.morePrintEngineErrorMessages; }

void Proxy::setMorePrintEngineErrorMessages(bool isOn)
{
    // On a subreport the call has no effect and gives no error.
    if (m_document->isSubreport() || isOn == getMorePrintEngineErrorMessages())
        return;
    getDefinition().setMorePrintEngineErrorMessages(isOn);
    reportChanged(*m_document, RDChange::reportOptions);
}

// --- The database

VXConvertDateTimeType Proxy::getConvertDateTimeType() const { return getDefinition().options.convertDateTimeType; }

// The type is stored first and the database verified quietly after that. Tables are reported as
// changed only if the type differs and the verification succeeds. The host gets success in either
// case; only a type outside the range is refused.
KTCode Proxy::setConvertDateTimeType(VXConvertDateTimeType type)
{
    if (type < vxConvertDateTimeToString || type > vxKeepDateTimeType)
        return refusals::invalidArgument;
    // Without its database the report keeps the new type, which takes effect when it is next verified.
    if (std::exchange(getDefinition().options.convertDateTimeType, type) != type
        && verifyDatabase(getDefinition(), {.isQuiet = true}).succeeded())
        reportChanged(*m_document, RDChange::tables);
    return success;
}

// The definition answers in the opposite sense, hence the negation; its setter below takes the
// host's value as it is.
bool Proxy::getCaseInsensitiveSQLData() const { return !getDefinition().isCaseSensitive(); }

void Proxy::setCaseInsensitiveSQLData(bool ignoresCase) { getDefinition().setCaseInsensitiveCompare(ignoresCase); }

bool Proxy::getPerformGroupingOnServer() const { return getDefinition().getPerformGroupingOnServer(); }

KTCode Proxy::setPerformGroupingOnServer(bool isOn)
{
    // The capability is asked for only when the value differs. If grouping on the server isn't
    // possible, the setting stays as it was and the call still succeeds, whereas a failure of the
    // question itself goes back to the host.
    if (isOn != getPerformGroupingOnServer() && TRY(getCanPerformGroupingOnServer()))
        getDefinition().setPerformGroupingOnServer(isOn);
    return success;
}

KTResult<bool> Proxy::getCanPerformGroupingOnServer() const
{
    // Grouping on the server depends on this option; without it the database isn't even asked.
    if (!getDefinition().options.useIndexForSpeed)
        return false;
    return getDatabase()->checkCapability(DBCapability::pushDownGrouping);
}

// --- Properties of the report as a whole. Some of them may be set while a job runs.

static void announceProperty(RDReportDocument& document)
{
    // Tells the listeners and marks the document as modified, but makes no call to discard saved
    // data, unlike invalidateData.
    document.notify(RDChange::reportProperties);
    document.SetModifiedFlag();
}

// Each row pairs the getter and setter of one text. Both are called on the main report's summary,
// so a subreport shows and changes the texts of its main report.
const Proxy::SummaryRow Proxy::reportTitle {&KTSummInfo::GetTitle, &KTSummInfo::SetTitle};
const Proxy::SummaryRow Proxy::reportSubject {&KTSummInfo::GetSubject, &KTSummInfo::SetSubject};
const Proxy::SummaryRow Proxy::reportAuthor {&KTSummInfo::GetAuthor, &KTSummInfo::SetAuthor};
const Proxy::SummaryRow Proxy::reportComments {&KTSummInfo::GetComments, &KTSummInfo::SetComments};
const Proxy::SummaryRow Proxy::reportTemplate {&KTSummInfo::GetTemplate, &KTSummInfo::SetTemplate};
const Proxy::SummaryRow Proxy::keywordsInReport {&KTSummInfo::GetKeywords, &KTSummInfo::SetKeywords};
const Proxy::SummaryRow Proxy::applicationName {&KTSummInfo::GetAppName, &KTSummInfo::SetAppName};

KTString Proxy::getRow(const SummaryRow& row) const
{
    const KTSummInfo* summary = m_document->getMainReport().getSummInfo();
    // Without a summary each text reads as empty.
    return summary ? (summary->*row.get)() : KTString();
}

KTCode Proxy::setRow(const SummaryRow& row, const VCOMValue& value)
{
    KTSummInfo* summary = m_document->getMainReport().getSummInfo();
    // A missing summary and a setter that fails get the same answer, and neither is announced. The
    // value must already hold a text, or std::get throws.
    if (!summary || !(summary->*row.set)(std::get<KTString>(value)))
        return refusals::outOfMemory;
    announceProperty(*m_document);
    return success;
}

VXReportKind Proxy::getKind() const
{
    // The host's numbers start at vxColumnarReport: kind 0 becomes that value, kind 2 that value
    // plus 2. Both enumerations must therefore keep the same order.
    return static_cast<VXReportKind>(static_cast<std::int32_t>(getDefinition().getReportKind()) + vxColumnarReport);
}

plat::VariantDate Proxy::getPrintDate() const
{
    const KTDate date = m_document->getPrintDate();
    // While no date is set the host sees today's, so the answer moves on with the clock.
    const Variant shown = dateToVariant(date == noDate ? GetTodayDate() : date);
    const plat::VariantDate* days = shown.getIf<plat::VariantDate>();
    return days ? *days : plat::VariantDate();
}

// An empty date lets the clock go on.
KTCode Proxy::setPrintDate(plat::VariantDate date)
{
    plat::Date day;
    plat::TimeOfDay time;
    // The conversion serves only as a check; day and time aren't used further down.
    if (!toCalendar(date, day, time))
        return refusals::invalidArgument;
    // The cast drops the time of day: 45000.75 gives day 45000, and 0.5 counts as an empty date
    // just like 0.
    if (const auto days = static_cast<KTDate>(date.days); days == 0) {
        m_document->setPrintDate(noDate);
        m_document->resetPrintDateTime();
    } else {
        // OLE dates count days from 30 December 1899. Adding oleOrigin turns such a count into a
        // KTDate.
        m_document->setPrintDate(days + oleOrigin, RDReportDocument::Fixed::yes);
    }
    // A fixed date that has no time yet gets the present time, fixed as well, so that the two
    // stand still together.
    if (m_document->isPrintDateTimeFixed() && m_document->getPrintTime() == noTime) {
        KTDate today = noDate;
        KTTime now = noTime;
        GetToday(today, now);
        m_document->setPrintTime(now, RDReportDocument::Fixed::yes);
    }
    reportChanged(*m_document, RDChange::sections);
    return success;
}

bool Proxy::getEnableGeneratingDataForHiddenObject() const
{
    return m_document->getShared().generatesDataForHiddenObjects;
}

void Proxy::setEnableGeneratingDataForHiddenObject(bool isOn)
{
    // The switch is in the shared state, so it isn't this document's alone. It is announced only
    // when it really changes.
    if (std::exchange(m_document->getShared().generatesDataForHiddenObjects, isOn) != isOn)
        announceProperty(*m_document);
}

bool Proxy::getSavePreviewPicture() const { return m_document->getMainReport().savePreviewPicture; }

// The main report keeps the switch, even if it is set through a subreport, and each call is
// announced, also one that changes nothing.
void Proxy::setSavePreviewPicture(bool saves)
{
    m_document->getMainReport().setSavePreviewPicture(saves);
    announceProperty(*m_document);
}

VXFieldMappingType Proxy::getFieldMappingType() const { return getDatabase()->fieldMappingType; }

void Proxy::setFieldMappingType(VXFieldMappingType type)
{
    getDatabase()->fieldMappingType = type;
    announceProperty(*m_document);
}

// May be called when the document is already gone, which is answered with objectGone, as in the
// next two methods.
KTResult<VXFormulaSyntax> Proxy::getFormulaSyntax() const
{
    if (!m_document)
        return refusals::objectGone;
    return static_cast<VXFormulaSyntax>(m_document->formulaSyntax);
}

KTCode Proxy::setFormulaSyntax(VXFormulaSyntax syntax)
{
    if (!m_document)
        return refusals::objectGone;
    if (syntax != vxVortaneSyntaxFormula && syntax != vxBasicSyntaxFormula)
        return refusals::invalidArgument;
    // The casts between the two enumerations keep the number, so their values must agree.
    m_document->formulaSyntax = static_cast<FLSyntax>(syntax);
    announceProperty(*m_document);
    return success;
}

KTResult<VXFormulaSyntax> Proxy::getLastGetFormulaSyntax() const
{
    if (!m_document)
        return refusals::objectGone;
    return static_cast<VXFormulaSyntax>(m_document->lastGetFormulaSyntax);
}

// --- The style

// Returns the field that a total summarises or that a group name is made of, or null.
static RDFieldDefinition* findSourceField(RDFieldDefinition* field)
{
    // A summary is tested for first; a field that is neither a summary nor a group name gives null
    // and is left where it is.
    if (auto* summary = castTo<RDSummaryFieldDefinition>(field))
        return summary->getSummarizedField();
    auto* groupName = castTo<RDGroupNameFieldDefinition>(field);
    return groupName ? groupName->getConditionField() : nullptr;
}

// Puts totals and group names into the columns of the detail fields that they come from.
static KTCode alignWithDetails(RDReportDefinition& definition)
{
    // Only the first detail section is searched. A total of a field shown in a later one stays in
    // place, and without a detail section nothing moves.
    const RDSection* details = definition.getDetailAreaPair()->getArea(RDAreaSide::header).getSection(0);
    for (RDReportObject* object : definition.getObjects()) {
        const RDSection& section = *object->getSection();
        // Group headers and footers count, and so does the report footer. The report header and
        // all other areas are skipped.
        const bool showsTotals = section.getKind() == RDAreaPairKind::group
            || (section.getKind() == RDAreaPairKind::report && !section.isHeader());
        const RDFieldDefinition* source = showsTotals ? findSourceField(object->getFieldDefinition()) : nullptr;
        if (const RDFieldObject* column = source && details ? details->findFieldObjectForField(*source) : nullptr) {
            const TwipRect own = object->getRect(), above = column->getRect();
            // Takes left and right from the column and keeps the object's own top and bottom. A
            // total from 100 to 900 under a column from 2000 to 3500 ends up at 2000 to 3500, so
            // its width changes from 800 to 1500 too. A failure ends the loop with the earlier
            // objects already moved.
            TRY(definition.setObjectBounds(*object, {above.left, own.top, above.right, own.bottom}));
        }
    }
    return success;
}

VXReportFormatStyle Proxy::getReportFormatStyle() const { return getDefinition().settings.reportFormatStyle; }

KTCode Proxy::setReportFormatStyle(VXReportFormatStyle style)
{
    if (style < vxRFStandardStyle || style > vxRFMartoonTealBoxStyle)
        return refusals::invalidArgument;
    // Must be stored before applyFormatStyle, which is given just the definition and has to find
    // the style there. The alignment comes last, so that it uses the positions that the style
    // leaves behind.
    getDefinition().settings.reportFormatStyle = style;
    getDefinition().getFieldManager().checkUsedFormulas(); // their types decide about sizes
    applyFormatStyle(getDefinition());
    // A failure is held back until the change has been announced, because the style has been
    // applied by then in any case.
    const KTCode code = alignWithDetails(getDefinition());
    announceProperty(*m_document);
    return code;
}
