/*
 * Loads libcrypto on the first call of getCrypto and fills a table with its functions, which later
 * calls share. If the library or one function is missing, std::bad_alloc is thrown.
 */
#include "platform/system/Crypto.h"

#include <new>
#include <openssl/crypto.h>

namespace plat {

static const CryptoLibrary* loadCrypto()
{
    // Owns the table until the end, so a throw also unloads a library that was only partly bound.
    auto crypto = std::make_unique<CryptoLibrary>();
    decltype(OPENSSL_init_crypto)* start = nullptr;
    const Library& library = crypto->library;
    const bool isBound = crypto->library.loadFromSystem("libcrypto.so.3") && library.bind(start, "OPENSSL_init_crypto")
        && library.bind(crypto->newCipher, "EVP_CIPHER_CTX_new")
        && library.bind(crypto->freeCipher, "EVP_CIPHER_CTX_free")
        && library.bind(crypto->initCipher, "EVP_CipherInit_ex")
        && library.bind(crypto->updateCipher, "EVP_CipherUpdate")
        && library.bind(crypto->finishCipher, "EVP_CipherFinal_ex")
        && library.bind(crypto->controlCipher, "EVP_CIPHER_CTX_ctrl")
        && library.bind(crypto->getAes128Cfb, "EVP_aes_128_cfb128")
        && library.bind(crypto->getAes256Gcm, "EVP_aes_256_gcm")
        && library.bind(crypto->encodeBase64, "EVP_EncodeBlock")
        && library.bind(crypto->decodeBase64, "EVP_DecodeBlock") && library.bind(crypto->fillRandomly, "RAND_bytes");
    if (!isBound)
        throw std::bad_alloc();
    start(OPENSSL_INIT_NO_ATEXIT, nullptr); // Other threads may still use it when the process ends.
    return crypto.release(); // never unloaded
}

const CryptoLibrary& getCrypto()
{
    // Threads that arrive together wait for one load. After a throw the variable stays
    // uninitialised, and the next call tries again.
    static const CryptoLibrary& crypto = *loadCrypto();
    return crypto;
}

} // namespace plat
