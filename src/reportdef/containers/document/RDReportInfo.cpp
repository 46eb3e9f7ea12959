/*
 * Finds out which optional components a report needs and keeps the answer in a small stream of the
 * report's storage. The collecting step walks the main report and its subreports, and the result
 * is then written as a row of records between a begin and an end record. Loading takes back only
 * the record of the libraries and leaves the flags at their defaults. Storing and loading must
 * agree on the order and the width of the counts.
 */
#include "reportdef/containers/document/RDReportInfo.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "platform/files/Access.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/reportobj/RDReportObject.h"

namespace {

// These numbers are written to the stream, so existing ones must keep their values.
enum class InfoRecord : std::uint16_t {
    begin = 0,
    end = 1,
    libraries = 4,
    spelledOutNumbers = 5,
    interpretedText = 6,
    charts = 7,
    maps = 8,
};

} // namespace

static constexpr std::uint16_t infoVersion = 0x0800;
static constexpr char16_t streamName[] = u"ReportInfo";

KTResult<RDReportInfo> RDReportInfo::collect(RDReportDocument& main)
{
    RDReportInfo info;
    // The flags are only ever switched on, so one chart in one subreport is enough for the whole
    // report.
    for (RDReportDocument* document : main.getAllDocuments()) {
        for (const RDReportObject* object : document->getDefinition().getObjects()) {
            info.hasCharts |= object->getObjectTypeCode() == RDReportObjectType::chart;
            info.hasMaps |= isA<RDMapObject>(*object);
            info.hasInterpretedText |= object->hasInterpretedText();
        }
    }
    // Subreports call user functions through the main report's manager.
    TRY(main.getFormulaInterface().getUserFunctionManager().collectUsedFunctions(
        info.libraries, info.usesSpelledOutNumbers));
    return info;
}

KTCode RDReportInfo::store(KTRecordArchive& archive) const
{
    TRY(archive.startRecord(InfoRecord::begin, infoVersion, 0));
    TRY(archive.endRecord());

    // The names of all libraries come first, then the functions of each. Library A with f and g
    // and library B with h are stored as 2, A, B, 2, f, g, 1, h. The number of libraries has 16
    // bits and that of functions 32, as load expects.
    TRY(archive.startRecord(InfoRecord::libraries, infoVersion, 4));
    TRY(storeCount(archive, libraries.size(), UINT16_MAX));
    for (const FLUsedFunctions& library : libraries)
        TRY(archive.store(library.library));
    for (const FLUsedFunctions& library : libraries) {
        TRY(archive.store(static_cast<std::uint32_t>(library.functions.size())));
        for (const KTString& function : library.functions)
            TRY(archive.store(function));
    }
    TRY(archive.endRecord());

    using enum InfoRecord;
    // Each flag gets a record of its own, in ascending order of the record numbers.
    for (auto [type, flag] : {std::pair(spelledOutNumbers, usesSpelledOutNumbers),
             {interpretedText, hasInterpretedText}, {charts, hasCharts}, {maps, hasMaps}}) {
        TRY(archive.startRecord(type, infoVersion, 1));
        TRY(archive.store(flag));
        TRY(archive.endRecord());
    }
    TRY(archive.startRecord(end, infoVersion, 0));
    return archive.endRecord();
}

KTCode RDReportInfo::load(KTRecordArchive& archive)
{
    std::uint16_t version = infoVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(InfoRecord::libraries, version, InfoRecord::spelledOutNumbers, length));
    std::vector<KTString> names;
    TRY(loadValue<std::uint16_t>(archive, names));
    // The record may end after the names, as it does when there are no libraries. The list then
    // stays empty.
    if (archive.getNBytesLeftInRecord() == 0)
        return success;
    for (const KTString& name : names) {
        // A library is added only once its functions are read, so an error further on keeps those
        // before it. Nothing is cleared first: loading adds to what the list already holds.
        FLUsedFunctions library {name, {}};
        TRY(loadValue<std::uint32_t>(archive, library.functions));
        std::ranges::for_each(library.functions, &KTString::trim);
        libraries.push_back(std::move(library));
    }
    return success;
}

KTCode RDReportInfo::storeToStorage(plat::IStorage& storage) const
{
    using namespace plat::access;
    KTOleStreamFile stream;
    TRY(stream.createStream(storage, streamName, create | exclusive | readWrite));
    KTRecordArchive archive(stream, infoVersion);
    TRY(store(archive));
    // Data may still be waiting in the archive, so its last errors show only here.
    return archive.flush();
}

void RDReportInfo::loadFromStorage(plat::IStorage& storage)
{
    KTOleStreamFile stream;
    // Without the stream, the object keeps the values it had.
    if (stream.openStream(storage, streamName, plat::access::exclusive).failed())
        return;
    KTRecordArchive archive(stream);
    (void)load(archive);
}
