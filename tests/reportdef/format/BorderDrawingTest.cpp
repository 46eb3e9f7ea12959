#include "ktlib/drawing/KTPort.h"
#include "reportdef/format/RDAdornmentType.h"

using Border = RDAdornmentTypeInstance;

// A border around an object of 7 to 6 pixels, as text: # is the border's colour, + the background's.
static std::string draw(const Border& border, const RDAdornmentType::OverrideColours* colours = nullptr)
{
    constexpr std::int32_t width = 21;
    constexpr std::int32_t height = 17;
    constexpr std::uint32_t white = 0xFFFFFF;
    plat::Bitmap bitmap {.width = width, .height = height, .pixels = std::vector<std::uint32_t>(width * height, white)};
    {
        std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
        KTPort port(*surface);
        constexpr Twips pixel = 15;
        RDAdornmentType::draw(border, {7 * pixel, 5 * pixel, 14 * pixel, 11 * pixel}, port, colours);
    }
    std::string text;
    std::string empty; // lines that may be followed by others
    for (std::int32_t y = 0; y < height; ++y) {
        std::string line;
        for (std::uint32_t colour : std::as_const(bitmap).row(y)) {
            colour &= white;
            line += colour == white ? '.' : colour == 0x0000FF ? '#' : colour == 0x00FF00 ? '+' : '?';
        }
        bool isEmpty = line.find_first_not_of('.') == std::string::npos;
        if (isEmpty && !text.empty())
            empty += line + "\n";
        if (!isEmpty)
            text += std::exchange(empty, {}) + line + "\n";
    }
    return text;
}

static Border coloured(Border border)
{
    border.borderColour = 0xFF0000; // 0x00BBGGRR
    border.lineWidth = 15;
    return border;
}

TEST(BorderDrawing, linesBackgroundAndShadow)
{
    const struct {
        const char* name;
        Border border;
        const char* picture;
    } cases[] = {
        {"background", {.backgroundColour = 0xFF00},
            ".......+++++++.......\n"
            ".......+++++++.......\n"
            ".......+++++++.......\n"
            ".......+++++++.......\n"
            ".......+++++++.......\n"
            ".......+++++++.......\n"},
        {"single lines", {.leftLineStyle = vxLSSingleLine, .topLineStyle = vxLSSingleLine, .backgroundColour = 0xFF00},

            ".....#########.......\n"
            ".....#++++++++.......\n"
            ".....#++++++++.......\n"
            ".....#++++++++.......\n"
            ".....#++++++++.......\n"
            ".....#++++++++.......\n"
            ".....#++++++++.......\n"
            ".....#++++++++.......\n"},
        {"double line", {.rightLineStyle = vxLSDoubleLine, .bottomLineStyle = vxLSDoubleLine},
            "...............#.#...\n"
            "...............#.#...\n"
            "...............#.#...\n"
            "...............#.#...\n"
            "...............#.#...\n"
            "...............#.#...\n"
            "...............#.#...\n"
            ".......#########.#...\n"
            ".................#...\n"
            ".......###########...\n"},
        {"double lines inside",
            {.leftLineStyle = vxLSDoubleLine, .topLineStyle = vxLSSingleLine, .placement = Border::Placement::inside},

            "........#.####.......\n"
            "........#.#..........\n"
            "........#.#..........\n"
            "........#.#..........\n"
            "........#.#..........\n"},
        {"dots", {.topLineStyle = vxLSDotLine, .bottomLineStyle = vxLSDashLine},
            ".......##..##........\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            "........######.......\n"},
        {"shadow", {.topLineStyle = vxLSSingleLine, .hasDropShadow = true},
            ".......########......\n"
            ".....................\n"
            ".....................\n"
            ".....................\n"
            "...............####..\n"
            "...............####..\n"
            "...............####..\n"
            "...............####..\n"
            "...............####..\n"
            "...........########..\n"
            "...........########..\n"
            "...........########..\n"
            "...........########..\n"},
        {"shadow without strip below", {.bottomLineStyle = static_cast<VXLineStyle>(6), .hasDropShadow = true},
            "..............####...\n"
            "..............####...\n"},
        {"rounded",
            {.leftLineStyle = vxLSSingleLine,
                .rightLineStyle = vxLSSingleLine,
                .topLineStyle = vxLSSingleLine,
                .bottomLineStyle = vxLSSingleLine,
                .backgroundColour = 0xFF00,
                .cornerSize = {90, 90}},

            ".......???#???.......\n"
            "......????+????......\n"
            "......??+++++??......\n"
            "......??+++++??......\n"
            "......??+++++??......\n"
            "......??+++++??......\n"
            "......????+????......\n"
            ".......???#???.......\n"},
        {"hatched", {.backgroundColour = 0xFF00, .fillStyle = Border::FillStyle::horizontal},
            ".......+++++++.......\n"},
        {"unknown numbers",
            {.leftLineStyle = static_cast<VXLineStyle>(5),
                .topLineStyle = static_cast<VXLineStyle>(77),
                .backgroundColour = 0xFF00,
                .fillStyle = static_cast<Border::FillStyle>(99)},
            ""},
    };
    for (const auto& test : cases)
        EXPECT_EQ(draw(coloured(test.border)), test.picture) << test.name;
}

TEST(BorderDrawing, coloursOfTheCallerComeFirst)
{
    Border border = coloured({.topLineStyle = vxLSSingleLine, .backgroundColour = 0x123456});
    border.borderColour = 0x654321;
    const RDAdornmentType::OverrideColours colours {0xFF0000, 0xFF00};
    const RDAdornmentType::OverrideColours none {Border::noColour, 0xFF00};
    EXPECT_EQ(draw(border, &colours).substr(0, 44), ".......#######.......\n.......+++++++.......\n");
    EXPECT_EQ(draw(border, &none), draw(border));
}

// Widths come from files.
TEST(BorderDrawing, widthsMayBeAnything)
{
    for (Twips width : {INT32_MIN, -1, 0, INT32_MAX}) {
        for (std::int32_t placement : {0, 1, 2, 3}) {
            for (VXLineStyle style : {vxLSSingleLine, vxLSDoubleLine, vxLSDashLine}) {
                for (Twips corner : {0, INT32_MAX, INT32_MIN}) {
                    std::string picture = draw({.leftLineStyle = style,
                        .rightLineStyle = style,
                        .topLineStyle = style,
                        .bottomLineStyle = style,
                        .hasDropShadow = true,
                        .lineWidth = width,
                        .placement = static_cast<Border::Placement>(placement),
                        .cornerSize = {corner, corner}});
                    // Lines outside the object leave its middle unpainted, and a hairline is still drawn.
                    if (width <= 0 && corner == 0 && placement == 0) {
                        EXPECT_NE(picture.find_first_not_of(".\n"), std::string::npos) << width;
                        EXPECT_TRUE(
                            picture.find("?....") != std::string::npos || picture.find("....?") != std::string::npos)
                            << picture;
                    }
                }
            }
        }
    }
}
