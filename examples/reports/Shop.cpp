#include "Shop.h"

#include <filesystem>
#include <fstream>
#include <memory>
#include <sqlite3.h>

std::string readFile(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    return {std::istreambuf_iterator(file), {}};
}

void createDatabase(const std::string& file, const std::string& script)
{
    std::filesystem::remove(file);
    sqlite3* database = nullptr;
    int result = sqlite3_open(file.c_str(), &database);
    const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> closer(database, sqlite3_close);
    if (result == SQLITE_OK)
        result = sqlite3_exec(database, ("BEGIN;" + script + "COMMIT").c_str(), nullptr, nullptr, nullptr);
    if (result != SQLITE_OK)
        throw std::runtime_error("cannot create " + file + ": " + sqlite3_errmsg(database));
}

void Shop::addTables(Designer& design, std::initializer_list<std::u16string_view> tables) const
{
    for (const std::u16string_view table : tables) {
        if (connection.empty())
            design.addTable(file, table);
        else
            design.addServerTable(connection, password, table);
    }
}

void startDocument(const Engine& engine, Designer& design, std::u16string_view title)
{
    engine.check(design.getReport().put_ReportTitle(title));
    engine.check(design.getReport().put_ReportAuthor(u"Thornbury & Vale Ltd"));
    design.setPage(vxPaperA4, points(50));
}

void addLogo(Designer& design, std::int32_t size) { design.addPicture(REPORTS_FOLDER "/logo.png", {0, size}, size); }

void addLetterhead(Designer& design, std::u16string_view heading)
{
    constexpr Column firm {points(56), points(228)};
    design.style = {};
    addLogo(design, points(44));
    design.style = {.size = 16, .bold = true, .colour = navy, .top = points(5)};
    design.addText(u"Thornbury & Vale", firm);
    design.style = {.size = 8.5, .colour = grey, .top = points(27)};
    design.addText(u"5 Castle Wharf, Thornbury BS35 1HA  ·  01454 496012", firm);
    if (!heading.empty()) {
        design.style = {.size = 22, .colour = navy, .top = points(9)};
        design.addText(heading, {pageWidth - points(200), points(200), vxRightAlign});
    }
    design.addLine(points(56), 0, pageWidth, points(1.5), navy);
}

void addAddress(Designer& design, Column column)
{
    // A formula stops at the first null that it meets, so columns that may be null are tested first.
    design.addFormula(u"Address", uR"(
        Local StringVar lines := {customers.name} + Chr(10) + {customers.street} + Chr(10) + {customers.town};
        if not IsNull({customers.contact}) then lines := {customers.contact} + Chr(10) + lines;
        if not IsNull({customers.country}) then lines := lines + Chr(10) + UpperCase({customers.country});
        lines)");
    design.addField(u"{@Address}", column);
}

void addDate(Designer& design, std::u16string_view field, Column column)
{
    design.formatDate(*design.addField(field, column), vxDayMonthYear, vxShortMonth, u" ");
}

void addSmallPrint(Designer& design)
{
    design.style = {.size = 7.5, .colour = grey, .top = points(12)};
    design.addLine(points(7), 0, pageWidth, points(0.5), rule);
    design.addText(
        u"Thornbury & Vale Ltd  ·  Registered in England  ·  accounts@thornbury-vale.example", {0, points(380)});
}

void appendHeadings(
    const Engine& engine, Designer& design, std::u16string_view area, std::initializer_list<Heading> headings)
{
    auto band = design.appendSection(area, points(19), {.size = 8.5, .bold = true, .colour = white, .top = points(4)});
    engine.check(band->put_BackColor(navy));
    for (const auto& [text, column] : headings)
        design.addText(text, column);
}
