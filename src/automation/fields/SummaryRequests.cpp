#include "automation/fields/SummaryRequests.h"

#include "messages/automation.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

namespace {

enum class Takes : std::uint8_t { nothing, secondField, factor };
enum class Values : bool { numbers, any };
enum class Percentages : bool { no, yes };

struct SummaryTypeRow {
    VXSummaryType type;
    Values values;
    Takes takes = Takes::nothing;
    Percentages percentages = Percentages::no; // a percentage may be taken of such a summary
};

} // namespace

static KTResult<const SummaryTypeRow*> findRow(VXSummaryType type)
{
    static constexpr SummaryTypeRow rows[] = {
        {vxSTSum, Values::numbers, Takes::nothing, Percentages::yes},
        {vxSTAverage, Values::numbers, Takes::nothing, Percentages::yes},
        {vxSTSampleVariance, Values::numbers},
        {vxSTSampleStandardDeviation, Values::numbers},
        {vxSTMaximum, Values::any, Takes::nothing, Percentages::yes},
        {vxSTMinimum, Values::any, Takes::nothing, Percentages::yes},
        {vxSTCount, Values::any, Takes::nothing, Percentages::yes},
        {vxSTPopVariance, Values::numbers},
        {vxSTPopStandardDeviation, Values::numbers},
        {vxSTDistinctCount, Values::any, Takes::nothing, Percentages::yes},
        {vxSTDCorrelation, Values::numbers, Takes::secondField},
        {vxSTDCovariance, Values::numbers, Takes::secondField},
        {vxSTDWeightedAvg, Values::numbers, Takes::secondField},
        {vxSTDMedian, Values::numbers},
        {vxSTDPercentile, Values::numbers, Takes::factor},
        {vxSTDNthLargest, Values::any, Takes::factor},
        {vxSTDNthSmallest, Values::any, Takes::factor},
        {vxSTDMode, Values::any},
        {vxSTDNthMostFrequent, Values::any, Takes::factor},
        {vxSTDPercentage, Values::numbers, Takes::factor},
    };
    auto found = std::ranges::find(rows, type, &SummaryTypeRow::type);
    if (found == std::end(rows))
        return KTRStoreError(codes::invalidSummaryType);
    return found;
}

static bool suits(const SummaryTypeRow& row, const RDFieldDefinition& field)
{
    return row.values == Values::any || isNumericType(field.getValueType());
}

static KTResult<RDSummarySettings> makePercentageSettings(const SummaryRequest& request, RDFieldDefinition& field)
{
    auto* part = castTo<RDSummaryFieldDefinition>(&field);
    if (!part || TRY(findRow(static_cast<VXSummaryType>(part->getOperation())))->percentages == Percentages::no)
        return KTRStoreErrorAt(field.getFormulaForm(), codes::invalidSummaryType);
    std::int32_t baseLevel = variantToLong(request.secondFieldOrFactor);
    if (baseLevel < 0 || baseLevel >= request.level)
        return refusals::invalidArgument;
    return RDSummarySettings {.group = &request.group,
        .field = part->getSummarizedField(),
        .operation = part->getOperation(),
        .isPercentage = true,
        .percentageLevel = static_cast<std::uint16_t>(baseLevel)};
}

KTResult<RDSummaryFieldDefinition*> findOrCreateSummary(RDReportDocument& document, const SummaryRequest& request)
{
    const SummaryTypeRow& row = *TRY(findRow(request.type));
    if (row.takes == Takes::factor && !isIntegerVariant(request.secondFieldOrFactor))
        return refusals::invalidArgument;
    VCOMFieldArgument second;
    if (row.takes == Takes::secondField) {
        second = TRY(fieldDefinitionFromVariant(document, request.secondFieldOrFactor));
        if (second->isSummaryField())
            return refusals::invalidArgument;
    }
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(document, request.field));

    RDFieldManager& manager = document.getDefinition().getFieldManager();
    if (request.type == vxSTDPercentage)
        return &manager.getOrCreateSummaryField(TRY(makePercentageSettings(request, *field)));
    if (!suits(row, *field))
        return KTRStoreErrorAt(field->getFormulaForm(), codes::invalidSummaryType);
    if (field->isSummaryField())
        return refusals::invalidArgument;
    std::int32_t factor = row.takes == Takes::factor ? variantToLong(request.secondFieldOrFactor) : 0;
    return &manager.getOrCreateSummaryField({.group = &request.group,
        .field = field.get(),
        .operation = static_cast<RDSummaryOperation>(request.type),
        .secondField = second.get(),
        .parameter = static_cast<std::uint16_t>(factor)});
}

KTCode checkSummaryTypeChange(const RDFieldDefinition* summarized, VXSummaryType type)
{
    const SummaryTypeRow& row = *TRY(findRow(type));
    if (!summarized)
        return success;
    bool isAllowed = isMemoType(summarized->getValueType()) ? type == vxSTCount : suits(row, *summarized);
    return isAllowed ? success : KTRStoreError(codes::cannotConvertSummaryType);
}
