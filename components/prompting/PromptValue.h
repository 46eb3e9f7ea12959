#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "platform/com/Variant.h"

// The kinds of values that a user can be asked for. The numbers are stored.
enum class PromptValueKind : std::int32_t {
    number = 0,
    currency = 1,
    boolean = 2,
    date = 3,
    string = 4,
    dateTime = 5,
    time = 6,
};
PromptValueKind clampPromptCode(std::int32_t); // returns `number` for an unknown code

// Values are kept as locale-independent texts: "-12.5", "true", "2024-01-31", "13:05:59", "2024-01-31 13:05:59". An
// empty Variant becomes an empty text, and an empty text an empty Variant unless the kind is string.
KTResult<KTString> promptValueToText(PromptValueKind, const plat::Variant&);
KTResult<plat::Variant> promptTextToValue(PromptValueKind, std::u16string_view text);
