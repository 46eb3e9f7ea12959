#include "ktlib/base/KTError.h"

#include "messages/automation.h"
#include "messages/database.h"
#include "messages/definition.h"
#include "messages/document.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "messages/pages.h"
#include "platform/com/Exceptions.h"
#include "platform/system/Log.h"
#include "platform/threads/JobLimit.h"

#include <new>
#include <ranges>

namespace {

// A caller that fails, cleans up with calls that fail too, and drops those failures again must still find its
// own. So chains stack; the last one is current.
constexpr std::size_t maxChains = 8;

std::vector<KTErrorChain>& chains()
{
    static thread_local std::vector<KTErrorChain> kept = [] {
        std::vector<KTErrorChain> result;
        result.reserve(maxChains + 1);
        return result;
    }();
    return kept;
}

// This entry is used when there is no memory left for an entry.
const std::shared_ptr<const KTErrorInfo>& memoryFullEntry()
{
    static const std::shared_ptr<const KTErrorInfo> entry =
        std::make_shared<KTErrorInfo>(codes::memoryFull, nullptr, KTString(), std::source_location::current());
    return entry;
}
[[maybe_unused]] const auto& madeWhileMemoryIsThere = memoryFullEntry();

// The newest chain that begins with the code, or an empty one.
KTErrorChain findChain(KTCode firstCode)
{
    auto& kept = chains();
    auto found = std::find_if(
        kept.rbegin(), kept.rend(), [&](const KTErrorChain& chain) { return chain.getFirstCode() == firstCode; });
    return found == kept.rend() ? KTErrorChain() : *found;
}

// Makes the chain current. It takes the place of the one that it continues.
void pushChain(KTErrorChain chain)
{
    auto& kept = chains();
    if (const auto& continued = chain.getNewest()->getPrevious())
        std::erase_if(kept, [&](const KTErrorChain& other) { return other.getNewest() == continued; });
    kept.push_back(std::move(chain));
    if (kept.size() > maxChains)
        kept.erase(kept.begin());
}

} // namespace

KTErrorInfo::KTErrorInfo(
    KTCode code, std::shared_ptr<const KTErrorInfo> previous, KTString argument, std::source_location location)
    : m_code(code)
    , m_argument(std::move(argument))
    , m_previous(std::move(previous))
    , m_location(location)
{
}

KTString KTErrorInfo::getText() const
{
    const KTString text = KTString::fromMessage(m_code, {m_argument.view()});
    constexpr std::u16string_view withoutFile = u"Error in File :\n"; // of a report that was never saved, for instance
    return m_argument.isEmpty() && text.view().starts_with(withoutFile)
        ? text.mid(static_cast<std::int32_t>(withoutFile.size()))
        : text;
}

KTString KTErrorInfo::getPlace() const { return getText().isEmpty() ? m_argument : KTString(); }

KTCode KTErrorChain::getFirstCode() const { return m_newest ? m_newest->getCode() : success; }

bool KTErrorChain::contains(KTCode code) const
{
    const KTErrorInfo* entry = m_newest.get();
    while (entry && entry->getCode() != code)
        entry = entry->getPrevious().get();
    return entry != nullptr;
}

KTString KTErrorChain::getFirstErrorString() const { return m_newest ? m_newest->getText() : KTString(); }

// These texts say that something failed, but not why.
static bool leavesReasonOpen(KTCode code)
{
    return code == codes::fieldObjectFormattingFailed || code == codes::blobFieldFormattingFailed;
}

// After these texts, that of the cause is needed too.
static bool isCompletedByCause(KTCode code)
{
    return code == codes::savedDataIncomplete || code == codes::retrieveDataFailed || code == codes::resultFieldsMissing
        || code == codes::errorCallingCustomFunction || code == codes::sqlExpressionInvalid
        || code == codes::olapCubeUnavailable || code == codes::olapConnectionFailed
        || code == codes::olapMetaDataFailed || code == codes::olapCellDataFailed || code == codes::invalidSection;
}

void KTErrorChain::findErrorCode(KTCode& code, KTString& text) const
{
    code = getFirstCode();
    text.clear();
    std::vector<KTString> places;
    bool needsCause = true;
    for (const KTErrorInfo* entry = m_newest.get(); entry && needsCause; entry = entry->getPrevious().get()) {
        if (KTString place = entry->getPlace(); !place.isEmpty()) {
            places.push_back(std::move(place));
            if (entry->getPrevious() && entry->getPrevious()->getCode() == entry->getCode())
                continue; // it only adds the place
        }
        KTString found = entry->getText();
        if (found.isEmpty() || text.view().find(found) != std::u16string_view::npos)
            continue;
        if (text.isEmpty() || leavesReasonOpen(code)) {
            code = entry->getCode();
            text = std::move(found);
        } else {
            text += u"\n" + plat::cleanLogText(found); // a driver's text may quote the logon
        }
        needsCause = leavesReasonOpen(entry->getCode()) || isCompletedByCause(entry->getCode());
    }
    if (text.isEmpty())
        return;
    for (const KTString& place : places | std::views::reverse) {
        if (text.find(place) == KTString::notFound)
            text += u"\n" + place;
    }
}

KTCode KTRStoreError(KTCode code, KTCode cause, const KTString& argument, std::source_location location)
{
    try {
        std::shared_ptr<const KTErrorInfo> previous;
        if (cause.failed()) {
            previous = findChain(cause).getNewest();
            if (!previous)
                previous = std::make_shared<KTErrorInfo>(cause, nullptr, KTString(), location);
        }
        pushChain(KTErrorChain(std::make_shared<KTErrorInfo>(code, std::move(previous), argument, location)));
    } catch (const std::bad_alloc&) {
        pushChain(KTErrorChain(memoryFullEntry()));
    }
    return code;
}

namespace {

class PlacedErrorInfo final : public KTErrorInfo {
public:
    using KTErrorInfo::KTErrorInfo;
    KTString getPlace() const override { return getArgument(); }
};

} // namespace

KTCode KTRStoreErrorAt(const KTString& place, KTCode code, KTCode cause, std::source_location location)
{
    if (place.isEmpty() && code == cause)
        return code; // an entry without a place would only hide the one that tells more
    std::shared_ptr<const KTErrorInfo> previous = cause.failed() ? findChain(cause).getNewest() : nullptr;
    return KTRStoreError(std::make_shared<PlacedErrorInfo>(code, std::move(previous), place, location));
}

KTCode KTRStoreError(std::shared_ptr<const KTErrorInfo> entry)
{
    KTCode code = entry->getCode();
    pushChain(KTErrorChain(std::move(entry)));
    return code;
}

void KTRIgnoreError()
{
    if (!chains().empty())
        chains().pop_back();
}

KTErrorChain GetKTErrorChain() { return chains().empty() ? KTErrorChain() : chains().back(); }

KTErrorChain GetKTErrorChain(KTCode code)
{
    KTErrorChain chain = findChain(code);
    if (!chain.isEmpty())
        return chain;
    return KTErrorChain(std::make_shared<KTErrorInfo>(code, nullptr, KTString(), std::source_location::current()));
}

void SetKTErrorChain(const KTErrorChain& chain)
{
    if (chain.isEmpty()) {
        chains().clear();
        return;
    }
    // One that is kept already moves to the front.
    std::erase_if(chains(), [&](const KTErrorChain& kept) { return kept.getNewest() == chain.getNewest(); });
    pushChain(chain);
}

KTCode FileErrorFromCause(plat::FileCause cause)
{
    if (cause == plat::FileCause::none)
        cause = plat::FileCause::general;
    return KTCode(codes::dosError.value() - 1 + static_cast<std::uint32_t>(cause));
}

KTCode FileErrorFromHRESULT(plat::HResult result)
{
    if (result == plat::STG_E_FILENOTFOUND || result == plat::STG_E_PATHNOTFOUND || result == plat::STG_E_INVALIDNAME)
        return codes::fileNotFound;
    if (result == plat::STG_E_TOOMANYOPENFILES)
        return codes::tooManyOpenFiles;
    if (result == plat::STG_E_ACCESSDENIED || result == plat::E_ACCESSDENIED)
        return codes::accessDenied;
    if (result == plat::STG_E_DOCFILECORRUPT)
        return codes::invalidFileHandle;
    if (result == plat::STG_E_LOCKVIOLATION)
        return codes::fileInUse; // for every kind of sharing conflict
    if (result == plat::STG_E_NOTCURRENT)
        return codes::fileHasChanged;
    if (result == plat::STG_E_MEDIUMFULL)
        return codes::diskFull;
    if (result == plat::E_OUTOFMEMORY)
        return codes::memoryFull;
    return codes::dosError;
}

namespace {

class ErrorInfoWithText final : public KTErrorInfo {
public:
    using KTErrorInfo::KTErrorInfo;
    KTString getText() const override { return getArgument(); }
};

} // namespace

KTCode KTRStoreErrorText(KTCode code, const KTString& text, std::source_location location)
{
    return KTRStoreError(std::make_shared<ErrorInfoWithText>(code, nullptr, text, location));
}

KTCode KTRStoreException(std::source_location location)
try {
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return KTRStoreError(codes::memoryFull, {}, {}, location);
    } catch (const plat::FileException& exception) {
        return KTRStoreErrorAt(exception.fileName, FileErrorFromCause(exception.cause), {}, location);
    } catch (const plat::OleException& exception) {
        const KTCode code =
            exception.result == plat::E_ABORT ? KTCode(codes::userCancelled) : FileErrorFromHRESULT(exception.result);
        return KTRStoreError(code, {}, {}, location);
    } catch (const plat::JobCancelled&) {
        return KTRStoreError(codes::userCancelled, {}, {}, location);
    } catch (const std::exception& exception) {
        return KTRStoreErrorText(codes::dosError, KTString::fromUtf8(exception.what()), location);
    } catch (...) {
        return KTRStoreError(codes::dosError, {}, {}, location);
    }
} catch (const std::bad_alloc&) { // Another exception has a text, for which there was no memory.
    return KTRStoreError(codes::memoryFull, {}, {}, location);
}
