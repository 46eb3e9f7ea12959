#pragma once

// The report as its parts see it (reportdef/report)
class RDAreaPair;
class RDColumn;
class RDColumnSource;
class RDCrossTabObject;
class RDNamedObjectWithProxy;
class RDObjectInstances;
class RDOLAPCubeManager;
class RDOlapGridObject;
class RDReportDefinition;
class RDXmlTag;
struct RDChange;
struct RDObjectPath;
struct RDRenaming;

// Fields (reportdef/fieldmgr)
class RDCustomFunctionFieldDefinition;
class RDDatabaseFieldDefinition;
class RDFieldDefinition;
class RDFieldManager;
class RDFieldManagerInterface;
class RDFieldSlot;
class RDFormulaFieldDefinition;
class RDFormulaFieldDefinitionBase;
class RDGroupNameFieldDefinition;
class RDGroupOptions;
class RDPromptingVarFieldDefinition;
class RDReportFormulaInterface;
class RDRunningTotalCondition;
class RDRunningTotalFieldDefinition;
class RDSortField;
class RDSpecialVarFieldDefinition;
class RDSQLExpressionFieldDefinition;
class RDSummaryFieldDefinition;
class RDSummaryFieldDefinitionBase;
struct RDEvaluation;
struct RDFieldVisit;
struct RDSummarySettings;

// Formats (reportdef/format)
class HighlightingItem;
class RDAdornmentType;
class RDFieldFormat;
class RDFontColour;
class RDFormatOptionsBase;
class RDReportObjectFormat;
class RDSectionOptions;

// Texts (reportdef/paragraphs)
class RDParagraph;
class RDTextContent;

// Report objects (reportdef/reportobj)
class RDAnalysisObject;
class RDAnalysisObjectDefinition;
class RDArea;
class RDContainerRef;
class RDDrawingObject;
class RDFieldObject;
class RDGuideline;
class RDGuidelineConnection;
class RDHorizontalRulerDefinition;
class RDHyperlinkInfo;
class RDPromptingVarLinkItem;
class RDReportObject;
class RDRulerDefinition;
class RDSection;
class RDSubreportObject;
class RDSubreportPromptingVarLinkObject;
class RDTextObject;
class RDValueGridDefinitionBase;
class RDVerticalRulerDefinition;

// Classes of other libraries
class DSDataContext;
class FontManager;
class KTDoc;
class PromptManager;
