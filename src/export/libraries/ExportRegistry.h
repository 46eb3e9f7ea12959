#pragma once

#include "export/interface/QPOptions.h"
#include "export/libraries/ExportDestinationLibrary.h"
#include "ktlib/base/KTResult.h"

// The export plug-ins of the process. They are searched for on first need, and stay until unloadExportPlugins().

struct ExportFormat {
    ExportFormatLibrary* library = nullptr;
    const QPFFormatEntry* entry = nullptr;
};

struct ExportDestination {
    ExportDestinationLibrary* library = nullptr;
    const QPDDestinationEntry* entry = nullptr;
};

// A library may be named in any of its forms; see getPluginKey.
KTResult<ExportFormat> findExportFormat(std::u16string_view libraryName, std::uint32_t index);
KTResult<ExportDestination> findExportDestination(std::u16string_view libraryName, std::uint32_t index);

// These load every library, and leave out those that can't be used.
KTResult<std::vector<ExportFormat>> getExportFormats();
KTResult<std::vector<ExportDestination>> getExportDestinations();

// What the export dialog offers, by the name that it shows. A name keeps its first item, and then these return false.
bool registerFormatItem(const char16_t* name, const ExportFormat&);
bool registerDestinationItem(const char16_t* name, const ExportDestination&);
std::map<std::u16string, ExportFormat> getFormatItems();
std::map<std::u16string, ExportDestination> getDestinationItems();

void unloadExportPlugins(); // when the last Application is released

// Returns the same text for all names of one library: "eqfpdf" for "QPFPDF.DLL", "EQFPDF" and "/bin/vxxf_pdf.so".
std::u16string getPluginKey(std::u16string_view libraryName);

// --- For designers
struct ExportDiskDestination : ExportDestination {
    std::unique_ptr<QPDDiskOptions> options; // null without a path
};
KTResult<ExportDiskDestination> prepareDiskDestination(const KTString& path); // of a file that doesn't exist yet
