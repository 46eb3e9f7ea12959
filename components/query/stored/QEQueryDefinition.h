#pragma once

#include "query/QEQuery.h"

// A query that is kept for later, made of the engine's own tables, links and selections. Hand-written SQL is a command
// table. Its parameters are those of its tables; a condition may compare with one of them.
//
// A connection of the driver "vxdb_query.dll" holds a definition in text form and offers it as one stored procedure.
// The connection's server, database, user and password, where it has them, replace those of the definition's tables.
struct QEQueryDefinition {
    static constexpr std::u16string_view tableName = u"Query";

    std::vector<QERef<QETable>> tables;
    QERef<QEQuery> query = plat::makeObject<QEQuery>(); // its fields and links belong to those tables

    KTString getSQLText() const; // empty unless it consists of one command
    std::vector<QEParameter*> getParameters() const; // the input parameters, one for each name

    // The text form consists of hexadecimal digits and holds no secrets.
    QEResult<KTString> toText() const;
    static QEResult<QEQueryDefinition> fromText(std::u16string_view, QERoot&);
};

const QEDriver* QEGetQueryDriver();
