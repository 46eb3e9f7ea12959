#include "main/MD5.h"

#include <openssl/md5.h>

// The newer interface allocates for each digest, and refuses MD5 on systems that allow certified algorithms only.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
MD5Digest md5Digest(std::span<const std::byte> bytes)
{
    MD5Digest digest;
    MD5(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
        reinterpret_cast<unsigned char*>(digest.data()));
    return digest;
}
#pragma GCC diagnostic pop
