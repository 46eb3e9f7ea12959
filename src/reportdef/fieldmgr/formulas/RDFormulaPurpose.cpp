/*
 * Finds the family of format options to which a kind of formatting formula belongs, by looking it
 * up in a table of ranges. The table relies on the order of the values in RDFormattingKind.
 */
#include "reportdef/fieldmgr/formulas/RDFormulaPurpose.h"

RDFormatFamily getFormattingFormulaFamily(RDFormattingKind formattingKind)
{
    using Family = RDFormatFamily;
    using enum RDFormattingKind;
    struct Kinds {
        RDFormattingKind first;
        RDFormattingKind last;
        RDFormatFamily family;
    };
    // Both ends of a range belong to it. A family has several rows where its kinds don't follow
    // each other; dates have three. A kind that is inserted into the enumeration within a range
    // takes the family of that range without a change here, and one outside all ranges needs a
    // row.
    static constexpr Kinds rows[] = {
        {suppressIfDuplicated, suppressIfDuplicated, Family::common},
        {suppressIfZero, allowFieldClipping, Family::number},
        {booleanOutputType, booleanOutputType, Family::boolean},
        {windowsDefaultType, dayOfWeekSeparator, Family::date},
        {timeBase, pmString, Family::time},
        {dateTimeOrder, dateTimeSeparator, Family::dateTime},
        {leftLineStyle, tightHorizontal, Family::border},
        {dropShadow, fillStyle, Family::border},
        {suppressObject, horizontalAlignment, Family::objectFormat},
        {keepObjectTogether, toolTipText, Family::objectFormat},
        {suppressSection, sectionColour, Family::sectionOptions},
        {fontColour, fontColour, Family::fontColour},
        {onDemandCaption, onDemandCaption, Family::subreport},
        {eraType, dayOfWeekPosition, Family::date},
        {hyperlinkText, hyperlinkText, Family::objectFormat},
        {textInterpretation, textInterpretation, Family::string},
        {dayOfWeekEnclosure, dayOfWeekEnclosure, Family::date},
        {reverseSign, reverseSign, Family::number},
        {fontSize, fontName, Family::fontColour},
        {subreportTabText, subreportTabText, Family::subreport},
        {cssClass, cssClass, Family::objectFormat},
        {displayString, displayString, Family::objectFormat},
        {readingOrder, readingOrder, Family::string},
        {deltaX, graphicLocation, Family::objectFormat},
    };
    for (const Kinds& row : rows) {
        // The first row that fits decides.
        if (formattingKind >= row.first && formattingKind <= row.last)
            return row.family;
    }
    // Reached by a kind that no row covers.
    return Family::none;
}
