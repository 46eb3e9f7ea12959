#include "export/libraries/ExportRegistry.h"

#include "ktlib/base/KTError.h"
#include "messages/output.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <set>

namespace {

struct Registry {
    std::recursive_mutex lock; // also held while a library is loaded
    std::vector<std::unique_ptr<ExportFormatLibrary>> formats;
    std::vector<std::unique_ptr<ExportDestinationLibrary>> destinations;
};

Registry& getRegistry()
{
    static auto& registry = *new Registry; // libraries must not be unloaded by the destructors of a process that ends
    return registry;
}

// Calls `add` with each library that can be loaded. Of libraries with the same key, only the first one counts.
void probeLibraries(std::initializer_list<std::u16string_view> patterns,
    const std::function<void(const std::u16string& path, const plat::Library&, ExportPluginLibrary::Threads)>& add)
{
    std::set<std::u16string> keys;
    for (std::u16string_view pattern : patterns) {
        for (const std::u16string& path : plat::findLibraries(pattern, plat::libraryFolders())) {
            plat::Library probe;
            if (keys.insert(getPluginKey(path)).second && probe.load(path))
                add(path, probe, static_cast<ExportPluginLibrary::Threads>(probe.symbol("QPIsThreadSafe") != nullptr));
        }
    }
}

KTCode loadExportPlugins(Registry& registry)
{
    using Texts = ExportDestinationLibrary::Texts;
    if (!registry.formats.empty())
        return success;
    probeLibraries({u"eqd*.dll"}, [&](const std::u16string& path, const plat::Library& probe, auto threads) {
        bool isWide = probe.symbol("QPDInitializeW");
        if (isWide || probe.symbol("QPDInitialize"))
            registry.destinations.push_back(
                ExportDestinationLibrary::create(path, threads, isWide ? Texts::wide : Texts::narrow));
    });
    probeLibraries(
        {u"vxxf_*.dll", u"eqf*.dll"}, [&](const std::u16string& path, const plat::Library& probe, auto threads) {
            if (probe.symbol("QPFInitializeW"))
                registry.formats.push_back(std::make_unique<ExportFormatLibrary>(path, threads));
        });
    if (!registry.formats.empty() && !registry.destinations.empty())
        return success;
    unloadExportPlugins();
    return KTRStoreError(codes::exportPluginsNotLoaded, KTRStoreError(codes::noExportPlugins));
}

QPList<QPFFormatEntry> getEntries(ExportFormatLibrary& library)
{
    const QPFFormatList* list = library.call(qpf::getExportFormats);
    return list ? list->formats : QPList<QPFFormatEntry>();
}

QPList<QPDDestinationEntry> getEntries(ExportDestinationLibrary& library)
{
    const QPDDestinationList* list = library.getExportDestinations();
    return list ? list->destinations : QPList<QPDDestinationEntry>();
}

// Returns the entries of the library with that key; without a key those of all libraries.
template <typename Found, typename Libraries>
KTResult<std::vector<Found>> collect(Libraries Registry::*libraries, const std::optional<std::u16string>& key)
{
    Registry& registry = getRegistry();
    std::scoped_lock lock(registry.lock);
    TRY(loadExportPlugins(registry));
    std::vector<Found> found;
    for (const auto& library : registry.*libraries) {
        if (key && getPluginKey(library->getModuleName()) != key)
            continue;
        for (const auto* entry : getEntries(*library))
            found.push_back({library.get(), entry});
    }
    return found;
}

template <typename Found, typename Libraries>
KTResult<Found> find(Libraries Registry::*libraries, std::u16string_view name, std::uint32_t index)
{
    auto candidates = collect<Found>(libraries, getPluginKey(name));
    if (candidates.failed())
        return KTRStoreError(
            codes::exportPluginNotFound, KTRStoreError(codes::exportRegistryFailed, candidates.code()));
    for (const Found& candidate : *candidates) {
        if (candidate.entry->index == index)
            return candidate;
    }
    return KTRStoreError(codes::exportPluginNotFound, KTRStoreError(codes::exportFormatUnknown));
}

} // namespace

std::u16string getPluginKey(std::u16string_view libraryName)
{
    static constexpr std::pair<std::u16string_view, std::u16string_view> prefixes[] = {
        {u"vxxf_", u"eqf"}, {u"qpf", u"eqf"}, {u"qpd", u"eqd"}};
    std::u16string key = plat::toLower(plat::splitPath(libraryName).name);
    for (auto [prefix, replacement] : prefixes) {
        if (key.starts_with(prefix))
            return key.replace(0, prefix.size(), replacement);
    }
    return key;
}

KTResult<ExportFormat> findExportFormat(std::u16string_view name, std::uint32_t index)
{
    return find<ExportFormat>(&Registry::formats, name, index);
}

KTResult<ExportDestination> findExportDestination(std::u16string_view name, std::uint32_t index)
{
    return find<ExportDestination>(&Registry::destinations, name, index);
}

KTResult<std::vector<ExportFormat>> getExportFormats() { return collect<ExportFormat>(&Registry::formats, {}); }

KTResult<std::vector<ExportDestination>> getExportDestinations()
{
    return collect<ExportDestination>(&Registry::destinations, {});
}

void unloadExportPlugins()
{
    Registry& registry = getRegistry();
    std::scoped_lock lock(registry.lock);
    registry.formats.clear();
    registry.destinations.clear();
}
