/*
 * Owns the data sources and data sets of one report document and finds data sources by their
 * parameters. Those of whole reports are looked up in an index by hash, and drill-downs hang below
 * them as children along their group path. A request first drops drill-downs that no longer fit,
 * then looks for a match, and at last creates what is missing from the root inwards. New sources
 * are entered in the lists, the tree and the index in one place, and are taken out of them in
 * another. Changes only mark data sets and index as stale, so the work is done at the next use.
 */
#include "print/datasource/manager/DataSourceManager.h"

#include "data/DBDatabaseDefinition.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "messages/totals.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSDrillDownDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSPackedDataSource.h"
#include "print/graphics/PFObjectInstanceManager.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/parameters/DSReportParameters.h"
#include "print/records/SRTempStorage.h"
#include "print/selection/PFAppliedSelection.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/olap/RDOLAPCubeManager.h"

namespace {

// The newest data sources are removed most often, so the search runs backwards. Returns the place behind the last one
// that passes the test.
template <typename List, typename Test>
auto findEndOfLast(List& list, Test test)
{
    // base() of a reverse iterator lies one place behind the element found, and is the beginning
    // of the list if nothing was found. With the numbers 3, 5 and 9 and a test for less than 7,
    // the result is the place of 9.
    return std::ranges::find_if(list | std::views::reverse, test).base();
}

KTResult<std::unique_ptr<DSDrillDownParameters>> describeGroup(DSDataSourceBase& source, const DSGroupPath& path)
{
    std::optional<DSGroupNodeRef> group = TRY(source.getGroupIteratorForPath(path));
    // A path that leads nowhere and a group that isn't shown give the same error.
    // findOrCreateDataSource hands it on unchanged, and findOutdatedDrillDown takes it as a sign
    // that the group is gone.
    if (!group || !TRY(source.isGroupShown(*group)))
        return KTRStoreError(codes::drillDownWithoutRecords);
    auto drillDown = std::make_unique<DSDrillDownParameters>();
    drillDown->level = group->getLevel();
    drillDown->recordCount = group->getRecordCountWithDescendants();
    drillDown->firstRecord = group->getFirstRecordNumber();
    drillDown->isMerged = group->isOthersGroup();
    drillDown->groupPath = path;
    auto [first, second] = TRY(group->getGroupingValues());
    drillDown->setFirstField(first.field, first.value);
    drillDown->setSecondField(second.field, second.value);
    return drillDown;
}

} // namespace

DataSourceManager& DataSourceManager::of(const RDReportDocument& document)
{
    // The cast relies on the document's data sources having been made by create() below. The
    // document must have them already, as null isn't checked.
    return static_cast<DataSourceManager&>(*document.getDataSources());
}

std::unique_ptr<RDDataSources> DataSourceManager::create(RDReportDocument& document)
{
    return std::make_unique<DataSourceManager>(document);
}

// A main report's manager refers to itself, so shared things can be reached through m_mainManager
// without asking which kind this is. For a subreport, the manager of the main report must exist
// first.
DataSourceManager::DataSourceManager(RDReportDocument& document)
    : m_document(document)
    , m_mainManager(document.isSubreport() ? of(document.getMainReport()) : *this)
    , m_streamPool(document)
    , m_crossTabGrids(std::make_unique<DSCrossTabGridManager>())
    , m_olapGrids(std::make_unique<DSOlapGridManager>())
{
    // The upper layers may offer no such function. m_objectInstances is then null, and its users
    // have to check for that.
    if (const auto create = getUpperLayers().createObjectInstances)
        m_objectInstances = create(document);
}

DataSourceManager::~DataSourceManager()
{
    // Removing one source can remove others with it, so the list is looked at afresh each time.
    // This happens here because removal still needs the other members.
    while (!m_sources.empty())
        removeDataSource(*m_sources.back());
    if (m_hasUserFunctionJob)
        m_document.getFormulaInterface().getUserFunctions().endJob(this);
}

std::vector<DataSourceManager*> DataSourceManager::getSubreportManagers() const
{
    std::vector<DataSourceManager*> managers;
    for (RDReportDocument* subreport : m_document.getSubreports())
        managers.push_back(&of(*subreport));
    return managers;
}

std::vector<DataSourceManager*> DataSourceManager::getAllManagers()
{
    std::vector<DataSourceManager*> managers = getSubreportManagers();
    // This manager comes first, so loops over the result handle the report before its subreports.
    managers.insert(managers.begin(), this);
    return managers;
}

const std::shared_ptr<SRTempStorage>& DataSourceManager::getTempStorage()
{
    // The storage is created on first demand in the main report's manager, so a report and its
    // subreports share one.
    std::shared_ptr<SRTempStorage>& storage = m_mainManager.m_tempStorage;
    if (!storage)
        storage = std::make_shared<SRTempStorage>();
    return storage;
}

void DataSourceManager::restartUserFunctions()
{
    FLUserFunctionManager& functions = m_document.getFormulaInterface().getUserFunctions();
    // The exchange sets the flag and tells whether a job was running. That one must end before
    // another starts for the same owner.
    if (std::exchange(m_hasUserFunctionJob, true))
        functions.endJob(this);
    functions.startJob(this);
}

std::shared_ptr<const PFAppliedSelection> DataSourceManager::share(PFAppliedSelection selection)
{
    // Only the latest selection is remembered. The sequence A, A, B, A makes three objects, and
    // holders of the first A keep it through their own pointer.
    if (!m_sharedSelection || *m_sharedSelection != selection)
        m_sharedSelection = std::make_shared<const PFAppliedSelection>(std::move(selection));
    return m_sharedSelection;
}

KTRef<FLFormulaVariableValueSet> DataSourceManager::share(KTRef<FLFormulaVariableValueSet> variables)
{
    // A set with values or library states is handed back as it is. The others are replaced by the
    // first empty set that came along, so one object stands for them all, and writing into it
    // would show at all its holders.
    if (variables->hasValues() || !variables->libraryStates.empty())
        return variables;
    if (!m_emptyVariables)
        m_emptyVariables = std::move(variables);
    return m_emptyVariables;
}

// --- References

KTResult<DSDataSourceRef*> DataSourceManager::obtainReference(bool mayPrompt)
{
    if (DSDataSourceRef* reference = getReferences().findRef(m_document)) {
        TRY(reference->updateParameters(mayPrompt));
        return reference;
    }
    // Even the reference of a drill-down or of an alert view knows values that were given before,
    // so they are used to fill gaps in the new parameters.
    const DSDataSourceRef* other = getReferences().findRef(m_document, DSDataSourceRefList::Which::any);
    auto created = TRY(DSDataSourceRef::create(m_document, mayPrompt, other ? &other->getParameters() : nullptr));
    // addOrReplace may destroy the new reference in favour of an equal one, so only its result may
    // be used afterwards.
    return &getReferences().addOrReplace(std::move(created));
}

KTCode DataSourceManager::updateReportParameters()
{
    // The user isn't prompted, and the first reference that fails ends the loop, with the later
    // ones not updated.
    for (const auto& reference : getReferences().getAll())
        TRY(reference->updateParameters(false));
    return success;
}

const DSPromptingVarValue* DataSourceManager::findCurrentValue(std::uint16_t parameterID)
{
    // The plain reference of the main report is asked, also for a subreport's parameter, because
    // it has an entry for each document. The result is null if the reference, the entry or the
    // value is missing, or if the value is there but empty.
    const DSDataSourceRef* reference = getReferences().findRef(m_document.getMainReport());
    const DSDataSourceParameters* own =
        reference ? reference->getParameters().findDataSourceParameters(&m_document) : nullptr;
    const DSPromptingVarValue* value = own ? own->findPromptingVarValue(parameterID) : nullptr;
    return value && value->hasValue() ? value : nullptr;
}

void DataSourceManager::takeParameterValues(const RDReportDocument& former, RDReportDocument& replacement)
{
    const RDFieldManager& fields = replacement.getDefinition().getFieldManager();
    for (const auto& reference : m_references.getAll()) {
        const DSDataSourceParameters* given = reference->getParameters().findDataSourceParameters(&former);
        if (!given)
            continue;
        // The new set starts empty, so values without a counterpart in the replacement are
        // dropped.
        DSDataSourceParameters taken(&replacement);
        for (const auto& value : given->getPromptingVarValues()) {
            const RDPromptingVarFieldDefinition* parameter = value->getPromptingVarField();
            RDPromptingVarFieldDefinition* same =
                parameter ? fields.findPromptingVarFieldByName(parameter->getName()) : nullptr;
            // A match by name isn't enough. If a parameter has changed from number to string, or
            // ranges are now allowed for it, the old values aren't copied.
            if (same && same->getValueType() == parameter->getValueType()
                && same->allowsRangeValues() == parameter->allowsRangeValues())
                taken.getOrAddPromptingVarValue(*same).copyValuesFrom(*value);
        }
        reference->getParameters().replaceParameters(taken);
    }
}

void DataSourceManager::forgetSubreport(RDReportDocument& subreport)
{
    // References that are held survive this step. The loop below therefore also strips the
    // subreport's entries from what is left, its own references included.
    m_references.removeIf([&](DSDataSourceRef& reference) { return &reference.getReportDocument() == &subreport; });
    for (const auto& reference : m_references.getAll())
        reference->getParameters().removeParametersOf(&subreport);
}

// --- Finding data sources. Those of drill-downs form a tree below the one of the whole report.

DSDataSourceBase* DataSourceManager::findRoot(const DSDataSourceParameters& parameters)
{
    // The hash depends on which parameters are used, so the index must be brought up to date
    // before it is searched.
    updateIndex();
    // The oldest of several equal ones is the one that others are bound to.
    DSDataSourceBase* root = nullptr;
    const std::size_t hash = parameters.getHash();
    auto search = [&](std::optional<std::size_t> lowest, std::optional<std::size_t> highest) {
        // Keys are ordered by hash, then by the hash of shared values, where none sorts before any
        // number, then by serial number. UINT32_MAX makes the upper end include every source with
        // the highest shared hash.
        auto end = m_index.upper_bound({hash, highest, UINT32_MAX});
        for (auto entry = m_index.lower_bound({hash, lowest}); entry != end; ++entry) {
            // Serial numbers rise only within one shared hash, so the oldest match has to be
            // tracked over the whole range. The test stands before the unpacking, so that a packed
            // source that is too new isn't unpacked for nothing.
            if (root && root->m_serialNumber < entry->first.serialNumber)
                continue;
            DSDataSourceBase& source = entry->second.packed ? unpack(*entry) : *entry->second.source;
            // Equal hashes prove nothing, so the parameters are compared in full. Drill-downs are
            // ignored, because a request for a group has to find the root above it.
            if (parameters.isEquivalentTo(source.getParameters(), {.ignoresDrillDown = true}))
                root = &source;
        }
    };
    // Shared values count only when both sides compare them.
    if (const std::optional<std::size_t> sharedHash = parameters.getSharedValuesHash()) {
        // Two ranges are searched: sources that don't compare shared values, and those with the
        // same hash. If the listed sources have none, 5 and 9, a request with 5 sees the first
        // two.
        search(std::nullopt, std::nullopt);
        search(sharedHash, sharedHash);
    } else {
        // A request that doesn't compare shared values sees all three of these, as the range runs
        // from none to the highest number.
        search(std::nullopt, SIZE_MAX);
    }
    return root;
}

void DataSourceManager::addToIndex(DSDataSourceBase& source)
{
    // Drill-downs are reached through the children of their parent and not through the index.
    if (source.isDrillDown())
        return;
    const DSDataSourceParameters& parameters = source.getParameters();
    // The source keeps the key under which it was entered, since its parameters may give another
    // hash later.
    source.m_indexKey = {parameters.getHash(), parameters.getSharedValuesHash(), source.m_serialNumber};
    m_index.emplace(source.m_indexKey, Indexed {&source, nullptr});
}

DSDataSourceBase* DataSourceManager::findChild(const DSDataSourceBase& source, const DSGroupPath& path)
{
    auto child = std::ranges::find(source.m_children, path, &DSDataSourceBase::getDrillDownGroupPath);
    return child == source.m_children.end() ? nullptr : *child;
}

// Returns the data source of the request, or else that of the innermost group around it.
DSDataSourceBase* DataSourceManager::findNearestDataSource(const DSDataSourceParameters& request)
{
    DSDataSourceBase* source = findRoot(request);
    const DSGroupPath& path = request.groupPath;
    for (std::uint16_t level = 1; source && level <= path.getNLevels(); ++level) {
        // Each level is looked up with the beginning of the path. For 2/1/3 these are 2, 2/1 and
        // 2/1/3; if there is nothing for 2/1, the source of group 2 is the nearest.
        DSDataSourceBase* child = findChild(*source, DSGroupPath(path.getNumbers().first(level)));
        if (!child)
            break;
        source = child;
    }
    return source;
}

// A change of the report or of its data may have put another group in the place of one that was drilled into. Returns
// the data source of such a group on the path, or null.
DSDataSourceBase* DataSourceManager::findOutdatedDrillDown(const DSDataSourceParameters& request)
{
    DSDataSourceBase* source = request.groupPath.getNLevels() > 0 ? findRoot(request) : nullptr;
    for (std::uint16_t level = 1; source && level <= request.groupPath.getNLevels(); ++level) {
        const DSGroupPath path(request.groupPath.getNumbers().first(level));
        DSDataSourceBase* child = findChild(*source, path);
        if (!child)
            break;
        // A parent without valid data can't confirm the group, so the child counts as outdated.
        if (!source->isDataValid())
            return child;
        const DSDrillDownParameters* known = child->getParameters().getDrillDownParameters();
        const KTResult<std::unique_ptr<DSDrillDownParameters>> present = describeGroup(*source, path);
        // The failure is an answer here and no error to report: the group can't be found any more.
        if (present.failed())
            KTRIgnoreError();
        // The outermost mismatch is returned. Whatever lies below it disappears when it is
        // removed, so the inner levels needn't be checked.
        if (present.failed() || !known || !known->isSameGroup(**present))
            return child;
        source = child;
    }
    return nullptr;
}

DSDataSourceBase* DataSourceManager::findDataSource(const DSDataSourceParameters& request)
{
    DSDataSourceBase* nearest = findNearestDataSource(request);
    // The nearest source may be just an outer group of the one requested, so its path must agree
    // as a whole.
    if (!nearest || nearest->getDrillDownGroupPath() != request.groupPath)
        return nullptr;
    if (!request.getDrillDownParameters() || request.groupPath.getNLevels() > 0)
        return nearest;
    // A drill-down without a path names its records by their numbers.
    auto child = std::ranges::find_if(
        nearest->m_children, [&](const DSDataSourceBase* source) { return source->getParameters().isEqual(request); });
    return child != nearest->m_children.end() ? *child : nullptr;
}

// --- Creating data sources

KTResult<DSDataSourceBase*> DataSourceManager::findOrCreateDataSource(DSDataSourceParameters request)
{
    // If this fails, the request ends before a drill-down has been removed or the index searched.
    TRY(prepareDataSources());
    while (DSDataSourceBase* outdated = findOutdatedDrillDown(request))
        removeDataSource(*outdated); // and its root, if nothing else uses that; another root may then be the nearest
    if (DSDataSourceBase* source = findDataSource(request))
        return source;
    const DiagnosticLogger log(u"createNewDataSource");
    KTResult<DSDataSourceBase*> source = createNewDataSource(std::move(request));
    // A drill-down without records keeps its own code, so that the caller can tell it from a real
    // failure. Other codes become the cause of createDataSourceFailed.
    if (source.failed() && source.code() != codes::drillDownWithoutRecords)
        return withCause(codes::createDataSourceFailed, source.code());
    return source;
}

KTResult<DSDataSourceBase*> DataSourceManager::createNewDataSource(DSDataSourceParameters&& request)
{
    DSDataSourceBase* source = findNearestDataSource(request);
    if (!source && !request.getDrillDownParameters() && request.groupPath.getNLevels() == 0)
        return createRoot(std::move(request));
    // A drill-down was asked for but not even its root exists. createRoot takes a copy and strips
    // the drill-down from it, so the request stays intact for the steps below.
    if (!source)
        source = TRY(createRoot(request));

    const DSGroupPath& path = request.groupPath;
    // Without a path there are no levels to go through, and the new source hangs directly below
    // the root.
    if (path.getNLevels() == 0 && request.getDrillDownParameters())
        return createDrillDown(*source, request);
    // The missing groups are created from the outside inwards. For the path 2/1/3 with a nearest
    // source at 2, the loop makes 2/1 and then 2/1/3. The drill-down parameters are cleared so
    // that createDrillDown describes the group of each level itself.
    while (source->getDrillDownGroupPath().getNLevels() < path.getNLevels()) {
        DSDataSourceParameters inner = request;
        inner.setDrillDownParameters(nullptr);
        inner.groupPath.setNLevels(source->getDrillDownGroupPath().getNLevels() + 1U);
        source = TRY(createDrillDown(*source, std::move(inner)));
    }
    return source;
}

KTResult<DSDataSourceBase*> DataSourceManager::createRoot(DSDataSourceParameters parameters)
{
    parameters.setDrillDownParameters(nullptr);
    parameters.groupPath = {};
    DSDataSourceBase* parent = nullptr;
    // A source restricted by alerts hangs below the plain one with otherwise equal parameters,
    // which is created first if necessary. The nested call goes no deeper, because the alerts have
    // been cleared.
    if (parameters.hasAlerts()) {
        DSDataSourceParameters plain = parameters;
        plain.clearAlerts();
        parent = TRY(findOrCreateDataSource(plain));
        parameters.takeValuesFrom(parent->getParameters()); // see createDrillDown
    }
    DSDataSet& dataSet = *TRY(prepareDataSetOfLevel(1));
    return &addDataSource(std::make_unique<DSDataSource>(*this, dataSet, std::move(parameters)), dataSet, parent);
}

// A drill-down needs a query of its own where its parent has read only the totals of its group.
KTResult<DSDataSourceBase*> DataSourceManager::createDrillDown(
    DSDataSourceBase& parent, DSDataSourceParameters parameters)
{
    // The parent may have been found although it lacks the values of parameters that nothing uses yet.
    parameters.takeValuesFrom(parent.getParameters());
    // The parent may go away during the following steps. `use` notices that, and so it is asked
    // before the parent is touched again.
    const DSDataSourceUse use(&parent);
    TRY(parent.m_dataSet->checkForChanges(&parent));
    // The parent must have its data before describeGroup can take the group's records and values
    // from it.
    TRY(parent.startBackgroundProcessing());
    if (!use || !parent.isDataValid())
        return KTRStoreError(codes::userCancelled);
    // A drill-down that names its records by number brings these parameters along.
    if (!parameters.getDrillDownParameters())
        parameters.setDrillDownParameters(TRY(describeGroup(parent, parameters.groupPath)));

    const std::uint16_t level = parameters.groupPath.getNLevels();
    // If the parent's data set covers levels 1 to 3, a drill-down into level 2 needs the groups of
    // level 3, which are there, so a view on the parent's reader will do. A drill-down into level
    // 3 needs level 4 and gets a data set of its own.
    if (level < parent.m_dataSet->getLevelRange().last) {
        auto view = std::make_unique<DSDrillDownDataSource>(*this, *parent.m_dataSet, parameters, &parent.getReader());
        return &addDataSource(std::move(view), *parent.m_dataSet, &parent);
    }
    DSDataSet& dataSet = *TRY(prepareDataSetOfLevel(level + 1U));
    return &addDataSource(std::make_unique<DSDataSource>(*this, dataSet, std::move(parameters)), dataSet, &parent);
}

DSDataSourceBase& DataSourceManager::addDataSource(
    std::unique_ptr<DSDataSourceBase> created, DSDataSet& dataSet, DSDataSourceBase* parent)
{
    // Room is made in both lists before either is changed. Running out of memory then can't leave
    // the source in one list and not in the other.
    makeRoom(dataSet);
    DSDataSourceBase& source = enlist(std::move(created), dataSet);
    source.m_parent.set(parent);
    if (parent)
        parent->m_children.push_back(&source);
    addToIndex(source);
    return source;
}

void DataSourceManager::makeRoom(DSDataSet& dataSet)
{
    const auto grow = [](auto& list) {
        // Growing in steps spares a reallocation for each new source: a full list of 4 gets room
        // for 9, and an empty one for 1.
        if (list.size() == list.capacity())
            list.reserve(2 * list.size() + 1);
    };
    grow(m_sources);
    grow(dataSet.m_sources);
}

DSDataSourceBase& DataSourceManager::enlist(std::unique_ptr<DSDataSourceBase> created, DSDataSet& dataSet)
{
    DSDataSourceBase& source = *created;
    // Both lists stay sorted by serial number. A new source normally goes to the end, while one
    // with number 4 is put between 3 and 6.
    const auto isOlder = [&](const auto& listed) { return listed->m_serialNumber < source.m_serialNumber; };
    dataSet.m_sources.insert(findEndOfLast(dataSet.m_sources, isOlder), &source);
    m_sources.insert(findEndOfLast(m_sources, isOlder), std::move(created));
    source.m_dataSet = &dataSet;
    return source;
}

// --- Removing data sources

void DataSourceManager::removeDataSource(DSDataSourceBase& source)
{
    // If the steps below lead back to the same source, the second call ends here.
    if (std::exchange(source.m_isBeingRemoved, true))
        return;
    // Children go first, because they refer to their parent and may use its reader. Each removes
    // itself from the list, so the loop ends.
    while (!source.m_children.empty())
        removeDataSource(*source.m_children.back());
    if (source.m_parent)
        std::erase(source.m_parent->m_children, &source);

    // The stored key is used, because one computed now might differ and miss the entry.
    m_index.erase(source.m_indexKey);
    // `removed` keeps the object alive until the end of the function. Those who are told of its
    // going away can still use it, but no longer find it in the lists.
    const std::unique_ptr<DSDataSourceBase> removed = withdraw(source);
    source.changed(KTChange::goingAway);
}

std::unique_ptr<DSDataSourceBase> DataSourceManager::withdraw(DSDataSourceBase& source)
{
    if (m_objectInstances)
        m_objectInstances->removeDataSource(source);
    std::vector<DSDataSourceBase*>& ofSet = source.m_dataSet->m_sources;
    // The source must be in both lists: stepping back from the place behind the hit would
    // otherwise lead to a wrong element or before the beginning.
    ofSet.erase(std::prev(findEndOfLast(ofSet, [&](const DSDataSourceBase* listed) { return listed == &source; })));
    auto place = std::prev(findEndOfLast(m_sources, [&](const auto& listed) { return listed.get() == &source; }));
    // Ownership is taken out first, since erasing the place would otherwise destroy the source.
    std::unique_ptr<DSDataSourceBase> withdrawn = std::move(*place);
    m_sources.erase(place);
    return withdrawn;
}

void DataSourceManager::removeDataSources(const std::function<bool(DSDataSourceBase&)>& test)
{
    // Removing one may remove others, before and after it.
    for (std::size_t index = m_sources.size(); index-- > 0; index = std::min(index, m_sources.size())) {
        // If five sources are listed and removing the last takes two more along, the index is cut
        // from 4 to 2, and the loop goes on with 1.
        if (test(*m_sources[index]))
            removeDataSource(*m_sources[index]);
    }
}

bool DataSourceManager::hasRecordsBesides(const DSDataSourceBase& source) const
{
    auto isOther = [&](const auto& other) {
        // Sources with a parent aren't counted, and neither is the predecessor of the given one. A
        // packed source counts without being unpacked.
        return other->hasRecords() && !other->getParent() && other.get() != &source
            && other.get() != source.getPredecessor();
    };
    return std::ranges::any_of(m_sources, isOther)
        || std::ranges::any_of(m_index, [](const IndexEntry& entry) { return entry.second.packed != nullptr; });
}

void DataSourceManager::removeUnusedDataSources()
{
    removeDataSources([](DSDataSourceBase& source) { return source.getUseCount() == 0; });
}

void DataSourceManager::removeAllDataSources()
{
    // Packed data sources are known through the index and not through m_sources, so they need a
    // step of their own.
    dropPackedDataSources([](const DSPackedDataSource&) { return true; });
    removeDataSources([](DSDataSourceBase&) { return true; });
}

void DataSourceManager::deleteAllDataSources()
{
    for (DataSourceManager* manager : getAllManagers()) {
        // Children are excluded because the loop visits the subreports itself.
        manager->m_document.discardPFInfos(KTDoc::Children::excluded);
        manager->removeAllDataSources();
        manager->markDataSetsStale();
        manager->m_isDatabaseVerified = manager->m_isGroupByOverridden = false;
    }
}

// The open cubes keep figures too.
static void discardOlapData(DataSourceManager& manager)
{
    manager.getOlapGridManager().discardGrids();
    // A document can be without a definition, and then there are no cubes to refresh.
    if (manager.getDocument().hasDefinition())
        manager.getDocument().getDefinition().getCubeManager().refresh();
}

void DataSourceManager::discardSavedData(Subreports subreports)
{
    m_document.discardPFInfos(KTDoc::Children::excluded);
    // Unused sources go altogether. Those that someone still uses stay as objects and only lose
    // their data below, so the pointers of their users remain good.
    removeUnusedDataSources();
    dropPackedDataSources([](const DSPackedDataSource&) { return true; });
    for (const auto& source : m_sources) {
        source->invalidateDataSource();
        source->releaseSubreportDataSources(DSDataSourceBase::Release::all);
    }
    if (PFObjectInstanceManager* pictures = PFObjectInstanceManager::find(m_document))
        pictures->flushCache();
    discardOlapData(*this);
    m_document.dropPictures();
    m_document.notify(RDChange::savedDataDiscarded);
    if (subreports == Subreports::included) {
        for (DataSourceManager* manager : getSubreportManagers())
            manager->discardSavedData(subreports);
    }
    // The data sets are reset after the sources that are listed in them have been invalidated.
    for (const auto& dataSet : m_dataSets)
        dataSet->reset();
    markDataSetsStale();
    m_isDatabaseVerified = m_isGroupByOverridden = false;
}

// --- Data sets

DSDataSet& DataSourceManager::findOrCreateDataSet(DSLevelRange range)
{
    auto found = std::ranges::find(m_dataSets, range, &DSDataSet::getLevelRange);
    if (found != m_dataSets.end())
        return **found;
    // With the reading ranges 1 to 2 and 3 to 4, the set for the second gets true and that for the
    // first gets false. It is also false while no ranges are known.
    const bool hasEarlierSets = !m_readingRanges.empty() && range != m_readingRanges.front();
    return *m_dataSets.emplace_back(std::make_unique<DSDataSet>(*this, range, hasEarlierSets));
}

KTResult<DSDataSet*> DataSourceManager::prepareDataSetOfLevel(std::uint32_t level)
{
    auto range = std::ranges::find_if(m_readingRanges, [&](DSLevelRange listed) { return listed.contains(level); });
    // This also happens if no reading ranges are known yet.
    if (range == m_readingRanges.end())
        return KTRStoreError(codes::groupOutOfRange);
    DSDataSet& dataSet = findOrCreateDataSet(*range);
    TRY(dataSet.prepare());
    return &dataSet;
}

KTResult<DSReportDefinitionInterface*> DataSourceManager::getDefinitionInterface()
{
    TRY(prepareDataSources());
    return TRY(prepareDataSetOfLevel(1))->getDefinitionInterface();
}

void DataSourceManager::markDataSetsStale()
{
    // Nothing is computed here, so several changes in a row cost little.
    m_needsAnalysis = true;
    m_isIndexStale = true; // the hash depends on which parameters are used
    for (const auto& dataSet : m_dataSets)
        dataSet->markStale();
}

// --- Flags and notifications

void DataSourceManager::requestRefresh(Subreports subreports)
{
    m_isRefreshRequested = true;
    m_isDatabaseVerified = false;
    for (DataSourceManager* manager : getAllManagers()) {
        // Only a request to the main report ends the use of dummy values, and it does so for the
        // subreports even if they are excluded.
        if (!isSubreport() && manager->m_document.getDefinition().getDatabase())
            DBDatabaseDefinition::of(manager->m_document.getDefinition()).usesDummyValues = false;
        // This manager's own flag is already set. With subreports excluded, a subreport flagged by
        // an earlier request keeps its flag, and its OLAP data are discarded once more.
        manager->m_isRefreshRequested |= subreports == Subreports::included;
        if (manager->m_isRefreshRequested)
            discardOlapData(*manager);
    }
}

bool DataSourceManager::isRefreshRequested(Subreports subreports) const
{
    // With subreports included, a single one that isn't flagged makes the answer false. A report
    // without subreports needs only its own flag.
    return m_isRefreshRequested
        && (subreports == Subreports::excluded
            || std::ranges::all_of(getSubreportManagers(), &DataSourceManager::m_isRefreshRequested));
}

bool DataSourceManager::isUsingDummyValues() const
{
    const RDReportDefinition& definition = m_document.getDefinition();
    // A report without a database counts as using dummy values.
    return !definition.getDatabase() || DBDatabaseDefinition::of(definition).usesDummyValues;
}

bool DataSourceManager::hasDamagedData()
{
    return std::ranges::any_of(getAllManagers(), [](const DataSourceManager* manager) {
        return std::ranges::any_of(
            manager->m_sources, [](const auto& source) { return source->getReader().getData().hasDamage(); });
    });
}

bool DataSourceManager::hasSavedData() const
{
    // One source that has only part of its records makes the answer false, unless it has a
    // predecessor.
    if (hasDataSources()) // those that are packed have them
        return std::ranges::all_of(
            m_sources, [](const auto& source) { return source->hasAllRecords() || source->getPredecessor(); });
    // A subreport that was never reached needs no data.
    return isSubreport() && m_mainManager.hasDataSources() && m_mainManager.hasSavedData();
}

void DataSourceManager::notifyReportChanged()
{
    // The data sets are marked before the readers are told, so a reader that looks at its set
    // finds it stale already.
    markDataSetsStale();
    for (const auto& source : m_sources)
        source->getReader().reportWasChanged();
}

void DataSourceManager::fileNameChanged()
{
    // The constants may hold the former file name among their special values, so these must be
    // found anew.
    for (const auto& source : m_sources)
        source->getReader().getConstants().forgetSpecialValues();
}
