#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/pictures/KTDIB.h"
#include "platform/pictures/OleObject.h"

class KTPort;

// An object embedded in a document, a link to a picture file, or a placed picture. Derived classes are notified of its
// changes.
class KTOleItem : public KTObject, public KTDocItem {
public:
    enum class Notification : std::uint32_t { changed = 0, stateChanged = 4, aspectChanged = 5 };

    using KTDocItem::KTDocItem;

    // Each of these replaces the item's content. After a failure the content is unchanged.
    KTCode createFromDIB(const KTDIB&);
    KTCode createFromIStorage(plat::IStorage&);
    KTCode createFromImageFile(const KTString& path);

    const plat::OleObject* getObject() const { return m_object ? &*m_object : nullptr; } // null: an empty item
    std::optional<TwipSize> getNaturalSize() const;
    KTCode getLinkSource(KTString&) const; // fails unless the item is linked
    bool draw(KTPort&, const TwipRect&) const;

    // The values are part of the caller's record. If loading fails, the item is unchanged.
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&);
    KTCode serialize(KTArchive&) override;

    bool updateLink() override;
    virtual void OnChange(Notification, std::uint32_t parameter = 0);

private:
    KTCode take(std::optional<plat::OleObject>);
    KTCode takeBytes(std::span<const std::byte>);

    std::optional<plat::OleObject> m_object;
};
