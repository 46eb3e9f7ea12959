#pragma once

#include "formulas/base/FLFormula.h"
#include "formulas/base/FLNode.h"
#include "formulas/checker/FLRequirement.h"

class FLFormulaChecker;

// How a function may be called. One that takes different kinds of arguments has a signature for each way.
struct FLFunctionSignature {
    // Checks a call that no list of types can describe.
    using Check = bool (FLFormulaChecker::*)(FLNodePtr& call);

    constexpr FLFunctionSignature(FLFunctionId id, FLType gives, std::uint8_t least,
        std::initializer_list<FLRequirement> takes = {}, std::initializer_list<FLDependency> dependsOn = {})
        : function(id)
        , result(gives)
        , leastArguments(least)
        , mostArguments(static_cast<std::uint8_t>(takes.size()))
        , dependencies([&] {
            unsigned long long bits = 0;
            for (const FLDependency dependency : dependsOn)
                bits |= 1ULL << static_cast<unsigned>(dependency);
            return bits;
        }())
        , constancy([&] {
            auto depends = [&](FLDependency on) { return std::ranges::count(dependsOn, on) > 0; };
            return depends(FLDependency::printTime) || depends(FLDependency::randomNumbers) ? FLConstancy::none
                : depends(FLDependency::currentDate)                                        ? FLConstancy::run
                                                                                            : FLConstancy::always;
        }())
    {
        std::copy(takes.begin(), takes.end(), arguments.begin());
    }
    constexpr FLFunctionSignature(FLFunctionId id, Check ownCheck, FLConstancy lasts = FLConstancy::none)
        : function(id)
        , constancy(lasts)
        , check(ownCheck)
    {
    }
    constexpr FLFunctionSignature calledEachTime() const
    {
        FLFunctionSignature copy = *this;
        copy.constancy = FLConstancy::call;
        return copy;
    }

    FLFunctionId function;
    FLType result = FLType::none; // none: that of the first argument
    std::uint8_t leastArguments = 0;
    std::uint8_t mostArguments = 0;
    std::array<FLRequirement, 9> arguments {};
    std::bitset<dependencyCount> dependencies; // printTime: must be evaluated while records are printed
    FLConstancy constancy; // at least "call": custom functions may call it, too
    Check check = nullptr;
};

// Returns the value of a constant such as vxRed.
std::optional<double> findConstant(FLFunctionId);
