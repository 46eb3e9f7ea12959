/*
 * Connects an OLE item with the report object that shows it, and carries the item through loading
 * and saving even when its bytes can't be understood. A change in the item arrives at OnChange and
 * goes on to the owner's onItemChanged, which resizes the object or announces new content. During
 * formatting a picture may stand in for the item until clearRuntimeOverrides releases it. An item
 * is loaded before it gets its owner, so notifications during loading don't resize anything.
 */
#include "reportdef/reportobj/pictures/RDOleObject.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "ktlib/module/KTAlert.h"
#include "messages/definition.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/sections/RDSection.h"

// Formatting-formula kind

// --- The item

void RDOleItem::setOwner(RDOleObject* owner) { m_owner = m_owner ? nullptr : owner; }

void RDOleItem::OnChange(Notification notification, std::uint32_t parameter)
{
    KTOleItem::OnChange(notification, parameter);
    // The kept bytes are dropped before the owner is told, because the owner asks for the
    // preferred size, and that depends on isUnreadable.
    if (notification == Notification::changed)
        m_unreadable.clear();
    if (m_owner)
        m_owner->onItemChanged();
}

KTCode RDOleItem::storeRecord(KTRecordArchive& archive)
{
    TRY(archive.startRecord(RecordType::oleItem, 0x0700, 1));
    // Unreadable content is written back byte for byte. The blank picture shown in its place isn't
    // saved.
    if (isUnreadable())
        TRY(archive.storeBlock(m_unreadable.data(), m_unreadable.size()));
    else
        TRY(store(archive));
    return archive.endRecord();
}

KTCode RDOleItem::loadRecord(KTRecordArchive& archive)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(RecordType::oleItem, version, RecordType::endOfDocument, length));
    // The whole content is copied out and the record finished before it is interpreted. A failure
    // in the content then leaves the outer archive at the end of this record, and the rest of the
    // report can still be read.
    std::vector<std::byte> bytes(archive.getNBytesLeftInRecord());
    TRY(archive.loadBlock(bytes.data(), bytes.size()));
    TRY(archive.skipRestOfRecord());

    KTMemFile content(std::move(bytes));
    KTRecordArchive values(content, archive.getVersion());
    KTCode code = values.rewind();
    if (code.succeeded())
        code = load(values);
    if (code.failed()) {
        // Bad content isn't an error for the caller: the item turns blank and keeps the bytes.
        // Only failures to read the record itself are returned.
        KTRIgnoreError();
        becomeBlank(content.detach());
    }
    return success;
}

void RDOleItem::becomeBlank(std::vector<std::byte> unreadable)
{
    KTDIB blank {.width = 1, .height = 1, .bitsPerPixel = 1};
    blank.colours = {0x000000, 0xFFFFFF};
    // A bitmap row is padded to four bytes, so even one pixel of one bit needs all four.
    blank.bits = {std::byte {0x80}, {}, {}, {}};
    (void)createFromDIB(blank); // a picture of our own can always be read
    // Set after the blank picture is created, since a changed notification from that step would
    // clear it.
    m_unreadable = std::move(unreadable);
    KTAlert(codes::oleObjectDamagedTitle, codes::oleObjectDamaged);
}

// --- The object

RDOleObject::RDOleObject() = default;

RDOleObject::RDOleObject(RDSection& section, std::unique_ptr<RDOleItem> item)
    : RDGraphicObject(&section)
{
    setItem(std::move(item));
    getName(); // assigns the default name now
}

RDOleObject::~RDOleObject() = default;

void RDOleObject::setItem(std::unique_ptr<RDOleItem> item)
{
    // Assigning destroys the previous item. Null is accepted and leaves the object without one.
    m_item = std::move(item);
    if (m_item)
        m_item->setOwner(this);
}

bool RDOleObject::prepareForRemoval()
{
    m_item.reset();
    return true;
}

// The blank picture that replaces an unreadable one must not decide how that is scaled and cropped.
std::optional<TwipSize> RDOleObject::getPreferredSize() const
{
    return m_item && !m_item->isUnreadable() ? m_item->getNaturalSize() : std::nullopt;
}

void RDOleObject::onItemChanged()
{
    constexpr TwipSize ofNoPicture {360, 360};
    RDReportDefinition* report = getReport();
    if (!report)
        return;
    // An object without a usable natural size starts from 360 by 360 twips, and the picture format
    // is then applied to that.
    TwipSize size = getPreferredSize().value_or(ofNoPicture);
    getPictureFormat().apply(size);
    // When the size comes out the same, only the content needs announcing, and the bounds are left
    // alone.
    if (size == getSize()) {
        report->sendChangeHint(RDChange::objectChanged, {.object = this});
        return;
    }
    const TwipPoint position = getPosition();
    const TwipRect rect = TwipRect {0, 0, size.width, size.height}.offsetBy(position.x, position.y);
    RDSection& section = *getSection();
    // The section is made taller first, so that the new rectangle fits inside it when the bounds
    // are set. An object at y 200 that grows to a height of 500 needs a section of at least 700.
    if (rect.bottom > section.getHeight())
        section.setHeight(rect.bottom);
    // A notification has no way to return an error, so a failure goes to the report.
    if (const KTCode code = report->setObjectBounds(*this, rect); code.failed())
        report->reportError(code);
}

// --- In place of the item

HResult RDOleObject::setFormattingPicture(IUnknown* picture)
{
    // An override is accepted only during formatting, and null can't be used to remove one.
    if (!isFormatting() || !picture)
        return plat::E_FAIL;
    Ref<plat::IPicture> found;
    const HResult result = picture->queryInterface(plat::IPicture::iid, found.outUntyped());
    // When the given object has no picture interface, the earlier override stays in place and the
    // caller gets the failure code.
    if (!plat::failed(result))
        m_formattingPicture = std::move(found);
    return result;
}

bool RDOleObject::hasRuntimeState() const
{
    return RDGraphicObject::hasRuntimeState() || m_formattingPicture || m_formattingObject;
}

void RDOleObject::clearRuntimeOverrides()
{
    RDGraphicObject::clearRuntimeOverrides();
    m_formattingPicture = nullptr;
    m_formattingObject = nullptr;
}

// --- Queries

bool RDOleObject::isCompositeQuery() const
{
    const RDReportObjectFormat& format = getObjectFormat();
    // A fixed location counts here as well as a formula. hasDataDependentContent accepts only a
    // formula, and reads it from the designed format.
    return format.hasFormula(RDFormattingKind::graphicLocation) || !format->graphicLocation.isEmpty();
}

bool RDOleObject::hasDataDependentContent() const
{
    return getDesignedObjectFormat().getFormulas().get(RDFormattingKind::graphicLocation) != nullptr;
}

// A formula for the graphic location gives true wherever the object stands.
bool RDOleObject::isInPageArea() const { return RDGraphicObject::isInPageArea() || hasDataDependentContent(); }

KTString RDOleObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::oleObject); }

// --- Records

KTRecordLayout RDOleObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDOleObject, RDGraphicObject>("graphic"),
        stored<&RDOleObject::m_oleOption>("oleOption"),
    };
    return objectLayout(RecordType::oleObject, 1, fields, RecordType::endOfOleObject);
}

std::optional<KTRecordLayout> RDOleObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&RDOleObject::getPageToolTip>("toolTip"),
        written<&RDOleObject::getPageName>("name"),
    };
    return KTRecordLayout {.type = PageRecordType::oleObject, .version = 0x0550, .level = 2, .fields = fields};
}

KTCode RDOleObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDGraphicObject::storeComponents(archive));
    // An object without an item writes the record of an empty one, because loadComponents expects
    // an item record in every case.
    return m_item ? m_item->storeRecord(archive) : RDOleItem().storeRecord(archive);
}

KTCode RDOleObject::loadComponents(KTRecordArchive& archive)
{
    TRY(RDGraphicObject::loadComponents(archive));
    auto item = std::make_unique<RDOleItem>();
    // The document is set before the record is read, so that it is there for the item's load. The
    // item is handed over only after loading succeeds, and a failure leaves the object's present
    // item as it was.
    item->setDocument(archive.getDocument());
    TRY(item->loadRecord(archive));
    setItem(std::move(item));
    return success;
}

void RDOleObject::dumpComponents(KTString& out) const
{
    RDGraphicObject::dumpComponents(out);
    out += u"item ";
    if (const plat::OleObject* object = m_item ? m_item->getObject() : nullptr) {
        dumpValue(out, m_item->isUnreadable() ? -1 : static_cast<std::int64_t>(object->getKind()));
        out += u' ';
        dumpValue(out, *m_item->getNaturalSize());
    } else {
        out += u"none";
    }
    out += u'\n';
}
