/*
 * Checks annuities, depreciation and cash flow functions against known numbers and error texts.
 * Formulas run through a table, but the rate search and the declining balance are also called
 * directly with FLAnnuity and FLAsset, so that loops can cover many combinations. There the
 * expected value comes from an independent path: a payment computed from a known rate, or a plain
 * write-off period by period. Money received is positive and money paid out negative throughout
 * the annuity cases, so a loan of 1000 has payments below zero.
 */
#include "formulas/finance/FLAnnuities.h"
#include "formulas/finance/FLDepreciation.h"
#include "formulas/finance/NumberCases.h"

TEST(FinancialFunctions, loansAndSavings)
{
    // Rates of 0 and nearly 0 are included because the usual annuity formula divides by the rate.
    // Type 1 pays at the start of a period, so the first payment holds no interest. At a rate of 1
    // over 100 periods a payment is almost 1000: before the last one 500 is owed, before the one
    // preceding it 750, hence CUMIPMT of -1250. DollarDE reads the decimals as a numerator with as
    // many digits as the denominator: 1.02 in sixteenths is 1 + 2 / 16, and -1.1 in 32nds is -(1 +
    // 10 / 32).
    expectNumbers({
        {"FV(0.06 / 12, 10, -200, -500, 1)", 2581.403374},
        {"FV(0.05, 10, -100)", 1257.789254},
        {"FV(0, 10, -100, -50)", 1050},
        {"FV(1, 36, 100, -100)", 100},
        {"PV(0.08 / 12, 240, 500)", -59777.145851},
        {"PV(0, 10, -100)", 1000},
        {"Pmt(0.1 / 12, 12, 1000)", -87.915887},
        {"Pmt(0.08 / 12, 10, 10000, 0, 1)", -1030.164327},
        {"Pmt(0, 10, 1000)", -100},
        {"Pmt(0.1 + 0.2 - 0.3, 10, 1000)", -100}, // the rate is nearly 0
        {"IPmt(0.1 / 12, 1, 36, 8000)", -66.666667},
        {"IPmt(0.1, 3, 3, 8000)", -292.447130},
        {"IPmt(0.1, 1, 3, 1000, 0, 1)", 0},
        {"IPmt(0, 2, 3, 1000)", 0},
        {"IPmt(1, 100, 100, 1000)", -500}, // half of the last payment
        {"IPmt(-1, 1, 5, 1000)", 1000},
        {"PPmt(0.1 / 12, 1, 24, 2000)", -75.623186},
        {"PPmt(0.08, 10, 10, 200000)", -27598.053462},
        {"PPmt(0.1, 1, 3, 1000, 0, 1) - Pmt(0.1, 3, 1000, 0, 1)", 0},
        {"NPer(0.01, -100, -1000, 10000, 1)", 59.673866},
        {"NPer(0, -100, 1000)", 10},
        {"CUMIPMT(0.09 / 12, 360, 125000, 13, 24, 0)", -11135.232131},
        {"CUMIPMT(0.09 / 12, 360, 125000, 1, 1, 0)", -937.5},
        {"CUMIPMT(0.09 / 12, 360, 125000, 1, 1, 1)", 0},
        {"CUMIPMT(1, 100, 1000, 99, 100, 0)", -1250},
        {"CUMPRINC(0.09 / 12, 360, 125000, 13, 24, 0)", -934.107123},
        {"CUMPRINC(0.09 / 12, 360, 125000, 1, 360, 1)", -125000},
        {"ISPMT(0.1 / 12, 1, 36, 8000000)", -64814.814815},
        {"FVSchedule(1, [0.09, 0.11, 0.1])", 1.33089},
        {"Effect(0.0525, 4)", 0.053543},
        {"Effect(0.05, 2000000000)", 0.051271},
        {"Nominal(0.053543, 4)", 0.0525},
        {"DollarDE(1.02, 16)", 1.125},
        {"DollarDE(-1.1, 32)", -1.3125},
        {"DollarFR(1.125, 32)", 1.04},
        {"DollarFR(30000000000.5, 16)", 30000000000.08},
    });
}

// Payments computed from a rate lead back to it, also for the high rates of long plans.
TEST(FinancialFunctions, rateOfAnyAnnuity)
{
    for (double periods : {2.0, 12.0, 36.0, 360.0}) {
        for (double rate : {-0.05, 0.0, 0.0003, 0.01, 0.15, 0.285231, 0.9, 3.0}) {
            for (double type : {0.0, 1.0}) {
                FLAnnuity loan {.rate = rate, .periods = periods, .presentValue = 1000, .type = type};
                // The payment follows from the other fields, so it is set once they are filled in
                // and before the search receives the loan.
                loan.payment = flPayment(loan);
                // The search starts from 0.1 whatever the true rate is. If it finds none, NAN
                // takes its place, which is near no number, so the check fails instead of
                // throwing.
                EXPECT_NEAR(FLRateFunction(loan).findRoot(0.1).value_or(NAN), rate, 1e-6)
                    << periods << " periods, type " << type;
            }
        }
    }
    // The second and the last case are the same loan: even a guess of -5 must lead to 0.285231.
    expectNumbers({
        {"Rate(48, -200, 8000)", 0.007701},
        {"Rate(12, -300, 1000)", 0.285231},
        {"Rate(10000, -1, 5000)", 0.000159},
        {"Rate(12, -300, 1000, 0, 0, -5)", 0.285231},
    });
}

TEST(FinancialFunctions, depreciation)
{
    // DDB stops at the salvage value: after nine periods 2400 * 0.8^9 = 322.12 is left, so the
    // tenth takes only 22.12. DB with 7 months in the first year has a seventh year for the rest.
    // VDB takes a share of a period that is cut: with factor 1 over two periods, 1200 goes first,
    // then the remaining 200, of which half a period gets 100. The lives of 2000000000 demand a
    // result without a step for each period.
    expectNumbers({
        {"SLN(30000, 7500, 10)", 2250}, {"SYD(30000, 7500, 10, 1)", 4090.909091},
        {"SYD(30000, 7500, 10, 10)", 409.090909}, {"DDB(2400, 300, 10, 1)", 480}, {"DDB(2400, 300, 10, 2, 1.5)", 306},
        {"DDB(2400, 300, 10, 10)", 22.122547}, {"DDB(1000, 100, 1, 1)", 900}, {"DDB(1000, 100, 2, 2)", 0},
        {"DB(1000000, 100000, 6, 1, 7)", 186083.333333}, {"DB(1000000, 100000, 6, 2, 7)", 259639.416667},
        {"DB(1000000, 100000, 6, 7, 7)", 15845.098473}, {"DB(0, 100, -1, 1)", 0},
        {"DB(1000, 100, 2000000000, 2000000000)", 0}, {"VDB(2400, 300, 10, 0, 0.875, 1.5)", 315},
        {"VDB(2400, 300, 120, 6, 18)", 396.306053}, {"VDB(2400, 300, 120, 6, 18, 1.5)", 311.808937},
        {"VDB(2400, 300, 10, 9, 10, true)", 22.122547}, {"VDB(2400, 300, 10, 0.5, 1, 5)", 600},
        {"VDB(2400, 1000, 2, 1, 1.5, 1)", 100}, {"VDB(2400, 300, 10, 3, 3)", 0},
        {"VDB(1000, 100, 2000000000, 0, 1500000000)", 777.844716},
        {"AmorLINC(2400, #2008-08-19#, #2008-12-31#, 300, 1, 0.15, 1)", 360},
        {"AmorDEGRC(2400, #2008-08-19#, #2008-12-31#, 300, 1, 0.15, 1)", 776},
        {"AmorDEGRC(1000, #2020-01-01#, #2020-12-31#, 0, 10, 1 / 11, 0)", 38}, // eleven years, whatever 1 / (1 / 11) is
    });
}

// Period by period, as one would do it by hand.
static double writeOff(const FLAsset& asset, double start, double end, double factor, bool neverSwitches)
{
    // What may still be written off, without the salvage value. The book value is therefore left +
    // asset.salvage.
    double left = asset.cost - asset.salvage, sum = 0;
    for (double period = 0; period < end; ++period) {
        // A life of 5.5 ends with a period of length 0.5. Without the switch to equal amounts,
        // periods keep their full length.
        double length = neverSwitches ? 1 : std::min(1.0, asset.life - period);
        double declining = (left + asset.salvage) * factor / asset.life;
        // Spreads the rest evenly over the remaining life. The divisor stays above zero as long as
        // end is at most the life, because period is below end.
        double equal = neverSwitches ? 0 : left / (asset.life - period);
        // The larger amount wins, which makes the switch, but never more than is left, so the book
        // value cannot fall below the salvage value.
        double amount = std::min(std::max(declining, equal), left);
        // Takes the share of the period that lies between start and end, and 0 for periods before
        // start. From 0.3 to 0.4 in a period of length 1 that is a tenth of the amount.
        sum += amount * std::max(std::min(end, period + 1) - std::max(start, period), 0.0) / length;
        left -= amount;
    }
    return sum;
}

TEST(FinancialFunctions, variableDecliningBalanceOfAnySpan)
{
    // The edges matter here: a salvage value equal to the cost leaves nothing to write off, a life
    // of 0.5 is shorter than one period, and a factor of 7 exceeds the shorter lives, so the first
    // period would take more than the whole book value.
    for (double salvage : {0.0, 1.0, 300.0, 2000.0, 2400.0}) {
        for (double life : {0.5, 1.0, 5.5, 10.0, 33.0}) {
            for (double factor : {0.0, 0.5, 1.0, 2.0, 7.0}) {
                for (bool neverSwitches : {false, true}) {
                    FLAsset asset {2400, salvage, life};
                    for (double start : {0.0, 0.3, life / 2}) {
                        // The first end gives an empty span, which must yield 0, and none exceeds
                        // the life, as writeOff requires.
                        for (double end : {start, start + 0.1, life}) {
                            EXPECT_NEAR(flVariableDecliningBalance(asset, start, end, factor, neverSwitches),
                                writeOff(asset, start, end, factor, neverSwitches), 1e-6)
                                << salvage << " after " << life << ", factor " << factor << ", " << start << " to "
                                << end << (neverSwitches ? ", never switches" : "");
                        }
                    }
                }
            }
        }
    }
}

TEST(FinancialFunctions, cashFlows)
{
    // NPV discounts even the first amount by one period, so 110 at 0.1 is worth 100, while IRR
    // takes the first amount as paid now. In the last XIRR case both amounts fall on one day, so
    // no rate can balance them, and the result is 0.
    expectNumbers({
        {"NPV(0.1, [-10000, 3000, 4200, 6800])", 1188.443412},
        {"NPV(0.1, [110])", 100},
        {"IRR([-100, 110])", 0.1},
        {"IRR([-70000, 12000, 15000, 18000, 21000])", -0.021245},
        {"IRR([-70000, 12000, 15000, 18000, 21000, 26000])", 0.086631},
        {"IRR([-70000, 12000, 15000], -0.1)", -0.443507},
        {"IRR([-100, 10])", -0.9},
        {"MIRR([-120000, 39000, 30000, 21000, 37000, 46000], 0.1, 0.12)", 0.126094},
        {"MIRR([-1000, 100], -1, 0.05)", -0.9},
        {"XNPV(0.09, [-10000, 2750, 4250, 3250, 2750], "
         "[#2008-01-01#, #2008-03-01#, #2008-10-30#, #2009-02-15#, #2009-04-01#])",
            2086.647602},
        {"XIRR([-10000, 2750, 4250, 3250, 2750], "
         "[#2008-01-01#, #2008-03-01#, #2008-10-30#, #2009-02-15#, #2009-04-01#])",
            0.373363},
        {"XIRR([-100, 110], [#2008-01-01#, #2008-01-01#])", 0},
    });
}

TEST(FinancialFunctions, refusals)
{
    // Where two arguments are wrong, the cases fix which one is reported: FV names the type, PV
    // the number of periods. NPer overflows because interest of 100 per period outruns a payment
    // of 50. Rate finds nothing when loan and payments have the same sign. Messages spell the
    // function's own name, CumIPMT, however the formula writes it.
    expectResults({
        {"FV(0.1, 0, 5, 5, 2)", "error: Argument #5 of 'FV' is out of range. <2>"}, // the type comes first
        {"PV(0.1, 0, 5, 5, 2)", "error: Argument #2 of 'PV' is out of range. <0>"},
        {"IPmt(0.1, 4, 3, 1000)",
            "error: A combination of the arguments of 'IPmt' are out of range. "
            "<IPmt(0.1, 4, 3, 1000)>"},
        {"NPer(0, 0, 1000)", "error: A combination of the arguments of 'NPer' are out of range. <NPer(0, 0, 1000)>"},
        {"NPer(0.1, 0, 0)", "error: A combination of the arguments of 'NPer' are out of range. <NPer(0.1, 0, 0)>"},
        {"NPer(0.1, -50, 1000)", "error: Numeric overflow. <NPer(0.1, -50, 1000)>"},
        {"Rate(0, -100, 1000)", "error: Argument #1 of 'Rate' is out of range. <0>"},
        {"Rate(12, 100, 1000)",
            "error: Numerical method did not converge; try another value for 'guess'. "
            "<Rate(12, 100, 1000)>"},
        {"IRR([100, 110])",
            "error: The 'values' array argument of 'IRR' must have both positive and negative "
            "entries. <IRR([100, 110])>"},
        {"XNPV(0.1, [1, 2], [#2020-01-01#])",
            "error: The size of the arrays must be the same. "
            "<XNPV(0.1, [1, 2], [#2020-01-01#])>"},
        {"XIRR([1, -2], [#2020-01-02#, #2020-01-01#])",
            "error: Argument #2 of 'XIRR' is out of range. "
            "<[#2020-01-02#, #2020-01-01#]>"},
        {"CUMIPMT(0.1, 10, 100, 5, 4, 0)", "error: Argument #5 of 'CumIPMT' is out of range. <4>"},
        {"CUMPRINC(0.1, 10, 100, 5, 11, 0)", "error: Argument #5 of 'CumPRINC' is out of range. <11>"},
        {"Effect(0.05, 0.5)", "error: Argument #2 of 'Effect' is out of range. <0.5>"},
        {"Effect(0.05, 3000000000)", "error: Argument #2 of 'Effect' is out of range. <3000000000>"},
        {"SLN(1000, 100, 0)", "error: Argument #3 of 'SLN' is out of range. <0>"},
        {"DB(1000, 100, 5, 6)", "error: Argument #4 of 'DB' is out of range. <6>"},
        {"VDB(2400, 300, 10, 5, 4)", "error: In 'VDB', argument #4 must be smaller than argument #5. <5>"},
        {"VDB(2400, 300, 10, 5, 11)", "error: Argument #5 of 'VDB' is out of range. <11>"},
        {"AmorDEGRC(2400, #2008-08-19#, #2008-12-31#, 300, 1, 0.5)",
            "error: Argument #6 of 'AmorDEGRC' is out of range. <0.5>"},
        {"AmorLINC(2400, #2008-08-19#, #2008-12-31#, 300, 1, 0.5, 2)",
            "error: Argument #7 of 'AmorLINC' is out of range. <2>"},
    });
}
