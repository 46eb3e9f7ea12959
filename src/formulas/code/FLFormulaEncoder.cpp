/*
 * Translates a checked formula tree into a linear list of instructions for a stack machine. encode
 * sets the shared state, then the tree is walked depth-first: emit wraps emitNode, which picks an
 * emitter by node kind, and the emitters append instructions through the write functions. Forward
 * jumps are noted by position and patched by arrive once their target is reached. m_depth mirrors
 * the number of values on the run-time stack, so that an exit from inside an expression can pop
 * what lies above its loop or function. Errors don't stop the walk; the first one is kept and the
 * code is emptied at the end.
 */
#include "formulas/code/FLFormulaEncoder.h"

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/code/FLOperatorCodes.h"
#include "messages/formulas.h"

KTCode FLFormulaEncoder::encode(const FLFormula& formula, FLNode* tree, FLCode& code)
{
    // Cleared before the null check, so a reused object doesn't keep the instructions of an
    // earlier formula.
    code = {};
    if (!tree)
        return success;
    code.instructions.reserve(8); // most formulas are short
    m_code = &code.instructions;
    m_formula = &formula;
    m_error = {};
    m_depth = 0;
    // The tree may itself be a list; each of its items then leaves a value for End.
    emitList(tree);
    write(FLOpcode::End, {});
    // After a failure the list may hold placeholder opcodes and null operands, so none of it may
    // reach the caller.
    if (m_error.failed())
        code = {};
    return m_error;
}

void FLFormulaEncoder::fail(KTCode error, const FLNode& node)
{
    // Later errors are often consequences of the first, and recording them would replace the text
    // position that belongs to it.
    if (!m_error.failed())
        m_error = recordFormulaError(error, m_formula, node.textStart, node.textEnd);
}

// --- Instructions. Each function that writes one updates m_depth.

FLInstruction& FLFormulaEncoder::write(FLOpcode opcode, const FLNode& node)
{
    FLInstruction& instruction = m_code->emplace_back();
    instruction.opcode = opcode;
    instruction.textStart = node.textStart;
    instruction.textEnd = node.textEnd;
    return instruction;
}

FLInstruction& FLFormulaEncoder::write(FLOpcode opcode, const FLNode& node, std::uint32_t count, std::uint32_t number)
{
    // The count field has 16 bits: 65535 still fits, while 65536 would be stored as 0. Writing
    // goes on after the failure, because encode discards the result.
    if (count > UINT16_MAX)
        fail(codes::formulaTooLong, node);
    FLInstruction& instruction = write(opcode, node);
    instruction.count = static_cast<std::uint16_t>(count);
    instruction.number = number;
    return instruction;
}

// There may be no object, but for that no code.
template <typename T>
void FLFormulaEncoder::write(FLOpcode opcode, const FLNode& node, T* object)
{
    // A null object is stored first and reported afterwards; callers can therefore pass the result
    // of a lookup without checking it.
    write(opcode, node).operand = object;
    if (!object)
        fail(codes::errorEncodingTree, node);
}

FLFormulaVariable* FLFormulaEncoder::findVariable(const FLNode* name) const
{
    // A null or unexpected node gives null instead of an error here, since the function is const
    // and can't call fail. The caller reports it, mostly through the write overload for objects.
    if (!name || name->kind != FLNodeKind::variable)
        return nullptr;
    return m_interface.getVariableManager().findVariable(name->low.text, name->scope, m_formula);
}

void FLFormulaEncoder::writeBoolean(bool value, const FLNode& node)
{
    // m_depth stays as it is here; the caller or the enclosing emit accounts for the new value.
    write(FLOpcode::PushBoolean, node).operand = FLFormulaValue::ofBoolean(value);
}

void FLFormulaEncoder::writePops(int count, const FLNode& node)
{
    constexpr int most = 255;
    // Splits a large count into several instructions: 300 becomes 255 and 45, 510 becomes 255
    // twice. A count of 0 still writes one instruction, with count 0.
    do {
        write(FLOpcode::PopValues, node, static_cast<std::uint32_t>(std::min(count, most)), 0);
        count -= most;
    } while (count > 0);
}

void FLFormulaEncoder::writeJump(FLOpcode opcode, const FLNode& node, std::uint32_t target)
{
    // For backward jumps, whose target position is already known.
    write(opcode, node).number = target;
}

void FLFormulaEncoder::writeJump(FLOpcode opcode, const FLNode& node, Jumps& jumps)
{
    // The position must be taken before the write, while it is still the index of the jump about
    // to be added.
    jumps.push_back(getPosition());
    write(opcode, node);
}

void FLFormulaEncoder::arrive(const Jumps& jumps)
{
    // The target is the next instruction to be written, so this must be called right before the
    // code that the jumps should reach.
    for (const std::uint32_t jump : jumps)
        (*m_code)[jump].number = getPosition();
}

// --- Expressions. Each leaves one value on the stack.

void FLFormulaEncoder::emit(FLNode* node)
{
    const int depth = m_depth;
    if (node)
        emitNode(*node);
    else
        fail(codes::errorEncodingTree, {});
    // Set outright rather than adjusted, so emitters needn't balance m_depth on every path. Even
    // an exit, after which nothing follows at run time, counts as one value, which keeps the depth
    // right for the code written after it.
    m_depth = depth + 1;
}

void FLFormulaEncoder::emitNode(FLNode& node)
{
    using enum FLNodeKind;
    switch (node.kind) {
    case fieldReference:
        // The raw pointer goes into the code, while the node keeps its own smart pointer to the
        // field.
        return write(FLOpcode::PushFieldValue, node, node.field.get());
    case evaluateAfterCall:
    case previousCall:
    case nextCall:
    case previousIsNullCall:
    case isNullCall:
    case nextIsNullCall:
        return write(chooseCode(node), node, node.second ? node.second->field.get() : nullptr);
    case isAlertEnabledCall:
    case isAlertTriggeredCall:
    case alertMessageCall:
        return write(chooseCode(node), node, node.second ? node.second->alert.get() : nullptr);

    case variable:
        return write(FLOpcode::PushVariable, node, findVariable(&node));
    case variableValue:
        return write(FLOpcode::PushVariable, node, findVariable(node.first.get()));
    case assign:
    case forStart:
    case reDim:
    case reDimPreserve:
    case variableSubscript:
        // The value, bound or subscript has to be on the stack before the instruction that uses it
        // together with the variable.
        emit(node.second.get());
        return write(chooseCode(node), node, findVariable(node.first.get()));
    case assignElement:
        // The first child is a list of the variable and its subscript. The subscript is pushed
        // first and the new value ends up on top.
        emit(listItem(node.first.get(), 1));
        emit(node.second.get());
        return write(FLOpcode::StoreArrayElement, node, findVariable(listItem(node.first.get(), 0)));

    case optionLoop:
        write(FLOpcode::SetLoopLimit, node).number =
            static_cast<std::uint32_t>(node.first ? node.first->low.integer : 0);
        return;
    case unaryPlus:
        // Has no instruction of its own; the operand's value is the result.
        return emit(node.first.get());
    case arrayLiteral:
        emitList(node.first.get());
        return writeArray(node, listLength(node.first.get()));
    case toArray:
        emit(node.first.get());
        return writeArray(node, 1);
    case functionCall:
        return emitFunctionCall(node);
    case functionDefinition:
        return emitFunctionDefinition(node);

    case sequence:
        return emitSequence(node);
    case ifStatement:
        return emitIf(node);
    case forLoop:
        return emitFor(node);
    case whileDo:
    case whileWend:
        return emitWhile(node);
    case doWhile:
        return emitDoWhile(node);
    case exitWhile:
    case exitFor:
    case exitFunction:
        return emitExit(node);

    default:
        // Literals and ranges are recognised by tests instead of cases, so whatever remains is
        // taken for an operator. A kind without an opcode fails in chooseCode.
        if (isLiteral(node))
            return emitLiteral(node);
        if (std::optional<std::uint8_t> flags = rangeFlagsOf(node.kind))
            return emitRange(node, *flags);
        return emitOperators(node);
    }
}

// Each item leaves its value.
void FLFormulaEncoder::emitList(FLNode* list)
{
    // Accepts a chain of cells as well as one that ends in a bare item, or a single item without a
    // cell. An empty list writes nothing, but a cell without an item fails in emit.
    for (; list && list->kind == FLNodeKind::listCell; list = list->second.get())
        emit(list->first.get());
    if (list)
        emit(list);
}

void FLFormulaEncoder::emitLiteral(const FLNode& node)
{
    // Reads one end of the literal. Plain literals keep their value in the low end, so the same
    // function serves them and both ends of a range.
    auto valueOf = [&](const FLNode::End& end) {
        using enum FLNodeKind;
        switch (node.kind) {
        case numberLiteral:
        case numberRangeLiteral:
            return FLFormulaValue::ofNumber(end.number);
        case currencyLiteral:
        case currencyRangeLiteral:
            return FLFormulaValue::ofNumber(end.number, FLValueKind::currency);
        case integerLiteral:
        case integerRangeLiteral:
            return FLFormulaValue::ofInteger(end.integer);
        case dateLiteral:
        case dateRangeLiteral:
            return FLFormulaValue::ofDate(end.date);
        case timeLiteral:
        case timeRangeLiteral:
            return FLFormulaValue::ofTime(end.time);
        case dateTimeLiteral:
        case dateTimeRangeLiteral:
            return FLFormulaValue::ofDateTime(end.date, end.time);
        default:
            return FLFormulaValue::ofString(end.text);
        }
    };
    // Handled first because the value lies in the node itself and not in one of its ends, where
    // valueOf would look.
    if (node.kind == FLNodeKind::booleanLiteral)
        return writeBoolean(node.boolean, node);
    // Relies on the range literal kinds standing together in the enumeration, from number to
    // string.
    const bool isRange = node.kind >= FLNodeKind::numberRangeLiteral && node.kind <= FLNodeKind::stringRangeLiteral;
    write(chooseCode(node), node).operand =
        isRange ? FLFormulaValue::ofRange(valueOf(node.low), valueOf(node.high), node.flags) : valueOf(node.low);
}

// a + b - c and its like, however long.
void FLFormulaEncoder::emitOperators(FLNode& last)
{
    // Follows the first operands down in a loop instead of recursing, so a long chain doesn't use
    // up the native stack. For a + b - c the vector holds minus, then plus; read backwards, the
    // code is a, b, plus, c, minus.
    std::vector<FLNode*> operators;
    for (FLNode* node = &last; node; node = nextInChain(*node))
        operators.push_back(node);
    emit(operators.back()->first.get());
    for (auto node = operators.rbegin(); node != operators.rend(); ++node)
        emitSecondOperand(**node);
}

// The rest of an operation whose first operand is on the stack.
void FLFormulaEncoder::emitSecondOperand(FLNode& node)
{
    using enum FLNodeKind;
    // On entry m_depth counts the first operand, and each case must leave it at that same value,
    // now standing for the result.
    Jumps decided;
    Jumps done;
    switch (node.kind) {
    case andOperator:
    case imp:
        // The second operand is skipped when the first is false: the result is then false for
        // "and" but true for "imp". Otherwise the first value is gone and the second operand is
        // the result.
        writeJump(FLOpcode::JumpIfFalse, node, decided);
        --m_depth;
        emit(node.second.get());
        writeJump(FLOpcode::Jump, node, done);
        arrive(decided);
        writeBoolean(node.kind == imp, node);
        return arrive(done);
    case orOperator:
        writeJump(FLOpcode::JumpIfFalse, node, decided);
        // Reached when the first operand was true, so the second is not evaluated.
        writeBoolean(true, node);
        writeJump(FLOpcode::Jump, node, done);
        arrive(decided);
        // The path that arrives here has no value on the stack: the jump took the first operand,
        // and the boolean above belongs to the other path.
        --m_depth;
        emit(node.second.get());
        return arrive(done);
    case xorOperator:
        emit(node.second.get());
        // The jump consumes the second operand. If that was true, Not inverts the first, which
        // lies beneath it; if false, the first is already the result.
        writeJump(FLOpcode::JumpIfFalse, node, done);
        write(FLOpcode::Not, node);
        arrive(done);
        --m_depth;
        return;
    default:
        // Unary operators have no second operand and replace the value on the stack in place.
        if (node.second) {
            emit(node.second.get());
            --m_depth;
        }
        write(chooseCode(node), node);
    }
}

FLOpcode FLFormulaEncoder::chooseCode(const FLNode& node)
{
    if (std::optional<FLOpcode> opcode = operatorCode(node))
        return *opcode;
    fail(codes::errorEncodingTree, node);
    // Merely a placeholder, since the failure makes encode drop the code.
    return FLOpcode::End;
}

void FLFormulaEncoder::emitRange(FLNode& node, std::uint8_t flags)
{
    // A range with one open end has its only operand in the first child, whichever end that is;
    // the flags tell which.
    const bool hasBothEnds = !(flags & (rangeFlags::noLow | rangeFlags::noHigh));
    emit(node.first.get());
    if (hasBothEnds)
        emit(node.second.get());
    write(FLOpcode::MakeRange, node, hasBothEnds ? 2 : 1, flags);
}

void FLFormulaEncoder::writeArray(const FLNode& node, std::uint32_t elementCount)
{
    // The element type travels in the number field as the node's type, and the count is bound by
    // the 16-bit limit.
    write(FLOpcode::MakeArray, node, elementCount, static_cast<std::uint32_t>(node.type));
}

void FLFormulaEncoder::emitFunctionCall(FLNode& node)
{
    if (!node.first)
        return fail(codes::errorEncodingTree, node);
    const FLNode& name = *node.first;
    // Arguments are pushed from left to right, so the last one is on top; emitFunctionDefinition
    // depends on this order.
    emitList(node.second.get());
    if (name.userFunction > UINT8_MAX)
        fail(codes::errorInParseTree, node);
    // The reference holds only until the next instruction is written, so the operand has to be
    // filled in before anything else is emitted.
    FLInstruction& call =
        write(FLOpcode::CallFunction, node, listLength(node.second.get()), static_cast<std::uint32_t>(name.function));
    if (name.function == FLFunctionId::UserFunction)
        call.operand = std::uint32_t {name.userFunction};
    else if (name.field)
        call.operand = name.field.get();
}

// Takes the arguments of a call from the stack. The code before it adds the default values of all optional parameters.
void FLFormulaEncoder::emitFunctionDefinition(FLNode& node)
{
    const int depth = m_depth;
    std::vector<FLFormulaVariable*> variables;
    std::uint32_t optionalCount = 0;
    // The last parameter may stand without a list cell, hence the separate test for it.
    for (FLNode* rest = node.first.get(); rest;) {
        const bool isLast = rest->kind != FLNodeKind::listCell;
        FLNode* parameter = isLast ? rest : rest->first.get();
        if (parameter && parameter->kind == FLNodeKind::optionalParameter) {
            emit(parameter->second.get());
            ++optionalCount;
            parameter = parameter->first.get();
        }
        variables.push_back(findVariable(parameter));
        if (!variables.back())
            fail(codes::errorEncodingTree, node);
        rest = isLast ? nullptr : rest->second.get();
    }
    // The last argument is on top of the stack, so the variables are listed in the order in which
    // values come off.
    std::ranges::reverse(variables);
    write(FLOpcode::FunctionPrologue, node, static_cast<std::uint32_t>(variables.size()), optionalCount).operand =
        std::move(variables);
    // The prologue consumes the default values, which emit had counted, so the body starts at the
    // original depth.
    m_depth = depth;

    m_functions.push_back({.depth = depth, .jumps = {}});
    emit(node.second.get());
    // Exits push a boolean before they jump, so both ways of reaching this point bring exactly one
    // value.
    arrive(m_functions.back().jumps);
    m_functions.pop_back();
}

// --- Statements. They leave a value, too.

// A statement whose value nobody wants.
void FLFormulaEncoder::emitStatement(FLNode* statement, const FLNode& parent)
{
    // Reading a variable has no effect, so no code is needed for it when the value is unwanted.
    if (!statement || statement->kind == FLNodeKind::variableValue)
        return;
    emit(statement);
    write(FLOpcode::Pop, parent);
    --m_depth;
}

// ((a; b); c) becomes (a; (b; c)).
static void straighten(FLNode& sequence)
{
    // Each turn moves one level from the left to the right. With (((a; b); c); d), the first gives
    // ((a; b); (c; d)) and the second (a; (b; (c; d))).
    while (sequence.first && sequence.first->kind == FLNodeKind::sequence) {
        FLNodePtr inner = std::move(sequence.first);
        sequence.first = std::move(inner->first);
        inner->first = std::move(inner->second);
        inner->second = std::move(sequence.second);
        // The reused node now covers other children, so its start comes from the new first one and
        // its type, size and end from the new second one.
        if (inner->first)
            inner->textStart = inner->first->textStart;
        if (inner->second) {
            inner->type = inner->second->type;
            inner->size = inner->second->size;
            inner->textEnd = inner->second->textEnd;
        }
        sequence.second = std::move(inner);
    }
}

void FLFormulaEncoder::emitSequence(FLNode& sequence)
{
    FLNode* rest = &sequence;
    for (; rest && rest->kind == FLNodeKind::sequence; rest = rest->second.get()) {
        // Straightening before each step keeps the walk a loop, however the sequences were nested.
        // Only the final item keeps its value, as that of the sequence.
        straighten(*rest);
        emitStatement(rest->first.get(), *rest);
    }
    emit(rest);
}

// With all its else-ifs.
void FLFormulaEncoder::emitIf(FLNode& first)
{
    const int depth = m_depth;
    Jumps done;
    FLNode* rest = &first;
    // Every else-if is handled by another turn, with all branches jumping to one common end. With
    // one instruction each for a, b and c, "if a then b else c" gives a at 0, a jump to 4, b at 2,
    // a jump to 5, and c at 4.
    for (; rest && rest->kind == FLNodeKind::ifStatement; rest = rest->second->second.get()) {
        if (!rest->second || rest->second->kind != FLNodeKind::thenElse)
            return fail(codes::errorEncodingTree, *rest);
        Jumps otherwise;
        emit(rest->first.get());
        writeJump(FLOpcode::JumpIfFalse, *rest, otherwise);
        m_depth = depth;
        emit(rest->second->first.get());
        writeJump(FLOpcode::Jump, *rest, done);
        // Only one branch runs, so the next one starts at the same depth and not above the value
        // of this one.
        m_depth = depth;
        arrive(otherwise);
    }
    // The branch without a condition must exist, since the statement has to leave a value on that
    // path too; a null one fails in emit.
    emit(rest);
    arrive(done);
}

void FLFormulaEncoder::emitWhile(FLNode& node)
{
    const int depth = m_depth;
    Exit exit {.depth = depth, .jumps = {}};
    const std::uint32_t start = getPosition();
    emit(node.first.get());
    writeJump(FLOpcode::LoopTest, node, exit.jumps);
    m_depth = depth;
    // Only this kind is registered as a target for exits. An exitWhile inside the other kind
    // leaves the next enclosing registered loop, or fails if there is none.
    if (node.kind == FLNodeKind::whileDo) {
        m_whileLoops.push_back(std::move(exit));
        emitStatement(node.second.get(), node);
        // Taken back from the vector because exits in the body have added their jumps to the
        // test's own, and all of them arrive after the loop.
        exit = std::move(m_whileLoops.back());
        m_whileLoops.pop_back();
    } else {
        emitStatement(node.second.get(), node);
    }
    writeJump(FLOpcode::LoopJump, node, start);
    arrive(exit.jumps);
    writeBoolean(true, node);
}

void FLFormulaEncoder::emitDoWhile(FLNode& node)
{
    const std::uint32_t start = getPosition();
    m_whileLoops.push_back({.depth = m_depth, .jumps = {}});
    emitStatement(node.first.get(), node);
    // Taken off before the condition is written, so an exit within the condition would refer to an
    // outer loop.
    const Jumps exits = std::move(m_whileLoops.back().jumps);
    m_whileLoops.pop_back();
    emit(node.second.get());
    // LoopTest jumps on false, as emitWhile uses it to leave. Here the jump leads back to the
    // start, so the condition is inverted to repeat while it is true.
    write(FLOpcode::Not, node);
    writeJump(FLOpcode::LoopTest, node, start);
    arrive(exits);
    writeBoolean(true, node);
}

// While it runs, the stack holds the value of its variable, the end value and the step.
void FLFormulaEncoder::emitFor(FLNode& node)
{
    constexpr int held = 3;
    if (listLength(node.first.get()) != held)
        return fail(codes::errorEncodingTree, node);
    emitList(node.first.get());
    // The loop returns to this point, behind the three initial expressions, which are therefore
    // evaluated once.
    const std::uint32_t start = getPosition();
    // The depth includes the three held values, because the pops after the loop remove them for a
    // normal end and for an exit alike.
    m_forLoops.push_back({.depth = m_depth, .jumps = {}});
    writeJump(FLOpcode::ForTest, node, m_forLoops.back().jumps);
    emitStatement(node.second.get(), node);
    write(FLOpcode::ForStep, node, findVariable(listItem(node.first.get(), 0)->first.get()));
    writeJump(FLOpcode::LoopJump, node, start);
    arrive(m_forLoops.back().jumps);
    m_forLoops.pop_back();
    writePops(held, node);
    writeBoolean(true, node);
}

// Statements may occur in the middle of an expression, whose operands are then on the stack.
void FLFormulaEncoder::emitExit(const FLNode& node)
{
    const bool isFor = node.kind == FLNodeKind::exitFor;
    const bool isWhile = node.kind == FLNodeKind::exitWhile;
    std::vector<Exit>& exits = isFor ? m_forLoops : isWhile ? m_whileLoops : m_functions;
    if (exits.empty()) {
        const bool isBasic = m_formula->getSyntax() == FLSyntax::basic;
        return fail(isFor  ? codes::exitForOutsideLoop
                : !isWhile ? codes::errorEncodingTree
                : isBasic  ? codes::exitDoOutsideLoop
                           : codes::exitWhileOutsideLoop,
            node);
    }
    // Values pushed since the loop or function began. For an exitWhile directly in the body of a
    // for loop nested in the while loop, these are the three values held by the for loop.
    const int surplus = m_depth - exits.back().depth;
    if (!isFor || surplus > 0)
        writePops(surplus, node);
    // The jump arrives behind the function body, where its value is expected. Loops push theirs
    // after the arrival, so their exits bring none.
    if (node.kind == FLNodeKind::exitFunction)
        writeBoolean(true, node);
    writeJump(FLOpcode::LoopJump, node, exits.back().jumps);
}
