#pragma once

#include "formulas/base/FLCode.h"
#include "formulas/base/FLNode.h"
#include "ktlib/base/KTCode.h"

class FLFormulaInterface;

// Turns a checked tree into code.
class FLFormulaEncoder final {
public:
    explicit FLFormulaEncoder(FLFormulaInterface& formulaInterface)
        : m_interface(formulaInterface)
    {
    }

    // The code is empty for a null tree and after a failure. Nested sequences of the tree are flattened.
    KTCode encode(const FLFormula&, FLNode* tree, FLCode& code);

private:
    // Forward jumps whose target isn't written yet, by their place in the code.
    using Jumps = std::vector<std::uint32_t>;

    // A loop, or the body of a function, that a statement inside it can leave.
    struct Exit {
        int depth; // of the stack where the jumps arrive
        Jumps jumps;
    };

    void fail(KTCode, const FLNode&);

    FLInstruction& write(FLOpcode, const FLNode&); // which is valid until the next one is written
    FLInstruction& write(FLOpcode, const FLNode&, std::uint32_t count, std::uint32_t number);
    template <typename T>
    void write(FLOpcode, const FLNode&, T* object);
    FLFormulaVariable* findVariable(const FLNode* name) const;
    void writeBoolean(bool, const FLNode&);
    void writeArray(const FLNode&, std::uint32_t elementCount);
    void writePops(int count, const FLNode&);
    std::uint32_t getPosition() const { return static_cast<std::uint32_t>(m_code->size()); }
    void writeJump(FLOpcode, const FLNode&, std::uint32_t target);
    void writeJump(FLOpcode, const FLNode&, Jumps&);
    void arrive(const Jumps&); // at the current position
    FLOpcode chooseCode(const FLNode&);

    void emit(FLNode*);
    void emitNode(FLNode&);
    void emitList(FLNode*);
    void emitLiteral(const FLNode&);
    void emitOperators(FLNode& last);
    void emitSecondOperand(FLNode&);
    void emitRange(FLNode&, std::uint8_t flags);
    void emitFunctionCall(FLNode&);
    void emitFunctionDefinition(FLNode&);

    void emitStatement(FLNode* statement, const FLNode& parent);
    void emitSequence(FLNode&);
    void emitIf(FLNode&);
    void emitWhile(FLNode&);
    void emitDoWhile(FLNode&);
    void emitFor(FLNode&);
    void emitExit(const FLNode&);

    FLFormulaInterface& m_interface;
    const FLFormula* m_formula = nullptr;
    std::vector<FLInstruction>* m_code = nullptr;
    KTCode m_error; // the first
    int m_depth = 0; // values on the stack at the current position
    std::vector<Exit> m_whileLoops;
    std::vector<Exit> m_forLoops;
    std::vector<Exit> m_functions;
};
