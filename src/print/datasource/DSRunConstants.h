#pragma once

#include "ktlib/base/KTResult.h"
#include "print/Forward.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/state/DSReportState.h"

// The values that are the same for all records of a run: constant columns, parameters, special fields and constant
// formulas. The last two are computed when they are first read.
class DSRunConstants {
public:
    explicit DSRunConstants(DSDataSource& source)
        : m_source(source)
    {
    }

    KTResult<const void*> getValue(RDFieldDefinition&); // null for no value
    void forgetSpecialValues(); // they are computed again when they are read
    // All of them in order and with fresh variables, which the formulas of the records then start from. One that fails
    // has no value, and fails again for who reads it.
    KTCode evaluateFormulas();

    // Describes what such formulas see: equal texts mean that they have the same values for the same records.
    KTString describeSurroundings(DSSurroundings::Of);
    std::array<KTString, DSSurroundings::count> describeSurroundings();
    KTString describeSpecialValues(DSSurroundings::Of); // a digest

    SRDataSourceRecord values;
    KTRef<FLFormulaVariableValueSet> variables; // as the formulas left them

private:
    const void* getParameterValue(RDPromptingVarFieldDefinition&);
    RDValueBytes computeSpecialValue(int kind);

    DSDataSource& m_source;
};
