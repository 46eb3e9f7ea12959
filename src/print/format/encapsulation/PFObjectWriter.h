#pragma once

#include "print/format/encapsulation/PFEncapsulationArchive.h"

// Writes the records of one formatted object. An in-place subreport refers to its content by the given index.
KTCode storeFormattedObject(PFEncapsulationArchive&, PFEncapsulationArchive::Report&, const PFFormattedReportObject&,
    std::int16_t embeddedPageIndex);

// Writes a field or a text that is shown in a grid.
KTCode storeAsGridCell(
    PFEncapsulationArchive&, PFEncapsulationArchive::Report&, const PFFormattedReportObject&, PageGridPlace);
// Returns a record with the members that all kinds of objects have.
PageObjectRecord describeFormattedObject(
    PFEncapsulationArchive&, PFEncapsulationArchive::Report&, const PFFormattedReportObject&);

// Writes only the object's name and place.
KTCode storeIdentityRecord(PFEncapsulationArchive&, const PFFormattedReportObject&);
