// A report with two groups: by month of the order date, and by city.
#pragma once

#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// Sets up a report with five columns and two groups before a test body runs. The other members are
// references into the report and are initialized in the order they are declared, so each may use
// just the ones above it: the groups need the date and city fields, and the group options need the
// groups.
class GroupedReport : public testing::Test {
protected:
    RDDatabaseFieldDefinition& addColumn(const KTString& name, RDValueType type, std::uint32_t size)
    {
        // The column goes into the database before the field is looked up under the joined name,
        // so "City" becomes Orders.City.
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
