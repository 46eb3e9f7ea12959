/*
 * Finds database fields by name, stores and loads them, and follows references to them. The
 * fixture's database has three columns of one table, and their order matters, as records and
 * references work with places. A field is written to a TestArchive and read into a second field
 * object of the same manager, so both can be compared.
 */
#include "messages/definition.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

class DatabaseField : public testing::Test {
protected:
    DatabaseField()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::currency, 8);
        report.database.add(u"Orders", u"City", RDValueType::string, 60);
        // A text of the largest size, the limit that the damaged records below are held to.
        report.database.add(u"Orders", u"Notes", RDValueType::persistentMemo, mostTextBytes);
    }

    TestReport report;
};

TEST_F(DatabaseField, isThereOnce)
{
    RDDatabaseFieldDefinition& field = report.databaseField(u"Orders.City");
    // Case and surrounding blanks make no difference, so no second field is created.
    EXPECT_EQ(&report.databaseField(u" orders.CITY "), &field);
    EXPECT_EQ(*report.fields().getOrCreateDatabaseField(u"Orders", u"City"), &field);
    EXPECT_EQ(field.getFormulaForm(), u"{Orders.City}");
    EXPECT_EQ(report.fields().getOrCreateDatabaseFieldByName(u"Orders.Town").code(), codes::databaseFieldUnknown);
    EXPECT_EQ(report.fields().getOrCreateDatabaseFieldByName(u"").code(), codes::databaseFieldUnknown);
}

TEST_F(DatabaseField, comesBackFromItsRecord)
{
    for (const KTString name : {u"Orders.Amount", u"Orders.City", u"Orders.Notes"}) {
        RDDatabaseFieldDefinition& field = report.databaseField(name);
        field.setHeadingText(u"Ort");
        TestArchive archive(report);
        ASSERT_TRUE(field.store(archive.toWrite()).succeeded());
        RDDatabaseFieldDefinition loaded(&report.fields());
        ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
        EXPECT_EQ(loaded.dump(), field.dump());
        EXPECT_EQ(loaded.getColumn(), field.getColumn());
        EXPECT_EQ(loaded.getValueSize(), field.getValueSize());

        // A damaged record may still load. If it yields a text, its size must stay within
        // mostTextBytes; other types count as 0 here and pass.
        auto load = [this](KTRecordArchive& damaged) {
            RDDatabaseFieldDefinition any(&report.fields());
            bool isText = any.load(damaged).succeeded() && isTextType(any.getValueType());
            EXPECT_LE(isText ? any.getValueSize() : 0, mostTextBytes);
        };
        loadDamaged(report, archive.getContent(), load);
    }
}

// In old reports the database describes its columns, and their places mean nothing.
TEST_F(DatabaseField, isFoundByItsDescription)
{
    RDDatabaseFieldDefinition& field = report.databaseField(u"Orders.Amount");
    TestArchive archive(report);
    ASSERT_TRUE(field.store(archive.toWrite()).succeeded());
    // Amount moves from place 0 to place 2 and Notes takes its old place, so going by the place
    // would give the wrong column.
    std::ranges::reverse(report.database.columns);
    report.database.hasIndexes = false;
    RDDatabaseFieldDefinition loaded(&report.fields());
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(loaded.getColumn(), field.getColumn());
}

// The place in the file counts only the columns that are needed, that in memory all of them.
TEST_F(DatabaseField, referencesCountWhatIsNeeded)
{
    RDDatabaseFieldDefinition& unused = report.databaseField(u"Orders.Amount");
    RDDatabaseFieldDefinition& city = report.databaseField(u"Orders.City");
    // This use makes City needed. Amount has none, so it gets no stored place, and City is place 0
    // in the file but place 1 in memory.
    RDFieldUse<> use(&city);
    EXPECT_EQ(*report.fields().getFieldIndex(city, RDFieldManager::Indexing::stored), 0);
    EXPECT_EQ(*report.fields().getFieldIndex(city), 1);
    EXPECT_EQ(*report.fields().getFieldIndex(unused, RDFieldManager::Indexing::stored), RDFieldManager::noIndex);

    // Without Amount, City is at place 0 in memory as well, and the stored place leads back to it.
    report.fields().removeField(unused); // as the file does
    TestArchive archive(report);
    ASSERT_TRUE(storeFieldRef(archive.toWrite(), &city).succeeded());
    // An empty reference is stored like others and loads successfully as no field.
    ASSERT_TRUE(storeFieldRef(archive.toWrite(), nullptr).succeeded());
    KTRecordArchive& reader = archive.toRead();
    RDFieldUse<> loaded;
    RDFieldUse<RDFormulaFieldDefinition> formula;
    ASSERT_TRUE(loadFieldRef(reader, loaded, &isA<RDFieldDefinition>).succeeded());
    EXPECT_EQ(loaded.getField(), &city);
    ASSERT_TRUE(loadFieldRef(reader, loaded, &isA<RDFieldDefinition>).succeeded());
    EXPECT_FALSE(loaded);
    // Reading starts again at the reference to City. A field that the filter refuses leaves the
    // use empty, but the load still succeeds.
    ASSERT_TRUE(loadFieldRef(archive.toRead(), formula, &isA<RDFormulaFieldDefinition>).succeeded());
    EXPECT_FALSE(formula); // a column is no formula
}
