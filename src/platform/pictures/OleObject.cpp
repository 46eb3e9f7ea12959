#include "platform/pictures/OleObject.h"

#include "platform/files/Bytes.h"
#include "platform/files/File.h"
#include "platform/files/LinkUpdate.h"
#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/locale/CodePages.h"
#include "platform/pictures/Metafile.h"
#include "platform/storage/Storage.h"
#include "platform/system/OutsideNames.h"

namespace plat {

static constexpr Guid staticMetafileClass {"{00000315-0000-0000-C000-000000000046}"};
static constexpr Guid staticBitmapClass {"{00000316-0000-0000-C000-000000000046}"};
static constexpr Guid staticEnhancedMetafileClass {"{00000319-0000-0000-C000-000000000046}"};
static constexpr Guid fileMoniker {"{00000303-0000-0000-C000-000000000046}"};
static constexpr Guid compositeMoniker {"{00000309-0000-0000-C000-000000000046}"};

static constexpr std::uint32_t storedVersion = 1;

OleObject::OleObject(OleKind kind, std::shared_ptr<const Picture> picture)
    : m_kind(kind)
    , m_extent(picture->getSizeInMetric())
    , m_picture(std::move(picture))
{
}

std::optional<OleObject> OleObject::fromPicture(std::shared_ptr<const Picture> picture)
{
    if (!picture)
        return std::nullopt;
    OleObject object(OleKind::staticPicture, std::move(picture));
    object.m_classId = object.offers(DataFormat::enhancedMetafile) ? staticEnhancedMetafileClass
        : object.offers(DataFormat::metafile)                      ? staticMetafileClass
                                                                   : staticBitmapClass;
    return object;
}

// A small report may have thousands of links to one large file, which is read and kept once.
static std::shared_ptr<const Picture> loadLinked(std::u16string_view path, LinkUpdate& update)
{
    static std::mutex mutex;
    static auto& loaded = *new std::vector<std::pair<FileIdentity, std::weak_ptr<const Picture>>>;
    std::string native;
    if (nativePath(path, PathUse::read, native).failed())
        return nullptr;
    const FileIdentity file = FileIdentity::of(native);
    std::unique_lock lock(mutex);
    std::erase_if(loaded, [](const auto& entry) { return entry.second.expired(); });
    for (const auto& [known, entry] : loaded) {
        std::shared_ptr<const Picture> picture = known == file ? entry.lock() : nullptr;
        if (picture)
            return picture;
    }
    lock.unlock();
    if (static_cast<std::uint64_t>(file.size) > update.bytesLeft || std::ranges::count(update.refused, file) > 0)
        return nullptr;

    std::string content;
    const FileError error = readFile(path, content);
    error.throwIfTooManyOpenFiles(path);
    std::shared_ptr<const Picture> picture =
        error.failed() ? nullptr : Picture::load(std::as_bytes(std::span(content)));
    if (!picture) {
        update.refused.push_back(file);
        return nullptr;
    }
    update.bytesLeft -= std::min<std::uint64_t>(content.size(), update.bytesLeft);
    lock.lock();
    loaded.emplace_back(file, picture);
    return picture;
}

bool OleObject::updateLink()
{
    std::optional<LinkUpdate> own;
    LinkUpdate& update = LinkUpdate::getCurrent() ? *LinkUpdate::getCurrent() : own.emplace();
    constexpr std::int32_t usualMegabytes = 64;
    const std::int32_t most = std::max(getProfileInt(u"FormatOptions", u"MaxPictureMegabytes", usualMegabytes), 0);
    FileStatus status;
    if (m_kind != OleKind::linked || update.isOver()
        || !refuseOutside(Outside::file, NamedBy::report, m_linkSource).empty()
        || getFileStatus(m_linkSource, status).failed() || status.size > static_cast<std::uint64_t>(most) << 20)
        return false;
    std::shared_ptr<const Picture> picture = loadLinked(m_linkSource, update);
    if (!picture)
        return false;
    m_picture = std::move(picture);
    m_extent = m_picture->getSizeInMetric();
    return true;
}

// --- Object storages

static Guid readGuid(ByteReader& reader)
{
    std::array<std::uint8_t, 16> bytes {};
    for (std::uint8_t& byte : bytes)
        byte = reader.read<std::uint8_t>();
    return Guid::fromBytes(bytes);
}

// The path in a stored name of a file, or in the first part of a name made of several.
static std::u16string readMoniker(ByteReader& reader)
{
    Guid kind = readGuid(reader);
    if (kind == compositeMoniker) {
        reader.skip(4);
        kind = readGuid(reader);
    }
    if (kind != fileMoniker)
        return {};
    reader.skip(2);
    const std::span<const std::byte> narrow = reader.readBytes(reader.read<std::uint32_t>());
    const std::string_view path(reinterpret_cast<const char*>(narrow.data()), narrow.size());
    reader.skip(24);
    if (reader.read<std::uint32_t>() > 6) {
        auto size = reader.read<std::uint32_t>();
        reader.skip(2);
        const std::u16string wide = reader.readUnits(size / sizeof(char16_t));
        if (!wide.empty())
            return wide.substr(0, wide.find(u'\0'));
    }
    return fromNarrow(path.substr(0, path.find('\0')));
}

// Whether the object is a link, and to what.
static bool readLink(IStorage& storage, std::u16string& source)
{
    constexpr std::uint32_t isLink = 1;
    std::vector<std::byte> bytes;
    (void)readStream(storage, u"\1Ole", bytes);
    ByteReader reader(bytes);
    reader.skip(4);
    if (!(reader.read<std::uint32_t>() & isLink))
        return false;
    reader.skip(8);
    reader.skip(reader.read<std::uint32_t>()); // a name that no one uses any more
    // The path as seen from the document, then the whole one. The latter is the better.
    auto size = reader.read<std::uint32_t>();
    if (size > 0) {
        ByteReader relative(reader.readBytes(std::min<std::size_t>(size, reader.getRemaining())));
        source = readMoniker(relative);
    }
    if (reader.read<std::uint32_t>() > 0) {
        if (const std::u16string absolute = readMoniker(reader); !absolute.empty())
            source = absolute;
    }
    return true;
}

struct Presentation {
    std::shared_ptr<const Picture> picture;
    Size extent;
};

// A picture that the object's program left for times when it isn't there.
static std::optional<Presentation> readPresentation(std::span<const std::byte> bytes)
{
    constexpr std::uint32_t standardFormat = 0xFFFFFFFE; // and above
    constexpr std::uint32_t content = 1;
    ByteReader reader(bytes);
    auto marker = reader.read<std::uint32_t>();
    if (marker < standardFormat)
        return std::nullopt; // none, or a private format
    reader.skip(4); // its number, which the data tell too
    reader.skip(std::max<std::size_t>(reader.read<std::uint32_t>(), 4) - 4); // a device
    auto aspect = reader.read<std::uint32_t>();
    reader.skip(12);
    Presentation result;
    result.extent.width = reader.read<std::int32_t>();
    result.extent.height = reader.read<std::int32_t>();
    const std::span<const std::byte> data = reader.readBytes(reader.read<std::uint32_t>());
    if (aspect != content)
        return std::nullopt;
    result.picture = Picture::load(data);
    constexpr std::size_t oldMetafileHeader = 8; // mapping and size before the records
    if (!result.picture && data.size() > oldMetafileHeader)
        result.picture = Picture::load(data.subspan(oldMetafileHeader));
    if (!result.picture)
        return std::nullopt;
    return result;
}

static std::optional<Presentation> findPresentation(IStorage& storage)
{
    constexpr std::u16string_view prefix = u"\2OlePres";
    std::optional<Presentation> best;
    std::vector<std::byte> bytes;
    for (const StorageElement& element : storage.getElements()) {
        if (element.isStorage || !element.name.starts_with(prefix))
            continue;
        (void)readStream(storage, element.name, bytes);
        std::optional<Presentation> found = readPresentation(bytes);
        // Drawings look well at any size.
        if (found && (!best || (found->picture->getMetafile() && !best->picture->getMetafile())))
            best = std::move(found);
    }
    if (best)
        return best;

    // The data of programs whose objects are pictures.
    constexpr std::size_t nativeSize = 4;
    for (const std::u16string_view name : {u"CONTENTS", u"\1Ole10Native", u"\3EPRINT"}) {
        (void)readStream(storage, name, bytes);
        const std::span<const std::byte> data = bytes;
        std::shared_ptr<const Picture> picture = Picture::load(data);
        if (!picture && data.size() > nativeSize)
            picture = Picture::load(data.subspan(nativeSize));
        if (picture)
            return Presentation {std::move(picture), {}};
    }
    return std::nullopt;
}

std::optional<OleObject> OleObject::fromStorage(IStorage& storage)
{
    std::optional<Presentation> presentation = findPresentation(storage);
    if (!presentation)
        return std::nullopt;
    OleObject object(OleKind::embedded, std::move(presentation->picture));
    if (presentation->extent.width > 0 && presentation->extent.height > 0)
        object.m_extent = presentation->extent;
    object.m_classId = storage.getClassId();
    if (readLink(storage, object.m_linkSource))
        object.m_kind = OleKind::linked;
    else if (object.m_classId == staticMetafileClass || object.m_classId == staticBitmapClass
        || object.m_classId == staticEnhancedMetafileClass)
        object.m_kind = OleKind::staticPicture;

    auto bytes = std::make_shared<std::vector<std::byte>>();
    if (!failed(storageToBytes(storage, *bytes)))
        object.m_storage = std::move(bytes);
    return object;
}

// --- Its own stored form

std::vector<std::byte> OleObject::toBytes() const
{
    ByteWriter writer;
    auto writeBlock = [&](std::span<const std::byte> bytes) {
        writer.write(static_cast<std::uint32_t>(bytes.size()));
        writer.writeBytes(bytes);
    };
    const std::array classId = m_classId.toBytes();
    writer.write(storedVersion);
    writer.write(m_kind);
    writer.writeBytes(std::as_bytes(std::span(classId)));
    writer.write(static_cast<std::uint32_t>(m_linkSource.size()));
    writer.writeUnits(m_linkSource);
    writer.write(m_extent.width);
    writer.write(m_extent.height);
    writeBlock(m_picture->getBytes());
    writeBlock(m_storage ? std::span(*m_storage) : std::span<const std::byte>());
    return writer.take();
}

std::optional<OleObject> OleObject::fromBytes(std::span<const std::byte> bytes)
{
    ByteReader reader(bytes);
    auto readBlock = [&] { return reader.readBytes(reader.read<std::uint32_t>()); };
    auto version = reader.read<std::uint32_t>();
    auto kind = reader.read<OleKind>();
    const Guid classId = readGuid(reader);
    std::u16string linkSource = reader.readUnits(reader.read<std::uint32_t>());
    Size extent;
    extent.width = reader.read<std::int32_t>();
    extent.height = reader.read<std::int32_t>();
    const std::span<const std::byte> pictureBytes = readBlock();
    const std::span<const std::byte> storage = readBlock();
    if (reader.hasFailed() || version > storedVersion || kind < OleKind::linked || kind > OleKind::staticPicture)
        return std::nullopt;
    std::shared_ptr<const Picture> picture = Picture::load(pictureBytes);
    if (!picture)
        return std::nullopt;

    OleObject object(kind, std::move(picture));
    object.m_classId = classId;
    object.m_linkSource = std::move(linkSource);
    if (extent.width > 0 && extent.height > 0)
        object.m_extent = extent;
    if (!storage.empty())
        object.m_storage = std::make_shared<std::vector<std::byte>>(storage.begin(), storage.end());
    return object;
}

// --- Exchange

bool OleObject::offers(DataFormat format) const
{
    const Metafile* metafile = m_picture->getMetafile();
    switch (format) {
    case DataFormat::packedBitmap:
        return true;
    case DataFormat::metafile:
        return metafile && !metafile->isEnhanced();
    case DataFormat::enhancedMetafile:
        return metafile && metafile->isEnhanced();
    case DataFormat::bitmap:
        break;
    }
    return false;
}

std::vector<std::byte> OleObject::getData(DataFormat format) const
{
    if (!offers(format))
        return {};
    if (format != DataFormat::packedBitmap) {
        const std::span<const std::byte> bytes = m_picture->getBytes();
        return {bytes.begin(), bytes.end()};
    }
    return m_picture->toPackedBitmap();
}

} // namespace plat
