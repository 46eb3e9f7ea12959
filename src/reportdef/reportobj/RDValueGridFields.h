#pragma once

#include "ktlib/archive/KTRecordLayout.h"

// The empty record behind the parts of some records, with a level of its own. It stands last among the parts, in place
// of the layout's `end`.
template <std::uint16_t type, std::uint16_t level, std::uint16_t stopType>
inline constexpr KTRecordLayout closingLayout {.type = type, .version = 0x0700, .level = level, .stopType = stopType};
template <std::uint16_t type, std::uint16_t level, std::uint16_t stopType>
inline constexpr KTRecordKind closingKind {
    [](KTRecordArchive& archive, const void* object) {
        return storeRecord(archive, closingLayout<type, level, stopType>, object);
    },
    [](KTRecordArchive& archive, void* object) {
        return loadRecord(archive, closingLayout<type, level, stopType>, object);
    },
    [](KTString&, const void*) {},
};
template <std::uint16_t type, std::uint16_t level, std::uint16_t stopType>
constexpr KTRecordField closingRecord()
{
    return {"end", &closingKind<type, level, stopType>, [](void* object) { return object; }};
}

// As byHand, with a third member that says for a dump what stands there.
template <auto storeIt, auto loadIt, auto dumpIt>
inline constexpr KTRecordKind shownByHandKind {
    byHandKind<storeIt, loadIt>.store,
    byHandKind<storeIt, loadIt>.load,
    [](KTString& out, const void* object) { (static_cast<const KTMemberClass<dumpIt>*>(object)->*dumpIt)(out); },
};
template <auto storeIt, auto loadIt, auto dumpIt>
constexpr KTRecordField shownByHand(const char* name)
{
    return {name, &shownByHandKind<storeIt, loadIt, dumpIt>, [](void* object) { return object; }};
}
