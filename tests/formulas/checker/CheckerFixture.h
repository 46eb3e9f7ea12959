#pragma once

#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/parser/ParserFixture.h"

// What the checker makes of a formula: its tree with types and conversions, or the message.
//
// There is a field for each type: {n} a number, {c} a currency amount, {b}, {d}, {t}, {dt} and {s}, and each in other
// forms: {n range}, {n array}, {n range array}.
class CheckerTest : public ParserTest {
protected:
    CheckerTest()
    {
        static constexpr std::pair<const char*, const char*> types[] = {{"n", "number"}, {"c", "currency"},
            {"b", "boolean"}, {"d", "date"}, {"t", "time"}, {"dt", "datetime"}, {"s", "string"}};
        for (auto [name, type] : types) {
            for (const char* form : {"", " range", " array", " range array"})
                table.addField(name + std::string(form), type + std::string(form), "null", "null", "null");
        }
    }

    std::string check(
        std::string_view text, FLSyntax syntax = FLSyntax::vortane, FLFormulaKind kind = FLFormulaKind::formulaField)
    {
        FLTableFormula formula(KTString::fromUtf8(text), syntax, kind, u"f");
        return describe(FLFormulaChecker::checkedTree(table, formula), formula.text);
    }
};
