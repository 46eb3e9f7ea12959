/*
 * Pairs a small test database with a report over one of its tables: the DataFile base is built
 * first from the SQL text, so the TestRun base can be given *this as its data, and the numbers
 * variant then shows its column n.
 */
#pragma once

#include "print/TestRun.h"

// Six orders of two regions and four customers, in no particular order.
inline constexpr char salesData[] = R"(
    create table sales (id integer, region varchar(10), customer varchar(10), amount real, note text);
    insert into sales values
        (1, 'West', 'Cole', 30, 'first'), (2, 'East', 'Baker', 5, null), (3, 'West', 'Dean', 40, 'same'),
        (4, 'East', 'Adams', 10, 'same'), (5, 'East', 'Baker', 7, 'fifth'), (6, 'West', 'Cole', null, 'last');
)";

// The numbers from 1 to the count, each with its remainder by 7.
inline std::string numbersData(int count)
{
    // The recursion yields 1 before it tests the count, so a count of 0 still gives one row. A
    // count of 8 ends with the rows (7, 0) and (8, 1).
    return "create table numbers (n integer, rest integer); with recursive c(n) as (select 1 union all select n + 1 "
           "from c where n < "
        + std::to_string(count) + ") insert into numbers select n, n % 7 from c;";
}

class SalesRun : public DataFile, public TestRun {
public:
    SalesRun()
        : DataFile(salesData)
        , TestRun(*this, u"sales")
    {
    }

    RDFieldDefinition& column(const char16_t* name) { return report.databaseField(KTString(u"sales.") + name); }
};

class NumbersRun : public DataFile, public TestRun {
public:
    explicit NumbersRun(int count)
        : DataFile(numbersData(count).c_str())
        , TestRun(*this, u"numbers")
        , n(show(report.databaseField(u"numbers.n")))
    {
    }

    RDFieldDefinition& n;
};
