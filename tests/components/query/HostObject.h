#pragma once

#include "platform/com/Dispatch.h"
#include "platform/com/Object.h"

// An object that resolves names as hosts write them: a table of texts and what each name gives.
class HostObject : public plat::Implements<plat::Object, plat::IDispatch> {
public:
    using Member = std::function<plat::Variant(const plat::DispatchArguments&)>;
    std::vector<std::pair<std::u16string_view, Member>> members;

    plat::HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) override
    {
        auto member = std::ranges::find(members, names[0], &std::pair<std::u16string_view, Member>::first);
        ids[0] = static_cast<std::int32_t>(member - members.begin());
        return member == members.end() ? plat::DISP_E_UNKNOWNNAME : plat::S_OK;
    }
    plat::HResult invoke(std::int32_t id, plat::CallKind, const plat::DispatchArguments& arguments,
        plat::Variant* result, plat::ExceptionInfo*, std::uint32_t*) override
    {
        *result = members[static_cast<std::size_t>(id)].second(arguments);
        return plat::S_OK;
    }
};

inline plat::Variant objectOf(std::vector<std::pair<std::u16string_view, HostObject::Member>> members)
{
    auto object = plat::makeObject<HostObject>();
    object->members = std::move(members);
    return plat::Ref<plat::IDispatch>(object.get());
}
