/*
 * Turns logon texts into a printable form and back. encodeLogonText() enciphers with AES-256-GCM
 * under the key in a file, which it tries to create if it can't read one. decodeLogonText() goes
 * by the marker at the start of the stored text and returns a text without a valid form as it
 * stands. Both marked forms carry the UTF-16 bytes in Base64, but only the enciphered one depends
 * on the key file.
 */
#include "main/LogonText.h"

#include "platform/files/Access.h"
#include "platform/files/Bytes.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/system/Crypto.h"

#include <unistd.h>

using CipherBytes = std::vector<unsigned char>;

static constexpr std::u16string_view scrambledMarker = u"z";
static constexpr std::u16string_view encipheredMarker = u"{gcm}"; // then Base64 of vector, cipher text and tag
static constexpr std::size_t keySize = 32, vectorSize = 12, tagSize = 16;

static CipherBytes toBytes(std::u16string_view text)
{
    auto first = reinterpret_cast<const unsigned char*>(text.data());
    return {first, first + text.size() * sizeof(char16_t)};
}

static KTString toText(const CipherBytes& bytes)
{
    return plat::ByteReader(std::as_bytes(std::span(bytes))).readUnits(bytes.size() / sizeof(char16_t));
}

static KTString toBase64(const CipherBytes& bytes)
{
    // Each three bytes, or part of them, become four characters: 5 bytes give (5 + 2) / 3 * 4 = 8.
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    plat::getCrypto().encodeBase64(
        reinterpret_cast<unsigned char*>(text.data()), bytes.data(), static_cast<int>(bytes.size()));
    return KTString::fromUtf8(text);
}

static std::optional<CipherBytes> fromBase64(std::u16string_view stored)
{
    const std::string text = plat::toUtf8(stored);
    CipherBytes bytes(text.size());
    int size = plat::getCrypto().decodeBase64(
        bytes.data(), reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
    // The decoder counts three bytes for every four characters, padding included. "QQ==" gives 3,
    // and less 2 that is the one real byte. A failure is negative already and stays so.
    size -= text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    if (size < 0)
        return {};
    bytes.resize(static_cast<std::size_t>(size));
    // Encoding the bytes again rejects what the decoder tolerates, such as blanks around the text,
    // so only the exact form that toBase64() writes is accepted.
    return toBase64(bytes).view() == stored ? std::optional(bytes) : std::nullopt;
}

// --- The key

static std::u16string getKeyPath()
{
    if (auto path = plat::readUserThenMachine(u"Enciphering", u"LogonKeyFile"))
        return *path;
    const std::u16string folder = plat::getUserSettingsFolder();
    // Without a settings folder the path stays empty, rather than becoming a bare file name in the
    // current folder.
    return folder.empty() ? folder : plat::appendToPath(folder, u"logon.key");
}

static std::optional<CipherBytes> readKey()
{
    std::string key;
    // A file of another size is no key, yet createKey() doesn't replace it. Until it is removed,
    // encodeLogonText() returns an empty text.
    if (plat::readFile(getKeyPath(), key).failed() || key.size() != keySize)
        return {};
    return CipherBytes(key.begin(), key.end());
}

// The file is complete before it gets its name, and an existing key is never replaced. When two processes create a key
// at the same time, both therefore use the first one.
static void createKey()
{
    const std::u16string path = getKeyPath();
    const std::u16string folder = plat::splitPath(path).folder;
    unsigned char key[keySize];
    plat::File file;
    if (folder.empty() || plat::getCrypto().fillRandomly(key, keySize) != 1 || plat::createFolders(folder).failed()
        || file.openTemporary(folder, u"key", plat::access::write).failed())
        return;
    // Unlike rename(), link() fails if the name exists, which keeps the first key. Its result can
    // be ignored because encodeLogonText() reads the key back from the file. The temporary name
    // goes in either case; a linked key remains under its final name.
    if (!file.write(key, keySize).failed() && !file.flush().failed())
        std::ignore = link(plat::toUtf8(file.getPath()).c_str(), plat::toUtf8(path).c_str());
    (void)plat::removeFile(file.getPath());
}

// --- Enciphering

enum class Direction { decipher = 0, encipher = 1 };

// Applies AES-GCM in place to the text between the vector and the tag. Enciphering writes the tag, deciphering checks
// it and returns false if it is wrong. Any other step fails only for lack of memory.
static bool applyCipher(Direction direction, const CipherBytes& key, CipherBytes& message)
{
    const plat::CryptoLibrary& crypto = plat::getCrypto();
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> owner(crypto.newCipher(), crypto.freeCipher);
    EVP_CIPHER_CTX* cipher = owner.get();
    unsigned char* text = message.data() + vectorSize;
    unsigned char* tag = message.data() + message.size() - tagSize;
    const bool enciphers = direction == Direction::encipher;
    int written = 0;
    // GCM text keeps its length, so it can be replaced in place. When deciphering, the expected
    // tag must be set before finishCipher(), which compares it with the computed one.
    const bool isReady = cipher
        && crypto.initCipher(cipher, crypto.getAes256Gcm(), nullptr, key.data(), message.data(), enciphers) == 1
        && crypto.updateCipher(cipher, text, &written, text, static_cast<int>(tag - text)) == 1
        && (enciphers || crypto.controlCipher(cipher, EVP_CTRL_GCM_SET_TAG, tagSize, tag) == 1);
    const bool isDone = isReady && crypto.finishCipher(cipher, tag, &written) == 1
        && (!enciphers || crypto.controlCipher(cipher, EVP_CTRL_GCM_GET_TAG, tagSize, tag) == 1);
    // After this, false can only mean that finishCipher() refused the tag while deciphering, and
    // decipher() makes an empty text of it.
    if (!isReady || (enciphers && !isDone))
        throw std::bad_alloc();
    return isDone;
}

KTString encodeLogonText(std::u16string_view text)
{
    if (text.empty())
        return {};
    if (!readKey())
        createKey();
    // Read again even after createKey(), since another process may have been first to give its key
    // the name.
    const std::optional<CipherBytes> key = readKey();
    CipherBytes message = toBytes(text);
    // Makes room for the vector in front and the tag behind. A text of 3 characters has 6 bytes,
    // the message 12 + 6 + 16 = 34, and its Base64 form 48 characters.
    message.insert(message.begin(), vectorSize, 0);
    message.insert(message.end(), tagSize, 0);
    // Each text needs a new random vector, because GCM loses its protection when a vector is used
    // twice with one key. It also makes equal passwords look different in the file.
    if (!key || plat::getCrypto().fillRandomly(message.data(), vectorSize) != 1
        || !applyCipher(Direction::encipher, *key, message))
        return {};
    return KTString(encipheredMarker) + toBase64(message);
}

static KTString decipher(std::u16string_view encoded)
{
    const std::optional<CipherBytes> key = readKey();
    std::optional<CipherBytes> message = fromBase64(encoded);
    // The size check comes before applyCipher(), whose pointers to text and tag would otherwise
    // cross or leave the buffer.
    if (!key || !message || message->size() < vectorSize + tagSize || !applyCipher(Direction::decipher, *key, *message))
        return {};
    return toText(CipherBytes(message->begin() + vectorSize, message->end() - tagSize));
}

// --- Scrambling

// Applying it twice restores the bytes.
static CipherBytes scramble(CipherBytes bytes)
{
    // The cast keeps the low eight bits: at i = 4, 0xA5 + 116 is 281, which leaves 0x19.
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] ^= static_cast<unsigned char>(0xA5 + 29 * i);
    return bytes;
}

KTString scrambleText(std::u16string_view text)
{
    return KTString(scrambledMarker) + toBase64(scramble(toBytes(text)));
}

KTString decodeLogonText(std::u16string_view stored)
{
    // A text with this marker is never returned as it stands, so a failure can't pass cipher text
    // off as a password.
    if (stored.starts_with(encipheredMarker))
        return decipher(stored.substr(encipheredMarker.size()));
    if (stored.starts_with(scrambledMarker)) {
        // A plain text may begin with the same letter. In "zebra" the rest, "ebra", is valid
        // Base64 but gives 3 bytes, which can't be UTF-16, so the whole text is returned as plain.
        const std::optional<CipherBytes> bytes = fromBase64(stored.substr(scrambledMarker.size()));
        if (bytes && bytes->size() % sizeof(char16_t) == 0)
            return toText(scramble(*bytes));
    }
    return stored;
}
