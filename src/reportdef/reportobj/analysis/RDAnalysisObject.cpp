#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/map/RDMapObject.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDObjectInstances.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/sections/RDSection.h"

// --- Serial numbers

namespace {

// The serial numbers of all existing definitions. Two conditions are numbered from each one, and their numbers have 15
// bits.
class SerialNumbers {
public:
    std::uint16_t draw()
    {
        const std::lock_guard guard(m_lock);
        for (std::uint16_t tries = 0; tries < last; ++tries) {
            if (m_next == 0 || m_next > last)
                m_next = 1;
            if (!m_used.contains(m_next))
                break;
            ++m_next;
        }
        ++m_used[m_next];
        return m_next++;
    }
    void exchange(std::uint16_t old, std::uint16_t loaded)
    {
        const std::lock_guard guard(m_lock);
        ++m_used[loaded]; // Without memory, the old number stays.
        release(old);
        if (loaded >= m_next)
            m_next = static_cast<std::uint16_t>(loaded + 1);
    }
    void giveBack(std::uint16_t number)
    {
        const std::lock_guard guard(m_lock);
        release(number);
    }

private:
    static constexpr std::uint16_t last = INT16_MAX / 2;

    void release(std::uint16_t number)
    {
        auto found = m_used.find(number);
        if (--found->second == 0)
            m_used.erase(found);
    }

    std::mutex m_lock;
    std::unordered_map<std::uint16_t, std::size_t> m_used;
    std::uint16_t m_next = 1;
};

SerialNumbers& getSerialNumbers()
{
    static SerialNumbers numbers;
    return numbers;
}

} // namespace

// --- What is shown

RDAnalysisObjectDefinition::RDAnalysisObjectDefinition(
    RDReportDefinition& report, std::unique_ptr<RDValueGridDefinitionBase> valueGrid)
    : m_report(report)
    , m_serialNumber(getSerialNumbers().draw())
{
    RDAnalysisObjectDefinition::setValueGridDefinition(std::move(valueGrid));
}

RDAnalysisObjectDefinition::~RDAnalysisObjectDefinition() { getSerialNumbers().giveBack(m_serialNumber); }

void RDAnalysisObjectDefinition::setSerialNumber(std::uint16_t number)
{
    getSerialNumbers().exchange(m_serialNumber, number);
    m_serialNumber = number;
}

void RDAnalysisObjectDefinition::setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> valueGrid)
{
    m_valueGrid = std::move(valueGrid);
    if (m_valueGrid)
        m_valueGrid->setSerialNumber(m_serialNumber);
}

bool RDAnalysisObjectDefinition::canComputeWhileReading() const
{
    return m_valueGrid && m_valueGrid->canComputeWhileReading() && canComputeLookWhileReading();
}

void RDAnalysisObjectDefinition::visitFields(RDFieldVisit& visit) const
{
    if (m_valueGrid)
        m_valueGrid->visitFields(visit);
}

KTCode RDAnalysisObjectDefinition::resolveAfterLoad()
{
    return m_valueGrid ? m_valueGrid->resolveAfterLoad() : success;
}

// --- Its records

static std::unique_ptr<RDValueGridDefinitionBase> makeValueGrid(RecordType recordType, RDReportDefinition& report)
{
    switch (recordType) {
    case RecordType::groupValueGrid:
        return std::make_unique<RDGroupValueGridDefinition>(report);
    case RecordType::crossTabValueGrid:
        return std::make_unique<RDCrossTabValueGridDefinition>(report);
    case RecordType::olapValueGrid:
        return std::make_unique<RDOlapValueGridDefinition>(report);
    case RecordType::detailValueGrid:
        return std::make_unique<RDDetailValueGridDefinition>(report);
    default:
        return nullptr;
    }
}

KTCode RDAnalysisObjectDefinition::storeValueGrid(KTRecordArchive& archive) const
{
    return m_valueGrid->store(archive);
}

KTCode RDAnalysisObjectDefinition::loadValueGrid(KTRecordArchive& archive)
{
    KTRecordType type;
    std::uint16_t version = 0;
    std::uint32_t length = 0;
    TRY(archive.loadTSLVHeader(type, version, length));
    std::unique_ptr<RDValueGridDefinitionBase> valueGrid = makeValueGrid(type.as<RecordType>(), m_report);
    if (!valueGrid)
        return KTRStoreError(codes::notSupported);
    TRY(valueGrid->load(archive));
    setValueGridDefinition(std::move(valueGrid));
    return success;
}

void RDAnalysisObjectDefinition::dumpValueGrid(KTString& out) const
{
    out += u'\n';
    dumpRecord(out, m_valueGrid->getLayout(), m_valueGrid.get());
}

// The level and the kind are stored here for readers that skip the records that follow.
KTRecordLayout RDAnalysisObjectDefinition::layout()
{
    using Definition = RDAnalysisObjectDefinition;
    static constexpr KTRecordField fields[] = {
        written<&Definition::getStoredGroupLevel>("groupLevel"),
        written<&Definition::getStoredKind>("kind"),
        exchanged<&Definition::getSerialNumber, &Definition::setSerialNumber>("serialNumber"),
    };
    static constexpr KTRecordField parts[] = {
        byHand<&Definition::storeValueGrid, &Definition::loadValueGrid, &Definition::dumpValueGrid>("values")};
    return {.type = RecordType::analysisDefinition,
        .level = 4,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfAnalysisDefinition};
}

KTCode RDAnalysisObjectDefinition::store(KTRecordArchive& archive)
{
    return m_valueGrid ? storeRecord(archive, layout(), this) : KTRStoreError(codes::notSupported);
}

KTCode RDAnalysisObjectDefinition::load(KTRecordArchive& archive) { return loadRecord(archive, layout(), this); }

KTString RDAnalysisObjectDefinition::dump() const
{
    KTString out = nameOfClass(*this) + u"\n";
    if (m_valueGrid)
        dumpRecord(out, layout(), this);
    return out;
}

// --- The object

// The definition may be shared, so it isn't notified that this object leaves its place.
RDAnalysisObject::~RDAnalysisObject()
{
    RDReportDefinition* report = RDReportObject::getReport();
    if (RDObjectInstances* instances = report ? report->getObjectInstances() : nullptr)
        instances->removeAllOf(*this);
}

RDValueGridDefinitionBase* RDAnalysisObject::getValueGridDefinition() const
{
    return m_definition ? m_definition->getValueGridDefinition() : nullptr;
}

std::optional<RDValueGridKind> RDAnalysisObject::getValueGridKind() const
{
    const RDValueGridDefinitionBase* valueGrid = getValueGridDefinition();
    return valueGrid ? std::optional(valueGrid->getKind()) : std::nullopt;
}

// --- Its place

void RDAnalysisObject::setAreaPair(RDAreaPair* pair)
{
    const bool canHoldCharts = !pair || pair->getKind() == RDAreaPairKind::report || pair->isGroup();
    if (!canHoldCharts || pair == m_areaPair.get())
        return;
    m_areaPair.set(pair);
    if (RDValueGridDefinitionBase* valueGrid = getValueGridDefinition())
        valueGrid->setAreaPair(pair);
}

// On its way between two sections the object keeps its values.
KTCode RDAnalysisObject::setSection(RDSection* section)
{
    if (section)
        setAreaPair(&section->getAreaPair());
    return RDGraphicObject::setSection(section);
}

void RDAnalysisObject::onLoaded()
{
    RDGraphicObject::onLoaded();
    if (RDSection* section = getSection())
        setAreaPair(&section->getAreaPair());
}

KTCode RDAnalysisObject::finishLoading() { return m_definition ? m_definition->resolveAfterLoad() : success; }

void RDAnalysisObject::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDGraphicObject::dependeeChanged(sender, change);
    if (!m_areaPair.is(sender))
        return;
    if (change.code == KTChange::goingAway) {
        m_areaPair.set(nullptr);
    } else if (change.code == KTChange::groupsRenumbered) {
        if (RDValueGridDefinitionBase* valueGrid = getValueGridDefinition())
            valueGrid->setAreaPair(m_areaPair.get());
    }
}

// --- What a run keeps

static KTResult<RDObjectInstances*> findInstances(const RDReportObject& object)
{
    RDReportDefinition* report = object.getReport();
    if (!report || !report->getDocument())
        return KTRStoreError(codes::notSupported);
    return report->getObjectInstances();
}

KTCode RDAnalysisObject::discardRuntimeInstances()
{
    if (RDObjectInstances* instances = TRY(findInstances(*this)))
        instances->removeAllOf(*this);
    return success;
}

KTCode RDAnalysisObject::invalidateRuntimeInstances(bool keepCurrent)
{
    if (RDObjectInstances* instances = TRY(findInstances(*this))) {
        instances->resetInstancesOf(*this, keepCurrent);
        instances->removeValuesOf(*this);
    }
    return success;
}

KTCode RDAnalysisObject::invalidateInstancesOnly(bool keepCurrent)
{
    if (RDObjectInstances* instances = TRY(findInstances(*this)))
        instances->resetInstancesOf(*this, keepCurrent);
    return success;
}

KTCode RDAnalysisObject::passToMapInstances(std::uint32_t value)
{
    RDObjectInstances* instances = TRY(findInstances(*this));
    if (!instances)
        return KTRStoreError(codes::notSupported);
    if (isA<RDMapObject>(*this))
        instances->updateMapsOf(*this, value);
    return success;
}

KTCode RDAnalysisObject::prepareDataSource(DSDataContext& context, bool& isReady)
{
    isReady = getValueGridKind() != RDValueGridKind::olap;
    if (isReady)
        return success;
    RDObjectInstances* instances = TRY(findInstances(*this));
    if (!instances)
        return KTRStoreError(codes::notSupported);
    TRY(instances->bindToValues(*this, context));
    isReady = true;
    return success;
}

// --- Queries

bool RDAnalysisObject::isNotCompositeQuery() const
{
    const RDSection* section = getSection();
    if (!section)
        return false;
    const RDValueGridDefinitionBase* valueGrid = getValueGridDefinition();
    return section->isHeader() || (valueGrid && valueGrid->isNotCompositeQuery());
}

bool RDAnalysisObject::isSingleUseField() const { return getValueGridKind() == RDValueGridKind::detail; }

bool RDAnalysisObject::hasDataDependentContent() const
{
    const RDValueGridDefinitionBase* valueGrid = getValueGridDefinition();
    return valueGrid && valueGrid->hasDataDependentContent();
}

void RDAnalysisObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDGraphicObject::visitConditionFormulas(visit);
    if (m_definition)
        m_definition->visitFields(visit);
}

KTRecordLayout RDAnalysisObject::layout()
{
    static constexpr KTRecordField fields[] = {baseRecord<RDAnalysisObject, RDGraphicObject>("graphic")};
    return {.type = RecordType::analysisObject, .level = 1, .fields = fields};
}

// Viewers get one bit for the kind of data.
std::uint8_t RDAnalysisObject::getPageDataKind() const
{
    using enum RDValueGridKind;
    constexpr RDValueGridKind byBit[] = {group, crossTab, detail, olap};
    const auto* found = std::ranges::find(byBit, getValueGridKind());
    return found == std::end(byBit) ? 0 : static_cast<std::uint8_t>(1 << (found - byBit));
}

std::optional<KTRecordLayout> RDAnalysisObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&RDAnalysisObject::getPageDataKind>("dataKind"),
        written<&RDAnalysisObject::getPageToolTip>("toolTip"),
        written<&RDAnalysisObject::getPageName>("name"),
    };
    const PageRecordType type = isA<RDMapObject>(*this) ? PageRecordType::mapObject : PageRecordType::chartObject;
    return KTRecordLayout {.type = type, .version = pageFormatVersion, .level = 2, .fields = fields};
}
