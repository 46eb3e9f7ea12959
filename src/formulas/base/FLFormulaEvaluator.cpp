/*
 * Works the value stack on which formulas are evaluated: reads arguments by their depth below the
 * top, pushes results, combines values into ranges and arrays, loads field values and turns
 * failures into error entries. m_top points at the newest value, and m_run holds the state of the
 * current run, such as its first slot, its text span and its error. A failure ends up in
 * m_run->error; functions that return bool then give false, while readers give a neutral value, so
 * that their callers have to look at the error. Numbers and currency amounts are kept in
 * hundredths, integers unscaled.
 */
#include "formulas/base/FLFormulaEvaluator.h"

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLNode.h"
#include "formulas/base/FLTypes.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/base/KTSpareBlocks.h"
#include "ktlib/base/KTText.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

// Slots for values that never move, so that references to arguments hold while others are pushed. They are made in
// steps when they are first needed; then their texts and arrays keep their memory.
class FLFormulaEvaluator::Stack {
public:
    static constexpr std::size_t maxValues = 32320;
    static constexpr std::size_t step = 101;

    // One slot lies below the first value. Reporting an error may use one slot beyond the size.
    Stack()
        : m_memory(Memory::take())
        , m_slots(reinterpret_cast<FLFormulaValue*>(m_memory.get()))
    {
        extend(false);
    }
    // Only the first m_ready slots were ever constructed. They are destroyed here, before m_memory
    // gives up the block beneath them.
    ~Stack() { std::destroy_n(m_slots, m_ready); }
    Stack(const Stack&) = delete;
    Stack& operator=(const Stack&) = delete;

    // The first call readies 102 slots, each further one 101. After 320 steps 32321 slots are
    // ready, which exceeds maxValues and ends ordinary growth. While an error is reported one more
    // step is granted, up to the capacity of 32422, so that the state can be described even when
    // the stack is full. Slots in use stay where they are, as only the raw memory behind them is
    // constructed.
    bool extend(bool isReporting)
    {
        if (m_ready > maxValues && (!isReporting || m_ready == capacity))
            return false;
        const std::size_t count = m_ready == 0 ? step + 1 : step;
        std::uninitialized_value_construct_n(m_slots + m_ready, count);
        m_ready += count;
        return true;
    }
    // With the stack empty, m_top points at this slot, which holds no value of a formula.
    FLFormulaValue* bottom() const { return m_slots; }
    FLFormulaValue* limit() const { return m_slots + m_ready - 1; }

    FLFormulaValue spare; // receives pushes when the stack is full

private:
    static constexpr std::size_t capacity = maxValues + step + 1;
    using Memory = KTSpareBlocks<capacity * sizeof(FLFormulaValue), 2>;

    // Must stay declared before m_slots, which is initialized from it.
    const Memory::Owner m_memory;
    FLFormulaValue* const m_slots;
    std::size_t m_ready = 0;
};

FLFormulaEvaluator::FLFormulaEvaluator(FLFormulaInterface& interface)
    : m_interface(interface)
    , m_stack(std::make_unique<Stack>())
    , m_top(m_stack->bottom())
    , m_limit(m_stack->limit())
{
    // The values of the run begin just above the current top. describeState goes down to this slot
    // and no further.
    m_run->frame = m_top + 1;
}

// Defaulted here, where Stack is a complete type, because destroying m_stack requires it.
FLFormulaEvaluator::~FLFormulaEvaluator() = default;

// The interface is asked on each call, so a set that it supplies later takes the place of the
// evaluator's own, which is made when first needed and then kept.
FLFormulaVariableValueSet& FLFormulaEvaluator::getVariableValues()
{
    if (FLFormulaVariableValueSet* values = m_interface.getVariableValueSet())
        return *values;
    if (!m_ownVariableValues)
        m_ownVariableValues = new FLFormulaVariableValueSet(FLFormulaVariableValueSet::Kind::any);
    return *m_ownVariableValues;
}

// --- Reading

double FLFormulaEvaluator::getNumber(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    if (value.kind == FLValueKind::number || value.kind == FLValueKind::currency) [[likely]]
        return value.number;
    // Integers are scaled to match the other numbers: 5 is read as 500.
    if (value.kind == FLValueKind::integer)
        return flTimes100(value.integer);
    raiseWrongKind();
    return 0;
}

// A number counts as an integer only if flWholeInt32 accepts it. For a wrong kind getNumber raises
// the error and 0 is converted, so that failure shows in the run and not in the optional.
std::optional<std::int32_t> FLFormulaEvaluator::getInteger(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    return value.kind == FLValueKind::integer ? value.integer : flWholeInt32(getNumber(depth));
}

// Hundredths are turned back into units before rounding: 260 becomes 2.6 and then 3. Rounding
// first would leave the fraction in place.
std::optional<std::int32_t> FLFormulaEvaluator::getRoundedInteger(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    return value.kind == FLValueKind::integer ? value.integer
                                              : flToInt32(flRoundToWhole(flFromHundredths(getNumber(depth))));
}

// False is also the answer for a wrong kind; the run's error tells the two apart.
bool FLFormulaEvaluator::getBoolean(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    if (value.kind == FLValueKind::boolean)
        return value.boolean;
    return raiseWrongKind();
}

std::int32_t FLFormulaEvaluator::getDate(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    if (value.kind == FLValueKind::date || value.kind == FLValueKind::dateTime)
        return value.date;
    raiseWrongKind();
    return noDate;
}

std::int32_t FLFormulaEvaluator::getTime(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    if (value.kind == FLValueKind::time || value.kind == FLValueKind::dateTime)
        return value.time;
    raiseWrongKind();
    return noTime;
}

// The view points into the slot, so it must not be used once the slot is given another value.
std::u16string_view FLFormulaEvaluator::getString(int depth)
{
    const FLFormulaValue& value = peekValue(depth);
    if (value.kind == FLValueKind::string)
        return value.text;
    raiseWrongKind();
    return {};
}

// Replaces the arguments of a call by one of them, counted from 1. Of three arguments the third
// lies at depth 0; after two are popped the top is the first one's slot, and the third is swapped
// into it. This relies on slots that don't move and keep their content when popped.
FLFormulaValue& FLFormulaEvaluator::keepArgument(int argumentCount, int argument)
{
    FLFormulaValue& kept = peekValue(argumentCount - argument);
    popValues(argumentCount - 1);
    if (argument != 1)
        std::ranges::swap(*m_top, kept);
    // The kept value now stands for the whole call, so it takes over the span of the current
    // operation.
    m_top->textStart = m_run->textStart;
    m_top->textEnd = m_run->textEnd;
    return *m_top;
}

// --- Pushing

bool FLFormulaEvaluator::extendStack()
{
    const bool isExtended = m_stack->extend(m_isReporting);
    // m_limit is a copy and has to follow the stack's growth.
    m_limit = m_stack->limit();
    return isExtended;
}

// When the stack can't grow, the caller still gets a slot to write to, so it needs no check of its
// own. The spare slot is not on the stack and m_top stays put.
FLFormulaValue& FLFormulaEvaluator::pushOnNewSlot(FLValueKind kind)
{
    if (extendStack())
        return push(kind);
    raiseError(codes::formulaTooComplex);
    // Set after the error is raised, because describing the state may itself push values into the
    // spare slot.
    m_stack->spare.kind = kind;
    return m_stack->spare;
}

void FLFormulaEvaluator::push(FLFormulaValue&& pushed)
{
    FLFormulaValue& value = push(pushed.kind);
    std::memcpy(&value.number, &pushed.number, sizeof value.number); // whichever member it is
    // Text and parts move only for the kinds that use them. Otherwise the slot keeps its old ones,
    // whose memory later values can reuse.
    if (pushed.kind == FLValueKind::string)
        value.text = std::move(pushed.text);
    else if (pushed.kind == FLValueKind::range || pushed.kind == FLValueKind::array)
        value.parts = std::move(pushed.parts);
}

void FLFormulaEvaluator::pushDateTime(std::int32_t date, std::int32_t time)
{
    FLFormulaValue& value = push(FLValueKind::dateTime);
    value.date = date;
    value.time = time;
}

// Assigning copies the characters into the memory that the slot's text already has, if they fit.
void FLFormulaEvaluator::pushString(std::u16string_view text) { push(FLValueKind::string).text.assign(text); }

void FLFormulaEvaluator::pushDefaultValue(FLType type)
{
    FLFormulaValue value = defaultValueOf(type);
    // The value is pushed even after this error, so the stack has the depth that the caller
    // expects.
    if (value.kind == FLValueKind::none)
        raiseWrongKind();
    push(std::move(value));
}

bool FLFormulaEvaluator::pushCheckedDate(std::int64_t date)
{
    // Converting back and forth detects days that don't fit 32 bits: 4294967297 would otherwise be
    // cut to 1 and pass as a date. The year can be checked only after that.
    if (date != static_cast<std::int32_t>(date) || !IsYearInRange(static_cast<std::int32_t>(date)))
        return raiseError(codes::yearOutOfRange);
    pushDate(static_cast<std::int32_t>(date));
    return true;
}

// Adds days with a fraction to a date, a time or both. A part that is missing stays missing, and
// what would have been added to it is dropped.
bool FLFormulaEvaluator::pushDateTimePlusDays(std::int32_t date, std::int32_t time, double days)
{
    if (!flCheckDayRange(days))
        return raiseError(codes::dayCountOutOfRange);
    std::int32_t wholeDays = 0, seconds = 0;
    DateTime_NumberToNDaysNSeconds(days, wholeDays, seconds);
    // Without a date only the time of day moves. 23:00 plus 0.125 days is 82800 + 10800 = 93600
    // seconds, which NormalizeTime has to bring back into a day. The sum is formed in 64 bits so
    // that it can't overflow.
    if (date == noDate) {
        if (time != noTime)
            time = NormalizeTime(std::int64_t {time} + seconds);
    } else {
        date += wholeDays;
        // A date without a time ignores the seconds: 1.5 days move it by one day. With a time,
        // normalizing carries surplus seconds into the date, which is why the year is checked
        // afterwards.
        if (time != noTime) {
            time += seconds;
            DateTime_normalize(date, time);
        }
        if (!IsYearInRange(date))
            return raiseError(codes::yearOutOfRange);
    }
    pushDateTime(date, time);
    return true;
}

// The parts of a value that held a range or an array before, to be filled anew.
static std::unique_ptr<FLFormulaValue::Parts> takeParts(FLFormulaValue& value)
{
    // The parts of a live range or array still belong to its value and must not be taken. Parts
    // that are reused still hold their old elements, so callers have to resize and overwrite them.
    const bool isFree = value.kind != FLValueKind::range && value.kind != FLValueKind::array && value.parts;
    return isFree ? std::move(value.parts) : std::make_unique<FLFormulaValue::Parts>();
}

// Depends on the order of FLValueKind: range and the kinds behind it can't be ends. Integers are
// refused too, so whole numbers have to arrive here as numbers.
static bool canEndRange(FLValueKind kind)
{
    return kind != FLValueKind::none && kind != FLValueKind::integer && kind != FLValueKind::boolean
        && kind < FLValueKind::range;
}

// Replaces one or two values on top of the stack by a range. The low end is pushed before the high
// one, and an end that the flags declare missing is not on the stack at all.
bool FLFormulaEvaluator::makeRange(std::uint8_t flags)
{
    bool hasLow = !(flags & rangeFlags::noLow);
    bool hasHigh = !(flags & rangeFlags::noHigh);
    if (!hasLow && !hasHigh)
        return raiseWrongKind();
    FLFormulaValue* high = m_top;
    // With a single end both pointers name the same slot, so the checks below hold for either
    // case.
    FLFormulaValue* low = hasLow && hasHigh ? high - 1 : high;
    if (!canEndRange(low->kind) || low->kind != high->kind)
        return raiseWrongKind();

    // A null date opens its end of the range. Two null dates thus give a range open on both sides,
    // which the flags alone may not ask for.
    hasLow = hasLow && !low->isNullDate();
    hasHigh = hasHigh && !high->isNullDate();
    auto parts = takeParts(*low);
    parts->elementKind = low->kind;
    parts->flags =
        (flags & rangeFlags::bothIncluded) | (hasLow ? 0 : rangeFlags::noLow) | (hasHigh ? 0 : rangeFlags::noHigh);
    parts->elements.resize(2);
    // Both elements get a default first, so that a missing end doesn't show a value left over in
    // reused parts. The type has to be read before the swaps change the slot.
    if (!hasLow || !hasHigh)
        parts->elements[0] = parts->elements[1] = defaultValueOf(typeOfValue(*low));
    if (hasHigh)
        std::swap(parts->elements[1], *high);
    if (hasLow)
        std::swap(parts->elements[0], *low);

    // Drops the one or two ends. The push then reuses the slot of the lowest, so the stack doesn't
    // grow.
    m_top = low - 1;
    push(FLValueKind::range).parts = std::move(parts);
    return true;
}

// Builds the parts of an array from values that must all be of the kind that the type asks for. On
// success the values are swapped out of the given elements; on failure the result is null, the
// error is raised and the elements are untouched.
std::unique_ptr<FLFormulaValue::Parts> FLFormulaEvaluator::collectElements(
    FLType type, std::span<FLFormulaValue> elements)
{
    const auto refuse = [this] {
        raiseWrongKind();
        return nullptr;
    };
    if (!isArrayType(type) || m_run->error.failed())
        return refuse();
    const FLFormulaValue* first = elements.empty() ? nullptr : &elements.front();
    FLValueKind elementKind = kindOfType(elementTypeOf(type));
    FLValueKind rangeElementKind = elementKind == FLValueKind::range ? kindOfType(baseTypeOf(type)) : FLValueKind::none;
    // Whole number literals are treated as numbers if all values are.
    if (first && elementKind == FLValueKind::number && first->kind == FLValueKind::integer)
        elementKind = FLValueKind::integer;
    if (first && rangeElementKind == FLValueKind::number && first->kind == FLValueKind::range
        && first->parts->elementKind == FLValueKind::integer)
        rangeElementKind = FLValueKind::integer;
    for (const FLFormulaValue& value : elements) {
        if (value.kind != elementKind
            || (elementKind == FLValueKind::range && value.parts->elementKind != rangeElementKind))
            return refuse();
    }

    auto parts = first ? takeParts(elements.front()) : std::make_unique<FLFormulaValue::Parts>();
    parts->elementKind = elementKind;
    parts->rangeElementKind = rangeElementKind;
    parts->elements.resize(elements.size());
    // Swapping hands the old contents of reused parts back to the slots, so that their memory is
    // not lost.
    std::ranges::swap_ranges(parts->elements, elements);
    return parts;
}

bool FLFormulaEvaluator::makeArray(FLType type, int count)
{
    // Has to come before the conversion to an unsigned size. A count of 0 is valid and pushes an
    // empty array.
    if (count < 0)
        return raiseWrongKind();
    // For three elements the span starts at m_top - 2. The slots are popped only after their
    // values were taken, so a refused array leaves them on the stack.
    auto parts = collectElements(type, {m_top - count + 1, static_cast<std::size_t>(count)});
    if (!parts)
        return false;
    popValues(count);
    push(FLValueKind::array).parts = std::move(parts);
    return true;
}

// --- Fields

template <typename T>
static T read(const void* buffer)
{
    T value;
    // Copying bytes avoids any demand on the alignment of the buffer.
    std::memcpy(&value, buffer, sizeof value);
    return value;
}

bool FLFormulaEvaluator::pushFieldBytes(RDValueType type, const void* buffer)
{
    switch (type) {
    case RDValueType::int8s:
        // Whole numbers of fields become numbers in hundredths, not integers: 12 is pushed as
        // 1200.
        pushNumber(flTimes100(read<std::int8_t>(buffer)));
        return true;
    case RDValueType::int8u:
        pushNumber(flTimes100(read<std::uint8_t>(buffer)));
        return true;
    case RDValueType::int16s:
        pushNumber(flTimes100(read<std::int16_t>(buffer)));
        return true;
    case RDValueType::int16u:
        pushNumber(flTimes100(read<std::uint16_t>(buffer)));
        return true;
    case RDValueType::int32s:
        pushNumber(flTimes100(read<std::int32_t>(buffer)));
        return true;
    case RDValueType::int32u:
        pushNumber(flTimes100(read<std::uint32_t>(buffer)));
        return true;
    case RDValueType::number:
        // Doubles are taken as they are, since numbers and currency amounts already come in
        // hundredths.
        pushNumber(read<double>(buffer));
        return true;
    case RDValueType::currency:
        pushNumber(read<double>(buffer), FLValueKind::currency);
        return true;
    case RDValueType::boolean:
        pushBoolean(read<std::int16_t>(buffer) != 0);
        return true;
    case RDValueType::date:
        pushDate(read<std::int32_t>(buffer));
        return true;
    case RDValueType::time:
        pushTime(read<std::int32_t>(buffer));
        return true;
    case RDValueType::dateTime: {
        auto [date, time] = read<std::array<std::int32_t, 2>>(buffer);
        pushDateTime(date, time);
        return true;
    }
    case RDValueType::string:
    case RDValueType::transientMemo:
    case RDValueType::persistentMemo:
        // The length is found by the terminating zero, which the buffer must therefore contain.
        pushString(static_cast<const char16_t*>(buffer)); // which may be longer than the result of a formula
        return true;
    default:
        return raiseWrongKind();
    }
}

// A null value becomes the default of its type if the formula converts nulls. Otherwise nothing is
// pushed and hasNoValue is set while the call still succeeds, so callers must test both. The flag
// is never reset here and has to start as false.
bool FLFormulaEvaluator::pushValueOf(const FLField& field, const void* bytes, bool& hasNoValue)
{
    if (bytes)
        return pushFieldBytes(field.getValueType(), bytes);
    if (m_run->formula && m_run->formula->convertsNulls())
        pushDefaultValue(fieldFormulaType(field));
    else
        hasNoValue = true;
    return !m_run->error.failed();
}

// A list of values becomes an array, pairs of them become ranges.
bool FLFormulaEvaluator::pushFieldValues(FLRecord record, FLField& field, bool& hasNoValue)
{
    FLFieldValues list;
    if (const KTCode code = m_interface.getFieldValues(record, field, list); code.failed())
        return raiseReceivedError(code);
    if (list.values.empty())
        return pushValueOf(field, nullptr, hasNoValue);

    // Marks where to return to if a null turns up after the low end of a range was pushed.
    FLFormulaValue* bottom = m_top;
    std::vector<FLFormulaValue> elements;
    bool hasNull = false;
    auto pushListed = [&](std::size_t index) {
        const void* bytes = nullptr;
        if (const KTCode code = list.values[index]->getValueBuffer(bytes); code.failed())
            return raiseReceivedError(code);
        // Once a null was met nothing more is pushed, but the call still succeeds, as a null is
        // not an error.
        hasNull |= !bytes;
        return hasNull || pushFieldBytes(field.getValueType(), bytes);
    };
    const bool holdsRanges = field.holdsRanges();
    // Ranges take two places each, so six values make three ranges.
    std::size_t count = holdsRanges ? list.values.size() / 2 : list.values.size();
    if (!field.holdsMultipleValues())
        count = std::min<std::size_t>(count, 1);
    for (std::size_t i = 0; i < count; ++i) {
        if (!holdsRanges) {
            if (!pushListed(i))
                return false;
        } else {
            // A range without flags of its own includes both ends. An open end is not read but
            // keeps its place in the list: the second range has places 2 and 3 in any case.
            const std::uint8_t flags = i < list.flags.size() ? list.flags[i] : rangeFlags::bothIncluded;
            if (!(flags & rangeFlags::noLow) && !pushListed(2 * i))
                return false;
            if (!(flags & rangeFlags::noHigh) && !pushListed(2 * i + 1))
                return false;
            if (!hasNull && !makeRange(flags))
                return false;
        }
        if (hasNull) { // then the field as a whole is null
            m_top = bottom;
            return pushValueOf(field, nullptr, hasNoValue);
        }
        // Each finished element leaves the stack at once, so a long list needs no more than two
        // slots at a time.
        if (field.holdsMultipleValues())
            elements.push_back(std::move(*m_top--));
    }
    if (!field.holdsMultipleValues())
        return true;
    auto parts = collectElements(fieldFormulaType(field), elements);
    if (!parts)
        return false;
    push(FLValueKind::array).parts = std::move(parts);
    return true;
}

bool FLFormulaEvaluator::pushFieldValue(FLRecord record, FLField& field, bool& hasNoValue)
{
    if (field.holdsMultipleValues() || field.holdsRanges())
        return pushFieldValues(record, field, hasNoValue);
    const void* bytes = nullptr;
    // Stays in scope until pushValueOf has copied the bytes.
    KTRef<FLDataValue> holder;
    if (const KTCode code = m_interface.getFieldBytes(record, field, bytes, holder); code.failed())
        return raiseReceivedError(code);
    return pushValueOf(field, bytes, hasNoValue);
}

// --- Errors

bool FLFormulaEvaluator::raiseWrongKind() { return raiseError(codes::errorInFormulaCode); }

bool FLFormulaEvaluator::raiseError(KTCode code, const KTString& argument)
{
    return raiseErrorAt(code, m_run->textStart, m_run->textEnd, argument);
}

bool FLFormulaEvaluator::raiseErrorAt(
    KTCode code, std::uint32_t textStart, std::uint32_t textEnd, const KTString& argument)
{
    // An earlier error of the run becomes the cause of the new one. During a description only the
    // code is set, which keeps an error there from starting another description.
    const KTCode cause = std::exchange(m_run->error, code);
    // An error that occurs while the state is described, such as in a field's value, becomes part of the description.
    if (!m_isReporting) {
        // Describing the state reads fields and may change the error chain. Restoring it lets the
        // new entry continue what was there before.
        const KTErrorChain errors = GetKTErrorChain();
        std::vector<FLErrorContextItem> state = describeState();
        SetKTErrorChain(errors);
        m_run->error = recordFormulaError(code, m_run->formula, textStart, textEnd, cause, argument, std::move(state));
    }
    return false;
}

bool FLFormulaEvaluator::raiseReceivedError(KTCode code)
{
    // Continues the chain in which the error was recorded, without what was added on the way here: a thousand formulas
    // may use each other, and the reader needs the first and the last. An entry of this formula itself is one of an
    // earlier run.
    std::shared_ptr<const KTErrorInfo> entry = GetKTErrorChain().getNewest();
    // Finds the newest entry with this code, then the oldest of the unbroken series that shares
    // it. For the codes C, A, A, B from newest to oldest and a received A, the chain is cut to the
    // second A and B.
    while (entry && entry->getCode() != code)
        entry = entry->getPrevious();
    while (entry && entry->getPrevious() && entry->getPrevious()->getCode() == code)
        entry = entry->getPrevious();
    auto inFormula = dynamic_cast<const FLFormulaErrorInfo*>(entry.get());
    if (entry && !(inFormula && inFormula->getFormula() == m_run->formula)) {
        SetKTErrorChain(KTErrorChain(entry));
        // raiseError takes this code as the cause, which links the new entry to the shortened
        // chain. If no entry was found, or it is one of this formula, the link is not made.
        m_run->error = code;
    }
    return raiseError(code);
}

bool FLFormulaEvaluator::raiseAtArgument(
    KTCode text, std::initializer_list<KTMessageArgument> inserts, int argument, int argumentCount)
{
    const KTString message = KTString::fromMessage(text, inserts);
    // Arguments count from 1 and must still lie on the stack: the second of three is at depth 1.
    // Its own span is reported, so the message points at the argument and not at the whole call.
    const FLFormulaValue& value = peekValue(argumentCount - argument);
    return raiseErrorAt(codes::argumentMessage, value.textStart, value.textEnd, message);
}

bool FLFormulaEvaluator::raiseArgumentError(std::u16string_view function, int argument, int argumentCount)
{
    return raiseAtArgument(codes::argumentOutOfRange, {argument, function}, argument, argumentCount);
}

bool FLFormulaEvaluator::raiseArgumentOrderError(std::u16string_view function, int first, int second, int argumentCount)
{
    // The error is placed at the first of the two arguments; the second is only named in the
    // message.
    return raiseAtArgument(codes::argumentMustBeEarlier, {function, first, second}, first, argumentCount);
}

bool FLFormulaEvaluator::raiseArgumentSizeError(std::u16string_view function, int first, int second, int argumentCount)
{
    return raiseAtArgument(codes::argumentMustBeSmaller, {function, first, second}, first, argumentCount);
}

// What the reader of the message sees beside it: fields, variables and the values that lie on the stack.
std::vector<FLErrorContextItem> FLFormulaEvaluator::describeState()
{
    using Kind = FLErrorContextItem::Kind;
    std::vector<FLErrorContextItem> items;
    const FLCompiledFormula* compiled = m_run->formula ? m_run->formula->getCompiled() : nullptr;
    FLFormulaValue* top = m_top;
    // Loading fields may overwrite the run's error and move the top, so both are put back before
    // variables and stack values are read.
    const Run run = *m_run;
    if (compiled) {
        const KTValueScope reporting(m_isReporting, true);
        for (const FLFieldUse& field : compiled->fields) {
            if (field->getFieldKind() == FLFieldKind::customFunction)
                continue;
            bool hasNoValue = false;
            // A push that found the stack full went to the spare slot and left m_top unchanged.
            // Without the last test the value below would be shown as that of the field.
            const bool isThere = pushFieldValue(FLRecord::current, *field, hasNoValue) && !hasNoValue && m_top > top;
            items.push_back({field->getFormulaForm(), isThere ? m_top->toLiteral() : u"<null>", Kind::field});
            m_top = top;
        }
    }
    *m_run = run;

    for (std::size_t i = 0; i < m_run->variables.size(); ++i) {
        const FLFormulaVariable& variable = *m_run->variables[i];
        // Locals are stored in the run under the same index as their variable; the others are
        // looked up in the shared set.
        const FLFormulaValue* value =
            variable.getScope() == FLScope::local ? m_run->variableValues[i] : getVariableValues().findValue(variable);
        items.push_back({variable.getName(), value ? value->toLiteral() : u"<null>", Kind::variable});
    }

    const std::u16string_view text = m_run->formula ? m_run->formula->getFormulaText().view() : std::u16string_view();
    // Goes from the newest value down to the first of this run, leaving out those of formulas that
    // wait for its result.
    for (const FLFormulaValue* value = m_top; value >= m_run->frame; --value) {
        const std::size_t start = std::min<std::size_t>(value->textStart, text.size());
        KTString name = text.substr(start, std::max(value->textEnd, value->textStart) - value->textStart);
        KTString literal = value->toLiteral();
        // A constant such as 5, whose text equals its value, tells the reader nothing, and a name
        // that is already listed as a field, variable or earlier value is not repeated.
        if (name != literal && std::ranges::find(items, name, &FLErrorContextItem::name) == items.end())
            items.push_back({std::move(name), std::move(literal), Kind::subexpression});
    }
    return items;
}
