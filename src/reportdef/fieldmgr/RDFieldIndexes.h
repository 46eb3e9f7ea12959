#pragma once

#include "reportdef/fieldmgr/RDFieldManager.h"

// While it exists, this thread only writes records that name fields. So the places of the fields in their lists are
// worked out once, and not for each record.
class RDFieldIndexes {
public:
    using Places = std::unordered_map<const RDFieldDefinition*, std::size_t>;

    RDFieldIndexes()
        : m_outer(std::exchange(current, this))
    {
    }
    RDFieldIndexes(const RDFieldIndexes&) = delete;
    RDFieldIndexes& operator=(const RDFieldIndexes&) = delete;
    ~RDFieldIndexes() { current = m_outer; }

    static RDFieldIndexes* getCurrent() { return current; } // null while fields can change
    std::optional<Places>& of(const RDFieldManager& manager, RDFieldKind kind) { return m_places[{&manager, kind}]; }

private:
    static inline thread_local RDFieldIndexes* current = nullptr;

    std::map<std::pair<const RDFieldManager*, RDFieldKind>, std::optional<Places>> m_places;
    RDFieldIndexes* const m_outer;
};
