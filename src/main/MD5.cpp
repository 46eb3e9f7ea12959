#include "main/MD5.h"

#include "platform/files/Text.h"
#include "platform/system/Crypto.h"

// The newer interface allocates for each digest, and refuses MD5 on systems that allow certified algorithms only.
MD5Digest md5Digest(std::span<const std::byte> bytes)
{
    MD5Digest digest;
    plat::getCrypto().computeMd5(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
        reinterpret_cast<unsigned char*>(digest.data()));
    return digest;
}

std::u16string md5Text(std::span<const std::byte> bytes)
{
    std::u16string digits;
    if (!bytes.empty()) {
        for (const std::byte byte : md5Digest(bytes))
            plat::appendHex(digits, static_cast<std::uint8_t>(byte), 2);
    }
    return digits;
}
