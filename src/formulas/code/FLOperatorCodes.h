#pragma once

#include "formulas/base/FLNode.h"

// Returns the instruction that carries out the node once its operands are on the stack, or nullopt if no instruction
// takes operands of their types.
std::optional<FLOpcode> operatorCode(const FLNode&);

// Returns the flags of the range that a range operator makes, or nullopt for other kinds.
std::optional<std::uint8_t> rangeFlagsOf(FLNodeKind);
