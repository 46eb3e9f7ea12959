#pragma once

#include "platform/system/Library.h"

#include <openssl/evp.h>

// What the engine uses of libcrypto. A report that is only designed and exported needs none of it, so the library is
// loaded on first use.
namespace plat {

struct CryptoLibrary {
    Library library;
    decltype(EVP_CIPHER_CTX_new)* newCipher = nullptr;
    decltype(EVP_CIPHER_CTX_free)* freeCipher = nullptr;
    decltype(EVP_CipherInit_ex)* initCipher = nullptr;
    decltype(EVP_CipherUpdate)* updateCipher = nullptr;
    decltype(EVP_CipherFinal_ex)* finishCipher = nullptr;
    decltype(EVP_CIPHER_CTX_ctrl)* controlCipher = nullptr;
    decltype(EVP_aes_128_cfb128)* getAes128Cfb = nullptr;
    decltype(EVP_aes_256_gcm)* getAes256Gcm = nullptr;
    decltype(EVP_EncodeBlock)* encodeBase64 = nullptr;
    decltype(EVP_DecodeBlock)* decodeBase64 = nullptr;
    int (*fillRandomly)(unsigned char* bytes, int count) = nullptr; // returns 1 when it has
};

const CryptoLibrary& getCrypto(); // throws std::bad_alloc when it can't be loaded

} // namespace plat
