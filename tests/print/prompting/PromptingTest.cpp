/*
 * Takes prompting from the stored lists and parameters through the pages to the rows of the
 * report. The fixture links countries and cities in a SQLite file and shows the city names. Tests
 * queue forms in PromptUser, call ask(), and look at the pages it recorded and at the rows from
 * run.list(). When the forms run out, the prompting ends as cancelled, which several tests rely
 * on. Others go straight to the dialog, the logon handles, the server description or the container
 * of prompt objects.
 */
#include "components/prompting/PromptUser.h"
#include "data/parameters/DBPromptingServices.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "print/TestRun.h"
#include "print/prompting/CHTMLPromptingDlg.h"
#include "print/prompting/designers/PromptObjectContainer.h"
#include "query/stored/QEQueryDefinition.h"

using testing::HasSubstr;

namespace {

class Prompting : public testing::Test {
protected:
    Prompting()
    {
        // The run starts with cities alone. The link from country to id is what lets a chosen
        // country narrow the cities.
        TestRun::addTable(report.document, data, u"countries");
        require(database.addLink(*database.findField(u"country", u"cities"), *database.findField(u"id", u"countries")));
        run.show(report.databaseField(u"cities.name"));
    }
    // Tests that save a copy leave it at this path. For the others there is nothing to remove, and
    // the result is ignored.
    ~Prompting() override { std::remove(path.toUtf8().c_str()); }

    static RDPromptingVarFieldDefinition& add(TestBuilder& to, const KTString& name, RDParameterSettings settings = {})
    {
        return *require(to.fieldManager.addOrUpdatePromptingVarField(name, settings));
    }
    // Adds a list of countries and their cities, and the parameter City for its second level.
    KTString addCityList()
    {
        PromptObjectContainer objects(report.definition);
        // The upper level lists the id with the title as its description; the lower one lists city
        // names without a description.
        KTString source = require(objects.add(PromptValueSource {.name = u"Places",
            .levels = {{{u"countries", u"id"}, {u"countries", u"title"}}, {{u"cities", u"name"}, {}}}}));
        KTString group = require(objects.add(PromptGroup {.name = u"Places",
            .prompts = {{.name = u"Country", .kind = PromptValueKind::number, .allowsCustomValues = false},
                {.name = u"City", .allowsMultipleValues = true, .allowsCustomValues = false}},
            .sourceUri = source}));
        // Index 1 binds the parameter to the second prompt. Country gets no parameter, so it
        // serves to narrow the list, and the selection formula filters by City alone.
        require(objects.add(PromptParameter {.name = u"City", .groupUri = group, .binding = {{.promptIndex = 1}}}));
        require(report.select(u"{cities.name} = {?City}"));
        return group;
    }
    static KTCode ask(TestRun& run) { return run.getReference().updateParameters(true); }
    std::vector<DSPromptingVarValue*> getValues() { return getValues(run); }
    // This overload takes the run as an argument for tests that build a second report beside the
    // fixture's own.
    static std::vector<DSPromptingVarValue*> getValues(TestRun& run)
    {
        return run.getReference()
            .getParameters()
            .findDataSourceParameters(&run.report.document)
            ->getUsedPromptingVarValues();
    }

    // The data is uneven on purpose: countries are inserted in descending order, Oslo occurs twice
    // with different sizes, and one city has no name. Lists must therefore sort, drop duplicates
    // and leave out the null, while the report still prints both rows of Oslo.
    DataFile data {"create table countries (id integer, title text);"
                   "insert into countries values (2, 'Sweden'), (1, 'Norway');"
                   "create table cities (name text, country integer, size real);"
                   "insert into cities values ('Oslo', 1, 700), ('Lund', 2, 90), ('Bergen', 1, 100), ('Oslo', 1, 5),"
                   "(null, 1, 1);"};
    // The order of the members counts: run is built on data, report and database refer into run,
    // and path is derived from the file of data.
    TestRun run {data, u"cities"};
    TestReport& report = run.report;
    DBDatabaseDefinition& database = DBDatabaseDefinition::of(report.definition);
    const KTString path = KTString::fromUtf8(data.getPath() + ".rpt");
};

TEST_F(Prompting, aSavedListIsNarrowedByTheDatabase)
{
    addCityList();
    // The list is used from a reopened copy, so it has to come out of the saved report.
    require(report.document.saveCopyAs(path));
    TestRun opened(path);

    // Page 0 offers both countries and no city. Refreshing with country 2 gives Lund, and
    // refreshing with country 1 gives Bergen and Oslo, without a complaint about the leftover
    // Lund. Confirming Lund for country 1 is refused on page 3, and the last form is accepted.
    PromptUser user({"action=refresh&chosen0=2", "action=refresh&chosen0=1&chosen1=Lund",
        "action=ok&chosen0=1&chosen1=Lund", "action=ok&chosen0=1&chosen1=Bergen&chosen1=Oslo"});
    // Queries that ran before the prompting are taken out here, so that the count below covers the
    // prompting alone. Four pages must cost three queries, so repeating a page with the same
    // country may not query again.
    TestEngine::takeQueries();
    require(ask(opened));
    auto cities = [&](std::size_t page) { return user.find(page, "name=chosen1 value=\"", '"'); };
    EXPECT_EQ(user.getOptions(0), "1|2");
    EXPECT_THAT(user.pages[0], HasSubstr(">1 - Norway<"));
    EXPECT_EQ(cities(0), "");
    EXPECT_EQ(cities(1), "Lund");
    EXPECT_EQ(cities(2), "Bergen|Oslo");
    EXPECT_EQ(user.getComplaints(2), "");
    EXPECT_EQ(user.getComplaints(3), "Only values from the list are allowed.");
    std::vector<std::string> queries = TestEngine::takeQueries();
    ASSERT_EQ(queries.size(), 3U);
    EXPECT_THAT(queries[2], AllOf(HasSubstr("DISTINCT"), HasSubstr("WHERE")));
    EXPECT_EQ(opened.list(), "Oslo|Bergen|Oslo");
}

TEST_F(Prompting, parametersOfOneGroupAreAskedTogetherAndRememberTheLevelsAbove)
{
    KTString group = addCityList();
    PromptUser user({"action=ok&chosen0=2&chosen1=Lund"});
    require(ask(run));
    // Other is bound to the same prompt of the same group as City, so the next page asks for the
    // country once and then for both parameters, as chosen1 and chosen2. The country 2 and the
    // city Lund from the first round are already set there.
    require(PromptObjectContainer(report.definition)
                .add(PromptParameter {.name = u"Other", .groupUri = group, .binding = {{.promptIndex = 1}}}));
    // City is Bergen, which leaves one row, and Other holds two values, so the row reads Bergen 2.
    run.show(u"Count({?Other})");
    user.forms = {"action=ok&chosen0=1&chosen1=Bergen&chosen2=Oslo&chosen2=Bergen"};
    require(ask(run));
    EXPECT_THAT(user.pages[1], AllOf(HasSubstr("\"2\" selected"), HasSubstr("name=chosen1 value=\"Lund\" checked")));
    EXPECT_EQ(run.list(), "Bergen 2");
}

TEST_F(Prompting, listsFollowTheirTables)
{
    addCityList();
    auto& city = *report.fieldManager.findPromptingVarFieldByName(u"City");
    // The alias becomes lands while the table in the new file is still called countries. The
    // levels of the list must follow the alias and read from the new location.
    require(database.renameTable(u"countries", u"lands"));
    DataFile moved("create table countries (id integer, title text); insert into countries values (7, 'Peru');");
    require(database.setTableLocationWithConnectionString(u"lands", u"countries", moved.getConnectionText()));
    const PromptValueSource* source = nullptr;
    require(city.openValueListSource(&source));
    EXPECT_EQ(source->levels[0].description, (PromptSourceField {u"lands", u"title"}));
    // No city belongs to country 7, so after the refresh the page still offers just the country.
    // With no second form the prompting then ends as cancelled.
    PromptUser user({"action=refresh&chosen0=7"});
    EXPECT_EQ(ask(run), codes::userCancelled);
    EXPECT_EQ(user.getOptions(1), "7");

    // Removing the table takes the value source with it and leaves the parameter pointing at
    // INVALID. The prompt then falls back to typed values, although it was closed while it had its
    // list.
    require(database.removeTable(u"lands", DBDatabaseDefinition::Force::yes));
    EXPECT_EQ(city.getValueListSourceId(), u"INVALID");
    EXPECT_TRUE(city.openValueListSource(&source).failed());
    EXPECT_TRUE(report.prompts.getObjects<PromptValueSource>().empty());
    user.forms = {"action=ok&typed0=Lund&typed0=Bergen"};
    require(ask(run));
    EXPECT_EQ(run.list(), "Lund|Bergen");
    // Given null the call succeeds even though the source is gone, and afterwards the parameter no
    // longer counts as using an external list.
    require(city.openValueListSource(nullptr));
    EXPECT_FALSE(city.usesExternalValueList());
}

TEST_F(Prompting, aFailedLogonKeepsItsError)
{
    addCityList();
    // Without the log-off an open connection could still serve the list. The failed logon must
    // come back with its own code, before any page is shown.
    database.logon.logOffConnections();
    std::remove(data.getPath().c_str());
    PromptUser user;
    KTCode code = ask(run);
    EXPECT_TRUE(code.failed());
    EXPECT_NE(code, codes::userCancelled);
    EXPECT_TRUE(user.pages.empty());
}

TEST_F(Prompting, rangesKeepTheirSides)
{
    add(report, u"Size", {.valueType = RDValueType::number, .allowsDiscreteValues = false, .allowsRangeValues = true});
    require(report.select(u"{cities.size} = {?Size}"));
    // The sizes are 700, 90, 100, 5 and 1. From 100 on, Oslo and Bergen remain; above 100, only
    // Oslo with 700; from 5 to below 100, Lund with 90 and Oslo with 5. The unnamed city of size 1
    // falls outside every range.
    const char* const cases[][3] = {
        {"start0=100", "Oslo|Bergen", "from 100 "},
        {"start0=100&startBound0=excluded", "Oslo", "above 100 "},
        {"start0=5&end0=100&endBound0=excluded", "Lund|Oslo", "from 5 below 100 "},
    };
    for (const auto& [form, rows, listing] : cases) {
        PromptUser user({std::string("action=ok&") + form});
        require(ask(run));
        EXPECT_EQ(run.list(), rows);
        // The dialog shows the current values as another page, number 1 after the prompt itself,
        // and its wording must tell an included bound from an excluded one.
        require(CHTMLPromptingDlg(getValues()).showCurrentValues());
        EXPECT_EQ(user.find(1, "<p>", '<'), listing);
        // An answered parameter is not asked for again, so without this the next form would stay
        // unused.
        getValues().front()->clearValues();
    }
}

TEST_F(Prompting, subreportsWithTheSameParameterGetTheirOwnAnswers)
{
    std::vector<RDPromptingVarFieldDefinition*> fields;
    for (const char16_t* name : {u"A", u"B", u"Linked"}) {
        TestBuilder subreport(*require(report.document.createSubreport(name)));
        subreport.addField(subreport.details(), *fields.emplace_back(&add(subreport, u"Who")));
        RDSubreportObject& object = report.addSubreport(report.details(), subreport.document);
        // Just the third subreport is linked, to the city name the report shows. Its parameter
        // gets its value from there and is left off the page.
        if (fields.size() == 3)
            require(report.definition.setSubreportLink(object, *fields.back(), run.shown.front(), nullptr));
    }
    PromptUser user({"action=ok&typed0=first&typed1=second"});
    require(ask(run));
    EXPECT_EQ(user.find(0, "<h2>", '<'), "Subreport A|Subreport B");
    // The three parameters share the name Who, so an answer is looked up in the parameters of the
    // document that owns the field.
    auto answerOf = [&](const RDPromptingVarFieldDefinition* field) {
        auto* own =
            run.getReference().getParameters().findDataSourceParameters(RDReportDocument::of(field->getDocument()));
        return readText(own->getFirstPromptingValue(field->getParameterId()));
    };
    EXPECT_EQ(answerOf(fields[0]), u"first");
    EXPECT_EQ(answerOf(fields[1]), u"second");
}

TEST_F(Prompting, cancellingAnswersOnlyWhatMayBeNull)
{
    run.show(add(report, u"Optional", {.allowsNull = true}));
    run.show(add(report, u"Needed"));
    TestBuilder subreport(*require(report.document.createSubreport(u"Sub")));
    subreport.addField(subreport.details(), add(subreport, u"Inner", {.allowsNull = true}));
    report.addSubreport(report.details(), subreport.document);
    // Without a form the first round ends as cancelled and answers nothing, since page 1 still
    // lists all three parameters. The explicit cancel sets Optional to null, so page 2 leaves it
    // out. Inner may be null as well, but it belongs to the subreport and is still asked for.
    PromptUser user;
    EXPECT_EQ(ask(run), codes::userCancelled);
    user.forms = {"action=cancel"};
    EXPECT_EQ(ask(run), codes::userCancelled);
    user.forms = {"action=ok&typed0=x&null1=on"};
    require(ask(run));
    // Everything is answered by now, so this round shows no page and the count stays at three.
    require(ask(run));
    ASSERT_EQ(user.pages.size(), 3U);
    EXPECT_EQ(user.find(1, "<h3 id=caption", '<'), "0>Optional|1>Needed|2>Inner");
    EXPECT_EQ(user.find(2, "<h3 id=caption", '<'), "0>Needed|1>Inner");
}

TEST_F(Prompting, withNobodyToAskDefaultsAreTaken)
{
    add(report, u"City", {.pickList = RDPickList {{{textToValueBytes(u"Lund")}, {textToValueBytes(u"Oslo")}}}});
    require(report.select(u"{cities.name} = {?City}"));
    // With the unattended interface no page can be shown, so City takes Lund, the first value of
    // its pick list. Bare has no default, so the prompting fails with an error that names it.
    plat::setUserInterface(&plat::unattendedInterface());
    EXPECT_EQ(ask(run), success);
    EXPECT_EQ(run.list(), "Lund");
    run.show(add(report, u"Bare"));
    EXPECT_THAT(GetKTErrorChain(ask(run)).getFirstErrorString().toUtf8(), HasSubstr("{?Bare}"));
    // The interface is shared by the whole process and must be put back for the tests that follow.
    plat::setUserInterface(nullptr);
}

TEST_F(Prompting, aCommandAsksForItsParametersWhenItIsAdded)
{
    TestRun other;
    auto addCommand = [&] {
        // With needsValues set, the values of the command are asked for while the table is added.
        // Cancelling makes the addition fail as cancelled, and the same call can then be repeated.
        return DBDatabaseDefinition::of(other.report.definition)
            .addTable(u"vxdb_sqlite.dll", data.getConnectionText(),
                {.kind = QETableKind::command,
                    .alias = u"c",
                    .commandText = u"select size from cities where name = {?Name}"},
                {.needsValues = true});
    };
    PromptUser user({"action=cancel", "action=ok&typed0=Oslo"});
    EXPECT_EQ(addCommand().code(), codes::userCancelled);
    require(addCommand());
    other.show(other.report.databaseField(u"c.size"));
    // The answer given while adding the command still holds, so no third page appears and the two
    // sizes of Oslo are listed.
    require(ask(other));
    EXPECT_EQ(other.list(), "700|5");
    EXPECT_EQ(user.pages.size(), 2U);

    // A group name in this form addresses the parameter Name. One form has to serve both steps
    // below: after the held value is cleared, ask() must still arrive at Lund, whose size is 90.
    const PromptGroup groups[] = {{.name = u"Parameter:Name;stringField;;", .prompts = {{.name = u"Name"}}}};
    const auto held = getValues(other);
    user.forms = {"action=ok&typed0=Lund"};
    require(CHTMLPromptingDlg(held).runPromptingForGroups(other.report.document, groups));
    held.front()->clearValues();
    require(ask(other));
    EXPECT_EQ(other.list(), "90");
}

TEST_F(Prompting, groupsReturnTheirAnswersAndSetParameters)
{
    run.show(add(report, u"Who"));
    // Prompts are numbered through all groups, so a and b go to the group Free and c to the second
    // group. Free also has a prompt called Who, but it just returns its answer; the parameter
    // takes c from the group that names it.
    const PromptGroup groups[] = {{.name = u"Free", .prompts = {{.name = u"Who"}, {.name = u"Else"}}},
        {.name = u"Parameter:Who;stringField;;", .prompts = {{.name = u"Who"}}}};
    PromptUser user({"action=ok&typed0=a&typed1=b&typed2=c"});
    auto answered = require(CHTMLPromptingDlg(getValues()).runPromptingForGroups(report.document, groups));
    EXPECT_EQ(answered[0].prompts[1].values[0].start, u"b");
    EXPECT_EQ(readText(getValues().front()->getValue(0)), u"c");
}

TEST_F(Prompting, logonGroupsHoldAHandleAndNoPassword)
{
    // The password is set on the connection so that the test can tell whether it slips into the
    // values of the logon prompts.
    database.logon.getFirstTableConnectionInfo()->setAttributeValue(db::password, KTString(u"secret"));
    DBHandleTable& handles = DBHandleTable::of(database);
    {
        PromptValueGroups known(report.document);
        require(known.addConnectionLogons());
        ASSERT_EQ(known.getGroups().size(), 1U);
        EXPECT_THAT(
            known.getGroups()[0].name.toUtf8(), testing::StartsWith("Logon:Driver Name=vxdb_sqlite.dll;Server"));
        for (const Prompt& prompt : known.getGroups()[0].prompts)
            EXPECT_NE(prompt.values[0].start, u"secret");
        // The handle lives as long as the groups do. It is found inside this block and unknown
        // after it, and replacing the unknown handle 2 fails with the same code.
        EXPECT_TRUE(handles.findHandle(1).succeeded());
    }
    EXPECT_EQ(handles.findHandle(1).code(), codes::noMatchingConnection);
    EXPECT_EQ(handles.replaceHandle(2, nullptr), codes::noMatchingConnection);
}

TEST_F(Prompting, describingAStoredQueryLeavesItAsItIs)
{
    QEQueryDefinition query {.tables = {&database.getTable(0)->getEngineTable()}};
    query.query->addResultField(&database.findField(u"name", u"cities")->getEngineField());
    DBConnectionInfo connection = database.makeConnectionInfo();
    require(connection.setUpQueryConnection(query));
    // The description is made twice from the same connection. If it added its entries to what the
    // connection holds, the second pass would count more than two.
    for (int time = 0; time < 2; ++time) {
        DBTableItem item {.table = *database.getTable(0), .connection = connection};
        require(setServerDescription(connection, item));
        QEPropertyBag& privateData = item.serverDescription->find(u"Private Data")->getChildren();
        EXPECT_EQ(privateData.getCount(), 2U);
        EXPECT_EQ(
            privateData.find(u"QE_LogonProperties")->getChildren().getText(db::dataFile).toUtf8(), data.getPath());
    }
}

TEST_F(Prompting, objectsAreListedResolvedAndStored)
{
    const KTString group = addCityList();
    PromptObjectContainer objects(report.definition);
    // The container holds the source, the group and the parameter, with the source at index 2. The
    // count itself is one past the end and must be refused.
    EXPECT_TRUE(std::holds_alternative<PromptValueSource*>(require(objects.getItem(2))));
    EXPECT_TRUE(objects.getItem(objects.getCount()).failed());
    // Names are compared without regard to case, so CITY clashes with City, and the group places
    // clashes with Places.
    EXPECT_FALSE(objects.isNameUnique(u"CITY", PromptObjectKind::parameter));
    EXPECT_TRUE(objects.add(PromptGroup {.name = u"places"}).failed());

    RDPromptObjectResolver resolver(report.document);
    // The resolver needs both a known URI and the exact type name; Group does not do for
    // PromptGroup.
    EXPECT_TRUE(resolver.resolveURI(u"INVALID", u"PromptGroup").failed());
    EXPECT_TRUE(resolver.resolveURI(group, u"Group").failed());
    // The group is copied, changed and handed back through update(). The attachment of Plain is
    // set directly on its prompt object instead.
    PromptGroup changed = *std::get<PromptGroup*>(require(resolver.resolveURI(group, u"PromptGroup")));
    changed.prompts[1].attachment = PromptAttachment {1};
    require(objects.update(changed));
    auto& plain = add(report, u"Plain");
    plain.getPromptObject()->attachment = PromptAttachment {1};

    // In the saved copy the attachment of City survives and that of Plain is left out, while the
    // open report keeps the one on Plain.
    require(report.document.saveCopyAs(path));
    EXPECT_TRUE(plain.getPromptObject()->attachment);
    TestRun opened(path);
    EXPECT_TRUE(opened.report.fieldManager.findPromptingVarFieldByName(u"City")->getPromptObject()->attachment);
    EXPECT_FALSE(opened.report.fieldManager.findPromptingVarFieldByName(u"Plain")->getPromptObject()->attachment);
}

} // namespace
