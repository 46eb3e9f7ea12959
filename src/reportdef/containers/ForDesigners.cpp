// What waits for a designer of reports: nothing else calls these functions.

#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDReportSorting.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

RDSection* DSReportDefinitionInterface::getSectionOfArea(
    RDAreaPairKind kind, std::size_t sectionIndex, std::size_t groupIndex, RDAreaSide side) const
{
    RDSection* section = m_definition.getSectionByKind(kind, sectionIndex, groupIndex, side);
    return section && getSectionIndex(*section) ? section : nullptr;
}

KTCode RDReportDefinition::moveObject(RDReportObject& object, RDSection& section, TwipPoint position, std::size_t index)
{
    const TwipRect rect = TwipRect {0, 0, object.getWidth(), object.getHeight()}.offsetBy(position.x, position.y);
    TRY(placeObject(object, section, rect));
    if (index != atEnd)
        section.moveObjectToIndex(object, index);
    object.propagateRefresh();
    announce(RDChange::objectInserted, {.section = &section, .object = &object, .newBounds = rect, .isMove = true});
    return success;
}

KTCode RDReportDefinition::setFieldObjectFormat(RDFieldObject& object, const RDFieldFormat& format)
{
    TRY(object.setFieldFormat(format));
    if (!object.isFormatting())
        announce(RDChange::fieldFormat, {.object = &object});
    return success;
}

bool RDReportDefinition::checkSubreportLinks() const
{
    return std::ranges::all_of(m_subreportObjects, [](const RDSubreportObject* object) {
        return !object->getPromptingVarLinks() || object->getPromptingVarLinks()->isValid();
    });
}

std::vector<RDPromptingVarLinkItem*> RDReportDefinition::collectSubreportLinkItems() const
{
    std::vector<RDPromptingVarLinkItem*> items;
    for (const RDSubreportObject* object : getMainReport().m_subreportObjects) {
        const RDSubreportPromptingVarLinkObject* links = object->getPromptingVarLinks();
        for (std::size_t i = 0; links && i < links->getItems().size(); ++i) {
            if (const RDFieldDefinition* field = links->getItems()[i]->getMainReportField();
                field && isA<RDSummaryFieldDefinition>(*field))
                items.push_back(links->getItems()[i].get());
        }
    }
    return items;
}

bool RDReportSorting::swapRecordFields(std::size_t a, std::size_t b)
{
    if (a == b)
        return true;
    if (std::max(a, b) >= m_recordFields.size())
        return false;
    m_recordFields.swap(a, b);
    m_report.setModified();
    return true;
}

bool RDReportSorting::isWithoutGroupSorting() const
{
    return m_groupFields.size() == 0 && std::ranges::none_of(m_report.getAreaPairs(), &RDAreaPair::isHierarchical);
}

bool RDAreaPair::isNeverHiddenForDrillDown() const { return holdsForAreas(&RDArea::isNeverHiddenForDrillDown); }

bool RDAreaPair::isHiddenOnlyForDrillDown() const
{
    return isHiddenForDrillDown() && (m_header->isHiddenOnlyForDrillDown() || m_footer->isHiddenOnlyForDrillDown());
}

std::vector<RDSummaryFieldDefinition*> RDGroupAreaPair::getSummaryFields() const
{
    std::vector<RDSummaryFieldDefinition*> summaries;
    for (auto* summary : getReport().getFieldManager().getFields<RDSummaryFieldDefinition>()) {
        if (summary->getGroup() == this)
            summaries.push_back(summary);
    }
    return summaries;
}

void RDReportDefinition::changeFormulaTextIfDifferent(
    RDFormulaFieldDefinitionBase& formula, const KTString& text, FLSyntax syntax)
{
    if (text == formula.getText() && syntax == formula.getSyntax())
        return;
    const RDChange change {.field = &formula, .oldText = formula.getText(), .oldSyntax = formula.getSyntax()};
    formula.setFormulaText(text, syntax);
    announce(RDChange::formulaReplaced, change);
}

RDAreaPair* RDReportDefinition::getAreaPair(std::size_t index) const
{
    return index < m_areaPairs.size() ? getAreaPairs()[index] : nullptr;
}

RDSection* RDReportDefinition::getSectionByKind(
    RDAreaPairKind kind, std::size_t sectionIndex, std::size_t groupIndex, RDAreaSide side) const
{
    for (const RDAreaPair* pair : getAreaPairs()) {
        if (pair->getKind() == kind && (!pair->isGroup() || pair->getGroupIndex() == groupIndex))
            return pair->getArea(side).getSection(sectionIndex);
    }
    return nullptr;
}

void RDReportDefinition::refreshSections()
{
    for (RDReportObject* object : getObjects())
        object->propagateRefresh();
}

RDGuideline& RDReportDefinition::addGuideline(Twips position, std::size_t index)
{
    RDGuideline& guideline = getRuler().newGuideline(position, index);
    announce(RDChange::layout);
    return guideline;
}

void RDReportDocument::refresh()
{
    m_definition->refreshSections();
    m_definition->getCubeManager().refresh();
    if (m_dataSources)
        m_dataSources->refresh();
}

static bool showsFileName(RDReportDocument& document)
{
    const RDFieldDefinition* field =
        document.getDefinition().getFieldManager().findSpecialVarField(RDSpecialVarFieldDefinition::fileName);
    return field && field->isUsed();
}

KTCode RDReportDocument::saveAs(const KTString& path)
{
    TRY(saveToFile(path, path));
    SetPathName(path);
    for (RDReportDocument* document : getAllDocuments()) {
        if (document->m_dataSources && document->m_dataSources->hasDataSources() && showsFileName(*document))
            document->m_dataSources->fileNameChanged();
    }
    notify(RDChange::pathName);
    return success;
}
