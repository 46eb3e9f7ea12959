// Changes to fields after the report has run: the next run must follow them.
#include "automation/Model.h"
#include "messages/automation.h"

using namespace plat;

// Changes totals, sort fields, parameters, expressions and groups of a report through the object
// model and checks what the next run prints. show() puts a field in the group footer, where
// listGroups() reads one value per group; listValues() does so for other sections. The expected
// numbers rest on four orders: 1, 2 and 4 with amounts 10, 20 and 80 belong to customer 1, order 3
// with 40 to customer 2, and the groups are by customer. tryPut() and tryCall() give back a result
// code, which tests compare with the refusal or success they expect.
class FieldChanges : public ModelTest {
protected:
    Late addSummary(int level, const Variant& field, VXSummaryType type) const
    {
        return report(u"SummaryFields")(u"Add", level, field, +type);
    }
    Late show(const Late& field) const { return section(u"GF")(u"AddFieldObject", field, 0, 0); }
    std::string listGroups(const Late& field) const { return listValues(section(u"GF"), field); }
};

TEST_F(FieldChanges, aSummaryFollowsItsTypeFactorAndField)
{
    const Late total = addSummary(1, u"{orders.amount}", vxSTSum);
    show(total);
    EXPECT_EQ(listGroups(total), "110 40 ");
    total.put(u"SummaryType", +vxSTMinimum);
    EXPECT_EQ(listGroups(total), "10 40 ");
    total.put(u"SummaryType", +vxSTDNthLargest);
    // The operation parameter is the N: with 1 the result for 10, 20 and 80 is 80, with 2 it is
    // 20. Customer 2 has a single order and so no second value, which is why only the first group
    // is compared then.
    total.put(u"SummaryOperationParameter", 1);
    EXPECT_EQ(listGroups(total), "80 40 ");
    total.put(u"SummaryOperationParameter", 2);
    EXPECT_THAT(listGroups(total), testing::StartsWith("20 "));
    // Cut to 16 bits, 65537 would pass for 1, so it must be refused just as -1 is, on an existing
    // summary and on a new one.
    for (const int none : {-1, 65537}) {
        EXPECT_EQ(total.tryPut(u"SummaryOperationParameter", none), E_INVALIDARG);
        EXPECT_EQ(section(u"RF").tryCall(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTDNthLargest, 0, 0, none),
            E_INVALIDARG);
    }
    total(u"SetSummarizedField", u"{orders.id}");
    EXPECT_THAT(listGroups(total), testing::StartsWith("2 "));
    total.put(u"SummaryType", +vxSTSum);
    // The field is the id by now, so customer 1 has 1 + 2 + 4 = 7 of 10.
    total.put(u"SummaryType", +vxSTDPercentage);
    EXPECT_EQ(listGroups(total), "70 30 ");
    total.put(u"SummaryType", +vxSTCount);
    EXPECT_EQ(listGroups(total), "3 1 ");
    total.put(u"SummaryType", +vxSTDMedian); // which has no share in a total
    EXPECT_EQ(total.tryPut(u"SummaryType", +vxSTDPercentage), resultOf(codes::cannotConvertSummaryType));
}

TEST_F(FieldChanges, aWeightedAverageFollowsItsWeights)
{
    const Late average = addSummary(1, u"{orders.amount}", vxSTSum);
    show(average);
    average.put(u"SummaryType", +vxSTDWeightedAvg);
    (void)report(u"PrintingStatus").tryCall(u"NumberOfPages"); // it has no weights yet
    average(u"SetSecondarySummarizedField", u"{orders.id}");
    // With ids as weights this is (10 * 1 + 20 * 2 + 80 * 4) / 7 = 370 / 7. Customer numbers weigh
    // the three orders alike, which gives 110 / 3.
    EXPECT_THAT(listGroups(average), testing::StartsWith("52.857"));
    average(u"SetSecondarySummarizedField", u"{orders.customer}");
    EXPECT_THAT(listGroups(average), testing::StartsWith("36.66"));
}

// A percentage summarizes a sum, which in turn summarizes a field, so the last check follows
// SummarizedField twice. Reading these parts hands out objects that must not keep {@first} in use
// once SetSummarizedField has replaced it, or Delete would be refused.
TEST_F(FieldChanges, readingThePartsOfAPercentageKeepsNoFieldInUse)
{
    const Late first = addFormula(u"first", u"{orders.amount} * 2");
    const Late share = addSummary(1, first, vxSTSum);
    share.put(u"SummaryType", +vxSTDPercentage);
    share(u"SummarizedField");
    share(u"SecondarySummarizedField");
    share(u"SetSummarizedField", u"Sum ({orders.id}, {orders.customer})");
    EXPECT_EQ(report(u"FormulaFields").tryCall(u"Delete", u"first"), S_OK);
    EXPECT_EQ(share(u"SummarizedField")(u"SummarizedField")(u"Name").string(), "{orders.id}");
}

TEST_F(FieldChanges, groupsFollowTheirSortFields)
{
    const Late total = addSummary(1, u"{orders.amount}", vxSTSum);
    show(total);
    EXPECT_EQ(listGroups(total), "110 40 ");
    const Late sorting = report(u"GroupSortFields");
    EXPECT_EQ(sorting.tryCall(u"Add", column(3), +vxAscendingOrder), resultOf(codes::invalidSummaryField));
    sorting(u"Add", total, +vxAscendingOrder);
    EXPECT_EQ(listGroups(total), "40 110 ");
    sorting[1].put(u"SortDirection", +vxDescendingOrder);
    EXPECT_EQ(listGroups(total), "110 40 ");
    // The descending direction stays with the new field: the minimum is 10 for customer 1 and 40
    // for customer 2, so customer 2 comes first.
    sorting[1].put(u"Field", addSummary(1, u"{orders.amount}", vxSTMinimum));
    EXPECT_EQ(listGroups(total), "40 110 ");
    sorting(u"Delete", 1);
    EXPECT_EQ(listGroups(total), "110 40 ");
}

TEST_F(FieldChanges, aRunningTotalFollowsItsConditionField)
{
    const Late total = report(u"RunningTotalFields")(u"Add", u"total");
    total(u"SetSummarizedField", u"{orders.amount}");
    addField(u"{#total}");
    EXPECT_EQ(listValues(details(), total), "10 30 110 150 ");
    total(u"SetResetConditionField", u"{orders.id}");
    EXPECT_EQ(listValues(details(), total), "10 20 80 40 ");
    // The formula takes the place of the condition field. Order 4 is the third one printed, so
    // after 10 and 30 the total starts again at 80 and goes on to 120.
    total.put(u"ResetConditionFormula", u"{orders.id} = 4");
    EXPECT_EQ(listValues(details(), total), "10 30 80 120 ");
    total(u"SetNoResetCondition");
    EXPECT_EQ(listValues(details(), total), "10 30 110 150 ");
    // The condition formula belongs to the running total and must not turn up in the report's list
    // of formulas.
    EXPECT_EQ(report(u"FormulaFields")(u"Count").number(), 0);
}

TEST_F(FieldChanges, expressionsAndGroupNamesFollowTheirTexts)
{
    const Late expression = report(u"SQLExpressionFields")(u"Add", u"more", u"amount + 1");
    addField(u"{%more}");
    EXPECT_EQ(listValues(details(), expression), "11 21 81 41 ");
    // The database works out this expression, so the new text has to reach the query; values read
    // before would still be 11, 21, 81 and 41.
    expression.put(u"Text", u"amount + 2");
    EXPECT_EQ(listValues(details(), expression), "12 22 82 42 ");

    const Late name = report(u"GroupNameFields")[1];
    show(name);
    name.put(u"GroupNameConditionFormula", u"'No. ' + ToText({orders.customer}, 0)");
    EXPECT_EQ(listGroups(name), "No. 1 No. 2 ");
    name.put(u"GroupNameConditionFormula", u"'#' + ToText({orders.customer}, 0)");
    EXPECT_EQ(listGroups(name), "#1 #2 ");
    EXPECT_EQ(report(u"FormulaFields")(u"Count").number(), 0);
}

TEST_F(FieldChanges, parametersOfEveryTypeKeepTheirValuesUntilTheyAreUsed)
{
    const std::pair<VXFieldValueType, Variant> cases[] = {{vxNumberField, 12.5}, {vxCurrencyField, 0.07},
        {vxBooleanField, true}, {vxStringField, u"text"}, {vxDateField, VariantDate {40000}},
        {vxTimeField, VariantDate {0.5}}, {vxDateTimeField, VariantDate {40000.25}}};
    addField(u"{orders.amount}");
    std::u16string name;
    for (const auto& [type, value] : cases) {
        SCOPED_TRACE(+type);
        name += u"p";
        const std::string expected = Late(value).string();
        const Late parameter = addParameter(name, type);
        parameter(u"AddCurrentValue", value);
        EXPECT_EQ(parameter.tryCall(u"AddCurrentValue", value), resultOf(codes::parameterValueExists));
        // No object shows the parameter yet, so this run has no use for its value and must leave
        // it in place for the listing below.
        countPages();
        parameter(u"AddDefaultValue", value);
        parameter.put(u"Prompt", u"Which?");
        EXPECT_EQ(parameter(u"DefaultValue").string(), expected);
        ASSERT_EQ(parameter(u"CurrentValue").string(), expected);
        show(parameter);
        EXPECT_EQ(listGroups(parameter), expected + " " + expected + " ");
    }
}

TEST_F(FieldChanges, aSubreportHasParameterValuesOfItsOwn)
{
    addField(u"{orders.amount}");
    const Late own = addParameter(u"id", vxNumberField);
    own(u"SetCurrentValue", 1);
    const Late subreport = addSubreport()(u"OpenSubreport");
    const Late id = subreport(u"ParameterFields")(u"Add", u"id", +vxNumberField);
    subreport.put(u"RecordSelectionFormula", u"{customers.id} = {?id}");
    // The lookup ignores case and takes the name of the subreport, which tells this id from the
    // report's own.
    EXPECT_TRUE(report(u"ParameterFields")(u"GetItemByName", u"ID", u"customer").is(id));
    EXPECT_TRUE(id(u"NeedsCurrentValue").isTrue());

    const Late shownIn = subreport(u"Sections")[u"D"];
    id(u"SetCurrentValue", 2);
    EXPECT_EQ(listValues(shownIn, shownIn(u"ReportObjects")[1]), "Bode Bode ");
    id(u"SetCurrentValue", 3);
    EXPECT_EQ(listValues(shownIn, shownIn(u"ReportObjects")[1]), "Cruz Cruz ");
    EXPECT_EQ(own(u"CurrentValue").number(), 1);
}

TEST_F(FieldChanges, limitsRemoveTheDefaultsOutsideThem)
{
    const Late number = addParameter(u"number", vxNumberField);
    for (int value : {1, 2, 5, 7})
        number(u"AddDefaultValue", value);
    // The defaults 1 and 2 go, while 5 stays because the limit itself is allowed. Deleting the
    // first of the rest leaves 7, which is then the default value.
    number.put(u"MinimumValue", 5);
    EXPECT_EQ(number(u"NumberOfDefaultValues").number(), 2);
    number(u"DeleteNthDefaultValue", 1);
    EXPECT_EQ(number(u"DefaultValue").number(), 7);

    const Late code = addParameter(u"code", vxStringField);
    // For a text the limit is a number of characters, so 2 lets ab through and stops abc.
    code.put(u"MaximumValue", 2);
    EXPECT_EQ(code.tryCall(u"SetCurrentValue", u"abc"), resultOf(codes::parameterOutsideLimit));
    EXPECT_EQ(code.tryCall(u"SetCurrentValue", u"ab"), S_OK);
}

TEST_F(FieldChanges, aLimitOfADateTimeParameterHasATimeOfDay)
{
    const Late moment = addParameter(u"moment", vxDateTimeField);
    // A whole number of days has no time of day; as a limit it is refused and no range is enabled.
    // As a current value it is taken for midnight: 40000 lies below the limit 40000.5, and 40001
    // above it.
    EXPECT_EQ(moment.tryPut(u"MinimumValue", VariantDate {40000}), DISP_E_TYPEMISMATCH);
    EXPECT_FALSE(moment(u"EnableRangeLimit").isTrue());
    EXPECT_EQ(moment.tryPut(u"MinimumValue", VariantDate {40000.5}), S_OK);
    EXPECT_EQ(moment.tryCall(u"SetCurrentValue", VariantDate {40000}), resultOf(codes::parameterOutsideLimit));
    EXPECT_EQ(moment.tryCall(u"SetCurrentValue", VariantDate {40001}), S_OK);
    EXPECT_EQ(addParameter(u"day", vxDateField).tryPut(u"MaximumValue", VariantDate {40000}), S_OK);
    EXPECT_EQ(addParameter(u"hour", vxTimeField).tryPut(u"MaximumValue", VariantDate {0.5}), S_OK);
}

TEST_F(FieldChanges, theValueOfAnUnusedParameterHasNoBearingOnSavedData)
{
    const Late amount = addField(u"{orders.amount}");
    const Late spare = addParameter(u"spare", vxNumberField);
    spare(u"SetCurrentValue", 1);
    countPages();
    // With the table empty a new query would find nothing. The four amounts therefore prove that
    // the records of the earlier run are still used after an unused parameter is changed, deleted
    // or added, and after reopening.
    data.run("delete from orders;");
    spare(u"SetCurrentValue", 2);
    EXPECT_EQ(listValues(details(), amount), "10 20 80 40 ");
    report(u"ParameterFields")(u"Delete", u"spare");
    EXPECT_EQ(listValues(details(), amount), "10 20 80 40 ");
    addParameter(u"other", vxNumberField)(u"SetCurrentValue", 3);
    reopen();
    EXPECT_EQ(listValues(details(), details()(u"ReportObjects")[1]), "10 20 80 40 ");
}

TEST_F(FieldChanges, fieldsThatWereOnlyInTheLastRunCanBeDeleted)
{
    addField(u"{orders.amount}");
    addFormula(u"twice", u"{orders.amount} * 2");
    addParameter(u"least", vxNumberField)(u"SetCurrentValue", 1);
    report(u"SQLExpressionFields")(u"Add", u"more", u"amount + 1");
    report(u"RunningTotalFields")(u"Add", u"total")(u"SetSummarizedField", u"{orders.id}");
    const std::pair<const char16_t*, const char16_t*> cases[] = {{u"FormulaFields", u"{@twice}"},
        {u"ParameterFields", u"{?least}"}, {u"SQLExpressionFields", u"{%more}"}, {u"RunningTotalFields", u"{#total}"}};
    for (auto [list, name] : cases) {
        SCOPED_TRACE(KTString(list).toUtf8());
        const Late object = addField(name);
        countPages();
        // The object in the details section keeps the field in use. Once it is deleted, the last
        // run must not hold the field either, and the next one has to do without it. Each list has
        // one field, so index 1 is that field.
        EXPECT_EQ(report(list).tryCall(u"Delete", 1), resultOf(codes::fieldIsInUse));
        details()(u"DeleteObject", object);
        EXPECT_EQ(report(list).tryCall(u"Delete", 1), S_OK);
        EXPECT_EQ(countPages(), 1);
    }
    reopen();
}

TEST_F(FieldChanges, aFieldThatTheDesignOnlyHoldsCannotBeDeleted)
{
    addFormula(u"condition", u"{orders.id}");
    addFormula(u"selected", u"{orders.id}");
    report(u"RunningTotalFields")(u"Add", u"resting")(u"SetResetConditionField", u"{@condition}");
    // A number can't be compared with a text, so the put fails, yet the report keeps the formula
    // and with it the use of {@selected}. The running total that holds {@condition} isn't shown
    // anywhere.
    EXPECT_TRUE(failed(report.tryPut(u"RecordSelectionFormula", u"{@selected} = 'a text'")));
    for (const char16_t* name : {u"condition", u"selected"})
        EXPECT_EQ(report(u"FormulaFields").tryCall(u"Delete", name), resultOf(codes::fieldIsInUse));
}

// Otherwise a run would bring it back, without its value.
TEST_F(FieldChanges, theParameterOfACommandCannotBeDeletedBeforeTheCommand)
{
    addField(u"{orders.id}");
    addParameter(u"least", vxNumberField)(u"SetCurrentValue", 1);
    report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()),
        u"select id from orders where id > {?least} and amount <> {?other}"); // adds the other parameter
    const Late parameters = report(u"ParameterFields");
    for (const char16_t* name : {u"least", u"other"})
        EXPECT_EQ(parameters.tryCall(u"Delete", name), resultOf(codes::fieldIsInUse));
    // The command is the second table, after orders, and with it goes the last use of both
    // parameters.
    report(u"Database")(u"Tables")(u"Delete", 2);
    // Counting down keeps the remaining indexes valid while items are deleted.
    for (int index = parameters(u"Count").number(); index > 0; --index)
        EXPECT_EQ(parameters.tryCall(u"Delete", index), S_OK);
    EXPECT_EQ(countPages(), 1);
    EXPECT_EQ(parameters(u"Count").number(), 0);
}

// The object model accepts these, so a run must end with pages or with a message.
TEST_F(FieldChanges, aRunStandsTotalsThatMakeNoSense)
{
    data.run("create table notes (id integer, name varchar(9), memo text, picture blob);"
             "insert into notes values (1, 'a', 'long', x'00'), (2, 'b', 'longer', null);");
    auto running = [&](const char16_t* name, const char16_t* field) {
        const Late total = report(u"RunningTotalFields")(u"Add", name);
        total(u"SetSummarizedField", field);
        return total;
    };
    // These are functions because each total needs the new report of its own round. Some take
    // texts, memos or a picture, one has no field, and the last three lead back to themselves: by
    // a reset condition, through two running totals that sum each other, and through a formula
    // that sums itself.
    const std::function<Late()> totals[] = {
        [&] { return addSummary(1, u"{notes.memo}", vxSTMaximum); },
        [&] { return addSummary(1, u"{notes.memo}", vxSTDMode); },
        [&] {
            const Late most = addSummary(0, u"{notes.id}", vxSTDistinctCount);
            most(u"SetSummarizedField", u"{notes.picture}");
            return most;
        },
        [&] { return report(u"RunningTotalFields")(u"Add", u"empty"); },
        [&] { return running(u"ofTexts", u"{notes.name}"); },
        [&] {
            const Late sum = addSummary(1, u"{notes.id}", vxSTSum);
            sum(u"SetSummarizedField", u"{notes.name}");
            return sum;
        },
        [&] {
            const Late total = running(u"own", u"{notes.id}");
            (void)total.tryCall(u"SetResetConditionField", total);
            return total;
        },
        [&] {
            const Late first = running(u"first", u"{notes.id}");
            (void)first.tryCall(u"SetSummarizedField", running(u"second", u"{#first}"));
            return first;
        },
        [&] {
            const Late formula = addFormula(u"circle", u"{notes.id}");
            const Late sum = addSummary(1, formula, vxSTSum);
            formula.put(u"Text", u"Sum ({@circle}, {notes.id})");
            return sum;
        },
    };
    for (const auto& makeTotal : totals) {
        SCOPED_TRACE(&makeTotal - totals);
        report = application(u"NewReport");
        report(u"AddGroup", 0, addTable(u"notes")(u"Fields")[1], +vxGCAnyValue, +vxAscendingOrder);
        const Late total = makeTotal();
        // A total that the footer refuses becomes a sort field instead, so that the run still has
        // to deal with it.
        if (failed(section(u"GF").tryCall(u"AddFieldObject", total, 0, 0)))
            report(u"GroupSortFields")(u"Add", total, +vxAscendingOrder);
        const Late::Outcome outcome = report(u"PrintingStatus").invoke(u"NumberOfPages", CallKind::get, {});
        EXPECT_TRUE(outcome.result == S_OK || !outcome.error.empty());
        reopen();
    }
}

TEST_F(FieldChanges, aPercentageOutlivesTheGroupOfItsWhole)
{
    report(u"AddGroup", 1, column(1), +vxGCAnyValue, +vxAscendingOrder);
    // The sum of group 2 is taken as a share of the one of group 1, which is the secondary field.
    // After DeleteGroup that whole has lost its group; calls on it may fail, but the report must
    // still run and reopen.
    const Late share = report(u"SummaryFields")(u"Add", 2, addSummary(2, column(3), vxSTSum), +vxSTDPercentage, 1);
    section(u"GF2")(u"AddFieldObject", share, 0, 0);
    const Late whole = share(u"SecondarySummarizedField");
    EXPECT_TRUE(whole(u"FooterArea").is(area(u"GF1")));
    report(u"DeleteGroup", 1);
    (void)whole.tryCall(u"FooterArea");
    (void)share.tryCall(u"SecondarySummarizedField");
    EXPECT_EQ(countPages(), 1);
    reopen();
}

TEST_F(FieldChanges, aTotalInAFormulaIsOfTheOutermostGroupByItsField)
{
    show(addFormula(u"total", u"Sum({orders.amount}, {orders.customer})"));
    // The edits build on each other. From the outside in, the groups are then: customer, customer;
    // id, customer; customer, customer; customer, id; id, customer. The total must move to the
    // first customer group each time, without leaving a second summary behind.
    const std::pair<std::function<void()>, const char16_t*> edits[] = {
        {[&] { report(u"AddGroup", 0, column(2), +vxGCAnyValue, +vxAscendingOrder); }, u"GF1"},
        {[&] { area(u"GF1").put(u"GroupConditionField", column(1)); }, u"GF2"},
        {[&] { area(u"GF1").put(u"GroupConditionField", column(2)); }, u"GF1"},
        {[&] { area(u"GF2").put(u"GroupConditionField", column(1)); }, u"GF1"},
        {[&] { report(u"SwapGroups", 1, 2); }, u"GF2"},
    };
    for (int number = 1; const auto& [edit, name] : edits) {
        SCOPED_TRACE(number++);
        edit();
        const Late totals = report(u"SummaryFields");
        EXPECT_EQ(totals(u"Count").number(), 1);
        EXPECT_TRUE(totals[1](u"FooterArea").is(area(name)));
    }
}

TEST_F(FieldChanges, aPercentageKeepsItsGroup)
{
    // Customer 1 now has 10 + 40 + 50 = 100 and customer 2 has 100, so the shares within a
    // customer equal the amounts.
    data.run("update orders set amount = 100 where id = 3; update orders set amount = 40 where id = 2;"
             "update orders set amount = 50 where id = 4");
    const Late isThere = addFormula(u"there", u"{orders.id} > 0");
    report(u"AddGroup", 1, column(1), +vxGCAnyValue, +vxAscendingOrder);
    const Late sum = addSummary(2, u"{orders.amount}", vxSTSum);
    const Late share = report(u"SummaryFields")(u"Add", 2, sum, +vxSTDPercentage, 1);
    section(u"GF2")(u"AddFieldObject", share, 0, 0);
    const Late formula = addFormula(u"share", u"PercentOfSum({orders.amount}, {orders.id}, {orders.customer})");
    section(u"GF2")(u"AddFieldObject", formula, 2000, 0);

    const std::string ofCustomer = "10 40 50 100 ";
    // The innermost footer is GF3 while the third group is there and GF2 otherwise, so its name is
    // worked out at each call.
    auto shown = [&](int position) {
        const Late footer = section(text("GF" + std::to_string(report(u"NumberOfGroup").number())));
        return listValues(footer, footer(u"ReportObjects")[position](u"Field"));
    };
    // {@there} is true for all four orders, so its group adds a level without dividing anything,
    // and the shares must stay those of the customer wherever it goes.
    const std::function<void()> edits[] = {
        [] {},
        [&] { report(u"AddGroup", 0, isThere, +vxGCAnyValue, +vxAscendingOrder); },
        [&] { report(u"SwapGroups", 1, 2); },
        [&] { report(u"SwapGroups", 1, 2); },
        [&] { report(u"DeleteGroup", 1); },
        [&] { reopen(); },
    };
    for (const auto& edit : edits) {
        edit();
        EXPECT_EQ(shown(1), ofCustomer) << &edit - edits;
        EXPECT_EQ(shown(2), ofCustomer) << &edit - edits;
    }

    // Without a group of its own around it, it is of the next one there, or of the report.
    section(u"GF2")(u"DeleteObject", 2);
    // The id group is outermost now, so the shares are of the report's 200: 10 gives 5 and 100
    // gives 50. Swapping back has to restore the customer as the whole, and deleting that group
    // brings the report's shares again.
    report(u"SwapGroups", 1, 2);
    EXPECT_EQ(listValues(section(u"GF1"), section(u"GF1")(u"ReportObjects")[1](u"Field")), "5 20 50 25 ");
    report(u"SwapGroups", 1, 2);
    EXPECT_EQ(shown(1), ofCustomer);
    report(u"DeleteGroup", 1);
    EXPECT_EQ(shown(1), "5 20 50 25 ");
}
