#pragma once

#include "older/Tagged.h"
#include "values/RDValueType.h"

// Writes the database records of an older report, in their newest version.

struct OldField {
    std::string name;
    RDValueType type;
    int length; // bytes, with narrow texts and their terminator
};

struct OldTable {
    std::string name;
    std::vector<OldField> fields;
    std::string database = {}; // with the server type "sqlite" and no driver, the path of a data file
    std::string serverType = "sqlite";
    std::string driver = {};
    std::string server = {};
    std::string alias = {}; // empty: the name
    std::vector<int> key = {0}; // the fields of its only index
    Tagged parameters = {}; // their records make it a procedure
};

// Joins a field to the key of another table.
struct OldLink {
    std::string from;
    std::string field;
    std::string to;
    int type = 3;
    int lookup = 0;
};

inline Tagged oldFields(const std::vector<OldField>& fields)
{
    Tagged records = Tagged().words(0x2007, fields.size());
    for (auto field = fields.rbegin(); field != fields.rend(); ++field)
        records.text(0x2008, field->name).words(0x2009, field->type, field->length, 1, 0, 1, 0, 0, 0, 0);
    return records;
}

inline Tagged oldDatabase(const std::vector<OldTable>& tables, const std::vector<OldLink>& links = {})
{
    Tagged records;
    records.record(0x2000, Bytes().u16(0, 1, 0).u8('T'))
        .words(0x2023, 0, 0, 0, 0, 0, 0)
        .words(0x2003, tables.size(), 0);
    for (const OldTable& table : tables) {
        records.text(0x2006, table.driver).text(0x2004, table.name).text(0x2005, "");
        records.text(0x2011, table.alias.empty() ? table.name : table.alias);
        records.words(0x2012, table.parameters.empty() ? 1 : 2, 0, 0, 1, 0, 0);
        records.text(0x2019, table.serverType).text(0x201A, table.server).text(0x201B, table.database).text(0x201C, "");
        records.text(0x2021, "").then(oldFields(table.fields)).then(table.parameters);
        Bytes key;
        for (int field : table.key)
            key.u16(field);
        records.words(0x200A, 1).words(0x200B, 0, table.key.size(), 1, 1, 1, 1, 1).record(0x200C, key);
    }
    records.words(0x200D, links.size());
    for (const OldLink& link : links) {
        records.text(0x200E, link.from).words(0x2013, 1).text(0x200F, link.field).text(0x200E, link.to);
        records.record(0x2010, Bytes().u16(0, 0, link.lookup).zeros(22).u16(link.type));
    }
    return records;
}
