#include "reportdef/containers/definition/RDAreaPairs.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDTwips.h"

// --- All kinds

RDAreaPair::RDAreaPair(RDReportDefinition& definition, RDAreaPairKind kind, Sections sections)
    : m_report(definition)
    , m_kind(kind)
    , m_header(std::make_unique<RDArea>(*this, RDAreaSide::header))
    , m_footer(std::make_unique<RDArea>(*this, RDAreaSide::footer))
{
    if (sections == Sections::none)
        return;
    m_header->insertSection();
    if (kind != RDAreaPairKind::detail)
        m_footer->insertSection();
}

RDAreaPair::~RDAreaPair() { changed(KTChange::goingAway); }

std::uint16_t RDAreaPair::getGroupLevel() const
{
    switch (getKind()) {
    case RDAreaPairKind::report:
        return 0;
    case RDAreaPairKind::group:
        return static_cast<std::uint16_t>(getGroupIndex() + 1);
    case RDAreaPairKind::page:
    case RDAreaPairKind::detail:
        break;
    }
    return noLevel;
}

bool RDAreaPair::holdsForAreas(bool (RDArea::*test)() const) const
{
    return ((*m_header).*test)() && (getKind() == RDAreaPairKind::detail || ((*m_footer).*test)());
}

bool RDAreaPair::isSuppressed() const { return holdsForAreas(&RDArea::isSuppressed); }

bool RDAreaPair::isHiddenForDrillDown() const { return holdsForAreas(&RDArea::isHiddenForDrillDown); }

Twips RDAreaPair::getWidth() const
{
    const RDReportDefinition& definition = getReport();
    if (usesColumnLayout() && definition.reportInformation.detailWidth != 0)
        return definition.reportInformation.detailWidth;
    const PageMargins margins = definition.page.getMargins();
    return toTwips(std::int64_t {definition.page.getSize().width} - margins.left - margins.right);
}

void RDAreaPair::enumerateFormulas(RDFieldVisit& visit) const
{
    m_header->enumerateFormulas(visit, RDArea::WithSections::yes);
    m_footer->enumerateFormulas(visit, RDArea::WithSections::yes);
}

KTString RDAreaPair::getDefaultName() const
{
    KTString name;
    if (getKind() == RDAreaPairKind::detail)
        name.loadString(codes::detailAreaPairName);
    else
        name.loadString(getKind() == RDAreaPairKind::page ? codes::pageAreaPairName : codes::reportAreaPairName);
    return name;
}

void RDAreaPair::ensureXmlTagName()
{
    if (::ensureXmlTagName(getReport(), xmlTag, u"FormattedAreaPair", getDisplayName())
        && getKind() == RDAreaPairKind::page)
        xmlTag.isLeftOut = 1;
}

KTCode RDAreaPair::storeAreas(KTRecordArchive& archive) const
{
    RDAreaId id = m_header->getAreaId();
    TRY(storeRecord(archive, RDAreaId::pairLayout(), &id));
    TRY(m_header->store(archive));
    return m_footer->store(archive);
}

// The type of the record and its place in the file decide what a pair is. Its stored identity is ignored.
KTCode RDAreaPair::loadAreas(KTRecordArchive& archive)
{
    RDAreaId id;
    TRY(loadRecord(archive, RDAreaId::pairLayout(), &id));
    TRY(m_header->load(archive));
    return m_footer->load(archive);
}

KTCode RDAreaPair::store(KTRecordArchive& archive) { return storeRecord(archive, getLayout(), this); }

KTResult<std::unique_ptr<RDAreaPair>> RDAreaPair::load(
    KTRecordArchive& archive, RDReportDefinition& definition, std::uint16_t groupIndex)
{
    std::unique_ptr<RDAreaPair> pair;
    if (archive.isTSLVRecordOfType(RecordType::pageAreaPair))
        pair = std::make_unique<RDPageAreaPair>(definition, Sections::none);
    else if (archive.isTSLVRecordOfType(RecordType::reportAreaPair))
        pair = std::make_unique<RDReportAreaPair>(definition, Sections::none);
    else if (archive.isTSLVRecordOfType(RecordType::detailAreaPair))
        pair = std::make_unique<RDDetailArea>(definition, Sections::none);
    else if (archive.isTSLVRecordOfType(RecordType::groupAreaPair))
        pair = std::make_unique<RDGroupAreaPair>(definition, groupIndex, Sections::none);
    else
        return KTRStoreError(codes::notSupported);
    TRY(loadRecord(archive, pair->getLayout(), pair.get()));
    return pair;
}

// --- Page, report and details

RDPageAreaPair::RDPageAreaPair(RDReportDefinition& definition, Sections sections)
    : RDAreaPair(definition, RDAreaPairKind::page, sections)
{
}

KTRecordLayout RDPageAreaPair::getLayout() const
{
    static constexpr KTRecordField fields[] = {stored<&RDAreaPair::xmlTag>("xmlTag")};
    static constexpr KTRecordField parts[] = {byHand<&RDPageAreaPair::storeAreas, &RDPageAreaPair::loadAreas>("areas")};
    return {.type = RecordType::pageAreaPair,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfPageAreaPair};
}

RDReportAreaPair::RDReportAreaPair(RDReportDefinition& definition, Sections sections)
    : RDAreaPair(definition, RDAreaPairKind::report, sections)
{
}

KTRecordLayout RDReportAreaPair::getLayout() const
{
    static constexpr KTRecordField fields[] = {stored<&RDAreaPair::xmlTag>("xmlTag")};
    static constexpr KTRecordField parts[] = {
        byHand<&RDReportAreaPair::storeAreas, &RDReportAreaPair::loadAreas>("areas")};
    return {.type = RecordType::reportAreaPair,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfReportAreaPair};
}

RDDetailArea::RDDetailArea(RDReportDefinition& definition, Sections sections)
    : RDAreaPair(definition, RDAreaPairKind::detail, sections)
{
}

bool RDDetailArea::usesColumnLayout() const { return getReport().getReportKind() != RDReportKind::columnar; }

KTRecordLayout RDDetailArea::getLayout() const
{
    static constexpr KTRecordField fields[] = {
        stored<&RDDetailArea::copiesToPrint>("copiesToPrint"),
        stored<&RDAreaPair::xmlTag>("xmlTag"),
    };
    static constexpr KTRecordField parts[] = {byHand<&RDDetailArea::storeAreas, &RDDetailArea::loadAreas>("areas")};
    return {.type = RecordType::detailAreaPair,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfDetailAreaPair};
}

// --- Groups

RDGroupAreaPair::RDGroupAreaPair(RDReportDefinition& definition, std::uint16_t index, Sections sections)
    : RDAreaPair(definition, RDAreaPairKind::group, sections)
{
    m_groupIndex = index;
}

RDGroupAreaPair::~RDGroupAreaPair() { changed(KTChange::goingAway); } // while dependents can still ask for the options

void RDGroupAreaPair::setGroupOptions(const RDGroupOptions& options)
{
    m_options.assign(options);
    m_options.setAreaPair(this);
    m_options.attach(RDGroupKind::report, static_cast<std::int16_t>(m_groupIndex), &getReport(), true);
    changed(KTChange::groupOptionsReplaced);
    // A formula names a group by its field, and means the outermost one of several. That may be this one now.
    for (std::uint16_t index = m_groupIndex + 1; RDGroupAreaPair* inner = getReport().getGroupAreaPair(index);
         ++index) {
        if (inner->getOptions().getConditionField() == m_options.getConditionField())
            inner->changed(KTChange::groupsRenumbered);
    }
}

void RDGroupAreaPair::renumberOptions() { m_options.setAreaPair(this); }

bool RDGroupAreaPair::usesColumnLayout() const
{
    const RDReportDefinition& definition = getReport();
    return definition.getReportKind() == RDReportKind::multiColumn
        && definition.reportInformation.formatsGroupsInColumns;
}

void RDGroupAreaPair::enumerateFormulas(RDFieldVisit& visit) const
{
    m_options.visitFields(visit, true);
    RDAreaPair::enumerateFormulas(visit);
}

std::vector<RDSummaryFieldDefinition*> RDGroupAreaPair::getShownSummaryFields() const
{
    std::vector<RDSummaryFieldDefinition*> summaries;
    getHeaderArea().collectSummaryFields(summaries);
    getFooterArea().collectSummaryFields(summaries);
    return summaries;
}

KTString RDGroupAreaPair::getShortName() const
{
    return KTString::fromMessage(codes::groupAreaPairName, {std::int64_t {getGroupLevel()}});
}

KTString RDGroupAreaPair::getDisplayName() const
{
    return getShortName() + appendCondition({}, ConditionForm::displayName);
}

KTString RDGroupAreaPair::getDefaultName() const
{
    return getShortName() + appendCondition({}, ConditionForm::formulaName);
}

KTString RDGroupAreaPair::appendCondition(const KTString& name, ConditionForm form) const
{
    static constexpr KTCode letters[] = {
        codes::ascendingLetter, codes::descendingLetter, codes::originalOrderLetter, codes::specifiedOrderLetter};
    const VXSortDirection direction = m_options.getSortDirection();
    KTString letter;
    if (static_cast<std::size_t>(direction) < std::size(letters))
        letter.loadString(letters[direction]);

    const RDFieldDefinition* field = m_options.getConditionField();
    KTString fieldText;
    if (field)
        fieldText = form == ConditionForm::displayName ? field->getDescriptiveName() : field->getFormulaName();
    else
        fieldText.loadString(codes::unknownGroupField);
    if (letter.isEmpty() || fieldText.isEmpty())
        return {};

    const RDValueType type = field ? field->getValueType() : RDValueType::string;
    const bool namesPeriod = (type == RDValueType::boolean && direction == vxOriginalOrder)
        || (type == RDValueType::date && direction != vxSpecifiedOrder);
    KTString text;
    if (form != ConditionForm::plain && namesPeriod)
        text.loadMessage(codes::groupConditionWithPeriod,
            {name.view(), fieldText.view(), m_options.getConditionName().view(), letter.view()});
    else
        text.loadMessage(codes::groupConditionText, {name.view(), fieldText.view(), letter.view()});
    return text;
}

KTCode RDGroupAreaPair::storeOptions(KTRecordArchive& archive) const { return storeRecord(archive, m_options); }

KTCode RDGroupAreaPair::loadOptions(KTRecordArchive& archive) { return m_options.load(archive, this); }

KTRecordLayout RDGroupAreaPair::getLayout() const
{
    using Group = RDGroupAreaPair;
    static constexpr KTRecordField fields[] = {
        stored<&Group::repeatGroupHeader>("repeatGroupHeader"),
        stored<&Group::keepGroupTogether>("keepGroupTogether"),
        exchanged<&Group::getStoredIndent, &Group::setStoredIndent>("groupIndent"),
        stored<&RDAreaPair::xmlTag>("xmlTag"),
    };
    static constexpr KTRecordField parts[] = {byHand<&Group::storeAreas, &Group::loadAreas>("areas"),
        byHand<&Group::storeOptions, &Group::loadOptions>("options")};
    return {.type = RecordType::groupAreaPair,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfGroupAreaPair};
}
