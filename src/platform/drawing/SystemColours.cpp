#include "platform/drawing/SystemColours.h"

namespace plat {

namespace {

constexpr Colour black = 0;
constexpr Colour white = 0xFFFFFF;
constexpr Colour face = colourOf(240, 240, 240);
constexpr Colour shadow = colourOf(160, 160, 160);
constexpr Colour highlight = colourOf(0, 120, 215);

// The same on every machine, so that a report looks the same everywhere.
constexpr std::array<Colour, 31> systemColours = {
    colourOf(200, 200, 200), // scroll bar
    black, // desktop
    colourOf(153, 180, 209), // active caption
    colourOf(191, 205, 219), // inactive caption
    face, // menu
    white, // window
    colourOf(100, 100, 100), // window frame
    black, // menu text
    black, // window text
    black, // caption text
    colourOf(180, 180, 180), // active border
    colourOf(244, 247, 252), // inactive border
    colourOf(171, 171, 171), // application workspace
    highlight, // selection
    white, // selected text
    face, // button face
    shadow, // button shadow
    colourOf(109, 109, 109), // disabled text
    black, // button text
    black, // inactive caption text
    white, // button highlight
    colourOf(105, 105, 105), // dark shadow
    colourOf(227, 227, 227), // light edge
    black, // tip text
    colourOf(255, 255, 225), // tip background
    face, // not in use
    highlight, // link
    colourOf(185, 209, 234), // end of the active caption's gradient
    colourOf(215, 228, 242), // end of the inactive caption's gradient
    highlight, // selected menu
    face, // menu bar
};

} // namespace

HResult translateColour(std::uint32_t given, Colour& out)
{
    const std::uint32_t value = given & 0x00FFFFFF;
    enum : std::uint32_t { redGreenBlue = 0, systemColour = 0x80 }; // what the top byte says of the others
    switch (given >> 24) {
    case redGreenBlue:
        out = value;
        return S_OK;
    case systemColour:
        if (value >= systemColours.size())
            return E_INVALIDARG;
        out = systemColours[value];
        return S_OK;
    default:
        return E_INVALIDARG;
    }
}

} // namespace plat
