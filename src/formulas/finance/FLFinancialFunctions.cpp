// Loans and savings, depreciation, cash flows.
#include "formulas/finance/FLAnnuities.h"
#include "formulas/finance/FLCashFlows.h"
#include "formulas/finance/FLDepreciation.h"
#include "formulas/finance/FLFinancialCall.h"
#include "messages/formulas.h"

// --- Loans and savings

static constexpr auto rate = &FLAnnuity::rate;
static constexpr auto periods = &FLAnnuity::periods;
static constexpr auto payment = &FLAnnuity::payment;
static constexpr auto presentValue = &FLAnnuity::presentValue;
static constexpr auto futureValue = &FLAnnuity::futureValue;
static constexpr auto type = &FLAnnuity::type;

// From the arguments in their order; null for one that is none of the plan's.
static FLAnnuity readAnnuity(const FLFinancialCall& call, std::initializer_list<double FLAnnuity::*> members)
{
    FLAnnuity annuity;
    int argument = 0;
    // The position in the list is the argument's number. A null still counts, so the arguments
    // after it keep their places. Omitted arguments are read as 0.
    for (double FLAnnuity::*const member : members) {
        ++argument;
        if (member)
            annuity.*member = call.getNumber(argument);
    }
    return annuity;
}

static bool requireType(FLFinancialCall& call, int argument)
{
    // An omitted type is 0 and passes. The number isn't truncated, so 0.5 fails.
    const double type = call.getNumber(argument);
    return call.require(argument, type == 0 || type == 1);
}

static bool findFutureValue(FLFinancialCall& call)
{
    const FLAnnuity annuity = readAnnuity(call, {rate, periods, payment, presentValue, type});
    // The first check that fails decides which error is raised. Here a wrong type comes before a
    // wrong number of periods; findPresentValue tests them the other way round.
    return requireType(call, 5) && call.requirePositive(2) && call.returnNumber(flFutureValue(annuity));
}

static bool findPresentValue(FLFinancialCall& call)
{
    const FLAnnuity annuity = readAnnuity(call, {rate, periods, payment, futureValue, type});
    return call.requirePositive(2) && requireType(call, 5) && call.returnNumber(flPresentValue(annuity));
}

static bool findPayment(FLFinancialCall& call)
{
    const FLAnnuity annuity = readAnnuity(call, {rate, periods, presentValue, futureValue, type});
    return requireType(call, 5) && call.requirePositive(2) && call.returnNumber(flPayment(annuity));
}

static bool findPeriods(FLFinancialCall& call)
{
    const FLAnnuity annuity = readAnnuity(call, {rate, payment, presentValue, futureValue, type});
    // Without payments, the balance changes through interest alone, which takes both a rate and a
    // present value. If either is 0 then, no number of periods leads to another value, and the
    // error names no single argument.
    return requireType(call, 5)
        && call.requireTogether(annuity.payment != 0 || (annuity.rate != 0 && annuity.presentValue != 0))
        && call.returnNumber(flPeriods(annuity));
}

static bool findRate(FLFinancialCall& call)
{
    const FLAnnuity annuity = readAnnuity(call, {periods, payment, presentValue, futureValue, type});
    // The rate is what is wanted, so the periods are argument 1 here. The sixth argument is the
    // guess at which the search starts, 0.1 when omitted. A search without a result becomes the
    // error noConvergence.
    return call.requirePositive(1) && requireType(call, 5)
        && call.returnNumber(FLRateFunction(annuity).findRoot(call.getNumber(6, 0.1)), codes::noConvergence);
}

// IPmt and PPmt: what a payment holds of interest and of the principal.
static bool partOfPayment(FLFinancialCall& call)
{
    const bool isInterest = call.getId() == FLFunctionId::IPmt;
    const double period = call.getNumber(2);
    // The null keeps the place of argument 2, the single period asked for, which is no member of
    // the plan.
    const FLAnnuity annuity = readAnnuity(call, {rate, nullptr, periods, presentValue, futureValue, type});
    if (isInterest && !requireType(call, 6)) // the other one checks it last
        return false;
    // For IPmt the type has passed already and passes again. For PPmt this is its first test, so
    // errors in the periods are raised before it.
    if (!call.requirePositive(2) || !call.requirePositive(3) || !call.requireTogether(period <= annuity.periods)
        || !requireType(call, 6))
        return false;
    const double interest = flInterest(annuity, period);
    // Both functions share one calculation, so their results add up to the payment. If the payment
    // is -100 and its interest -40, the principal is -60.
    return call.returnNumber(isInterest ? interest : flPayment(annuity) - interest);
}

// CUMIPMT and CUMPRINC: the interest and the principal of several payments.
static bool partOfPayments(FLFinancialCall& call)
{
    // Periods, start and end are truncated before use, so the calculation sees the same whole
    // numbers as the checks below.
    const double start = call.getWhole(4), end = call.getWhole(5);
    FLAnnuity loan {.rate = call.getNumber(1),
        .periods = call.getWhole(2),
        .presentValue = call.getNumber(3),
        .type = call.getWhole(6)};
    // The end must lie between the start and the number of periods. This also keeps the start
    // within the loan, without a check of its own. The start's check has to come first, as it is
    // the lower limit for the end.
    if (!call.requirePositive(1) || !call.requireWhole(2, 1) || !call.requirePositive(3) || !call.requireWhole(4, 1)
        || !call.requireWhole(5, start, loan.periods) || !call.requireWhole(6))
        return false;
    // A positive rate can be too small to change 1: with 1e-17 the sum is 1 again and so is its
    // power. The usual payment formula divides by this power less 1, so the call ends before the
    // payment is computed.
    if (std::pow(1 + loan.rate, loan.periods) == 1)
        return call.raiseError(codes::numericOverflow);
    // The payment is no argument of these functions. It follows from the other members, which
    // therefore have to be filled in first.
    loan.payment = flPayment(loan);
    // Both ends are included, hence start - 1. For payments 13 to 24 this is the difference
    // between the interest until 12 and that until 24.
    const double interest = flInterestUntil(loan, start - 1) - flInterestUntil(loan, end);
    // The principal is the sum of all payments in the range less their interest. From 13 to 24
    // there are 24 - 13 + 1 = 12 payments.
    return call.returnNumber(
        call.getId() == FLFunctionId::CUMIPMT ? interest : (end - start + 1) * loan.payment - interest);
}

// The interest of a loan that is paid back in equal parts.
static bool interestOnEqualParts(FLFinancialCall& call)
{
    const double periods = call.getWhole(3), value = call.getNumber(4);
    // What is left of the loan, with a negative sign, times the rate. For 1000 over 4 periods at
    // 0.1, period 1 gives (250 - 1000) * 0.1 = -75. Period 0 gives interest on the whole loan,
    // -100.
    return call.requireWhole(2) && call.requireWhole(3) && call.require(3, periods != 0)
        && call.returnNumber((value / periods * call.getWhole(2) - value) * call.getNumber(1));
}

// --- Rates and prices in other forms

static bool effectiveRate(FLFinancialCall& call)
{
    const double periods = call.getWhole(2);
    // This is (1 + rate / periods) ^ periods - 1, written with log1p and expm1 to keep the digits
    // of very small rates. A rate of 0.12 with 12 periods gives about 0.1268.
    return call.requirePositive(1) && call.requireWhole(2, 1)
        && call.returnNumber(std::expm1(std::log1p(call.getNumber(1) / periods) * periods));
}

static bool nominalRate(FLFinancialCall& call)
{
    const double periods = call.getWhole(2);
    // The inverse of effectiveRate: takes the root instead of the power, then multiplies by the
    // periods. About 0.1268 with 12 periods leads back to 0.12.
    return call.requirePositive(1) && call.requireWhole(2, 1)
        && call.returnNumber(std::expm1(std::log1p(call.getNumber(1)) / periods) * periods);
}

// DollarDE and DollarFR: 1.02 means 1 and 2/16 when prices are given in sixteenths.
static bool fractionalPrice(FLFinancialCall& call)
{
    // A base of at least 1 is needed before the logarithm below, which has no finite value for 0.
    if (!call.requireWhole(2, 1))
        return false;
    const double base = call.getWhole(2);
    // The power of ten has as many zeros as the fraction needs digits. For 16 it is 100, and the
    // factor is 100 / 16 = 6.25. DollarDE then turns 1.02 into 1 + 0.02 * 6.25 = 1.125, and
    // DollarFR turns 1.125 back into 1.02. For 8 the factor is 10 / 8 = 1.25.
    const double factor = std::pow(10, std::ceil(std::log10(base))) / base;
    // Truncation goes towards zero, so the fraction keeps the sign of the price: -1.02 is split
    // into -1 and -0.02 and gives -1.125.
    const double whole = std::trunc(NormalizeNumber(call.getNumber(1)));
    const double fraction = call.getNumber(1) - whole;
    return call.returnNumber(whole + (call.getId() == FLFunctionId::DollarDE ? fraction * factor : fraction / factor));
}

// --- Depreciation

static FLAsset readAsset(const FLFinancialCall& call)
{
    // The life is normalized, as the functions below compare periods with it and a tiny rounding
    // difference could decide.
    return {.cost = call.getNumber(1), .salvage = call.getNumber(2), .life = NormalizeNumber(call.getNumber(3))};
}

static bool straightLine(FLFinancialCall& call)
{
    auto [cost, salvage, life] = readAsset(call);
    // Only a life of 0 is refused. A cost of 1000 that falls to 100 over 9 periods gives 100 for
    // each.
    return call.require(3, life != 0) && call.returnNumber((cost - salvage) / life);
}

static bool sumOfYearsDigits(FLFinancialCall& call)
{
    const FLAsset asset = readAsset(call);
    const double period = call.getNumber(4);
    // The period isn't truncated, so a fraction such as 1.5 reaches the calculation.
    return call.requirePositive(3) && call.requirePositive(4) && call.requireTogether(period <= asset.life)
        && call.returnNumber(flSumOfYearsDigits(asset, period));
}

static bool decliningBalance(FLFinancialCall& call)
{
    const FLAsset asset = readAsset(call);
    // An omitted factor is 2, the double declining balance.
    const double period = call.getNumber(4), factor = call.getNumber(5, 2);
    return call.requireNotNegative(1) && call.requireNotNegative(2) && call.requirePositive(3)
        && call.requirePositive(4) && call.require(5, factor > 0)
        && call.requireTogether(period <= asset.life && asset.cost >= asset.salvage)
        && call.returnNumber(flDecliningBalance(asset, period, factor));
}

static bool fixedDecliningBalance(FLFinancialCall& call)
{
    const FLAsset asset = readAsset(call);
    const double period = call.getWhole(4), months = call.getWhole(5, 12);
    // This comes before the checks, so a cost of 0 gives 0 whatever the other arguments are.
    if (asset.cost == 0)
        return call.returnNumber(0);
    return call.requireNotNegative(1) && call.requireNotNegative(2) && call.requirePositive(3)
        && call.requireWhole(4, 1, asset.life + 1) && call.require(4, period != asset.life + 1 || months != 12)
        && call.requireWhole(5) && call.returnNumber(flFixedDecliningBalance(asset, period, months));
}

static bool variableDecliningBalance(FLFinancialCall& call)
{
    const FLAsset asset = readAsset(call);
    const double start = NormalizeNumber(call.getNumber(4)), end = NormalizeNumber(call.getNumber(5));
    // If argument 6 is a Boolean, it is the one that forbids switching, and the factor is 2.
    // Otherwise argument 6 is the factor and the Boolean is looked for in argument 7.
    const bool hasFactor = !call.isBoolean(6); // the last argument may take its place
    const double factor = hasFactor ? call.getNumber(6, 2) : 2;
    // Start and end may be equal, and the end may be the last moment of the life. Both were
    // normalized above so that rounding doesn't push the end beyond it.
    return call.requireNotNegative(1) && call.requireNotNegative(2) && call.requirePositive(3)
        && call.requireNotNegative(4) && call.requireInOrder(4, 5) && call.require(5, end <= asset.life)
        && call.require(6, factor >= 0)
        && call.returnNumber(flVariableDecliningBalance(asset, start, end, factor, call.getBoolean(hasFactor ? 7 : 6)));
}

// AmorLINC and AmorDEGRC
static bool frenchDepreciation(FLFinancialCall& call)
{
    const bool isLinear = call.getId() == FLFunctionId::AmorLINC;
    const KTDate purchase = call.getDate(2), firstEnd = call.getDate(3);
    const double period = call.getWhole(5);
    FLFrenchAsset asset {.cost = call.getNumber(1), .salvage = call.getNumber(4), .rate = call.getNumber(6)};
    // The limit of 0.5 for the rate applies to AmorDEGRC alone. requireBasis has to come before
    // getBasis, which would otherwise return the default. A first period that ends on the day of
    // purchase is allowed.
    if (!call.requirePositive(1) || !call.require(2, purchase != noDate) || !call.require(3, firstEnd >= purchase)
        || !call.require(4, asset.salvage <= asset.cost) || !call.requireWhole(5, 0) || !call.requirePositive(6)
        || !call.require(6, isLinear || asset.rate < 0.5) || !call.requireBasis(7)
        || !call.require(7, call.getBasis() != FLBasis::actualBy360))
        return false;

    FLDayCount first = flDayCount(purchase, firstEnd, call.getBasis());
    // On the actual basis, the year of the purchase decides the length of the year. From July 1 to
    // December 31, 2024, 183 days are divided by 366, which gives 0.5. The change has to be made
    // before years() is called.
    if (call.getBasis() == FLBasis::actual) {
        std::int32_t year = 0, month = 0, day = 0;
        DateToYearMonthDay(purchase, year, month, day);
        first.yearBasis = NDaysInYear(year);
    }
    asset.firstPeriod = first.years();
    return call.returnNumber(isLinear ? flFrenchLinear(asset, period) : flFrenchDegressive(asset, period));
}

// --- Cash flows

static bool netPresentValue(FLFinancialCall& call)
{
    std::span<const double> values;
    // readValues has to come first in the chain, as it fills the span that the calculation uses.
    return call.readValues(2, values) && call.returnNumber(FLCashFlowFunction(values).valueAt(call.getNumber(1)));
}

static bool internalRate(FLFinancialCall& call)
{
    std::span<const double> values;
    // Amounts of one sign add up to a value that never reaches 0 at a rate above -1, so they are
    // refused before the search. For -100 and 110 the root is 0.1, as 110 / 1.1 = 100.
    return call.readValues(1, values) && call.requireBothSigns(values)
        && call.returnNumber(FLCashFlowFunction(values).findRoot(call.getNumber(2, 0.1)), codes::noConvergence);
}

static bool modifiedInternalRate(FLFinancialCall& call)
{
    std::span<const double> values;
    return call.readValues(1, values) && call.requireBothSigns(values)
        && call.returnNumber(flModifiedInternalRate(values, call.getNumber(2), call.getNumber(3)));
}

// Amounts and their dates, in two arguments that follow each other. No date may lie before the first one.
static bool readDatedValues(
    FLFinancialCall& call, int argument, std::span<const double>& values, std::span<const KTDate>& dates)
{
    // Both spans stay valid side by side, since numbers and dates are kept in different vectors.
    if (!call.readValues(argument, values) || !call.readDates(argument + 1, dates))
        return false;
    if (values.size() != dates.size())
        return call.raiseError(codes::arraySizesDiffer);
    // The dates needn't be sorted; each is compared with the first one alone. The first is tested
    // for noDate as well. With empty arrays the lambda isn't called, so front() isn't reached.
    return call.require(
        argument + 1, std::ranges::all_of(dates, [&](KTDate date) { return date != noDate && date >= dates.front(); }));
}

static bool datedPresentValue(FLFinancialCall& call)
{
    std::span<const double> values;
    std::span<const KTDate> dates;
    return call.requirePositive(1) && readDatedValues(call, 2, values, dates)
        && call.returnNumber(FLXirrFunction(values, dates).valueAt(call.getNumber(1)));
}

static bool datedInternalRate(FLFinancialCall& call)
{
    std::span<const double> values;
    std::span<const KTDate> dates;
    if (!readDatedValues(call, 1, values, dates) || !call.requireBothSigns(values))
        return false;
    // If all amounts fall on one date, no time passes and the rate has no influence on their sum.
    // A search would have nothing to find, so the result is 0.
    if (std::ranges::count(dates, dates.front()) == std::ssize(dates))
        return call.returnNumber(0);
    return call.returnNumber(FLXirrFunction(values, dates).findRoot(call.getNumber(3, 0.1)), codes::noConvergence);
}

static bool futureValueOfSchedule(FLFinancialCall& call)
{
    std::span<const double> rates;
    if (!call.readValues(2, rates))
        return false;
    // Each rate applies to the amount reached so far: 1000 with 0.1 and 0.2 becomes 1100 and then
    // 1320. Without rates the amount is returned unchanged.
    double value = call.getNumber(1);
    for (const double rate : rates)
        value *= 1 + rate;
    return call.returnNumber(value);
}

// Connects function ids with their handlers. Where two ids share a handler, it asks getId which
// result is wanted, so a further id in such a row would get the result of the last alternative.
// The table is static, which keeps the returned span valid.
std::span<const FLFunctionRow> getFinancialFunctions()
{
    using enum FLFunctionId;
    static constexpr FLFunctionRow functions[] = {
        {FV, callFinancial<findFutureValue>},
        {PV, callFinancial<findPresentValue>},
        {Pmt, callFinancial<findPayment>},
        {IPmt, callFinancial<partOfPayment>},
        {PPmt, callFinancial<partOfPayment>},
        {NPer, callFinancial<findPeriods>},
        {Rate, callFinancial<findRate>},
        {CUMIPMT, callFinancial<partOfPayments>},
        {CUMPRINC, callFinancial<partOfPayments>},
        {ISPMT, callFinancial<interestOnEqualParts>},

        {Effect, callFinancial<effectiveRate>},
        {Nominal, callFinancial<nominalRate>},
        {DollarDE, callFinancial<fractionalPrice>},
        {DollarFR, callFinancial<fractionalPrice>},

        {SLN, callFinancial<straightLine>},
        {SYD, callFinancial<sumOfYearsDigits>},
        {DDB, callFinancial<decliningBalance>},
        {DB, callFinancial<fixedDecliningBalance>},
        {VDB, callFinancial<variableDecliningBalance>},
        {AmorLINC, callFinancial<frenchDepreciation>},
        {AmorDEGRC, callFinancial<frenchDepreciation>},

        {NPV, callFinancial<netPresentValue>},
        {IRR, callFinancial<internalRate>},
        {MIRR, callFinancial<modifiedInternalRate>},
        {XNPV, callFinancial<datedPresentValue>},
        {XIRR, callFinancial<datedInternalRate>},
        {FVSchedule, callFinancial<futureValueOfSchedule>},
    };
    return functions;
}
