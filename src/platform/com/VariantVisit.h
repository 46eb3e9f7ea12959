#pragma once

#include "platform/com/Dispatch.h"

namespace plat {

// Calls `visitor(std::type_identity<T>())` with the C++ type for a type number, if a Variant holds that type directly
// as one object. Returns false for other type numbers.
template <typename Visitor>
bool visitVariantType(VariantType type, Visitor&& visitor)
{
    auto visitFirst = [&]<typename... T>(std::type_identity<T>... types) {
        return ((type == variantTypeOf<T> && (visitor(types), true)) || ...);
    };
    return visitFirst(std::type_identity<std::int32_t>(), std::type_identity<double>(), std::type_identity<Bstr>(),
        std::type_identity<VariantBool>(), std::type_identity<VariantDate>(), std::type_identity<Ref<IDispatch>>(),
        std::type_identity<std::int16_t>(), std::type_identity<float>(), std::type_identity<Currency>(),
        std::type_identity<HResult>(), std::type_identity<Ref<IUnknown>>(), std::type_identity<std::int8_t>(),
        std::type_identity<std::uint8_t>(), std::type_identity<std::uint16_t>(), std::type_identity<std::uint32_t>(),
        std::type_identity<std::int64_t>(), std::type_identity<std::uint64_t>());
}

} // namespace plat
