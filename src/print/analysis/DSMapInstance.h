#pragma once

#include "maps/DSMapState.h"
#include "print/analysis/DSObjectInstance.h"

// A map at one place of the report: its view, and the pictures that the map control has printed for it.
class DSMapInstance final : public DSObjectInstance, public DSMapState {
public:
    explicit DSMapInstance(DSObjectInstanceKey = {});

    DSMapValueGrid* getMapGrid() const override { return static_cast<DSMapValueGrid*>(getBoundGrid()); }
    RDMapDefinition* getMapDefinition() const override;
    void setValueGrid(DSGridValueBase*) override; // other values discard the pictures

    bool hasStyle() const override { return mapStyle != nullptr; }
    void copyStyleFrom(const RDAnalysisObjectDefinition&) override;
    std::size_t getCacheSize() const override { return getPictureBytes(); }
    void discardCache() override { discardPictures(); }

    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&) override;

    // --- For designers
    void setMapStyle(std::shared_ptr<RDMapStyle>);

private:
    std::uint64_t m_gridRevision = 0; // that the pictures show
};
