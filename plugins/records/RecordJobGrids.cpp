#include "plugins/records/RecordJob.h"

GridLines RecordJob::readGrid(const QPFObjectRecord& object, std::optional<ValueStyle> style) const
{
    const QPFGridTableRecord* table = nullptr;
    if (getFormat(object).isShown.value)
        call(&QPFEngineCallbacks::getGridRecordWithLabels, object.grid, &table);
    GridLines lines = table ? arrangeGrid(*object.grid, *table) : GridLines();
    for (std::vector<GridEntry>& line : lines) {
        for (GridEntry& entry : line) {
            if (entry.cell && entry.cell->content)
                readGridEntry(entry, style);
        }
    }
    return lines;
}

void RecordJob::readGridEntry(GridEntry& entry, std::optional<ValueStyle> style) const
{
    const QPFObjectRecord& object = *entry.cell->object;
    const QPFObjectFormatRecord* format = nullptr;
    call(&QPFEngineCallbacks::getObjectFormatForValue, object.format, &format, entry.cell->content);
    if (!format->isShown.value)
        return;
    entry.value = {entry.isHeading ? QPFValueType::string : object.field->field->valueType, entry.cell->content};
    if (object.kind != QPFObjectKind::field)
        entry.value.appendPlain(entry.text);
    else if (style)
        appendValue(entry.text, object, entry.value, *style);
    else
        entry.alignment = appendShown(entry.text, *object.field, entry.value);
}
