#include "data/ServerShop.h"
#include "reportdef/containers/definition/RDReportAlert.h"

#include <cstdlib>
#include <new>

#pragma GCC diagnostic ignored "-Wmismatched-new-delete"

static thread_local int requestsLeft = INT_MAX; // until one is refused

[[gnu::noinline]] void* operator new(std::size_t size)
{
    const bool isRefused = requestsLeft != INT_MAX && requestsLeft-- == 0;
    void* memory = isRefused ? nullptr : std::malloc(std::max<std::size_t>(size, 1));
    if (!memory)
        throw std::bad_alloc();
    return memory;
}

[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept
{
    return std::malloc(std::max<std::size_t>(size, 1));
}

[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

// Does something while that request for memory is refused. Returns its result, or false if it gives up.
static bool succeedsWithout(int request, const std::function<bool()>& work)
{
    bool isDone = false;
    requestsLeft = request;
    try {
        isDone = work();
    } catch (const std::bad_alloc&) {
    }
    requestsLeft = INT_MAX;
    return isDone;
}

TEST(NoMemory, leavesNoTableThatCouldNotBeAdded)
{
    const ShopFile file;
    const DBTableAddInfo table {.location = u"orders"};
    const DBTableAddInfo command {.kind = QETableKind::command,
        .location = u"c",
        .commandText = u"select id from orders where amount > {?least}"};
    for (const DBTableAddInfo& info : {table, command}) {
        DataReport report;
        report.addShop(file.getConnectionText());
        const std::size_t before = report.database.getNTables();
        int point = 0;
        for (bool isAdded = false; !isAdded; ++point) {
            isAdded = succeedsWithout(
                point, [&] { return report.database.addTable({}, file.getConnectionText(), info).succeeded(); });
            ASSERT_EQ(report.database.getNTables(), before + isAdded) << point;
            const bool hasParameter = !report.report.fieldManager.getFields(RDFieldKind::promptingVar).empty();
            ASSERT_EQ(hasParameter, isAdded && info.kind == QETableKind::command) << point;
        }
        EXPECT_GT(point, 100);
    }
}

// After a failure all names are the old ones, or all are the new ones.
TEST(NoMemory, leavesNoTableWithTwoNamesOrPlaces)
{
    const ShopFile file;
    const ShopFile other;
    DataReport report;
    report.addShop(file.getConnectionText());
    report.report.formula(u"place", u"{orders.city}");
    report.show({u"orders.amount", u"orders.day", u"@place"});
    auto expectOneName = [&](int point) {
        const DBDatabaseTable& table = *report.database.getTable(1);
        for (const RDFieldDefinition* field : report.getShownFields()) {
            const auto* column = DBDatabaseField::of(static_cast<const RDDatabaseFieldDefinition&>(*field));
            ASSERT_EQ(&column->getEngineTable(), &table.getEngineTable()) << point;
        }
        ASSERT_EQ(report.report.fieldManager.findFormulaFieldByName(u"place")->getFormulaText(),
            u"{" + table.getName() + u".city}")
            << point;
    };
    auto tryChange = [&](const std::function<KTCode(const KTString& table)>& change) {
        int point = 0;
        for (bool isDone = false; !isDone; ++point) {
            const KTString name = report.database.getTableName(1);
            isDone = succeedsWithout(point, [&] { return change(name).succeeded(); });
            expectOneName(point);
        }
        EXPECT_GT(point, 20);
    };
    tryChange([&](const KTString& name) {
        return report.database.renameTable(name, name == u"orders" ? u"sales" : u"orders");
    });
    tryChange([&](const KTString& name) {
        return report.database.setTableLocationWithConnectionString(name, u"orders", other.getConnectionText());
    });
}

TEST(NoMemory, putsAnAlertIntoBothListsOrNone)
{
    DataReport report;
    RDReportDefinition& definition = report.ownDocument.getDefinition();
    const KTRef<RDReportAlert> alert = RDReportAlert::create(definition);
    alert->setName(u"low");
    for (int point = 0; definition.alerts.get().empty(); ++point) {
        succeedsWithout(point, [&] { return definition.alerts.add(*alert); });
        ASSERT_EQ(definition.alerts.getOwn().size(), definition.alerts.get().size()) << point;
    }
}
