/*
 * Builds, measures, copies, searches and prints the syntax trees of formulas. Each node has at
 * most two children, and longer lists are right-leaning chains of cells whose last item stands
 * bare, without a cell. A node stores its height, computed from the stored heights of its
 * children, so trees are built from the bottom up and updateHeight must run again after children
 * change. Chains of cells, statements, else-ifs and operators do not add height and may be very
 * long, which is why the walks over whole trees use loops and explicit stacks, not recursion.
 */
#include "formulas/base/FLNode.h"

#include "formulas/base/FLFormulaValue.h"
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLTypes.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "values/FLNumbers.h"

// --- Depth

// Whether a + b + c, in which the left operand is such an operator again, is written without parentheses.
static bool isChainOperator(FLNodeKind kind)
{
    using enum FLNodeKind;
    // The tests on ranges depend on the order of the FLNodeKind enumerators. A kind inserted
    // between multiply and subtract, or between andOperator and imp, becomes a chain operator as
    // well.
    return kind == percent || (kind >= multiply && kind <= subtract) || (kind >= andOperator && kind <= imp);
}

// Returns the one child that continues the same chain and so costs no height, or null. Cells and
// sequences continue through `second`, operators through `first`, as they group to the left. An if
// statement and its thenElse node alternate, so that a ladder of else-ifs is one chain.
FLNode* nextInChain(const FLNode& node)
{
    auto of = [](const FLNodePtr& child, FLNodeKind kind) {
        return child && child->kind == kind ? child.get() : nullptr;
    };
    switch (node.kind) {
    case FLNodeKind::sequence:
    case FLNodeKind::listCell:
        return of(node.second, node.kind);
    case FLNodeKind::ifStatement:
        return of(node.second, FLNodeKind::thenElse);
    case FLNodeKind::thenElse:
        return of(node.second, FLNodeKind::ifStatement);
    default:
        // The two operators need not be the same: in a * b + c the product continues the chain of
        // the sum.
        return isChainOperator(node.kind) && node.first && isChainOperator(node.first->kind) ? node.first.get()
                                                                                             : nullptr;
    }
}

// Trusts the heights stored in the children, so they must be up to date. With leaves of height 1,
// a + b has height 2 and so has a + b + c, because its left operand is in the chain; a + (b + c)
// has height 3. The height is stored even when the result is false, which means that the tree is
// too deep.
bool updateHeight(FLNode& node)
{
    const FLNode* next = nextInChain(node);
    node.height = 1;
    for (const FLNode* child : {node.first.get(), node.second.get()}) {
        if (child)
            node.height = std::max(node.height, child->height + (child == next ? 0 : 1));
    }
    return node.height <= maxTreeHeight;
}

// Turns the tree into a chain through `second` while it takes it apart, so that no depth of it uses the stack.
static void dismantle(FLNodePtr node)
{
    // Each round either lifts the first child above its parent or frees a node that has no first
    // child. For a + b, the node a rises and gets the sum as its second child; then a, the sum and
    // b are freed in turn.
    while (node) {
        if (FLNodePtr first = std::move(node->first)) {
            // The old second child of `first` takes the place that `first` leaves, so no subtree
            // is lost when `first->second` is overwritten.
            node->first = std::move(first->second);
            first->second = std::move(node);
            node = std::move(first);
        } else {
            // The node freed here has no children left, so its destructor finds nothing to do and
            // the calls do not nest.
            node = std::move(node->second);
        }
    }
}

// Destroying the child pointers in the default way would recurse once per level and could exhaust
// the stack on a long chain.
FLNode::~FLNode()
{
    dismantle(std::move(first));
    dismantle(std::move(second));
}

FLNode& FLNode::operator=(FLNode&& other) noexcept
{
    // `other` may be a descendant of this node, as when a node is replaced by its own child. Its
    // content is therefore taken out first, and the old children, `other` among them, live in
    // `taken` until the function returns.
    FLNode taken(std::move(other));
    first.swap(taken.first);
    second.swap(taken.second);
    FLNodeData::operator=(std::move(taken));
    return *this;
}

// Visits a node before its children and the first child's subtree before the second's. It stops at
// once and returns false when `visit` does; a null root gives true without a visit.
bool visitNodes(const FLNode* root, const std::function<bool(const FLNode&)>& visit)
{
    std::vector<const FLNode*> later; // second children, the next one last
    for (const FLNode* node = root; node;) {
        if (!visit(*node))
            return false;
        // A second child is put aside only if there is a first one to visit before it. Otherwise
        // the walk goes straight on to it, so a chain through `second` without first children
        // needs no memory.
        if (node->first && node->second)
            later.push_back(node->second.get());
        node = node->first ? node->first.get() : node->second.get();
        if (!node && !later.empty()) {
            node = later.back();
            later.pop_back();
        }
    }
    return true;
}

// --- Making nodes

FLNodePtr copyTree(const FLNode& root)
{
    FLNodePtr copy;
    // Pairs of a node to copy and the pointer that will own its copy. The pointers stay valid
    // while the vector grows, because they lie in nodes on the heap or in `copy` itself.
    std::vector<std::pair<const FLNode*, FLNodePtr*>> open {{&root, &copy}};
    while (!open.empty()) {
        auto [source, target] = open.back();
        open.pop_back();
        *target = std::make_unique<FLNode>();
        // Copies the data part alone. The children are owned by the FLNode part and get copies of
        // their own below.
        static_cast<FLNodeData&>(**target) = *source;
        if (source->first)
            open.emplace_back(source->first.get(), &(*target)->first);
        if (source->second)
            open.emplace_back(source->second.get(), &(*target)->second);
    }
    return copy;
}

static FLNodePtr newLeaf(FLNodeKind kind, FLType type, std::uint32_t start, std::uint32_t end)
{
    auto node = std::make_unique<FLNode>(kind, start, end);
    node->type = type;
    return node;
}

// Currency amounts and plain numbers share the same member and the same unit, so only the kind and
// the type tell them apart.
FLNodePtr newNumberLiteral(double hundredths, bool isCurrency, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = isCurrency ? newLeaf(FLNodeKind::currencyLiteral, FLType::currency, start, end)
                                : newLeaf(FLNodeKind::numberLiteral, FLType::number, start, end);
    node->low.number = hundredths;
    return node;
}

FLNodePtr newBooleanLiteral(bool value, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::booleanLiteral, FLType::boolean, start, end);
    node->boolean = value;
    return node;
}

FLNodePtr newStringLiteral(KTString text, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::stringLiteral, FLType::string, start, end);
    // The size in bytes with the terminating zero: "abc" gives (3 + 1) * 2 = 8. It must be
    // computed before the text is moved away.
    node->size = static_cast<std::uint32_t>(text.view().size() + 1) * sizeof(char16_t);
    node->low.text = std::move(text);
    return node;
}

FLNodePtr newDateLiteral(std::int32_t date, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::dateLiteral, FLType::date, start, end);
    node->low.date = date;
    return node;
}

FLNodePtr newTimeLiteral(std::int32_t time, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::timeLiteral, FLType::time, start, end);
    node->low.time = time;
    return node;
}

// Both parts go into `low`, which leaves `high` for the upper end when a node holds a range of
// date-times.
FLNodePtr newDateTimeLiteral(std::int32_t date, std::int32_t time, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::dateTimeLiteral, FLType::dateTime, start, end);
    node->low.date = date;
    node->low.time = time;
    return node;
}

// The type stays none here; fieldFormulaType can derive it from the field.
FLNodePtr newFieldReference(FLField* field, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::fieldReference, FLType::none, start, end);
    node->field = FLFieldUse(field);
    return node;
}

FLNodePtr newAlertReference(KTRef<FLAlert> alert, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::alertReference, FLType::none, start, end);
    node->alert = std::move(alert);
    return node;
}

// The node holds the name and scope of the variable, not a pointer to its declaration.
FLNodePtr newVariable(KTString name, FLType type, FLScope scope, std::uint32_t start, std::uint32_t end)
{
    FLNodePtr node = newLeaf(FLNodeKind::variable, type, start, end);
    node->low.text = std::move(name);
    node->scope = scope;
    return node;
}

// --- Lists

FLNodePtr makeList(FLNodeKind cellKind, std::vector<FLNodePtr> items)
{
    FLNodePtr list;
    // Works from the back, since each cell needs the finished rest of the list. Items a, b, c
    // become cell(a, cell(b, c)); a single item is returned without a cell, and no items give
    // null. Items must not be null, as their text positions are read. A last item that is itself a
    // cell of this kind would be taken for more items.
    for (auto item = items.rbegin(); item != items.rend(); ++item) {
        if (!list) {
            list = std::move(*item);
            continue;
        }
        auto cell = std::make_unique<FLNode>(cellKind, (*item)->textStart, list->textEnd);
        cell->first = std::move(*item);
        cell->second = std::move(list);
        // The result can be dropped because the height is stored anyway. A parent is at least as
        // high as its child, so the check fails again when a parent of an overly deep list is
        // measured.
        std::ignore = updateHeight(*cell);
        list = std::move(cell);
    }
    return list;
}

// Accepts null. Sequences have the same shape but are not cells here, so the list functions below
// treat a sequence as a single item.
static bool isCell(const FLNode* node) { return node && node->kind == FLNodeKind::listCell; }

// One more than the number of cells, because the last item has none: cell(a, cell(b, c)) has two
// cells and length 3. Any other node counts as a list of one.
std::uint32_t listLength(const FLNode* list)
{
    if (!list)
        return 0;
    std::uint32_t length = 1;
    for (; isCell(list); list = list->second.get())
        ++length;
    return length;
}

// Returns the rest of the list from item n on, counted from 0. For the last item that is the bare
// item and not a cell; beyond the end it is null. In a, b, c, n = 1 gives cell(b, c), n = 2 gives
// c and n = 3 gives null.
FLNode* listCell(FLNode* list, std::uint32_t n)
{
    for (; list && n > 0; --n)
        list = isCell(list) ? list->second.get() : nullptr;
    return list;
}

// Hides the difference between an item in a cell and the bare last one. Returns null beyond the
// end.
FLNode* listItem(FLNode* list, std::uint32_t n)
{
    FLNode* cell = listCell(list, n);
    return isCell(cell) ? cell->first.get() : cell;
}

// Returns the owning pointers of the items, so that a caller can replace items in place. They are
// valid only as long as the cells that contain them. Replacing an item does not update the heights
// of the cells.
std::vector<FLNodePtr*> listSlots(FLNodePtr& list)
{
    std::vector<FLNodePtr*> slots;
    slots.reserve(listLength(list.get()));
    FLNodePtr* rest = &list;
    for (; isCell(rest->get()); rest = &(*rest)->second)
        slots.push_back(&(*rest)->first);
    // The last item is owned by the `second` of the last cell or, in a list of one, by `list`
    // itself.
    if (*rest)
        slots.push_back(rest);
    return slots;
}

// Fills `items` in order and sets those without a counterpart to null. The result is false only if
// items are left over: a, b, c into two places gives a, b and false, into four places a, b, c,
// null and true. Callers must therefore check for missing items themselves.
bool unpackList(FLNode* list, std::span<FLNode*> items)
{
    for (FLNode*& item : items) {
        item = isCell(list) ? list->first.get() : list;
        list = isCell(list) ? list->second.get() : nullptr;
    }
    return !list;
}

// --- Queries

const FLNode& lastItemOf(const FLNode& tree)
{
    const FLNode* last = &tree;
    // A tree that is not a sequence is its own last item, and so is a sequence without a second
    // child.
    while (last->kind == FLNodeKind::sequence && last->second)
        last = last->second.get();
    return *last;
}

bool isLiteral(const FLNode& node)
{
    using enum FLNodeKind;
    // Depends on the order of the enumerators, like isChainOperator. A new literal kind must lie
    // within one of the two ranges, and needs a case in literalText too.
    return (node.kind >= numberLiteral && node.kind <= stringLiteral)
        || (node.kind >= currencyLiteral && node.kind <= stringRangeLiteral);
}

bool isLiteralList(const FLNode& list)
{
    const FLNode* rest = &list;
    for (; isCell(rest); rest = rest->second.get()) {
        if (!rest->first || !isLiteral(*rest->first))
            return false;
    }
    // `rest` is now the bare last item. It is null if the last cell had no second child, and such
    // a list does not count.
    return rest && isLiteral(*rest);
}

bool isConstantArray(const FLNode& node)
{
    // A single literal passes too, without an array around it. An array literal without items does
    // not.
    return isLiteral(node) || (node.kind == FLNodeKind::arrayLiteral && node.first && isLiteralList(*node.first));
}

bool isRunConstantUserFunction(const FLNode& functionName, const FLUserFunctionManager& userFunctions)
{
    // An index that the manager has no information for gives false, as does a function without a
    // library or one that is forbidden at print time.
    const FLUserFunctionInfo* info = userFunctions.getFunctionInfo(functionName.userFunction);
    return info && !info->library.isEmpty() && !info->isForbiddenAtPrintTime;
}

FLType fieldFormulaType(const FLField& field)
{
    // The range must be applied before the array: a number field with several range values goes
    // from number to numberRange and then to numberRangeArray.
    FLType type = formulaTypeOf(field.getValueType());
    if (field.holdsRanges())
        type = rangeTypeOf(type);
    return field.holdsMultipleValues() ? arrayTypeOf(type) : type;
}

// --- Changes

void swapChildren(FLNode& node) { node.first.swap(node.second); }

std::optional<std::int32_t> toInteger(double hundredths) { return flWholeInt32(hundredths); }

// Changes the kind and the stored value but keeps the type. On false the node is left as it was.
bool makeIntegerLiteral(FLNode& node)
{
    if (node.kind != FLNodeKind::numberLiteral)
        return false;
    std::optional<std::int32_t> integer = toInteger(node.low.number);
    if (!integer)
        return false;
    node.kind = FLNodeKind::integerLiteral;
    node.low.integer = *integer;
    return true;
}

// Folds a range of two number literals into one leaf. Both ends are checked before anything
// changes, so on false the node is untouched.
bool makeIntegerRange(FLNode& node)
{
    auto integerOf = [](const FLNodePtr& end) {
        // Accepts number literals only. Ends that makeIntegerLiteral has already converted are
        // refused, so the range has to be folded before its ends are.
        return end && end->kind == FLNodeKind::numberLiteral ? toInteger(end->low.number) : std::nullopt;
    };
    if (node.kind != FLNodeKind::rangeTo)
        return false;
    std::optional<std::int32_t> low = integerOf(node.first);
    std::optional<std::int32_t> high = integerOf(node.second);
    if (!low || !high)
        return false;
    node.kind = FLNodeKind::integerRangeLiteral;
    node.low.integer = *low;
    node.high.integer = *high;
    // Correct for rangeTo alone, the kind checked above; the variants that exclude an end are not
    // folded.
    node.flags = rangeFlags::bothIncluded;
    node.first.reset();
    node.second.reset();
    // Without children the height falls back to 1.
    return updateHeight(node);
}

// --- Text

static std::u16string_view nameOf(FLNodeKind kind)
{
    static constexpr std::pair<FLNodeKind, std::u16string_view> names[] = {
        {FLNodeKind::optionLoop, u"OptionLoop"},
        {FLNodeKind::unknownName, u"UnknownName"},
        {FLNodeKind::functionDefinition, u"FunctionDefinition"},
        {FLNodeKind::optionalParameter, u"OptionalParameter"},
        {FLNodeKind::assign, u"Assign"},
        {FLNodeKind::sequence, u"Sequence"},
        {FLNodeKind::listCell, u"List"},
        {FLNodeKind::percent, u"Percent"},
        {FLNodeKind::notOperator, u"Not"},
        {FLNodeKind::multiply, u"Multiply"},
        {FLNodeKind::divide, u"Divide"},
        {FLNodeKind::power, u"Power"},
        {FLNodeKind::integerDivide, u"IntegerDivide"},
        {FLNodeKind::modulo, u"Modulo"},
        {FLNodeKind::concatenate, u"Concatenate"},
        {FLNodeKind::add, u"Add"},
        {FLNodeKind::subtract, u"Subtract"},
        {FLNodeKind::currencyOf, u"CurrencyOf"},
        {FLNodeKind::rangeTo, u"RangeTo"},
        {FLNodeKind::rangeToExcludingLow, u"RangeToExcludingLow"},
        {FLNodeKind::rangeToExcludingHigh, u"RangeToExcludingHigh"},
        {FLNodeKind::rangeToExcludingBoth, u"RangeToExcludingBoth"},
        {FLNodeKind::upTo, u"UpTo"},
        {FLNodeKind::upToExcluding, u"UpToExcluding"},
        {FLNodeKind::upFrom, u"UpFrom"},
        {FLNodeKind::upFromExcluding, u"UpFromExcluding"},
        {FLNodeKind::in, u"In"},
        {FLNodeKind::less, u"Less"},
        {FLNodeKind::greater, u"Greater"},
        {FLNodeKind::equal, u"Equal"},
        {FLNodeKind::andOperator, u"And"},
        {FLNodeKind::orOperator, u"Or"},
        {FLNodeKind::xorOperator, u"Xor"},
        {FLNodeKind::eqv, u"Eqv"},
        {FLNodeKind::imp, u"Imp"},
        {FLNodeKind::ifStatement, u"If"},
        {FLNodeKind::forLoop, u"For"},
        {FLNodeKind::like, u"Like"},
        {FLNodeKind::startsWith, u"StartsWith"},
        {FLNodeKind::reDim, u"ReDim"},
        {FLNodeKind::reDimPreserve, u"ReDimPreserve"},
        {FLNodeKind::variableValue, u"VariableValue"},
        {FLNodeKind::evaluateAfterCall, u"EvaluateAfterCall"},
        {FLNodeKind::previousCall, u"PreviousCall"},
        {FLNodeKind::nextCall, u"NextCall"},
        {FLNodeKind::previousIsNullCall, u"PreviousIsNullCall"},
        {FLNodeKind::isNullCall, u"IsNullCall"},
        {FLNodeKind::nextIsNullCall, u"NextIsNullCall"},
        {FLNodeKind::isAlertEnabledCall, u"IsAlertEnabledCall"},
        {FLNodeKind::isAlertTriggeredCall, u"IsAlertTriggeredCall"},
        {FLNodeKind::alertMessageCall, u"AlertMessageCall"},
        {FLNodeKind::arrayLiteral, u"Array"},
        {FLNodeKind::subscript, u"Subscript"},
        {FLNodeKind::variableSubscript, u"VariableSubscript"},
        {FLNodeKind::assignElement, u"AssignElement"},
        {FLNodeKind::unaryPlus, u"UnaryPlus"},
        {FLNodeKind::negate, u"Negate"},
        {FLNodeKind::thenElse, u"ThenElse"},
        {FLNodeKind::whileDo, u"WhileDo"},
        {FLNodeKind::whileWend, u"WhileWend"},
        {FLNodeKind::doWhile, u"DoWhile"},
        {FLNodeKind::exitWhile, u"ExitWhile"},
        {FLNodeKind::exitFor, u"ExitFor"},
        {FLNodeKind::exitFunction, u"ExitFunction"},
        {FLNodeKind::forStart, u"ForStart"},
        {FLNodeKind::toRange, u"ToRange"},
        {FLNodeKind::toArray, u"ToArray"},
        {FLNodeKind::toRangeArray, u"ToRangeArray"},
        {FLNodeKind::toCurrencyRange, u"ToCurrencyRange"},
        {FLNodeKind::toCurrencyArray, u"ToCurrencyArray"},
        {FLNodeKind::toCurrencyRangeArray, u"ToCurrencyRangeArray"},
        {FLNodeKind::toDateTimeAtStart, u"ToDateTimeAtStart"},
        {FLNodeKind::toDateTimeAtEnd, u"ToDateTimeAtEnd"},
        {FLNodeKind::toDateTimeRange, u"ToDateTimeRange"},
        {FLNodeKind::toDateTimeArray, u"ToDateTimeArray"},
        {FLNodeKind::toDateTimeRangeArray, u"ToDateTimeRangeArray"},
    };
    // Kinds that are not in the table are written as a question mark. Variables, references,
    // function names and calls are not in it because headText writes them itself.
    auto found = std::ranges::find(names, kind, &std::pair<FLNodeKind, std::u16string_view>::first);
    return found == std::end(names) ? u"?" : found->second;
}

static std::u16string_view nameOf(FLType type)
{
    // Indexed by the value of FLType, so the names must keep the order of its enumerators.
    static constexpr std::u16string_view names[] = {u"none", u"number", u"currency", u"boolean", u"date", u"time",
        u"dateTime", u"string", u"function", u"numberRange", u"currencyRange", u"dateRange", u"timeRange",
        u"dateTimeRange", u"stringRange", u"numberArray", u"currencyArray", u"booleanArray", u"dateArray", u"timeArray",
        u"dateTimeArray", u"stringArray", u"numberRangeArray", u"currencyRangeArray", u"dateRangeArray",
        u"timeRangeArray", u"dateTimeRangeArray", u"stringRangeArray", u"unassigned", u"unassignedArray"};
    auto index = static_cast<std::size_t>(type);
    return index < std::size(names) ? names[index] : u"?";
}

static KTString literalText(const FLNode& node)
{
    // Applies the same maker to both ends, so each kind of range needs only the maker for its
    // element type.
    auto range = [&](auto makeEnd) {
        return FLFormulaValue::ofRange(makeEnd(node.low), makeEnd(node.high), node.flags).toLiteral();
    };
    auto number = [](const FLNode::End& end) { return FLFormulaValue::ofNumber(end.number); };
    auto integer = [](const FLNode::End& end) { return FLFormulaValue::ofInteger(end.integer); };
    auto date = [](const FLNode::End& end) { return FLFormulaValue::ofDate(end.date); };
    auto time = [](const FLNode::End& end) { return FLFormulaValue::ofTime(end.time); };
    auto dateTime = [](const FLNode::End& end) { return FLFormulaValue::ofDateTime(end.date, end.time); };
    auto string = [](const FLNode::End& end) { return FLFormulaValue::ofString(end.text); };

    switch (node.kind) {
    case FLNodeKind::numberLiteral:
        return number(node.low).toLiteral();
    case FLNodeKind::currencyLiteral:
        return u"$" + number(node.low).toLiteral();
    case FLNodeKind::integerLiteral:
        return integer(node.low).toLiteral();
    case FLNodeKind::booleanLiteral:
        return FLFormulaValue::ofBoolean(node.boolean).toLiteral();
    case FLNodeKind::dateLiteral:
        return date(node.low).toLiteral();
    case FLNodeKind::timeLiteral:
        return time(node.low).toLiteral();
    case FLNodeKind::dateTimeLiteral:
        return dateTime(node.low).toLiteral();
    case FLNodeKind::stringLiteral:
        return string(node.low).toLiteral();
    // Currency ranges share the path of number ranges and, unlike single currency literals, get no
    // dollar sign.
    case FLNodeKind::numberRangeLiteral:
    case FLNodeKind::currencyRangeLiteral:
        return range(number);
    case FLNodeKind::integerRangeLiteral:
        return range(integer);
    case FLNodeKind::dateRangeLiteral:
        return range(date);
    case FLNodeKind::timeRangeLiteral:
        return range(time);
    case FLNodeKind::dateTimeRangeLiteral:
        return range(dateTime);
    case FLNodeKind::stringRangeLiteral:
        return range(string);
    default:
        return {};
    }
}

static KTString functionText(const FLNode& name)
{
    switch (name.function) {
    case FLFunctionId::PreviousValue:
        return u"PreviousValue";
    case FLFunctionId::NextValue:
        return u"NextValue";
    case FLFunctionId::CustomFunction:
        return name.field ? name.field->getFormulaForm() : KTString(u"CustomFunction");
    case FLFunctionId::UserFunction: {
        KTString index;
        // The user function is known here only by its index, so index 3 is written as
        // UserFunction3.
        index.formatInt32u(name.userFunction);
        return u"UserFunction" + index;
    }
    default:
        return functionNameOf(name.function);
    }
}

// The node without its children.
static KTString headText(const FLNode& node)
{
    // Literals return early and so carry no type after them, as do function names below.
    if (isLiteral(node))
        return literalText(node);

    KTString text;
    switch (node.kind) {
    case FLNodeKind::variable:
        text = node.scope == FLScope::local ? u"local " : node.scope == FLScope::global ? u"global " : u"shared ";
        text += node.low.text;
        break;
    case FLNodeKind::unknownName:
        text = u"UnknownName " + node.low.text;
        break;
    case FLNodeKind::fieldReference:
        text = node.field ? node.field->getFormulaForm() : KTString(u"{}");
        break;
    case FLNodeKind::alertReference:
        text = node.alert ? u"alert " + node.alert->getName() : KTString(u"alert");
        break;
    case FLNodeKind::functionName:
        return functionText(node);
    case FLNodeKind::functionCall:
        // A call takes its text from the name node in `first`, which dump then leaves out of the
        // children.
        text = node.first ? functionText(*node.first) : KTString(u"?");
        break;
    default:
        text = nameOf(node.kind);
        break;
    }
    // A global variable x of type number becomes "global x:number". With type none, the colon is
    // left out as well.
    if (node.type != FLType::none) {
        text += u":";
        text += nameOf(node.type);
    }
    return text;
}

// Writes the tree as nested text, a node followed by its children in parentheses. With types left
// out, a + b * c on global variables gives "Add(global a, Multiply(global b, global c))".
KTString dump(const FLNode& root)
{
    KTString text;
    // What is still to be written, last first.
    std::vector<std::variant<const FLNode*, std::u16string_view>> open {&root};
    while (!open.empty()) {
        auto next = open.back();
        open.pop_back();
        if (auto* words = std::get_if<std::u16string_view>(&next)) {
            text += *words;
            continue;
        }
        // A null pointer on the stack is a child that is missing but whose place matters; it is
        // written as a dash.
        if (!std::get<const FLNode*>(next)) {
            text += u"-";
            continue;
        }
        const FLNode& node = *std::get<const FLNode*>(next);
        text += headText(node);

        std::vector<const FLNode*> children;
        // Items of lists and sequences are written side by side.
        auto add = [&](const FLNode* child, FLNodeKind cellKind = FLNodeKind::listCell) {
            // Adds the items of the cells and then the bare last item. A child that is not a cell
            // is added alone, and null is added as a missing child.
            for (; child && child->kind == cellKind; child = child->second.get())
                children.push_back(child->first.get());
            children.push_back(child);
        };
        // A missing first child is shown only for function definitions and doWhile, where the
        // second child could otherwise be taken for the first. Other nodes simply leave it out.
        const bool isFirstShown = node.first
            ? node.kind != FLNodeKind::functionCall
            : node.kind == FLNodeKind::functionDefinition || node.kind == FLNodeKind::doWhile;
        if (isFirstShown)
            add(node.first.get());
        // The thenElse node is skipped and its branches become children of the if: condition, then
        // branch and, if there is one, else branch.
        if (node.kind == FLNodeKind::ifStatement && node.second) {
            add(node.second->first.get());
            if (node.second->second)
                add(node.second->second.get());
        } else if (node.second) {
            // For a sequence the rest of the chain is flattened, so Sequence(a, Sequence(b, c)) is
            // written as Sequence(a, b, c).
            add(node.second.get(), node.kind == FLNodeKind::sequence ? FLNodeKind::sequence : FLNodeKind::listCell);
        } else if (node.kind == FLNodeKind::forLoop) {
            add(nullptr); // else the step could be taken for the body
        }
        if (children.empty())
            continue;
        // Pushed in reverse, as the stack is read from its end. For children a and b it receives
        // ")", b, ", ", a, "(" and so gives "(a, b)". The stack keeps only views of the words, so
        // they must be literals that outlive it.
        open.emplace_back(u")");
        for (auto child = children.rbegin(); child != children.rend(); ++child) {
            open.emplace_back(*child);
            open.emplace_back(child + 1 == children.rend() ? u"(" : u", ");
        }
    }
    return text;
}
