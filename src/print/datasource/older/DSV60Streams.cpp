// The data sources and parameters of versions 5 and 6. A stream has no lengths, so also the parts that aren't kept are
// read, up to the saved records.

#include "data/DBDatabaseDefinition.h"
#include "ktlib/archive/KTArchive.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/datasource/older/DSOlderData.h"
#include "print/parameters/DSReportParameters.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRRowConverter.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

namespace {

constexpr std::uint16_t firstVersion = 0x0500;
constexpr std::uint16_t secondVersion = 0x0501;
// In this version a drill-down and a set of parameters each have a group path at their end.
constexpr std::uint16_t groupPathVersion = 0x0650;
using Word = std::uint16_t;
using Long = std::uint32_t; // also an enumeration

// The values that all these objects are made of.
class V60Reader {
public:
    V60Reader(KTArchive& archive, RDReportDocument& document)
        : m_archive(archive)
        , m_document(document)
    {
    }

protected:
    template <typename T>
    KTResult<T> read()
    {
        T value {};
        TRY(m_archive.load(value));
        return value;
    }
    // Reads values of these types in order and drops them. After a failure the conditional keeps
    // the rest from being read, and that first failure is returned.
    template <typename... Types>
    KTCode skip()
    {
        KTCode code;
        ((code = code.failed() ? code : read<Types>().code()), ...);
        return code;
    }

    KTResult<Word> readVersion(Word oldest = firstVersion, Word newest = firstVersion);
    KTResult<Long> openObject(Long lastKind = 1); // returns its kind, or 0 if there is no object
    KTCode readList(const std::function<KTCode(Long kind)>& readObject, Long lastKind = 1);
    KTResult<RDFieldDefinition*> loadFieldRefFromArchive(const RDReportDocument&);

    KTArchive& m_archive;
    RDReportDocument& m_document;
};

// Both limits are included; without arguments, exactly firstVersion is accepted.
KTResult<Word> V60Reader::readVersion(Word oldest, Word newest)
{
    Word version = TRY(read<Word>());
    if (version < oldest || version > newest)
        return KTRStoreError(codes::versionMismatch);
    return version;
}

// The flag is true if there is no object, and then no kind follows. Otherwise the kind has to be
// from 1 to lastKind, which leaves 0 free as the answer for no object.
KTResult<Long> V60Reader::openObject(Long lastKind)
{
    if (TRY(read<bool>()))
        return Long {0};
    Long kind = TRY(read<Long>());
    if (kind == 0 || kind > lastKind)
        return KTRStoreError(codes::memoryFull);
    return kind;
}

// Empty entries count in the list but don't reach readObject. That function has to read its object
// to the end, since the next entry begins right there.
KTCode V60Reader::readList(const std::function<KTCode(Long)>& readObject, Long lastKind)
{
    for (Word count = TRY(read<Word>()); count > 0; --count) {
        if (const Long kind = TRY(openObject(lastKind)))
            TRY(readObject(kind));
    }
    return success;
}

// An empty reference gives null, while one that names an unknown field is an error. Callers
// therefore have to be ready for null.
KTResult<RDFieldDefinition*> V60Reader::loadFieldRefFromArchive(const RDReportDocument& document)
{
    if (TRY(read<bool>()))
        return static_cast<RDFieldDefinition*>(nullptr);
    const RDFieldKind kind {TRY(read<std::int32_t>())};
    RDFieldDefinition* field =
        document.getDefinition().getFieldManager().getFieldByKindAndIndex(kind, TRY(read<Word>()));
    if (!field)
        return KTRStoreError(codes::fieldReferenceInvalid);
    return field;
}

// --- Parameters

class V60ParameterReader : public V60Reader {
public:
    using V60Reader::V60Reader;

    KTResult<DSDataSourceParameters> readParameters();
    KTResult<DSDataSourceParameters> readParametersObject();
    KTResult<std::unique_ptr<DSReportParameters>> readReportParameters();

protected:
    KTResult<RDReportDocument*> findChild(Long id);

private:
    KTResult<RDReportDocument*> readDocument();
    KTResult<DSGroupPath> readGroupPath();
    KTResult<std::unique_ptr<DSDrillDownParameters>> readDrillDown(const RDReportDocument&);
    KTCode readValue(DSDataSourceParameters&);
};

// An id that leads to no subreport with a definition is an error, so callers can use the result
// without asking for null.
KTResult<RDReportDocument*> V60ParameterReader::findChild(Long id)
{
    RDReportDocument* child = RDReportDocument::of(m_document.childFromID(id));
    if (!child || !child->hasDefinition())
        return KTRStoreError(codes::versionMismatch);
    return child;
}

KTResult<RDReportDocument*> V60ParameterReader::readDocument()
{
    // If the flag is true, the document is the present one and no id follows.
    return TRY(read<bool>()) ? &m_document : findChild(TRY(read<Long>()));
}

// A number that belongs to no level comes first.
KTResult<DSGroupPath> V60ParameterReader::readGroupPath()
{
    const Word levelCount = TRY(read<Word>());
    DSGroupPath path;
    path.setNLevels(levelCount);
    // The loop includes levelCount itself, so a path of 2 levels has 3 numbers, at positions 0, 1
    // and 2.
    for (std::size_t level = 0; level <= levelCount; ++level)
        path.setAt(level, TRY(read<Long>()));
    return path;
}

KTResult<std::unique_ptr<DSDrillDownParameters>> V60ParameterReader::readDrillDown(const RDReportDocument& document)
{
    const Word version = TRY(readVersion(firstVersion, groupPathVersion));
    auto drillDown = std::make_unique<DSDrillDownParameters>();
    drillDown->level = TRY(read<Word>());
    drillDown->firstRecord = TRY(read<Long>());
    drillDown->recordCount = TRY(read<Long>());
    drillDown->isMerged = TRY(read<bool>());
    // Both fields come before both values, and a value can be read only by the type of its field.
    // Without a field, the type none is used.
    RDFieldDefinition* first = TRY(loadFieldRefFromArchive(document));
    RDFieldDefinition* second = TRY(loadFieldRefFromArchive(document));
    auto readValueOf = [&](const RDFieldDefinition* field) {
        return loadValueOfType(m_archive, field ? field->getValueType() : RDValueType::none);
    };
    drillDown->setFirstField(first, TRY(readValueOf(first)));
    drillDown->setSecondField(second, TRY(readValueOf(second)));
    if (version == groupPathVersion)
        drillDown->groupPath = TRY(readGroupPath());
    return drillDown;
}

// The first version holds one value, the second a list of values and a list of bounds. Both are
// read to the end before the first check on them, so the archive stands behind the value even if
// there is nothing to keep.
KTCode V60ParameterReader::readValue(DSDataSourceParameters& parameters)
{
    const bool hasList = TRY(readVersion(firstVersion, secondVersion)) == secondVersion;
    const Word id = TRY(read<Word>());
    const RDValueType type {TRY(read<std::int32_t>())};
    if (hasList)
        TRY(skip<bool>()); // whether they are ranges, which the bounds tell too
    std::vector<RDValueBytes> values;
    for (Word count = hasList ? TRY(read<Word>()) : 1; count > 0; --count)
        values.push_back(TRY(loadValueOfType(m_archive, type)));
    std::vector<std::uint8_t> bounds;
    for (Word count = hasList ? TRY(read<Word>()) : 0; count > 0; --count)
        bounds.push_back(TRY(read<std::uint8_t>()));
    if (values.empty())
        return success;

    RDPromptingVarFieldDefinition* field =
        parameters.getReportDocument()->getDefinition().getFieldManager().findPromptingVarFieldByParameterID(id);
    // Each entry of the bounds belongs to a pair of values: 2 entries need 4 values, of which 0
    // and 1 make the first range, 2 and 3 the second. The type has to be that of the field, since
    // the values were read by the stored one.
    if (!field || field->getValueType() != type || (!bounds.empty() && values.size() != 2 * bounds.size()))
        return KTRStoreError(codes::versionMismatch);
    DSPromptingVarValue& value = parameters.getOrAddPromptingVarValue(*field);
    for (std::size_t i = 0; i < bounds.size(); ++i)
        TRY(value.addRange(values[2 * i], values[2 * i + 1], bounds[i]));
    // Runs only if there are no bounds: the first value is set, and the others are added to it.
    for (std::size_t i = 0; bounds.empty() && i < values.size(); ++i)
        i == 0 ? value.setValue(values[i]) : value.addValue(values[i]);
    return success;
}

// The oldest procedures kept the values of their parameters with their tables.
void addDatabaseValues(DSDataSourceParameters& parameters)
{
    const RDReportDefinition& report = parameters.getReportDocument()->getDefinition();
    if (!report.getDatabase())
        return;
    // A parameter for which the database keeps no value stays as the stream gave it.
    for (auto* field : report.getFieldManager().getFields<RDPromptingVarFieldDefinition>()) {
        if (const auto* kept = DBDatabaseDefinition::of(report).findParameterValueById(field->getParameterId()))
            parameters.getOrAddPromptingVarValue(*field).copyValuesFrom(*kept);
    }
}

// The document comes first, since the drill-down and the values look up their fields in it. The
// values kept with the database follow at the end, once those of the stream are in place.
KTResult<DSDataSourceParameters> V60ParameterReader::readParameters()
{
    const Word version = TRY(readVersion(firstVersion, groupPathVersion));
    DSDataSourceParameters parameters(TRY(readDocument()));
    if (TRY(openObject()))
        parameters.setDrillDownParameters(TRY(readDrillDown(*parameters.getReportDocument())));
    TRY(readList([&](Long) { return readValue(parameters); }));
    if (version == groupPathVersion)
        TRY(readGroupPath()); // a copy of the drill-down's
    addDatabaseValues(parameters);
    return parameters;
}

// A missing object is damage here, unlike in readReportParameters, where an empty entry gives
// null.
KTResult<DSDataSourceParameters> V60ParameterReader::readParametersObject()
{
    return TRY(openObject()) ? readParameters() : refuseDamagedData();
}

KTResult<std::unique_ptr<DSReportParameters>> V60ParameterReader::readReportParameters()
{
    if (!TRY(openObject()))
        return std::unique_ptr<DSReportParameters>();
    TRY(readVersion());
    TRY(skip<Word>()); // its id, which the list gives anew
    auto result = std::make_unique<DSReportParameters>(TRY(readDocument()));
    TRY(readList([&](Long) {
        result->replaceParameters(TRY(readParameters()));
        return success;
    }));
    return result;
}

// --- A data source

class V60SourceReader : public V60ParameterReader {
public:
    V60SourceReader(KTArchive& archive, DataSourceManager& manager)
        : V60ParameterReader(archive, manager.getDocument())
        , m_manager(manager)
    {
    }
    KTResult<DSOlderData> readDataSource();

private:
    // These are the numbers in the stream, so the order is fixed. They begin at 1 because
    // openObject answers 0 for no object.
    enum ItemKind : Long { fieldItem = 1, valueItem, columnItem, specialFieldItem, formulaItem, summaryItem };

    KTCode readBase();
    KTCode readItem(Long kind);
    KTCode skipObjectIndex();
    KTCode skipGroupItem();
    KTCode skipCrossTabItem();
    KTCode readReportState();
    KTCode loadConstants(Long streamNumber, Word formulasSize);

    DataSourceManager& m_manager;
    // Filled step by step while reading and moved out at the end, so a reader serves for one data
    // source.
    DSOlderData m_data;
    // Both parts are filled by readItem and have to be complete before the records and constants
    // are loaded by them.
    SRStoredPart m_columns;
    SRStoredPart m_constantColumns;
};

KTCode V60SourceReader::readBase()
{
    const Word version = TRY(readVersion(firstVersion, secondVersion));
    m_data.parameters = TRY(readParametersObject());
    for (Word count = TRY(read<Word>()); count > 0; --count) {
        // If the child isn't found, its key is still read, since it stands in the stream all the
        // same; only then is the entry dropped.
        DSOlderData::Attachment attachment {RDReportDocument::of(m_document.childFromID(TRY(read<Long>()))), {}};
        if (version == firstVersion)
            attachment.key = TRY(readParametersObject());
        else
            attachment.key = TRY(read<std::int16_t>());
        if (attachment.document)
            m_data.attachments.push_back(std::move(attachment));
    }
    // A data source has to belong to the document that is being read.
    return m_data.parameters.getReportDocument() == &m_document ? success : refuseDamagedData();
}

// True means that there is no index, so a number follows only after false.
KTCode V60SourceReader::skipObjectIndex() { return TRY(read<bool>()) ? success : skip<Word>(); }

// Each class of item adds its version and its values to those of its base. Only the places of columns are kept.
KTCode V60SourceReader::readItem(Long kind)
{
    TRY(readVersion());
    RDFieldDefinition* field = TRY(loadFieldRefFromArchive(m_document));
    if (kind == fieldItem)
        return success;
    TRY(readVersion());
    const Word offset = TRY(read<Word>());
    const Word presenceBit = TRY(read<Word>());
    // The kinds other than a plain value add a version of their own here.
    if (kind != valueItem)
        TRY(readVersion());
    if (kind == summaryItem) {
        TRY(skip<Word>()); // its group
        TRY(skipObjectIndex()); // its cross-tab
        TRY(loadFieldRefFromArchive(m_document));
        // The second pair of parentheses keeps the comma between the types from splitting the
        // macro's argument.
        TRY((skip<Long, Long>())); // its operation
    }
    // By now the item has been read to its end, so returning here doesn't shift what follows.
    if (kind != columnItem || !field || !isA<RDDatabaseFieldDefinition>(*field) || m_columns.find(field))
        return success;

    SRFieldSlot slot {field->getValueType(), offset, SRStoredPart::getSlotSize(*field), presenceBit};
    // Memos are numbered from 0 in the order in which their columns appear.
    if (slot.isMemo())
        slot.memoIndex = m_columns.memoCount++;
    // As in the older format, a constant memo stays with the rows.
    const bool isConstant = !slot.isMemo() && field->getEvaluationTime() == FLFieldTime::constant;
    (isConstant ? m_constantColumns : m_columns).columns.push_back({field, 0, slot});
    return success;
}

KTCode V60SourceReader::skipGroupItem()
{
    TRY(readVersion()); // of the item, and then of its options
    TRY(readVersion());
    TRY(loadFieldRefFromArchive(m_document));
    TRY((skip<Long, Long, Word>())); // condition and direction
    // In contrast to skipObjectIndex, true means here that a number follows.
    if (TRY(read<bool>()))
        TRY(skip<Word>()); // its area pair
    if (TRY(openObject())) { // a specified order
        TRY(readVersion());
        TRY(readList([&](Long) { return skip<Word, KTString, KTString>(); }));
        TRY(skip<Long>());
    }
    TRY((skip<KTString, Word, bool, KTString>())); // the names of the others, and top N
    TRY(loadFieldRefFromArchive(m_document)); // the group's name
    return loadFieldRefFromArchive(m_document).code(); // the formula of its order
}

KTCode V60SourceReader::skipCrossTabItem()
{
    TRY(readVersion(firstVersion, secondVersion));
    TRY(skipObjectIndex());
    TRY(readList([&](Long) { return skipGroupItem(); })); // rows
    TRY(readList([&](Long) { return skipGroupItem(); })); // columns
    return skip<Word>();
}

// The numbers of lists are part of the format and have to match it exactly. A selection is a
// single item that may be absent and, unlike a list, has no count in front.
KTCode V60SourceReader::readReportState()
{
    constexpr int leadingLists = 4; // columns, and the formulas of each time
    constexpr int selections = 2;
    constexpr int trailingLists = 2; // special fields and summaries
    auto readItems = [&] { return readList([&](Long kind) { return readItem(kind); }, summaryItem); };
    for (int list = 0; list < leadingLists; ++list)
        TRY(readItems());
    for (int selection = 0; selection < selections; ++selection) {
        if (const Long kind = TRY(openObject(summaryItem)))
            TRY(readItem(kind));
    }
    for (int list = 0; list < trailingLists; ++list)
        TRY(readItems());
    TRY(readList([&](Long) { return skipGroupItem(); }));
    return readList([&](Long) { return skipCrossTabItem(); });
}

// The stream begins with the constant formulas, which are passed over: of 40 bytes with a
// formulasSize of 12, the 28 from byte 12 on are used. Without constant columns the stream isn't
// even opened.
KTCode V60SourceReader::loadConstants(Long streamNumber, Word formulasSize)
{
    if (m_constantColumns.columns.empty())
        return success;
    const RDValueBytes images = TRY(
        TRY(m_manager.getStreamPool().openWholeStream({streamNumber, u"ConstantRecordsStream"}))->readUncompressed());
    if (formulasSize > images.size())
        return refuseDamagedData();
    return loadNarrowConstants(m_data.constants, std::span(images).subspan(formulasSize), m_constantColumns);
}

// The order of the steps is that of the stream, and the columns found in the report state are
// needed to load the records. The method ends early, with null records, for an empty object, for a
// kind other than reading, for a drill-down and if no records were saved.
KTResult<DSOlderData> V60SourceReader::readDataSource()
{
    constexpr Word newestVersion = 0x0502;
    using Kind = DSDataSourceBase::Kind;
    const Long kind = TRY(openObject(static_cast<Long>(Kind::drillDownView)));
    if (kind == 0)
        return DSOlderData();
    TRY(readBase());
    if (kind != static_cast<Long>(Kind::reading) || m_data.parameters.getDrillDownParameters())
        return std::move(m_data); // its parameters say which records of another data source it shows
    TRY(readVersion(secondVersion, newestVersion));
    TRY(readVersion());
    TRY(skip<Long>()); // the status of its data
    // The 15 words are read as one block of 30 bytes and not used. Their number has to stay, or
    // the date would be read from the wrong place.
    std::array<Word, 15> countsAndSizes; // the saved records have their own
    TRY(m_archive.loadBlock(countsAndSizes.data(), sizeof countsAndSizes));
    m_data.date = TRY(read<KTDate>());
    m_data.time = TRY(read<KTTime>());
    TRY(readReportState());

    const bool hasRecords = TRY(read<bool>());
    TRY((skip<bool, bool, bool>())); // whether formulas, totals and order are valid
    const Word constantFormulaCount = TRY(read<Word>());
    TRY(skip<Word>());
    const Word constantFormulasSize = TRY(read<Word>());
    const Long constantStream = TRY(read<Long>());
    TRY(skip<Word>());
    // The second flag is read only if the first one is true, which the order of the condition
    // ensures.
    if (!hasRecords || !TRY(read<bool>()))
        return std::move(m_data);
    if (TRY(read<Long>()) != 1) // the kind of the saved records
        return refuseDamagedData();
    m_data.records = TRY(
        SRSavedRecords::loadFromArchive(m_archive, m_manager.getStreamPool(), m_columns, m_manager.getTempStorage()));
    // Without constant formulas the stored size is ignored, and the database values are taken from
    // byte 0.
    TRY(loadConstants(constantStream, constantFormulaCount > 0 ? constantFormulasSize : 0));
    return std::move(m_data);
}

} // namespace

KTResult<DSOlderData> loadV60DataSource(KTArchive& archive, DataSourceManager& manager)
{
    return V60SourceReader(archive, manager).readDataSource();
}

KTResult<std::unique_ptr<DSReportParameters>> loadV60ReportParameters(KTArchive& archive, RDReportDocument& document)
{
    return V60ParameterReader(archive, document).readReportParameters();
}
