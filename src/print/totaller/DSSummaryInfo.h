#pragma once

#include "ktlib/base/KTString.h"
#include "print/records/DSRecordLayout.h"
#include "reportdef/fieldmgr/totals/RDSummarySettings.h"

// What one summary or running total computes, as it was defined when the run began.
struct DSSummaryInfo {
    DSSummaryInfo(RDSummaryFieldDefinitionBase&, KTCase);

    bool isSameTotalAs(const DSSummaryInfo&) const; // apart from its level and from being a percentage

    DSBoundField summaryField;
    DSBoundField summarizedField;
    DSBoundField secondField;
    // When the server has done the grouping, the summary whose values the records carry in place of the details.
    DSBoundField valueSource;
    RDSummaryOperation operation;
    std::uint16_t parameter;
    RDValueType resultType; // of the summary field
    RDValueType inputType = RDValueType::none; // of the values that are accumulated
    RDValueType secondType = RDValueType::none;
    KTCase letterCase;
    bool isAcrossHierarchy;
    bool isPercentage;
    std::uint16_t baseLevel; // of a percentage: the level whose total is the whole
    std::uint32_t baseIndex = 0; // and that total among the summaries of that level
    bool isPrivateCopy = false; // it only serves as such a base, and gives its field no value
    bool restartsWithEachRecord = false; // what it summarises is a running total already

    // Where an array keeps its state; the list sets these.
    enum class Storage : std::uint8_t { numbers, text, ownList, sharedList };
    Storage storage = Storage::numbers;
    std::uint32_t firstNumber = 0;
    std::uint32_t numberCount = 0;
    std::uint32_t slot = 0; // among the texts or the lists
};

// The summaries of one level, or the running totals of a report.
class DSSummaryInfoList {
public:
    // Fails with memoryFull for an operation that has no meaning.
    KTCode add(DSSummaryInfo);

    std::size_t size() const { return m_infos.size(); }
    bool empty() const { return m_infos.empty(); }
    const DSSummaryInfo& operator[](std::size_t index) const { return m_infos[index]; }
    auto begin() const { return m_infos.begin(); }
    auto end() const { return m_infos.end(); }
    std::optional<std::size_t> indexOf(const RDFieldDefinition& summaryField) const; // never that of a private copy

    std::uint32_t getNumberCount() const { return m_numberCount; }
    std::uint32_t getTextCount() const { return m_textCount; }
    std::uint32_t getListCount() const { return m_listCount; }

private:
    std::vector<DSSummaryInfo> m_infos;
    std::uint32_t m_numberCount = 0;
    std::uint32_t m_textCount = 0;
    std::uint32_t m_listCount = 0;
};
