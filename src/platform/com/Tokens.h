#pragma once

#include <cstdint>

// Numbers that stand for pointers where an interface has room for 32 bits only: a viewer names its sink by one, a
// host its window. A number means its pointer until that is forgotten, and is not given out again soon.
namespace plat::tokens {

enum class Kind : std::uint8_t { viewerSink, window, connection, dataObject, job };

std::uint32_t of(void* pointer, Kind kind); // the same number each time; 0 for null
void* find(std::uint32_t number, Kind kind); // null for unknown numbers
void forget(void* pointer, Kind kind); // by the pointer's owner, before it goes

} // namespace plat::tokens
