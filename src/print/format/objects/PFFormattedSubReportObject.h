#pragma once

#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/objects/KTRef.h"
#include "print/format/objects/PFFormattedLinesObject.h"

// What a viewer needs to open a subreport in a view of its own. Both kinds of subreport object have it.
class PFSubreportLink {
public:
    static const PFSubreportLink* of(const PFFormattedReportObject&); // null for other objects

    const KTString& getDrillDownTabText() const { return m_tabText; }
    // Returns a reference to the subreport's data for the record of the section, which must be that of the object.
    KTResult<std::unique_ptr<DSDataSourceRef>> createDataSourceRef(const PFFormattedSection&) const;
    KTString getBookmarkName() const; // such as "SR_G_0_H_0_720_0"

protected:
    explicit PFSubreportLink(const PFReportObjectInfo&);
    ~PFSubreportLink() = default;

    KTCode prepareLink(DSDataContext&, const PFFormattedReportObjectState* previous);

    RDSubreportObject& m_subreport;
    KTRef<FLFormulaVariableValueSet> m_sharedValues; // null when the subreport uses no shared variable
    KTString m_tabText;
};

// A subreport that is run for the current record. Its content is a page of its own, embedded in the object.
class PFFormattedInPlaceSubReportObject final : public PFFormattedReportObject, public PFSubreportLink {
public:
    PFFormattedInPlaceSubReportObject(const PFReportObjectInfo&, Look);
    ~PFFormattedInPlaceSubReportObject() override;

    const PFFormattedPage* getEmbeddedPage() const { return m_page.get(); } // null when nothing was formatted
    TwipRect getDrawnRect() const; // of its content, whose borders may reach beyond the object

    KTCode format(PFObjectRequest&) override;
    bool overflows(Twips limit) const override { return m_mustMove || PFFormattedReportObject::overflows(limit); }
    KTResult<bool> fitAtPageBreak(PFObjectRequest&) override;
    KTCode withdraw(PFObjectRequest&) override;
    bool sharesVariables() const { return static_cast<bool>(m_variablesBefore); }
    const KTRef<FLFormulaVariableValueSet>& getVariablesBefore() const { return m_variablesBefore; }
    KTCode runAgain(PFObjectRequest&); // with the variables as they are now
    void settle() override;
    bool isBlank() const override;
    bool takesRoom() const override;
    std::int32_t findText(std::u16string_view, std::int32_t start, KTCase, bool wholeWord) const override;
    bool hasDrillDownGroup(const PFFormattedSection&) const override { return true; }

private:
    KTCode formatContent(PFObjectRequest&);
    KTCode undoEffects(PFObjectRequest&);
    KTResult<DSDataSourceBase*> readData(PFObjectRequest&);
    KTResult<std::shared_ptr<const PFPageStartInfo>> findPageStart(const PFObjectRequest&) const;
    void draw(KTPort&, const TwipRect& content) const override;
    void dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const override;

    std::unique_ptr<PFFormattedPage> m_page;
    KTRef<FLFormulaVariableValueSet> m_variablesBefore; // of the main report, which the subreport may change
    Twips m_frameWidth = 0; // a wide grid widens the object beyond it
    std::shared_ptr<const PFPageStartInfo>
        m_lastStart; // of the page after which its numbers begin anew, or that is last
    bool m_mustMove = false; // it can't begin on this page
    bool m_isCounted = false; // among the instances that were formatted
};

// A subreport that is shown as a caption, and run only when a viewer opens it.
class PFFormattedOnDemandSubReportObject final : public PFFormattedLinesObject, public PFSubreportLink {
public:
    PFFormattedOnDemandSubReportObject(const PFReportObjectInfo&, Look);

    KTCode format(PFObjectRequest&) override;
    std::int32_t findText(std::u16string_view, std::int32_t, KTCase, bool) const override { return KTString::notFound; }
    bool hasDrillDownGroup(const PFFormattedSection&) const override { return true; }
    bool hasHyperlink() const override { return true; }
};
