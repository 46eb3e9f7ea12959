#pragma once

#include "ktlib/base/KTCode.h"
#include "platform/locale/Cache.h"
#include "platform/locale/Locale.h"
#include "values/RDFieldFormatInstance.h"
#include "values/RDFormatBasis.h"
#include "values/RDValueType.h"

// The names that dates are written with.
struct RDDateNames {
    std::array<std::u16string, 7> days; // Monday first
    std::array<std::u16string, 7> shortDays;
    std::array<std::u16string, 12> months;
    std::array<std::u16string, 12> monthsBesideDay; // which some languages put into another case
    std::array<std::u16string, 12> shortMonths;
};

enum class RDMeasurementSystem : std::int32_t { us = 2, metric = 3 };

// The default formats of new fields, which formulas also use for their values. They come from section "NewObject" of
// the user's settings, and from the locale where those ask for system defaults. They are read once and never change.
class RDDefaultFieldFormats {
public:
    static const RDDefaultFieldFormats& getInstance();
    // Call this only when the last client is released and nothing is being formatted. The next use reads the settings
    // again.
    static void releaseInstance();

    explicit RDDefaultFieldFormats(plat::LocaleId = plat::getUserLocale());

    // Returns null for types without a text form.
    const RDFieldFormatInstance* getFieldFormatForValueType(RDValueType) const;

    // Sets a format to the defaults of new fields with such values.
    void applyDefaultFormat(RDFieldFormatInstance&, RDFormatBasis) const;
    // Resets the part for this type to the locale's format. Properties that a locale doesn't define are kept:
    // suppressed zeros, texts beside the number, the order of date and time.
    void applyUserDefaultFormat(RDFieldFormatInstance&, RDValueType) const;

    // The locale's formats for numbers, amounts, times and dates: the first with its short date, the second with the
    // long.
    const RDFieldFormatInstance& getLocaleFormats() const { return m_localeFormats; }
    const RDFieldFormatInstance& getLocaleLongDateFormats() const { return m_localeLongDateFormats; }

    plat::LocaleId getLocaleId() const { return m_localeId; }
    const RDDateNames& getDateNames(plat::LocaleId) const; // valid as long as this object
    RDMeasurementSystem getMeasurementSystem() const { return m_measurementSystem; }
    const KTString& getThousandSeparator() const { return m_thousandSeparator; }
    const KTString& getDecimalSeparator() const { return m_decimalSeparator; }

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
    RDFieldFormatInstance m_textFormats; // also holds the formats of all other types
    RDFieldFormatInstance m_localeFormats;
    RDFieldFormatInstance m_localeLongDateFormats;
    RDMeasurementSystem m_measurementSystem = RDMeasurementSystem::us;
    KTString m_thousandSeparator;
    KTString m_decimalSeparator;
    RDDateNames m_dateNames;
    mutable plat::Cache<plat::LocaleId, RDDateNames> m_otherDateNames; // for calendars with a locale of their own
};

void showPercentSign(RDNumericFieldFormatInstance&); // behind the number

// A format of values that have changed: how it began and how it is now.
struct RDFormerFormat {
    RDFormatBasis basis;
    const RDFieldFormatInstance& first;
    const RDFieldFormatInstance& last;
};
// Takes over what was chosen for the former values, as far as it suits the new ones.
void takeChoices(RDFieldFormatInstance&, RDFormatBasis, const RDFormerFormat&);

// Copies the parts of a format that apply to the type. Integers get no decimals.
void copyTypedFieldFormat(const RDFieldFormatInstance& source, RDFieldFormatInstance& target, RDValueType);
