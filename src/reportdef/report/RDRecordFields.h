#pragma once

#include "ktlib/archive/KTRecordLayout.h"

// Kinds of record fields that the report definition needs in addition to those of KTRecordLayout.h.

template <typename>
struct RDGetter;
template <typename C, typename T>
struct RDGetter<T (C::*)() const> {
    using Class = C;
    using Type = std::remove_cvref_t<T>;
};
template <auto get>
using RDGetterClass = typename RDGetter<decltype(get)>::Class;
template <auto get>
using RDGetterType = typename RDGetter<decltype(get)>::Type;

// These call a getter and store or dump its result. `As` is the stored type.
template <auto get>
RDGetterType<get> callGetter(const void* object)
{
    return (static_cast<const RDGetterClass<get>*>(object)->*get)();
}
template <auto get, typename As>
KTCode storeGiven(KTRecordArchive& archive, const void* object)
{
    return storeValue<As>(archive, callGetter<get>(object));
}
template <auto get>
void dumpGiven(KTString& out, const void* object)
{
    dumpValue(out, callGetter<get>(object));
}
constexpr void* findWhole(void* object) { return object; }

// A value that is stored through a getter and loaded through a setter, which can correct what the file holds.
template <auto get, auto set, typename As>
inline constexpr KTRecordKind exchangedKind {
    &storeGiven<get, As>,
    [](KTRecordArchive& archive, void* object) {
        RDGetterType<get> value {};
        TRY(loadValue<As>(archive, value));
        (static_cast<RDGetterClass<get>*>(object)->*set)(std::move(value));
        return success;
    },
    &dumpGiven<get>,
};
template <auto get, auto set, typename As = RDGetterType<get>>
constexpr KTRecordField exchanged(const char* name)
{
    return {name, &exchangedKind<get, set, As>, &findWhole};
}

// A value that is only written, for readers that have no definition at hand. Loading skips it.
template <auto get, typename As>
inline constexpr KTRecordKind writtenKind {
    &storeGiven<get, As>,
    [](KTRecordArchive& archive, void*) {
        RDGetterType<get> value {};
        return loadValue<As>(archive, value);
    },
    &dumpGiven<get>,
};
template <auto get, typename As = RDGetterType<get>>
constexpr KTRecordField written(const char* name)
{
    return {name, &writtenKind<get, As>, &findWhole};
}
// A write-only value in the compressed form of one to five bytes.
template <auto get>
inline constexpr KTRecordKind writtenCompressedKind {
    [](KTRecordArchive& archive, const void* object) { return archive.storeCompressed(callGetter<get>(object)); },
    [](KTRecordArchive& archive, void*) {
        RDGetterType<get> value {};
        return archive.loadCompressed(value);
    },
    &dumpGiven<get>,
};
template <auto get>
constexpr KTRecordField writtenCompressed(const char* name)
{
    return {name, &writtenCompressedKind<get>, &findWhole};
}

// One byte that is only written: its bits, from the lowest, are the given getters and members.
template <typename C, auto... flags>
std::uint8_t gatherBits(const void* object)
{
    std::uint8_t bits = 0;
    int bit = 0;
    ((bits |=
         static_cast<std::uint8_t>(static_cast<bool>(std::invoke(flags, *static_cast<const C*>(object))) << bit++)),
        ...);
    return bits;
}
template <typename C, auto... flags>
inline constexpr KTRecordKind flagBitsKind {
    [](KTRecordArchive& archive, const void* object) { return archive.store(gatherBits<C, flags...>(object)); },
    [](KTRecordArchive& archive, void*) {
        std::uint8_t bits = 0;
        return archive.load(bits);
    },
    [](KTString& out, const void* object) { dumpValue(out, std::int64_t {gatherBits<C, flags...>(object)}); },
    [](const void* object, const void* other) {
        return gatherBits<C, flags...>(object) == gatherBits<C, flags...>(other);
    },
};
template <typename C, auto... flags>
constexpr KTRecordField flagBits(const char* name)
{
    static_assert(sizeof...(flags) <= 8);
    return {name, &flagBitsKind<C, flags...>, &findWhole};
}

// Like byHand of KTRecordLayout.h, with a third member function that writes the value into a dump.
template <auto storeIt, auto loadIt, auto dumpIt>
inline constexpr KTRecordKind shownByHandKind {
    byHandKind<storeIt, loadIt>.store,
    byHandKind<storeIt, loadIt>.load,
    [](KTString& out, const void* object) { (static_cast<const KTMemberClass<dumpIt>*>(object)->*dumpIt)(out); },
};
template <auto storeIt, auto loadIt, auto dumpIt>
constexpr KTRecordField byHand(const char* name)
{
    return {name, &shownByHandKind<storeIt, loadIt, dumpIt>, &findWhole};
}

// A field that a member function writes for page viewers. It can't be loaded.
KTCode refuseToLoad(KTRecordArchive&, void*); // returns notSupported
template <auto storeIt>
inline constexpr KTRecordKind writtenByHandKind {
    [](KTRecordArchive& archive, const void* object) {
        return (static_cast<const KTMemberClass<storeIt>*>(object)->*storeIt)(archive);
    },
    &refuseToLoad,
    [](KTString& out, const void*) { out += u"..."; },
};
template <auto storeIt>
constexpr KTRecordField writtenByHand(const char* name)
{
    return {name, &writtenByHandKind<storeIt>, &findWhole};
}

// A value in a nested struct, given by the chain of members that leads to it.
template <auto member, auto... further>
auto& getInside(KTMemberClass<member>& object)
{
    if constexpr (sizeof...(further) > 0)
        return getInside<further...>(object.*member);
    else
        return object.*member;
}
template <auto member, auto... further>
constexpr KTRecordField storedInside(const char* name)
{
    using Class = KTMemberClass<member>;
    using Value = std::remove_reference_t<decltype(getInside<member, further...>(std::declval<Class&>()))>;
    return {name, &storedKind<Value, typename KTStoredAs<Value>::Type>,
        [](void* object) -> void* { return &getInside<member, further...>(*static_cast<Class*>(object)); }};
}

// A record inside the record, with values of the same object.
template <KTRecordLayout (*layout)()>
inline constexpr KTRecordKind innerRecordKind {
    [](KTRecordArchive& archive, const void* object) { return storeRecord(archive, layout(), object); },
    [](KTRecordArchive& archive, void* object) { return loadRecord(archive, layout(), object); },
    [](KTString& out, const void* object) { dumpInnerRecord(out, layout(), object); },
};
template <KTRecordLayout (*layout)()>
constexpr KTRecordField innerRecord(const char* name)
{
    return {name, &innerRecordKind<layout>, &findWhole};
}

// An unused field. It is written as the constant and skipped when loading.
template <auto constant>
inline constexpr KTRecordKind reservedKind {
    [](KTRecordArchive& archive, const void*) { return archive.store(constant); },
    [](KTRecordArchive& archive, void*) {
        auto value = constant;
        return archive.load(value);
    },
    [](KTString& out, const void*) { dumpValue(out, static_cast<std::int64_t>(constant)); },
};
template <auto constant>
constexpr KTRecordField reserved(const char* name = "reserved")
{
    return {name, &reservedKind<constant>, &findWhole};
}
// An unused text field, which older writers may have filled.
inline constexpr KTRecordKind reservedTextKind {
    [](KTRecordArchive& archive, const void*) { return archive.store(std::u16string_view()); },
    [](KTRecordArchive& archive, void*) {
        KTString text;
        return archive.load(text);
    },
    [](KTString& out, const void*) { dumpValue(out, KTString()); },
};
constexpr KTRecordField reservedText(const char* name = "reserved") { return {name, &reservedTextKind, &findWhole}; }
