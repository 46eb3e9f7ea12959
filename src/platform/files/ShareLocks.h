#pragma once

#include "platform/files/FileError.h"

// What a file is open for, and what it denies others, is recorded by locks on four single bytes far beyond the end of
// the file. They belong to the open file description, so they also hold between two opens of one process, and are
// released when its last descriptor is closed. On file systems without locks nothing is denied and nothing fails.
namespace plat {

// The mode is made of the bits in Access.h. On a conflict it returns sharingViolation and holds no lock.
FileError takeShareLocks(int descriptor, std::uint32_t mode);
// Tests for a conflict without taking locks. Locks of the same open file description don't count.
bool conflictsWithOthers(int descriptor, std::uint32_t mode);

// Marks a temporary file as in use until its descriptor, which must be open for writing, is closed.
enum class Claim { taken, heldByAnother, notSupported };
Claim claimTemporary(int descriptor);

} // namespace plat
