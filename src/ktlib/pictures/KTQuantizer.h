#pragma once

#include "platform/drawing/Bitmap.h"

#include <cstdint>
#include <vector>

// Finds the few colours that show a picture best.
class KTQuantizer {
public:
    explicit KTQuantizer(std::size_t maxColours = 236, int bitsPerChannel = 6)
        : m_maxColours(maxColours)
        , m_bitsPerChannel(bitsPerChannel)
    {
    }

    // 0x00RRGGBB. No more than asked for, and none that the picture doesn't need.
    std::vector<std::uint32_t> findColours(const plat::Bitmap&) const;

private:
    std::size_t m_maxColours;
    int m_bitsPerChannel; // colours that are alike to so many bits count as one
};
