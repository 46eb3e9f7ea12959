#pragma once

#include "automation/base/VCOMValues.h"

// The arguments with which a host asks for a summary, through the report's list or through a section.
struct SummaryRequest {
    RDAreaPair& group; // or the pair of the report
    std::int32_t level; // a percentage must be one of a lower level
    const Variant& field;
    VXSummaryType type;
    const Variant& secondFieldOrFactor;
};

// Returns the report's summary for the request, and creates it if there is none.
KTResult<RDSummaryFieldDefinition*> findOrCreateSummary(RDReportDocument&, const SummaryRequest&);

// Checks that an existing total may be changed to the type. Without a field, every valid type passes.
KTCode checkSummaryTypeChange(const RDFieldDefinition* summarized, VXSummaryType);
