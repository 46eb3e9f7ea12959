#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"

// The pages that a format exports.
struct RDExportPages {
    bool all = true;
    std::int32_t first = 1;
    std::int32_t last = 1;
};

// The format and the destination of a report's next export, and the options of all of them. It isn't stored.
struct RDExportOptionsRecord {
    VXExportFormatType formatType = vxEFTNoFormat;
    VXExportDestinationType destinationType = vxEDTNoDestination;
    KTString formatDllName;
    KTString destinationDllName;

    // --- Formats
    bool useReportNumberFormat = false;
    bool useReportDateFormat = false;
    KTString charStringDelimiter;
    KTString charFieldDelimiter;

    std::int16_t numberOfLinesPerPage = 0;
    std::int32_t userDefinedCharactersPerInch = 0;
    bool useDefaultCharactersPerInch = true;

    RDExportPages pdfPages;
    RDExportPages rtfPages;
    RDExportPages wordPages;
    bool exportPageBreaks = true; // in worksheets and editable RTF

    RDExportPages excelPages {.first = 0, .last = 0};
    bool excelTabHasColumnHeadings = true;
    bool excelUseWorksheetFunctions = false;
    bool excelUseConstantColumnWidth = true;
    double excelConstantColumnWidth = 720; // twips
    VXAreaKind excelAreaType = vxDetail;
    std::int16_t excelAreaGroupNumber = 1;
    bool excelUseTabularFormat = false;
    bool excelConvertDateToString = false;
    VXExcelExportPageAreaPair excelExportPageAreaPair = vxExportPageAreaPairOncePerReport;
    bool excelMaintainRelativeObjectPosition = true;
    bool excelShowGridlines = false;
    bool excelChopPageHeader = true;
    bool excelExportImagesInDataOnly = false;
    bool excelUseFormatInDataOnly = false;
    bool excelMaintainColumnAlignment = false;

    KTString odbcDataSourceName;
    KTString odbcDataSourceUserID;
    KTString odbcDataSourcePassword;
    KTString odbcExportTableName;

    KTString htmlFileName;
    bool htmlEnableSeparatedPages = false;
    bool htmlHasPageNavigator = false;

    KTString xmlFileName;
    bool xmlAllowMultipleFiles = true;

    // --- Destinations
    KTString diskFileName;
    KTString applicationFileName;

    KTString mailToList;
    KTString mailCcList;
    KTString mailBccList;
    KTString mailSubject;
    KTString mailMessage;
    KTString mailUserName;
    KTString mailPassword;

    KTString exchangeProfile;
    KTString exchangePassword;
    VXExchangeDestinationType exchangeDestinationType = vxExhangeFolderType;
    KTString exchangeFolderPath;

    KTString lotusDominoDatabaseName;
    KTString lotusDominoFormName;
    KTString lotusDominoComments;
};
