#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

#include <optional>
#include <span>

// The numbers by which hosts name conditions. They are others than the formatting-formula kinds of the engine.
enum class RDConditionFormulaType : std::int32_t {};

struct RDConditionFormulaRow {
    RDConditionFormulaType type;
    const char16_t* name; // of the property, as hosts write it
    std::uint32_t formattingKind; // that the formula is made with. Formats may keep it under another one
    std::uint32_t slotKind; // under which its format keeps it
    std::int32_t resultKind;
};
// Types without a formula have no row.
std::span<const RDConditionFormulaRow> getConditionFormulaRows();
const RDConditionFormulaRow* findConditionFormulaRow(RDConditionFormulaType);
std::optional<RDConditionFormulaType> conditionFormulaTypeFromPropertyName(std::u16string_view); // any letter case

// The format's own formula; null for none and for types of other formats.
RDFormulaFieldDefinition* getConditionFormula(const RDFormatOptionsBase&, RDConditionFormulaType);
// Makes the formula when the format has none. Types of other formats change nothing. A text that doesn't compile is
// kept.
KTCode setConditionFormulaText(
    RDFormatOptionsBase&, RDConditionFormulaType, const KTString& text, FLSyntax, RDFieldManager&);

// For whoever keeps a condition in a place of his own: the formula that is there with the new text or, when there is
// none, a new one. It has no code before it is used.
RDFormulaFieldDefinition& giveConditionFormulaText(
    const RDConditionFormulaRow&, RDFormulaFieldDefinition* present, const KTString& text, FLSyntax, RDFieldManager&);
