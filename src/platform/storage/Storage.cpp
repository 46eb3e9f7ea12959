/*
 * Serves compound files as trees of storages and streams and writes them back whole. A file is
 * read into folders, and the Storage and Stream objects are views on these that share one Session
 * with its lock, scratch file and flag for changes. An inner storage changes the common tree at
 * once or, when transacted, a copy that its commit hands to the parent. Only the commit of a
 * RootStorage writes to its path: it fills a new file, puts it in place of the old one and then
 * moves the streams over to it.
 */
#include "platform/storage/Storage.h"

#include "platform/com/Exceptions.h"
#include "platform/com/Object.h"
#include "platform/files/FileIdentity.h"
#include "platform/files/Path.h"
#include "platform/files/ShareLocks.h"
#include "platform/files/Text.h"
#include "platform/storage/CompoundFile.h"
#include "platform/storage/CompoundFormat.h"

namespace plat {

namespace {

constexpr std::size_t longestName = 31;

bool allowsWriting(std::uint32_t mode) { return (mode & (access::write | access::readWrite)) != 0; }

// No exception leaves an interface.
template <typename Body>
HResult guarded(const Body& body)
{
    try {
        return body();
    } catch (...) {
        return resultOfException();
    }
}

// What all storages and streams of one file share.
struct Session {
    std::mutex lock; // guards the folders
    // Written content goes here until a commit puts it into a new file. Streams hold the session,
    // so they can go on using it after the root storage is released.
    std::shared_ptr<ScratchFile> scratch = std::make_shared<ScratchFile>();
    std::atomic<bool> changed = false; // since the last commit
};

class Stream final : public Implements<Object, IStream, FreeThreaded> {
public:
    Stream(std::shared_ptr<Session> session, std::shared_ptr<StreamData> data, std::uint32_t mode)
        : m_session(std::move(session))
        , m_data(std::move(data))
        , m_mode(mode)
    {
    }

    HResult read(void* buffer, std::size_t count, std::size_t& done) override
    {
        // done is cleared first because the body may throw before setting it, and the position
        // moves by it even after a failure.
        done = 0;
        const HResult result = guarded([&] { return m_data->read(m_position, buffer, count, done); });
        m_position += done;
        return result;
    }

    HResult write(const void* bytes, std::size_t count) override
    {
        const HResult result = change([&] { return m_data->write(m_position, bytes, count, m_session->scratch); });
        if (!failed(result))
            m_position += count;
        return result;
    }

    HResult seek(std::uint64_t position) override
    {
        m_position = position;
        return S_OK;
    }
    std::uint64_t getPosition() override { return m_position; }
    std::uint64_t getLength() override { return m_data->getLength(); }

    HResult setLength(std::uint64_t length) override
    {
        return change([&] { return m_data->setLength(length, m_session->scratch); });
    }

    HResult flush() override { return S_OK; } // what is written is seen at once

    HResult clone(Ref<IStream>& out) override
    {
        return guarded([&] {
            auto copy = makeObject<Stream>(m_session, m_data, m_mode);
            copy->m_position = m_position;
            out = copy;
            return S_OK;
        });
    }

private:
    template <typename Body>
    HResult change(const Body& body)
    {
        // The mode is checked at each change, not at opening, so a stream opened for reading fails
        // here. The flag is set before the body runs, since a write that fails may already have
        // altered something, and a needless commit is better than a lost change.
        if (!allowsWriting(m_mode))
            return STG_E_ACCESSDENIED;
        m_session->changed = true;
        return guarded(body);
    }

    std::shared_ptr<Session> m_session;
    std::shared_ptr<StreamData> m_data;
    std::uint32_t m_mode;
    std::uint64_t m_position = 0;
};

// A storage inside another one, whose changes are the other one's at once.
class Storage : public Implements<Object, IStorage, FreeThreaded> {
public:
    Storage(std::shared_ptr<Session> session, std::shared_ptr<Folder> folder)
        : m_session(std::move(session))
        , m_folder(std::move(folder))
    {
    }

    HResult openStream(std::u16string_view name, std::uint32_t mode, Ref<IStream>& out) override;
    HResult createStream(std::u16string_view name, std::uint32_t mode, Ref<IStream>& out) override;
    HResult openStorage(std::u16string_view name, std::uint32_t mode, Ref<IStorage>& out) override;
    HResult createStorage(std::u16string_view name, std::uint32_t mode, Ref<IStorage>& out) override;
    HResult destroyElement(std::u16string_view name) override;
    std::vector<StorageElement> getElements() override;

    HResult commit(Commit) override { return S_OK; }
    HResult revert() override { return S_OK; }

    Guid getClassId() override
    {
        const std::lock_guard guard(m_session->lock);
        return m_folder->classId;
    }
    HResult setClassId(const Guid& id) override
    {
        const std::lock_guard guard(m_session->lock);
        m_folder->classId = id;
        m_session->changed = true;
        return S_OK;
    }

    HResult writeTo(const CompoundWriter::Sink&);

protected:
    std::shared_ptr<Session> m_session;
    std::shared_ptr<Folder> m_folder;

private:
    // The caller must hold the session's lock for as long as it uses the result, which points into
    // the map and dangles once put or destroyElement removes the element.
    const Element* find(std::u16string_view name) const
    {
        auto found = m_folder->elements.find(name);
        return found == m_folder->elements.end() ? nullptr : &found->second;
    }
    HResult put(std::u16string_view name, Element element);
};

// The same with a copy of its own until it is committed.
class TransactedStorage final : public Storage {
public:
    // The base is built before m_parent, so parent can still be copied before it is moved from.
    // The constructor takes no lock because openStorage gets here with the lock held, and one
    // thread can't take a std::mutex twice.
    TransactedStorage(std::shared_ptr<Session> session, std::shared_ptr<Folder> parent)
        : Storage(std::move(session), std::make_shared<Folder>(parent->copy()))
        , m_parent(std::move(parent))
    {
    }

    // A commit goes no further than the parent's folder; the file waits for the commit of the
    // root. After a revert, streams and storages opened earlier still hold the discarded content,
    // and what they write no longer shows up here.
    HResult commit(Commit) override { return copyFolder(*m_folder, *m_parent); }
    HResult revert() override { return copyFolder(*m_parent, *m_folder); }

private:
    HResult copyFolder(const Folder& from, Folder& to)
    {
        return guarded([&] {
            const std::lock_guard guard(m_session->lock);
            // The copy is finished before the assignment, so running out of memory halfway leaves
            // the target as it was. Assigning the folder without copy would let both sides share
            // their streams, and later changes would get through without a commit.
            to = from.copy();
            m_session->changed = true;
            return S_OK;
        });
    }

    std::shared_ptr<Folder> m_parent;
};

Ref<IStorage> openFolder(
    const std::shared_ptr<Session>& session, const std::shared_ptr<Folder>& folder, std::uint32_t mode)
{
    if ((mode & access::transacted) != 0)
        return makeObject<TransactedStorage>(session, folder);
    return makeObject<Storage>(session, folder);
}

HResult Storage::openStream(std::u16string_view name, std::uint32_t mode, Ref<IStream>& out)
{
    out = nullptr;
    return guarded([&] {
        // Only the map needs the lock. data keeps the stream alive after the unlock, while element
        // may dangle from then on, and other threads need not wait for checkEnd.
        std::unique_lock guard(m_session->lock);
        const Element* element = find(name);
        if (!element || !element->stream)
            return STG_E_FILENOTFOUND;
        std::shared_ptr<StreamData> data = element->stream;
        guard.unlock();
        // Whoever asks a damaged file for a length may count on the bytes.
        const HResult result = data->checkEnd();
        if (!failed(result))
            out = makeObject<Stream>(m_session, std::move(data), mode);
        return result;
    });
}

// Takes the lock itself, so createStream and createStorage must call it without holding one.
HResult Storage::put(std::u16string_view name, Element element)
{
    if (name.empty() || name.size() > longestName || name.find_first_of(u"/\\:!") != name.npos)
        return STG_E_INVALIDNAME;
    const std::lock_guard guard(m_session->lock);
    // The map takes "data" and "Data" for one name, so assigning to the old entry would keep the
    // old spelling. An element of either kind is replaced. Streams already open on it keep their
    // data but no longer belong to the folder.
    if (auto old = m_folder->elements.find(name); old != m_folder->elements.end())
        m_folder->elements.erase(old);
    m_folder->elements.emplace(name, std::move(element));
    m_session->changed = true;
    return S_OK;
}

HResult Storage::createStream(std::u16string_view name, std::uint32_t mode, Ref<IStream>& out)
{
    out = nullptr;
    return guarded([&] {
        auto data = std::make_shared<StreamData>(std::make_shared<WrittenBytes>(m_session->scratch));
        const HResult result = put(name, {.stream = data});
        if (!failed(result))
            out = makeObject<Stream>(m_session, std::move(data), mode);
        return result;
    });
}

HResult Storage::openStorage(std::u16string_view name, std::uint32_t mode, Ref<IStorage>& out)
{
    out = nullptr;
    return guarded([&] {
        const std::lock_guard guard(m_session->lock);
        const Element* element = find(name);
        if (!element || !element->folder)
            return STG_E_FILENOTFOUND;
        out = openFolder(m_session, element->folder, mode);
        return S_OK;
    });
}

HResult Storage::createStorage(std::u16string_view name, std::uint32_t mode, Ref<IStorage>& out)
{
    out = nullptr;
    return guarded([&] {
        auto folder = std::make_shared<Folder>();
        const HResult result = put(name, {.folder = folder});
        if (!failed(result))
            out = openFolder(m_session, folder, mode);
        return result;
    });
}

HResult Storage::destroyElement(std::u16string_view name)
{
    const std::lock_guard guard(m_session->lock);
    auto found = m_folder->elements.find(name);
    if (found == m_folder->elements.end())
        return STG_E_FILENOTFOUND;
    m_folder->elements.erase(found);
    m_session->changed = true;
    return S_OK;
}

std::vector<StorageElement> Storage::getElements()
{
    const std::lock_guard guard(m_session->lock);
    std::vector<StorageElement> result;
    result.reserve(m_folder->elements.size());
    for (const auto& [name, element] : m_folder->elements)
        result.push_back({name, element.folder != nullptr, element.stream ? element.stream->getLength() : 0});
    return result;
}

HResult Storage::writeTo(const CompoundWriter::Sink& sink)
{
    // The writer is built under the lock but writes without it, so a slow sink holds up no other
    // thread and may even use the storage. What write needs from the folder must therefore be
    // taken in the writer's constructor.
    std::unique_lock guard(m_session->lock);
    CompoundWriter writer(*m_folder);
    guard.unlock();
    return writer.write(sink);
}

// The outermost storage. Without a path it is a temporary one.
class RootStorage final : public Storage {
public:
    explicit RootStorage(std::uint32_t mode)
        : Storage(std::make_shared<Session>(), std::make_shared<Folder>())
        , m_mode(mode)
    {
    }
    ~RootStorage() override
    {
        if ((m_mode & access::deleteOnRelease) != 0 && !m_path.empty())
            (void)removeFile(m_path);
    }

    HResult open(File file);
    HResult openNameless(File file);
    HResult create(std::u16string_view path, const RootStorage* held);

    HResult commit(Commit how) override;
    HResult revert() override
    {
        return guarded([&] { return readFolder(); });
    }

private:
    HResult readFolder();
    HResult writeFile();

    std::uint32_t m_mode;
    std::u16string m_path;
    // The file as it was opened or last written. The storages that write one file for a document share it.
    std::shared_ptr<FileIdentity> m_identity = std::make_shared<FileIdentity>();
    File m_replaced; // the file that a new storage will replace: its locks keep others away
    std::shared_ptr<const File> m_file; // what was opened or last written
};

HResult RootStorage::openNameless(File file)
{
    m_file = std::make_shared<const File>(std::move(file));
    return readFolder();
}

HResult RootStorage::open(File file)
{
    std::u16string path = networkPath(file.getPath());
    *m_identity = FileIdentity::of(file);
    const HResult result = openNameless(std::move(file));
    // Only a file that could be read is this storage's to write and to delete.
    if (!failed(result))
        m_path = std::move(path);
    return result;
}

HResult RootStorage::create(std::u16string_view path, const RootStorage* held)
{
    const std::uint32_t fileMode = m_mode & (access::write | access::readWrite | access::shareMask);
    // Two failures are accepted here. Either there is no such file yet, or the sharing violation
    // comes from held, a storage that already has this file open; the latter passes only if
    // conflictsWithOthers finds nobody else in the way.
    FileError error = m_replaced.open(path, fileMode);
    if (error.cause == FileCause::sharingViolation && held && held->m_file && sameFile(path, held->m_path)
        && !conflictsWithOthers(held->m_file->getDescriptor(), fileMode))
        error = {};
    if (error.cause == FileCause::notFound)
        error = {};
    if (error.failed())
        return resultOf(error);

    // That the folder takes a file had better be known before everything is written.
    FileReplacement trial;
    error = trial.begin(path);
    if (error.failed())
        return resultOf(error);
    m_path = networkPath(m_replaced.isOpen() ? std::u16string_view(m_replaced.getPath()) : path, PathUse::write);
    const FileIdentity present = FileIdentity::of(toUtf8(m_path));
    if (held && sameFile(m_path, held->m_path)) {
        // From here on both storages use one FileIdentity object, so when either writes the file,
        // the other doesn't take the new state for a foreign change. If the opened file differs
        // from what held last knew, somebody else has changed it and create fails.
        m_identity = held->m_identity;
        if (m_replaced.isOpen() && *m_identity != present)
            return STG_E_NOTCURRENT;
    }
    *m_identity = present;
    m_session->changed = true; // an empty storage is a change too
    return S_OK;
}

HResult RootStorage::readFolder()
{
    // Reading fills a separate folder, so a failed revert leaves the present content alone.
    // Without m_file the result is an empty folder that still counts as changed, because nothing
    // has been written for it yet.
    Folder folder;
    if (m_file) {
        const HResult result = readCompoundFile(m_file, folder);
        if (failed(result))
            return result;
    }
    const std::lock_guard guard(m_session->lock);
    *m_folder = std::move(folder);
    m_session->changed = !m_file;
    return S_OK;
}

HResult RootStorage::commit(Commit how)
{
    if (!allowsWriting(m_mode))
        return STG_E_ACCESSDENIED;
    if (m_path.empty())
        return S_OK;
    // This comes before the look at changed, so a caller that passes onlyIfCurrent learns of a
    // foreign change even when there is nothing to write.
    if (how == Commit::onlyIfCurrent && FileIdentity::of(toUtf8(m_path)) != *m_identity)
        return STG_E_NOTCURRENT;
    // The flag is cleared before the writing, not after it: a change that another thread makes
    // meanwhile sets it again and is left for the next commit. After a failure it is set back, so
    // that a second try doesn't end here.
    if (!m_session->changed.exchange(false))
        return S_OK;
    const HResult result = guarded([&] { return writeFile(); });
    if (failed(result))
        m_session->changed = true;
    return result;
}

HResult RootStorage::writeFile()
{
    // Everything goes into a separate file first, so a failure up to the replacement's commit
    // leaves m_file and the streams as they were.
    FileReplacement replacement;
    HResult result = resultOf(replacement.begin(m_path));
    if (failed(result))
        return result;
    std::unique_lock guard(m_session->lock);
    CompoundWriter writer(*m_folder);
    guard.unlock();
    result = writer.write(
        [&](const void* bytes, std::size_t count) { return resultOf(replacement.file.write(bytes, count)); });
    // The new file is locked before anybody can find it.
    if (!failed(result))
        result = resultOf(takeShareLocks(replacement.file.getDescriptor(), m_mode));
    // Allocated before the commit: if memory ran out after it, the new file would be in place
    // while m_file still meant the old one.
    const auto written = std::make_shared<File>();
    if (!failed(result))
        result = resultOf(replacement.commit());
    if (failed(result))
        return result;

    // The new file is in place, so nothing may throw until this storage refers to it.
    *written = std::move(replacement.file);
    m_file = written;
    *m_identity = FileIdentity::of(*m_file);
    (void)m_replaced.close();
    (void)guarded([&] { // After a failure, the streams are still read from the old file.
        writer.moveStreamsTo(m_file);
        return S_OK;
    });
    return S_OK;
}

} // namespace

HResult isStorageFile(std::u16string_view path)
{
    File file;
    std::array<std::uint8_t, compound::signature.size()> start {};
    std::size_t done = 0;
    HResult result = resultOf(file.open(path, access::read | access::denyNone));
    if (!failed(result))
        result = resultOf(file.read(start.data(), start.size(), done));
    // S_FALSE, for a readable file of another kind, is no failure, so callers have to compare with
    // S_OK instead of relying on failed.
    return failed(result) ? result : start == compound::signature ? S_OK : S_FALSE;
}

HResult openStorage(std::u16string_view path, std::uint32_t mode, Ref<IStorage>& out)
{
    out = nullptr;
    return guarded([&] {
        // A file that is deleted with its storage has no other users.
        const std::uint32_t fileMode = (mode & access::deleteOnRelease) != 0
            ? access::read
            : mode & (access::write | access::readWrite | access::shareMask);
        File file;
        HResult result = resultOf(file.open(path, fileMode));
        if (failed(result))
            return result;
        auto root = makeObject<RootStorage>(mode);
        result = root->open(std::move(file));
        if (!failed(result))
            out = root;
        return result;
    });
}

HResult createStorage(std::u16string_view path, std::uint32_t mode, Ref<IStorage>& out, IStorage* held)
{
    out = nullptr;
    return guarded([&] {
        // Without access::create an existing file is kept: a storage is opened, a file of another
        // kind gives STG_E_FILEALREADYEXISTS, and a failure to look at it is passed on. Only a
        // missing file leads to the creation below.
        if (!path.empty() && (mode & access::create) == 0) {
            const HResult isStorage = isStorageFile(path);
            if (isStorage == S_OK)
                return openStorage(path, mode, out);
            if (isStorage != STG_E_FILENOTFOUND)
                return failed(isStorage) ? isStorage : STG_E_FILEALREADYEXISTS;
        }
        auto root = makeObject<RootStorage>(mode);
        // held may be null or a storage that isn't a root. The cast then gives null, and create
        // accepts no sharing violation. An empty path makes a temporary storage, whose commits
        // write nothing.
        const HResult result = path.empty() ? S_OK : root->create(path, dynamic_cast<RootStorage*>(held));
        if (!failed(result))
            out = root;
        return result;
    });
}

HResult readStream(IStorage& storage, std::u16string_view name, std::vector<std::byte>& out)
{
    out.clear();
    Ref<IStream> stream;
    HResult result = storage.openStream(name, access::read | access::exclusive, stream);
    if (failed(result))
        return result;
    // Storage::openStream has already called checkEnd, so a damaged length is caught before memory
    // is taken for it.
    out.resize(stream->getLength());
    std::size_t done = 0;
    result = stream->read(out.data(), out.size(), done);
    out.resize(failed(result) ? 0 : done);
    return result;
}

HResult writeCompoundFile(IStorage& storage, const CompoundWriter::Sink& sink)
{
    // An IStorage that isn't a Storage has no folder to write and gives E_INVALIDARG. A transacted
    // one writes its own copy, uncommitted changes included.
    auto* own = dynamic_cast<Storage*>(&storage);
    return own ? guarded([&] { return own->writeTo(sink); }) : E_INVALIDARG;
}

HResult storageToBytes(IStorage& storage, std::vector<std::byte>& out)
{
    out.clear();
    return writeCompoundFile(storage, [&](const void* bytes, std::size_t count) {
        auto* first = static_cast<const std::byte*>(bytes);
        out.insert(out.end(), first, first + count);
        return S_OK;
    });
}

HResult storageFromBytes(std::span<const std::byte> bytes, Ref<IStorage>& out)
{
    out = nullptr;
    return guarded([&] {
        File file;
        HResult result = resultOf(file.openScratch());
        if (!failed(result))
            result = resultOf(file.write(bytes.data(), bytes.size()));
        if (failed(result))
            return result;
        // The bytes now lie in a scratch file, and the storage gets no path, so commit writes
        // nothing and revert goes back to these bytes.
        auto root = makeObject<RootStorage>(access::readWrite);
        result = root->openNameless(std::move(file));
        if (!failed(result))
            out = root;
        return result;
    });
}

} // namespace plat
