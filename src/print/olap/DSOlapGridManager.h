#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTObject.h"
#include "print/Forward.h"
#include "reportdef/olapgrid/Forward.h"

#include <map>
#include <memory>
#include <span>

class DSGridValueBase;
class DSOLAPGrid;
class DSOlapPlace;
class FLRecordContext;
class KTRecordArchive;
class RDOlapValueGridDefinition;

// Keeps the computed OLAP grids of one report document, so that each is asked of its cube only once, and saves them
// with the report's data. The grids of an object are dropped when it is destroyed or its dimensions change.
class DSOlapGridManager final : public KTObject {
public:
    // Returns the grid for the context's record. Only one that isn't kept yet needs the cube.
    KTResult<std::shared_ptr<const DSOLAPGrid>> getGrid(FLRecordContext&, const RDOlapGridObject&);
    void discardGrids();
    // Returns whether a grid of the report may lack results that its cube can give without asking the user.
    bool canCompleteGrids(const RDReport&) const;

    // These write and read the stream of the grids and the record about it, if the report has an OLAP grid. Grids that
    // can't be loaded are computed again.
    KTCode store(KTRecordArchive&, const RDReport&, DSReportStreamPool&) const;
    void load(KTRecordArchive&, const RDReport&, DSReportStreamPool&);
    using KTObject::store;

    // The content of the stream
    KTResult<std::vector<std::byte>> writeGrids(const RDReport&) const;
    KTCode readGrids(std::span<const std::byte>, const RDReport&);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    using Grids = std::map<std::u16string, std::shared_ptr<DSOLAPGrid>>; // by the key text of their place

    Grids& getGridsOf(const RDOlapGridObject&);

    std::map<const KTObject*, Grids> m_grids; // by the objects that notify it
};

// Asks the cube for a whole grid (DSOlapGridComputing.cpp).
KTResult<std::unique_ptr<DSOLAPGrid>> computeOlapGrid(RDOlapGridObject&, const DSOlapPlace&);
// Asks the cube for the values of a chart or map (DSOlapValueGrids.cpp).
KTCode computeOlapValueGrid(DSGridValueBase&, const RDOlapValueGridDefinition&, FLRecordContext&);
