#include "ktlib/pictures/KTOleItem.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/drawing/KTPort.h"
#include "messages/ktlib.h"
#include "platform/files/File.h"

KTCode KTOleItem::take(std::optional<plat::OleObject> object)
{
    if (!object)
        return KTRStoreError(codes::notSupported);
    m_object = std::move(object);
    OnChange(Notification::changed);
    return success;
}

KTCode KTOleItem::createFromDIB(const KTDIB& bitmap)
{
    return take(plat::OleObject::fromPicture(plat::Picture::load(bitmap.toBytes())));
}

KTCode KTOleItem::createFromIStorage(plat::IStorage& storage) { return take(plat::OleObject::fromStorage(storage)); }

KTCode KTOleItem::createFromImageFile(const KTString& path)
{
    std::string content;
    const plat::FileError error = plat::readFile(path, content);
    if (error.failed())
        return KTRStoreError(FileErrorFromCause(error.cause), {}, path);
    return take(plat::OleObject::fromPicture(plat::Picture::load(std::as_bytes(std::span(content)))));
}

std::optional<TwipSize> KTOleItem::getNaturalSize() const
{
    if (!m_object)
        return std::nullopt;
    const plat::Size extent = m_object->getExtent();
    return TwipSize {plat::mulDiv(extent.width, 567, 1000), plat::mulDiv(extent.height, 567, 1000)};
}

KTCode KTOleItem::getLinkSource(KTString& source) const
{
    if (!m_object || m_object->getKind() != plat::OleKind::linked)
        return KTRStoreError(codes::notSupported);
    source = m_object->getLinkSource();
    return success;
}

bool KTOleItem::draw(KTPort& port, const TwipRect& rect) const
{
    return m_object && m_object->draw(port.getSurface(), port.docRectToViewRect(rect));
}

KTCode KTOleItem::store(KTRecordArchive& archive)
{
    std::vector<std::byte> bytes = m_object ? m_object->toBytes() : std::vector<std::byte>();
    TRY(archive.store(static_cast<std::uint32_t>(bytes.size())));
    return archive.storeBlock(bytes.data(), bytes.size());
}

KTCode KTOleItem::load(KTRecordArchive& archive)
{
    std::uint32_t size = 0;
    TRY(archive.loadCount(size, 1));
    std::vector<std::byte> bytes(size);
    TRY(archive.loadBlock(bytes.data(), size));
    return takeBytes(bytes);
}

KTCode KTOleItem::serialize(KTArchive& archive)
{
    if (!archive.isLoading())
        return KTRStoreError(codes::notSupported);
    setDocument(archive.getDocument());
    std::uint32_t size = 0;
    TRY(archive.loadCount(size, 1));
    std::vector<std::byte> bytes(size);
    TRY(archive.loadBlock(bytes.data(), size));
    return takeBytes(bytes);
}

KTCode KTOleItem::takeBytes(std::span<const std::byte> bytes)
{
    return bytes.empty() ? success : take(plat::OleObject::fromBytes(bytes));
}

bool KTOleItem::updateLink()
{
    if (!m_object || !m_object->updateLink())
        return false;
    OnChange(Notification::changed);
    return true;
}

void KTOleItem::OnChange(Notification, std::uint32_t) { }
