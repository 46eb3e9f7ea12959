#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/locale/KTLocale.h"
#include "print/selection/PFSelectionBuilder.h"
#include "reportdef/containers/Forward.h"

// The selections for which records were read. Records that they have rejected aren't there, so another selection can be
// served by the rest only if it accepts none of those.
struct PFAppliedSelection {
    struct Formula {
        KTString text;
        FLSyntax syntax = FLSyntax::vortane;
        bool operator==(const Formula&) const = default;
    };

    Formula ofReport;
    Formula ofView;
    KTCase textCase = KTCase::ignore; // in which they compared texts
    KTString formulasBehind; // a digest of the formulas that they referred to, directly or through others
    KTDate date = noDate; // the current date and time that they saw, if they ask for these
    KTTime time = noTime;
    KTString specialValues; // a digest of the values of the special fields that they referred to
    plat::LocaleId locale = 0; // in which they read dates and numbers from texts; 0 in older files
    KTString constants; // a digest of what these became there

    static PFAppliedSelection of(const RDReportDefinition&); // its present selections

    bool operator==(const PFAppliedSelection&) const = default;
    bool isEmpty() const { return ofReport.text.isEmpty() && ofView.text.isEmpty(); }
    // Whether the report's selections, if their texts are still these, accept the same records as they did there.
    bool isSameInThisLocale(const RDReportDefinition&) const;
    // Returns whether all records that the report's present selections accept are there. It is false when that can't be
    // told from the formulas.
    bool covers(RDReportDefinition&, const PFSelectionOptions&) const;
};
