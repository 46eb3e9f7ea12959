/*
 * Gives automation hosts the export settings of a report as properties. Plain properties are
 * constant rows of member pointers, and getRow and setRow carry values between the place a row
 * points to and the host's VCOMValue. Enumerations, the Excel group number and the constant column
 * width have their own getters and setters instead. Nothing is cached here: each access finds the
 * record again through the report document, so a change made by one object is seen at once by the
 * others of the same report.
 */
#include "automation/base/VCOMBases.h"
#include "automation/output/Output.h"
#include "interfaces/IExportOptionsFront.h"
#include "job/PFExportChoice.h"
#include "job/RDExportSettings.h"
#include "messages/host.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

namespace {

using Record = RDExportOptionsRecord;
using Sheet = QPFWorksheetOptions;

// A property that is a member of the record, or of a plug-in's options in it, and takes any value.
template <typename Value>
struct Row {
    Value Record::*member;
    Value& in(Record& record) const { return record.*member; }
};
// Lets the constants below be declared as plain Row, with the value type deduced from the member
// pointer.
template <typename Value>
Row(Value Record::*) -> Row<Value>;

// Owner is deduced apart from Part because a pointer to an inherited member has the type of the
// base class that declares it, which needn't be the type of the part in the record.
template <typename Part, typename Value, typename Owner>
struct PartRow {
    Part Record::*part;
    Value Owner::*member;
    // The operators group from the left: record.*part gives the plug-in's options, and .*member
    // then picks the value in them.
    Value& in(Record& record) const { return record.*part.*member; }
};
template <typename Part, typename Value, typename Owner>
PartRow(Part Record::*, Value Owner::*) -> PartRow<Part, Value, Owner>;

// Hosts say whether all pages are exported, and formats ask whether there is a range.
struct AllPagesRow {
    // Points to the whole range and not to a value, as the property is the opposite of the range's
    // usesRange and no member holds it directly.
    QPFPageRangeOptions Record::*range;
};

// Holds no values itself: all objects of one report work on the record of its job object.
class CMExportOptions : public VCOMDualWrapper {
public:
    using VCOMDualWrapper::VCOMDualWrapper;

    static constexpr PartRow exchangeProfile {&Record::exchange, &QPDExchangeOptions::profile};
    static constexpr PartRow diskFileName {&Record::disk, &QPDDiskOptions::path};
    static constexpr PartRow useReportDateFormat {
        &Record::numbersAndDates, &QPFNumberAndDateOptions::useReportDateFormat};
    static constexpr PartRow useReportNumberFormat {
        &Record::numbersAndDates, &QPFNumberAndDateOptions::useReportNumberFormat};
    static constexpr PartRow charFieldDelimiter {&Record::separatedValues, &QPFSeparatedValuesOptions::fieldDelimiter};
    static constexpr Row charStringDelimiter {&Record::charStringDelimiter};
    static constexpr PartRow numberOfLinesPerPage {&Record::paginatedText, &QPFPaginatedTextOptions::linesPerPage};
    static constexpr PartRow odbcDataSourceName {&Record::odbc, &QPFOdbcOptions::dataSource};
    static constexpr PartRow odbcDataSourceUserID {&Record::odbc, &QPFOdbcOptions::user};
    static constexpr PartRow odbcDataSourcePassword {&Record::odbc, &QPFOdbcOptions::password};
    static constexpr PartRow odbcExportTableName {&Record::odbc, &QPFOdbcOptions::table};
    static constexpr PartRow htmlFileName {&Record::html, &QPFHtmlOptions::fileName};
    static constexpr PartRow exchangePassword {&Record::exchange, &QPDExchangeOptions::password};
    static constexpr PartRow exchangeFolderPath {&Record::exchange, &QPDExchangeOptions::folderPath};
    static constexpr PartRow mailCcList {&Record::vim, &QPDVimOptions::cc};
    static constexpr PartRow mailToList {&Record::vim, &QPDVimOptions::to};
    static constexpr PartRow mailSubject {&Record::vim, &QPDVimOptions::subject};
    static constexpr PartRow mailMessage {&Record::vim, &QPDVimOptions::message};
    static constexpr PartRow mailBccList {&Record::vim, &QPDVimOptions::bcc};
    static constexpr Row formatDllName {&Record::formatDllName};
    static constexpr Row destinationDllName {&Record::destinationDllName};
    // Shares its member with excelTabHasColumnHeadings, so setting either property changes both.
    static constexpr PartRow exchangeTabHasColumnHeadings {&Record::worksheet, &Sheet::hasColumnHeadings};
    static constexpr PartRow excelTabHasColumnHeadings {&Record::worksheet, &Sheet::hasColumnHeadings};
    static constexpr PartRow excelUseWorksheetFunctions {&Record::worksheet, &Sheet::useWorksheetFunctions};
    static constexpr PartRow excelUseConstantColumnWidth {&Record::worksheet, &Sheet::useConstantColumnWidth};
    static constexpr PartRow excelUseTabularFormat {&Record::worksheet, &Sheet::useTabularFormat};
    // Has the same option type as diskFileName but lies in another part of the record, so the two
    // paths are independent.
    static constexpr PartRow applicationFileName {&Record::application, &QPDDiskOptions::path};
    static constexpr PartRow lotusDominoDatabaseName {&Record::domino, &QPDDominoOptions::database};
    static constexpr PartRow lotusDominoFormName {&Record::domino, &QPDDominoOptions::form};
    static constexpr PartRow lotusDominoComments {&Record::domino, &QPDDominoOptions::comments};
    static constexpr PartRow htmlEnableSeparatedPages {&Record::html, &QPFHtmlOptions::separatesPages};
    static constexpr PartRow htmlHasPageNavigator {&Record::html, &QPFHtmlOptions::hasPageNavigator};
    static constexpr AllPagesRow pdfExportAllPages {&Record::pdf};
    // Setting a page number doesn't switch the range on; among these properties, only
    // pdfExportAllPages changes usesRange.
    static constexpr PartRow pdfFirstPageNumber {&Record::pdf, &QPFPageRangeOptions::firstPage};
    static constexpr PartRow pdfLastPageNumber {&Record::pdf, &QPFPageRangeOptions::lastPage};
    static constexpr AllPagesRow rtfExportAllPages {&Record::rtf};
    static constexpr PartRow rtfFirstPageNumber {&Record::rtf, &QPFPageRangeOptions::firstPage};
    static constexpr PartRow rtfLastPageNumber {&Record::rtf, &QPFPageRangeOptions::lastPage};
    static constexpr PartRow xmlFileName {&Record::xml, &QPFXmlOptions::fileName};
    static constexpr PartRow xmlAllowMultipleFiles {&Record::xml, &QPFXmlOptions::allowsMultipleFiles};
    static constexpr AllPagesRow wordwExportAllPages {&Record::word};
    static constexpr PartRow wordwFirstPageNumber {&Record::word, &QPFPageRangeOptions::firstPage};
    static constexpr PartRow wordwLastPageNumber {&Record::word, &QPFPageRangeOptions::lastPage};
    static constexpr PartRow useDefaultCharactersPerInch {
        &Record::paginatedText, &QPFPaginatedTextOptions::useDefaultCharactersPerInch};
    static constexpr PartRow userDefinedCharactersPerInch {
        &Record::paginatedText, &QPFPaginatedTextOptions::charactersPerInch};
    static constexpr PartRow excelPageBreaks {&Record::worksheet, &Sheet::pageBreaks};
    static constexpr PartRow excelConvertDateToString {&Record::worksheet, &Sheet::convertDateToString};
    // The worksheet options hold this flag directly, so it is an ordinary row and isn't negated
    // like the all-pages properties of the other formats.
    static constexpr PartRow excelExportAllPages {&Record::worksheet, &Sheet::allPages};
    static constexpr PartRow excelFirstPageNumber {&Record::worksheet, &Sheet::firstPage};
    static constexpr PartRow excelLastPageNumber {&Record::worksheet, &Sheet::lastPage};
    static constexpr PartRow mailUserName {&Record::vim, &QPDVimOptions::user};
    static constexpr PartRow mailPassword {&Record::vim, &QPDVimOptions::password};
    static constexpr PartRow excelExportPageAreaPair {&Record::worksheet, &Sheet::pageAreaPair};
    static constexpr PartRow excelMaintainRelativeObjectPosition {
        &Record::worksheet, &Sheet::maintainRelativeObjectPosition};
    static constexpr PartRow excelShowGridlines {&Record::worksheet, &Sheet::showGridlines};
    static constexpr PartRow excelChopPageHeader {&Record::worksheet, &Sheet::chopPageHeader};
    static constexpr PartRow excelExportImagesInDataOnly {&Record::worksheet, &Sheet::imagesInDataOnly};
    static constexpr PartRow excelUseFormatInDataOnly {&Record::worksheet, &Sheet::useFormatInDataOnly};
    static constexpr PartRow excelMaintainColumnAlignment {&Record::worksheet, &Sheet::maintainColumnAlignment};
    // The same member as excelPageBreaks: two property names for one value.
    static constexpr PartRow exportPageBreaks {&Record::worksheet, &Sheet::pageBreaks};

    VCOMValue getRow(const AllPagesRow& row) const { return toRowValue(!(getRecord().*row.range).usesRange); }
    // Given 0, usesRange becomes true; any other number, such as 1 or the -1 of a COM true, makes
    // it false. The first and last page numbers stay as they are either way.
    void setRow(const AllPagesRow& row, const VCOMValue& given)
    {
        (getRecord().*row.range).usesRange = std::get<std::int64_t>(given) == 0;
    }
    // Serves the rows that have an in method. AllPagesRow has none, and the overload above is
    // chosen for it because it isn't a template.
    VCOMValue getRow(const auto& row) const
    {
        const auto& value = row.in(getRecord());
        // The member's type decides the form: numbers and flags go through toRowValue, and
        // everything else is taken as text. A new row therefore needs a member that is arithmetic
        // or can be made into a KTString.
        if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(value)>>)
            return toRowValue(value);
        else
            return KTString(value);
    }
    void setRow(const auto& row, const VCOMValue& given)
    {
        auto& value = row.in(getRecord());
        using Value = std::remove_reference_t<decltype(value)>;
        // The member's type, not the value given, decides which alternative is read, so the caller
        // must have converted the value already: std::get throws if it holds another one. The cast
        // narrows to the member: 70000 would be stored as 4464 in an unsigned 16-bit member, and
        // any number but 0 is true in a bool.
        if constexpr (std::is_arithmetic_v<Value>)
            value = static_cast<Value>(std::get<std::int64_t>(given));
        else
            value = std::get<KTString>(given).c_str();
    }

    VXExportFormatType getFormatType() const { return getRecord().formatType; }
    KTCode setFormatType(VXExportFormatType);
    VXExportDestinationType getDestinationType() const { return getRecord().destinationType; }
    KTCode setDestinationType(VXExportDestinationType);
    VXExchangeDestinationType getExchangeDestinationType() const
    {
        return static_cast<VXExchangeDestinationType>(getRecord().exchange.destinationType);
    }
    KTCode setExchangeDestinationType(VXExchangeDestinationType);
    VXAreaKind getExcelAreaType() const { return static_cast<VXAreaKind>(getRecord().worksheet.areaType); }
    KTCode setExcelAreaType(VXAreaKind);
    std::int16_t getExcelAreaGroupNumber() const
    {
        // The setter lets in nothing below 0 or above what an int16 holds, so its numbers survive
        // the cast to unsigned and this one back.
        return static_cast<std::int16_t>(getRecord().worksheet.areaGroupNumber);
    }
    KTCode setExcelAreaGroupNumber(std::int16_t);
    double getExcelConstantColumnWidth() const { return getRecord().worksheet.constantColumnWidth; }
    void setExcelConstantColumnWidth(double width) { getRecord().worksheet.constantColumnWidth = width; }

    // Puts the whole record back to its initial values, for all objects that work on it. The other
    // settings of the job aren't touched.
    void reset() { getRecord() = {}; }
    KTCode promptForExportOptions() { return getSettings().promptForExportOptions(); }

private:
    RDExportSettings& getSettings() const { return RDExportSettings::of(getReportDocument()); }
    // A const method can return a writable reference here because the record belongs to the job's
    // settings and not to this object. Getters and setters can so share one accessor.
    Record& getRecord() const { return getSettings().exportOptions; }
};

KTCode CMExportOptions::setFormatType(VXExportFormatType type)
{
    // The comparison relies on the enumeration's order, with vxEFTNoFormat lowest and
    // vxEFTSeparatedValues highest. A format added outside these ends would be refused.
    if (type < vxEFTNoFormat || type > vxEFTSeparatedValues)
        return refusals::invalidArgument;
    getRecord().formatType = type;
    // The Lotus 1-2-3 formats are refused only after the type is stored, so getFormatType returns
    // them from then on, while formatDllName keeps its earlier name.
    if (type >= vxEFTLotus123WKS && type <= vxEFTLotus123WK3)
        return refusals::notImplemented;
    // A format without a library name leaves formatDllName as it was, so a name set by the host or
    // by an earlier format remains.
    if (const std::u16string_view name = getFormatLibraryName(type); !name.empty())
        getRecord().formatDllName = name;
    return success;
}

KTCode CMExportOptions::setDestinationType(VXExportDestinationType type)
{
    if (type < vxEDTNoDestination || type > vxEDTLotusDomino)
        return refusals::invalidArgument;
    getRecord().destinationType = type;
    // Choosing no destination keeps the earlier library name; any other type replaces it,
    // including a name that the host set through destinationDllName. A host that wants its own
    // library must set the type first.
    if (type != vxEDTNoDestination)
        getRecord().destinationDllName = getDestinationLibraryName(type);
    return success;
}

KTCode CMExportOptions::setExchangeDestinationType(VXExchangeDestinationType type)
{
    // Compared one by one and not as a range, so a number lying between the two types is refused
    // as well.
    if (type != vxExhangeFolderType && type != vxExchangePostDocMessage)
        return refusals::invalidArgument;
    getRecord().exchange.destinationType = static_cast<std::uint16_t>(type);
    return success;
}

KTCode CMExportOptions::setExcelAreaType(VXAreaKind kind)
{
    // The kinds from vxReportHeader to vxGroupFooter are accepted as a run, and the page footer
    // and report footer are named singly, so that other numbers beyond the run are still refused.
    if ((kind < vxReportHeader || kind > vxGroupFooter) && kind != vxPageFooter && kind != vxReportFooter)
        return refusals::invalidArgument;
    getRecord().worksheet.areaType = static_cast<std::uint16_t>(kind);
    return success;
}

KTCode CMExportOptions::setExcelAreaGroupNumber(std::int16_t number)
{
    // The limit is the report's present number of groups: with 2 groups, 0, 1 and 2 are accepted
    // and 3 is refused. std::cmp_greater compares by value even where the signedness of the two
    // sides differs. The number isn't checked again here if groups are removed later.
    if (number < 0 || std::cmp_greater(number, getDefinition().getNGroups()))
        return KTRStoreError(codes::invalidGroupNumber);
    getRecord().worksheet.areaGroupNumber = static_cast<std::uint16_t>(number);
    return success;
}

} // namespace

Ref<KTDualObject> createExportOptions(RDReportDocument& document)
{
    return makeAutomationObject<CMExportOptions, IExportOptionsFront>(document);
}
