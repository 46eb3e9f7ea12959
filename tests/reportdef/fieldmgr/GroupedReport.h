// A report with two groups: by month of the order date, and by city.
#pragma once

#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

class GroupedReport : public testing::Test {
protected:
    RDDatabaseFieldDefinition& addColumn(const KTString& name, RDValueType type, std::uint32_t size)
    {
        report.database.add(u"Orders", name, type, size);
        return report.databaseField(u"Orders." + name);
    }

    TestReport report;
    RDFieldManager& fields = report.fields();
    RDDatabaseFieldDefinition& amount = addColumn(u"Amount", RDValueType::currency, 8);
    RDDatabaseFieldDefinition& pieces = addColumn(u"Pieces", RDValueType::int16s, 2);
    RDDatabaseFieldDefinition& city = addColumn(u"City", RDValueType::string, 60);
    RDDatabaseFieldDefinition& date = addColumn(u"Date", RDValueType::date, 4);
    RDDatabaseFieldDefinition& notes = addColumn(u"Notes", RDValueType::persistentMemo, mostTextBytes);

    RDAreaPair& wholeReport = *report.definition.getReportAreaPair();
    RDGroupAreaPair& months = report.addGroup(date, 4);
    RDGroupAreaPair& cities = report.addGroup(city);
    RDGroupOptions& monthOptions = *months.getGroupOptions();
    RDGroupOptions& cityOptions = *cities.getGroupOptions();
};

// A cross-tab of months by cities.
class TestCrossTab final : public KTObjectWithDependencies, public RDCrossTab {
public:
    TestCrossTab(std::uint8_t gridId, RDFieldDefinition& rowField, RDFieldDefinition& columnField)
        : m_gridId(gridId)
        , m_row(&rowField)
        , m_column(&columnField)
    {
    }
    ~TestCrossTab() override { changed(KTChange::goingAway); }

    KTObjectWithDependencies& asObject() override { return *this; }
    std::uint8_t getGridId() const override { return m_gridId; }
    std::size_t getNSummarizedFields() const override { return 0; }
    RDFieldDefinition* getSummarizedField(std::size_t) const override { return nullptr; }
    std::span<RDGroupOptions* const> getRowGroups() const override { return m_rows; }
    std::span<RDGroupOptions* const> getColumnGroups() const override { return m_columns; }
    KTString getGroupName(bool ofRow, std::size_t) const override { return ofRow ? u"row" : u"column"; }
    void visitFields(RDFieldVisit&) override { }
    bool canComputeWhileReading() const override { return true; }
    bool needsSectionFields() const override { return false; }

private:
    std::uint8_t m_gridId;
    RDGroupOptions m_row;
    RDGroupOptions m_column;
    std::array<RDGroupOptions*, 1> m_rows {&m_row};
    std::array<RDGroupOptions*, 1> m_columns {&m_column};
};
