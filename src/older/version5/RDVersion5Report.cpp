/*
 * Turns the contents stream of a version 5 report into the document's current definition. The
 * reader checks the schema and version, takes the identity, opens the database records from a
 * stream of their own, lets a Builder convert the design and finishes with the saved data. These
 * steps share one archive whose position carries over from one to the next, so their order is
 * fixed. The release found with the database also decides which slip streams the design may use.
 */
#include "older/version5/RDVersion5Report.h"

#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/OptionGroups.h"
#include "messages/older.h"
#include "older/RDConversion.h"
#include "older/version5/Builder.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

namespace v5 {
namespace {

class DocumentReader {
public:
    // The lambda looks at m_release when it is called, so its answers can change once
    // readDatabase() has run. As it captures this, the reader must not be copied or moved.
    DocumentReader(RDReportDocument& document, KTFileBase& contents)
        : m_document(document)
        , m_archive(
              contents, KTArchive::Mode::load, 4096, &document, [this](std::uint16_t id) { return isValidSlip(id); })
    {
        m_logger.InitDiagnosticLogger(u"Serialize report document");
    }

    KTCode read(bool discardsData);

private:
    bool isValidSlip(std::uint16_t number) const;
    KTCode readVersion();
    KTCode readIdentity();
    KTCode readDatabase();
    KTCode readDesign(Builder&);
    KTCode readSavedData(bool discardsData, bool isCompiled);

    RDReportDocument& m_document;
    KTMainArchive m_archive;
    DiagnosticLogger m_logger;
    std::uint16_t m_schema = 0;
    RDFileVersion m_release; // of the program that wrote the file; only the database records tell its letter
};

bool DocumentReader::isValidSlip(std::uint16_t number) const
{
    // The first three don't depend on the release, which matters for identifiers: readIdentity()
    // asks for it before m_release is known. The others need 5.0 with the letter b or later; the
    // letter a isn't enough.
    switch (Slip {number}) {
    case Slip::gridIndexes:
    case Slip::gridExtras:
    case Slip::identifiers:
        return true;
    case Slip::groupOptions:
    case Slip::groupSorting:
    case Slip::parameters:
        return m_release >= RDFileVersion {5, 0, 'b'};
    }
    return false;
}

KTCode DocumentReader::readVersion()
{
    constexpr std::uint16_t firstTag = 0x1000; // of an older report
    TRY(m_archive.load(m_schema));
    m_logger.addInformation(u"Document schema", m_schema);
    // Tested ahead of the range, so that the caller gets this code and not an invalid schema.
    if (m_schema == firstTag)
        return codes::reportIsOlderThanVersion5;
    if (m_schema < firstVersion || m_schema > thirdVersion)
        return KTRStoreError(codes::invalidReportSchema);

    RDFileVersion version;
    TRY(loadValues(m_archive, version.major, version.minor));
    m_logger.addInformation(
        u"Version", KTString::fromUtf8(std::to_string(version.major) + "." + std::to_string(version.minor)));
    if (version > RDFileVersion {5, 1})
        return KTRStoreError(codes::invalidReportVersion);
    // A 5.1 file is marked 5.0, too; the number read above serves just for the check and the log.
    m_document.setVersion({5, 0});
    return success;
}

KTCode DocumentReader::readIdentity()
{
    std::int32_t nextMemberID = RDReportDocument::firstMemberID;
    if (KTArchive* slip = getSlipStream(m_archive, Slip::identifiers)) {
        auto& identifiers = m_document.getTypeIdentifiers();
        // Copied as raw bytes, so the size and layout of this type are part of the file format.
        TRY(slip->loadBlock(&identifiers, sizeof identifiers));
        TRY(loadValues(*slip, m_document.getShapeCookie(), nextMemberID));
    }
    KTString subreportName;
    RDReportKind kind {}; // the definition has it, too
    TRY(loadValues(m_archive, subreportName, kind));
    m_document.takeConvertedIdentity(subreportName, nextMemberID);
    std::uint16_t unused = 0;
    // The third schema adds a number here. Left unread, it would be taken for the start of the
    // design.
    return m_schema == thirdVersion ? m_archive.load(unused) : success;
}

KTCode DocumentReader::readDatabase()
{
    using PagePair = RDReportDefinition::PagePair;
    TLVDescriptor records;
    if (const KTCode code = OpenTLVStream(*m_document.getStorage(), u"Database (TLV)", records); code.failed())
        return KTRStoreError(code);
    RDReportDefinition& definition = m_document.getDefinition();
    TRY(initFromOldDatabase(definition, records, m_document.isSubreport() ? PagePair::no : PagePair::yes));
    const auto [number, letter] = definition.getDatabase()->getConvertedDocumentValues();
    // The low half is the major number, the high half the minor one: 0x00010005 gives 5.1.
    m_release = {static_cast<std::uint16_t>(number), static_cast<std::uint16_t>(number >> 16), letter};
    return success;
}

KTCode DocumentReader::readDesign(Builder& builder)
{
    Definition* definition = nullptr;
    KTDate date = noDate;
    KTTime time = noTime;
    bool isFixed = false;
    FormulaInterface formulas;
    TRY(loadValues(m_archive, definition, date, time, isFixed, formulas));
    if (!definition)
        return refuseArchive();
    TRY(builder.buildVariables(formulas));
    TRY(builder.build(*definition));

    if (m_document.isSubreport()) {
        // Before compiling, which may remove fields that the links name by index.
        if (RDSubreportPromptingVarLinkObject* links =
                m_document.getDefinition().getSubreportPromptingVarLinks(m_document))
            links->resolve(m_document.getDefinition());
    } else if (isFixed) {
        // Reached for a main report alone; a subreport's date and time are read but not used.
        m_document.setPrintDate(date, RDReportDocument::Fixed::yes);
        m_document.setPrintTime(time, RDReportDocument::Fixed::yes);
    }
    return success;
}

KTCode DocumentReader::readSavedData(bool discardsData, bool isCompiled)
{
    constexpr std::uint32_t savesSummaries = 1;
    constexpr std::uint32_t savesData = 2;
    std::uint32_t options = 0;
    std::uint32_t hasData = 0;
    TRY(loadValues(m_archive, options, hasData));

    const bool isWanted = !discardsData && isCompiled;
    bool isLoaded = false;
    // The sources are called even for unwanted data and told so through Wanted. Without sources
    // isLoaded stays false, and the data is discarded below.
    if (RDDataSources* sources = m_document.getDataSources(); sources && hasData != 0)
        isLoaded = TRY(sources->loadV60DataSources(m_archive, m_schema, RDDataSources::Wanted {isWanted}));
    if (hasData != 0
        && (!isLoaded || (!m_document.isSubreport() && getSavedDataOptionGroup().discardDataSavedWithReport)))
        m_document.discardSavedData();
    if (m_document.isSubreport())
        return success;

    // The saving options go when the data was refused or failed to load. They stay when compiling
    // failed, since isWanted is then false.
    if (discardsData || (hasData != 0 && isWanted && !isLoaded))
        options = 0;
    // Summaries imply data: 1 sets both, 2 just the data, 0 neither.
    m_document.setSaveDataWithReport((options & (savesData | savesSummaries)) != 0);
    m_document.setSaveSummariesWithReport((options & savesSummaries) != 0);
    return success;
}

KTCode DocumentReader::read(bool discardsData)
{
    TRY(readVersion());
    TRY(m_document.beginConversion());
    TRY(readIdentity());
    TRY(readDatabase());
    RDReportDefinition& definition = m_document.getDefinition();
    Builder builder(definition);
    TRY(readDesign(builder));

    // A failure here doesn't end the load; the report goes on without its saved data.
    const bool isCompiled = definition.endChangingReportStructure(RDReportDefinition::KeepPrinter::no).succeeded();
    if (!isCompiled)
        m_logger.addInformation(u"Don't load saved data as endChangingReportStructure failed");
    // The qualified call runs the base's own part, which lies between the design and the saved
    // data in the archive.
    TRY(m_document.KTDoc::serialize(m_archive, discardsData));
    definition.setMorePrintEngineErrorMessages(definition.options.morePrintEngineErrorMessages);
    return readSavedData(discardsData, isCompiled);
}

} // namespace
} // namespace v5

KTCode loadVersion5Report(RDReportDocument& document, KTFileBase& contents, bool discardSavedData)
{
    // A static local is initialised once, even with several threads, so the first load registers
    // the classes before its archive needs them.
    [[maybe_unused]] static const bool areClassesKnown = (v5::registerClasses(), true);
    TRY(contents.seek(0));
    TRY(v5::DocumentReader(document, contents).read(discardSavedData));
    return document.finishLoading();
}
