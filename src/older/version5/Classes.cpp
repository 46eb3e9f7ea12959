#include "older/version5/Definition.h"
#include "older/version5/Olap.h"

namespace v5 {

template <typename T>
static constexpr KTRuntimeClass named(const char* name)
{
    return {name, sizeof(T), 0, &T::runtimeClass, &createObject<T>};
}

// The classes that a file may name.
static constexpr KTRuntimeClass classes[] = {
    named<Definition>("RDReportDefinition"),
    named<ReportPrinter>("Printer"),
    named<KTObject>("FontManager"),
    named<TextManager>("RDPaigeManager"),
    named<CubeManager>("RDOLAPCubeManager"),

    named<FieldManager>("RDFieldManager"),
    named<DatabaseField>("RDDatabaseFieldDefinition"),
    named<Formula>("RDFormulaFieldDefinition"),
    named<SpecialField>("RDSpecialVarFieldDefinition"),
    named<Summary>("RDSummaryFieldDefinition"),
    named<GroupName>("RDGroupNameFieldDefinition"),
    named<Parameter>("RDPromptingVarFieldDefinition"),
    named<SortField>("RDSortField"),
    named<ValueRange>("RDValueRange"),
    named<ValueRangeList>("RDValueRangeList"),
    named<VariableManager>("FLFormulaVariableManager"),
    named<Variable>("FLFormulaVariable"),

    named<PagePair>("RDPageAreaPair"),
    named<ReportPair>("RDReportAreaPair"),
    named<GroupPair>("RDGroupAreaPair"),
    named<DetailPair>("RDDetailArea"),
    named<Area>("RDArea"),
    named<Section>("RDPageHeaderSection"),
    named<Section>("RDPageFooterSection"),
    named<Section>("RDReportHeaderSection"),
    named<Section>("RDReportFooterSection"),
    named<Section>("RDGroupHeaderSection"),
    named<Section>("RDGroupFooterSection"),
    named<Section>("RDDetailSection"),
    named<Ruler>("RDHorizontalRulerDefinition"),
    named<Ruler>("RDVerticalRulerDefinition"),
    named<HorizontalGuideline>("RDHorizontalGuideline"),
    named<Guideline>("RDVerticalGuideline"),
    named<Connection>("RDConnection"),
    named<GuidelineConnection>("RDGuidelineConnection"),
    named<ContainerRef>("RDSectionContainerRef"),
    named<ContainerRef>("RDGridObjectContainerRef"),
    named<ReportContainerRef>("RDReportContainerRef"),
    named<TextContainerRef>("RDTextContainerRef"),
    named<HeadingContainerRef>("RDGridSectionHeadingContainerRef"),

    named<FieldFormat>("RDFieldFormat"),
    named<Border>("RDAdornmentType"),
    named<FontColour>("RDFontColour"),
    named<ObjectFormat>("RDReportObjectFormat"),

    named<FieldObject>("RDFieldObject"),
    named<TextObject>("RDTextObject"),
    named<Paragraph>("RDParagraph"),
    named<TextElement>("RDTextElement"),
    named<FieldElement>("RDFieldElement"),
    named<TabStop>("RDTabStop"),
    named<Line>("RDLineObject"),
    named<Box>("RDBoxObject"),
    named<BlobObject>("RDBlobFieldObject"),
    named<OleObject>("RDOleObject"),
    named<OleItem>("RDOleItem"),
    named<Subreport>("RDSubreportObject"),
    named<Links>("RDSubreportPromptingVarLinkObject"),
    named<Link>("RDPromptingVarLinkItem"),

    named<CrossTab>("RDCrossTabObject"),
    named<GridGroup>("RDCrossTabRow"),
    named<GridGroup>("RDCrossTabColumn"),
    named<Cell>("RDCrossTabCell"),
    named<InGrid<FieldObject>>("RDFieldObjectInCrossTab"),
    named<InGrid<TextObject>>("RDTextObjectInCrossTab"),
    named<Chart>("RDChartObject"),
    named<ChartDefinition>("RDChartDefinition"),
    named<DetailChartDefinition>("RDDetailChartDefinition"),
    named<CrossTabChartDefinition>("RDCrossTabChartDefinition"),

    named<Cube>("RDOlapCubeInfo"),
    named<DimensionField>("RDOlapDimensionFieldDefinition"),
    named<LevelField>("RDOlapGenerationFieldDefinition"),
    named<Field>("RDOlapGridSummaryFieldDefinition"),
    named<Selection>("RDOlapDimensionSelection"),
    named<Hierarchy>("RDOlapDimensionHierarchy"),
    named<PageCondition>("RDOlapGridQualifyDimCondition"),
    named<OlapGrid>("RDOlapGridObject"),
    named<OlapGroup>("RDOlapGridRow"),
    named<OlapGroup>("RDOlapGridColumn"),
    named<OlapCell>("RDOlapGridCell"),
    named<OlapChartDefinition>("RDOlapGridChartDefinition"),
};

void registerClasses()
{
    for (const KTRuntimeClass& one : classes)
        registerRuntimeClasses(std::array {&one});
}

} // namespace v5
