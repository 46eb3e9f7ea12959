// Designs five reports on the database of shop.sql, and writes each as a report file and as a PDF document.

#include "Shop.h"

#include <filesystem>
#include <vector>

namespace {

constexpr const char* usage = R"(usage: example-reports FOLDER [OPTION]...
  --odbc CONNECTION   reads a server on which shop.sql was run, in place of a new FOLDER/shop.db. The connection is like
                      "Driver=PostgreSQL Unicode;Servername=localhost;Database=shop;Uid=me", and the password is in the
                      variable MOBELUX_PASSWORD
  --with-data         saves the reports with their data)";

constexpr struct {
    const char* name;
    void (*design)(const Engine&, Designer&, const Shop&);
} reports[] = {
    {"invoice", designInvoice},
    {"statement", designStatement},
    {"labels", designLabels},
    {"top-ten", designTopTen},
    {"letter", designLetter},
};

struct Request {
    std::filesystem::path folder;
    std::string connection;
    bool withData = false;
};

Request parseArguments(const std::vector<std::string>& words)
{
    Request request;
    for (auto word = words.begin(); word != words.end(); ++word) {
        if (*word == "--with-data")
            request.withData = true;
        else if (*word == "--odbc" && word + 1 != words.end())
            request.connection = *++word;
        else if (!word->starts_with("--") && request.folder.empty())
            request.folder = *word;
        else
            throw std::runtime_error(usage);
    }
    if (request.folder.empty())
        throw std::runtime_error(usage);
    return request;
}

void writeReports(const Request& request)
{
    std::filesystem::create_directories(request.folder);
    const char* password = std::getenv("MOBELUX_PASSWORD");
    const Shop shop {
        .file = request.folder / "shop.db", .connection = request.connection, .password = password ? password : ""};
    if (shop.connection.empty())
        createDatabase(shop.file, readFile(REPORTS_FOLDER "/shop.sql"));

    const Engine engine;
    for (const auto& [name, design] : reports) {
        const Ref<IReport> report = engine.newReport();
        Designer designer(engine, report);
        design(engine, designer, shop);

        const std::string path = request.folder / name;
        engine.exportReport(*report, path + ".pdf");
        if (!request.withData)
            engine.check(report->DiscardSavedData());
        engine.check(report->SaveAs(plat::fromUtf8(path + ".rpt"), vxDefaultFileFormat), "save " + path + ".rpt");
    }
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("example-reports", [&] {
        writeReports(parseArguments({arguments + 1, arguments + argumentCount}));
    });
}
