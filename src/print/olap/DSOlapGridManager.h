#pragma once

#include "cube/OlapView.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTObject.h"
#include "print/Forward.h"
#include "reportdef/olapgrid/Forward.h"

#include <set>

class DSGridValueBase;
class DSOLAPGrid;
class DSOlapPlace;
class FLRecordContext;
class KTArchive;
class KTRecordArchive;
class RDOlapValueGridDefinition;

// A view of its own that a report's saved data gives a grid for one choice of page members. Other places are computed
// from the view of the object.
struct DSOlapGridInstance {
    const RDOlapGridObject* object = nullptr;
    std::vector<KTString> memberNames;
    OlapView view;
};

// Keeps the computed OLAP grids of one report document, so that each is asked of its cube only once, and saves them
// with the report's data. The grids of an object are dropped when it is destroyed or its dimensions change.
class DSOlapGridManager final : public KTObject {
public:
    // Returns the grid for the context's record. Only one that isn't kept yet needs the cube.
    KTResult<std::shared_ptr<DSOLAPGrid>> getGrid(FLRecordContext&, const RDOlapGridObject&);
    void discardGrids(); // and the instances
    void checkOlapGrids(const RDReportDefinition&); // drops the grids that an object of the older form can't keep
    // Returns whether the object may lack results that its cube can give without asking the user.
    bool canCompleteGrids(const RDOlapGridObject&) const;

    void addInstance(DSOlapGridInstance);
    std::span<const DSOlapGridInstance> getInstances() const { return m_instances; }

    // These write and read the stream of the grids and the record about it, if the report has an OLAP grid. Grids that
    // can't be read to their end, or can't be loaded, are computed again. Storing fails if the database may give the
    // rest later.
    KTCode store(KTRecordArchive&, const RDReportDefinition&, DSReportStreamPool&) const;
    void load(KTRecordArchive&, const RDReportDefinition&, DSReportStreamPool&);
    void loadV60(KTArchive&, const RDReportDefinition&, DSReportStreamPool&); // from a report of version 5
    using KTObject::store;

    // The content of the stream
    KTResult<std::vector<std::byte>> writeGrids(const RDReportDefinition&) const;
    KTCode readGrids(std::span<const std::byte>, const RDReportDefinition&);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    using Grids = std::map<std::u16string, std::shared_ptr<DSOLAPGrid>>; // by the key text of their place

    Grids& getGridsOf(const RDOlapGridObject&);
    void readOrDiscard(const std::function<KTCode()>& read);
    const OlapView* findOwnView(const RDOlapGridObject&, const DSOlapPlace&) const;
    void discardGridsOf(const KTObject&);

    std::map<const KTObject*, Grids> m_grids; // by the objects that notify it
    std::vector<DSOlapGridInstance> m_instances;
    std::set<const KTObject*> m_inOlderForm; // as the last check found them
};

// Asks the cube for the rows and columns of a grid, by the object's view unless one is given (DSOlapGridComputing.cpp).
KTResult<std::unique_ptr<DSOLAPGrid>> computeOlapGrid(RDOlapGridObject&, const DSOlapPlace&, const OlapView* ownView);
// Asks the cube for the values of a chart or map (DSOlapValueGrids.cpp).
KTCode computeOlapValueGrid(DSGridValueBase&, const RDOlapValueGridDefinition&, FLRecordContext&);
