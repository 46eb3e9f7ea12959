#pragma once

#include "print/selection/PFFieldValueCondition.h"

class FLFormulaVariable;
class RDReportDefinition;

// Finds out down to which level a report needs records. Level 0 is the report, the groups follow, and the level after
// the innermost group is the details. A report that shows only totals can be served by rows that the database has
// grouped; deeper levels are then read when someone drills down.
class DSGroupByAnalysis {
public:
    explicit DSGroupByAnalysis(RDReportDefinition&);

    // Returns the deepest level of each query, in ascending order. The last one is the level of the details.
    std::vector<std::uint16_t> analyzeGroupBy();

private:
    using Fields = std::vector<RDFieldDefinition*>;

    bool needsDetails() const { return m_level == m_detailLevel; }
    void requireLevel(int level);
    bool printsDetails() const;
    void requireDetailsIf(bool condition) { requireLevel(condition ? m_detailLevel : 0); }
    std::uint16_t getFirstVisibleLevel() const;
    bool isServerUsable() const;
    void collectLevelUsage();
    void analyzeReportWideFields();
    void analyzeLevels(std::uint16_t first);
    void analyzeGroup(std::uint16_t level);
    void analyzeTotalsForDrillDown();
    void analyzeSharedVariables();
    void analyzeFields(std::span<RDFieldDefinition* const>);
    void analyzeWithDependencies(RDFieldDefinition*);
    void analyzeField(RDFieldDefinition&);
    void analyzeSummary(const RDSummaryFieldDefinition&);
    void analyzeFormula(const RDFormulaFieldDefinition&);
    void analyzeColumn(const RDFieldDefinition&);
    void analyzeRunningTotal(const RDRunningTotalFieldDefinition&);

    RDReportDefinition& m_report;
    std::uint16_t m_detailLevel;
    std::uint16_t m_level = 1; // records are needed at least down to this one

    std::vector<Fields> m_fieldsOfLevel; // level 0 has those of the page areas
    Fields m_reportAreaFields;
    // The deepest level at which a variable, or a user function that keeps state, is used.
    std::unordered_map<const FLFormulaVariable*, std::uint16_t> m_variableLevels;
    std::unordered_map<std::uint16_t, std::uint16_t> m_functionLevels;
};

// Returns the condition that selects the rows of a group again, or nothing if it isn't made by a column. `value` is
// that of any of its rows; empty bytes are the group of null values.
std::optional<PFFieldValueCondition> makeGroupValueSelection(const RDGroupOptions&, std::span<const std::byte> value);
