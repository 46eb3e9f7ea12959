#pragma once

#include "components/query/DataFile.h"
#include "cube/OlapSession.h"
#include "cube/OlapView.h"

#include <fstream>

// A cube over a temporary SQLite file. Both files are removed with the object.
//
// The default one has the dimensions Time (year, quarter), Place (country, city) and Product, and the measures Amount,
// Orders (a count) and Average. Its members have names like [Time].[1997].[Q1] and [Measures].[Amount].
class TestCube {
public:
    static constexpr const char* sales = R"(
        CREATE TABLE Sales (year INTEGER, quarter TEXT, country TEXT, city TEXT, product TEXT, amount REAL);
        INSERT INTO Sales VALUES
            (1997, 'Q1', 'USA', 'NY', 'Tea', 10), (1997, 'Q1', 'USA', 'LA', 'Tea', 20),
            (1997, 'Q2', 'USA', 'NY', 'Coffee', 30), (1997, 'Q2', 'Canada', 'Toronto', 'Tea', 40),
            (1998, 'Q1', 'USA', 'LA', 'Coffee', 50), (1998, 'Q1', 'Canada', 'Toronto', 'Coffee', 60),
            (1998, 'Q1', 'Canada', 'Toronto', 'Tea', 2.5);)";
    static constexpr const char* salesDescription = R"(
        <Cube name="Sales" table="Sales">
            <Dimension name="Time"><Level name="Year" key="year"/><Level name="Quarter" key="quarter"/></Dimension>
            <Dimension name="Place"><Level name="Country" key="country"/><Level name="City" key="city"/></Dimension>
            <Dimension name="Product"><Level name="Product" key="product"/></Dimension>
            <Measure name="Amount" column="amount" function="sum"/>
            <Measure name="Orders" function="count"/>
            <Measure name="Average" column="amount" function="average"/>
        </Cube>)";

    explicit TestCube(const char* statements = sales, const char* description = salesDescription)
        : data(statements)
    {
        describe(description);
    }
    ~TestCube() { std::remove(getDescriptionPath().c_str()); }

    void describe(const char* description) const { std::ofstream(getDescriptionPath()) << description; }
    std::string getDescriptionPath() const { return data.getPath() + ".cube"; }
    KTString getConnectionText() const
    {
        return KTString::fromUtf8(
            "olap:sqlite:;DATASOURCE=\"" + data.getPath() + "\";CUBE=\"" + getDescriptionPath() + "\"");
    }
    std::shared_ptr<OlapSession> open() const { return OlapSession::open(getConnectionText()).take(); }

    // Returns a view that shows level 1 of these dimensions, each list from the outermost inwards.
    static std::shared_ptr<OlapView> makeView(
        std::shared_ptr<OlapSession> session, const std::vector<KTString>& rows, const std::vector<KTString>& columns)
    {
        auto view = std::make_shared<OlapView>();
        view->linkToSession(std::move(session));
        for (const KTString& name : rows)
            EXPECT_EQ(view->moveDimension(name, OlapAxisNumber::rows, 0), success);
        for (const KTString& name : columns)
            EXPECT_EQ(view->moveDimension(name, OlapAxisNumber::columns, 0), success);
        return view;
    }

    DataFile data;
};
