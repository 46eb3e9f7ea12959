/*
 * Maps the value types of fields to the fewer types that formulas calculate with: all integer
 * sizes become number, and both kinds of memo become string.
 */
#include "formulas/base/FLField.h"

FLType formulaTypeOf(RDValueType type)
{
    switch (type) {
    case RDValueType::int8s:
    case RDValueType::int8u:
    case RDValueType::int16s:
    case RDValueType::int16u:
    case RDValueType::int32s:
    case RDValueType::int32u:
    case RDValueType::number:
        return FLType::number;
    case RDValueType::currency:
        return FLType::currency;
    case RDValueType::boolean:
        return FLType::boolean;
    case RDValueType::date:
        return FLType::date;
    case RDValueType::time:
        return FLType::time;
    case RDValueType::dateTime:
        return FLType::dateTime;
    case RDValueType::string:
    case RDValueType::transientMemo:
    case RDValueType::persistentMemo:
        return FLType::string;
    // These are listed instead of using a default, so that compilers can warn when a new value
    // type isn't handled. They leave the switch and give none.
    case RDValueType::blob:
    case RDValueType::bitmap:
    case RDValueType::icon:
    case RDValueType::picture:
    case RDValueType::ole:
    case RDValueType::chart:
    case RDValueType::sameAsInput:
    case RDValueType::none:
        break;
    }
    return FLType::none;
}
