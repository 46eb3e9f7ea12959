#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/Forward.h"

enum class RDAreaPairKind : std::int32_t { page = 1, report = 2, group = 3, detail = 4 };

// The header and the footer of the page, of the report, of a group, or the details. Dependents hear goingAway, and of
// groups the two codes below.
class RDAreaPair : public KTObjectWithDependencies {
public:
    static const KTRuntimeClass runtimeClass;
    static constexpr std::uint16_t groupsRenumbered = 11;
    static constexpr std::uint16_t groupOptionsReplaced = 12;
    static constexpr std::uint16_t noLevel = 0xFFFF; // of the page

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    virtual RDAreaPairKind getKind() const = 0;
    virtual std::uint16_t getGroupIndex() const = 0; // among the groups, from 0; else 0
    virtual KTString getDisplayName() const = 0;
    virtual RDGroupOptions* getGroupOptions() { return nullptr; } // of groups

    bool isGroup() const { return getKind() == RDAreaPairKind::group; }
    // 0 for the whole report, 1 for the outermost group. The details have none, nor has the page.
    std::uint16_t getGroupLevel() const;
};
