/*
 * Checks how the values of parameters are held for a report and its subreports: what one value
 * accepts, when two sets count as equal or complete, and whether they survive storing and loading.
 * The fixture builds a report with two parameters placed in its details and a DSReportParameters
 * on top of it. A test has to call update() before it reaches for own() or valueOf(), because
 * own() dereferences the result of a lookup by document.
 */
#include "print/parameters/DSReportParameters.h"
#include "reportdef/TestReport.h"
#include "reportdef/containers/definition/RDReportAlert.h"

class Parameters : public testing::Test {
protected:
    static RDPromptingVarFieldDefinition& add(
        TestBuilder& to, const KTString& name, const RDParameterSettings& settings)
    {
        // Placing the field in the details makes the report use it. A field that is merely
        // defined, like Unused further down, does not count when values are compared.
        auto& field = *to.fields().addOrUpdatePromptingVarField(name, settings).take();
        to.addField(to.details(), field);
        return field;
    }
    DSDataSourceParameters& own() { return *parameters.findDataSourceParameters(&report.document); }
    DSPromptingVarValue& valueOf(RDPromptingVarFieldDefinition& field)
    {
        return own().getOrAddPromptingVarValue(field);
    }

    // The order of these members matters, since they are initialised from top to bottom: the
    // fields are placed in a finished report, and parameters is built once both exist.
    TestReport report;
    RDPromptingVarFieldDefinition& city = add(report, u"City", {});
    RDPromptingVarFieldDefinition& amounts = add(report, u"Amounts",
        {.valueType = RDValueType::number, .allowsMultipleValues = true, .allowsRangeValues = true});
    DSReportParameters parameters {&report.document};
};

TEST_F(Parameters, valuesFollowTheirField)
{
    // City allows one discrete value, so adding Bern replaces Oslo instead of joining it, and a
    // range is refused.
    DSPromptingVarValue single(&city);
    single.addValue(textToValueBytes(u"Oslo"));
    single.addValue(textToValueBytes(u"Bern"));
    ASSERT_EQ(single.getNValues(), 1U);
    EXPECT_EQ(readText(single.getValue(0)), u"Bern");
    EXPECT_TRUE(single.addRange({}, {}, 0).failed());

    // An empty value stands for null, which does not satisfy the strict check while City forbids
    // null. Allowing null and several values leaves the link to the field intact, but allowing
    // ranges makes the value return no field. That is why the field is set again before the null
    // is tried once more.
    single.setValue({});
    EXPECT_FALSE(single.isComplete(DSPromptingVarValue::Strictness::strict));
    city.setAllowNullValue(true);
    city.setAllowMultipleValues(true);
    EXPECT_EQ(single.getPromptingVarField(), &city);
    city.setAllowRangeValues(true);
    EXPECT_EQ(single.getPromptingVarField(), nullptr);
    city.setAllowRangeValues(false);
    single.setPromptingVarField(&city);
    single.setValue({});
    EXPECT_TRUE(single.holdsNullValue());
}

TEST_F(Parameters, areEqualByTheValuesOfUsedParameters)
{
    ASSERT_TRUE(parameters.update().succeeded());
    valueOf(city).setValue(textToValueBytes(u"Oslo"));
    // This is a copy with values of its own. The extra value for Unused may change neither
    // equality nor the hash, because no object shows that field.
    DSDataSourceParameters other = own();
    auto& unused = *report.fields().addOrUpdatePromptingVarField(u"Unused", {}).take();
    other.getOrAddPromptingVarValue(unused).setValue(textToValueBytes(u"x"));
    EXPECT_TRUE(own().isEqual(other));
    EXPECT_EQ(own().getHash(), other.getHash());

    // Drill-down parameters on one side break equality but not equivalence when they are ignored.
    // Changing Oslo to oslo in the original then breaks that too, so letter case counts.
    other.setDrillDownParameters(std::make_unique<DSDrillDownParameters>());
    EXPECT_FALSE(other.isEqual(own()));
    EXPECT_TRUE(other.isEquivalentTo(own(), {.ignoresDrillDown = true}));
    valueOf(city).setValue(textToValueBytes(u"oslo"));
    EXPECT_FALSE(other.isEquivalentTo(own(), {.ignoresDrillDown = true}));
}

TEST_F(Parameters, needValuesUnlessTheyAreLinked)
{
    RDReportDocument& child = *report.document.createSubreport(u"Sub").take();
    TestBuilder subreport(child);
    auto& linked = add(subreport, u"Linked", {});
    // The link feeds Linked from City, so the subreport ends up with no value of its own to be
    // asked for.
    ASSERT_TRUE(report.definition.setSubreportLink(report.addSubreport(report.details(), child), linked, &city, nullptr)
                    .succeeded());

    ASSERT_TRUE(parameters.update().succeeded());
    // The lenient check passes although nothing is answered yet; the strict one needs City and
    // Amounts. Updating with prompts likewise fails after City alone and succeeds once Amounts is
    // filled.
    EXPECT_TRUE(parameters.isComplete({}));
    EXPECT_FALSE(parameters.isComplete({.isStrict = true}));
    EXPECT_TRUE(parameters.findDataSourceParameters(&child)->getPromptingVarValues().empty());
    valueOf(city).setValue(textToValueBytes(u"Oslo"));
    EXPECT_TRUE(parameters.update({.prompts = true}).failed());
    valueOf(amounts).addValue(toValueBytes(100.0));
    EXPECT_TRUE(parameters.update({.prompts = true}).succeeded());
    EXPECT_TRUE(parameters.isComplete({.isStrict = true}));
}

TEST_F(Parameters, booleansOfOneGroupAreAskedForTogether)
{
    RDParameterSettings grouped {.valueType = RDValueType::boolean, .isPlacedInGroup = true, .groupNumber = 1};
    auto& first = add(report, u"First", grouped);
    add(report, u"Second", grouped);
    ASSERT_TRUE(parameters.update().succeeded());
    valueOf(city).setValue(textToValueBytes(u"Oslo"));
    valueOf(amounts).addValue(toValueBytes(100.0));
    // Second is the one parameter left without a value, yet two are collected: an open member
    // brings the answered First of its group along.
    valueOf(first).setValue(toValueBytes(std::int16_t {1}));
    EXPECT_EQ(own().collectPromptingValues({.isStrict = true}).size(), 2U);
}

TEST_F(Parameters, loadAsTheyWereStoredAndStandDamage)
{
    ASSERT_TRUE(parameters.update().succeeded());
    valueOf(city).setValue(textToValueBytes(u"Oslo"));
    // The empty start leaves the range open below, so it means up to and including 900.
    ASSERT_TRUE(valueOf(amounts).addRange({}, toValueBytes(900.0), rangeFlags::highIncluded).succeeded());
    auto drillDown = std::make_unique<DSDrillDownParameters>();
    drillDown->groupPath = DSGroupPath(std::vector<std::uint32_t> {4, 2});
    drillDown->setFirstField(&city, textToValueBytes(u"Bern"));
    own().setDrillDownParameters(std::move(drillDown));
    parameters.id = 7;
    TestArchive stored(report);
    ASSERT_TRUE(parameters.store(stored.toWrite()).succeeded());

    // The callback accepts ids up to mostId. The stored id 7 passes the default of 100 but not the
    // limit of 6 used below, and a failed load gives null.
    auto load = [](KTRecordArchive& archive, std::uint16_t mostId = 100) {
        auto loaded = std::make_unique<DSReportParameters>();
        return loaded->load(archive, [=](std::uint16_t id) { return id <= mostId; }).succeeded() ? std::move(loaded)
                                                                                                 : nullptr;
    };
    auto loaded = load(stored.toRead());
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded->isEqual(parameters));
    EXPECT_EQ(readText(loaded->getDataSourceParameters()[0]->getDrillDownParameters()->getFirstValue()), u"Bern");
    EXPECT_FALSE(load(stored.toRead(), 6));
    loadDamaged(report, stored.getContent(), load);
}
