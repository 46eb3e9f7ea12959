/*
 * Parses the input as a formula and aborts when the resulting tree or error breaks a rule. Trees
 * must also survive copying, judged by their dumps.
 */
#include "Target.h"

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/console/FLTableInterface.h"
#include "formulas/parser/FLParser.h"

#include <cstdlib>

static void check(bool holds)
{
    if (!holds)
        std::abort();
}

// Walks with its own list instead of recursion, so a tree that is too high fails the check rather
// than exhausting the stack.
static void checkTree(const FLNode& root, std::size_t textLength)
{
    std::vector<const FLNode*> open {&root};
    while (!open.empty()) {
        const FLNode& node = *open.back();
        open.pop_back();
        check(node.textStart <= node.textEnd && node.textEnd <= textLength && node.height <= maxTreeHeight);
        for (const FLNode* child : {node.first.get(), node.second.get()}) {
            if (child)
                open.push_back(child);
        }
    }
}

// The first byte chooses the syntax and the kind of formula. Any text gives a tree or an error that marks a part of it.
void readInput(std::span<const std::byte> input)
{
    static FLTableInterface table;
    static const FLTableField* field = table.addField("A.x", "number", "null", "1", "2");
    check(field != nullptr);
    if (input.empty())
        return;
    // Bit 4 selects parseCall, which ignores the other two bits because it gets no formula. So 3
    // parses a custom function in basic syntax, and 7 a call.
    auto choice = std::to_integer<unsigned>(input[0]);
    auto text = KTString::fromUtf8({reinterpret_cast<const char*>(input.data()) + 1, input.size() - 1});
    FLTableFormula formula(text, choice & 1 ? FLSyntax::basic : FLSyntax::vortane,
        choice & 2 ? FLFormulaKind::customFunction : FLFormulaKind::formulaField, u"f");

    KTResult<FLNodePtr> tree = choice & 4 ? parseCall(table, text) : parseFormula(table, formula);
    if (tree.failed()) {
        auto error = findFormulaErrorInfo(GetKTErrorChain(tree.code()), nullptr);
        // Positions count units of the converted text, not bytes of the input.
        check(error && error->getTextStart() <= error->getTextEnd() && error->getTextEnd() <= text.view().size());
    } else if (*tree) {
        checkTree(**tree, text.view().size());
        check(dump(*copyTree(**tree)) == dump(**tree));
    }
}
