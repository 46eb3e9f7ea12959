/*
 * Works out the new texts of formulas when a custom function, an alert or a grid name is renamed.
 * Each rename function gives rewrite() the replacement and a callback that finds the places to
 * replace in one formula. The callbacks search the parsed tree, or the tokens where nodes don't
 * give the exact place. The formulas themselves keep their text; the caller gets the changed ones,
 * users before what they use.
 */
#include "formulas/parser/FLRenaming.h"

#include "formulas/base/FLFunctionNames.h"
#include "formulas/parser/FLParser.h"
#include "formulas/parser/FLScanner.h"
#include "ktlib/base/KTText.h"

#include <unordered_set>

namespace {

// A part of a formula's text.
struct Place {
    // Offsets in UTF-16 units from the beginning of the whole formula text; end is exclusive.
    std::uint32_t start;
    std::uint32_t end;
};

// Finds places by the tokens themselves: nodes can span the parentheses around them, and some names have no node.
class Tokens final : FLScanner {
public:
    // The scanner sees only the text from start on, so its offsets count from there and getPlace()
    // adds start again. With start 20, a token at 3 to 10 is the place 23 to 30.
    Tokens(FLFormulaInterface& formulaInterface, const FLFormula& formula, std::uint32_t start = 0)
        : FLScanner(formulaInterface, &formula, formula.getSyntax(), formula.getFormulaText().view().substr(start))
        , m_start(start)
    {
        nextToken();
    }

    std::vector<Place> findWord(const KTString& word)
    {
        std::vector<Place> places;
        const std::u16string key = makeNameKey(word);
        for (; !is(FLTokenKind::end); nextToken()) {
            // The rest of a remark is skipped, so that the word within it isn't taken for a
            // reference.
            if (is(FLTokenKind::rem))
                skipToLineEnd();
            else if (makeNameKey(m_text.substr(m_token.textStart, m_token.textEnd - m_token.textStart)) == key)
                places.push_back(getPlace());
        }
        return places;
    }

    Place findString()
    {
        // Passes whatever precedes the literal, such as the parenthesis in ("Low"). If there is no
        // string, the result is the place of the end token.
        while (!is(FLTokenKind::string) && !is(FLTokenKind::end))
            nextToken();
        return getPlace();
    }

private:
    Place getPlace() const { return {m_start + m_token.textStart, m_start + m_token.textEnd}; }

    std::uint32_t m_start;
};

// The formulas, each before those that it uses.
std::vector<FLFormula*> orderByUse(std::span<FLFormula* const> formulas)
{
    struct Open {
        FLFormula* formula;
        std::size_t nextField = 0;
    };
    std::unordered_set<FLFormula*> waiting(formulas.begin(), formulas.end());
    std::vector<FLFormula*> ordered;
    for (FLFormula* formula : formulas) {
        // Formulas leave the waiting set when they are opened, not when they are listed. Each is
        // therefore entered once, and the walk ends even if formulas use each other in a circle.
        if (waiting.erase(formula) == 0)
            continue;
        std::vector<Open> open {{formula}};
        while (!open.empty()) {
            Open& user = open.back();
            const FLCompiledFormula* compiled = user.formula->getCompiled();
            // A formula that isn't compiled has no known fields and is listed like one that uses
            // nothing.
            if (!compiled || user.nextField == compiled->fields.size()) {
                ordered.push_back(user.formula);
                open.pop_back();
                continue;
            }
            // The index moves on before the push, because push_back() can move the elements and
            // leave user dangling. Fields that aren't waiting formulas are passed over.
            FLFormula* used = compiled->fields[user.nextField++]->getFormula();
            if (waiting.erase(used) > 0)
                open.push_back({used});
        }
    }
    std::ranges::reverse(ordered);
    return ordered;
}

// The places of all references in the tree of a formula, in the order of the text.
std::vector<Place> findInTree(FLFormulaInterface& formulaInterface, const FLFormula& formula,
    const std::function<std::optional<Place>(const FLNode&)>& findReference)
{
    // A formula that fails to parse yields no places, so rewrite() leaves it out.
    KTResult<FLNodePtr> root = parseFormula(formulaInterface, formula);
    std::vector<Place> places;
    std::vector<const FLNode*> open;
    if (root.succeeded() && *root)
        open.push_back(root->get());
    while (!open.empty()) {
        const FLNode* node = open.back();
        open.pop_back();
        if (std::optional<Place> place = findReference(*node))
            places.push_back(*place);
        for (const FLNodePtr* child : {&node->first, &node->second}) {
            if (*child)
                open.push_back(child->get());
        }
    }
    // The stack delivers second children before first ones, so the places come out of text order,
    // which rewrite() depends on.
    std::ranges::sort(places, {}, &Place::start);
    return places;
}

// The places have to be ascending and must not overlap, or the unsigned place.start - copied would
// wrap around. The callback is called for compiled formulas only and may use getCompiled() without
// a test.
std::vector<FLRenamedFormula> rewrite(std::span<FLFormula* const> formulas, std::u16string_view newText,
    const std::function<std::vector<Place>(const FLFormula&)>& findReferences)
{
    std::vector<FLRenamedFormula> changed;
    for (FLFormula* formula : orderByUse(formulas)) {
        if (!formula->getCompiled())
            continue;
        const std::vector<Place> places = findReferences(*formula);
        if (places.empty())
            continue;
        const std::u16string_view text = formula->getFormulaText();
        std::u16string result;
        std::uint32_t copied = 0;
        for (const Place& place : places) {
            // Copies the text between the last place and this one, then the replacement. For f to
            // sum in a+f(1)+f(2), the places 2 to 3 and 7 to 8 give a+sum, then (1)+sum, and the
            // rest (2) follows the loop.
            result.append(text, copied, place.start - copied).append(newText);
            copied = place.end;
        }
        result.append(text, copied);
        changed.push_back({formula, std::move(result)});
    }
    return changed;
}

// Calls of certain functions whose argument is the name as a text.
std::vector<Place> findNameArguments(FLFormulaInterface& formulaInterface, const FLFormula& formula,
    std::initializer_list<FLFunctionId> functions, const KTString& name)
{
    return findInTree(formulaInterface, formula, [&](const FLNode& node) -> std::optional<Place> {
        const bool isCall = node.kind == FLNodeKind::functionCall
            && std::ranges::find(functions, node.first->function) != functions.end();
        // Only a literal that is itself the argument counts. A name put together by an expression
        // can't be matched and stays as it is.
        if (!isCall || !node.second || node.second->kind != FLNodeKind::stringLiteral
            || !name.equalsNoCase(node.second->low.text))
            return {};
        // The place covers the string token with its quotes, which is why the callers pass a new
        // name that is already quoted.
        return Tokens(formulaInterface, formula, node.second->textStart).findString();
    });
}

} // namespace

// The function must still have its old name, as its own text is searched for getName().
std::vector<FLRenamedFormula> renameCustomFunction(FLFormulaInterface& formulaInterface, FLFormula& function,
    const KTString& newName, std::span<FLFormula* const> formulas)
{
    if (!function.getCompiled())
        return {};
    return rewrite(formulas, newName, [&](const FLFormula& formula) -> std::vector<Place> {
        if (&formula == &function) {
            // In the Basic syntax the name is also that of the result, and nothing else can have it.
            if (formula.getSyntax() != FLSyntax::basic)
                return {};
            return Tokens(formulaInterface, formula).findWord(function.getName());
        }
        // The compiled fields tell cheaply whether the formula uses the function at all, which
        // saves parsing the others.
        if (std::ranges::find(formula.getCompiled()->fields, &function.asField(), &FLFieldUse::get)
            == formula.getCompiled()->fields.end())
            return {};
        return findInTree(formulaInterface, formula, [&](const FLNode& node) {
            // Compares the field's identity and not the spelling, so letter case in the text
            // doesn't matter.
            const bool isName = node.kind == FLNodeKind::functionName && node.field.get() == &function.asField();
            return isName ? std::optional(Place {node.textStart, node.textEnd}) : std::nullopt;
        });
    });
}

// To be called before the alert takes its new name, since the literals are compared with
// getName(). Formulas whose compiled form doesn't list the alert aren't parsed.
std::vector<FLRenamedFormula> renameAlert(
    FLFormulaInterface& formulaInterface, FLAlert& alert, const KTString& newName, std::span<FLFormula* const> formulas)
{
    return rewrite(formulas, KTQuoteStringConverter::addQuotes(newName), [&](const FLFormula& formula) {
        const auto& alerts = formula.getCompiled()->alerts;
        if (std::ranges::find(alerts, &alert, &KTRef<FLAlert>::get) == alerts.end())
            return std::vector<Place>();
        return findNameArguments(formulaInterface, formula,
            {FLFunctionId::IsAlertEnabled, FLFunctionId::IsAlertTriggered, FLFunctionId::AlertMessage},
            alert.getName());
    });
}

std::vector<FLRenamedFormula> renameGridName(FLFormulaInterface& formulaInterface, const KTString& oldName,
    const KTString& newName, std::span<FLFormula* const> formulas)
{
    // There is no list of used grid names to check first, so every compiled formula is parsed.
    return rewrite(formulas, KTQuoteStringConverter::addQuotes(newName), [&](const FLFormula& formula) {
        return findNameArguments(formulaInterface, formula, {FLFunctionId::GridRowColumnValue}, oldName);
    });
}
