// Brings docs/formulas.md up to date with the tables of the language, and evaluates its examples.
#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLFunctionNames.h"
#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/checker/FLFunctionSignature.h"
#include "formulas/console/FLTableInterface.h"
#include "ktlib/calendar/KTCalendar.h"
#include "platform/files/Text.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <regex>
#include <set>
#include <sstream>

static constexpr const char* usage = R"(Usage: formula-reference [--check] docs/formulas.md

Rewrites these parts of the file, or with --check fails if they are out of date:

  | `Name` | … | text |   the names and signatures in a function's row. Every function must have a row.
  <!-- constants -->      the next line, which lists all constants
  `formula` → `value`     the value of an example in the Vortane syntax
  // gives value          the value of the block of code that ends with this line; in Basic syntax, ' gives value
)";

namespace {

std::string quote(std::u16string_view text) { return '`' + plat::toUtf8(text) + '`'; }

void append(std::string& list, std::string_view separator, std::string_view item)
{
    if (!list.empty())
        list += separator;
    list += item;
}

// The main name first. Those that only one syntax knows are marked.
std::string listNames(FLFunctionId id)
{
    const std::pair<std::span<const FLFunctionName>, const char*> tables[] = {
        {getFunctionNames(), ""}, {getBareConstantNames(), " (V)"}, {getBasicExtraNames(), " (B)"}};
    std::string names;
    for (const auto& [table, mark] : tables) {
        for (const FLFunctionName& row : table) {
            if (row.id == id)
                append(names, ", ", quote(row.name) + mark);
        }
    }
    return names;
}

std::string describeTypes(const FLTypeSet& types)
{
    if (types.contains(FLType::numberArray) && types.contains(FLType::stringRangeArray))
        return "array";
    std::string text;
    // Needs the types from number to stringRangeArray to be consecutive in FLType; one outside
    // that stretch wouldn't be listed.
    for (auto i = static_cast<int>(FLType::number); i <= static_cast<int>(FLType::stringRangeArray); ++i) {
        if (const auto type = static_cast<FLType>(i); types.contains(type))
            append(text, "/", formatValueTypeName(type).toUtf8());
    }
    // Two pairs get a short name, but only when they are the whole set: number/currency/string
    // stays as it is.
    return text == "number/currency" ? "amount" : text == "date/dateTime" ? "day" : text;
}

std::string describeSignature(const FLFunctionSignature& signature)
{
    std::string arguments;
    // Arguments from leastArguments on are optional and get a question mark: with least 1 and most
    // 2, both numbers, the text is (number, number?).
    for (std::size_t i = 0; i < signature.mostArguments; ++i)
        append(
            arguments, ", ", describeTypes(signature.arguments[i].types) + (i < signature.leastArguments ? "" : "?"));
    const std::string result =
        signature.result == FLType::none ? "type of the first" : formatValueTypeName(signature.result).toUtf8();
    return arguments.empty() ? result : "(" + arguments + "): " + result;
}

// Empty for a function whose calls are checked by code.
std::string listSignatures(FLFunctionId id)
{
    std::string list;
    for (const FLFunctionSignature& signature : FLFormulaChecker::getSignatures(id)) {
        // Signatures with a check of their own are left out; if none remain, updateFunctionRow
        // keeps the text that the row already has.
        if (!signature.check)
            append(list, "<br>", describeSignature(signature));
    }
    return list;
}

std::string listConstants()
{
    std::string list;
    for (const FLFunctionName& row : getFunctionNames()) {
        if (const std::optional<double> value = findConstant(row.id)) {
            char number[32];
            // Ten significant digits without trailing zeros, so 1 prints as 1 and not 1.000000000.
            // Even with a sign and an exponent that stays well below 32 characters.
            std::snprintf(number, sizeof number, "%.10g", *value);
            const bool isBareToo = std::ranges::count(getBareConstantNames(), row.id, &FLFunctionName::id) > 0;
            append(list, ", ", quote(row.name) + (isBareToo ? "° " : " ") + number);
        }
    }
    return list;
}

// The fields, the time and the call of a custom function are those that the document names.
std::string evaluate(std::string_view formula, FLSyntax syntax)
{
    constexpr std::uint32_t noon = 12 * 3600;
    // A new table for each example keeps the variables and formulas of one from reaching the next;
    // the fixed day and time keep results from changing with the clock.
    FLTableInterface table;
    table.setPrintDateTime(static_cast<std::uint32_t>(YearMonthDayToDate(2024, 3, 15)), noon);
    table.addField("Orders.Amount", "currency", "10", "12.5", "null");
    table.addField("Orders.Customer", "string", "\"Ann\"", "\"Bob\"", "null");
    table.addField("Orders.Date", "date", "null", "#2024-03-05#", "null");
    table.addField("Orders.Discount", "number", "null", "null", "null");
    if (!formula.starts_with("Function"))
        return table.evaluate(formula, syntax);
    table.addFormula("Gross", formula, syntax, FLFormulaKind::customFunction);
    return table.evaluate("Gross($100)");
}

// Goes through one document from top to bottom and carries its state from line to line. update
// must come before getFunctionsWithoutRow, as m_described is filled on the way.
class Updater {
public:
    std::string update(std::istream& document)
    {
        std::string result;
        // m_previousLine takes the line as read, not as rewritten. Each line gets a line end, so a
        // document that lacks the last one counts as changed.
        for (std::string line; std::getline(document, line); m_previousLine = line)
            result += updateLine(line) + '\n';
        return result;
    }

    std::set<std::u16string_view> getFunctionsWithoutRow() const
    {
        std::set<std::u16string_view> names;
        for (auto table : {getFunctionNames(), getBareConstantNames(), getBasicExtraNames()}) {
            for (const FLFunctionName& row : table) {
                // Constants need no row, as listConstants covers them. A row counts for the id, so
                // it covers all names of its function.
                if (!findConstant(row.id) && !m_described.contains(row.id))
                    names.insert(row.name);
            }
        }
        return names;
    }

private:
    std::string updateLine(const std::string& line)
    {
        // An opening and a closing fence are treated alike: both empty the block and set the
        // syntax, so text after a Basic block is back to Vortane.
        if (line.starts_with("```")) {
            m_syntax = line == "```basic" ? FLSyntax::basic : FLSyntax::vortane;
            m_block.clear();
            return line;
        }
        const std::string mark = m_syntax == FLSyntax::basic ? "' gives" : "// gives";
        // This line doesn't join the block, so a second one further down evaluates the same lines
        // again, plus those in between.
        if (line.starts_with(mark))
            return mark + ' ' + evaluate(m_block, m_syntax);
        m_block += line + '\n';

        if (m_previousLine == "<!-- constants -->")
            return listConstants();
        // Starts at the head of the table and lasts while lines begin with a bar. The head itself
        // passes through updateFunctionRow unchanged, as it has no name in backticks.
        m_isInFunctions = line.starts_with("| function |") || (m_isInFunctions && line.starts_with('|'));
        return updateExamples(m_isInFunctions ? updateFunctionRow(line) : line);
    }

    std::string updateFunctionRow(const std::string& line)
    {
        // Group 1 is the first name of the row and group 2 the whole second cell. Further names in
        // the first cell are skipped, since listNames writes them anew.
        static const std::regex row(R"(^\| `(\w+)`[^|]*\|([^|]*)\|)");
        std::smatch match;
        if (!std::regex_search(line, match, row))
            return line;
        const std::optional<FLFunctionId> id = lookUpFunctionName(plat::fromUtf8(match.str(1)), FLSyntax::vortane);
        if (!id)
            return "(" + match.str(1) + " is no function)";
        m_described.insert(*id);
        const std::string signatures = listSignatures(*id);
        // The old cell brings its own blanks, a new one needs them added. What follows the second
        // cell is kept.
        return "| " + listNames(*id) + " |" + (signatures.empty() ? match.str(2) : ' ' + signatures + ' ') + '|'
            + match.suffix().str();
    }

    static std::string updateExamples(std::string line)
    {
        static const std::regex example("`([^`]+)` → `[^`]*`");
        std::string result;
        // Only the formula is kept from an example; its old value is dropped. The suffix is copied
        // into a new string before line changes, as match points into the old text.
        for (std::smatch match; std::regex_search(line, match, example); line = match.suffix().str())
            result +=
                match.prefix().str() + '`' + match.str(1) + "` → `" + evaluate(match.str(1), FLSyntax::vortane) + '`';
        return result + line;
    }

    std::string m_previousLine;
    std::string m_block; // the lines since a block of code began
    FLSyntax m_syntax = FLSyntax::vortane;
    bool m_isInFunctions = false;
    std::set<FLFunctionId> m_described;
};

} // namespace

int main(int argumentCount, char** arguments)
{
    const bool onlyChecks = argumentCount == 3 && std::string_view(arguments[1]) == "--check";
    const char* path = arguments[argumentCount - 1];
    std::stringstream document;
    // Inserting a stream buffer fails if it yields no characters, so a missing and an empty file
    // both end here.
    if ((argumentCount != 2 && !onlyChecks) || !(document << std::ifstream(path).rdbuf())) {
        std::cerr << usage;
        return 2;
    }

    // The examples must not depend on who runs them.
    setenv("LC_ALL", "en_US.UTF-8", 1);
    setenv("MOBELUX_SETTINGS", "/nonexistent", 1);

    Updater updater;
    // Evaluates the examples on the way, so the environment must be set by now.
    const std::string updated = updater.update(document);
    const std::set<std::u16string_view> missing = updater.getFunctionsWithoutRow();
    for (const std::u16string_view name : missing)
        std::cerr << path << " needs a row: | " << quote(name) << " | | what it returns |\n";
    if (updated != document.str()) {
        if (onlyChecks) {
            std::cerr << path << " is out of date: run " << arguments[0] << ' ' << path << '\n';
            return 1;
        }
        // The flush is part of the condition, since an error that comes only on closing would go
        // unnoticed.
        if (!(std::ofstream(path) << updated << std::flush)) {
            std::cerr << "formula-reference: cannot write " << path << '\n';
            return 1;
        }
    }
    // A function without a row is a failure even when the file was written.
    return missing.empty() ? 0 : 1;
}
