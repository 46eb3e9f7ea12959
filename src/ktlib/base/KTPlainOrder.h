#pragma once

#include "ktlib/base/KTText.h"

// Compares two UTF-8 texts as StrCmp or StrCmpI would, without converting them. Returns nothing if the order depends on
// more than printable ASCII characters.
std::optional<std::int16_t> ComparePlainUtf8(std::string_view, std::string_view, KTCase);
