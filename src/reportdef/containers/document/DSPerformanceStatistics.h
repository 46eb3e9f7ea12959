#pragma once

#include "reportdef/containers/document/RDReportDocument.h"

#include <chrono>

// The phases of a run that are timed.
enum class DSPhase : std::uint8_t { firstPage, laterPage, pageStart, reading, query, subreport, olapGrid, chart };

// How long the phases of one document took. They are not saved with it.
class DSPerformanceStatistics {
public:
    struct Statistic {
        std::chrono::nanoseconds total {};
        std::uint32_t count = 0;
    };

    static DSPerformanceStatistics& of(RDReportDocument& document)
    {
        return document.attachments.get<DSPerformanceStatistics>();
    }

    Statistic& operator[](DSPhase phase) { return m_statistics[static_cast<std::size_t>(phase)]; }

    void uncount(DSPhase phase) { --(*this)[phase].count; } // it was begun, and is to be done again

    // The times of a main report are those of its last query; a subreport adds up those of its instances.
    static void beginQuery(RDReportDocument& document)
    {
        if (!document.isSubreport())
            of(document)[DSPhase::query] = of(document)[DSPhase::reading] = {};
    }

private:
    std::array<Statistic, static_cast<std::size_t>(DSPhase::chart) + 1> m_statistics;
};

// Adds its own lifetime to a phase. It is too slow to be used for each record.
class DSPerformanceTimer {
public:
    enum class Counts : bool { no, yes }; // no: it continues something that was counted before

    DSPerformanceTimer(RDReportDocument& document, DSPhase phase, Counts counts = Counts::yes)
        : m_statistic(DSPerformanceStatistics::of(document)[phase])
    {
        if (counts == Counts::yes)
            ++m_statistic.count;
    }
    DSPerformanceTimer(const DSPerformanceTimer&) = delete;
    DSPerformanceTimer& operator=(const DSPerformanceTimer&) = delete;
    ~DSPerformanceTimer() { m_statistic.total += std::chrono::steady_clock::now() - m_start; }

private:
    DSPerformanceStatistics::Statistic& m_statistic;
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
