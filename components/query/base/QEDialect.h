#pragma once

#include "ktlib/base/KTString.h"

// How a database writes SQL, and where it agrees with the engine about values. What a driver isn't sure of stays false:
// the engine then does that work itself or asks for more rows than it needs.
struct QEDialect {
    // An identifier stands between these; the closing one is doubled inside.
    KTString quotePrefix = u"\"";
    KTString quoteSuffix = u"\"";
    KTString qualifierSeparator = u".";

    bool hasOuterJoins = false; // left and right
    bool hasFullJoins = false;
    bool hasSubqueries = false; // a command text can stand as "(…) name" among the tables
    bool takesLimit = false; // "LIMIT n" at the end
    bool isReadOnly = false;

    // "ORDER BY … NULLS FIRST", or nothing to write because that is its way anyway: first when ascending, last when
    // descending.
    bool takesNullsFirst = false;
    bool sortsNullsFirst = false;

    // The names of collations that order and compare texts as the engine does, trailing blanks included, with and
    // without regard to letter case. Empty: it has none, and texts are sorted and grouped here.
    KTString exactCollation;
    KTString caselessCollation;
    // Without such a collation: "=" on texts tells apart all that the engine tells apart with KTCase::exact.
    bool comparesTextsExactly = false;

    // Functions that match a text against a pattern as the engine does, with and without regard to letter case. Empty:
    // conditions with patterns are written with LIKE.
    KTString likeFunction;
    KTString caselessLikeFunction;
    // The same for the beginning of a text.
    KTString startsFunction;
    KTString caselessStartsFunction;

    // Where a database keeps values in several forms, or anything in any column, these functions give the form that
    // compares as the engine does, and null for what the engine reads as null.
    // They stand around columns, and around the markers of values that columns are compared with.
    KTString numberFunction;
    KTString flagFunction;
    KTString dateFunction;
    KTString timeFunction;
    KTString dateTimeFunction;
};
