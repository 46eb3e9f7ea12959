#include "plugins/format/StoredOptions.h"

#include "platform/files/Text.h"

#include <charconv>

// A line feed in a value is written as a byte that no UTF-8 text has.
void StoredOptions::linkLine(const char* name, std::string& value)
{
    constexpr char lineFeedInValue = '\xFF';
    const std::string head = std::string(name) + '=';
    if (!m_isDecoding) {
        std::ranges::replace(value, '\n', lineFeedInValue);
        m_text += head + value + '\n';
    } else if (std::size_t start = m_text.find('\n' + head); start != m_text.npos) {
        start += 1 + head.size();
        value = m_text.substr(start, m_text.find('\n', start) - start);
        std::ranges::replace(value, lineFeedInValue, '\n');
    }
}

template <typename Number>
void StoredOptions::link(const char* name, Number& member)
{
    auto number = +member;
    char digits[32];
    std::string value(digits, std::to_chars(digits, std::end(digits), number).ptr);
    linkLine(name, value);
    std::from_chars(value.data(), value.data() + value.size(), number);
    member = static_cast<Number>(number);
}

void StoredOptions::link(const char* name, const char16_t*& member)
{
    std::string value = member ? plat::toUtf8(member) : "";
    linkLine(name, value);
    if (m_isDecoding)
        member = m_decodedTexts.emplace_back(plat::fromUtf8(value)).c_str();
}

void StoredOptions::linkMembers(QPFNumberAndDateOptions& options)
{
    link("numbers", options.useReportNumberFormat);
    link("dates", options.useReportDateFormat);
}

void StoredOptions::linkMembers(QPFSeparatedValuesOptions& options)
{
    link("numbers", options.useReportNumberFormat);
    link("dates", options.useReportDateFormat);
    link("quote", options.stringDelimiter);
    link("separator", options.fieldDelimiter);
}

void StoredOptions::linkMembers(QPFPaginatedTextOptions& options)
{
    link("lines", options.linesPerPage);
    link("defaultPitch", options.useDefaultCharactersPerInch);
    link("pitch", options.charactersPerInch);
}

void StoredOptions::linkMembers(QPFPageRangeOptions& options)
{
    link("range", options.usesRange);
    link("first", options.firstPage);
    link("last", options.lastPage);
}

void StoredOptions::linkMembers(QPFEditableRtfOptions& options)
{
    link("range", options.usesRange);
    link("first", options.firstPage);
    link("last", options.lastPage);
    link("pageBreaks", options.pageBreaks);
}

void StoredOptions::linkMembers(QPFWorksheetOptions& options)
{
    link("headings", options.hasColumnHeadings);
    link("constantWidth", options.useConstantColumnWidth);
    link("width", options.constantColumnWidth);
    link("tabular", options.useTabularFormat);
    link("area", options.areaType);
    link("group", options.areaGroupNumber);
    link("functions", options.useWorksheetFunctions);
    link("pageBreaks", options.pageBreaks);
    link("datesAsTexts", options.convertDateToString);
    link("allPages", options.allPages);
    link("first", options.firstPage);
    link("last", options.lastPage);
    link("chopPageHeader", options.chopPageHeader);
    link("pictures", options.imagesInDataOnly);
    link("formats", options.useFormatInDataOnly);
    link("alignment", options.maintainColumnAlignment);
    link("positions", options.maintainRelativeObjectPosition);
    link("gridlines", options.showGridlines);
    link("pageAreas", options.pageAreaPair);
}

void StoredOptions::linkMembers(QPFOdbcOptions& options)
{
    link("source", options.dataSource);
    link("user", options.user);
    link("table", options.table);
}

void StoredOptions::linkMembers(QPFHtmlOptions& options)
{
    link("navigator", options.hasPageNavigator);
    link("separatePages", options.separatesPages);
}

void StoredOptions::linkMembers(QPFXmlOptions& options) { link("multiple", options.allowsMultipleFiles); }
