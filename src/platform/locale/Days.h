#pragma once

#include "platform/locale/DateText.h"

#include <chrono>

// This header is private to its folder.
namespace plat {

// Returns nothing if there is no such day.
inline std::optional<std::chrono::sys_days> toDays(Date date)
{
    const std::chrono::year_month_day ymd(std::chrono::year(date.year),
        std::chrono::month(static_cast<unsigned>(date.month)), std::chrono::day(static_cast<unsigned>(date.day)));
    const bool isPossible = date.month >= 1 && date.day >= 1 && ymd.ok();
    return isPossible ? std::optional(std::chrono::sys_days(ymd)) : std::nullopt;
}

inline Date toDate(std::chrono::sys_days days)
{
    const std::chrono::year_month_day ymd(days);
    return {static_cast<int>(ymd.year()), static_cast<int>(static_cast<unsigned>(ymd.month())),
        static_cast<int>(static_cast<unsigned>(ymd.day()))};
}

} // namespace plat
