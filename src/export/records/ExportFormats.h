#pragma once

#include "export/interface/ExportArena.h"
#include "export/interface/QPLayoutRecords.h"
#include "reportdef/format/RDAdornmentType.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "reportdef/format/RDSectionOptions.h"

// Translates between the engine's formats and their records.

// These write the values into a record that exists, and leave its formulas alone. The record borrows the texts.
void refreshRecord(QPFFieldFormatRecord&, const RDFieldFormatInstance&, RDValueType); // it must have all parts
void refreshRecord(QPFFontRecord&, const RDFontColourInstance&);
void refreshRecord(QPFObjectFormatRecord&, const RDReportObjectFormatInstance&);
void refreshRecord(QPFBorderRecord&, const RDAdornmentTypeInstance&);
void refreshRecord(QPFSectionFormatRecord&, const RDSectionOptionsInstance&);

// These also write the formulas, and copy all texts into the arena.
void fillRecord(ExportArena&, QPFFieldFormatRecord&, const RDFieldFormat&, RDValueType);
void fillRecord(ExportArena&, QPFFontRecord&, const RDFontColour&);
void fillRecord(ExportArena&, QPFObjectFormatRecord&, const RDReportObjectFormat&);
void fillRecord(ExportArena&, QPFBorderRecord&, const RDAdornmentType&);
void fillRecord(ExportArena&, QPFSectionFormatRecord&, const RDSectionOptions&);
void fillDisplayRecord(ExportArena&, QPFFieldObjectRecord&, const RDReportObject&, RDValueType);

// These write a record that a plug-in may have changed into a format.
void applyRecord(const QPFFieldFormatRecord&, RDFieldFormatInstance&, RDValueType);
void applyDisplayRecord(const QPFFieldObjectRecord&, RDFieldFormatInstance&, RDValueType);

// Makes the record say which areas the export of a drill-down shows. `area` holds or is what the record describes.
enum class Described : bool { section, area };
void limitSectionFormatRecord(QPFSectionFormatRecord&, const RDArea& area, Described, std::uint16_t drillDownLevel);

QPFAlignment toValueAlignment(VXAlignment); // values can't be justified
