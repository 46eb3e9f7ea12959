#pragma once

#include "formulas/base/FLCodes.h"
#include "formulas/base/FLFunctionId.h"

struct FLFunctionName {
    std::u16string_view name;
    FLFunctionId id;
};

// The words of the language that name functions and constants. Several may name the same one.
std::span<const FLFunctionName> getFunctionNames(); // both syntaxes
std::span<const FLFunctionName> getBareConstantNames(); // the Vortane syntax alone
std::span<const FLFunctionName> getBasicExtraNames(); // the Basic syntax alone

// Returns the function that a word names in a syntax, ignoring letter case.
std::optional<FLFunctionId> lookUpFunctionName(std::u16string_view name, FLSyntax);
// Returns the first name that a function has in both syntaxes, or an empty text if it has none.
std::u16string_view functionNameOf(FLFunctionId);

// Words that differ only in letter case have the same key.
std::u16string makeNameKey(std::u16string_view name);

// A map by name that ignores letter case, and finds a name without making a key for it.
struct FLNameHash {
    using is_transparent = void;
    std::size_t operator()(std::u16string_view name) const noexcept;
};
struct FLNameEquality {
    using is_transparent = void;
    bool operator()(std::u16string_view, std::u16string_view) const noexcept;
};
template <typename T>
using FLNameMap = std::unordered_map<std::u16string, T, FLNameHash, FLNameEquality>;
