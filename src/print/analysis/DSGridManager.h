#pragma once

#include "charts/valuegrid/DSValueGrids.h"
#include "print/Forward.h"
#include "print/valuegrid/DSValueGridFilling.h"

// Keeps the value grids of a document's charts and maps. It shares each with the pages that show it. Those of
// groups are dropped when there are many and no page shows them; they can be computed again.
class DSGridManager {
public:
    using Grid = std::shared_ptr<DSGridValueBase>;
    static constexpr std::size_t cellLimit = 50'000;

    // Returns the object's values for the group around the context's record. They are computed on the first request.
    KTResult<Grid> getGrid(DSDataContext&, RDAnalysisObject&);

    void removeGridsOfObject(const RDAnalysisObject&);
    void removeGridsOfDataSource(DSDataSourceBase&); // and those of the drill-down views that look into it

    // The archive is that of the document's own records. The grids have a stream of their own.
    KTCode store(KTRecordArchive&, DSGridKey::DataSources) const;
    KTCode load(KTRecordArchive&, DSGridKey::DataSources);

private:
    struct Hash {
        std::size_t operator()(const DSGridKey& key) const
        {
            return std::hash<const void*>()(key.reportObject) + key.id;
        }
    };
    using Grids = std::unordered_map<DSGridKey, Grid, Hash>;

    void makeRoomFor(const DSGridValueBase&);

    std::unordered_map<const DSDataSource*, Grids> m_grids; // by the reader of their records
    std::map<std::pair<const DSDataSource*, const RDAnalysisObject*>, DSValueGridRun> m_runs;
    std::size_t m_newCells = 0; // since grids were last dropped
};
