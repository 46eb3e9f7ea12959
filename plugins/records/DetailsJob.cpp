#include "plugins/records/DetailsJob.h"

using Engine = QPFEngineCallbacks;
using Kind = QPFAreaLayoutRecord::Kind;

std::uint16_t QPFGetFormatVersion(std::uint32_t) { return qpVersion::areaLayouts; }

static const QPFAreaLayoutRecord* findArea(const QPFReportRecord& report, Kind kind, std::uint16_t groupNumber = 0)
{
    auto found = std::ranges::find_if(report.areaLayouts, [&](const QPFAreaLayoutRecord* area) {
        return area->kind == kind && (groupNumber == 0 || area->group->number == groupNumber);
    });
    return found != report.areaLayouts.end() ? *found : nullptr;
}

DetailsJob::DetailsJob(
    const char16_t* extension, const QPFReportRecord& mainReport, const QPFNumberAndDateOptions& options)
    : DataJob(extension)
    , report(mainReport)
    , style {options.useReportNumberFormat != 0, options.useReportDateFormat != 0}
{
    if (const QPFAreaLayoutRecord* details = findArea(report, Kind::details)) {
        for (const QPFLayoutLineRecord* line : details->lines)
            std::ranges::remove_copy_if(
                line->objects, std::back_inserter(columns), &QPFFieldObjectRecord::isSuppressed);
    }
    if (report.mode == QPFReportMode::withGrid)
        throw PluginError {u"Crosstabs and OLAP grids are not supported in this export format."};
    if (columns.empty())
        throw PluginError {u"This format exports the details, and the report shows none."};
}

void DetailsJob::processRecord(std::uint16_t, bool)
{
    const QPFPositionRecord* position = nullptr;
    call(&Engine::getRecordPosition, &position);
    exportAreas(*position, report.groupLevelCount - 1, !std::exchange(m_hasBegun, true));
}

// The other areas are entered too, since their formulas may set variables.
void DetailsJob::exportLevel(std::uint16_t level, Side side)
{
    const bool isHeader = side == Side::header;
    const QPFAreaLayoutRecord* area = level == report.groupLevelCount ? findArea(report, Kind::details)
        : level > 0 ? findArea(report, isHeader ? Kind::groupHeader : Kind::groupFooter, level)
                    : findArea(report, isHeader ? Kind::reportHeader : Kind::reportFooter);
    if (!area)
        return;
    const int copies = area->kind == Kind::details ? area->details->copies : 1;
    for (int copy = 0; copy < copies; ++copy) {
        call(&Engine::enterSections, area, true);
        bool isLeftOut = false;
        if (area->kind == Kind::details) {
            const QPFSectionFormatRecord format = getCurrent(&Engine::getSectionFormat, area->format);
            isLeftOut = format.isShown && format.suppressIfBlank && isBlank();
            if (format.isShown && !isLeftOut)
                writeRow();
        }
        call(isLeftOut ? &Engine::leaveBlankSections : &Engine::leaveSections);
    }
}

bool DetailsJob::isBlank() const
{
    std::string text;
    return std::ranges::all_of(columns, [&](const QPFFieldObjectRecord* column) {
        readColumn(*column, text);
        return text.empty();
    });
}

FieldValue DetailsJob::readColumn(const QPFFieldObjectRecord& column, std::string& text) const
{
    FieldValue value {column.field->valueType};
    std::uint16_t flags = 0;
    call(&Engine::getObjectText, &column, &value.bytes, &flags);
    text.clear();
    if (style.formats(value.type) || isText(value.type)) {
        const QPFFormattedValueRecord* formatted = nullptr;
        call(&Engine::getObjectValueFromText, &column, false, value.bytes, &formatted);
        appendFormatted(text, *formatted);
        showSigns(text, 0, column.font);
    } else {
        value.appendPlain(text);
    }
    return value;
}

void joinLines(std::string& text)
{
    unifyLineBreaks(text);
    std::ranges::replace_if(
        text, [](char c) { return c == '\r' || c == '\n'; }, ' ');
}
