#pragma once

#include "platform/drawing/Bitmap.h"

// Chooses a small palette for a picture.
class KTQuantizer {
public:
    explicit KTQuantizer(std::size_t maxColours = 236, int bitsPerChannel = 6)
        : m_maxColours(maxColours)
        , m_bitsPerChannel(bitsPerChannel)
    {
    }

    // Returns at most maxColours colours as 0x00RRGGBB, and only those that the picture needs.
    std::vector<std::uint32_t> findColours(const plat::Bitmap&) const;

private:
    std::size_t m_maxColours;
    int m_bitsPerChannel; // colours that agree in this many bits count as one
};
