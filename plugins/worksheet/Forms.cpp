// Finds the reports that are no tables.
#include "plugins/worksheet/Layout.h"

#include <ranges>

namespace worksheet {

namespace {

// Whether it is a text without fields.
bool isLabel(const QPFObjectRecord* object)
{
    auto isWords = [](const QPFTextElementRecord* element) {
        return element->kind == QPFTextElementRecord::Kind::run
            && std::u16string_view(element->run->text).find_first_not_of(u' ') != std::u16string_view::npos;
    };
    // One paragraph of runs with words is enough, so a text with a field in another paragraph
    // still passes. The check for emptiness matters because all_of holds for no elements, which
    // would let an empty paragraph pass as words.
    return object->kind == QPFObjectKind::text
        && std::ranges::any_of(object->text->paragraphs, [&](const QPFParagraphRecord* paragraph) {
               return !std::ranges::empty(paragraph->elements) && std::ranges::all_of(paragraph->elements, isWords);
           });
}

// Returns how much of the paper the objects would take side by side. Those that take turns in one place count once.
double getWidthSideBySide(std::span<const std::span<const QPFObjectRecord*>> lines)
{
    double width = 0;
    for (const std::span<const QPFObjectRecord*> line : lines) {
        Twips reached = 0;
        for (const QPFObjectRecord* object : line) {
            // Adds just the part beyond what earlier objects of the line have reached. Objects at
            // 0 to 100 and at 50 to 120 give 100 + 20, and one within the first gives 0. This
            // needs each line to run from left to right.
            const Twips end = object->left + object->width;
            width += std::max(end - std::max(object->left, reached), 0);
            reached = std::max(reached, end);
        }
    }
    return width;
}

bool showsDetails(const QPFReportRecord& report)
{
    std::vector<const QPFObjectRecord*> objects;
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections) {
            if (area->kind == QPFAreaKind::details)
                appendObjects(*section, objects);
        }
    }
    return !objects.empty();
}

// Whether several lines have a value with its label, unlike the headings of a table.
bool areLabelled(std::span<const std::span<const QPFObjectRecord*>> lines)
{
    auto isField = [](const QPFObjectRecord* object) { return object->kind == QPFObjectKind::field; };
    return std::ranges::count_if(lines, [&](std::span<const QPFObjectRecord*> line) {
        return std::ranges::any_of(line, isLabel) && std::ranges::any_of(line, isField);
    }) > 1;
}

} // namespace

bool hasForms(const QPFReportRecord& report, Twips paperWidth)
{
    auto isForm = [&](std::span<const std::span<const QPFObjectRecord*>> lines) {
        // The size is tested first because subspan(1) needs at least one line. With two or more, a
        // label below the first line is enough, however narrow the objects are.
        return lines.size() > 1
            && (getWidthSideBySide(lines) > widestRecord * paperWidth
                || std::ranges::any_of(lines.subspan(1) | std::views::join, isLabel));
    };
    // Judges a subreport by the same rules, including whether it has details of its own, but
    // against the width of the whole paper. One without a report is no form.
    auto isFormInSubreport = [&](const QPFObjectRecord* object) {
        const QPFReportRecord* inner = object->kind == QPFObjectKind::subreport ? object->subreport->report : nullptr;
        return inner && hasForms(*inner, paperWidth);
    };
    // Group headers are tested only if the details have no objects. Otherwise their labelled
    // values don't make the report a form.
    const bool groupsAreRecords = !showsDetails(report); // such as payslips
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections) {
            std::vector<const QPFObjectRecord*> objects;
            appendObjects(*section, objects);
            const auto lines = sortIntoLines(std::span(objects), getPlace);
            if ((area->kind == QPFAreaKind::details && isForm(lines))
                || (groupsAreRecords && area->kind == QPFAreaKind::groupHeader && areLabelled(lines))
                || std::ranges::any_of(objects, isFormInSubreport))
                return true;
        }
    }
    return false;
}

} // namespace worksheet
