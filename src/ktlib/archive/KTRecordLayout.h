#pragma once

#include "ktlib/archive/KTRecordArchive.h"

#include <concepts>

// A record is described as data: one walk over the description stores, loads and dumps it.
//
//   KTRecordLayout RDSubreportSourceRef::layout()
//   {
//       static constexpr KTRecordField fields[] = {
//           stored<&RDSubreportSourceRef::m_path>("path"),
//           stored<&RDSubreportSourceRef::m_mode, std::uint16_t>("mode"), // a type that differs from the member's
//           onlyIf<&RDSubreportSourceRef::hasDate>(stored<&RDSubreportSourceRef::m_date>("date")),
//       };
//       return {.type = RecordType::subreportSource, .level = 2, .fields = fields};
//   }
//
//   KTCode RDSubreportSourceRef::store(KTRecordArchive& archive) const { return storeRecord(archive, *this); }
//   KTCode RDSubreportSourceRef::load(KTRecordArchive& archive) { return loadRecord(archive, *this); }
//
// Members that an older record lacks keep their values; what a newer one adds is skipped. A class with several forms
// has a layout for each.
//
// A kind says how values of one type are stored, loaded and dumped. A field is one value of the record.
struct KTRecordKind {
    KTCode (*store)(KTRecordArchive&, const void* value);
    KTCode (*load)(KTRecordArchive&, void* value);
    void (*dump)(KTString& out, const void* value);
    bool (*isEqual)(const void* value, const void* other) = nullptr; // null: values are equal if they are dumped alike
};

struct KTRecordField {
    const char* name;
    const KTRecordKind* kind;
    void* (*find)(void* object); // the value in the object
    bool (*applies)(const void* object) = nullptr; // null: always
};

struct KTRecordLayout {
    KTRecordType type;
    std::uint16_t version = 0x0700; // also the highest that is read; this one is that of most records
    std::uint16_t level;
    std::span<const KTRecordField> fields = {};
    // Many records are followed by others that belong to them, and by an empty one of type `end`.
    std::span<const KTRecordField> parts = {};
    KTRecordType end = {};
    KTRecordType stopType = {}; // The search for the record ends here; without one, at RecordType::endOfDocument.
};

KTCode storeRecord(KTRecordArchive&, const KTRecordLayout&, const void* object);
// Returns recordNotFound, without recording an error, when there is no such record.
KTCode loadRecord(KTRecordArchive&, const KTRecordLayout&, void* object);
// Writes one line for each field: its name and its value. Nested records are put in braces.
void dumpRecord(KTString& out, const KTRecordLayout&, const void* object);
// Returns whether both objects have the same fields. What the layout leaves out may differ.
bool isSameRecord(const KTRecordLayout&, const void* object, const void* other);

template <typename T>
concept KTHasLayout = std::same_as<decltype(T::layout()), KTRecordLayout>;
template <KTHasLayout T>
KTCode storeRecord(KTRecordArchive& archive, const T& object)
{
    return storeRecord(archive, T::layout(), &object);
}
template <KTHasLayout T>
KTCode loadRecord(KTRecordArchive& archive, T& object)
{
    return loadRecord(archive, T::layout(), &object);
}
template <KTHasLayout T>
KTString dumpRecord(const T& object)
{
    KTString out;
    dumpRecord(out, T::layout(), &object);
    return out;
}

// --- How values of each type are stored. Overloads for further types can be declared beside the type.
//
// `As` is the stored type: of the number itself, of a vector's count or of its numbers. A class is stored by its own
// store and load if it has them, otherwise by its layout. An optional record is simply present or absent; any other
// optional value follows a flag.

void dumpValue(KTString& out, std::int64_t);
void dumpValue(KTString& out, double);
void dumpValue(KTString& out, const KTString&);
void dumpValue(KTString& out, TwipPoint);
void dumpValue(KTString& out, TwipSize);
void dumpValue(KTString& out, const TwipRect&);
void dumpInnerRecord(KTString& out, const KTRecordLayout&, const void* object);

template <typename T>
concept KTStoresItself = requires(KTRecordArchive& archive, T& object, const T& constant)
{
    constant.store(archive).failed();
    object.load(archive).failed();
};
template <typename T>
concept KTNumber = std::is_arithmetic_v<T> || std::is_enum_v<T>;

template <typename As, typename T>
KTCode storeValue(KTRecordArchive& archive, const T& value)
{
    if constexpr (KTStoresItself<T>)
        return value.store(archive);
    else if constexpr (KTHasLayout<T>)
        return storeRecord(archive, value);
    else if constexpr (std::is_enum_v<As>)
        return archive.storeEnum(value);
    else if constexpr (KTNumber<As>)
        return archive.store(static_cast<As>(value));
    else
        return archive.store(value);
}
template <typename As, typename T>
KTCode loadValue(KTRecordArchive& archive, T& value)
{
    if constexpr (KTStoresItself<T>) {
        return value.load(archive);
    } else if constexpr (KTHasLayout<T>) {
        return loadRecord(archive, value);
    } else if constexpr (std::is_enum_v<As>) {
        return archive.loadEnum(value);
    } else if constexpr (KTNumber<As> && !std::same_as<As, T>) {
        As number {};
        KTCode code = archive.load(number);
        if (code.succeeded())
            value = static_cast<T>(number);
        return code;
    } else {
        return archive.load(value);
    }
}
template <typename T>
void dumpValue(KTString& out, const T& value)
{
    if constexpr (KTHasLayout<T>)
        dumpInnerRecord(out, T::layout(), &value);
    else if constexpr (std::is_floating_point_v<T>)
        dumpValue(out, static_cast<double>(value));
    else if constexpr (KTNumber<T>)
        dumpValue(out, static_cast<std::int64_t>(value));
    else
        out += u"...";
}

template <typename As, typename T>
KTCode storeValue(KTRecordArchive& archive, const std::optional<T>& value)
{
    if constexpr (!KTHasLayout<T>)
        TRY(archive.store(value.has_value()));
    return value ? storeValue<T>(archive, *value) : success;
}
template <typename As, typename T>
KTCode loadValue(KTRecordArchive& archive, std::optional<T>& value)
{
    bool isThere = false;
    if constexpr (KTHasLayout<T>)
        isThere = archive.isTSLVRecordOfType(T::layout().type);
    else
        TRY(archive.load(isThere));
    value.reset();
    return isThere ? loadValue<T>(archive, value.emplace()) : success;
}
template <typename T>
void dumpIfThere(KTString& out, const T* value)
{
    if (value)
        dumpValue(out, *value);
    else
        out += u"none";
}
template <typename T>
void dumpValue(KTString& out, const std::optional<T>& value)
{
    dumpIfThere(out, value ? &*value : nullptr);
}

// A record held by pointer is created when the stream has it.
template <typename As, KTHasLayout T>
KTCode storeValue(KTRecordArchive& archive, const std::unique_ptr<T>& value)
{
    return value ? storeValue<T>(archive, *value) : success;
}
template <typename As, KTHasLayout T>
KTCode loadValue(KTRecordArchive& archive, std::unique_ptr<T>& value)
{
    value = archive.isTSLVRecordOfType(T::layout().type) ? std::make_unique<T>() : nullptr;
    return value ? loadValue<T>(archive, *value) : success;
}
template <KTHasLayout T>
void dumpValue(KTString& out, const std::unique_ptr<T>& value)
{
    dumpIfThere(out, value.get());
}

KTCode storeCount(KTRecordArchive&, std::size_t count, std::size_t max);

template <typename As, typename T>
KTCode storeValue(KTRecordArchive& archive, const std::vector<T>& values)
{
    TRY(storeCount(archive, values.size(), std::numeric_limits<As>::max()));
    for (const T& value : values)
        TRY(storeValue<T>(archive, value));
    return success;
}
template <typename As, typename T>
KTCode loadValue(KTRecordArchive& archive, std::vector<T>& values)
{
    constexpr std::size_t leastSize = KTHasLayout<T> ? KTRecordArchive::headerSize : KTNumber<T> ? sizeof(T) : 1;
    As count = 0;
    TRY(archive.loadCount(count, leastSize));
    values.clear();
    for (; count > 0; --count)
        TRY(loadValue<T>(archive, values.emplace_back()));
    return success;
}
template <typename T>
void dumpValue(KTString& out, const std::vector<T>& values)
{
    for (std::size_t i = 0; i < values.size(); ++i) {
        out += i > 0 ? u", " : u"";
        dumpValue(out, values[i]);
    }
}

// Bytes follow their count as one block.
template <typename As>
KTCode storeValue(KTRecordArchive& archive, const std::vector<std::byte>& bytes)
{
    TRY(storeCount(archive, bytes.size(), std::numeric_limits<As>::max()));
    return archive.storeBlock(bytes.data(), bytes.size());
}
template <typename As>
KTCode loadValue(KTRecordArchive& archive, std::vector<std::byte>& bytes)
{
    As count = 0;
    TRY(archive.loadCount(count, 1));
    bytes.resize(count);
    return archive.loadBlock(bytes.data(), count);
}
inline void dumpValue(KTString& out, const std::vector<std::byte>& bytes)
{
    dumpValue(out, bytes.size());
    out += u" bytes";
}

// --- Fields. A value that needs its surroundings, such as a reference to a field of the report, gets a kind and a
// function like these, written once in its own library; it reaches the surroundings through the archive's document.
//
//   inline constexpr KTRecordKind fieldReferenceKind {&storeFieldReference, &loadFieldReference, &dumpFieldReference};
//
//   template <auto member>
//   constexpr KTRecordField fieldReference(const char* name)
//   {
//       return {name, &fieldReferenceKind, &findMember<member>};
//   }

template <typename>
struct KTMember;
template <typename C, typename T>
struct KTMember<T C::*> {
    using Class = C;
    using Type = T;
};
template <auto member>
using KTMemberClass = typename KTMember<decltype(member)>::Class;
template <auto member>
using KTMemberType = typename KTMember<decltype(member)>::Type;

// It must be a member of the class itself or of its first base.
template <auto member>
void* findMember(void* object)
{
    return &(static_cast<KTMemberClass<member>*>(object)->*member);
}

// Vectors have a count of 16 bits unless told otherwise.
template <typename T>
struct KTStoredAs {
    using Type = T;
};
template <typename T>
struct KTStoredAs<std::vector<T>> {
    using Type = std::uint16_t;
};

template <typename T>
void dumpAny(KTString& out, const void* value)
{
    dumpValue(out, *static_cast<const T*>(value));
}

template <typename T>
inline constexpr auto equalityOf = [] {
    if constexpr (KTNumber<T> || std::same_as<T, KTString>)
        return +[](const void* value, const void* other) {
            return *static_cast<const T*>(value) == *static_cast<const T*>(other);
        };
    else
        return nullptr;
}();

template <typename T, typename As>
inline constexpr KTRecordKind storedKind {
    [](KTRecordArchive& archive, const void* value) { return storeValue<As>(archive, *static_cast<const T*>(value)); },
    [](KTRecordArchive& archive, void* value) { return loadValue<As>(archive, *static_cast<T*>(value)); },
    &dumpAny<T>,
    equalityOf<T>,
};
template <auto member, typename As = typename KTStoredAs<KTMemberType<member>>::Type>
constexpr KTRecordField stored(const char* name)
{
    return {name, &storedKind<KTMemberType<member>, As>, &findMember<member>};
}

// Numbers in one to five bytes.
template <typename T>
inline constexpr KTRecordKind compressedKind {
    [](KTRecordArchive& archive, const void* value) { return archive.storeCompressed(*static_cast<const T*>(value)); },
    [](KTRecordArchive& archive, void* value) { return archive.loadCompressed(*static_cast<T*>(value)); },
    &dumpAny<T>,
    equalityOf<T>,
};
template <auto member>
constexpr KTRecordField compressed(const char* name)
{
    return {name, &compressedKind<KTMemberType<member>>, &findMember<member>};
}

// The field is stored only when `condition`, a member or a function without arguments, is true. The condition may
// depend on earlier fields only.
template <auto condition>
constexpr KTRecordField onlyIf(KTRecordField field)
{
    field.applies = [](const void* object) {
        return static_cast<bool>(std::invoke(condition, *static_cast<const KTMemberClass<condition>*>(object)));
    };
    return field;
}

// For what no table can describe, such as children that are created with their parent: two member functions that take
// the archive.
template <auto storeIt, auto loadIt>
inline constexpr KTRecordKind byHandKind {
    [](KTRecordArchive& archive, const void* object) {
        return (static_cast<const KTMemberClass<storeIt>*>(object)->*storeIt)(archive);
    },
    [](KTRecordArchive& archive, void* object) {
        return (static_cast<KTMemberClass<loadIt>*>(object)->*loadIt)(archive);
    },
    [](KTString& out, const void*) { out += u"..."; },
};
template <auto storeIt, auto loadIt>
constexpr KTRecordField byHand(const char* name)
{
    return {name, &byHandKind<storeIt, loadIt>, [](void* object) { return object; }};
}

// The record of the base class, inside the one of the derived class. A base that stores itself does so with its own
// functions, not with those that the derived class puts in their place.
template <typename Base>
inline constexpr KTRecordKind baseRecordKind {
    [](KTRecordArchive& archive, const void* value) {
        const Base& base = *static_cast<const Base*>(value);
        if constexpr (KTStoresItself<Base>)
            return base.Base::store(archive);
        else
            return storeRecord(archive, base);
    },
    [](KTRecordArchive& archive, void* value) {
        Base& base = *static_cast<Base*>(value);
        if constexpr (KTStoresItself<Base>)
            return base.Base::load(archive);
        else
            return loadRecord(archive, base);
    },
    &dumpAny<Base>,
};
template <typename Derived, typename Base>
constexpr KTRecordField baseRecord(const char* name)
{
    return {name, &baseRecordKind<Base>,
        [](void* object) -> void* { return static_cast<Base*>(static_cast<Derived*>(object)); }};
}

// A list whose elements are records that follow outside: its count is one of the fields, its elements one of the parts.
template <typename List>
inline constexpr KTRecordKind countKind {
    [](KTRecordArchive& archive, const void* value) {
        return storeCount(archive, static_cast<const List*>(value)->size(), UINT16_MAX);
    },
    [](KTRecordArchive& archive, void* value) {
        std::uint16_t count = 0;
        TRY(archive.loadCountOfRecords(count));
        static_cast<List*>(value)->clear();
        static_cast<List*>(value)->resize(count);
        return success;
    },
    [](KTString& out, const void* value) { dumpValue(out, static_cast<const List*>(value)->size()); },
};
template <auto member>
constexpr KTRecordField countOf(const char* name)
{
    return {name, &countKind<KTMemberType<member>>, &findMember<member>};
}
template <typename List>
inline constexpr KTRecordKind elementsKind {
    [](KTRecordArchive& archive, const void* value) {
        for (const auto& element : *static_cast<const List*>(value))
            TRY(storeValue<typename List::value_type>(archive, element));
        return success;
    },
    [](KTRecordArchive& archive, void* value) {
        for (auto& element : *static_cast<List*>(value))
            TRY(loadValue<typename List::value_type>(archive, element));
        return success;
    },
    &dumpAny<List>,
};
template <auto member>
constexpr KTRecordField elementsOf(const char* name)
{
    return {name, &elementsKind<KTMemberType<member>>, &findMember<member>};
}
