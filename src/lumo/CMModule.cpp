/*
 * Starts the engine once per process and counts its clients by thread. The first getModule() call
 * runs InitInstance, which sets up logging and hands the lower layers the functions they call
 * upward. A Client then adds itself under its thread's id and later removes itself under the same
 * id. A thread's last client, if it goes on that thread, releases the thread's state, and the last
 * client of all releases what the process shares. The counts are guarded by m_lifecycleLock.
 */
#include "lumo/CMModule.h"

#include "automation/charts/Charts.h"
#include "automation/database/DBDatabaseDefinitionProxy.h"
#include "automation/fields/Fields.h"
#include "automation/grids/Grids.h"
#include "automation/layout/Layout.h"
#include "charts/object/RDChartObject.h"
#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBThreadState.h"
#include "dialogs/ui/DialogUserInterface.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "lumo/Engine.h"
#include "main/CMMethodTrace.h"
#include "main/OptionGroups.h"
#include "messages/host.h"
#include "older/tagged/RDOldReportFile.h"
#include "older/version5/RDVersion5Report.h"
#include "platform/com/ErrorInfo.h"
#include "platform/system/Log.h"
#include "print/analysis/DSAnalysisData.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/format/PFInfo.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "values/RDDefaultFieldFormats.h"

void startEngine() { getModule(); }

CMModule& getModule()
{
    static CMModule module;
    // Initialised after the module, and once even if several threads arrive together, as the
    // others wait. InitInstance must not call getModule() itself, because that would enter this
    // initialisation again.
    [[maybe_unused]] static const bool isStarted = module.InitInstance();
    return module;
}

static void connectLayers()
{
    setUpperLayers({
        .createDatabase = createDatabaseDefinition,
        .loadDatabase = createDatabaseDefinitionFromStorage,
        .convertDatabase = createDatabaseDefinitionFromTLV,
        .loadVersion5 = loadVersion5Report,
        .convertOldReportFile = convertOldReportFile,
        .createDataSources = DataSourceManager::create,
        .createPageInfos = PFInfoList::create,
        .createObjectInstances = DSAnalysisData::create,
        .isThreadSafe = [] { return getModule().inThreadSafeMode(); },
    });
    RDCrossTabObject::registerMaker();
    RDOlapGridObject::registerMaker();
    plat::setDisplayInterface(DialogUserInterface::onDisplay());
    registerDatabaseProxy();
    registerFieldProxies();
    registerLayoutProxies();
    registerGridProxies();
    registerOlapGridProxy();
    registerChartObject();
    registerChartProxy();
    registerMapObject();
    registerMapProxy();
}

// Pages and rows are made in buffers that live for a moment. glibc would give their memory back to the system each time
// and fetch it anew, but raises its limits with the largest block that it has seen freed.
static void keepFreedMemory()
{
    constexpr std::size_t largestBuffer = std::size_t {16} << 20;
    // A block of 16 MiB (16 << 20 = 16777216 bytes) is above glibc's initial mmap threshold, so
    // freeing it on return raises the limits.
    const std::unique_ptr<std::byte[]> buffer(new std::byte[largestBuffer]);
    *static_cast<volatile std::byte*>(buffer.get()) = {}; // else the compiler leaves both calls out
}

bool CMModule::InitInstance()
{
    keepFreedMemory();
    const KTString name = KTString::fromStringTable(codes::componentName);
    plat::setErrorSource(name);
    plat::setSystemLogSource(u"Vortane_Runtime");
    SetSilent(true);
    InitDiagnosticLogging("mobelux");
    CMMethodTrace::loadLoggingOptions();
    connectLayers();
    return KTModule::InitInstance();
}

CMModule::~CMModule() { ExitDiagnosticLogging(); }

// --- Clients

CMModule::Client::Client()
    : m_threadId(plat::currentThreadId())
{
    getModule().addClient(m_threadId);
}

CMModule::Client::~Client() { getModule().removeClient(m_threadId); }

void CMModule::addClient(std::uint32_t threadId)
{
    const std::scoped_lock lock(m_lifecycleLock);
    setThreadSafeMode(true);
    initThreadState(); // If this throws, the client isn't counted.
    ++m_clientsByThread[threadId];
}

void CMModule::removeClient(std::uint32_t threadId)
{
    const bool isOwn = threadId == plat::currentThreadId(); // Another thread's state is released when that thread ends.
    std::unique_lock lock(m_lifecycleLock);
    // The count is tested under the lock and read again after relocking, since other threads may
    // change the map in between. This client's entry stays in the map during the unlocked stretch,
    // so nobody else can find the map empty and release the shared state.
    if (isOwn && m_clientsByThread[threadId] == 1) {
        lock.unlock(); // Closing connections may wait for servers, and other threads go on meanwhile.
        releaseThreadDatabaseState();
        lock.lock();
    }
    // With counts {7: 2, 9: 1}, a client of thread 7 goes and leaves 1, so nothing is released.
    // When the next one goes, 7 is erased, but 9 keeps the shared state alive.
    if (--m_clientsByThread[threadId] > 0)
        return;
    m_clientsByThread.erase(threadId);
    if (isOwn)
        uninitThreadState();
    if (m_clientsByThread.empty())
        onLastClient();
}

// Runs with m_lifecycleLock held, so a new client waits in addClient until the old state is gone.
void CMModule::onLastClient()
{
    shutDownQueryEngine();
    releaseSharedState();
    freeAllOptionGroups();
    RDDefaultFieldFormats::releaseInstance();
}
