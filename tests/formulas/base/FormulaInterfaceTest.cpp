/*
 * Checks the names given to formulas, and the print date and time that stay fixed for a run once
 * they are set.
 */
#include "formulas/base/FLFormulaInterface.h"

#include "ktlib/calendar/KTCalendar.h"

TEST(FormulaInterface, namesOfFormulas)
{
    EXPECT_EQ(describe(RDFormattingKind::none).name, u"");
    EXPECT_EQ(describe(RDFormattingKind::suppressIfDuplicated).name, u"Suppress_If_Duplicate");
    EXPECT_EQ(describe(RDFormattingKind::graphicLocation).name, u"Graphic_Location");
    EXPECT_EQ(describe(RDFormattingKind::areaNumber).name, u"");
    EXPECT_EQ(getSelectionFormulaName(FLFormulaKind::groupOrder), u"");
    EXPECT_EQ(getSelectionFormulaName(FLFormulaKind::groupSortOrder), u"Group Sort Order Formula");
}

TEST(FormulaInterface, keepsTheClockOfARun)
{
    FLFormulaInterface formulas;
    std::int32_t date = formulas.getPrintDate();
    // One day of difference is allowed, as midnight may pass between the two calls.
    EXPECT_LE(std::abs(date - GetTodayDate()), 1);
    formulas.setPrintDateTime(2451544, 3600);
    EXPECT_EQ(formulas.getPrintDate(), 2451544);
    EXPECT_EQ(formulas.getPrintTime(), 3600);
    // With notFetched as the date, the next getPrintDate asks for the current date again instead
    // of returning 2451544.
    formulas.setPrintDateTime(FLFormulaInterface::notFetched, 3600);
    EXPECT_LE(std::abs(formulas.getPrintDate() - date), 1);
}
