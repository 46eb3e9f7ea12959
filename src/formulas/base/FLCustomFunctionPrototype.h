#pragma once

#include "formulas/base/FLNode.h"

// One parameter of a custom function.
struct FLCustomFunctionArgument {
    KTString name;
    FLType type = FLType::none;
    FLNodePtr defaultValue; // null when a call must give the argument
};

// How a custom function is called. The compiler makes it with the function's code.
class FLCustomFunctionPrototype {
public:
    FLType returnType = FLType::none;
    FLNodePtr body; // the checked tree when the result has a text, as its size is estimated for each call; else null
    std::vector<FLCustomFunctionArgument> arguments; // those with a default value come last

    std::size_t getRequiredArgumentCount() const;
};

// Copies a prototype without its trees. Returns null for null.
std::unique_ptr<FLCustomFunctionPrototype> clonePrototype(const FLCustomFunctionPrototype*);

// The description of an argument that is shown to a user who chooses a function.
struct RDCustomFunctionArgumentInfo {
    std::uint16_t position = 0;
    KTString name;
    FLType type = FLType::none;
    KTString description;
    std::vector<KTString> defaultValues; // texts to choose from
};

// The types as texts, such as "currency range": the way in which custom functions are described outside a report.
FLType parseValueTypeName(std::u16string_view); // without regard to case; none for other texts
KTString formatValueTypeName(FLType); // empty for none

// --- For designers
std::optional<bool> parseBooleanText(std::u16string_view);
KTString formatBooleanText(bool);
