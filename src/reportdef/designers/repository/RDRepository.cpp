/*
 * Holds the process's repository and turns the component's results into the engine's codes.
 * Callers get a shared pointer, work with it outside the lock and pass each result to
 * storeRepositoryError, which maps it and adds the description from the thread's error
 * information. That must happen on the calling thread, before another call can replace the
 * information.
 */
#include "reportdef/designers/repository/RDRepository.h"

#include "ktlib/base/KTError.h"
#include "messages/document.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "platform/com/ErrorInfo.h"

static std::mutex repositoryMutex; // guards the next one
static std::shared_ptr<RDRepository> processRepository;

void setRepository(std::shared_ptr<RDRepository> repository)
{
    const std::lock_guard lock(repositoryMutex);
    // Swapping leaves the old repository in the parameter, which outlives the lock. Its destructor
    // thus runs with the mutex free and may call back into these functions.
    processRepository.swap(repository);
}

KTResult<std::shared_ptr<RDRepository>> getRepositoryInterface()
{
    const std::lock_guard lock(repositoryMutex);
    if (!processRepository)
        return KTRStoreError(codes::repositoryMissing);
    // The copy is made under the lock and keeps the repository alive for the caller even if
    // setRepository replaces it meanwhile.
    return processRepository;
}

KTCode mapRepositoryResult(plat::HResult result)
{
    // The component's own results are counted from this one.
    constexpr std::uint32_t first = 0x80047000;
    // Unsigned arithmetic wraps, so results below the first one get distinct large offsets and fit
    // in the same table. 0x80047012 gives 18, a failed connection, while E_NOTIMPL, 0x80004001,
    // gives 0xFFFBD001.
    constexpr auto offsetOf = [](auto value) { return static_cast<std::uint32_t>(value) - first; };
    static const std::pair<KTCode, std::vector<std::uint32_t>> rows[] = {
        {success, {13}},
        {codes::notImplemented, {offsetOf(plat::E_NOTIMPL)}},
        {codes::memoryFull, {offsetOf(plat::E_OUTOFMEMORY)}},
        {codes::notSupported, {offsetOf(plat::E_UNEXPECTED)}},
        {codes::repositoryMissing, {offsetOf(plat::E_ACCESSDENIED)}},
        {codes::repositoryAborted, {offsetOf(plat::E_ABORT)}},
        {codes::repositoryInternalError,
            {0, 5, 7, 8, 9, 12, 15, 17, 21, 22, 38, 41, 44, 45, 48, 51, 52, 53, 64, 65, 68, 70, 72, 73, 74}},
        {codes::repositoryConnectionFailed, {18, 19, 75}},
        {codes::repositoryObjectError, {1, 2, 6, 10, 16, 20, 23, 24, 28, 30, 32, 37, 40, 47, 50, 54, 56, 57}},
        {codes::repositoryAccessError,
            {offsetOf(0x8002702A), offsetOf(0x8002702B), 3, 4, 11, 14, 25, 26, 27, 29, 31, 33, 35, 39, 49, 55}},
        {codes::repositoryRequestError, {34, 36, 46, 66, 67, 69}},
    };
    if (!plat::failed(result))
        return success;
    for (const auto& [code, offsets] : rows) {
        if (std::ranges::count(offsets, offsetOf(result)) > 0)
            return code;
    }
    return codes::repositoryFailed;
}

KTCode storeRepositoryError(plat::HResult result)
{
    const KTCode code = mapRepositoryResult(result);
    // Asks the mapped code, not the result: offset 13 is a failing result that the table counts as
    // success.
    if (code.succeeded())
        return success;
    plat::Bstr description;
    plat::Bstr source;
    if (const plat::Ref<plat::IErrorInfo> info = plat::getErrorInfo()) {
        (void)info->getDescription(description);
        (void)info->getSource(source);
    }
    KTString message = description.view();
    // The source is added only to an existing description, as in "Disk full (Store)". Alone it
    // would tell the user nothing.
    if (!message.isEmpty() && !source.view().empty())
        message += KTString(u" (") + source.view() + u")";
    return KTRStoreError(code, {}, message);
}
