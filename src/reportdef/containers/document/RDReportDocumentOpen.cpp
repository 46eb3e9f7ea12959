/*
 * Loads a report from a file or from a storage that a host supplies. open() waits for a slot,
 * opens the file as the mode asks and reads it; a file that is no storage, or is older than
 * version 5, goes to the converter if there is one. Reading and converting both run inside
 * readOrForget(), which turns exceptions into codes and empties the document on failure.
 * Subreports are then reimported, and the databases get a last cleanup. openFromStorage() shares
 * the reading step, but takes no slot and neither converts nor reimports.
 */
#include "ktlib/archive/KTExpansionLimit.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTFile.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/TempFile.h"
#include "messages/ktlib.h"
#include "messages/older.h"
#include "platform/files/Access.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/containers/document/RDReservedNames.h"

#include <condition_variable>
#include <thread>

namespace {

// Holds one of the slots that limit how many report files the process reads at a time. Waiting threads are admitted in
// the order of their arrival.
class LoadSlot {
public:
    LoadSlot()
    {
        std::unique_lock lock(mutex);
        const std::uint64_t ticket = arrived++;
        // Tickets 0 to 14 enter at once, as 14 < 0 + 15. Ticket 15 waits until one load has
        // finished, whichever it is, since 15 < 1 + 15.
        slotFreed.wait(lock, [=] { return ticket < finished + slotCount; });
    }
    ~LoadSlot()
    {
        const std::lock_guard lock(mutex);
        ++finished;
        // All are woken because each waits for its own ticket. Waking just one could pick a thread
        // whose turn hasn't come, and the one that may enter would sleep on.
        slotFreed.notify_all();
    }

private:
    static constexpr std::uint64_t slotCount = 15;
    static inline std::mutex mutex; // guards the two counters
    static inline std::condition_variable slotFreed;
    static inline std::uint64_t arrived = 0;
    static inline std::uint64_t finished = 0;
};

} // namespace

bool isReservedFileName(std::u16string_view path)
{
    std::u16string_view name = path.substr(path.find_last_of(u"/\\") + 1); // 0 without a folder
    if (name.ends_with(u".rpt"))
        name.remove_suffix(4);
    // "lpt1.rpt" is cut to "lpt1" and is reserved, while "comx" is not. A longer name such as
    // "company" falls through to the comparison below, which it fails.
    if (name.size() == 4 && (name.starts_with(u"lpt") || name.starts_with(u"com")))
        return name[3] >= u'0' && name[3] <= u'9';
    return name == u"con" || name == u"aux" || name == u"prn" || name == u"clock$" || name == u"nul";
}

// The copy is removed at once. Its open storage keeps the bytes readable.
static plat::Ref<plat::IStorage> openTemporaryCopy(const KTString& path)
{
    using namespace plat::access;
    // If any step fails, the result stays null and openStorage() opens the original instead. The
    // copy's file is closed before the storage is opened, because that asks for exclusive access.
    KTFile source;
    TempFile copy;
    plat::Ref<plat::IStorage> storage;
    if (source.open(path, denyNone).succeeded() && copy.createInTempFolder(u"rpt").succeeded()
        && source.copyEntireStreamTo(copy.getFile()).succeeded() && copy.getFile().close().succeeded())
        (void)KTStgOpenStorage(copy.getPath(), exclusive | readWrite, storage);
    return storage;
}

static plat::HResult openRefusingWriters(const KTString& path, plat::Ref<plat::IStorage>& storage)
{
    using namespace plat::access;
    constexpr int maxTries = 10;
    for (int tries = 1;; ++tries) {
        const plat::HResult result = KTStgOpenStorage(path, transacted | denyWrite, storage);
        // Only the two results that a passing lock can cause are tried again. Success and other
        // errors return at once, and the tenth try returns whatever it got.
        if (tries == maxTries || (result != plat::STG_E_ACCESSDENIED && result != plat::STG_E_LOCKVIOLATION))
            return result;
        std::this_thread::yield();
    }
}

static KTCode codeOfOpening(plat::HResult result)
{
    if (result == plat::STG_E_PATHNOTFOUND || result == plat::STG_E_FILENOTFOUND || result == plat::STG_E_INVALIDNAME)
        return KTRStoreError(codes::fileNotFound);
    return result == plat::STG_E_DOCFILECORRUPT ? KTRStoreError(codes::invalidFileHandle) : codeOfStorage(result);
}

KTCode RDReportDocument::openStorage(const KTString& path, KTOpenMode mode, OpenMethod method)
{
    using namespace plat::access;
    if (isReservedFileName(getDocumentTitle()))
        return KTRStoreError(codes::invalidFileHandle);
    if (!KTFile::Exists(path))
        return KTRStoreError(codes::fileNotFound);
    openMode = mode;
    plat::HResult result = S_OK;
    plat::Ref<plat::IStorage> storage;
    if (mode == KTOpenMode::readWrite) {
        result = KTStgOpenStorage(path, transacted | denyWrite | readWrite, storage);
        // A file that can't be opened for writing is opened for reading instead. The result is
        // reset so that the general attempt below runs, and openMode tells the caller what it got.
        // Lack of memory remains an error.
        if (plat::failed(result) && result != plat::E_OUTOFMEMORY) {
            openMode = KTOpenMode::readOnly;
            result = S_OK;
        }
    } else if (method == OpenMethod::temporaryCopy && plat::isStorageFile(path) == plat::S_OK) {
        storage = openTemporaryCopy(path); // Files of other kinds, which may be huge, are refused below.
    } else if (mode == KTOpenMode::readRefusingWriters) {
        result = openRefusingWriters(path, storage);
    }
    // Serves the plain reading modes, a refused readWrite and a temporary copy that failed. A
    // failed readRefusingWriters doesn't get here, because denyNone would let in the writers it
    // has to keep out.
    if (!storage && !plat::failed(result))
        result = KTStgOpenStorage(path, transacted | denyNone, storage);
    if (plat::failed(result)) {
        // Only S_FALSE means that the file is no storage at all and may be an older report. A real
        // storage that didn't open returns its own error.
        if (plat::isStorageFile(path) != S_FALSE)
            return codeOfOpening(result);
        // A refused readWrite has set this to readOnly above; conversion goes by the mode that was
        // asked for.
        openMode = mode;
        return convertOldFile(path); // returns an error if it isn't a report of an older version either
    }
    const KTCode code = readStorage(std::move(storage));
    // Such a file is a storage, but its contents are too old. By now readOrForget() has emptied
    // the document and released the storage, so the converter starts afresh from the path.
    return code == codes::reportIsOlderThanVersion5 ? convertOldFile(path) : code;
}

KTCode RDReportDocument::readStorage(plat::Ref<plat::IStorage> storage)
{
    // The old contents go while their own storage is still set, before the new one takes its
    // place.
    DeleteContents();
    setStorage(std::move(storage));
    return readOrForget([this] { return loadContents(openMode == KTOpenMode::readWithoutSavedData); });
}

// The document keeps the path, but doesn't live in the old file.
KTCode RDReportDocument::convertOldFile(const KTString& path)
{
    auto convert = getUpperLayers().convertOldReportFile;
    if (!convert)
        return KTRStoreError(codes::notSupported);
    DeleteContents();
    setStorage(nullptr);
    return readOrForget([&] { return convert(*this, path, openMode == KTOpenMode::readWithoutSavedData); });
}

KTCode RDReportDocument::beginConversion()
{
    createDefinition();
    return initializeFormulas(nullptr);
}

void RDReportDocument::takeConvertedIdentity(const KTString& subreportName, std::int32_t nextMemberID)
{
    // A main report ignores the name and takes only the id counter.
    if (isSubreport())
        makeSubreportNameUnique(subreportName);
    m_nextMemberID = nextMemberID;
}

KTCode RDReportDocument::readOrForget(const std::function<KTCode()>& read)
{
    KTCode code;
    // An exception becomes a code here, so that the cleanup below runs for both kinds of failure.
    try {
        code = read();
    } catch (...) {
        code = KTRStoreException();
    }
    if (code.succeeded())
        return success;
    // The chain is set aside because the cleanup may store errors of its own, and put back so that
    // the caller can still read the details behind `code`.
    const KTErrorChain errors = GetKTErrorChain(code);
    DeleteContents();
    setStorage(nullptr);
    SetKTErrorChain(errors);
    return code;
}

void RDReportDocument::finishOpening()
{
    for (RDReportDocument* document : getAllDocuments()) {
        if (RDDatabase* database = document->m_definition->getDatabase())
            database->discardTableParameterFields();
    }
}

KTCode RDReportDocument::open(const KTString& path, KTOpenMode mode, OpenMethod method)
{
    DiagnosticLogger logger;
    logger.InitDiagnosticLogger(u"Load document");
    logger.addInformation(u"Document name", path);
    logger.addInformation(u"Access mode will discard saved data", mode == KTOpenMode::readWithoutSavedData);
    auto start = std::chrono::steady_clock::now();

    initSummInfo();
    SetPathName(path);
    const KTExpansionLimit expansion;
    // The slot lasts only for this statement and is free before subreports are reimported. If it
    // were held longer, a load started from there could wait for a slot while its parent kept one.
    if (const LoadSlot slot; (m_lastError = openStorage(path, mode, method)).failed())
        return m_lastError;
    SetModifiedFlag(false, Children::included);
    // Marked again after the reset above, so that a report with such a database, also in a
    // subreport, counts as modified from the start.
    if (m_definition->usesDataLayerDatabase(RDReportDefinition::Subreports::included))
        SetModifiedFlag();
    // Wrapped to return a code, because readOrForget() expects one. An exception while reimporting
    // therefore discards the whole report that was just loaded.
    auto reimport = [this]() -> KTCode {
        reimportSubreports();
        return success;
    };
    if (const KTCode code = readOrForget(reimport); code.failed())
        return m_lastError = code;
    finishOpening();
    // Includes the wait for a slot and the reimport. A failed open leaves the earlier value.
    m_loadTime = std::chrono::steady_clock::now() - start;
    return success;
}

KTCode RDReportDocument::openFromStorage(plat::Ref<plat::IStorage> storage)
{
    initSummInfo();
    SetPathName({});
    // With this mode readStorage() doesn't ask for the saved data to be discarded.
    openMode = KTOpenMode::neverOpened;
    const KTExpansionLimit expansion;
    m_lastError = readStorage(std::move(storage));
    if (m_lastError == codes::reportIsOlderThanVersion5) // only files are converted
        m_lastError = KTRStoreError(codes::notSupported);
    TRY(m_lastError);
    updateOleLinks();
    embedded = true;
    finishOpening();
    // Comes last, so that nothing the steps above have changed leaves the report marked as
    // modified.
    SetModifiedFlag(false, Children::included);
    return success;
}
