#pragma once

#include "print/format/objects/PFFormattedAnalysisObject.h"

class DSMapInstance;

// A map whose data fits no layer of outlines is invisible.
class PFFormattedMapObject final : public PFFormattedAnalysisObject {
public:
    using PFFormattedAnalysisObject::PFFormattedAnalysisObject;

    PFObjectPtr clone(std::pmr::memory_resource& memory) const override
    {
        return makeFormattedObject<PFFormattedMapObject>(memory, *this);
    }

    KTString getTitle() const override;

private:
    KTCode prepare(DSDataContext&) override;
    void drawAnalysis(KTPort&, const TwipRect&) const override;
    KTString findRegionName(TwipPoint, const TwipRect&) const override;
    Group findGroup(const DSGroupNodeRef& shown, TwipPoint, const TwipRect&) const override;
    DSMapInstance& getMapInstance() const;
};
