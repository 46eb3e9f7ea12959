/*
 * Tests conditional highlighting from its constants upwards: typed values and their literals,
 * items that turn a comparison into formula text, and chart items that compare a point directly.
 * The first fixture owns a report with a number, a text and a moment column, and its helpers build
 * values and items for it. Items are checked as text, as compiled formulas, through a write and
 * read of their records, and against changes to fields. The chart fixture reuses that report and
 * asks for a colour or the marker for none. Numbers and currencies are held in hundredths.
 */
#include "messages/ktlib.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/format/HighlightingItem.h"

using Tested = HighlightingItem::Tested;
using enum HighlightingOperator;

class Highlighting : public testing::Test {
protected:
    using enum RDValueType;

    RDDatabaseFieldDefinition& addColumn(const KTString& name, RDValueType type, std::uint32_t size)
    {
        report.database.add(u"Orders", name, type, size);
        return report.databaseField(u"Orders." + name);
    }
    // create gets only a type and an address, so T must be laid out as the type expects:
    // std::int16_t for int16s and boolean, double for number and currency, two 32-bit integers for
    // dateTime. The result is dereferenced at once, so pass no type that create refuses.
    template <typename T>
    static HighlightingValue value(RDValueType type, T data)
    {
        return *HighlightingValue::create(type, &data);
    }
    // A text is given as the pointer to its characters, not as the address of that pointer, which
    // value() would pass.
    static HighlightingValue text(const char16_t* data) { return *HighlightingValue::create(string, data); }
    static HighlightingValue amount(double number) { return value(RDValueType::number, number * 100); }
    // Both limits are set whatever the operator; those with one operand use the 10 and ignore the
    // 20.5.
    static HighlightingItem item(Tested tested, HighlightingOperator comparison)
    {
        return {tested, comparison, amount(10), amount(20.5)};
    }

    // Has to stay above the three references: members are initialized in the order of declaration,
    // and addColumn already uses the report.
    TestReport report;
    RDDatabaseFieldDefinition& amountField = addColumn(u"Amount", number, 8);
    RDDatabaseFieldDefinition& cityField = addColumn(u"City", string, 60);
    RDDatabaseFieldDefinition& dueField = addColumn(u"Due", dateTime, 8);
};

// --- Values

TEST_F(Highlighting, valuesAsLiterals)
{
    // int16s gets no decimals but int32u gets two, and 1250 hundredths of a currency read 12.50.
    // In texts, quotes are doubled and line breaks leave the literal as chr calls, so a final
    // break has an empty literal behind it.
    const struct {
        HighlightingValue value;
        const char16_t* literal;
    } cases[] = {
        {value(int16s, std::int16_t {-7}), u"-7"},
        {value(int32u, std::uint32_t {4000000000}), u"4000000000.00"},
        {amount(12.5), u"12.50"},
        {value(currency, 1250.0), u"12.50"},
        {value(boolean, std::int16_t {1}), u"True"},
        {value(date, YearMonthDayToDate(2024, 1, 31)), u"CDate (2024, 01, 31)"},
        {text(u"say \"a\"\r\nb\rc\n"), u"\"say \"\"a\"\"\"+chr(13)+chr(10)+\"b\"+chr(13)+\"c\"+chr(10)+\"\""},
    };
    for (const auto& [constant, literal] : cases)
        EXPECT_EQ(constant.getFormulaText(), literal);

    // Conversion changes the value and not just its type: 1250 hundredths become the integer 12.
    HighlightingValue whole = amount(12.5);
    ASSERT_TRUE(whole.convertTo(int32s));
    EXPECT_EQ(whole.getFormulaText(), u"12");
    EXPECT_EQ(whole.getDisplayText(), u"12");
    EXPECT_FALSE(HighlightingValue::create(persistentMemo));
}

TEST_F(Highlighting, valuesFollowTheType)
{
    const RDValueType types[] = {int32s, number, currency, boolean, date, time, string, dateTime};
    // Values convert only within their group. Everything up to currency in the enum's order counts
    // as a number, and dateTime goes with date, while time stands alone: int32s to currency works,
    // dateTime to time doesn't, and a refused value keeps its type.
    auto groupOf = [](RDValueType type) { return type <= currency ? number : type == dateTime ? date : type; };
    for (RDValueType from : types) {
        for (RDValueType to : types) {
            HighlightingValue converted = *HighlightingValue::create(from);
            EXPECT_EQ(converted.convertTo(to), groupOf(from) == groupOf(to));
            EXPECT_EQ(converted.getValueType(), groupOf(from) == groupOf(to) ? to : from);
        }
    }
}

TEST_F(Highlighting, valuesAreCompared)
{
    // By default neither case nor trailing blanks count; the second argument makes case count.
    EXPECT_TRUE(text(u"Bern  ").isEqual(text(u"bern")));
    EXPECT_FALSE(text(u"Bern").isEqual(text(u"bern"), true));
    EXPECT_FALSE(amount(5).isEqual(value(currency, 500.0))); // of another kind
    // Unlike equality, order works across number and currency: 500 is less than 501. Against a
    // text the answer is false.
    EXPECT_TRUE(amount(5).isLess(value(currency, 501.0)));
    EXPECT_FALSE(amount(5).isLess(text(u"a")));
}

// --- Items

TEST_F(Highlighting, itemsAsConditions)
{
    // Another field may be null, so its condition starts with a test for that. notBetween negates
    // the whole, test included, which makes it true for a null field. An unknown operator such as
    // 99 leaves the bare operand. The field's type has no influence: City is a text and is still
    // compared with 10.00.
    const struct {
        HighlightingOperator comparison;
        const char16_t* ownField;
        const char16_t* otherField;
    } cases[] = {
        {equal, u"CurrentFieldValue = 10.00", u"not isNull({Orders.City}) and {Orders.City} = 10.00"},
        {greaterOrEqual, u"CurrentFieldValue >= 10.00", u"not isNull({Orders.City}) and {Orders.City} >= 10.00"},
        {between, u"CurrentFieldValue in 10.00 to 20.50",
            u"not isNull({Orders.City}) and {Orders.City} in 10.00 to 20.50"},
        {notBetween, u"not(CurrentFieldValue in 10.00 to 20.50)",
            u"not(not isNull({Orders.City}) and {Orders.City} in 10.00 to 20.50)"},
        {HighlightingOperator {99}, u"CurrentFieldValue", u"not isNull({Orders.City}) and {Orders.City}"},
    };
    for (const auto& [comparison, ownField, otherField] : cases) {
        EXPECT_EQ(item(Tested::ownField, comparison).getConditionText(), ownField);
        HighlightingItem other = item(Tested::otherField, comparison);
        EXPECT_EQ(other.getConditionText(), u"False"); // until there is a field
        other.field.set(&cityField);
        EXPECT_EQ(other.getConditionText(), otherField);
    }
    HighlightingItem inGrid = item(Tested::gridValue, less);
    inGrid.gridValueName = u"the \"city\"";
    EXPECT_EQ(inGrid.getConditionText(), u"GridRowColumnValue (\"the \"\"city\"\"\") < 10.00");

    KTString chain;
    // The clause ends with an open else, so that another clause or a final value can follow
    // directly.
    appendHighlightingClause(chain, item(Tested::ownField, less), *colourToFormulaText(255));
    EXPECT_EQ(chain, u"if CurrentFieldValue < 10.00 then 255 else\n");
    EXPECT_EQ(colourToFormulaText(0x06000000), std::nullopt);
    EXPECT_EQ(colourToFormulaText(0x04000000), u"NoColor");
}

// 5, 10, 15, 20.5 and 25 against 10 and 20.5; then a field without a value, which only "not between" matches.
TEST_F(Highlighting, conditionsRunAsFormulas)
{
    // Both limits belong to the range: 10 and 20.5 match between. For a null field the test in
    // front makes the condition false, and only the outer not of notBetween turns that into true;
    // notEqual has no such not and stays false.
    const struct {
        HighlightingOperator comparison;
        std::array<bool, 6> matches;
    } cases[] = {
        {equal, {false, true, false, false, false, false}},
        {notEqual, {true, false, true, true, true, false}},
        {less, {true, false, false, false, false, false}},
        {lessOrEqual, {true, true, false, false, false, false}},
        {greater, {false, false, true, true, true, false}},
        {greaterOrEqual, {false, true, true, true, true, false}},
        {between, {false, true, true, true, false, false}},
        {notBetween, {true, false, false, false, true, true}},
    };
    constexpr double values[] = {500, 1000, 1500, 2050, 2500};
    for (const auto& [comparison, matches] : cases) {
        HighlightingItem other = item(Tested::otherField, comparison);
        other.field.set(&amountField);
        RDFieldUse<RDFormulaFieldDefinition> formula(
            &report.condition(RDFormattingKind::dropShadow, RDResultKind::boolean, other.getConditionText()));
        for (std::size_t i = 0; i < matches.size(); ++i) {
            TestRecord record;
            // At i = 5 there is no value left, so the record stays empty and the field is null.
            if (i < std::size(values))
                record.set(amountField, values[i]);
            bool isMatch = false;
            // Success is checked separately because isMatch starts as false, and a failed
            // evaluation would look like a condition that isn't met.
            EXPECT_TRUE(formula->evaluateBoolean({KTRef<FLRecordContext>(&record)}, isMatch).succeeded());
            EXPECT_EQ(isMatch, matches[i]) << formula->getText().toUtf8() << " " << i;
        }

        // A text with CurrentFieldValue names no field, so the purpose has to say which one is
        // formatted. This form is only compiled here, not run.
        RDFormulaPurpose purpose {
            FLFormulaKind::formatting, RDResultKind::boolean, RDFormattingKind::dropShadow, &amountField};
        KTString ownText = item(Tested::ownField, comparison).getConditionText();
        RDFieldUse<RDFormulaFieldDefinition> own(&report.fields().createFormattingFormula(ownText, purpose));
        EXPECT_TRUE(own->hasCode()) << ownText.toUtf8();
    }
}

TEST_F(Highlighting, itemsComeBackFromTheirRecords)
{
    // One item for each kind of operand, with a grid name or a field only where the kind uses it.
    // The reference next holds only until the following emplace_back, which may move the elements.
    std::vector<std::unique_ptr<HighlightingItem>> items;
    for (Tested tested : {Tested::ownField, Tested::gridValue, Tested::otherField}) {
        auto& next = items.emplace_back(item(tested, between).clone());
        next->gridValueName = tested == Tested::gridValue ? u"Row" : u"";
        next->field.set(tested == Tested::otherField ? &amountField : nullptr);
        next->borderStyle = 3;
        next->fontColour = 255;
        next->backgroundColour = 0x02000000;
        next->fontStyle = 4;
    }
    // These limits are no numbers, so they have to stay texts although they are read back for a
    // number field.
    auto& withTexts = items.emplace_back(items.front()->clone());
    withTexts->value1 = text(u"a\"b");
    withTexts->value2 = text(u"c");

    TestArchive archive(report);
    ASSERT_TRUE(archive.toWrite().startRecord(RecordType {400}, 0x0700, 0).succeeded()); // passed over
    ASSERT_TRUE(archive.toWrite().endRecord().succeeded());
    for (const auto& next : items)
        ASSERT_TRUE(next->store(archive.toWrite()).succeeded());
    // One reader serves the whole loop, since loadNext goes on behind the item it returned.
    // Calling toRead again starts from the front, which the checks further down rely on.
    KTRecordArchive& reader = archive.toRead();
    for (const auto& next : items) {
        auto loaded = HighlightingItem::loadNext(reader, number);
        ASSERT_TRUE(loaded.succeeded());
        EXPECT_EQ((*loaded)->getConditionText(), next->getConditionText());
        EXPECT_EQ((*loaded)->value1.getValueType(), next->value1.getValueType());
        EXPECT_EQ((*loaded)->borderStyle, 3);
        EXPECT_EQ((*loaded)->fontColour, 255U);
        EXPECT_EQ((*loaded)->backgroundColour, 0x02000000U);
        EXPECT_EQ((*loaded)->fontStyle, 4);
    }
    EXPECT_TRUE(HighlightingItem::loadNext(reader, number).code().failed());

    // Two numbers are texts in the file, and become what the field has.
    EXPECT_EQ((*HighlightingItem::loadNext(archive.toRead(), currency))->value1.getValueType(), currency);
    EXPECT_EQ((*HighlightingItem::loadNext(archive.toRead(), int8u))->value2.getFormulaText(), u"20");
    // For a text field the limit stays a number: the literal of a text would be in quotes.
    EXPECT_EQ((*HighlightingItem::loadNext(archive.toRead(), string))->value2.getFormulaText(), u"20.50");

    // Nothing is expected of the content except that loading comes to an end, as the loop runs
    // until loadNext fails. Items that do load are also asked for their text, which uses the
    // operator, limits and field they came with.
    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) {
        for (auto next = HighlightingItem::loadNext(damaged, number); next.succeeded();
             next = HighlightingItem::loadNext(damaged, number))
            (void)(*next)->getConditionText();
    });
}

// A record of type 101 stops the search although a good item follows it, whereas type 400 in the
// test above is skipped.
TEST_F(Highlighting, theEndOfTheDocumentEndsTheSearch)
{
    TestArchive archive(report);
    ASSERT_TRUE(archive.toWrite().startRecord(RecordType {101}, 0x0700, 0).succeeded());
    ASSERT_TRUE(archive.toWrite().endRecord().succeeded());
    ASSERT_TRUE(item(Tested::ownField, less).store(archive.toWrite()).succeeded());
    EXPECT_EQ(HighlightingItem::loadNext(archive.toRead(), number).code(), codes::recordNotFound);
}

TEST_F(Highlighting, itemsFollowFields)
{
    using Reaction = HighlightingItem::Reaction;
    // amountField is the formatted field and is passed as such to onFieldChanged; cityField is
    // what the other-field items compare. In these rows an own-field item goes only when its field
    // goes away, a grid item stays even then, and an other-field item ignores the formatted field.
    const struct {
        Tested tested;
        KTChange::Code code;
        const RDFieldDefinition& changed;
        Reaction reaction;
    } cases[] = {
        {Tested::ownField, KTChange::goingAway, amountField, Reaction::drop},
        {Tested::ownField, KTChange::goingAway, cityField, Reaction::keep},
        {Tested::ownField, KTChange::valueTypeChanged, amountField, Reaction::keep},
        {Tested::ownField, KTChange::promptingChanged, amountField, Reaction::keep},
        {Tested::otherField, KTChange::goingAway, amountField, Reaction::keep},
        {Tested::otherField, KTChange::fieldRemoved, cityField, Reaction::drop},
        {Tested::otherField, KTChange::valueTypeChanged, cityField, Reaction::drop}, // numbers for a text
        {Tested::otherField, KTChange::promptingChanged, cityField, Reaction::drop},
        {Tested::otherField, KTChange::groupOptionsReplaced, cityField, Reaction::changed},
        {Tested::gridValue, KTChange::goingAway, amountField, Reaction::keep},
    };
    for (const auto& row : cases) {
        HighlightingItem tested = item(row.tested, less);
        tested.field.set(row.tested == Tested::otherField ? &cityField : nullptr);
        EXPECT_EQ(tested.onFieldChanged(row.changed, row.code, &amountField), row.reaction) << row.code;
    }
}

// --- Charts

class ChartHighlighting : public Highlighting {
protected:
    static constexpr std::uint32_t none = ChartHighlightingItem::noColour;

    // The colour 7 only tells a match from none. Without high the second limit is missing, not
    // zero.
    static void set(ChartHighlightingItem& item, HighlightingOperator comparison, RDFieldDefinition& field,
        HighlightingValue low, std::optional<HighlightingValue> high = {})
    {
        item.compareOperator = comparison;
        item.field.set(&field);
        item.value1 = std::move(low);
        item.value2 = std::move(high);
        item.colour = 7;
    }
};

TEST_F(ChartHighlighting, coloursPointsThatMeetTheCondition)
{
    const struct {
        HighlightingOperator comparison;
        std::array<bool, 5> matches; // 5, 10, 15, 20, 25 against 10 and 20
    } cases[] = {
        {equal, {false, true, false, false, false}},
        {notEqual, {true, false, true, true, true}},
        {less, {true, false, false, false, false}},
        {lessOrEqual, {true, true, false, false, false}},
        {greater, {false, false, true, true, true}},
        {greaterOrEqual, {false, true, true, true, true}},
        {between, {false, true, true, true, false}},
        {notBetween, {true, false, false, false, true}},
        {HighlightingOperator {8}, {}},
    };
    for (const auto& [comparison, matches] : cases) {
        ChartHighlightingItem item;
        set(item, comparison, amountField, amount(10), amount(20));
        for (std::size_t i = 0; i < matches.size(); ++i) {
            double hundredths = 500.0 * static_cast<double>(i + 1);
            EXPECT_EQ(item.getColour(&amountField, &hundredths, number), matches[i] ? 7 : none);
            EXPECT_EQ(item.getColour(&cityField, &hundredths, number), none);
        }
        // A missing value meets no operator, not even notBetween. The formula conditions above
        // differ: there a null field does meet it.
        EXPECT_EQ(item.getColour(&amountField, nullptr, number), none);
    }
    // A range with one limit missing can't be judged: 1 lies below 10 and still gets no colour.
    ChartHighlightingItem open;
    set(open, notBetween, amountField, amount(10));
    double hundredths = 100;
    EXPECT_EQ(open.getColour(&amountField, &hundredths, number), none);
}

TEST_F(ChartHighlighting, textsAndMoments)
{
    ChartHighlightingItem item;
    set(item, less, cityField, text(u"Bern"));
    EXPECT_EQ(item.getColour(&cityField, u"Arles", string), 7U);
    EXPECT_EQ(item.getColour(&cityField, u"", string), none); // only = and <> know an empty text
    item.compareOperator = notEqual;
    EXPECT_EQ(item.getColour(&cityField, u"", string), 7U);
    // A number offered for a text column isn't compared at all, or notEqual would have given 7.
    double hundredths = 100;
    EXPECT_EQ(item.getColour(&cityField, &hundredths, number), none);

    // A moment is a pair of day and time. With a time of -1 the day alone decides, so it equals
    // the limit at 3600; 0 is a real time and differs.
    const std::int32_t day = 2460000;
    set(item, equal, dueField, value(dateTime, std::array {day, 3600}));
    const std::int32_t withoutTime[] = {day, -1};
    const std::int32_t atMidnight[] = {day, 0};
    EXPECT_EQ(item.getColour(&dueField, withoutTime, dateTime), 7U);
    EXPECT_EQ(item.getColour(&dueField, atMidnight, dateTime), none);
}

TEST_F(ChartHighlighting, itemsComeBackFromTheirRecords)
{
    RDFieldUse<RDSummaryFieldDefinition> total(&report.fields().getOrCreateSummaryField({.field = &amountField}));
    // The list needs its explicit type because the two pointers are of different classes.
    for (RDFieldDefinition* field : std::initializer_list<RDFieldDefinition*> {&amountField, total.get()}) {
        ChartHighlightingItem item;
        set(item, between, *field, amount(10), amount(20));
        item.valueIndex = field == total.get() ? 3 : 0;
        TestArchive archive(report);
        ASSERT_TRUE(storeRecord(archive.toWrite(), item).succeeded());
        ChartHighlightingItem loaded;
        ASSERT_TRUE(loadRecord(archive.toRead(), loaded).succeeded());
        EXPECT_TRUE(loaded.isSameAs(item));
        EXPECT_TRUE(loaded.clone()->isSameAs(item));
        EXPECT_EQ(loaded.valueIndex, item.valueIndex);
        EXPECT_EQ(loaded.isFreeOfPrintTimeFields(), field == &amountField);
        loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) {
            ChartHighlightingItem any;
            (void)loadRecord(damaged, any);
        });
    }
}

TEST_F(ChartHighlighting, findsTheFirstItemOfAField)
{
    RDFieldUse<RDSummaryFieldDefinition> total(&report.fields().getOrCreateSummaryField({.field = &amountField}));
    ChartHighlightingList list;
    // Counted from 0, the items have no field, City, the total, City and Amount. City is found at
    // 1 and not at 3, and Amount at 2, because its total comes before the item on Amount itself at
    // 4.
    for (RDFieldDefinition* field :
        std::initializer_list<RDFieldDefinition*> {nullptr, &cityField, total.get(), &cityField, &amountField}) {
        auto& item = list.items.emplace_back(std::make_unique<ChartHighlightingItem>());
        item->field.set(field);
    }
    EXPECT_EQ(list.findFirstItemIndex(&cityField), 1);
    EXPECT_EQ(list.findFirstItemIndex(&amountField), 2); // a summary is found by what it sums up
    EXPECT_EQ(list.findFirstItemIndex(total.get()), 2);
    EXPECT_EQ(list.findFirstItemIndex(&dueField), -1);
    // The item at 0 has no field, yet a search for none doesn't find it.
    EXPECT_EQ(list.findFirstItemIndex(nullptr), -1);
}
