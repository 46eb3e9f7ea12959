/*
 * Gives each test a new report on an Orders table and a scratch folder for files. The field
 * members are fetched through column() while the fixture is constructed, so a test body can use
 * them at once.
 */
#pragma once

#include "platform/files/ScratchFolder.h"
#include "reportdef/TestSection.h"

#include <filesystem>

// A new report on a table of orders, and a folder for its files.
class OrdersReport : public testing::Test {
protected:
    static void addColumns(TestDatabase& database)
    {
        database.add(u"Orders", u"Amount", RDValueType::number, 8);
        database.add(u"Orders", u"City", RDValueType::string, 60);
        database.add(u"Orders", u"Country", RDValueType::string, 60);
        database.add(u"Orders", u"Date", RDValueType::date, 4);
    }
    // The first call, for amount, finds no columns and adds all four; later calls find them there.
    // The report must be declared before the fields that call this.
    RDFieldDefinition& column(const KTString& name)
    {
        if (report.database.columns.empty())
            addColumns(report.database);
        return report.databaseField(u"Orders." + name);
    }
    KTString pathOf(const char* name) const { return KTString::fromUtf8((folder / name).string()); }

    static std::string shortNames(std::span<RDSection* const> sections)
    {
        std::string names;
        for (const RDSection* section : sections)
            names += (names.empty() ? "" : " ") + section->getShortName().toUtf8();
        return names;
    }
    std::string sectionNames() const { return shortNames(definition.getSections()); }

    // Declared before the report, so the folder outlives a document that may still use a file in
    // it.
    ScratchFolder scratch;
    std::filesystem::path folder = scratch.path;
    TestReport report;
    RDReportDocument& document = report.document;
    RDReportDefinition& definition = report.definition;
    RDFieldDefinition& amount = column(u"Amount");
    RDFieldDefinition& city = column(u"City");
    RDFieldDefinition& country = column(u"Country");
    RDFieldDefinition& date = column(u"Date");
};
