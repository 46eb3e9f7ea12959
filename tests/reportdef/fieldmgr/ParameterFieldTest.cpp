/*
 * Checks the parameter fields of a report together with the prompt component that holds much of
 * what they ask. The tests make parameters from settings through the field manager, then store and
 * load them, change them, or take the component's part away, and compare what the fields answer.
 * Field and component are joined by a key, so several tests look at both sides after one step.
 * Numeric values are handled in hundredths throughout, while limits and host values are plain
 * numbers.
 */
#include "reportdef/TestFieldSet.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"

using Type = RDValueType;

class ParameterField : public testing::Test {
protected:
    // The city column is what the linked parameter in the first test refers to by name.
    ParameterField() { report.database.add(u"Orders", u"City", Type::string, 40); }

    // A name that is already taken changes the field that is there instead of adding another. Some
    // tests rely on this and call it repeatedly with one name.
    RDPromptingVarFieldDefinition& parameter(const KTString& name, const RDParameterSettings& settings)
    {
        return **fields.addOrUpdatePromptingVarField(name, settings);
    }
    // Number bytes hold hundredths, so 12 is stored as 1200. The product isn't rounded: 0.07 gives
    // slightly more than 7, and comparisons must allow for that.
    static RDValueBytes number(double value) { return toValueBytes(value * 100); }
    static RDDefaultValue text(const char16_t* value, const char16_t* description = u"")
    {
        return {textToValueBytes(value), description};
    }

    // As a file has it, into a report of its own.
    std::unique_ptr<TestReport> reopen(bool withPrompts)
    {
        // Reading follows the order of writing: first the prompts, if they are wanted, then the
        // set of fields.
        TestArchive archive(report);
        if (withPrompts) {
            EXPECT_TRUE(report.prompts.store(archive.toWrite()).succeeded());
        }
        EXPECT_TRUE(fields.storeFieldSet(archive.toWrite()).succeeded());

        auto copy = std::make_unique<TestReport>();
        // The field set refers to database columns, so the copy gets the same ones before anything
        // is loaded. It shares the document storage for the same reason.
        copy->database.columns = report.database.columns;
        copy->document.setStorage(report.document.getStorage());
        TestArchive reader(*copy, archive.getContent());
        // Without prompts the archive begins with the field set, and loading prompts has to fail.
        // The next line shows that this failed attempt must leave the archive readable from the
        // same place.
        EXPECT_EQ(copy->prompts.load(reader.archive).succeeded(), withPrompts);
        EXPECT_EQ(loadFieldSet(*copy, reader.archive), success);
        endChange(*copy);
        return copy;
    }

    TestReport report;
    // Bound to the report above, which therefore has to be declared first.
    RDFieldManager& fields = report.fields();
};

TEST_F(ParameterField, comesBackWithAndWithoutTheComponent)
{
    constexpr auto timesAscending = static_cast<VXParameterPicklistSortMethod>(5);
    // Held in use here just as sameCity is in the copy, so both reports are compared in the same
    // state.
    RDFieldUse<> city {&report.databaseField(u"Orders.City")};
    // Sets nearly everything a text parameter can have at once, so that a setting lost on the way
    // shows up in the dump.
    RDPromptingVarFieldDefinition& town = parameter(u"Town",
        {.promptText = u"Which?",
            .pickList = RDPickList {{text(u"Rome", u"Roma"), text(u"Bonn")}, true, vxAlphanumericDescending, true},
            .linkedFieldName = u"Orders.City",
            .allowsMultipleValues = true,
            .allowsRangeValues = true,
            .disallowsEditing = true,
            .hasRangeLimit = true,
            .maximum = number(12),
            .madeForLink = 3});
    town.vendorCode = 5;
    // One limit without the other: the missing maximum must still be missing after loading.
    parameter(u"Price", {.valueType = Type::currency, .hasRangeLimit = true, .minimum = number(0.07)});
    parameter(u"Since", {.valueType = Type::date, .hasRangeLimit = true, .minimum = toValueBytes(KTDate {2451544})});
    // The range limit is switched on with neither end given, which has to stay different from
    // having no range limit.
    parameter(u"Any day", {.valueType = Type::date, .hasRangeLimit = true});
    // A date with time is two 32-bit numbers, the day and the seconds since midnight, so 3600 is
    // one o'clock.
    parameter(u"Until",
        {.valueType = Type::dateTime,
            .hasRangeLimit = true,
            .maximum = toValueBytes(std::array<std::int32_t, 2> {2451544, 3600})});
    parameter(u"At",
        {.valueType = Type::time,
            .pickList = RDPickList {.values = {{toValueBytes(KTTime {61}), u""}}, .sortMethod = timesAscending}});
    // A Boolean parameter is the kind that can belong to a numbered group, which is lost when the
    // type changes, as tellsOfChangesOnly shows.
    parameter(u"Sure",
        {.valueType = Type::boolean,
            .pickList =
                RDPickList {{{toValueBytes(std::int16_t {1}), u"yes"}, {toValueBytes(std::int16_t {0}), u"no"}}},
            .isPlacedInGroup = true,
            .groupNumber = 4,
            .isExclusiveGroup = true});

    for (bool withPrompts : {true, false}) { // without them all is made again, under new keys
        auto copy = reopen(withPrompts);
        if (withPrompts) {
            EXPECT_EQ(copy->prompts.dump(), report.prompts.dump());
        }
        RDFieldUse<> sameCity {&copy->databaseField(u"Orders.City")};
        // One for each of the seven parameters made above. In the round without prompts, more
        // would mean that a parameter was made twice, fewer that one was left out.
        EXPECT_EQ(copy->prompts.getObjects<PromptParameter>().size(), 7);
        for (auto* field : copy->fields().getFields<RDPromptingVarFieldDefinition>()) {
            auto* original = fields.findPromptingVarFieldByName(field->getName());
            ASSERT_NE(original, nullptr);
            // The keys agree exactly when the component's own data came along. Otherwise the
            // fields had to get new ones.
            EXPECT_EQ(field->getPromptManagerKey() == original->getPromptManagerKey(), withPrompts);
            KTString dump = field->dump();
            // The dump contains the key, so a new key is swapped for the original one before the
            // texts are compared. With equal keys this changes nothing.
            dump.replace(field->getPromptManagerKey(), original->getPromptManagerKey());
            EXPECT_EQ(dump.toUtf8(), original->dump().toUtf8());
            EXPECT_TRUE(equal(field->getMinimumValue(), original->getMinimumValue())) << dump.toUtf8();
            EXPECT_TRUE(equal(field->getMaximumValue(), original->getMaximumValue())) << dump.toUtf8();
        }
    }
}

// Records of early writers end after the edit mask, later ones at other places.
TEST_F(ParameterField, readsShorterRecords)
{
    // Serves as the source of the base part of the records below, which is why the loaded fields
    // are called Sure.
    RDPromptingVarFieldDefinition& sure = parameter(u"Sure", {.valueType = Type::boolean});
    // Writes a record value by value and loads it into a new field. The reader goes by position,
    // so the order of the store calls is the format itself. The version decides how the default
    // value is written, and isLater whether the tail after the edit mask is there.
    auto load = [&](std::uint16_t version, bool isLater, std::int32_t parameterType) {
        TestArchive file(report);
        KTRecordArchive& archive = file.toWrite();
        (void)archive.startRecord(RecordType {122}, version, 4);
        (void)storeRecord(archive, RDFieldDefinition::layout(), static_cast<const RDFieldDefinition*>(&sure));
        (void)archive.store(std::uint16_t {40000});
        (void)archive.store(u"Really?");
        (void)archive.store(std::int16_t {7});
        (void)storeFieldRef(archive, nullptr);
        (void)archive.storeEnum(Type::boolean);
        (void)archive.store(std::uint16_t {1});
        // Above 0x0700 the value is written by its type. At 0x0700 it is the number 2 followed by
        // a value of two bytes.
        if (version > 0x0700) {
            (void)storeValueOfType(archive, Type::boolean, toValueBytes(std::int16_t {1}));
        } else {
            (void)archive.store(std::uint16_t {2});
            (void)archive.store(std::int16_t {1});
        }
        (void)archive.store(false);
        (void)archive.store(0.0);
        (void)archive.store(0.0);
        (void)archive.store(u"password");
        if (isLater) {
            // These eight numbers have to be there for the reader to find the parameter type and
            // the null flag at their places behind them.
            for (int i = 0; i < 8; ++i)
                (void)archive.store(std::int32_t {-1});
            (void)archive.store(parameterType);
            (void)archive.store(true); // takes null
        }
        EXPECT_TRUE(archive.endRecord().succeeded());
        // Made without a name, so the name it has later can only come from the record.
        auto field = std::make_unique<RDPromptingVarFieldDefinition>(&fields, u"");
        EXPECT_TRUE(field->load(file.toRead()).succeeded());
        // Loading has two steps, and the second is taken after the first has succeeded. The
        // expectations below hold for a field that went through both.
        EXPECT_TRUE(field->finishLoading().succeeded());
        return field;
    };

    EXPECT_EQ(load(0x0700, false, 0)->getPromptText(), u"Really?");
    auto early = load(0x0701, false, 0);
    // 40000 is more than a signed 16-bit number can hold, so this fails if the number is read as
    // signed.
    EXPECT_EQ(early->getParameterId(), 40000);
    // Numbering continues behind the loaded number, so a new parameter doesn't run into one from a
    // file.
    EXPECT_GT(RDPromptingVarFieldDefinition(&fields, u"Next").getParameterId(), 40000);
    EXPECT_EQ(early->getCreationName(), u"Sure");
    // The record has "password" in lower case. Loading turns it into the usual spelling.
    EXPECT_EQ(early->getEditMask(), u"Password");
    EXPECT_FALSE(early->allowsDiscreteValues());
    ASSERT_EQ(early->getNDefaultValues(), 2); // the opposite comes along
    // The record holds just the value 1. The 0 in second place was added while loading.
    EXPECT_EQ(readValue<std::int16_t>(early->getNthDefaultValue(1)->value), 0);

    // The null flag is true in this record and in the next one, but it has no effect for a report
    // parameter.
    EXPECT_FALSE(load(0x0701, true, vxReportParameter)->allowsNullValue());
    auto asked = load(0x0701, true, vxQueryParameter);
    // The stored type isn't kept as it was: a query parameter is turned into one of a stored
    // procedure.
    EXPECT_EQ(asked->parameterType, vxStoreProcedureParameter);
    EXPECT_TRUE(asked->allowsNullValue());
    // The same stored mask that the early record kept is dropped here.
    EXPECT_EQ(asked->getEditMask(), u"");
}

// Descriptions that the writer left out at the end are empty.
TEST_F(ParameterField, readsRecordsThatEndAmongDescriptions)
{
    // Both descriptions have text, so an empty second one after loading can only come from the
    // cut.
    RDPromptingVarFieldDefinition& town =
        parameter(u"Town", {.pickList = RDPickList {{text(u"Rome", u"Roma"), text(u"Bonn", u"Bonna")}}});
    TestArchive archive(report);
    ASSERT_TRUE(town.store(archive.toWrite()).succeeded());
    std::vector<std::byte> content = archive.getContent();
    RDValueBytes description = textToValueBytes(u"Roma");
    // Eight bytes are the four UTF-16 units of "Roma". Six would already match the value "Rome",
    // which differs in the last letter. The content is cut right behind the match.
    auto end = std::ranges::search(content, std::span(description).first(8)).end();
    content.erase(end, content.end());
    // The last four bytes of the header hold the length of what follows it. They must be brought
    // in line with the cut, or the record would claim bytes that are gone.
    auto length = static_cast<std::uint32_t>(content.size() - KTRecordArchive::headerSize);
    std::memcpy(&content[KTRecordArchive::headerSize - sizeof length], &length, sizeof length);

    TestArchive shorter(report, content);
    RDPromptingVarFieldDefinition loaded(&fields, {});
    ASSERT_TRUE(loaded.load(shorter.archive).succeeded());
    ASSERT_EQ(loaded.getNDefaultValues(), 2);
    KTString found;
    EXPECT_TRUE(loaded.getNthValueDescription(0, found));
    EXPECT_EQ(found, u"Roma");
    EXPECT_TRUE(loaded.getNthValueDescription(1, found));
    EXPECT_EQ(found, u"");
    // An index past the last value is refused, while a description that was left out is found and
    // empty.
    EXPECT_FALSE(loaded.getNthValueDescription(2, found));
}

TEST_F(ParameterField, standsDamagedRecords)
{
    // One text and one date parameter, since their values and limits are stored in different
    // forms.
    RDPromptingVarFieldDefinition& town = parameter(
        u"Town", {.pickList = RDPickList {{text(u"Rome", u"Roma")}}, .hasRangeLimit = true, .maximum = number(12)});
    RDPromptingVarFieldDefinition& day = parameter(u"Day",
        {.valueType = Type::date,
            .pickList = RDPickList {{{toValueBytes(KTDate {2451544}), u""}}},
            .hasRangeLimit = true,
            .maximum = toValueBytes(KTDate {2451544})});
    for (RDPromptingVarFieldDefinition* field : {&town, &day}) {
        TestArchive archive(report);
        ASSERT_TRUE(field->store(archive.toWrite()).succeeded());
        loadDamaged(report, archive.getContent(), [&](KTRecordArchive& damaged) {
            // Lives for one attempt. Whatever it has put into the component must go when it is
            // destroyed, which the counts at the end rely on.
            RDPromptingVarFieldDefinition loaded(&fields, {});
            // Neither result is checked, because damaged content may load or fail. The calls just
            // have to come back.
            if (loaded.load(damaged).succeeded())
                (void)loaded.finishLoading();
        });
    }
    EXPECT_EQ(report.prompts.getObjects<PromptParameter>().size(), 2); // the others have taken theirs with them
    EXPECT_EQ(report.prompts.getObjects<PromptGroup>().size(), 2);
}

TEST_F(ParameterField, hasANumberOfItsOwn)
{
    RDPromptingVarFieldDefinition& field = parameter(u"Town", {});
    // Runs 65536 times, as often as a 16-bit number has values, so the numbering has to start over
    // at least once and step past the number that is taken.
    for (int i = 0; i <= UINT16_MAX; ++i)
        ASSERT_NE(RDPromptingVarFieldDefinition(&fields, u"Another").getParameterId(), field.getParameterId());

    const std::uint16_t former = field.getParameterId();
    // The field is destroyed at the end of the statement, so its number is free again for the next
    // line.
    const std::uint16_t unused = RDPromptingVarFieldDefinition(&fields, u"Another").getParameterId();
    field.takeStoredId(unused);
    EXPECT_EQ(fields.findPromptingVarFieldByParameterID(unused), &field);
    // A field has one number at a time: taking the stored one gives up the former.
    EXPECT_EQ(fields.findPromptingVarFieldByParameterID(former), nullptr);
}

// Each row is converted both ways. Numbers lose their hundredths (1250 becomes 12.5), and a time
// becomes a part of a day (43200 of 86400 seconds is 0.5). In a date before day 0 the fraction
// still counts forward: day 2415016 is -2, and 21600 seconds add .25 to the digits, giving -2.25.
TEST_F(ParameterField, exchangesValuesWithHosts)
{
    using plat::Variant;
    auto days = [](double number) { return Variant(plat::VariantDate {number}); };
    struct Case {
        Type type;
        RDValueBytes bytes;
        Variant value;
    } const cases[] = {
        {Type::number, toValueBytes(1250.0), 12.5},
        {Type::currency, toValueBytes(7.0), 0.07},
        {Type::boolean, toValueBytes(std::int16_t {1}), true},
        {Type::date, toValueBytes(KTDate {2451544}), days(36526)},
        {Type::time, toValueBytes(KTTime {43200}), days(0.5)},
        {Type::dateTime, toValueBytes(std::array<std::int32_t, 2> {2415016, 21600}), days(-2.25)},
        {Type::string, textToValueBytes(u"12"), u"12"},
        {Type::number, {}, {}},
    };
    for (const Case& one : cases) {
        EXPECT_TRUE(equal(*engineValueToVariant(one.type, one.bytes), one.value)) << static_cast<int>(one.type);
        EXPECT_EQ(*variantToEngineValue(one.type, one.value), one.bytes) << static_cast<int>(one.type);
    }
    // From here on the conversions go one way. A Boolean of 2 reads as true, but true is written
    // as 1, so it can't stand in the table.
    EXPECT_TRUE(equal(*engineValueToVariant(Type::boolean, toValueBytes(std::int16_t {2})), true));
    // A missing time reads as midnight, whereas the missing date below gives an empty value.
    EXPECT_TRUE(equal(*engineValueToVariant(Type::time, toValueBytes(noTime)), days(0)));
    EXPECT_TRUE(equal(*engineValueToVariant(Type::date, toValueBytes(KTDate {0})), Variant())); // no such date
    EXPECT_TRUE(variantToEngineValue(Type::number, u"many").failed());
    // Types that a parameter can't exchange are refused in both directions, whatever the value.
    for (Type type : {Type::blob, Type::transientMemo, Type::int32s}) {
        EXPECT_TRUE(engineValueToVariant(type, toValueBytes(1)).failed());
        EXPECT_TRUE(variantToEngineValue(type, 1).failed());
    }
}

TEST_F(ParameterField, readsLimitsAsNumbers)
{
    // Stands for an open end of a number range: a missing minimum is its negative.
    constexpr double none = RDParameterLimits::greatestNumber;
    // For texts the limits are lengths, from 0 to 65534 if not given. Dates and times have limits
    // of their own, and one given end is enough to fill in the other: a maximum of 2451544 comes
    // with the minimum 2361330, a minimum time of 60 with 86399, the last second of the day. A
    // date without either end keeps the defaults.
    struct Case {
        RDValueType type;
        RDValueBytes minimum;
        RDValueBytes maximum;
        RDParameterLimits limits;
    } const cases[] = {
        {Type::string, {}, {}, {.minimum = 0, .maximum = 65534}},
        {Type::string, number(3), {}, {.minimum = 3, .maximum = 65534}},
        {Type::number, {}, number(0.07), {.minimum = -none, .maximum = 0.07}},
        {Type::date, {}, {}, {}},
        {Type::date, {}, toValueBytes(KTDate {2451544}), {.minimumDate = 2361330, .maximumDate = 2451544}},
        {Type::time, toValueBytes(KTTime {60}), {}, {.minimumTime = 60, .maximumTime = 86399}},
        {Type::dateTime, {}, toValueBytes(std::array<std::int32_t, 2> {2451544, 3600}),
            {.minimumDate = 2361330, .maximumDate = 2451544, .minimumTime = 0, .maximumTime = 3600}},
    };
    for (const Case& one : cases) {
        // The rows share one parameter, so nothing of a row may remain in the next. The number row
        // follows a text minimum of 3 and must still have an open lower end.
        RDPromptingVarFieldDefinition& field = parameter(
            u"P", {.valueType = one.type, .hasRangeLimit = true, .minimum = one.minimum, .maximum = one.maximum});
        RDParameterLimits limits = field.getLimits();
        // The loop variable refers to the array element itself, so the distance from the start is
        // the row to name in a failure.
        std::size_t row = static_cast<std::size_t>(&one - cases);
        EXPECT_EQ(limits.minimum, one.limits.minimum) << row;
        EXPECT_EQ(limits.maximum, one.limits.maximum) << row;
        EXPECT_EQ(limits.minimumDate, one.limits.minimumDate) << row;
        EXPECT_EQ(limits.maximumDate, one.limits.maximumDate) << row;
        EXPECT_EQ(limits.minimumTime, one.limits.minimumTime) << row;
        EXPECT_EQ(limits.maximumTime, one.limits.maximumTime) << row;
    }
}

TEST_F(ParameterField, keepsItsValuesExactly)
{
    RDPromptingVarFieldDefinition& field = parameter(u"Price", {.valueType = Type::number});
    for (double value : {0.07, 1.1, 100.07, -12345678901.23, 0.0, 1e20}) {
        // Rounding is needed because 0.07 * 100 comes out slightly above 7 as a double. The field
        // has to return the very same bits, so the comparison is exact.
        double hundredths = std::round(value * 100);
        // Empties the list so that the value added next has index 0.
        field.clearDefaultValues();
        ASSERT_TRUE(field.addDefaultValue({toValueBytes(hundredths), {}}, false).succeeded());
        EXPECT_EQ(readValue<double>(field.getNthDefaultValue(0)->value), hundredths) << value;
    }
    // 1e22 is 1e20 in hundredths, which the loop has left as the one value. Adding it again with
    // true keeps the count at one.
    ASSERT_TRUE(field.addDefaultValue({toValueBytes(1e22), {}}, true).succeeded());
    EXPECT_EQ(field.getNDefaultValues(), 1);
    // Setting an empty value removes the entry.
    ASSERT_TRUE(field.setNthDefaultValue(0, {}).succeeded());
    EXPECT_EQ(field.getNDefaultValues(), 0);
    // With the list empty, index 0 is out of range: setting changes entries and doesn't add them.
    EXPECT_TRUE(field.setNthDefaultValue(0, number(1)).failed());
}

TEST_F(ParameterField, tellsOfChangesOnly)
{
    // Collects the codes in the order in which they arrive, so the tests can check the sequence as
    // well as the number of messages.
    class Listener final : public KTObject {
    public:
        void dependeeChanged(KTObject& sender, const KTChange& change) override
        {
            KTObject::dependeeChanged(sender, change);
            codes.push_back(change.code);
        }
        std::vector<std::uint16_t> codes;
    } listener;
    RDPromptingVarFieldDefinition& field =
        parameter(u"Sure", {.pickList = RDPickList {{text(u"true"), text(u"maybe")}}});
    field.addDependent(listener);

    // Hands over the codes and leaves the list empty, so each check sees just what happened since
    // the one before.
    auto heard = [&] { return std::exchange(listener.codes, {}); };
    using Codes = std::vector<std::uint16_t>;
    // Several values are off from the start, so this changes nothing and must not be reported.
    field.setAllowMultipleValues(false);
    EXPECT_EQ(heard(), Codes());
    field.setAllowMultipleValues(true);
    EXPECT_EQ(heard(), Codes {1065});

    // A refused type leaves the field as it was.
    EXPECT_TRUE(field.setValueType(Type::transientMemo).failed());
    EXPECT_EQ(field.getValueType(), Type::string);
    EXPECT_TRUE(field.setValueType(Type::boolean).succeeded());
    // The setting for several values is switched off first, and then the change of type is
    // reported.
    EXPECT_EQ(heard(), (Codes {1065, 4, 1066})); // no Boolean parameter has several values
    EXPECT_EQ(field.getNDefaultValues(), 1); // "maybe" is no such value
    field.setBooleanGroupNumber(2);
    EXPECT_TRUE(field.setValueType(Type::string).succeeded());
    // The group number 2 doesn't survive the change away from Boolean.
    EXPECT_EQ(field.getBooleanGroupNumber(), 0);

    // A limit on the length of texts is none on numbers, and the other way round.
    for (const Type type : {Type::number, Type::string}) {
        // The field enters the loop as text, so the first round goes from text to number and the
        // second goes back. Both must drop the limits of 2 and 3.
        EXPECT_TRUE(field.setMinimumValue(Variant(2)).succeeded());
        EXPECT_TRUE(field.setMaximumValue(Variant(3)).succeeded());
        EXPECT_TRUE(field.setValueType(type).succeeded());
        EXPECT_EQ(field.getMinimumValue().getType(), plat::vt::empty);
        EXPECT_EQ(field.getMaximumValue().getType(), plat::vt::empty);
    }

    // Formulas follow the type all the same when the component has lost the parameter.
    heard();
    // The field keeps its key, but nothing in the component answers to it any more.
    EXPECT_TRUE(report.prompts.removeParameter(field.getPromptManagerKey()).succeeded());
    EXPECT_TRUE(field.setValueType(Type::number).failed());
    EXPECT_EQ(heard(), (Codes {4, 1066}));
    // The field belongs to the report and outlives the listener, which is local to this test. It
    // must not keep a dependent that is gone.
    field.removeDependent(listener);
}

TEST_F(ParameterField, answersDefaultsWithoutTheComponent)
{
    // The key matches no parameter in the component, so setters have nowhere to put their values
    // and getters answer with defaults.
    RDPromptingVarFieldDefinition field(&fields, u"Lost", u"vxobj://nowhere");
    field.setPromptText(u"?");
    EXPECT_EQ(field.getPromptText(), u"");
    EXPECT_FALSE(field.allowsDiscreteValues());
    EXPECT_FALSE(field.isEditingDisallowed());
    EXPECT_EQ(field.getNDefaultValues(), 0);
    EXPECT_EQ(field.getLimits().minimumDate, noDate);
    EXPECT_FALSE(field.setEditMask(u"9"));
    TestArchive archive(report);
    EXPECT_TRUE(field.store(archive.toWrite()).failed()); // it would be lost
}

// Parameters and groups stay apart in the component although their names met.
TEST_F(ParameterField, takesNamesThatWereGivenUp)
{
    RDPromptingVarFieldDefinition& first = parameter(u"Town", {.promptText = u"1"});
    // Gives up the name Town, so the next call makes a new parameter instead of changing this one.
    first.setName(u"City");
    // Names are compared without regard to case.
    EXPECT_EQ(fields.findPromptingVarFieldByName(u"city"), &first);
    RDPromptingVarFieldDefinition& second = parameter(u"Town", {.promptText = u"2"});
    EXPECT_EQ(first.getPromptText(), u"1");
    EXPECT_EQ(second.getHeadingText(), u"Town");
    EXPECT_EQ(second.getFormulaForm(), u"{?Town}");

    KTString key = second.getPromptManagerKey();
    // Renames the parameter in the component alone. The key stays the same, so asking by key must
    // find the existing field and not add a second one.
    report.prompts.rename(*report.prompts.find<PromptParameter>(key), u"Town 2"); // as when another one has the name
    EXPECT_EQ(*fields.addPromptingVarFieldForKey(key), &second);
    fields.removeField(second);
    // Removing the field takes its parameter and its group out of the component. The group that
    // remains belongs to the first field.
    EXPECT_EQ(report.prompts.find<PromptParameter>(key), nullptr);
    EXPECT_EQ(report.prompts.getObjects<PromptGroup>().size(), 1);
}

TEST_F(ParameterField, copiesWhatIsAsked)
{
    RDPromptingVarFieldDefinition& source = parameter(u"Town",
        {.promptText = u"Which?", .pickList = RDPickList {{text(u"Rome", u"Roma")}}, .allowsRangeValues = true});
    source.parameterType = vxStoreProcedureParameter;
    // What the settings give wins over the source, here the edit mask. The rest comes from the
    // source.
    auto copy = RDPromptingVarFieldDefinition::create(fields, u"Copy", {.editMask = u"*"}, &source).take();
    EXPECT_EQ(copy->getPromptText(), u"Which?");
    EXPECT_EQ(copy->getEditMask(), u"*");
    EXPECT_EQ(copy->getNthDefaultValue(0)->description, u"Roma");
    // The kind of parameter isn't copied: the source is one of a stored procedure, the copy a
    // report parameter.
    EXPECT_EQ(copy->parameterType, vxReportParameter);

    source.clearDefaultValues();
    copy->copyDefinitionFrom(source);
    // Copying replaces the list, so an empty source list empties the copy's as well.
    EXPECT_EQ(copy->getNDefaultValues(), 0);
    // The number is copied too, so the two fields share one from here on.
    EXPECT_EQ(copy->getParameterId(), source.getParameterId());

    ASSERT_TRUE(source.setDefaultValueList({{text(u"Rome"), text(u"12")}}).succeeded());
    RDPromptingVarFieldDefinition& price = parameter(u"Price", {.valueType = Type::number});
    // Converts the text values to the type of the target, and leaves out those that can't be
    // converted.
    price.copyDefinitionFrom(source);
    ASSERT_EQ(price.getNDefaultValues(), 1); // "Rome" is no number, and couldn't be saved as one
    KTRef<DSCachedDataValue> value = price.getNthDefaultDataValue(0).take();
    const void* bytes = nullptr;
    ASSERT_TRUE(value->getValueBuffer(bytes).succeeded());
    // The text "12" has become a number in hundredths, 12 * 100 = 1200.
    EXPECT_EQ(*static_cast<const double*>(bytes), 1200);
}

// Links of subreports are made again under names that may be there.
TEST_F(ParameterField, keepsItsValuesWhenItIsMadeAgain)
{
    RDPromptingVarFieldDefinition& town = parameter(u"Town",
        {.pickList = RDPickList {{text(u"Rome")}}, .hasRangeLimit = true, .maximum = number(12), .madeForLink = 1});
    // Names just the prompt text. Pick list, limits and the mark of a link aren't mentioned and
    // must stay.
    parameter(u"Town", {.promptText = u"Which?"});
    EXPECT_EQ(town.getPromptText(), u"Which?");
    EXPECT_EQ(town.getNDefaultValues(), 1);
    EXPECT_EQ(town.getLimits().maximum, 12);
    EXPECT_TRUE(town.isMadeForLink());
    // An empty pick list is not the same as none: it is given, so it clears the values.
    parameter(u"Town", {.pickList = RDPickList()});
    EXPECT_EQ(town.getNDefaultValues(), 0);
}
