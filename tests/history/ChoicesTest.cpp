// What a host has chosen outlasts the changes of the field that it was chosen for.
#include "history/RandomReport.h"

namespace {

// The expected values all rest on four orders: ids 1 to 4 with the amounts 10, 20, 40 and 80.
// Order 3 belongs to customer 2 and the others to customer 1, so the customers' sums are 110 and
// 40, and 150 together. The report is grouped by customer, which makes order 3 the last record: a
// plain field in the report footer shows its 40.
class Choices : public ModelTest {
protected:
    // A text with the field.
    Late addText(const char16_t* code, const Variant& field) const
    {
        // The field may be given by its name or as an object. It becomes the first element of an
        // empty text, which is why callers reach its format through FieldElements[1], while the
        // returned object is the text around it.
        const Late text = section(code)(u"AddTextObject", u"", 0, 600);
        text.put(u"Width", 4000);
        text(u"FieldElements")(u"Add", 1, field);
        return text;
    }
    std::string printAfterReopening()
    {
        // The tests that go on after this fetch their sections, objects and formulas anew, by
        // position or name, instead of using those they held before.
        reopen();
        return print();
    }
};

} // namespace

TEST_F(Choices, decimalsComeBack)
{
    // The footer has the last record's amount, so this is 40 / 63 = 0.6349.
    const Late share = addFormula(u"Share", u"{orders.amount} / 63");
    const Late object = section(u"RF")(u"AddFieldObject", share, 0, 0); // 0.6349
    const Late element = addText(u"RF", share)(u"FieldElements")[1];
    for (const Late& shown : {object, element}) {
        // The places go down and up again, so digits that were cut off at 0 have to return at 2
        // and 4. The rounding has to follow each time: at 0 places the value is 1, not 0.
        for (const auto& [places, expected] :
            std::initializer_list<std::pair<int, const char*>> {{0, "1"}, {2, "0.63"}, {4, "0.6349"}, {1, "0.6"}}) {
            shown.put(u"DecimalPlaces", places);
            // The spaces on both sides make whole values match: without them "0.63" would also be
            // found in "0.6349", and "1" in many a number.
            EXPECT_THAT(" " + print() + " ", testing::HasSubstr(std::string(" ") + expected + " "));
        }
        shown.put(u"DecimalPlaces", 2);
        // The plus turns the enumerator into a plain integer. From here the rounding no longer
        // follows the places: 0.6349 becomes 0.6 by tenths and is shown with three places as
        // 0.600.
        shown.put(u"RoundingType", +vxRoundToTenth); // which is chosen, so it stays
        shown.put(u"DecimalPlaces", 0);
        shown.put(u"DecimalPlaces", 3);
        EXPECT_THAT(print(), testing::HasSubstr("0.600"));
    }
}

// The same total stands in the header, in the footer and in a text.
TEST_F(Choices, totalsLookAsTheirOperationDoes)
{
    // The four prices are $1.25, $2.50, $5.00 and $10.00, so customer 1 has $13.75, customer 2 has
    // $5.00 and the report $18.75.
    addFormula(u"Price", u"CCur({orders.amount} / 8)");
    const Late sum = section(u"RH")(u"AddSummaryFieldObject", u"{@Price}", +vxSTSum, 0, 0)(u"Field");
    // Going to the average and back must leave the total as it was before the same field is placed
    // in the footer and in a text.
    sum.put(u"SummaryType", +vxSTAverage);
    sum.put(u"SummaryType", +vxSTSum);
    section(u"RF")(u"AddFieldObject", sum, 0, 0);
    addText(u"RF", sum);
    const Late ofGroup = section(u"GF")(u"AddSummaryFieldObject", u"{@Price}", +vxSTSum, 0, 0)(u"Field");
    addText(u"GF", ofGroup);
    const std::string sums = print();
    // In the order of printing: the header, then object and text for each of the two customers,
    // then object and text of the report footer.
    EXPECT_EQ(sums, "$18.75 $13.75 $13.75 $5.00 $5.00 $18.75 $18.75");

    struct Case {
        std::int32_t type;
        const char* expected;
    } const cases[] = {
        {vxSTCount, "$18.75 3 3 1 1 $18.75 $18.75"},
        {vxSTDPercentage, "$18.75 75.00% 75.00% 25.00% 25.00% $18.75 $18.75"},
        {vxSTMaximum, "$18.75 $10.00 $10.00 $5.00 $5.00 $18.75 $18.75"},
        {vxSTDistinctCount, "$18.75 3 3 1 1 $18.75 $18.75"},
        {vxSTSum, sums.c_str()},
        {vxSTDPercentage, "$18.75 73.33% 73.33% 26.67% 26.67% $18.75 $18.75"},
        {vxSTSum, sums.c_str()},
    };
    // A percentage is taken of the operation before it, so the order of the cases matters. After
    // the count it is 3 of 4 records, 75.00%; after the sum it is 13.75 / 18.75, 73.33%. Only the
    // four values in the group footers may change, as the other total is a field of its own.
    for (const auto& [type, expected] : cases) {
        ofGroup.put(u"SummaryType", type);
        EXPECT_EQ(ofGroup(u"SummaryType").number(), type);
        EXPECT_EQ(print(), expected);
    }
    // The loop ended with the sum, so this is once more the percentage of a sum, as in case 5, and
    // it has to survive the file.
    ofGroup.put(u"SummaryType", +vxSTDPercentage);
    EXPECT_EQ(printAfterReopening(), cases[5].expected);
}

TEST_F(Choices, theSignOfAPercentageIsTheHosts)
{
    const Late object = section(u"GF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    object(u"Field").put(u"SummaryType", +vxSTDPercentage);
    // 110 / 150 and 40 / 150.
    EXPECT_EQ(print(), "73.33% 26.67%");
    object.put(u"CurrencySymbol", u" pct");
    EXPECT_EQ(print(), "73.33 pct 26.67 pct");
    EXPECT_EQ(printAfterReopening(), "73.33 pct 26.67 pct");
    const Late reopened = section(u"GF")(u"ReportObjects")[1];
    // The type decides over the symbol: although the symbol is set to a percent sign afterwards,
    // none is shown.
    reopened.put(u"CurrencySymbolType", +vxCSTNoSymbol);
    reopened.put(u"CurrencySymbol", u"%");
    EXPECT_EQ(printAfterReopening(), "73.33 26.67");
    section(u"GF")(u"ReportObjects")[1].put(u"CurrencySymbolType", +vxCSTFloatingSymbol);
    // Going back to the defaults gives the percentage its own sign again, in place of the symbols
    // put before.
    section(u"GF")(u"ReportObjects")[1].put(u"UseSystemDefaults", true);
    EXPECT_EQ(printAfterReopening(), "73.33% 26.67%");
}

TEST_F(Choices, aFormatThatLooksLikeTheLocalesIsKept)
{
    const Late day = addFormula(u"Day", u"Date(2024, 3, {orders.id})");
    struct Case {
        Variant field;
        const char16_t* property;
    } const cases[] = {{u"{orders.amount}", u"DecimalSymbol"}, {u"{orders.amount}", u"ThousandsSeparators"},
        {day, u"DateOrder"}, {day, u"DateFirstSeparator"}};
    // Each property gets the very value that it already has. Nothing looks different then, but the
    // host has chosen it, so the field has to stop following the system's defaults.
    for (const auto& [field, property] : cases) {
        const Late object = section(u"RF")(u"AddFieldObject", field, 0, 0);
        const Late element = addText(u"RF", field)(u"FieldElements")[1];
        for (const Late& shown : {object, element}) {
            EXPECT_TRUE(shown(u"UseSystemDefaults").isTrue());
            shown.put(property, shown(property));
            EXPECT_FALSE(shown(u"UseSystemDefaults").isTrue());
        }
    }
}

TEST_F(Choices, aTextShowsDatesAsFieldsDo)
{
    // There are two ways for an element to change its type: it gets another field, or the formula
    // of its field gets another text. The test takes both at once, one in the report footer and
    // one in the page footer.
    const Late day = addFormula(u"Day", u"Date(2024, 3, 5)");
    const Late changing = addFormula(u"Changing", u"{orders.amount}");
    const Late exchanged = addText(u"RF", u"{orders.amount}")(u"FieldElements")[1];
    const Late followed = addText(u"PF", changing)(u"FieldElements")[1];
    for (const Late& element : {exchanged, followed})
        element.put(u"DecimalPlaces", 3);
    EXPECT_EQ(print(), "40.000 40.000");
    exchanged.put(u"FieldDefinition", day);
    changing.put(u"Text", u"{@Day} + 1");
    EXPECT_EQ(print(), "3/5/2024 3/6/2024"); // as plain fields have them
    // Column 3 is the amount again. The three places were chosen before the elements showed dates,
    // and nobody sets them a second time.
    exchanged.put(u"FieldDefinition", column(3));
    changing.put(u"Text", u"{orders.amount}");
    EXPECT_EQ(print(), "40.000 40.000");
}

TEST_F(Choices, switchingTheLimitOfGroupsChangesNothingElse)
{
    // With these two there are four customers with the sums 110, 40, 70 and 60 and the highest ids
    // 4, 3, 5 and 6.
    data.run("insert into orders values (5, 3, 70), (6, 4, 60)");
    const Late group = area(u"GH");
    const Late sum = section(u"GF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    const Late most = section(u"GF")(u"AddSummaryFieldObject", u"{orders.id}", +vxSTMaximum, 3000, 0);
    // Puts the order and returns the sums of the groups as they are printed. The number is put
    // only for the orders that have a limit, so that switching to the others touches nothing but
    // the order.
    auto show = [&](VXTopBottomNGroupSortOrder order) {
        group.put(u"TopOrBottomNGroupSortOrder", +order);
        if (order != vxAllGroupsUnsorted && order != vxAllGroupsSorted)
            group.put(u"NumberOfTopOrBottomNGroups", 2);
        return listValues(section(u"GF"), sum);
    };
    EXPECT_EQ(show(vxTopNGroups), "110 70 ");
    EXPECT_EQ(show(vxAllGroupsSorted), "110 70 60 40 ");
    EXPECT_EQ(show(vxTopNGroups), "110 70 ");
    EXPECT_EQ(show(vxAllGroupsUnsorted), "110 40 70 60 ");
    EXPECT_EQ(show(vxBottomNGroups), "40 60 ");
    // Without the limit the direction of the last one stays: after the bottom groups the sorting
    // ascends, while after the top groups it descends.
    EXPECT_EQ(show(vxAllGroupsSorted), "40 60 70 110 ");
    show(vxTopNGroups);
    // Now the highest id decides: 6 and 5 belong to the customers with 60 and 70. Lifting the
    // limit adds those with 4 and 3, which are 110 and 40.
    group.put(u"TopOrBottomNSortField", most(u"Field"));
    EXPECT_EQ(show(vxTopNGroups), "60 70 ");
    EXPECT_EQ(show(vxAllGroupsSorted), "60 70 110 40 ");
    EXPECT_EQ(show(vxTopNGroups), "60 70 ");
    group.put(u"DiscardOtherGroups", false);
    show(vxAllGroupsUnsorted);
    EXPECT_FALSE(group(u"DiscardOtherGroups").isTrue());
}

TEST_F(Choices, totalsAndPeriodsOutlastAWrongText)
{
    const Late amount = addFormula(u"Amount", u"{orders.amount}");
    const Late weight = addFormula(u"Weight", u"{orders.id}");
    // One month for each order, January to April, so the quarters hold three orders and one.
    const Late moment = addFormula(u"Moment", u"DateTime(2020, {orders.id}, 1, 0, 0, 0)");
    // The report already has its group by customer, so this becomes the second one, with the
    // header GH2 and the second group name.
    report(u"AddGroup", -1, moment, +vxGCQuarterly, +vxAscendingOrder);
    const Late total = report(u"RunningTotalFields")(u"Add", u"Total");
    total(u"SetSummarizedField", amount);
    total.put(u"SummaryType", +vxSTDNthLargest);
    total.put(u"SummaryOperationParameter", 2);
    section(u"RF")(u"AddFieldObject", total, 0, 0);
    section(u"RF")(u"AddSummaryFieldObject", amount, +vxSTDWeightedAvg, 0, 300, weight);
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 900);
    crossTab(u"RowGroups")(u"Add", moment);
    crossTab(u"RowGroups")[1].put(u"Condition", +vxGCQuarterly);
    crossTab(u"SummaryFields")(u"Add", amount);
    section(u"GH2")(u"AddFieldObject", report(u"GroupNameFields")[2], 0, 0);
    const std::string before = print();
    EXPECT_THAT(before, testing::HasSubstr("49.00")); // (10 + 40 + 120 + 320) / 10

    // Each of the three formulas goes from its type to a text, then to something that can't be
    // compiled, and back. Weighted averages and the n-th largest need numbers and the quarters
    // need dates, so what was chosen has to wait until the type fits again.
    for (const Late& changed : {amount, weight, moment}) {
        const Variant text = changed(u"Text");
        changed.put(u"Text", u"ToText({orders.id})");
        // Makes sure that the wrong text had an effect at all; otherwise the last comparison would
        // prove nothing.
        EXPECT_NE(print(), before);
        changed.put(u"Text", u"'nothing"); // doesn't compile at all
        changed.put(u"Text", text);
        EXPECT_EQ(print(), before);
    }
}

// The file has the choices, too.
TEST_F(Choices, aReportMayBeSavedWhileAFormulaGivesTexts)
{
    // The amounts become 1.25, 2.5, 5 and 10: the last record shows 5 with three and four places,
    // and the sum 18.75 is 18.8 with one.
    const Late amount = addFormula(u"Amount", u"{orders.amount} / 8");
    addFormula(u"Day", u"Date(2020, {orders.id}, 1)");
    report(u"AddGroup", -1, report(u"FormulaFields")[2], +vxGCQuarterly, +vxAscendingOrder);
    section(u"GH2")(u"AddFieldObject", report(u"GroupNameFields")[2], 0, 0);
    addField(u"{@Amount}").put(u"DecimalPlaces", 3);
    addText(u"RF", amount)(u"FieldElements")[1].put(u"DecimalPlaces", 4);
    section(u"RF")(u"AddSummaryFieldObject", amount, +vxSTSum, 0, 300).put(u"DecimalPlaces", 1);
    section(u"RF")(u"AddSummaryFieldObject", amount, +vxSTDWeightedAvg, 3000, 300, u"{orders.id}");
    const Late total = report(u"RunningTotalFields")(u"Add", u"Total");
    total(u"SetSummarizedField", amount);
    total.put(u"SummaryType", +vxSTDNthLargest);
    total.put(u"SummaryOperationParameter", 2);
    section(u"RF")(u"AddFieldObject", total, 6000, 300);
    const std::string before = print();
    EXPECT_THAT(before, testing::HasSubstr("5.000"));
    EXPECT_THAT(before, testing::HasSubstr("5.0000"));
    EXPECT_THAT(before, testing::HasSubstr("18.8"));
    for (const char16_t* name : {u"Amount", u"Day"}) {
        // The formula is looked up by its name for each step, because the report is reopened in
        // between.
        const Variant text = report(u"FormulaFields")(u"GetItemByName", name)(u"Text");
        report(u"FormulaFields")(u"GetItemByName", name).put(u"Text", u"ToText({orders.id}, 0)");
        const std::string meanwhile = print();
        EXPECT_NE(meanwhile, before);
        // The report is saved while the formula gives texts. That it prints as before once the old
        // text is back shows that the file kept the places, operations and quarters which the
        // texts couldn't use.
        EXPECT_EQ(printAfterReopening(), meanwhile);
        report(u"FormulaFields")(u"GetItemByName", name).put(u"Text", text);
        EXPECT_EQ(print(), before);
    }
}

TEST_F(Choices, onlyNumbersAreSummed)
{
    const Late day = addFormula(u"Day", u"Date(2020, {orders.id}, 1)");
    const Late total = report(u"RunningTotalFields")(u"Add", u"Total");
    section(u"RF")(u"AddFieldObject", total, 0, 0);
    total(u"SetSummarizedField", u"{orders.amount}");
    for (const std::int32_t type : {vxSTSum, vxSTSampleVariance, vxSTDMedian, vxSTDWeightedAvg}) {
        const Late footer = section(u"RF");
        // A summary is refused at once, be the date the field to sum or, in the next line, the
        // weight. A running total accepts the date and counts the records instead.
        EXPECT_TRUE(failed(footer.tryCall(u"AddSummaryFieldObject", day, type, 0, 300, u"{orders.id}")));
        EXPECT_TRUE(failed(footer.tryCall(u"AddSummaryFieldObject", u"{orders.id}", +vxSTDWeightedAvg, 0, 300, day)));
        total.put(u"SummaryType", type);
        total(u"SetSecondarySummarizedField", u"{orders.id}");
        total(u"SetSummarizedField", day);
        EXPECT_EQ(print(), "4"); // the count
        total(u"SetSummarizedField", u"{orders.amount}");
        EXPECT_NE(print(), "4");
    }
    // The loop ended with the weighted average, the one operation here that uses the second field.
    // A date can't be a weight, so the four records are counted.
    total(u"SetSecondarySummarizedField", day); // as a weight
    EXPECT_EQ(print(), "4");
}

TEST_F(Choices, alertsMayAskForFormulasOfTotals)
{
    addFormula(u"Sum", u"Sum({orders.amount}, {orders.customer})");
    const Late half = addFormula(u"Half", u"{@Sum} / 2");
    section(u"GF")(u"AddFieldObject", u"{@Half}", 0, 0);
    report(u"ReportAlerts")(u"Add", u"much", u"Much", true, u"{@Half} > 50");
    EXPECT_EQ(print(), "55.00 20.00");
    // Only customer 1's 110 / 2 = 55 is above 50. That makes one instance, although the group has
    // three records.
    EXPECT_EQ(report(u"ReportAlerts")[1](u"AlertInstances")(u"Count").number(), 1);
    // The alert's condition asks for this formula, which now needs the page, the time of printing,
    // the alert itself or a value of the single record beside the total. The export has to report
    // each of them as an error; an empty string would mean success.
    for (const char16_t* late : {u"PageNumber + {@Sum}", u"WhilePrintingRecords; global numberVar n := {@Sum}",
             u"if IsAlertTriggered('much') then 60 else {@Sum}", u"{@Sum} + {orders.id}"}) {
        half.put(u"Text", late);
        EXPECT_NE(exportPdf(report, folder / "x.pdf"), "") << KTString(late).toUtf8();
    }
}

TEST_F(Choices, aSortingByATotalIsRefused)
{
    const Late key = addFormula(u"Key", u"{orders.amount}");
    report(u"RecordSortFields")(u"Add", key, +vxDescendingOrder);
    addField(u"{orders.amount}");
    const std::string sorted = print();
    // The key now needs a total of the records that it is meant to sort. The message has to name
    // the formula, and the descending order must still be there once the plain text is back.
    key.put(u"Text", u"{orders.amount} % Sum({orders.amount})");
    EXPECT_THAT(exportPdf(report, folder / "x.pdf"), testing::HasSubstr("{@Key}"));
    key.put(u"Text", u"{orders.amount}");
    EXPECT_EQ(print(), sorted);
}

TEST_F(Choices, anSqlExpressionHasItsTypeWhereItMatters)
{
    const Late expressions = report(u"SQLExpressionFields");
    expressions(u"Add", u"N", u"\"orders\".\"amount\" * 2");
    section(u"RF")(u"AddSummaryFieldObject", u"{%N}", +vxSTSum, 0, 0);
    // Twice the 150 of all amounts: the expression has to count as a number to be summed.
    EXPECT_EQ(print(), "300.00");
    data.run("create table days (day date); insert into days values ('2020-01-05'), ('2020-01-25'), ('2020-03-01')");
    report = application(u"NewReport");
    addTable(u"days");
    const Late day = report(u"SQLExpressionFields")(u"Add", u"D", u"\"days\".\"day\"");
    report(u"AddGroup", -1, day, +vxGCMonthly, +vxAscendingOrder);
    section(u"GF")(u"AddSummaryFieldObject", day, +vxSTCount, 0, 0);
    // Two days in January and one in March. Were the expression not known as a date, it couldn't
    // be grouped by months.
    EXPECT_EQ(print(), "2 1");
}

TEST_F(Choices, aLinkLeadsToWhatItsFieldShows)
{
    addFormula(u"Address", u"'http://a.example/' + ToText({orders.id}, 0)");
    // The highest address of a group is that of its highest id: 4 for customer 1 and 3 for
    // customer 2.
    const Late last = section(u"GF")(u"AddSummaryFieldObject", u"{@Address}", +vxSTMaximum, 0, 0);
    const Late name = section(u"GH")(u"AddFieldObject", report(u"GroupNameFields")[1], 0, 0);
    // The group name is replaced by a formula, so the link has to lead to the text that is shown
    // and not to the customer's number.
    report(u"GroupNameFields")[1].put(
        u"GroupNameConditionFormula", u"'http://b.example/' + ToText({orders.customer}, 0)");
    for (const Late& object : {last, name})
        object.put(u"HyperlinkType", +vxHyperlinkWebsiteFieldValue);
    const std::string page = exportTo(report, folder / "x.html", vxEFTHTML40);
    for (const char* address : {"a.example/4", "a.example/3", "b.example/1", "b.example/2"})
        EXPECT_THAT(page, testing::HasSubstr(std::string("href=\"http://") + address));
}
