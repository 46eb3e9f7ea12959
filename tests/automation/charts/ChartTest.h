/*
 * Builds a report on a small table of sales, grouped by region and then by town, and gives the
 * tests ways to add charts and to see what became of them. Charts are added through the automation
 * objects, as a host would do it. Their results are read in two ways: dumpCharts formats the pages
 * directly and extracts the values as text, while view and getPictures go through the page engine
 * and return the drawn images. Both work on the current report, so changes between two calls show
 * up in the second.
 */
#pragma once

#include "automation/Model.h"
#include "automation/output/Viewer.h"
#include "charts/object/RDChartObject.h"
#include "platform/pictures/Picture.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/PFPageFormatter.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/sections/RDSection.h"

#include <sstream>

// Sales by region and town, whose totals are East 30 (Ash 10, Bay 20), North 60 (Cove), West 90 (Ash 40, Elm 50).
class ChartTest : public HostTest {
protected:
    // The sales file is a member and thus exists before this body runs, although it is declared
    // last. Group places count from 0 and fields from 1, so region becomes group 1 and town group
    // 2.
    ChartTest()
    {
        report(u"Database")(u"Tables")(u"Add", text(sales.getPath()), u"sales");
        const Late fields = report(u"Database")(u"Tables")[1](u"Fields");
        for (std::int16_t group : {0, 1})
            report(u"AddGroup", group, fields[group + 1], +vxGCAnyValue, +vxAscendingOrder);
        addField(u"{sales.amount}");
    }

    Late section(const std::u16string& name) const { return report(u"Sections")[name]; }
    // The conditions are added in the given order, from the outermost inwards, which a group chart
    // insists on.
    Late addChart(const std::u16string& where, VXGraphDataType type, std::vector<std::u16string> conditions,
        std::vector<std::u16string> values) const
    {
        const Late chart = section(where)(u"AddGraphObject", +type, 0, 0);
        for (const std::u16string& field : conditions)
            chart(u"ConditionFields")(u"Add", field);
        for (const std::u16string& field : values)
            chart(u"SummaryFields")(u"Add", field);
        return chart;
    }
    Late addRegionChart(const std::u16string& where = u"RH") const
    {
        return addChart(where, vxGroupGraph, {u"{sales.region}"}, {u"Sum ({sales.amount}, {sales.region})"});
    }
    Late addTownChart(const std::u16string& where) const // in a section of a region
    {
        return addChart(where, vxGroupGraph, {u"{sales.town}"}, {u"Sum ({sales.amount}, {sales.town})"});
    }
    Late addTwoLevelChart() const
    {
        return addChart(
            u"RH", vxGroupGraph, {u"{sales.region}", u"{sales.town}"}, {u"Sum ({sales.amount}, {sales.town})"});
    }
    // Expects the chart to be the first object of its section.
    Late chartIn(const std::u16string& where) const { return section(where)(u"ReportObjects")[1]; }
    // Leads from the automation object to the chart of the report itself, for what automation
    // doesn't offer. The report keeps the ownership.
    static RDChartObject& objectOf(const Late& chart)
    {
        return *KTProxy::RealObjectFromInterface<RDChartObject>(chart.object());
    }

    // Without a group this is the view of the whole report. Otherwise the numbers count from 0 at
    // each level, so {2} is West.
    Late view(std::vector<std::int32_t> group = {}) const
    {
        return report(u"PageEngine")(u"CreatePageGenerator", groupPath(std::move(group)));
    }
    static std::vector<pages::Object> getPictures(const Late& view)
    {
        std::vector<pages::Object> pictures;
        for (int number = 1; number <= view(u"Pages")(u"Count").number(); ++number) {
            toPage(view(u"Pages")[number](u"RenderEPF", +vxUISafeArrayType))
                .forEachObject([&](const pages::Object& object, const pages::Section&) {
                    if (object.kind == pages::Object::Kind::picture)
                        pictures.push_back(object);
                });
        }
        return pictures;
    }
    // Needs a chart on the pages, as at throws when there is no picture.
    std::vector<std::uint32_t> getPixels() const { return getPictures(view()).at(0).picture->getBitmap()->pixels; }

    RDReportDocument& getDocument() const
    {
        return RDReportDocument::of(*KTProxy::RealObjectFromInterface<RDSection>(details().object())->getDocument());
    }
    DSDataSourceRef& getReference() const
    {
        return *DataSourceManager::of(getDocument()).obtainReference(false).take();
    }
    DSDataSourceBase& getDataSource() const { return *getReference().getDataSource(); }
    // Returns the values of all charts as they are printed: "group=series/series group=… | next chart".
    std::string dumpCharts() const
    {
        const std::int32_t count = countPages();
        PFInfo& info = PFInfoList::of(getDocument()).addPFInfo(getDataSource(), &getReference().getParameters());
        std::string charts;
        for (std::uint32_t number = 1; std::cmp_less_equal(number, count); ++number) {
            std::istringstream lines(PFPageFormatter(info, {}).getPage(number).take()->dump().toUtf8());
            for (std::string line; std::getline(lines, line);) {
                // The values follow the size: in "size 300x200 East=30" the search goes from "
                // size " to the x and on to the next space. Where one of them is missing, npos is
                // handed on from search to search and the line is skipped.
                const std::size_t values = line.find(' ', line.find('x', line.find(" size ")));
                if (line.find("Chart at") != line.npos && values != line.npos)
                    charts += (charts.empty() ? "" : " | ") + line.substr(values + 1);
            }
        }
        return charts;
    }

    // Ash lies in two regions, and in East it has two rows. This tells apart totals by town, by
    // region and town, and values of single rows. The rows are out of order, so that groups have
    // to be sorted.
    DataFile sales {R"(
        create table sales (region varchar(9), town varchar(9), amount double, units integer);
        insert into sales values ('West', 'Elm', 50, 1), ('East', 'Ash', 4, 2), ('East', 'Ash', 6, 3),
            ('East', 'Bay', 20, 4), ('North', 'Cove', 60, 5), ('West', 'Ash', 40, 6);)"};
};
