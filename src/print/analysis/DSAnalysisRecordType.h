#pragma once

// The records of object instances and of the list of value grids.
enum class DSAnalysisRecordType : std::uint16_t {
    // In the document's own stream
    instancesStream = 67,
    endOfInstancesStream = 68,
    gridsStream = 97,
    endOfGridsStream = 98,

    // In "ObjectInstancesStream"
    instanceKey = 69,
    mapInstance = 70,
    endOfMapInstance = 71,
    chartInstance = 76,
    endOfChartInstance = 77,
    instances = 78,
    endOfInstances = 79,
    olapGridInstance = 120,
    endOfOlapGridInstance = 121,

    // In "AnalysisGridsStream"
    grids = 106,
    endOfGrids = 107,
};

inline constexpr std::uint16_t analysisRecordVersion = 0x0701;
