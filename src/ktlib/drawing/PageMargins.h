#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/Geometry.h"

// The margins of a page. A margin that is not set comes from elsewhere, such as the printer.
struct PageMargins {
    Twips left = notSet;
    Twips right = notSet;
    Twips top = notSet;
    Twips bottom = notSet;
    bool operator==(const PageMargins&) const = default;

    void deferTo(const PageMargins& other); // copies the margins that are set in `other`

    // The values are part of the caller's record.
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
};
