#pragma once

#include "ktlib/base/KTString.h"
#include "platform/com/Dispatch.h"
#include "platform/com/VariantConversion.h"

// The classes of the outside object model.
namespace modelClasses {
inline constexpr plat::Guid font {"{87AF0882-1709-4C65-8A25-E9FCFBD1A46B}"};
inline constexpr plat::Guid conditionFormulas {"{AC43BC52-4ED9-4605-BC0F-8F12DD45558C}"};
inline constexpr plat::Guid conditionFormula {"{3754FD7F-9128-4B32-A64D-A8943D6B7815}"};
inline constexpr plat::Guid fontColour {"{5C1D7001-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid objectFormat {"{5C1D7002-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid commonFormat {"{5C1D7003-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid booleanFormat {"{5C1D7004-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid numberFormat {"{5C1D7005-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid dateFormat {"{5C1D7006-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid timeFormat {"{5C1D7007-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid dateTimeFormat {"{5C1D7008-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid stringFormat {"{5C1D7009-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid textObject {"{5C1D700A-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid textOptions {"{5C1D700B-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid paragraphs {"{5C1D700C-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid paragraph {"{5C1D700D-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid paragraphFormat {"{5C1D700E-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid elements {"{5C1D700F-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid textElement {"{5C1D7010-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid tabStops {"{5C1D7011-8E42-4B7D-A3F6-29D04B8C61E7}"};
inline constexpr plat::Guid tabStop {"{5C1D7012-8E42-4B7D-A3F6-29D04B8C61E7}"};
} // namespace modelClasses

// An object of the outside model, whose members are called by name.
//
// All objects of one exchange share its result. After the first failure their calls do nothing, so a sequence of calls
// needs no check until its end, and reading then leaves the targets unchanged.
class RDModelObject {
public:
    RDModelObject(plat::Ref<plat::IDispatch> object, plat::HResult& result)
        : m_object(std::move(object))
        , m_result(result)
    {
    }

    explicit operator bool() const { return m_object && !hasFailed(); }
    bool hasFailed() const { return plat::failed(m_result); }
    void fail(plat::HResult) const;
    bool hasMember(std::u16string_view name) const;
    RDModelObject create(const plat::Guid& classId) const;

    // --- Values: flags, texts, doubles, amounts, and integers and enumerations, which travel in 32 bits
    template <typename T>
    void put(std::u16string_view name, const T& value) const
    {
        if constexpr (isInteger<T>)
            invoke(name, plat::CallKind::put, {static_cast<std::int32_t>(value)});
        else
            invoke(name, plat::CallKind::put, {value});
    }
    void put(std::u16string_view name, const RDModelObject& object) const { put(name, object.m_object); }

    template <typename T>
    void get(std::u16string_view name, T& target) const
    {
        if constexpr (isInteger<T>) {
            if (const auto number = read<std::int32_t>(name))
                target = static_cast<T>(*number);
        } else {
            target = read<T>(name).value_or(target);
        }
    }
    void get(std::u16string_view name, bool&) const; // only -1 is true
    void get(std::u16string_view name, KTString&) const;

    // --- Objects. One that the model lacks is false.
    RDModelObject getObject(std::u16string_view name) const { return wrap(invoke(name, plat::CallKind::get)); }
    RDModelObject getOrCreateObject(std::u16string_view name, const plat::Guid& classId) const;

    // --- Collections, counted from 0
    RDModelObject getItem(std::int32_t index) const { return wrap(invoke(u"Item", plat::CallKind::get, {index})); }
    std::vector<RDModelObject> getItems() const; // none if the collection itself is missing
    void putItem(std::int32_t index, const RDModelObject&) const;
    void add(const RDModelObject&) const;

private:
    template <typename T>
    static constexpr bool isInteger = std::is_enum_v<T> || (std::is_integral_v<T> && !std::is_same_v<T, bool>);

    plat::Variant invoke(std::u16string_view name, plat::CallKind, const std::vector<plat::Variant>& = {}) const;
    RDModelObject wrap(const plat::Variant&) const;

    template <typename T>
    std::optional<T> read(std::u16string_view name) const
    {
        plat::Variant value = invoke(name, plat::CallKind::get);
        if (!hasFailed() && !value.getIf<T>())
            fail(plat::changeType(value, plat::variantTypeOf<T>));
        return hasFailed() ? std::nullopt : std::optional<T>(*value.getIf<T>());
    }

    plat::Ref<plat::IDispatch> m_object;
    plat::HResult& m_result;
};

// Runs the work on an object and returns the exchange's result. `withoutObject` is the result for null.
plat::HResult runExchange(
    plat::IDispatch*, plat::HResult withoutObject, const std::function<void(const RDModelObject&)>&);
