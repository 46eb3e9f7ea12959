#pragma once

#include "ktlib/base/KTString.h"

// The character and paragraph formats of rich text. Lengths are in points unless noted otherwise.
struct KTCharFormat {
    KTString face = u"Arial";
    double size = 10;
    std::uint16_t weight = 400; // 700 is bold
    bool italic = false;
    bool underline = false;
    bool strikeout = false;
    bool hidden = false;
    std::optional<std::uint32_t> colour; // 0x00BBGGRR; if empty, the surrounding colour is used
    std::int32_t spacing = 0; // twips added between characters

    bool operator==(const KTCharFormat&) const = default;
};

enum class KTTextAlignment : std::uint16_t { left = 1, centre = 2, right = 3, justified = 4, decimal = 5 };

struct KTRichTabStop {
    double position = 0;
    KTTextAlignment alignment = KTTextAlignment::left; // never `justified`; only tab stops can be `decimal`

    bool operator==(const KTRichTabStop&) const = default;
};

struct KTLineSpacing {
    enum class Rule { multiple, atLeast, exactly };

    Rule rule = Rule::multiple;
    double value = 1; // lines for `multiple`, else points

    bool operator==(const KTLineSpacing&) const = default;
};

struct KTParagraphFormat {
    KTTextAlignment alignment = KTTextAlignment::left;
    bool rightToLeft = false;
    double firstLineIndent = 0; // relative to the left indent
    double leftIndent = 0;
    double rightIndent = 0;
    KTLineSpacing lineSpacing;
    std::vector<KTRichTabStop> tabStops;

    bool operator==(const KTParagraphFormat&) const = default;
};
