#pragma once

#include "reportdef/Forward.h"

// Progress (print/status)
class DSStatusSink;

// Values and records (print/records)
class DSBoundField;
class DSGroupPath;
class DSReportStreamPool;
class SRDataSourceRecord;
class SRRecord;
class SRTempStorage;

// Saved data and totals (print/saveddata, print/totaller)
class DSGroupNodeRef;
class DSTotaller;
class SRSavedRecords;

// Cross-tab results (print/crosstab)
class DSCrossTabGrid;
class DSCrossTabGridManager;

// What a run was made for (print/parameters, print/state)
class DSDataSourceParameters;
class DSDataView;
class DSDrillDownParameters;
class DSPromptingVarValue;
class DSReportParameters;
class DSReportState;
class DSReportChanges;

// Reading (print/datasource)
class DataSourceManager;
class DSDataContext;
class DSDataSet;
class DSDataSource;
class DSDataSourceBase;
class DSDataSourceRef;
class DSDataSourceRefList;
class DSDrillDownDataSource;
struct DSRecordPosition;

// Classes of other libraries
class DBDatabaseDefinition;
class DSReportDefinitionInterface;
class FLFormulaVariable;
class FLFormulaVariableValueSet;
class RDCrossTabObject;
class RDReportAlert;
class RDReportDefinition;
class RDReportDocument;
