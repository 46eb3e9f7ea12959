#pragma once

#include "platform/com/Guid.h"
#include "platform/drawing/Geometry.h"
#include "platform/pictures/Picture.h"

namespace plat {

struct IStorage;
class Surface;

enum class OleKind : std::uint32_t { linked = 1, embedded = 2, staticPicture = 3 };

// Forms in which objects exchange pictures as a block of memory.
enum class DataFormat : std::uint32_t { bitmap = 2, metafile = 3, packedBitmap = 8, enhancedMetafile = 14 };

// An object that another program made, or a placed picture. That program is never run: the picture stored with the
// object is shown, and the object's storage is preserved unchanged.
class OleObject {
public:
    static std::optional<OleObject> fromPicture(std::shared_ptr<const Picture>);
    // Reads the storage in which old reports keep an object. Returns nothing unless it has a usable picture.
    static std::optional<OleObject> fromStorage(IStorage&);

    // These read and write our own stored form.
    static std::optional<OleObject> fromBytes(std::span<const std::byte>);
    std::vector<std::byte> toBytes() const;

    OleKind getKind() const { return m_kind; }
    const Guid& getClassId() const { return m_classId; }
    const std::u16string& getLinkSource() const { return m_linkSource; } // a path; empty unless linked
    const Picture& getPicture() const { return *m_picture; }
    const std::shared_ptr<const Picture>& sharePicture() const { return m_picture; }
    Size getExtent() const { return m_extent; } // hundredths of a millimetre

    bool draw(Surface& surface, const Rect& target) const { return m_picture->draw(surface, target); }

    // A packed bitmap is offered unless the picture is damaged, a metafile only if the object is one.
    bool offers(DataFormat) const;
    std::vector<std::byte> getData(DataFormat) const; // empty: none

    // Reloads a linked picture file. Returns false and keeps the old picture if the file is missing or no picture.
    bool updateLink();

private:
    OleObject(OleKind kind, std::shared_ptr<const Picture> picture);

    OleKind m_kind;
    Guid m_classId;
    std::u16string m_linkSource;
    Size m_extent;
    std::shared_ptr<const Picture> m_picture;
    std::shared_ptr<const std::vector<std::byte>> m_storage; // as it was read
};

} // namespace plat
