#include "print/parameters/DSDataSourceParameters.h"

#include "ktlib/base/KTError.h"
#include "messages/state.h"
#include "platform/files/Bytes.h"
#include "print/parameters/DSParameterRecords.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

#include <ranges>

DSDataSourceParameters::DSDataSourceParameters(
    RDReportDocument* document, std::unique_ptr<DSDrillDownParameters> drillDown)
    : m_document(document)
{
    setDrillDownParameters(std::move(drillDown));
}

DSDataSourceParameters::DSDataSourceParameters(const DSDataSourceParameters& other) { *this = other; }

DSDataSourceParameters& DSDataSourceParameters::operator=(const DSDataSourceParameters& other)
{
    if (this == &other)
        return *this;
    m_document = other.m_document;
    m_values.clear();
    for (const auto& value : other.m_values)
        m_values.push_back(std::make_unique<DSPromptingVarValue>(*value));
    m_drillDown = other.m_drillDown ? std::make_unique<DSDrillDownParameters>(*other.m_drillDown) : nullptr;
    groupPath = other.groupPath;
    setSharedVariableValues(other.getSharedVariableValues());
    sharedValuesNotCompared = other.sharedValuesNotCompared;
    m_alerts = other.m_alerts;
    m_hasAlerts = other.m_hasAlerts;
    return *this;
}

DSDataSourceParameters::DSDataSourceParameters(DSDataSourceParameters&&) noexcept = default;
DSDataSourceParameters& DSDataSourceParameters::operator=(DSDataSourceParameters&&) noexcept = default;
DSDataSourceParameters::~DSDataSourceParameters() = default;

// --- Content

std::vector<DSPromptingVarValue*> DSDataSourceParameters::getUsedPromptingVarValues(Database database) const
{
    std::vector<DSPromptingVarValue*> used;
    for (const auto& value : m_values) {
        const RDPromptingVarFieldDefinition* field = value->getPromptingVarField();
        const bool isAsked = field && database == Database::all && field->isAskedByDatabase();
        if (isAsked || (field ? field->isUsed() : !value->lostUnusedField()))
            used.push_back(value.get());
    }
    return used;
}

DSPromptingVarValue* DSDataSourceParameters::findPromptingVarValue(std::uint16_t parameterId) const
{
    auto found = std::ranges::find_if(m_values, [&](const auto& value) { return value->matches(parameterId); });
    return found == m_values.end() ? nullptr : found->get();
}

DSPromptingVarValue& DSDataSourceParameters::getOrAddPromptingVarValue(RDPromptingVarFieldDefinition& field)
{
    DSPromptingVarValue* known = findPromptingVarValue(field.getParameterId());
    return known ? *known : *m_values.emplace_back(std::make_unique<DSPromptingVarValue>(&field));
}

std::span<const std::byte> DSDataSourceParameters::getFirstPromptingValue(std::uint16_t parameterId) const
{
    const DSPromptingVarValue* value = findPromptingVarValue(parameterId);
    return value ? value->getValue(0) : std::span<const std::byte>();
}

void DSDataSourceParameters::setDrillDownParameters(std::unique_ptr<DSDrillDownParameters> drillDown)
{
    m_drillDown = std::move(drillDown);
    if (m_drillDown)
        groupPath = m_drillDown->groupPath;
}

void DSDataSourceParameters::setSharedVariableValues(const FLFormulaVariableValueSet* values)
{
    m_sharedValues =
        values ? FLFormulaVariableValueSet::create(*values, FLFormulaVariableValueSet::Kind::shared) : nullptr;
}

RDReportAlert* DSDataSourceParameters::findAlert(const KTString& name) const
{
    auto found = std::ranges::find_if(m_alerts, [&](const auto& alert) { return alert->getName().equalsNoCase(name); });
    return found == m_alerts.end() ? nullptr : found->get();
}

void DSDataSourceParameters::addAlert(RDReportAlert* alert)
{
    if (!alert || findAlert(alert->getName()))
        return;
    m_alerts.emplace_back(alert);
    m_hasAlerts = true;
}

void DSDataSourceParameters::clearAlerts()
{
    m_alerts.clear();
    m_hasAlerts = false;
}

// --- Comparing

// Returns the parameter of a value that takes part in comparisons, else null.
static const RDPromptingVarFieldDefinition* getComparedField(const DSPromptingVarValue& value)
{
    const RDPromptingVarFieldDefinition* field = value.getPromptingVarField();
    return field && field->isUsed() ? field : nullptr;
}

bool DSDataSourceParameters::hasSameValues(const DSDataSourceParameters& other) const
{
    std::vector<DSPromptingVarValue*> values = getUsedPromptingVarValues();
    auto isMatched = [&](const DSPromptingVarValue* value) {
        const RDPromptingVarFieldDefinition* field = getComparedField(*value);
        const DSPromptingVarValue* theirs = field ? other.findPromptingVarValue(field->getParameterId()) : nullptr;
        return theirs && value->hasSameValues(*theirs);
    };
    return values.size() == other.getUsedPromptingVarValues().size() && std::ranges::all_of(values, isMatched);
}

bool DSDataSourceParameters::hasSameDrillDown(const DSDataSourceParameters& other) const
{
    if (!m_drillDown || !other.m_drillDown)
        return !m_drillDown && !other.m_drillDown;
    return groupPath.getNLevels() == 0 ? m_drillDown->isSameDrillDown(*other.m_drillDown)
                                       : m_drillDown->groupPath == other.m_drillDown->groupPath;
}

static bool areEqual(const FLFormulaVariableValueSet* first, const FLFormulaVariableValueSet* second)
{
    return first == second || (first && second && first->hasEqualValues(*second));
}

bool DSDataSourceParameters::hasSameSharedValues(const DSDataSourceParameters& other) const
{
    return sharedValuesNotCompared || other.sharedValuesNotCompared
        || areEqual(m_sharedValues.get(), other.m_sharedValues.get());
}

bool DSDataSourceParameters::hasSameAlerts(const DSDataSourceParameters& other) const
{
    return m_hasAlerts == other.m_hasAlerts && m_alerts.size() == other.m_alerts.size()
        && std::ranges::all_of(
            other.m_alerts, [&](const auto& alert) { return findAlert(alert->getName()) != nullptr; });
}

bool DSDataSourceParameters::isEquivalentTo(const DSDataSourceParameters& other, Equivalence equivalence) const
{
    if (this == &other)
        return true;
    return m_document == other.m_document
        && (equivalence.ignoresDrillDown ? !other.m_drillDown : hasSameDrillDown(other)) && hasSameValues(other)
        && hasSameSharedValues(other)
        && (equivalence.alertsMustBeAbsent ? other.m_alerts.empty() : hasSameAlerts(other));
}

std::size_t DSDataSourceParameters::getHash() const
{
    std::size_t hash = 0; // a sum, as the order of the values doesn't count
    for (const auto& value : m_values) {
        if (const RDPromptingVarFieldDefinition* field = getComparedField(*value))
            hash += value->getHash() * (2 * std::size_t {field->getParameterId()} + 1);
    }
    return hash;
}

std::optional<std::size_t> DSDataSourceParameters::getSharedValuesHash() const
{
    if (sharedValuesNotCompared)
        return std::nullopt;
    std::size_t hash = 0;
    if (!m_sharedValues)
        return hash;
    // A set with an owner would look the variables up in the running main report.
    auto values = FLFormulaVariableValueSet::create(*m_sharedValues, FLFormulaVariableValueSet::Kind::shared);
    values->setOwner(nullptr);
    for (const FLFormulaVariable* variable : m_document->getDefinition().getFieldManager().getSharedVariables()) {
        if (const FLFormulaValue* value = values->findValue(*variable))
            hash = hash * 31 + std::hash<std::u16string_view>()(value->toLiteral().view());
    }
    return hash;
}

// --- Packing

static constexpr std::uint32_t sameAsPattern = UINT32_MAX; // in place of a length

// Such a value can be put in the place of another one. It may be null.
static bool isSingleValue(const DSPromptingVarValue& value)
{
    return value.hasValue() && !value.isRangeMode() && value.getNValues() <= 1 && !value.isAnsweredByDefault()
        && value.getSelectedObjects().empty();
}

static bool isSame(const DSPromptingVarValue& value, const DSPromptingVarValue& other)
{
    return value.hasSameValues(other) && value.isAnsweredByDefault() == other.isAnsweredByDefault()
        && value.getSelectedObjects() == other.getSelectedObjects();
}

bool DSDataSourceParameters::pack(plat::ByteWriter& bytes, const DSDataSourceParameters& pattern) const
{
    if (m_values.size() != pattern.m_values.size() || m_drillDown || groupPath != pattern.groupPath || m_hasAlerts
        || !m_alerts.empty() || sharedValuesNotCompared != pattern.sharedValuesNotCompared
        || !areEqual(m_sharedValues.get(), pattern.m_sharedValues.get()))
        return false;
    for (std::size_t i = 0; i < m_values.size(); ++i) {
        const DSPromptingVarValue& value = *m_values[i];
        const DSPromptingVarValue& other = *pattern.m_values[i];
        if (value.getPromptingVarField() != other.getPromptingVarField()
            || value.lostUnusedField() != other.lostUnusedField())
            return false;
        if (isSame(value, other)) {
            bytes.write(sameAsPattern);
        } else if (isSingleValue(value) && isSingleValue(other)) {
            bytes.write(static_cast<std::uint32_t>(value.getValue(0).size()));
            bytes.writeBytes(value.getValue(0));
        } else {
            return false;
        }
    }
    return true;
}

void DSDataSourceParameters::unpack(plat::ByteReader& bytes)
{
    for (const auto& value : m_values) {
        const auto length = bytes.read<std::uint32_t>();
        if (length == sameAsPattern)
            continue;
        const std::span<const std::byte> packed = bytes.readBytes(length);
        if (value->getPromptingVarField()) // else the pattern has lost its field and value, and so have the others
            value->setValue(packed);
    }
}

// --- Storage

// Runs `work` while field references in the archive belong to another document.
template <typename Work>
static KTCode inDocument(KTRecordArchive& archive, KTDoc* document, Work work)
{
    KTDoc* outer = archive.getDocument();
    archive.setDocument(document);
    KTCode code = work();
    archive.setDocument(outer);
    return code;
}

static KTCode withContext(KTCode code)
{
    return code.failed() ? KTRStoreError(codes::parameterSetFailed, code) : success;
}

KTCode DSDataSourceParameters::storeRecords(KTRecordArchive& archive) const
{
    auto isBound = [](const auto& value) { return value->getPromptingVarField() != nullptr; };
    TRY(storeCount(archive, std::ranges::count_if(m_values, isBound), UINT16_MAX));
    TRY(archive.store(m_drillDown != nullptr));
    TRY(storeGroupPath(archive, groupPath));
    TRY(archive.store(static_cast<bool>(m_sharedValues)));
    TRY(archive.store(sharedValuesNotCompared));
    TRY(archive.endRecord());

    for (const auto& value : m_values | std::views::filter(isBound))
        TRY(value->store(archive));
    if (m_drillDown)
        TRY(m_drillDown->store(archive));
    if (m_sharedValues)
        TRY(inDocument(archive, &m_document->getMainReport(), [&] { return m_sharedValues->store(archive); }));

    TRY(archive.startRecord(DSParameterRecord::alerts, parameterRecordVersion, 4));
    TRY(storeCount(archive, m_alerts.size(), UINT16_MAX));
    for (const auto& alert : m_alerts)
        TRY(archive.store(alert->getName()));
    TRY(archive.store(m_hasAlerts));
    TRY(archive.endRecord());
    return storeEndRecord(archive, DSParameterRecord::endOfParameterSet);
}

KTCode DSDataSourceParameters::store(KTRecordArchive& archive) const
{
    TRY(archive.startRecord(DSParameterRecord::parameterSet, parameterRecordVersion, 4));
    TRY(storeDocumentRef(archive, m_document));
    return withContext(inDocument(archive, m_document, [&] { return storeRecords(archive); }));
}

KTCode DSDataSourceParameters::loadSharedValues(KTRecordArchive& archive)
{
    RDReportDocument& main = m_document->getMainReport();
    FLFormulaVariableManager& variables = main.getDefinition().getFormulaInterface().getVariableManager();
    m_sharedValues =
        KTRef<FLFormulaVariableValueSet>(new FLFormulaVariableValueSet(FLFormulaVariableValueSet::Kind::shared));
    bool lacksValues = false;
    return inDocument(archive, &main, [&] { return m_sharedValues->load(archive, variables, lacksValues); });
}

KTCode DSDataSourceParameters::loadAlerts(KTRecordArchive& archive)
{
    if (!archive.isTSLVRecordOfType(DSParameterRecord::alerts))
        return success;
    TRY(openParameterRecord(archive, DSParameterRecord::alerts));
    std::vector<KTString> names;
    TRY(loadValue<std::uint16_t>(archive, names));
    for (const KTString& name : names)
        addAlert(m_document->getDefinition().alerts.find(name));
    TRY(archive.load(m_hasAlerts));
    return archive.skipRestOfRecord();
}

KTCode DSDataSourceParameters::loadRecords(KTRecordArchive& archive)
{
    std::uint16_t valueCount = 0;
    bool hasDrillDown = false;
    bool hasSharedValues = false;
    TRY(archive.loadCountOfRecords(valueCount));
    TRY(archive.load(hasDrillDown));
    TRY(loadGroupPath(archive, groupPath));
    sharedValuesNotCompared = archive.getNBytesLeftInRecord() == 0;
    for (bool* flag : {&hasSharedValues, &sharedValuesNotCompared}) {
        if (archive.getNBytesLeftInRecord() > 0)
            TRY(archive.load(*flag));
    }
    TRY(archive.skipRestOfRecord());

    for (; valueCount > 0; --valueCount)
        TRY(m_values.emplace_back(std::make_unique<DSPromptingVarValue>())->load(archive));
    if (hasDrillDown) {
        m_drillDown = std::make_unique<DSDrillDownParameters>();
        TRY(m_drillDown->load(archive));
    }
    if (hasSharedValues)
        TRY(loadSharedValues(archive));
    TRY(loadAlerts(archive));
    return loadEndRecord(archive, DSParameterRecord::endOfParameterSet);
}

KTCode DSDataSourceParameters::load(KTRecordArchive& archive)
{
    TRY(openParameterRecord(archive, DSParameterRecord::parameterSet));
    *this = DSDataSourceParameters(TRY(loadDocumentRef(archive)));
    return withContext(inDocument(archive, m_document, [&] { return loadRecords(archive); }));
}
