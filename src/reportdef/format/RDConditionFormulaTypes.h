#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"
#include "values/RDFormattingKind.h"

// The number by which a host names a condition: a constant of any of the VX…ConditionFormulaType enumerations.
using RDConditionFormulaType = std::int32_t;

struct RDConditionFormulaRow {
    RDConditionFormulaType type;
    const char16_t* name; // the property's name, as hosts write it
    RDFormattingKind kind;
    RDResultKind resultKind;
    std::optional<RDFormattingKind> namedAs = {}; // set when a new formula gets the name of another kind
};
// Types without a formula have no row.
std::span<const RDConditionFormulaRow> getConditionFormulaRows();
const RDConditionFormulaRow* findConditionFormulaRow(RDConditionFormulaType);
std::optional<RDConditionFormulaType> conditionFormulaTypeFromPropertyName(std::u16string_view); // any letter case

// For classes that keep a condition outside a format. Gives the text to the present formula, or to a new one when there
// is none, and returns that formula. A formula is not compiled until it is used.
RDFormulaFieldDefinition& giveConditionFormulaText(
    const RDConditionFormulaRow&, RDFormulaFieldDefinition* present, const KTString& text, FLSyntax, RDFieldManager&);

// --- For designers

// Returns null when the format has no such formula, or the type belongs to another format.
RDFormulaFieldDefinition* getConditionFormula(const RDFormatOptionsBase&, RDConditionFormulaType);
// Creates the formula when the format has none. Types of other formats change nothing. A text that doesn't compile is
// kept.
KTCode setConditionFormulaText(
    RDFormatOptionsBase&, RDConditionFormulaType, const KTString& text, FLSyntax, RDFieldManager&);
