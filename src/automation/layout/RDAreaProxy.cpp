/*
 * Carries out the calls that hosts make on one area of a report: its kind, formatting options,
 * condition formulas and, for the detail area, copies and measurements. An option is written
 * through a FormatRow, which first prepares the value and then stores it, and the document is then
 * sent the notice that suits the row. The calls about details pass through getDetails, which
 * refuses areas of another kind.
 */
#include "automation/layout/RDAreaProxy.h"

#include "automation/layout/CMSections.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IAreaFront.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

void registerAreaProxy() { registerProxy<RDAreaProxy, IAreaFront>(); }

KTCode RDAreaProxy::setName(std::u16string_view name)
{
    return renameElement(getObject(), name, [&] { return getObject().setName(name); });
}

VXAreaKind RDAreaProxy::getKind() const
{
    const bool isHeader = getObject().isHeader();
    switch (getObject().getKind()) {
    case RDAreaPairKind::page:
        return isHeader ? vxPageHeader : vxPageFooter;
    case RDAreaPairKind::report:
        return isHeader ? vxReportHeader : vxReportFooter;
    case RDAreaPairKind::group:
        return isHeader ? vxGroupHeader : vxGroupFooter;
    // Both halves of the detail pair have the same kind, so isHeader plays no part here.
    case RDAreaPairKind::detail:
        break;
    }
    return vxDetail;
}

Ref<KTDualObject> RDAreaProxy::getSections() const { return createSections(getObject()); }

KTCode RDAreaProxy::setRow(const FormatRow& row, const VCOMValue& value)
{
    RDArea& area = getObject();
    RDReportDocument& document = getReportDocument();
    // An empty result, unlike an error, means that there is nothing to store; the call then
    // succeeds without a notice.
    std::optional<VCOMValue> prepared = TRY(row.prepare(area.options, value));
    if (!prepared)
        return success;
    row.write(area.options, *prepared);
    // Rows are told apart by address, so callers must pass the shared row objects. A copy of one
    // would end in the general branch.
    if (&row == &suppress) {
        // An area's suppression is announced for each of its sections in turn. An area without
        // sections sends no such notice, but reportChanged still follows.
        for (std::size_t i = 0; i < area.getSections().size(); ++i)
            document.notify(RDChange::sectionSuppression, {.section = area.getSection(i)});
    } else if (&row == &hideForDrillDown) {
        document.notify(RDChange::areaOptions, {.area = &area});
    } else {
        document.notify(RDChange::sections);
    }
    reportChanged(document);
    return success;
}

KTResult<KTString> RDAreaProxy::getConditionFormula(const Variant& which) const
{
    return TRY(SectionCondition::find(which))->getText(getObject().options);
}

KTCode RDAreaProxy::setConditionFormula(const Variant& which, std::u16string_view text)
{
    const SectionCondition* condition = TRY(SectionCondition::find(which));
    TRY(condition->setText(getDefinition(), getObject().options, text));
    reportChanged(getReportDocument(), RDChange::unmarked);
    return success;
}

// --- The details

KTResult<RDDetailArea*> RDAreaProxy::getDetails() const
{
    if (getObject().getKind() != RDAreaPairKind::detail)
        return KTRStoreError(codes::notDetailArea);
    return getDefinition().getDetailAreaPair();
}

KTResult<std::uint16_t> RDAreaProxy::getCopiesToPrint() const { return TRY(getDetails())->copiesToPrint; }

KTCode RDAreaProxy::setCopiesToPrint(std::int16_t copies)
{
    RDDetailArea& details = *TRY(getDetails());
    // The parameter is signed, so 0 and negative counts arrive as they are and are refused before
    // anything is stored.
    if (copies < 1)
        return refusals::invalidArgument;
    // The exchange yields the old count: setting 2 over 2 reports nothing, setting 3 over 2 does.
    if (std::exchange(details.copiesToPrint, copies) != copies)
        reportChanged(getReportDocument(), RDChange::areaOptions, {.area = &getObject()});
    return success;
}

KTResult<Twips> RDAreaProxy::getDetailWidth() const
{
    // The measurement belongs to the report as a whole; the area only decides whether it may be
    // asked for.
    return TRY(getDetails())->getReport().reportInformation.detailWidth;
}

KTResult<Twips> RDAreaProxy::getDetailHeight() const
{
    return TRY(getDetails())->getReport().reportInformation.detailHeight;
}

KTResult<Twips> RDAreaProxy::getHorizontalGap() const
{
    return TRY(getDetails())->getReport().reportInformation.horizontalGap;
}
