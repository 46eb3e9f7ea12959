#pragma once

#include "platform/com/Unknown.h"
#include "platform/files/Access.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Structured storage: one file that holds named streams and, like folders, further storages. Modes are made of the
// bits in Access.h.
//
// An open storage sees its own changes at once. The file changes only when the outermost storage is committed,
// whatever its mode: then a whole new file takes its place, so that readers of the old one keep it and a crash leaves
// one or the other. A storage that is open for reading takes changes too, but can't be committed.
//
// Changes to a nested storage are visible in its parent at once, or, when it was opened transacted, when it is
// committed.
//
// Threads may use different streams of one storage at the same time. A single stream has one user at a time; others
// take a clone.
namespace plat {

struct IStream : IUnknown {
    static constexpr Guid iid {"{0000000C-0000-0000-C000-000000000046}"};

    // `done` is always set. A short read at the end of the data is not a failure.
    virtual HResult read(void* buffer, std::size_t count, std::size_t& done) = 0;
    virtual HResult write(const void* bytes, std::size_t count) = 0;
    virtual HResult seek(std::uint64_t position) = 0; // also beyond the end
    virtual std::uint64_t getPosition() = 0;
    virtual std::uint64_t getLength() = 0;
    virtual HResult setLength(std::uint64_t length) = 0;
    virtual HResult flush() = 0;
    // Creates a second reader or writer of the same bytes with a position of its own.
    virtual HResult clone(Ref<IStream>& out) = 0;

protected:
    ~IStream() = default;
};

struct StorageElement {
    std::u16string name;
    bool isStorage = false;
    std::uint64_t length = 0;
};

enum class Commit : std::uint32_t { always = 0, onlyIfCurrent = 2 };

struct IStorage : IUnknown {
    static constexpr Guid iid {"{0000000B-0000-0000-C000-000000000046}"};

    // Names have up to 31 units and compare without case. A missing element is reported as STG_E_FILENOTFOUND.
    // Creating replaces an element of that name.
    virtual HResult openStream(std::u16string_view name, std::uint32_t mode, Ref<IStream>& out) = 0;
    virtual HResult createStream(std::u16string_view name, std::uint32_t mode, Ref<IStream>& out) = 0;
    virtual HResult openStorage(std::u16string_view name, std::uint32_t mode, Ref<IStorage>& out) = 0;
    virtual HResult createStorage(std::u16string_view name, std::uint32_t mode, Ref<IStorage>& out) = 0;
    virtual HResult destroyElement(std::u16string_view name) = 0;
    virtual std::vector<StorageElement> getElements() = 0;

    // Changes reach the file, or the parent storage, only here; releasing without it drops them.
    virtual HResult commit(Commit how) = 0;
    virtual HResult revert() = 0;

    virtual Guid getClassId() = 0;
    virtual HResult setClassId(const Guid& id) = 0;

protected:
    ~IStorage() = default;
};

} // namespace plat
