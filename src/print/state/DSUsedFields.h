#pragma once

#include "formulas/base/FLField.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

struct DSTimedField {
    RDFieldDefinition* field;
    FLFieldTime time;
};

// These return what a data set needs of the present report, in the order of the field manager.

// The columns and SQL expressions that it reads.
std::vector<DSTimedField> collectColumns(const DSReportDefinitionInterface&);
// Its custom functions, and the formulas whose values are kept. A formula that could be evaluated while records are
// read is put off to print time when no selection, group, sort or total needs it, so that changing it costs no
// recycling.
std::vector<DSTimedField> collectFormulas(const DSReportDefinitionInterface&);
std::vector<RDSummaryFieldDefinition*> collectSummaries(const DSReportDefinitionInterface&);
// The tables in use, their links, and the settings that change which rows they yield, as sorted lines.
std::vector<KTString> collectLinkTexts(RDReportDefinition&);
// Where the tables come from that the report may read, likewise.
std::vector<KTString> collectOrigins(RDReportDefinition&);
// Whether letter case decides which rows the tables yield: those with distinct texts, or with links between databases.
bool hasRowsByLetterCase(const RDReportDefinition&);

// Returns the formulas among the fields that pass the test, each after those that it refers to.
std::vector<RDFormulaFieldDefinition*> orderByDependency(
    std::span<RDFieldDefinition* const>, const std::function<bool(const RDFormulaFieldDefinition&)>& isWanted);
bool hasStoredValue(const RDFormulaFieldDefinition&); // by its kind; other formulas are evaluated by their owners
