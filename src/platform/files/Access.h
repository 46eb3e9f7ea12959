#pragma once

#include <cstdint>

// Bits of an access mode, for files and storages. They are passed as numbers because callers combine, keep and
// compare them.
namespace plat::access {

inline constexpr std::uint32_t read = 0;
inline constexpr std::uint32_t write = 0x1;
inline constexpr std::uint32_t readWrite = 0x2;

// What other users of the file may do while it is open. Without any of these bits nothing is denied.
inline constexpr std::uint32_t exclusive = 0x10;
inline constexpr std::uint32_t denyWrite = 0x20;
inline constexpr std::uint32_t denyRead = 0x30;
inline constexpr std::uint32_t denyNone = 0x40;
inline constexpr std::uint32_t shareMask = 0x70;

inline constexpr std::uint32_t create = 0x1000; // empties an existing file
inline constexpr std::uint32_t keepContent = 0x2000; // with `create`: makes a missing file, leaves another as it is

// For storages alone.
inline constexpr std::uint32_t transacted = 0x10000;
inline constexpr std::uint32_t deleteOnRelease = 0x4000000;

} // namespace plat::access
