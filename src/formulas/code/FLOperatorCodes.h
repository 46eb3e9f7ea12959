#pragma once

#include "formulas/base/FLNode.h"

#include <optional>

// The instruction that carries out the node once its operands are on the stack; none when no instruction takes operands
// of their types.
std::optional<FLOpcode> operatorCode(const FLNode&);

// The ends of the range that a range operator makes; none for other kinds.
std::optional<std::uint8_t> rangeFlagsOf(FLNodeKind);
