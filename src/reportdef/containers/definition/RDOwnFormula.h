#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// A selection or search formula. It refers to the field manager, but is not one of the manager's fields, and it is
// always in use.
struct RDOwnFormula {
    RDOwnFormula(RDFieldManager& fields, FLFormulaKind kind)
        : formula(&fields, {}, {.kind = kind})
    {
    }

    RDFormulaFieldDefinition formula;
    RDFieldUse<RDFormulaFieldDefinition> use; // set once the formula is loaded
};
