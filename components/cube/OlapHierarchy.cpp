/*
 * Links a flat, ordered list of members into a tree by their levels alone, and finds members by
 * unique name.
 */
#include "cube/OlapHierarchy.h"

#include "cube/OlapNames.h"

const OlapMember* OlapMember::getAncestor(std::uint16_t atLevel) const
{
    const OlapMember* member = this;
    while (member && member->level > atLevel)
        member = member->parent;
    return member && member->level == atLevel ? member : nullptr;
}

OlapHierarchy::OlapHierarchy(OlapDimensionInfo info, std::vector<OlapMember> members)
    : m_info(std::move(info))
    , m_members(std::move(members))
{
    m_byUniqueName.reserve(m_members.size());
    std::vector<OlapMember*> path;
    for (std::uint32_t index = 0; OlapMember & member : m_members) {
        // Cuts the path back to the member's ancestors. For levels 0, 1, 2, 1 the fourth member
        // finds only the first one there, and the second keeps its end of 3. No level may be
        // skipped on the way down, as that would put nulls in the path.
        path.resize(member.level);
        member.parent = path.empty() ? nullptr : path.back();
        member.index = index++;
        path.push_back(&member);
        for (OlapMember* ancestor : path)
            ancestor->end = index;
        m_byUniqueName.emplace(member.uniqueName, &member);
    }
}

const OlapMember* OlapHierarchy::findMember(std::u16string_view uniqueName) const
{
    auto found = m_byUniqueName.find(uniqueName);
    if (found == m_byUniqueName.end()) {
        if (std::optional<OlapMemberName> name = OlapMemberName::parse(uniqueName)) // it may have another form
            found = m_byUniqueName.find(name->format());
    }
    return found == m_byUniqueName.end() ? nullptr : found->second;
}
