#pragma once

namespace plat {

// Surfaces can't draw a bitmap with a longer side.
inline constexpr std::int32_t longestPictureSide = 32'000;

// Returns whether that many bytes can hold a picture of the claimed size; otherwise a few damaged bytes could demand
// any amount of memory. Small pictures are always accepted.
constexpr bool canHoldPicture(std::size_t bytes, std::int64_t width, std::int64_t height, std::size_t pixelsPerByte)
{
    constexpr std::uint64_t mostPixels = 120'000'000;
    constexpr std::uint64_t fewPixels = 1'000'000;
    if (width <= 0 || height <= 0 || width > longestPictureSide || height > longestPictureSide)
        return false;
    const std::uint64_t pixels = static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height);
    return pixels <= mostPixels && pixels <= fewPixels + static_cast<std::uint64_t>(bytes) * pixelsPerByte;
}

} // namespace plat
