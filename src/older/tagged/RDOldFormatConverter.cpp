/*
 * Drives the conversion of an old tagged report. convert runs the readers in the order of the
 * records in the stream, and each leaves the position where the next begins. The header comes
 * first because its counts bound later loops and its flags decide whether m_savedData exists;
 * while it does, the field readers collect its columns. Saved records are unpacked into temporary
 * files without moving the position. Once the formulas are compiled, takeSavedData hands over the
 * result, less the columns whose field is gone or is a print-time field.
 */
#include "older/tagged/RDOldFormatConverter.h"

#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/files/KTFile.h"
#include "ktlib/pictures/Printer.h"
#include "messages/ktlib.h"
#include "messages/older.h"
#include "older/RDConversion.h"
#include "platform/files/Access.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// The document has to outlive the converter, which keeps references to it and to its definition.
RDOldFormatConverter::RDOldFormatConverter(RDReportDocument& document, TLVDescriptor& stream, plat::IStorage* storage)
    : m_document(document)
    , m_definition(document.getDefinition())
    , m_records(stream)
    , m_storage(storage)
{
}

KTCode RDOldFormatConverter::convert(bool discardSavedData)
{
    TRY(readHeader(discardSavedData));
    TRY(readSummaryInfo());
    TRY(readSurroundings());
    // Empty groups are made up front, so that readLayout finds an area pair to fill for each of
    // them.
    for (std::uint16_t count = m_header.nGroups; count > 0; --count)
        TRY(m_definition.addGroup(RDGroupOptions()));
    TRY(readFormulas());
    TRY(readSortFields(m_header.nRecordSortFields, &RDReportSorting::addRecordField));
    TRY(readSortFields(m_header.nGroupSortFields, &RDReportSorting::addGroupField));
    TRY(readLayout());
    TRY(readSavedData());
    TRY(placeCrossTab());
    fixReportAreas();
    fixPageAreas();
    TRY(readTrailingRecords());
    finishCharts();
    return finishConvertedDefinition(m_definition);
}

KTCode RDOldFormatConverter::readHeader(bool discardSavedData)
{
    constexpr std::size_t versionSize = 5;
    // The length tells how far the header goes: 16 bytes are the 5 skipped, 5 of version and three
    // counts; 18 add the fourth count, and 22 those of lines and boxes.
    RDOldRecord record = TRY(m_records.read(RDOldTag::header, {16, 18, 22, 26, 55, 59, 63, 65}));
    record.skip(versionSize); // of the format
    m_header.version = {record.word(), record.word(), record.next<std::uint8_t>()};
    for (std::uint16_t* count : {&m_header.nAreas, &m_header.nGroups, &m_header.nRecordSortFields,
             &m_header.nGroupSortFields, &m_header.nLineObjects, &m_header.nBoxObjects})
        *count = record.word();

    record.skip(sizeof(std::uint32_t));
    const std::array savedDataConditions {record.flag(), record.flag(), record.flag()};
    m_header.hasSavedMemos = record.flag();
    RDOldSavedData data;
    data.date = record.skip(versionSize).next<KTDate>();
    data.time = record.next<KTTime>();
    data.headerSize = record.word();
    data.recordSize = record.word();
    data.recordCount = record.next<std::uint32_t>();
    m_header.nTrailingReferences = record.word();
    m_header.nTrailingReferences += record.word();
    data.orderCount = record.next<std::uint32_t>();

    // The limits are compared with major and minor number alone, so the letter of a version plays
    // no part in them.
    const RDFileVersion withoutLetter {m_header.version.major, m_header.version.minor};
    if (withoutLetter < RDFileVersion {0, 8} || withoutLetter > RDFileVersion())
        return KTRStoreError(codes::invalidReportVersion);
    m_document.setVersion(m_header.version);
    // All three flags must be set. Without m_savedData no columns are collected and readSavedData
    // unpacks nothing.
    if (!discardSavedData && std::ranges::count(savedDataConditions, false) == 0)
        m_savedData = std::move(data);
    return success;
}

KTCode RDOldFormatConverter::readSummaryInfo()
{
    // Both texts are read even if the document has no summary information, because the next reader
    // expects to be past them.
    const KTString title = TRY(m_records.readOptionalText(RDOldTag::title));
    const KTString comments = TRY(m_records.readOptionalText(RDOldTag::comments));
    if (KTSummInfo* summary = m_document.getSummInfo()) {
        summary->SetTitle(title);
        summary->SetComments(comments);
    }
    return success;
}

// The selection formulas, the database, the printer and the margins.
KTCode RDOldFormatConverter::readSurroundings()
{
    const KTString recordSelection = TRY(readFormulaText());
    const KTString groupSelection = TRY(readFormulaText());
    TLVDescriptor database;
    TRY(OpenTLVBlock(TRY(m_records.read(RDOldTag::database)).value, database));
    TRY(initFromOldDatabase(m_definition, database, RDReportDefinition::PagePair::yes));
    m_definition.getFieldManager().createAllSpecialVarFields();
    // The selection texts come first in the file but are set only now, when the database and the
    // special fields are in place.
    m_definition.getRecordSelectionFormula().setFormulaText(recordSelection, FLSyntax::vortane);
    m_definition.getGroupSelectionFormula().setFormulaText(groupSelection, FLSyntax::vortane);

    // The printer records of a subreport are read too, to get past them, and the printer is then
    // dropped.
    std::shared_ptr<Printer> printer = TRY(readPrinter());
    if (!m_document.isSubreport())
        m_definition.page.setPrinter(std::move(printer));
    return readPageMargins();
}

KTResult<std::shared_ptr<Printer>> RDOldFormatConverter::readPrinter()
{
    std::vector<KTString> names; // driver, device and port
    if (m_records.isNext(RDOldTag::printerNames)) {
        RDOldRecord offsets = TRY(m_records.readAny());
        // Copied before the first word is read, so that offsets count from the start of the
        // record. Three offsets take 6 bytes, so a name directly behind them has offset 6.
        const RDOldRecord whole = offsets;
        while (names.size() < 3) {
            const std::uint16_t offset = offsets.word();
            if (offset >= whole.size())
                return refuseOldRecord();
            names.push_back(RDOldRecord(whole).skip(offset).text());
        }
    }
    Printer::Settings settings;
    // After names the device mode must follow; without names it is optional, and default settings
    // take its place.
    if (!names.empty() || m_records.isNext(RDOldTag::deviceMode))
        settings = plat::DeviceMode::fromNarrowBytes(TRY(m_records.read(RDOldTag::deviceMode)).value);
    if (!names.empty())
        return Printer::GetPrinter(names[0], names[1], names[2], settings);
    const std::shared_ptr<Printer> printer = Printer::GetDefaultPrinter(settings);
    return printer ? printer : Printer::GetNoPrinter(settings);
}

KTCode RDOldFormatConverter::readPageMargins()
{
    if (!m_records.isNext(RDOldTag::margins))
        return success;
    RDOldRecord record = TRY(m_records.read(RDOldTag::margins, {8}));
    // The braces fix the order of the four reads from left to right, which plain arguments would
    // not.
    m_definition.page.setMargins({record.signedWord(), record.signedWord(), record.signedWord(), record.signedWord()});
    return success;
}

KTCode RDOldFormatConverter::readLayout()
{
    for (std::uint16_t count = m_header.nAreas; count > 0; --count)
        TRY(m_records.isNext(RDOldTag::crossTab) ? readCrossTab() : readArea());
    for (std::size_t i = 0; RDGroupAreaPair* group = m_definition.getGroupAreaPair(i); ++i)
        TRY(readGroup(*group));
    // Lines and boxes need the places of the text lines, so they wait until the areas and groups
    // have been read.
    for (std::uint16_t count = m_header.nLineObjects; count > 0; --count)
        TRY(readLineObject());
    for (std::uint16_t count = m_header.nBoxObjects; count > 0; --count)
        TRY(readBoxObject());
    fitObjectsIntoSections();
    return success;
}

// --- Saved data

// The position in the stream stays, so that the records around the saved data are read whether it is wanted or not.
KTResult<std::unique_ptr<KTFileBase>> RDOldFormatConverter::explodeSavedStream(RDOldTag tag)
{
    TLVDescriptor& stream = m_records.stream;
    const std::uint64_t position = stream.getPosition();
    const auto number = static_cast<std::uint16_t>(tag);
    auto file = std::make_unique<KTFile>();
    // The first failure skips the remaining steps, so the one check after them reports any of them
    // as the same error, with its cause attached.
    KTCode code = SeekTLV(stream, number);
    if (code.succeeded())
        code = file->makeTempFile({}, plat::access::readWrite | plat::access::exclusive);
    if (code.succeeded())
        code = KTFile::Remove(file->getFileName()); // the open file keeps its bytes
    if (code.succeeded())
        code = explodeRecords(stream, number, *file);
    if (code.failed())
        return KTRStoreError(codes::systemResourcesLow, code);
    // Writing has left the file at its end; its reader has to start at the first byte.
    TRY(file->seek(0));
    TRY(SeekToTLV(stream, position));
    return file;
}

KTCode RDOldFormatConverter::readSavedData()
{
    if (!m_document.isSubreport())
        m_document.setSaveDataWithReport(m_savedData.has_value());
    if (!m_savedData)
        return success;
    m_savedData->records = TRY(explodeSavedStream(RDOldTag::savedRecords));
    if (m_header.hasSavedMemos)
        m_savedData->memos = TRY(explodeSavedStream(RDOldTag::savedMemos));
    if (m_savedData->orderCount > 0)
        m_savedData->order = TRY(explodeSavedStream(RDOldTag::savedOrder));
    return success;
}

std::optional<RDOldSavedData> RDOldFormatConverter::takeSavedData()
{
    if (m_savedData) {
        // isPrintTime follows the pointer, so it is asked only after contains has found the field
        // still held; a field deleted since would leave the pointer dangling.
        std::erase_if(m_savedData->columns, [this](const RDOldSavedData::Column& column) {
            return !m_heldFields.contains(column.field) || column.field->isPrintTime();
        });
    }
    // Leaves m_savedData empty, so a second call returns nothing.
    return std::exchange(m_savedData, {});
}

// --- What later versions have added at the end

KTCode RDOldFormatConverter::readTrailingRecords()
{
    // Runs twice, since saved data can stand before the label layout as well as after it.
    // readSavedData has already unpacked what is wanted.
    auto skipSavedData = [this] {
        for (const RDOldTag tag : {RDOldTag::savedRecords, RDOldTag::savedMemos, RDOldTag::savedOrder})
            TRY(m_records.skipRun(tag));
        return success;
    };
    TRY(skipSavedData());
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    // A file may end here, which counts as success; other failures are passed on.
    if (const KTCode code = PeekTLV(m_records.stream, tag, length); code.failed())
        return code == codes::endOfFile ? success : code;
    if (m_records.isNext(RDOldTag::labelLayout))
        TRY(readLabelLayout());
    TRY(skipSavedData());

    // These name the saved columns that only formulas use.
    for (std::uint32_t count = m_header.nTrailingReferences; count > 0; --count) {
        if (!m_records.isNext(RDOldTag::fieldReference))
            return refuseOldRecord();
        // Read for its side effects: the field is held and its column is entered. A reference that
        // can't be resolved doesn't stop the conversion, so its error is cleared.
        if (readFieldReference().failed())
            KTRIgnoreError();
    }
    orderGroupSortFields();
    return success;
}

KTCode RDOldFormatConverter::readLabelLayout()
{
    constexpr Twips leastLabelHeight = 15;
    RDOldRecord record = TRY(m_records.read(RDOldTag::labelLayout, {10}));
    RDReportInformation& layout = m_definition.reportInformation;
    for (Twips* length : {&layout.detailWidth, &layout.detailHeight, &layout.horizontalGap, &layout.verticalGap})
        *length = record.signedWord();
    layout.direction = record.enumeration<RDReportInformation::Direction>();
    // A height of 14 becomes 0, and without a name or description the report is then multi-column
    // instead of a label; 15 stays.
    if (layout.detailHeight < leastLabelHeight)
        layout.detailHeight = 0;
    if (m_records.isNext(RDOldTag::labelNames)) {
        RDOldRecord names = TRY(m_records.readAny());
        layout.labelName = names.text();
        layout.labelDescription = names.text();
    }
    const bool isLabel = layout.detailHeight != 0 || !layout.labelName.isEmpty() || !layout.labelDescription.isEmpty();
    m_definition.settings.reportKind = isLabel ? RDReportKind::label : RDReportKind::multiColumn;
    return success;
}

// Puts them into the order of their groups, and drops those that belong to none.
void RDOldFormatConverter::orderGroupSortFields()
{
    std::vector<std::unique_ptr<RDSortField>> ordered;
    // With the groups in the outer loop, sort fields for groups 2 and 1 come out as 1 and 2, and
    // several for one group keep their order. A sort field that isn't on a summary fails the cast
    // and is left out.
    for (std::size_t i = 0; const RDAreaPair* group = m_definition.getGroupAreaPair(i); ++i) {
        for (const RDSortField* sortField : m_definition.sorting.getGroupFields()) {
            auto* summary = castTo<RDSummaryFieldDefinition>(sortField->getField());
            if (summary && summary->getGroup() == group)
                ordered.push_back(std::make_unique<RDSortField>(summary, sortField->direction));
        }
    }
    // Deleting from the end keeps the remaining indexes valid. The entries in ordered are new
    // objects, so emptying the list doesn't touch them.
    while (const std::size_t count = m_definition.sorting.getGroupFields().size())
        m_definition.sorting.deleteGroupField(count - 1, RDReportSorting::ResetGroup::no);
    for (std::size_t i = 0; i < ordered.size(); ++i)
        m_definition.sorting.setGroupField(i, std::move(ordered[i]));
}
