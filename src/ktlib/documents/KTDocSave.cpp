/*
 * Manages the child documents and carries out saves of the whole tree. A save sets the old storage
 * aside, lets the engine write into the new one, and has storeChildren() do the same for each
 * child in a storage inside its parent's. When the main document has finished, takeOver() walks
 * the tree once and either settles on the new storages or goes back to the old ones. Containers
 * that own the storage use createEmpty() and saveCompleted() instead of a path.
 */
#include "ktlib/documents/KTDoc.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "messages/ktlib.h"

// --- Children

KTString KTDoc::getStorageName() const
{
    KTString number;
    number.formatInt32u(m_childID);
    return u"Document " + number;
}

KTDoc* KTDoc::childFromID(std::uint32_t id) const
{
    auto idOf = [](const auto& child) { return child->m_childID; };
    // Numbers normally rise along the list, so a binary search comes first. Its hit counts only if
    // the number matches; otherwise the whole list is searched.
    auto found = std::ranges::lower_bound(m_children, id, {}, idOf);
    if (found == m_children.end() || idOf(*found) != id) // They needn't be in order.
        found = std::ranges::find(m_children, id, idOf);
    return found == m_children.end() ? nullptr : found->get();
}

KTDoc* KTDoc::createChild()
{
    using namespace plat::access;
    std::unique_ptr<KTDoc> child = makeChild(m_nextChildID);
    const plat::HResult result =
        getStorage()->createStorage(child->getStorageName(), create | exclusive | readWrite, child->m_storage);
    if (codeOfStorage(result).failed())
        return nullptr;
    // The number is used up once the storage exists, even if initDocument() then refuses the
    // child.
    ++m_nextChildID;
    KTDoc& added = *m_children.emplace_back(std::move(child));
    if (added.initDocument())
        return &added;
    deleteChild(added);
    return nullptr;
}

std::unique_ptr<KTDoc> KTDoc::delistChild(KTDoc& child)
{
    auto found = std::ranges::find(m_children, &child, [](const auto& owner) { return owner.get(); });
    if (found == m_children.end())
        return nullptr;
    // The child keeps its parent pointer and its storage element, so it can be enlisted again in
    // the same parent.
    std::unique_ptr<KTDoc> taken = std::move(*found);
    m_children.erase(found);
    return taken;
}

void KTDoc::enlistChild(std::unique_ptr<KTDoc> child)
{
    assert(child->m_parent == this);
    // Goes to the end: taking out 1 from 1, 2, 3 and enlisting it again gives 2, 3, 1.
    m_children.push_back(std::move(child));
}

KTCode KTDoc::removeChild(KTDoc& child)
{
    // `taken` keeps the child alive until its storage name has been used; the caller's reference
    // is dead after the return.
    std::unique_ptr<KTDoc> taken = delistChild(child);
    if (!taken)
        return KTRStoreError(codes::notSupported);
    (void)getStorage()->destroyElement(taken->getStorageName());
    return success;
}

void KTDoc::abandonChild(std::uint32_t id) noexcept
{
    KTDoIfPossible([&] {
        if (KTDoc* child = childFromID(id))
            deleteChild(*child);
    });
    // This way needs no new memory. The child is destroyed, but its storage element may remain in
    // the parent.
    if (KTDoc* left = childFromID(id)) // deleteChild() has thrown std::bad_alloc.
        (void)delistChild(*left);
}

KTCode KTDoc::loadChildren(bool discardSavedData)
{
    using namespace plat::access;
    // The list is emptied at once, so a second call opens nothing twice.
    for (const std::uint32_t id : std::exchange(m_storedChildren, {})) {
        if (childFromID(id))
            return KTRStoreError(codes::invalidFileHandle);
        // The child is in the list before it is read, because its contents are looked up by its id.
        KTDoc& child = *m_children.emplace_back(makeChild(id));
        TRY(codeOfStorage(getStorage()->openStorage(child.getStorageName(), exclusive | readWrite, child.m_storage)));
        // Set before loadContents(), which hands it on to the child's own children.
        child.openMode = openMode;
        TRY(child.loadContents(discardSavedData));
    }
    return success;
}

KTCode KTDoc::storeChildren(std::uint32_t options)
{
    using namespace plat::access;
    for (const auto& child : m_children) {
        plat::Ref<plat::IStorage> target;
        // Called from storeContents(), when getStorage() is already the new storage.
        TRY(codeOfStorage(
            getStorage()->createStorage(child->getStorageName(), create | exclusive | readWrite, target)));
        child->remember = remember;
        TRY(child->writeInto(std::move(target), options));
    }
    return success;
}

// --- Saving

// The old storage stays open meanwhile: most streams are copied from it.
KTCode KTDoc::writeInto(plat::Ref<plat::IStorage> target, std::uint32_t options)
{
    // The time stamp must be kept before GetToday() overwrites it, and storeContents() must run
    // last so that it stores the new one.
    m_beforeSave = BeforeSave {m_storage, timeStampDate, timeStampTime};
    m_storage = std::move(target);
    GetToday(timeStampDate, timeStampTime);
    return storeContents(options);
}

KTCode KTDoc::endSave(KTCode code)
{
    // A copy returns to the old storage even when it succeeded.
    takeOver(code.succeeded() && remember);
    return code;
}

// Releases the old storage, or returns to it.
void KTDoc::takeOver(bool newStorage)
{
    for (const auto& child : m_children)
        child->takeOver(newStorage);
    // A child that a failed save never reached has no m_beforeSave and keeps its storage.
    if (!newStorage && m_beforeSave) {
        m_storage = std::move(m_beforeSave->storage);
        timeStampDate = m_beforeSave->date;
        timeStampTime = m_beforeSave->time;
    }
    m_beforeSave.reset();
    if (newStorage)
        SetModifiedFlag(false);
    // The items come last, so they find the storage and time stamp that the document continues
    // with.
    for (KTDocItem* item : m_items)
        item->onSaveEnded(newStorage);
}

KTCode KTDoc::SaveToStorage(plat::Ref<plat::IStorage> target, std::uint32_t options)
{
    KTCode code = codes::memoryFull; // stays if writeInto() throws
    // Runs on return and on an exception alike, and reads `code` as it is then; `code` must
    // therefore be declared first.
    const KTAtEnd end([&] { (void)endSave(code); });
    code = writeInto(std::move(target), options);
    return code;
}

KTCode KTDoc::onSaveDocument(const KTString& path, std::uint32_t options)
{
    using namespace plat::access;
    if (path.isEmpty())
        return KTRStoreError(codes::badPath);
    const bool refusesWriters = openMode == KTOpenMode::readWrite || openMode == KTOpenMode::readRefusingWriters;
    const std::uint32_t mode = create | transacted | readWrite | (refusesWriters ? denyWrite : denyNone);
    plat::Ref<plat::IStorage> target;
    if (const KTCode code = codeOfStorage(plat::createStorage(path, mode, target, m_storage.get())); code.failed())
        return KTRStoreErrorAt(path, code, code);
    const KTCode code = SaveToStorage(std::move(target), options);
    // A cancelled save is returned as a failure but not recorded as an error.
    return code.failed() && code != codes::userCancelled ? KTRStoreErrorAt(path, code, code) : code;
}

// --- For containers

KTCode KTDoc::createEmpty(plat::Ref<plat::IStorage> storage)
{
    if (!onNewDocument())
        return KTRStoreError(codes::memoryFull);
    // After onNewDocument(), which would release it.
    m_storage = std::move(storage);
    embedded = true;
    return success;
}

void KTDoc::saveCompleted(plat::Ref<plat::IStorage> storage)
{
    // Must precede handsOnStorage(), because the children reopen theirs inside it.
    if (storage)
        m_storage = std::move(storage);
    handsOnStorage();
    SetModifiedFlag(false, Children::included);
}
