#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

// The report objects, their headings and the links of subreports.

// --- Finding objects

std::vector<RDReportObject*> RDReportDefinition::getObjects() const { return getObjectsOf(m_sections); }

RDFieldObject* RDReportDefinition::findFieldObject(const RDFieldDefinition& field) const
{
    for (const RDAreaPair* pair : getAreaPairs()) {
        for (const RDAreaSide side : {RDAreaSide::header, RDAreaSide::footer}) {
            if (RDFieldObject* object = pair->getArea(side).findFieldObjectForField(field))
                return object;
        }
    }
    return nullptr;
}

Twips RDReportDefinition::getMaximumSectionRight() const
{
    Twips right = 0;
    for (const RDReportObject* object : getObjects())
        right = std::max(right, object->getRectWithBorder().right);
    return right;
}

std::vector<RDGroupOptions*> RDReportDefinition::getDetailChartGroups() const
{
    std::vector<RDGroupOptions*> groups;
    for (const RDAnalysisObject* object : getObjects<RDAnalysisObject>()) {
        auto* values = castTo<RDDetailValueGridDefinition>(object->getValueGridDefinition());
        for (std::size_t i = 0; values && i < values->getConditionCount(); ++i)
            groups.push_back(values->getGroupOptions(i));
    }
    return groups;
}

std::optional<RDValueType> RDReportDefinition::findGridValueType(
    const KTObject* formulaOwner, std::u16string_view groupName) const
{
    const RDReportObject* grid = nullptr;
    if (const auto* field = castTo<RDFieldObjectInCrossTab>(formulaOwner))
        grid = &field->getGrid();
    else if (const auto* text = castTo<RDTextObjectInCrossTab>(formulaOwner))
        grid = &text->getGrid();
    return grid ? grid->findGroupValueType(groupName) : std::nullopt;
}

// They are sorted by their addresses, as each object that is destroyed is looked for.
void RDReportDefinition::addHyperlinkObject(RDReportObject& object)
{
    const auto place = std::ranges::lower_bound(m_hyperlinkedObjects, &object, std::less());
    if (place == m_hyperlinkedObjects.end() || *place != &object)
        m_hyperlinkedObjects.insert(place, &object);
}

void RDReportDefinition::removeHyperlinkObject(RDReportObject& object)
{
    const auto place = std::ranges::lower_bound(m_hyperlinkedObjects, &object, std::less());
    if (place != m_hyperlinkedObjects.end() && *place == &object)
        m_hyperlinkedObjects.erase(place);
}

// --- Inserting, moving and deleting

RDReportObject& RDReportDefinition::insertAnyObject(
    std::unique_ptr<RDReportObject> object, RDSection& section, const TwipRect& rect, std::size_t index)
{
    RDReportObject& inserted = section.addObject(std::move(object), index);
    KTAtEnd undo([&] { section.deleteObject(inserted); });
    inserted.setRect(rect);
    (void)inserted.getName(); // numbers its default name by the order of insertion, not by that of the first questions
    announce(RDChange::objectInserted, {.section = &section, .object = &inserted, .newBounds = rect});
    undo.dismiss();
    widenSubreportObject(inserted.getRectWithBorder().right);
    return inserted;
}

// The frame of a subreport grows with what is put into it, as sections do, but only as far as its own section has room.
void RDReportDefinition::widenSubreportObject(Twips right)
{
    RDSubreportObject* frame = isSubreport() ? getMainReport().findSubreportObject(m_document) : nullptr;
    RDSection* section = frame ? frame->getSection() : nullptr;
    if (!section || section->isFormatting())
        return;
    TwipRect rect = frame->getRect();
    const Twips wanted = toTwips(std::int64_t {rect.left} + frame->getInsets().left + right + frame->getInsets().right);
    const Twips most = section->getWidth() - (frame->getRectWithBorder().right - rect.right);
    if (std::min(wanted, most) <= rect.right)
        return;
    rect.right = std::min(wanted, most);
    if (getMainReport().setObjectBounds(*frame, rect).failed())
        KTRIgnoreError();
}

void RDReportDefinition::deleteObject(RDReportObject& object)
{
    RDSection* section = object.getSection();
    if (!section || !section->indexOfObject(object))
        return;
    sendChangeHint(RDChange::objectDeleted, {.object = &object});
    section->deleteObject(object);
    setModified();
}

// Returns the rectangle within the width of a column, or nothing when the object can't be made to fit.
static std::optional<TwipRect> fitIntoColumn(const RDReportObject& object, TwipRect rect, Twips width)
{
    constexpr Twips leastWidth = 2;
    if (rect.right <= width)
        return rect;
    if (object.isInCrossTab() || object.isInGridSectionHeading())
        return {};
    if (isA<RDGridObject>(object))
        return rect.width() > width ? std::nullopt : std::optional(rect.offsetBy(width - rect.right, 0));
    rect.left = std::min(rect.left, toTwips(std::int64_t {width} - leastWidth));
    rect.right = width;
    return rect;
}

KTCode RDReportDefinition::placeObject(RDReportObject& object, RDSection& section, const TwipRect& wanted)
{
    RDSection* oldSection = object.getSection();
    if (!oldSection)
        return KTRStoreError(codes::notSupported);
    std::optional<TwipRect> rect =
        getReportKind() == RDReportKind::columnar ? wanted : fitIntoColumn(object, wanted, section.getWidth());
    if (!rect || (oldSection == &section && object.getRect() == *rect))
        return success;

    const RDChange change {.section = oldSection, .object = &object, .oldBounds = object.getRectWithBorder()};
    if (oldSection != &section) {
        std::unique_ptr<RDReportObject> moved = oldSection->removeObject(object);
        if (!moved)
            return KTRStoreError(codes::notSupported);
        section.addObject(std::move(moved));
    }
    object.setRect(*rect);
    if (const Twips bottom = object.getRectWithBorder().bottom;
        !isA<RDDrawingObject>(object) && bottom > section.getHeight())
        section.setHeightValue(bottom);
    if (section.isFormatting())
        return success;
    widenSubreportObject(object.getRectWithBorder().right);

    const auto* subreport = castTo<RDSubreportObject>(&object);
    if (RDReportDefinition* shown = subreport ? subreport->getSubreportDefinition() : nullptr)
        shown->announce(RDChange::subreportResized);
    announce(RDChange::objectBounds, change);
    return success;
}

KTCode RDReportDefinition::setObjectBounds(RDReportObject& object, const TwipRect& rect)
{
    RDSection* section = object.getSection();
    return section ? placeObject(object, *section, rect) : KTRStoreError(codes::notSupported);
}

// --- Vertical guidelines

RDHorizontalRulerDefinition& RDReportDefinition::getRuler()
{
    if (!m_ruler)
        m_ruler = std::make_unique<RDHorizontalRulerDefinition>(*this);
    return *m_ruler;
}

void RDReportDefinition::removeRuler() { m_ruler.reset(); }

// --- Names and headings

bool RDReportDefinition::renameObject(RDReportObject& object, const KTString& name)
{
    RDFieldHeadingObject* heading = findHeadingFor(*this, object.getName());
    if (!object.setName(name))
        return false;
    if (heading)
        heading->setHeadedFieldName(object.getName());
    return true;
}

static RDTextObject* findHeadingOnGuideline(const RDFieldObject& object, const KTString& text)
{
    for (const RDGuidelineConnection* own : object.getConnections()) {
        for (const auto& other : own->guideline.getConnections()) {
            auto* heading = own->guideline.isVertical() ? castTo<RDTextObject>(&other->object) : nullptr;
            const RDSection* section = heading ? heading->getSection() : nullptr;
            if (section && section->getKind() == RDAreaPairKind::page && section->isHeader()
                && heading->getText() == text)
                return heading;
        }
    }
    return nullptr;
}

RDTextObject* RDReportDefinition::findHeadingByGuideline(RDFieldObject& object) const
{
    const RDFieldDefinition* field = object.getFieldDefinition();
    return field && isA<RDDatabaseFieldDefinition>(*field) ? findHeadingOnGuideline(object, field->getName()) : nullptr;
}

static void renameHeading(RDTextObject& heading, const KTString& oldText, const KTString& newText)
{
    const RDTextContent& content = heading.getContent();
    if (content.getParagraphs().size() != 1 || content.hasFieldElement() || heading.getText() != oldText
        || oldText == newText)
        return;
    if (const KTCode code = heading.setText(newText); code.failed())
        heading.getReport()->reportError(code);
}

void RDReportDefinition::renameHeadingTexts(const KTString& oldText, const KTString& newText)
{
    for (RDTextObject* object : getObjects<RDTextObject>())
        renameHeading(*object, oldText, newText);
}

void RDReportDefinition::renameFieldHeadings(
    const RDFieldDefinition& field, const KTString& oldText, const KTString& newText)
{
    for (RDFieldObject* object : getObjects<RDFieldObject>()) {
        if (object->getFieldDefinition() != &field)
            continue;
        RDTextObject* heading = findHeadingFor(*this, object->getName());
        if (!heading)
            heading = findHeadingOnGuideline(*object, oldText);
        if (heading)
            renameHeading(*heading, oldText, newText);
    }
}

KTCode RDReportDefinition::renameInItems(const RDRenaming& renaming)
{
    std::vector<RDGroupOptions*> groups = getDetailChartGroups();
    for (std::size_t i = 0; RDGroupOptions* group = getGroupOptions(i); ++i)
        groups.push_back(group);
    for (const RDCrossTabObject* crossTab : crossTabs) {
        std::ranges::copy(crossTab->getRowGroups(), std::back_inserter(groups));
        std::ranges::copy(crossTab->getColumnGroups(), std::back_inserter(groups));
    }
    for (RDGroupOptions* group : groups)
        group->renameInRanges(renaming);
    if (renaming.what == RDRenaming::What::column)
        renameHeadingTexts(renaming.oldName, renaming.newName);
    return success;
}

// --- Subreports

void RDReportDefinition::addSubreportObject(RDSubreportObject& object)
{
    if (!findIndex(getSubreportObjects(), object))
        m_subreportObjects.push_back(&object);
}

void RDReportDefinition::removeSubreportObject(RDSubreportObject& object) { std::erase(m_subreportObjects, &object); }

std::vector<RDReportDefinition*> RDReportDefinition::getSubreportDefinitions() const
{
    std::vector<RDReportDefinition*> definitions;
    for (const RDSubreportObject* object : m_subreportObjects) {
        if (RDReportDocument* document = RDReportDocument::of(object->getSubreportDocument());
            document && document->hasDefinition())
            definitions.push_back(&document->getDefinition());
    }
    return definitions;
}

RDSubreportObject* RDReportDefinition::findSubreportObject(const KTDoc& subreport) const
{
    const std::uint32_t id = subreport.getChildID();
    auto found = std::ranges::lower_bound(m_subreportObjects, id, {}, &RDSubreportObject::getChildDocumentId);
    if (found == m_subreportObjects.end() || (*found)->getChildDocumentId() != id) // They needn't be in order.
        found = std::ranges::find(m_subreportObjects, id, &RDSubreportObject::getChildDocumentId);
    return found == m_subreportObjects.end() || (*found)->getSubreportDocument() != &subreport ? nullptr : *found;
}

RDSubreportPromptingVarLinkObject* RDReportDefinition::getSubreportPromptingVarLinks(const KTDoc& subreport) const
{
    const RDSubreportObject* object = getMainReport().findSubreportObject(subreport);
    return object ? object->getPromptingVarLinks() : nullptr;
}

KTCode RDReportDefinition::setSubreportLink(RDSubreportObject& object, RDPromptingVarFieldDefinition& parameter,
    RDFieldDefinition* mainReportField, RDFieldDefinition* subreportField, std::size_t index)
{
    RDReportDocument* subreport = RDReportDocument::of(object.getSubreportDocument());
    if (!subreport)
        return KTRStoreError(codes::notSupported);
    if (!object.getPromptingVarLinks())
        object.setPromptingVarLinks(std::make_unique<RDSubreportPromptingVarLinkObject>());
    RDSubreportPromptingVarLinkObject& links = *object.getPromptingVarLinks();

    RDPromptingVarLinkItem* link = links.findItem(parameter.getParameterId());
    if (link && mainReportField) {
        link->setMainReportField(mainReportField);
        link->setSubreportField(subreportField);
    } else if (link) {
        links.detachItem(*link);
    } else if (mainReportField) {
        links.addItem(parameter, *mainReportField, subreportField, index);
    }
    announce(RDChange::subreportLinks);
    subreport->notifyReportChanged();
    return success;
}

KTCode RDReportDefinition::updateSubreportParameterLinks()
{
    for (RDSubreportObject* object : getMainReport().m_subreportObjects)
        TRY(object->dropInvalidLinks());
    return success;
}

RDCrossTabObject* RDReportDefinition::findCrossTab(int gridId) const
{
    auto found = std::ranges::find(crossTabs, gridId, &RDCrossTabObject::getGridId);
    return found == crossTabs.end() ? nullptr : *found;
}
