#pragma once

#include "plugins/pagereader/Page.h"

// The formats of a report as the codes with which a worksheet formats its numbers. A code has the point and the comma
// in their English meaning; the reader's program replaces them with the user's symbols.
namespace worksheet {

enum class Sign : bool { omitted, shown }; // of a negative number
std::u16string toFormatCode(const pages::NumberFormat&, Sign = Sign::shown);
// Names are in the language of the locale.
std::u16string toFormatCode(const pages::DateFormat&, std::uint32_t locale);
std::u16string toFormatCode(const pages::TimeFormat&, std::uint32_t locale);
std::u16string toDateTimeFormatCode(const pages::FieldFormat&, std::uint32_t locale);
// Without hours or seconds beside them, minutes have no code: "mm" is then the month.
bool showsMinutesAlone(const pages::TimeFormat&);
// In Persian, some programs name the months of another calendar beside Gregorian days and years.
bool namesPersianMonth(const pages::DateFormat&, std::uint32_t locale);

} // namespace worksheet
