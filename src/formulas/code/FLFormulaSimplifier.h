#pragma once

#include "formulas/code/FLFormulaEncoder.h"

struct FLFormulaValue;

struct FLSimplifierOptions {
    bool keepsParameters = false; // parameters are never constants
    bool foldsRunConstants = false; // functions whose value lasts for a run, such as CurrentDate, are constants
};

// Replaces what is known before a formula runs by its value. The evaluator finds the values, by running the code of
// constant parts.
class FLFormulaSimplifier final {
public:
    explicit FLFormulaSimplifier(FLFormulaInterface& formulaInterface)
        : m_interface(formulaInterface)
        , m_encoder(formulaInterface)
    {
    }

    // Simplifies a checked tree in place. The root may become null.
    KTCode simplify(FLFormula&, const FLSimplifierOptions&, FLNodePtr& root);

private:
    class ConstantFinder;
    class BooleanFolder;

    KTCode foldConstants(FLNodePtr& root);
    KTCode evaluateConstant(FLNodePtr&);
    KTCode run(FLNode&, std::uint32_t resultCount, std::vector<FLFormulaValue>& results);
    bool isConstantFunction(const FLNode& name) const;
    bool isConstantField(FLField&) const;
    KTCode makeLiterals(FLNodePtr& items, std::vector<FLFormulaValue>& values);
    bool takeRoomFor(const FLFormulaValue&);
    void foldSelect(FLNodePtr&);

    FLFormulaInterface& m_interface;
    FLFormulaEncoder m_encoder;
    FLFormula* m_formula = nullptr;
    FLSimplifierOptions m_options;
    bool m_triesParts = true; // when the value of a constant part can't be had
    std::size_t m_room = 0; // characters still available for values that are folded into the formula
};
