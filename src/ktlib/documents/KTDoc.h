#pragma once

#include "ktlib/archive/KTCipher.h"
#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/documents/Forward.h"
#include "ktlib/objects/KTObject.h"
#include "platform/storage/Storage.h"

#include <set>

using KTDocList = std::vector<std::unique_ptr<KTDoc>>;

enum class KTOpenMode : std::uint32_t {
    neverOpened = 0,
    readWrite = 1,
    readOnly = 2,
    readRefusingWriters = 3,
    readWithoutSavedData = 4,
};

// A document that lives in a storage: numbered streams, summary information, and child documents, each in a storage
// of its own inside its parent's. Engines derive from it and define the contents.
//
// The storage stays open as long as the document lives, because much of it is read only when it is needed. A save
// writes a whole new storage, into which streams are copied from the old one, and the document then continues with the
// new one.
class KTDoc : public KTObject {
public:
    KTDoc();
    KTDoc(KTDoc& parent, std::uint32_t childID); // for createChild() alone
    KTDoc(const KTDoc&) = delete;
    KTDoc& operator=(const KTDoc&) = delete;
    // Children use their parent until they are destroyed, so the destructor of a derived class begins with
    // KTDoc::DeleteContents().
    ~KTDoc() override;

    // --- Public state
    KTOpenMode openMode = KTOpenMode::neverOpened;
    bool remember = true; // The storage being written becomes the document's own; false while a copy is saved.
    bool markEnciphered = false; // The next store calls setIsEncrypted.
    bool sameAsLoad = false; // The document is saved into the storage that the document was loaded from.
    bool embedded = false; // The storage belongs to a container.
    bool notificationsOff = false;
    bool savePreviewPicture = false;
    KTString temporaryFileName;
    std::uint32_t nextStreamID = 1;
    bool streamIDsWrapped = false;
    KTDate timeStampDate = noDate; // of the last save
    KTTime timeStampTime = noTime;

    // --- Contents, given by the engine
    // Reads or writes the main stream of the document's storage and what belongs to it. Writing ends with
    // commitStorage().
    virtual KTCode loadContents(bool discardSavedData) = 0;
    virtual KTCode storeContents(std::uint32_t options) = 0;
    virtual bool initDocument() { return m_parent != nullptr; } // called on a new child; false removes it again
    virtual bool onNewDocument(); // an empty document without a file
    virtual void DeleteContents(); // drops the children and the state loaded from the last file
    virtual void OnCloseDocument();

    // The library's own fields, one record inside the caller's, and the summary information of a main document.
    KTCode load(KTRecordArchive&);
    KTCode store(KTRecordArchive&) override;
    // The older form. An engine overrides serialize to read the whole document, and calls this one for the library's
    // own part, which also loads the children.
    using KTObject::serialize;
    virtual KTCode serialize(KTArchive&, bool discardSavedData);

    // --- Storage
    // The root storage; during a save the one that is being written. A document without a file has a temporary one.
    const plat::Ref<plat::IStorage>& getStorage();
    plat::IStorage* getStorageBeforeSave() const
    {
        return m_beforeSave ? m_beforeSave->storage.get() : m_storage.get();
    }
    void setStorage(plat::Ref<plat::IStorage> storage) { m_storage = std::move(storage); }
    KTCode commitStorage(); // fails when the file was changed by others

    // Called around the replacing of the file, and by containers. An override closes what it holds in the storage and
    // then calls this one, or calls this one and then reopens it.
    virtual void handsOffStorage();
    virtual void handsOnStorage();

    // --- Numbered streams. A stream is known by its number and its exact name together. Without a storage the
    // document's own is meant.
    // Returns null, without recording an error, when the stream is missing or can't be created.
    std::unique_ptr<KTOleStreamFile> openStream(
        std::uint32_t number, std::uint32_t mode, const KTString& name, plat::IStorage* = nullptr);
    KTCode removeStream(std::uint32_t number, const KTString& name, plat::IStorage* = nullptr); // records nothing
    std::uint32_t assignStreamID(); // 1 to 99999

    // --- Child documents, in the order in which they were added
    KTDoc& getMainDocument() { return m_parent ? m_parent->getMainDocument() : *this; }
    KTDoc* getParent() const { return m_parent; }
    std::uint32_t getChildID() const { return m_childID; } // never used twice in a document; 0 for a main document
    KTString getStorageName() const; // of the child's storage in its parent's
    std::size_t getNChildren() const { return m_children.size(); }
    KTDoc* getNthChild(std::size_t index) const
    {
        return index < m_children.size() ? m_children[index].get() : nullptr;
    }
    KTDoc* childFromID(std::uint32_t id) const;

    KTDoc* createChild(); // null when its storage can't be made
    virtual KTCode removeChild(KTDoc&); // detaches and destroys it, and its storage
    void deleteChild(KTDoc& child) { (void)removeChild(child); }
    void abandonChild(std::uint32_t id) noexcept; // deletes it if it is there, also when memory has run out
    // Takes the child out of the tree and hands it to the caller, who may enlist it again.
    std::unique_ptr<KTDoc> delistChild(KTDoc&);
    void enlistChild(std::unique_ptr<KTDoc>);
    KTCode storeChildren(std::uint32_t options);
    KTCode loadChildren(bool discardSavedData);

    // --- Saving
    KTCode onSaveDocument(const KTString& path, std::uint32_t options = 0); // the document then lives in that file
    KTCode SaveToStorage(plat::Ref<plat::IStorage>, std::uint32_t options = 0); // `remember` says whether it is a copy

    // For containers that own the storage. After SaveToStorage they name the storage that the document continues with.
    KTCode createEmpty(plat::Ref<plat::IStorage>);
    void saveCompleted(plat::Ref<plat::IStorage>); // null: the previous one

    // --- State
    const KTString& getPathName() const { return m_path; }
    // Also takes the file's name as title. Lists of recent files are the host's, so the flag has no effect here.
    virtual void SetPathName(const KTString& path, bool addToRecent = false);
    KTString getDocumentTitle() const; // without a title the file's name
    virtual void SetTitle(const KTString& title) { m_title = title; }
    KTString getDocumentComments() const;
    virtual bool IsModified() const; // a child's change is one of its parent too
    enum class Children { excluded, included };
    virtual void SetModifiedFlag(bool modified = true, Children = Children::excluded);

    void initSummInfo(); // of a main document
    KTSummInfo* getSummInfo() const { return m_summInfo.get(); }

    void setIsEncrypted(bool encrypted) { m_encrypted = encrypted; } // only marks the document
    KTCipherKey getEncryptionKey() const { return getEncipheringKey(); }

    // --- Around the document
    void updateOleLinks(); // makes linked objects reread their sources
    virtual bool recordError(KTCode, bool& handled); // true when the error needn't be shown elsewhere

protected:
    virtual std::unique_ptr<KTDoc> makeChild(std::uint32_t id) = 0;

private:
    friend class KTDocItem;

    // The state that is restored when a save fails or only wrote a copy.
    struct BeforeSave {
        plat::Ref<plat::IStorage> storage;
        KTDate date;
        KTTime time;
        bool knowsUsedStreamIDs = false; // of the new storage
    };

    struct StoredFields;
    StoredFields getStoredFields() const;
    void setStoredFields(const StoredFields&);
    void passOverUsedStreamIDs();

    KTCode writeInto(plat::Ref<plat::IStorage>, std::uint32_t options);
    KTCode endSave(KTCode);
    void takeOver(bool newStorage);

    KTDoc* m_parent = nullptr;
    std::uint32_t m_childID = 0;
    std::uint32_t m_nextChildID = 1;
    KTDocList m_children;
    std::vector<std::uint32_t> m_storedChildren; // read by load(), opened by loadChildren()
    std::vector<KTDocItem*> m_items;

    plat::Ref<plat::IStorage> m_storage;
    std::optional<BeforeSave> m_beforeSave;
    std::set<std::uint32_t> m_usedStreamIDs; // as last looked up, and what was made since
    std::unique_ptr<KTSummInfo> m_summInfo;
    KTString m_path;
    KTString m_title;
    bool m_modified = false;
    bool m_encrypted = false;
};

// An object embedded in a document, or linked to a file. It may outlive the document.
class KTDocItem {
public:
    KTDocItem() = default;
    explicit KTDocItem(KTDoc& document) { setDocument(&document); }
    KTDocItem(const KTDocItem&) = delete;
    KTDocItem& operator=(const KTDocItem&) = delete;
    virtual ~KTDocItem() { setDocument(nullptr); }

    KTDoc* getDocument() const { return m_document; }
    void setDocument(KTDoc*); // null: none

    virtual bool updateLink() { return false; } // rereads the source; true when the object changed
    // Called after every save. With `isOwnFile` it succeeded, and the document continues with the new storage.
    virtual void onSaveEnded([[maybe_unused]] bool isOwnFile) { }

private:
    friend class KTDoc;

    KTDoc* m_document = nullptr;
};
