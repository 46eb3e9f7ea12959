#pragma once

#include "Designer.h"

// What the five reports share: the database of shop.sql, and the firm's stationery.

// Where the tables are: on a server if there is a connection text, otherwise in the SQLite file.
struct Shop {
    std::string file;
    std::string connection;
    std::string password;

    void addTables(Designer&, std::initializer_list<std::u16string_view> tables) const;
};

std::string readFile(const std::string& path);
void createDatabase(const std::string& file, const std::string& script); // of SQLite, in place of an older one

constexpr std::uint32_t navy = rgb(24, 58, 94);
constexpr std::uint32_t grey = rgb(105, 112, 120);
constexpr std::uint32_t rule = rgb(190, 198, 206);
constexpr std::uint32_t tint = rgb(232, 238, 244);
constexpr std::uint32_t white = rgb(255, 255, 255);

constexpr std::int32_t pageWidth = points(495); // between the margins
constexpr Column wholeLine {0, pageWidth};
constexpr Column rightHalf {pageWidth / 2, pageWidth / 2, vxRightAlign};

constexpr Designer::Number plain {};
constexpr Designer::Number figures {.decimals = 2, .separatesThousands = true};
constexpr Designer::Number money {.decimals = 2, .separatesThousands = true, .currency = u"£"};

// Gives the report its title, and A4 paper.
void startDocument(const Engine&, Designer&, std::u16string_view title);

// These fill the section that was started last.
void addLogo(Designer&, std::int32_t size);
void addLetterhead(Designer&, std::u16string_view heading);
void addAddress(Designer&, Column); // of the current record of the table "customers"
void addDate(Designer&, std::u16string_view field, Column);
void addSmallPrint(Designer&);

// Adds a navy band with the headings of columns to an area.
struct Heading {
    std::u16string_view text;
    Column column;
};
void appendHeadings(const Engine&, Designer&, std::u16string_view area, std::initializer_list<Heading>);

void designInvoice(const Engine&, Designer&, const Shop&);
void designStatement(const Engine&, Designer&, const Shop&);
void designLabels(const Engine&, Designer&, const Shop&);
void designTopTen(const Engine&, Designer&, const Shop&);
void designLetter(const Engine&, Designer&, const Shop&);
