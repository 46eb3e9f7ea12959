/*
 * Checks the code that verifying a report's OLAP grids returns while their cube is whole,
 * unreadable, short of a dimension and whole again. Two grids share the cube, and each step builds
 * on the state the one before left in the report.
 */
#include "messages/olap.h"
#include "print/datasource/manager/DSVerifyDatabase.h"
#include "reportdef/TestOlapGrid.h"

TEST(OlapVerification, tellsOfLostDimensionsOnceForAllGrids)
{
    TestCube cube;
    TestReport report;
    for (RDSection* section : {&report.reportHeader(), &report.reportFooter()})
        addOlapGrid(report, *section, cube, TestCube::makeView(cube.open(), {u"Place"}, {u"Measures"}));
    EXPECT_EQ(verifyOlapGrids(report.definition), success);

    // The first grid loses its session before the cube is described anew, so the verification
    // can't go on with the old one.
    static_cast<RDOlapGridObject*>(report.definition.olapGrids[0])->getDefinition().cubeInfo->setCubeSession({});
    cube.describe("<Cube/>");
    EXPECT_EQ(verifyOlapGrids(report.definition), codes::olapConnectionFailed);

    cube.describe(R"(<Cube table="Sales"><Measure name="Orders" function="count"/></Cube>)");
    EXPECT_EQ(verifyOlapGrids(report.definition), codes::olapPageDimensionRemoved);
    // Two grids lost the dimension, yet the chain holds just two errors: the pages' and, before
    // it, a single one for the dimensions.
    const KTErrorChain chain = GetKTErrorChain();
    ASSERT_TRUE(chain.getNewest()->getPrevious());
    EXPECT_EQ(chain.getNewest()->getPrevious()->getCode(), codes::olapDimensionsMissing);
    EXPECT_FALSE(chain.getNewest()->getPrevious()->getPrevious());
    EXPECT_EQ(verifyOlapGrids(report.definition), codes::olapDimensionsMissing) << "the pages were brought into line";

    static_cast<RDOlapGridObject*>(report.definition.olapGrids[0])->getDefinition().cubeInfo->setCubeSession({});
    cube.describe(TestCube::salesDescription);
    EXPECT_EQ(verifyOlapGrids(report.definition), success) << "the rows have kept their dimension";
}
