#pragma once

#include "ktlib/base/KTString.h"

// How a database writes SQL, and where it compares values as the engine does. A driver leaves false what it isn't sure
// of; the engine then does that work itself, or asks for more rows than it needs.
struct QEDialect {
    // The quotes around an identifier. The closing one is doubled inside.
    KTString quotePrefix = u"\"";
    KTString quoteSuffix = u"\"";
    KTString qualifierSeparator = u".";

    bool hasSchemas = true; // in its databases; otherwise a name's only qualifier is a database
    bool takesSQL = true; // otherwise it runs only its stored procedures
    bool hasOuterJoins = false; // left and right
    bool hasFullJoins = false;
    bool hasSubqueries = false; // a command text can be used as "(…) name" in FROM
    bool takesLimit = false; // "LIMIT n" at the end
    bool isReadOnly = false;
    bool hasBackslashEscapes = false; // a backslash in a text literal must be doubled
    bool hasDoubleQuotedTexts = false; // "a" is a text, not a name
    bool joinsTextsByPipes = true;
    enum class Syntax : std::uint8_t {
        standard,
        // Comments end with the last of those inside, $$a$$ and $name$a$name$ are texts, square brackets belong to
        // arrays, and INTERVAL takes a text. Elsewhere it takes any expression and a unit.
        ofPostgreSQL,
        // # begins a comment, and "--" does only before a blank, so that 5--3 is 8. && means AND, and || means OR,
        // unless it joins texts.
        ofMySQL,
    };
    Syntax syntax = Syntax::standard;
    bool isInDatabaseOfMySQL = false; // See QEIsOfMySQL.

    // How many values one condition may have. Some databases give up with more than a few hundred.
    static constexpr std::size_t fewValues = 500;
    static constexpr std::size_t manyValues = 30'000;
    std::size_t mostValues = fewValues;
    std::size_t getMostValuesOfStatement() const { return std::max(mostValues, 4 * fewValues); }

    // The type in a CAST for dates with a time. Empty: parameter markers aren't cast.
    KTString dateTimeType;

    // Columns may hold dates and times that the engine reads as null: infinity, 0000-00-00, 25:30.
    bool hasUnreadableMoments = false;
    // So do dates whose day or month doesn't exist: 2024-05-00, 2024-02-31.
    bool hasMissingDays = false;
    // The driver returns some of these dates as others: infinity as the last one, and a date before Christ as that date
    // of the year after it.
    bool losesEra = false;

    // Numbers that aren't integers may be NaN, which the engine reads as null.
    bool hasNaN = false;

    // Decimals are floating-point numbers, too, so 0.1 + 0.2 isn't 0.3.
    bool hasInexactDecimals = false;

    // Numbers in single precision are added up as such.
    bool hasShortSums = false;

    // A procedure is called without its output parameters, and is chosen by the types of the others.
    bool hasOverloads = false;
    // It compares no number with a text. So a marker has the type that suits what stands beside it: an integer in
    // "? * quantity", none in "? IS NULL".
    bool hasStrictTypes = false;
    // It takes a marker for a floating-point number, which makes 1.7849... of 1.5 * 1.19, and 1.78 of that.
    bool hasInexactMarkers = false;
    // While the rows of a procedure are read, the connection can run nothing else.
    bool isBlockedByCalls = false;

    // The engine sorts nulls first when ascending and last when descending. A database either accepts "NULLS FIRST", or
    // sorts that way by itself.
    bool takesNullsFirst = false;
    bool sortsNullsFirst = false;

    // The names of collations that order and compare texts as the engine does, trailing blanks included, with and
    // without regard to letter case. Empty: it has none, and texts are sorted and grouped here.
    KTString exactCollation;
    KTString caselessCollation;
    // Of texts that differ only in letter case, a minimum and a maximum are both the one with the smallest codes. These
    // order them so.
    KTString caselessMinimumCollation;
    KTString caselessMaximumCollation;
    // An aggregate function that returns the value in the first row of a group. Empty if it isn't needed, because the
    // database never puts texts that differ in letter case into one group.
    KTString firstFunction;
    // Without such a collation: whether "=" distinguishes all texts that the engine does with KTCase::exact.
    bool comparesTextsExactly = false;
    // A function whose results are equal only for texts with the same bytes, whatever the rules of their columns are.
    // It may be empty.
    KTString textBytesFunction;

    // Functions that match a text against a pattern as the engine does, with and without regard to letter case. Empty:
    // conditions with patterns are written with LIKE.
    KTString likeFunction;
    KTString caselessLikeFunction;
    // The same for the beginning of a text.
    KTString startsFunction;
    KTString caselessStartsFunction;

    // If a database keeps values in several forms, or allows any value in any column, these functions convert a value
    // to the form that compares as in the engine, and to null where the engine reads null. They are applied to columns
    // and to the markers that columns are compared with.
    KTString numberFunction;
    KTString unsignedFunction; // for texts that are compared with whole numbers of 64 bits without a sign
    KTString flagFunction;
    KTString dateFunction;
    KTString timeFunction;
    KTString dateTimeFunction;
};
