#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLNode.h"

// These turn a text into a tree. The first error ends the parse; it is recorded with its message and the place in the
// text. Whatever the text, the tree is no higher than maxTreeHeight.

// Parses a formula in its own syntax. Returns null for a text without statements.
KTResult<FLNodePtr> parseFormula(FLFormulaInterface&, const FLFormula&);

// Parses a field written as text: a field or another literal, or the call of a function with such arguments, as in
// Sum ({Orders.Amount}, {Orders.Country}).
KTResult<FLNodePtr> parseCall(FLFormulaInterface&, std::u16string_view text);
