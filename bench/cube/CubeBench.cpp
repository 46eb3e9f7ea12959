#include "components/cube/TestCube.h"
#include "cube/OlapResult.h"

#include <benchmark/benchmark.h>

// 1,000,000 rows into 2,000 x 100 cells. The cube also reads the members of both dimensions, which takes two further
// passes over the table. The goal is at most four times as long as SQLite's own GROUP BY.
static const TestCube& getCube()
{
    static const TestCube cube(R"(
        CREATE TABLE t (customer INTEGER, product TEXT, amount REAL);
        WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 999999)
        INSERT INTO t SELECT i % 2000, 'Product ' || (i / 2000 % 100), i % 97 FROM n)",
        R"(<Cube table="t">
            <Dimension name="Customer"><Level key="customer"/></Dimension>
            <Dimension name="Product"><Level key="product"/></Dimension>
            <Measure name="Amount" column="amount" function="sum"/>
        </Cube>)");
    return cube;
}

static void plainGroupBy(benchmark::State& state)
{
    const TestCube& cube = getCube();
    for (auto _ : state)
        cube.data.run("SELECT customer, product, SUM(amount) FROM t GROUP BY customer, product");
}
BENCHMARK(plainGroupBy)->Unit(benchmark::kMillisecond);

static void allCells(benchmark::State& state)
{
    const TestCube& cube = getCube();
    for (auto _ : state) {
        std::shared_ptr<OlapResult> result = TestCube::makeView(cube.open(), {u"Customer"}, {u"Product"})->run().take();
        std::vector<OlapResult::Cell> cells(result->getNCells());
        if (result->readCells(0, cells).failed())
            state.SkipWithError("The cells can't be read.");
    }
}
BENCHMARK(allCells)->Unit(benchmark::kMillisecond);
