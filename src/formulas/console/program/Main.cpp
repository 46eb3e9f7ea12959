// Evaluates formulas line by line, for people and for tests.
#include "formulas/base/FLCode.h"
#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/console/FLTableInterface.h"
#include "ktlib/calendar/KTCalendar.h"

#include <cstdio>
#include <fstream>
#include <iostream>

static constexpr const char* usage = R"(Usage: formula [--fields FILE] [--print-date YYYY-MM-DD] [--dump]

Reads lines of V or B (the Vortane or the Basic syntax), a tab and a formula, and prints a line for each: its value as a
literal, null, or "error: " and the message, a tab, and the start and the end of the place in the formula. In all of them
\n is a new line, \t a tab and \\ a backslash.

  --fields FILE     lines of name, type, previous, current and next value, separated by tabs. Types are number, currency,
                    boolean, date, time, dateTime, string, these followed by " range", " array" or " range array", memo
                    and blob. Values are literals, or empty for null.
  --print-date DAY  what CurrentDate gives
  --dump            show the tree and the code of each formula, too
)";

static std::string unescape(std::string_view text)
{
    std::string out;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // The character after a backslash, or zero if there is none. An unknown pair stays as it
        // is, backslash included. A known pair is taken in one step, so backslash, backslash, n
        // gives a backslash and an n, not a new line.
        const char next = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
        const char meant = next == 'n' ? '\n' : next == 't' ? '\t' : next == '\\' ? '\\' : '\0';
        out += meant ? meant : text[i];
        i += meant ? 1 : 0;
    }
    return out;
}

// The reverse of unescape. It keeps a result on one line and free of tabs, so that the tabs in the
// output only separate its columns.
static std::string escape(std::string_view text)
{
    std::string out;
    for (const char c : text) {
        if (c == '\n')
            out += "\\n";
        else if (c == '\t')
            out += "\\t";
        else if (c == '\\')
            out += "\\\\";
        else
            out += c;
    }
    return out;
}

static std::vector<std::string> split(std::string_view line)
{
    std::vector<std::string> parts;
    // Going on while start equals the size lets a tab at the end give one more, empty part: for
    // the letter a and a tab, start is 2 after the first part, and so is the size.
    for (std::size_t start = 0; start <= line.size();) {
        const std::size_t end = std::min(line.find('\t', start), line.size());
        // Unescaping comes after the split, so an escaped tab stays within its part.
        parts.push_back(unescape(line.substr(start, end - start)));
        start = end + 1;
    }
    return parts;
}

static bool readFields(const char* path, FLTableInterface& table)
{
    std::ifstream file(path);
    if (!file) {
        std::cerr << "formula: cannot read " << path << '\n';
        return false;
    }
    std::string line;
    // Empty lines count too, so that the number in the message fits the file.
    for (int number = 1; std::getline(file, line); ++number) {
        if (line.ends_with('\r'))
            line.pop_back();
        if (line.empty())
            continue;
        std::vector<std::string> parts = split(line);
        // Values left out at the end become empty, which addField takes as null; parts beyond the
        // fifth are dropped.
        parts.resize(5);
        if (!table.addField(parts[0], parts[1], parts[2], parts[3], parts[4])) {
            std::cerr << "formula: " << path << ", line " << number << ": the type or a value is wrong\n";
            return false;
        }
    }
    return true;
}

static KTDate readDate(const char* text)
{
    int year = 0, month = 0, day = 0, length = 0;
    // %n stores how many characters were read and isn't counted in the 3. For 2024-03-15x it gives
    // 10, where the x follows instead of the end, so the text is refused.
    const bool isComplete = std::sscanf(text, "%d-%d-%d%n", &year, &month, &day, &length) == 3 && !text[length];
    return isComplete ? YearMonthDayToDate(year, month, day) : noDate;
}

static void show(std::string_view title, const KTString& text)
{
    std::cout << title << '\n' << text.toUtf8();
    if (!text.view().ends_with(u'\n'))
        std::cout << '\n';
}

static void evaluate(std::string_view line, FLTableInterface& table, bool showsInside)
{
    const bool isBasic = line.starts_with("B\t");
    if (!isBasic && !line.starts_with("V\t")) {
        // Even this line has the two numbers, so that a reader can split all errors alike.
        std::cout << "error: A line begins with V or B and a tab.\t0\t0\n";
        return;
    }
    FLTableFormula formula(KTString::fromUtf8(unescape(line.substr(2))), isBasic ? FLSyntax::basic : FLSyntax::vortane);
    if (showsInside) {
        if (auto tree = FLFormulaChecker::checkedTree(table, formula); tree.succeeded() && *tree)
            show("tree", dump(**tree));
    }
    const FLFormulaOutcome outcome = table.run(formula);
    // Must follow the run, which compiles the formula; after a failed compilation there may be no
    // code.
    if (showsInside && formula.getCompiled())
        show("code", dump(formula.getCompiled()->code));

    const std::string text = escape(outcome.text.toUtf8());
    // The places count in the unescaped formula, where an escaped new line is one character.
    if (outcome.isError)
        std::cout << "error: " << text << '\t' << outcome.textStart << '\t' << outcome.textEnd << '\n';
    else
        std::cout << text << '\n';
}

int main(int argumentCount, char** arguments)
{
    std::ios::sync_with_stdio(false);
    FLTableInterface table;
    bool showsInside = false;
    for (int i = 1; i < argumentCount; ++i) {
        const std::string_view option = arguments[i];
        // Null for the last argument, so an option that lacks its value falls through to the usage
        // text.
        const char* value = i + 1 < argumentCount ? arguments[i + 1] : nullptr;
        if (option == "--dump") {
            showsInside = true;
        } else if (option == "--help") {
            std::cout << usage;
            return 0;
        } else if (option == "--fields" && value) {
            if (!readFields(value, table))
                return 2;
            ++i;
        } else if (option == "--print-date" && value) {
            const KTDate date = readDate(value);
            if (date == noDate) {
                std::cerr << "formula: " << value << " is no date\n";
                return 2;
            }
            table.setPrintDateTime(static_cast<std::uint32_t>(date), FLFormulaInterface::notFetched);
            ++i;
        } else {
            std::cerr << usage;
            return 2;
        }
    }

    std::string line;
    // An error in a formula is part of the output: the loop goes on, and the program still returns
    // 0.
    while (std::getline(std::cin, line)) {
        if (line.ends_with('\r'))
            line.pop_back();
        evaluate(line, table, showsInside);
    }
    return 0;
}
