#include "export/libraries/ExportDestinationLibrary.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/locale/CodePages.h"

namespace {

// --- Copies of records in the other form

const char* convert(ExportArena& arena, const char16_t* text)
{
    return text ? arena.copyText(plat::toNarrow(text)) : nullptr;
}

const char16_t* convert(ExportArena& arena, const char* text)
{
    return text ? arena.copyText(plat::fromNarrow(text)) : nullptr;
}

const QPDDestinationEntry* convert(ExportArena& arena, const QPDDestinationEntryOf<char>* entry)
{
    auto& copy = arena.make<QPDDestinationEntry>();
    copy.name = convert(arena, entry->name);
    copy.index = entry->index;
    copy.description = convert(arena, entry->size >= sizeof *entry && entry->description ? entry->description : "");
    return &copy;
}

const QPDOutputFileRecordOf<char>* convert(ExportArena& arena, const QPDOutputFileRecord* file)
{
    auto& copy = arena.make<QPDOutputFileRecordOf<char>>();
    copy.isNamed = file->isNamed;
    copy.name = convert(arena, file->name);
    std::ranges::transform(file->descriptions, copy.descriptions, [&](auto* text) { return convert(arena, text); });
    copy.exportFolder = convert(arena, file->exportFolder);
    copy.suggestedName = convert(arena, file->suggestedName);
    copy.extension = convert(arena, file->extension);
    return &copy;
}

template <typename Element>
auto convert(ExportArena& arena, const QPList<Element>& list)
{
    return arena.makeList(list, [&](const Element* element) { return convert(arena, element); });
}

const QPDJobRecordOf<char>* convert(ExportArena& arena, const QPDJobRecord* job)
{
    auto& copy = arena.make<QPDJobRecordOf<char>>();
    copy.formatIndex = job->formatIndex;
    copy.formatJob = job->formatJob;
    copy.files = convert(arena, job->files);
    copy.documentName = convert(arena, job->documentName);
    copy.title = convert(arena, job->title);
    copy.comments = convert(arena, job->comments);
    return &copy;
}

// --- The library

template <typename Char>
class DestinationLibrary final : public ExportDestinationLibrary {
    static constexpr bool isWide = std::is_same_v<Char, char16_t>;
    static constexpr const char* pick(const char* wide, const char* narrow) { return isWide ? wide : narrow; }
    static constexpr auto optional = QPEntryName::Need::optional;

    static constexpr QPEntry<decltype(QPDInitializeW)> initialize {pick("QPDInitializeW", "QPDInitialize"), 2};
    static constexpr QPEntry<decltype(QPDTerminateW)> terminate {pick("QPDTerminateW", "QPDTerminate"), 3};
    static constexpr QPEntry<decltype(QPDGetVersionW)> getVersion {pick("QPDGetVersionW", "QPDGetVersion"), 4};
    static constexpr QPEntry<const QPDDestinationListOf<Char>*()> getDestinations {
        pick("QPDGetExportDestinationsW", "QPDGetExportDestinations"), 5};
    static constexpr QPEntry<QPStatus(std::uint32_t, std::uint32_t, const QPOptions*, const QPDJobRecordOf<Char>*,
        QPDJob**, const QPDDestinationJobInfoOf<Char>**)>
        initJob {pick("QPDInitExportDestinationW", "QPDInitExportDestination"), 6};
    static constexpr QPEntry<decltype(QPDTermExportDestinationW)> termJob {
        pick("QPDTermExportDestinationW", "QPDTermExportDestination"), 7};
    static constexpr QPEntry<decltype(QPDEncodeDestinationOptionsW)> encodeOptions {
        pick("QPDEncodeDestinationOptionsW", "QPDEncodeDestinationOptions"), 8};
    static constexpr QPEntry<decltype(QPDDecodeDestinationOptionsW)> decodeOptions {
        pick("QPDDecodeDestinationOptionsW", "QPDDecodeDestinationOptions"), 9};
    static constexpr QPEntry<decltype(QPDFreeDestinationOptionsW)> freeOptions {
        pick("QPDFreeDestinationOptionsW", "QPDFreeDestinationOptions"), 10};
    static constexpr QPEntry<QPStatus(QPDJob*, const QPDExportRecordOf<Char>*)> deliver {
        pick("QPDExportToDestinationW", "QPDExportToDestination"), 11};
    static constexpr QPEntry<const Char*(QPDJob*)> errorText {pick("QPDGetErrorTextW", "QPDGetErrorText"), 12};

    using PlainConversion = QPEntry<decltype(QPDA2WDestinationOptions)>;
    using IndexedConversion = QPEntry<decltype(QPDA2WDestinationOptionsEx)>;
    static constexpr PlainConversion widen {"QPDA2WDestinationOptions", 13, optional};
    static constexpr IndexedConversion widenIndexed {"QPDA2WDestinationOptionsEx", 13, optional};
    static constexpr PlainConversion narrow {"QPDDestinationOptionsW2A", 14, optional};
    static constexpr IndexedConversion narrowIndexed {"QPDW2ADestinationOptionsEx", 14, optional};

public:
    using ExportDestinationLibrary::ExportDestinationLibrary;
    ~DestinationLibrary() override { unloadDLL(); }

    const QPDDestinationList* getExportDestinations() override
    {
        if constexpr (isWide) {
            return call(getDestinations);
        } else {
            if (const auto* list = m_destinations ? nullptr : call(getDestinations))
                m_destinations = QPDDestinationList {.destinations = convert(m_arena, list->destinations)};
            return m_destinations ? &*m_destinations : nullptr;
        }
    }

    QPStatus initExportDestination(std::uint32_t parentWindow, std::uint32_t index, const QPOptions* options,
        const QPDJobRecord& record, QPDJob*& job, const QPDDestinationJobInfo*& info, ExportArena& arena) override
    {
        if constexpr (isWide) {
            return call(initJob, parentWindow, index, options, &record, &job, &info);
        } else {
            const auto* narrowRecord = convert(arena, &record);
            const QPOptions* converted = nullptr;
            if (options && !convertOptions(narrow, narrowIndexed, index, options, converted))
                return QPStatus::badArgument;
            const QPDDestinationJobInfoOf<char>* given = nullptr;
            const QPStatus status =
                call(initJob, parentWindow, index, converted ? converted : options, narrowRecord, &job, &given);
            if (converted)
                call(freeOptions, index, converted);
            if (status == QPStatus::ok && given) {
                KTAtEnd endJob([&] { call(termJob, job, true); });
                auto& copy = arena.make<QPDDestinationJobInfo>();
                copy.fileNames = convert(arena, given->fileNames);
                copy.streams = given->streams;
                info = &copy;
                endJob.dismiss();
            }
            return status;
        }
    }

    QPStatus termExportDestination(QPDJob* job, bool abort) override { return call(termJob, job, abort); }

    QPStatus exportToDestination(QPDJob* job, const QPDExportRecord& record) override
    {
        if constexpr (isWide) {
            return call(deliver, job, &record);
        } else {
            ExportArena arena;
            const QPDExportRecordOf<char> copy {.paths = convert(arena, record.paths)};
            return call(deliver, job, &copy);
        }
    }

    KTString getErrorText(QPDJob* job) override
    {
        const Char* text = call(errorText, job);
        if constexpr (isWide)
            return text;
        else
            return plat::fromNarrow(text ? text : "");
    }

    QPStatus encodeDestinationOptions(QPDJob* job, const void*& encoded, std::uint16_t& length) override
    {
        return call(encodeOptions, job, &encoded, &length);
    }

    QPStatus decodeDestinationOptions(
        QPDJob* job, std::uint32_t index, const std::function<void(const QPOptions*)>& read) override
    {
        const QPOptions* options = nullptr;
        const QPOptions* converted = nullptr;
        const KTAtEnd free([&] {
            for (const QPOptions* made : {converted, options}) {
                if (made)
                    call(freeOptions, index, made);
            }
        });
        QPStatus status = call(decodeOptions, job, &options);
        if (status == QPStatus::ok && !isWide && options
            && !convertOptions(widen, widenIndexed, index, options, converted))
            status = QPStatus::failed;
        if (status == QPStatus::ok)
            read(converted ? converted : options);
        return status;
    }

private:
    KTCode initializeDLL() override
    {
        static constexpr const QPEntryName* entries[] = {&initialize, &terminate, &getVersion, &getDestinations,
            &initJob, &termJob, &encodeOptions, &decodeOptions, &freeOptions, &deliver, &errorText, &widen,
            &widenIndexed, &narrow, &narrowIndexed, &qpGetOptionForm, &qpMarkServerWaits};
        static constexpr std::uint16_t versions[] = {0x100, 0x500};
        if (!findEntries(entries) || !(has(widen) || has(widenIndexed)) || !(has(narrow) || has(narrowIndexed)))
            return KTRStoreError(codes::pluginStartFailed, {}, getModuleName());
        return start({initialize, getVersion, terminate, versions, codes::destinationStartFailed});
    }

    bool convertOptions(const PlainConversion& plain, const IndexedConversion& indexed, std::uint32_t index,
        const QPOptions* from, const QPOptions*& to)
    {
        return (has(indexed) ? call(indexed, index, from, &to) : call(plain, from, &to)) <= QPStatus::ok;
    }

    // The wide copy of a narrow library's list. The registry's lock guards it.
    ExportArena m_arena;
    std::optional<QPDDestinationList> m_destinations;
};

} // namespace

std::unique_ptr<ExportDestinationLibrary> ExportDestinationLibrary::create(KTString path, Threads threads, Texts texts)
{
    if (texts == Texts::wide)
        return std::make_unique<DestinationLibrary<char16_t>>(std::move(path), threads);
    return std::make_unique<DestinationLibrary<char>>(std::move(path), threads);
}
