/*
 * Checks, reads and builds the variants that hosts exchange with the object model. The
 * is…Variant() tests look at the type held and convert nothing, and the plain getters return zero,
 * an empty text or null for a type they do not read, so a caller that must tell these apart tests
 * first. Dates pass through calendar fields in both directions. The last functions connect
 * listeners for property changes.
 */
#include "ktlib/automation/KTVariant.h"

#include "platform/com/Connections.h"
#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"

using plat::Variant;

template <typename... T>
static bool holdsOneOf(const Variant& value, KTMissing missing)
{
    // An omitted argument passes only where the caller allows it; the getters then yield their
    // zero or empty value.
    return (value.getIf<T>() || ...) || (missing == KTMissing::allowed && value.isMissing());
}

bool isIntegerVariant(const Variant& value, KTMissing missing)
{
    return holdsOneOf<std::int16_t, std::int32_t>(value, missing);
}

bool isNumberVariant(const Variant& value, KTMissing missing)
{
    return holdsOneOf<double, std::int16_t, std::int32_t>(value, missing);
}

bool isDateVariant(const Variant& value, KTMissing missing) { return holdsOneOf<plat::VariantDate>(value, missing); }

bool isStringVariant(const Variant& value, KTMissing missing) { return holdsOneOf<plat::Bstr>(value, missing); }

bool isBoolVariant(const Variant& value, KTMissing missing) { return holdsOneOf<plat::VariantBool>(value, missing); }

bool isDispatchVariant(const Variant& value, KTMissing missing)
{
    return holdsOneOf<plat::Ref<plat::IDispatch>>(value, missing);
}

bool isUnknownVariant(const Variant& value, KTMissing missing)
{
    return holdsOneOf<plat::Ref<plat::IUnknown>>(value, missing);
}

// Such a reference is accepted as an array without elements: isArrayVariant() admits it and
// readIntegers() returns an empty list.
static bool isReferenceToEmpty(const Variant& value)
{
    const Variant* referred = value.getIf<Variant>();
    return referred && referred->getType() == plat::vt::empty;
}

bool isArrayVariant(const Variant& value, KTMissing missing)
{
    if (const plat::SafeArray* array = value.getArray()) {
        // An array behind a reference to a variant passes whatever its elements are; otherwise
        // they must be variants or integers of 16 or 32 bits.
        return value.getIf<Variant>() || array->getIf<Variant>() || array->getIf<std::int16_t>()
            || array->getIf<std::int32_t>();
    }
    return isReferenceToEmpty(value) || (missing == KTMissing::allowed && value.isMissing());
}

std::int32_t variantToLong(const Variant& value)
{
    if (auto* number = value.getIf<std::int16_t>())
        return *number;
    // Other types, a double included, give 0.
    auto* number = value.getIf<std::int32_t>();
    return number ? *number : 0;
}

// Keeps the low 16 bits: 40000 becomes -25536.
std::int16_t variantToShort(const Variant& value) { return static_cast<std::int16_t>(variantToLong(value)); }

double variantToDouble(const Variant& value)
{
    auto* number = value.getIf<double>();
    return number ? *number : variantToLong(value);
}

KTString variantToString(const Variant& value)
{
    auto* text = value.getIf<plat::Bstr>();
    return text ? text->view() : std::u16string_view();
}

bool variantToBool(const Variant& value)
{
    auto* flag = value.getIf<plat::VariantBool>();
    return flag && *flag;
}

// The pointer carries no reference of its own, so it must not be used after the variant lets go of
// the object.
plat::IDispatch* variantToDispatch(const Variant& value)
{
    auto* object = value.getIf<plat::Ref<plat::IDispatch>>();
    return object ? object->get() : nullptr;
}

plat::IUnknown* variantToUnknown(const Variant& value)
{
    auto* object = value.getIf<plat::Ref<plat::IUnknown>>();
    return object ? object->get() : nullptr;
}

Variant timeToVariant(KTTime time)
{
    if (time == noTime)
        return {};
    // The fraction of a day, with no day part: 43200 seconds, which is noon, gives 0.5.
    return plat::VariantDate {static_cast<double>(time) / secondsPerDay};
}

Variant dateToVariant(KTDate date) { return date == noDate ? Variant() : dateTimeToVariant(date, 0); }

Variant dateTimeToVariant(KTDate date, KTTime time)
{
    // Without a day only the time is passed on, and if that is missing too the variant is empty.
    if (date == noDate || date == 0)
        return timeToVariant(time);
    plat::Date day;
    DateToYearMonthDay(date, day.year, day.month, day.day);
    plat::TimeOfDay clock;
    // A negative time counts as midnight, so that the date is still passed on.
    TimeToHourMinuteSecond(std::max(time, 0), clock.hour, clock.minute, clock.second);
    auto result = plat::fromCalendar(day, clock);
    return result ? Variant(*result) : Variant();
}

void variantToDateTime(const Variant& value, KTDate& date, KTTime& time)
{
    // Set first, so that a value that cannot be converted leaves both as "none".
    date = noDate;
    time = noTime;
    // Works on a copy, because changeType() converts in place.
    Variant converted = value.dereferenced();
    plat::Date day;
    plat::TimeOfDay clock;
    // The order matters: the date may be fetched only after the conversion has succeeded.
    if (failed(changeType(converted, plat::vt::date)) || !toCalendar(*converted.getIf<plat::VariantDate>(), day, clock))
        return;
    date = YearMonthDayToDate(day.year, day.month, day.day);
    // A bare time such as 0.5 falls on the origin day. Returning 0 for it mirrors
    // dateTimeToVariant(), which writes date 0 as a time alone.
    if (date == oleOrigin)
        date = 0;
    time = HourMinuteSecondToTime(clock.hour, clock.minute, clock.second);
}

// Accepts a one-dimensional array of integers, or of variants that each hold one. Numbers are cast
// without a range check: for 16-bit output -1 becomes 65535 and 70000 becomes 4464. Callers should
// use `out` only on S_OK, as a wrong element stops the loop after earlier ones were added.
template <typename Number>
static plat::HResult readIntegers(const Variant& value, std::vector<Number>& out)
{
    out.clear();
    if (isReferenceToEmpty(value))
        return plat::S_OK;
    const plat::SafeArray* array = value.getArray();
    if (!array || array->getDimensions().size() != 1)
        return plat::DISP_E_TYPEMISMATCH;
    if (auto* numbers = array->getIf<std::int16_t>()) {
        out.assign(numbers->begin(), numbers->end());
    } else if (auto* longNumbers = array->getIf<std::int32_t>()) {
        out.assign(longNumbers->begin(), longNumbers->end());
    } else if (auto* elements = array->getIf<Variant>()) {
        for (const Variant& element : *elements) {
            if (!isIntegerVariant(element))
                return plat::DISP_E_TYPEMISMATCH;
            out.push_back(static_cast<Number>(variantToLong(element)));
        }
    } else {
        return plat::DISP_E_TYPEMISMATCH;
    }
    return plat::S_OK;
}

plat::HResult variantToWordArray(const Variant& value, std::vector<std::uint16_t>& out)
{
    return readIntegers(value, out);
}

plat::HResult variantToDWordArray(const Variant& value, std::vector<std::uint32_t>& out)
{
    return readIntegers(value, out);
}

Variant dwordArrayToVariant(const std::vector<std::uint32_t>& numbers)
{
    if (numbers.empty())
        return {};
    // Numbers above 0x7FFFFFFF turn negative, 0xFFFFFFFF into -1; variantToDWordArray() turns them
    // back.
    return plat::SafeArray(std::vector<std::int32_t>(numbers.begin(), numbers.end()));
}

// Gives E_NOINTERFACE for an object that is no source of events.
static plat::HResult findPropertySinks(plat::IUnknown& object, plat::Ref<plat::IConnectionPoint>& point)
{
    auto container = plat::query<plat::IConnectionPointContainer>(&object);
    return container ? container->findConnectionPoint(plat::IPropertyNotifySink::iid, point) : plat::E_NOINTERFACE;
}

// The cookie identifies the connection and must be kept for unadviseConnectionSink() on the same
// object.
plat::HResult adviseConnectionSink(plat::IUnknown& object, plat::IUnknown* sink, std::uint32_t& cookie)
{
    plat::Ref<plat::IConnectionPoint> point;
    const plat::HResult result = findPropertySinks(object, point);
    return failed(result) ? result : point->advise(sink, cookie);
}

plat::HResult unadviseConnectionSink(plat::IUnknown& object, std::uint32_t cookie)
{
    plat::Ref<plat::IConnectionPoint> point;
    const plat::HResult result = findPropertySinks(object, point);
    return failed(result) ? result : point->unadvise(cookie);
}
