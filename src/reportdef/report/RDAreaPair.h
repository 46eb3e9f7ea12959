#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/Forward.h"

enum class RDAreaPairKind : std::int32_t { page = 1, report = 2, group = 3, detail = 4 };

// The header and footer areas of the page, of the report or of a group, or the details area. Its dependents are
// notified when it is destroyed and, for a group, when groups are renumbered or its options are replaced.
class RDAreaPair : public KTObjectWithDependencies {
public:
    static const KTRuntimeClass runtimeClass;
    static constexpr std::uint16_t noLevel = 0xFFFF; // the level of the page and the details

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    virtual RDAreaPairKind getKind() const = 0;
    virtual std::uint16_t getGroupIndex() const = 0; // counted from 0; 0 for a pair that is not a group
    virtual KTString getDisplayName() const = 0;
    virtual RDGroupOptions* getGroupOptions() { return nullptr; } // null for a pair that is not a group

    bool isGroup() const { return getKind() == RDAreaPairKind::group; }
    // Returns 0 for the whole report, 1 for the outermost group, and noLevel for the details and the page.
    std::uint16_t getGroupLevel() const;
};
