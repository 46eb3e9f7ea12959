#pragma once

#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/console/FLTableField.h"
#include "formulas/console/FLTableFormula.h"
#include "formulas/report/FLReportInterface.h"

#include <deque>

// The result of compiling and evaluating a formula.
struct FLFormulaOutcome {
    KTString text; // the value as a literal, null, or the message
    bool isError = false;
    std::uint32_t textStart = 0; // the place of the error
    std::uint32_t textEnd = 0;
};

// Fields and formulas without a report, for the console, tests and benchmarks:
//
//     FLTableInterface table;
//     table.addField("Orders.Amount", "currency", "null", "12.5", "14");
//     table.addFormula("Double", "{Orders.Amount} * 2");
//     table.evaluate("{@Double} + 1");      // 26
//     table.evaluate("{Orders.Amount} + true"); // error: A currency amount is required here. <true>
class FLTableInterface : public FLReportInterface {
public:
    FLTableInterface();
    ~FLTableInterface() override;

    // The type is "number", "string array", "date range" and so on, or "memo" or "blob"; values are literals or null.
    // Returns null if one of them is wrong. A name that begins with ? is that of a parameter.
    FLTableField* addField(std::string_view name, std::string_view type, std::string_view previous,
        std::string_view current, std::string_view next);
    FLTableFormula& addFormula(std::string_view name, std::string_view text, FLSyntax = FLSyntax::vortane,
        FLFormulaKind = FLFormulaKind::formulaField);

    // Compiles and evaluates. With an error the text shows the place in angle brackets.
    std::string evaluate(
        std::string_view text, FLSyntax = FLSyntax::vortane, FLFormulaKind = FLFormulaKind::formulaField);
    std::string evaluateBasic(std::string_view text) { return evaluate(text, FLSyntax::basic); }
    FLFormulaOutcome run(FLTableFormula&, const FLEvaluationContext& = {});
    KTCode compile(FLTableFormula&); // as its kind asks for

    KTResult<FLField*> findFieldByName(std::u16string_view name) override;
    bool isDefinitionFlagClear() override { return caseSensitive; }

    bool caseSensitive = false; // comparisons of texts

private:
    class Records;

    std::vector<std::unique_ptr<FLTableField>> m_fields;
    std::deque<FLTableFormula> m_formulas;
    std::unordered_map<std::u16string, FLField*> m_names; // as between braces, by makeNameKey
};
