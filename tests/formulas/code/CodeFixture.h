/*
 * Gives tests a table with fields of many types and turns the compiled code of a formula into one
 * short line to compare. code() compiles the text, dumps the instructions and passes the dump
 * through shorten(), which is static and public so that tests with another table can use it too.
 */
#pragma once

#include "formulas/console/FLTableInterface.h"

// Formulas over a field of each type, {N} for a number to {SA} for an array of texts.
class CodeTest : public testing::Test {
public:
    // Cuts off the final End unless a label stands before it, since a jump then leads there.
    // "PushFieldValue {N}\nNegateNumber\nEnd\n" becomes "{N}; NegateNumber", while a dump that
    // finishes with "L2: End" keeps it and loses only the last separator.
    static std::string shorten(std::string code)
    {
        auto replaceAll = [&](std::string_view from, std::string_view to) {
            for (std::size_t at = 0; (at = code.find(from, at)) != code.npos; at += to.size())
                code.replace(at, from.size(), to);
        };
        replaceAll("PushFieldValue ", "");
        replaceAll("PushVariable ", "");
        replaceAll("\n", "; ");
        return code.substr(0, code.rfind(code.ends_with("; End; ") ? "; End; " : "; "));
    }

protected:
    CodeTest()
    {
        static constexpr std::pair<const char*, const char*> types[] = {{"N", "number"}, {"C", "currency"},
            {"B", "boolean"}, {"D", "date"}, {"T", "time"}, {"DT", "dateTime"}, {"S", "string"}};
        for (auto [name, type] : types) {
            table.addField(name, type, "null", "null", "null");
            table.addField(name + std::string("A"), type + std::string(" array"), "null", "null", "null");
            // There are no ranges of booleans, so {BR} and {BRA} don't exist.
            if (type != std::string("boolean")) {
                table.addField(name + std::string("R"), type + std::string(" range"), "null", "null", "null");
                table.addField(name + std::string("RA"), type + std::string(" range array"), "null", "null", "null");
            }
        }
    }

    // A failed compilation is reported but doesn't stop the test; code() then returns an empty
    // text.
    const FLTableFormula& compile(std::string_view text, FLSyntax syntax = FLSyntax::vortane)
    {
        FLTableFormula& formula = table.addFormula("Formula", text, syntax);
        EXPECT_TRUE(table.compile(formula).succeeded()) << text;
        return formula;
    }

    // The instructions but for End. Fields stand for the instructions that push them.
    std::string code(std::string_view text, FLSyntax syntax = FLSyntax::vortane)
    {
        const FLTableFormula& formula = compile(text, syntax);
        return formula.getCompiled() ? shorten(dump(formula.getCompiled()->code).toUtf8()) : "";
    }

    FLTableInterface table;
};
