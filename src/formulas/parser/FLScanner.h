#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLNode.h"
#include "formulas/parser/FLKeywords.h"

struct FLToken {
    FLTokenKind kind = FLTokenKind::invalid;
    std::uint32_t textStart = 0;
    std::uint32_t textEnd = 0;
    FLNodePtr leaf; // of literals, fields, functions, variables and unknown names
};

// Cuts a formula into tokens. Names are classified as keywords, variables, functions, fields.
class FLScanner {
protected:
    // The formula is the one that errors belong to, if any. The text must outlive the scanner.
    FLScanner(FLFormulaInterface&, const FLFormula*, FLSyntax, std::u16string_view text);

    void nextToken();
    void skipToLineEnd();

    bool is(FLTokenKind kind) const { return m_token.kind == kind; }
    // Takes the token when it is of that kind.
    bool accept(FLTokenKind);

    // Records the error at the token unless the parse has failed already; returns the first error of the parse.
    KTCode reportError(KTCode, const KTString& argument = {}, std::source_location = std::source_location::current());

    // Names that count as variables from here on. A later declaration of a name replaces the earlier one.
    struct Variable {
        FLType type;
        FLScope scope;
    };
    void declare(std::u16string_view name, Variable);

    FLFormulaInterface& m_interface;
    const FLFormula* m_formula;
    FLSyntax m_syntax;
    std::u16string_view m_text;
    FLToken m_token;
    std::uint32_t m_previousEnd = 0; // of the token before

private:
    char16_t at(std::uint32_t position) const;
    char16_t current() const { return at(m_position); }
    void skipLineEnd();
    void skipBlanks();
    void skipContinuation();

    FLTokenKind scan();
    FLTokenKind scanSymbol();
    FLTokenKind scanNumber();
    FLTokenKind scanString(char16_t quote);
    FLTokenKind scanField();
    FLTokenKind scanDateTime();
    FLTokenKind scanName(std::size_t length);
    // Describes a text that runs up to a closing character. A doubled closing character is taken literally.
    struct Enclosed {
        KTCode tooLong;
        KTCode unclosed;
        std::size_t maxLength;
        bool mayDouble = true;
    };
    std::optional<KTString> scanEnclosed(char16_t close, const Enclosed&);
    FLTokenKind fail(KTCode);

    std::uint32_t m_position = 0;
    std::uint32_t m_tokenCount = 0;
    KTCode m_error;
    FLNameMap<Variable> m_variables;
};
