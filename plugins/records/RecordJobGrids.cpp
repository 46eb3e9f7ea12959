/*
 * Fetches a grid's table from the engine, has it arranged into lines, and fills in the value and
 * text of the entries with content before each line goes to the caller's function. The caller's
 * style, if given, replaces the report's own formatting of field values.
 */
#include "plugins/records/RecordJob.h"

void RecordJob::readGrid(
    const QPFObjectRecord& object, std::optional<ValueStyle> style, const TakeGridLine& takeLine) const
{
    const QPFGridTableRecord* table = nullptr;
    // A hidden grid isn't fetched, so the table stays null and no line is given.
    if (getFormat(object).isShown.value)
        call(&QPFEngineCallbacks::getGridRecordWithLabels, object.grid, &table);
    if (!table)
        return;
    arrangeGrid(*object.grid, *table, [&](std::vector<GridEntry>& line) {
        for (GridEntry& entry : line) {
            if (entry.cell && entry.cell->content)
                readGridEntry(entry, style);
        }
        takeLine(line);
    });
}

void RecordJob::readGridEntry(GridEntry& entry, std::optional<ValueStyle> style) const
{
    const QPFObjectRecord& object = *entry.cell->object;
    const QPFObjectFormatRecord* format = nullptr;
    call(&QPFEngineCallbacks::getObjectFormatForValue, object.format, &format, entry.cell->content);
    // The entry stays in its line, so those after it keep their places.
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
