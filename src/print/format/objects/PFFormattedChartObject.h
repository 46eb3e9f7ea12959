#pragma once

#include "print/format/objects/PFFormattedAnalysisObject.h"

class DSChartBinding;

class PFFormattedChartObject final : public PFFormattedAnalysisObject {
public:
    using PFFormattedAnalysisObject::PFFormattedAnalysisObject;

    KTString getTitle() const override;
    KTCode format(PFObjectRequest&) override;
    PFObjectPtr clone(std::pmr::memory_resource& memory) const override
    {
        return makeFormattedObject<PFFormattedChartObject>(memory, *this);
    }

    // --- For designers
    // The plot and the labels of the groups, relative to the section. Both are empty without data.
    struct Bounds {
        TwipRect area;
        TwipRect groupLabels;
    };
    Bounds getChartBounds() const;

private:
    KTCode prepare(DSDataContext&) override;
    void drawAnalysis(KTPort&, const TwipRect&) const override;
    KTString findRegionName(TwipPoint, const TwipRect&) const override;
    Group findGroup(const DSGroupNodeRef& shown, TwipPoint, const TwipRect&) const override;
    DSChartBinding bindChart() const;

    KTString m_groupName;
};
