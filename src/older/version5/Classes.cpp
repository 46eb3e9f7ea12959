/*
 * Maps the class names stored in an archive to the types that read them, and hands the whole table
 * to the archive library in one call. Names and types are not one to one: the seven section names
 * all lead to Section, both rulers to Ruler, and the row and column of a cross-tab to GridGroup.
 * Such a type cannot tell by itself which name it was read under. The strings are part of the file
 * format, so a type may be renamed freely, but a changed string would no longer match existing
 * files.
 */
#include "ktlib/archive/KTArchivedClass.h"
#include "older/version5/Definition.h"
#include "older/version5/Olap.h"

namespace v5 {

// The classes that a file may name.
static constexpr KTArchivedClass classes[] = {
    KTArchivedClass::of<Definition>("RDReportDefinition"),
    KTArchivedClass::of<ReportPrinter>("Printer"),
    KTArchivedClass::of<KTObject>("FontManager"),
    KTArchivedClass::of<TextManager>("RDPaigeManager"),
    KTArchivedClass::of<CubeManager>("RDOLAPCubeManager"),

    KTArchivedClass::of<FieldManager>("RDFieldManager"),
    KTArchivedClass::of<DatabaseField>("RDDatabaseFieldDefinition"),
    KTArchivedClass::of<Formula>("RDFormulaFieldDefinition"),
    KTArchivedClass::of<SpecialField>("RDSpecialVarFieldDefinition"),
    KTArchivedClass::of<Summary>("RDSummaryFieldDefinition"),
    KTArchivedClass::of<GroupName>("RDGroupNameFieldDefinition"),
    KTArchivedClass::of<Parameter>("RDPromptingVarFieldDefinition"),
    KTArchivedClass::of<SortField>("RDSortField"),
    KTArchivedClass::of<ValueRange>("RDValueRange"),
    KTArchivedClass::of<ValueRangeList>("RDValueRangeList"),
    KTArchivedClass::of<VariableManager>("FLFormulaVariableManager"),
    KTArchivedClass::of<Variable>("FLFormulaVariable"),

    KTArchivedClass::of<PagePair>("RDPageAreaPair"),
    KTArchivedClass::of<ReportPair>("RDReportAreaPair"),
    KTArchivedClass::of<GroupPair>("RDGroupAreaPair"),
    KTArchivedClass::of<DetailPair>("RDDetailArea"),
    KTArchivedClass::of<Area>("RDArea"),
    KTArchivedClass::of<Section>("RDPageHeaderSection"),
    KTArchivedClass::of<Section>("RDPageFooterSection"),
    KTArchivedClass::of<Section>("RDReportHeaderSection"),
    KTArchivedClass::of<Section>("RDReportFooterSection"),
    KTArchivedClass::of<Section>("RDGroupHeaderSection"),
    KTArchivedClass::of<Section>("RDGroupFooterSection"),
    KTArchivedClass::of<Section>("RDDetailSection"),
    KTArchivedClass::of<Ruler>("RDHorizontalRulerDefinition"),
    KTArchivedClass::of<Ruler>("RDVerticalRulerDefinition"),
    KTArchivedClass::of<HorizontalGuideline>("RDHorizontalGuideline"),
    KTArchivedClass::of<Guideline>("RDVerticalGuideline"),
    KTArchivedClass::of<Connection>("RDConnection"),
    KTArchivedClass::of<GuidelineConnection>("RDGuidelineConnection"),
    KTArchivedClass::of<ContainerRef>("RDSectionContainerRef"),
    KTArchivedClass::of<ContainerRef>("RDGridObjectContainerRef"),
    KTArchivedClass::of<ReportContainerRef>("RDReportContainerRef"),
    KTArchivedClass::of<TextContainerRef>("RDTextContainerRef"),
    KTArchivedClass::of<HeadingContainerRef>("RDGridSectionHeadingContainerRef"),

    KTArchivedClass::of<FieldFormat>("RDFieldFormat"),
    KTArchivedClass::of<Border>("RDAdornmentType"),
    KTArchivedClass::of<FontColour>("RDFontColour"),
    KTArchivedClass::of<ObjectFormat>("RDReportObjectFormat"),

    KTArchivedClass::of<FieldObject>("RDFieldObject"),
    KTArchivedClass::of<TextObject>("RDTextObject"),
    KTArchivedClass::of<Paragraph>("RDParagraph"),
    KTArchivedClass::of<TextElement>("RDTextElement"),
    KTArchivedClass::of<FieldElement>("RDFieldElement"),
    KTArchivedClass::of<TabStop>("RDTabStop"),
    KTArchivedClass::of<Line>("RDLineObject"),
    KTArchivedClass::of<Box>("RDBoxObject"),
    KTArchivedClass::of<BlobObject>("RDBlobFieldObject"),
    KTArchivedClass::of<OleObject>("RDOleObject"),
    KTArchivedClass::of<OleItem>("RDOleItem"),
    KTArchivedClass::of<Subreport>("RDSubreportObject"),
    KTArchivedClass::of<Links>("RDSubreportPromptingVarLinkObject"),
    KTArchivedClass::of<Link>("RDPromptingVarLinkItem"),

    KTArchivedClass::of<CrossTab>("RDCrossTabObject"),
    KTArchivedClass::of<GridGroup>("RDCrossTabRow"),
    KTArchivedClass::of<GridGroup>("RDCrossTabColumn"),
    KTArchivedClass::of<Cell>("RDCrossTabCell"),
    KTArchivedClass::of<InGrid<FieldObject>>("RDFieldObjectInCrossTab"),
    KTArchivedClass::of<InGrid<TextObject>>("RDTextObjectInCrossTab"),
    KTArchivedClass::of<Chart>("RDChartObject"),
    KTArchivedClass::of<ChartDefinition>("RDChartDefinition"),
    KTArchivedClass::of<DetailChartDefinition>("RDDetailChartDefinition"),
    KTArchivedClass::of<CrossTabChartDefinition>("RDCrossTabChartDefinition"),

    KTArchivedClass::of<Cube>("RDOlapCubeInfo"),
    KTArchivedClass::of<DimensionField>("RDOlapDimensionFieldDefinition"),
    KTArchivedClass::of<LevelField>("RDOlapGenerationFieldDefinition"),
    KTArchivedClass::of<Field>("RDOlapGridSummaryFieldDefinition"),
    KTArchivedClass::of<Selection>("RDOlapDimensionSelection"),
    KTArchivedClass::of<Hierarchy>("RDOlapDimensionHierarchy"),
    KTArchivedClass::of<PageCondition>("RDOlapGridQualifyDimCondition"),
    KTArchivedClass::of<OlapGrid>("RDOlapGridObject"),
    KTArchivedClass::of<OlapGroup>("RDOlapGridRow"),
    KTArchivedClass::of<OlapGroup>("RDOlapGridColumn"),
    KTArchivedClass::of<OlapCell>("RDOlapGridCell"),
    KTArchivedClass::of<OlapChartDefinition>("RDOlapGridChartDefinition"),
};

// Call this before reading an archive that names these classes, since the table has no effect
// until it is registered. The table is static and constant, so it outlives the call and its
// entries stay valid for the whole run. To support a further class, add an entry above; nothing
// here needs to change. Where a derived type has its own name, as with the detail, cross-tab and
// OLAP chart definitions, that entry must keep its exact type: the builder tests for the derived
// type and would otherwise treat the chart as one on groups.
void registerClasses() { registerArchivedClasses(classes); }

} // namespace v5
