/*
 * Reads the enciphering key from the settings and runs AES-128 in CFB mode through the crypto
 * library. A KTCipher keeps one library context for its whole life, so each apply() continues
 * where the previous one stopped. Pieces must therefore come in stream order, though they may be
 * cut differently when deciphering.
 */
#include "ktlib/archive/KTCipher.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTSettings.h"
#include "messages/ktlib.h"
#include "platform/files/Text.h"
#include "platform/system/Crypto.h"

static constexpr std::u16string_view shippedKey = u"db22986a07064a13d40ee79928dc8b2b";

static std::optional<KTCipherKey> parseKey(std::u16string_view digits)
{
    KTCipherKey key {};
    if (digits.size() != 2 * key.size())
        return {};
    for (std::size_t i = 0; i < digits.size(); ++i) {
        const int value = plat::hexDigit(digits[i]);
        if (value < 0)
            return {};
        // The first digit of a pair becomes the upper half: "4a" gives 0x4A.
        key[i / 2] = (key[i / 2] << 4) | static_cast<std::byte>(value);
    }
    return key;
}

KTCipherKey getEncipheringKey()
{
    std::optional<KTCipherKey> key = parseKey(GetAppDefaultString(u"Enciphering", u"Key", shippedKey));
    // A setting of the wrong length or with other characters counts as absent.
    return key ? *key : *parseKey(shippedKey);
}

KTCode drawCipherVector(KTCipherVector& vector)
{
    const int count = static_cast<int>(vector.size());
    return plat::getCrypto().fillRandomly(reinterpret_cast<unsigned char*>(vector.data()), count) == 1
        ? success
        : KTRStoreError(codes::systemResourcesLow);
}

struct KTCipher::Context {
    EVP_CIPHER_CTX* state = plat::getCrypto().newCipher();
    ~Context() { plat::getCrypto().freeCipher(state); }
};

KTCipher::KTCipher(Direction direction, const KTCipherKey& key, const KTCipherVector& vector)
    : m_context(std::make_unique<Context>())
{
    const plat::CryptoLibrary& crypto = plat::getCrypto();
    // The state is tested first, so initCipher never gets null. If this throws, m_context is
    // already built and frees the state.
    const bool isReady = m_context->state // null if memory has run out
        && crypto.initCipher(m_context->state, crypto.getAes128Cfb(), nullptr,
               reinterpret_cast<const unsigned char*>(key.data()),
               reinterpret_cast<const unsigned char*>(vector.data()), direction == Direction::encipher)
            == 1;
    if (!isReady)
        throw std::bad_alloc();
}

KTCipher::~KTCipher() = default;

KTCode KTCipher::apply(std::span<std::byte> bytes)
{
    auto place = reinterpret_cast<unsigned char*>(bytes.data());
    int written = 0;
    const int isDone =
        plat::getCrypto().updateCipher(m_context->state, place, &written, place, static_cast<int>(bytes.size()));
    return isDone == 1 ? success : KTRStoreError(codes::systemResourcesLow);
}
