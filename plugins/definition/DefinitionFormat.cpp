#include "plugins/format/FormatPlugin.h"
#include "plugins/records/FieldValue.h"

namespace {

using std::to_string;

std::string nameOf(auto code, std::initializer_list<const char*> names)
{
    const auto index = static_cast<std::size_t>(code);
    return index < names.size() ? names.begin()[index] : to_string(index);
}

std::string nameOfType(QPFValueType type)
{
    return type < QPFValueType::number
        ? "integer"
        : nameOf(static_cast<int>(type) - static_cast<int>(QPFValueType::number),
            {"number", "currency", "Boolean", "date", "string", "memo", "time", "date-time"});
}

std::string nameOfDirection(std::uint16_t direction)
{
    return nameOf(direction, {"ascending", "descending", "in original order", "in specified order"});
}

// Describes the design of a report for a reader. Values of parameters are left out, since they may be secret.
class Description {
public:
    Description(std::string& out, std::size_t depth)
        : m_out(out)
        , m_depth(depth)
    {
    }

    void addReport(const QPFReportRecord& report)
    {
        addText("Report", report.title);
        addText("File", report.documentName);
        addText("Author", report.author);
        addText("Comments", report.comments);
        add("Margins: left " + to_string(report.leftMargin) + ", top " + to_string(report.topMargin) + ", right "
            + to_string(report.rightMargin) + ", bottom " + to_string(report.bottomMargin) + " twips");
        if (report.mode != QPFReportMode::columnar)
            add(nameOf(report.mode, {"", "Labels", "Columns"}) + ": " + to_string(report.detailLayout->width)
                + " wide");
        for (const QPFParameterRecord* parameter : report.parameters->parameters)
            add("Parameter: " + toUtf8(parameter->name) + " (" + nameOfType(parameter->valueType) + ")");
        addText("Record selection", report.recordSelection->formula->text);
        addText("Group selection", report.groupSelection->formula->text);
        for (const QPFSortFieldRecord* sort : report.recordSorting)
            add("Records sorted by: " + use(*sort->field) + ", " + nameOfDirection(sort->direction));
        for (const QPFSortFieldRecord* sort : report.groupSorting)
            add("Groups sorted by: " + use(*sort->field) + ", " + nameOfDirection(sort->direction));

        // In the order in which they are printed.
        std::vector<const QPFAreaRecord*> areas(report.areas.begin(), report.areas.end());
        std::ranges::stable_sort(areas, {}, [](const QPFAreaRecord* area) {
            return std::pair(area->kind, area->kind == QPFAreaKind::groupFooter ? -area->group->number : 0);
        });
        for (const QPFAreaRecord* area : areas)
            addArea(*area);
        for (const auto& [name, text] : m_formulas)
            addText("Formula " + name, text);
    }

private:
    void add(std::string_view line)
    {
        m_out.append(2 * m_depth, ' ');
        for (const char c : line) {
            if (c == '\n')
                (m_out += c).append(2 * (m_depth + 2), ' ');
            else if (c != '\r')
                m_out += c;
        }
        m_out += '\n';
    }

    void addText(const std::string& label, const char16_t* text)
    {
        if (text && *text)
            add(label + ": " + toUtf8(text));
    }

    void addOption(const std::string& name, bool isSet, const char16_t* formula)
    {
        if (formula && *formula)
            addText(name + " if", formula);
        else if (isSet)
            add(name);
    }

    // Returns the name of the field, and remembers a formula for the list at the end.
    std::string use(const QPFFieldRecord& field)
    {
        if (field.kind == QPFFieldKind::formula)
            m_formulas[toUtf8(field.name)] = field.formula->text;
        else if (field.kind == QPFFieldKind::summary)
            use(*field.summary->field);
        return toUtf8(field.name);
    }

    void addArea(const QPFAreaRecord& area)
    {
        std::string title = nameOf(area.kind,
            {"Report header", "Page header", "Group header", "Details", "Group footer", "", "Page footer",
                "Report footer"});
        if (area.pair->kind == QPFAreaPairRecord::Kind::group)
            title += " " + to_string(area.group->number) + ": " + use(*area.group->field) + ", "
                + nameOfDirection(area.group->direction);
        add(title);
        ++m_depth;
        addOptions(*area.format);
        for (const QPFSectionRecord* section : area.sections) {
            add("Section, " + to_string(section->height) + " high");
            ++m_depth;
            addOptions(*section->format);
            for (const QPFObjectRecord* object : section->objects)
                addObject(*object);
            --m_depth;
        }
        --m_depth;
    }

    void addOptions(const QPFSectionFormatRecord& format)
    {
        addOption("Suppressed", !format.isShown, format.suppressFormula);
        addOption("Hidden", !format.isNotHidden, format.hideForDrillDownFormula);
        addOption("Suppressed when blank", format.suppressIfBlank, format.suppressIfBlankFormula);
        addOption("New page before", format.newPageBefore, format.newPageBeforeFormula);
        addOption("New page after", format.newPageAfter, format.newPageAfterFormula);
        addOption("Resets the page number", format.resetPageNumberAfter, format.resetPageNumberAfterFormula);
        addOption("At the bottom of the page", format.printAtBottomOfPage, format.printAtBottomOfPageFormula);
        addOption("Underlays", format.underlaySection, format.underlaySectionFormula);
        addText("Colour", format.backgroundColourFormula);
    }

    void addObject(const QPFObjectRecord& object)
    {
        add(nameOf(object.kind,
                {"Field", "Picture field", "Text", "Line", "Box", "Picture", "Subreport", "Grid", "Chart", "Map",
                    "Heading"})
            + " " + toUtf8(object.name) + " at " + to_string(object.left) + "," + to_string(object.top) + " size "
            + to_string(object.width) + "x" + to_string(object.height));
        ++m_depth;
        addOption("Suppressed", !object.format->isShown.value, object.format->isShown.formula);
        addOption("Can grow", object.format->canGrow.value, object.format->canGrow.formula);
        if (object.kind == QPFObjectKind::field) {
            const QPFFontRecord& font = *object.field->font;
            add(use(*object.field->field) + " (" + nameOfType(object.field->field->valueType) + "), "
                + toUtf8(font.font.face) + " " + to_string(font.fontSize / 20));
            addText("Colour", font.colour.formula);
        } else if (object.kind == QPFObjectKind::text) {
            addContent(*object.text);
        } else if (object.kind == QPFObjectKind::subreport && object.subreport->report) {
            Description(m_out, m_depth).addReport(*object.subreport->report);
        }
        --m_depth;
    }

    void addContent(const QPFTextRecord& text)
    {
        std::string content;
        for (const QPFParagraphRecord* paragraph : text.paragraphs) {
            for (const QPFTextElementRecord* element : paragraph->elements) {
                const bool isField = element->kind == QPFTextElementRecord::Kind::field;
                content += isField ? use(*element->field->field) : toUtf8(element->run->text);
            }
        }
        add('"' + content + '"');
    }

    std::string& m_out;
    std::size_t m_depth;
    std::map<std::string, const char16_t*> m_formulas;
};

struct DefinitionJob final : QPFJob {
    explicit DefinitionJob(const QPFReportRecord& mainReport)
        : QPFJob(u"txt")
        , report(mainReport)
    {
    }

    void end() override
    {
        std::string text;
        Description(text, 0).addReport(report);
        write(std::as_bytes(std::span(text)));
    }

    const QPFReportRecord& report;
};

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("RDEF", {{.name = u"Report definition", .type = QPFFormatType::definition}});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions*)
{
    return std::make_unique<DefinitionJob>(report);
}
