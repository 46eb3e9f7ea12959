#pragma once

// Conversion between language numbers and language tags such as "de-DE". In a number, the low ten bits are the
// language and the others its country or script.
namespace plat {

// Returns an empty text for an unknown number. Spanish with the traditional collation is "es-ES-tradnl".
std::string getLanguageTag(std::uint16_t number);
std::uint16_t findLanguageNumber(std::string_view tag); // ignores case; 0 for an unknown tag

} // namespace plat
