#include "main/PictureFetch.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTUrl.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/files/KTFile.h"
#include "main/OptionGroups.h"
#include "messages/host.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "platform/system/Library.h"
#include "platform/system/OutsideNames.h"

#include <curl/curl.h>

using Bytes = std::vector<std::byte>;

static std::uint64_t getSizeLimit()
{
    return static_cast<std::uint64_t>(std::max(getFormatOptionGroup().maxPictureMegabytes, 0)) << 20;
}

// --- Files

static KTResult<KTString> resolvePicturePath(const KTString& path, KTDoc* document)
{
    if (plat::isAbsolutePath(path))
        return path;
    if (!document)
        return KTRStoreError(codes::notSupported);
    const plat::PathParts report = plat::splitPath(document->getMainDocument().getPathName());
    return KTString(report.drive + report.folder) + path;
}

static KTResult<Bytes> readPictureFile(const KTString& path)
{
    if (!plat::refuseOutside(plat::Outside::file, plat::NamedBy::report, path).empty())
        return KTRStoreError(codes::invalidFileHandle);
    KTFile file;
    TRY(file.open(path, plat::access::read | plat::access::denyNone));
    const std::uint64_t length = file.getLength();
    if (length == 0)
        return KTRStoreError(codes::invalidFileHandle);
    if (length > getSizeLimit())
        return KTRStoreError(codes::memoryFull);
    Bytes bytes(length);
    TRY(file.read(bytes.data(), bytes.size()));
    return bytes;
}

// --- URLs

std::string normaliseURL(std::u16string_view url)
{
    constexpr std::string_view forbidden = "\"<>\\^`{|}";
    const std::string text = plat::toUtf8(url);
    auto isHexDigitAt = [&](std::size_t i) { return i < text.size() && plat::hexDigit(text[i]) >= 0; };

    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        const bool isLonePercent = byte == '%' && !(isHexDigitAt(i + 1) && isHexDigitAt(i + 2));
        if (byte > ' ' && byte < 0x7F && !isLonePercent && forbidden.find(text[i]) == forbidden.npos) {
            result += text[i];
            continue;
        }
        plat::appendPercentEncoded(result, byte);
    }
    return result;
}

static KTCode curlCodeToEngineError(CURLcode code)
{
    switch (code) {
    case CURLE_OK:
        return success;
    case CURLE_UNSUPPORTED_PROTOCOL:
    case CURLE_URL_MALFORMAT:
    case CURLE_NOT_BUILT_IN:
        return KTRStoreError(codes::curlBadUrl);
    case CURLE_FAILED_INIT:
    case CURLE_FUNCTION_NOT_FOUND:
        return KTRStoreError(codes::curlInitFailed);
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_PARTIAL_FILE:
    case CURLE_HTTP_RETURNED_ERROR:
    case CURLE_READ_ERROR:
    case CURLE_OPERATION_TIMEDOUT:
    case CURLE_BAD_DOWNLOAD_RESUME:
    case CURLE_FILE_COULDNT_READ_FILE:
    case CURLE_INTERFACE_FAILED:
    case CURLE_TOO_MANY_REDIRECTS:
    case CURLE_GOT_NOTHING:
    case CURLE_RECV_ERROR:
    case CURLE_BAD_CONTENT_ENCODING:
        return KTRStoreError(codes::curlNetworkError);
    case CURLE_WRITE_ERROR:
    case CURLE_ABORTED_BY_CALLBACK:
    case CURLE_FILESIZE_EXCEEDED:
        return KTRStoreError(codes::memoryFull);
    case CURLE_OUT_OF_MEMORY:
        throw std::bad_alloc();
    default:
        return KTRStoreError(codes::curlInternalError);
    }
}

namespace {

// Most reports need no network, so libcurl and its many dependencies are loaded on first use.
struct CurlLibrary {
    plat::Library library;
    decltype(&curl_global_init) globalInit = nullptr;
    decltype(&curl_easy_init) init = nullptr;
    decltype(&curl_easy_setopt) setOption = nullptr;
    decltype(&curl_easy_perform) perform = nullptr;
    decltype(&curl_easy_cleanup) cleanUp = nullptr;

    KTCode load();
};

} // namespace

KTCode CurlLibrary::load()
{
    if (!library.loadFromSystem("libcurl.so.4") && !library.loadFromSystem("libcurl-gnutls.so.4"))
        return KTRStoreError(codes::curlNotFound);
    const bool isBound = library.bind(globalInit, "curl_global_init") && library.bind(init, "curl_easy_init")
        && library.bind(setOption, "curl_easy_setopt") && library.bind(perform, "curl_easy_perform")
        && library.bind(cleanUp, "curl_easy_cleanup");
    return isBound ? curlCodeToEngineError(globalInit(CURL_GLOBAL_ALL)) : KTRStoreError(codes::curlLoadFailed);
}

static KTResult<const CurlLibrary*> initCurlOnce()
{
    static std::mutex lock;
    static const CurlLibrary* started; // never unloaded, since its TLS library registers handlers with the process
    const std::scoped_lock guard(lock);
    if (!started) {
        auto curl = std::make_unique<CurlLibrary>();
        TRY(curl->load());
        started = curl.release();
    }
    return started;
}

namespace {

struct Received {
    Bytes bytes;
    bool lacksMemory = false;
};

} // namespace

// Returning less than was given makes libcurl stop with a write error.
static std::size_t appendReceived(char* data, std::size_t size, std::size_t count, void* buffer) noexcept
{
    auto& [bytes, lacksMemory] = *static_cast<Received*>(buffer);
    const auto received = std::as_bytes(std::span(data, size * count));
    try {
        if (bytes.size() + received.size() > getSizeLimit())
            return 0;
        bytes.insert(bytes.end(), received.begin(), received.end());
        return received.size();
    } catch (const std::bad_alloc&) {
        lacksMemory = true;
        return 0;
    }
}

static int askWhetherCancelled(void* isCancelled, curl_off_t, curl_off_t, curl_off_t, curl_off_t) noexcept
{
    return (*static_cast<const std::function<bool()>*>(isCancelled))() ? 1 : 0;
}

static KTResult<Bytes> fetchURL(const KTString& url, const std::function<bool()>& isCancelled)
{
    const CurlLibrary& curl = *TRY(initCurlOnce());
    Received received;
    const std::unique_ptr<CURL, decltype(curl.cleanUp)> request(curl.init(), curl.cleanUp);
    if (!request)
        return curlCodeToEngineError(CURLE_FAILED_INIT);

    auto set = [&](CURLoption option, auto value) {
        return curlCodeToEngineError(curl.setOption(request.get(), option, value));
    };
    constexpr const char* protocols = "http,https";
    constexpr long on = 1, mostRedirects = 10;
    TRY(set(CURLOPT_URL, normaliseURL(url).c_str()));
    TRY(set(CURLOPT_WRITEFUNCTION, appendReceived));
    TRY(set(CURLOPT_WRITEDATA, &received));
    TRY(set(CURLOPT_USERAGENT, "libcurl-agent/1.0"));
    TRY(set(CURLOPT_NOSIGNAL, on));
    TRY(set(CURLOPT_FAILONERROR, on));
    TRY(set(CURLOPT_FOLLOWLOCATION, on));
    TRY(set(CURLOPT_MAXREDIRS, mostRedirects));
    TRY(set(CURLOPT_PROTOCOLS_STR, protocols));
    TRY(set(CURLOPT_REDIR_PROTOCOLS_STR, protocols));
    constexpr long longestWait = 30; // seconds, for a connection and for the next byte
    constexpr long longestTransfer = 60;
    TRY(set(CURLOPT_TIMEOUT, longestTransfer));
    TRY(set(CURLOPT_CONNECTTIMEOUT, longestWait));
    TRY(set(CURLOPT_LOW_SPEED_LIMIT, on));
    TRY(set(CURLOPT_LOW_SPEED_TIME, longestWait));
    if (isCancelled) {
        constexpr long off = 0;
        TRY(set(CURLOPT_NOPROGRESS, off));
        TRY(set(CURLOPT_XFERINFOFUNCTION, askWhetherCancelled));
        TRY(set(CURLOPT_XFERINFODATA, &isCancelled));
    }
    const CURLcode result = curl.perform(request.get());
    if (received.lacksMemory)
        throw std::bad_alloc();
    TRY(curlCodeToEngineError(result));
    return std::move(received.bytes);
}

KTResult<Bytes> fetchPicture(const KTString& location, KTDoc* document, const std::function<bool()>& isCancelled)
{
    if (IsURLPathName(location)) {
        if (!plat::refuseOutside(plat::Outside::address, plat::NamedBy::report, location).empty())
            return KTRStoreError(codes::curlBadUrl);
        return fetchURL(location, isCancelled);
    }
    return readPictureFile(TRY(resolvePicturePath(location, document)));
}
