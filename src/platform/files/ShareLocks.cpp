#include "platform/files/ShareLocks.h"

#include "platform/files/Access.h"

#include <fcntl.h>

#include <cerrno>

namespace plat {

enum : off_t { reading = 0x4000000000000000, writing, denyingReading, denyingWriting, temporaryInUse };

namespace {

struct Claims {
    bool read;
    bool write;
    bool denyRead;
    bool denyWrite;
};

} // namespace

static Claims claimsOf(std::uint32_t mode)
{
    const std::uint32_t share = mode & access::shareMask;
    return {
        .read = (mode & access::write) == 0,
        .write = (mode & (access::write | access::readWrite)) != 0,
        .denyRead = share == access::exclusive || share == access::denyRead,
        .denyWrite = share == access::exclusive || share == access::denyWrite,
    };
}

static bool lockByte(int descriptor, off_t byte, short type)
{
    struct flock lock { };
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = byte;
    lock.l_len = 1;
    return fcntl(descriptor, F_OFD_SETLK, &lock) == 0;
}

static bool isHeldByOthers(int descriptor, off_t byte)
{
    struct flock lock { };
    lock.l_type = F_WRLCK; // collides with the shared locks of everybody else
    lock.l_whence = SEEK_SET;
    lock.l_start = byte;
    lock.l_len = 1;
    return fcntl(descriptor, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

bool conflictsWithOthers(int descriptor, std::uint32_t mode)
{
    const Claims claims = claimsOf(mode);
    return (claims.read && isHeldByOthers(descriptor, denyingReading))
        || (claims.write && isHeldByOthers(descriptor, denyingWriting))
        || (claims.denyRead && isHeldByOthers(descriptor, reading))
        || (claims.denyWrite && isHeldByOthers(descriptor, writing));
}

FileError takeShareLocks(int descriptor, std::uint32_t mode)
{
    Claims claims = claimsOf(mode);
    const std::pair<bool, off_t> wanted[] = {
        {claims.read, reading},
        {claims.write, writing},
        {claims.denyRead, denyingReading},
        {claims.denyWrite, denyingWriting},
    };
    // The own claims come first: of two that open at the same moment at least one then sees the other.
    for (auto [isWanted, byte] : wanted) {
        if (isWanted)
            lockByte(descriptor, byte, F_RDLCK);
    }
    if (!conflictsWithOthers(descriptor, mode))
        return {};
    for (auto [isWanted, byte] : wanted) {
        if (isWanted)
            lockByte(descriptor, byte, F_UNLCK);
    }
    return {FileCause::sharingViolation};
}

Claim claimTemporary(int descriptor)
{
    if (lockByte(descriptor, temporaryInUse, F_WRLCK))
        return Claim::taken;
    return errno == EAGAIN || errno == EACCES ? Claim::heldByAnother : Claim::notSupported;
}

} // namespace plat
