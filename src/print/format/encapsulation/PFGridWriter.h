#pragma once

#include "print/format/encapsulation/PFEncapsulationArchive.h"

class PFFormattedGridObject;

// Writes the records of those pieces of a grid whose rectangle is wanted.
KTCode storeFormattedGrid(PFEncapsulationArchive&, PFEncapsulationArchive::Report&, const PFFormattedGridObject&,
    const std::function<bool(const TwipRect&)>& isWanted);
