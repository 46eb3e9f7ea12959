// What waits for a designer of reports: nothing else calls these functions.

#include "values/PFFormattedValue.h"

const KTString& PFFormattedValue::getFirstRunText()
{
    // Copies the first run's text into mainText, so a call changes the value; without runs the
    // present mainText is returned.
    if (!runs.empty())
        mainText = runs.front().text;
    return mainText;
}

void PFFormattedValue::truncateRuns(std::size_t count)
{
    if (count < runs.size())
        runs.erase(runs.begin() + static_cast<std::ptrdiff_t>(count), runs.end());
}

std::int32_t PFFormattedValue::findText(
    std::u16string_view text, std::int32_t start, KTCase letterCase, bool wholeWord) const
{
    KTString whole = getText();
    KTString sought = text;
    // One blank replaces one no-break space, so a position found here also holds in what getText
    // returns.
    for (KTString* both : {&whole, &sought})
        both->replace(u"\u00A0", u" ");
    return start > whole.getCharCount() ? KTString::notFound : whole.search(sought, start, letterCase, wholeWord);
}

void PFFormattedValue::reset()
{
    clear();
    fixedLeadingIsInsideSign = fixedTrailingIsInsideSign = true;
    // The layout falls back to its defaults except for these two fields.
    layout = {.rotation = layout.rotation, .linesBefore = layout.linesBefore};
}
