#pragma once

#include "export/interface/QPOptions.h"
#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"

// The pages that a format exports.
struct RDExportPages {
    bool all = true;
    std::int32_t first = 1;
    std::int32_t last = 1;
};

struct RDWorksheetOptions : QPFWorksheetOptions {
    RDWorksheetOptions()
    {
        useConstantColumnWidth = maintainRelativeObjectPosition = true;
        areaType = vxDetail;
        pageAreaPair = vxExportPageAreaPairOncePerReport;
        pageBreaks = true; // in editable RTF, too
    }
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
    RDWorksheetOptions worksheet;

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
