#pragma once

#include "ktlib/pictures/KTOleItem.h"
#include "platform/pictures/StandardPicture.h"
#include "reportdef/reportobj/pictures/RDGraphicObject.h"

class RDOleObject;

// The embedded or linked item of an object. Bytes that can't be understood are kept and written back, while the object
// shows a blank picture.
class RDOleItem final : public KTOleItem {
public:
    using KTOleItem::KTOleItem;

    RDOleObject* getOwner() const { return m_owner; }
    void setOwner(RDOleObject*); // if the item already has an owner, this only clears it
    void OnChange(Notification, std::uint32_t parameter = 0) override;

    KTCode storeRecord(KTRecordArchive&);
    KTCode loadRecord(KTRecordArchive&);
    bool isUnreadable() const { return !m_unreadable.empty(); }

private:
    void becomeBlank(std::vector<std::byte> unreadable);

    RDOleObject* m_owner = nullptr;
    std::vector<std::byte> m_unreadable; // the content of the record, until the item shows something else
};

// Shows a placed picture, or an embedded object by its picture.
class RDOleObject final : public RDGraphicObject {
public:
    RDOleObject(); // for loading
    RDOleObject(RDSection&, std::unique_ptr<RDOleItem>);
    ~RDOleObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::ole; }
    bool supportsCanGrow() const override { return true; }
    bool isSingleUseField() const override { return false; }
    KTString getKindName() const override { return u"Picture"; }

    RDOleItem* getItem() const { return m_item.get(); }
    void setItem(std::unique_ptr<RDOleItem>);
    void onItemChanged();
    std::optional<TwipSize> getPreferredSize() const override;

    // These override the item while the host handles the section's format event. At other times they return E_FAIL.
    HResult setFormattingPicture(IUnknown*);

    bool isCompositeQuery() const override;
    bool hasDataDependentContent() const override;
    bool isInPageArea() const override;
    KTString getDefaultToolTip() const override;
    plat::IPicture* getFormattingPicture() const { return m_formattingPicture.get(); } // null without an override
    bool hasRuntimeState() const override;
    bool prepareForRemoval() override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

    // --- For designers
    void drawItem(KTPort&, const TwipRect&) const;
    KTCode storePresentation(KTRecordArchive&) const; // writes a packed bitmap into the current record
    HResult setFormattingObject(IUnknown*);

protected:
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;
    void clearRuntimeOverrides() override;

private:
    std::unique_ptr<RDOleItem> m_item;
    Ref<plat::IPicture> m_formattingPicture;
    Ref<IUnknown> m_formattingObject;
    std::uint32_t m_oleOption = 0; // only loaded and stored again
};
