/*
 * Keeps a document's state in step with the storage it lives in: opening that storage on demand,
 * naming and numbering its streams, and loading and storing the library's own fields. A child
 * opens its storage inside its parent's, so access to it climbs to the main document. Loading the
 * fields only notes the children's numbers; loadChildren() opens the children later. Stream
 * numbers rise until the range is used up, and from then on each new one is checked against the
 * streams that exist. During a save m_storage is the new storage, while m_beforeSave holds the old
 * one.
 */
#include "ktlib/documents/KTDoc.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTEraseLast.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/documents/KTSummInfo.h"
#include "platform/files/LinkUpdate.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"

static constexpr std::uint32_t lastStreamID = 99999;
static constexpr std::size_t longestElementName = 31;

KTDoc::KTDoc() = default;

KTDoc::KTDoc(KTDoc& parent, std::uint32_t childID)
    : m_parent(&parent)
    , m_childID(childID)
{
}

KTDoc::~KTDoc()
{
    // Items may outlive the document. Without this, their destructors would reach into a destroyed
    // m_items. The pointer is cleared directly, since setDocument() would change the list during
    // the loop.
    for (KTDocItem* item : m_items)
        item->m_document = nullptr;
}

// --- Contents

bool KTDoc::onNewDocument()
{
    // Children go before the storage is released, because theirs lie inside it.
    DeleteContents();
    m_storage = nullptr;
    m_path.clear();
    m_title.clear();
    openMode = KTOpenMode::neverOpened;
    initSummInfo();
    SetModifiedFlag(false);
    return true;
}

void KTDoc::DeleteContents()
{
    m_children.clear();
    m_storedChildren.clear();
    // Numbering can start again because no child or stored number is left to collide with.
    m_nextChildID = 1;
    nextStreamID = 1;
    streamIDsWrapped = false;
    timeStampDate = noDate;
    timeStampTime = noTime;
    m_encrypted = false;
}

void KTDoc::OnCloseDocument()
{
    DeleteContents();
    m_storage = nullptr;
}

// What the library itself keeps of a document.
struct KTDoc::StoredFields {
    std::uint32_t nextStreamID = 1;
    bool streamIDsWrapped = false;
    std::uint32_t nextChildID = 1;
    std::vector<std::uint32_t> children;
    bool encrypted = false;
    KTDate date = noDate;
    KTTime time = noTime;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&StoredFields::nextStreamID>("nextStreamID"),
            stored<&StoredFields::streamIDsWrapped>("streamIDsWrapped"),
            stored<&StoredFields::nextChildID>("nextChildID"),
            stored<&StoredFields::children, std::uint32_t>("children"),
            stored<&StoredFields::encrypted>("encrypted"),
            stored<&StoredFields::date>("date"),
            stored<&StoredFields::time>("time"),
        };
        return {.type = RecordType::libraryDocument, .level = 1, .fields = fields};
    }
};

KTDoc::StoredFields KTDoc::getStoredFields() const
{
    // The values follow the order in which StoredFields declares its members; the empty braces are
    // the children, filled in below.
    StoredFields fields {nextStreamID, streamIDsWrapped, m_nextChildID, {}, m_encrypted, timeStampDate, timeStampTime};
    for (const auto& child : m_children)
        fields.children.push_back(child->m_childID);
    return fields;
}

void KTDoc::setStoredFields(const StoredFields& fields)
{
    nextStreamID = fields.nextStreamID;
    streamIDsWrapped = fields.streamIDsWrapped;
    m_nextChildID = fields.nextChildID;
    // Keeps new numbers above those in use, even if the stored counter is too low: a counter of 3
    // with children 2 and 7 becomes 8.
    for (const std::uint32_t id : fields.children)
        m_nextChildID = std::max(m_nextChildID, id + 1);
    m_storedChildren = fields.children;
    m_encrypted = fields.encrypted;
    timeStampDate = fields.date;
    timeStampTime = fields.time;
    // Streams that were written after these fields have drawn further numbers.
    passOverUsedStreamIDs();
    // Only a main document has summary information; it is read from the storage, not from the
    // archive.
    if (m_summInfo)
        m_summInfo->load(*getStorage());
}

KTCode KTDoc::load(KTRecordArchive& archive)
{
    StoredFields fields;
    // The fields are applied only after the whole record was read, so a failure leaves the
    // document as it was. The children still have to be opened with loadChildren().
    TRY(loadRecord(archive, fields));
    setStoredFields(fields);
    return success;
}

KTCode KTDoc::store(KTRecordArchive& archive)
{
    if (m_summInfo)
        TRY(m_summInfo->store(*getStorage()));
    return storeRecord(archive, getStoredFields());
}

KTCode KTDoc::serialize(KTArchive& archive, bool discardSavedData)
{
    // Starting from the present state matters when loading: the older form lacks streamIDsWrapped,
    // the encryption mark and the time stamp, which therefore keep their values.
    StoredFields fields = getStoredFields();
    auto count = static_cast<std::uint16_t>(fields.children.size());
    if (!archive.isLoading()) {
        TRY(archive.store(fields.nextStreamID));
        TRY(archive.store(fields.nextChildID));
        TRY(archive.store(count));
        return archive.storeBlock(fields.children.data(), count * sizeof(std::uint32_t));
    }
    // The order must match that of the stores above, since the values carry no names here.
    TRY(archive.load(fields.nextStreamID));
    TRY(archive.load(fields.nextChildID));
    TRY(archive.load(count));
    fields.children.resize(count);
    TRY(archive.loadBlock(fields.children.data(), count * sizeof(std::uint32_t)));
    setStoredFields(fields);
    return loadChildren(discardSavedData);
}

// --- Storage

const plat::Ref<plat::IStorage>& KTDoc::getStorage()
{
    using namespace plat::access;
    plat::HResult result = plat::S_OK;
    // A child goes through its parent's getStorage(), which may in turn open the parent's storage
    // first.
    if (!m_storage && m_parent) {
        plat::IStorage& parent = *m_parent->getStorage();
        // It exists after handsOffStorage().
        result = parent.openStorage(getStorageName(), exclusive | readWrite, m_storage);
        if (result == plat::STG_E_FILENOTFOUND)
            result = parent.createStorage(getStorageName(), create | exclusive | readWrite, m_storage);
    } else if (!m_storage) {
        // A main document without a file works in a nameless storage that disappears when it is
        // released.
        result = plat::createStorage({}, deleteOnRelease | transacted | create | exclusive | readWrite, m_storage);
    }
    if (result == plat::E_OUTOFMEMORY)
        throw std::bad_alloc();
    return m_storage;
}

KTCode KTDoc::commitStorage()
{
    // Children commit into their parent's storage and a copy leaves the document's own file alone,
    // so neither needs the hand-off.
    const bool replacesFile = !m_parent && remember;
    if (replacesFile)
        handsOffStorage();
    const plat::HResult result = getStorage()->commit(plat::Commit::onlyIfCurrent);
    // Runs after a failed commit too, so that whatever was closed for it is opened again; `result`
    // keeps the outcome.
    if (replacesFile)
        handsOnStorage();
    return codeOfStorage(result);
}

void KTDoc::handsOffStorage()
{
    // Children first, because their storages lie inside this one.
    for (const auto& child : m_children)
        child->handsOffStorage();
    // Only an embedded document gets a storage back from its container. During a save, the new storage is kept.
    if (!m_beforeSave && getMainDocument().embedded)
        m_storage = nullptr;
}

void KTDoc::handsOnStorage()
{
    // The parent is ready by now, as each document reopens its storage before its children do.
    if (m_parent)
        (void)getStorage();
    for (const auto& child : m_children)
        child->handsOnStorage();
}

// --- Numbered streams

// Element names are short, ignore case and lack some characters, so the start of the name is there for people and a
// hash of the whole name keeps streams apart: "12.SavedRecordsStrea~4k0qv81c".
static KTString elementName(std::uint32_t number, const KTString& name)
{
    // The hash takes the name with its exact case, so names that differ only in case get different
    // elements although the storage ignores case.
    std::uint64_t hash = 0xCBF29CE484222325;
    for (const char16_t unit : name.view())
        hash = (hash ^ unit) * 0x100000001B3;
    // Only the low 40 bits are written, 8 digits of 5 bits each, so the upper 24 are mixed into
    // them first.
    hash ^= hash >> 40;

    KTString result;
    result.formatInt32u(number);
    result += u'.';
    constexpr std::size_t hashLength = 8;
    // A five-digit number leaves 31 - 6 - 1 - 8 = 16 characters for the name. Shorter names are
    // taken whole.
    const std::size_t room = longestElementName - result.view().size() - 1 - hashLength;
    for (const char16_t unit : name.view().substr(0, room))
        result += unit > u' ' && unit < 0x7F && std::u16string_view(u"/\\:!").find(unit) == std::u16string_view::npos
            ? unit
            : u'_';
    result += u'~';
    // The lowest 5 bits come first. The digits are lower case only, so ignoring case can't make
    // two of them equal.
    for (std::size_t i = 0; i < hashLength; ++i)
        result += u"0123456789abcdefghijklmnopqrstuv"[hash >> 5 * i & 31];
    return result;
}

std::unique_ptr<KTOleStreamFile> KTDoc::openStream(
    std::uint32_t number, std::uint32_t mode, const KTString& name, plat::IStorage* storage)
{
    plat::IStorage& source = storage ? *storage : *getStorage();
    auto stream = std::make_unique<KTOleStreamFile>();
    const KTString element = elementName(number, name);
    const bool creates = (mode & plat::access::create) != 0;
    // Before the numbers wrap, they only rise and can't meet an existing stream. Afterwards the
    // set must learn of new streams, because a save doesn't read its storage again.
    if (creates && streamIDsWrapped)
        m_usedStreamIDs.insert(number);
    const KTCode code =
        creates ? stream->createStream(source, element, mode) : stream->openStream(source, element, mode);
    return code.succeeded() ? std::move(stream) : nullptr;
}

KTCode KTDoc::removeStream(std::uint32_t number, const KTString& name, plat::IStorage* storage)
{
    plat::IStorage& source = storage ? *storage : *getStorage();
    const plat::HResult result = source.destroyElement(elementName(number, name));
    return plat::failed(result) ? FileErrorFromHRESULT(result) : success;
}

static std::set<std::uint32_t> usedStreamIDs(plat::IStorage& storage)
{
    std::set<std::uint32_t> used;
    for (const plat::StorageElement& element : storage.getElements()) {
        std::uint32_t number = 0;
        std::size_t length = 0;
        // "12.Name~..." yields 12. A child's storage, such as "Document 3", starts with no digit
        // and is left out.
        while (length < element.name.size() && plat::isAsciiDigit(element.name[length]))
            number = number * 10 + (element.name[length++] - u'0');
        if (length > 0 && length < element.name.size() && element.name[length] == u'.')
            used.insert(number);
    }
    return used;
}

void KTDoc::passOverUsedStreamIDs()
{
    // A save draws a number for every stream, so it looks through its new storage only once.
    if (!m_beforeSave || !std::exchange(m_beforeSave->knowsUsedStreamIDs, true))
        m_usedStreamIDs = usedStreamIDs(*getStorage());
    const std::set<std::uint32_t>& used = m_usedStreamIDs;
    // Continues above the highest number found: with 3 and 12 in use, 5 becomes 13. The cap lets
    // the result reach 100000 at most from this side, which makes assignStreamID() wrap.
    if (!streamIDsWrapped && !used.empty())
        nextStreamID = std::max(nextStreamID, std::min(*used.rbegin(), lastStreamID) + 1);
    // After wrapping, steps to the next free number, with 99999 followed by 1. The count of tries
    // ends the search after one round if all are taken.
    for (std::uint32_t tries = 0; streamIDsWrapped && tries < lastStreamID && used.contains(nextStreamID); ++tries)
        nextStreamID = nextStreamID % lastStreamID + 1;
}

std::uint32_t KTDoc::assignStreamID()
{
    // Handing out 99999 leaves the counter at 100000, so the wrap happens on the next call.
    if (nextStreamID > lastStreamID) {
        nextStreamID = 1;
        streamIDsWrapped = true;
    }
    if (streamIDsWrapped)
        passOverUsedStreamIDs();
    return nextStreamID++;
}

// --- State

void KTDoc::SetPathName(const KTString& path, bool)
{
    m_path = path;
    const plat::PathParts parts = plat::splitPath(path);
    SetTitle(parts.name + parts.extension);
}

// The summary information may be loaded or changed after the path was set.
KTString KTDoc::getDocumentTitle() const
{
    // The title in the summary information wins over the one that was set, and the file's name
    // comes last.
    if (KTString title = m_summInfo ? m_summInfo->GetTitle() : KTString(); !title.isEmpty())
        return title;
    const plat::PathParts parts = plat::splitPath(m_path);
    return m_title.isEmpty() ? KTString(parts.name + parts.extension) : m_title;
}

KTString KTDoc::getDocumentComments() const { return m_summInfo ? m_summInfo->GetComments() : KTString(); }

bool KTDoc::IsModified() const
{
    // Asks the children each time instead of passing their flags upwards, so clearing only the
    // parent's flag still leaves it modified while a child is.
    return m_modified || std::ranges::any_of(m_children, [](const auto& child) { return child->IsModified(); });
}

void KTDoc::SetModifiedFlag(bool modified, Children children)
{
    m_modified = modified;
    for (std::size_t i = 0; children == Children::included && i < m_children.size(); ++i)
        m_children[i]->SetModifiedFlag(modified, children);
}

void KTDoc::initSummInfo()
{
    // A child's m_summInfo stays null, which is why its users test it.
    if (!m_parent)
        m_summInfo = std::make_unique<KTSummInfo>();
}

bool KTDoc::recordError(KTCode, bool& handled)
{
    handled = false;
    return embedded; // the container gets the code
}

void KTDoc::updateOleLinks()
{
    const plat::LinkUpdate limits;
    // updateLink() must not add or remove items of this document, as that would invalidate the
    // loop.
    for (KTDocItem* item : m_items) {
        if (item->updateLink())
            SetModifiedFlag();
    }
}

void KTDocItem::setDocument(KTDoc* document)
{
    // Going on would list the item twice for a moment and then drop one entry for nothing.
    if (document == m_document)
        return;
    if (document)
        document->m_items.push_back(this); // first: if memory ends, nothing has changed
    // With null as the new document this is all that happens to the lists, which is how the
    // destructor of an item detaches it.
    if (m_document)
        KTEraseLast(m_document->m_items, this);
    m_document = document;
}
