#pragma once

#include "ktlib/base/KTString.h"

// A connection text: a head, ";", parameters, and optionally "#" and a name. Those that this provider opens are
//
//   olap:sqlite:;DATASOURCE="sales.db";CUBE="sales.cube"
//   olap:odbc:;DATASOURCE="Sales";USER="ann";PWD="secret";CUBE="sales.cube"
//
// CUBE is the description file. Further parameters are passed to the ODBC driver.
struct OlapConnectionText {
    static constexpr std::u16string_view sqliteHead = u"olap:sqlite:", odbcHead = u"olap:odbc:";
    static constexpr std::u16string_view dataSourceKey = u"DATASOURCE", cubeKey = u"CUBE", userKey = u"USER",
                                         passwordKey = u"PWD";
    struct Parameter {
        KTString name;
        KTString value;
        bool isPassword() const; // the user's, under any of its names
        bool isSecret() const; // that, or another password that a driver takes
    };

    KTString head;
    std::vector<Parameter> parameters;
    std::optional<KTString> name;

    static OlapConnectionText parse(std::u16string_view);
    KTString format() const;

    // Letter case doesn't count in the names. Of several parameters with one name the last one holds.
    const KTString* find(std::u16string_view parameter) const;
    KTString get(std::u16string_view parameter) const; // empty when there is none
    void set(std::u16string_view parameter, KTString value);
};
