/*
 * Copies a text object's place, format, paragraphs and options to an outside object model and
 * back. Both directions run inside runExchange, so the steps follow each other without checks, and
 * hasFailed is asked only where a failure would otherwise change the report wrongly. Export builds
 * new collections bottom-up and puts each into its parent once it is filled. Import matches the
 * model's items to the existing paragraphs and text elements by order, changes those in place,
 * appends what is lacking and removes what is left over.
 */
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/designers/interchange/RDFormatInterchange.h"
#include "reportdef/reportobj/RDTextObject.h"

namespace {

// The caller's link decides the direction: writerOf sends the members to the model, readerOf fills
// them from it. One list of names thus serves export and import, and a new indent needs adding
// only here.
void linkIndents(auto& indents, auto link)
{
    link(u"FirstLineIndent", indents.firstLine);
    link(u"LeftIndent", indents.left);
    link(u"RightIndent", indents.right);
}

void linkPlace(auto& position, auto& size, auto link)
{
    link(u"Left", position.x);
    link(u"Top", position.y);
    link(u"Width", size.width);
    link(u"Height", size.height);
}

// --- Export

// The model has no fields in texts, so they are skipped.
void exportElements(const RDParagraph& paragraph, const RDModelObject& model)
{
    // With no elements the property isn't touched at all. A paragraph that has only fields still
    // puts an empty collection.
    if (paragraph.getElements().empty())
        return;
    const RDModelObject elements = model.create(modelClasses::elements);
    for (const auto& element : paragraph.getElements()) {
        if (!isA<RDTextElement>(*element))
            continue;
        const RDModelObject item = model.create(modelClasses::textElement);
        const RDModelObject fontColour = model.create(modelClasses::fontColour);
        exportFontColour(element->fontColour, fontColour);
        item.put(u"FontColor", fontColour);
        item.put(u"Text", element->getText());
        item.put(u"CharacterSpacing", element->characterSpacing);
        elements.add(item);
    }
    model.put(u"Elements", elements);
}

void exportTabStops(const RDParagraphFormat& format, const RDModelObject& model)
{
    if (format.tabStops.empty())
        return;
    const RDModelObject stops = model.create(modelClasses::tabStops);
    for (const RDTabStop& stop : format.tabStops) {
        const RDModelObject item = model.create(modelClasses::tabStop);
        item.put(u"Position", stop.position);
        item.put(u"Alignment", horizontalAlignmentToObjectModel(stop.alignment));
        stops.add(item);
    }
    model.put(u"TabStops", stops);
}

void exportParagraph(const RDParagraph& paragraph, const RDModelObject& model)
{
    const RDParagraphFormat& format = paragraph.format;
    exportElements(paragraph, model);
    exportTabStops(format, model);
    model.put(u"Alignment", horizontalAlignmentToObjectModel(format.alignment));
    model.put(u"ReadingOrder", format.readingOrder);

    const RDModelObject spacing = model.create(modelClasses::paragraphFormat);
    // Put as a double because put narrows integers to 32 signed bits. A value of 3000000000 would
    // arrive as -1294967296, while a double holds every 32-bit unsigned number exactly.
    spacing.put(u"LineSpacing", static_cast<double>(format.lineSpacing.value));
    spacing.put(u"LineSpacingType", format.lineSpacing.type);
    linkIndents(format.indents, writerOf(spacing));
    model.put(u"Format", spacing);
}

void exportContent(const RDTextContent& content, const RDModelObject& model)
{
    if (content.getParagraphs().empty())
        return;
    const RDModelObject paragraphs = model.create(modelClasses::paragraphs);
    for (const auto& paragraph : content.getParagraphs()) {
        const RDModelObject item = model.create(modelClasses::paragraph);
        exportParagraph(*paragraph, item);
        paragraphs.add(item);
    }
    model.put(u"Paragraphs", paragraphs);
}

// --- Import

void importElement(RDTextElement& element, const RDModelObject& model, FontManager& fonts)
{
    importFontColour(element.fontColour, model.getObject(u"FontColor"), fonts);
    model.get(u"Text", element.text);
    model.get(u"CharacterSpacing", element.characterSpacing);
}

// The items go to the text elements in their order. Fields have no items and stay in their place, except those behind
// a text that is removed.
void importElements(RDParagraph& paragraph, const RDModelObject& model, FontManager& fonts)
{
    // Index of the next element to fill. With the elements text A, field F, text B and a single
    // item, the item fills A and position becomes 1. The last skipFields moves it past F to 2, and
    // the final loop removes only B. With two items, the second skips F and fills B, and nothing
    // is removed.
    std::size_t position = 0;
    auto skipFields = [&] {
        while (position < paragraph.getElements().size() && !isA<RDTextElement>(*paragraph.getElements()[position]))
            ++position;
    };
    for (const RDModelObject& item : model.getObject(u"Elements").getItems()) {
        // An item without text takes no position, so the next item goes to the element this one
        // would have had.
        if (!item.hasMember(u"Text"))
            continue;
        skipFields();
        if (position < paragraph.getElements().size()) {
            importElement(static_cast<RDTextElement&>(*paragraph.getElements()[position]), item, fonts);
        } else {
            auto element = std::make_unique<RDTextElement>();
            importElement(*element, item, fonts);
            // After a failure the new element may be only half read, so it is dropped instead of
            // joining the paragraph.
            if (!model.hasFailed())
                paragraph.appendElement(std::move(element));
        }
        ++position;
    }
    skipFields();
    // Runs from the end so that the remaining indexes stay valid. The check for failure matters
    // because a failed read also yields few or no items, and the paragraph would lose its texts
    // for that. A model that lacks the collection without failing does remove them.
    for (std::size_t count = paragraph.getElements().size(); count > position && !model.hasFailed(); --count)
        paragraph.removeElement(*paragraph.getElements()[count - 1]);
}

void importTabStops(RDParagraphFormat& format, const RDModelObject& model)
{
    // A scratch format collects the stops, so that addTabStop works on an empty list and the
    // paragraph keeps its old stops if any read fails. A model without tab stops clears them.
    RDParagraphFormat read;
    for (const RDModelObject& item : model.getObject(u"TabStops").getItems()) {
        RDTabStop stop;
        item.get(u"Position", stop.position);
        stop.alignment = importAlignment(item, vxLeftAlign);
        read.addTabStop(stop);
    }
    if (!model.hasFailed())
        format.tabStops = std::move(read.tabStops);
}

void importParagraph(RDParagraph& paragraph, const RDModelObject& model, FontManager& fonts)
{
    RDParagraphFormat& format = paragraph.format;
    importElements(paragraph, model, fonts);
    importTabStops(format, model);
    format.alignment = importAlignment(model, format.alignment);
    model.get(u"ReadingOrder", format.readingOrder);

    // This object is required: if the model has none, the first read from it fails the exchange
    // with E_FAIL.
    const RDModelObject spacing = model.getObject(u"Format");
    double value = format.lineSpacing.value;
    spacing.get(u"LineSpacing", value);
    // Converting a double outside the target's range is undefined, so the value is limited first.
    // Negative numbers and NaN become 0, 5000000000 becomes 4294967295, and 1.9 is cut to 1. If
    // nothing was read, the old value comes back unchanged.
    format.lineSpacing.value = value > 0 ? static_cast<std::uint32_t>(std::min<double>(value, UINT32_MAX)) : 0;
    spacing.get(u"LineSpacingType", format.lineSpacing.type);
    linkIndents(format.indents, readerOf(spacing));
}

void importContent(RDTextContent& content, const RDModelObject& model, FontManager& fonts)
{
    // Paragraphs are matched by index alone. If the model has one inserted at the front, each
    // existing paragraph takes over the content of its new neighbour, and the last item becomes a
    // new paragraph.
    const std::vector<RDModelObject> items = model.getObject(u"Paragraphs").getItems();
    for (std::size_t index = 0; index < items.size(); ++index) {
        if (index < content.getParagraphs().size()) {
            importParagraph(*content.getParagraphs()[index], items[index], fonts);
            continue;
        }
        auto paragraph = std::make_unique<RDParagraph>();
        importParagraph(*paragraph, items[index], fonts);
        // Filled before it is inserted, so a failed read leaves no partial paragraph in the
        // content.
        if (!model.hasFailed())
            content.insertParagraph(std::move(paragraph));
    }
    // Only a complete list may shorten the content. After a failure, items can be empty although
    // the model has paragraphs.
    while (content.getParagraphs().size() > items.size() && !model.hasFailed())
        content.removeParagraph(content.getParagraphs().size() - 1);
}

// What all report objects have.
void importObject(RDReportObject& object, const RDModelObject& model)
{
    // Place and format are read into copies and set together after the last read, so a failure
    // among them changes none. The copies also supply the values for members that the read leaves
    // alone.
    TwipPoint position = object.getPosition();
    TwipSize size = object.getSize();
    linkPlace(position, size, readerOf(model));
    RDReportObjectFormat format = object.getObjectFormat();
    // An object without a format keeps the present one. The report is needed here, which is why
    // importFromObjectModel checks for it before calling.
    if (const RDModelObject modelFormat = model.getObject(u"Format"))
        importObjectFormat(format, modelFormat, object.getReport()->getFieldManager());
    if (model.hasFailed())
        return;
    object.setPosition(position);
    object.setSize(size);
    object.setObjectFormat(format);
}

} // namespace

plat::HResult exportToObjectModel(const RDTextObject& text, plat::IDispatch* object)
{
    return runExchange(object, plat::E_INVALIDARG, [&](const RDModelObject& model) {
        // An object that can't hold paragraphs is left untouched and the export still returns
        // S_OK. Import answers the same case with E_NOINTERFACE.
        if (!model.hasMember(u"Paragraphs"))
            return;
        model.put(u"MaxNumberOfLines", text.getMaxNumberOfLines());
        const TwipPoint position = text.getPosition();
        const TwipSize size = text.getSize();
        linkPlace(position, size, writerOf(model));
        // An existing format object is filled in place. A new one is put into the model first and
        // filled afterwards.
        exportObjectFormat(text.getObjectFormat(), model.getOrCreateObject(u"Format", modelClasses::objectFormat));
        exportContent(text.getContent(), model);

        const RDModelObject options = model.getOrCreateObject(u"TextOptions", modelClasses::textOptions);
        options.put(u"SuppressIfDuplicated", text.getSuppressIfDuplicated());
        options.put(u"DropBlankFieldParagraphs", text.dropBlankFieldParagraphs);
    });
}

plat::HResult importFromObjectModel(RDTextObject& text, plat::IDispatch* object)
{
    return runExchange(object, plat::E_INVALIDARG, [&](const RDModelObject& model) {
        if (!model.hasMember(u"Paragraphs"))
            return model.fail(plat::E_NOINTERFACE);
        if (!text.getReport())
            return model.fail(plat::E_FAIL);
        importObject(text, model);
        std::uint16_t lines = text.getMaxNumberOfLines();
        model.get(u"MaxNumberOfLines", lines);
        // If the read failed, lines still holds the old number and this sets it again.
        text.setMaxNumberOfLines(lines);
        // Needs no check for an earlier failure: the collection then reads as empty, and
        // importContent neither inserts nor removes anything.
        importContent(text.getContent(), model, text.getReport()->getFontManager());

        if (const RDModelObject options = model.getObject(u"TextOptions")) {
            bool suppresses = text.getSuppressIfDuplicated();
            options.get(u"SuppressIfDuplicated", suppresses);
            text.setSuppressIfDuplicated(suppresses);
            options.get(u"DropBlankFieldParagraphs", text.dropBlankFieldParagraphs);
        }
    });
}
