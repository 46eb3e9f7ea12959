#pragma once

#include "print/format/PFInfo.h"

class PFPageBuilder;
struct PFBuiltPage;

// Serves one request for pages. It reaches a page by counting from the nearest known page start; counting formats a
// page only as far as is needed to find where the next one starts. Size and margins are those of the report's
// definition.
//
//   PFInfo& info = PFInfoList::of(document).addPFInfo(dataSource, &parameters);
//   PFPagePtr page = TRY(PFPageFormatter(info).getPage(pageNumber));
class PFPageFormatter {
public:
    // The data source of the PFInfo must still exist.
    explicit PFPageFormatter(PFInfo&, const PFPageOptions& = {});

    DSStatusSink* statusSink = nullptr;
    std::function<void()> pageCallback; // is called after each counted page

    // Returns the page from the cache, or formats it and adds it to the cache. A number beyond the end is lowered to
    // that of the last page. The result is null when the run was cancelled, by the user or by the NoData event.
    KTResult<PFPagePtr> getPage(std::uint32_t& pageNumber);
    // Counts the page, so that the start of the following page is known.
    KTCode advancePage(const PFPageStartInfoList::Start&);
    // Returns a start at which the group's header comes next, or null if the group doesn't begin on that page.
    KTResult<PFPageStartInfoList::Start> findGroupStart(const PFPageStartInfoList::Start& page, PFGroupPlace);

    struct CountLimits {
        std::uint32_t maxPageNumber = 0; // 0 means no limit, as for the next one
        std::uint32_t maxPages = 0; // to be counted in this call
        const bool* stop = nullptr; // is tested only when maxPages is set
    };
    // Counts pages up to the last one, and again as long as showing the total moves their ends. Returns whether this
    // call counted any, or fails with userCancelled.
    KTResult<bool> countPages(const CountLimits&);
    KTResult<bool> countPages() { return countPages({}); }

private:
    enum class Pass : std::uint8_t {
        count,
        onlyPage, // for page 1, which is complete if it turns out to be the last page
        real,
    };

    KTCode formatPage(std::uint32_t& pageNumber);
    KTCode countNextPage(const PFPageStartInfoList::Start&);
    bool mayBeOnlyPage(const PFPageStartInfo&) const;
    KTCode tryOnlyPage(const PFPageStartInfoList::Start&);
    KTCode settlePageCount();
    KTResult<PFPageStartInfoList::Start> settleRun(const PFPageStartInfoList::Start& first);
    KTCode formatPageFromState(const PFPageStartInfoList::Start&, Pass);
    KTResult<TwipSize> computePrintableArea() const;
    void recordPageEnd(PFPageStartInfo&, PFBuiltPage&);
    bool needsTotalPageCount() const;
    bool isCancelled() const;

    PFInfo& m_info;
    DSDataSourceBase& m_dataSource;
    PFPageOptions m_options;
    PFPageBuilder* m_builder = nullptr; // while a page is being formatted
};
