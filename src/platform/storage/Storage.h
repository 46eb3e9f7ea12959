#pragma once

#include "platform/com/StructuredStorage.h"

// These open, make and convert storages.
namespace plat {

// S_OK: yes, S_FALSE: no, STG_E_FILENOTFOUND: there is no such file.
HResult isStorageFile(std::u16string_view path);
// Returns STG_E_LOCKVIOLATION when others use the file in a way that the mode excludes, or exclude this use.
HResult openStorage(std::u16string_view path, std::uint32_t mode, Ref<IStorage>& out);
// Creates an empty storage. Without a path it is a temporary one; otherwise it takes the place of an existing file when
// it is committed. `held` is the caller's own storage of that file, if any: its share mode causes no conflict, and it
// stays readable. Without the create bit an existing storage file is opened, and any other file fails with
// STG_E_FILEALREADYEXISTS.
HResult createStorage(std::u16string_view path, std::uint32_t mode, Ref<IStorage>& out, IStorage* held = nullptr);

// Reads a whole stream. `out` is empty after a failure.
HResult readStream(IStorage& storage, std::u16string_view name, std::vector<std::byte>& out);

// These convert between a storage and the bytes of its file, for storages that are embedded in other data.
HResult storageToBytes(IStorage& storage, std::vector<std::byte>& out);
HResult storageFromBytes(std::span<const std::byte> bytes, Ref<IStorage>& out);

} // namespace plat
