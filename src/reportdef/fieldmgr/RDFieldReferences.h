#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

// References to fields as parts of stored records: formula name, kind and place in the manager's list of that kind.
//
//   fieldReference<&RDSortField::m_field>("field"), // an RDFieldUse or RDFieldHold
//   fieldReferences<&RDSQLExpressionFieldDefinition::m_fields>("fields"), // a vector of them, after its count
//
// While the fields themselves are loaded, references are resolved only after the last field. A field that isn't of the
// handle's class loads as null; a reference to a missing field is an error.

KTCode storeFieldRef(KTRecordArchive&, const RDFieldDefinition*);
KTCode loadFieldRef(KTRecordArchive&, RDFieldSlot&, KTClassTest isExpected);
KTCode passFieldRef(KTRecordArchive&); // skips a reference, which must still be valid
inline constexpr std::size_t leastFieldRefSize = 10; // an empty name, kind and place
bool areEmptyFieldRefs(std::span<const std::byte> stored); // whether these are references to no field
void dumpFieldRef(KTString& out, const RDFieldDefinition*);

template <typename Handle>
inline constexpr KTRecordKind fieldReferenceKind {
    [](KTRecordArchive& archive, const void* value) {
        return storeFieldRef(archive, static_cast<const Handle*>(value)->getField());
    },
    [](KTRecordArchive& archive, void* value) {
        return loadFieldRef(archive, *static_cast<Handle*>(value), &isA<typename Handle::Field>);
    },
    [](KTString& out, const void* value) { dumpFieldRef(out, static_cast<const Handle*>(value)->getField()); },
};
template <auto member>
constexpr KTRecordField fieldReference(const char* name)
{
    return {name, &fieldReferenceKind<KTMemberType<member>>, &findMember<member>};
}

// Stores the field that `get` returns, and loads into the member.
template <auto get, auto member>
inline constexpr KTRecordKind givenFieldReferenceKind {
    [](KTRecordArchive& archive, const void* object) {
        return storeFieldRef(archive, std::invoke(get, *static_cast<const KTMemberClass<member>*>(object)));
    },
    [](KTRecordArchive& archive, void* object) {
        auto& handle = static_cast<KTMemberClass<member>*>(object)->*member;
        return loadFieldRef(archive, handle, &isA<typename KTMemberType<member>::Field>);
    },
    [](KTString& out, const void* object) {
        dumpFieldRef(out, std::invoke(get, *static_cast<const KTMemberClass<member>*>(object)));
    },
};
template <auto get, auto member>
constexpr KTRecordField fieldReference(const char* name)
{
    return {name, &givenFieldReferenceKind<get, member>, [](void* object) { return object; }};
}

// `As` is the type of the count. The owner becomes a dependent of the fields.
template <auto member, typename As>
inline constexpr KTRecordKind fieldReferencesKind {
    [](KTRecordArchive& archive, const void* object) {
        const auto& handles = static_cast<const KTMemberClass<member>*>(object)->*member;
        TRY(storeCount(archive, handles.size(), std::numeric_limits<As>::max()));
        for (const auto& handle : handles)
            TRY(storeFieldRef(archive, handle.getField()));
        return success;
    },
    [](KTRecordArchive& archive, void* object) {
        auto& owner = *static_cast<KTMemberClass<member>*>(object);
        auto& handles = owner.*member;
        using Handle = typename KTMemberType<member>::value_type;
        As count = 0;
        TRY(archive.loadCount(count, leastFieldRefSize));
        handles.clear();
        handles.reserve(count); // pending references point to the elements
        for (; count > 0; --count)
            TRY(loadFieldRef(archive, handles.emplace_back(owner), &isA<typename Handle::Field>));
        return success;
    },
    [](KTString& out, const void* object) {
        const char16_t* between = u"";
        for (const auto& handle : static_cast<const KTMemberClass<member>*>(object)->*member) {
            out += std::exchange(between, u", ");
            dumpFieldRef(out, handle.getField());
        }
    },
};
template <auto member, typename As = std::uint16_t>
constexpr KTRecordField fieldReferences(const char* name)
{
    return {name, &fieldReferencesKind<member, As>, [](void* object) { return object; }};
}
