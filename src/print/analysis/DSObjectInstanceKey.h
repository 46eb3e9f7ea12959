#pragma once

#include "charts/valuegrid/DSGridKey.h"
#include "ktlib/base/KTString.h"

class DSDataContext;
struct KTRecordLayout;

// Names one place at which a chart or map is printed. Unlike the number of a record, the values of the groups around it
// name the same place after the data was read again.
struct DSObjectInstanceKey {
    RDAnalysisObject* reportObject = nullptr;
    std::vector<std::uint32_t> groupPath; // the code of each group, in hundredths; see RDGroupOptions::GroupCode
    std::vector<KTString> memberNames; // the value of each group, as a text that no locale changes
    DSDataSourceBase* dataSource = nullptr;

    // A drill-down has the keys of the data source that it was opened from, if the object's values are the same there.
    static KTResult<DSObjectInstanceKey> create(DSDataContext&, RDAnalysisObject&);

    bool operator==(const DSObjectInstanceKey&) const = default;
    struct Hash {
        std::size_t operator()(const DSObjectInstanceKey&) const;
    };

    // These take the report and its data sources from the archive's document.
    KTCode store(KTRecordArchive&) const;
    static KTResult<DSObjectInstanceKey> loadNew(KTRecordArchive&);
};

// The record of a key. The instances of OLAP grids have one too.
struct DSStoredInstanceKey {
    std::uint16_t section = UINT16_MAX; // these two are the object's location
    std::uint16_t object = UINT16_MAX;
    std::vector<std::uint32_t> groupPath = {};
    std::vector<KTString> memberNames = {};
    std::int16_t dataSource = -1; // its index in stored order

    static KTRecordLayout layout();
};
