/*
 * Plays both an export format and a destination for the engine, and records what the engine does
 * with them instead of doing real export work. The exported C functions share one static probe
 * object; many of them go through note, which logs a name and the thread and may answer with the
 * failure that a test has chosen. The destination's logic is written once as templates, so that
 * the wide and the narrow entry points behave alike. QPFStartJobW must run before records or pages
 * are processed, since it stores the callbacks that those functions use.
 */
#include "Probe.h"

#include "export/interface/QPEntries.h"
#include "export/interface/QPOptions.h"

namespace {

Probe probe;
const QPFEngineCallbacks* engine = nullptr;

// The name is logged before the status is chosen, so a call that is told to fail still appears in
// `calls`. A space goes in only between names: "start" and then "end" give "start end". The whole
// name must match, so "page" doesn't make "page1" fail.
QPStatus note(const std::string& call)
{
    probe.calls += (probe.calls.empty() ? "" : " ") + call;
    probe.threads.insert(std::this_thread::get_id());
    return call == probe.failingCall ? probe.failure : QPStatus::ok;
}

// The tests use only ASCII.
template <typename To, typename From>
std::basic_string<To> convert(const From* text)
{
    // A null text becomes an empty string here, so callers can pass optional fields of a record as
    // they are.
    const std::basic_string<From> from = text ? text : std::basic_string<From>();
    return {from.begin(), from.end()};
}

// Lambdas without captures convert to plain function pointers, which is what lets them fill this
// constexpr table. Writing isn't logged in `calls`; its trace is the bytes in probe.streamed.
constexpr QPDStreamFunctions streams {
    [](QPDJob*, std::uint16_t) { return note("open"); },
    [](QPDJob*, std::uint16_t) { return note("close"); },
    [](QPDJob*, std::uint16_t) { return note("abort"); },
    [](QPDJob*, std::uint16_t, std::uint16_t length, std::uint16_t* written, const void* bytes) {
        // The assignment does two jobs: it tells the caller that all bytes were taken, and its
        // value is the count for append.
        probe.streamed.append(static_cast<const char*>(bytes), *written = length);
        return QPStatus::ok;
    },
};

template <typename Char>
const QPDDestinationListOf<Char>* getDestinations()
{
    // The list points to a pointer, that to the entry, and the entry to the characters of the
    // name. All four are static because the caller uses them after the return, and each character
    // type gets its own set.
    static const std::basic_string<Char> name = convert<Char>("Probe");
    static const QPDDestinationEntryOf<Char> entry {.name = name.c_str()};
    static const auto* const first = &entry;
    static const QPDDestinationListOf<Char> list {.destinations = {1, &first}};
    return &list;
}

template <typename Char>
QPStatus initDestination(const QPDJobRecordOf<Char>& record, const QPDDestinationJobInfoOf<Char>*& result)
{
    static std::basic_string<Char> name;
    static const Char* first;
    static QPDDestinationJobInfoOf<Char> info;
    // The result points into these statics, so they must outlive the call. The name is assigned
    // before its c_str() is taken, as the assignment may move the characters. The next call with
    // the same character type overwrites what this one gave out.
    first = (name = convert<Char>(probe.fileName.c_str())).c_str();
    // The bool serves as the count: an empty name gives 0 files, although the pointer is filled
    // in, and any other name gives 1.
    info = {.fileNames = {!name.empty(), &first}, .streams = probe.usesStreams ? streams : QPDStreamFunctions()};
    result = &info;
    // Reads the first file without looking at the count, so the record must list at least one.
    probe.suggestedName = convert<char16_t>(record.files.elements[0]->suggestedName);
    return note("initDestination");
}

template <typename Char>
QPStatus deliver(const QPDExportRecordOf<Char>& record)
{
    // Like the job record, the export record must hold at least one path; the others are ignored.
    probe.deliveredPath = convert<char16_t>(record.paths.elements[0]);
    return note("deliver");
}

QPStatus encode(const char* text, const void** encoded, std::uint16_t* length)
{
    *encoded = text;
    *length = static_cast<std::uint16_t>(std::strlen(text));
    // The text is also the name by which a test makes this call fail, and it isn't logged. The
    // caller gets the literal itself, so there is nothing to free.
    return probe.failingCall == text ? probe.failure : QPStatus::ok;
}

template <typename Element>
QPStatus copyOut(std::basic_string_view<Element> content, void* buffer, std::uint32_t capacity, std::uint32_t* length)
{
    *length = static_cast<std::uint32_t>(content.size());
    // The length is reported even when the buffer is too small, so a caller can ask for the size
    // first. It counts elements, not bytes: u"text" gives 4, and 8 bytes are copied, without a
    // terminator.
    if (*length <= capacity)
        std::memcpy(buffer, content.data(), content.size() * sizeof(Element));
    return note("keep");
}

} // namespace

#pragma GCC visibility push(default)
extern "C" {

Probe* QPGetProbe() { return &probe; }

QPStatus QPSerializeOptions(std::uint32_t, const QPOptions*, void* bytes, std::uint32_t capacity, std::uint32_t* length)
{
    return copyOut<char>("bytes", bytes, capacity, length);
}

// --- The format

QPStatus QPFInitializeW(std::uint32_t) { return QPStatus::ok; }
QPStatus QPFTerminateW() { return QPStatus::ok; }
// The test chooses this version, while that of the destination is fixed.
std::uint16_t QPFGetVersionW() { return probe.version; }
QPStatus QPFDecodeFormatOptionsW(QPFJob*, const QPOptions**) { return QPStatus::ok; }
QPStatus QPFA2WFormatOptions(const QPOptions* options, const QPOptions** wide)
{
    *wide = options;
    return note("widen");
}
std::uint16_t QPFCallerFreesEncodedOptions() { return probe.callerFrees; }
QPStatus QPFFreeFormatOptionsW(std::uint32_t, const QPOptions* options)
{
    // Only the block from QPFEncodeFormatOptionsW is deleted; other options, such as the static
    // ones from QPFStringToOptions, are left alone. The exchange clears the pointer, by which a
    // test can see that the block was freed.
    if (static_cast<const void*>(options) == probe.encoded)
        delete[] std::exchange(probe.encoded, nullptr);
    return QPStatus::ok;
}
std::uint32_t QPFGetPageNW(QPFJob*) { return 7; }
const char16_t* QPFGetErrorTextW(QPFJob*) { return u"The format says no."; }
QPStatus QPFTermExportFormatW(QPFJob*, std::uint16_t abort) { return note(abort ? "abortFormat" : "termFormat"); }
QPStatus QPFEndJobW(QPFJob*) { return note("end"); }

QPStatus QPFEncodeFormatOptionsW(QPFJob*, const void** encoded, std::uint16_t* length)
{
    constexpr std::string_view options = "chosen";
    if (probe.failingCall == options)
        return probe.failure;
    // The block stays on the heap until QPFFreeFormatOptionsW gets its address back. A chosen
    // failure returns above, before anything is allocated.
    probe.encoded = new std::byte[options.size()];
    std::memcpy(probe.encoded, options.data(), *length = options.size());
    *encoded = probe.encoded;
    return QPStatus::ok;
}

QPStatus QPFOptionsToString(
    const QPOptions*, std::uint32_t, char16_t* text, std::uint32_t capacity, std::uint32_t* length)
{
    return copyOut<char16_t>(u"text", text, capacity, length);
}

QPStatus QPFStringToOptions(std::uint32_t, const char16_t* text, const QPOptions** options)
{
    static const QPOptions known {.size = sizeof known};
    *options = &known;
    // Accepts just the text that QPFOptionsToString writes, so the two form a round trip. The text
    // must end with a null character, since its length is found by searching for one.
    return text == std::u16string_view(u"text") ? QPStatus::ok : QPStatus::badArgument;
}

const QPFFormatList* QPFGetExportFormatsW()
{
    // Points to the entry in the probe itself, so a test's changes to probe.format show up
    // although the list is built only once.
    static const QPFFormatEntry* const first = &probe.format;
    static const QPFFormatList list {.formats = {1, &first}, .identifier = "PROBE"};
    return &list;
}

QPStatus QPFInitExportFormatW(std::uint32_t, const QPFReportRecord* report, std::uint32_t, const QPOptions*,
    QPFJob** job, const QPFOutputFileList** files)
{
    static const QPFOutputFile file {.extension = u"prb"};
    static const auto* const first = &file;
    static const QPFOutputFileList list {.files = {1, &first}};
    *files = &list;
    *job = nullptr;
    // Only the pointer is kept, so a test may follow it just as long as the engine keeps the
    // record. The job is null, because all state is in the probe.
    probe.report = report;
    return note("initFormat");
}

QPStatus QPFStartJobW(QPFJob*, const QPFEngineCallbacks* callbacks)
{
    engine = callbacks;
    return note("start");
}

QPStatus QPFProcessRecordW(QPFJob*, std::uint16_t areaPosition, std::uint16_t isLast)
{
    // The test's hook is optional here and runs before the byte is written, so it sees the output
    // as it was before this record.
    if (probe.onRecord)
        probe.onRecord(*engine);
    std::uint16_t written = 0;
    engine->writeOutputFile(engine->context, 0, 1, &written, "r");
    return note((isLast ? "last" : "record") + std::to_string(areaPosition));
}

QPStatus QPFProcessPageW(QPFJob*, std::uint32_t page, std::uint16_t isLast, const char16_t* path)
{
    // Unlike onRecord, this hook must be set before pages are exported: calling an empty
    // std::function throws.
    probe.onPage(*engine, path);
    return note((isLast ? "lastPage" : "page") + std::to_string(page));
}

// --- The destination

QPStatus QPDInitializeW(std::uint32_t) { return QPStatus::ok; }
QPStatus QPDTerminateW() { return QPStatus::ok; }
std::uint16_t QPDGetVersionW() { return qpVersion::areaRecords; }
const QPDDestinationList* QPDGetExportDestinationsW() { return getDestinations<char16_t>(); }
QPStatus QPDDecodeDestinationOptionsW(QPDJob*, const QPOptions**) { return QPStatus::ok; }
QPStatus QPDFreeDestinationOptionsW(std::uint32_t, const QPOptions*) { return QPStatus::ok; }
QPStatus QPDExportToDestinationW(QPDJob*, const QPDExportRecord* record) { return deliver(*record); }
const char16_t* QPDGetErrorTextW(QPDJob*) { return u"The destination says no."; }
QPStatus QPDA2WDestinationOptions(const QPOptions*, const QPOptions**) { return note("widen"); }
QPStatus QPDDestinationOptionsW2A(const QPOptions*, const QPOptions**) { return note("narrow"); }

QPStatus QPDInitExportDestinationW(std::uint32_t, std::uint32_t, const QPOptions*, const QPDJobRecord* record, QPDJob**,
    const QPDDestinationJobInfo** info)
{
    return initDestination(*record, *info);
}

QPStatus QPDTermExportDestinationW(QPDJob*, std::uint16_t abort)
{
    return note(abort ? "abortDestination" : "termDestination");
}

QPStatus QPDEncodeDestinationOptionsW(QPDJob*, const void** encoded, std::uint16_t* length)
{
    return encode("there", encoded, length);
}

// --- Its narrow form

[[gnu::alias("QPDInitializeW")]] decltype(QPDInitializeW) QPDInitialize;
// An alias is a second symbol for the same function, which works where no text is passed. Its
// target must be defined in this translation unit and is named by its symbol, which extern "C"
// keeps equal to the function's name.
[[gnu::alias("QPDTerminateW")]] decltype(QPDTerminateW) QPDTerminate;
[[gnu::alias("QPDGetVersionW")]] decltype(QPDGetVersionW) QPDGetVersion;
[[gnu::alias("QPDTermExportDestinationW")]] decltype(QPDTermExportDestinationW) QPDTermExportDestination;
[[gnu::alias("QPDEncodeDestinationOptionsW")]] decltype(QPDEncodeDestinationOptionsW) QPDEncodeDestinationOptions;
[[gnu::alias("QPDDecodeDestinationOptionsW")]] decltype(QPDDecodeDestinationOptionsW) QPDDecodeDestinationOptions;
[[gnu::alias("QPDFreeDestinationOptionsW")]] decltype(QPDFreeDestinationOptionsW) QPDFreeDestinationOptions;

// Functions that pass text need a narrow version of their own. They log the same names as the wide
// ones, so `calls` doesn't tell which form was used.
const QPDDestinationListOf<char>* QPDGetExportDestinations() { return getDestinations<char>(); }
QPStatus QPDExportToDestination(QPDJob*, const QPDExportRecordOf<char>* record) { return deliver(*record); }
const char* QPDGetErrorText(QPDJob*) { return "The destination says no."; }

QPStatus QPDInitExportDestination(std::uint32_t, std::uint32_t, const QPOptions*, const QPDJobRecordOf<char>* record,
    QPDJob**, const QPDDestinationJobInfoOf<char>** info)
{
    return initDestination(*record, *info);
}
}
#pragma GCC visibility pop
