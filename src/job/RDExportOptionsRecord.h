#pragma once

#include "export/interface/QPOptions.h"
#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"

// The format and the destination of a report's next export, and the options of all plug-ins. It isn't stored. Hosts
// read and set the members of these options. Where plug-ins share one, the first of them here keeps it, and
// PFExportChoice.cpp copies it to the others.
struct RDExportOptionsRecord {
    VXExportFormatType formatType = vxEFTNoFormat;
    VXExportDestinationType destinationType = vxEDTNoDestination;
    KTString formatDllName;
    KTString destinationDllName;

    // --- Formats
    QPFNumberAndDateOptions numbersAndDates;
    QPFSeparatedValuesOptions separatedValues;
    KTString charStringDelimiter; // as the host has set it; its first character counts
    QPFPaginatedTextOptions paginatedText {.useDefaultCharactersPerInch = true};
    QPFPageRangeOptions pdf {.firstPage = 1, .lastPage = 1};
    QPFPageRangeOptions word {.firstPage = 1, .lastPage = 1};
    QPFPageRangeOptions rtf {.firstPage = 1, .lastPage = 1};
    QPFWorksheetOptions worksheet {.useConstantColumnWidth = true,
        .areaType = vxDetail,
        .pageBreaks = true,
        .maintainRelativeObjectPosition = true,
        .pageAreaPair = vxExportPageAreaPairOncePerReport};
    QPFEditableRtfOptions editableRtf;
    QPFOdbcOptions odbc;
    QPFHtmlOptions html;
    QPFXmlOptions xml;

    // --- Destinations
    QPDDiskOptions disk;
    QPDDiskOptions application;
    QPDVimOptions vim;
    QPDMapiOptions mapi;
    QPDExchangeOptions exchange {.destinationType = vxExhangeFolderType};
    QPDDominoOptions domino;
};
