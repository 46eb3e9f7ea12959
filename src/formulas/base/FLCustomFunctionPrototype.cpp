/*
 * Answers questions about the signature of a custom function, copies it, and converts value types
 * and booleans to and from text. Parsing a type compares the text with what formatting gives for
 * each type, so both directions share one set of names.
 */
#include "formulas/base/FLCustomFunctionPrototype.h"

#include "formulas/base/FLTypes.h"

// Counts the arguments before the first one with a default value: 2 if the third of three has one,
// and all 3 if none has. This relies on the defaults coming last.
std::size_t FLCustomFunctionPrototype::getRequiredArgumentCount() const
{
    auto optional =
        std::ranges::find_if(arguments, [](const auto& argument) { return argument.defaultValue != nullptr; });
    return static_cast<std::size_t>(optional - arguments.begin());
}

std::unique_ptr<FLCustomFunctionPrototype> clonePrototype(const FLCustomFunctionPrototype* prototype)
{
    if (!prototype)
        return nullptr;
    auto clone = std::make_unique<FLCustomFunctionPrototype>();
    clone->returnType = prototype->returnType;
    // As the copies have no default values, getRequiredArgumentCount counts all arguments of a
    // clone.
    for (const FLCustomFunctionArgument& argument : prototype->arguments)
        clone->arguments.push_back({argument.name, argument.type, nullptr});
    return clone;
}

static std::u16string_view nameOfScalar(FLType type)
{
    switch (type) {
    case FLType::number:
        return u"number";
    case FLType::currency:
        return u"currency";
    case FLType::boolean:
        return u"boolean";
    case FLType::date:
        return u"date";
    case FLType::time:
        return u"time";
    case FLType::dateTime:
        return u"dateTime";
    case FLType::string:
        return u"string";
    default:
        return {};
    }
}

KTString formatValueTypeName(FLType type)
{
    KTString name = nameOfScalar(baseTypeOf(type));
    // Without this, a type that has no base name could end up as a lone " range" or " array".
    if (name.isEmpty())
        return {};
    // The order is part of the format: currencyRangeArray gives "currency range array".
    if (isRangeType(type))
        name += u" range";
    if (isArrayType(type))
        name += u" array";
    return name;
}

FLType parseValueTypeName(std::u16string_view text)
{
    const KTString name = text;
    if (name.equalsNoCase(u"curreny range")) // so written in older descriptions
        return FLType::currencyRange;
    // This needs the values from number to stringRangeArray to be consecutive. The unassigned
    // types lie beyond the end and are never returned.
    for (auto type = FLType::number; type <= FLType::stringRangeArray;
         type = static_cast<FLType>(static_cast<std::uint32_t>(type) + 1)) {
        const KTString typeName = formatValueTypeName(type);
        // Types without a name are skipped, or an empty text would match one of them instead of
        // giving none.
        if (!typeName.isEmpty() && name.equalsNoCase(typeName))
            return type;
    }
    return FLType::none;
}

std::optional<bool> parseBooleanText(std::u16string_view text)
{
    const KTString word = text;
    if (word.equalsNoCase(u"true"))
        return true;
    if (word.equalsNoCase(u"false"))
        return false;
    // No value means that the text is neither word, which callers must tell apart from false.
    return {};
}

KTString formatBooleanText(bool value) { return value ? u"true" : u"false"; }
