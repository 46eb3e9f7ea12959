#include "data/DataReport.h"
#include "data/connections/DBThreadState.h"
#include "data/designers/DBCubeConnection.h"
#include "data/designers/DBServerFunction.h"
#include "reportdef/olap/RDOlapCubeInfo.h"

namespace {

// Reads SQLite's files under the name of another driver.
class RenamedDriver final : public QEDriver {
public:
    explicit RenamedDriver(std::u16string_view name)
        : m_name(name)
    {
    }
    std::u16string_view getName() const override { return m_name; }
    std::u16string_view getServerType() const override { return u"Renamed"; }
    bool usesFiles() const override { return true; }
    void describeLogon(QEPropertyBag&) const override { }
    QEResult<std::unique_ptr<QEDatabase>> open(const QELogon& logon) const override
    {
        return QEGetSQLiteDriver()->open(logon);
    }

private:
    const std::u16string_view m_name;
};

TEST(CubeConnection, isSharedByTheTablesThatReadTheCube)
{
    const RenamedDriver cubes(db::cubeDriver);
    const QEDriver* drivers[] = {&cubes, QEGetSQLiteDriver()};
    DBThreadState::getCurrent().setRoot(plat::makeObject<QERoot>(drivers));
    const ShopFile file;
    DataReport report;
    DBThreadState::getCurrent().clear();
    report.add(file.getConnectionText(), {.location = u"orders"});

    RDOlapCubeInfo cube = RDOlapCubeInfo::describe(u"olap:sqlite:;DATASOURCE=shop.db;CUBE=shop.cube;PWD=secret");
    cube.databaseName = KTString::fromUtf8(file.getPath());
    EXPECT_FALSE(findDatabaseConnection(cube, report.database));
    KTResult<DBConnectionInfo> connection = createDatabaseConnection(cube, report.database);
    ASSERT_EQ(connection.code(), success);
    EXPECT_TRUE(connection->isConnected());
    EXPECT_EQ(connection->getConnectBuffer().find(u"secret"), KTString::notFound);
    EXPECT_EQ(connection->getQuotePrefix(), u"\"");
    ASSERT_TRUE(report.database.addTableThroughConnection(*connection, {.location = u"customers"}).succeeded());

    const std::optional<DBConnectionInfo> found = findDatabaseConnection(cube, report.database);
    ASSERT_TRUE(found);
    EXPECT_TRUE(found->isSameConnection(*connection));
    cube.setConnectionText(u"olap:sqlite:;DATASOURCE=shop.db;CUBE=other.cube");
    EXPECT_FALSE(findDatabaseConnection(cube, report.database));
    cube.databaseName = u"/gone/shop.db";
    EXPECT_TRUE(createDatabaseConnection(cube, report.database).failed());
}

TEST(ReplacedConnection, ofADataLayerHasItsTablesLookedUp)
{
    const ShopFile file;
    for (const bool hasInfoID : {false, true}) {
        DataReport report;
        report.add(file.getConnectionText(), {.location = u"orders"});
        const DBConnectionInfo layer = report.connect(u"InfoID=" + KTString(hasInfoID ? u"7" : u""));
        layer.setDllName(u"vxdb_tradelens.dll");
        const DBConnectionInfo present = *report.database.logon.getFirstTableConnectionInfo();
        const KTResult<DBReplaceConnectionResult> result = report.database.replaceConnection(
            present, layer, {.keepTableObjects = true, .location = {.copyFields = true}});
        EXPECT_EQ(result.failed(), hasInfoID); // No such driver can be asked.
        EXPECT_EQ(report.database.getTable(0)->getConnectionInfo().isSameObject(present), hasInfoID);
    }
}

TEST(ServerFunction, isCalledInThePortableFormIfItNeedsThat)
{
    for (const std::uint32_t flags : {0U, 1U, 2U, 3U}) {
        const DBServerFunction function(flags, QEType::string);
        EXPECT_EQ(KTString(function.getEscapePrefix()) + u"f()" + function.getEscapeSuffix(),
            flags >= 2 ? u"{fn f()}" : u"f()");
        EXPECT_EQ(function.getValueType(), RDValueType::string);
    }
}

} // namespace
