#pragma once

#include "ktlib/base/KTString.h"

// Which characters the name of a table in a report may have. The setting "InvalidAliasCharList" replaces the list of
// those that it may not; tabs and line ends are never allowed.
bool isValidAliasChar(char16_t);
bool isValidAliasName(std::u16string_view); // false for an empty one
KTString makeValidAliasName(std::u16string_view); // with "_" for each character that isn't allowed
