#pragma once

#include "export/interface/QPEntries.h"
#include "ktlib/module/KTThreadSafeDLL.h"

// Describes one entry point of a plug-in.
struct QPEntryName {
    enum class Need : bool { optional, required };

    const char* name;
    std::uint32_t operation; // its number in a message to the library's thread
    Need need = Need::required;
};
template <typename Function>
struct QPEntry : QPEntryName {
};

// A plug-in library, which is loaded when it is first called. In thread-safe mode, calls to a library that isn't safe
// on several threads run on a thread of its own.
class ExportPluginLibrary : public KTThreadSafeDLL {
public:
    enum class Threads : bool { one, any };

    ExportPluginLibrary(KTString path, Threads threads)
        : KTThreadSafeDLL(std::move(path))
        , m_threads(threads)
    {
    }

    bool isThreadSafe() const { return m_threads == Threads::any; }
    bool needMarshaling(bool startThread) override
    {
        return !isThreadSafe() && KTThreadSafeDLL::needMarshaling(startThread);
    }

    bool has(const QPEntryName& entry) const { return m_functions.contains(&entry); } // in a library that is loaded

    // Without the library or the entry, a status is `unavailable` and any other result is zero.
    template <typename Result, typename... Arguments>
    Result call(const QPEntry<Result(Arguments...)>& entry, std::type_identity_t<Arguments>... arguments)
    {
        Result result {};
        if constexpr (std::is_same_v<Result, QPStatus>)
            result = QPStatus::unavailable;
        auto work = [&](void* function) {
            result = reinterpret_cast<Result (*)(Arguments...)>(function)(arguments...);
        };
        run(entry, std::ref(work));
        return result;
    }

    // --- For designers
    std::optional<std::vector<std::byte>> serializeOptions(std::uint32_t index, const QPOptions*); // none if it can't

protected:
    using Entries = std::span<const QPEntryName* const>;
    struct Start {
        const QPEntry<QPStatus(std::uint32_t)>& initialize;
        const QPEntry<std::uint16_t()>& getVersion;
        const QPEntry<QPStatus()>& terminate;
        std::span<const std::uint16_t> versions;
        KTCode failure;
    };

    bool findEntries(Entries); // returns false when a required one is missing
    KTCode start(const Start&);
    void uninitializeDLL() override;
    bool onServerThreadMsg(KTServerThreadMessage&) override;

private:
    using Work = std::function<void(void* function)>;
    void run(const QPEntryName&, const Work&);

    const Threads m_threads;
    std::unordered_map<const QPEntryName*, void*> m_functions;
    const QPEntry<QPStatus()>* m_terminate = nullptr;
};

// Formats and destinations have the same entries.
inline constexpr QPEntry<decltype(QPGetOptionForm)> qpGetOptionForm {
    "QPGetOptionForm", 28, QPEntryName::Need::optional};
inline constexpr QPEntry<decltype(QPMarkServerWaits)> qpMarkServerWaits {
    "QPMarkServerWaits", 30, QPEntryName::Need::optional};

namespace qpf {
inline constexpr auto optional = QPEntryName::Need::optional;
inline constexpr QPEntry<decltype(QPFInitializeW)> initialize {"QPFInitializeW", 2};
inline constexpr QPEntry<decltype(QPFTerminateW)> terminate {"QPFTerminateW", 3};
inline constexpr QPEntry<decltype(QPFGetVersionW)> getVersion {"QPFGetVersionW", 4};
inline constexpr QPEntry<decltype(QPFGetFormatVersion)> getFormatVersion {"QPFGetFormatVersion", 5, optional};
inline constexpr QPEntry<decltype(QPFGetExportFormatsW)> getExportFormats {"QPFGetExportFormatsW", 6};
inline constexpr QPEntry<decltype(QPFInitExportFormatW)> initExportFormat {"QPFInitExportFormatW", 7};
inline constexpr QPEntry<decltype(QPFTermExportFormatW)> termExportFormat {"QPFTermExportFormatW", 8};
inline constexpr QPEntry<decltype(QPFEncodeFormatOptionsW)> encodeFormatOptions {"QPFEncodeFormatOptionsW", 9};
inline constexpr QPEntry<decltype(QPFDecodeFormatOptionsW)> decodeFormatOptions {"QPFDecodeFormatOptionsW", 10};
inline constexpr QPEntry<decltype(QPFFreeFormatOptionsW)> freeFormatOptions {"QPFFreeFormatOptionsW", 11};
inline constexpr QPEntry<decltype(QPFStartJobW)> startJob {"QPFStartJobW", 12};
inline constexpr QPEntry<decltype(QPFEndJobW)> endJob {"QPFEndJobW", 13};
inline constexpr QPEntry<decltype(QPFProcessRecordW)> processRecord {"QPFProcessRecordW", 14};
inline constexpr QPEntry<decltype(QPFGetPageNW)> getPageN {"QPFGetPageNW", 15};
inline constexpr QPEntry<decltype(QPFGetPageCountW)> getPageCount {"QPFGetPageCountW", 31, optional};
inline constexpr QPEntry<decltype(QPFGetNPageRangesW)> getNPageRanges {"QPFGetNPageRangesW", 16, optional};
inline constexpr QPEntry<decltype(QPFGetNthPageRangeW)> getNthPageRange {"QPFGetNthPageRangeW", 17, optional};
inline constexpr QPEntry<decltype(QPFPageNeededW)> pageNeeded {"QPFPageNeededW", 18, optional};
inline constexpr QPEntry<decltype(QPFProcessPageW)> processPage {"QPFProcessPageW", 19, optional};
inline constexpr QPEntry<decltype(QPFProcessMemPageW)> processMemPage {"QPFProcessMemPageW", 20, optional};
inline constexpr QPEntry<decltype(QPFProcessPageSectionsW)> processPageSections {
    "QPFProcessPageSectionsW", 29, optional};
inline constexpr QPEntry<decltype(QPFShareFonts)> shareFonts {"QPFShareFonts", 32, optional};
inline constexpr QPEntry<decltype(QPFGetErrorTextW)> getErrorText {"QPFGetErrorTextW", 21};
inline constexpr QPEntry<decltype(QPFProcessRecordExW)> processRecordEx {"QPFProcessRecordExW", 22, optional};
inline constexpr QPEntry<decltype(QPFGetExportJobConfigurationOptions)> getJobConfiguration {
    "QPFGetExportJobConfigurationOptions", 26, optional};
inline constexpr QPEntry<decltype(QPFCallerFreesEncodedOptions)> callerFreesEncodedOptions {
    "QPFCallerFreesEncodedOptions", 23, optional};
inline constexpr QPEntry<decltype(QPFDrawPageW)> drawPage {"QPFDrawPageW", 27, optional};
} // namespace qpf

class ExportFormatLibrary final : public ExportPluginLibrary {
public:
    using ExportPluginLibrary::ExportPluginLibrary;
    ~ExportFormatLibrary() override { unloadDLL(); }

    std::uint16_t getFormatVersion(std::uint32_t formatIndex);
    KTString getErrorText(QPFJob* job) { return call(qpf::getErrorText, job); }

    // --- For designers
    bool canConvertOptionsToString(const QPOptions*);
    std::optional<KTString> optionsToString(std::uint32_t formatIndex, const QPOptions*); // none if it can't
    // These return null if it can't. The others are freed as those of a job are.
    const QPOptions* stringToOptions(std::uint32_t formatIndex, const KTString&);
    const QPOptions* a2wFormatOptions(std::uint32_t formatIndex, const QPOptions* narrow);
    const QPOptions* w2aFormatOptions(std::uint32_t formatIndex, const QPOptions* wide);

private:
    KTCode initializeDLL() override;
};
