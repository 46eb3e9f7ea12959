#pragma once

#include "reportdef/containers/definition/RDReportDefinition.h"

class TLVDescriptor;

// Steps that the readers of all older reports share.

// Converts the database records, and initialises the definition with the result.
KTCode initFromOldDatabase(RDReportDefinition&, TLVDescriptor&, RDReportDefinition::PagePair);

// Appends a section, or inserts it at the index. Fails for a number of sections that only a damaged file has.
KTResult<RDSection*> addConvertedSection(RDArea&, std::size_t index = RDReportDefinition::atEnd);

// Lets the database, the fields and the objects finish their loading. Call it when all of them exist.
KTCode finishConvertedDefinition(RDReportDefinition&);
