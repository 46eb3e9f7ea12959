#include "Target.h"

#include "../tests/formulas/parser/TestFormula.h"
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/parser/FLParser.h"

#include <cstdlib>

static void check(bool holds)
{
    if (!holds)
        std::abort();
}

static void checkNode(const FLNode& node, std::size_t textLength)
{
    std::vector<const FLNode*> open {&node};
    while (!open.empty()) {
        const FLNode& next = *open.back();
        open.pop_back();
        check(next.textStart <= next.textEnd && next.textEnd <= textLength && next.height <= maxTreeHeight);
        for (const FLNode* child : {next.first.get(), next.second.get()}) {
            if (child)
                open.push_back(child);
        }
    }
}

// The first byte chooses the syntax and the kind of formula. Any text gives a tree or an error that marks a part of it.
void readInput(std::span<const std::byte> input)
{
    static TestInterface formulaInterface;
    if (input.empty())
        return;
    auto choice = std::to_integer<unsigned>(input[0]);
    auto text = KTString::fromUtf8({reinterpret_cast<const char*>(input.data()) + 1, input.size() - 1});
    TestFormula formula(text, choice & 1 ? FLSyntax::basic : FLSyntax::vortane,
        choice & 2 ? FLFormulaKind::customFunction : FLFormulaKind::formulaField, u"f");

    KTResult<FLNodePtr> tree = choice & 4 ? parseCall(formulaInterface, text) : parseFormula(formulaInterface, formula);
    if (tree.failed()) {
        auto error = findFormulaErrorInfo(GetKTErrorChain(tree.code()), nullptr);
        check(error && error->getTextStart() <= error->getTextEnd() && error->getTextEnd() <= text.view().size());
    } else if (*tree) {
        checkNode(**tree, text.view().size());
        check(dump(*copyTree(**tree)) == dump(**tree));
    }
}
