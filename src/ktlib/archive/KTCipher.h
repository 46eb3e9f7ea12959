#pragma once

#include "ktlib/base/KTCode.h"

using KTCipherKey = std::array<std::byte, 16>;
using KTCipherVector = std::array<std::byte, 16>; // makes equal contents differ; not secret

// The one key of all documents, so that enciphered pieces can be copied between them. It is the installation's setting
// "Key" in the section "Enciphering", 32 hexadecimal digits; the shipped one opens files of every installation.
KTCipherKey getEncipheringKey();

KTCode drawCipherVector(KTCipherVector&); // at random

// Enciphers or deciphers a run of bytes, piece by piece and in place. The length stays the same.
class KTCipher {
public:
    enum class Direction { encipher, decipher };

    KTCipher(Direction, const KTCipherKey&, const KTCipherVector&);
    ~KTCipher();

    KTCode apply(std::span<std::byte>);

private:
    struct Context;
    std::unique_ptr<Context> m_context;
};
