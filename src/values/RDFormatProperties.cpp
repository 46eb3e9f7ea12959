// The properties of each format, in the order in which their formulas are evaluated, and the order in its record.
#include "ktlib/archive/RecordType.h"
#include "values/RDFieldFormatInstance.h"
#include "values/RDFormatProperty.h"

using Kind = RDFormattingKind;

// Suits only properties without number functions, since the cast to a string is unchecked. The
// const_cast lets one function serve reading and writing; copyValue writes only to the format that
// it got as non-const.
static KTString& textIn(const RDFormatProperty& property, const void* format)
{
    return *static_cast<KTString*>(property.field.find(const_cast<void*>(format)));
}

// Both formats must be of the struct that the property's table describes, because they arrive as
// untyped pointers. A missing getNumber marks a text property.
bool valuesDiffer(const RDFormatProperty& property, const void* format, const void* other)
{
    if (property.getNumber)
        return property.getNumber(format) != property.getNumber(other);
    return textIn(property, format) != textIn(property, other);
}

// Numbers go through setNumber, not straight into the field, so copying one property can change
// another: copying roundingType 8 (3 decimals) into a format with 2 places raises these to 3.
void copyValue(const RDFormatProperty& property, void* format, const void* source)
{
    if (property.setNumber)
        property.setNumber(format, property.getNumber(source));
    else
        textIn(property, format) = textIn(property, source);
}

// Returns the combined bits of the properties that differ, or 0 if none does. Properties may share
// a bit, which then says only that at least one of them differs. A property whose change is 0 is
// passed over, so its differences go unreported.
std::uint32_t findChanges(std::span<const RDFormatProperty> properties, const void* format, const void* other)
{
    std::uint32_t changes = 0;
    for (const RDFormatProperty& property : properties) {
        if (property.change != 0 && valuesDiffer(property, format, other))
            changes |= property.change;
    }
    return changes;
}

// --- Common

using Common = RDCommonFieldFormatInstance;

// The names serve as keys for inRecordOrder below, so a renamed property must be renamed in both
// places.
static constexpr RDFormatProperty commonProperties[] = {
    property<&Common::useSystemDefaults>("useSystemDefaults", 0x1),
    property<&Common::suppressIfDuplicated>(
        "suppressIfDuplicated", 0x2, flagCondition(Kind::suppressIfDuplicated, 0x10000)),
};

std::span<const RDFormatProperty> Common::getProperties() { return commonProperties; }

KTRecordLayout Common::layout()
{
    // The order here is that of the record and is independent of the table: suppressIfDuplicated
    // comes first in the record but second in the table. Moving a name changes how stored records
    // are read.
    static constexpr auto fields = inRecordOrder(commonProperties, {"suppressIfDuplicated", "useSystemDefaults"});
    return {.type = RecordType::commonFormatValues, .level = 1, .fields = fields};
}

// --- Numeric

using Numeric = RDNumericFieldFormatInstance;

// Goes through the member function so that the value is clamped to 0 to 10 and the rounding
// follows. A plain write to decimalPlaces could leave a rounding finer than the places shown.
static void setNumericDecimals(void* format, std::int64_t decimals)
{
    static_cast<Numeric*>(format)->setDecimalPlaces(decimals);
}

// A type of 0 is valid here and means rounding to the places that are shown. A type finer than the
// shown places raises them.
static void setNumericRounding(void* format, std::int64_t type)
{
    static_cast<Numeric*>(format)->setRoundingType(static_cast<VXRoundingType>(type));
}

// Its record holds the decimal places first, and both are brought in line as soon as they are there.
static constexpr KTRecordKind roundingKind {
    [](KTRecordArchive& archive, const void* format) {
        // Only the rounding in effect is stored. chosenRounding has no entry in the table;
        // setRoundingType works it out again on loading.
        return archive.storeEnum(static_cast<const Numeric*>(format)->roundingType);
    },
    [](KTRecordArchive& archive, void* object) {
        Numeric& format = *static_cast<Numeric*>(object);
        // Remembered because setRoundingType may raise the places, and the stored number has to
        // win in the end.
        const std::uint16_t decimals = format.decimalPlaces;
        VXRoundingType type {};
        TRY(archive.loadEnum(type));
        // Has to precede setRoundingType, which compares the type with the current places to
        // decide whether it counts as a choice.
        format.setDecimalPlaces(decimals); // now within the limits
        format.setRoundingType(type);
        // Undoes a raise by a rounding that is too fine. With 2 places and type 8 (3 decimals)
        // stored, the call above raises the places to 3; this one returns them to 2 and the
        // rounding to 9. A coarser type such as 11 is left as it is.
        format.setDecimalPlaces(decimals);
        return success;
    },
    [](KTString& out, const void* format) {
        dumpValue(out, std::int64_t {static_cast<const Numeric*>(format)->roundingType});
    },
};

// Works on a copy, so it can wrap an entry while a constexpr table is being built. The functions
// for reading and storing stay those of the given property.
static constexpr RDFormatProperty withSetter(RDFormatProperty property, void (*set)(void*, std::int64_t))
{
    property.setNumber = set;
    return property;
}

// Its formula gives decimals. A code that isn't known, from a damaged file, keeps all of them.
static std::int64_t convertRounding(std::int64_t number)
{
    // Subtracting from 11 is its own inverse, so the same step turns decimals into a code and a
    // code into decimals: 2 gives 9 and 9 gives 2, while -6 gives 17 (millions) and 17 gives -6.
    // The accepted range therefore spans both, from -6 to 17.
    const bool isKnown = number >= vxRoundToUnit - vxRoundToMillion && number <= vxRoundToMillion;
    return isKnown ? vxRoundToUnit - number : Numeric::mostDecimalPlaces;
}

static constexpr RDFormatProperty roundingProperty()
{
    // The limits -6 and 10 count decimals, not codes: from rounding to millions up to ten places
    // after the separator.
    RDFormatProperty result = property<&Numeric::roundingType>(
        "roundingType", 0x80, {Kind::roundingType, 0x400000, -6, 10, &convertRounding});
    result.field.kind = &roundingKind;
    // The functions of roundingKind cast their pointer to the whole numeric format, since they
    // need decimalPlaces too. They would touch the wrong memory if this gave the address of
    // roundingType, so kind and find must be changed together.
    result.field.find = [](void* format) { return format; };
    return withSetter(result, setNumericRounding);
}

// decimalPlaces has to stay ahead of roundingType for copying one by one. Taking 0 places and type
// 11 in this order leaves no explicit choice, so the rounding later follows the places; the other
// way round, 11 would be remembered as chosen and outlast a change to 2 places. The bits of values
// and formulas together use up all 32, and the two auxiliary texts share one, so findChanges can't
// tell them apart.
static constexpr RDFormatProperty numericProperties[] = {
    property<&Numeric::auxiliaryFlag>("auxiliaryFlag", 0x1),
    property<&Numeric::suppressIfZero>("suppressIfZero", 0x2, flagCondition(Kind::suppressIfZero, 0x10000)),
    property<&Numeric::negativeType>("negativeType", 0x4, {Kind::negativeType, 0x20000, 0, 3}),
    property<&Numeric::displayReverseSign>("displayReverseSign", 0x8, flagCondition(Kind::reverseSign, 0x40000)),
    property<&Numeric::useThousandsSeparators>(
        "useThousandsSeparators", 0x10, flagCondition(Kind::useThousandsSeparators, 0x80000)),
    property<&Numeric::useLeadingZero>("useLeadingZero", 0x20, flagCondition(Kind::useLeadingZero, 0x100000)),
    withSetter(property<&Numeric::decimalPlaces>("decimalPlaces", 0x40, {Kind::decimalPlaces, 0x200000, 0, 10}),
        setNumericDecimals),
    roundingProperty(),
    property<&Numeric::currencySymbolType>("currencySymbolType", 0x100, {Kind::currencySymbolType, 0x800000, 0, 2}),
    property<&Numeric::useOneSymbolPerPage>(
        "useOneSymbolPerPage", 0x200, flagCondition(Kind::oneSymbolPerPage, 0x1000000)),
    property<&Numeric::currencyPosition>("currencyPosition", 0x400, {Kind::currencyPosition, 0x2000000, 0, 3}),
    property<&Numeric::thousandSymbol>("thousandSymbol", 0x800, textCondition(Kind::thousandSymbol, 0x4000000)),
    property<&Numeric::decimalSymbol>("decimalSymbol", 0x1000, textCondition(Kind::decimalSymbol, 0x8000000)),
    property<&Numeric::currencySymbol>("currencySymbol", 0x2000, textCondition(Kind::currencySymbol, 0x10000000)),
    property<&Numeric::allowFieldClipping>(
        "allowFieldClipping", 0x4000, flagCondition(Kind::allowFieldClipping, 0x20000000)),
    property<&Numeric::zeroValueString>("zeroValueString", 0x8000),
    property<&Numeric::auxiliaryTextFirst>("auxiliaryTextFirst", 0x80000000),
    property<&Numeric::auxiliaryTextSecond>("auxiliaryTextSecond", 0x80000000),
    property<&Numeric::auxiliaryOption>("auxiliaryOption", 0x40000000),
};

std::span<const RDFormatProperty> Numeric::getProperties() { return numericProperties; }

KTRecordLayout Numeric::layout()
{
    // decimalPlaces must come before roundingType, whose loading reads the places from the format.
    // In the opposite order it would work with the places that the format had before, which are 2
    // in a new one.
    static constexpr auto fields = inRecordOrder(numericProperties,
        {"suppressIfZero", "negativeType", "useThousandsSeparators", "useLeadingZero", "decimalPlaces", "roundingType",
            "currencySymbolType", "useOneSymbolPerPage", "currencyPosition", "thousandSymbol", "decimalSymbol",
            "currencySymbol", "allowFieldClipping", "auxiliaryFlag", "displayReverseSign", "zeroValueString",
            "auxiliaryOption", "auxiliaryTextFirst", "auxiliaryTextSecond"});
    return {.type = RecordType::numericFormatValues, .level = 1, .fields = fields};
}

// --- Boolean

static constexpr RDFormatProperty booleanProperties[] = {
    property<&RDBooleanFieldFormatInstance::booleanOutputType>(
        "booleanOutputType", 0x1, {Kind::booleanOutputType, 0x10000, 0, 4}),
};

std::span<const RDFormatProperty> RDBooleanFieldFormatInstance::getProperties() { return booleanProperties; }

KTRecordLayout RDBooleanFieldFormatInstance::layout()
{
    // With a single property, findChanges can give only 0x1 or 0 for this format.
    static constexpr auto fields = inRecordOrder(booleanProperties, {"booleanOutputType"});
    return {.type = RecordType::booleanFormatValues, .level = 1, .fields = fields};
}

// --- Date

using Date = RDDateFieldFormatInstance;

// Reduces the choice between short, long and no locale date to yes or no. Unlisted numbers from a
// file count as yes.
static bool isDateOfLocale(std::int64_t windowsDefaultType) { return windowsDefaultType != vxNotUsingWindowsDefaults; }

// The bits belong to the properties and not to their positions, which is why they don't ascend
// here: dayOfWeekPosition with 0x200 is evaluated before dayOfWeekType with 0x100. When an entry
// moves, its bits must move with it.
static constexpr RDFormatProperty dateProperties[] = {
    property<&Date::windowsDefaultType>(
        "windowsDefaultType", 0x1, {Kind::windowsDefaultType, 0x10000, 0, 2, nullptr, &isDateOfLocale}),
    property<&Date::dateOrder>("dateOrder", 0x2, {Kind::dateOrder, 0x20000, 0, 2}),
    property<&Date::yearType>("yearType", 0x4, {Kind::yearType, 0x40000, 0, 2}),
    property<&Date::monthType>("monthType", 0x8, {Kind::monthType, 0x80000, 0, 4}),
    property<&Date::dayType>("dayType", 0x10, {Kind::dayType, 0x100000, 0, 2}),
    property<&Date::firstSeparator>("firstSeparator", 0x20, textCondition(Kind::dateFirstSeparator, 0x200000)),
    property<&Date::secondSeparator>("secondSeparator", 0x40, textCondition(Kind::dateSecondSeparator, 0x400000)),
    property<&Date::dayOfWeekPosition>("dayOfWeekPosition", 0x200, {Kind::dayOfWeekPosition, 0x2000000, 0, 1}),
    property<&Date::dayOfWeekType>("dayOfWeekType", 0x100, {Kind::dayOfWeekType, 0x1000000, 0, 2}),
    property<&Date::dayOfWeekEnclosure>("dayOfWeekEnclosure", 0x400, {Kind::dayOfWeekEnclosure, 0x4000000, 0, 4}),
    property<&Date::dayOfWeekSeparator>(
        "dayOfWeekSeparator", 0x800, textCondition(Kind::dayOfWeekSeparator, 0x8000000)),
    property<&Date::eraType>("eraType", 0x4000, {Kind::eraType, 0x40000000, 0, 2}),
    property<&Date::calendarType>("calendarType", 0x1000, {Kind::calendarType, 0x10000000, 0, 12}),
    property<&Date::prefixSeparator>("prefixSeparator", 0x2000, textCondition(Kind::datePrefixSeparator, 0x20000000)),
    property<&Date::suffixSeparator>("suffixSeparator", 0x80, textCondition(Kind::dateSuffixSeparator, 0x800000)),
};

std::span<const RDFormatProperty> Date::getProperties() { return dateProperties; }

KTRecordLayout Date::layout()
{
    // windowsDefaultType leads the table but is sixth in the record, and the position and
    // enclosure of the weekday come last. A new property needs an entry in the table as well as a
    // place here.
    static constexpr auto fields = inRecordOrder(dateProperties,
        {"dateOrder", "yearType", "monthType", "dayType", "dayOfWeekType", "windowsDefaultType", "eraType",
            "calendarType", "prefixSeparator", "firstSeparator", "secondSeparator", "suffixSeparator",
            "dayOfWeekSeparator", "dayOfWeekPosition", "dayOfWeekEnclosure"});
    return {.type = RecordType::dateFormatValues, .level = 2, .fields = fields};
}

// --- Time

using Time = RDTimeFieldFormatInstance;

// Each formula's bit is the value's bit shifted left by 16, as in 0x40 and 0x400000 for amString,
// so the two sets can't collide.
static constexpr RDFormatProperty timeProperties[] = {
    property<&Time::timeBase>("timeBase", 0x1, {Kind::timeBase, 0x10000, 0, 1}),
    property<&Time::amPmType>("amPmType", 0x2, {Kind::amPmType, 0x20000, 0, 1}),
    property<&Time::hourType>("hourType", 0x4, {Kind::hourType, 0x40000, 0, 2}),
    property<&Time::minuteType>("minuteType", 0x8, {Kind::minuteType, 0x80000, 0, 2}),
    property<&Time::secondType>("secondType", 0x10, {Kind::secondType, 0x100000, 0, 2}),
    property<&Time::hourMinuteSeparator>(
        "hourMinuteSeparator", 0x100, textCondition(Kind::hourMinuteSeparator, 0x1000000)),
    property<&Time::minuteSecondSeparator>(
        "minuteSecondSeparator", 0x80, textCondition(Kind::minuteSecondSeparator, 0x800000)),
    property<&Time::amString>("amString", 0x40, textCondition(Kind::amString, 0x400000)),
    property<&Time::pmString>("pmString", 0x20, textCondition(Kind::pmString, 0x200000)),
};

std::span<const RDFormatProperty> Time::getProperties() { return timeProperties; }

KTRecordLayout Time::layout()
{
    // Here the texts for morning and afternoon precede the separators, while the table has them
    // after.
    static constexpr auto fields = inRecordOrder(timeProperties,
        {"timeBase", "amPmType", "hourType", "minuteType", "secondType", "amString", "pmString", "hourMinuteSeparator",
            "minuteSecondSeparator"});
    return {.type = RecordType::timeFormatValues, .level = 1, .fields = fields};
}

// --- Date-time

using DateAndTime = RDDateTimeFieldFormatInstance;

// The upper limit 3 is timeOnly, the last value of RDDateTimeOrder, so it has to grow with that
// enumeration.
static constexpr RDFormatProperty dateTimeProperties[] = {
    property<&DateAndTime::dateTimeOrder>("dateTimeOrder", 0x1, {Kind::dateTimeOrder, 0x10000, 0, 3}),
    property<&DateAndTime::dateTimeSeparator>(
        "dateTimeSeparator", 0x2, textCondition(Kind::dateTimeSeparator, 0x20000)),
};

std::span<const RDFormatProperty> DateAndTime::getProperties() { return dateTimeProperties; }

KTRecordLayout DateAndTime::layout()
{
    static constexpr auto fields = inRecordOrder(dateTimeProperties, {"dateTimeOrder", "dateTimeSeparator"});
    return {.type = RecordType::dateTimeFormatValues, .level = 1, .fields = fields};
}

// --- String

using String = RDStringFieldFormatInstance;

// The limits span the whole range of 32 bits, so negative lengths are within them, as a hanging
// first line needs.
static constexpr RDConditionFormula lengthFormula(RDFormattingKind kind) { return {kind, 0, INT32_MIN, INT32_MAX}; }

// The three indents share 0x2, and the line spacing shares 0x4 with its type, which decides
// whether the number means twips or a factor. A change of leftIndent alone and a change of all
// three indents both give 0x2. The limit of maxNumberOfLines is the largest number that its 16-bit
// field can hold.
static constexpr RDFormatProperty stringProperties[] = {
    property<&String::wordWrap>("wordWrap", 0x1, {Kind::wordWrap, 0, 0, 1}),
    property<&String::firstLineIndent>("firstLineIndent", 0x2, lengthFormula(Kind::firstLineIndent)),
    property<&String::leftIndent>("leftIndent", 0x2, lengthFormula(Kind::leftIndent)),
    property<&String::rightIndent>("rightIndent", 0x2, lengthFormula(Kind::rightIndent)),
    property<&String::maxNumberOfLines>("maxNumberOfLines", 0x10, {Kind::maxNumberOfLines, 0, 0, UINT16_MAX}),
    property<&String::textInterpretation>("textInterpretation", 0x20, {Kind::textInterpretation, 0x10000, 0, 2}),
    property<&String::readingOrder>("readingOrder", 0x40, {Kind::readingOrder, 0x20000, 0, 1}),
    property<&String::lineSpacing>("lineSpacing", 0x4),
    property<&String::lineSpacingType>("lineSpacingType", 0x4),
    property<&String::characterSpacing>("characterSpacing", 0x8),
};

std::span<const RDFormatProperty> String::getProperties() { return stringProperties; }

KTRecordLayout String::layout()
{
    // lineSpacingType is stored before lineSpacing, the reverse of the table, and readingOrder
    // comes last.
    static constexpr auto fields = inRecordOrder(stringProperties,
        {"wordWrap", "firstLineIndent", "leftIndent", "rightIndent", "maxNumberOfLines", "textInterpretation",
            "lineSpacingType", "lineSpacing", "characterSpacing", "readingOrder"});
    return {.type = RecordType::stringFormatValues, .level = 1, .fields = fields};
}
