/*
 * Puts the field manager of a report through its work: finding and naming fields, storing them and
 * references to them, following changes of the database, and choosing the fields of a run. Much of
 * it turns on uses: an RDFieldUse marks a field as needed, which decides whether a column is
 * written to the file, and a used formula or expression in turn uses the fields it is built on.
 * The fixtures start from the same four columns, and tests that load a field set do so into a
 * second report with these columns.
 */
#include "messages/definition.h"
#include "reportdef/TestFieldSet.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/DSFieldManagerInterface.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFieldNames.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// Tests pick columns by their place: 0 is Orders.Amount, 1 Orders.City, 3 Customers.City. Both
// tables have a City, so a column's name alone doesn't identify it. A report that loads a field
// set written by another needs these columns as well.
static void fill(TestDatabase& database)
{
    database.add(u"Orders", u"Amount", RDValueType::number, 8);
    database.add(u"Orders", u"City", RDValueType::string, 60);
    database.add(u"Orders", u"Order Date", RDValueType::date, 4);
    database.add(u"Customers", u"City", RDValueType::string, 60);
}

class FieldManager : public testing::Test {
protected:
    FieldManager() { fill(report.database); }

    // Has to stay the first member, since the two references below are initialised from it.
    TestReport report;
    RDAreaPair& wholeReport = *report.definition.getReportAreaPair();
    RDFieldManager& fields = report.fields();
};

TEST_F(FieldManager, findsFieldsByTheirNamesInFormulas)
{
    RDFieldDefinition& formula = report.formula(u"Total", u"1");
    RDFieldDefinition* function = &fields.getOrCreateCustomFunctionField(u"Twice");
    RDFieldDefinition* total = &fields.getOrCreateRunningTotalField(u"Sum", {});
    RDFieldDefinition* expression = &fields.getOrCreateSQLExpressionField(u"Margin");
    // The first character tells the kind: @ formula, ! custom function, # running total, % SQL
    // expression, ? parameter; without one it is a column. Case counts for running totals alone
    // among the kinds tried here, so #sum finds nothing. A missing total or parameter gives null
    // and no error, unlike an unknown column.
    const std::pair<const char16_t*, const RDFieldDefinition*> cases[] = {
        {u"@TOTAL", &formula},
        {u"!twice", function},
        {u"#Sum", total},
        {u"#sum", nullptr},
        {u"%margin", expression},
        {u"?Total", nullptr},
        {u"orders.amount", &report.databaseField(u"Orders.Amount")},
    };
    for (const auto& [name, field] : cases)
        EXPECT_EQ(*fields.findFieldByName(name), field) << KTString(name).toUtf8();
    EXPECT_EQ(fields.findFieldByName(u"").code(), codes::databaseFieldUnknown);
    EXPECT_EQ(fields.findFieldByName(u"Amount").code(), codes::databaseFieldUnknown); // of which table?

    EXPECT_EQ(&fields.getOrCreateSQLExpressionField(u"MARGIN"), expression);
    // As names of running totals are told apart by case, this makes a second one, while MARGIN
    // above leads to the existing expression.
    EXPECT_NE(&fields.getOrCreateRunningTotalField(u"sum", {}), total);
    // The special fields are there without having been asked for, one of each kind.
    EXPECT_EQ(fields.getFields(RDFieldKind::specialVar).size(), FLSpecialField::kindCount);
    EXPECT_EQ(fields.getField<RDSpecialVarFieldDefinition>(17)->getSpecialVariableKind(),
        RDSpecialVarFieldDefinition::pageNumber);
}

// A formula that takes another name is found by that alone, and its old name is free.
TEST_F(FieldManager, namesFollowTheirFields)
{
    RDFormulaFieldDefinition& formula = report.formula(u"Old", u"1");
    EXPECT_EQ(fields.findFormulaFieldByName(u"old"), &formula);
    formula.setName(u"New");
    EXPECT_EQ(fields.findFormulaFieldByName(u"Old"), nullptr);
    // Names are compared without case, so creating NEW gives back the formula now called New.
    EXPECT_EQ(&fields.createFormulaField(u"NEW", {}), &formula);
    fields.removeField(formula);
    EXPECT_EQ(fields.findFormulaFieldByName(u"New"), nullptr);

    fields.setUniqueNamesMode(true);
    RDFormulaFieldDefinition& kept = report.formula(u"Kept", u"1");
    EXPECT_EQ(kept.getFormulaForm(), u"{@Kept}");
    // The leading @ is dropped from the heading.
    kept.setHeadingText(u"@Kept");
    EXPECT_EQ(kept.getHeadingText(), u"Kept");
    // With unique names on, the new name doesn't change what the formula is found by: Kept still
    // leads to it. Other does so once the mode is off.
    kept.setName(u"Other");
    EXPECT_EQ(fields.findFormulaFieldByName(u"Kept"), &kept);
    fields.setUniqueNamesMode(false);
    EXPECT_EQ(fields.findFormulaFieldByName(u"Other"), &kept);
}

// The name of a property is free for a formula of the report, whatever is formatted by one.
TEST_F(FieldManager, formattingFormulasTakeNoNames)
{
    RDFormulaFieldDefinition& condition =
        report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, u"1");
    EXPECT_FALSE(fields.isNameOfKind(condition.getName(), RDFieldKind::formula));
    // The condition already has this name, but isn't counted as a formula by name, so a second
    // field is created. From then on the name is taken.
    EXPECT_NE(&report.formula(condition.getName(), u"2"), &condition);
    EXPECT_TRUE(fields.isNameOfKind(condition.getName(), RDFieldKind::formula));
}

// The database may be destroyed by then, and nobody listens any more.
TEST_F(FieldManager, closesInSilence)
{
    // A second manager on the same report, so that it can be destroyed while the database and the
    // list of hints are still there to be looked at.
    auto closing = std::make_unique<RDFieldManager>(report);
    RDRunningTotalSettings settings;
    settings.summary.field = *closing->getOrCreateDatabaseFieldByName(u"Orders.Amount");
    // The use of the total makes the total use Amount. The manager therefore has uses to give up
    // when it closes, which is where questions and hints could arise.
    closing->getOrCreateRunningTotalField(u"Sum", settings).addUse();
    ASSERT_TRUE(settings.summary.field->isUsed());
    // Both records are emptied right before the manager goes, so whatever they hold afterwards
    // comes from its destruction.
    report.hints.clear();
    report.database.questions = 0;
    closing.reset();
    EXPECT_EQ(report.database.questions, 0);
    EXPECT_TRUE(report.hints.empty());
}

// --- The field set

class FieldSet : public FieldManager {
protected:
    // ASSERT_EQ needs a function that returns nothing. When it fails it leaves this helper, before
    // endChange, but not the test that called it.
    static void load(KTRecordArchive& archive, TestReport& report)
    {
        ASSERT_EQ(loadFieldSet(report, archive), success);
        endChange(report);
    }
};

TEST_F(FieldSet, comesBackFromTheFile)
{
    report.databaseField(u"Customers.City"); // not needed, so it isn't written
    // The uses below make their fields needed. Amount gets none of its own: it is needed through
    // Double and the running total, which are both used.
    RDFieldUse<> city(&report.databaseField(u"Orders.City"));
    RDFieldDefinition& amount = report.databaseField(u"Orders.Amount");
    RDFieldUse<> formula(&report.formula(u"Double", u"{Orders.Amount} * 2"));
    report.formula(u"Unused", u"{@Double}");
    RDSummarySettings settings {.group = &wholeReport, .field = formula.getField()};
    RDFieldUse<> summary(&fields.getOrCreateSummaryField(settings));
    RDRunningTotalSettings running;
    running.summary.field = &amount;
    RDFieldUse<> total(&fields.getOrCreateRunningTotalField(u"Running", running));
    RDSQLExpressionFieldDefinition& expression = fields.getOrCreateSQLExpressionField(u"Margin");
    expression.setText(u"Amount * 2");
    RDFieldUse<> expressionUse(&expression);
    ASSERT_TRUE(fields.addOrUpdatePromptingVarField(u"Count", {.promptText = u"How many?"}).succeeded());
    RDCustomFunctionFieldDefinition& function = fields.getOrCreateCustomFunctionField(u"Twice");
    function.setFormulaText(u"Function (numberVar x) x * 2", FLSyntax::vortane);
    function.setInfo({.name = u"Twice", .category = u"doubles", .arguments = {{u"what", {u"1", u"2"}}}});
    RDFieldUse<> page(&fields.getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::horizontalPageNumber));
    fields.findSpecialVarField(RDSpecialVarFieldDefinition::printDate)->setHeadingText(u"Printed on");

    TestArchive archive(report);
    // The reader has to keep this order: prompts, field set, then the two references. The
    // references come last, as the fields they lead to must have been loaded by then.
    ASSERT_TRUE(report.prompts.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(fields.storeFieldSet(archive.toWrite()).succeeded());
    ASSERT_TRUE(storeFieldRef(archive.toWrite(), page.getField()).succeeded());
    ASSERT_TRUE(storeFieldRef(archive.toWrite(), &amount).succeeded());

    TestReport other;
    fill(other.database);
    TestArchive copy(other, archive.getContent());
    other.document.setStorage(report.document.getStorage());
    ASSERT_TRUE(other.prompts.load(copy.archive).succeeded());
    load(copy.archive, other);
    // Orders.City and Orders.Amount; the column without a use was left out.
    EXPECT_EQ(other.fields().getFields(RDFieldKind::database).size(), 2U);
    // The original still has the column that wasn't written, so it is removed before the two
    // managers are compared.
    fields.removeField(report.databaseField(u"Customers.City"));
    EXPECT_EQ(other.fields().dump().toUtf8(), fields.dump().toUtf8());

    // Old readers know no horizontal page numbers and find the page number. The name tells which field it was.
    RDFieldUse<> reference;
    ASSERT_TRUE(loadFieldRef(copy.archive, reference, &isA<RDFieldDefinition>).succeeded());
    EXPECT_EQ(
        reference.getField(), other.fields().findSpecialVarField(RDSpecialVarFieldDefinition::horizontalPageNumber));
    ASSERT_TRUE(loadFieldRef(copy.archive, reference, &isA<RDFieldDefinition>).succeeded());
    EXPECT_EQ(reference.getField(), &other.databaseField(u"Orders.Amount"));
}

TEST_F(FieldSet, showsOldReadersATextOnlyInPlaceOfATextField)
{
    // Reads a stored reference as an old reader would, by kind and place, leaving the name aside.
    // What it finds must be a special field up to pageNofM, and a text exactly if the real field
    // is one.
    for (const FLSpecialField& special : FLSpecialField::getAll()) {
        TestArchive archive(report);
        ASSERT_TRUE(storeFieldRef(archive.toWrite(), &fields.getOrCreateSpecialVarField(special.kind)).succeeded());
        KTString name;
        RDFieldKind kind {};
        std::uint16_t index = 0;
        KTRecordArchive& read = archive.toRead();
        // The parts of a reference in their stored order. The name has to be read to get to the
        // other two, though it isn't used.
        ASSERT_TRUE(read.load(name).succeeded() && read.loadEnum(kind).succeeded() && read.load(index).succeeded());
        const RDFieldDefinition* seen = fields.getFieldByKindAndIndex(kind, index);
        ASSERT_TRUE(seen) << special.kind;
        EXPECT_LE(seen->getSpecialVariableKind(), FLSpecialField::pageNofM) << special.kind;
        EXPECT_EQ(seen->getValueType() == RDValueType::string, special.type == RDValueType::string) << special.kind;
    }
}

TEST_F(FieldSet, standsDamage)
{
    RDFieldUse<> formula(&report.formula(u"Double", u"{Orders.Amount} * 2"));
    RDFieldUse<> summary(&fields.getOrCreateSummaryField({.group = &wholeReport, .field = formula.getField()}));
    RDFieldUse<> total(&fields.getOrCreateRunningTotalField(u"Running", {}));
    RDSQLExpressionFieldDefinition& expression = fields.getOrCreateSQLExpressionField(u"Margin");
    expression.setText(u"Amount * 2");
    RDFieldUse<> expressionUse(&expression);
    TestArchive archive(report);
    ASSERT_TRUE(fields.storeFieldSet(archive.toWrite()).succeeded());

    TestReport other;
    fill(other.database);
    // Opened once for the many loads that follow. The load below therefore calls loadFieldSet
    // directly and not the fixture's helper, which ends the change.
    other.definition.beginChangingReportStructure();
    // References are resolved in the report's own manager, so that one is emptied and loaded each time.
    auto load = [&](KTRecordArchive& from) {
        // Counts down to 0 inclusive: the test comes before the decrement, so the unsigned counter
        // isn't used after wrapping round.
        for (std::size_t kind = fieldKindCount; kind-- > 0;) {
            // Removing place 0 moves the next field there, so the loop ends when the kind is
            // empty.
            while (RDFieldDefinition* field = other.fields().getField(static_cast<RDFieldKind>(kind), 0))
                other.fields().removeField(*field);
        }
        return loadFieldSet(other, from);
    };
    std::vector<std::byte> content = archive.getContent();
    TestArchive intact(other, content);
    // The undamaged content has to load first; otherwise the refusals counted below would prove
    // nothing.
    ASSERT_EQ(load(intact.archive), success);
    EXPECT_EQ(other.fields().findFormulaFieldByName(u"Double")->getText(), u"{Orders.Amount} * 2");
    std::size_t refused = 0;
    loadDamaged(other, content, [&](KTRecordArchive& damaged) { refused += load(damaged).failed(); });
    // Content of n bytes can be cut to n shorter lengths, 0 to n - 1, and each of these has to
    // fail. Content with changed bytes may load or not.
    EXPECT_GE(refused, content.size()); // at least every shortened one
}

// The spilled values of a run are read back at once, while columns without any use lie between those that have one.
TEST_F(FieldManager, referencesInStreamsNameTheSameField)
{
    // Has no use, so a place that counts the needed columns and one that counts all of them can
    // differ. The stream has to use the same count for writing and reading.
    report.databaseField(u"Orders.City");
    RDFieldUse<> amount(&report.databaseField(u"Orders.Amount"));
    RDFormulaFieldDefinition& own = report.definition.getExtraSelectionFormula();
    KTMemFile stream;
    // A column, no field, and a formula that belongs to the report itself and not to the manager's
    // list.
    RDFieldDefinition* const written[] = {amount.getField(), nullptr, &own};
    for (RDFieldDefinition* field : written)
        ASSERT_TRUE(fields.storeFieldRefToStream(stream, field).succeeded());
    ASSERT_TRUE(stream.seek(0).succeeded());
    for (RDFieldDefinition* field : written)
        EXPECT_EQ(*fields.loadFieldRefFromStream(stream), field);
    // The three references have been read, so the stream is at its end, and this is reported as an
    // invalid reference.
    EXPECT_EQ(fields.loadFieldRefFromStream(stream).code(), codes::fieldReferenceInvalid);
    // Knows the manager but wasn't created by it, so it has no place that could be written.
    RDFormulaFieldDefinition stranger(&fields, {}, {});
    EXPECT_EQ(fields.storeFieldRefToStream(stream, &stranger), codes::fieldReferenceInvalid);
}

// The upper half of the places belongs to the report's own formulas.
TEST_F(FieldManager, formulasHaveHalfOfAllPlaces)
{
    // Makes 0x8001 formulas, at places 0 to 0x8000. They have no names, so none is taken for one
    // that exists already.
    for (int i = 0; i <= 0x8000; ++i)
        fields.createFormulaField({}, {.kind = FLFormulaKind::whileReading});
    // 0x7FFF, or 32767, is the last place a formula of the manager can be referred to by. The one
    // at 0x8000 exists, but asking for its place and storing a reference to it both fail.
    EXPECT_EQ(*fields.getFieldIndex(*fields.getField(RDFieldKind::formula, 0x7FFF)), 0x7FFF);
    RDFieldDefinition& tooFar = *fields.getField(RDFieldKind::formula, 0x8000);
    EXPECT_EQ(fields.getFieldIndex(tooFar).code(), codes::fieldReferenceInvalid);
    TestArchive archive(report);
    EXPECT_EQ(storeFieldRef(archive.toWrite(), &tooFar), codes::fieldReferenceInvalid);
}

// --- Names in formulas

TEST(FieldNames, areReplacedInReferences)
{
    using enum RDRenaming::What;
    // A name is replaced inside braces, if the kind fits and the whole name matches without regard
    // to case: {@AB} isn't A, and a bare A stays. Quoted text is left alone, with a doubled quote
    // staying inside it, while references in comments are replaced. An apostrophe or brace in a
    // comment opens nothing, and an unclosed quote ends with its line. Renaming a table changes
    // the part before the dot, so {Orders.Orders} becomes {O.Orders}.
    struct Case {
        const char16_t* text;
        // Kind, old name, new name. An empty old name or an unchanged name renames nothing.
        RDRenaming renaming;
        const char16_t* result; // null: nothing changes
        // The syntax decides what an apostrophe means: it opens a quoted text in vortane, but a
        // comment in Basic.
        FLSyntax syntax = FLSyntax::vortane;
    } const cases[] = {
        {u"{@A} + {@a} + {?A} + A", {formula, u"A", u"B"}, u"{@B} + {@B} + {?A} + A"},
        {u"\"{\" & {?Län der}", {parameter, u"län der", u"X"}, u"\"{\" & {?X}"},
        {u"{#A} {%A}", {runningTotal, u"A", u"B"}, u"{#B} {%A}"},
        {u"{#A} {%A}", {sqlExpression, u"A", u"B"}, u"{#A} {%B}"},
        {u"{Orders.Orders} + {orders.x}", {table, u"Orders", u"O"}, u"{O.Orders} + {O.x}"},
        {u"{ Orders.Amount } {XOrders.Amount}", {columnInFormulas, u"orders.amount", u"A.B"},
            u"{ A.B } {XOrders.Amount}"},
        {u"{Orders.Amount} {@Orders.Amount}", {column, u"Amount", u"Sum"}, u"{Orders.Sum} {@Orders.Amount}"},
        {u"'{@A}' & {@A} & \"'{@A}\" // isn't {@A}\n& 'it''s {@A}' & {@A}", {formula, u"A", u"B"},
            u"'{@A}' & {@B} & \"'{@A}\" // isn't {@B}\n& 'it''s {@A}' & {@B}"},
        {u"'{@A}\n{@A} // {\n'{@A}'", {formula, u"A", u"B"}, u"'{@A}\n{@B} // {\n'{@A}'"},
        {u"\"{@A}\" & {@A} ' isn't {@A}", {formula, u"A", u"B"}, u"\"{@A}\" & {@B} ' isn't {@B}", FLSyntax::basic},
        {u"{@A}", {formula, u"", u"B"}, nullptr},
        {u"{@A}", {formula, u"A", u"A"}, nullptr},
        {u"{@AB} {@}", {formula, u"A", u"B"}, nullptr},
        {u"}{", {formula, u"A", u"B"}, nullptr},
        {u"{}", {columnInFormulas, u"A", u"B"}, nullptr},
    };
    for (const Case& one : cases) {
        std::optional<KTString> result = renameInText(one.text, one.renaming, one.syntax);
        // An empty result and an expected null both turn into "-", so the two can be compared like
        // texts.
        EXPECT_EQ(result.value_or(u"-"), one.result ? one.result : u"-") << KTString(one.text).toUtf8();
    }
}

// --- The database changes

TEST_F(FieldManager, fieldsFollowTheirColumns)
{
    RDFormulaFieldDefinition& formula = report.formula(u"F", u"{Orders.City}");
    RDFieldUse<> use(&formula);
    RDDatabaseFieldDefinition& field = report.databaseField(u"Orders.City");
    // Held by the test, so both columns can still be passed on after the fields have moved or
    // gone.
    auto from = report.database.columns[1];
    auto to = report.database.columns[0];
    // City becomes Amount. The formula is rewritten and compiled against the new column, and thus
    // changes from text to number.
    ASSERT_TRUE(fields.remapDatabaseField(*from, to, true).succeeded());
    EXPECT_EQ(formula.getText(), u"{Orders.Amount}");
    EXPECT_TRUE(formula.hasCode());
    EXPECT_EQ(formula.getValueType(), RDValueType::number);
    // The field object is the same one as before, so whoever points to it now has Amount, and no
    // second field appears.
    EXPECT_EQ(&report.databaseField(u"Orders.Amount"), &field);
    EXPECT_EQ(fields.getFields(RDFieldKind::database).size(), 1U);

    // No field stands for this column since the remapping, so there is nothing to delete.
    EXPECT_FALSE(fields.deleteDatabaseField(*from));
    EXPECT_TRUE(fields.deleteDatabaseField(*to));
    // The formula loses its code with the column it refers to.
    EXPECT_FALSE(formula.hasCode());
    EXPECT_TRUE(fields.getFields(RDFieldKind::database).empty());
}

TEST_F(FieldManager, fieldsFollowTheirTables)
{
    RDFormulaFieldDefinition& formula = report.formula(u"F", u"{Orders.City} & {Customers.City}");
    RDFieldUse<> use(&formula);
    RDFieldDefinition& city = report.databaseField(u"Orders.City");
    RDParameterSettings settings {.linkedFieldName = u"Orders.City"};
    RDPromptingVarFieldDefinition& town = **fields.addOrUpdatePromptingVarField(u"Town", settings);
    // The database takes the new name first. The formulas are renamed after that, so that the
    // check finds the columns under the names the formulas then have.
    for (const auto& column : report.database.columns)
        column->table = column->table == u"Orders" ? u"Sales" : column->table;
    ASSERT_TRUE(fields.renameInFormulas({RDRenaming::What::table, u"Orders", u"Sales"}).succeeded());
    fields.checkUsedFormulas();
    EXPECT_EQ(formula.getText(), u"{Sales.City} & {Customers.City}");
    // The parameter refers to its column by name, not by a use, so renameInFormulas has to change
    // this text as well.
    EXPECT_EQ(town.getLinkedFieldName(), u"Sales.City");
    EXPECT_TRUE(formula.hasCode());
    // The field goes by its column's current table, so it answers to the new name without being
    // replaced, and the old name finds nothing.
    EXPECT_EQ(&report.databaseField(u"Sales.City"), &city);
    EXPECT_EQ(fields.findDatabaseFieldByName(u"Orders.City"), nullptr);
}

TEST_F(FieldManager, expressionsUseTheirColumns)
{
    RDSQLExpressionFieldDefinition& expression = fields.getOrCreateSQLExpressionField(u"Margin");
    expression.setText(u"Amount * 2");
    const auto& column = report.database.columns.front();
    // The database reports the same column twice, but the expression refers to it once. This must
    // be set before the use below, which is what makes the expression take up its columns.
    report.database.expression.columns = {column, column};
    RDFieldUse<> use(&expression);
    ASSERT_EQ(expression.getReferencedFields().size(), 1U);
    EXPECT_TRUE(report.databaseField(u"Orders.Amount").isUsed());
    // An expression that nobody uses gives up its columns too.
    use.set(nullptr);
    EXPECT_FALSE(report.databaseField(u"Orders.Amount").isUsed());
}

// --- Parameters

TEST_F(FieldManager, parametersAreThereOnce)
{
    RDParameterSettings settings {.promptText = u"How many?", .valueType = RDValueType::number};
    RDPromptingVarFieldDefinition* parameter = *fields.addOrUpdatePromptingVarField(u"Count", settings);
    settings.promptText = u"How much?";
    settings.allowsRangeValues = true;
    // A name that exists, whatever its case, updates the parameter in place: the object stays the
    // same and takes the new prompt and settings.
    EXPECT_EQ(*fields.addOrUpdatePromptingVarField(u"count", settings), parameter);
    EXPECT_EQ(parameter->getPromptText(), u"How much?");
    EXPECT_TRUE(parameter->allowsRangeValues());
    EXPECT_EQ(*fields.findFieldByName(u"?Count"), parameter);
    // The key of a parameter leads back to its field, while an unknown key is an error and adds
    // nothing.
    EXPECT_EQ(*fields.addPromptingVarFieldForKey(parameter->getPromptManagerKey()), parameter);
    EXPECT_TRUE(fields.addPromptingVarFieldForKey(u"nothing").failed());
    EXPECT_EQ(fields.getFields(RDFieldKind::promptingVar).size(), 1U);
}

TEST_F(FieldManager, parametersFollowTheDatabase)
{
    // Makes the table Orders one that is read, and so its parameters needed.
    RDFieldUse<> use(&report.databaseField(u"Orders.City"));
    // Lists names and value types in the manager's order, so one comparison covers number, order
    // and type of the parameters.
    auto describe = [&] {
        KTString result;
        for (auto* parameter : fields.getFields<RDPromptingVarFieldDefinition>())
            result += parameter->getName() + u" " + getValueTypeName(parameter->getValueType()) + u", ";
        return result;
    };
    report.database.parameters = {{.name = u"@From", .valueType = RDValueType::date},
        {.name = u"@Town", .promptText = u"Where?", .valueType = RDValueType::sameAsInput}};
    report.hints.clear();
    ASSERT_TRUE(fields.updateDatabaseFields(true).succeeded());
    // A type of sameAsInput becomes a string.
    EXPECT_EQ(describe(), u"@From dateField, @Town stringField, ");
    // Two uses, one for each parameter, and then a single message that parameters were added.
    EXPECT_EQ(report.hints, (std::vector {RDChange::fieldUsed, RDChange::fieldUsed, RDChange::parametersAdded}));
    // Asking again changes nothing: the parameters are found and not added twice.
    ASSERT_TRUE(fields.updateDatabaseFields(true).succeeded());
    EXPECT_EQ(describe(), u"@From dateField, @Town stringField, ");
    EXPECT_EQ(fields.getParametersInUse(false).size(), 2U);

    // Whoever reads another table needs its parameters, until the column is removed.
    RDPromptingVarFieldDefinition& from = *fields.getField<RDPromptingVarFieldDefinition>(0);
    // The formula brings in Customers as a second table. That table uses the parameter as well, so
    // the count is 2 until its column is deleted.
    RDFieldUse<> formula(&report.formula(u"F", u"{Customers.City}"));
    EXPECT_EQ(from.getUseCount(), 2U);
    EXPECT_TRUE(fields.deleteDatabaseField(*report.database.columns[3]));
    EXPECT_EQ(from.getUseCount(), 1U);

    // Uses by the report are its own: they neither replace those of the database nor end with them.
    RDFieldUse<> shown(&from);
    // The count of 2 is one use by the database for Orders and one by `shown`. Each ends by
    // itself: first City goes, then `shown`.
    ASSERT_TRUE(fields.updateDatabaseFields(true).succeeded());
    EXPECT_EQ(from.getUseCount(), 2U);
    use.set(nullptr);
    EXPECT_EQ(from.getUseCount(), 1U);
    shown.set(nullptr);
    EXPECT_FALSE(from.isUsed());
    use.set(&report.databaseField(u"Orders.City"));

    // One parameter is left, in another spelling and with another type. @Town keeps its name and
    // becomes a number, and @From is removed.
    report.database.parameters = {{.name = u"@town", .valueType = RDValueType::number}};
    report.hints.clear();
    ASSERT_TRUE(fields.updateDatabaseFields(true).succeeded());
    EXPECT_EQ(describe(), u"@Town numberField, ");
    EXPECT_TRUE(std::ranges::count(report.hints, RDChange::parameterRemoved));

    // Connections ask for values, too.
    (*fields.addOrUpdatePromptingVarField(u"Ledger", {}))->parameterType = static_cast<VXParameterFieldType>(3);
    report.database.connectionParameters = {{.name = u"Ledger", .valueType = RDValueType::date}};
    ASSERT_TRUE(fields.updateDatabaseFields(true).succeeded());
    EXPECT_EQ(describe(), u"@Town numberField, Ledger dateField, ");
    report.database.connectionParameters.clear();
    ASSERT_TRUE(fields.updateDatabaseFields(true).succeeded());
    EXPECT_EQ(describe(), u"@Town numberField, ");
}

// --- The fields of a run

TEST_F(FieldManager, aRunSeesWhatItUses)
{
    // Inner doesn't exist yet when Outer gets its text; the use below comes after both are there.
    RDFormulaFieldDefinition& outer = report.formula(u"Outer", u"{@Inner} + {Orders.Amount}");
    RDFormulaFieldDefinition& inner = report.formula(u"Inner", u"1");
    RDFieldUse<> use(&outer);
    // In the report but not in the run: nothing that the run adds is built on it, so the run ends
    // up with one column, Amount.
    report.databaseField(u"Orders.City");
    DSFieldManagerInterface run(fields);
    run.addUsedField(&outer, DSFieldManagerInterface::With::whatItIsBuiltOn);
    // Adding a field again doesn't count: the single removal at the end takes it out.
    run.addUsedField(&outer, DSFieldManagerInterface::With::whatItIsBuiltOn);
    run.addGroupingFields();
    // Brings the fields into the manager's order, where Outer was created before Inner.
    run.orderLikeManager();
    EXPECT_TRUE(
        std::ranges::equal(run.getFields(RDFieldKind::formula), std::vector<RDFieldDefinition*> {&outer, &inner}));
    EXPECT_EQ(run.getFields(RDFieldKind::database).size(), 1U);
    // The run has the special fields without their being added.
    EXPECT_EQ(run.getFields(RDFieldKind::specialVar).size(), FLSpecialField::kindCount);

    RDSummaryFieldDefinition& removed = fields.getOrCreateSummaryField({.group = &wholeReport, .field = &inner});
    run.addHeldSummaryField(removed);
    RDSummaryFieldDefinition& held = fields.getOrCreateSummaryField({.group = &wholeReport, .field = &outer});
    run.addHeldSummaryField(held);
    // The run has to let go of a held field that the manager removes. The other one then moves to
    // place 0, and `removed` must not be touched any more.
    fields.removeField(removed);
    EXPECT_EQ(run.getSummaryField(0, false), &held);
    EXPECT_EQ(run.getSummaryField(0, true), nullptr);
    // The held summary has no other use, so its release also takes it out of the manager.
    run.releaseHeldSummaryFields();
    EXPECT_TRUE(fields.getFields(RDFieldKind::summary).empty());

    // Takes out Inner together with Outer, as the formulas were added together.
    run.removeUsedField(&outer, DSFieldManagerInterface::With::whatItIsBuiltOn);
    EXPECT_TRUE(run.getFields(RDFieldKind::formula).empty());
    EXPECT_FALSE(run.isTaken(outer));
}
