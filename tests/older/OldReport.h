/*
 * Composes reports as flat sequences of tagged records, in which the meaning of a record depends
 * on those before it. Small functions in the namespace old make the records for fields, text and
 * objects, Area and placed() arrange them, and Report::write() puts everything into file order
 * behind a header with counts. Counts and records are written separately, so both must agree.
 * salesByRegion and salesCrossTab are ready designs, and the functions for the table, its saved
 * rows and the bitmap also serve the reports of version 5.
 */
#pragma once

#include "older/OldDatabase.h"
#include "older/tagged/RDOldRecords.h"

// Writes reports from before version 5 on the table "sales".

inline constexpr char salesRows[] = R"(
    create table sales (region varchar(5), city varchar(9), amount double, logo blob);
    insert into sales (region, city, amount)
    values ('East', 'Boston', 10), ('West', 'Reno', 20), ('East', 'Salem', 40.5), ('West', 'Yuma', 80);)";

// The text lengths include a terminator: varchar(5) gives 6 and varchar(9) gives 10.
inline Tagged salesDatabase(const std::string& path, const std::string& driver = {})
{
    return oldDatabase({{"sales",
        {{"region", RDValueType::string, 6}, {"city", RDValueType::string, 10}, {"amount", RDValueType::number, 8},
            {"logo", RDValueType::blob, 4}},
        path, "sqlite", driver}});
}

inline Bytes savedSalesRow(const std::string& region, const std::string& city, double amount)
{
    // Texts are padded to their full field, so every row has 1 + 6 + 10 + 8 = 25 bytes. The amount
    // is stored a hundredfold, 1.5 as 150. The logo isn't saved.
    return Bytes().u8(7).add(narrow(region, 6)).add(narrow(city, 10)).f64(amount * 100);
}

// A bitmap of two by two coloured pixels.
inline Bytes smallBitmap() { return Bytes().u32(40, 2, 2).u16(1, 24).zeros(24).u32(0xFF, 0xFF, 0xFF00, 0xFF00); }

namespace old {

using enum RDOldTag;

inline Tagged record(RDOldTag tag, const Bytes& value = {}) { return Tagged().record(static_cast<int>(tag), value); }
inline Tagged words(RDOldTag tag, auto... numbers) { return record(tag, Bytes().u16(numbers...)); }
inline Tagged string(RDOldTag tag, const std::string& value) { return record(tag, narrow(value)); }
// Joins the parts without a frame around them, so an empty part leaves no trace. Optional pieces
// such as a border or saved rows rely on this.
inline Tagged all(const std::vector<Tagged>& parts)
{
    Tagged records;
    for (const Tagged& part : parts)
        records.then(part);
    return records;
}

// --- References to fields

inline Tagged reference(const Tagged& target, int savedSize = 0, int savedOffset = 0)
{
    // The records of the target follow directly. Size and offset say where the value lies in a
    // saved row and stay 0 for things that aren't saved there.
    return words(fieldReference, 0, savedSize, savedOffset).then(target);
}
inline Tagged column(const std::string& name)
{
    // Repeats the layout of savedSalesRow: 6 bytes at 1, 10 at 7, 8 at 17. Any name other than
    // region and city gets the place of the amount.
    const auto [size, offset] = name == "region" ? std::pair(6, 1)
        : name == "city"                         ? std::pair(10, 7)
                                                 : std::pair(8, 17);
    return reference(string(databaseField, "sales." + name), size, offset);
}
inline Tagged label(const std::string& value) { return reference(string(text, value)); }
// The area is the number of the level to total: 4 in the group footer, 6 in the report footer,
// 0xFFFF in the cross-tab.
inline Tagged sum(int area) { return reference(words(summaryField, 0, 0, 0, 0, area)).then(column("amount")); }

// --- Lines of text

struct Format {
    int left = 0;
    int width = 1400;
    int decimals = 1;
    int growMode = 0;
    char thousandSymbol = ',';
    // Chooses the shorter form of the record, which has no room for growMode.
    bool isShort = false;

    Tagged write() const
    {
        // The long form adds up to 80 bytes and the short one to 64: it leaves out 4 zeros in the
        // middle, 8 near the end and the last two numbers.
        Bytes bytes =
            Bytes().u16(left, width, 0, 1, 0, 0, 0, 1, 1, 1).u8(decimals).u16(isShort ? 0 : 9, isShort, 0, 0, 1, 0);
        bytes.u8(thousandSymbol, '.', '$').zeros(isShort ? 0 : 4).u16(0, 0, 0, 0, 0).zeros(isShort ? 18 : 26);
        return record(format, isShort ? bytes : bytes.u16(growMode, 0));
    }
};

inline Tagged arial(int points = 10) { return record(font, narrow("Arial", 32).u16(0, 0, 0, points).u8(0).u16(0)); }
inline Tagged object(const Tagged& content, const Format& format = {}, const Tagged& border = {})
{
    // The order is fixed: format, border if there is one, font, content.
    return all({format.write(), border, arial(), content});
}
// The first number counts runs of text and the second objects, so a row has 0 runs. The heading in
// salesByRegion is the reverse, with 2 and 0.
inline Tagged row(const std::vector<Tagged>& objects) { return words(textLine, 0, objects.size()).then(all(objects)); }

struct Area {
    int kind;
    std::vector<Tagged> lines = {};
    std::vector<Tagged> graphics = {};
    bool hide = false;
    bool suppressBlankLines = false;

    Tagged write() const
    {
        // The counts of lines and graphics come first, and the records follow in the same order.
        return all({words(area, lines.size(), kind, hide, 0, 0, 0, suppressBlankLines, 0, 0, graphics.size()),
            all(lines), all(graphics)});
    }
};

inline Tagged placed(int left, int top, int right, int bottom, const Tagged& content)
{
    // Writes the size as well as the edges, so 6000 to 6800 gives the width 800 followed later by
    // both positions.
    return words(graphic, 0, 1, 0, right - left, bottom - top, 0, 0, 0, 0, 0, 0, left, top, right, bottom)
        .then(content);
}

struct Report {
    std::string database;
    std::vector<Tagged> areas = {};
    // Each element holds all records of one group, because the header counts elements.
    std::vector<Tagged> groups = {}; // options, header and footer
    std::vector<Tagged> lines = {};
    std::vector<Tagged> boxes = {};
    std::vector<Tagged> sortFields = {};
    std::vector<Tagged> groupSortFields = {};
    Tagged printer = {};
    Tagged formulaRecords = words(formulas, 0);
    std::string selection = {};
    Bytes version = Bytes().u16(4, 5).u8(0);
    std::vector<Bytes> savedRows = {};
    Tagged trailer = {};
    std::string driver = {};

    Tagged write() const
    {
        Bytes head = Bytes().zeros(5).add(version);
        // These counts must match the lists written below, in which each element stands for one
        // area, group, line or box.
        head.u16(areas.size(), groups.size(), sortFields.size(), groupSortFields.size(), lines.size(), boxes.size());
        Tagged data;
        // Only with saved rows does the header go on after the counts. It takes the row size from
        // the first row, so all rows must be equally long.
        if (!savedRows.empty()) {
            head.u32(0).u16(1, 1, 1, 0).zeros(5).u32(2450000, 0).u16(0, savedRows.front().size()).u32(savedRows.size());
            Bytes rows;
            for (const Bytes& row : savedRows)
                rows.add(row);
            data = record(savedRecords, imploded(rows));
        }
        // RDOldTag::database is qualified because the member database hides the tag of that name.
        const Tagged records = all({record(header, head), string(title, "Sales"), string(selectionText, selection),
            string(selectionText, ""), record(RDOldTag::database, salesDatabase(database, driver)), printer,
            words(margins, 720, 720, 720, 720), formulaRecords, all(sortFields), all(groupSortFields), all(areas),
            all(groups), all(lines), all(boxes), data, trailer});
        keepSeed("OldReport", records);
        return records;
    }
};

// Sales by region, with a formula, a parameter, totals, a picture, a chart, a line and a box.
inline Report salesByRegion(const std::string& database)
{
    Report report {database};
    const Tagged factor = reference(
        record(parameterField, Bytes().u16(0, 6, 0).add(narrow("factor", 256)).add(narrow("Factor?", 256)).f64(200)));
    report.formulaRecords = all({words(formulas, 1, 1), words(formulaHeader, 6, 8, 1, 0, 0, 1),
        string(formulaName, "twice"), string(formulaText, "{sales.amount} * 2"), column("amount"), factor});
    report.selection = "{sales.amount} > 10";
    report.sortFields = {words(sortDirection, 1).then(column("city"))};

    const Bytes bitmap = smallBitmap();
    // The first record announces the size of the data, here 56 bytes: a header of 40 and two lines
    // of pixels of 8 each.
    const Tagged logo = all({record(picture, Bytes().u32(bitmap.size(), 0).u16(1)), string(pictureName, "logo"),
        record(pictureData, bitmap)});
    const Tagged bars = all({record(chart, Bytes().u32(0).u16(0, 0xFFFF, 0, 1).f64(0, 0)), sum(2), record(chartGraph),
        record(chartTexts, narrow("Regions").add(narrow("")))});
    // Each run states its length before its text, 7 for "Annual " with the space that separates
    // the words.
    auto run = [](const std::string& value) {
        return all({words(textRun, value.size()), string(runText, value), arial(16)});
    };
    const Tagged heading = all({words(textLine, 2, 0), run("Annual "), run("sales")});
    const Tagged frame = record(border, Bytes().u16(1, 1, 1, 2, 0, 0, 0).u32(0, 0xC0FFFF));
    report.areas = {
        Area {1000, {heading}, {placed(6000, 0, 6800, 800, logo), placed(0, 900, 5000, 3600, bars)}}.write(),
        Area {2000, {row({object(label("City\r\nname")), object(reference(words(specialField, 5)), {4000, 900, 0})})}}
            .write(),
        Area {4000,
            {row({object(column("city")), object(column("amount"), {1500}),
                object(reference(string(formulaName, "twice")), {3000})})}}
            .write(),
        Area {7000, {row({object(label("Confidential"))})}}.write(),
        Area {8000, {row({object(label("Total")), object(sum(6), {1500}, frame)})}}.write(),
    };
    // One group, made of its options, the field it groups by, and the areas for header and footer.
    report.groups = {all({words(groupOptions, 0, 0, 0, 0), column("region"),
        Area {3000, {row({object(reference(words(groupNameField, 0, 0)))})}}.write(),
        Area {5000, {row({object(sum(4), {1500})})}}.write()})};
    report.lines = {
        record(line, Bytes().u16(1, 0, 1, 20).u32(0).u16(1, 0, 0, 32767, 1, 0, 5000, 32767)).then(record(text))};
    report.boxes = {record(box, Bytes().u16(1, 0, 1, 20).u32(0xFF).zeros(30).u16(2, 0, 10, 10, 4, 0, 4600, 32767))
                        .then(record(text))};
    return report;
}

// A report of version 3 whose cross-tab has formatted cells: cities by regions.
inline Report salesCrossTab(const std::string& database)
{
    // A cell with content consists of a cell record, a marker for its first object and the object
    // itself.
    auto filled = [](const Tagged& content) { return all({words(cell, 0), record(firstObjectCell), object(content)}); };
    auto condition = [](const char* name) { return words(crossTabCondition, 0, 0, 0, 0, 0, 0, 0).then(column(name)); };
    const Tagged total = filled(sum(0xFFFF));
    // Three by three cells, row by row: an empty corner, the region and "All regions", then the
    // city with two totals, then "All cities" with two totals. The conditions for the column field
    // and the row field come after the cells.
    const Tagged grid = all({words(crossTab, 1, 1, 200), Area {4000}.write(), words(cellGrid, 3, 3), words(cell, 0),
        record(emptyCell), filled(column("region")), filled(label("All regions")), filled(column("city")), total, total,
        filled(label("All cities")), total, total, condition("region"), condition("city")});
    // The grid counts as a single area in the header, although it brings an Area record of its
    // own.
    return {.database = database,
        .areas = {Area {2000, {row({object(label("Matrix"))})}}.write(), grid, Area {7000}.write()},
        .version = Bytes().u16(3, 0).u8(0)};
}

} // namespace old
