#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTObject.h"
#include "print/Forward.h"

#include <set>

class KTRecordArchive;

// Keeps the computed cross-tabs of one report document. The grids of a cross-tab are dropped when it is destroyed.
//
// A cross-tab on values that are known while records are read can be computed again from the saved records at any
// time, so only its latest grid is kept. Any other may depend on the state of the formula variables. All its grids are
// kept, and saved with the report's data.
class DSCrossTabGridManager final : public KTObject {
public:
    using Grid = std::shared_ptr<const DSCrossTabGrid>;
    struct Key {
        const DSDataSourceBase* owner;
        const RDCrossTabObject* crossTab;
        std::uint32_t group; // among all groups of the cross-tab's level
        auto operator<=>(const Key&) const = default;
    };

    Grid findGrid(const Key&) const; // null when there is none
    void addGrid(const Key&, Grid);
    void removeDataSourceGrids(const DSDataSourceBase&);

    // These write and read the stream of the grids, and the record about it in the archive, if the report has a
    // cross-tab whose grids are saved. `owners` are the data sources in their stored order. Grids that can't be loaded
    // are computed again.
    using Owners = std::span<const DSDataSourceBase* const>;
    KTCode store(KTRecordArchive&, const RDReportDefinition&, DSReportStreamPool&, Owners) const;
    void load(KTRecordArchive&, const RDReportDefinition&, DSReportStreamPool&, Owners);
    using KTObject::store;

    // The content of the stream
    KTResult<std::vector<std::byte>> writeGrids(const RDReportDefinition&, Owners) const;
    KTCode readGrids(std::span<const std::byte>, const RDReportDefinition&, Owners);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    KTCode loadStream(KTRecordArchive&, const RDReportDefinition&, DSReportStreamPool&, Owners);

    std::map<Key, Grid> m_grids;
    std::set<const KTObject*> m_followed; // the cross-tabs that notify it
};
