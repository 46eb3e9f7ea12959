#pragma once

// Attached to a main report, so that saving doesn't lose records that can't be read again.
struct RDKeptRecords {
    bool outlastFailedRun = false; // the last run has failed, and there are those of an earlier one
    bool wereThere = false; // since the last run; a comparison with the report may have given them up
};
