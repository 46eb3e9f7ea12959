#pragma once

#include "query/drivers/QEDrivers.h"

#include <span>
#include <string>
#include <string_view>

// Asks databases by words of a command line. The answer is the SQL with its values, each line after "-- ", and the
// rows as tab-separated text, or what went wrong.
struct QEConsoleAnswer {
    std::string text;
    bool isFailure = false;
};
QEConsoleAnswer QERunConsole(
    std::span<const std::string_view> words, std::span<const QEDriver* const> drivers = QEGetDrivers());
