#pragma once

#include "query/drivers/QEDrivers.h"

// Runs a query given as command-line words. The result is the SQL with its values, each line after "-- ", followed by
// the rows as tab-separated text; or an error message.
struct QEConsoleAnswer {
    std::string text;
    bool isFailure = false;
};
QEConsoleAnswer QERunConsole(
    std::span<const std::string_view> words, std::span<const QEDriver* const> drivers = QEGetDrivers());
