#pragma once

#include "older/RDHeldFields.h"
#include "older/version5/Definition.h"
#include "older/version5/Olap.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include <unordered_set>

namespace v5 {

// Fills a definition from the archived one. Saved data and subreport links name fields by their index, so the fields
// are created in the order of the file, and all are held as long as the builder lives.
class Builder {
public:
    explicit Builder(RDReportDefinition&); // after initConverted

    KTCode build(const Definition&);
    KTCode buildVariables(const FormulaInterface&);

private:
    using ObjectResult = KTResult<std::unique_ptr<RDReportObject>>;

    KTCode claim(const KTObject&); // fails for a part that a damaged file gives to several owners

    // --- Fields and formats (BuilderFields.cpp)
    KTCode buildSourceFields(const FieldManager&);
    KTCode buildParameter(const Parameter&);
    KTCode buildGroupFields(const FieldManager&); // needs the area pairs and the cross-tabs
    void add(const Field&, RDFieldDefinition&);
    RDFieldDefinition* findField(const KTObject*) const;
    KTResult<RDFieldDefinition*> getField(const Field*) const; // fails for null, and for one that is in no list
    KTResult<std::unique_ptr<RDGroupOptions>> createOptions(const GroupOptions&);
    RDFieldHold<RDFormulaFieldDefinition> createCondition(const Formula&, RDFormattingKind);
    void addConditions(RDFormatOptionsBase&, const Conditions&);
    void fillOptions(RDSectionOptions&, const SectionOptions&);
    RDFontColour createFontColour(const FontColour*);
    RDFieldFormat createFieldFormat(const FieldFormat&);

    // --- Areas (Builder.cpp)
    void buildSettings(const Definition&);
    KTCode buildAreaPairs(const List<AreaPair>&);
    KTCode buildArea(RDArea&, const Area*);
    KTCode buildRuler(RDRulerDefinition&, const Ruler&);
    KTCode buildContents(const Definition&);
    void buildSortFields(const Definition&);
    void takeNames();

    // --- Objects (BuilderObjects.cpp)
    KTCode buildObject(RDSection&, const Object&);
    ObjectResult createObject(RDSection&, const Object&);
    void fillFormats(RDReportObject&, const Object&);
    void connect(RDReportObject&, const Object&);
    KTCode fillFieldObject(RDFieldObject&, const FieldObject&);
    KTCode fillTextObject(RDTextObject&, const TextObject&);
    KTResult<std::unique_ptr<RDParagraphElement>> createElement(const Element&);
    std::unique_ptr<RDReportObject> createDrawing(RDSection&, const Drawing&);
    ObjectResult createPicture(RDSection&, const Graphic&);
    ObjectResult createSubreport(RDSection&, const Subreport&);

    // --- Cross-tabs and charts (BuilderGrids.cpp)
    KTCode createCrossTabs(); // still empty, since their totals are fields
    ObjectResult takeCrossTab(const CrossTab&);
    KTCode claimCells(const Grid&); // fails unless each active row has one for each active column
    KTCode fillGrid(RDGridObject&, const Grid&); // the formats, when it has its groups and cells
    KTCode fillGridGroup(RDGridGroup&, const GridGroup&);
    KTCode fillCells(RDGridObjectDefinition&, const Grid&);
    ObjectResult createChart(RDSection&, const Chart&);
    KTResult<std::shared_ptr<RDChartDefinition>> createChartDefinition(const ChartDefinition&);
    KTResult<std::unique_ptr<RDValueGridDefinitionBase>> createDetailValues(
        const DetailChartDefinition&, const RDChartOptions&);

    // --- OLAP grids (BuilderOlap.cpp). Their cubes and fields are made on first use, since not all files list them.
    KTCode createOlapGrids(); // before the charts on them
    KTCode fillOlapGrid(RDOlapGridObject&, const OlapGrid&);
    KTCode addOlapGroup(RDOlapGridObject&, RDGridAxis, const OlapGroup*);
    KTResult<std::shared_ptr<RDOlapCubeInfo>> getCube(const Cube*); // null for null
    KTResult<RDOlapDimensionFieldDefinition*> getDimensionField(const DimensionField*);
    KTResult<std::unique_ptr<RDOlapGridQualifyDimCondition>> createPageCondition(const PageCondition&);
    KTResult<std::unique_ptr<RDValueGridDefinitionBase>> createOlapValues(const OlapChartDefinition&);

    RDReportDefinition& m_definition;
    RDFieldManager& m_fieldManager;
    RDHeldFields m_heldFields;
    std::unordered_set<const KTObject*> m_claimed;
    std::size_t m_conditionLength = 0; // of all copies of formatting formulas

    // What the archived objects have become.
    std::unordered_map<const KTObject*, RDFieldDefinition*> m_fields;
    std::unordered_map<const KTObject*, RDAreaPair*> m_pairs;
    std::unordered_map<const KTObject*, RDSection*> m_sections;
    std::unordered_map<const KTObject*, RDGuideline*> m_guidelines;
    std::unordered_map<const KTObject*, RDCrossTabObject*> m_crossTabs;
    std::unordered_map<const KTObject*, std::unique_ptr<RDCrossTabObject>> m_unplacedCrossTabs;
    std::unordered_map<const KTObject*, std::shared_ptr<RDOlapCubeInfo>> m_cubes;
    std::unordered_map<const KTObject*, RDOlapGridObject*> m_olapGrids;
    std::unordered_map<const KTObject*, std::unique_ptr<RDOlapGridObject>> m_unplacedOlapGrids;
    std::unordered_map<const KTObject*, std::shared_ptr<RDChartDefinition>> m_chartDefinitions;
    std::vector<const Section*> m_sectionOrder;
    std::vector<std::pair<RDNamedObjectWithProxy*, KTString>> m_names; // given at the end
};

// Returns null for a key that the map lacks.
template <typename T>
T* findBuilt(const std::unordered_map<const KTObject*, T*>& built, const KTObject* archivedObject)
{
    auto found = built.find(archivedObject);
    return found == built.end() ? nullptr : found->second;
}

KTCode refuseArchive(std::source_location = std::source_location::current()); // its objects don't make a report

} // namespace v5
