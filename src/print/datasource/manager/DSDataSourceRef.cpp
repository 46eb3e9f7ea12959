#include "print/datasource/manager/DSDataSourceRef.h"

#include "ktlib/base/KTScope.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSReportParameters.h"
#include "reportdef/containers/document/RDReportDocument.h"

static constexpr std::uint32_t firstExhaustedId = 65530;

static std::unique_ptr<DSDataSourceRef> makeReference(std::unique_ptr<DSReportParameters> parameters)
{
    parameters->id = DataSourceManager::of(*parameters->getReportDocument()).getReferences().allocateId();
    return std::make_unique<DSDataSourceRef>(std::move(parameters));
}

DSDataSourceRef::DSDataSourceRef(std::unique_ptr<DSReportParameters> parameters)
    : m_parameters(std::move(parameters))
{
}

DSDataSourceRef::~DSDataSourceRef() { changed(KTChange::goingAway); }

KTResult<std::unique_ptr<DSDataSourceRef>> DSDataSourceRef::create(
    RDReportDocument& document, bool mayPrompt, const DSReportParameters* previous)
{
    auto parameters = std::make_unique<DSReportParameters>(&document);
    if (previous) {
        for (const auto& entry : previous->getDataSourceParameters()) {
            DSDataSourceParameters values(entry->getReportDocument());
            values.takeValuesFrom(*entry);
            parameters->replaceParameters(values);
        }
    }
    TRY(parameters->update({.prompts = mayPrompt}));
    return makeReference(std::move(parameters));
}

std::unique_ptr<DSDataSourceRef> DSDataSourceRef::createCopy() const
{
    return makeReference(std::make_unique<DSReportParameters>(*m_parameters));
}

KTResult<std::unique_ptr<DSDataSourceRef>> DSDataSourceRef::createForGroupPath(const DSGroupPath& path) const
{
    if (!findOwnParameters())
        return KTRStoreError(codes::notSupported);
    DSDataSourceParameters request = *findOwnParameters();
    request.setDrillDownParameters(nullptr);
    request.groupPath = path;
    DSDataSourceBase* source = TRY(DataSourceManager::of(getReportDocument()).findOrCreateDataSource(request));
    std::unique_ptr<DSDataSourceRef> reference = createCopy();
    reference->m_parameters->replaceParameters(source->getParameters());
    reference->bindDataSource(source);
    return reference;
}

RDReportDocument& DSDataSourceRef::getReportDocument() const { return *m_parameters->getReportDocument(); }

DSDataSourceParameters* DSDataSourceRef::findOwnParameters() const
{
    return m_parameters->findDataSourceParameters(m_parameters->getReportDocument());
}

KTCode DSDataSourceRef::updateParameters(bool mayPrompt) { return m_parameters->update({.prompts = mayPrompt}); }

void DSDataSourceRef::setParameters(const DSDataSourceParameters& parameters)
{
    m_parameters->replaceParameters(parameters);
    if (!isBindingCurrent())
        bindDataSource(DataSourceManager::of(getReportDocument()).findDataSource(*findOwnParameters()));
}

void DSDataSourceRef::bindDataSource(DSDataSourceBase* source)
{
    if (source && m_source && source != m_source.get())
        source->succeed(*m_source.get());
    m_source.set(source);
}

bool DSDataSourceRef::isBindingCurrent() const
{
    const DSDataSourceParameters* own = findOwnParameters();
    return !own || (m_source && m_source->getParameters().isEqual(*own));
}

DSDataSourceBase* DSDataSourceRef::getDataSource()
{
    if (const DSDataSourceParameters* own = m_source ? nullptr : findOwnParameters())
        bindDataSource(DataSourceManager::of(getReportDocument()).findDataSource(*own));
    return m_source.get();
}

KTResult<DSDataSourceBase*> DSDataSourceRef::obtainDataSource()
{
    if (!findOwnParameters())
        TRY(updateParameters(false));
    if (isBindingCurrent() || m_isResolving)
        return m_source.get();
    const DSDataSourceParameters request = *findOwnParameters();
    auto resolve = [&] {
        const KTValueScope resolving(m_isResolving, true);
        return DataSourceManager::of(getReportDocument()).findOrCreateDataSource(request);
    };
    DSDataSourceBase* source = TRY(resolve());
    bindDataSource(source);
    return source;
}

bool DSDataSourceRef::isDrillDownRef() const
{
    const DSDataSourceParameters* own = findOwnParameters();
    return own && own->getDrillDownParameters();
}

bool DSDataSourceRef::hasAlerts() const { return m_parameters->hasAlerts(); }

// --- The list

template <typename Test>
DSDataSourceRef* DSDataSourceRefList::findIf(Test test) const
{
    auto found = std::ranges::find_if(m_references, [&](const auto& reference) { return test(*reference); });
    return found != m_references.end() ? found->get() : nullptr;
}

DSDataSourceRef* DSDataSourceRefList::findRef(const RDReportDocument& document, Which which) const
{
    return findIf([&](DSDataSourceRef& reference) {
        return &reference.getReportDocument() == &document && (which == Which::any || reference.isPlainRef());
    });
}

DSDataSourceRef* DSDataSourceRefList::findByParameters(const DSReportParameters& parameters) const
{
    return findIf([&](DSDataSourceRef& reference) { return reference.getParameters().isEqual(parameters); });
}

DSDataSourceRef& DSDataSourceRefList::addOrReplace(std::unique_ptr<DSDataSourceRef> reference)
{
    if (DSDataSourceRef* listed = findByParameters(reference->getParameters())) {
        listed->getDataSource(); // it takes over the use that the new one is about to release
        return *listed;
    }
    return *m_references.emplace_back(std::move(reference));
}

void DSDataSourceRefList::removeIf(const std::function<bool(DSDataSourceRef&)>& test)
{
    // Each is destroyed once the list is in order again, because its dependents may use that, or remove others.
    for (std::size_t index = m_references.size(); index-- > 0; index = std::min(index, m_references.size())) {
        if (m_references[index]->isHeld() || !test(*m_references[index]))
            continue;
        const std::unique_ptr<DSDataSourceRef> removed = std::move(m_references[index]);
        m_references.erase(m_references.begin() + static_cast<std::ptrdiff_t>(index));
    }
}

void DSDataSourceRefList::removeRef(DSDataSourceRef& reference)
{
    removeIf([&](DSDataSourceRef& listed) { return &listed == &reference; });
}

void DSDataSourceRefList::purgeUnused()
{
    removeIf([](DSDataSourceRef&) { return true; });
    resetIds();
}

void DSDataSourceRefList::keepParametersAlone(const RDReportDocument& document)
{
    const auto isConcerned = [&](const RDReportDocument& other) {
        return &other == &document || !document.isSubreport();
    };
    std::set<const DSDataSourceRef*> kept;
    for (const auto& reference : m_references) {
        RDReportDocument& own = reference->getReportDocument();
        if (isConcerned(own))
            reference->bindDataSource(nullptr);
        if (!isConcerned(own) || findRef(own) == reference.get())
            kept.insert(reference.get());
    }
    removeIf([&](const DSDataSourceRef& reference) { return !kept.contains(&reference); });
    resetIds();
}

bool DSDataSourceRefList::reserveId(std::uint16_t id)
{
    m_nextId = std::max(m_nextId, id + 1U);
    return m_nextId <= firstExhaustedId;
}

bool DSDataSourceRefList::idsNearLimit() const
{
    return m_nextId > firstExhaustedId
        || findIf([](DSDataSourceRef& reference) { return reference.getParameters().id >= firstExhaustedId; });
}

void DSDataSourceRefList::resetIds()
{
    DiagnosticLogger log(u"Reset reportParametersIDs");
    log.addInformation(u"nextReportParametersID before resetting", static_cast<std::int32_t>(m_nextId));
    m_nextId = 0;
    for (const auto& reference : m_references)
        reference->getParameters().id = allocateId();
    log.addInformation(u"Current nextReportParametersID", static_cast<std::int32_t>(m_nextId));
}
