#pragma once

#include "export/interface/QPRecords.h"

// The options that the engine passes to the plug-ins that it knows. Flags are 0 or 1.

template <typename Record>
struct QPOptionsOf : QPOptions {
    QPOptionsOf() { size = sizeof(Record); }
};

// Returns the options as that record, or null when there are none or they are too short for it.
template <typename Record>
const Record* qpOptionsAs(const QPOptions* options)
{
    return options && options->size >= sizeof(Record) ? static_cast<const Record*>(options) : nullptr;
}

template <typename Record>
Record qpOptionsOrDefaults(const QPOptions* options)
{
    return qpOptionsAs<Record>(options) ? *qpOptionsAs<Record>(options) : Record();
}

// --- Formats

struct QPFNumberAndDateOptions : QPOptionsOf<QPFNumberAndDateOptions> {
    std::uint32_t useReportNumberFormat = 0;
    std::uint32_t useReportDateFormat = 0;
};

struct QPFSeparatedValuesOptions : QPOptionsOf<QPFSeparatedValuesOptions> {
    std::uint32_t useReportNumberFormat = 0;
    std::uint32_t useReportDateFormat = 0;
    char16_t stringDelimiter = 0;
    const char16_t* fieldDelimiter = nullptr;
};

struct QPFPaginatedTextOptions : QPOptionsOf<QPFPaginatedTextOptions> {
    std::uint16_t linesPerPage = 0;
    std::uint32_t useDefaultCharactersPerInch = 0;
    std::uint32_t charactersPerInch = 0;
};

// For PDF, exact RTF and Word.
struct QPFPageRangeOptions : QPOptionsOf<QPFPageRangeOptions> {
    std::uint32_t usesRange = 0;
    std::uint32_t firstPage = 0;
    std::uint32_t lastPage = 0;
};

struct QPFEditableRtfOptions : QPOptionsOf<QPFEditableRtfOptions> {
    std::uint32_t usesRange = 0;
    std::uint32_t firstPage = 0;
    std::uint32_t lastPage = 0;
    std::uint32_t pageBreaks = 0;
};

struct QPFWorksheetOptions : QPOptionsOf<QPFWorksheetOptions> {
    static constexpr std::uint16_t wholeReport = 255;

    std::uint32_t hasColumnHeadings = 1;
    std::uint32_t useConstantColumnWidth = 0;
    double constantColumnWidth = 720;
    std::uint32_t useTabularFormat = 0;
    std::uint16_t areaType = wholeReport; // else a VXAreaKind: the area whose objects decide the columns
    std::uint16_t areaGroupNumber = 1;
    std::uint32_t useWorksheetFunctions = 0;
    std::uint32_t pageBreaks = 0;
    std::uint32_t convertDateToString = 0;
    std::uint32_t allPages = 1;
    std::uint32_t firstPage = 0;
    std::uint32_t lastPage = 0;
    std::uint32_t chopPageHeader = 1;
    std::uint32_t imagesInDataOnly = 0;
    std::uint32_t useFormatInDataOnly = 0;
    std::uint32_t maintainColumnAlignment = 0;
    std::uint32_t maintainRelativeObjectPosition = 0;
    std::uint32_t showGridlines = 0;
    std::uint16_t pageAreaPair = 1; // a VXExcelExportPageAreaPair
};

struct QPFOdbcOptions : QPOptionsOf<QPFOdbcOptions> {
    const char16_t* dataSource = nullptr;
    const char16_t* user = nullptr;
    const char16_t* password = nullptr;
    const char16_t* table = nullptr;
};

struct QPFHtmlOptions : QPOptionsOf<QPFHtmlOptions> {
    const char16_t* fileName = nullptr;
    std::uint32_t hasPageNavigator = 0;
    std::uint32_t separatesPages = 0;
};

struct QPFXmlOptions : QPOptionsOf<QPFXmlOptions> {
    const char16_t* fileName = nullptr;
    std::uint16_t allowsMultipleFiles = 1;
};

// --- Destinations

// For a file on disk, and for one that is opened in its application.
struct QPDDiskOptions : QPOptionsOf<QPDDiskOptions> {
    const char16_t* path = nullptr;
};

struct QPDMapiOptions : QPOptionsOf<QPDMapiOptions> {
    const char16_t* to = nullptr;
    const char16_t* cc = nullptr;
    const char16_t* subject = nullptr;
    const char16_t* message = nullptr;
    const char16_t* user = nullptr;
    const char16_t* password = nullptr;
};

struct QPDVimOptions : QPOptionsOf<QPDVimOptions> {
    const char16_t* to = nullptr;
    const char16_t* cc = nullptr;
    const char16_t* bcc = nullptr;
    const char16_t* subject = nullptr;
    const char16_t* message = nullptr;
    const char16_t* user = nullptr;
    const char16_t* password = nullptr;
};

struct QPDExchangeOptions : QPOptionsOf<QPDExchangeOptions> {
    const char16_t* profile = nullptr;
    const char16_t* password = nullptr;
    std::uint16_t destinationType = 1011; // a VXExchangeDestinationType
    const char16_t* folderPath = nullptr;
};

struct QPDDominoOptions : QPOptionsOf<QPDDominoOptions> {
    const char16_t* database = nullptr;
    const char16_t* form = nullptr;
    const char16_t* comments = nullptr;
};
