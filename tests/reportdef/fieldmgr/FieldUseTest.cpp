#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

namespace {

// Keeps a field by a use, and lets go of it when the field goes.
class Listener final : public KTObject {
public:
    void dependeeChanged(KTObject& sender, std::uint16_t code, void*) override
    {
        codes.push_back(code);
        lastSender = &sender.GetRuntimeClass();
        if (code == RDFieldDefinition::goingAway)
            field.set(nullptr);
    }

    RDFieldUse<> field {*this};
    std::vector<std::uint16_t> codes;
    const KTRuntimeClass* lastSender = nullptr;
};

} // namespace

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
    RDFormulaFieldDefinition& inner = report.condition(41, 5, u"1");
    RDFormulaFieldDefinition& outer = report.condition(42, 5, u"1");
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
    Listener listener;
    listener.field.set(&field);
    report.hints.clear();
    report.fields().removeField(field);
    EXPECT_FALSE(listener.field);
    EXPECT_EQ(listener.codes, (std::vector<std::uint16_t> {RDFieldDefinition::goingAway}));
    EXPECT_EQ(listener.lastSender, &RDDatabaseFieldDefinition::runtimeClass); // they could still ask it anything
    EXPECT_TRUE(report.hints.empty()); // the host hears nothing of a field that goes
    EXPECT_EQ(report.fields().getFields(RDFieldKind::database).size(), 0U);
}
