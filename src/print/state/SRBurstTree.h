#pragma once

#include "ktlib/base/KTResult.h"

class PFSelectionTree;
class SRSavedRecords;

// Returns for each saved row whether it may pass the selection, as far as the bursting indexes can tell. A row that may
// pass must still be tested by the formula; the others needn't be read at all.
KTResult<std::vector<bool>> findCandidateRows(const PFSelectionTree&, SRSavedRecords&);
