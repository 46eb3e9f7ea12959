/*
 * Stores, loads and dumps report objects by tables of fields, and creates objects from the type of
 * the record that comes next. loadReportObject reads a record header, looks up a maker for its
 * type, lets the new object load itself and may then exchange it for an heir, which takes over the
 * state through handOverTo. Storing, loading and dumping an object go through the same layout, so
 * a change to a table affects all three. Container, format and adornment are handled by code
 * instead. The table of makers is shared between threads and guarded by a lock.
 */
#include "reportdef/reportobj/RDReportObjectRecords.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <shared_mutex>

// --- What all kinds store

void RDReportObject::setStoredSize(TwipSize size)
{
    // The sign is dropped in 64 bits because the lowest value of Twips has no positive counterpart
    // in its own type. A size of -300 by 200 becomes 300 by 200.
    m_size = {toTwips(std::abs(std::int64_t {size.width})), toTwips(std::abs(std::int64_t {size.height}))};
}

// Sums with them must not overflow, whatever a damaged file says.
void RDReportObject::setInsets(const TwipRect& insets)
{
    m_extraRect = {
        limitReach(insets.left), limitReach(insets.top), limitReach(insets.right), limitReach(insets.bottom)};
}

// A record of its own that holds the texts only when they lead somewhere.
KTCode RDReportObject::storeHyperlink(KTRecordArchive& archive) const
{
    TRY(archive.startRecord(RecordType::hyperlink, 0x0700, 2));
    // Whether the link is empty depends on its type, which the object format holds. The record is
    // written either way, and the loader recognises a missing link by a length of 0.
    if (m_hyperlink && !m_hyperlink->isEmpty(m_objectFormat->hyperlinkType)) {
        for (auto part : RDHyperlinkInfo::parts)
            TRY(archive.store(m_hyperlink->getText(part)));
    }
    return archive.endRecord();
}

// An object whose link can't be read is loaded without it.
KTCode RDReportObject::loadHyperlink(KTRecordArchive& archive)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    if (archive.loadNextRecordHeader(RecordType::hyperlink, version, RecordType::endOfDocument, length).failed())
        return success;
    // The texts are read into a local array first, so a link that breaks off halfway never reaches
    // the object.
    std::array<KTString, RDHyperlinkInfo::parts.size()> texts;
    auto load = [&](KTString& text) { return archive.load(text).succeeded(); };
    if (length > 0 && std::ranges::all_of(texts, load)) {
        m_hyperlink = std::make_unique<RDHyperlinkInfo>(*this);
        // The array was filled by position but is read by part, so each part must equal its
        // position in the list.
        for (auto part : RDHyperlinkInfo::parts)
            m_hyperlink->setText(part, texts[part]);
    }
    // Also reached when a text could not be read, so that loading goes on behind this record.
    return archive.skipRestOfRecord();
}

void RDReportObject::dumpHyperlink(KTString& out) const
{
    if (!m_hyperlink) {
        out += u"none";
        return;
    }
    for (auto part : RDHyperlinkInfo::parts) {
        out += part == RDHyperlinkInfo::parts.front() ? u"" : u", ";
        dumpValue(out, m_hyperlink->getText(part));
    }
}

KTRecordLayout RDReportObject::layout()
{
    using Object = RDReportObject;
    // Static, since the returned layout refers to the array only by a span.
    static constexpr KTRecordField fields[] = {
        exchanged<&Object::getStoredSize, &Object::setStoredSize>("size"),
        exchanged<&Object::getInsets, &Object::setInsets>("extraRect"),
        nameField(),
        stored<&Object::m_xmlTag>("xmlTag"),
        byHand<&Object::storeHyperlink, &Object::loadHyperlink, &Object::dumpHyperlink>("hyperlink"),
        storedInside<&Object::m_repository, &Repository::id>("repositoryId"),
        storedInside<&Object::m_repository, &Repository::value1>("repositoryValue1"),
        storedInside<&Object::m_repository, &Repository::value2>("repositoryValue2"),
        storedInside<&Object::m_repository, &Repository::text>("repositoryText"),
        storedInside<&Object::m_repository, &Repository::result1>("repositoryResult1"),
        storedInside<&Object::m_repository, &Repository::result2>("repositoryResult2"),
        stored<&Object::m_frame>("frame"),
    };
    return {.type = RecordType::reportObject, .level = 4, .fields = fields};
}

// The caller's fields are not copied either, so they must live as long as the layout is used.
KTRecordLayout RDReportObject::objectLayout(
    RecordType type, std::uint16_t level, std::span<const KTRecordField> fields, RecordType end)
{
    static constexpr KTRecordField parts[] = {componentsField()};
    return {.type = type, .level = level, .fields = fields, .parts = parts, .end = end};
}

// Where the file doesn't say it, nobody has sized an object that has the size of what it shows.
KTCode RDReportObject::finishLoading()
{
    // A frame known from the file is kept. Otherwise all three conditions must hold, or the object
    // counts as sized by somebody.
    if (m_frame == Frame::unknown)
        setFollowsContent(isFreelyPlaced() && !isInGridSectionHeading() && hasFittingSize());
    return success;
}

// --- Components

KTCode RDReportObject::storeComponents(KTRecordArchive& archive) const
{
    if (!m_container)
        return KTRStoreError(codes::notSupported);
    // loadComponents reads container, format and adornment in this same order, so both methods
    // must change together.
    TRY(m_container->store(archive));
    TRY(m_objectFormat.store(archive));
    return m_adornment.store(archive);
}

KTCode RDReportObject::loadComponents(KTRecordArchive& archive)
{
    // Replaces the plain section reference that load() has put in place with the container the
    // file names.
    m_container = TRY(RDContainerRef::loadNext(archive, getSection()));
    TRY(m_objectFormat.load(archive));
    TRY(m_adornment.load(archive));
    (void)attachFormulas(m_objectFormat); // so that they know their object; one that doesn't compile is kept
    (void)attachFormulas(m_adornment);
    return success;
}

void RDReportObject::dumpComponents(KTString& out) const
{
    out += u"position ";
    dumpValue(out, m_container ? m_container->getOffset() : TwipPoint());
    out += u'\n';
    m_objectFormat.dump(out);
    m_adornment.dump(out);
}

void RDReportObject::dumpBelow(KTString& out) const
{
    out += u'\n';
    dumpComponents(out);
}

// --- Pages

// What sticks out above the section is cut off. The design counts, also while the section is being formatted.
KTCode RDReportObject::storeBounds(KTRecordArchive& archive) const
{
    const TwipPoint position = m_container ? m_container->getPosition() : TwipPoint();
    // With y at -100 and a height of 300, the record gets y 0 and height 200. With y at -400 the
    // sum is -100, which is stored as 0.
    const std::int64_t height = std::int64_t {m_size.height} + std::min(position.y, 0);
    TRY(archive.storeCompressed(position.x));
    TRY(archive.storeCompressed(std::max(position.y, 0)));
    TRY(archive.store(TwipSize {m_size.width, toTwips(std::max<std::int64_t>(height, 0))}));
    return archive.store(m_extraRect);
}

KTString RDReportObject::getPageName() const
{
    return const_cast<RDReportObject*>(this)->getName(); // assigns the default name, as storing does
}

KTCode RDReportObject::storeEarlierFormat(KTRecordArchive& archive) const
{
    // A kind without a page layout fails here before anything is written.
    const std::optional<KTRecordLayout> layout = getPageLayout();
    return layout ? storeRecord(archive, *layout, this) : KTRStoreError(codes::notSupported);
}

// --- Whole objects

KTCode RDReportObject::store(KTRecordArchive& archive) { return storeRecord(archive, getLayout(), this); }

KTCode RDReportObject::load(KTRecordArchive& archive, RDSection* section)
{
    // Set before the record is read, because loadComponents asks for the section.
    m_container = std::make_unique<RDSectionContainerRef>(section);
    TRY(loadRecord(archive, getLayout(), this));
    onLoaded();
    return success;
}

// Leaves this object without container and formulas, so it is fit only to be destroyed afterwards.
// A new member of the base class must be added here, or it is lost when an object is replaced.
void RDReportObject::handOverTo(RDReportObject& heir)
{
    heir.m_container = std::move(m_container);
    heir.m_size = m_size;
    heir.m_frame = m_frame;
    heir.m_extraRect = m_extraRect;
    // The formulas are moved, not copied, since later records refer to formulas by index.
    heir.m_objectFormat.change() = m_objectFormat.get();
    heir.m_objectFormat.takeFormulas(m_objectFormat);
    heir.m_adornment.change() = m_adornment.get();
    heir.m_adornment.takeFormulas(m_adornment);
    heir.m_xmlTag = std::move(m_xmlTag);
    heir.m_repository = std::move(m_repository);
    heir.takeName(*this);
    // A link is constructed with a reference to its object, so the heir gets one of its own
    // instead of the moved pointer.
    if (m_hyperlink)
        heir.m_hyperlink = std::make_unique<RDHyperlinkInfo>(heir, *m_hyperlink);
}

KTString RDReportObject::dump() const
{
    KTString out = nameOfClass(*this) + u"\n";
    dumpRecord(out, getLayout(), this);
    return out;
}

// --- Objects by their records

template <typename T>
static std::unique_ptr<RDReportObject> make()
{
    return std::make_unique<T>();
}

// Upper libraries register theirs while reports may be loading on other threads.
namespace {

struct Makers {
    std::shared_mutex mutex; // guards the rest
    std::unordered_map<RecordType, RDReportObjectMaker> byRecord {
        {RecordType::fieldObject, &make<RDFieldObject>},
        {RecordType::subreportObject, &make<RDSubreportObject>},
        {RecordType::textObject, &make<RDTextObject>},
        {RecordType::lineObject, &make<RDLineObject>},
        {RecordType::boxObject, &make<RDBoxObject>},
        {RecordType::oleObject, &make<RDOleObject>},
        {RecordType::blobFieldObject, &make<RDBlobFieldObject>},
    };
};

} // namespace

static Makers& getMakers()
{
    // Created at the first call, so a library can register makers from its own static initialisers
    // in whatever order these run.
    static Makers makers;
    return makers;
}

void registerReportObjectMaker(RecordType recordType, RDReportObjectMaker maker)
{
    Makers& makers = getMakers();
    const std::unique_lock lock(makers.mutex);
    // A later registration for the same record type replaces the earlier one, also that of a kind
    // listed above.
    makers.byRecord.insert_or_assign(recordType, maker);
}

static RDReportObjectMaker findMaker(RecordType recordType) // null when there is none
{
    Makers& makers = getMakers();
    const std::shared_lock lock(makers.mutex);
    auto found = makers.byRecord.find(recordType);
    // The pointer is copied out under the lock, and the maker itself runs after the lock is
    // released.
    return found == makers.byRecord.end() ? nullptr : found->second;
}

KTResult<std::unique_ptr<RDReportObject>> loadReportObject(KTRecordArchive& archive, RDSection& section)
{
    KTRecordType type;
    std::uint16_t version = 0;
    std::uint32_t length = 0;
    TRY(archive.loadTSLVHeader(type, version, length));
    RDReportObjectMaker maker = findMaker(type.as<RecordType>());
    if (!maker)
        return KTRStoreError(codes::notSupported);
    std::unique_ptr<RDReportObject> object = maker();
    TRY(object->load(archive, &section));
    // The heir takes its contents out of the loaded object, which must therefore live until the
    // call has returned. The assignment then destroys it.
    if (std::unique_ptr<RDReportObject> heir = object->replaceAfterLoading())
        object = std::move(heir);
    // Done last, so that it applies to the object that is handed out, be it the loaded one or its
    // heir.
    object->upgradeHyperlinkType();
    return object;
}
