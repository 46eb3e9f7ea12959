/*
 * Binds the map control to one instance at a time and carries the view between the two.
 * setMapInstance decides whether the layers are loaded again and whether the map is built from the
 * value grid; loadLayers takes the layers from the stored view. captureState writes zoom, centre
 * and layers to the instance, and restoreView reads zoom and centre back.
 */
#include "maps/DSMapControl.h"

#include "charts/valuegrid/DSValueGrids.h"
#include "main/OptionGroups.h"
#include "platform/files/Path.h"
#include "platform/files/Settings.h"

DSMapControl::DSMapControl()
    : m_samplePicture(makeSamplePicture())
{
}

DSMapControl::Layers DSMapControl::getInstalledLayers()
{
    const KTString usual = plat::appendToPath(plat::getUserSettingsFolder(), u"maps");
    return loadMapLayers(OptionReader(u"Maps").get(u"Folder", usual));
}

KTCode DSMapControl::setMapInstance(DSMapState* instance, DSMapBinding binding)
{
    if (!instance) {
        // Only the pointer is dropped. The next instance then counts as new even at the same
        // address, which DSMapJobServer relies on.
        m_instance = nullptr;
        return success;
    }
    const bool isFull = binding == DSMapBinding::full;
    bool needsData = !instance->picture;
    const std::uint64_t revision = instance->getMapGrid() ? instance->getMapGrid()->getRevision() : 0;
    // A layout-only binding loads no more than the current layer, so a full one after it starts
    // over. The reverse keeps what is loaded.
    if (instance != m_instance || revision != m_gridRevision || (m_hasLayoutOnlyLayers && isFull)) {
        m_instance = instance;
        m_gridRevision = revision;
        needsData = true;
        m_control = {};
        loadLayers(binding);
    }
    // Done on each call, as the aspect may differ by now: 1.5 gives a window of 900 by 600.
    resizeWindow();
    return isFull && needsData && instance->getMapGrid() ? buildMap() : success;
}

// A stored file name is only compared with those in the folder of layers, so a report can't make us read another file.
// A view of layers that this installation lacks is forgotten.
void DSMapControl::loadLayers(DSMapBinding binding)
{
    m_control.layers.clear();
    m_hasLayoutOnlyLayers = binding == DSMapBinding::layoutOnly;
    DSMapViewState& view = m_instance->viewState;
    Layers installed = view.layers.empty() ? Layers() : getInstalledLayers();
    for (const DSMapLayerState& state : view.layers) {
        if (state.file.isEmpty() || (m_hasLayoutOnlyLayers && &state != view.getCurrentLayer()))
            continue;
        // Without a separator find_last_of gives npos, which wraps to 0 when 1 is added, so the
        // whole name is kept.
        const KTString fileName = state.file.view().substr(state.file.view().find_last_of(u"/\\") + 1);
        auto found = std::ranges::find(installed, fileName, &MapLayer::getFile);
        if (found == installed.end()) {
            view.layers.clear();
            m_control.layers.clear();
            return;
        }
        m_control.layers.push_back({*found, state});
    }
}

void DSMapControl::captureState()
{
    DSMapViewState& view = m_instance->viewState;
    view.zoom = m_control.zoom;
    view.centre = DSMapPoint::truncate(m_control.centre);
    // Layers that the view already has are kept; only zoom and centre are renewed.
    if (!view.layers.empty())
        return;
    DSMapViewState captured; // The view gets all layers or, without memory, none.
    std::size_t current = 0;
    for (const MapControl::Layer& layer : m_control.layers) {
        const MapBounds& bounds = layer.data->getBounds();
        if (layer.data.get() == m_control.getBoundLayer())
            current = captured.layers.size();
        captured.addLayer({layer.settings, layer.data->getName(), layer.data->getFile(),
            DSMapPoint::truncate({bounds.xMin, bounds.yMin}), DSMapPoint::truncate({bounds.xMax, bounds.yMax}),
            layer.data->getFeatureType()});
    }
    view.layers = std::move(captured.layers);
    view.currentLayer = static_cast<std::uint16_t>(current);
}

void DSMapControl::restoreView()
{
    // isnormal turns away zero, NaN and infinity. The control then keeps the view it has.
    if (!m_instance || !std::isnormal(m_instance->viewState.zoom) || m_instance->viewState.zoom < 0)
        return;
    const DSMapViewState& view = m_instance->viewState;
    m_control.centre = {static_cast<double>(view.centre.x), static_cast<double>(view.centre.y)};
    m_control.zoom = std::max(view.zoom, 1.0);
}
