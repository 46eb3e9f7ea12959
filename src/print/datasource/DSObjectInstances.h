#pragma once

#include "print/Forward.h"
#include "reportdef/report/RDObjectInstances.h"

class KTRecordArchive;

// The instances and value grids of a document's charts and maps, as its data sources see them. They are computed from
// data sources, so their classes lie in a library above this one.
class DSObjectInstances : public RDObjectInstances {
public:
    virtual ~DSObjectInstances() = default;

    virtual void removeDataSource(DSDataSourceBase&) = 0; // it is about to be destroyed, or has lost its totals
    virtual void removeValuesOf(DSDataSource&) = 0; // those of its drill-down views too
    using RDObjectInstances::removeValuesOf;

    // These follow the data sources. What can't be loaded is computed again from the saved records.
    virtual KTCode store(KTRecordArchive&) = 0;
    virtual void load(KTRecordArchive&) = 0;
};
