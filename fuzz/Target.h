#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// What a target defines: it is called with one input after another.
void readInput(std::span<const std::byte> input);

extern "C" inline __attribute__((used)) int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size)
{
    readInput(std::as_bytes(std::span(bytes, size)));
    return 0;
}
