#include "values/RDNewObjectFormats.h"

#include "platform/files/Settings.h"
#include "values/RDFormatProperty.h"

namespace {

using Names = std::span<const std::u16string_view>;

// A setting and the property that it gives: a name from a list, else a number or a text, as the property has it.
struct Setting {
    const char16_t* key;
    std::string_view property;
    Names names = {};
    int firstValue = 0; // that of the first name
};

} // namespace

static constexpr std::u16string_view section = u"NewObject";

static void readSettings(std::u16string_view prefix, std::span<const Setting> settings,
    std::span<const RDFormatProperty> properties, void* format)
{
    for (const Setting& setting : settings) {
        const KTString name = KTString(prefix) + setting.key;
        const RDFormatProperty& property = *std::ranges::find(
            properties, setting.property, [](const RDFormatProperty& row) { return std::string_view(row.field.name); });
        if (!property.getNumber) {
            KTString& text = *static_cast<KTString*>(property.field.find(format));
            text = plat::getProfileText(section, name, text);
        } else if (setting.names.empty()) {
            auto number = static_cast<std::int32_t>(property.getNumber(format));
            property.setNumber(format, plat::getProfileInt(section, name, number));
        } else {
            const std::u16string text = plat::getProfileText(section, name, u"");
            auto found = std::ranges::find(setting.names, text);
            if (found != setting.names.end())
                property.setNumber(format, found - setting.names.begin() + setting.firstValue);
        }
    }
}

static constexpr std::u16string_view noYes[] = {u"No", u"Yes"};

static bool readFlag(std::u16string_view prefix, const char16_t* key, bool fallback)
{
    const bool isOther = plat::getProfileText(section, KTString(prefix) + key, u"") == noYes[!fallback];
    return isOther ? !fallback : fallback;
}

void readNewObjectFormat(std::u16string_view prefix, RDCommonFieldFormatInstance& format)
{
    static constexpr Setting settings[] = {
        {u"SuppressIfDuplicate", "suppressIfDuplicated", noYes},
        {u"UseSystemDefaults", "useSystemDefaults", noYes},
    };
    readSettings(prefix, settings, format.getProperties(), &format);
}

void readNewObjectFormat(std::u16string_view prefix, RDNumericFieldFormatInstance& format)
{
    static constexpr std::u16string_view negativeTypes[] = {u"None", u"Leading", u"Trailing", u"Bracketed"};
    static constexpr std::u16string_view roundingTypes[] = {u"None", u"0.0000000001", u"0.000000001", u"0.00000001",
        u"0.0000001", u"0.000001", u"0.00001", u"0.0001", u"0.001", u"0.01", u".1", u"1", u"10", u"100", u"1000",
        u"10000", u"100000", u"1000000"};
    static constexpr std::u16string_view symbolTypes[] = {u"None", u"Fixed", u"Float"};
    static constexpr Setting settings[] = {
        {u"AccountingFormat", "auxiliaryFlag", noYes},
        {u"SuppressIfZero", "suppressIfZero", noYes},
        {u"NegativeType", "negativeType", negativeTypes},
        {u"ReverseSign", "displayReverseSign", noYes},
        {u"ThousandSeparator", "useThousandsSeparators", noYes},
        {u"LeadingZero", "useLeadingZero", noYes},
        {u"DecimalPlaces", "decimalPlaces"},
        {u"RoundingType", "roundingType", roundingTypes},
        {u"SymbolType", "currencySymbolType", symbolTypes},
        {u"OneSymbolPerPage", "useOneSymbolPerPage", noYes},
        {u"ThousandSymbol", "thousandSymbol"},
        {u"DecimalSymbol", "decimalSymbol"},
        {u"Symbol", "currencySymbol"},
        {u"AllowFieldClipping", "allowFieldClipping", noYes},
        {u"ZeroValue", "zeroValueString"},
    };
    readSettings(prefix, settings, format.getProperties(), &format);

    // What this setting calls outside is inside everywhere else.
    const bool isLeading = readFlag(prefix, u"LeftCurrency", format.isCurrencyLeading());
    const bool isInside = readFlag(prefix, u"CurrencyOutsideNegative", format.isCurrencyInsideNegative());
    format.setCurrencyPosition(isLeading, isInside);
}

void readNewObjectFormat(std::u16string_view prefix, RDBooleanFieldFormatInstance& format)
{
    static constexpr std::u16string_view outputTypes[] = {u"TrueFalse", u"TF", u"YesNo", u"YN", u"10"};
    static constexpr Setting settings[] = {{u"OutputType", "booleanOutputType", outputTypes}};
    readSettings(prefix, settings, format.getProperties(), &format);
}

void readNewObjectFormat(std::u16string_view prefix, RDDateFieldFormatInstance& format)
{
    static constexpr std::u16string_view windowsTypes[] = {u"LongDate", u"ShortDate", u"None"};
    static constexpr std::u16string_view orders[] = {u"YMD", u"DMY", u"MDY"};
    static constexpr std::u16string_view calendars[] = {u"Gregorian", u"GregorianEnglish", u"Japanese"};
    static constexpr std::u16string_view shortLong[] = {u"Short", u"Long", u"None"};
    static constexpr std::u16string_view months[] = {u"Numeric", u"Leading", u"Short", u"Long", u"None"};
    static constexpr std::u16string_view days[] = {u"Numeric", u"Leading", u"None"};
    static constexpr std::u16string_view positions[] = {u"Leading", u"Trailing"};
    static constexpr Setting settings[] = {
        {u"WindowsDefaultType", "windowsDefaultType", windowsTypes},
        {u"Order", "dateOrder", orders},
        {u"CalendarType", "calendarType", calendars, vxGregorianCalendar},
        {u"EraType", "eraType", shortLong},
        {u"YearType", "yearType", shortLong},
        {u"MonthType", "monthType", months},
        {u"DayType", "dayType", days},
        {u"LeadingDayType", "dayOfWeekType", shortLong}, // an older name
        {u"DayOfWeekType", "dayOfWeekType", shortLong},
        {u"Separator0", "prefixSeparator"},
        {u"Separator1", "firstSeparator"},
        {u"Separator2", "secondSeparator"},
        {u"Separator3", "suffixSeparator"},
        {u"LeadingDaySeparator", "dayOfWeekSeparator"}, // an older name
        {u"DayOfWeekSeparator", "dayOfWeekSeparator"},
        {u"DayOfWeekPosition", "dayOfWeekPosition", positions},
    };
    readSettings(prefix, settings, format.getProperties(), &format);
}

void readNewObjectFormat(std::u16string_view prefix, RDTimeFieldFormatInstance& format)
{
    static constexpr std::u16string_view bases[] = {u"12Hour", u"24Hour"};
    static constexpr std::u16string_view places[] = {u"Before", u"After"};
    static constexpr std::u16string_view numbers[] = {u"Numeric", u"NoZero", u"None"};
    static constexpr Setting settings[] = {
        {u"TimeBase", "timeBase", bases},
        {u"AMPMType", "amPmType", places},
        {u"HourType", "hourType", numbers},
        {u"MinuteType", "minuteType", numbers},
        {u"SecondType", "secondType", numbers},
        {u"PMString", "pmString"},
        {u"AMString", "amString"},
        {u"MinuteSecondSeparator", "minuteSecondSeparator"},
        {u"HourMinuteSeparator", "hourMinuteSeparator"},
    };
    readSettings(prefix, settings, format.getProperties(), &format);
}

void readNewObjectFormat(std::u16string_view prefix, RDDateTimeFieldFormatInstance& format)
{
    static constexpr std::u16string_view orders[] = {u"DateThenTime", u"TimeThenDate", u"DateOnly", u"TimeOnly"};
    static constexpr Setting settings[] = {
        {u"DateTimeOrder", "dateTimeOrder", orders},
        {u"SeparatorString", "dateTimeSeparator"},
    };
    readSettings(prefix, settings, format.getProperties(), &format);
}

void readNewObjectFormat(std::u16string_view prefix, RDStringFieldFormatInstance& format)
{
    static constexpr std::u16string_view offOn[] = {u"Off", u"On"};
    static constexpr std::u16string_view interpretations[] = {u"Uninterpreted", u"RTF", u"HTML"};
    static constexpr Setting settings[] = {
        {u"WordWrap", "wordWrap", offOn},
        {u"FirstLineIndent", "firstLineIndent"},
        {u"LeftIndent", "leftIndent"},
        {u"RightIndent", "rightIndent"},
        {u"MaxNLines", "maxNumberOfLines"},
        {u"TextInterpretation", "textInterpretation", interpretations},
    };
    readSettings(prefix, settings, format.getProperties(), &format);
}

bool useCurrencySymbolFromClient()
{
    std::optional<std::u16string> text =
        plat::readSetting(plat::SettingsRoot::user, u"Locale", u"UseCurrencySymbolFromClient");
    return text && KTString(*text).equalsNoCase(u"yes");
}
