#pragma once

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordLayout.h"

// The part that a class has in the older form, described as data. That form is read and never written:
//
//   KTCode RDBoxObject::serialize(KTArchive& archive)
//   {
//       static constexpr KTArchiveField fields[] = {
//           archived<&RDBoxObject::m_size>(),
//           archived<&RDBoxObject::m_closes>(),
//           passedOver<std::uint32_t>(),
//           since(0x501, archived<&RDBoxObject::m_radius, std::int16_t>()),
//       };
//       TRY(RDReportObject::serialize(archive));
//       return loadMembers(archive, {.oldest = 0x500, .newest = 0x501, .fields = fields}, this);
//   }
struct KTArchiveField {
    KTCode (*load)(KTArchive&, void* object);
    std::uint16_t since = 0; // the version word that first had it
};

struct KTArchiveLayout {
    std::uint16_t oldest;
    std::uint16_t newest;
    std::span<const KTArchiveField> fields;
};

// Reads the version word and what belongs to it. versionMismatch for another one, notSupported when storing.
KTCode loadMembers(KTArchive&, const KTArchiveLayout&, void* object);

// Numbers and texts, enumerations, objects by pointer or std::unique_ptr, and parts with a serialize of their own.
template <typename As, typename T>
KTCode loadArchived(KTArchive& archive, T& value)
{
    if constexpr (requires { value.serialize(archive); }) {
        return value.serialize(archive);
    } else if constexpr (std::is_enum_v<As>) {
        return archive.loadEnum(value);
    } else if constexpr (std::is_arithmetic_v<As> && !std::same_as<As, T>) {
        As number {};
        TRY(archive.load(number));
        value = static_cast<T>(number);
        return success;
    } else if constexpr (requires { archive.load(value); }) {
        return archive.load(value);
    } else {
        return archive.loadObject(value);
    }
}

template <auto member, typename As = KTMemberType<member>>
constexpr KTArchiveField archived()
{
    return {[](KTArchive& archive, void* object) {
        return loadArchived<As>(archive, static_cast<KTMemberClass<member>*>(object)->*member);
    }};
}

template <typename T>
constexpr KTArchiveField passedOver()
{
    return {[](KTArchive& archive, void*) {
        T value {};
        return loadArchived<T>(archive, value);
    }};
}

constexpr KTArchiveField since(std::uint16_t version, KTArchiveField field)
{
    field.since = version;
    return field;
}
