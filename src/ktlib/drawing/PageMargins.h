#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/Geometry.h"

// Margins of a page. One that is not set is left to somebody else, such as the printer.
struct PageMargins {
    Twips left = notSet;
    Twips right = notSet;
    Twips top = notSet;
    Twips bottom = notSet;
    bool operator==(const PageMargins&) const = default;

    void deferTo(const PageMargins& other); // takes over what is set there

    // Inside a record of the caller.
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
};
