#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"

// Pictures in which formulas say how a value is to look: "#,##0.00", "dddd, d MMMM yyyy", "h:mm tt".
//
// All of these append to the text, and return false if the picture isn't valid.

struct FLPictureSymbols {
    std::u16string_view thousands;
    std::u16string_view decimal;
    std::u16string_view leading; // what stands directly before the first digit: a minus sign, "$"
};

// The digits have "." as point, and perhaps an exponent. "#" leaves a blank where there is no digit, "0" writes one.
// Separators go on to the left of the picture as they begin in it.
bool formatNumberPicture(
    KTString& text, std::u16string_view picture, std::u16string_view digits, const FLPictureSymbols&);

struct FLPictureDesignators {
    std::u16string_view am;
    std::u16string_view pm;
};

// Letters of a part that isn't asked for are literal text. A missing value gives no text.
enum class FLPictureParts { date, time, both };
bool formatDateTimePicture(
    KTString& text, std::u16string_view picture, FLPictureParts, KTDate, KTTime, const FLPictureDesignators&);

// Returns the maximum number of characters that such a picture can produce, or 65534 if it isn't valid.
std::uint32_t pictureMaximumLength(std::u16string_view picture, int designatorLength, FLPictureParts);
