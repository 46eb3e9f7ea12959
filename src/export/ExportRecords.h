#pragma once

#include "export/interface/ExportArena.h"

// Describes an export to its destination. The record lives in the arena.
const QPDJobRecord& makeDestinationJobRecord(ExportArena&, const QPFReportRecord&, std::uint32_t formatIndex, QPFJob*,
    const QPFOutputFileList&, std::u16string_view fileName);
