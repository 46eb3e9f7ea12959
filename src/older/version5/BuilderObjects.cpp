/*
 * Turns an archived object into a report object within its section. buildObject drives the work:
 * createObject picks the kind, the section takes the result, and then position, size, formats,
 * guidelines and the content of fields and texts are filled in. Cross-tabs and OLAP grids are not
 * made here but taken from maps that earlier passes have filled, so those passes must have run.
 * fillFormats and fillFieldObject also serve the cells and headers of grids.
 */
#include "older/version5/Builder.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace v5 {

// --- What all objects have

KTCode Builder::buildObject(RDSection& section, const Object& old)
{
    TRY(claim(old));
    if (castTo<Subreport>(&old) && m_definition.isSubreport())
        return RDReportDocument::of(m_definition.getDocument())->refuseNestedSubreports();
    // The section takes the object before it is filled, because connect compares the object's
    // section with that of the guideline.
    RDReportObject& object = section.addObject(TRY(createObject(section, old)));
    m_names.emplace_back(&object, old.name);
    object.setPosition(old.getPosition());
    if (!isA<RDGridObject>(object))
        object.RDReportObject::setSize(old.getSize()); // a picture keeps its stored scale
    // Formats come before content: fillTextObject may switch canGrow off in the format set here,
    // and a later fillFormats would undo that.
    fillFormats(object, old);
    connect(object, old);
    // The casts rely on createObject making an RDFieldObject for a FieldObject and an RDTextObject
    // for a TextObject, so the two methods must change together.
    if (const auto* field = castTo<FieldObject>(&old))
        return fillFieldObject(static_cast<RDFieldObject&>(object), *field);
    if (const auto* text = castTo<TextObject>(&old))
        return fillTextObject(static_cast<RDTextObject&>(object), *text);
    return success;
}

Builder::ObjectResult Builder::createObject(RDSection& section, const Object& old)
{
    if (const auto* field = castTo<FieldObject>(&old))
        return std::make_unique<RDFieldObject>(section, *TRY(getField(field->field)), nullptr, 0);
    if (castTo<TextObject>(&old))
        return std::make_unique<RDTextObject>(&section);
    if (const auto* drawing = castTo<Drawing>(&old))
        return createDrawing(section, *drawing);
    if (const auto* subreport = castTo<Subreport>(&old))
        return createSubreport(section, *subreport);
    if (const auto* crossTab = castTo<CrossTab>(&old))
        return takeCrossTab(*crossTab);
    // The entry comes from createOlapGrids. This grid is already filled, whereas takeCrossTab
    // fills a cross-tab on its way out.
    if (castTo<OlapGrid>(&old))
        return std::move(m_unplacedOlapGrids.at(&old));
    // What is left is taken as a Graphic without a test, so a new kind of object needs its own
    // branch above.
    return createPicture(section, static_cast<const Graphic&>(old));
}

void Builder::fillFormats(RDReportObject& object, const Object& old)
{
    object.setInsets(old.insets);
    // Without an archived format or border, the object keeps the one it was created with.
    if (old.format) {
        RDReportObjectFormat format;
        format.change() = old.format->values;
        // This has to follow the copy of all values, which would overwrite it. Inside a cross-tab
        // an object is kept from growing, whatever the archive says.
        format.change().canGrow = format->canGrow && !object.isInCrossTab();
        addConditions(format, old.format->conditions);
        object.setObjectFormat(format);
    }
    if (old.border) {
        RDAdornmentType border;
        border.change() = old.border->values;
        addConditions(border, old.border->conditions);
        object.setAdornment(border);
    }
}

void Builder::connect(RDReportObject& object, const Object& old)
{
    for (const Connection* oldConnection : old.connections) {
        RDGuideline* guideline = findBuilt(m_guidelines, oldConnection->guideline);
        // A horizontal guideline holds only objects of its own section, while a vertical one is
        // accepted for an object in any section.
        const bool isInReach = guideline && (guideline->isVertical() || guideline->getSection() == object.getSection());
        // A connection out of reach is skipped without an error and stays unclaimed, because the
        // test stops before the insertion. One that is already claimed is skipped too, so it
        // connects one object at most.
        if (!isInReach || !m_claimed.insert(oldConnection).second)
            continue;
        auto& connection = guideline->connect(object, oldConnection->horizontalEdge, oldConnection->verticalEdge);
        connection.firstOffset = oldConnection->firstOffset;
        connection.secondOffset = oldConnection->secondOffset;
    }
}

// --- Fields and texts

KTCode Builder::fillFieldObject(RDFieldObject& object, const FieldObject& old)
{
    TRY(object.setFontColour(createFontColour(old.fontColour)));
    return old.fieldFormat ? object.setFieldFormat(createFieldFormat(*old.fieldFormat)) : success;
}

KTResult<std::unique_ptr<RDParagraphElement>> Builder::createElement(const Element& old)
{
    TRY(claim(old));
    const RDFontColour fontColour = createFontColour(old.fontColour);
    const auto* embedded = castTo<FieldElement>(&old);
    // An element that is no FieldElement is cast to TextElement without a test, so a third kind
    // would need a branch before this.
    if (!embedded)
        return std::make_unique<RDTextElement>(static_cast<const TextElement&>(old).text, fontColour);
    RDFieldDefinition* field = TRY(getField(embedded->field));
    if (!embedded->fieldFormat)
        return std::make_unique<RDFieldElement>(field, fontColour);
    return std::make_unique<RDFieldElement>(field, fontColour, createFieldFormat(*embedded->fieldFormat));
}

KTCode Builder::fillTextObject(RDTextObject& object, const TextObject& old)
{
    // Paragraphs are collected apart and handed over once complete, so an element that fails
    // leaves the text of the object as it was.
    RDTextContent content;
    bool showsPageCount = false;
    for (const Paragraph* oldParagraph : old.paragraphs) {
        TRY(claim(*oldParagraph));
        RDParagraph& paragraph = content.insertParagraph(std::make_unique<RDParagraph>());
        RDParagraphFormat& format = paragraph.format;
        format.indents = {oldParagraph->leftIndent, oldParagraph->rightIndent, oldParagraph->firstLineIndent};
        format.alignment = oldParagraph->alignment == vxDefaultAlign ? vxLeftAlign : oldParagraph->alignment;
        for (const TabStop* tabStop : oldParagraph->tabStops)
            format.addTabStop(tabStop->stop);
        for (const Element* oldElement : oldParagraph->elements) {
            std::unique_ptr<RDParagraphElement> element = TRY(createElement(*oldElement));
            element->finishLoading(&m_definition);
            paragraph.appendElement(std::move(element));
            const auto* embedded = castTo<FieldElement>(oldElement);
            const auto* special = embedded ? castTo<SpecialField>(embedded->field) : nullptr;
            // One total page count anywhere in the text is enough; later elements cannot reset the
            // flag.
            showsPageCount =
                showsPageCount || (special && special->kind == RDSpecialVarFieldDefinition::totalPageCount);
        }
    }
    object.getContent().takeParagraphs(content);
    object.setSuppressIfDuplicated(old.suppressIfDuplicated);
    object.setMaxNumberOfLines(old.maxNumberOfLines);
    object.dropBlankFieldParagraphs = old.dropBlankFieldParagraphs;
    if (showsPageCount) { // its height would change the number of pages
        // The format is read back from the object so that the other values set by fillFormats
        // survive.
        RDReportObjectFormat format = object.getObjectFormat();
        format.change().canGrow = false;
        object.setObjectFormat(format);
    }
    return success;
}

// --- Other objects

std::unique_ptr<RDReportObject> Builder::createDrawing(RDSection& section, const Drawing& old)
{
    RDDrawingObject::Shape shape {.start = old.getPosition(),
        .endSection = findBuilt(m_sections, old.endSection),
        .end = old.end,
        .extendsToBottomOfSection = old.extendsToBottom};
    // The archived flag has two meanings: for a box it says whether the box closes at a page
    // break, for a line whether it is horizontal.
    if (castTo<Box>(&old))
        return std::make_unique<RDBoxObject>(section, shape, RDBoxObject::Style {.closesAtPageBreak = old.flag});
    if (old.flag) { // horizontal
        // A horizontal line ends at the height of its start and names no end section. One stored
        // from (100, 40) to (900, 55) ends at (900, 40).
        shape.endSection = nullptr;
        shape.end.y = shape.start.y;
    }
    return std::make_unique<RDLineObject>(section, shape);
}

Builder::ObjectResult Builder::createPicture(RDSection& section, const Graphic& old)
{
    std::unique_ptr<RDReportObject> picture;
    if (const auto* blob = castTo<BlobObject>(&old)) {
        auto object = std::make_unique<RDBlobFieldObject>(section, *TRY(getField(blob->field)));
        object->setNaturalSize(blob->naturalSize);
        TRY(object->loadOlderStream(m_definition.getReportDocument(), blob->streamNumber));
        picture = std::move(object);
    } else if (const auto* ole = castTo<OleObject>(&old)) {
        if (!ole->item || !ole->item->item)
            return refuseArchive();
        // The inner item is moved out of the archived object, so nothing may read it there
        // afterwards.
        picture = std::make_unique<RDOleObject>(section, std::move(ole->item->item));
    } else {
        picture = TRY(createChart(section, static_cast<const Chart&>(old)));
    }
    // The cast relies on each branch above yielding a graphic object, charts included.
    static_cast<RDGraphicObject&>(*picture).setPictureFormat(old.pictureFormat);
    return picture;
}

Builder::ObjectResult Builder::createSubreport(RDSection& section, const Subreport& old)
{
    auto object = std::make_unique<RDSubreportObject>(section, nullptr, 0, old.childID);
    object->assignFontColour(createFontColour(old.fontColour));
    object->isOnDemand = old.isOnDemand;
    // Either formula may be missing; its caption or tab text then gets no condition formula.
    for (auto [formula, kind] : {std::pair(old.caption, RDFormattingKind::onDemandCaption),
             std::pair(old.tabText, RDFormattingKind::subreportTabText)}) {
        if (formula)
            object->setConditionFormula(kind, createCondition(*formula, kind).get());
    }
    // A subreport without archived links gets no link object at all, rather than an empty one.
    if (!old.links)
        return object;
    auto links = std::make_unique<RDSubreportPromptingVarLinkObject>();
    for (const Link* link : old.links->items) {
        TRY(claim(*link));
        // The main report field is looked up with findField, not getField, so a field that is not
        // found does not end the build at this point.
        links->addLoadedItem(
            link->parameterID, findField(link->mainReportField), link->subreportFieldKind, link->subreportFieldIndex);
    }
    object->setPromptingVarLinks(std::move(links));
    return object;
}

} // namespace v5
