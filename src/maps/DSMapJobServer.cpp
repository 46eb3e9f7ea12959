/*
 * Passes the requests for the map through run, which calls the shared control directly or on a
 * worker thread. getMapJobServer creates the server on demand, and the instances that were set
 * keep it alive. setMapInstance and forgetMapInstance share a flag that makes the next binding
 * start from nothing after one was cut short. createImage and the queries for points act on the
 * instance that was set last, so they belong in the same locked sequence.
 */
#include "maps/DSMapJobServer.h"

#include "ktlib/base/KTScope.h"
#include "ktlib/module/KTLocks.h"
#include "messages/ktlib.h"
#include "platform/drawing/ScriptText.h"
#include "platform/threads/ServerThread.h"

// Recursive because a thread that holds it may ask for the server or destroy an instance, and both
// lock it again.
std::recursive_timed_mutex& getMapLock()
{
    static std::recursive_timed_mutex lock;
    return lock;
}

std::shared_ptr<DSMapJobServer> DSMapJobServer::getMapJobServer()
{
    static std::weak_ptr<DSMapJobServer> current; // guarded by the map lock
    const std::lock_guard guard(getMapLock());
    std::shared_ptr<DSMapJobServer> server = current.lock();
    if (server)
        return server;
    server.reset(new DSMapJobServer);
    if (needsLocks()) {
        server->m_worker = plat::ServerThread::start([] {}, [&control = server->m_control] { control.reset(); });
        if (!server->m_worker) // The system has no memory or thread left.
            throw std::bad_alloc();
    }
    current = server;
    return server;
}

// Defined here, where ServerThread is a complete type, as the unique_ptr needs it.
DSMapJobServer::~DSMapJobServer() = default;

void DSMapJobServer::run(const std::function<void(DSMapControl&)>& request)
{
    auto serve = [&] {
        if (!m_control)
            m_control.emplace();
        request(*m_control);
    };
    if (m_worker) {
        // The capture is evaluated on the caller's thread, before the worker takes over.
        m_worker->call([&, isJapanese = plat::drawsJapaneseForms()] {
            plat::drawJapaneseForms(isJapanese); // each thread has its own
            serve();
        });
    } else {
        serve();
    }
}

KTCode DSMapJobServer::setMapInstance(DSMapState* instance, DSMapBinding binding)
{
    if (instance)
        instance->m_server = shared_from_this();
    KTCode code = codes::notSupported;
    const bool startsAnew = std::exchange(m_startsAnew, true); // in case this throws, and leaves it with half a map
    run([&](DSMapControl& control) {
        // Dropping the old pointer first makes the control bind afresh even if the new instance
        // has the same address.
        if (startsAnew)
            (void)control.setMapInstance(nullptr, binding);
        code = control.setMapInstance(instance, binding);
    });
    m_startsAnew = false;
    return code;
}

void DSMapJobServer::forgetMapInstance(const DSMapState& instance)
{
    const bool startsAnew = std::exchange(m_startsAnew, true);
    KTDoIfPossible([&] {
        run([&](DSMapControl& control) {
            if (control.getMapInstance() == &instance)
                (void)control.setMapInstance(nullptr, DSMapBinding::full);
        });
        // Not reached if run throws, so the flag stays set. Otherwise the earlier value returns,
        // as the next binding may still have to start anew.
        m_startsAnew = startsAnew;
    });
}

DSMapState* DSMapJobServer::getMapInstance()
{
    DSMapState* instance = nullptr;
    run([&](DSMapControl& control) { instance = control.getMapInstance(); });
    return instance;
}

void DSMapJobServer::createImage(TwipSize size)
{
    run([&](DSMapControl& control) { control.createImage(size); });
}

void DSMapJobServer::draw(KTPort& port, const TwipRect& rect, const DSMapState* instance, DSMapParts parts)
{
    run([&](DSMapControl& control) { control.draw(port, rect, instance, parts); });
}

std::optional<KTString> DSMapJobServer::hitTest(TwipPoint point, TwipSize size)
{
    std::optional<KTString> text;
    run([&](DSMapControl& control) { text = control.hitTest(point, size); });
    return text;
}

std::optional<KTString> DSMapJobServer::getRegionNameAt(TwipPoint point, TwipSize size)
{
    std::optional<KTString> name;
    run([&](DSMapControl& control) { name = control.getRegionNameAt(point, size); });
    return name;
}
