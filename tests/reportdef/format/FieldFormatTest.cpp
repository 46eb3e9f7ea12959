/*
 * Tests the format of a field, which has a part for each group of value types (number, currency,
 * boolean, date, time, date with time, string) and a common one. Each part has plain values and
 * condition formulas, and the value type decides which parts are evaluated. The tests follow a
 * format through records, copies, evaluation for the current record and fitTo(), which adapts it
 * when the type of the shown value changes. Values are shared handles: equal handles mean that
 * nothing was changed, and change() must not touch what another format still shares.
 */
#include "ktlib/archive/PageRecordType.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "reportdef/TestFieldSet.h"
#include "reportdef/TestReport.h"
#include "reportdef/format/RDFieldFormat.h"
#include "values/RDDefaultFieldFormats.h"

// Expectations are taken from the defaults themselves, so the tests don't have to repeat what
// those contain.
static const RDFieldFormatInstance& defaultsOfType(RDValueType type)
{
    return *RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type);
}

class FieldFormat : public testing::Test {
protected:
    // The formula is made in the fixture's report. A format only refers to it, so the report has
    // to outlive the format.
    RDFormulaFieldDefinition& condition(RDFormattingKind kind, RDResultKind resultKind, const KTString& text)
    {
        return report.condition(kind, resultKind, text);
    }
    // Something in each part, and a formula in most.
    void fill(RDFieldFormat& format)
    {
        // Each part gets one value of its own, so a part that is lost or mixed up with another
        // shows in the comparison.
        format.common.change().suppressIfDuplicated = true;
        format.number.change().setDecimalPlaces(4);
        format.currency.change().setDecimalPlaces(3);
        format.boolean.change().booleanOutputType = vxYOrN;
        format.date.change().suffixSeparator = u".";
        format.time.change().timeBase = vx24Hour;
        format.dateTime.change().dateTimeSeparator = u"-";
        format.string.change().leftIndent = 720;
        format.common.setConditionFormula(
            &condition(RDFormattingKind::suppressIfDuplicated, RDResultKind::boolean, u"True"),
            RDFormattingKind::suppressIfDuplicated);
        format.number.setConditionFormula(
            &condition(RDFormattingKind::decimalPlaces, RDResultKind::number, u"3"), RDFormattingKind::decimalPlaces);
        // This kind is set for currency only, although number has a slot for it too. That lets a
        // test see whether a formula ends up in the wrong one of the two parts.
        format.currency.setConditionFormula(
            &condition(RDFormattingKind::reverseSign, RDResultKind::boolean, u"True"), RDFormattingKind::reverseSign);
        format.date.setConditionFormula(
            &condition(RDFormattingKind::dayOfWeekEnclosure, RDResultKind::dayOfWeekEnclosure, u"2"),
            RDFormattingKind::dayOfWeekEnclosure);
        format.time.setConditionFormula(
            &condition(RDFormattingKind::pmString, RDResultKind::text, u"\"p\""), RDFormattingKind::pmString);
        format.string.setConditionFormula(
            &condition(RDFormattingKind::textInterpretation, RDResultKind::textInterpretation, u"1"),
            RDFormattingKind::textInterpretation);
    }
    // For evaluations that have to succeed. After a failure the result is null, so tests that
    // expect an error code call evaluateConditionFormulas() themselves.
    RDFieldFormat::Values evaluate(const RDFieldFormat& format, RDValueType type)
    {
        KTResult<RDFieldFormat::Values> values = format.evaluateConditionFormulas(report.evaluation(), type);
        EXPECT_TRUE(values.succeeded());
        return values.succeeded() ? values.take() : nullptr;
    }
    static KTString dump(const RDFieldFormat& format)
    {
        KTString out;
        format.dump(out);
        return out;
    }

    TestReport report;
};

TEST_F(FieldFormat, comesBackFromItsRecords)
{
    RDFieldFormat format;
    fill(format);
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    RDFieldFormat loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(loaded.get(), format.get());
    EXPECT_EQ(dump(loaded), dump(format));
    EXPECT_EQ(loaded.currency.getConditionFormula(RDFormattingKind::reverseSign),
        format.currency.getConditionFormula(RDFormattingKind::reverseSign));
    // Number and currency know the same kinds of formulas, so a reference read into the wrong part
    // would turn up here.
    EXPECT_EQ(loaded.number.getConditionFormula(RDFormattingKind::reverseSign), nullptr);

    // Damaged content may load or fail. If it loads, evaluating it for types that use different
    // parts must still work, whatever the outcome.
    loadDamaged(report, archive.getContent(), [&](KTRecordArchive& damaged) {
        RDFieldFormat any;
        if (any.load(damaged).succeeded()) {
            for (RDValueType type : {RDValueType::number, RDValueType::dateTime, RDValueType::string})
                (void)any.evaluateConditionFormulas(report.evaluation(), type);
        }
    });
}

TEST_F(FieldFormat, isStoredWithOtherValuesAndItsOwnFormulas)
{
    RDFieldFormat format;
    fill(format);
    RDFieldFormatInstance plain;
    TestArchive archive(report);
    // The values come from the second argument, the formulas from the format itself. Loading must
    // therefore give the plain values together with the formulas that fill() made.
    ASSERT_TRUE(format.store(archive.toWrite(), plain).succeeded());
    RDFieldFormat loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_EQ(loaded.get(), plain);
    EXPECT_EQ(loaded.number.getConditionFormula(RDFormattingKind::decimalPlaces),
        format.number.getConditionFormula(RDFormattingKind::decimalPlaces));
}

// A flag or a text can't say how a text is to be read.
TEST_F(FieldFormat, formulasOfAnotherTypeAreNotLoaded)
{
    RDFieldFormat format;
    // Setting and storing take the formula despite its boolean result. Only load() compares the
    // kind of result with what the slot needs; it leaves the formula out and still succeeds.
    format.string.setConditionFormula(&condition(RDFormattingKind::textInterpretation, RDResultKind::boolean, u"True"),
        RDFormattingKind::textInterpretation);
    TestArchive archive(report);
    ASSERT_TRUE(format.store(archive.toWrite()).succeeded());
    RDFieldFormat loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_TRUE(loaded.string.getFormulas().isEmpty());
}

TEST_F(FieldFormat, copiesHaveFormulasOfTheirOwn)
{
    RDFieldFormat format;
    fill(format);
    RDFieldFormat copy = format;
    // The values are shared at first, but the formulas are copied at once: the handles are equal
    // while the formula pointers differ.
    EXPECT_EQ(copy.getValues(), format.getValues()); // until one of them changes
    EXPECT_NE(copy.number.getConditionFormula(RDFormattingKind::decimalPlaces),
        format.number.getConditionFormula(RDFormattingKind::decimalPlaces));
    EXPECT_EQ(dump(copy), dump(format));

    // Asking for 12 places gives 10, the most there can be. The original keeps its 4, because
    // change() separates the shared values before writing.
    copy.number.change().setDecimalPlaces(12);
    EXPECT_EQ(copy.number->decimalPlaces, 10);
    EXPECT_EQ(format.number->decimalPlaces, 4);
    copy = format;
    // Assigning a format to itself must not clear its formulas before they are copied.
    copy = *&copy;
    EXPECT_EQ(dump(copy), dump(format));
}

TEST_F(FieldFormat, onlyThePartsOfTheTypeAreEvaluated)
{
    RDFieldFormat format;
    format.time.setConditionFormula(
        &condition(RDFormattingKind::timeBase, RDResultKind::timeBase, u"1"), RDFormattingKind::timeBase);
    // This formula fails whenever it is evaluated, so success for another type proves that the
    // boolean part was left alone.
    format.boolean.setConditionFormula(
        &condition(RDFormattingKind::booleanOutputType, RDResultKind::booleanOutputType, u"5"),
        RDFormattingKind::booleanOutputType); // no such output type
    // Goes through the values 0 to 15 of the type. Those that use neither the time nor the boolean
    // part must get the very same handle back, not just equal values.
    for (int type = 0; type <= 15; ++type) {
        auto valueType = static_cast<RDValueType>(type);
        KTResult<RDFieldFormat::Values> values = format.evaluateConditionFormulas(report.evaluation(), valueType);
        if (valueType == RDValueType::blob) {
            EXPECT_EQ(values.code(), codes::notSupported);
        } else if (valueType == RDValueType::boolean) {
            EXPECT_EQ(values.code(), codes::badFormulaResult);
        } else if (valueType == RDValueType::time || valueType == RDValueType::dateTime) {
            // The time formula is applied for a time alone and for a date with time. The date has
            // no formula and stays as it is.
            EXPECT_EQ((*values)->time.timeBase, vx24Hour);
            EXPECT_EQ((*values)->date, format.date.get());
        } else {
            EXPECT_EQ(*values, format.getValues()) << type;
        }
    }
    EXPECT_EQ(*format.evaluateConditionFormulas({}, RDValueType::time), format.getValues()); // without a record
}

TEST_F(FieldFormat, decimalsAndRoundingOfOneRecord)
{
    // Null means no formula of that kind. A rounding formula alone also sets the places: 5 gives
    // five places. A formula for the places limits the rounding: with 2 places, a rounding of 5 is
    // brought back to hundredths. A coarser rounding survives, so 4 places with -3 still round to
    // thousands.
    const struct {
        const char16_t* decimals;
        const char16_t* rounding;
        int expectedDecimals;
        VXRoundingType expectedRounding;
    } cases[] = {
        {nullptr, u"2", 2, vxRoundToHundredth},
        {nullptr, u"5", 5, vxRoundToHundredThousandth},
        {u"0", nullptr, 0, vxRoundToUnit},
        {u"2", u"5", 2, vxRoundToHundredth}, // the places have the last word, though they are the plain ones
        {u"4", u"-3", 4, vxRoundToThousand},
        {u"DefaultAttribute", u"DefaultAttribute", 2, vxRoundToHundredth},
    };
    for (const auto& row : cases) {
        RDFieldFormat format;
        if (row.decimals)
            format.number.setConditionFormula(
                &condition(RDFormattingKind::decimalPlaces, RDResultKind::number, row.decimals),
                RDFormattingKind::decimalPlaces);
        if (row.rounding)
            format.number.setConditionFormula(
                &condition(RDFormattingKind::roundingType, RDResultKind::number, row.rounding),
                RDFormattingKind::roundingType);
        // Whole numbers use the number part, like the type number itself.
        RDFieldFormat::Values values = evaluate(format, RDValueType::int32s);
        EXPECT_EQ(values->number.decimalPlaces, row.expectedDecimals) << row.expectedRounding;
        EXPECT_EQ(values->number.roundingType, row.expectedRounding);
    }
    RDFieldFormat damaged;
    // A rounding of 99 exists nowhere in the enumeration. As the default value of a formula it is
    // limited to the finest rounding, ten places, instead of making the evaluation fail.
    damaged.number.change().roundingType = VXRoundingType {99};
    damaged.number.setConditionFormula(
        &condition(RDFormattingKind::roundingType, RDResultKind::number, u"DefaultAttribute"),
        RDFormattingKind::roundingType);
    EXPECT_EQ(evaluate(damaged, RDValueType::number)->number.roundingType, vxRoundToTenBillionth);

    // What a formula gives is treated more strictly than a stored value: a fraction and numbers
    // beyond either end of the range are errors and are not limited.
    for (const char16_t* wrong : {u"2.5", u"11", u"-7"}) {
        RDFieldFormat format;
        format.number.setConditionFormula(
            &condition(RDFormattingKind::roundingType, RDResultKind::number, wrong), RDFormattingKind::roundingType);
        EXPECT_EQ(
            format.evaluateConditionFormulas(report.evaluation(), RDValueType::number).code(), codes::badFormulaResult);
    }
}

TEST_F(FieldFormat, datesOfTheLocaleComeWhole)
{
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    RDFieldFormat format;
    format.date.change().windowsDefaultType = vxNotUsingWindowsDefaults;
    // The 9 is no date order. As long as the evaluation succeeds, this formula can't have been
    // asked.
    format.date.setConditionFormula(&condition(RDFormattingKind::dateOrder, RDResultKind::dateOrder, u"9"),
        RDFormattingKind::dateOrder); // would fail
    auto decide = [&](const char16_t* text) {
        format.date.setConditionFormula(
            &condition(RDFormattingKind::windowsDefaultType, RDResultKind::windowsDefaultType, text),
            RDFormattingKind::windowsDefaultType);
    };
    // With 1 the whole date part comes from the locale's short format, and with 0 from the long
    // one. In both cases the other date formulas are skipped.
    decide(u"1");
    EXPECT_EQ(evaluate(format, RDValueType::date)->date, defaults.getLocaleFormats().date);
    decide(u"0");
    EXPECT_EQ(evaluate(format, RDValueType::dateTime)->date, defaults.getLocaleLongDateFormats().date);
    // With 2 the locale isn't used, so the other formulas count again and the bad date order makes
    // the evaluation fail.
    decide(u"2");
    EXPECT_EQ(format.evaluateConditionFormulas(report.evaluation(), RDValueType::date).code(), codes::badFormulaResult);
    // Null removes the formula. The one that remains gives 2, which is the plain value already, so
    // the same handle comes back.
    format.date.setConditionFormula(nullptr, RDFormattingKind::dateOrder);
    EXPECT_EQ(evaluate(format, RDValueType::date), format.getValues());
}

TEST_F(FieldFormat, formulasOfAmountsFollowToNumbers)
{
    RDFieldFormat format;
    format.currency.setConditionFormula(
        &condition(RDFormattingKind::decimalPlaces, RDResultKind::number, u"4"), RDFormattingKind::decimalPlaces);
    // Going over to a string and back isn't a change from an amount to a number, so the formula
    // stays with the currency part.
    for (const RDValueType type : {RDValueType::currency, RDValueType::string, RDValueType::currency})
        format.fitTo(type);
    EXPECT_TRUE(format.number.getFormulas().isEmpty());
    // Now the formula goes along to the number part and must survive further changes among
    // numbers, as well as the way back to currency.
    for (const RDValueType type : {RDValueType::number, RDValueType::int32s, RDValueType::number}) {
        format.fitTo(type);
        EXPECT_EQ(evaluate(format, type)->number.decimalPlaces, 4);
    }
    format.fitTo(RDValueType::currency);
    EXPECT_EQ(evaluate(format, RDValueType::currency)->currency.decimalPlaces, 4);
}

TEST_F(FieldFormat, keepsWhatWasChosenWhenTheValuesChange)
{
    using enum RDValueType;
    using enum RDFormatBasis::Unit;
    RDFieldFormat format;
    format.applyDefault(currency);
    format.currency.change().setDecimalPlaces(3);
    format.currency.change().negativeType = vxTrailingMinus;
    format.common.change().useSystemDefaults = false;
    // A copy by value, so it keeps the choices while the format goes through the types below.
    const RDFieldFormatInstance chosen = format.get();

    // A count takes no currency symbol and no decimals, whatever was chosen for the amount. The
    // way of showing negative numbers fits any number and is carried over.
    format.fitTo({int32s, count}); // neither money nor parts of one
    EXPECT_EQ(format.number->currencySymbolType, vxCSTNoSymbol);
    EXPECT_EQ(format.number->decimalPlaces, 0);
    EXPECT_EQ(format.number->negativeType, vxTrailingMinus);
    format.fitTo({number, percentage});
    EXPECT_EQ(format.number->currencySymbol, u"%");
    EXPECT_EQ(format.number->decimalPlaces, 2);
    format.fitTo(date);
    EXPECT_EQ(format.date.get(), defaultsOfType(date).date);
    EXPECT_TRUE(format.common->useSystemDefaults);
    // The adaptations for count, percentage and date must not have reached the currency part: with
    // the type back, all choices are there again, the common ones included.
    format.fitTo(currency);
    EXPECT_EQ(format.currency.get(), chosen.currency);
    EXPECT_EQ(format.common.get(), chosen.common);

    // Unlike a count, a plain number keeps the three places. What is then changed in the number
    // part goes back to currency with the next fitTo().
    format.fitTo(number); // of the same amounts
    EXPECT_EQ(format.number->decimalPlaces, 3);
    EXPECT_EQ(format.number->currencySymbolType, vxCSTNoSymbol);
    format.number.change().suppressIfZero = true;
    format.fitTo(currency);
    EXPECT_TRUE(format.currency->suppressIfZero);
    EXPECT_EQ(format.currency->decimalPlaces, 3);

    format.fitTo(date);
    format.date.change().firstSeparator = u"#";
    format.common.change().useSystemDefaults = false;
    // Date and date with time share the date part, so its separator stays. The time part wasn't in
    // use before and starts from the defaults.
    format.fitTo(dateTime);
    EXPECT_EQ(format.date->firstSeparator, u"#");
    EXPECT_EQ(format.time.get(), defaultsOfType(dateTime).time);
}

// A condition that is compiled may bring the shown formula along, whose new type changes the format at once.
TEST_F(FieldFormat, changesWhileConditionsAreCompiled)
{
    class Owner final : public KTObject {
    public:
        // Runs in the middle of the operation under test, as soon as compiling changes the type of
        // the shown formula. fitTo() then replaces formulas in the format that is just being
        // copied, attached or set, so that operation can't rely on what it read before compiling.
        void dependeeChanged(KTObject&, const KTChange& change) override
        {
            const auto* changed = change.as<ValueTypeChanged>();
            if (!changed)
                return;
            format.fitTo(shown->getValueType());
        }
        RDFieldFormat format;
        RDFieldUse<RDFormulaFieldDefinition> shown {*this};
    };
    const struct {
        const char* name;
        std::function<void(Owner&)> compile;
        std::size_t conditions; // of the amount, and the one that is set
    } cases[] = {
        {"copy", [](Owner& owner) { RDFieldFormat copy = owner.format; }, 1},
        {"attach", [](Owner& owner) { (void)owner.format.attachConditionFormulas(owner.shown.get()); }, 1},
        {"set",
            [&](Owner& owner) {
                owner.format.number.setConditionFormula(
                    &condition(RDFormattingKind::negativeType, RDResultKind::negativeType, u"{@Shown}"),
                    RDFormattingKind::negativeType);
            },
            2},
        {"set anew",
            [&](Owner& owner) {
                owner.format.number.setConditionFormula(
                    &condition(RDFormattingKind::useThousandsSeparators, RDResultKind::boolean, u"{@Shown} > 0"),
                    RDFormattingKind::useThousandsSeparators);
            },
            2},
    };
    for (const auto& test : cases) {
        Owner owner;
        owner.shown.set(&report.formula(u"Shown", u"CCur (1)"));
        owner.format.fitTo(RDValueType::currency);
        owner.format.currency.setConditionFormula(
            &condition(RDFormattingKind::decimalPlaces, RDResultKind::number, u"3"), RDFormattingKind::decimalPlaces);
        // These three refer to the shown formula, so compiling one of them compiles that as well.
        // They give way when fitTo() brings the formula of the amount over to the number part.
        for (RDFormattingKind kind : {RDFormattingKind::suppressIfZero, RDFormattingKind::useThousandsSeparators,
                 RDFormattingKind::useLeadingZero})
            owner.format.number.setConditionFormula(&condition(kind, RDResultKind::boolean, u"{@Shown} > 0"), kind);
        // The new text turns the type from currency to number, but this shows only when something
        // compiles the formula. Without the bracket it would happen here and not inside the
        // operation under test.
        report.definition.beginChangingReportStructure(); // nothing is compiled meanwhile
        owner.shown->setFormulaText(u"1", FLSyntax::vortane);
        endChange(report);
        test.compile(owner);
        // Proves that the operation really did compile the shown formula. Otherwise the counts
        // below would say nothing about a change in between.
        EXPECT_EQ(owner.shown->getValueType(), RDValueType::number) << test.name;
        std::size_t conditions = 0;
        // Of the three conditions none may be left: one remains for the copy and the attachment,
        // two after setting. In the last case the kind set is one of the three, and the new
        // formula must not be lost with the old one.
        for (const RDFormatProperty& property : RDNumericFieldFormatInstance::getProperties())
            conditions += owner.format.number.getConditionFormula(property.formula.kind) ? 1 : 0;
        EXPECT_EQ(conditions, test.conditions) << test.name;
    }
}

TEST_F(FieldFormat, partsByFormulaKind)
{
    RDFieldFormat format;
    // The same kind leads to different parts depending on the type, while a kind that belongs to
    // the date alone finds its part even for currency. A kind from the border finds none.
    EXPECT_EQ(format.getPart(RDFormattingKind::decimalPlaces, RDValueType::number), &format.number);
    EXPECT_EQ(format.getPart(RDFormattingKind::decimalPlaces, RDValueType::currency), &format.currency);
    EXPECT_EQ(format.getPart(RDFormattingKind::windowsDefaultType, RDValueType::currency), &format.date);
    EXPECT_EQ(format.getPart(RDFormattingKind::leftLineStyle, RDValueType::number), nullptr);

    // Customising a number switches off the system defaults but leaves the date part alone. For a
    // time, the date part must stop following the system too.
    format.markCustomised(RDValueType::number);
    EXPECT_FALSE(format.common->useSystemDefaults);
    EXPECT_EQ(format.date->windowsDefaultType, vxUseWindowsShortDate);
    format.markCustomised(RDValueType::time);
    EXPECT_EQ(format.date->windowsDefaultType, vxNotUsingWindowsDefaults);
}

TEST_F(FieldFormat, recordsForReadersOfPages)
{
    auto typesOf = [&](bool withTypedParts) {
        TestArchive archive(report);
        EXPECT_TRUE(storeEncapsulated(archive.toWrite(), {}, withTypedParts).succeeded());
        KTRecordArchive& reader = archive.toRead();
        std::vector<std::uint16_t> types;
        KTRecordType type;
        std::uint16_t version = 0;
        // Ends when no further header can be read. The rest of each record has to be skipped
        // first, or its content would be taken for the next header.
        for (std::uint32_t length = 0; reader.loadTSLVHeader(type, version, length).succeeded();) {
            types.push_back(static_cast<std::uint16_t>(type.as<PageRecordType>()));
            EXPECT_EQ(version, 0x0550);
            EXPECT_TRUE(reader.skipRestOfRecord().succeeded());
        }
        return types;
    };
    // The order counts as much as the types. Without the typed parts, three of the ten records
    // remain, in the same order.
    EXPECT_EQ(typesOf(true), (std::vector<std::uint16_t> {16, 18, 19, 19, 25, 22, 23, 24, 21, 17}));
    EXPECT_EQ(typesOf(false), (std::vector<std::uint16_t> {16, 21, 17}));
}
