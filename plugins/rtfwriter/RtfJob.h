#pragma once

#include "plugins/format/FormatPlugin.h"

// The jobs of the RTF and the Word plug-in. The options may be null.
std::unique_ptr<QPFJob> createExactRtfJob(const QPFReportRecord&, const char16_t* extension, const QPOptions*);
std::unique_ptr<QPFJob> createEditableRtfJob(const QPFReportRecord&, const QPOptions*);

QPFFormatEntry makeRtfFormatEntry(const char16_t* name, std::uint32_t index);
