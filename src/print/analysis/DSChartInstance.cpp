/*
 * Supplies a chart with its style, subtitle, notice and visible window for one place of the
 * report. Style requests go to the instance's own style if there is one and otherwise to the
 * definition's, so the options and the graph follow the same choice. Row and column limits come
 * from the bound grid, and without a grid the window is empty. Loading needs the key before
 * anything that asks the definition, because the key leads to the report object.
 */
#include "print/analysis/DSChartInstance.h"
#include "charts/object/RDChartObject.h"

#include "charts/object/RDChartRecordFields.h"
#include "charts/object/RDChartTitles.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/analysis/DSAnalysisRecordType.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

DSChartInstance::DSChartInstance(DSObjectInstanceKey key)
    : DSObjectInstance(std::move(key))
{
}

// --- The style

RDChartStyle& DSChartInstance::getStyle() const { return m_style ? *m_style : getChartDefinition().getStyle(); }

// If the instance keeps no style of its own, the change goes to the definition and so shows in the
// other instances that read their style from there. Otherwise the instance is marked storable, as
// its style now differs from the definition's.
void DSChartInstance::setChartStyle(std::shared_ptr<RDChartStyle> style)
{
    if (!keepsOwnStyle())
        return getChartDefinition().setStyle(std::move(style));
    m_style = std::move(style);
    storable = true;
}

// An instance without its own style needs no copy, since getStyle already reads the definition's.
void DSChartInstance::copyStyleFrom(const RDAnalysisObjectDefinition& definition)
{
    if (const auto* chart = castTo<RDChartDefinition>(&definition); chart && m_style)
        m_style->assignFrom(chart->getStyle());
}

// --- The data

KTString DSChartInstance::getSubtitle()
{
    const RDChartOptions::Title& subtitle = getOptions().title(RDChartTitle::subtitle);
    // A subtitle that was set by hand, or a chart at group level 0, shows the text as it stands.
    // Only a default subtitle inside a group is made from the group's name.
    if (!subtitle.isDefault || getValues().getShownGroupLevel() == 0)
        return subtitle.text;
    return groupName.isEmpty() ? KTString() : makeSubtitleFor(groupName);
}

bool DSChartInstance::detachesSlice()
{
    return getOptions().sliceDetachment != vxNoDetachment && getOptions().isSinglePie();
}

bool DSChartInstance::findDrillDownCell(std::int32_t& row, std::int32_t& column)
{
    const DSChartValueGrid* grid = getValueGrid();
    if (!grid || getValues().getKind() != RDValueGridKind::group)
        return false;
    // A negative row, or any row of a single-series chart, becomes -1, so that only the column has
    // to lie inside the grid. The caller's row is changed even if the result is false.
    if (row < 0 || isSingleSeries())
        row = -1;
    return column >= 0 && column < grid->getNColumns() && row < grid->getNRows();
}

// A three-dimensional chart has less room than a flat one.
KTString DSChartInstance::getNotice()
{
    constexpr std::int64_t mostIn3D = 700, mostCellsIn3D = 5000;
    const DSChartValueGrid* grid = getValueGrid();
    // Missing fields are reported before any size limit. Without a grid there is nothing to
    // measure, so the text is returned even if it is empty.
    if (KTString missing = getChartDefinition().describeMissingFields(); !missing.isEmpty() || !grid)
        return missing;
    // The 64-bit type keeps the product of rows and columns from overflowing. A grid of 100 by 60
    // passes the first limit but has 6,000 cells, so a three-dimensional chart gets the second
    // notice.
    const std::int64_t rows = grid->getNRows(), columns = grid->getNColumns();
    if (getOptions().isThreeD() && std::max(rows, columns) > mostIn3D)
        return tooManyPointsText(mostIn3D, std::max(rows, columns));
    if (getOptions().isThreeD() && rows * columns > mostCellsIn3D)
        return tooManyPointsText(mostCellsIn3D, rows * columns);
    return {};
}

DSChartWindow DSChartInstance::getWholeWindow()
{
    const DSChartValueGrid* grid = getValueGrid();
    const std::int32_t rows = grid ? grid->getNRows() : 0;
    std::int32_t columns = grid ? grid->getNColumns() : 0;
    // A single pie shows one column of a grid with several series. Without a grid both last
    // indexes are -1, which makes the window empty.
    if (getOptions().isSinglePie() && !isSingleSeries())
        columns = std::min(columns, 1);
    return {.lastRow = rows - 1, .lastColumn = columns - 1};
}

// A window that sticks out at the side is moved in, so that scrolling keeps its width.
static DSChartWindow fitWindow(DSChartWindow window, const DSChartWindow& whole)
{
    // The width is the last column minus the first. With whole.lastColumn 9, a window from 7 to 12
    // has width 5 and becomes 4 to 9, and one from -3 to 2 becomes 0 to 5. One from 0 to 20 is
    // wider than the grid and is cut to 0 to 9. Rows are only cut, not moved.
    const std::int64_t width = std::int64_t {window.lastColumn} - window.firstColumn;
    const std::int64_t last = std::min<std::int64_t>(std::max(window.firstColumn, 0) + width, whole.lastColumn);
    return {.firstRow = std::max(window.firstRow, 0),
        .firstColumn = static_cast<std::int32_t>(std::max<std::int64_t>(last - width, 0)),
        .lastRow = std::min(window.lastRow, whole.lastRow),
        .lastColumn = static_cast<std::int32_t>(last)};
}

DSChartWindow DSChartInstance::getDataWindow()
{
    // The window is fitted again at each call because the grid may have shrunk since it was set.
    return hasRange && getOptions().isBarOrLine() ? fitWindow(m_range, getWholeWindow()) : getWholeWindow();
}

bool DSChartInstance::setDataWindow(DSChartWindow window)
{
    m_range = fitWindow(window, getWholeWindow());
    return true;
}

// --- Storage

struct DSChartInstance::Record : DSChartWindow {
    bool hasStyle = false;
    bool hasRange = false;

    static KTRecordLayout layout()
    {
        constexpr std::size_t colourEntrySize = 10;
        // The order of the entries is the order in the record. hasRange has to come before the
        // four window numbers, which are present only if it is true.
        static constexpr KTRecordField fields[] = {
            reservedBytes<8 * sizeof(std::int16_t)>(),
            reservedList<colourEntrySize>(),
            reservedList<colourEntrySize>(),
            stored<&Record::hasStyle>("hasStyle"),
            reserved<std::int16_t {0}>(),
            stored<&Record::hasRange>("hasRange"),
            onlyIf<&Record::hasRange>(stored<&Record::firstRow, std::int16_t>("firstRow")),
            onlyIf<&Record::hasRange>(stored<&Record::firstColumn, std::int16_t>("firstColumn")),
            onlyIf<&Record::hasRange>(stored<&Record::lastRow, std::int16_t>("lastRow")),
            onlyIf<&Record::hasRange>(stored<&Record::lastColumn, std::int16_t>("lastColumn")),
        };
        return {DSAnalysisRecordType::chartInstance, analysisRecordVersion, 4, fields};
    }
};

static constexpr KTRecordLayout endOfChartInstance {DSAnalysisRecordType::endOfChartInstance, analysisRecordVersion, 0};

KTCode DSChartInstance::store(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, Record {m_range, hasStyle(), hasRange}));
    if (m_style)
        TRY(m_style->store(archive));
    TRY(storeKey(archive));
    return storeRecord(archive, endOfChartInstance, this);
}

KTCode DSChartInstance::load(KTRecordArchive& archive)
{
    Record record;
    TRY(loadRecord(archive, record));
    // Takes just the window part of the record, its base class.
    m_range = record;
    hasRange = record.hasRange;
    if (record.hasStyle)
        m_style = TRY(RDChartStyle::loadNew(archive, *RDReportDefinition::of(archive)));
    TRY(loadKey(archive));
    // The key is known only now. The check has to come before getValues and getChartDefinition are
    // used, as the latter casts without a test.
    if (!isA<RDChartObject>(*getKey().reportObject))
        return KTRStoreError(codes::notSupported);
    // The style was read before the key, so the steps that need the object's value definition wait
    // until here.
    if (m_style) {
        if (getValues().getKind() == RDValueGridKind::detail)
            m_style->resolveHighlightingFields(getValues());
        m_style->followDataArrangement(getValues());
        m_style->applyPendingChanges(*this);
    }
    return loadRecord(archive, endOfChartInstance, this);
}
