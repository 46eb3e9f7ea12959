#pragma once

#include "ktlib/base/KTString.h"

// The rules for an alias, the name that a table has in a report. The setting "InvalidAliasCharList" replaces the list
// of forbidden characters; tabs and line ends are always forbidden.
bool isValidAliasName(std::u16string_view); // false for an empty one
KTString makeValidAliasName(std::u16string_view); // with "_" for each character that isn't allowed

// Returns the name, or the first of "name_1", "name_2" and so on that isn't taken.
KTString makeFreeName(const KTString& name, const std::function<bool(const KTString&)>& isTaken);
