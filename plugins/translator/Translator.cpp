// The entry points of the page translator.

#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/files/Text.h"
#include "plugins/pagereader/PageReader.h"
#include "plugins/translator/ViewerDocuments.h"

// Holds references and no copies, so the request, options and target given to EXInitPageExport
// must stay alive and unchanged until the last EXFormatPage for this job has returned.
struct EXJob {
    const EXPageRequest& request;
    const EXPageOptions& options;
    const EXPageTarget& target;
};

namespace {

constexpr std::int32_t succeeded = 0;
constexpr std::int32_t refused = 1;

// A record shorter than the struct known here is refused, because reading its later fields would
// run past its end. A longer one passes, and its extra fields are ignored.
template <typename Record>
bool isComplete(const Record* record)
{
    return record && record->size >= sizeof(Record);
}

// Gives no document both for input that the reader rejects and for an input kind that is neither
// page nor tree; run reports the two alike.
std::optional<std::string> translate(std::span<const std::byte> input, const EXJob& job)
{
    if (job.request.kind == EXInputKind::page) {
        if (KTResult<pages::Page> page = pages::readPage(input); page.succeeded())
            return writeViewerPage(*page, job.request, job.options);
    } else if (job.request.kind == EXInputKind::groupTree) {
        if (KTResult<pages::GroupTree> tree = pages::readGroupTree(input); tree.succeeded())
            return writeViewerTree(*tree, job.request, job.options);
    }
    return std::nullopt;
}

bool run(const EXJob& job)
{
    std::string input;
    if (plat::readFile(plat::fromUtf8(job.request.inputFile), input).failed())
        return false;
    std::optional<std::string> document = translate(std::as_bytes(std::span(input)), job);

    // The engine has created the file for its owner only, so it is filled and not replaced.
    plat::File output;
    // The order matters: without a document the output file isn't even opened. A failure to close
    // counts as a failed export too.
    return document && !output.open(plat::fromUtf8(job.target.outputFile), plat::access::readWrite).failed()
        && !output.write(document->data(), document->size()).failed() && !output.close().failed();
}

} // namespace

std::int32_t EXInitialize(std::uint16_t version) { return version == exVersion ? succeeded : refused; }
std::int32_t EXTerminate() { return succeeded; }

std::int32_t EXInitPageExport(std::uint16_t version, const EXPageRequest* request, std::uint16_t format,
    const EXPageOptions* options, std::uint16_t destination, const EXPageTarget* target, EXJob** job)
{
    // The pointers are tested before anything is read through them, and each record's size before
    // its file name. On refusal here *job is left as it was.
    if (version != exVersion || format != 0 || destination != 0 || !job || !isComplete(request) || !isComplete(options)
        || !isComplete(target) || !request->inputFile || !target->outputFile)
        return refused;
    *job = new (std::nothrow) EXJob {*request, *options, *target};
    return *job ? succeeded : refused;
}

std::int32_t EXFormatPage(EXJob* job)
{
    // Reading and writing can throw, for example when memory runs out; the engine gets a result
    // code instead of the exception.
    try {
        return job && run(*job) ? succeeded : refused;
    } catch (const std::exception&) {
        return refused;
    }
}

std::int32_t EXTermPageExport(EXJob* job, std::uint16_t)
{
    // Takes ownership and deletes the job on return; a null job is accepted. The job can't be used
    // after this.
    const std::unique_ptr<EXJob> ended(job);
    return succeeded;
}
