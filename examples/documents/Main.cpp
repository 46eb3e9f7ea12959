// Writes eight documents of a trading firm in one of five languages, and each in the formats that its receivers may ask
// for. words.txt has the words, and data.sql the figures.

#include "Document.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <sstream>
#include <vector>

namespace {

constexpr const char* usage = R"(usage: example-documents FOLDER LANGUAGE [DOCUMENT]...
The languages are en, de, ja, ar and th. The documents are invoice, delivery-note, price-list, letter, income-statement,
timetable, dashboard and listing; without a name, all are written.)";

constexpr std::string_view languages[] = {"en", "de", "ja", "ar", "th"};

// The name selects a document on the command line and also names its files.
constexpr struct {
    const char* name;
    void (*design)(Document&);
} documents[] = {
    {"invoice", designInvoice},
    {"delivery-note", designDeliveryNote},
    {"price-list", designPriceList},
    {"letter", designLetter},
    {"income-statement", designIncomeStatement},
    {"timetable", designTimetable},
    {"dashboard", designDashboard},
    {"listing", designListing},
};

// Continues after the inserted text, so a replacement that contains the part, such as '' for ', is
// not replaced again without end. The part must not be empty.
void replaceAll(std::string& text, std::string_view part, std::string_view other)
{
    for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at += other.size())
        text.replace(at, part.size(), other);
}

// A line holds a key and then one cell per language, in the order of languages. Empty lines and
// those that begin with # are skipped.
Words readWords(std::size_t language)
{
    Words words;
    std::istringstream lines(readFile(DOCUMENTS_FOLDER "/words.txt"));
    for (std::string line; std::getline(lines, line);) {
        if (line.empty() || line[0] == '#')
            continue;
        replaceAll(line, "\\n", "\n");
        std::vector<std::string> cells;
        // The last cell has no separator behind it: end becomes npos, substr takes the rest, and
        // the loop stops before the wrapped start is used.
        for (std::size_t start = 0, end = 0; end != line.npos; start = end + 3) {
            end = line.find(" | ", start);
            cells.push_back(line.substr(start, end - start));
        }
        // ja has index 2 and reads cell 3. Where a line has too few cells, cell 1 is used, so one
        // text can serve several languages; a key without any text makes at throw.
        words[plat::fromUtf8(cells[0])] = plat::fromUtf8(cells.at(cells.size() > language + 1 ? language + 1 : 1));
    }
    return words;
}

// Puts the words and pictures in place of their names in brackets.
std::string readData(const Words& words)
{
    std::string script = readFile(DOCUMENTS_FOLDER "/data.sql");
    for (const auto& [name, word] : words) {
        std::string text = plat::toUtf8(word);
        // Doubled quotes keep the word intact inside an SQL literal.
        replaceAll(text, "'", "''");
        replaceAll(script, "[" + plat::toUtf8(name) + "]", text);
    }
    for (const auto& file : std::filesystem::directory_iterator(DOCUMENTS_FOLDER "/pictures")) {
        const std::string name = file.path().filename();
        std::string bytes = "x'";
        // Each byte becomes two hex digits of an SQL blob literal. It must be unsigned, since a
        // negative value would index before the digits.
        for (const unsigned char byte : readFile(file.path()))
            bytes += {"0123456789abcdef"[byte / 16], "0123456789abcdef"[byte % 16]};
        replaceAll(script, "[" + name + "]", bytes + "'");
    }
    return script;
}

void writeDocuments(const std::filesystem::path& folder, std::string_view language, const std::set<std::string>& wanted)
{
    const auto* known = std::ranges::find(languages, language);
    if (known == std::end(languages))
        throw std::runtime_error(usage);
    const Words words = readWords(static_cast<std::size_t>(known - languages));
    // Set before the engine is created, so that the engine starts under this locale.
    setenv("LC_ALL", plat::toUtf8(words.at(u"locale")).c_str(), 1); // for numbers, dates and the engine's own words

    std::filesystem::create_directories(folder);
    const std::string database = folder / "documents.db";
    createDatabase(database, readData(words));

    const Engine engine;
    for (const auto& [name, design] : documents) {
        if (!wanted.empty() && !wanted.contains(name))
            continue;
        Document document(engine, database, words);
        design(document);
        const auto options = engine.get(document.getReport(), &IReport::get_ExportOptions);
        engine.check(options->put_ExcelExportPageAreaPair(vxExportPageAreaPairForEachPage));
        for (const char* extension : {".pdf", ".html", ".rtf", ".doc", ".xls", ".csv", ".txt", ".xml", ".rpt"})
            engine.exportReport(document.getReport(), folder / (std::string(name) + extension));
    }
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("example-documents", [&] {
        if (argumentCount < 3)
            throw std::runtime_error(usage);
        // Whatever follows the language becomes the set; with no more arguments it is empty, which
        // selects the whole table.
        writeDocuments(arguments[1], arguments[2], {arguments + 3, arguments + argumentCount});
    });
}
