/*
 * Reads cross-tab grids with their groups and cells, and charts with their definitions. Places and
 * sizes that are computed again are read and dropped. Grids and groups also take values from one
 * shared slip stream, so both must read it in step with the main archive.
 */
#include "older/version5/Grids.h"

namespace v5 {

// --- Cross-tabs. Their positions and sizes follow from those of the objects inside, and are computed again.

KTCode Cell::serialize(KTArchive& archive)
{
    TRY(loadPart(archive, this,
        {archived<&Cell::margins>(), passedOver<std::uint16_t>(), passedOver<TwipPoint>(), passedOver<TwipSize>()}));
    TRY(loadPart(archive, this, {archived<&Cell::gaps>(), passedOver<std::uint16_t>()}));
    std::uint16_t lines = 0;
    // The objects are stored as one list for each line, and all of them are read through the same
    // member. A count of 0 reads none.
    for (TRY(archive.load(lines)); lines > 0; --lines)
        TRY(objects.serialize(archive));
    // The object at the end is read to get past it and isn't kept.
    KTObject* grid = nullptr;
    return archive.loadObject(grid);
}

KTCode GridGroup::serialize(KTArchive& archive)
{
    TRY(loadPart(archive, this,
        {archived<&GridGroup::backgroundColour>(), passedOver<TwipSize>(), passedOver<TwipPoint>(),
            archived<&GridGroup::cells>(), archived<&GridGroup::headerField>(), archived<&GridGroup::options>(),
            archived<&GridGroup::totalLabel>(), unusedObject}));
    return skipIndex(archive);
}

KTCode GridGroup::skipIndex(KTArchive& archive)
{
    std::uint8_t index = 0;
    KTArchive* slip = getSlipStream(archive, Slip::gridIndexes);
    // The index isn't used, but the byte must be consumed, or the next grid or group would read it
    // as its own.
    return slip ? slip->load(index) : success;
}

KTCode Grid::serialize(KTArchive& archive)
{
    TRY(Object::serialize(archive));
    // Comes before the part below, whose rows and columns may advance the same slip stream.
    if (KTArchive* slip = getSlipStream(archive, Slip::gridIndexes))
        TRY(slip->load(gridID));
    // This list of cells is dropped, while each group keeps the cells that it reads itself.
    return loadPart(archive, this,
        {archived<&Grid::showGrid>(), archived<&Grid::hasLineStyles>(), archived<&Grid::styleWord>(),
            passedOver<TwipSize>(), passedOver<TwipPoint>(), passedOver<List<Cell>>(), archived<&Grid::rows>(),
            archived<&Grid::columns>()});
}

// --- Charts

KTCode ChartDefinition::serialize(KTArchive& archive)
{
    using enum RDChartTitle;
    TRY(loadPart(archive, this, {archived<&ChartDefinition::streamNumber>(), passedOver<std::uint16_t>()}));
    RDOldChart& chart = settings;
    TRY(loadValues(archive, chart.marker, chart.type, chart.layoutKind, chart.minimum, chart.maximum, summary));
    KTString unused;
    // The titles follow the stored order. One string after the group axis and one after the data
    // axis have no use and are dropped.
    return loadValues(archive, chart.title(title), chart.title(subtitle), chart.title(footnote),
        chart.title(seriesAxis), chart.title(groupAxis), unused, chart.title(dataAxis), unused);
}

KTCode DetailChartDefinition::serialize(KTArchive& archive)
{
    // The common definition is stored first, and the part below holds what detail charts add.
    TRY(ChartDefinition::serialize(archive));
    return loadPart(archive, this,
        {passedOver<std::uint16_t>(), archived<&DetailChartDefinition::conditionField>(),
            archived<&DetailChartDefinition::values>()});
}

KTCode CrossTabChartDefinition::serialize(KTArchive& archive)
{
    TRY(ChartDefinition::serialize(archive));
    return loadPart(archive, this, {archived<&CrossTabChartDefinition::crossTab>()});
}

KTCode Chart::serialize(KTArchive& archive)
{
    TRY(Graphic::serialize(archive));
    return loadPart(archive, this, {archived<&Chart::definition>(), archived<&Chart::chartSize>()});
}

} // namespace v5
