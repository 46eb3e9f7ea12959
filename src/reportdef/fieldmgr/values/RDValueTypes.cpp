/*
 * Holds the size rules and names of the value types. getFixedValueSize is the base of the other
 * size functions, which add their own rules for texts and integers; its 0 means that the type has
 * no fixed size. A new type must be entered in the size switch and in the name tables, whose order
 * follows the enumeration.
 */
#include "reportdef/fieldmgr/values/RDValueTypes.h"

std::uint32_t getFixedValueSize(RDValueType type)
{
    switch (type) {
    case RDValueType::int8s:
    case RDValueType::int8u:
        return 1;
    case RDValueType::int16s:
    case RDValueType::int16u:
    case RDValueType::boolean:
        return 2;
    case RDValueType::int32s:
    case RDValueType::int32u:
    case RDValueType::date:
    case RDValueType::time:
        return 4;
    case RDValueType::number:
    case RDValueType::currency:
    case RDValueType::dateTime:
        return 8;
    default:
        return 0;
    }
}

std::uint32_t getSlotSize(RDValueType type, std::uint32_t valueSize)
{
    // Clearing the lowest bit keeps whole UTF-16 characters: 7 becomes 6. Sizes 0 and 1 both
    // become 0 and are raised to 2, room for the terminator.
    if (type == RDValueType::string)
        return std::clamp<std::uint32_t>(valueSize & ~1u, sizeof(char16_t), largestSlotSize);
    return getFixedValueSize(type);
}

std::uint32_t getParameterValueSize(RDValueType type)
{
    if (type == RDValueType::string)
        return mostTextBytes;
    return isIntegerType(type) ? 0 : getFixedValueSize(type);
}

std::uint32_t correctValueSize(RDValueType type, std::uint32_t size)
{
    // A fixed size overrides whatever size was given.
    if (const std::uint32_t fixed = getFixedValueSize(type))
        return fixed;
    if (!isTextType(type))
        return size;
    // For texts 0 stands for an unknown size and gives the largest one, while 1 is raised to 2.
    return size == 0 ? mostTextBytes : std::clamp(size, std::uint32_t {sizeof(char16_t)}, mostTextBytes);
}

KTString getValueTypeName(RDValueType type)
{
    static constexpr const char16_t* names[] = {u"int8sField", u"int8uField", u"int16sField", u"int16uField",
        u"int32sField", u"int32uField", u"numberField", u"currencyField", u"booleanField", u"dateField", u"timeField",
        u"stringField", u"transientMemoField", u"persistentMemoField", u"blobField", u"dateTimeField"};
    static constexpr const char16_t* pictureNames[] = {
        u"bitmapField", u"iconField", u"pictureField", u"oleField", u"chartField"};

    // The range test guards the index, and the type's number is used as the position directly.
    if (type >= RDValueType::int8s && type <= RDValueType::dateTime)
        return names[static_cast<int>(type)];
    if (type >= RDValueType::bitmap && type <= RDValueType::chart)
        return pictureNames[static_cast<int>(type) - static_cast<int>(RDValueType::bitmap)];
    return type == RDValueType::sameAsInput ? u"sameAsInputField" : u"unknownField";
}
