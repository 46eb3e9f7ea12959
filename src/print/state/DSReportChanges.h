#pragma once

#include <bitset>

class DiagnosticLogger;

// An aspect in which a report can differ from the state for which its records were read.
enum class DSChange : std::uint8_t {
    databaseFields,
    constantDatabaseFields,
    summaryFields,
    runningTotalFields,
    recordSelection,
    groupSelection,
    grouping,
    groupingRequiresRefilter,
    groupingRequiresRefresh,
    crossTabGrouping,
    constantFormulas,
    recurringFormulas,
    recurringFormulaSize,
    printTimeFormulas,
    printTimeFormulaOrder,
    linking,
    sorting,
    groupSorting,
    topN,
    dictViewRowRestriction,
    viewTimeSelection,
    groupNameFormula,
    firstPassAnalysisObject,
    alerts,
};

// The result of one change check.
class DSReportChanges {
public:
    static constexpr std::size_t count = static_cast<std::size_t>(DSChange::alerts) + 1;

    bool operator[](DSChange change) const { return m_flags[static_cast<std::size_t>(change)]; }
    template <typename... Changes>
    bool hasAny(Changes... changes) const
    {
        return ((*this)[changes] || ...);
    }
    void set(DSChange change, bool isSet = true) { m_flags[static_cast<std::size_t>(change)] = isSet; }
    void setIf(DSChange change, bool condition) { set(change, condition || (*this)[change]); }

    void add(const DSReportChanges& other) { m_flags |= other.m_flags; }
    void addAll() { m_flags.set(); }

    bool anyChange() const;
    bool totalsAffected() const;
    void log(DiagnosticLogger&) const; // a line for each flag that is set
    bool operator==(const DSReportChanges&) const = default;

private:
    std::bitset<count> m_flags;
};
