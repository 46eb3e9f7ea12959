#pragma once

#include "ktlib/base/KTString.h"

#include <cstdint>
#include <string>
#include <string_view>

// The one order of texts: sorted lists, group trees and stored indexes are searched by halving with it. Both
// answer exactly -1, 0 or 1 and are strict total orders. StrCmp gives 0 only for identical texts, StrCmpI only for
// texts that are equal after case folding.
std::int16_t StrCmp(std::u16string_view a, std::u16string_view b, std::uint32_t options = 0);
std::int16_t StrCmpI(std::u16string_view a, std::u16string_view b, std::uint32_t options = 0);

bool StringStartsWith(std::u16string_view text, std::u16string_view prefix, KTCase);
