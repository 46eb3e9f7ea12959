/*
 * Packs the summary values of a group into few bytes and reads them back. The packed form starts
 * with a code of two bits per value, four to a byte, and the bytes of the values follow in the
 * same order; a missing value or a zero has just its code. Types aren't stored, so the reader
 * needs the summaries in the order used for writing. Reading takes bytes off the front of a
 * shrinking span and fails when they run out.
 */
#include "print/totaller/DSPackedValues.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace {

// compact: a float that loses nothing, or an unsigned count in 16 bits
enum class Packing : unsigned { full = 0, noValue = 1, zero = 2, compact = 3 };

constexpr std::size_t packingsPerByte = 4;

// Rounds up: five values need two bytes.
std::size_t getPackingsLength(std::size_t count) { return (count + packingsPerByte - 1) / packingsPerByte; }
bool isFloatingPoint(RDValueType type) { return type == RDValueType::number || type == RDValueType::currency; }

void append(std::vector<std::byte>& packed, const void* bytes, std::size_t length)
{
    packed.insert(packed.end(), static_cast<const std::byte*>(bytes), static_cast<const std::byte*>(bytes) + length);
}

template <typename T>
Packing append(std::vector<std::byte>& packed, T value, Packing packing)
{
    append(packed, &value, sizeof value);
    return packing;
}

Packing writeValue(const DSSummaryInfo& info, const DSSummaryValue& value, std::vector<std::byte>& packed)
{
    const RDValueType type = info.resultType;
    const double number = value.number;
    if (!value.hasValue)
        return Packing::noValue;
    if (isTextType(type)) {
        // The length counts bytes and includes the terminator, so two characters give 6.
        const std::size_t length = (value.text.size() + 1) * sizeof(char16_t);
        append(packed, static_cast<std::uint32_t>(length), Packing::full);
        append(packed, value.text.c_str(), length);
        return Packing::full;
    }
    // A count of 0 is left to the cases below and gets bytes of its own.
    if (number == 0 && isNumericType(type) && info.operation != RDSummaryOperation::count)
        return Packing::zero;
    if (isFloatingPoint(type)) {
        // 0.5 survives the way to float and back; 0.1 doesn't and takes the full size. The range
        // is tested first because converting a number too large for float is undefined.
        const bool fits = std::abs(number) <= std::numeric_limits<float>::max() && static_cast<float>(number) == number;
        return fits ? append(packed, static_cast<float>(number), Packing::compact)
                    : append(packed, number, Packing::full);
    }
    // The number is a hundred times what is stored: 123400 becomes 1234. The largest stored count
    // is 65535.
    if (type == RDValueType::int32u && number >= 0 && number <= UINT16_MAX * 100.0)
        return append(packed, static_cast<std::uint16_t>(number / 100), Packing::compact);

    thread_local RDValueBytes bytes; // it runs for each group
    fromOrderedNumber(type, number, bytes);
    append(packed, bytes.data(), getFixedValueSize(type));
    return Packing::full;
}

// Cuts length bytes off the front of the span. When too few are left, it returns nothing and
// leaves the span as it was.
std::optional<std::span<const std::byte>> take(std::span<const std::byte>& bytes, std::size_t length)
{
    if (length > bytes.size())
        return std::nullopt;
    return std::exchange(bytes, bytes.subspan(length)).first(length);
}

bool readText(std::span<const std::byte>& bytes, DSTextForm form, std::u16string& text)
{
    std::optional<std::span<const std::byte>> characters;
    if (form == DSTextForm::terminated)
        characters = take(bytes, (::readText(bytes).view().size() + 1) * sizeof(char16_t));
    else if (auto length = take(bytes, sizeof(std::uint32_t)))
        characters = take(bytes, readValue<std::uint32_t>(*length));
    if (!characters)
        return false;
    text.resize(characters->size() / sizeof(char16_t));
    std::memcpy(text.data(), characters->data(), text.size() * sizeof(char16_t));
    // The text ends at the first null character. Without one, find returns npos and the size is
    // kept.
    text.resize(std::min(text.find(u'\0'), text.size()));
    return true;
}

bool readNumber(std::span<const std::byte>& bytes, Packing packing, RDValueType type, double& number)
{
    const std::size_t size = getFixedValueSize(type);
    const bool isCompact = packing == Packing::compact && (isFloatingPoint(type) || type == RDValueType::int32u);
    // A compact value takes half the size: a float instead of a double, or 16 bits instead of 32.
    std::optional<std::span<const std::byte>> value = take(bytes, isCompact ? size / 2 : size);
    if (!value)
        return false;
    if (isCompact) {
        number = isFloatingPoint(type) ? readValue<float>(*value) : readValue<std::uint16_t>(*value) * 100.0;
    } else {
        double aligned = 0;
        // Packed values follow each other without padding, so the bytes are copied to an aligned
        // place first. The size must not exceed that of a double.
        std::memcpy(&aligned, value->data(), size);
        number = toOrderedNumber(type, &aligned);
    }
    return true;
}

} // namespace

void writePackedValues(
    const DSSummaryInfoList& summaries, std::span<const DSSummaryValue> values, std::vector<std::byte>& packed)
{
    // This drops the old content and clears the packing bytes, because the codes are or-ed into
    // them.
    packed.assign(getPackingsLength(values.size()), std::byte {});
    for (std::size_t i = 0; i < values.size(); ++i) {
        const Packing packing = writeValue(summaries[i], values[i], packed);
        // Value 5 has its code in byte 1, bits 2 and 3. The vector is indexed only now because
        // writeValue may have moved its storage.
        packed[i / packingsPerByte] |= static_cast<std::byte>(packing) << (i % packingsPerByte * 2);
    }
}

// Returns the number of bytes used, so that other data may follow. The size of values fixes where
// the packing bytes end, so it must fit what was written.
KTResult<std::size_t> readFirstPackedValues(const DSSummaryInfoList& summaries, std::span<const std::byte> packed,
    DSTextForm form, std::span<DSSummaryValue> values)
{
    std::span<const std::byte> bytes = packed;
    std::optional<std::span<const std::byte>> packings = take(bytes, getPackingsLength(values.size()));
    bool isSound = packings.has_value();
    for (std::size_t i = 0; isSound && i < values.size(); ++i) {
        const Packing packing {
            std::to_integer<unsigned>((*packings)[i / packingsPerByte]) >> (i % packingsPerByte * 2) & 3};
        DSSummaryValue& value = values[i];
        value.hasValue = packing != Packing::noValue;
        value.number = 0;
        value.text.clear();
        if (const RDValueType type = summaries[i].resultType; value.hasValue && packing != Packing::zero)
            isSound =
                isTextType(type) ? readText(bytes, form, value.text) : readNumber(bytes, packing, type, value.number);
    }
    // Some of the values may already be overwritten at this point.
    if (!isSound)
        return KTRStoreError(codes::readingSummaryValues);
    return packed.size() - bytes.size();
}

KTCode readPackedValues(const DSSummaryInfoList& summaries, std::span<const std::byte> packed, DSTextForm form,
    std::span<DSSummaryValue> values)
{
    // Leftover bytes are an error here, while readFirstPackedValues accepts them.
    const std::size_t length = TRY(readFirstPackedValues(summaries, packed, form, values));
    return length == packed.size() ? success : KTRStoreError(codes::readingSummaryValues);
}
