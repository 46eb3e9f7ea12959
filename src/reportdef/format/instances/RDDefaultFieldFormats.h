#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTCode.h"
#include "platform/locale/Cache.h"
#include "platform/locale/Locale.h"
#include "reportdef/format/instances/RDFieldFormatInstance.h"

#include <array>

// The names that dates are written with.
struct RDDateNames {
    std::array<std::u16string, 7> days; // Monday first
    std::array<std::u16string, 7> shortDays;
    std::array<std::u16string, 12> months;
    std::array<std::u16string, 12> shortMonths;
};

enum class RDMeasurementSystem : std::int32_t { us = 2, metric = 3 };

// The formats that new fields begin with and that formulas write their values in: from the user's settings, section
// "NewObject", and from the locale where those ask for the system's defaults. Read once; never changed afterwards.
class RDDefaultFieldFormats {
public:
    static const RDDefaultFieldFormats& getInstance();
    // When the last client has gone and nothing is formatted any more. The next use reads settings and locale again.
    static void releaseInstance();

    explicit RDDefaultFieldFormats(plat::LocaleId = plat::getUserLocale());

    // Null for types that have no text.
    const RDFieldFormatInstance* getFieldFormatForValueType(RDValueType) const;

    // Gives a format what new fields of the type have.
    void applyDefaultFormat(RDFieldFormatInstance&, RDValueType) const;
    // Brings the part of the type back to the locale's. What no locale says stays: suppressed zeros, texts beside the
    // number, the order of date and time.
    void applyUserDefaultFormat(RDFieldFormatInstance&, RDValueType) const;
    // After the type of a field has changed. codes::notSupported, and no change, when its format can't be kept.
    KTCode adaptFormatToValueTypeChange(RDFieldFormatInstance&, RDValueType oldType, RDValueType newType) const;

    // As the locale writes them: numbers, amounts, times and its short date; the other one has the long date.
    const RDFieldFormatInstance& getLocaleFormats() const { return m_localeFormats; }
    const RDFieldFormatInstance& getLocaleLongDateFormats() const { return m_localeLongDateFormats; }

    plat::LocaleId getLocaleId() const { return m_localeId; }
    const RDDateNames& getDateNames(plat::LocaleId) const; // stays as long as this object
    RDMeasurementSystem getMeasurementSystem() const { return m_measurementSystem; }
    const KTString& getThousandSeparator() const { return m_thousandSeparator; }
    const KTString& getDecimalSeparator() const { return m_decimalSeparator; }
    const KTString& getListSeparator() const { return m_listSeparator; }

private:
    void readLocale();
    void readLocaleNumbers();
    void readLocaleCurrency();
    void readNewObjectFormats();
    void followLocale(RDFieldFormatInstance&, RDValueType) const;

    plat::LocaleId m_localeId;
    RDFieldFormatInstance m_numberFormats;
    RDFieldFormatInstance m_integerFormats;
    RDFieldFormatInstance m_currencyFormats;
    RDFieldFormatInstance m_booleanFormats;
    RDFieldFormatInstance m_dateFormats;
    RDFieldFormatInstance m_timeFormats;
    RDFieldFormatInstance m_dateTimeFormats;
    RDFieldFormatInstance m_textFormats; // with the formats of all other types, too
    RDFieldFormatInstance m_localeFormats;
    RDFieldFormatInstance m_localeLongDateFormats;
    RDMeasurementSystem m_measurementSystem = RDMeasurementSystem::us;
    KTString m_thousandSeparator;
    KTString m_decimalSeparator;
    KTString m_listSeparator;
    RDDateNames m_dateNames;
    mutable plat::Cache<plat::LocaleId, RDDateNames> m_otherDateNames; // of calendars that bring their own locale
};

// Copies the parts that values of the type are shown by; integers without decimals.
void copyTypedFieldFormat(const RDFieldFormatInstance& source, RDFieldFormatInstance& target, RDValueType);
