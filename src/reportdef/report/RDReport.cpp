#include "reportdef/report/RDReport.h"

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/documents/KTDoc.h"
#include "reportdef/report/RDAreaPair.h"
#include "reportdef/report/RDGrid.h"

RDReport* RDReport::of(const KTRecordArchive& archive)
{
    auto* holder = archive.getDocumentAs<RDReportHolder>();
    return holder ? &holder->getReport() : nullptr;
}

static RDAreaPair* findAreaPair(const RDReport& report, RDAreaPairKind kind)
{
    auto pairs = report.getAreaPairs();
    auto found = std::ranges::find(pairs, kind, &RDAreaPair::getKind);
    return found == pairs.end() ? nullptr : *found;
}

RDAreaPair* RDReport::getPageAreaPair() const { return findAreaPair(*this, RDAreaPairKind::page); }

RDAreaPair* RDReport::getReportAreaPair() const { return findAreaPair(*this, RDAreaPairKind::report); }

RDAreaPair* RDReport::getDetailAreaPair() const { return findAreaPair(*this, RDAreaPairKind::detail); }

RDAreaPair* RDReport::getGroupAreaPair(std::size_t index) const
{
    for (RDAreaPair* pair : getAreaPairs()) {
        if (pair->isGroup() && index-- == 0)
            return pair;
    }
    return nullptr;
}

RDAreaPair* RDReport::getAreaPairOfLevel(std::size_t level) const
{
    if (level == 0)
        return getReportAreaPair();
    RDAreaPair* group = getGroupAreaPair(level - 1);
    return group ? group : getDetailAreaPair();
}

RDGroupOptions* RDReport::getGroupOptions(std::size_t index) const
{
    RDAreaPair* group = getGroupAreaPair(index);
    return group ? group->getGroupOptions() : nullptr;
}

std::size_t RDReport::getNGroups() const
{
    return static_cast<std::size_t>(std::ranges::count_if(getAreaPairs(), &RDAreaPair::isGroup));
}

RDCrossTab* RDReport::findCrossTab(int gridId) const
{
    auto crossTabs = getCrossTabs();
    auto found = std::ranges::find(crossTabs, gridId, &RDCrossTab::getGridId);
    return found == crossTabs.end() ? nullptr : *found;
}
