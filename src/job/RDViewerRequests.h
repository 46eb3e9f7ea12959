#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTResult.h"
#include "print/Forward.h"
#include "print/format/encapsulation/PFEncapsulationProperties.h"
#include "print/route/PFViewRequest.h"

class RDExportSettings;

// What viewers ask of a report. Each request is a job. A number is 0 when that was cancelled.
class RDViewerRequests {
public:
    explicit RDViewerRequests(RDExportSettings& jobs)
        : m_jobs(jobs)
    {
    }

    using Bytes = std::vector<std::byte>;
    KTResult<std::uint32_t> ensurePage(const PFViewRequest&, std::uint32_t pageNumber); // returns the page it reached
    KTResult<std::uint32_t> getLastPageNumber(const PFViewRequest&);
    KTResult<bool> isMissingTotalPageCount(const PFViewRequest&, std::uint32_t pageNumber);
    enum class PageReader : std::uint8_t {
        host,
        viewer, // whose user may give up waiting for a later page, and gets the one that was reached
        translator, // which can't measure texts, and writes for browsers
    };
    KTResult<Bytes> renderPage(const PFViewRequest&, std::uint32_t pageNumber, PageReader);
    // Returns the group tree. The root's children are counted from 1; a depth or a limit of a level may be 0 for all.
    KTResult<Bytes> renderTotaller(const PFViewRequest&, const DSGroupPath& root, std::int32_t firstChild,
        std::int16_t depth, std::span<const std::uint16_t> limits);
    KTResult<std::uint32_t> findPageOfGroup(const PFViewRequest&, const DSGroupPath&); // 0 when there is none
    // These three fail when they find nothing.
    KTResult<PFPagePlace> searchForText(const PFViewRequest&, std::u16string_view, PFPagePlace from, VXSearchDirection);
    KTResult<PFPagePlace> searchForFormula(const PFViewRequest&, const KTString& formula, PFPagePlace from);
    KTResult<PFPageViewContext> drillOnGraph(const PFViewRequest&, std::uint32_t pageNumber, TwipPoint);

private:
    template <typename Result, typename Ask>
    KTResult<Result> run(const PFViewRequest&, Ask);
    template <typename Search>
    KTResult<PFPagePlace> search(const PFViewRequest&, KTCode notFound, Search);
    PFEncapsulationProperties getProperties() const;

    RDExportSettings& m_jobs;
};
