#pragma once

#include "formulas/base/FLUserFunctionManager.h"
#include "reportdef/containers/Forward.h"

class KTRecordArchive;
namespace plat {
struct IStorage;
}

// The stream "ReportInfo" of a main report. It tells an installer which optional components the report needs.
struct RDReportInfo {
    std::vector<FLUsedFunctions> libraries; // of user functions
    bool usesSpelledOutNumbers = false;
    bool hasInterpretedText = false;
    bool hasCharts = false;
    bool hasMaps = false;

    static KTResult<RDReportInfo> collect(RDReportDocument&); // from the report and its subreports
    KTCode storeToStorage(plat::IStorage&) const;
    void loadFromStorage(plat::IStorage&); // reads only the libraries; a missing or damaged stream is not an error

private:
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
};
