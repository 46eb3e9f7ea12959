#include "formulas/base/FLSpecialField.h"

#include "messages/definition.h"

std::span<const FLSpecialField> FLSpecialField::getAll()
{
    using enum RDValueType;
    constexpr std::uint32_t localeSize = 28;
    static constexpr FLSpecialField fields[] = {
        {printDate, u"PrintDate", FLFunctionId::CurrentDate, codes::printDateField, date},
        {printTime, u"PrintTime", FLFunctionId::CurrentTime, codes::printTimeField, time},
        {modificationDate, u"ModificationDate", FLFunctionId::ModificationDate, codes::modificationDateField, date},
        {modificationTime, u"ModificationTime", FLFunctionId::ModificationTime, codes::modificationTimeField, time},
        {dataDate, u"DataDate", FLFunctionId::DataDate, codes::dataDateField, date},
        {dataTime, u"DataTime", FLFunctionId::DataTime, codes::dataTimeField, time},
        {reportTitle, u"ReportTitle", FLFunctionId::ReportTitle, codes::reportTitleField, string},
        {reportComments, u"ReportComments", FLFunctionId::ReportComments, codes::reportCommentsField, string},
        {recordSelection, u"RecordSelection", FLFunctionId::RecordSelection, codes::recordSelectionField, string},
        {groupSelection, u"GroupSelection", FLFunctionId::GroupSelection, codes::groupSelectionField, string},
        {fileName, u"Filename", FLFunctionId::Filename, codes::fileNameField, string},
        {fileAuthor, u"FileAuthor", FLFunctionId::FileAuthor, codes::fileAuthorField, string},
        {fileCreationDate, u"FileCreationDate", FLFunctionId::FileCreationDate, codes::fileCreationDateField, date},
        {recordNumber, u"RecordNumber", FLFunctionId::RecordNumber, codes::recordNumberField, int32u, true},
        {groupNumber, u"GroupNumber", FLFunctionId::GroupNumber, codes::groupNumberField, int32u, true},
        {totalPageCount, u"TotalPageCount", FLFunctionId::TotalPageCount, codes::totalPageCountField, int32u, true,
            true},
        {pageNofM, u"PageNofM", FLFunctionId::PageNofM, codes::pageNofMField, string, true, true},
        {pageNumber, u"PageNumber", FLFunctionId::PageNumber, codes::pageNumberField, int32u, true},
        {horizontalPageNumber, u"HPageNumber", std::nullopt, codes::horizontalPageNumberField, int32u},
        {currentUserName, u"CurrentUserName", FLFunctionId::CurrentVEUserName, codes::currentUserNameField, string},
        {currentUserID, u"CurrentUserID", FLFunctionId::CurrentVEUserID, codes::currentUserIdField, int32u},
        {currentTimeZone, u"CurrentTimeZone", FLFunctionId::CurrentVEUserTimeZone, codes::currentTimeZoneField, string},
        {printTimeZone, u"PrintTimeZone", FLFunctionId::PrintTimeZone, codes::printTimeZoneField, string},
        {dataTimeZone, u"DataTimeZone", FLFunctionId::DataTimeZone, codes::dataTimeZoneField, string},
        {contentLocale, u"ContentLocale", FLFunctionId::ContentLocale, codes::contentLocaleField, string, true, false,
            localeSize},
        {selectionLocale, u"SelectionLocale", FLFunctionId::SelectionLocale, codes::selectionLocaleField, string, false,
            false, localeSize},
    };
    static_assert(std::size(fields) == kindCount);
    return fields;
}

const FLSpecialField* FLSpecialField::find(std::int32_t kind)
{
    auto found = std::ranges::find(getAll(), kind, &FLSpecialField::kind);
    return found == getAll().end() ? nullptr : &*found;
}

const FLSpecialField* FLSpecialField::find(FLFunctionId function)
{
    auto found = std::ranges::find(getAll(), function, &FLSpecialField::function);
    return found == getAll().end() ? nullptr : &*found;
}
