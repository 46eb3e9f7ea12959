#pragma once

#include "cube/OlapDescription.h"

struct OlapMember {
    enum class Kind : std::int32_t { regular = 1, subtotal = 5 };

    KTString caption; // the first display text; several members may have the same
    KTString name; // the second display text: its key
    KTString uniqueName; // the identifying text
    Kind kind = Kind::regular;
    std::uint16_t level = 0;
    const OlapMember* parent = nullptr; // null on level 0, and for a subtotal
    std::uint32_t index = 0; // in its hierarchy
    std::uint32_t end = 0; // the index after its last descendant

    const OlapMember* getAncestor(std::uint16_t atLevel) const; // itself at its own level; null for a deeper one
    bool contains(const OlapMember& other) const { return index <= other.index && other.index < end; } // or is it
    bool hasChildren() const { return end > index + 1; }
};

// The members of one dimension. Each is followed by its descendants; the first one is that of level 0.
class OlapHierarchy {
public:
    OlapHierarchy(OlapDimensionInfo, std::vector<OlapMember>); // needs only the texts and levels of the members
    OlapHierarchy(const OlapHierarchy&) = delete;
    OlapHierarchy& operator=(const OlapHierarchy&) = delete;

    const OlapDimensionInfo& getInfo() const { return m_info; }
    std::span<const OlapMember> getMembers() const { return m_members; }
    const OlapMember* findMember(std::u16string_view uniqueName) const; // null when there is none

private:
    OlapDimensionInfo m_info;
    std::vector<OlapMember> m_members;
    std::unordered_map<std::u16string_view, const OlapMember*> m_byUniqueName;
};
