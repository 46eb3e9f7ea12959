#pragma once

// Attached to a main report, so that saving doesn't lose records that can't be read again.
struct RDKeptRecords {
    bool outlastFailedRun = false; // the last run has failed, and there are those of an earlier one
};
