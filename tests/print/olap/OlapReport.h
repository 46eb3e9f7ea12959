/*
 * Puts OLAP grids and charts into a report opened through the automation host and turns what the
 * engine computes, prints or exports from them into strings that a test can compare. The design
 * helpers change the definition directly, while parameters, the reading of records and exports go
 * through automation calls; both meet in the one document behind the host's report. Chart values
 * and the computed grid refer to the first grid of the definition, so a grid has to be added
 * before them.
 */
#pragma once

#include "automation/Model.h"
#include "automation/base/VCOMValues.h"
#include "automation/output/Viewer.h"
#include "charts/object/RDChartObject.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/PFPageFormatter.h"
#include "print/olap/DSOLAPGrid.h"
#include "print/olap/DSOlapGridManager.h"
#include "reportdef/TestOlapGrid.h"

#include <filesystem>
#include <sstream>

// A host's report without tables, into which OLAP grids and charts are put through the definition's classes.
// OLAP_PICTURES names a folder for the exports of the tests, for a person to look at.
class OlapReport : public HostTest {
protected:
    using Selection = RDOlapValueGridDefinition::Selection;
    using Condition = RDOlapValueGridDefinition::Condition;
    using Levels = RDOlapGridObject::Levels;

    RDReportDocument& getDocument() const
    {
        return RDReportDocument::of(*objectFromVariant<RDSection>(details())->getDocument());
    }
    TestBuilder builder() const { return TestBuilder(getDocument()); }
    // Throws while the definition has no grid; later grids can't be reached through it.
    RDOlapGridObject& getGrid() const { return static_cast<RDOlapGridObject&>(*builder().definition.olapGrids.at(0)); }

    // --- The design
    std::shared_ptr<OlapView> makeView(const std::vector<KTString>& rows, const std::vector<KTString>& columns) const
    {
        return TestCube::makeView(cube->open(), rows, columns);
    }
    // The cube is dereferenced here, so it must still be there when the grid is added.
    RDOlapGridObject& addGrid(
        std::shared_ptr<OlapView> view, Levels levels = Levels::shown, RDSection* section = nullptr)
    {
        TestBuilder design = builder();
        return addOlapGrid(design, section ? *section : design.reportHeader(), *cube, std::move(view), levels);
    }
    std::unique_ptr<RDOlapValueGridDefinition> makeValues(Condition first, Condition second = {}) const
    {
        auto values = std::make_unique<RDOlapValueGridDefinition>(builder().definition);
        values->setGridObject(&getGrid());
        values->conditions = {first, second};
        // Both conditions are stored in any case; this flag says whether the second one counts, so
        // it has to follow the selection.
        values->usesSecondCondition = second.selection != Selection::none;
        return values;
    }
    RDOlapValueGridDefinition& addChart(Condition first, Condition second = {}, RDSection* place = nullptr)
    {
        TestBuilder design = builder();
        RDSection& section = place ? *place : design.reportFooter();
        auto definition = RDChartDefinition::create(design.definition, makeValues(first, second));
        // Charts are stacked by the number of objects already in the section, not by their
        // heights. The second object starts at 2900 and ends at 5780, which leaves 20 twips below
        // the first chart's end at 2880.
        const auto top = static_cast<Twips>(section.getObjects().size() * 2900);
        auto& chart = design.definition.insertObject(
            std::make_unique<RDChartObject>(section, definition), section, {0, top, 5760, top + 2880});
        section.growToObjects();
        // The values were handed over when the chart definition was created, so they are fetched
        // back from the inserted chart for the test to change.
        return static_cast<RDOlapValueGridDefinition&>(*chart.getValueGridDefinition());
    }
    RDPromptingVarFieldDefinition& addParameter(const std::u16string& name, const std::u16string& value) const
    {
        const Late parameter = report(u"ParameterFields")(u"Add", name, +vxStringField);
        parameter(u"SetCurrentValue", value);
        // This holds for the whole report, so that a run takes the current value instead of asking
        // for one.
        report.put(u"EnableParameterPrompting", false);
        return *builder().fields().findPromptingVarFieldByName(KTString(name));
    }

    // --- The results
    DSDataSourceRef& getReference() const
    {
        return *DataSourceManager::of(getDocument()).obtainReference(false).take();
    }
    // The records are read before the context is made on their data source. A failed move is
    // returned to the caller like a failure of the grid itself.
    KTResult<std::shared_ptr<DSOLAPGrid>> compute() const
    {
        report(u"ReadRecords");
        const KTRef<DSDataContext> context = DSDataContext::create(*getReference().getDataSource());
        TRY(context->moveTo({}));
        return getGrids().getGrid(*context, getGrid());
    }
    DSOlapGridManager& getGrids() const { return DataSourceManager::of(getDocument()).getOlapGridManager(); }
    // A failure becomes "error" and its number, so a test compares it in the same way as a grid.
    std::string dumpGrid() const
    {
        auto grid = compute();
        return grid.failed() ? "error " + std::to_string(grid.code().value()) : grid.take()->dump();
    }
    KTResult<PFPagePtr> formatPage(std::uint32_t number) const
    {
        PFInfo& info =
            PFInfoList::of(getDocument()).addPFInfo(*getReference().getDataSource(), &getReference().getParameters());
        return PFPageFormatter(info, {}).getPage(number);
    }
    std::vector<PFPagePtr> formatPages() const
    {
        const std::int32_t count = countPages();
        std::vector<PFPagePtr> all;
        // Pages count from 1. The comparison is safe for mixed signs: a negative count gives no
        // pages, where a plain one would turn it into a huge unsigned number.
        for (std::uint32_t number = 1; std::cmp_less_equal(number, count); ++number)
            all.push_back(formatPage(number).take());
        return all;
    }
    // Returns the texts of the pages without positions: "a b | c".
    std::string texts() const
    {
        std::string result;
        for (const PFPagePtr& page : formatPages()) {
            result += page->pageNumber > 1 ? " |" : "";
            std::istringstream parts(page->dump().toUtf8());
            // The first read skips everything up to an opening quote and the second takes the text
            // up to the closing one. A text that holds a quote itself would be cut there.
            for (std::string part; std::getline(parts, part, '"') && std::getline(parts, part, '"');)
                result += (result.empty() ? "" : " ") + part;
        }
        return result;
    }
    // Returns the values of all charts as they are printed: "group=series/series group=… | next chart".
    std::string dumpCharts() const
    {
        std::string charts;
        for (const PFPagePtr& page : formatPages()) {
            std::istringstream lines(page->dump().toUtf8());
            for (std::string line; std::getline(lines, line);) {
                // The values start after the space that follows the size: in "Chart at 0 size
                // 10x20 a=1" the search passes " size ", then the x, then the space after 20, and
                // leaves "a=1". If one of them isn't found, npos carries through and the line is
                // skipped.
                const std::size_t values = line.find(' ', line.find('x', line.find(" size ")));
                if (line.find("Chart at") != line.npos && values != line.npos)
                    charts += (charts.empty() ? "" : " | ") + line.substr(values + 1);
            }
        }
        return charts;
    }
    std::string exportAs(VXExportFormatType format, const std::string& name) const
    {
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", +format);
        options.put(u"DestinationType", +vxEDTDiskFile);
        options.put(u"DiskFileName", text(folder / name));
        // HTML gets its file name in an option of its own as well.
        if (format == vxEFTHTML40)
            options.put(u"HTMLFileName", text(folder / name));
        report(u"Export", false);
        // Copied only after the export, since the folder is filled by it.
        if (const char* pictures = std::getenv("OLAP_PICTURES"))
            outputOf("cp -r " + folder.getPath() + "/. " + pictures);
        return folder / name;
    }
    std::string exportValues() const
    {
        std::string values = outputOf("cat " + exportAs(vxEFTCommaSeparatedValues, "values.csv"));
        // Expected values can then be written without quotes and carriage returns; those inside a
        // value go too.
        std::erase_if(values, [](char c) { return c == '"' || c == '\r'; });
        return values;
    }
    std::string exportPdfText(const std::string& name) const
    {
        // The dash sends the text to standard output, where outputOf takes it, and -layout keeps
        // the columns of a grid side by side.
        return outputOf("pdftotext -layout " + exportAs(vxEFTPortableDocFormat, name) + " -");
    }

    // Filled from the start. A test may empty it to go on without a cube, but not before makeView
    // or addGrid.
    std::optional<TestCube> cube {std::in_place};
};
