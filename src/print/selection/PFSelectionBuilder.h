#pragma once

#include "print/selection/PFSelectionTree.h"

#include <set>

class DSDataSourceParameters;
class FLRecordContext;

// The code of the terms that selection formulas join by `and`. Formulas that count records, for example, have none.
using PFSelectionTerms = std::set<std::u16string>;

// The surroundings in which a selection formula is read.
struct PFSelectionOptions {
    const DSDataSourceParameters* parameters = nullptr; // null: parameters stand for their first default value
    // If given, everything that is constant during the run is computed first, so that {date} > {?start} + 7 is simple.
    FLRecordContext* constants = nullptr;
    bool convertsNulls = false; // the report reads null database values as the default of their type
    bool keepsFormulaFields = false; // conditions on formulas stay as they are, instead of being looked into
    PFSelectionTerms* terms = nullptr; // takes those of the formula
    const PFSelectionTerms* knownTerms = nullptr; // these are left out of the tree
};

// Adds what a compiled selection formula requires to the tree. An empty formula adds nothing.
void buildSelectionFromFormula(RDFormulaFieldDefinition&, const PFSelectionOptions&, PFSelectionTree&);
