#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/pictures/Printer.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "prompting/PromptManager.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDOwnFormula.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldIndexes.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

// The definition's own record: its settings, and which records follow.
struct RDReportDefinition::StoredRecord : RDReportSettings {
    PageMargins margins;
    RDXmlTag xmlTag;
    bool hasCubeManager = false;
    bool hasPrinter = false;
    bool hasRecordSelection = true;
    bool hasGroupSelection = true;
    bool hasRecordSearch = false;
    bool hasGroupSearch = false;
    bool hasRuler = false;
    bool performGroupingOnServer = false;
    bool suppressIfNoRecords = false;
    bool showAllHeadersOnDrillDown = false;
    std::uint16_t recordSortFieldCount = 0;
    std::uint16_t groupSortFieldCount = 0;
    std::uint16_t areaPairCount = 0;
    std::uint16_t burstingFieldCount = 0;
    std::uint16_t alertCount = 0;

    KTCode storeHyperlink(KTRecordArchive&) const;
    KTCode loadHyperlink(KTRecordArchive&);
    static KTRecordLayout layout();
};

KTCode RDReportDefinition::StoredRecord::storeHyperlink(KTRecordArchive& archive) const
{
    TRY(archive.startRecord(RecordType::hyperlink, 0x0700, 2));
    if (!std::ranges::all_of(hyperlink, &KTString::isEmpty)) {
        for (const KTString& text : hyperlink)
            TRY(archive.store(text));
    }
    return archive.endRecord();
}

KTCode RDReportDefinition::StoredRecord::loadHyperlink(KTRecordArchive& archive)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(RecordType::hyperlink, version, RecordType::endOfDocument, length));
    for (KTString& text : hyperlink) {
        if (length > 0)
            TRY(archive.load(text));
    }
    return archive.skipRestOfRecord();
}

KTRecordLayout RDReportDefinition::StoredRecord::layout()
{
    using Record = StoredRecord;
    static constexpr KTRecordField fields[] = {
        stored<&Record::reportKind>("reportKind"),
        stored<&Record::creationKind>("creationKind"),
        stored<&Record::reportFormatStyle>("reportFormatStyle"),
        stored<&Record::margins>("margins"),
        stored<&Record::hasCubeManager>("hasCubeManager"),
        stored<&Record::hasPrinter>("hasPrinter"),
        stored<&Record::hasRecordSelection>("hasRecordSelection"),
        stored<&Record::hasGroupSelection>("hasGroupSelection"),
        stored<&Record::hasRecordSearch>("hasRecordSearch"),
        stored<&Record::hasGroupSearch>("hasGroupSearch"),
        stored<&Record::hasRuler>("hasRuler"),
        stored<&Record::performGroupingOnServer>("performGroupingOnServer"),
        stored<&Record::recordSetting13>("recordSetting13"),
        stored<&Record::recordSortFieldCount>("recordSortFieldCount"),
        stored<&Record::groupSortFieldCount>("groupSortFieldCount"),
        stored<&Record::areaPairCount>("areaPairCount"),
        reserved<std::uint16_t {0}>(),
        stored<&Record::suppressIfNoRecords>("suppressIfNoRecords"),
        stored<&Record::showAllHeadersOnDrillDown>("showAllHeadersOnDrillDown"),
        stored<&Record::burstingFieldCount>("burstingFieldCount"),
        reserved<std::int16_t {1}>(),
        stored<&Record::use70TextCompatibility>("use70TextCompatibility"),
        stored<&Record::fontSizePercent>("fontSizePercent"),
        stored<&Record::alwaysSortLocally>("alwaysSortLocally"),
        stored<&Record::alertCount>("alertCount"),
        stored<&Record::alwaysMoveKeptGroups>("alwaysMoveKeptGroups"),
        stored<&Record::horizontalPageCount>("horizontalPageCount"),
        stored<&Record::usesUniqueTagNames>("usesUniqueTagNames"),
        stored<&Record::xmlExportSetting>("xmlExportSetting"),
        stored<&Record::xmlTag>("xmlTag"),
        stored<&Record::xmlRootKind>("xmlRootKind"),
        stored<&Record::xmlRootName>("xmlRootName"),
        stored<&Record::recordSetting33>("recordSetting33"),
        stored<&Record::adjustMarginsToPrinter>("adjustMarginsToPrinter"),
        byHand<&Record::storeHyperlink, &Record::loadHyperlink>("hyperlink"),
        stored<&Record::loadedFromOldVersion>("loadedFromOldVersion"),
        stored<&Record::keepImageColourDepth>("keepImageColourDepth"),
        stored<&Record::hyperlinkFixupPending>("hyperlinkFixupPending"),
        stored<&Record::recordSetting39>("recordSetting39"),
        stored<&Record::recordSetting40>("recordSetting40"),
        reserved<std::int16_t {0}>(),
        reserved<std::int16_t {0}>(),
    };
    return {.type = RecordType::definition, .level = 4, .fields = fields};
}

static constexpr KTRecordLayout definitionEndLayout {.type = RecordType::endOfDefinition, .level = 0};

static KTCode unlessAbsent(KTCode code) { return code == codes::recordNotFound ? success : code; }

// --- Storing

KTResult<RDReportDefinition::StoredRecord> RDReportDefinition::makeStoredRecord()
{
    const std::size_t recordSortFieldCount = sorting.getRecordFields().size();
    const std::size_t groupSortFieldCount = sorting.getGroupFields().size();
    const std::size_t burstingFieldCount = sorting.getBurstingFields().size();
    const std::size_t alertCount = alerts.get().size();
    if (std::max({recordSortFieldCount, groupSortFieldCount, burstingFieldCount, alertCount}) > UINT16_MAX)
        return KTRStoreError(codes::notSupported);
    StoredRecord record;
    static_cast<RDReportSettings&>(record) = settings;
    record.margins = page.getStoredMargins();
    record.xmlTag = xmlTag;
    record.hasCubeManager = !olapGrids.empty();
    record.hasPrinter = page.getPrinterToStore() != nullptr;
    record.hasRuler = m_ruler != nullptr;
    record.performGroupingOnServer = m_performGroupingOnServer;
    record.suppressIfNoRecords = m_suppressIfNoRecords;
    record.showAllHeadersOnDrillDown = m_showAllHeadersOnDrillDown;
    record.recordSortFieldCount = static_cast<std::uint16_t>(recordSortFieldCount);
    record.groupSortFieldCount = static_cast<std::uint16_t>(groupSortFieldCount);
    record.areaPairCount = static_cast<std::uint16_t>(m_areaPairs.size());
    record.burstingFieldCount = static_cast<std::uint16_t>(burstingFieldCount);
    record.alertCount = static_cast<std::uint16_t>(alertCount);
    return record;
}

KTCode RDReportDefinition::storeRecordSelection(KTRecordArchive& archive)
{
    RDFormulaFieldDefinition& own = getRecordSelectionFormula();
    const RDFormulaFieldDefinition& extra = getExtraSelectionFormula();
    if (extra.getText().isEmpty() || !extra.hasCode())
        return own.store(archive);

    RDOwnFormula combined(*m_fieldManager, FLFormulaKind::recordSelection);
    if (own.getText().isEmpty()) {
        combined.formula.setFormulaText(extra.getText(), extra.getSyntax());
    } else {
        // A comment on the last line must not swallow the parenthesis.
        auto enclose = [](const KTString& text) {
            return u"(" + text + (text.find(u"//") == KTString::notFound ? u")" : u"\r\n)");
        };
        combined.formula.setFormulaText(
            enclose(own.getText()) + u" AND " + enclose(extra.getText()), FLSyntax::vortane);
    }
    combined.formula.setFormulaOption(own.getFormulaOption());
    combined.use.set(&combined.formula);
    TRY(combined.formula.check());
    return combined.formula.store(archive);
}

KTCode RDReportDefinition::storeLists(KTRecordArchive& archive)
{
    const RDFieldIndexes indexes;
    for (RDSortField* field : sorting.getRecordFields())
        TRY(field->store(archive));
    for (RDSortField* field : sorting.getGroupFields())
        TRY(field->store(archive));
    for (RDAreaPair* pair : getAreaPairs())
        TRY(pair->store(archive));
    if (m_ruler)
        TRY(m_ruler->store(archive));
    for (const RDBurstingField* field : sorting.getBurstingFields())
        TRY(storeRecord(archive, *field));
    for (RDReportAlert* alert : alerts.getOwn())
        TRY(alert->store(archive));
    return success;
}

KTCode RDReportDefinition::store(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, TRY(makeStoredRecord())));
    if (m_database)
        TRY(m_database->saveDatabaseInfo(archive, *m_document.getStorage()));
    if (Printer* printer = page.getPrinterToStore())
        TRY(printer->store(archive));
    if (!olapGrids.empty())
        TRY(m_cubeManager->store(archive));
    TRY(m_promptManager->store(archive));
    TRY(m_fieldManager->storeFieldSet(archive));
    TRY(storeRecord(archive, reportInformation));
    TRY(storeRecordSelection(archive));
    TRY(getGroupSelectionFormula().store(archive));
    TRY(storeLists(archive));
    TRY(storeRecord(archive, options));
    return storeRecord(archive, definitionEndLayout, this);
}

// --- Loading

KTCode RDReportDefinition::loadSurroundings(KTRecordArchive& archive, const StoredRecord& record)
{
    if (auto loadDatabase = getUpperLayers().loadDatabase) {
        m_database = TRY(loadDatabase(*this, archive, *m_document.getStorage()));
        const KTString& path = m_document.getPathName();
        m_database->setReportFolder(path.isEmpty() ? m_document.getMainReport().getPathName() : path);
    }
    if (record.hasPrinter) {
        std::shared_ptr<Printer> printer = TRY(Printer::load(archive));
        if (!isSubreport())
            page.initPrinter(std::move(printer));
    }
    if (record.hasCubeManager)
        TRY(m_cubeManager->load(archive));
    m_promptManager = std::make_unique<PromptManager>([this] { setModified(); });
    return unlessAbsent(m_promptManager->load(archive));
}

KTCode RDReportDefinition::loadFormulas(KTRecordArchive& archive, const StoredRecord& record)
{
    for (auto [isStored, kind] : {std::pair(record.hasRecordSelection, FLFormulaKind::recordSelection),
             std::pair(record.hasGroupSelection, FLFormulaKind::groupSelection)}) {
        if (!isStored)
            continue;
        // A stored formula may have another kind: some writers put the extra selection in place of the record
        // selection.
        RDFormulaFieldDefinition& formula = createOwnFormula(kind).formula;
        TRY(formula.load(archive));
        formula.setFormulaKind(kind);
    }
    for (const bool isStored : {record.hasRecordSearch, record.hasGroupSearch}) {
        if (isStored)
            TRY(RDOwnFormula(*m_fieldManager, FLFormulaKind::recordSearch).formula.load(archive));
    }
    completeOwnFormulas();
    return success;
}

// The pairs must be an optional page pair, the report pair, the groups and the details.
KTCode RDReportDefinition::loadAreaPairs(KTRecordArchive& archive, std::uint16_t count)
{
    for (; count > 0; --count) {
        auto pair = TRY(RDAreaPair::load(archive, *this, static_cast<std::uint16_t>(getNGroups())));
        const bool isInOrder = m_areaPairs.size() == 0 || getAreaPairs().back()->getKind() < pair->getKind()
            || (pair->isGroup() && getAreaPairs().back()->isGroup());
        m_areaPairs.insert(atEnd, std::move(pair));
        if (!isInOrder || getNGroups() > maxGroups)
            return KTRStoreError(codes::invalidTaggedRecord);
    }
    if (!getReportAreaPair() || !getDetailAreaPair())
        return KTRStoreError(codes::invalidTaggedRecord);
    rebuildSectionList();

    for (std::size_t i = 0; RDGroupOptions* group = getGroupOptions(i); ++i) {
        group->setActive(true);
        TRY(group->finishLoading());
    }
    TRY(m_fieldManager->resolveAfterLoad());
    for (const RDSection* section : m_sections) {
        // Finishing one object may delete others, or move it to another section.
        for (std::size_t i = 0; i < section->getObjects().size();) {
            RDReportObject* object = section->getObjects()[i].get();
            TRY(object->finishLoading());
            if (i < section->getObjects().size() && section->getObjects()[i].get() == object)
                ++i;
        }
    }
    return success;
}

KTCode RDReportDefinition::loadLists(KTRecordArchive& archive, const StoredRecord& record)
{
    TRY(sorting.loadRecordFields(archive, record.recordSortFieldCount));
    TRY(sorting.loadGroupFields(archive, record.groupSortFieldCount));
    TRY(loadAreaPairs(archive, record.areaPairCount));
    if (record.hasRuler)
        TRY(getRuler().load(archive));
    TRY(sorting.loadBurstingFields(archive, record.burstingFieldCount));
    for (std::uint16_t count = record.alertCount; count > 0; --count)
        alerts.add(*TRY(RDReportAlert::createFromArchive(archive, *this)));
    return success;
}

KTCode RDReportDefinition::load(KTRecordArchive& archive)
{
    StoredRecord record;
    TRY(loadRecord(archive, record));
    settings = record;
    page.initMargins(record.margins);
    xmlTag = record.xmlTag;
    m_performGroupingOnServer = record.performGroupingOnServer;
    m_suppressIfNoRecords = record.suppressIfNoRecords;
    m_showAllHeadersOnDrillDown = record.showAllHeadersOnDrillDown;
    if (settings.reportKind < RDReportKind::columnar || settings.reportKind > RDReportKind::multiColumn)
        return KTRStoreError(codes::invalidTaggedRecord);
    if (const SavedDataOptionGroup& defaults = getSavedDataOptionGroup();
        m_document.getVersion().major < 8 && defaults.use70TextCompatability) {
        settings.use70TextCompatibility = true;
        settings.fontSizePercent = defaults.multiplyFontSize;
    }
    if (m_document.getVersion().major < 9)
        settings.loadedFromOldVersion = true;

    TRY(loadSurroundings(archive, record));
    m_fieldManager = std::make_unique<RDFieldManager>(*this);
    TRY(m_fieldManager->loadFieldSet(archive));
    TRY(loadRecord(archive, reportInformation));
    TRY(loadFormulas(archive, record));
    TRY(loadLists(archive, record));
    TRY(unlessAbsent(loadRecord(archive, options)));
    TRY(loadRecord(archive, definitionEndLayout, this));

    if (std::exchange(settings.hyperlinkFixupPending, false))
        fixUpHyperlinks();
    return m_database ? m_database->bindParameterValueSets() : success;
}

// Old links named their groups with ToText({field}), which adds decimals to a whole number. They get ",0".
static KTString addDecimalCounts(const KTString& text, const RDReportDefinition& report)
{
    KTString result;
    std::int32_t done = 0;
    for (std::size_t i = 0; const RDGroupOptions* group = report.getGroupOptions(i); ++i) {
        const std::int32_t start = text.find(u"{", done);
        const std::int32_t end = start == KTString::notFound ? start : text.find(u"}", start);
        if (end == KTString::notFound)
            break;
        result += text.mid(done, end + 1 - done);
        done = end + 1;
        const RDFieldDefinition* field = group->getConditionField();
        if (field && field->getValueType() < RDValueType::number
            && field->getFormulaForm() == text.mid(start, done - start))
            result += u",0";
    }
    return result + text.mid(done);
}

void RDReportDefinition::fixUpHyperlinks()
{
    std::ranges::for_each(getObjects(), &RDReportObject::upgradeHyperlinkType); // which lists those in grids, too
    for (RDReportObject* object : std::vector(m_hyperlinkedObjects)) {
        if (object->getHyperlinkType() != vxHyperlinkReportObject)
            continue;
        const RDHyperlinkInfo* link = object->getHyperlinkInfo();
        auto* target = link
            ? castTo<RDReportObject>(m_names.lookupNamedObject(link->getText(RDHyperlinkInfo::bookmark)))
            : nullptr;
        if (target && target->getSection()->getKind() == RDAreaPairKind::page) {
            object->setHyperlinkType(vxHyperlinkUndefined);
            continue;
        }
        bool isFormula = false;
        const KTString text = object->getHyperlinkText(isFormula);
        const KTString rewritten = addDecimalCounts(text, *this);
        if (rewritten == text)
            continue;
        if (auto* formula = object->getObjectFormat().getConditionFormula(RDFormattingKind::hyperlinkText))
            formula->setFormulaText(rewritten, formula->getSyntax());
        else
            object->setHyperlinkText(rewritten, isFormula);
    }
}

// --- For tests and diagnosis

KTString RDReportDefinition::dump() const
{
    KTString out;
    for (std::size_t i = 0; const RDGroupAreaPair* group = getGroupAreaPair(i); ++i)
        out += group->getDefaultName() + u"\n";
    for (const RDSection* section : m_sections)
        out += section->dump();
    for (const FLFormulaKind kind : {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection}) {
        if (const RDFormulaFieldDefinition* formula = getOwnFormula(kind); !formula->getText().isEmpty())
            out += getSelectionFormulaName(kind) + u": " + formula->getText() + u"\n";
    }
    for (auto sortFields : {sorting.getRecordFields(), sorting.getGroupFields()}) {
        for (const RDSortField* field : sortFields)
            out += u"sort " + field->getField()->getFormulaForm()
                + (field->direction == vxDescendingOrder ? u" descending\n" : u"\n");
    }
    return out;
}
