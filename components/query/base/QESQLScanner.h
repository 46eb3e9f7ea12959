#pragma once

#include "query/base/QEDialect.h"

// A piece of an SQL text. White space and comments separate tokens and aren't tokens themselves.
struct QESQLToken {
    enum class Kind : std::uint8_t { word, quotedName, literal, parameter, sign };
    static constexpr std::u16string_view parameterStart = u"{?";

    Kind kind;
    std::u16string_view text; // a part of the scanned text, with its quotes; a parameter is "{?Name}"
    int depth; // the number of open parentheses before it

    bool isKeyword(std::string_view upperCase) const;
    bool isName() const; // or a keyword, but no number
    bool isAnd(const QEDialect&) const;
    bool isOr(const QEDialect&) const; // or another operator that binds less tightly than AND
    KTString getName() const; // of a word or a quoted name
};

std::vector<QESQLToken> QEScanSQL(std::u16string_view, const QEDialect& = {});

// Returns the names of the parameters in a command's text, each once, in the order of their first use.
std::vector<KTString> QEFindCommandParameters(std::u16string_view, const QEDialect&);

// Whether the text calls a procedure or has several statements. Its columns may then be known only once it has run.
bool QEMayDescribeLate(std::u16string_view, const QEDialect&);
