#include "Target.h"
#include "interfaces/Enumerations.h"
#include "interfaces/IApplication.h"
#include "interfaces/IExportOptions.h"
#include "interfaces/IReport.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "lumo/CMApplication.h"
#include "messages/ktlib.h"
#include "platform/storage/Storage.h"

#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <random>
#include <thread>

using plat::failed;

// Opens the input as a host opens a report file, and exports it. A report names databases, pictures and addresses, so
// fuzz/run keeps this target off the network.

namespace {

struct Folder {
    Folder()
    {
        if (!mkdtemp(path.data()))
            std::abort();
    }
    ~Folder() { std::filesystem::remove_all(path); }

    std::string path = std::filesystem::temp_directory_path() / "mobelux-fuzz-XXXXXX";
};

constexpr VXExportFormatType formats[] {vxEFTPortableDocFormat, vxEFTHTML40, vxEFTEditableRichText, vxEFTExactRichText,
    vxEFTExcel97, vxEFTExcelDataOnly, vxEFTCommaSeparatedValues, vxEFTXML, vxEFTText, vxEFTReportDefinition,
    vxEFTVortaneReport};

VXExportFormatType chooseFormat(std::string_view input)
{
    return formats[std::hash<std::string_view>()(input) % std::size(formats)];
}

// A report may ask for millions of pages, and whoever opens a stranger's files limits the time. What ignores that is
// found as a timeout.
plat::HResult exportForSeconds(IReport& report, std::chrono::seconds limit)
{
    std::mutex mutex;
    std::condition_variable_any woken;
    const std::jthread watch([&](const std::stop_token& stop) {
        std::unique_lock lock(mutex);
        while (!woken.wait_for(lock, stop, limit, [&] { return stop.stop_requested(); }))
            (void)report.CancelPrinting();
    });
    return report.Export(false);
}

} // namespace

void readInput(std::span<const std::byte> input)
{
    const Folder folder;
    const std::string_view bytes(reinterpret_cast<const char*>(input.data()), input.size());
    std::ofstream(folder.path + "/input.rpt", std::ios::binary) << bytes;
    const KTString output = KTString::fromUtf8(folder.path + "/output");

    const Ref<CMApplication> application = CMApplication::create();
    Ref<IReport> report;
    Ref<IExportOptions> options;
    (void)(failed(application->getInterface<IApplication>()->OpenReport(
               KTString::fromUtf8(folder.path + "/input.rpt"), {}, report))
        || failed(report->get_ExportOptions(options)) || failed(options->put_FormatType(chooseFormat(bytes)))
        || failed(options->put_DestinationType(vxEDTDiskFile)) || failed(options->put_DiskFileName(output))
        || failed(options->put_HTMLFileName(output)) || failed(options->put_XMLFileName(output))
        || failed(exportForSeconds(*report, std::chrono::seconds(1))));
}

// --- Making new inputs
//
// Damage to the file's own bytes seldom gets past the checks of the compound file and of the compression. So most
// inputs are made by changing a few bytes of one stream's expanded content.

extern "C" __attribute__((weak)) std::size_t LLVMFuzzerMutate(std::uint8_t* bytes, std::size_t size, std::size_t limit);

namespace {

using Random = std::minstd_rand;

struct StreamPlace {
    Ref<plat::IStorage> storage;
    std::u16string name;
};

void collectStreams(const Ref<plat::IStorage>& storage, std::vector<StreamPlace>& streams)
{
    for (const plat::StorageElement& element : storage->getElements()) {
        Ref<plat::IStorage> inner;
        if (!element.isStorage) // The definition is chosen more often than the others.
            streams.insert(streams.end(), element.name == u"Contents" ? 8 : 1, {storage, element.name});
        else if (!failed(storage->openStorage(element.name, plat::access::readWrite, inner)))
            collectStreams(inner, streams);
    }
}

// Keeps the length, on which the enclosing records rely. Half of the inputs get a number at the end of its range, at
// which sums and products overflow.
void changeFewBytes(std::vector<std::byte>& content, Random& random)
{
    constexpr std::int32_t extremes[] {INT32_MIN, INT32_MAX, INT32_MIN / 2, INT32_MAX / 2};
    if (content.size() < sizeof extremes[0])
        return;
    if (random() % 2 == 0) {
        const std::size_t place = random() % (content.size() - sizeof extremes[0] + 1);
        std::memcpy(content.data() + place, &extremes[random() % std::size(extremes)], sizeof extremes[0]);
        return;
    }
    for (int changes = 1 << random() % 4; changes > 0; --changes) {
        const std::size_t start = random() % content.size();
        const std::size_t length = std::min<std::size_t>(1 << random() % 3, content.size() - start);
        LLVMFuzzerMutate(reinterpret_cast<std::uint8_t*>(content.data() + start), length, length);
    }
}

KTCode changeStream(const StreamPlace& place, Random& random)
{
    std::vector<std::byte> content;
    if (failed(plat::readStream(*place.storage, place.name, content)))
        return codes::fileNotFound;
    KTOleStreamFile stream;
    TRY(stream.createStream(*place.storage, place.name, plat::access::create | plat::access::readWrite));

    constexpr std::size_t headerSize = KTRecordArchive::headerSize + sizeof(KTRecordArchive::Vector);
    KTMemFile stored(content);
    KTMemFile expanded;
    std::uint64_t length = 0;
    if (content.size() <= headerSize
        || KTZCompressor().decompress(stored, headerSize, content.size() - headerSize, expanded, length).failed()) {
        changeFewBytes(content, random);
        return stream.write(content.data(), content.size());
    }
    std::vector<std::byte> records = expanded.detach();
    changeFewBytes(records, random);
    KTMemFile changed(std::move(records));
    std::uint32_t compressedLength = 0;
    TRY(stream.write(content.data(), headerSize));
    return KTZCompressor().compress(&changed, 0, length, stream, compressedLength);
}

} // namespace

extern "C" __attribute__((used)) std::size_t LLVMFuzzerCustomMutator(
    std::uint8_t* bytes, std::size_t size, std::size_t limit, unsigned seed)
{
    constexpr int inputsPerRawChange = 16;
    Random random(seed);
    Ref<plat::IStorage> file;
    std::vector<StreamPlace> streams;
    if (random() % inputsPerRawChange != 0
        && !failed(plat::storageFromBytes(std::as_bytes(std::span(bytes, size)), file)))
        collectStreams(file, streams);

    std::vector<std::byte> changed;
    if (streams.empty() || changeStream(streams[random() % streams.size()], random).failed()
        || failed(plat::storageToBytes(*file, changed)) || changed.size() > limit)
        return LLVMFuzzerMutate(bytes, size, limit);
    std::ranges::copy(changed, reinterpret_cast<std::byte*>(bytes));
    return changed.size();
}
