/*
 * Finds the format family of a formatting formula by searching a table of number ranges, both ends
 * included.
 */
#include "reportdef/fieldmgr/RDFormulaPurpose.h"

RDFormatFamily getFormattingFormulaFamily(std::uint32_t formattingKind)
{
    using enum RDFormatFamily;
    struct Kinds {
        std::uint32_t first;
        std::uint32_t last;
        RDFormatFamily family;
    };
    // The ranges don't overlap, so their order doesn't affect the result. Kind 48 lies in 47 to 51
    // and gives border, while numbers in a gap, such as 46, and those above 93 give none.
    static constexpr Kinds rows[] = {
        {1, 1, common},
        {2, 14, number},
        {15, 15, boolean},
        {16, 24, date},
        {25, 33, time},
        {34, 35, dateTime},
        {41, 45, border},
        {47, 51, border},
        {52, 53, objectFormat},
        {55, 58, objectFormat},
        {59, 68, sectionOptions},
        {69, 69, fontColour},
        {70, 70, subreport},
        {71, 75, date},
        {76, 76, objectFormat},
        {77, 77, string},
        {78, 78, date},
        {79, 79, number},
        {81, 85, fontColour},
        {86, 86, subreport},
        {87, 87, objectFormat},
        {89, 89, objectFormat},
        {90, 90, string},
        {91, 93, objectFormat},
    };
    for (const Kinds& row : rows) {
        if (formattingKind >= row.first && formattingKind <= row.last)
            return row.family;
    }
    return none;
}
