#pragma once

#include "platform/locale/Locale.h"

#include <memory>
#include <vector>

// This header is private to its folder.
namespace plat {

enum class DateOrder { monthDayYear, dayMonthYear, yearMonthDay };

// The calendar in which a locale writes numeric dates.
enum class YearCount { gregorian, hijri, buddhist, persian };

enum class WordKind {
    month,
    day,
    halfOfDay,
    filler, // "de" in "5 de marzo de 2024"
    ending, // "Uhr" in "14:30 Uhr"
};

struct DateWord {
    WordKind kind = WordKind::filler;
    int value = 0; // of a month from 1 on; 1 for the afternoon
    bool isEnglish = false;
    std::u16string text;
};

// How the people of a locale write dates.
struct DateStyle {
    DateOrder order = DateOrder::monthDayYear;
    bool putsDayFirst = false; // in dates that end with the year
    YearCount yearCount = YearCount::gregorian;
    bool hasTimesWithPoints = false; // 14.30.00
    std::u16string longDate; // the picture
    std::vector<DateWord> words; // of two that are the same, the first one is meant
};

// Makes it once for each locale.
std::shared_ptr<const DateStyle> getDateStyle(LocaleId, Overrides);
void forgetDateStyles(); // when the user's names and pictures may have changed

// Writes signs, digits and units as they are compared: without marks, with ordinary blanks, and 14:30 for 14時30分.
std::u16string withPlainSigns(std::u16string_view);

} // namespace plat
