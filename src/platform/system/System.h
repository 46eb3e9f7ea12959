#pragma once

#include <cstdint>
#include <string>

// What the engine asks of the machine and of its own installation.
namespace plat {

// The file that holds this code: the engine's library, or a program that was linked with it.
std::u16string modulePath();
std::u16string moduleFolder(); // ends with its separator
std::u16string moduleVersion(); // "11.0.0.0"

std::u16string userName(); // empty when the system has no name for the user

// How many bytes the process may still take. Without a limit there are always plenty.
std::uint64_t availableMemory();

} // namespace plat
