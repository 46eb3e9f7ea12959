#pragma once

#include "plugins/pagereader/Page.h"

// The formats of a report as the codes with which a worksheet formats its numbers. A code has the point and the comma
// in their English meaning; the reader's program replaces them with the user's symbols.
namespace worksheet {

std::u16string toFormatCode(const pages::NumberFormat&);
std::u16string toFormatCode(const pages::DateFormat&);
std::u16string toFormatCode(const pages::TimeFormat&);
std::u16string toDateTimeFormatCode(const pages::FieldFormat&);

} // namespace worksheet
