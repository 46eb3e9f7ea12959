#pragma once

#include <optional>
#include <span>
#include <string>

// Returns what PostgreSQL has for a function in braces, as in "{fn ucase(name)}", or nothing if its markers would
// change their order.
std::optional<std::u16string> QEWritePostgreSQLFunction(
    std::u16string_view name, std::span<const std::u16string> arguments);
