#pragma once

#include "components/cube/TestCube.h"
#include "reportdef/TestReport.h"
#include "reportdef/olap/RDOlapCubeInfo.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

// Adds an OLAP grid to a section. Link system::sqlite.
//
//   TestCube cube;
//   auto view = TestCube::makeView(cube.open(), {u"Place"}, {u"Time"});
//   RDOlapGridObject& grid = addOlapGrid(report, report.reportHeader(), cube, view);
inline RDOlapGridObject& addOlapGrid(TestBuilder& report, RDSection& section, const TestCube& cube,
    std::shared_ptr<OlapView> view, RDOlapGridObject::Levels levels = RDOlapGridObject::Levels::shown)
{
    RDOlapGridObject::registerMaker();
    auto grid =
        RDOlapGridObject::create(section, RDOlapCubeInfo::describe(cube.getConnectionText()), std::move(view), levels);
    if (grid.failed())
        throw std::runtime_error("The OLAP grid can't be made: " + std::to_string(grid.code().value()));
    RDOlapGridObject& inserted = report.definition.insertObject(grid.take(), section, {});
    section.growToObjects();
    return inserted;
}
