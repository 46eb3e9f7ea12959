#pragma once

#include "export/ExportRouter.h"
#include "job/RDExportOptionsRecord.h"

// Translates between the host's export options and the plug-ins with their option records.

// These return the name of the plug-in's library, or an empty text for a type that has none.
std::u16string_view getFormatLibraryName(VXExportFormatType);
std::u16string_view getDestinationLibraryName(VXExportDestinationType);

// Finds the plug-ins, and notes their names in the record. The selection has options of its own.
KTResult<ExportSelection> buildExportChoice(RDExportOptionsRecord&);

// Returns the types that stand for these plug-ins; "none" for a plug-in that the host can't name.
VXExportFormatType getFormatType(const ExportFormat&);
VXExportDestinationType getDestinationType(const ExportDestination&);

// Copy a plug-in's options into the record, whose type says which plug-in it is.
void takeFormatOptions(RDExportOptionsRecord&, const QPOptions*);
void takeDestinationOptions(RDExportOptionsRecord&, const QPOptions*);
