// What waits for a designer of reports: nothing else calls these functions.

#include "export/libraries/ExportRegistry.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFile.h"
#include "messages/output.h"

// --- Options outside a report

template <typename Function>
static Function* findFunction(ExportPluginLibrary& library, const char* name)
{
    return library.loadDLL().succeeded() ? reinterpret_cast<Function*>(library.getFunction(name)) : nullptr;
}

// Asks for the length, and then for the content.
template <typename Content, typename Call>
static std::optional<Content> readOptions(Call call)
{
    Content content;
    std::uint32_t length = 0;
    if (call(nullptr, 0, &length) != QPStatus::ok)
        return {};
    content.resize(length);
    if (call(content.data(), length, &length) != QPStatus::ok || length > content.size())
        return {};
    content.resize(length);
    return content;
}

std::optional<std::vector<std::byte>> ExportPluginLibrary::serializeOptions(
    std::uint32_t index, const QPOptions* options)
{
    using Function = decltype(QPSerializeOptions);
    const bool isFormat = dynamic_cast<ExportFormatLibrary*>(this) != nullptr;
    Function* serialize = findFunction<Function>(*this, isFormat ? "QPFSerializeOptions" : "QPDSerializeOptions");
    if (!serialize)
        serialize = findFunction<Function>(*this, "QPSerializeOptions");
    if (!serialize)
        return {};
    return readOptions<std::vector<std::byte>>([=](void* bytes, std::uint32_t capacity, std::uint32_t* length) {
        return serialize(index, options, bytes, capacity, length);
    });
}

bool ExportFormatLibrary::canConvertOptionsToString(const QPOptions* options)
{
    auto* convert = findFunction<decltype(QPFOptionsToString)>(*this, "QPFOptionsToString");
    std::uint32_t length = 0;
    return convert && convert(options, 0, nullptr, 0, &length) != QPStatus::notImplemented;
}

std::optional<KTString> ExportFormatLibrary::optionsToString(std::uint32_t formatIndex, const QPOptions* options)
{
    auto* convert = findFunction<decltype(QPFOptionsToString)>(*this, "QPFOptionsToString");
    if (!convert)
        return {};
    return readOptions<std::u16string>([=](char16_t* text, std::uint32_t capacity, std::uint32_t* length) {
        return convert(options, formatIndex, text, capacity, length);
    });
}

const QPOptions* ExportFormatLibrary::stringToOptions(std::uint32_t formatIndex, const KTString& text)
{
    auto* convert = findFunction<decltype(QPFStringToOptions)>(*this, "QPFStringToOptions");
    const QPOptions* options = nullptr;
    return convert && convert(formatIndex, text.c_str(), &options) == QPStatus::ok ? options : nullptr;
}

static const QPOptions* convertFormatOptions(
    ExportFormatLibrary& library, const std::string& entry, std::uint32_t formatIndex, const QPOptions* options)
{
    const QPOptions* converted = nullptr;
    QPStatus status = QPStatus::notImplemented;
    if (auto* indexed = findFunction<decltype(QPFA2WFormatOptionsEx)>(library, (entry + "Ex").c_str()))
        status = indexed(formatIndex, options, &converted);
    else if (auto* plain = findFunction<decltype(QPFA2WFormatOptions)>(library, entry.c_str()))
        status = plain(options, &converted);
    return status <= QPStatus::ok ? converted : nullptr;
}

const QPOptions* ExportFormatLibrary::a2wFormatOptions(std::uint32_t formatIndex, const QPOptions* narrow)
{
    return convertFormatOptions(*this, "QPFA2WFormatOptions", formatIndex, narrow);
}

const QPOptions* ExportFormatLibrary::w2aFormatOptions(std::uint32_t formatIndex, const QPOptions* wide)
{
    return convertFormatOptions(*this, "QPFW2AFormatOptions", formatIndex, wide);
}

// --- The registry

KTResult<ExportDiskDestination> prepareDiskDestination(const KTString& path)
{
    KTResult<ExportDestination> disk = findExportDestination(u"eqddisk.dll", 0);
    if (disk.failed())
        return KTRStoreError(codes::diskDestinationFailed, KTRStoreError(codes::exportRegistryFailed, disk.code()));
    ExportDiskDestination result {*disk};
    if (path.isEmpty())
        return result;
    if (KTFile::Exists(path))
        return KTRStoreError(codes::diskDestinationFailed, KTRStoreError(codes::exportFileExists));
    result.options = std::make_unique<QPDDiskOptions>();
    result.options->path = path.c_str();
    return result;
}
