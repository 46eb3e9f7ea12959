/*
 * Collects the parts of a query that vary, namely items, conditions and prompts, and puts them
 * between fixed records for two joined tables. The add methods number and buffer their records,
 * and write() assembles the file with the counts reached by then, so it is called last.
 * oldFileReference packs such a file into the database records of a report.
 */
#pragma once

#include "older/OldDatabase.h"

// Writes query files of the older query designer, over the tables "customers" (fields 1 and 2) and "orders" (3 and 4).
struct OldQueryFile {
    void addItem(int field, int summary = 0)
    {
        // Items are numbered from 1 in the order of the calls, and write() puts the final count
        // ahead of them.
        items.record(0x5026, Bytes().u32(++itemCount, field).u16(summary, 0)).text(0x5029, "item");
    }
    void addCondition(int item, int comparison, const std::vector<std::string>& values)
    {
        // The header holds the number of values, and each value follows in a record of its own.
        conditions.record(0x5031, Bytes().u32(++conditionCount, item).u16(comparison, 0, 0, values.size()));
        for (const std::string& value : values)
            conditions.text(0x5032, value);
    }
    void addPrompt(const std::string& name, const std::string& value)
    {
        // Name and value take 512 bytes each, whatever their length.
        trailer.record(0x1042, Bytes().u16(1, 0, 11).add(narrow(name, 512)).add(narrow(value, 512)));
    }

    Tagged write() const
    {
        Tagged file;
        // Both tables read the same database, so its path has to be set before write().
        auto addTable = [&](int number, const char* name) {
            file.record(0x5006, Bytes().u32(number).u16(0, 0, 2, 1, 1)).text(0x5009, name);
            file.record(0x500D, narrow("sqlite").add(narrow("")).add(narrow(database)).add(narrow("NULL")));
        };
        auto addField = [&](int number, const char* name, int type, int length) {
            file.record(0x5012, Bytes().u32(number).u16(type, length).zeros(14)).text(0x5013, name);
        };
        // Adds two records for a table: the index on one field, and the parameter.
        auto addIndex = [&](int number, int field) {
            file.record(0x5016, Bytes().u32(number, field).zeros(70).u16(1, 0, 0));
            file.record(0x501C, Bytes().u32(number).zeros(18)); // the table's parameter
        };

        file.record(0x5000, Bytes().u16(1, 1).u8(revision).u32(0).u16(1)).text(0x5001, "title");
        addTable(1, "customers");
        addField(1, "id", 4, 4);
        addField(2, "name", 11, 41);
        addIndex(1, 1);
        addTable(2, "orders");
        addField(3, "customer", 4, 4);
        addField(4, "amount", 6, 8);
        addIndex(2, 3);
        file.record(0x5020, Bytes().u32(1).u16(2, 0, 0, 0, 0));
        file.record(0x5023, Bytes().u32(1, 1).u16(0)).record(0x5023, Bytes().u32(2, 2).u16(0));
        file.words(0x4021, 1).words(0x4022, 0).words(0x4023, 0);
        file.record(0x502D, Bytes().u32(1).u16(1, 0, 0, 0, 1, 0, conditionCount, 0, 0));
        file.record(0x5023, Bytes().u32(1, 1).u16(itemCount)).then(items);
        file.record(0x502B, Bytes().u32(1, 1, 2, 1).zeros(36).u32(2).zeros(36).u16(linkFieldCount, 1, 0, 0, linkType));
        // then() appends to the file itself, so this line also adds the conditions and the trailer
        // to the returned result. It can't be dropped along with the seed.
        keepSeed("OlderDatabase", file.then(conditions).then(trailer));
        return file;
    }

    std::string database;
    int revision = 66;
    int linkType = 3;
    int linkFieldCount = 1;
    int itemCount = 0;
    int conditionCount = 0;
    Tagged items = {};
    Tagged conditions = {};
    Tagged trailer = {}; // the SQL text, the result columns and the prompts
};

// The database records of a report that reads a query file, with a copy of that.
inline Tagged oldFileReference(const std::string& path, const Bytes& content)
{
    // The path sits in a fixed block of 684 bytes, 164 zeros and 520 for the text, and the copy of
    // the query file is compressed.
    Tagged records = Tagged().record(0x2000, Bytes().u16(1, 1, 0).u8('T'));
    return records.record(0x201D, Bytes().zeros(164).add(narrow(path, 520))).record(0x2038, imploded(content));
}
