#pragma once

#include "ktlib/objects/KTRef.h"
#include "reportdef/containers/RDAttachments.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/DSFieldManagerInterface.h"

// The parts of a definition that one run over a range of levels needs. Level 0 is the report, the groups follow, and
// the level after the innermost group is the records. Settings, printer and formulas are read from getDefinition().
//
// The lists are a snapshot: call collectUsedFields again after the definition has changed. Holders share it by KTRef.
class DSReportDefinitionInterface final : public KTCounted<DSReportDefinitionInterface> {
public:
    static KTRef<DSReportDefinitionInterface> create(RDReportDefinition&);

    RDReportDefinition& getDefinition() const { return m_definition; }
    RDReportDocument& getReportDocument() const { return m_definition.getReportDocument(); }
    DSFieldManagerInterface& getFieldManagerInterface() { return m_fields; } // the fields that the run uses
    const DSFieldManagerInterface& getFieldManagerInterface() const { return m_fields; }
    RDAttachments attachments; // the run's stream pools

    // --- Collecting
    enum class RunMode : bool { groupsOnly, readsRecords };
    enum class PageArea : bool { excluded, included };
    void collectUsedFields(std::uint16_t firstLevel, std::uint16_t lastLevel, RunMode, PageArea);
    std::uint16_t getFirstLevel() const { return m_firstLevel; }
    std::uint16_t getLastLevel() const { return m_lastLevel; }
    bool readsRecords() const { return m_runMode == RunMode::readsRecords; }
    // A run that stops above the records needs the summaries of other levels, from the given one on, at its last level.
    bool needsMissingSummaries(std::uint16_t lowestLevelToKeep) const;
    void addMissingSummaries(std::uint16_t lowestLevelToKeep);

    // --- What was collected. Lookups return null for what the run doesn't have.
    std::span<RDAreaPair* const> getAreaPairs() const { return m_areaPairs; } // page, report, groups, details
    std::span<RDGroupAreaPair* const> getGroupAreaPairs() const { return m_groups; }
    RDAreaPair* getPageAreaPair() const { return m_pagePair; }
    RDAreaPair* getReportAreaPair() const { return m_reportPair; }
    RDDetailArea* getDetailAreaPair() const { return m_detailPair; }
    RDGroupAreaPair* getGroupAreaPair(std::size_t index) const
    {
        return index < m_groups.size() ? m_groups[index] : nullptr;
    }
    RDAreaPair* getAreaPairOfLevel(std::size_t level) const;
    // One for each group, and one for the report.
    std::uint16_t getNGroupLevels() const { return static_cast<std::uint16_t>(m_groups.size() + 1); }
    std::span<RDSection* const> getSections() const { return m_sections; } // in report order
    std::optional<std::size_t> getSectionIndex(const RDSection&) const;
    std::span<RDSubreportObject* const> getSubreports() const { return m_subreports; }
    std::span<RDCrossTabObject* const> getCrossTabs() const { return m_crossTabs; }
    std::span<RDOlapGridObject* const> getOlapGrids() const { return m_olapGrids; }
    std::span<RDSortField* const> getRecordSortFields() const { return m_recordSortFields; } // when records are read
    std::span<RDSortField* const> getGroupSortFields() const { return m_groupSortFields; }

    // --- Queries
    // The result is empty when `last` is the record level.
    std::vector<RDFieldDefinition*> collectGroupConditionFields(std::uint16_t first, std::uint16_t last) const;
    // The record level counts as the innermost group's. Generated summaries are those of addMissingSummaries.
    enum class Generated : bool { excluded, included };
    std::vector<RDSummaryFieldDefinition*> collectSummariesAtLevel(
        std::uint16_t level, Generated = Generated::included) const;
    // Compares the summarised field, the operation, its parameter and the second field, but not the level.
    static std::optional<std::size_t> findMatchingSummary(
        const RDSummaryFieldDefinition&, std::span<RDSummaryFieldDefinition* const>);
    // Appends the summaries that decide the area's height: those in texts, and in sections that are suppressed when
    // blank.
    static void collectAreaSummaryFields(const RDArea&, std::vector<RDSummaryFieldDefinition*>&);
    // The summaries that formulas, running totals and group sort fields refer to, each once.
    std::vector<RDSummaryFieldDefinition*> collectReferencedSummaries() const;
    bool hasObject(KTClassTest) const; // in the collected sections; &isA<RDAnalysisObject>, for example
    bool needsTotalPageCount() const;

    // --- For designers
    RDSection* getSectionOfArea(RDAreaPairKind, std::size_t sectionIndex, std::size_t groupIndex, RDAreaSide) const;

private:
    explicit DSReportDefinitionInterface(RDReportDefinition&);
    void addReportFields();
    void takeAreaPairs(PageArea);
    void collectSpecialObjects();
    std::vector<RDSummaryFieldDefinition*> findMissingSummaries(std::uint16_t lowestLevelToKeep) const;

    RDReportDefinition& m_definition;
    std::uint16_t m_firstLevel = 0;
    std::uint16_t m_lastLevel = 0;
    RunMode m_runMode = RunMode::groupsOnly;
    DSFieldManagerInterface m_fields;
    std::vector<RDAreaPair*> m_areaPairs;
    std::vector<RDGroupAreaPair*> m_groups;
    RDAreaPair* m_pagePair = nullptr;
    RDAreaPair* m_reportPair = nullptr;
    RDDetailArea* m_detailPair = nullptr;
    std::vector<RDSection*> m_sections;
    std::vector<RDSubreportObject*> m_subreports;
    std::vector<RDCrossTabObject*> m_crossTabs;
    std::vector<RDOlapGridObject*> m_olapGrids;
    std::vector<RDSortField*> m_recordSortFields;
    std::vector<RDSortField*> m_groupSortFields;
};
