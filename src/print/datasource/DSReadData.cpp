#include "print/datasource/DSReadData.h"

#include "ktlib/locale/KTLocale.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/DSRunConstants.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportSnapshot.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

bool DSReadData::countsRecords(const DSReportState& state)
{
    return std::ranges::any_of(state.getRecurringFormulas(), &RDFormulaFieldDefinitionBase::usesNonLocalVariables);
}

// Whether the columns and tables are those of the report, or the report needs fewer of them.
static bool hasRowsFor(const DSReadData& data, const DSReportState& state)
{
    const std::shared_ptr<const DSQueriedRows>& wanted = state.getQueriedRows();
    return data.origin.rows == wanted
        || (data.origin.rows && data.origin.rows->canReplace(*wanted)
            && data.records->holdsAllOf(*state.getRecordLayout(), SRPart::database));
}

// Such as "numberVar n := n + 1; n <= 10".
static bool selectsByCount(const RDReportDefinition& report)
{
    return report.getRecordSelectionFormula().usesNonLocalVariables()
        || report.getExtraSelectionFormula().usesNonLocalVariables();
}

static bool hasGroupInOriginalOrder(const DSReportState& state)
{
    return std::ranges::any_of(state.getRecordLayout()->getLevels(), &DSRecordLayout::Level::originalOrderKey);
}

bool DSReadData::hasDamage() const { return isDamaged || (records && records->isDamaged()); }

DSReadData DSReadData::copyRecords() const
{
    return {.source = source,
        .valid = {.records = true},
        .hasNarrowTexts = hasNarrowTexts,
        .origin = origin,
        .date = date,
        .time = time,
        .recordsRead = recordsRead,
        .records = records};
}

KTString DSReadData::getTimeZone() const
{
    return origin.timeZone.isEmpty() ? GetMachineTimeZoneString() : origin.timeZone;
}

// What the former selection accepted can't be told once the special fields that it refers to have other values.
bool DSReadData::isSelectionCovered(const DSPresentRun& run) const
{
    return origin.selection->specialValues == run.constants.describeSpecialValues(DSSurroundings::selections)
        && origin.selection->covers(run.report,
            {.parameters = &run.parameters,
                .constants = &run.contexts.getReadingContext(),
                .convertsNulls = run.report.options.convertNullFieldToDefault});
}

const char16_t* DSReadData::findReasonToReadAgain(const DSPresentRun& run) const
{
    using enum DSChange;
    const DSReportChanges& changes = run.changes;
    const bool convertsNulls = run.report.options.convertNullFieldToDefault;
    if (!valid.records)
        return nullptr;
    if (hasDamage())
        return u"They can't be read";
    if (isPartial)
        return u"Their reading was cancelled";
    if (!hasRowsFor(*this, run.state))
        return u"Something in fields/linking changed";
    if (!run.isOfSameReading)
        return u"The main report has been read again";
    if (changes[grouping] && changes[groupingRequiresRefresh])
        return u"Group change requires refresh";

    // Records that compare equal in the new order stand in that of the database, which the former order has changed.
    // Where nulls count as default values, they compare equal to these, but the database sorts them apart.
    const bool isFromFile = source == Source::file;
    if (changes[sorting] && (origin.lacksOriginalOrder || convertsNulls) && !isFromFile)
        return u"The original order is lost";
    // Variables have the values of all rows that were read before, in their order, which may be the database's own.
    const bool areCountsOutdated = isFromFile
        ? changes[sorting] && run.report.options.useIndexForSpeed
        : changes.hasAny(sorting, recordSelection, viewTimeSelection, recurringFormulas);
    if (areCountsOutdated && countsRecords(run.state))
        return u"Formulas count the rows that are read";
    if (changes[sorting] && run.report.options.useIndexForSpeed
        && (selectsByCount(run.report) || (isFromFile && hasGroupInOriginalOrder(run.state))))
        return u"Other rows come first";

    if (changes.hasAny(sorting, recordSelection, viewTimeSelection) && origin.lacksRowsBeyondLimit)
        return u"The limit would leave other records";
    if (changes.hasAny(recordSelection, viewTimeSelection) && origin.lacksRejectedRows && origin.selection
        && !isSelectionCovered(run))
        return u"The selection wants records that the former one has dropped";
    return nullptr;
}
