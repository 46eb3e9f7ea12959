// Reports in which records or values are missing.

#include "lumo/DatabaseOption.h"
#include "lumo/Host.h"
#include "messages/formulas.h"

using testing::HasSubstr;

namespace {

// The helpers add formulas, groups and sections to the current report, so that a test can replace
// the report and use them again at once.
class MissingValues : public HostTest {
protected:
    Late section(const char16_t* code) const { return report(u"Sections")[code]; }
    void addFormula(const char16_t* sectionCode, const std::u16string& formula, int top = 0) const
    {
        // The counter gives each formula a name of its own, f1, f2 and so on, and isn't reset when
        // a test starts a new report.
        const std::u16string name = u"f" + KTString::fromUtf8(std::to_string(++m_formulaCount)).string();
        report(u"FormulaFields")(u"Add", name, formula);
        section(sectionCode)(u"AddFieldObject", u"{@" + name + u"}", 0, top);
    }
    Late addGroup(const std::u16string& name) const // of a column of the first table, or of a formula
    {
        const Late owner = name[0] == u'@' ? report : report(u"Database")(u"Tables")[1];
        // The comparison yields 1 or 0, which substr takes as its start. "@share" is looked up as
        // "share" among the formulas, while "customer" stays whole and is looked up among the
        // columns.
        const Late field =
            owner(name[0] == u'@' ? u"FormulaFields" : u"Fields")(u"GetItemByName", name.substr(name[0] == u'@'));
        report(u"AddGroup", -1, field, +vxGCAnyValue, +vxAscendingOrder);
        // The new group is the last one, so the number of groups is also its number: the first
        // call returns GH1.
        return report(u"Areas")[text("GH" + std::to_string(report(u"NumberOfGroup").number()))];
    }
    std::string printAs(const char16_t* formula) const // in the report's footer
    {
        addFormula(u"RF", formula, 300 * m_formulaCount);
        return print();
    }

private:
    mutable int m_formulaCount = 0;
};

} // namespace

TEST_F(MissingValues, theNumberOfNoValuesIsZero)
{
    const struct {
        const char* what;
        std::function<void()> empty;
    } ways[] = {
        {"selection", [&] { report.put(u"RecordSelectionFormula", u"{orders.amount} > 1000"); }},
        {"group selection",
            [&] {
                addGroup(u"customer");
                report.put(u"GroupSelectionFormula", u"Sum({orders.amount}, {orders.customer}) > 1000");
            }},
        {"empty table", [&] { data.run("delete from orders"); }},
        {"grouped by the server",
            [&] {
                addGroup(u"customer");
                report.put(u"PerformGroupingOnServer", true);
                report(u"Areas")[u"D"].put(u"Suppress", true);
            }},
    };
    for (const auto& [what, empty] : ways) {
        SCOPED_TRACE(what);
        report = application(u"NewReport");
        addTable(u"orders");
        // This follows addTable() because the functions refer to columns of the table, and some
        // add a group.
        empty();
        const Late total = report(u"RunningTotalFields")(u"Add", u"passed");
        total(u"SetSummarizedField", u"{orders.id}");
        total.put(u"SummaryType", +vxSTCount);
        const Late footer = section(u"RF");
        footer(u"AddSummaryFieldObject", u"{orders.id}", +vxSTCount, 0, 0);
        footer(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 2000, 0);
        addFormula(u"RF", u"if DistinctCount({orders.customer}) < 1 then 'none of ' + ToText({#passed}, 0)", 300);
        addFormula(u"RF", u"ToText(RecordNumber, 0) + ToText(GroupNumber, 0) + 'th'", 600);
        addFormula(u"RF", u"if IsNull(Maximum({orders.amount})) then 'no maximum'", 900);
        addFormula(u"PF", u"if Count({orders.id}) <> 0 then 'some' else 'not any'");
        const std::string page = print();
        // The words follow the tops of the objects. The count is 0 and the sum beside it blank,
        // then come 'none of 0', the record and group numbers as '00th', 'no maximum' and the text
        // of the page footer.
        EXPECT_THAT(page, HasSubstr("0 none of 0 00th no maximum not any"));
        reopen();
        EXPECT_EQ(print(), page);
    }
}

TEST_F(MissingValues, aSubreportCountsNoRecordsForItsLink)
{
    addTable(u"customers");
    const Late object = details()(u"AddSubreportObject", u"inner", 0, 0);
    const Late inner = object(u"OpenSubreport");
    inner(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    object(u"Links")(u"Add", u"{customers.id}", u"{orders.customer}");
    inner(u"FormulaFields")(u"Add", u"n", u"WhilePrintingRecords; shared numberVar n := Count({orders.id})");
    inner(u"Sections")[u"RF"](u"AddFieldObject", u"{@n}", 0, 0);
    // The footer is hidden, but its formula still has to run, since it hands the count over to the
    // main report.
    inner(u"Sections")[u"RF"].put(u"Suppress", true);
    // The new section Db lies below the one with the subreport. The shared variable is therefore
    // set for the current customer before the formula in Db reads it.
    report(u"Areas")[u"D"](u"Sections")(u"Add");
    addFormula(u"Db", u"WhilePrintingRecords; shared numberVar n; {customers.name} + ' ' + ToText(n, 0)");
    // Cruz has no orders, so the subreport has no records for him. It must still set the variable
    // to 0, or the count of Bode would be carried over.
    EXPECT_THAT(print(), HasSubstr("Ames 3 Bode 1 Cruz 0"));
}

TEST_F(MissingValues, aCrossTabShowsNoAverageOfNothing)
{
    // Customer 3 gets a single order with a negative amount. If an empty cell counted as zero, it
    // would beat -8 as the maximum and show up as 0.00.
    data.run("insert into customers values (4, 'Dorn', 'DE'); insert into orders values (5, 3, -8);");
    const struct {
        VXSummaryType type;
        const char* expected;
    } cases[] = {
        {vxSTAverage, "1 2 3 Total 10.00 10.00 20.00 20.00 40.00 40.00 80.00 80.00 -8.00 -8.00"},
        {vxSTMaximum, "1 2 3 Total 10.00 10.00 20.00 20.00 40.00 40.00 80.00 80.00 -8.00 -8.00"},
    };
    for (const auto& [type, expected] : cases) {
        report = application(u"NewReport");
        addTable(u"orders");
        const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
        crossTab(u"RowGroups")(u"Add", u"{orders.id}");
        crossTab(u"ColumnGroups")(u"Add", u"{orders.customer}");
        crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
        // A new summary field is a sum, and a sum shows 0.00 in the cells without orders. This
        // proves that there are empty cells before the type is changed.
        EXPECT_THAT(print(), HasSubstr("0.00 0.00"));
        crossTab(u"SummaryFields")[1].put(u"SummaryType", +type);
        const std::string page = print();
        // The blank before the number matters, because 10.00 also contains 0.00.
        EXPECT_THAT(page, testing::Not(HasSubstr(" 0.00"))) << expected;
    }
}

TEST_F(MissingValues, twoTotalsOfOneFieldStandSideBySideInACrossTab)
{
    addTable(u"orders");
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{orders.customer}");
    const Late totals = crossTab(u"SummaryFields");
    for (int i = 0; i < 3; ++i)
        totals(u"Add", u"{orders.amount}");
    // Positions count from 1, so the first summary remains a sum, the second becomes a percentage
    // and the third a maximum. Each must keep its own type although the field is the same.
    totals[2].put(u"SummaryType", +vxSTDPercentage);
    totals[3].put(u"SummaryType", +vxSTMaximum);
    const std::string page = print();
    // In the row of totals the amounts 10, 20, 40 and 80 give a sum of 150, which is 100 percent,
    // and a maximum of 80.
    EXPECT_THAT(page, HasSubstr("150.00 100.00% 80.00"));
    reopen();
    EXPECT_EQ(print(), page);
    // The cross-tab is fetched anew from the reopened report. Deleting the first summary must
    // leave the other two with their types and in their order.
    report(u"Sections")[u"RF"](u"ReportObjects")[1](u"SummaryFields")(u"Delete", 1);
    EXPECT_THAT(print(), HasSubstr("100.00% 80.00"));
}

TEST_F(MissingValues, aNamedGroupHoldsNoRecordWhoseConditionMeetsANull)
{
    data.run("create table people (name varchar(9), age int, town varchar(9));"
             "insert into people values ('Ann', 20, 'Oslo'), ('Bob', null, 'Rome'), ('Cid', null, 'Oslo'),"
             " ('Dan', 50, null), ('Eve', 30, null), ('Fay', null, null);");
    // Ann meets both conditions and goes to Young, which is asked first. Eve is 30, so the inner
    // if answers true without reading her missing town. Cid has no age but lives in Oslo, hence
    // Northern. Bob, Dan and Fay satisfy neither condition and become Others.
    plat::SafeArray groups = plat::SafeArray::of<plat::Bstr>(2, 2);
    *groups.getIf<plat::Bstr>() = {u"Young",
        u"{people.age} < 40 and (if {people.age} > 25 then true else {people.town} <> 'Rome')", u"Northern",
        u"{people.town} = 'Oslo'"};
    for (const bool isCrossTab : {false, true}) {
        report = application(u"NewReport");
        addTable(u"people");
        // The same named groups are tried in a cross-tab and in a group of the report, and both
        // must count alike.
        if (isCrossTab) {
            const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
            const Late rows = crossTab(u"RowGroups");
            rows(u"Add", u"{people.name}");
            rows[1].put(u"SortDirection", +vxSpecifiedOrder);
            rows[1].put(u"SpecifiedGroups", groups);
            crossTab(u"SummaryFields")(u"Add", u"{people.name}");
            EXPECT_THAT(print(), HasSubstr("Young 2 Northern 1 Others 3"));
            continue;
        }
        const Late area = addGroup(u"name");
        area.put(u"SortDirection", +vxSpecifiedOrder);
        area.put(u"SpecifiedGroups", groups);
        addFormula(u"GF1", u"GroupName({people.name}) + ' ' + ToText(Count({people.name}, {people.name}), 0)");
        EXPECT_THAT(print(), HasSubstr("Young 2 Northern 1 Others 3"));
    }
}

TEST_F(MissingValues, aNamedGroupMayHoldTheNulls)
{
    data.run("create table people (name varchar(9), town varchar(9));"
             "insert into people values ('Ann', 'Oslo'), ('Bob', 'Rome'), ('Cid', null), ('Dan', null), ('Eve', '');");
    plat::SafeArray groups = plat::SafeArray::of<plat::Bstr>(2, 2);
    *groups.getIf<plat::Bstr>() = {u"North", u"{people.town} = 'Oslo'", u"Nowhere", u"isNull( {people.town} )"};
    addTable(u"people");
    const Late area = addGroup(u"town");
    area.put(u"SortDirection", +vxSpecifiedOrder);
    area.put(u"SpecifiedGroups", groups);
    // Names are counted, because a count of towns would miss the records whose town is null.
    addFormula(u"GF1", u"GroupName({people.town}) + ' ' + ToText(Count({people.name}, {people.town}), 0)");
    EXPECT_EQ(print(), "North 1 Nowhere 2 Others 2");
}

TEST_F(MissingValues, anAlertMissesRecords)
{
    addTable(u"orders");
    addGroup(u"customer");
    const Late alerts = report(u"ReportAlerts");
    // The first alert is judged for each customer, the other two for the whole report.
    alerts(u"Add", u"few", u"Few", true, u"Count({orders.id}, {orders.customer}) < 2");
    alerts(u"Add", u"none", u"Nothing", true, u"Count({orders.id}) = 0");
    alerts(u"Add", u"some", u"Something", true, u"Count({orders.id}) > 0");
    // Without records there is no customer to judge and only the second alert is raised, once.
    // With all records one customer has fewer than two orders, and the third alert takes the place
    // of the second.
    for (const auto& [selection, counts] :
        {std::pair(u"{orders.id} > 1000", std::array {0, 1, 0}), {u"", std::array {1, 0, 1}}}) {
        report.put(u"RecordSelectionFormula", selection);
        print();
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(alerts[i + 1](u"AlertInstances")(u"Count").number(), counts[static_cast<std::size_t>(i)]) << i;
    }
}

TEST_F(MissingValues, groupsArentSelectedByNumbersThatFollowFromTheSelection)
{
    addTable(u"orders");
    addGroup(u"customer");
    addField(u"{orders.id}");
    // These formulas use numbers and positions that are known only after the groups have been
    // selected. They have to be refused when they are set, with a message that points to the
    // property for top groups.
    for (const char16_t* formula : {u"GroupNumber < 2", u"RecordNumber in 2 to 3", u"PageNumber = 1", u"OnLastRecord",
             u"not OnFirstRecord", u"{orders.amount} > 0 or TotalPageCount > 1"}) {
        EXPECT_THAT(report.invoke(u"GroupSelectionFormula", CallKind::put, {formula}).error,
            HasSubstr("TopOrBottomNGroupSortOrder"));
    }
    // The name of a group and the level of drilling down don't depend on which groups remain, so
    // this formula is accepted.
    report.put(u"GroupSelectionFormula", u"GroupName({orders.customer}) <> '1.00' and DrillDownGroupLevel = 0");
    EXPECT_THAT(print(), HasSubstr("3.00"));
}

TEST_F(MissingValues, onlyWhatASelectionNeedsIsComputedBeforeIt)
{
    // Two rows have a quantity of 0, for which the formula share would divide by zero. The
    // selection keeps a1 and a3, so the report prints only if share is left alone until a record
    // is selected.
    data.run("create table k (name varchar(9), qty int, kind int);"
             "insert into k values ('a1', 2, 1), ('b', 0, 1), ('a3', 4, 2), ('a4', 0, 9);");
    for (const char16_t* use : {u"sum", u"group", u"sort"}) {
        SCOPED_TRACE(KTString(use).toUtf8());
        report = application(u"NewReport");
        addTable(u"k");
        report(u"FormulaFields")(u"Add", u"first", u"Left({k.name}, 1)");
        report(u"FormulaFields")(u"Add", u"ok", u"{@first} = 'a' and {k.qty} > 0");
        report(u"FormulaFields")(u"Add", u"share", u"100 / {k.qty}");
        // The variable grows with each evaluation and so tells how many records the formula was
        // computed for. It must be 1 for a1 and 2 for a3, and the rejected row between them must
        // not count.
        report(u"FormulaFields")(u"Add", u"n", u"WhileReadingRecords; numberVar n; n := n + 1; n");
        // The selection needs ok, which in turn needs first, so these two do have to be computed
        // before it.
        report.put(u"RecordSelectionFormula", u"{@ok} or ({@ok} and {k.kind} = 7)");
        addField(u"{k.name}");
        addField(u"{@n}");
        // The second letter tells sum from group and sort, and the first letter then picks group.
        // Each way makes the report need share early, for a total, for grouping or for sorting.
        if (use[1] == u'u')
            section(u"RF")(u"AddSummaryFieldObject", u"{@share}", +vxSTSum, 0, 0);
        else if (use[0] == u'g')
            addGroup(u"@share");
        else
            report(u"RecordSortFields")(u"Add", report(u"FormulaFields")[3], +vxAscendingOrder);
        const std::string page = print();
        EXPECT_THAT(page, HasSubstr("a1"));
        EXPECT_THAT(page, HasSubstr("2.00")); // the second record that is selected
        EXPECT_THAT(page, testing::Not(HasSubstr("3.00")));
    }
}
