// Functions whose values come from the report that runs: records, clock, calendar, the object being formatted. And
// those that select one of their arguments.
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/base/FLSpecialField.h"
#include "ktlib/calendar/KTDateRanges.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "values/FLNumbers.h"

// --- Records

static bool inRepeatedGroupHeader(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    // Functions without arguments only add their result to the stack. A handler returns true when
    // it is done, and otherwise what raising the error returned.
    evaluator.pushBoolean(evaluator.getInterface().isInRepeatedGroupHeader());
    return true;
}

static bool onFirstRecord(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    evaluator.pushBoolean(evaluator.getInterface().isOnFirstRecord());
    return true;
}

static bool onLastRecord(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    evaluator.pushBoolean(evaluator.getInterface().isOnLastRecord());
    return true;
}

static bool drillDownGroupLevel(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    KTResult<std::uint16_t> level = evaluator.getInterface().getDrillDownGroupLevel();
    // Codes that come from the report are passed on through raiseReceivedError, whereas errors
    // found here are raised with a code chosen here.
    if (level.failed())
        return evaluator.raiseReceivedError(level.code());
    // Numbers pushed in this file go through flTimes100 first; pushNumber isn't given the bare
    // value.
    evaluator.pushNumber(flTimes100(*level));
    return true;
}

// HierarchyLevel and CountHierarchicalChildren
static bool hierarchy(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // The argument stays on the stack until the answer is known and is popped just before the
    // result is pushed.
    std::optional<std::int32_t> group = evaluator.getInteger(0);
    if (!group)
        return evaluator.raiseError(codes::badNumberPicture);
    const bool asksForLevel = call.id == FLFunctionId::HierarchyLevel;
    KTResult<std::int32_t> answer = asksForLevel ? evaluator.getInterface().getHierarchyLevel(*group)
                                                 : evaluator.getInterface().countHierarchicalChildren(*group);
    if (answer.failed())
        return evaluator.raiseReceivedError(answer.code());
    evaluator.popValues(1);
    // The interface counts levels from 0 and the formula from 1, so an answer of 0 becomes level
    // 1, but a count of 0 children stays 0. Adding 1.0 makes the sum a double, which can't
    // overflow as an integer could.
    evaluator.pushNumber(flTimes100(asksForLevel ? *answer + 1.0 : *answer));
    return true;
}

// --- The clock, which is frozen during a run

static bool currentDate(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    evaluator.pushDate(evaluator.getInterface().getPrintDate());
    return true;
}

static bool currentTime(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    evaluator.pushTime(evaluator.getInterface().getPrintTime());
    return true;
}

static bool currentDateTime(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    // Takes both parts from where CurrentDate and CurrentTime take theirs, so the three agree
    // within a run.
    FLFormulaInterface& interface = evaluator.getInterface();
    evaluator.pushDateTime(interface.getPrintDate(), interface.getPrintTime());
    return true;
}

static bool timer(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    // The same time that currentTime pushes, but as a number.
    evaluator.pushNumber(flTimes100(evaluator.getInterface().getPrintTime()));
    return true;
}

static bool dateRange(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // One handler serves a whole row of ids. The distance from WeekToDateFromSun, which has index
    // 0, selects the function, so the table must have the same order as the ids.
    auto index = static_cast<std::size_t>(call.id) - static_cast<std::size_t>(FLFunctionId::WeekToDateFromSun);
    const auto findRange = getDateRangeFunctions()[index];
    KTDate low = noDate, high = noDate;
    if (!findRange(evaluator.getInterface().getPrintDate(), low, high))
        return evaluator.raiseError(codes::yearOutOfRange);
    // The lower end goes first; makeRange then joins the two dates into one value that includes
    // both ends.
    evaluator.pushDate(low);
    evaluator.pushDate(high);
    return evaluator.makeRange(rangeFlags::bothIncluded);
}

// --- The business calendar

// The date of the report: that of its special field, which a report can set, else today's.
static KTResult<std::int32_t> getReportDate(FLFormulaInterface& interface)
{
    // TRY leaves the function with the error if the field can't be had, so today's date doesn't
    // hide a failure. It is used only if there is no field or the field has no bytes.
    const FLFieldUse field(TRY(interface.getSpecialVarField(FLSpecialField::printDate)));
    const void* bytes = nullptr;
    // Declared outside the condition so that it lives until the bytes have been copied.
    KTRef<FLDataValue> holder;
    if (field)
        TRY(interface.getFieldBytes(FLRecord::current, *field, bytes, holder));
    std::int32_t date = GetTodayDate();
    // Copied rather than cast, because nothing is known here about the alignment of the bytes.
    if (bytes)
        std::memcpy(&date, bytes, sizeof date);
    return date;
}

static bool nextNBusinessDays(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    constexpr std::int32_t daysOfAllYears = 3652059;
    constexpr std::size_t mostValues = 32320;
    FLFormulaInterface& interface = evaluator.getInterface();
    if (!interface.hasBusinessCalendar())
        return evaluator.raiseError(codes::noBusinessCalendar);
    std::optional<std::int32_t> count = evaluator.getInteger(0);
    // Zero is refused like a negative count or an argument that isn't an integer.
    if (!count || *count < 1)
        return evaluator.raiseError(codes::dayCountOutOfRange);
    // Checked before the calendar is asked, so it never has to look for an absurd number of days.
    if (*count > daysOfAllYears)
        return evaluator.raiseError(codes::outsideBusinessCalendar);
    KTResult<std::int32_t> start = getReportDate(interface);
    if (start.failed())
        return evaluator.raiseReceivedError(start.code());

    std::vector<std::int32_t> dates;
    const KTCode code = interface.getNextBusinessDays(*start, *count, dates);
    // Only this code reaches the formula unchanged; other failures of the calendar are reported as
    // one common error.
    if (code == codes::notImplemented)
        return evaluator.raiseReceivedError(code);
    if (code.failed())
        return evaluator.raiseError(codes::businessCalendarFailed);
    // Fewer dates than requested mean that the calendar ends too early.
    if (dates.size() != static_cast<std::size_t>(*count))
        return evaluator.raiseError(codes::outsideBusinessCalendar);
    // Comes after the check for completeness. For 40000 days, a calendar that is too short is
    // reported as such, and one that delivers them all leads to this error.
    if (dates.size() > mostValues)
        return evaluator.raiseError(codes::formulaTooComplex);

    std::vector<FLFormulaValue> elements;
    elements.reserve(dates.size());
    for (const std::int32_t date : dates)
        elements.push_back(FLFormulaValue::ofDate(date));
    // The argument goes only now that nothing can fail any more, and one array of dates takes its
    // place.
    evaluator.popValues(1);
    evaluator.push(FLFormulaValue::ofArray(std::move(elements), FLValueKind::date));
    return true;
}

static bool isBusinessDay(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    FLFormulaInterface& interface = evaluator.getInterface();
    if (!interface.hasBusinessCalendar())
        return evaluator.raiseError(codes::noBusinessCalendar);
    const std::int32_t date = evaluator.getDate(0);
    // Without a date the answer is false, and the calendar isn't asked.
    KTResult<bool> answer = date == noDate ? KTResult<bool>(false) : interface.isBusinessDay(date);
    if (answer.failed()) {
        // Unlike nextNBusinessDays, this reports other failures as a date outside the calendar.
        return answer.code() == codes::notImplemented ? evaluator.raiseReceivedError(answer.code())
                                                      : evaluator.raiseError(codes::outsideBusinessCalendar);
    }
    evaluator.popValues(1);
    evaluator.pushBoolean(*answer);
    return true;
}

// --- The object being formatted. What isn't there gives no value.

static bool pushValue(FLFormulaEvaluator& evaluator, FLFunctionCall& call, FLDataValue* value, RDValueType type)
{
    // Keeps a reference until the end, as the buffer is still read after the arguments are popped.
    const KTRef<FLDataValue> held(value);
    const void* buffer = nullptr;
    if (value) {
        if (const KTCode code = value->getValueBuffer(buffer); code.failed())
            return evaluator.raiseReceivedError(code);
    }
    // No value at all and a value without a buffer are treated alike: the flag is set, the
    // arguments are popped, nothing is pushed, and the call still succeeds.
    call.hasNoValue = !buffer;
    evaluator.popValues(call.argumentCount);
    return !buffer || evaluator.pushFieldBytes(type, buffer);
}

static RDValueType typeOf(const FLDataValue* value)
{
    // Both a missing value and one without a field definition give `none`.
    FLField* field = value ? value->getFieldDefinition() : nullptr;
    return field ? field->getValueType() : RDValueType::none;
}

// A group that stands for several values has its name as its value, which is none for a formula that expects no text.
static bool pushGridValue(
    FLFormulaEvaluator& evaluator, FLFunctionCall& call, std::u16string_view name, RDValueType type)
{
    FLDataValue* value = evaluator.getInterface().findGridValue(evaluator.getContext().grid, name);
    // Where a number is expected, a value with a text type is replaced with null, which pushValue
    // turns into no value. An expected type of `none` isn't text either, so it has the same
    // effect.
    const bool isMisfit = isTextType(typeOf(value)) && !isTextType(type);
    return pushValue(evaluator, call, isMisfit ? nullptr : value, type);
}

static bool defaultAttribute(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    FLDataValue* value = evaluator.getContext().defaultAttribute;
    const RDValueType type = typeOf(value);
    // A missing value passes and ends as no value; one that is present must have one of these
    // three types.
    if (value && type != RDValueType::number && type != RDValueType::boolean && type != RDValueType::string)
        return evaluator.raiseError(codes::errorInFormulaCode);
    return pushValue(evaluator, call, value, type);
}

static bool currentFieldValue(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLEvaluationContext& context = evaluator.getContext();
    FLField* formatted = evaluator.getFormula().getFormattedField();
    // The group matters only if there is a current value and a formatted field. Otherwise the name
    // is empty, and the value is taken as it is, with its own type.
    const KTString gridGroup = context.currentFieldValue && formatted ? formatted->getGridGroupName() : KTString();
    if (gridGroup.isEmpty())
        return pushValue(evaluator, call, context.currentFieldValue, typeOf(context.currentFieldValue));

    // A name was found, so `formatted` can't be null here. The expected type is that of the
    // condition field, not of the value.
    const FLField* condition = formatted->getConditionField();
    return pushGridValue(evaluator, call, gridGroup, condition ? condition->getValueType() : RDValueType::none);
}

static bool gridRowColumnValue(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    FLGridContext* grid = evaluator.getContext().grid;
    // The view may refer to text on the stack. That is no problem, since pushValue pops the
    // argument only after the name has been looked up.
    const std::u16string_view name = evaluator.getString(0);
    // Outside a grid there is no value, which isn't an error, unlike a name whose type can't be
    // determined.
    if (!grid)
        return pushValue(evaluator, call, nullptr, RDValueType::none);
    RDValueType type = RDValueType::none;
    if (!evaluator.getInterface().getGridValueType(evaluator.getFormula().getOwnerObject(), name, type))
        return evaluator.raiseError(codes::errorInFormulaCode);
    return pushGridValue(evaluator, call, name, type);
}

// --- Selection

static bool iif(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    // Values are read by their distance from the top, where 0 is the last argument, but
    // keepArgument numbers arguments from 1 at the first. So getBoolean(2) reads the condition,
    // and 2 or 3 is the result to keep. Both results have been computed by then.
    evaluator.keepArgument(3, evaluator.getBoolean(2) ? 2 : 3);
    return true;
}

// Nothing was selected: the default of the type that one of the arguments has.
static bool pushDefaultOf(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument)
{
    // `argument` counts from 1 at the first: of four arguments, number 2 lies 2 below the top. The
    // type must be read before the values are popped.
    const FLType type = typeOfValue(evaluator.peekValue(call.argumentCount - argument));
    evaluator.popValues(call.argumentCount);
    evaluator.pushDefaultValue(type);
    return true;
}

static bool choose(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // Noise is taken off first, so that an index which arithmetic left a little below 3 isn't
    // rounded down to 2.
    const double index = std::floor(flWithoutNoise(evaluator.getNumber(call.argumentCount - 1)));
    // Written as a negation so that a NaN, which fails both comparisons, gets the default as well.
    // With four arguments there are three choices: 1 to 3 are valid, 0 and 4 aren't.
    if (!(index >= 1 && index < call.argumentCount))
        return pushDefaultOf(evaluator, call, 2);
    // The index itself is argument 1, so choice 2 is argument 3.
    evaluator.keepArgument(call.argumentCount, static_cast<int>(index) + 1);
    return true;
}

static bool switchFunction(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // Conditions are the arguments 1, 3, 5 and so on, each followed by its value, and the first
    // true one wins. A last condition without a value is never read: of five arguments, only 1 and
    // 3 are tested.
    for (int condition = 1; condition < call.argumentCount; condition += 2) {
        if (evaluator.getBoolean(call.argumentCount - condition)) {
            evaluator.keepArgument(call.argumentCount, condition + 1);
            return true;
        }
    }
    // Argument 2 is the first value, so its type decides the default.
    return pushDefaultOf(evaluator, call, 2);
}

std::span<const FLFunctionRow> getReportFunctions()
{
    using enum FLFunctionId;
    // Built at the first call and kept for good, so the returned span stays valid.
    static const std::vector<FLFunctionRow> functions = [] {
        std::vector<FLFunctionRow> rows {
            {InRepeatedGroupHeader, inRepeatedGroupHeader},
            {OnFirstRecord, onFirstRecord},
            {OnLastRecord, onLastRecord},
            {DrillDownGroupLevel, drillDownGroupLevel},
            {HierarchyLevel, hierarchy},
            {CountHierarchicalChildren, hierarchy},
            {CurrentDate, currentDate},
            {CurrentTime, currentTime},
            {CurrentDateTime, currentDateTime},
            {Timer, timer},
            {NextNBusinessDays, nextNBusinessDays},
            {IsBusinessDay, isBusinessDay},
            {DefaultAttribute, defaultAttribute},
            {CurrentFieldValue, currentFieldValue},
            {GridRowColumnValue, gridRowColumnValue},
            {IIf, iif},
            {Choose, choose},
            {Switch, switchFunction},
        };
        // Includes both ends. Ids declared between these two are all given to dateRange, which
        // needs a function in its table for each.
        for (auto id = static_cast<std::uint16_t>(WeekToDateFromSun); id <= static_cast<std::uint16_t>(LastYearYTD);
             ++id)
            rows.push_back({static_cast<FLFunctionId>(id), dateRange});
        return rows;
    }();
    return functions;
}
