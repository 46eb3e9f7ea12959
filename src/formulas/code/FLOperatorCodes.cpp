#include "formulas/code/FLOperatorCodes.h"

#include "formulas/base/FLTypes.h"

namespace {

constexpr FLType any = FLType::none; // also: there is no such operand
constexpr FLType anyArray = FLType::unassignedArray;

struct Row {
    FLNodeKind kind;
    FLType first;
    FLType second;
    FLOpcode opcode;
};

constexpr Row rows[] = {
    {FLNodeKind::numberLiteral, any, any, FLOpcode::PushNumber},
    {FLNodeKind::currencyLiteral, any, any, FLOpcode::PushCurrency},
    {FLNodeKind::integerLiteral, any, any, FLOpcode::PushInteger},
    {FLNodeKind::dateLiteral, any, any, FLOpcode::PushDate},
    {FLNodeKind::timeLiteral, any, any, FLOpcode::PushTime},
    {FLNodeKind::dateTimeLiteral, any, any, FLOpcode::PushDateTime},
    {FLNodeKind::stringLiteral, any, any, FLOpcode::PushString},
    {FLNodeKind::numberRangeLiteral, any, any, FLOpcode::PushNumberRange},
    {FLNodeKind::currencyRangeLiteral, any, any, FLOpcode::PushCurrencyRange},
    {FLNodeKind::integerRangeLiteral, any, any, FLOpcode::PushIntegerRange},
    {FLNodeKind::dateRangeLiteral, any, any, FLOpcode::PushDateRange},
    {FLNodeKind::timeRangeLiteral, any, any, FLOpcode::PushTimeRange},
    {FLNodeKind::dateTimeRangeLiteral, any, any, FLOpcode::PushDateTimeRange},
    {FLNodeKind::stringRangeLiteral, any, any, FLOpcode::PushStringRange},

    {FLNodeKind::evaluateAfterCall, any, any, FLOpcode::EvaluateAfter},
    {FLNodeKind::previousCall, any, any, FLOpcode::PushPreviousFieldValue},
    {FLNodeKind::nextCall, any, any, FLOpcode::PushNextFieldValue},
    {FLNodeKind::previousIsNullCall, any, any, FLOpcode::PushPreviousIsNull},
    {FLNodeKind::isNullCall, any, any, FLOpcode::PushIsNull},
    {FLNodeKind::nextIsNullCall, any, any, FLOpcode::PushNextIsNull},
    {FLNodeKind::isAlertEnabledCall, any, any, FLOpcode::PushIsAlertEnabled},
    {FLNodeKind::isAlertTriggeredCall, any, any, FLOpcode::PushIsAlertTriggered},
    {FLNodeKind::alertMessageCall, any, any, FLOpcode::PushAlertMessage},
    {FLNodeKind::assign, any, any, FLOpcode::StoreVariable},
    {FLNodeKind::forStart, any, any, FLOpcode::StoreVariable},
    {FLNodeKind::reDim, any, any, FLOpcode::ReDim},
    {FLNodeKind::reDimPreserve, any, any, FLOpcode::ReDimPreserve},

    {FLNodeKind::toRange, any, any, FLOpcode::ValueToRange},
    {FLNodeKind::toRangeArray, any, any, FLOpcode::ArrayToRangeArray},
    {FLNodeKind::currencyOf, any, any, FLOpcode::NumberToCurrency},
    {FLNodeKind::toCurrencyRange, any, any, FLOpcode::NumberRangeToCurrencyRange},
    {FLNodeKind::toCurrencyArray, any, any, FLOpcode::NumberArrayToCurrencyArray},
    {FLNodeKind::toCurrencyRangeArray, any, any, FLOpcode::NumberRangeArrayToCurrencyRangeArray},
    {FLNodeKind::toDateTimeAtStart, any, any, FLOpcode::DateToDateTimeStart},
    {FLNodeKind::toDateTimeAtEnd, any, any, FLOpcode::DateToDateTimeEnd},
    {FLNodeKind::toDateTimeRange, any, any, FLOpcode::DateRangeToDateTimeRange},
    {FLNodeKind::toDateTimeArray, any, any, FLOpcode::DateArrayToDateTimeArray},
    {FLNodeKind::toDateTimeRangeArray, any, any, FLOpcode::DateRangeArrayToDateTimeRangeArray},
    {FLNodeKind::notOperator, any, any, FLOpcode::Not},

    {FLNodeKind::negate, FLType::number, any, FLOpcode::NegateNumber},
    {FLNodeKind::negate, FLType::currency, any, FLOpcode::NegateCurrency},
    {FLNodeKind::add, FLType::number, FLType::number, FLOpcode::AddNumber},
    {FLNodeKind::add, FLType::currency, FLType::currency, FLOpcode::AddCurrency},
    {FLNodeKind::add, FLType::date, FLType::number, FLOpcode::AddDateNumber},
    {FLNodeKind::add, FLType::date, FLType::time, FLOpcode::AddDateTime},
    {FLNodeKind::add, FLType::time, FLType::number, FLOpcode::AddTimeNumber},
    {FLNodeKind::add, FLType::dateTime, FLType::number, FLOpcode::AddDateTimeNumber},
    {FLNodeKind::add, FLType::string, FLType::string, FLOpcode::ConcatString},
    {FLNodeKind::add, anyArray, anyArray, FLOpcode::ConcatArray},
    {FLNodeKind::subtract, FLType::number, FLType::number, FLOpcode::SubtractNumber},
    {FLNodeKind::subtract, FLType::currency, FLType::currency, FLOpcode::SubtractCurrency},
    {FLNodeKind::subtract, FLType::date, FLType::date, FLOpcode::SubtractDates},
    {FLNodeKind::subtract, FLType::time, FLType::time, FLOpcode::SubtractTimes},
    {FLNodeKind::subtract, FLType::dateTime, FLType::dateTime, FLOpcode::SubtractDateTimes},
    {FLNodeKind::subtract, FLType::date, FLType::number, FLOpcode::SubtractDateNumber},
    {FLNodeKind::subtract, FLType::time, FLType::number, FLOpcode::SubtractTimeNumber},
    {FLNodeKind::subtract, FLType::dateTime, FLType::number, FLOpcode::SubtractDateTimeNumber},
    {FLNodeKind::multiply, FLType::number, FLType::number, FLOpcode::MultiplyNumber},
    {FLNodeKind::multiply, FLType::currency, FLType::number, FLOpcode::MultiplyCurrency},
    {FLNodeKind::divide, FLType::number, FLType::number, FLOpcode::DivideNumber},
    {FLNodeKind::divide, FLType::currency, FLType::currency, FLOpcode::DivideCurrencyByCurrency},
    {FLNodeKind::divide, FLType::currency, FLType::number, FLOpcode::DivideCurrencyByNumber},
    {FLNodeKind::integerDivide, FLType::number, FLType::number, FLOpcode::IntDivideNumber},
    {FLNodeKind::integerDivide, FLType::currency, FLType::currency, FLOpcode::IntDivideCurrencyByCurrency},
    {FLNodeKind::integerDivide, FLType::currency, FLType::number, FLOpcode::IntDivideCurrencyByNumber},
    {FLNodeKind::modulo, FLType::number, FLType::number, FLOpcode::ModNumber},
    {FLNodeKind::modulo, FLType::currency, FLType::currency, FLOpcode::ModCurrencyByCurrency},
    {FLNodeKind::modulo, FLType::currency, FLType::number, FLOpcode::ModCurrencyByNumber},
    {FLNodeKind::power, FLType::number, FLType::number, FLOpcode::Power},
    {FLNodeKind::concatenate, any, any, FLOpcode::ConcatText},
    {FLNodeKind::percent, FLType::number, FLType::number, FLOpcode::PercentNumber},
    {FLNodeKind::percent, FLType::currency, FLType::currency, FLOpcode::PercentCurrency},

    {FLNodeKind::equal, FLType::number, FLType::number, FLOpcode::EqualNumber},
    {FLNodeKind::equal, FLType::currency, FLType::currency, FLOpcode::EqualCurrency},
    {FLNodeKind::equal, FLType::boolean, FLType::boolean, FLOpcode::EqualBoolean},
    {FLNodeKind::equal, FLType::date, FLType::date, FLOpcode::EqualDate},
    {FLNodeKind::equal, FLType::time, FLType::time, FLOpcode::EqualTime},
    {FLNodeKind::equal, FLType::dateTime, FLType::dateTime, FLOpcode::EqualDateTime},
    {FLNodeKind::equal, FLType::string, FLType::string, FLOpcode::EqualString},
    {FLNodeKind::eqv, FLType::boolean, FLType::boolean, FLOpcode::EqualBoolean},
    {FLNodeKind::like, FLType::string, FLType::string, FLOpcode::LikeString},
    {FLNodeKind::like, FLType::string, FLType::stringArray, FLOpcode::LikeStringArray},
    {FLNodeKind::startsWith, FLType::string, FLType::string, FLOpcode::StartsWithString},
    {FLNodeKind::startsWith, FLType::string, FLType::stringArray, FLOpcode::StartsWithStringArray},
    {FLNodeKind::less, FLType::number, FLType::number, FLOpcode::LessNumber},
    {FLNodeKind::less, FLType::number, FLType::numberRange, FLOpcode::LessNumberRange},
    {FLNodeKind::less, FLType::currency, FLType::currency, FLOpcode::LessCurrency},
    {FLNodeKind::less, FLType::currency, FLType::currencyRange, FLOpcode::LessCurrencyRange},
    {FLNodeKind::less, FLType::date, FLType::date, FLOpcode::LessDate},
    {FLNodeKind::less, FLType::date, FLType::dateRange, FLOpcode::LessDateRange},
    {FLNodeKind::less, FLType::time, FLType::time, FLOpcode::LessTime},
    {FLNodeKind::less, FLType::time, FLType::timeRange, FLOpcode::LessTimeRange},
    {FLNodeKind::less, FLType::dateTime, FLType::dateTime, FLOpcode::LessDateTime},
    {FLNodeKind::less, FLType::dateTime, FLType::dateTimeRange, FLOpcode::LessDateTimeRange},
    {FLNodeKind::less, FLType::string, FLType::string, FLOpcode::LessString},
    {FLNodeKind::less, FLType::string, FLType::stringRange, FLOpcode::LessStringRange},
    {FLNodeKind::greater, FLType::number, FLType::number, FLOpcode::GreaterNumber},
    {FLNodeKind::greater, FLType::number, FLType::numberRange, FLOpcode::GreaterNumberRange},
    {FLNodeKind::greater, FLType::currency, FLType::currency, FLOpcode::GreaterCurrency},
    {FLNodeKind::greater, FLType::currency, FLType::currencyRange, FLOpcode::GreaterCurrencyRange},
    {FLNodeKind::greater, FLType::date, FLType::date, FLOpcode::GreaterDate},
    {FLNodeKind::greater, FLType::date, FLType::dateRange, FLOpcode::GreaterDateRange},
    {FLNodeKind::greater, FLType::time, FLType::time, FLOpcode::GreaterTime},
    {FLNodeKind::greater, FLType::time, FLType::timeRange, FLOpcode::GreaterTimeRange},
    {FLNodeKind::greater, FLType::dateTime, FLType::dateTime, FLOpcode::GreaterDateTime},
    {FLNodeKind::greater, FLType::dateTime, FLType::dateTimeRange, FLOpcode::GreaterDateTimeRange},
    {FLNodeKind::greater, FLType::string, FLType::string, FLOpcode::GreaterString},
    {FLNodeKind::greater, FLType::string, FLType::stringRange, FLOpcode::GreaterStringRange},
    {FLNodeKind::in, FLType::string, FLType::string, FLOpcode::InString},
    {FLNodeKind::in, FLType::number, FLType::numberRange, FLOpcode::InNumberRange},
    {FLNodeKind::in, FLType::currency, FLType::currencyRange, FLOpcode::InCurrencyRange},
    {FLNodeKind::in, FLType::date, FLType::dateRange, FLOpcode::InDateRange},
    {FLNodeKind::in, FLType::time, FLType::timeRange, FLOpcode::InTimeRange},
    {FLNodeKind::in, FLType::dateTime, FLType::dateTimeRange, FLOpcode::InDateTimeRange},
    {FLNodeKind::in, FLType::string, FLType::stringRange, FLOpcode::InStringRange},
    {FLNodeKind::in, FLType::number, FLType::numberArray, FLOpcode::InNumberArray},
    {FLNodeKind::in, FLType::currency, FLType::currencyArray, FLOpcode::InCurrencyArray},
    {FLNodeKind::in, FLType::boolean, FLType::booleanArray, FLOpcode::InBooleanArray},
    {FLNodeKind::in, FLType::date, FLType::dateArray, FLOpcode::InDateArray},
    {FLNodeKind::in, FLType::time, FLType::timeArray, FLOpcode::InTimeArray},
    {FLNodeKind::in, FLType::dateTime, FLType::dateTimeArray, FLOpcode::InDateTimeArray},
    {FLNodeKind::in, FLType::string, FLType::stringArray, FLOpcode::InStringArray},
    {FLNodeKind::in, FLType::number, FLType::numberRangeArray, FLOpcode::InNumberRangeArray},
    {FLNodeKind::in, FLType::currency, FLType::currencyRangeArray, FLOpcode::InCurrencyRangeArray},
    {FLNodeKind::in, FLType::date, FLType::dateRangeArray, FLOpcode::InDateRangeArray},
    {FLNodeKind::in, FLType::time, FLType::timeRangeArray, FLOpcode::InTimeRangeArray},
    {FLNodeKind::in, FLType::dateTime, FLType::dateTimeRangeArray, FLOpcode::InDateTimeRangeArray},
    {FLNodeKind::in, FLType::string, FLType::stringRangeArray, FLOpcode::InStringRangeArray},

    {FLNodeKind::subscript, FLType::string, FLType::number, FLOpcode::SubscriptString},
    {FLNodeKind::subscript, FLType::string, FLType::numberRange, FLOpcode::SubscriptStringRange},
    {FLNodeKind::subscript, anyArray, FLType::number, FLOpcode::SubscriptArray},
    {FLNodeKind::subscript, anyArray, FLType::numberRange, FLOpcode::SubscriptArrayRange},
    {FLNodeKind::variableSubscript, FLType::string, FLType::number, FLOpcode::SubscriptStringVariable},
    {FLNodeKind::variableSubscript, FLType::string, FLType::numberRange, FLOpcode::SubscriptStringVariableRange},
    {FLNodeKind::variableSubscript, anyArray, FLType::number, FLOpcode::SubscriptArrayVariable},
    {FLNodeKind::variableSubscript, anyArray, FLType::numberRange, FLOpcode::SubscriptArrayVariableRange},
};

constexpr std::size_t kindCount = static_cast<std::size_t>(FLNodeKind::toDateTimeRangeArray) + 1;

// The rows of a kind are adjacent. Where they begin, by kind; the end of the table for kinds without rows.
constexpr std::array<std::uint8_t, kindCount> firstRows = [] {
    std::array<std::uint8_t, kindCount> result {};
    result.fill(std::size(rows));
    for (std::size_t i = std::size(rows); i-- > 0;)
        result[static_cast<std::size_t>(rows[i].kind)] = static_cast<std::uint8_t>(i);
    return result;
}();
static_assert(std::size(rows) < 256);

bool takes(FLType wanted, const FLNodePtr& operand)
{
    const FLType type = operand ? operand->type : FLType::none;
    return wanted == any || wanted == type || (wanted == anyArray && isArrayType(type));
}

} // namespace

std::optional<FLOpcode> operatorCode(const FLNode& node)
{
    auto kind = static_cast<std::size_t>(node.kind);
    for (std::size_t i = kind < kindCount ? firstRows[kind] : std::size(rows);
         i < std::size(rows) && rows[i].kind == node.kind; ++i) {
        if (takes(rows[i].first, node.first) && takes(rows[i].second, node.second))
            return rows[i].opcode;
    }
    return {};
}

std::optional<std::uint8_t> rangeFlagsOf(FLNodeKind kind)
{
    using namespace rangeFlags;
    switch (kind) {
    case FLNodeKind::rangeTo:
        return bothIncluded;
    case FLNodeKind::rangeToExcludingLow:
        return highIncluded;
    case FLNodeKind::rangeToExcludingHigh:
        return lowIncluded;
    case FLNodeKind::rangeToExcludingBoth:
        return 0;
    case FLNodeKind::upTo:
        return noLow | bothIncluded;
    case FLNodeKind::upToExcluding:
        return noLow | lowIncluded;
    case FLNodeKind::upFrom:
        return noHigh | bothIncluded;
    case FLNodeKind::upFromExcluding:
        return noHigh | highIncluded;
    default:
        return {};
    }
}
