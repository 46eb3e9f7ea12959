#pragma once

#include <cstdint>

// Tokens are numbers that represent pointers where an interface allows only 32 bits, such as a viewer's sink or a
// host's window. A token is valid until forget() is called, and its number is not reused soon.
namespace plat::tokens {

enum class Kind : std::uint8_t { viewerSink, window, connection, dataObject, job };

std::uint32_t of(void* pointer, Kind kind); // returns the same number each time, and 0 for null
void* find(std::uint32_t number, Kind kind); // null for unknown numbers
void forget(void* pointer, Kind kind); // the owner calls this before the object is destroyed

} // namespace plat::tokens
