#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

static TestReport& withColumns(TestReport& report)
{
    report.database.add(u"Orders", u"Amount", RDValueType::currency, 8);
    report.database.add(u"Orders", u"City", RDValueType::string, 60);
    return report;
}

TEST(FieldUse, tellsOfTheFirstAndTheLast)
{
    TestReport report;
    RDFieldDefinition& field = withColumns(report).databaseField(u"Orders.Amount");
    {
        RDFieldUse<> first(&field);
        RDFieldUse<> second(&field);
        second.set(&field);
        EXPECT_EQ(field.getUseCount(), 2);
        RDFieldUse<> moved = std::move(first);
        EXPECT_EQ(field.getUseCount(), 2);
    }
    EXPECT_EQ(field.getUseCount(), 0);
    field.removeUse();
    EXPECT_EQ(field.getUseCount(), 0);
    EXPECT_EQ(report.hints, (std::vector {RDChange::fieldUsed, RDChange::fieldUnused}));
}

// The old field is all that keeps the new one.
TEST(FieldUse, theNewFieldOutlivesTheOldOne)
{
    TestReport report;
    withColumns(report);
    RDFormulaFieldDefinition& inner = report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, u"1");
    RDFormulaFieldDefinition& outer = report.condition(RDFormattingKind::rightLineStyle, RDResultKind::lineStyle, u"1");
    outer.setLinkedField(&inner);
    RDFieldUse<> slot(&outer);
    slot.set(&inner);
    EXPECT_EQ(report.fields().getFields(RDFieldKind::formula).size(), 1U);
    EXPECT_EQ(inner.getUseCount(), 1);
    EXPECT_EQ(slot.getField(), &inner);
}

TEST(FieldUse, listenersLetGoOfAFieldThatIsRemoved)
{
    TestReport report;
    RDFieldDefinition& field = withColumns(report).databaseField(u"Orders.Amount");
    FieldUser user(field);
    report.hints.clear();
    report.fields().removeField(field);
    EXPECT_FALSE(user.use);
    EXPECT_EQ(user.heard, (std::vector<std::uint16_t> {KTChange::goingAway}));
    EXPECT_EQ(user.senderClass, u"RDDatabaseFieldDefinition"); // it could still be asked anything
    EXPECT_TRUE(report.hints.empty()); // the host isn't notified about a field that is being destroyed
    EXPECT_EQ(report.fields().getFields(RDFieldKind::database).size(), 0U);
}
