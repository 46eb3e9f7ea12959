#pragma once

#include "print/format/encapsulation/PFEncapsulationArchive.h"

// Writes the records of one formatted object. An in-place subreport refers to its content by the given index.
KTCode storeFormattedObject(PFEncapsulationArchive&, PFEncapsulationArchive::Report&, const PFFormattedReportObject&,
    std::int16_t embeddedPageIndex);

// Writes only the object's name and place.
KTCode storeIdentityRecord(KTRecordArchive&, const PFFormattedReportObject&);
