/*
 * Moves typed values between memory and archives and reads numbers of any width as hundredths.
 * Storing and loading mirror each other: a length comes first, where 0 means no value, then either
 * a text or a block of the type's fixed size. The loaders share one template that differs in the
 * width of the length. A mismatch between length and type is reported as an error, so a loaded
 * value that isn't empty has the size its readers expect.
 */
#include "reportdef/fieldmgr/values/RDTypedValue.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

RDValueBytes textToValueBytes(std::u16string_view text)
{
    // The vector starts zeroed and has room for one more character than is copied, which leaves
    // the terminating 0 in place.
    RDValueBytes bytes((text.size() + 1) * sizeof(char16_t));
    std::memcpy(bytes.data(), text.data(), text.size() * sizeof(char16_t));
    return bytes;
}

KTString readText(std::span<const std::byte> bytes)
{
    std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    // Without a terminator find returns npos, and the minimum then keeps the whole text.
    text.resize(std::min(text.find(u'\0'), text.size()));
    return text;
}

KTCode storeValueOfType(KTRecordArchive& archive, RDValueType type, std::span<const std::byte> bytes)
{
    const std::uint32_t size = getFixedValueSize(type);
    if (bytes.empty() || (size == 0 && type != RDValueType::string))
        return archive.store(std::uint32_t {0});
    if (type == RDValueType::string) {
        const KTString text = readText(bytes);
        // Counting the terminator gives an empty text the length 1, which keeps it apart from the
        // 0 of a missing value.
        TRY(archive.store(static_cast<std::uint32_t>(text.getCharCount() + 1)));
        return archive.store(text);
    }
    // Checked before anything is written, so a refused value leaves no stray length in the record.
    if (bytes.size() != size)
        return KTRStoreError(codes::notSupported);
    TRY(archive.store(size));
    return archive.storeBlock(bytes.data(), size);
}

template <typename Length, typename Archive>
static KTResult<RDValueBytes> loadValueWithLength(Archive& archive, RDValueType type)
{
    Length length = 0;
    TRY(archive.load(length));
    const std::uint32_t size = getFixedValueSize(type);
    if (length == 0 || (size == 0 && type != RDValueType::string))
        return RDValueBytes();
    if (type == RDValueType::string) {
        KTString text; // with a length of its own, which is the one that counts
        TRY(archive.load(text));
        // A text that fills the limit is refused too, because its terminating 0 must still be
        // added.
        if (text.string().size() * sizeof(char16_t) >= mostTextBytes)
            return KTRStoreError(codes::versionMismatch);
        return textToValueBytes(text);
    }
    // Accepting just the exact size also keeps a damaged length from deciding how much is
    // allocated and read.
    if (length != size)
        return KTRStoreError(codes::versionMismatch);
    RDValueBytes bytes(length);
    TRY(archive.loadBlock(bytes.data(), length));
    return bytes;
}

KTResult<RDValueBytes> loadValueOfType(KTRecordArchive& archive, RDValueType type, bool hasShortLength)
{
    return hasShortLength ? loadValueWithLength<std::uint16_t>(archive, type)
                          : loadValueWithLength<std::uint32_t>(archive, type);
}

KTResult<RDValueBytes> loadValueOfType(KTArchive& archive, RDValueType type)
{
    return loadValueWithLength<std::uint16_t>(archive, type);
}

double valueToDouble(RDValueType type, const void* value)
{
    // The argument serves only to name the type to read.
    auto read = [&]<typename T>(T) {
        return static_cast<double>(readValue<T>({static_cast<const std::byte*>(value), sizeof(T)}));
    };
    switch (type) {
    case RDValueType::int8s:
        return read(std::int8_t()) * 100;
    case RDValueType::int8u:
        // The factor is applied after the conversion to double, so even 4294967295 becomes
        // 429496729500 without overflow.
        return read(std::uint8_t()) * 100;
    case RDValueType::int16s:
        return read(std::int16_t()) * 100;
    case RDValueType::int16u:
        return read(std::uint16_t()) * 100;
    case RDValueType::int32s:
        return read(std::int32_t()) * 100;
    case RDValueType::int32u:
        return read(std::uint32_t()) * 100;
    case RDValueType::number:
    case RDValueType::currency:
        return read(double());
    default:
        return 0;
    }
}
