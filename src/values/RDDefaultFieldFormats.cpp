#include "values/RDDefaultFieldFormats.h"

#include "ktlib/base/KTText.h"
#include "platform/locale/DateText.h"
#include "values/RDFormatProperty.h"
#include "values/RDNewObjectFormats.h"

using plat::LocaleItem;

// --- The one for the process

static std::mutex instanceLock;
static std::unique_ptr<const RDDefaultFieldFormats> instanceOwner; // guarded by the lock
static std::atomic<const RDDefaultFieldFormats*> instance;

const RDDefaultFieldFormats& RDDefaultFieldFormats::getInstance()
{
    if (auto* made = instance.load(std::memory_order_acquire)) [[likely]]
        return *made;
    const std::scoped_lock guard(instanceLock);
    if (!instanceOwner)
        instanceOwner = std::make_unique<RDDefaultFieldFormats>();
    instance.store(instanceOwner.get(), std::memory_order_release);
    return *instanceOwner;
}

void RDDefaultFieldFormats::releaseInstance()
{
    const std::scoped_lock guard(instanceLock);
    instance.store(nullptr, std::memory_order_release);
    instanceOwner.reset();
}

// --- Reading the locale

static KTString readText(plat::LocaleId locale, LocaleItem item, const char16_t* fallback)
{
    std::optional<std::u16string> text = plat::getLocaleItem(locale, item);
    if (!text)
        text = plat::getLocaleItem(plat::systemDefaultLocale, item);
    return text ? KTString(*std::move(text)) : KTString(fallback);
}

static int readNumber(plat::LocaleId locale, LocaleItem item, int fallback)
{
    const KTString text = readText(locale, item, u"");
    return text.isEmpty() ? fallback : StrToInt(text);
}

// By three digits all the way; formats know no other grouping.
static bool hasSeparators(const KTString& grouping) { return grouping == u"3;0"; }

void RDDefaultFieldFormats::readLocaleNumbers()
{
    RDNumericFieldFormatInstance& format = m_localeFormats.number;
    format.showAndRoundTo(readNumber(m_localeId, LocaleItem::digits, 2));
    format.useLeadingZero = readNumber(m_localeId, LocaleItem::leadingZero, 1) == 1;
    enum NegativeForm : int { brackets, minusFirst, minusAndBlankFirst, minusLast, blankAndMinusLast };
    const int negative = readNumber(m_localeId, LocaleItem::negativeNumber, brackets);
    format.negativeType = negative == minusFirst || negative == minusAndBlankFirst ? vxLeadingMinus
        : negative == minusLast || negative == blankAndMinusLast                   ? vxTrailingMinus
                                                                                   : vxBracketed;
    format.decimalSymbol = readText(m_localeId, LocaleItem::decimalSeparator, u".");
    format.thousandSymbol = readText(m_localeId, LocaleItem::thousandsSeparator, u"");
    format.useThousandsSeparators = hasSeparators(readText(m_localeId, LocaleItem::grouping, u""));
    format.currencySymbol.clear();
}

void RDDefaultFieldFormats::readLocaleCurrency()
{
    // "Inside" is a symbol that has the sign between itself and the number.
    static constexpr struct {
        VXCurrencyPositionType position;
        VXNegativeType negative;
    } forms[] = {
        {vxLeadingCurrencyOutsideNegative, vxBracketed}, // ($1)
        {vxLeadingCurrencyOutsideNegative, vxLeadingMinus}, // -$1
        {vxLeadingCurrencyInsideNegative, vxLeadingMinus}, // $-1
        {vxLeadingCurrencyOutsideNegative, vxTrailingMinus}, // $1-
        {vxTrailingCurrencyOutsideNegative, vxBracketed}, // (1$)
        {vxTrailingCurrencyOutsideNegative, vxLeadingMinus}, // -1$
        {vxTrailingCurrencyInsideNegative, vxTrailingMinus}, // 1-$
        {vxTrailingCurrencyOutsideNegative, vxTrailingMinus}, // 1$-
        {vxTrailingCurrencyOutsideNegative, vxLeadingMinus}, // -1 $
        {vxLeadingCurrencyOutsideNegative, vxLeadingMinus}, // -$ 1
        {vxTrailingCurrencyOutsideNegative, vxTrailingMinus}, // 1 $-
        {vxLeadingCurrencyOutsideNegative, vxTrailingMinus}, // $ 1-
        {vxLeadingCurrencyInsideNegative, vxLeadingMinus}, // $ -1
        {vxTrailingCurrencyInsideNegative, vxTrailingMinus}, // 1- $
        {vxLeadingCurrencyOutsideNegative, vxBracketed}, // ($ 1)
        {vxTrailingCurrencyOutsideNegative, vxBracketed}, // (1 $)
    };
    constexpr std::size_t firstWithBlank = 8;

    RDNumericFieldFormatInstance& format = m_localeFormats.currency;
    format.showAndRoundTo(readNumber(m_localeId, LocaleItem::currencyDigits, 2));
    format.useLeadingZero = readNumber(m_localeId, LocaleItem::leadingZero, 1) == 1;
    auto form = static_cast<std::size_t>(readNumber(m_localeId, LocaleItem::negativeCurrency, 0));
    form = form < std::size(forms) ? form : 0;
    format.currencyPosition = forms[form].position;
    format.negativeType = forms[form].negative;
    format.currencySymbolType = form < firstWithBlank ? vxCSTFloatingSymbol : vxCSTFixedSymbol;

    const plat::LocaleId symbolLocale = useCurrencySymbolFromClient() ? m_localeId : plat::userDefaultLocale;
    format.currencySymbol = readText(symbolLocale, LocaleItem::currencySymbol, u"$");
    enum Placement : int { symbolFirst, symbolLast, symbolAndBlankFirst, blankAndSymbolLast };
    const int placement = readNumber(m_localeId, LocaleItem::currencyPlacement, symbolFirst);
    if (placement == symbolAndBlankFirst)
        format.currencySymbol += u' ';
    else if (placement == blankAndSymbolLast)
        format.currencySymbol = u" " + format.currencySymbol.string();
    format.thousandSymbol = readText(m_localeId, LocaleItem::currencyThousandsSeparator, u"");
    format.decimalSymbol = readText(m_localeId, LocaleItem::currencyDecimalSeparator, u".");
    format.useThousandsSeparators = hasSeparators(readText(m_localeId, LocaleItem::currencyGrouping, u""));
}

void RDDefaultFieldFormats::readLocale()
{
    readLocaleNumbers();
    readLocaleCurrency();

    auto calendar = static_cast<VXDateCalendarType>(readNumber(m_localeId, LocaleItem::calendar, vxGregorianCalendar));
    RDDateFieldFormatInstance& shortDate = m_localeFormats.date;
    shortDate.initialiseFromLocalePattern(readText(m_localeId, LocaleItem::shortDate, u"yy-MM-dd"), calendar);
    shortDate.windowsDefaultType = vxUseWindowsShortDate;
    RDDateFieldFormatInstance& longDate = m_localeLongDateFormats.date;
    longDate.initialiseFromLocalePattern(readText(m_localeId, LocaleItem::longDate, u"dddd, MMMM d, yyyy"), calendar);
    longDate.windowsDefaultType = vxUseWindowsLongDate;

    RDTimeFieldFormatInstance& time = m_localeFormats.time;
    if (!time.setFromTimePicture(readText(m_localeId, LocaleItem::timePicture, u"")))
        time.setFromTimePicture(u"hh:mm:ss");
    time.amString = readText(m_localeId, LocaleItem::am, u"AM");
    time.pmString = readText(m_localeId, LocaleItem::pm, u"PM");

    m_thousandSeparator = readText(m_localeId, LocaleItem::thousandsSeparator, u",");
    m_decimalSeparator = readText(m_localeId, LocaleItem::decimalSeparator, u".");
    m_measurementSystem =
        readNumber(m_localeId, LocaleItem::measure, 0) == 0 ? RDMeasurementSystem::metric : RDMeasurementSystem::us;
}

template <std::size_t count>
static void readNames(plat::LocaleId locale, LocaleItem first, std::array<std::u16string, count>& names)
{
    for (std::size_t i = 0; i < count; ++i)
        names[i] = plat::getLocaleItem(locale, first + static_cast<int>(i)).value_or(u"");
}

static RDDateNames readDateNames(plat::LocaleId locale)
{
    RDDateNames names;
    readNames(locale, LocaleItem::dayNames, names.days);
    readNames(locale, LocaleItem::shortDayNames, names.shortDays);
    readNames(locale, LocaleItem::monthNames, names.months);
    readNames(locale, LocaleItem::shortMonthNames, names.shortMonths);
    for (int month = 0; month < 12; ++month) {
        const std::u16string& name = names.months[static_cast<std::size_t>(month)];
        const bool isOwn = name != plat::getLocaleItem(locale, LocaleItem::monthNames + month, plat::Overrides::ignore);
        names.monthsBesideDay[static_cast<std::size_t>(month)] =
            isOwn ? name : plat::getMonthNameBesideDay(locale, month + 1);
    }
    return names;
}

const RDDateNames& RDDefaultFieldFormats::getDateNames(plat::LocaleId locale) const
{
    return locale == m_localeId ? m_dateNames
                                : m_otherDateNames.get(locale, [locale] { return readDateNames(locale); });
}

// --- The defaults

RDDefaultFieldFormats::RDDefaultFieldFormats(plat::LocaleId locale)
    : m_localeId(locale)
    , m_dateNames(readDateNames(locale))
{
    readLocale();
    readNewObjectFormats();
    followLocale(m_numberFormats, RDValueType::number);
    m_integerFormats = m_numberFormats;
    m_integerFormats.number.showAndRoundTo(0);
    followLocale(m_currencyFormats, RDValueType::currency);
    followLocale(m_booleanFormats, RDValueType::boolean);
    followLocale(m_textFormats, RDValueType::string);
    followLocale(m_dateFormats, RDValueType::date);
    followLocale(m_timeFormats, RDValueType::time);
    followLocale(m_dateTimeFormats, RDValueType::dateTime);
    for (const RDValueType type : {RDValueType::number, RDValueType::currency, RDValueType::boolean, RDValueType::date,
             RDValueType::time, RDValueType::dateTime})
        copyTypedFieldFormat(*getFieldFormatForValueType(type), m_textFormats, type);
}

void RDDefaultFieldFormats::readNewObjectFormats()
{
    auto read = [](std::u16string_view prefix, auto&... parts) { (readNewObjectFormat(prefix, parts), ...); };
    read(u"Numeric", m_numberFormats.common, m_numberFormats.number);
    read(u"Currency", m_currencyFormats.common, m_currencyFormats.currency);
    read(u"Boolean", m_booleanFormats.common, m_booleanFormats.boolean);
    RDFieldFormatInstance& both = m_dateTimeFormats;
    read(u"DateTime", both.common, both.date, both.time, both.dateTime);
    read(u"Date", m_dateFormats.common, m_dateFormats.date);
    read(u"Time", m_timeFormats.common, m_timeFormats.time);
    read(u"Text", m_textFormats.common, m_textFormats.string);
}

void RDDefaultFieldFormats::followLocale(RDFieldFormatInstance& format, RDValueType type) const
{
    if (format.common.useSystemDefaults)
        applyUserDefaultFormat(format, type);
}

const RDFieldFormatInstance* RDDefaultFieldFormats::getFieldFormatForValueType(RDValueType type) const
{
    if (isIntegerType(type))
        return &m_integerFormats;
    if (isTextType(type))
        return &m_textFormats;
    switch (type) {
    case RDValueType::number:
        return &m_numberFormats;
    case RDValueType::currency:
        return &m_currencyFormats;
    case RDValueType::boolean:
        return &m_booleanFormats;
    case RDValueType::date:
        return &m_dateFormats;
    case RDValueType::time:
        return &m_timeFormats;
    case RDValueType::dateTime:
        return &m_dateTimeFormats;
    default:
        return nullptr;
    }
}

// --- Formats of fields

void copyTypedFieldFormat(const RDFieldFormatInstance& source, RDFieldFormatInstance& target, RDValueType type)
{
    using enum RDValueType;
    if (isIntegerType(type) || type == number)
        target.number = source.number;
    if (isIntegerType(type))
        target.number.showAndRoundTo(0);
    if (type == currency)
        target.currency = source.currency;
    if (type == boolean)
        target.boolean = source.boolean;
    if (type == date || type == dateTime)
        target.date = source.date;
    if (type == time || type == dateTime)
        target.time = source.time;
    if (type == dateTime)
        target.dateTime = source.dateTime;
    if (isTextType(type))
        target.string = source.string;
}

void showPercentSign(RDNumericFieldFormatInstance& format)
{
    format.currencySymbol = RDNumericFieldFormatInstance::percentSign;
    format.currencyPosition = vxTrailingCurrencyOutsideNegative;
    format.currencySymbolType = vxCSTFloatingSymbol;
}

void RDDefaultFieldFormats::applyDefaultFormat(RDFieldFormatInstance& format, RDFormatBasis basis) const
{
    const RDFieldFormatInstance* defaults = getFieldFormatForValueType(basis.type);
    if (!defaults)
        return;
    copyTypedFieldFormat(*defaults, format, basis.type);
    format.common = defaults->common;
    if (basis.unit == RDFormatBasis::Unit::percentage) {
        showPercentSign(format.number);
        format.common.useSystemDefaults = false;
    }
}

static void followLocaleNumbers(
    RDNumericFieldFormatInstance& format, const RDFieldFormatInstance& locale, RDValueType type)
{
    const bool isCurrency = type == RDValueType::currency;
    RDNumericFieldFormatInstance result = isCurrency ? locale.currency : locale.number;
    if (isIntegerType(type)) {
        result.showAndRoundTo(0);
    } else if (format.decimalsOfRounding(format.roundingType) != format.decimalPlaces) {
        // It was rounded in a way of its own, to thousands perhaps.
        const int decimals = result.decimalPlaces;
        result.setRoundingType(format.roundingType);
        result.setDecimalPlaces(decimals);
    }
    if (!isCurrency && format.currencySymbolType != vxCSTNoSymbol) {
        const bool isPercentage = format.currencySymbol.find(RDNumericFieldFormatInstance::percentSign) >= 0;
        const RDNumericFieldFormatInstance& source = isPercentage ? format : locale.currency;
        result.currencySymbolType = source.currencySymbolType;
        result.currencySymbol = source.currencySymbol;
        result.currencyPosition = source.currencyPosition;
    }
    result.suppressIfZero = format.suppressIfZero;
    result.allowFieldClipping = format.allowFieldClipping;
    result.useOneSymbolPerPage = format.useOneSymbolPerPage;
    result.auxiliaryOption = format.auxiliaryOption;
    result.auxiliaryTextFirst = format.auxiliaryTextFirst;
    result.auxiliaryTextSecond = format.auxiliaryTextSecond;
    format = std::move(result);
}

void RDDefaultFieldFormats::applyUserDefaultFormat(RDFieldFormatInstance& format, RDValueType type) const
{
    if (isIntegerType(type) || type == RDValueType::number)
        followLocaleNumbers(format.number, m_localeFormats, type);
    else if (type == RDValueType::currency)
        followLocaleNumbers(format.currency, m_localeFormats, type);
    if (type == RDValueType::date || type == RDValueType::dateTime) {
        const bool isLong = format.date.windowsDefaultType == vxUseWindowsLongDate;
        format.date = isLong ? m_localeLongDateFormats.date : m_localeFormats.date;
    }
    if (type == RDValueType::time || type == RDValueType::dateTime)
        format.time = m_localeFormats.time;
    format.common.useSystemDefaults = true;
}

// --- Formats of fields whose values have changed

static void takeChosenNumbers(RDNumericFieldFormatInstance& format, RDFormatBasis basis, const RDFormerFormat& former)
{
    using Numeric = RDNumericFieldFormatInstance;
    auto partOfFormer = [&](const RDFieldFormatInstance& whole) {
        return former.basis.type == RDValueType::currency ? whole.currency : whole.number;
    };
    const Numeric first = partOfFormer(former.first);
    const Numeric last = partOfFormer(former.last);
    for (const RDFormatProperty& property : Numeric::getProperties()) {
        const std::string_view name = property.field.name;
        const bool isOfUnit = name.starts_with("currency");
        const bool isOfDecimals = name == "decimalPlaces" || name == "roundingType";
        const bool suits = (!isOfUnit && !isOfDecimals) || basis.unit == former.basis.unit;
        if (!suits || (isOfDecimals && isIntegerType(basis.type)) || !valuesDiffer(property, &first, &last))
            continue;
        copyValue(property, &format, &last);
    }
}

void takeChoices(RDFieldFormatInstance& format, RDFormatBasis basis, const RDFormerFormat& former)
{
    using enum RDValueType;
    const RDFieldFormatInstance& last = former.last;
    format.common.suppressIfDuplicated = last.common.suppressIfDuplicated;
    const bool areNumbers = isNumericType(basis.type) && isNumericType(former.basis.type);
    auto haveBoth = [&](RDValueType part) {
        auto has = [part](RDValueType type) { return type == part || type == dateTime; };
        return has(basis.type) && has(former.basis.type);
    };
    if (areNumbers)
        takeChosenNumbers(basis.type == currency ? format.currency : format.number, basis, former);
    if (haveBoth(date))
        format.date = last.date;
    if (haveBoth(time))
        format.time = last.time;
    const bool isKept = areNumbers || haveBoth(date) || haveBoth(time);
    if (isKept && last.common.useSystemDefaults != former.first.common.useSystemDefaults)
        format.common.useSystemDefaults = last.common.useSystemDefaults;
}
