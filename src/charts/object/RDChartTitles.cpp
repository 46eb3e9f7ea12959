/*
 * Words the titles a chart gets when its author has typed none, from the names of its values and
 * groups. makeDefaultTitle sets up a TitleMaker for one call and picks the method for the wanted
 * title; the subtitle bypasses it, as it depends only on the group level and the report. The maker
 * first sorts out what the value grid shows, such as OLAP data, totals, single records or groups,
 * and the order of these tests decides which wording wins. An empty string means that no title
 * fits. Nothing is written to the options, so storing the result is up to the caller.
 */
#include "charts/object/RDChartTitles.h"

#include "messages/chartdefinition.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

namespace {

using Kind = RDChartKind;

// A missing field or group gives an empty name, so the callers can pass on null without a check.
KTString getName(const RDFieldDefinition* field) { return field ? field->getDescriptiveName() : KTString(); }

KTString getName(const RDGroupOptions* group) { return group ? getName(group->getConditionField()) : KTString(); }

// The titles other than the subtitle. Those of groups and cross-tabs follow one pattern; details have more cases.
class TitleMaker {
public:
    // Keeps references to both arguments, so the maker must not outlive them. m_details is null
    // for any grid that isn't a detail grid, and either condition may be null.
    TitleMaker(const RDChartOptions& options, const RDValueGridDefinitionBase& values)
        : m_options(options)
        , m_values(values)
        , m_details(castTo<RDDetailValueGridDefinition>(&values))
        , m_conditions(values.getConditions())
    {
    }

    KTString makeTitle() const;
    KTString makeFootnote() const;
    KTString makeGroupAxisTitle() const;
    KTString makeDataAxisTitle() const;
    KTString makeSeriesAxisTitle() const;

private:
    bool isOlap() const { return m_values.getKind() == RDValueGridKind::olap; }
    bool showsTotals() const { return m_details && m_details->showsTotals; }
    bool showsRecords() const { return m_details && m_details->isForEachRecord(); }
    // Also true for cross-tabs and OLAP grids, because both other tests require a detail grid.
    bool showsGroups() const { return !showsTotals() && !showsRecords(); }
    bool namesOneValue() const { return !m_details || m_details->getNValueFields() == 1; }
    bool plotsValuePairs() const { return m_options.kind == Kind::scatter || m_options.kind == Kind::bubble; }
    KTString getValueName(std::size_t index) const;
    // Needs m_details, so it may be called only once showsRecords() has returned true.
    KTString getPlainValueName() const; // without the operation
    KTString getConditionNames() const;

    const RDChartOptions& m_options;
    const RDValueGridDefinitionBase& m_values;
    const RDDetailValueGridDefinition* m_details;
    std::array<RDGroupOptions*, 2> m_conditions;
};

KTString TitleMaker::getValueName(std::size_t index) const
{
    if (const auto* crossTab = castTo<RDCrossTabValueGridDefinition>(&m_values))
        return getName(crossTab->getSummary());
    // This cast is unchecked. The callers rule out OLAP grids beforehand, either directly or by
    // requiring m_details.
    return static_cast<const RDStandardValueGridDefinition&>(m_values).getValueName(index);
}

KTString TitleMaker::getPlainValueName() const
{
    // For a summary the name of the field beneath it is taken: "Amount" rather than "Sum of
    // Amount".
    const auto* summary = castTo<RDSummaryFieldDefinition>(m_details->getValueField(0));
    return getName(summary ? summary->getSummarizedField() : m_details->getValueField(0));
}

KTString TitleMaker::getConditionNames() const
{
    const auto [first, second] = m_conditions;
    return second ? KTString::fromMessage(codes::chartTitleAnd, {getName(first), getName(second)}) : getName(first);
}

KTString TitleMaker::makeTitle() const
{
    if (isOlap())
        return KTString::fromMessage(codes::olapChartTitle);
    if (showsTotals())
        return KTString::fromMessage(
            m_values.getGroupLevel() == 0 ? codes::grandTotalsChartTitle : codes::subtotalsChartTitle);
    static constexpr std::pair<Kind, KTCode> byKind[] = {{Kind::scatter, codes::scatterChartTitle},
        {Kind::bubble, codes::bubbleChartTitle}, {Kind::stock, codes::stockChartTitle}};
    // Tested before the number of values, since these kinds usually plot several and would
    // otherwise get no title. A cross-tab of such a kind is named by the common pattern below.
    for (const auto& [kind, title] : byKind) {
        if (m_details && m_options.kind == kind)
            return KTString::fromMessage(title);
    }
    if (!namesOneValue())
        return {};
    if (showsRecords())
        return KTString::fromMessage(
            codes::chartTitleBy, {getPlainValueName(), KTString::fromMessage(codes::chartTitleRecords)});
    const KTString conditions = getConditionNames();
    // Without a named group the value stands alone, as in "Sum of Amount".
    return conditions.isEmpty() ? getValueName(0)
                                : KTString::fromMessage(codes::chartTitleBy, {getValueName(0), conditions});
}

KTString TitleMaker::makeFootnote() const
{
    // An index from 0, so a bubble chart needs at least three values to get this footnote.
    constexpr std::size_t size = 2; // the value after x and y
    if (!m_details || !showsGroups() || m_options.kind != Kind::bubble || m_details->getNValueFields() <= size)
        return {};
    return KTString::fromMessage(codes::bubbleSizeFootnote) + getValueName(size);
}

KTString TitleMaker::makeGroupAxisTitle() const
{
    if (showsRecords()) {
        if (!namesOneValue())
            return {};
        return plotsValuePairs() ? getValueName(0) : KTString::fromMessage(codes::chartTitleRecords);
    }
    if (showsTotals() || !m_conditions[0])
        return {};
    // Here the axis carries the first value of each pair instead of the groups. This precedes the
    // test for a single value, which pairs would fail.
    if (m_details && plotsValuePairs())
        return getValueName(0);
    if (!namesOneValue())
        return {};
    // In a 3D chart the second group has an axis of its own, named by makeSeriesAxisTitle;
    // otherwise both groups share this one.
    return m_options.isThreeD() ? getName(m_conditions[0]) : getConditionNames();
}

KTString TitleMaker::makeDataAxisTitle() const
{
    if (isOlap() || !(m_options.hasDataAxis() || m_options.isThreeD()))
        return {};
    // The second value of a pair belongs to this axis, but it is named only when the chart shows
    // groups. Stock charts get no title here.
    if (m_details && (plotsValuePairs() || m_options.kind == Kind::stock))
        return showsGroups() && plotsValuePairs() ? getValueName(1) : KTString();
    if (!namesOneValue())
        return {};
    if (showsRecords())
        return getPlainValueName();
    return showsTotals() ? KTString() : getValueName(0);
}

KTString TitleMaker::makeSeriesAxisTitle() const
{
    return m_options.isThreeD() && showsGroups() && namesOneValue() ? getName(m_conditions[1]) : KTString();
}

// At run time the name of the group takes the place of "@" and the field.
KTString makeSubtitle(std::uint16_t level, const RDReportDefinition& report)
{
    // Level 0 stands for no group and gives no subtitle. Levels count from 1 but groups from 0, so
    // level 2 reads group 1.
    const RDGroupOptions* group = level > 0 ? report.getGroupOptions(level - 1U) : nullptr;
    return group ? makeSubtitleFor(KTString(u"@") + getName(group)) : KTString();
}

} // namespace

KTString makeSubtitleFor(const KTString& group) { return KTString::fromMessage(codes::chartSubtitleFor) + group; }

KTString makeDefaultTitle(RDChartTitle which, const RDChartOptions& options, const RDValueGridDefinitionBase& values,
    const RDReportDefinition& report)
{
    const TitleMaker maker(options, values);
    // Without its first group a cross-tab has nothing to name, so the title and the group axis
    // title return their present text instead of an empty one.
    const bool lacksGroups = values.getKind() == RDValueGridKind::crossTab && !values.getConditions()[0];
    switch (which) {
    case RDChartTitle::title:
        return lacksGroups ? options.title(which).text : maker.makeTitle();
    case RDChartTitle::subtitle:
        return makeSubtitle(values.getShownGroupLevel(), report);
    case RDChartTitle::footnote:
        return maker.makeFootnote();
    case RDChartTitle::groupAxis:
        return lacksGroups ? options.title(which).text : maker.makeGroupAxisTitle();
    case RDChartTitle::dataAxis:
        return maker.makeDataAxisTitle();
    case RDChartTitle::seriesAxis:
        return maker.makeSeriesAxisTitle();
    }
    return {};
}
