#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/objects/Forward.h"
#include "reportdef/Forward.h"
#include "values/RDFormattingKind.h"

// What a formula is made for.
struct RDFormulaPurpose {
    FLFormulaKind kind = FLFormulaKind::formulaField;
    // Of formatting formulas:
    RDResultKind resultKind = RDResultKind::none; // decides the type that it must give
    RDFormattingKind formattingKind = RDFormattingKind::none; // gives it its name
    RDFieldDefinition* formattedField = nullptr;
    KTObject* owner = nullptr; // the object that is formatted; handed to the formula interface
    bool isHighlighting = false;
    bool isSaved = true; // false: its owner makes it anew from what it saves itself
};
