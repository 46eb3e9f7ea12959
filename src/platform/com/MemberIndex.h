#pragma once

#include "platform/com/LateCall.h"

namespace plat {

// Finds the members of an interface by the hash of their names, in any letter case. Any thread may use it.
class MemberIndex {
public:
    explicit MemberIndex(std::span<const FunctionDescription>); // their texts must outlive the index

    template <typename Interface>
    static const MemberIndex& of()
    {
        static const MemberIndex index(Interface::description->functions);
        return index;
    }

    bool contains(std::u16string_view name) const { return m_byName.contains(name); }
    HResult findIds(std::span<const std::u16string_view> names, std::int32_t* ids) const; // as findMemberIds

private:
    struct Hash {
        std::size_t operator()(std::u16string_view) const;
    };
    struct Equal {
        bool operator()(std::u16string_view, std::u16string_view) const;
    };

    // A property has one function for its getter and one for each kind of setter.
    std::unordered_map<std::u16string_view, std::vector<FunctionDescription>, Hash, Equal> m_byName;
};

} // namespace plat
