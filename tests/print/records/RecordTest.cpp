/*
 * Checks the values behind printed rows: how records hold and carry cells, whether sort keys agree
 * with comparing the values, how constant formulas are packed, and what a group path counts.
 * TestRecords plays the data source. Columns and print-time fields are declared first, layOut()
 * then fixes their places, and records are created and filled after that.
 */
#include "print/Bytes.h"
#include "print/TestRecords.h"
#include "print/records/DSFieldLayout.h"
#include "print/records/DSGroupPath.h"
#include "print/records/SRDataSourceRecord.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"

using namespace std::string_literals;

TEST(Record, keepsNullEmptyAndZeroApartUnlessNullsAreConverted)
{
    TestRecords source;
    RDFieldDefinition* fields[] = {&source.column(u"n", Type::int16s), &source.column(u"s", Type::string),
        &source.column(u"d", Type::date), &source.column(u"m", Type::persistentMemo)};
    source.layOut();
    KTRef<SRRecord> record = SRRecord::create(source);
    auto read = [&] {
        Row row;
        for (RDFieldDefinition* field : fields)
            row.push_back(readCell(*record, *field));
        return row;
    };
    // These values mean empty or zero for their types, -1 being the empty date. Filled in as such,
    // they must read back as themselves and not as null.
    const Row defaults {0.0, u""s, -1.0, u""s};
    const Row nulls(4, null);
    // The nulls have to come last, because the checks after the loop read what the record still
    // holds. The string of 300 characters makes sure long text comes back whole.
    for (const Row& row : {defaults, Row {-7.0, std::u16string(300, u'x'), 2451544.0, u"memo"s}, nulls}) {
        source.fill(*record, row);
        EXPECT_EQ(read(), row);
    }

    // Conversion happens while reading: the same stored nulls now read as defaults. At the end of
    // the data they read as null again, even with conversion on.
    source.convertsNulls = true;
    EXPECT_EQ(read(), defaults);
    record->isEndOfData = true;
    EXPECT_EQ(read(), nulls);
}

TEST(Record, carriesPrintTimeValuesByTheirOrigin)
{
    TestRecords source;
    RDFieldDefinition& amount = source.column(u"n", Type::number);
    RDGroupAreaPair& group = source.report.addGroup(amount);
    // This formula depends on the row alone and is worked out when it is read. The next one uses a
    // variable, so its result depends on the order of evaluation and is set from outside.
    auto& onDemand = source.use(source.report.formula(u"a", u"WhilePrintingRecords; {T.n} * 2"));
    auto& inSequence = source.use(source.report.formula(u"b", u"WhilePrintingRecords; StringVar s; s"));
    auto& page = source.use(source.report.fields().getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::pageNumber));
    auto& sum = source.use(source.report.summary(amount, &group));
    source.fields.printTime = {&sum, &page, &inSequence, &onDemand};
    source.fields.groups = {&group.getOptions()};
    source.layOut();

    KTRef<SRRecord> first = SRRecord::create(source);
    const std::u16string longText(400, u'x');
    const std::int32_t three = 3;
    // Numbers are held a hundredfold, so 4200 reads back as 42.
    const double total = 4200;
    source.fill(*first, {1.0});
    first->setGroup(1, 10);
    first->setFieldValue(inSequence, longText.c_str());
    first->setFieldValue(page, &three);
    first->setFieldValue(sum, &total);
    EXPECT_EQ(readCell(*first, onDemand), Cell(2.0));
    // Reading it again must not evaluate it again, hence the count of one.
    EXPECT_EQ(readCell(*first, onDemand), Cell(2.0));
    EXPECT_EQ(source.evaluations, 1);

    KTRef<SRRecord> second = SRRecord::create(source);
    auto read = [&] {
        return Row {readCell(*second, onDemand), readCell(*second, inSequence), readCell(*second, page),
            readCell(*second, sum)};
    };
    source.fill(*second, {5.0});
    // Page number and sum come across, but the variable formula stays null without formulas. The
    // on-demand formula is not carried: it gives 10 from this record's own 5, not the 2 of the
    // first record.
    second->carryPrintTimeValues(*first, SRRecord::Carry::withoutFormulas);
    EXPECT_EQ(read(), (Row {10.0, null, 3.0, 42.0}));
    // The sum belongs to group 10 of the first record, so it is not carried into group 11. The
    // variable formula now is, because formulas are included.
    second->setGroup(1, 11);
    second->carryPrintTimeValues(*first, SRRecord::Carry::withFormulas);
    EXPECT_EQ(read(), (Row {10.0, longText, 3.0, null}));

    // The snapshot must hold the long text itself, since the field is overwritten with a shorter
    // one before the values are restored.
    SRRecordValueSnapshot snapshot = second->saveValues();
    second->setFieldValue(inSequence, u"short");
    second->restoreValues(snapshot);
    EXPECT_EQ(readCell(*second, inSequence), Cell(longText));
}

TEST(SortKeys, agreeWithTheComparisonOfValues)
{
    // Date and time are packed into one number: the date times 131072, plus the time, plus 1. The
    // added 1 lets an empty time of -1 become 0, so an empty date and time give -131072.
    auto moment = [](double date, double time) { return date * (1 << 17) + time + 1; };
    const struct {
        RDValueType type;
        std::vector<std::uint32_t> conditions;
        Row values;
    } cases[] = {
        {Type::number, {0}, {null, -1e300, -1.5, -0.0, 0.0, 0.01, 1e300}},
        {Type::int32u, {0}, {null, 0.0, 4294967295.0}},
        {Type::boolean, {0}, {null, 0.0, 1.0}},
        {Type::string, {0},
            {null, u""s, u"a"s, u"A"s, u"a "s, u"ab"s, u"B"s, u"ä"s, u"STRASSE"s, u"straße"s, u"\1"s, u"日本"s}},
        {Type::date, {0, 1, 2, 3, 4, 5, 6, 7},
            {null, -1.0, 2451543.0, 2451544.0, 2451545.0, 2451560.0, 2451700.0, 2451800.0}},
        {Type::time, {0, 1, 2, 3}, {null, -1.0, 0.0, 59.0, 60.0, 3600.0, 43200.0}},
        {Type::dateTime, {0, 4, 8, 10, 11},
            {null, moment(-1, -1), moment(2451544, 0), moment(2451544, 100), moment(2451544, 50000),
                moment(2451545, 5)}},
    };
    for (const auto& [type, conditions, values] : cases) {
        TestRecords source;
        RDFieldDefinition& field = source.column(u"x", type);
        source.layOut();
        KTRef<SRRecord> a = SRRecord::create(source);
        KTRef<SRRecord> b = SRRecord::create(source);
        for (std::uint32_t condition : conditions) {
            // Two combinations are tried, not all four: ascending with exact case and descending
            // with case ignored.
            for (auto [direction, letterCase] :
                {std::pair(vxAscendingOrder, KTCase::exact), std::pair(vxDescendingOrder, KTCase::ignore)}) {
                DSSortKeyMaker maker({letterCase, {{.field = &field, .direction = direction, .condition = condition}}});
                // The index runs through every ordered pair, a value with itself included. With
                // seven values, 9 is the pair of value 1 and value 2.
                for (std::size_t i = 0; i < values.size() * values.size(); ++i) {
                    source.fill(*a, {values[i / values.size()]});
                    source.fill(*b, {values[i % values.size()]});
                    std::string keyA, keyB;
                    ASSERT_OK(maker.append(keyA, *a));
                    ASSERT_OK(maker.append(keyB, *b));
                    // Comparing the values is the yardstick. The key comparison is reduced to -1,
                    // 0 or 1 to match it, with the sign turned for descending order.
                    int order = compareValues(
                        a->getValue(field).take(), b->getValue(field).take(), type, condition, letterCase);
                    EXPECT_EQ((keyA > keyB) - (keyA < keyB), direction == vxAscendingOrder ? order : -order)
                        << static_cast<int>(type) << " by " << condition << ", pair " << i;
                    // Keys are appended to one another for several fields. If one key were the
                    // beginning of a different one, the bytes of the next field would decide the
                    // order.
                    EXPECT_TRUE(keyA == keyB || !keyA.starts_with(keyB));
                }
            }
        }
    }
}

TEST(ConstantRecord, packsFormulasInTheirRealLength)
{
    TestRecords source;
    std::vector<RDFormulaFieldDefinition*> formulas;
    // The names grow with the vector, f, ff and fff, so the formulas stay distinct.
    for (const char16_t* text : {u"'abc'", u"2", u"1"})
        source.use(*formulas.emplace_back(
            &source.report.formula(KTString(u"f") + std::u16string(formulas.size(), u'f'), text)));
    const double one = 100;
    SRDataSourceRecord stored;
    stored.setValue(*formulas[0], u"ab");
    stored.setValue(*formulas[2], &one);
    // Bits 0 and 2 mark the formulas that have a value; the middle one has none and takes no
    // bytes. The text takes the length of the value ab, not of the formula's own abc, and the
    // number 1 is held as 100.
    const RDValueBytes image = Bytes().u8(0b101).text(u"ab").f64(100);
    EXPECT_EQ(stored.makeImage(stored.placeFormulas(formulas)), image);

    // The offsets are those of another data source.
    const SRStoredPart part = SRDataSourceRecord().placeFormulas(formulas);
    SRDataSourceRecord loaded;
    ASSERT_OK(loaded.loadFormulaImage(image, part));
    EXPECT_EQ(toCell(Type::string, loaded.getValue(*formulas[0])), Cell(u"ab"s));
    // The formula counts as loaded although its value is null, so null and not loaded stay apart.
    EXPECT_TRUE(loaded.has(*formulas[1]));
    EXPECT_EQ(loaded.getValue(*formulas[1]), nullptr);
    EXPECT_EQ(toCell(Type::number, loaded.getValue(*formulas[2])), Cell(1.0));
    // Each shorter beginning of the image, the empty one included, must fail instead of loading in
    // part.
    for (std::size_t length = 0; length < image.size(); ++length)
        EXPECT_TRUE(loaded.loadFormulaImage(std::span(image).first(length), part).failed()) << length;
}

TEST(GroupPath, countsOnlyItsLevels)
{
    std::vector<std::uint32_t> numbers(30, 7);
    // A path takes at most 25 levels, so the last five of the thirty are dropped.
    EXPECT_EQ(DSGroupPath(numbers).getNLevels(), 25);
    DSGroupPath path(std::array {7u, 7u});
    DSGroupPath other = path;
    // Levels count from one. Writing level 3 of a path with two levels is kept out of sight: it
    // reads as 0 and does not affect equality. Raising the count to 3 brings the 9 to light, and
    // the paths differ.
    other.setAt(3, 9);
    EXPECT_EQ(other.getAt(3), 0u);
    EXPECT_EQ(path, other);
    other.setNLevels(3);
    EXPECT_NE(path, other);
    EXPECT_EQ(other.getAt(3), 9u);
}
