#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

// Locale-independent text operations: conversion, exact comparison and character classes. Texts for people are sorted
// by the collation in ktlib/base/KTText.h; the two orders must not be mixed within one sorted list.
namespace plat {

// Damaged sequences and lone surrogates become U+FFFD.
std::string toUtf8(std::u16string_view text);
std::u16string fromUtf8(std::string_view bytes);

// By code unit: names of files, settings, properties and keywords.
std::strong_ordering compareOrdinal(std::u16string_view a, std::u16string_view b);
std::strong_ordering compareOrdinalIgnoreCase(std::u16string_view a, std::u16string_view b);
bool equalsIgnoreCase(std::u16string_view a, std::u16string_view b);

// One unit gives one unit; halves of surrogate pairs stay as they are.
char16_t toUpper(char16_t unit);
char16_t toLower(char16_t unit);
std::u16string toUpper(std::u16string_view text);
std::u16string toLower(std::u16string_view text);

bool isLetter(char16_t unit);
bool isDigit(char16_t unit);
bool isControl(char16_t unit);
bool isUpper(char16_t unit);
bool isLower(char16_t unit);

int hexDigit(char16_t unit); // 0 to 15; -1: it is none
void appendHex(std::u16string& text, std::uint64_t value, int digits); // with zeros in front and capital letters

} // namespace plat
