#pragma once

#include "export/interface/QPRecords.h"

// The options that the engine passes to the plug-ins that it knows. Flags are 0 or 1.

// A copy has the size of its own type, even if the record came from a newer side and is longer.
template <typename Record>
struct QPOptionsOf : QPOptions {
    QPOptionsOf() { size = sizeof(Record); }
    QPOptionsOf(const QPOptionsOf&)
        : QPOptionsOf()
    {
    }
    QPOptionsOf& operator=(const QPOptionsOf&) { return *this; }
};

// A text in an option record. To the other side it is a pointer, as in all records; whoever holds the record owns it.
class QPText {
public:
    QPText(const char16_t* text = nullptr)
    {
        if (!text)
            return;
        const std::size_t length = std::char_traits<char16_t>::length(text);
        m_text = std::make_unique<char16_t[]>(length + 1);
        std::copy_n(text, length, m_text.get());
    }
    QPText(const QPText& other)
        : QPText(other.m_text.get())
    {
    }
    QPText& operator=(QPText other)
    {
        m_text.swap(other.m_text);
        return *this;
    }
    operator const char16_t*() const { return m_text.get(); }

private:
    std::unique_ptr<char16_t[]> m_text;
};
static_assert(sizeof(QPText) == sizeof(const char16_t*));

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

// --- Formats. A report keeps the members that linkStored() names, as lines "name=value" in that order. They never
// include a password, nor the name of a file, since a report must not decide which files are written.

struct QPFNumberAndDateOptions : QPOptionsOf<QPFNumberAndDateOptions> {
    std::uint32_t useReportNumberFormat = 0;
    std::uint32_t useReportDateFormat = 0;

    void linkStored(auto& link)
    {
        link("numbers", useReportNumberFormat);
        link("dates", useReportDateFormat);
    }
};

struct QPFSeparatedValuesOptions : QPOptionsOf<QPFSeparatedValuesOptions> {
    std::uint32_t useReportNumberFormat = 0;
    std::uint32_t useReportDateFormat = 0;
    char16_t stringDelimiter = 0;
    QPText fieldDelimiter;

    void linkStored(auto& link)
    {
        link("numbers", useReportNumberFormat);
        link("dates", useReportDateFormat);
        link("quote", stringDelimiter);
        link("separator", fieldDelimiter);
    }
};

struct QPFPaginatedTextOptions : QPOptionsOf<QPFPaginatedTextOptions> {
    std::uint16_t linesPerPage = 0;
    std::uint32_t useDefaultCharactersPerInch = 0;
    std::uint32_t charactersPerInch = 0;

    void linkStored(auto& link)
    {
        link("lines", linesPerPage);
        link("defaultPitch", useDefaultCharactersPerInch);
        link("pitch", charactersPerInch);
    }
};

// For PDF, exact RTF and Word.
struct QPFPageRangeOptions : QPOptionsOf<QPFPageRangeOptions> {
    std::uint32_t usesRange = 0;
    std::uint32_t firstPage = 0;
    std::uint32_t lastPage = 0;

    void linkStored(auto& link)
    {
        link("range", usesRange);
        link("first", firstPage);
        link("last", lastPage);
    }
};

struct QPFEditableRtfOptions : QPOptionsOf<QPFEditableRtfOptions> {
    std::uint32_t usesRange = 0;
    std::uint32_t firstPage = 0;
    std::uint32_t lastPage = 0;
    std::uint32_t pageBreaks = 0;

    void linkStored(auto& link)
    {
        link("range", usesRange);
        link("first", firstPage);
        link("last", lastPage);
        link("pageBreaks", pageBreaks);
    }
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

    void linkStored(auto& link)
    {
        link("headings", hasColumnHeadings);
        link("constantWidth", useConstantColumnWidth);
        link("width", constantColumnWidth);
        link("tabular", useTabularFormat);
        link("area", areaType);
        link("group", areaGroupNumber);
        link("functions", useWorksheetFunctions);
        link("pageBreaks", pageBreaks);
        link("datesAsTexts", convertDateToString);
        link("allPages", allPages);
        link("first", firstPage);
        link("last", lastPage);
        link("chopPageHeader", chopPageHeader);
        link("pictures", imagesInDataOnly);
        link("formats", useFormatInDataOnly);
        link("alignment", maintainColumnAlignment);
        link("positions", maintainRelativeObjectPosition);
        link("gridlines", showGridlines);
        link("pageAreas", pageAreaPair);
    }
};

struct QPFOdbcOptions : QPOptionsOf<QPFOdbcOptions> {
    QPText dataSource;
    QPText user;
    QPText password;
    QPText table;

    void linkStored(auto& link)
    {
        link("source", dataSource);
        link("user", user);
        link("table", table);
    }
};

struct QPFHtmlOptions : QPOptionsOf<QPFHtmlOptions> {
    QPText fileName;
    std::uint32_t hasPageNavigator = 0;
    std::uint32_t separatesPages = 0;

    void linkStored(auto& link)
    {
        link("navigator", hasPageNavigator);
        link("separatePages", separatesPages);
    }
};

struct QPFXmlOptions : QPOptionsOf<QPFXmlOptions> {
    QPText fileName;
    std::uint16_t allowsMultipleFiles = 1;

    void linkStored(auto& link) { link("multiple", allowsMultipleFiles); }
};

// --- Destinations

// For a file on disk, and for one that is opened in its application.
struct QPDDiskOptions : QPOptionsOf<QPDDiskOptions> {
    QPText path;
};

struct QPDMapiOptions : QPOptionsOf<QPDMapiOptions> {
    QPText to;
    QPText cc;
    QPText subject;
    QPText message;
    QPText user;
    QPText password;
};

struct QPDVimOptions : QPOptionsOf<QPDVimOptions> {
    QPText to;
    QPText cc;
    QPText bcc;
    QPText subject;
    QPText message;
    QPText user;
    QPText password;
};

struct QPDExchangeOptions : QPOptionsOf<QPDExchangeOptions> {
    QPText profile;
    QPText password;
    std::uint16_t destinationType = 1011; // a VXExchangeDestinationType
    QPText folderPath;
};

struct QPDDominoOptions : QPOptionsOf<QPDDominoOptions> {
    QPText database;
    QPText form;
    QPText comments;
};
