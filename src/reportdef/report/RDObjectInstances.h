#pragma once

#include "ktlib/base/KTCode.h"
#include "reportdef/Forward.h"

// The run-time data of a report's charts and maps: their pictures (instances) and the values that they show.
class RDObjectInstances {
public:
    // Binds the object's instance to the values at the context's position in the report.
    virtual KTCode bindToValues(RDAnalysisObject&, DSDataContext&) = 0;
    virtual void removeAllOf(RDAnalysisObject&) = 0; // instances and values
    virtual void resetInstancesOf(RDAnalysisObject&, bool keepCurrent) = 0;
    virtual void removeValuesOf(RDAnalysisObject&) = 0;
    virtual void updateMapsOf(RDAnalysisObject&, std::uint32_t value) = 0;

protected:
    ~RDObjectInstances() = default;
};
