#pragma once

// MD5 serves to recognise repeated values. It gives no security.
using MD5Digest = std::array<std::byte, 16>;

MD5Digest md5Digest(std::span<const std::byte>);
std::u16string md5Text(std::span<const std::byte>); // the digest in hexadecimal digits; nothing for no bytes
