#include "main/MD5.h"

#include "platform/system/Crypto.h"

// The newer interface allocates for each digest, and refuses MD5 on systems that allow certified algorithms only.
MD5Digest md5Digest(std::span<const std::byte> bytes)
{
    MD5Digest digest;
    plat::getCrypto().computeMd5(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
        reinterpret_cast<unsigned char*>(digest.data()));
    return digest;
}
