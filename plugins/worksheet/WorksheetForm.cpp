/*
 * Supplies the options that a user can set for each worksheet format, with each field bound to a
 * member of QPFWorksheetOptions. The index of the format selects one of three static forms: one
 * without fields, one with the common fields and one with all of them. An index above the last
 * format gives null.
 */
#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t index)
{
    using enum QPFormField::Kind;
    using Options = QPFWorksheetOptions;
    static const QPFormField fields[] = {
        {flag, u"&All pages", &Options::allPages},
        QPFormField(number, u"&First page", &Options::firstPage).when(QPFormField::Counts::whileFlagIsClear),
        QPFormField(number, u"&Last page", &Options::lastPage).when(QPFormField::Counts::whileFlagIsClear),
        {choice, u"Page &headers and footers", &Options::pageAreaPair, u"None;Once;On each page"},
        {flag, u"Column h&eadings", &Options::hasColumnHeadings},
        {flag, u"&Constant column width", &Options::useConstantColumnWidth},
        QPFormField(number, u"Column &width in twips", &Options::constantColumnWidth)
            .when(QPFormField::Counts::whileFlagIsSet),
        {flag, u"Keep the page &breaks", &Options::pageBreaks},
        {flag, u"&Dates as texts", &Options::convertDateToString},
        {flag, u"Worksheet f&unctions for totals", &Options::useWorksheetFunctions},
        {flag, u"Show &gridlines", &Options::showGridlines},
        // The rest applies to the data only.
        {flag, u"Export &images", &Options::imagesInDataOnly},
        {flag, u"Export the f&ormatting", &Options::useFormatInDataOnly},
        {flag, u"Keep the &positions of objects", &Options::maintainRelativeObjectPosition},
        {flag, u"Keep the alig&nment of columns", &Options::maintainColumnAlignment},
        {flag, u"&Simplify page headers", &Options::chopPageHeader},
    };
    // Counts the fields up to "Show &gridlines". A common field that is added must stand before
    // the data-only ones and raise this number, or the last common one drops out of the form.
    constexpr std::size_t commonFields = 11;
    // These indices follow the table in WorksheetFormat.cpp, where 3 is the first "Excel 5.0" and
    // 10 is "Excel, data only", so a format inserted there moves them.
    constexpr std::uint32_t firstWithOptions = 3;
    constexpr std::uint32_t dataOnly = 10;
    constexpr const char16_t* description = u"A worksheet that looks like the report.";
    static const QPOptionForm plain(description, {}, u"xls");
    static const QPOptionForm laidOut(description, std::span(fields).first(commonFields), u"xls");
    static const QPOptionForm data(
        u"A worksheet with the values of the report, for further calculation.", fields, u"xls");
    return index < firstWithOptions ? &plain : index < dataOnly ? &laidOut : index == dataOnly ? &data : nullptr;
}
