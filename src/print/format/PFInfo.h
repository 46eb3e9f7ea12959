#pragma once

#include "ktlib/objects/KTObject.h"
#include "print/format/PFAreaInfoCache.h"
#include "print/format/PFPageStartInfo.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/fieldmgr/RDFollowed.h"

using PFPagePtr = std::shared_ptr<PFFormattedPage>;

// What a caller asks of the pages that are formatted for it.
struct PFPageOptions {
    bool wantPlaceholders = false; // a page may be made before the total page count is known
    bool allowPlaceholders = false; // a page may end at a subreport that has not been run
    bool includeFieldValues = false; // field objects keep their raw values
};

// Keeps the first page, the last page and the three other pages that were used most recently.
class PFFormattedPageCache {
public:
    void addPage(PFPagePtr); // a page whose number is already cached is ignored
    PFPagePtr getPage(std::uint32_t pageNumber); // null when it is not cached
    void discardFrom(std::uint32_t pageNumber);

private:
    PFPagePtr m_firstPage;
    PFPagePtr m_lastPage;
    std::vector<PFPagePtr> m_recentPages; // the most recent first
};

// What is remembered between the page requests for one data source and one set of report parameters: where each page
// starts, and a few formatted pages. Pages refer to the report's sections, objects and fonts, so they must not be used
// after the design was changed.
class PFInfo final : public KTObject {
public:
    PFInfo(RDReportDocument&, DSDataSourceBase&, DSReportParameters*);

    RDReportDocument& getDocument() const { return m_document; }
    // These return null once the object was destroyed.
    DSDataSourceBase* getDataSource() const { return m_dataSource.get(); }
    DSReportParameters* getReportParameters() const { return m_reportParameters.get(); }

    // --- Page starts. There is always one for page 1.
    PFPageStartInfoList& getPageStarts() { return m_pageStarts; }
    const PFPageStartInfoList& getPageStarts() const { return m_pageStarts; }
    PFPageStartInfoList::Start findPageStart(std::uint32_t page) const { return m_pageStarts.findForPage(page); }
    PFPageStartInfoList::Start getLastPageStart() const { return m_pageStarts.getLast(); }
    bool isLastPageKnown() const { return m_pageStarts.isLastFinal(); }
    std::uint32_t getLastPageNumber() const { return m_pageStarts.getLastPageNumber(); }
    std::uint32_t getKnownPageCount() const { return getLastPageNumber() - (isLastPageKnown() ? 0 : 1); }
    std::uint32_t getLastGenerationValue() const { return m_pageStarts.getLastGenerationValue(); } // records printed
    void discardPagesFrom(std::uint32_t pageNumber); // drops their starts

    // --- The start of a view. It goes on with the values that the report's own page has at that place.
    using Variables = KTRef<FLFormulaVariableValueSet>;
    void beginWith(Variables, std::shared_ptr<const DSGroupSummaryValues> runningTotals = {}); // null for none
    bool knowsBeginning() const { return m_knowsBeginning; } // until the pages are discarded

    bool isPageCountSettled = false; // the pages end where they do when they show the total
    std::optional<bool> isJapanese; // see DSDataSource::isJapanese; known when a page was formatted

    // --- Formatted pages. The lookups return null for a page that is not cached.
    PFPagePtr findCachedPage(std::uint32_t pageNumber) { return m_pageCache.getPage(pageNumber); }
    // Also returns null, and drops the pages from this one on, if the cached page doesn't satisfy the options.
    PFPagePtr takeCachedPage(std::uint32_t pageNumber, const PFPageOptions&);
    void addCachedPage(PFPagePtr);
    void dropCachedPages() { m_pageCache.discardFrom(1); }
    // Drops the pages from this one on. Page 1 also renews the print date and time.
    void reset(std::uint32_t pageNumber);
    bool makePreviewPicture(); // returns false when there is no suitable first page

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    void addFirstPageStart();

    RDReportDocument& m_document;
    RDFollowed<DSDataSourceBase> m_dataSource {*this};
    RDFollowed<DSReportParameters> m_reportParameters {*this};
    PFPageStartInfoList m_pageStarts;
    PFFormattedPageCache m_pageCache;
    bool m_knowsBeginning = false;
};

// The PFInfo objects of one document.
class PFInfoList final : public RDPageInfos {
public:
    static std::unique_ptr<RDPageInfos> create(RDReportDocument&); // for RDUpperLayers
    static PFInfoList& of(RDReportDocument&);

    explicit PFInfoList(RDReportDocument&);
    ~PFInfoList() override;

    bool isEmpty() const { return m_infos.empty(); }
    // Report parameters match when they are the same object or equal.
    PFInfo* findPFInfo(const DSDataSourceBase&, const DSReportParameters*) const; // null when there is none
    PFInfo& addPFInfo(DSDataSourceBase&, DSReportParameters*); // returns the existing one, if any
    PFAreaInfoCache& getAreaInfoCache() { return m_areaInfos; }
    void clearAreaInfoCaches(); // also those of the subreports
    std::unique_ptr<DSRowCursor> rowCursor; // where a host's reading of rows has paused; goes with the pages

    void discard() override;
    void designChanged() override { discard(); }
    void reset(Reset) override;
    void makePreviewPicture() override;
    bool areAllPagesKnown(const DSDataSourceBase&) const override;
    KTCode formatAllPages(DSDataSourceBase&) override;

private:
    RDReportDocument& m_document;
    std::vector<std::unique_ptr<PFInfo>> m_infos;
    PFAreaInfoCache m_areaInfos;
};

// Returns whether a drill-down view shows the area pair although it is hidden for drill-down.
bool isInDrillWindow(const DSDataSourceBase&, const RDAreaPair&);
