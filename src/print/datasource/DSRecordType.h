#pragma once

// The records of the streams "DataSourceManager" and "ReportParametersStream" that this library writes.
enum class DSRecordType : std::uint16_t {
    manager = 1,
    endOfManager = 2,
    dataSet = 3,
    endOfDataSet = 4,
    dataSource = 43,
    endOfDataSource = 47,
    drillDownView = 52,
    endOfDrillDownView = 53,
    dataSourceKind = 54,
    dataSourceBase = 66,
    reportParameterList = 303,
    endOfReportParameterList = 304,
};
