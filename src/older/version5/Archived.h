#pragma once

#include "ktlib/archive/KTArchiveLayout.h"

// A report of version 5 is a web of archived objects that refer to their owners and to each other. It is first loaded
// into the plain structs of this namespace, which the archive owns and which check nothing but classes and versions.
// Then a Builder makes today's objects from them. Every pointer in these structs may be null.
namespace v5 {
inline constexpr std::uint16_t firstVersion = 0x0500;
inline constexpr std::uint16_t secondVersion = 0x0501;
inline constexpr std::uint16_t thirdVersion = 0x0502;
inline constexpr std::uint16_t fourthVersion = 0x0503;

// The streams in which later releases keep their additions.
enum class Slip : std::uint16_t {
    groupOptions = 0x0502,
    gridIndexes = 0x050A,
    gridExtras = 0x050B,
    groupSorting = 0x050C,
    parameters = 0x0601,
    identifiers = 0x0610,
};
KTArchive* getSlipStream(KTArchive&, Slip); // null when the file has none

void registerClasses(); // with their names in the file

// An array of objects, without its null entries.
template <typename T>
struct List : std::vector<T*> {
    KTCode serialize(KTArchive& archive)
    {
        std::uint16_t count = 0;
        TRY(archive.loadCount(count, sizeof(std::uint32_t)));
        for (T* element = nullptr; count > 0; --count) {
            TRY(archive.loadObject(element));
            if (element)
                this->push_back(element);
        }
        return success;
    }
};

// An array of values, each of which begins with a text.
template <typename T>
struct TextList : std::vector<T> {
    KTCode serialize(KTArchive& archive)
    {
        std::uint16_t count = 0;
        for (TRY(archive.loadCount(count, sizeof(std::uint32_t))); count > 0; --count)
            TRY(loadArchived<T>(archive, this->emplace_back()));
        return success;
    }
};

// Reads the part of one class: its version word and its members.
KTCode loadPart(KTArchive&, void* object = nullptr, std::initializer_list<KTArchiveField> = {},
    std::uint16_t newest = firstVersion);
KTResult<std::uint16_t> loadVersion(KTArchive&, std::uint16_t newest); // for parts that no list describes

// Reads values that follow each other without a version word.
KTCode loadValues(KTArchive& archive, auto&... values)
{
    KTCode code;
    (void)((code = loadArchived<std::remove_reference_t<decltype(values)>>(archive, values)).succeeded() && ...);
    return code;
}

inline constexpr KTArchiveField unusedObject = passedOver<KTObject*>(); // mostly the owner

} // namespace v5
