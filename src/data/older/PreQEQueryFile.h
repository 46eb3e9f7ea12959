#pragma once

#include "data/older/PreQEDatabase.h"

// A query file of the older query designer. Its parts refer to each other by the numbers that key these maps.
struct PreQEQueryFile {
    using Number = std::int32_t;

    struct Table {
        KTString name;
        KTString alias;
        KTString location;
    };
    struct Field : PreQEField {
        Number table = 0;
        std::uint16_t nativeType = 0; // in the codes of its driver
    };
    // A field or an expression that the query offers.
    struct Item {
        KTString name;
        KTString heading;
        std::optional<Number> field;
        std::optional<KTString> expression;
        std::uint16_t summary = 0;
        bool isDistinct = false; // of a count
    };
    struct QueryTable {
        Number table = 0;
        std::map<Number, Item> items;
    };
    using QueryTables = std::map<Number, QueryTable>;
    struct Link {
        Number fromTable = 0;
        Number toTable = 0;
        std::vector<Number> fromFields;
        std::vector<Number> toFields; // the first key field of each of its indexes
        std::uint16_t linkType = PreQELink::equalJoin;
    };
    struct SortField {
        Item item;
        std::uint32_t direction = 0;
    };
    struct Selection {
        std::optional<Item> item;
        std::uint16_t comparison = 0;
        std::vector<KTString> values;
    };
    struct Prompt {
        KTString name;
        KTString text;
        RDValueType valueType = RDValueType::string;
        std::vector<std::byte> value; // empty: none
    };

    // Fails with notSupported for a file that is damaged, locked or too new.
    static KTResult<PreQEQueryFile> read(TLVDescriptor&);

    std::optional<PreQEConnection> connection;
    std::map<Number, Table> tables;
    std::map<Number, Field> fields; // of all tables
    QueryTables baseTables;
    QueryTables reportTables;
    std::map<Number, Link> links;
    std::map<Number, SortField> sortFields;
    std::map<Number, Selection> selections;
    bool isDistinct = false;
    KTString sqlText; // if it isn't empty, it replaces all of the above but the connection
    std::vector<PreQEField> resultColumns;
    KTString columnHeadings; // a line for each result column but the first
    std::vector<Prompt> prompts;
};
