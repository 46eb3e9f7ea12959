// Tries what the reference says about single members.
#include "automation/Model.h"
#include "platform/com/SafeArray.h"

namespace {

// Gives these tests a suite name of their own on the same report as the layout tests.
class Remarks : public ModelTest { };

// Each kind of field has its own getter for the bare name. A group name field shows the
// difference: that getter says "Group #1 Name", while Name gives the form used in formulas.
TEST_F(Remarks, nameFieldsAsTheyAre)
{
    const struct {
        Late field;
        const char16_t* member;
        const char* name;
    } cases[] = {
        {addParameter(u"Least", vxNumberField), u"ParameterFieldName", "Least"},
        {report(u"RunningTotalFields")(u"Add", u"Balance"), u"RunningTotalFieldName", "Balance"},
        {report(u"SQLExpressionFields")(u"Add", u"Net", u"1 + 1"), u"SQLExpressionFieldName", "Net"},
        {report(u"GroupNameFields")[1], u"GroupNameFieldName", "Group #1 Name"},
        {report(u"GroupNameFields")[1], u"Name", "GroupName ({orders.customer})"},
    };
    for (const auto& [field, member, name] : cases)
        EXPECT_EQ(field(member).string(), name) << KTString(member).toUtf8();

    // Names made with a capital are found in small letters here, but the columns of a table are
    // matched by exact case.
    for (const auto& [list, name] : {std::pair {u"ParameterFields", u"least"}, {u"RunningTotalFields", u"balance"},
             {u"SQLExpressionFields", u"net"}})
        EXPECT_TRUE(report(list)(u"GetItemByName", name).object()) << KTString(name).toUtf8();
    const Late columns = report(u"Database")(u"Tables")[1](u"Fields");
    EXPECT_EQ(columns.tryCall(u"GetItemByName", u"amount"), plat::S_OK);
    EXPECT_NE(columns.tryCall(u"GetItemByName", u"Amount"), plat::S_OK);
}

TEST_F(Remarks, sayWhichTableNamesAreAllowed)
{
    const Late table = report(u"Database")(u"Tables")[1];
    // A blank, a dot and a hyphen are refused, an underscore is accepted. invoke() is used for its
    // error text, which has to quote the refused name.
    for (const char16_t* name : {u"a b", u"a.b", u"a-b"}) {
        const std::string error = table.invoke(u"Name", CallKind::put, {name}).error;
        EXPECT_THAT(error, testing::HasSubstr("can't be named '" + KTString(name).toUtf8() + "'"));
    }
    EXPECT_EQ(table.tryPut(u"Name", u"a_b"), plat::S_OK);
}

TEST_F(Remarks, placeTotalsOfTheReportInItsHeaderAndFooter)
{
    // The total is placed in the footer alone, yet it names both areas of the level that it sums
    // up, here the whole report.
    section(u"RF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    const Late total = report(u"SummaryFields")[1];
    EXPECT_EQ(total(u"HeaderArea")(u"Kind").number(), vxReportHeader);
    EXPECT_EQ(total(u"FooterArea")(u"Kind").number(), vxReportFooter);
}

TEST_F(Remarks, countValuesAsRangesWhereBothAreAllowed)
{
    const Late parameter = addParameter(u"Least", vxNumberField);
    parameter.put(u"DiscreteOrRangeKind", +vxDiscreteAndRangeValue);
    // Once ranges are allowed beside single values, a single 5 is stored as a range, so the count
    // of values stays 0.
    parameter(u"AddCurrentValue", 5.0);
    EXPECT_EQ(parameter(u"NumberOfCurrentValues").number(), 0);
    EXPECT_EQ(parameter(u"NumberOfCurrentRanges").number(), 1);
}

TEST_F(Remarks, leaveTheStatementAsItIsForAnEmptyText)
{
    std::string edited = report(u"SQLQueryString").string();
    // The condition has to stand before ORDER BY. The statement must contain one, since insert()
    // throws when find() has found nothing.
    edited.insert(edited.find("ORDER BY"), "WHERE \"orders\".\"id\" < 2\n");
    report.put(u"SQLQueryString", text(edited));
    // Read back after the put, so the last check compares two texts from the same getter.
    const std::string kept = report(u"SQLQueryString").string();
    EXPECT_THAT(kept, testing::HasSubstr("WHERE"));
    report.put(u"SQLQueryString", u"");
    EXPECT_EQ(report(u"SQLQueryString").string(), kept);
}

TEST_F(Remarks, sortAllGroupsByTheTotalThatChoseSome)
{
    section(u"GF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    const Late group = area(u"GH");
    // With no earlier choice of top or bottom groups there is no total to sort by, and the put
    // leaves the groups unsorted without an error. After the top choice the same put takes hold.
    group.put(u"TopOrBottomNGroupSortOrder", +vxAllGroupsSorted);
    EXPECT_EQ(group(u"TopOrBottomNGroupSortOrder").number(), vxAllGroupsUnsorted);
    group.put(u"TopOrBottomNGroupSortOrder", +vxTopNGroups);
    group.put(u"TopOrBottomNGroupSortOrder", +vxAllGroupsSorted);
    EXPECT_EQ(group(u"TopOrBottomNGroupSortOrder").number(), vxAllGroupsSorted);
}

// The page on surprises has these rows.
TEST_F(Remarks, sayWhatMakesANumberLookAsWanted)
{
    using Properties = std::vector<std::pair<const char16_t*, Variant>>;
    // Each row has the value of the formula, the properties put on the field and the whole text of
    // the print. The first row shows the defaults, and the last that suppressing a zero goes
    // before its replacement text.
    const struct {
        const char16_t* number;
        Properties properties;
        const char* printed;
    } cases[] = {
        {u"1141", {}, "1,141.00"},
        {u"1141", {{u"DecimalPlaces", 0}, {u"ThousandsSeparators", false}}, "1141"},
        {u"0", {{u"ZeroValueString", u"none"}}, "none"},
        {u"0", {{u"ZeroValueString", u"none"}, {u"SuppressIfZero", true}}, ""},
    };
    // One formula serves all the rows; its text is replaced for each.
    const Late formula = addFormula(u"shown", u"0");
    for (const auto& [number, properties, printed] : cases) {
        formula.put(u"Text", number);
        const Late field = section(u"RF")(u"AddFieldObject", u"{@shown}", 0, 0);
        for (const auto& [name, value] : properties)
            field.put(name, value);
        EXPECT_EQ(print(), printed);
        // Removes the field again, or the next print would contain the texts of both rows.
        section(u"RF")(u"DeleteObject", field);
    }
}

TEST_F(Remarks, sayHowOtherGroupsAndMonthsAreNamed)
{
    const Late group = area(u"GH");
    group.put(u"SortDirection", +vxSpecifiedOrder);
    // The array holds the name of a group and the condition that selects its records. Customer 1
    // matches and prints as "First"; the remaining records are gathered under "Others".
    plat::SafeArray groups = plat::SafeArray::of<plat::Bstr>(2, 1);
    *groups.getIf<plat::Bstr>() = {u"First", u"{orders.customer} = 1"};
    group.put(u"SpecifiedGroups", groups);
    section(u"GH")(u"AddFieldObject", u"GroupName ({orders.customer})", 0, 0);
    EXPECT_EQ(print(), "First Others");
}

} // namespace
