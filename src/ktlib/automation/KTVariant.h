#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"
#include "platform/com/Dispatch.h"

// How members of the object model read their late arguments. First the tests, which take exactly the listed types by
// value or by reference, then the readers. An omitted argument counts as missing, and so does an empty one.
enum class KTMissing { refused, allowed };

bool isIntegerVariant(const plat::Variant&, KTMissing = KTMissing::refused); // 16 or 32 bits
bool isNumberVariant(const plat::Variant&, KTMissing = KTMissing::refused); // those and doubles
bool isDateVariant(const plat::Variant&, KTMissing = KTMissing::refused);
bool isStringVariant(const plat::Variant&, KTMissing = KTMissing::refused);
bool isBoolVariant(const plat::Variant&, KTMissing = KTMissing::refused);
bool isDispatchVariant(const plat::Variant&, KTMissing = KTMissing::refused);
bool isUnknownVariant(const plat::Variant&, KTMissing = KTMissing::refused);
// Of integers or Variants. A reference to an empty Variant counts as an empty array.
bool isArrayVariant(const plat::Variant&, KTMissing = KTMissing::refused);

// These read values that passed the test; other values read as 0 or empty.
std::int32_t variantToLong(const plat::Variant&);
std::int16_t variantToShort(const plat::Variant&); // the low half of a longer integer
double variantToDouble(const plat::Variant&);
KTString variantToString(const plat::Variant&);
bool variantToBool(const plat::Variant&);
plat::IDispatch* variantToDispatch(const plat::Variant&); // no reference is added
plat::IUnknown* variantToUnknown(const plat::Variant&);

// These convert dates and times of the engine; noDate or noTime gives an empty Variant. Years up to 99 are of the 20th
// century. The date 0 is that of a time alone.
plat::Variant timeToVariant(KTTime);
plat::Variant dateToVariant(KTDate);
plat::Variant dateTimeToVariant(KTDate, KTTime);
// Accepts anything that converts to a date; otherwise sets noDate and noTime.
void variantToDateTime(const plat::Variant&, KTDate&, KTTime&);

// These return DISP_E_TYPEMISMATCH at the first element that is not an integer, keeping those before it.
plat::HResult variantToWordArray(const plat::Variant&, std::vector<std::uint16_t>&);
plat::HResult variantToDWordArray(const plat::Variant&, std::vector<std::uint32_t>&);
plat::Variant dwordArrayToVariant(const std::vector<std::uint32_t>&); // an empty array gives an empty Variant

// Connects a sink for changed properties to an object that reports them.
plat::HResult adviseConnectionSink(plat::IUnknown& object, plat::IUnknown* sink, std::uint32_t& cookie);
plat::HResult unadviseConnectionSink(plat::IUnknown& object, std::uint32_t cookie);
