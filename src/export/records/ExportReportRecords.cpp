// The records of reports, areas and sections.

#include "export/records/ExportFormats.h"
#include "export/records/ExportJobContext.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/pictures/Printer.h"
#include "main/OptionGroups.h"
#include "messages/output.h"
#include "platform/files/Path.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <ranges>

KTResult<QPFReportRecord*> ExportJobContext::makeReportRecord(const DSDataSourceBase& source)
{
    // A report without a path, such as one never saved, goes by the text for untitled documents.
    KTString name = source.getReportDocument().getPathName();
    if (name.isEmpty())
        name.loadString(codes::untitled);
    QPFReportRecord& record =
        makeReportRecord({source.getDefinitionInterface(), source.getDrillDownLevel(), &source.getParameters()}, name);
    // The call above returns a plain reference and cannot fail by itself. A subreport whose
    // definition could not be had leaves its code in m_error, and here, after the whole tree of
    // subreports is built, it becomes the result.
    TRY(m_error);

    const std::span<const std::uint32_t> path = source.getDrillDownGroupPath().getNumbers();
    record.drillDownLevelCount = static_cast<std::uint32_t>(path.size());
    // An empty path is a null pointer with a count of 0. Otherwise the numbers are copied, so the
    // record does not depend on the data source.
    record.drillDownPath = path.empty() ? nullptr : m_arena.copy(path);
    return &record;
}

// Serves the main report and, by way of areas, sections, objects and makeSubreportRecord, each
// subreport inside it. A subreport has a view with a definition only, and an empty document name.
QPFReportRecord& ExportJobContext::makeReportRecord(const View& view, const KTString& documentName)
{
    const RDReportDefinition& definition = view.definition.getDefinition();
    auto& record = m_arena.make<QPFReportRecord>();
    record.documentName = m_arena.copyText(documentName);
    describeDocument(record, definition.getReportDocument());

    const RDReportKind kind = definition.getReportKind();
    // Every kind other than label and multiColumn counts as columnar.
    record.mode = kind == RDReportKind::label ? QPFReportMode::label
        : kind == RDReportKind::multiColumn   ? QPFReportMode::multiColumn
                                              : QPFReportMode::columnar;
    // Interfaces older than the area records learn of a grid through the mode. It replaces the
    // mode chosen above, even that of a label report.
    if (interfaceVersion < qpVersion::areaRecords && view.definition.hasObject(&isA<RDGridObject>))
        record.mode = QPFReportMode::withGrid;
    const PageMargins margins = definition.page.getMargins();
    record.topMargin = static_cast<std::uint16_t>(margins.top);
    record.leftMargin = static_cast<std::uint16_t>(margins.left);
    record.bottomMargin = static_cast<std::uint16_t>(margins.bottom);
    record.rightMargin = static_cast<std::uint16_t>(margins.right);
    record.groupLevelCount = view.definition.getNGroupLevels();

    // Both formulas are passed by address and so are never null; the record always points to a
    // field record for each.
    record.recordSelection = getFieldRecord(&definition.getRecordSelectionFormula());
    record.groupSelection = getFieldRecord(&definition.getGroupSelectionFormula());
    describeSorting(record, definition);
    // Without this, the record has neither areas nor layouts, and hence no objects or subreports
    // either.
    if (takesAreas)
        describeAreas(record, view);

    record.usesUniqueTagNames = definition.settings.usesUniqueTagNames;
    record.xmlSetting = definition.settings.xmlExportSetting;
    record.xmlTag = makeXmlTagRecord(definition.xmlTag);
    record.xmlRootKind = static_cast<std::uint16_t>(definition.settings.xmlRootKind);
    record.xmlRootName = m_arena.copyText(definition.settings.xmlRootName);
    record.tempFolder = m_arena.copyText(plat::tempFolder());
    record.usesComplexScripts = definition.complexScriptMode;
    record.allowsCompanionFormats = getExportOptionGroup().disableCompanionFormats == 0;
    record.parameters = makeParameterListRecord(view.parameters);
    record.locale = plat::getUserLocale();
    return record;
}

void ExportJobContext::describeDocument(QPFReportRecord& record, const RDReportDocument& document)
{
    // The major number fills the upper 16 bits: version 9.2 gives 9 * 65536 + 2 = 589826. The
    // shift binds more tightly than the or, so no parentheses are needed.
    record.fileVersion = std::uint32_t {document.getVersion().major} << 16 | document.getVersion().minor;
    record.title = m_arena.copyText(document.isSubreport() ? document.getSubreportName() : document.getDocumentTitle());
    // Set before the early return, so that it has a text for subreports and for documents without
    // summary information too.
    record.comments = u"";
    // Subreports end here: summary information and printer are recorded for the main document
    // only.
    if (document.isSubreport())
        return;

    if (const KTSummInfo* summary = document.getSummInfo()) {
        // The title from the summary information wins over the one set above, but only if it is
        // not empty.
        if (const KTString title = summary->GetTitle(); !title.isEmpty())
            record.title = m_arena.copyText(title);
        record.comments = m_arena.copyText(summary->GetComments());
        record.author = m_arena.copyText(summary->GetAuthor());
        record.subject = m_arena.copyText(summary->GetSubject());
        record.keywords = m_arena.copyText(summary->GetKeywords());
    }
    // Dereferenced without a test, so the page of a main document must have a printer.
    const Printer& printer = *document.getDefinition().page.getPrinter();
    record.printerDriver = m_arena.copyText(printer.getDriver());
    record.printerName = m_arena.copyText(printer.getName());
    record.printerPort = m_arena.copyText(printer.getPort());
    if (printer.getSettings())
        record.deviceMode = m_arena.copy<std::byte>(printer.getSettings()->toBytes());
}

void ExportJobContext::describeSorting(QPFReportRecord& record, const RDReportDefinition& definition)
{
    // The same sort fields go out in two forms, as plain fields and together with a direction.
    // Both lists name a field by the same record, as getFieldRecord finds the one it made before.
    auto field = [&](const RDSortField* sort) { return getFieldRecord(sort->getField()); };
    auto sorting = [&](const RDSortField* sort) {
        auto& described = m_arena.make<QPFSortFieldRecord>();
        described.field = field(sort);
        described.direction = static_cast<std::uint16_t>(sort->direction);
        return &described;
    };
    record.recordSortFields = m_arena.makeList(definition.sorting.getRecordFields(), field);
    record.groupSortFields = m_arena.makeList(definition.sorting.getGroupFields(), field);
    record.recordSorting = m_arena.makeList(definition.sorting.getRecordFields(), sorting);
    record.groupSorting = m_arena.makeList(definition.sorting.getGroupFields(), sorting);
}

const QPFParameterListRecord* ExportJobContext::makeParameterListRecord(const DSDataSourceParameters* parameters)
{
    auto makeValue = [&](DSPromptingVarValue::Bytes bytes) {
        auto& record = m_arena.make<QPFValueRecord>();
        if (!bytes.empty()) {
            // Copied as doubles, so that every type is aligned.
            record.value = std::memcpy(
                m_arena.makeArray<double>(bytes.size() / sizeof(double) + 1).data(), bytes.data(), bytes.size());
        }
        record.length = static_cast<std::uint32_t>(bytes.size());
        return &record;
    };
    auto makeParameter = [&](const DSPromptingVarValue* value) {
        auto& record = m_arena.make<QPFParameterRecord>();
        const RDFieldDefinition& field = *value->getPromptingVarField();
        // Types without a counterpart become unknown here, whereas getFieldRecord falls back on
        // the zero value of the enumeration.
        record.valueType = toRecordValueType(field.getValueType()).value_or(QPFValueType::unknown);
        record.name = m_arena.copyText(field.getName());
        // Ranges and single values are read by index and listed apart; a parameter may have
        // either, both or none.
        record.ranges =
            m_arena.makeList<std::uint32_t>(std::views::iota(0U, unsigned(value->getNRanges())), [&](auto i) {
                auto& range = m_arena.make<QPFRangeRecord>();
                range.start = makeValue(value->getRange(i).start);
                range.end = makeValue(value->getRange(i).end);
                return &range;
            });
        record.values = m_arena.makeList<std::uint32_t>(
            std::views::iota(0U, unsigned(value->getNValues())), [&](auto i) { return makeValue(value->getValue(i)); });
        return &record;
    };

    // Values without a field are dropped beforehand, because makeParameter dereferences the field.
    // Null parameters, as in the view of a subreport, give an empty list and not a null pointer.
    std::vector<const DSPromptingVarValue*> values;
    if (parameters) {
        for (const auto& value : parameters->getPromptingVarValues()) {
            if (value->getPromptingVarField())
                values.push_back(value.get());
        }
    }
    auto& list = m_arena.make<QPFParameterListRecord>();
    list.parameters = m_arena.makeList<std::uint32_t>(values, makeParameter);
    return &list;
}

const QPFSubreportRecord* ExportJobContext::makeSubreportRecord(RDSubreportObject& subreport)
{
    auto& record = make<QPFSubreportRecord>({&subreport});
    // A subreport on demand is not built: its record has the font but no report. Any other is
    // described in full, provided it has a document.
    record.isOnDemand = subreport.isOnDemand;
    if (subreport.isOnDemand) {
        record.font = makeFontRecord({&subreport}, *subreport.getFontColour());
    } else if (RDReportDocument* document = RDReportDocument::of(subreport.getSubreportDocument())) {
        KTResult<DSReportDefinitionInterface*> definition = DataSourceManager::of(*document).getDefinitionInterface();
        // The failure is only noted, and the record goes on without a report. The noted code
        // surfaces when the outermost makeReportRecord checks m_error; if several subreports fail,
        // the last one counts.
        if (definition.failed())
            m_error = definition.code();
        else
            record.report = &makeReportRecord({**definition}, {});
    }
    return &record;
}

// --- Areas

void ExportJobContext::describeAreas(QPFReportRecord& record, const View& view)
{
    std::vector<RDArea*> areas;
    for (const RDAreaPair* pair : view.definition.getAreaPairs()) {
        for (RDArea* area : {&pair->getHeaderArea(), &pair->getFooterArea()}) {
            // Areas without sections are left out, and so is the footer of the detail pair. A page
            // pair and a detail pair thus give page header, page footer and detail header, in this
            // order.
            if (!area->getSections().empty() && (area->isHeader() || area->getKind() != RDAreaPairKind::detail))
                areas.push_back(area);
        }
    }
    // Older interfaces take the same areas as layout records instead. They get no detail layout,
    // since the method returns here.
    if (interfaceVersion < qpVersion::areaRecords) {
        record.areaLayouts = makeAreaLayoutRecords(view, areas);
        return;
    }
    record.areas = m_arena.makeList(areas, [&](RDArea* area) { return makeAreaRecord(view, *area); });

    const RDReportInformation& settings = view.definition.getDefinition().reportInformation;
    auto& layout = m_arena.make<QPFDetailLayoutRecord>();
    layout.labelName = m_arena.copyText(settings.labelName);
    layout.labelDescription = m_arena.copyText(settings.labelDescription);
    layout.width = static_cast<std::uint16_t>(settings.detailWidth);
    layout.height = static_cast<std::uint16_t>(settings.detailHeight);
    layout.horizontalGap = static_cast<std::uint16_t>(settings.horizontalGap);
    layout.verticalGap = static_cast<std::uint16_t>(settings.verticalGap);
    layout.goesDownFirst = settings.direction == RDReportInformation::Direction::downThenAcross;
    record.detailLayout = &layout;
}

const QPFAreaRecord* ExportJobContext::makeAreaRecord(const View& view, RDArea& area)
{
    using enum QPFAreaKind;
    auto& record = m_arena.make<QPFAreaRecord>();
    // Made anew for each area, so the header and the footer of a pair each have a pair record of
    // their own with the same contents.
    auto& pair = m_arena.make<QPFAreaPairRecord>();
    switch (area.getKind()) {
    case RDAreaPairKind::page:
        pair.kind = QPFAreaPairRecord::Kind::page;
        record.kind = area.isHeader() ? pageHeader : pageFooter;
        break;
    case RDAreaPairKind::report:
        pair.kind = QPFAreaPairRecord::Kind::report;
        record.kind = area.isHeader() ? reportHeader : reportFooter;
        break;
    case RDAreaPairKind::group:
        pair.kind = QPFAreaPairRecord::Kind::group;
        record.kind = area.isHeader() ? groupHeader : groupFooter;
        // Only a group area may reach makeGroupRecord, which relies on its pair being a group
        // pair. Likewise only the detail area gets the details record.
        record.group = makeGroupRecord(area);
        break;
    case RDAreaPairKind::detail:
        pair.kind = QPFAreaPairRecord::Kind::details;
        record.kind = details;
        record.details = makeDetailsRecord(view);
        break;
    }
    pair.xmlTag = makeXmlTagRecord(area.getAreaPair().xmlTag);
    record.pair = &pair;
    // The null section asks for the format of the area itself; its sections get theirs in
    // makeSectionRecord.
    record.format = &makeSectionFormatRecord(view, area, nullptr);
    record.sections =
        m_arena.makeList(area.getSections(), [&](const auto& section) { return makeSectionRecord(view, *section); });
    record.xmlTag = makeXmlTagRecord(area.xmlTag);
    return &record;
}

const QPFGroupRecord* ExportJobContext::makeGroupRecord(const RDArea& area)
{
    // The result of the conversion is dereferenced at once, so the area must belong to a group
    // pair.
    const RDGroupAreaPair& group = *RDGroupAreaPair::of(&area.getAreaPair());
    auto& record = m_arena.make<QPFGroupRecord>();
    record.number = group.getGroupLevel();
    record.field = getFieldRecord(group.getOptions().getConditionField());
    record.condition = static_cast<std::uint16_t>(group.getOptions().getCondition());
    record.direction = static_cast<std::uint16_t>(group.getOptions().getSortDirection());
    record.repeatsHeader = group.repeatGroupHeader;
    record.keepsTogether = group.keepGroupTogether;
    record.isHierarchical = group.isHierarchical();
    return &record;
}

const QPFDetailsRecord* ExportJobContext::makeDetailsRecord(const View& view)
{
    auto& record = m_arena.make<QPFDetailsRecord>();
    // At least one copy is recorded, so 0 becomes 1 and 3 stays 3.
    record.copies = std::max<std::uint16_t>(view.definition.getDetailAreaPair()->copiesToPrint, 1);
    record.isInColumns = view.definition.getDefinition().getReportKind() == RDReportKind::multiColumn;
    return &record;
}

const QPFSectionRecord* ExportJobContext::makeSectionRecord(const View& view, RDSection& section)
{
    auto& record = make<QPFSectionRecord>({.area = &section.getArea(), .section = &section});
    // Limited to the range of the field, where the short measures of objects are cut: a height of
    // 70000 becomes 65535, and -5 becomes 0.
    record.height = static_cast<std::uint16_t>(std::clamp<Twips>(section.getHeight(), 0, UINT16_MAX));
    record.format = &makeSectionFormatRecord(view, section.getArea(), &section);
    // Objects reached through a section are described with their XML tags; those bound to an
    // attribute and the labels of OLAP grids are described without.
    record.objects = m_arena.makeList(
        section.getObjects(), [&](const auto& object) { return makeObjectRecord(*object, Tag::included); });
    record.xmlTag = makeXmlTagRecord(section.xmlTag);
    return &record;
}

QPFSectionFormatRecord& ExportJobContext::makeSectionFormatRecord(const View& view, RDArea& area, RDSection* section)
{
    // Serves areas and sections alike. With a null section the options come from the area, and the
    // source names the area alone.
    auto& record = make<QPFSectionFormatRecord>({.area = &area, .section = section});
    fillRecord(m_arena, record, section ? section->getSectionOptions() : area.options);
    // Has to follow fillRecord, which would otherwise overwrite it, and precede the limiting step,
    // which then works on the changed value.
    if (section && section->hasFormatListeners()) // which may show it for some records
        record.isShown = 1;
    // The drill-down level of the view applies here, so the same section can get a different
    // format record in another view.
    limitSectionFormatRecord(record, area, section ? Described::section : Described::area, view.drillDownLevel);
    return record;
}
