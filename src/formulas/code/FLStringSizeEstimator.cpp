/*
 * Works out, before a formula runs, how many bytes its texts may need. A walk over the tree
 * measures a node after its children, from their sizes and, for some functions, from literal
 * arguments; what can't be told becomes maxSize. Sizes of variables are kept beside the tree and
 * change as the walk meets assignments, so it has to follow the order in which the formula runs.
 * Open loops and optional parts are counted to decide whether an assignment replaces a variable's
 * size or can only raise it. Calls of custom functions start walks of their own and share a store
 * of sizes already found.
 */
#include "formulas/code/FLStringSizeEstimator.h"

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/code/FLTreeVisitor.h"
#include "formulas/texts/FLFormatPictures.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

namespace {

constexpr std::uint32_t maxSize = FLStringSizeEstimator::maxSize;
constexpr std::uint32_t emptySize = sizeof(char16_t); // the terminating 0

// Sizes beyond the largest are unknown.
std::uint32_t limited(double size)
{
    // A size below 2, such as one from a negative count, becomes unknown as well, and so does NaN,
    // which fails both comparisons. The cast is reached just for numbers that fit.
    return size >= emptySize && size < maxSize ? static_cast<std::uint32_t>(size) : maxSize;
}

bool isText(const FLNode& node) { return node.type == FLType::string || node.type == FLType::stringArray; }

bool isLiteralText(const FLNode* node) { return node && node->kind == FLNodeKind::stringLiteral; }

bool isLoop(FLNodeKind kind)
{
    // Relies on the order of FLNodeKind: the kinds from whileDo to doWhile must stay together and
    // all be loops.
    return kind == FLNodeKind::forLoop || (kind >= FLNodeKind::whileDo && kind <= FLNodeKind::doWhile);
}

// The right side runs only when the left one doesn't decide.
bool hasOptionalSide(FLNodeKind kind)
{
    return kind == FLNodeKind::andOperator || kind == FLNodeKind::orOperator || kind == FLNodeKind::imp;
}

// The number that the formula names, if any.
std::optional<double> numberOf(const FLNode* node)
{
    if (node && node->kind == FLNodeKind::numberLiteral)
        return flFromHundredths(node->low.number);
    if (node && node->kind == FLNodeKind::integerLiteral)
        return node->low.integer;
    return {};
}

// --- Single functions. A size S counts bytes, a length characters.

// Characters beyond the basic plane take two units.
constexpr double bytesPerCharacter = 4;

std::uint32_t measureMid(std::uint32_t size, const FLNode* start, const FLNode* length)
{
    std::optional<double> first = numberOf(start);
    std::optional<double> count = numberOf(length);
    if (!first || (length && !count))
        return maxSize;
    // Positions start at 1 and the size includes the 0. For 5 characters in 12 bytes, start 7 lies
    // beyond the text, while 6 still leaves a rest of 2, the 0 alone.
    if (2 * *first > size)
        return 4;
    const double rest = size - 2 * (*first - 1);
    // With size 12, start 3 and length 2 the rest is 8 and the wanted part 6, so the result is 12:
    // room for two characters and the 0 at 4 bytes each.
    return limited(2 * (count ? std::min(2 * (*count + 1), rest) : rest));
}

std::uint32_t measureReplace(std::uint32_t size, const FLNode& wanted, const FLNode& replacement)
{
    // A text that isn't known yet may have a single unit.
    const std::uint32_t found = isLiteralText(&wanted) ? wanted.size - emptySize : sizeof(char16_t);
    const std::uint32_t put = replacement.size - emptySize;
    // An empty wanted text counts as never found, which also keeps 0 out of the division below. A
    // replacement no longer than the match can't make the text grow.
    if (found == 0 || found >= put)
        return size;
    const std::uint32_t units = size - emptySize;
    const std::uint32_t mostMatches = units / found;
    // The worst case is matches side by side. A text of 10 bytes, a match of 4 and a replacement
    // of 6 give 2 matches, 2 bytes left over and 2 * 6 + 2 + 2 = 16.
    return limited(static_cast<double>(mostMatches) * put + units % found + emptySize);
}

std::uint32_t measureSubscript(const FLNode& node)
{
    const FLNode& value = *node.first;
    const FLNode& index = *node.second;
    if (value.type != FLType::string)
        return value.size;
    if (index.type == FLType::number)
        return 6;
    auto [low, high] = std::minmax(index.low.integer, index.high.integer);
    // A range may be written backwards, hence the minmax. One that is computed, starts below 1 or
    // goes past the last character falls back on the whole text: with 12 bytes, 5 is the last
    // position that passes.
    if (index.kind != FLNodeKind::integerRangeLiteral || low < 1 || 2.0 * high >= value.size)
        return value.size;
    return limited((high - low + 2.0) * bytesPerCharacter);
}

// --- Values as text

using Arguments = std::vector<const FLNode*>;

// Flattens a list of cells, whose first child is an item and whose second is the rest. A rest that
// is no cell is the last item, so a single argument needs no cell; null gives no items. The tree
// keeps owning the nodes.
Arguments itemsOf(const FLNode* list)
{
    Arguments items;
    for (; list && list->kind == FLNodeKind::listCell; list = list->second.get())
        items.push_back(list->first.get());
    if (list)
        items.push_back(list);
    return items;
}

// From one item on, every one or every second one.
std::uint32_t measureLargest(const Arguments& items, std::size_t from, std::size_t step = 1)
{
    std::uint32_t largest = emptySize;
    for (std::size_t i = from; i < items.size(); i += step)
        largest = std::max(largest, items[i]->size);
    return largest;
}

const FLNode* argument(const Arguments& arguments, std::size_t n)
{
    return n < arguments.size() ? arguments[n] : nullptr;
}

// The characters of a text that shapes others: a picture, a separator. `usual` replaces one that isn't given, and a
// text that isn't known yet is no shorter.
double lengthOf(const FLNode* text, double usual)
{
    if (!text)
        return usual;
    const double length = text->size / 2.0 - 1;
    return isLiteralText(text) ? length : std::max(length, usual);
}

double measureNumber(const FLNode* picture, const FLNode* decimals, const FLNode* separator, const FLNode* point)
{
    double separators = 5;
    double wholeDigits = 18;
    double decimalDigits = numberOf(decimals).value_or(10);
    if (isLiteralText(picture)) {
        const std::u16string_view text = picture->low.text;
        const auto written = static_cast<double>(std::ranges::count(text, u','));
        separators = separator && written > 0 ? std::max(written, separators) : written; // they go on to the left
        // With "#,##0.00" this gives 5 whole digits, the comma among them, and 8 - 5 - 1 = 2
        // decimals. Just the sum of both matters below.
        wholeDigits = picture->low.text.find(u"."); // -1 without one
        decimalDigits = static_cast<double>(text.size()) - wholeDigits - 1;
    } else if (picture) {
        separators = lengthOf(picture, separators);
        wholeDigits = decimalDigits = lengthOf(picture, 20);
    }
    constexpr double shortest = 17; // a number of many digits doesn't heed a short picture
    // The picture "#,##0.00" alone gives 1 * 5 + 2 + 5 + 15 = 27 characters; no arguments at all
    // give 5 * 5 + 10 + 18 + 15 = 68.
    return std::max(separators * lengthOf(separator, 5) + decimalDigits + wholeDigits + lengthOf(point, 15), shortest);
}

double measureDateTime(const FLNode* picture, double usual, double designatorLength, FLPictureParts parts)
{
    if (isLiteralText(picture))
        return pictureMaximumLength(picture->low.text, static_cast<int>(designatorLength), parts);
    constexpr double longestName = 7; // for each letter that represents it
    return std::max(usual, lengthOf(picture, 0) * (longestName + designatorLength));
}

// The value as ToText writes it, with its further arguments.
std::uint32_t measureText(const FLNode& value, const Arguments& format = {})
{
    // The picture may be left out. The first further argument is then `second`, and the others
    // move up: (2, ",") gives 2 decimals and a separator, but no picture.
    const bool hasPicture = !format.empty() && isText(*format[0]);
    const FLNode* picture = hasPicture ? format[0] : nullptr;
    const FLNode* second = argument(format, hasPicture ? 1 : 0);
    const FLNode* third = argument(format, hasPicture ? 2 : 1);
    const FLNode* fourth = argument(format, hasPicture ? 3 : 2);
    const double designator = std::max(lengthOf(second, 10), lengthOf(third, 10));
    double length = 0;
    switch (value.type) {
    case FLType::string:
        return value.size;
    case FLType::boolean:
        return 60;
    case FLType::number:
        length = 7 + measureNumber(picture, second, third, fourth);
        break;
    case FLType::currency:
        length = 12 + measureNumber(picture, second, third, fourth);
        break;
    case FLType::date:
        length = measureDateTime(picture, 60, 0, FLPictureParts::date);
        break;
    case FLType::time:
        length = measureDateTime(picture, designator + 20, designator, FLPictureParts::time);
        break;
    case FLType::dateTime:
        length = measureDateTime(picture, designator + 80, designator, FLPictureParts::both);
        break;
    default:
        return maxSize;
    }
    // A number with the picture "#,##0.00" has 7 + 27 characters, so (34 + 1) * 4 = 140 bytes.
    return limited((length + 1) * bytesPerCharacter);
}

// --- A whole formula

// Calls of custom functions inside each other. The same call is measured once.
struct CustomCalls {
    std::map<std::pair<const FLFormula*, std::vector<std::uint32_t>>, std::uint32_t> sizes;
    int depth = 0;

    // Small functions can make up astonishing numbers of different calls.
    bool areTooMany() const { return sizes.size() > 1000 || depth > 50; }
};

// Does a single walk over a single formula; its counters and sizes aren't reset, so each walk
// needs a new object. leave() does the measuring, while enter() and enterSecondChild() keep track
// of what encloses a node.
class Estimation final : public FLTreeVisitor {
public:
    Estimation(FLFormulaInterface& formulaInterface, const FLFormula& formula, CustomCalls& customCalls,
        std::span<const std::uint32_t> argumentSizes = {})
        : m_interface(formulaInterface)
        , m_formula(formula)
        , m_customCalls(customCalls)
        , m_argumentSizes(argumentSizes)
    {
    }

    KTResult<std::uint32_t> measure(FLNodePtr& root, std::span<FLFormulaVariable* const> variables)
    {
        // A local variable starts empty. Others may already hold a text from outside this formula,
        // so their size is unknown, and assign() doesn't lower it.
        for (const FLFormulaVariable* variable : variables)
            m_variableSizes[variable] = variable->getScope() == FLScope::local ? emptySize : maxSize;
        if (!visit(root))
            return m_error;
        // The root must not be null. The result is its value or that of an exit, so the larger one
        // counts; without exits m_exitSize is 0.
        return std::max(root->size, m_exitSize);
    }

private:
    void enter(FLNode& node) override
    {
        m_loops += isLoop(node.kind);
        m_branches += node.kind == FLNodeKind::thenElse;
    }

    void enterSecondChild(FLNode& parent) override
    {
        // The left side runs whenever the operator does, so the count goes up only now.
        // Parameters, too, are bound between the children: their defaults have been measured, and
        // the body is still to come.
        m_branches += hasOptionalSide(parent.kind);
        if (parent.kind == FLNodeKind::functionDefinition)
            bindParameters(parent.first.get());
    }

    bool leave(FLNodePtr& slot) override
    {
        FLNode& node = *slot;
        // Undoes what enter() and enterSecondChild() counted. This has to come before the return
        // for nodes without text, or the counts would stay up.
        m_branches -= node.kind == FLNodeKind::thenElse || hasOptionalSide(node.kind);
        // The exit is noted again when the outermost loop closes, because by then the assignments
        // further down the loop have been seen.
        if (isLoop(node.kind) && --m_loops == 0 && m_exitsFromLoop)
            noteExit();
        if (node.kind == FLNodeKind::exitFunction)
            noteExit();
        if (!isText(node) || isLiteral(node) || node.kind == FLNodeKind::fieldReference)
            return true;
        std::optional<std::uint32_t> size = measureNode(node);
        // No size means a tree that can't be right, unless take() has already stored a more exact
        // error.
        if (size)
            node.size = *size;
        else if (!m_error.failed())
            m_error = recordFormulaError(codes::errorInParseTree, &m_formula, node.textStart, node.textEnd);
        return size.has_value();
    }

    std::uint32_t* findSize(const FLFormulaVariable* variable)
    {
        auto found = m_variableSizes.find(variable);
        return found == m_variableSizes.end() ? nullptr : &found->second;
    }

    std::uint32_t* findSize(const FLNode& variable)
    {
        return findSize(m_interface.getVariableManager().findVariable(variable.low.text, variable.scope, &m_formula));
    }

    std::optional<std::uint32_t> readVariable(const FLNode& variable)
    {
        const std::uint32_t* size = findSize(variable);
        return size ? std::optional(*size) : std::nullopt;
    }

    // `keepsOld`: other elements of an array stay what they are.
    std::optional<std::uint32_t> assign(const FLNode& variable, const FLNode& value, bool keepsOld = false)
    {
        std::uint32_t* size = findSize(variable);
        if (!size)
            return {};
        // The body of a loop is walked once, so x := x + "a" can't be followed through its rounds;
        // a literal has the same size each time. If x has 12 bytes, x := "ab" with 6 bytes leaves
        // 12 where it may be skipped, and 6 where it surely runs.
        if (m_loops > 0 && value.kind != FLNodeKind::stringLiteral)
            *size = maxSize; // it may grow with every round
        else if (m_loops > 0 || m_branches > 0 || keepsOld || variable.scope != FLScope::local)
            *size = std::max(*size, value.size);
        else
            *size = value.size;
        return value.size;
    }

    void bindParameters(const FLNode* parameters)
    {
        std::size_t n = 0;
        for (const FLNode* parameter : itemsOf(parameters)) {
            // Positions count parameters of other types, too, as the sizes of the arguments do.
            const std::size_t i = n++;
            const bool isOptional = parameter->kind == FLNodeKind::optionalParameter;
            const FLNode& variable = isOptional ? *parameter->first : *parameter;
            std::uint32_t* size = isText(variable) ? findSize(variable) : nullptr;
            if (!size)
                continue;
            if (i < m_argumentSizes.size())
                *size = m_argumentSizes[i];
            else if (isOptional)
                *size = parameter->second->size;
        }
    }

    // A custom function is left early, with what its result variable holds. From inside a loop that is anything that
    // the loop may assign, further on as well.
    void noteExit()
    {
        m_exitsFromLoop = m_loops > 0;
        const std::uint32_t* size =
            findSize(m_interface.getVariableManager().findVariable(m_formula.getName(), FLScope::local, &m_formula));
        m_exitSize = std::max(m_exitSize, size ? *size : maxSize);
    }

    // Runs when the children have their sizes. No value means that the kind of node or its
    // variable isn't known here, which leave() turns into an error; a new kind of node that yields
    // text needs a case, and a new text function one in measureCall().
    std::optional<std::uint32_t> measureNode(const FLNode& node)
    {
        const FLNode* first = node.first.get();
        const FLNode* second = node.second.get();
        switch (node.kind) {
        case FLNodeKind::variable:
            return readVariable(node);
        case FLNodeKind::variableValue:
        case FLNodeKind::toArray:
            return first->size;
        case FLNodeKind::reDimPreserve:
            return readVariable(*first);
        case FLNodeKind::sequence:
        case FLNodeKind::ifStatement:
        case FLNodeKind::functionDefinition:
        case FLNodeKind::previousCall:
        case FLNodeKind::nextCall:
            return second->size;
        case FLNodeKind::thenElse:
            return std::max(first->size, second ? second->size : emptySize);
        case FLNodeKind::add:
            // The size of an array is that of its longest element, so it doesn't add up.
            if (node.type == FLType::stringArray)
                return std::max(first->size, second->size);
            // One 0 goes: "ab" with 6 bytes and "cde" with 8 give 6 - 2 + 8 = 12.
            return limited(first->size - emptySize + second->size);
        case FLNodeKind::concatenate:
            return limited(measureText(*first) - emptySize + measureText(*second));
        case FLNodeKind::assign:
            return assign(*first, *second);
        case FLNodeKind::assignElement:
            return assign(*first->first, *second, true);
        case FLNodeKind::reDim:
            // The old elements are gone for certain just where the statement surely runs;
            // elsewhere the former size stays.
            if (std::uint32_t* size = findSize(*first);
                size && m_loops == 0 && m_branches == 0 && first->scope == FLScope::local)
                *size = emptySize;
            return emptySize;
        case FLNodeKind::variableSubscript:
            node.first->size = readVariable(*first).value_or(maxSize); // the index may have changed it
            return measureSubscript(node);
        case FLNodeKind::subscript:
            return measureSubscript(node);
        case FLNodeKind::arrayLiteral:
            return first ? measureLargest(itemsOf(first), 0) : maxSize;
        case FLNodeKind::alertMessageCall:
            return maxSize;
        case FLNodeKind::functionCall:
            return measureCall(node);
        default:
            return {};
        }
    }

    std::optional<std::uint32_t> measureCall(const FLNode& call)
    {
        Arguments arguments = itemsOf(call.second.get());
        const FLNode* first = argument(arguments, 0);
        const FLNode* second = argument(arguments, 1);
        const FLNode* third = argument(arguments, 2);
        std::uint32_t size = first ? first->size : emptySize;
        using enum FLFunctionId;
        switch (call.first->function) {
        case Roman:
            return 32;
        case Choose:
        case IIf:
            return measureLargest(arguments, 1);
        case Switch:
            // Conditions and results alternate, so the results are items 1, 3 and so on, counted
            // from 0.
            return measureLargest(arguments, 1, 2);
        case Maximum:
        case Minimum:
        case NthLargest:
        case NthSmallest:
        case Mode:
        case NthMostFrequent:
        case Join:
        case DefaultAttribute:
        case GridRowColumnValue:
            return maxSize;
        case MonthName:
        case WeekdayName:
            return 100;
        case TrimLeft:
        case TrimRight:
        case UpperCase:
        case LowerCase:
        case ProperCase:
        case Trim:
        case StrReverse:
        case URLDecode:
        case Filter:
        case Split:
            return size;
        case ToText:
            return first ? std::optional(measureText(*first, {arguments.begin() + 1, arguments.end()})) : std::nullopt;
        case ToWords:
            return 1400;
        case ReplicateString:
            // "ab" three times gives 4 * 3 + 2 = 14 bytes. For a computed count maxSize is used,
            // which makes the size unknown but leaves an empty text empty.
            return limited((size - emptySize) * numberOf(second).value_or(maxSize) + emptySize);
        case Mid:
            return measureMid(size, second, third);
        case Space:
            return limited(emptySize * (1 + std::trunc(numberOf(first).value_or(maxSize))));
        case Left:
        case Right:
            return limited(bytesPerCharacter * std::trunc(numberOf(second).value_or(maxSize) + 1));
        case Replace:
            return second && third ? std::optional(measureReplace(size, *second, *third)) : std::nullopt;
        case Chr:
        case ChrW:
            return 6;
        case URLEncode: // one unit gives at most three bytes, each written as %xx
            // One unit gives 9 * 2 + 2 = 20 bytes, nine characters and the 0.
            return limited(9.0 * (size - emptySize) + emptySize);
        case CurrentFieldValue:
            return m_formula.getFormattedField() ? limited(m_formula.getFormattedField()->getValueSize()) : maxSize;
        case UserFunction:
            return take(m_interface.getUserFunctions().getResultSize(call));
        case CustomFunction:
            return measureCustomCall(call, arguments);
        default:
            return {};
        }
    }

    std::optional<std::uint32_t> take(KTResult<std::uint32_t> size)
    {
        if (size.succeeded())
            return *size;
        m_error = size.code();
        return {};
    }

    std::optional<std::uint32_t> measureCustomCall(const FLNode& call, const Arguments& arguments)
    {
        FLFormula* function = call.first->field ? call.first->field->getFormula() : nullptr;
        const FLCompiledFormula* compiled = function ? function->getCompiled() : nullptr;
        // The body exists once the function is compiled, so that must be done before its callers
        // are measured.
        if (!compiled || !compiled->prototype || !compiled->prototype->body)
            return {};
        std::vector<std::uint32_t> sizes;
        for (const FLNode* given : arguments)
            sizes.push_back(given->size);
        std::pair key {static_cast<const FLFormula*>(function), std::move(sizes)};
        if (auto found = m_customCalls.sizes.find(key); found != m_customCalls.sizes.end())
            return found->second;
        // A call isn't in the store until it has been measured, so for a function that calls
        // itself the depth is what ends the recursion.
        if (m_customCalls.areTooMany())
            return maxSize;
        ++m_customCalls.depth;
        // The walk reads the argument sizes through a span on key.second, so the key may be moved
        // only after it. It also writes sizes into the function's own tree, which keeps those of
        // the latest walk.
        std::optional<std::uint32_t> size = take(Estimation(m_interface, *function, m_customCalls, key.second)
                                                     .measure(compiled->prototype->body, compiled->variables));
        --m_customCalls.depth;
        if (size)
            m_customCalls.sizes.emplace(std::move(key), *size);
        return size;
    }

    FLFormulaInterface& m_interface;
    const FLFormula& m_formula;
    CustomCalls& m_customCalls;
    std::span<const std::uint32_t> m_argumentSizes;
    KTCode m_error;
    std::map<const FLFormulaVariable*, std::uint32_t> m_variableSizes; // as far as the walk has come
    int m_loops = 0; // open ones
    int m_branches = 0; // open parts that needn't run
    std::uint32_t m_exitSize = 0; // of the results with which a custom function may be left early
    // Set while an exit seen inside a loop waits for the outermost loop to close.
    bool m_exitsFromLoop = false;
};

} // namespace

KTResult<std::uint32_t> FLStringSizeEstimator::estimate(FLFormulaInterface& formulaInterface, const FLFormula& formula,
    std::span<FLFormulaVariable* const> variables, FLNodePtr& root)
{
    CustomCalls customCalls;
    const std::uint32_t size = TRY(Estimation(formulaInterface, formula, customCalls).measure(root, variables));
    // Some sizes get here without passing limited(), such as those of user functions.
    return std::min(size, maxSize);
}
