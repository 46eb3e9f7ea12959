// All functions and constants of the language, in the order of their ids.
#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/checker/FLFunctionSignature.h"

#include <numbers>

// What arguments must be, besides what operands must be, too.
namespace wanted {

using Change = FLRequirement::Change;

// Takes the same types as aNumber and reports the same fault, but also asks for a change to an
// integer. Round, Truncate, RoundUp, ToText, ToWords and ReplicateString use it, whereas Mid, Left
// and Right pass their numbers on as plain aNumber.
static constexpr FLRequirement aWhole {aNumber.types, aNumber.message, aNumber.types, Change::toInteger};
// Accepts what aDay accepts, but asks for a change to a date-time, so DateAdd, DateDiff, DatePart
// and ShiftDateTime have one form to deal with. Year, Month and Day use aDay itself and do without
// the change.
static constexpr FLRequirement aMoment {aDay.types, aDay.message, aDay.types, Change::toDateTime};
// A time or a date-time, without any change, so Hour, Minute, Second and ToText have to cope with
// both. A date alone isn't accepted.
static constexpr FLRequirement aClock {{time, dateTime}, codes::timeRequired};
// Only for the shorter way to call VDB. Its sixth argument is either a number, which a boolean may
// follow as the seventh, or this boolean as the last one. The final true sets it apart from
// aBoolean, which VDB takes in seventh place.
static constexpr FLRequirement aFinalBoolean {{boolean}, codes::booleanRequired, {}, Change::none, true};

// Plain numbers only, for the rates of FVSchedule. An array of currency amounts is refused here,
// unlike with amounts.
static constexpr FLRequirement numbers {{numberArray}, codes::numberArrayRequired};
// For series of payments, as in IRR, MIRR, NPV, XIRR and XNPV. Both kinds of arrays are taken as
// they are, without a change to one of them.
static constexpr FLRequirement amounts {{numberArray, currencyArray}, codes::numberOrCurrencyArrayRequired};
// The days that belong to the amounts of XIRR and XNPV. Like aMoment it asks for a change, here of
// a whole array, so an array of dates is accepted as well as one of date-times.
static constexpr FLRequirement moments {
    {dateArray, dateTimeArray}, codes::dateTimeArrayRequired, {}, Change::toDateTime};
// For Filter and Join, which work on the elements of an array. A single string isn't accepted in
// its place.
static constexpr FLRequirement texts {{stringArray}, codes::stringArrayRequired};
// Named by the first and the last array type, so it relies on the order of FLType: a new array
// type has to go between these two to be accepted by UBound.
static constexpr FLRequirement anArray {FLTypeSet::between(numberArray, stringRangeArray), codes::arrayRequired};

// Texts among other kinds, and without the hint that arrays must be subscripted.
static constexpr FLRequirement onlyText {{string}, codes::stringRequired, {}};
// For IsDate, IsTime and IsDateTime. The third member is left out here and keeps its default,
// while the requirements that pass empty braces for it clear it.
static constexpr FLRequirement numberOrText {{number, string}, codes::stringRequired};
// What CCur converts. Currency is in the set, too, so converting an amount that is one already is
// no error.
static constexpr FLRequirement amountOrText {{number, currency, string}, codes::stringRequired};
// What ToNumber converts. It takes booleans as well, which CCur doesn't.
static constexpr FLRequirement convertible {{number, currency, boolean, string}, codes::stringRequired};
// The kinds of ToText that have no further arguments: after a string or a boolean, neither places
// nor a picture may follow.
static constexpr FLRequirement textOrBoolean {{string, boolean}, codes::stringRequired};
// The last of the three signatures of CDate, for a single argument that isn't a number. A
// date-time is accepted along with a date.
static constexpr FLRequirement dayOrText {{date, dateTime, string}, codes::dateTimeRequired, {}};
// The same for CTime: a time is accepted instead of a date, and a date-time with either.
static constexpr FLRequirement clockOrText {{time, dateTime, string}, codes::dateTimeRequired, {}};
// The last signature of CDateTime. A date is missing here because the signature before it takes
// one, alone or with a time after it.
static constexpr FLRequirement dateTimeOrText {{dateTime, string}, codes::dateRequired, {}};

// What the first argument of conversions is among; its kind decides about the others.
static constexpr FLRequirement forDate {{}, codes::dateTimeRequired};
// Has no types of its own, so no argument could meet it directly. It serves only as the group in
// among, for the signatures of CDateTime that start with a number or a date.
static constexpr FLRequirement forDateTime {{}, codes::dateRequired};
// The group for the first argument of ToText, whose signatures start with an amount, a string or
// boolean, a date, or a time or date-time. Its own types are empty, and number and currency are
// given just as the third member.
static constexpr FLRequirement forText {{}, codes::scalarRequired, {number, currency}};
// The second argument of ToText after an amount decides which of two signatures applies. In
// ToText(1.5, 2) it is a number, and up to two strings may follow. In ToText(1.5, "0.00", 2) it is
// a string, and a number comes next, then up to two strings.
static constexpr FLRequirement placesOrPicture {{}, codes::stringRequired, {number}};

} // namespace wanted

// Gives the signatures of a function as one run of the table, or an empty span if it has none. In
// a line without its own check, the dependencies decide how long a result lasts: Abs has none and
// lasts always, CurrentDate lasts for a run, and OnFirstRecord, which needs printTime, has no
// constancy. Only printTime, randomNumbers and currentDate count for this. CurrentTime and Timer
// therefore list currentDate besides currentTime; without it their results would pass as lasting
// always.
std::span<const FLFunctionSignature> FLFormulaChecker::getSignatures(FLFunctionId id)
{
    using namespace wanted;
    using enum FLFunctionId;
    using enum FLType;
    using enum FLDependency;

    // Stands in the place of the result where the function gives back what it got: Abs of a
    // currency amount is a currency amount, and Abs of a number is a number. Functions that give a
    // fixed type, such as Sgn, name it instead.
    constexpr FLType asFirst = FLType::none;
    // A line with its own check has no list of arguments: the counts stay 0 and the result none,
    // so these fields say nothing about how the function may be called. Without a third entry, as
    // for the three functions here, the constancy is none.
    constexpr auto evaluationTime = &FLFormulaChecker::checkEvaluationTimeCall;
    // Shared by the functions that refer to the current, previous or next record and by
    // EvaluateAfter. None of them names a constancy, so none of their results is taken as lasting.
    constexpr auto recordValue = &FLFormulaChecker::checkRecordCall;
    // For Choose, IIf and Switch. They are marked as lasting always, because the choice itself
    // adds nothing that changes from one record to the next.
    constexpr auto choice = &FLFormulaChecker::checkChoiceCall;
    // For the four questions about the ends of a range. They depend on their argument alone and
    // are marked as lasting always.
    constexpr auto bound = &FLFormulaChecker::checkBoundCall;
    // Serves all the summary functions, but not with one constancy: those from Sum to
    // DistinctCount are marked as lasting always, while those from Correlation on leave it out and
    // get none. A new summary function has to choose between the two.
    constexpr auto summary = &FLFormulaChecker::checkSummaryCall;
    // For the three functions about alerts, which have no constancy.
    constexpr auto alert = &FLFormulaChecker::checkAlertCall;

    // The function, what it gives, how many arguments it needs at least, all that it takes, and what it depends on.
    static constexpr FLFunctionSignature signatures[] = {
        {BeforeReadingRecords, evaluationTime},
        {WhileReadingRecords, evaluationTime},
        {WhilePrintingRecords, evaluationTime},
        {EvaluateAfter, recordValue},
        {PreviousValue, recordValue},
        {NextValue, recordValue},
        {PreviousIsNull, recordValue},
        {IsNull, recordValue},
        {NextIsNull, recordValue},
        {InRepeatedGroupHeader, boolean, 0, {}, {printTime}},
        {OnFirstRecord, boolean, 0, {}, {printTime}},
        {OnLastRecord, boolean, 0, {}, {printTime}},
        {DrillDownGroupLevel, number, 0, {}, {printTime}},

        {Remainder, number, 2, {aNumber.among(anAmount), aNumber}},
        {Remainder, currency, 2, {aCurrency.among(anAmount), anAmount}},
        {Abs, asFirst, 1, {anAmount}},
        {Int, asFirst, 1, {anAmount}},
        {Sgn, number, 1, {anAmount}},
        {Sin, number, 1, {aNumber}},
        {Cos, number, 1, {aNumber}},
        {Tan, number, 1, {aNumber}},
        {Atn, number, 1, {aNumber}},
        {Sqr, number, 1, {aNumber}},
        {Exp, number, 1, {aNumber}},
        {Log, number, 1, {aNumber}},
        {Rnd, number, 0, {aNumber}, {recurring, randomNumbers}},
        {Roman, string, 1, {aNumber, aNumber}},

        {DDB, number, 4, {anAmount, anAmount, aNumber, aNumber, aNumber}},
        {FV, number, 3, {aNumber, aNumber, anAmount, anAmount, aNumber}},
        {IPmt, number, 4, {aNumber, aNumber, aNumber, anAmount, anAmount, aNumber}},
        {IRR, number, 1, {amounts, aNumber}},
        {MIRR, number, 3, {amounts, aNumber, aNumber}},
        {NPer, number, 3, {aNumber, anAmount, anAmount, anAmount, aNumber}},
        {NPV, number, 2, {aNumber, amounts}},
        {Pmt, number, 3, {aNumber, aNumber, anAmount, anAmount, aNumber}},
        {PPmt, number, 4, {aNumber, aNumber, aNumber, anAmount, anAmount, aNumber}},
        {PV, number, 3, {aNumber, aNumber, anAmount, anAmount, aNumber}},
        {Rate, number, 3, {aNumber, anAmount, anAmount, anAmount, aNumber, aNumber}},
        {SLN, number, 3, {anAmount, anAmount, aNumber}},
        {DB, number, 4, {anAmount, anAmount, aNumber, aNumber, aNumber}},
        {Effect, number, 2, {aNumber, aNumber}},
        {Nominal, number, 2, {aNumber, aNumber}},
        {CUMIPMT, number, 6, {aNumber, aNumber, anAmount, aNumber, aNumber, aNumber}},
        {CUMPRINC, number, 6, {aNumber, aNumber, anAmount, aNumber, aNumber, aNumber}},
        {FVSchedule, number, 2, {anAmount, numbers}},
        {IntRate, number, 4, {aDay, aDay, anAmount, anAmount, aNumber}},
        {CoupDayBS, number, 3, {aDay, aDay, aNumber, aNumber}},
        {CoupDaysNC, number, 3, {aDay, aDay, aNumber, aNumber}},
        {CoupDays, number, 3, {aDay, aDay, aNumber, aNumber}},
        {CoupNCD, date, 3, {aDay, aDay, aNumber}},
        {CoupPCD, date, 3, {aDay, aDay, aNumber}},
        {CoupNum, number, 3, {aDay, aDay, aNumber}},
        {DollarFR, number, 2, {aNumber, aNumber}},
        {DollarDE, number, 2, {aNumber, aNumber}},
        {ISPMT, number, 4, {aNumber, aNumber, aNumber, anAmount}},
        {XIRR, number, 2, {amounts, moments, aNumber}},
        {XNPV, number, 3, {aNumber, amounts, moments}},
        {DISC, number, 4, {aDay, aDay, anAmount, anAmount, aNumber}},
        {TBillEq, number, 3, {aDay, aDay, aNumber}},
        {TBillPrice, number, 3, {aDay, aDay, aNumber}},
        {TBillYield, number, 3, {aDay, aDay, anAmount}},
        {ACCRINT, number, 6, {aDay, aDay, aDay, aNumber, anAmount, aNumber, aNumber}},
        {ACCRINTM, number, 4, {aDay, aDay, aNumber, anAmount, aNumber}},
        {DAYS360, number, 2, {aDay, aDay, aBoolean}},
        {Received, number, 4, {aDay, aDay, anAmount, aNumber, aNumber}},
        {Duration, number, 5, {aDay, aDay, aNumber, aNumber, aNumber, aNumber}},
        {MDuration, number, 5, {aDay, aDay, aNumber, aNumber, aNumber, aNumber}},
        {Price, number, 6, {aDay, aDay, aNumber, aNumber, anAmount, aNumber, aNumber}},
        {PriceDisc, number, 4, {aDay, aDay, aNumber, anAmount, aNumber}},
        {PriceMat, number, 5, {aDay, aDay, aDay, aNumber, aNumber, aNumber}},
        {Yield, number, 6, {aDay, aDay, aNumber, anAmount, anAmount, aNumber, aNumber}},
        {YieldDisc, number, 4, {aDay, aDay, anAmount, anAmount, aNumber}},
        {YieldMat, number, 5, {aDay, aDay, aDay, aNumber, anAmount, aNumber}},
        {YearFrac, number, 2, {aDay, aDay, aNumber}},
        {AmorLINC, number, 6, {anAmount, aDay, aDay, anAmount, aNumber, aNumber, aNumber}},
        {AmorDEGRC, number, 6, {anAmount, aDay, aDay, anAmount, aNumber, aNumber, aNumber}},
        {VDB, number, 5, {anAmount, anAmount, aNumber, aNumber, aNumber, aNumber, aBoolean}},
        {VDB, number, 6, {anAmount, anAmount, aNumber, aNumber, aNumber, aFinalBoolean}},
        {OddFPrice, number, 8, {aDay, aDay, aDay, aDay, aNumber, aNumber, anAmount, aNumber, aNumber}},
        {OddFYield, number, 8, {aDay, aDay, aDay, aDay, aNumber, anAmount, anAmount, aNumber, aNumber}},
        {OddLPrice, number, 7, {aDay, aDay, aDay, aNumber, aNumber, anAmount, aNumber, aNumber}},
        {OddLYield, number, 7, {aDay, aDay, aDay, aNumber, anAmount, anAmount, aNumber, aNumber}},
        {SYD, number, 4, {anAmount, anAmount, aNumber, aNumber}},

        {Choose, choice, FLConstancy::always},
        {IIf, choice, FLConstancy::always},
        {Switch, choice, FLConstancy::always},
        {MakeArray, &FLFormulaChecker::checkMakeArrayCall, FLConstancy::call},
        {Round, asFirst, 1, {anAmount, aWhole}},
        {Truncate, asFirst, 1, {anAmount, aWhole}},
        {Ceiling, number, 1, {aNumber.among(anAmount), aNumber}},
        {Ceiling, currency, 1, {aCurrency.among(anAmount), anAmount}},
        {Floor, number, 1, {aNumber.among(anAmount), aNumber}},
        {Floor, currency, 1, {aCurrency.among(anAmount), anAmount}},
        {MRound, number, 1, {aNumber.among(anAmount), aNumber}},
        {MRound, currency, 1, {aCurrency.among(anAmount), anAmount}},
        {RoundUp, asFirst, 1, {anAmount, aWhole}},
        {HasLowerBound, bound, FLConstancy::always},
        {HasUpperBound, bound, FLConstancy::always},
        {IncludesLowerBound, bound, FLConstancy::always},
        {IncludesUpperBound, bound, FLConstancy::always},

        {Sum, summary, FLConstancy::always},
        {Average, summary, FLConstancy::always},
        {StdDev, summary, FLConstancy::always},
        {PopulationStdDev, summary, FLConstancy::always},
        {Variance, summary, FLConstancy::always},
        {PopulationVariance, summary, FLConstancy::always},
        {Maximum, summary, FLConstancy::always},
        {Minimum, summary, FLConstancy::always},
        {Count, summary, FLConstancy::always},
        {DistinctCount, summary, FLConstancy::always},
        {Correlation, summary},
        {Covariance, summary},
        {WeightedAverage, summary},
        {Median, summary},
        {PthPercentile, summary},
        {NthLargest, summary},
        {NthSmallest, summary},
        {Mode, summary},
        {NthMostFrequent, summary},
        {PercentOfSum, summary},
        {PercentOfAverage, summary},
        {PercentOfMaximum, summary},
        {PercentOfMinimum, summary},
        {PercentOfCount, summary},
        {PercentOfDistinctCount, summary},

        {CDate, date, 3, {aNumber.among(forDate), aNumber, aNumber}},
        {CDate, date, 1, {aNumber.among(forDate)}},
        {CDate, date, 1, {dayOrText}},
        {CTime, time, 3, {aNumber.among(forDate), aNumber, aNumber}},
        {CTime, time, 1, {aNumber.among(forDate)}},
        {CTime, time, 1, {clockOrText}},
        {CDateTime, dateTime, 6, {aNumber.among(forDateTime), aNumber, aNumber, aNumber, aNumber, aNumber}},
        {CDateTime, dateTime, 3, {aNumber.among(forDateTime), aNumber, aNumber}},
        {CDateTime, dateTime, 1, {aNumber.among(forDateTime)}},
        {CDateTime, dateTime, 1, {aDate.among(forDateTime), aTime}},
        {CDateTime, dateTime, 1, {dateTimeOrText}},
        {IsDate, boolean, 1, {numberOrText}},
        {IsTime, boolean, 1, {numberOrText}},
        {IsDateTime, boolean, 1, {numberOrText}},
        {MonthName, string, 1, {aNumber, aBoolean}},
        {WeekdayName, string, 1, {aNumber, aBoolean, aNumber}},
        {DateAdd, dateTime, 3, {aText, aNumber, aMoment}},
        {DateDiff, number, 3, {aText, aMoment, aMoment, aNumber}},
        {DatePart, number, 2, {aText, aMoment, aNumber, aNumber}},
        {DateSerial, date, 3, {aNumber, aNumber, aNumber}},
        {TimeSerial, time, 3, {aNumber, aNumber, aNumber}},
        {Timer, number, 0, {}, {currentDate, currentTime}},
        {Hour, number, 1, {aClock}},
        {Minute, number, 1, {aClock}},
        {Second, number, 1, {aClock}},
        {CurrentTime, time, 0, {}, {currentDate, currentTime}},
        {CurrentDate, date, 0, {}, {currentDate}},
        {CurrentDateTime, dateTime, 0, {}, {currentDate, currentTime}},
        {Year, number, 1, {aDay}},
        {Month, number, 1, {aDay}},
        {Day, number, 1, {aDay}},
        {DayOfWeek, number, 1, {aDay, aNumber}},

        {Length, number, 1, {aText}},
        {TrimLeft, string, 1, {aText}},
        {TrimRight, string, 1, {aText}},
        {UpperCase, string, 1, {aText}},
        {LowerCase, string, 1, {aText}},
        {ProperCase, string, 1, {aText}},
        {IsNumeric, boolean, 1, {aText}},
        {ToNumber, number, 1, {convertible}},
        {CCur, currency, 1, {amountOrText}},
        {ToText, string, 1, {anAmount.among(forText), aWhole.among(placesOrPicture), onlyText, onlyText}},
        {ToText, string, 1, {anAmount.among(forText), onlyText.among(placesOrPicture), aNumber, onlyText, onlyText}},
        {ToText, string, 1, {textOrBoolean.among(forText)}},
        {ToText, string, 1, {aDate.among(forText), onlyText}},
        {ToText, string, 1, {aClock.among(forText), onlyText, onlyText, onlyText}},
        {CBool, boolean, 1, {anAmount}},
        {ToWords, string, 1, {anAmount, aWhole, aWhole}, {spelledOutNumbers}},
        {ReplicateString, string, 2, {aText, aWhole}},
        {Mid, string, 2, {aText, aNumber, aNumber}},
        {InStr, number, 3, {aNumber.among(onlyText), aText, aText, aNumber}},
        {InStr, number, 2, {onlyText, aText, aNumber}},
        {Space, string, 1, {aNumber}},
        {StrCmp, number, 2, {aText, aText, aNumber}},
        {Trim, string, 1, {aText}},
        {Left, string, 2, {aText, aNumber}},
        {Right, string, 2, {aText, aNumber}},
        {Filter, stringArray, 2, {texts, aText, aBoolean, aNumber}},
        {Replace, string, 3, {aText, aText, aText, aNumber, aNumber, aNumber}},
        {Join, string, 1, {texts, aText}},
        {Split, stringArray, 1, {aText, aText, aNumber, aNumber}},
        {UBound, number, 1, {anArray}},
        {InStrRev, number, 2, {aText, aText, aNumber, aNumber}},
        {StrReverse, string, 1, {aText}},
        {Val, number, 1, {aText}},
        {Chr, string, 1, {aNumber}},
        {ChrW, string, 1, {aNumber}},
        {Asc, number, 1, {aText}},
        {AscW, number, 1, {aText}},
        FLFunctionSignature {NextNBusinessDays, dateArray, 1, {aNumber}}.calledEachTime(),
        FLFunctionSignature {IsBusinessDay, boolean, 1, {aDate}}.calledEachTime(),
        {URLEncode, string, 1, {aText, aNumber, aNumber.among(textOrNumber), aText, aText}},
        {URLEncode, string, 3, {aText, aNumber, aText.among(textOrNumber), aText}},
        {URLDecode, string, 1, {aText, aNumber, aNumber}},
        {ShiftDateTime, dateTime, 3, {aMoment, aText, aText}},

        {WeekToDateFromSun, dateRange, 0, {}, {currentDate}},
        {MonthToDate, dateRange, 0, {}, {currentDate}},
        {YearToDate, dateRange, 0, {}, {currentDate}},
        {Last7Days, dateRange, 0, {}, {currentDate}},
        {Last4WeeksToSun, dateRange, 0, {}, {currentDate}},
        {LastFullWeek, dateRange, 0, {}, {currentDate}},
        {LastFullMonth, dateRange, 0, {}, {currentDate}},
        {AllDatesToToday, dateRange, 0, {}, {currentDate}},
        {AllDatesToYesterday, dateRange, 0, {}, {currentDate}},
        {AllDatesFromToday, dateRange, 0, {}, {currentDate}},
        {AllDatesFromTomorrow, dateRange, 0, {}, {currentDate}},
        {Aged0To30Days, dateRange, 0, {}, {currentDate}},
        {Aged31To60Days, dateRange, 0, {}, {currentDate}},
        {Aged61To90Days, dateRange, 0, {}, {currentDate}},
        {Over90Days, dateRange, 0, {}, {currentDate}},
        {Next30Days, dateRange, 0, {}, {currentDate}},
        {Next31To60Days, dateRange, 0, {}, {currentDate}},
        {Next61To90Days, dateRange, 0, {}, {currentDate}},
        {Next91To365Days, dateRange, 0, {}, {currentDate}},
        {Calendar1stQtr, dateRange, 0, {}, {currentDate}},
        {Calendar2ndQtr, dateRange, 0, {}, {currentDate}},
        {Calendar3rdQtr, dateRange, 0, {}, {currentDate}},
        {Calendar4thQtr, dateRange, 0, {}, {currentDate}},
        {Calendar1stHalf, dateRange, 0, {}, {currentDate}},
        {Calendar2ndHalf, dateRange, 0, {}, {currentDate}},
        {LastYearMTD, dateRange, 0, {}, {currentDate}},
        {LastYearYTD, dateRange, 0, {}, {currentDate}},

        {Color, number, 3, {aNumber, aNumber, aNumber}},
        {Color, number, 0},
        {DefaultAttribute, &FLFormulaChecker::checkDefaultAttribute},
        {CurrentFieldValue, &FLFormulaChecker::checkCurrentFieldValue},
        {GridRowColumnValue, &FLFormulaChecker::checkGridRowColumnValue},
        {GroupName, &FLFormulaChecker::checkGroupNameCall},
        {IsAlertEnabled, alert},
        {IsAlertTriggered, alert},
        {AlertMessage, alert},
        {UserFunction, &FLFormulaChecker::checkUserFunctionCall},
        {CustomFunction, &FLFormulaChecker::checkCustomFunctionCall, FLConstancy::call},
        {HierarchyLevel, number, 1, {aNumber}, {printTime}},
        {GroupingLevel, &FLFormulaChecker::checkGroupingLevel, FLConstancy::always},
        {CountHierarchicalChildren, number, 1, {aNumber}, {printTime}},
    };
    // The search below needs this order, so a line in the wrong place stops the build. Only the
    // ids are compared: several lines for one function must stand together, but their order among
    // themselves isn't checked. A function needs more than one line where the number of arguments
    // has a gap, as with Color, which takes three or none, or where the kind of one argument
    // changes the result, as with Remainder. The arguments have room for nine, which OddFPrice and
    // OddFYield fill; a tenth wouldn't compile in this table.
    static_assert(std::ranges::is_sorted(signatures, {}, &FLFunctionSignature::function));

    // Finds both ends of the run in one search. For Color it holds two signatures, for ToText
    // five, and for Abs one. An id without any line gives two equal ends and thus an empty run.
    auto found = std::ranges::equal_range(signatures, id, {}, &FLFunctionSignature::function);
    // The span points into the static table, so it stays valid after the return and nothing is
    // copied.
    return {found.begin(), found.end()};
}

// Looks up an id that may just as well be that of a function, for which it gives nullopt. An empty
// result has to differ from zero, because 0 is a proper value: vxBlack, vxSunday's neighbour
// vxUseSystem and vxNoLine all have it.
std::optional<double> findConstant(FLFunctionId id)
{
    using enum FLFunctionId;
    // Local to the lookup; the callers see just the value.
    struct Constant {
        // The key of the search. The table is sorted by it and not by the value.
        FLFunctionId id;
        // A double, because vxPi has a fraction and vxNoColor, 4294967295, is too large for a
        // signed 32-bit integer. The whole numbers in the table are all held exactly.
        double value;
    };
    // The values count within a group of names and repeat from group to group, so a value alone
    // doesn't tell which constant it was: 2 is vxMonday as well as vxDoubleLine. Even within a
    // group two names may share one, as vxDefaultVerAligned and vxTopAligned do with 6. Lines
    // follow the ids, which is why vxRightAligned with 3 stands before vxCenteredHorizontally with
    // 2. Among the colours, vxOlive is 128 + 256 * 128 = 32896, and vxNoColor lies above vxWhite,
    // the highest value that three bytes can give.
    static constexpr Constant constants[] = {
        {vxPi, std::numbers::pi},

        {vxUseSystem, 0},
        {vxSunday, 1},
        {vxMonday, 2},
        {vxTuesday, 3},
        {vxWednesday, 4},
        {vxThursday, 5},
        {vxFriday, 6},
        {vxSaturday, 7},
        {vxFirstJan1, 1},
        {vxFirstFourDays, 2},
        {vxFirstFullWeek, 3},

        // Colours: red + 256 * green + 65536 * blue
        {vxBlack, 0x000000},
        {vxMaroon, 0x000080},
        {vxGreen, 0x008000},
        {vxOlive, 0x008080},
        {vxNavy, 0x800000},
        {vxPurple, 0x800080},
        {vxTeal, 0x808000},
        {vxGray, 0x808080},
        {vxSilver, 0xC0C0C0},
        {vxRed, 0x0000FF},
        {vxLime, 0x00FF00},
        {vxYellow, 0x00FFFF},
        {vxBlue, 0xFF0000},
        {vxFuchsia, 0xFF00FF},
        {vxAqua, 0xFFFF00},
        {vxWhite, 0xFFFFFF},
        {vxNoColor, 0xFFFFFFFF},

        {vxDefaultHorAligned, 0},
        {vxLeftAligned, 1},
        {vxRightAligned, 3},
        {vxCenteredHorizontally, 2},
        {vxJustified, 4},
        {vxDefaultVerAligned, 6},
        {vxTopAligned, 6},
        {vxBottomAligned, 8},
        {vxCenteredVertically, 7},

        {vxNoLine, 0},
        {vxSingleLine, 1},
        {vxDoubleLine, 2},
        {vxDashedLine, 3},
        {vxDottedLine, 4},

        {vxDateThenTime, 0},
        {vxTimeThenDate, 1},
        {vxDateOnly, 2},
        {vxTimeOnly, 3},
        {vxYearMonthDay, 0},
        {vxMonthDayYear, 2},
        {vxDayMonthYear, 1},
        {vxShortYear, 0},
        {vxLongYear, 1},
        {vxNoYear, 2},
        {vxNumericMonth, 0},
        {vxLeadingZeroMonth, 1},
        {vxShortMonth, 2},
        {vxLongMonth, 3},
        {vxNoMonth, 4},
        {vxNumericDay, 0},
        {vxLeadingZeroDay, 1},
        {vxNoDay, 2},
        {vxNoLeadingDay, 2},
        {vxShortLeadingDay, 0},
        {vxLongLeadingDay, 1},
        {vxWindowsLong, 0},
        {vxWindowsShort, 1},
        {vxCustom, 2},

        {vxTwelveHour, 0},
        {vxTwentyFourHour, 1},
        {vxNoHour, 2},
        {vxLeadingZeroHour, 0},
        {vxNumericHour, 1},
        {vxNoMinute, 2},
        {vxLeadingZeroMinute, 0},
        {vxNumericMinute, 1},
        {vxNoSecond, 2},
        {vxLeadingZeroSecond, 0},
        {vxNumericSecond, 1},
        {vxAMPMBefore, 0},
        {vxAMPMAfter, 1},

        {vxTrueOrFalse, 0},
        {vxTOrF, 1},
        {vxYesOrNo, 2},
        {vxYOrN, 3},
        {vxOneOrZero, 4},

        {vxNoNegativeSign, 0},
        {vxLeadingMinus, 1},
        {vxTrailingMinus, 2},
        {vxBracketedNegatives, 3},
        {vxLeadingCurrencyInsideNegative, 1},
        {vxLeadingCurrencyOutsideNegative, 0},
        {vxTrailingCurrencyInsideNegative, 3},
        {vxTrailingCurrencyOutsideNegative, 2},
        {vxNoCurrencySymbol, 0},
        {vxFixedCurrencySymbol, 1},
        {vxFloatingCurrencySymbol, 2},

        {vxUninterpretedText, 0},
        {vxRTFText, 1},
        {vxHTMLText, 2},

        {vxShortDayOfWeek, 0},
        {vxLongDayOfWeek, 1},
        {vxNoDayOfWeek, 2},
        {vxLeadingDayOfWeek, 0},
        {vxTrailingDayOfWeek, 1},
        {vxDayOfWeekNotEnclosed, 0},
        {vxDayOfWeekInParentheses, 1},
        {vxDayOfWeekInFWParentheses, 2},
        {vxDayOfWeekInSquareBrackets, 3},
        {vxDayOfWeekInFWSquareBrackets, 4},
        {vxShortEra, 0},
        {vxLongEra, 1},
        {vxNoEra, 2},
        {vxGregorianCalendar, 1},
        {vxGregorianEnglishCalendar, 2},
        {vxJapaneseCalendar, 3},

        {vxRegular, 0},
        {vxBold, 1},
        {vxItalic, 2},
        {vxBoldItalic, 3},
        {vxLeftToRightTextReadingOrder, 0},
        {vxRightToLeftTextReadingOrder, 1},
        {vxAscendingOrder, 0},
        {vxDescendingOrder, 1},
        {vxOriginalOrder, 2},
    };
    // Keeps the binary search below valid: a constant added out of order stops the build. Two
    // lines with the same id would pass, and the search would then find the first of them.
    static_assert(std::ranges::is_sorted(constants, {}, &Constant::id));

    // Stops at the first id that isn't lower than the one sought. That may be a higher id, or the
    // end of the table if there is none.
    auto found = std::ranges::lower_bound(constants, id, {}, &Constant::id);
    // The end has to be ruled out before the id is read, as there is no element there. The
    // comparison then turns away the id of a function, for which the search stopped at some other
    // constant.
    return found != std::end(constants) && found->id == id ? std::optional(found->value) : std::nullopt;
}
