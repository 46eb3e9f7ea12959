#pragma once

#include "platform/com/Unknown.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Structured storage: one file that holds named streams and, like folders, further storages.
namespace plat {

// Bits of an access mode. They are passed as numbers because callers combine, keep and compare them.
namespace access {
inline constexpr std::uint32_t read = 0;
inline constexpr std::uint32_t write = 0x1;
inline constexpr std::uint32_t readWrite = 0x2;
inline constexpr std::uint32_t exclusive = 0x10;
inline constexpr std::uint32_t denyWrite = 0x20;
inline constexpr std::uint32_t denyRead = 0x30;
inline constexpr std::uint32_t denyNone = 0x40;
inline constexpr std::uint32_t shareMask = 0x70;
inline constexpr std::uint32_t create = 0x1000;
inline constexpr std::uint32_t transacted = 0x10000;
inline constexpr std::uint32_t deleteOnRelease = 0x4000000;
}

struct IStream : IUnknown {
    static constexpr Guid iid {"{0000000C-0000-0000-C000-000000000046}"};

    // `done` is always set. Fewer bytes than asked for are left at the end; that is no failure.
    virtual HResult read(void* buffer, std::size_t count, std::size_t& done) = 0;
    virtual HResult write(const void* bytes, std::size_t count) = 0;
    virtual HResult seek(std::uint64_t position) = 0; // also beyond the end
    virtual std::uint64_t getPosition() = 0;
    virtual std::uint64_t getLength() = 0;
    virtual HResult setLength(std::uint64_t length) = 0;
    virtual HResult flush() = 0;
    // A second reader or writer of the same bytes with a position of its own.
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

    // Names have up to 31 units and compare without case. A missing element answers STG_E_FILENOTFOUND.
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

// S_OK: yes, S_FALSE: no, STG_E_FILENOTFOUND: there is no such file.
HResult isStorageFile(std::u16string_view path);
HResult openStorage(std::u16string_view path, std::uint32_t mode, Ref<IStorage>& out);
// An empty path makes a temporary storage. Without the create bit an existing storage file is opened.
HResult createStorage(std::u16string_view path, std::uint32_t mode, Ref<IStorage>& out);

} // namespace plat
