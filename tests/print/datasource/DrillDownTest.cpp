#include "print/datasource/Sales.h"
#include "print/totaller/DSGroupTree.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

namespace {

class GroupedRun : public SalesRun {
public:
    GroupedRun()
    {
        report.addGroup(column(u"region"));
        report.addGroup(column(u"customer"));
        report.definition.sorting.addRecordField(show(column(u"id")), vxAscendingOrder);
    }

    std::unique_ptr<DSDataSourceRef> drill(std::vector<std::uint32_t> path)
    {
        check();
        return require(getReference().createForGroupPath(DSGroupPath(path)));
    }
};

TEST(DrillDown, showsOneGroupFromTheRecordsAtHand)
{
    GroupedRun run;
    run.show(u"RecordNumber");
    run.show(u"Sum({sales.amount}, {sales.region})");
    const struct {
        std::vector<std::uint32_t> path;
        const char* records;
        const char* text;
    } cases[] = {
        {{0}, "4 1 22|2 2 22|5 3 22", "/region[East]"},
        {{1}, "1 1 70|6 2 70|3 3 70", "/region[West]"},
        {{0, 0}, "4 1 22", "/region[East]/customer[Adams]"},
        {{1, 0}, "1 1 70|6 2 70", "/region[West]/customer[Cole]"},
    };
    for (const auto& [path, records, text] : cases) {
        std::unique_ptr<DSDataSourceRef> view = run.drill(path);
        DSDataSourceBase& source = run.check(*view);
        EXPECT_EQ(run.list(source), records);
        EXPECT_EQ(source.getGroupPathText(source.getDrillDownGroupPath()).toUtf8(), text);
        EXPECT_EQ(run.start(source)->getGroupStartLevel(), path.size());
        EXPECT_EQ(run.drill(path)->getDataSource(), &source);
    }
    EXPECT_EQ(run.takeQueries().size(), 1U);
    EXPECT_EQ(run.getManager().getDataSources().size(), 1U);
    EXPECT_THROW(run.drill({2}), std::runtime_error);
}

TEST(DrillDown, followsItsGroupWhenTheRecordsAreReadAgain)
{
    GroupedRun run;
    std::unique_ptr<DSDataSourceRef> view = run.drill({1});
    EXPECT_EQ(run.list(run.check(*view)), "1|6|3");
    run.DataFile::run("insert into sales (id, region, customer) values (7, 'East', 'Eve'), (8, 'West', 'Abe')");
    run.report.document.discardSavedData();
    EXPECT_EQ(run.list(run.check(*view)), "8|1|6|3");

    run.getManager().deleteAllDataSources();
    EXPECT_EQ(run.list(run.check(*view)), "8|1|6|3");
}

TEST(DrillDown, readsItsOwnRowsBelowGroupsThatTheServerMade)
{
    GroupedRun run;
    RDReportDefinition& definition = run.report.definition;
    RDFieldDefinition& total = run.report.summary(run.column(u"amount"), definition.getGroupAreaPair(0));
    RDFieldDefinition& grandTotal = run.report.summary(run.column(u"amount"));
    run.report.addField(run.report.footer(*definition.getGroupAreaPair(0)), total);
    run.report.addField(run.report.reportFooter(), grandTotal);
    definition.toggleAreaHideForDrillDown(definition.getDetailAreaPair()->getHeaderArea());
    definition.setCaseInsensitiveCompare(false);
    definition.setPerformGroupingOnServer(true);

    run.shown = {&total, &grandTotal};
    EXPECT_EQ(run.list(), "22 92|22 92|70 92|70 92");
    std::vector<std::string> queries = run.takeQueries();
    ASSERT_EQ(queries.size(), 1U);
    EXPECT_NE(queries[0].find("GROUP BY"), std::string::npos);

    run.shown = {&run.column(u"id"), &total};
    std::unique_ptr<DSDataSourceRef> view = run.drill({0, 1});
    DSDataSourceBase& source = run.check(*view);
    EXPECT_TRUE(source.isOwnDrillDownView());
    EXPECT_EQ(run.list(source), "2 22|5 22");
    EXPECT_EQ(require(run.start(source)->getGroupPath(2)), source.getDrillDownGroupPath());
    EXPECT_EQ(run.list(run.check(*view)), "2 22|5 22");
    EXPECT_EQ(run.takeQueries().size(), 1U);
}

TEST(DrillDown, withoutAPathNamesItsRecordsByNumber)
{
    GroupedRun run;
    auto records = std::make_unique<DSDrillDownParameters>();
    records->level = 2;
    records->firstRecord = 1;
    records->recordCount = 2;
    DSDataSourceParameters request = run.check().getParameters();
    request.setDrillDownParameters(std::move(records));

    DSDataSourceUse view(require(run.getManager().findOrCreateDataSource(request)));
    EXPECT_EQ(run.list(*view.get()), "2|5");
    EXPECT_EQ(run.getManager().findDataSource(request), view.get());
}

TEST(Groups, areFoundByNameAndWrittenAsATree)
{
    GroupedRun run;
    DSDataSourceBase& source = run.check();
    require(source.startBackgroundProcessing());
    auto find = [&](std::optional<std::uint32_t> child, const char16_t* name) {
        auto group = require(source.findGroupByValue(0, 0, child, name));
        return group ? source.getGroupPathText(source.getGroupPath(*group)).toUtf8() : "none";
    };
    EXPECT_EQ(find({}, u"West"), "/region[West]");
    EXPECT_EQ(find(1, u"Dean"), "/region[West]/customer[Dean]");
    EXPECT_EQ(find(0, u"Dean"), "none");

    auto getTreeSize = [&](std::uint16_t depth) {
        TestArchive tree(run.report);
        require(source.exportTotaller(tree.toWrite(), {.startPath = DSGroupPath(), .extraDepth = depth}));
        return tree.getContent().size();
    };
    EXPECT_LT(getTreeSize(1), getTreeSize(2));
}

TEST(References, areFoundByTheirDataSourceAndLetItGo)
{
    GroupedRun run;
    DSDataSourceRefList& list = run.getManager().getReferences();
    DSDataSourceRef& view = list.addOrReplace(run.drill({1}));
    DSDataSourceBase& source = *view.getDataSource();
    EXPECT_EQ(list.findByDataSource(source), &view);
    EXPECT_NE(list.findByDataSource(run.check()), &view);
    const DSDataSourceUse use(&source);
    list.unbindDataSource(source);
    EXPECT_EQ(view.getBoundDataSource(), nullptr);
    EXPECT_EQ(source.getUseCount(), 1U);
    EXPECT_NE(run.getReference().getBoundDataSource(), nullptr);
}

TEST(References, surviveAPurgeWhileTheyAreHeld)
{
    GroupedRun run;
    DSDataSourceRefList& list = run.getManager().getReferences();
    DSDataSourceRef& view = list.addOrReplace(run.drill({1}));
    EXPECT_EQ(&list.addOrReplace(run.drill({1})), &view);
    EXPECT_NE(list.findRef(run.report.document), &view);
    {
        DSDataSourceRefHold hold(view);
        list.purgeUnused();
        EXPECT_EQ(list.getAll().back().get(), &view);
        EXPECT_EQ(run.getManager().getDataSources().size(), 2U);
    }
    list.purgeUnused();
    EXPECT_FALSE(run.getManager().hasDataSources());
    EXPECT_TRUE(list.reserveId(65529));
    EXPECT_FALSE(list.reserveId(65530));
}

} // namespace
