#pragma once

#include <cstddef>
#include <span>
#include <vector>

// The "implode" form, with every byte as it is.
inline std::vector<std::byte> implode(std::span<const std::byte> bytes)
{
    std::vector<std::byte> result {std::byte {0}, std::byte {6}}; // no codes for bytes; 6 lower bits of distances
    std::uint32_t bits = 0;
    int count = 0;
    auto write = [&](std::uint32_t value, int length) {
        bits |= value << count;
        for (count += length; count >= 8; count -= 8, bits >>= 8)
            result.push_back(static_cast<std::byte>(bits));
    };
    for (const std::byte byte : bytes)
        write(std::to_integer<std::uint32_t>(byte) << 1, 9);
    write(0xFF01, 16); // the end
    write(0, (8 - count) % 8);
    return result;
}
