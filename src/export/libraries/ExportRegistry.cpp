#include "export/libraries/ExportRegistry.h"

#include "ktlib/base/KTError.h"
#include "messages/output.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <set>

namespace {

// Returns null if the library isn't a plug-in of that kind.
template <typename Library>
std::unique_ptr<Library> createLibrary(const std::u16string& path, const plat::Library& probe)
{
    using Texts = ExportDestinationLibrary::Texts;
    const auto threads = static_cast<ExportPluginLibrary::Threads>(probe.symbol("QPIsThreadSafe") != nullptr);
    if constexpr (std::same_as<Library, ExportFormatLibrary>)
        return probe.symbol("QPFInitializeW") ? std::make_unique<Library>(path, threads) : nullptr;
    else if (probe.symbol("QPDInitializeW"))
        return Library::create(path, threads, Texts::wide);
    else
        return probe.symbol("QPDInitialize") ? Library::create(path, threads, Texts::narrow) : nullptr;
}

// A file with the name of a plug-in. It is opened only when it is asked for, since an export needs just two.
template <typename Library>
class PluginFile {
public:
    explicit PluginFile(std::u16string path)
        : m_path(std::move(path))
    {
    }

    std::u16string getKey() const { return getPluginKey(m_path); }
    Library* getLibrary() // null if it can't be used
    {
        // One that can't be loaded is tried again the next time, since memory may have run out.
        if (plat::Library probe; !m_isProbed && probe.load(m_path)) {
            m_library = createLibrary<Library>(m_path, probe);
            m_isProbed = true;
        }
        return m_library.get();
    }

private:
    std::u16string m_path;
    std::unique_ptr<Library> m_library;
    bool m_isProbed = false;
};

struct Registry {
    std::recursive_mutex lock; // also held while a library is loaded
    std::vector<PluginFile<ExportFormatLibrary>> formats;
    std::vector<PluginFile<ExportDestinationLibrary>> destinations;
    std::map<std::u16string, ExportFormat> formatItems;
    std::map<std::u16string, ExportDestination> destinationItems;
};

Registry& getRegistry()
{
    static auto& registry = *new Registry; // libraries must not be unloaded by the destructors of a process that ends
    return registry;
}

// Of libraries with the same key, only the first one counts.
template <typename Files>
void findPluginFiles(Files& files, std::initializer_list<std::u16string_view> patterns)
{
    if (!files.empty())
        return;
    Files found;
    std::set<std::u16string> keys;
    for (const std::u16string_view pattern : patterns) {
        for (const std::u16string& path : plat::findLibraries(pattern, plat::libraryFolders())) {
            if (keys.insert(getPluginKey(path)).second)
                found.emplace_back(path);
        }
    }
    files = std::move(found);
}

KTCode findExportPlugins(Registry& registry)
{
    findPluginFiles(registry.destinations, {u"eqd*.dll"});
    findPluginFiles(registry.formats, {u"vxxf_*.dll", u"eqf*.dll"});
    auto isUsable = [](auto& file) { return file.getLibrary() != nullptr; };
    if (std::ranges::any_of(registry.formats, isUsable) && std::ranges::any_of(registry.destinations, isUsable))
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
    const std::scoped_lock lock(registry.lock);
    TRY(findExportPlugins(registry));
    std::vector<Found> found;
    for (auto& file : registry.*libraries) {
        auto* library = !key || file.getKey() == key ? file.getLibrary() : nullptr;
        if (!library)
            continue;
        for (const auto* entry : getEntries(*library))
            found.push_back({library, entry});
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

template <typename Found>
static bool registerItem(std::map<std::u16string, Found> Registry::*items, const char16_t* name, const Found& item)
{
    Registry& registry = getRegistry();
    const std::scoped_lock lock(registry.lock);
    return (registry.*items).emplace(name, item).second;
}

bool registerFormatItem(const char16_t* name, const ExportFormat& item)
{
    return registerItem(&Registry::formatItems, name, item);
}

bool registerDestinationItem(const char16_t* name, const ExportDestination& item)
{
    return registerItem(&Registry::destinationItems, name, item);
}

std::map<std::u16string, ExportFormat> getFormatItems()
{
    const std::scoped_lock lock(getRegistry().lock);
    return getRegistry().formatItems;
}

std::map<std::u16string, ExportDestination> getDestinationItems()
{
    const std::scoped_lock lock(getRegistry().lock);
    return getRegistry().destinationItems;
}

void unloadExportPlugins()
{
    Registry& registry = getRegistry();
    const std::scoped_lock lock(registry.lock);
    registry.formatItems.clear();
    registry.destinationItems.clear();
    registry.formats.clear();
    registry.destinations.clear();
}
