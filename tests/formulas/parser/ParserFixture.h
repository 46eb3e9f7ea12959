#pragma once

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/console/FLTableInterface.h"
#include "formulas/parser/FLParser.h"

// Formulas that may name the fields {A.x} and {A.y} and the custom function Twice.
class ParserTest : public testing::Test {
protected:
    // The tree, "-" for none, or the message with the text that it marks: "The ) is missing. <marked text>"
    std::string parse(const FLFormula& formula)
    {
        return describe(parseFormula(table, formula), formula.getFormulaText());
    }
    std::string parse(
        std::string_view text, FLSyntax syntax = FLSyntax::vortane, FLFormulaKind kind = FLFormulaKind::formulaField)
    {
        return parse(FLTableFormula(KTString::fromUtf8(text), syntax, kind, u"f"));
    }
    std::string parseBasic(std::string_view text) { return parse(text, FLSyntax::basic); }

    static std::string describe(const KTResult<FLNodePtr>& tree, std::u16string_view text)
    {
        if (tree.succeeded())
            return *tree ? dump(**tree).toUtf8() : "-";
        auto error = findFormulaErrorInfo(GetKTErrorChain(tree.code()), nullptr);
        if (!error)
            return "error without a place";
        KTString marked = text.substr(error->getTextStart(), error->getTextEnd() - error->getTextStart());
        return error->getText().toUtf8() + " <" + marked.toUtf8() + ">";
    }

    FLTableInterface table;
    FLTableField& x = *table.addField("A.x", "number", "null", "null", "null");
    FLTableField& y = *table.addField("A.y", "number", "null", "null", "null");
    FLTableFormula& twice =
        table.addFormula("Twice", "function () 2", FLSyntax::vortane, FLFormulaKind::customFunction);
};
