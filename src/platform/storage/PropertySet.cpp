/*
 * Keeps a property set as a map from property number to value and converts it from and to the
 * bytes of one stream. load clears the map, fetches the stream and lets read find the table of
 * places, cut out each value and hand it to readProperty. store goes the other way with one writer
 * for the table and one for the values. Text is held as UTF-16 and written as UTF-8 whatever code
 * page it came in, so load keeps the code page property out of the map and store writes its own.
 */
#include "platform/storage/PropertySet.h"

#include "platform/files/Bytes.h"
#include "platform/locale/CodePages.h"
#include "platform/storage/CompoundFormat.h"

namespace plat {

namespace {

constexpr Guid summaryFormat {"{F29F85E0-4FF9-1068-AB91-08002B27B3D9}"};
constexpr std::uint32_t codePageId = 1;
constexpr std::uint32_t utf16Page = 1200;
constexpr std::uint32_t emptyHeaderSize = 28; // of a header without entries
// 28 bytes of header, 16 of the format's Guid and 4 of the set's place make 48.
constexpr std::uint32_t setStart = 48; // after the header with its one entry

enum Type : std::uint32_t {
    int16 = 2,
    int32 = 3,
    boolean = 11,
    uint32 = 19,
    narrowText = 30, // in the code page of property 1
    wideText = 31,
    time = 64,
    clipboard = 71,
};

constexpr std::int64_t ticksPerSecond = 10'000'000;
constexpr std::int64_t secondsTo1970 = 11'644'473'600; // times count from 1601

std::u16string withoutFinalZeros(std::u16string text)
{
    // Cuts at the first zero, not just at the end: "ab", a zero and "cd" become "ab".
    text.erase(std::find(text.begin(), text.end(), u'\0'), text.end());
    return text;
}

std::vector<std::byte> copyOf(std::span<const std::byte> bytes) { return {bytes.begin(), bytes.end()}; }

} // namespace

std::u16string PropertySet::getText(std::uint32_t id) const
{
    auto found = m_properties.find(id);
    return found == m_properties.end() ? std::u16string() : found->second.text;
}

void PropertySet::setText(std::uint32_t id, std::u16string_view text)
{
    if (text.empty())
        m_properties.erase(id);
    else
        m_properties[id] = {.type = narrowText, .text = std::u16string(text)};
}

std::optional<FileTime> PropertySet::getTime(std::uint32_t id) const
{
    auto found = m_properties.find(id);
    if (found == m_properties.end() || found->second.type != time)
        return std::nullopt;
    auto ticks = ByteReader(found->second.bytes).read<std::int64_t>();
    // For example, 116,444,736,015,000,000 ticks are 11,644,473,601 seconds with a rest of
    // 5,000,000, which gives 1 second after the start of 1970 plus 500,000,000 nanoseconds. Times
    // before 1970 count as missing. The last whole second of FileTime is refused as well, since
    // the rest added below could overflow it.
    const std::int64_t seconds = ticks / ticksPerSecond - secondsTo1970;
    if (seconds < 0
        || std::chrono::seconds(seconds)
            >= std::chrono::floor<std::chrono::seconds>(FileTime::max().time_since_epoch()))
        return std::nullopt; // unset or damaged
    return FileTime(std::chrono::seconds(seconds) + std::chrono::nanoseconds(ticks % ticksPerSecond * 100));
}

void PropertySet::setTime(std::uint32_t id, FileTime value)
{
    std::int64_t ticks = value.time_since_epoch().count() / 100 + secondsTo1970 * ticksPerSecond;
    m_properties[id] = {.type = time, .bytes = copyOf(std::as_bytes(std::span(&ticks, 1)))};
}

std::span<const std::byte> PropertySet::getBlock(std::uint32_t id) const
{
    auto found = m_properties.find(id);
    if (found == m_properties.end() || found->second.type != clipboard)
        return {};
    return found->second.bytes;
}

void PropertySet::setBlock(std::uint32_t id, std::span<const std::byte> block)
{
    if (block.empty())
        m_properties.erase(id);
    else
        m_properties[id] = {.type = clipboard, .bytes = copyOf(block)};
}

std::optional<PropertySet::Property> PropertySet::readProperty(ByteReader reader, std::uint32_t codePage)
{
    Property property;
    property.type = reader.read<std::uint32_t>();
    switch (property.type) {
    case int16:
    case boolean:
    case int32:
    case uint32:
        // The 16-bit types fill four bytes too, and their padding is kept as it came for store to
        // write back.
        property.bytes = copyOf(reader.readBytes(4));
        break;
    case time:
        property.bytes = copyOf(reader.readBytes(8));
        break;
    case narrowText: {
        auto bytes = reader.readBytes(reader.read<std::uint32_t>());
        if (codePage == utf16Page)
            property.text = withoutFinalZeros(ByteReader(bytes).readUnits(bytes.size() / sizeof(char16_t)));
        else
            property.text =
                withoutFinalZeros(fromNarrow({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, codePage));
        break;
    }
    case wideText:
        property.text = withoutFinalZeros(reader.readUnits(reader.read<std::uint32_t>()));
        // Both kinds of text are alike from here on, as store writes either in UTF-8.
        property.type = narrowText;
        break;
    case clipboard: {
        // This copy of the reader still stands before the length, so the block includes that
        // field, as getBlock promises. It needs a check of its own, since reader itself goes no
        // further than the length.
        ByteReader whole = reader;
        const std::size_t length = reader.read<std::uint32_t>();
        property.bytes = copyOf(whole.readBytes(length + sizeof(std::uint32_t)));
        if (whole.hasFailed())
            return std::nullopt;
        break;
    }
    default:
        return std::nullopt;
    }
    if (reader.hasFailed())
        return std::nullopt;
    return property;
}

// A header with one entry that tells where the set begins; the set has a table of places and then the values.
bool PropertySet::read(std::span<const std::byte> bytes)
{
    if (bytes.empty())
        return true;
    ByteReader header(bytes);
    if (header.read<std::uint16_t>() != compound::byteOrderMark)
        return false;
    if (bytes.size() == emptyHeaderSize)
        return true;
    header.seek(setStart - sizeof(std::uint32_t));
    const std::size_t start = header.read<std::uint32_t>();
    if (header.hasFailed() || start > bytes.size())
        return false;
    bytes = bytes.subspan(start);

    ByteReader table(bytes);
    table.skip(sizeof(std::uint32_t));
    auto count = table.read<std::uint32_t>();
    // An entry takes 8 bytes, so a count that the rest of the set can't hold is refused before the
    // loop.
    if (count > table.getRemaining() / 8)
        return false;
    std::map<std::uint32_t, std::uint32_t> ids; // by the place of the value
    for (; count > 0; --count) {
        auto id = table.read<std::uint32_t>();
        // readerAt relies on the order by place to find where a value ends, so two entries with
        // the same place are refused.
        if (!ids.emplace(table.read<std::uint32_t>(), id).second)
            return false;
    }
    // A value ends where the next one begins. Otherwise a damaged set could have one large value read many times.
    auto readerAt = [&](auto value) {
        // With places 32, 40 and 60, the value at 40 gets 20 bytes. A place past the end gives an
        // empty reader, so readProperty returns nothing and only that property is missing.
        auto next = std::next(value);
        const std::size_t end = next == ids.end() ? bytes.size() : std::min<std::size_t>(next->first, bytes.size());
        const std::size_t valueStart = std::min<std::size_t>(value->first, end);
        return ByteReader(bytes.subspan(valueStart, end - valueStart));
    };

    // The code page has to be known before any text is converted, wherever its property stands in
    // the table.
    std::uint32_t codePage = ansiPage;
    auto found = std::ranges::find_if(ids, [](const auto& value) { return value.second == codePageId; });
    if (found != ids.end()) {
        ByteReader reader = readerAt(found);
        reader.skip(sizeof(std::uint32_t));
        codePage = reader.read<std::uint16_t>();
    }
    // The checks that return false all lie before this loop, so a refused set leaves the map as
    // empty as load made it.
    for (auto value = ids.begin(); value != ids.end(); ++value) {
        if (value == found)
            continue;
        if (auto property = readProperty(readerAt(value), codePage))
            m_properties[value->second] = std::move(*property);
    }
    return true;
}

HResult PropertySet::load(IStorage& storage, std::u16string_view name)
{
    m_properties.clear();
    std::vector<std::byte> bytes;
    const HResult result = readStream(storage, name, bytes);
    if (failed(result))
        return result;
    return read(bytes) ? S_OK : STG_E_DOCFILECORRUPT;
}

HResult PropertySet::store(IStorage& storage, std::u16string_view name) const
{
    ByteWriter values;
    ByteWriter table;
    // The size, the count and an entry of 8 bytes for each property and for the code page come
    // first. With two properties the values start at 8 + 8 * 3 = 32.
    std::size_t valuesStart = 8 + 8 * (m_properties.size() + 1);
    auto begin = [&](std::uint32_t id, std::uint32_t type) {
        table.write(id);
        table.write(static_cast<std::uint32_t>(valuesStart + values.getPosition()));
        values.write(type);
    };
    begin(codePageId, int16);
    values.write(std::uint32_t {utf8Page});
    for (const auto& [id, property] : m_properties) {
        begin(id, property.type);
        if (property.type == narrowText) {
            const std::string text = toNarrow(property.text, utf8Page);
            values.write(static_cast<std::uint32_t>(text.size() + 1));
            values.writeBytes(std::as_bytes(std::span(text.c_str(), text.size() + 1)));
        } else {
            values.writeBytes(property.bytes);
        }
        // Keeps the places multiples of 4. The text "ab" takes 4 + 4 + 3 = 11 bytes and gets 1
        // more; the outer modulo turns 4 into 0 when nothing is missing.
        values.writeZeros((4 - values.getPosition() % 4) % 4);
    }

    auto format = summaryFormat.toBytes();
    ByteWriter whole;
    whole.write(compound::byteOrderMark);
    whole.writeZeros(22); // version, system and class
    whole.write(std::uint32_t {1});
    whole.writeBytes(std::as_bytes(std::span(format)));
    whole.write(setStart);
    whole.write(static_cast<std::uint32_t>(valuesStart + values.getPosition()));
    whole.write(static_cast<std::uint32_t>(m_properties.size() + 1));
    whole.writeBytes(table.getBytes());
    whole.writeBytes(values.getBytes());

    Ref<IStream> stream;
    const HResult result = storage.createStream(name, access::create | access::exclusive | access::write, stream);
    return failed(result) ? result : stream->write(whole.getBytes().data(), whole.getBytes().size());
}

} // namespace plat
