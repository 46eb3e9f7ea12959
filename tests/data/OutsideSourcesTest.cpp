// Sources that need a component which isn't shipped: the repository and dictionaries.
#include "data/DataReport.h"
#include "data/designers/DBRepositoryRefresh.h"
#include "platform/files/ScratchFolder.h"
#include "query/stored/QEQueryDefinition.h"
#include "reportdef/designers/TestRepository.h"
#include "reportdef/designers/repository/FLRepositoryContext.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

TEST(Repository, refreshesAQueryAndKeepsItWhenThatFails)
{
    ShopFile file;
    DataReport report;
    auto selectCustomersAbove = [&](double id) {
        QERef<QETable> table = report.connect(file.getConnectionText()).getConnection().findTable(u"customers").take();
        QEQueryDefinition definition {.tables = {table}};
        definition.query->addResultField(table->findField(u"name"));
        definition.query->setSelection(
            plat::makeObject<QESelection>(table->findField(u"id"), QEComparison::greater, plat::Variant(id)));
        return definition;
    };
    const DBConnectionInfo connection = report.database.makeConnectionInfo();
    ASSERT_EQ(connection.setUpQueryConnection(selectCustomersAbove(1)), success);
    ASSERT_EQ(report.database.addConnectionTables(connection), success);
    report.show({u"Query.name"});
    EXPECT_FALSE(usesRepositoryObjects(report.ownDocument));
    connection.setAttributeValue(db::repositoryUri, u"42");
    EXPECT_TRUE(usesRepositoryObjects(report.ownDocument));

    auto refresh = [&] {
        EXPECT_EQ(refreshRepositoryObjects(report.ownDocument), success);
        return report.rows();
    };
    EXPECT_EQ(refresh(), "Bob|Cy");
    auto repository = std::make_shared<TestRepository>();
    setRepository(repository);
    repository->function.queryText = u"damaged";
    EXPECT_EQ(refresh(), "Bob|Cy");
    repository->function.queryText = selectCustomersAbove(2).toText().take();
    EXPECT_EQ(refresh(), "Cy");
    setRepository(nullptr);
}

TEST(Repository, refreshesTheFunctionsOfSubreports)
{
    DataReport report;
    auto repository = std::make_shared<TestRepository>();
    setRepository(repository);
    RDReportDefinition& subreport = report.ownDocument.createSubreport(u"Inner").take()->getDefinition();
    const RDCustomFunctionFieldDefinition* function = FLRepositoryContext().loadForField(subreport, u"Twice").take();
    EXPECT_TRUE(usesRepositoryObjects(report.ownDocument));
    repository->function.formulaText = u"Function (numberVar x) x + x";
    EXPECT_EQ(refreshRepositoryObjects(report.ownDocument), success);
    EXPECT_EQ(function->getText(), repository->function.formulaText);
    setRepository(nullptr);
    EXPECT_TRUE(refreshRepositoryObjects(report.ownDocument).failed());
}

TEST(Dictionary, aLogonThatFailsDoesNotStopTheLoad)
{
    ShopFile file;
    ScratchFolder folder;
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"customers"}).getConnectionInfo().setDllName(u"dictionary");
    ASSERT_EQ(report.ownDocument.saveCopyAs(folder / u"report.rpt"), success);
    const DataReport opened(folder / u"report.rpt");
    EXPECT_EQ(opened.database.getTable(0)->getDllName(), u"vxdb_dictionary.dll");
}
