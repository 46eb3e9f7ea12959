#pragma once

#include "formulas/base/FLFormulaInterface.h"

// When a custom function, an alert, or a row or column of a grid gets another name, the formulas that name it need
// another text. Only the references change: comments, spacing and everything else stay as they were written.

struct FLRenamedFormula {
    FLFormula* formula;
    KTString text;
};

// These return the formulas that change, each before the formulas that it uses: in this order they can be given their
// texts, which makes them compile again. Those that aren't compiled are left alone, so check them first.
std::vector<FLRenamedFormula> renameAlert(
    FLFormulaInterface&, FLAlert&, const KTString& newName, std::span<FLFormula* const> formulas);

// --- For designers

std::vector<FLRenamedFormula> renameCustomFunction(
    FLFormulaInterface&, FLFormula& function, const KTString& newName, std::span<FLFormula* const> formulas);
std::vector<FLRenamedFormula> renameGridName(
    FLFormulaInterface&, const KTString& oldName, const KTString& newName, std::span<FLFormula* const> formulas);
