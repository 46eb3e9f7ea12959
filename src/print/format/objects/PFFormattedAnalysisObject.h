#pragma once

#include "print/analysis/DSAnalysisData.h"
#include "print/format/objects/PFFormattedReportObject.h"
#include "print/totaller/DSGroupNodeRef.h"

// A chart or a map. It holds its instance and its values, so it can be drawn after its data source is gone. Without
// data only its frame is shown.
class PFFormattedAnalysisObject : public PFFormattedReportObject {
public:
    using Group = KTResult<std::optional<DSGroupNodeRef>>;
    using PFFormattedReportObject::PFFormattedReportObject;

    static const PFFormattedAnalysisObject* of(const PFFormattedReportObject&); // null for other kinds
    RDAnalysisObject& getAnalysisObject() const;
    bool hasData() const { return m_place.grid != nullptr; }
    bool showsSameAs(const PFFormattedAnalysisObject&) const;

    virtual KTString getTitle() const = 0; // only with data
    KTCode format(PFObjectRequest&) override;
    KTCode takeData(DSDataContext&); // of the context's place in the report
    void draw(KTPort&, const TwipRect& content) const override;

    // --- Points, which are relative to the section
    bool hasDrillDownGroup(const PFFormattedSection&) const override;
    Group getDrillDownGroup(const PFFormattedSection&, TwipPoint) const; // empty when the point shows no group

    // --- For designers
    // Returns the tool tip of what lies at the point, and whether that differs from the one returned before.
    struct Region {
        KTString name;
        bool hasChanged = false;
    };
    Region hitTestRegion(TwipPoint) const;

protected:
    // The rectangle is that of the whole picture, of which a page may show only a part. These are called only when
    // there is data, with the instance bound to it.
    virtual KTCode prepare(DSDataContext&) = 0;
    virtual void drawAnalysis(KTPort&, const TwipRect&) const = 0;
    virtual KTString findRegionName(TwipPoint, const TwipRect&) const = 0;
    // `shown` is the group that the object is printed in.
    virtual Group findGroup(const DSGroupNodeRef& shown, TwipPoint, const TwipRect&) const = 0;

    TwipRect getWholeRect(const TwipRect& content) const;
    bool bindInstance() const; // to the values; false without data
    DSObjectInstance& getInstance() const { return *m_place.instance; }
    const DSGridValueBase& getGrid() const { return *m_place.grid; }

private:
    void dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const override;

    DSAnalysisPlace m_place;
    mutable KTString m_lastRegionName;
};
