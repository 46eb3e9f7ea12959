/*
 * Exercises report objects that show a field: saving and loading them, the formats that follow the
 * value type, highlighting, condition formulas and what happens when the field changes or goes.
 * The fixture sets up a report whose table Orders has one number and one string column, and the
 * tests place objects in its details section. Many then save an object, load it into the same
 * report and compare the dumps, so a setting that gets lost on the way shows up as a difference.
 * Others change the field and check that the object has followed at once. Changes made after
 * beginFormatEvent hold for a run alone, until endFormatting, and must not reach the saved design.
 */
#include "MemoryLimit.h"
#include "reportdef/TestFieldSet.h"
#include "reportdef/TestSection.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"

// The test framework makes a new fixture for each test, so columns, names and formulas of one test
// are not seen by another.
class FieldObject : public testing::Test {
protected:
    FieldObject()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.database.add(u"Orders", u"City 2", RDValueType::string, 60);
        font = report.fonts.findFont(KTFontDesc());
    }

    // The colour 0x123456 is the one that an object falls back to when a run ends, which
    // savesTheDesignInTheMiddleOfARun relies on.
    RDFieldObject& show(RDFieldDefinition& field) { return make<RDFieldObject>(section, field, font, 0x123456U); }
    // Makes an item that tests the object's own field and sets a font colour and a border. Tests
    // that need another field change tested and field afterwards. Values compare in the unit of
    // the argument: a record value of 900 is above 500.
    static std::unique_ptr<HighlightingItem> above(double hundredths)
    {
        // Called once for each of the two operands, so each gets a value of its own with the same
        // number.
        auto value = [&] { return *HighlightingValue::create(RDValueType::number, &hundredths); };
        auto item = std::make_unique<HighlightingItem>(
            HighlightingItem::Tested::ownField, HighlightingOperator::greater, value(), value());
        item->fontColour = 0xFF;
        item->borderStyle = 2;
        return item;
    }

    // The order of the members matters: section is initialised from report, which therefore has to
    // be declared first. On destruction the report goes last.
    TestReport report;
    RDSection& section = tall(report.details());
    LogicalFont* font;
};

// Gives the object something in each place that has records of its own: a format, a condition
// formula on that format, and two highlighting items.
TEST_F(FieldObject, comesBackFromItsRecords)
{
    RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
    // This is a copy. The object sees none of the changes below until setFieldFormat hands them
    // over.
    RDFieldFormat format = *object.getFieldFormat();
    format.common.change().useSystemDefaults = false;
    format.number.change().setDecimalPlaces(4);
    format.number.setConditionFormula(&report.condition(RDFormattingKind::decimalPlaces, RDResultKind::number, u"3"),
        RDFormattingKind::decimalPlaces);
    EXPECT_TRUE(object.setFieldFormat(format).succeeded());
    std::unique_ptr<HighlightingItem> items[] = {above(500), above(900)};
    object.setHighlightingItems(items);

    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->dump().toUtf8(), object.dump().toUtf8());
    // Compared by address: loading into the same report has to find the existing definition rather
    // than make a second one.
    EXPECT_EQ(loaded->getFieldDefinition(), object.getFieldDefinition());

    TestArchive archive(report);
    ASSERT_TRUE(object.store(archive.toWrite()).succeeded());
    // Damaged content may load or fail, and either is accepted. What does load has to be complete
    // enough to answer a simple question, hence the call whose result is dropped.
    loadDamaged(report, archive.getContent(), [&](KTRecordArchive& damaged) {
        auto any = loadReportObject(damaged, section);
        if (any.succeeded())
            (void)(*any)->getToolTipText();
    });
}

TEST_F(FieldObject, hasRoomForAnyShortCode)
{
    // Eight bytes are four UTF-16 units, so the terminator leaves room for three characters. A
    // width estimated from the average character would be too small for wide capitals.
    report.database.add(u"Orders", u"Currency", RDValueType::string, 8); // three characters and the end
    EXPECT_GE(show(report.databaseField(u"Orders.Currency")).getFittingSize()->width, font->getWidth(u"GBP"));
}

// They are read before the field is known that they ask for.
TEST_F(FieldObject, hyperlinksMayAskForTheValue)
{
    // The formula asks for CurrentFieldValue, which has a meaning only in an object that shows a
    // field. It must therefore be compiled against this object and not on its own.
    RDFieldObject& object = show(report.databaseField(u"Orders.City 2"));
    object.setHyperlinkType(vxHyperlinkReportObject);
    object.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"\"Details of \" + CurrentFieldValue");
    ASSERT_TRUE(object.getHyperlinkInfo()->getFormula(RDHyperlinkInfo::bookmark));

    // Loading inside a structure change imitates the opening of a whole report, where formulas
    // can't be compiled yet. After endChange the used formulas are checked first, and then the
    // object checks its hyperlinks again, now that its field is known.
    report.definition.beginChangingReportStructure();
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    endChange(report);
    ASSERT_TRUE(loaded);
    report.fields().checkUsedFormulas();
    loaded->recheckHyperlinkFormulas();
    const RDFormulaFieldDefinition* formula = loaded->getHyperlinkInfo()->getFormula(RDHyperlinkInfo::bookmark);
    ASSERT_TRUE(formula);
    // Having a formula isn't enough, since its text alone would survive loading. Code proves that
    // it was compiled with the field in place.
    EXPECT_TRUE(formula->hasCode());
}

// The name is the column's without its space, followed by the first free number: "City 2" gives
// "City2" and then 1, so "City21". The first object is still in the section when the second is
// made, which gets "City22". The tool tip adds the value type.
TEST_F(FieldObject, isNamedAfterItsField)
{
    EXPECT_EQ(show(report.databaseField(u"Orders.City 2")).getName(), u"City21");
    EXPECT_EQ(show(report.databaseField(u"Orders.City 2")).getName(), u"City22");
    EXPECT_EQ(show(report.databaseField(u"Orders.Amount")).getToolTipText(), u"Amount (Number)");
}

// A newer program may have written it. Nothing gets lost until the user gives it another field.
TEST_F(FieldObject, keepsWhatItSaysOfAnUnknownField)
{
    // Saves an ordinary object and then patches the bytes, so that the field reference is the one
    // thing in the records that can't be understood.
    RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
    TestArchive archive(report);
    ASSERT_TRUE(object.store(archive.toWrite()).succeeded());
    std::vector<std::byte> content = archive.getContent();

    // The end of the first record: flag, place and kind of the field.
    std::uint32_t length = 0;
    // The length of the first record is four bytes at offset 6, so its body begins at 10. Copying
    // avoids reading an integer from an unaligned address.
    std::memcpy(&length, &content[6], sizeof length);
    std::size_t end = 10 + length;
    // The first eight bytes replace the old end of the record, and the last three come on top as
    // data that this program doesn't know. With a length of 50 the record ends at 60: bytes 52 to
    // 59 are overwritten, three are inserted at 60, and the length becomes 53.
    const std::uint8_t unknown[] = {1, 0, 200, 0, 10, 0, 0, 0, 42, 43, 44};
    std::memcpy(&content[end - 8], unknown, 8);
    // Room has to be made before the three bytes are copied, or they would overwrite the start of
    // what follows. The insertion may move the buffer, so the addresses below are taken anew.
    content.insert(content.begin() + static_cast<std::ptrdiff_t>(end), 3, std::byte());
    std::memcpy(&content[end], &unknown[8], 3);
    // The length must count the added bytes, else a reader would take them for the beginning of
    // the next record.
    length += 3;
    std::memcpy(&content[6], &length, sizeof length);

    TestArchive changed(report, content);
    auto loaded = loadReportObject(changed.archive, section);
    ASSERT_TRUE(loaded.succeeded());
    auto& unresolved = static_cast<RDFieldObject&>(**loaded);
    EXPECT_FALSE(unresolved.isResolved());
    // The type is still known although the field isn't, because it was saved apart from the
    // reference.
    EXPECT_EQ(unresolved.getToolTipText(), u"Unknown Field Object (Number)");
    TestArchive again(report);
    ASSERT_TRUE(unresolved.store(again.toWrite()).succeeded());
    // Byte for byte, including the three extra ones: an unresolved object has to write back what
    // it has read.
    EXPECT_EQ(again.getContent(), content);

    // From here on the object has a known field, and saving must write that one in place of the
    // bytes kept so far.
    EXPECT_TRUE(unresolved.setFieldDefinition(&report.databaseField(u"Orders.City 2")).succeeded());
    std::unique_ptr<RDReportObject> resolved = saveAndLoad(report, unresolved);
    ASSERT_TRUE(resolved);
    EXPECT_TRUE(static_cast<RDFieldObject&>(*resolved).isResolved());
    EXPECT_EQ(resolved->getFieldDefinition(), unresolved.getFieldDefinition());
}

// An object is removed along with its field, and so is the heading that names it. Headings refer
// to their object by name, so the link has to be followed while the object still has one.
TEST_F(FieldObject, goesWithItsFieldAndTakesTheHeading)
{
    RDFieldDefinition& field = report.databaseField(u"Orders.Amount");
    RDFieldObject& object = show(field);
    auto& heading = make<RDFieldHeadingObject>(section);
    heading.setHeadedFieldName(object.getName());
    make<RDFieldHeadingObject>(section); // of no field
    report.fields().removeField(field);
    // Three objects were made. The field object and its heading are gone, and the heading without
    // a field name stays.
    ASSERT_EQ(section.getObjects().size(), 1U);
    EXPECT_TRUE(isA<RDFieldHeadingObject>(*section.getObjects()[0]));

    // An object without a name has no heading.
    RDFieldDefinition& city = report.databaseField(u"Orders.City 2");
    // The remaining heading has an empty name for its field, and now the object's name is empty
    // too. Comparing the two as they are would make them a pair and remove the heading as well.
    // The count goes from one to two and back to one.
    show(city).internalSetName({});
    report.fields().removeField(city);
    EXPECT_EQ(section.getObjects().size(), 1U);
}

// Going from number to currency carries the user's settings over, as both are numeric. Going to
// string can't, so the object returns to the system's defaults.
TEST_F(FieldObject, formatFollowsTheType)
{
    struct {
        RDValueType type;
        bool keeps;
    } const cases[] = {{RDValueType::currency, true}, {RDValueType::string, false}};
    for (const auto& [type, keeps] : cases) {
        RDFormulaFieldDefinition& formula = report.formula(u"f", u"1.5");
        RDFieldObject& object = show(formula);
        ASSERT_EQ(formula.getValueType(), RDValueType::number);
        RDFieldFormat format = *object.getFieldFormat();
        format.common.change().useSystemDefaults = false;
        // Set for numbers but read back below from the currency format, which shows whether it was
        // carried over.
        format.number.change().suppressIfZero = true;
        EXPECT_TRUE(object.setFieldFormat(format).succeeded());
        // Making the object and formatting it leave hints as well. Clearing them makes sure that
        // the one expected below comes from the change of type.
        report.hints.clear();
        formula.setFormulaText(type == RDValueType::currency ? u"$1.5" : u"\"text\"", FLSyntax::vortane);
        // Setting the text doesn't replace this step: the type is taken from the compiled formula,
        // and its change is what notifies the object.
        EXPECT_TRUE(formula.check().succeeded());
        ASSERT_EQ(formula.getValueType(), type);
        EXPECT_EQ(object.getFieldFormat()->currency->suppressIfZero, keeps);
        EXPECT_EQ(object.getFieldFormat()->common->useSystemDefaults, !keeps);
        EXPECT_THAT(report.hints, testing::Contains(RDChange::objectChanged));
        // Takes the object with it, so the second pass starts again with a formula of type number.
        report.fields().removeField(formula);
    }
}

// The percent sign comes with the field. All else is the user's, in the file and in the open report.
TEST_F(FieldObject, percentageKeepsItsFormat)
{
    // The summary is a percentage of the whole report, so the field itself asks for a percent sign
    // that is no choice of the user's.
    RDAreaPair& whole = *report.definition.getReportAreaPair();
    RDSummarySettings settings {
        .group = &whole, .field = &report.databaseField(u"Orders.Amount"), .isPercentage = true};
    RDSummaryFieldDefinition& share = report.fields().getOrCreateSummaryField(settings);
    RDFieldObject& object = show(share);
    RDFieldFormat format = *object.getFieldFormat();
    format.number.change().setDecimalPlaces(5);
    format.number.setConditionFormula(&report.condition(RDFormattingKind::decimalPlaces, RDResultKind::number, u"3"),
        RDFormattingKind::decimalPlaces);
    // The field is numeric, so this has no visible effect. It is here to show that settings for
    // other types aren't dropped.
    format.string.change().leftIndent = 300;
    EXPECT_TRUE(object.setFieldFormat(format).succeeded());
    KTString design = object.dump();

    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    // Saving must leave the open object as it was, even if the percent sign is treated apart while
    // writing.
    EXPECT_EQ(object.dump().toUtf8(), design.toUtf8());
    EXPECT_EQ(loaded->dump().toUtf8(), design.toUtf8());
    EXPECT_EQ(loaded->getFieldFormat()->number->currencySymbol, u"%");

    share.setPercentage(false);
    // The setter is followed by an explicit notification, which is what makes the object look at
    // its field again.
    share.changed(KTChange::totalChanged);
    EXPECT_NE(object.getFieldFormat()->number->currencySymbol, u"%");
    // The sign has to go from both numeric formats. If it stayed in the currency format, it would
    // reappear with a change of type.
    EXPECT_NE(object.getFieldFormat()->currency->currencySymbol, u"%");
    EXPECT_EQ(object.getFieldFormat()->string->leftIndent, 300); // of the other types all stays
}

TEST_F(FieldObject, highlightingMayBeGivenItsOwnList)
{
    RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
    std::unique_ptr<HighlightingItem> items[] = {above(500), above(900)};
    object.setHighlightingItems(items);
    // The argument is the object's own list, so the old items may not be destroyed before the new
    // ones have been taken from it.
    object.setHighlightingItems(object.getHighlightingItems());
    ASSERT_EQ(object.getHighlightingItems().size(), 2U);
    KTString first = object.getHighlightingItems()[0]->getConditionText();
    // With two items the valid indexes are 0 and 1. An index equal to the size is refused, and the
    // order stays as it was.
    EXPECT_FALSE(object.swapHighlightingItems(0, 2));
    EXPECT_TRUE(object.swapHighlightingItems(0, 1));
    EXPECT_EQ(object.getHighlightingItems()[1]->getConditionText(), first);

    // Numbers can't be compared with a text.
    EXPECT_TRUE(object.setFieldDefinition(&report.databaseField(u"Orders.City 2")).succeeded());
    EXPECT_TRUE(object.getHighlightingItems().empty());
}

// Destructors are noexcept by default, so an allocation that fails while the object is destroyed
// would end the process. An item that tests another field is the hard case, as its use of that
// field has to be given up on the way.
TEST_F(FieldObject, withHighlightingIsDestroyedWithoutMemory)
{
    std::unique_ptr<HighlightingItem> items[] = {above(500)};
    items[0]->tested = HighlightingItem::Tested::otherField;
    items[0]->field.set(&report.databaseField(u"Orders.Amount"));
    // Not placed in a section, so that the pointer is the sole owner and reset() destroys the
    // object at the point where memory is gone.
    auto object = std::make_unique<RDFieldObject>();
    object->setHighlightingItems(items);
    expectLackOfMemory(1 << 20, [&] {
        takeAllMemory();
        object.reset();
        // Gives expectLackOfMemory the failure it waits for. It is reached only if the destruction
        // above got through without one.
        throw std::bad_alloc(); // The process is still there.
    });
}

// Formulas that nobody used before take their type while those of the highlighting are compiled, at once or when the
// report has been loaded. The object is notified and drops what doesn't fit.
TEST_F(FieldObject, highlightingMayTestAnUnusedFormula)
{
    for (bool isLoading : {false, true}) {
        if (isLoading)
            report.definition.beginChangingReportStructure();
        RDFormulaFieldDefinition& unused = report.formula(u"f", u"{Orders.Amount} * 2");
        // Not compiled yet, so the type is string although the text multiplies numbers.
        ASSERT_EQ(unused.getValueType(), RDValueType::string);
        RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
        std::unique_ptr<HighlightingItem> items[] = {above(500), above(900)};
        items[1]->tested = HighlightingItem::Tested::otherField;
        items[1]->field.set(&unused);
        // Both operands are texts, to match the type that the formula has at this moment. They
        // stop fitting as soon as it turns out to be a number.
        items[1]->value1 = items[1]->value2 = *HighlightingValue::create(RDValueType::string);
        object.setHighlightingItems(items);
        endChange(report);
        report.fields().checkUsedFormulas();
        EXPECT_EQ(unused.getValueType(), RDValueType::number);
        // The item on the object's own field stays. The one that compares the formula with a text
        // is dropped, as the formula is now a number.
        EXPECT_EQ(object.getHighlightingItems().size(), 1U);
        // The local item still refers to the formula and would keep it needed. Once it is gone,
        // isNeeded() tells whether the object has really let go.
        items[1].reset();
        EXPECT_FALSE(unused.isNeeded());
        report.fields().removeField(unused);
    }
}

TEST_F(FieldObject, formatFollowsAnotherField)
{
    RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
    report.database.add(u"Orders", u"Day", RDValueType::date, 4);
    EXPECT_TRUE(object.setFieldDefinition(&report.databaseField(u"Orders.Day")).succeeded());
    // A freshly loaded object serves as the measure: the open one must already have the date
    // format that it would get when the report is opened again.
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded->finishLoading().succeeded());
    EXPECT_EQ(object.getFieldFormat()->get().date, loaded->getFieldFormat()->get().date);
}

// Where it shows what the system's settings say, it does so at once and not only when the report is opened again.
TEST_F(FieldObject, systemFormatFollowsTheType)
{
    RDFormulaFieldDefinition& formula = report.formula(u"f", u"$1.5");
    RDFieldObject& object = show(formula);
    ASSERT_EQ(formula.getValueType(), RDValueType::currency);
    // The object was made for a currency and had no reason to look up the number format. The
    // change of type has to bring that in without saving.
    formula.setFormulaText(u"1.5", FLSyntax::vortane);
    EXPECT_TRUE(formula.check().succeeded());
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded->finishLoading().succeeded());
    EXPECT_EQ(object.getFieldFormat()->get().number, loaded->getFieldFormat()->get().number);
}

TEST_F(FieldObject, systemFormatMayComeFromAFieldOfAnotherType)
{
    report.database.add(u"Orders", u"Day", RDValueType::date, 4);
    RDFieldObject& amount = show(report.databaseField(u"Orders.Amount"));
    RDFieldObject& day = show(report.databaseField(u"Orders.Day"));
    // Copied by value, so the comparison below is with the state before the call.
    RDDateFieldFormatInstance asBefore = day.getFieldFormat()->get().date;
    // The format comes from a number field, and what it says about dates must not displace what
    // this object has.
    EXPECT_TRUE(day.setFieldFormat(*amount.getFieldFormat()).succeeded());
    EXPECT_EQ(day.getFieldFormat()->get().date, asBefore);

    // A symbol doesn't end what a number takes from the system.
    RDFieldFormat format = *amount.getFieldFormat();
    format.number.change().currencySymbolType = vxCSTFixedSymbol;
    format.number.change().currencySymbol = u"kg";
    EXPECT_TRUE(amount.setFieldFormat(format).succeeded());
    EXPECT_EQ(amount.getFieldFormat()->number->currencySymbol, u"kg");
}

TEST_F(FieldObject, conditionsMayAskForTheValue)
{
    RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
    // No check() follows: the formula has to be compiled for this object by the time it is
    // attached, as CurrentFieldValue can't be resolved elsewhere.
    object.setConditionFormula(RDFormattingKind::suppressObject,
        &report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"CurrentFieldValue > 5"));
    EXPECT_TRUE(object.getConditionFormula(RDFormattingKind::suppressObject)->hasCode());
}

// A host that hides a total for one record leaves it red.
TEST_F(FieldObject, conditionsForTheRunLeaveTheHighlighting)
{
    RDFieldDefinition& amount = report.databaseField(u"Orders.Amount");
    RDFieldObject& object = show(amount);
    std::unique_ptr<HighlightingItem> items[] = {above(500)};
    items[0]->tested = HighlightingItem::Tested::otherField;
    items[0]->field.set(&amount);
    object.setHighlightingItems(items);
    // From here the condition counts for this run only. Replacing the conditions for the run must
    // not discard those that come from the highlighting.
    section.beginFormatEvent();
    object.setConditionFormula(RDFormattingKind::suppressObject,
        &report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"true"));
    EXPECT_TRUE(object.getConditionFormula(RDFormattingKind::suppressObject));
    report.record.set(amount, 900.0);
    // The value 900 is above the limit of 500, so the item's colour replaces the 0x123456 of the
    // object.
    auto look = object.getFontColour()->evaluateConditionFormulas(report.evaluation(), report.fonts);
    ASSERT_TRUE(look.succeeded());
    EXPECT_EQ((*look)->colour, 0xFFU);
    object.endFormatting();
}

TEST_F(FieldObject, savesTheDesignInTheMiddleOfARun)
{
    RDFieldObject& object = show(report.databaseField(u"Orders.Amount"));
    // Taken before the run starts, as the design that saving has to reproduce.
    KTString design = object.dump();
    section.beginFormatEvent();
    RDFieldFormat format;
    format.number.change().setDecimalPlaces(5);
    format.markCustomised(RDValueType::number);
    EXPECT_TRUE(object.setFieldFormat(format).succeeded());
    EXPECT_TRUE(object.setFontColour(RDFontColour(font, 0xFF)).succeeded());
    // During the run the getters answer with the run's values, so the saved design must come from
    // elsewhere.
    EXPECT_EQ(object.getFieldFormat()->number->decimalPlaces, 5);
    EXPECT_EQ(object.getFontColour()->getColour(), 0xFFU);

    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->dump().toUtf8(), design.toUtf8());
    object.endFormatting();
    // The end of formatting brings back the colour that show() gave the object.
    EXPECT_EQ(object.getFontColour()->getColour(), 0x123456U);
}

// A total of the whole report, moved to the footer of a group, becomes the total of that group.
// The object then refers to another summary definition, so one fetched before the move no longer
// tells what it shows.
TEST_F(FieldObject, showsTheTotalOfTheGroupThatItIsMovedTo)
{
    RDAreaPair& whole = *report.definition.getReportAreaPair();
    RDAreaPair& cities = report.addGroup(report.databaseField(u"Orders.Amount"));
    RDSection& footer = report.footer(cities);
    RDSummarySettings settings {.group = &whole, .field = &report.databaseField(u"Orders.Amount")};
    RDFieldObject& object = show(report.fields().getOrCreateSummaryField(settings));
    EXPECT_TRUE(object.setSection(&footer).succeeded());
    const auto* total = castTo<RDSummaryFieldDefinition>(object.getFieldDefinition());
    ASSERT_TRUE(total);
    EXPECT_EQ(total->getGroup(), &cities);
    removeObjects(section);
}

// A column that has become a memo is laid out as before.
TEST_F(FieldObject, textsOfAllTypesHaveOneFormat)
{
    RDFieldDefinition& city = report.databaseField(u"Orders.City 2");
    RDFieldObject& object = show(city);
    RDFieldFormat format = *object.getFieldFormat();
    format.string.change().leftIndent = 300;
    EXPECT_TRUE(object.setFieldFormat(format).succeeded());
    // String and memo share one format, so the indent is kept. The way through date and back shows
    // that a type in between doesn't erase it either.
    city.setValueType(RDValueType::persistentMemo, 2000);
    EXPECT_EQ(object.getFieldFormat()->string->leftIndent, 300);
    city.setValueType(RDValueType::date, 4);
    city.setValueType(RDValueType::string, 60);
    EXPECT_EQ(object.getFieldFormat()->string->leftIndent, 300);
}

// The formula is used by the summary alone, and the summary by the object alone.
TEST_F(FieldObject, changesToTheFieldThatItsOwnIsBuiltOn)
{
    RDFormulaFieldDefinition& formula = report.formula(u"f", u"{Orders.Amount}");
    RDAreaPair& whole = *report.definition.getReportAreaPair();
    RDFieldObject& object = show(report.fields().getOrCreateSummaryField({.group = &whole, .field = &formula}));
    // Letting go of the summary removes it, and with it the formula's last user. The object must
    // therefore take hold of the new field before it releases the old one.
    EXPECT_TRUE(object.setFieldDefinition(&formula).succeeded());
    EXPECT_EQ(object.getFieldDefinition(), &formula);
    EXPECT_TRUE(report.fields().getFields(RDFieldKind::summary).empty());
    // The same field once more: a release before the new use would again leave the formula without
    // a user for a moment. The count must stay at one.
    EXPECT_TRUE(object.setFieldDefinition(&formula).succeeded());
    EXPECT_EQ(formula.getUseCount(), 1U);
}

// A cell leaves decisions to the grid that it belongs to: its size, and what to do when the type
// of its field changes. The small Grid below records what it is asked.
TEST_F(FieldObject, gridDecidesOnItsCells)
{
    class Grid final : public RDReportObject {
    public:
        using RDReportObject::RDReportObject;
        KTRecordLayout getLayout() const override { return layout(); }
        bool resizeObject(RDReportObject&, TwipSize size) override
        {
            // Returning true tells the cell that the grid has dealt with the new size.
            cell = size;
            return true;
        }
        // Used as a counter, since the cell calls this on its grid when the type of its field
        // changes.
        void validateGroupReferences() override { ++typeChanges; }

        TwipSize cell;
        int typeChanges = 0;
    };
    Grid& grid = make<Grid>(section);
    RDFormulaFieldDefinition& formula = report.formula(u"f", u"1.5");
    RDFieldObjectInCrossTab object(grid, section, formula, nullptr, nullptr, nullptr, font, 0x123456);
    EXPECT_TRUE(object.isNamed({}));
    object.setSize({700, 300});
    EXPECT_EQ(grid.cell, (TwipSize {700, 300}));

    {
        // The scope ends before the formula changes. The loaded cell shows the same formula and
        // belongs to the same grid, so if it were still there it could report the change a second
        // time.
        TestArchive archive(report);
        ASSERT_TRUE(object.store(archive.toWrite()).succeeded());
        RDFieldObjectInCrossTab loaded(grid);
        ASSERT_TRUE(loaded.load(archive.toRead(), &section).succeeded());
        EXPECT_EQ(loaded.dump().toUtf8(), object.dump().toUtf8());
    }
    formula.setFormulaText(u"\"text\"", FLSyntax::vortane);
    EXPECT_TRUE(formula.check().succeeded());
    EXPECT_EQ(grid.typeChanges, 1);
    // The cell isn't in the section itself, so its grid is what gets removed. The reference grid
    // must not be used after this.
    report.fields().removeField(formula); // takes the grid along
    EXPECT_TRUE(section.getObjects().empty());
}
