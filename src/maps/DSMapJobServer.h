#pragma once

#include "maps/DSMapControl.h"

namespace plat {
class ServerThread;
}

// All reports share the map control. Hold this lock around each sequence of requests that begins with setMapInstance.
std::recursive_timed_mutex& getMapLock();

// The one way to the map control. In thread-safe mode the control lives on a worker thread, which runs the requests in
// their order of arrival while each caller handles its own pending tasks. Otherwise it is called directly.
//
// The operations are those of DSMapControl. The server lasts as long as an instance that it has served.
class DSMapJobServer final : public std::enable_shared_from_this<DSMapJobServer> {
public:
    static std::shared_ptr<DSMapJobServer> getMapJobServer();
    ~DSMapJobServer();

    KTCode setMapInstance(DSMapState*, DSMapBinding = DSMapBinding::full);
    void forgetMapInstance(const DSMapState&); // for its destructor
    DSMapState* getMapInstance();
    void restoreView() { run(&DSMapControl::restoreView); }

    void createImage(TwipSize);
    void draw(KTPort&, const TwipRect&, const DSMapState*, DSMapParts = DSMapParts::both);
    std::optional<KTString> hitTest(TwipPoint, TwipSize);
    std::optional<KTString> getRegionNameAt(TwipPoint, TwipSize);

    // --- For designers
    void applySavedCoordSys() { run(&DSMapControl::applySavedCoordSys); }
    void reloadLayers() { run(&DSMapControl::reloadLayers); }
    void buildMapPicture(TwipSize);
    void buildLegendPicture(TwipSize);
    void pan(TwipPoint displacement, TwipSize);
    void zoom(TwipPoint, TwipSize, double factor);

private:
    DSMapJobServer() = default;

    // A request that finds the worker gone isn't run, and its results keep their initial values.
    void run(const std::function<void(DSMapControl&)>& request);

    std::optional<DSMapControl> m_control; // created on first use. Only the worker uses it, if there is one
    std::unique_ptr<plat::ServerThread> m_worker;
    bool m_startsAnew = false; // whether the control may have an instance that is gone or that it has only begun with
};
