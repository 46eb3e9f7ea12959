#include "components/query/HostLocale.h"
#include "components/query/DataFile.h"
#include "components/query/DatabaseServer.h"
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"

namespace {

// With GERMAN_HOST=1, all tests of this program run in such a host.
struct GermanHost : testing::Environment {
    void SetUp() override
    {
        if (std::getenv("GERMAN_HOST") && !useGermanLocale())
            GTEST_SKIP() << "There is no German locale.";
    }
};
[[maybe_unused]] const testing::Environment* const germanHost = testing::AddGlobalTestEnvironment(new GermanHost);

} // namespace

TEST(HostLocale, changesNoNumbers)
{
    const std::string before = std::setlocale(LC_NUMERIC, nullptr);
    if (!useGermanLocale(LC_NUMERIC))
        GTEST_SKIP() << "There is no German locale.";
    const char* statement = "create table foreign_prices as select cast(7.25 as numeric(10, 2)) as price, "
                            "cast(1.5 as double precision) as weight";
    const DataFile file(statement);
    auto root = plat::makeObject<QERoot>();
    for (const std::string& text : {file.getConnectionText().toUtf8(), DatabaseServer::postgreSql().getConnectionText(),
             DatabaseServer::mariaDb().getConnectionText()}) {
        const QERef<QEConnectionInfo> connection = root->makeConnectionInfo();
        if (text.find("Data File") == text.npos)
            connection->setDriverName(u"odbc");
        connection->setConnectionText(KTString::fromUtf8(text));
        ASSERT_TRUE(connection->logOn().succeeded()) << text;
        const bool isMaria = text == DatabaseServer::mariaDb().getConnectionText();
        if (text.find("Data File") == text.npos) {
            auto prepared = connection->getSession()->getDatabase().prepare(isMaria
                    ? u"create table foreign_prices as select cast(7.25 as decimal(10, 2)) as price, 1.5e0 as weight"
                    : KTString::fromUtf8(statement));
            ASSERT_TRUE(prepared.succeeded() && (*prepared)->execute({}).succeeded()) << text;
        }
        const QERef<QETable> table = connection->findTable(u"foreign_prices").take();
        auto query = plat::makeObject<QEQuery>();
        for (QETableField* field : table->getFields())
            query->addResultField(field);
        query->setSelection(
            plat::makeObject<QESelection>(table->findField(u"price"), QEComparison::greater, plat::Variant(7.2)));
        auto rows = query->execute();
        ASSERT_TRUE(rows.succeeded() && !(*rows)->isAtEnd()) << text;
        EXPECT_EQ((*rows)->getColumns()[0]->getText().toUtf8(), "7.25") << text;
        EXPECT_EQ((*rows)->getColumns()[1]->getText().toUtf8(), "1.5") << text;
    }
    std::setlocale(LC_NUMERIC, before.c_str());
}
