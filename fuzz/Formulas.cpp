/*
 * Evaluates the input against a table of fields and formulas that is filled once and kept for all
 * later inputs.
 */
#include "Target.h"

#include "formulas/console/FLTableInterface.h"

// Compiles the text and evaluates it. The first byte chooses the syntax.
void readInput(std::span<const std::byte> input)
{
    static FLTableInterface table;
    // The initializer of a static runs only on the first call, so nothing is added twice. Its
    // value is not needed.
    [[maybe_unused]] static const bool hasFields = [] {
        // Seven types in four forms make 28 fields, each named after its type, such as "date range
        // array".
        for (const char* type : {"number", "currency", "boolean", "date", "time", "dateTime", "string"}) {
            for (std::string form : {"", " range", " array", " range array"})
                table.addField(type + form, type + form, "null", "null", "null");
        }
        table.addField("N", "number", "null", "12.5", "14");
        table.addField("C", "currency", "null", "12.5", "14");
        table.addField("S", "string", "null", "\"some text\"", "null");
        table.addField("D", "date", "null", "#2024-02-29#", "null");
        table.addFormula("F", "{N} * 2");
        table.addFormula("Twice", "function (numberVar a, optional stringVar b := 'x') a * 2", FLSyntax::vortane,
            FLFormulaKind::customFunction);
        return true;
    }();
    if (input.empty())
        return;
    std::string_view text(reinterpret_cast<const char*>(input.data()) + 1, input.size() - 1);
    // Who asks for more rounds of a loop gets them.
    if (KTString::fromUtf8(text).findIgnoringCase(u"option") != KTString::notFound)
        return;
    // Text with "option" anywhere, even within "optional", does not get here. An odd first byte
    // means basic syntax.
    table.evaluate(text, std::to_integer<unsigned>(input[0]) & 1 ? FLSyntax::basic : FLSyntax::vortane);
}
