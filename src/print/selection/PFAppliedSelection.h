#pragma once

#include "formulas/base/FLCodes.h"
#include "print/selection/PFSelectionBuilder.h"
#include "reportdef/containers/Forward.h"

// The selections for which records were read. Records that they have rejected aren't there, so another selection can be
// served by the rest only if it accepts none of those.
class PFAppliedSelection {
public:
    PFAppliedSelection() = default;
    explicit PFAppliedSelection(const RDReportDefinition&); // the present selections of the report

    bool isEmpty() const { return m_ofReport.text.isEmpty() && m_ofView.text.isEmpty(); }
    // Returns whether all records that the report's present selections accept are there. It is false when that can't be
    // told from the formulas.
    bool covers(RDReportDefinition&, const PFSelectionOptions&) const;

private:
    struct Formula {
        KTString text;
        FLSyntax syntax = FLSyntax::vortane;
    };

    Formula m_ofReport;
    Formula m_ofView;
};
