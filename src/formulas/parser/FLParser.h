#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLNode.h"

// Text in, tree out. The first error ends the parse; it is recorded with its message and the place in the text.
// Whatever the text, the tree is no higher than maxTreeHeight.

// A formula in its own syntax. Null for a text without statements.
KTResult<FLNodePtr> parseFormula(FLFormulaInterface&, const FLFormula&);

// A field written as text: a field or another literal, or the call of a function with such arguments, as in
// Sum ({Orders.Amount}, {Orders.Country}).
KTResult<FLNodePtr> parseCall(FLFormulaInterface&, std::u16string_view text);
