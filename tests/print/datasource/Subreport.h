#pragma once

#include "print/TestRun.h"
#include "print/datasource/manager/DSSubreportData.h"

// A subreport that lists one column of the rows in which another column equals a field of the main report.
class LinkedSubreport {
public:
    LinkedSubreport(TestRun& run, RDSection& section, const DataFile& data, const KTString& table,
        const KTString& listedColumn, const KTString& linkedColumn, RDFieldDefinition& mainField)
        : builder(*require(run.report.document.createSubreport(u"inner")))
        , object(run.report.addSubreport(section, builder.document))
    {
        TestRun::addTable(builder.document, data, table);
        builder.addField(builder.details(), builder.databaseField(table + u"." + listedColumn));
        RDValueType type = isNumericType(mainField.getValueType()) ? RDValueType::number : RDValueType::string;
        auto* parameter = require(builder.fields().addOrUpdatePromptingVarField(u"key", {.valueType = type}));
        require(builder.select(KTString(u"{") + table + u"." + linkedColumn + u"} = {?key}"));
        require(run.report.definition.setSubreportLink(object, *parameter, &mainField, nullptr));
    }

    TestBuilder builder;
    RDSubreportObject& object;
};

// Adds a subreport without links to the details. It shows a formula for each row of the table.
inline void addUnlinkedSubreport(TestRun& run, const DataFile& data, const KTString& table, const KTString& formula)
{
    TestBuilder builder(*require(run.report.document.createSubreport(u"inner")));
    run.report.addSubreport(run.report.details(), builder.document);
    TestRun::addTable(builder.document, data, table);
    builder.addField(builder.details(), builder.formula(u"shown", formula));
}

// Runs a subreport for the current record of the main report, and returns the values of its last field.
inline std::string listSubreport(RDSubreportObject& object, DSDataContext& main)
{
    RDReportDocument& document = RDReportDocument::of(*object.getSubreportDocument());
    document.setFormulaVariableValueSet(require(main.createFormulaVariable(FLFormulaVariableValueSet::Kind::shared)));
    DSDataSourceBase* source = require(getSubreportDataSource(object, main, DSMissingSource::create));
    document.setFormulaVariableValueSet(nullptr);
    require(source->getDataSourceManager().checkForChanges(source, nullptr));
    RDReportDefinition& definition = source->getReportDocument().getDefinition();
    auto& shown = *definition.getObjects<RDFieldObject>().back();
    std::string result;
    for (auto context = TestRun::start(*source); !context->isEndOfData(); require(context->advanceRecord())) {
        require(context->evaluatePassFormulas(*shown.getSection()));
        result += (result.empty() ? "" : ",") + TestRun::text(*context, *shown.getFieldDefinition());
    }
    return result;
}

// Returns each line of the main report with the records of its first subreport in brackets.
inline std::string listWithSubreport(TestRun& run)
{
    RDSubreportObject& object = *run.report.definition.getSubreportObjects().front();
    std::string result;
    for (auto context = run.start(run.check()); !context->isEndOfData(); require(context->advanceRecord())) {
        result += run.line(*context);
        result += "[" + listSubreport(object, *context) + "]";
    }
    return result;
}
