#pragma once

#include "ktlib/base/KTResult.h"

class DSDataSourceBase;
class KTRecordArchive;
class RDAnalysisObject;
class RDReportDefinition;

// Names one value grid: that of a chart or map in one group of one data source.
struct DSGridKey {
    using DataSources = std::span<DSDataSourceBase* const>; // those of the document, in their stored order

    std::uint32_t id = 0; // the number of the group's first record
    std::uint16_t index = 0; // the level of the group
    RDAnalysisObject* reportObject = nullptr;
    DSDataSourceBase* dataSource = nullptr;

    bool operator==(const DSGridKey&) const = default;
    bool isComputableWhileReadingRecords() const;

    KTCode store(KTRecordArchive&, DataSources) const;
    static KTResult<DSGridKey> createGridKeyFromArchive(KTRecordArchive&, RDReportDefinition&, DataSources);
};
