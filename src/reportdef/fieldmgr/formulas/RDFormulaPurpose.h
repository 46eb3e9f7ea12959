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
    RDFormattingKind formattingKind = RDFormattingKind::none; // gives it its name; see getFormattingFormulaName
    RDFieldDefinition* formattedField = nullptr;
    KTObject* owner = nullptr; // the object that is formatted; handed to the formula interface
    bool isHighlighting = false;
    bool isSaved = true; // false: its owner makes it anew from what it saves itself
};

// The formats of an object, as far as formulas can change them.
enum class RDFormatFamily : std::uint8_t {
    none,
    sectionOptions,
    border,
    fontColour,
    objectFormat,
    subreport,
    common,
    string,
    number,
    boolean,
    date,
    time,
    dateTime,
};
RDFormatFamily getFormattingFormulaFamily(RDFormattingKind formattingKind);
