#include "platform/drawing/PaperSize.h"

#include <cstdlib>
#include <iterator>

namespace plat {

static constexpr double twipsPerInch = 1440;
static constexpr double twipsPerMillimetre = twipsPerInch / 25.4;

static constexpr std::int32_t rounded(double length)
{
    return static_cast<std::int32_t>(length + 0.5); // NOLINT(bugprone-incorrect-roundings): lengths are positive
}

static constexpr Size inches(double width, double height)
{
    return {rounded(width * twipsPerInch), rounded(height * twipsPerInch)};
}

static constexpr Size millimetres(double width, double height)
{
    return {rounded(width * twipsPerMillimetre), rounded(height * twipsPerMillimetre)};
}

// From number 1 on.
static constexpr Size papers[] = {
    inches(8.5, 11), // Letter
    inches(8.5, 11), // Letter small
    inches(11, 17), // Tabloid
    inches(17, 11), // Ledger
    inches(8.5, 14), // Legal
    inches(5.5, 8.5), // Statement
    inches(7.25, 10.5), // Executive
    millimetres(297, 420), // A3
    millimetres(210, 297), // A4
    millimetres(210, 297), // A4 small
    millimetres(148, 210), // A5
    millimetres(257, 364), // B4
    millimetres(182, 257), // B5
    inches(8.5, 13), // Folio
    millimetres(215, 275), // Quarto
    inches(10, 14),
    inches(11, 17),
    inches(8.5, 11), // Note
    inches(3.875, 8.875), // envelopes 9 to 12 and 14
    inches(4.125, 9.5),
    inches(4.5, 10.375),
    inches(4.75, 11),
    inches(5, 11.5),
    inches(17, 22), // C, D and E sheets
    inches(22, 34),
    inches(34, 44),
    millimetres(110, 220), // envelopes DL, C5, C3, C4, C6, C65, B4, B5, B6
    millimetres(162, 229),
    millimetres(324, 458),
    millimetres(229, 324),
    millimetres(114, 162),
    millimetres(114, 229),
    millimetres(250, 353),
    millimetres(176, 250),
    millimetres(176, 125),
    millimetres(110, 230), // envelopes Italy, Monarch, 6 3/4
    inches(3.875, 7.5),
    inches(3.625, 6.5),
    inches(14.875, 11), // fanfold, German, German legal
    inches(8.5, 12),
    inches(8.5, 13),
};
static_assert(std::size(papers) == 41);

std::optional<Size> findPaperSize(std::int16_t number)
{
    if (number < 1 || number > static_cast<std::int16_t>(std::size(papers)))
        return std::nullopt;
    return papers[number - 1];
}

std::int16_t findPaperNumber(Size twips)
{
    auto isNear = [](std::int32_t a, std::int32_t b) { return std::abs(a - b) <= 2 * twipsPerMillimetre; };
    auto fits = [&](Size paper) { return isNear(paper.width, twips.width) && isNear(paper.height, twips.height); };
    const Size* found = std::ranges::find_if(papers, fits);
    if (found == std::end(papers)) {
        std::swap(twips.width, twips.height);
        found = std::ranges::find_if(papers, fits);
    }
    return found == std::end(papers) ? userPaper : static_cast<std::int16_t>(found - papers + 1);
}

} // namespace plat
