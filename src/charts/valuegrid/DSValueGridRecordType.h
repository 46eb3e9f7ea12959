#pragma once

// The records of a value grid in the stream "AnalysisGridsStream".
enum class DSValueGridRecordType : std::uint16_t {
    key = 99,
    grid = 100,
    endOfGrid = 101,
    mapGrid = 102,
    endOfMapGrid = 103,
    chartGrid = 104,
    endOfChartGrid = 105,
    values = 108,
};

inline constexpr std::uint16_t valueGridVersion = 0x0701;
