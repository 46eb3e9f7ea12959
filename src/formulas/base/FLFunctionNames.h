#pragma once

#include "formulas/base/FLFunctionId.h"

#include <span>
#include <string_view>

struct FLFunctionName {
    std::u16string_view name;
    FLFunctionId id;
};

// The words of the language that name functions and constants. Several may name the same one.
std::span<const FLFunctionName> getFunctionNames(); // both syntaxes
std::span<const FLFunctionName> getBareConstantNames(); // the Vortane syntax alone
std::span<const FLFunctionName> getBasicExtraNames(); // the Basic syntax alone
