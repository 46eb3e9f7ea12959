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

// A property that is a member of the record, and takes any value.
template <typename Value>
struct Row {
    Value Record::*member;
    Value& in(Record& record) const { return record.*member; }
};
template <typename Value>
Row(Value Record::*) -> Row<Value>;

template <typename Part, typename Value, typename Owner>
struct PartRow {
    Part Record::*part;
    Value Owner::*member;
    Value& in(Record& record) const { return record.*part.*member; }
};
template <typename Part, typename Value, typename Owner>
PartRow(Part Record::*, Value Owner::*) -> PartRow<Part, Value, Owner>;

// Holds no values itself: all objects of one report work on the record of its job object.
class CMExportOptions : public VCOMDualWrapper {
public:
    using VCOMDualWrapper::VCOMDualWrapper;

    static constexpr Row exchangeProfile {&Record::exchangeProfile};
    static constexpr Row diskFileName {&Record::diskFileName};
    static constexpr Row useReportDateFormat {&Record::useReportDateFormat};
    static constexpr Row useReportNumberFormat {&Record::useReportNumberFormat};
    static constexpr Row charFieldDelimiter {&Record::charFieldDelimiter};
    static constexpr Row charStringDelimiter {&Record::charStringDelimiter};
    static constexpr Row numberOfLinesPerPage {&Record::numberOfLinesPerPage};
    static constexpr Row odbcDataSourceName {&Record::odbcDataSourceName};
    static constexpr Row odbcDataSourceUserID {&Record::odbcDataSourceUserID};
    static constexpr Row odbcDataSourcePassword {&Record::odbcDataSourcePassword};
    static constexpr Row odbcExportTableName {&Record::odbcExportTableName};
    static constexpr Row htmlFileName {&Record::htmlFileName};
    static constexpr Row exchangePassword {&Record::exchangePassword};
    static constexpr Row exchangeFolderPath {&Record::exchangeFolderPath};
    static constexpr Row mailCcList {&Record::mailCcList};
    static constexpr Row mailToList {&Record::mailToList};
    static constexpr Row mailSubject {&Record::mailSubject};
    static constexpr Row mailMessage {&Record::mailMessage};
    static constexpr Row mailBccList {&Record::mailBccList};
    static constexpr Row formatDllName {&Record::formatDllName};
    static constexpr Row destinationDllName {&Record::destinationDllName};
    static constexpr PartRow exchangeTabHasColumnHeadings {&Record::worksheet, &Sheet::hasColumnHeadings};
    static constexpr PartRow excelTabHasColumnHeadings {&Record::worksheet, &Sheet::hasColumnHeadings};
    static constexpr PartRow excelUseWorksheetFunctions {&Record::worksheet, &Sheet::useWorksheetFunctions};
    static constexpr PartRow excelUseConstantColumnWidth {&Record::worksheet, &Sheet::useConstantColumnWidth};
    static constexpr PartRow excelUseTabularFormat {&Record::worksheet, &Sheet::useTabularFormat};
    static constexpr Row applicationFileName {&Record::applicationFileName};
    static constexpr Row lotusDominoDatabaseName {&Record::lotusDominoDatabaseName};
    static constexpr Row lotusDominoFormName {&Record::lotusDominoFormName};
    static constexpr Row lotusDominoComments {&Record::lotusDominoComments};
    static constexpr Row htmlEnableSeparatedPages {&Record::htmlEnableSeparatedPages};
    static constexpr Row htmlHasPageNavigator {&Record::htmlHasPageNavigator};
    static constexpr PartRow pdfExportAllPages {&Record::pdfPages, &RDExportPages::all};
    static constexpr PartRow pdfFirstPageNumber {&Record::pdfPages, &RDExportPages::first};
    static constexpr PartRow pdfLastPageNumber {&Record::pdfPages, &RDExportPages::last};
    static constexpr PartRow rtfExportAllPages {&Record::rtfPages, &RDExportPages::all};
    static constexpr PartRow rtfFirstPageNumber {&Record::rtfPages, &RDExportPages::first};
    static constexpr PartRow rtfLastPageNumber {&Record::rtfPages, &RDExportPages::last};
    static constexpr Row xmlFileName {&Record::xmlFileName};
    static constexpr Row xmlAllowMultipleFiles {&Record::xmlAllowMultipleFiles};
    static constexpr PartRow wordwExportAllPages {&Record::wordPages, &RDExportPages::all};
    static constexpr PartRow wordwFirstPageNumber {&Record::wordPages, &RDExportPages::first};
    static constexpr PartRow wordwLastPageNumber {&Record::wordPages, &RDExportPages::last};
    static constexpr Row useDefaultCharactersPerInch {&Record::useDefaultCharactersPerInch};
    static constexpr Row userDefinedCharactersPerInch {&Record::userDefinedCharactersPerInch};
    static constexpr PartRow excelPageBreaks {&Record::worksheet, &Sheet::pageBreaks};
    static constexpr PartRow excelConvertDateToString {&Record::worksheet, &Sheet::convertDateToString};
    static constexpr PartRow excelExportAllPages {&Record::worksheet, &Sheet::allPages};
    static constexpr PartRow excelFirstPageNumber {&Record::worksheet, &Sheet::firstPage};
    static constexpr PartRow excelLastPageNumber {&Record::worksheet, &Sheet::lastPage};
    static constexpr Row mailUserName {&Record::mailUserName};
    static constexpr Row mailPassword {&Record::mailPassword};
    static constexpr PartRow excelExportPageAreaPair {&Record::worksheet, &Sheet::pageAreaPair};
    static constexpr PartRow excelMaintainRelativeObjectPosition {
        &Record::worksheet, &Sheet::maintainRelativeObjectPosition};
    static constexpr PartRow excelShowGridlines {&Record::worksheet, &Sheet::showGridlines};
    static constexpr PartRow excelChopPageHeader {&Record::worksheet, &Sheet::chopPageHeader};
    static constexpr PartRow excelExportImagesInDataOnly {&Record::worksheet, &Sheet::imagesInDataOnly};
    static constexpr PartRow excelUseFormatInDataOnly {&Record::worksheet, &Sheet::useFormatInDataOnly};
    static constexpr PartRow excelMaintainColumnAlignment {&Record::worksheet, &Sheet::maintainColumnAlignment};
    static constexpr PartRow exportPageBreaks {&Record::worksheet, &Sheet::pageBreaks};

    VCOMValue getRow(const auto& row) const { return toRowValue(row.in(getRecord())); }
    void setRow(const auto& row, const VCOMValue& given)
    {
        auto& value = row.in(getRecord());
        using Value = std::remove_reference_t<decltype(value)>;
        if constexpr (std::is_same_v<Value, KTString>)
            value = std::get<KTString>(given);
        else
            value = static_cast<Value>(std::get<std::int64_t>(given));
    }

    VXExportFormatType getFormatType() const { return getRecord().formatType; }
    KTCode setFormatType(VXExportFormatType);
    VXExportDestinationType getDestinationType() const { return getRecord().destinationType; }
    KTCode setDestinationType(VXExportDestinationType);
    VXExchangeDestinationType getExchangeDestinationType() const { return getRecord().exchangeDestinationType; }
    KTCode setExchangeDestinationType(VXExchangeDestinationType);
    VXAreaKind getExcelAreaType() const { return static_cast<VXAreaKind>(getRecord().worksheet.areaType); }
    KTCode setExcelAreaType(VXAreaKind);
    std::int16_t getExcelAreaGroupNumber() const
    {
        return static_cast<std::int16_t>(getRecord().worksheet.areaGroupNumber);
    }
    KTCode setExcelAreaGroupNumber(std::int16_t);
    double getExcelConstantColumnWidth() const { return getRecord().worksheet.constantColumnWidth; }
    void setExcelConstantColumnWidth(double width) { getRecord().worksheet.constantColumnWidth = width; }

    void reset() { getRecord() = {}; }
    KTCode promptForExportOptions() { return getSettings().promptForExportOptions(); }

private:
    RDExportSettings& getSettings() const { return RDExportSettings::of(getReportDocument()); }
    Record& getRecord() const { return getSettings().exportOptions; }
};

KTCode CMExportOptions::setFormatType(VXExportFormatType type)
{
    if (type < vxEFTNoFormat || type > vxEFTSeparatedValues)
        return refusals::invalidArgument;
    getRecord().formatType = type;
    if (type >= vxEFTLotus123WKS && type <= vxEFTLotus123WK3)
        return refusals::notImplemented;
    if (const std::u16string_view name = getFormatLibraryName(type); !name.empty())
        getRecord().formatDllName = name;
    return success;
}

KTCode CMExportOptions::setDestinationType(VXExportDestinationType type)
{
    if (type < vxEDTNoDestination || type > vxEDTLotusDomino)
        return refusals::invalidArgument;
    getRecord().destinationType = type;
    if (type != vxEDTNoDestination)
        getRecord().destinationDllName = getDestinationLibraryName(type);
    return success;
}

KTCode CMExportOptions::setExchangeDestinationType(VXExchangeDestinationType type)
{
    if (type != vxExhangeFolderType && type != vxExchangePostDocMessage)
        return refusals::invalidArgument;
    getRecord().exchangeDestinationType = type;
    return success;
}

KTCode CMExportOptions::setExcelAreaType(VXAreaKind kind)
{
    if ((kind < vxReportHeader || kind > vxGroupFooter) && kind != vxPageFooter && kind != vxReportFooter)
        return refusals::invalidArgument;
    getRecord().worksheet.areaType = static_cast<std::uint16_t>(kind);
    return success;
}

KTCode CMExportOptions::setExcelAreaGroupNumber(std::int16_t number)
{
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
