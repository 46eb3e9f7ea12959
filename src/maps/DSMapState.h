#pragma once

#include "maps/DSMapViewState.h"
#include "platform/pictures/Metafile.h"

class DSMapJobServer;
class DSMapValueGrid;
class RDMapDefinition;
struct RDMapStyle;

// What is known about one printed map: the part of its instance that the map control's driver reads and fills.
class DSMapState {
public:
    virtual DSMapValueGrid* getMapGrid() const = 0; // null while none is bound
    virtual RDMapDefinition* getMapDefinition() const = 0; // null for a map without one

    RDMapStyle* getStyle() const; // its own, or else the definition's
    double getMapWidthShare() const; // what the legend leaves
    // Returns the name of the group behind a region that was clicked, or nothing when that is ambiguous.
    std::optional<KTString> findGroupNameOfRegion(const KTString& region) const;
    std::size_t getPictureBytes() const;
    void discardPictures();
    void setBackColour(plat::Colour); // another one discards the pictures
    plat::Colour getBackColour() const { return m_backColour; }

    std::shared_ptr<RDMapStyle> mapStyle; // may be null
    DSMapViewState viewState;
    DSMapPoint initialCentre;
    // Values of the report that are matched to regions under another name, and those names. A value that is its own
    // substitute matches no region.
    std::vector<KTString> valueNames;
    std::vector<KTString> substituteNames;
    double legendFraction = 0.25; // of the width
    double chartSizeFactor = 1; // of pies and bars
    double chartWidthFactor = 1; // of bars

    // --- The results of binding the data. They aren't stored.
    bool isDataBound = false;
    KTString bindLayerName; // the layer that is preferred
    std::vector<KTString> candidateLayers;
    std::vector<KTString> unmatchedRows;
    bool hasUnmatchedRows = false; // and regions are left that they could be matched to
    double mapAspect = 1; // width by height

    // --- The pictures
    std::optional<plat::Metafile> picture;
    std::optional<plat::Metafile> legendPicture;
    bool drawMap = true; // the picture must be built again
    bool drawLegend = true;
    TwipSize pictureSize; // the one that they were built for
    double legendAspect = 0;

    // --- For designers
    // A rectangle that the user has drawn, as the arguments of a zoom.
    struct Selection {
        double zoom; // its share of the map
        TwipPoint centre; // from the map's corner
    };
    Selection zoomToRectangle(const TwipRect& map, const TwipRect& selection) const;

protected:
    DSMapState() = default;
    DSMapState(const DSMapState&) = delete;
    DSMapState& operator=(const DSMapState&) = delete;
    virtual ~DSMapState();

private:
    friend class DSMapJobServer;

    plat::Colour m_backColour = 0xFFFFFF;
    std::shared_ptr<DSMapJobServer> m_server; // once it was handed to the server
};
