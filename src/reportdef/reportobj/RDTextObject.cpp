/*
 * Keeps, changes and measures a formatted text with embedded fields. While the section is being
 * formatted, most setters write to m_forRun or to copies of elements in m_elementsForRun, the
 * matching getters look there first, and clearRuntimeOverrides drops both; at other times the
 * setters change m_content. The object is a dependent of its own content, so news about embedded
 * fields arrives in dependeeChanged, which updates the content and tells the report. A text that
 * was stored as a heading is turned into an RDFieldHeadingObject once it is loaded. Labels in a
 * grid let the grid decide about their size first.
 */
#include "reportdef/reportobj/RDTextObject.h"

#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/text/RDScriptTextLayout.h"
#include "reportdef/text/RDTextMeasures.h"

RDTextObject::RDTextObject(RDSection* section)
    : RDReportObject(section)
{
    // Needed for dependeeChanged to hear of changes in embedded fields. The destructor undoes it.
    m_content.addDependent(*this);
}

RDTextObject::RDTextObject(RDSection& section, const KTString& text, const RDFontColour& fontColour)
    : RDTextObject(&section)
{
    m_content.insertParagraph(std::make_unique<RDParagraph>());
    (void)m_content.appendText(text, fontColour); // there is a paragraph
}

// The tie is cut before m_content is destroyed, so that nothing it sends on its way out reaches an
// object that is half gone.
RDTextObject::~RDTextObject() { m_content.removeDependent(*this); }

KTString RDTextObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::textObject); }

KTCode RDTextObject::setSection(RDSection* section)
{
    if (section == getSection())
        return success;
    // The base class goes first; if it refuses, the content stays with the old area pair. Without
    // a new section the content is left as it is.
    TRY(RDReportObject::setSection(section));
    return section ? m_content.moveToAreaPair(section->getAreaPair()) : success;
}

// --- Content

KTString RDTextObject::getText(bool separateParagraphs) const
{
    // An override is returned as it was set, whatever separateParagraphs says, and also when the
    // object has no section.
    if (m_forRun.text)
        return *m_forRun.text;
    return getSection() ? m_content.getText(separateParagraphs) : KTString();
}

RDFontColour RDTextObject::getDefaultFontColour() const
{
    RDReportDefinition* report = getReport();
    // Decided by class, so a heading gets its own default font and colour. Without a report the
    // font is null, but there is still a colour.
    auto kind = isA<RDFieldHeadingObject>(*this) ? RDNewObjectFont::fieldHeading : RDNewObjectFont::text;
    return RDFontColour(report ? findNewObjectFont(report->getFontManager(), kind) : nullptr, getNewObjectColour(kind));
}

KTCode RDTextObject::setText(const KTString& text)
{
    if (!getSection())
        return KTRStoreError(codes::notSupported);
    if (isFormatting()) {
        m_forRun.text = text;
        return success;
    }
    RDParagraphElement* first = m_content.getFirstElement();
    // Copied before anything is removed, since the element they come from may be deleted below.
    const RDFontColour fontColour = first ? first->fontColour : getDefaultFontColour();
    const Twips characterSpacing = first ? first->characterSpacing : 0;

    // Removing from the back keeps the first paragraph and with it the format that the new text
    // takes on.
    while (m_content.getParagraphs().size() > 1)
        m_content.removeParagraph(m_content.getParagraphs().size() - 1);
    if (m_content.getParagraphs().empty())
        m_content.insertParagraph(std::make_unique<RDParagraph>());
    RDParagraph& paragraph = *m_content.getParagraphs().front();
    while (paragraph.getElements().size() > 1)
        paragraph.removeElement(*paragraph.getElements().back());
    // Only a text element is taken out. A field that comes first stays, and the new text is
    // appended behind it.
    if (first && isA<RDTextElement>(*first))
        paragraph.removeElement(*first); // leaves it empty
    return m_content.appendText(text, fontColour, characterSpacing, RDTextContent::LastBreak::isIgnored);
}

// --- Embedded fields

std::vector<RDFieldElement*> RDTextObject::getFieldElements() const
{
    // The pointers belong to m_content and are valid until its elements change. Indexes count
    // fields alone: in a text, a field, a text and a field, index 1 is the last element.
    std::vector<RDFieldElement*> fields;
    for (RDParagraphElement* element : m_content.getElements()) {
        if (auto* field = castTo<RDFieldElement>(element))
            fields.push_back(field);
    }
    return fields;
}

bool RDTextObject::isSingleUseField() const
{
    return std::ranges::any_of(getFieldElements(),
        [](const RDFieldElement* element) { return element->getField() && element->getField()->isSingleUseField(); });
}

std::size_t RDTextObject::countFieldElements() const { return getFieldElements().size(); }

RDFieldElement* RDTextObject::getFieldElement(std::size_t index) const
{
    std::vector<RDFieldElement*> fields = getFieldElements();
    return index < fields.size() ? fields[index] : nullptr;
}

std::optional<RDTextObject::Range> RDTextObject::getFieldElementPosition(const RDFieldElement& field) const
{
    // Adds up the character counts of the elements in front. With 7 characters before a field that
    // counts 3, the range is 7 to 10. Elements are compared by address, so a copy made by
    // getElementToChange is not found.
    std::int32_t start = 0;
    for (const RDParagraphElement* element : m_content.getElements()) {
        const std::int32_t end = start + element->getCharCount();
        if (element == &field)
            return Range {start, end};
        start = end;
    }
    return {};
}

void RDTextObject::addFieldElement(RDFieldDefinition& field, const RDFontColour& fontColour, std::int32_t offset)
{
    m_content.insertFieldAtCharOffset(std::make_unique<RDFieldElement>(&field, fontColour), offset);
}

const RDFieldElement& RDTextObject::getElementInEffect(const RDFieldElement& element) const
{
    auto found = m_elementsForRun.find(&element);
    // The cast is valid because getElementToChange puts only clones of field elements into the
    // map.
    return found == m_elementsForRun.end() ? element : static_cast<const RDFieldElement&>(*found->second);
}

RDFieldElement& RDTextObject::getElementToChange(RDFieldElement& element)
{
    if (!isFormatting())
        return element;
    // The key is the address of the designed element, so callers must pass that one and not a
    // copy. The clone is made at the first change, and later changes add to it.
    std::unique_ptr<RDParagraphElement>& copy = m_elementsForRun[&element];
    if (!copy)
        copy = element.clone();
    return static_cast<RDFieldElement&>(*copy);
}

bool RDTextObject::removeFieldElementAt(std::size_t index)
{
    RDFieldElement* field = getFieldElement(index);
    return field && m_content.removeElement(*field);
}

// --- Font and colour

LogicalFont* RDTextObject::getFont() const
{
    // An override may itself be null, which is not the same as having none.
    if (m_forRun.font)
        return *m_forRun.font;
    const RDParagraphElement* first = m_content.getFirstElement();
    return first ? first->fontColour.getFont() : nullptr;
}

void RDTextObject::setFont(LogicalFont* font)
{
    if (isFormatting()) {
        m_forRun.font = font;
        return;
    }
    for (RDParagraphElement* element : m_content.getElements())
        element->fontColour.setFont(font);
}

std::uint32_t RDTextObject::getTextColour() const
{
    if (m_forRun.textColour)
        return *m_forRun.textColour;
    const RDParagraphElement* first = m_content.getFirstElement();
    return first ? first->fontColour.getColour() : 0;
}

void RDTextObject::setTextColour(std::uint32_t colour)
{
    if (isFormatting()) {
        m_forRun.textColour = colour;
        return;
    }
    for (RDParagraphElement* element : m_content.getElements())
        element->fontColour.setColour(colour);
}

Twips RDTextObject::getCharacterSpacing() const
{
    // Character spacing has no override, so this is the designed value also during formatting.
    const RDParagraphElement* first = m_content.getFirstElement();
    return first ? first->characterSpacing : 0;
}

void RDTextObject::setCharacterSpacing(Twips spacing)
{
    for (RDParagraphElement* element : m_content.getElements())
        element->characterSpacing = spacing;
}

// --- Paragraphs

VXAlignment RDTextObject::getHorizontalAlignment() const
{
    if (m_forRun.horizontalAlignment)
        return *m_forRun.horizontalAlignment;
    auto paragraphs = m_content.getParagraphs();
    const VXAlignment alignment = paragraphs.empty() ? vxLeftAlign : paragraphs.front()->format.alignment;
    // Callers never get the default alignment from the design: it is reported as left, just like a
    // text without paragraphs.
    return alignment == vxDefaultAlign ? vxLeftAlign : alignment;
}

void RDTextObject::setHorizontalAlignment(VXAlignment alignment)
{
    if (isFormatting())
        m_forRun.horizontalAlignment = alignment;
    else
        setProperties({.alignment = alignment});
}

bool RDTextObject::setProperties(const RDParagraphProperties& properties)
{
    bool hasChanged = false;
    for (const std::unique_ptr<RDParagraph>& paragraph : m_content.getParagraphs())
        hasChanged |= properties.applyTo(paragraph->format);
    return hasChanged;
}

// --- Options

void RDTextObject::setSuppressIfDuplicated(bool suppresses)
{
    // An override of false differs from no override: with true in the design, the getter returns
    // false until the overrides are cleared.
    if (isFormatting())
        m_forRun.suppressIfDuplicated = suppresses;
    else
        m_suppressIfDuplicated = suppresses;
}

void RDTextObject::setMaxNumberOfLines(std::uint16_t count)
{
    // Here 0 is a value too: a designed limit of 3 with an override of 0 means no limit for the
    // run.
    if (isFormatting())
        m_forRun.maxNumberOfLines = count;
    else
        m_maxNumberOfLines = count;
}

bool RDTextObject::hasRuntimeState() const
{
    // The comparison covers each member of ForRun, also ones added later. The copied elements are
    // kept outside it and need their own check.
    return RDReportObject::hasRuntimeState() || m_forRun != ForRun() || !m_elementsForRun.empty();
}

void RDTextObject::clearRuntimeOverrides()
{
    m_forRun = {};
    m_elementsForRun.clear();
    RDReportObject::clearRuntimeOverrides();
}

// --- Measures

std::optional<TwipSize> RDTextObject::getPreferredSize() const
{
    // An estimate for one line in the default font, not in the fonts of the elements: 10
    // characters of average width 120 give 1200.
    LogicalFont* font = getDefaultFontColour().getFont();
    if (!font)
        return {};
    const std::int64_t width = std::int64_t {getText().getCharCount()} * font->getAverageWidth();
    return TwipSize {toTwips(width), font->getHeight()};
}

// Lines are broken only where the section ends.
std::optional<TwipSize> RDTextObject::getFittingSize() const
{
    // Each paragraph is first taken as one unbroken line, so the width is that of the widest and
    // the height is the sum. Widths of 900 and 1400 with line heights of 240 and 300 give 1400 by
    // 540.
    TwipSize size;
    const bool isOneLine = m_content.getParagraphs().size() == 1; // which needs no space below it
    for (const std::unique_ptr<RDParagraph>& paragraph : m_content.getParagraphs()) {
        std::int64_t width = getIndentSum(paragraph->format.indents, /*isFirstLine*/ true);
        Twips ascent = 0;
        Twips descent = 0;
        for (const std::unique_ptr<RDParagraphElement>& element : paragraph->getElements()) {
            const LogicalFont* font = element->fontColour.getFont();
            // One element without a font makes the whole text unmeasurable, and there is no
            // partial answer.
            if (!font)
                return {};
            const auto* field = castTo<RDFieldElement>(element.get());
            // A field is measured by its definition and format, since its value isn't known here.
            // For other elements a spacing other than 0 replaces the widths of the font: 8
            // characters at 150 take 1200.
            if (field && field->getField())
                width += measureField(*field->getField(), field->fieldFormat.get(), *font).width;
            else if (element->characterSpacing != 0)
                width += std::int64_t {element->getCharCount()} * element->characterSpacing;
            else
                width += font->getWidth(element->getText());
            ascent = std::max(ascent, font->getAscent());
            // With a descent of 50 and a line spacing of 30, a single paragraph counts 50, but
            // each of several counts 80.
            descent = std::max(descent, font->getDescent() + (isOneLine ? 0 : font->getLineSpacing()));
        }
        size.width = std::max(size.width, toTwips(width));
        size.height =
            toTwips(std::int64_t {size.height} + getLineHeight(paragraph->format.lineSpacing, ascent + descent));
    }
    const bool isRotated = getObjectFormat()->textRotation != 0;
    // 0 stands for no limit, as for a rotated text or one without a section. An object that starts
    // beyond the section's edge gives a negative number, which the next check leaves out as well.
    const Twips available = getSection() && !isRotated ? getSection()->getWidth() - getPosition().x : 0;
    if (available > 0 && size.width > available) {
        RDScriptTextLayout lines;
        // In a section 10000 wide, an object at 7000 has 3000 left. A text of 4200 is then broken
        // at 3000 and takes its height from these lines.
        lines.format(m_content, available);
        size = {available, lines.getHeight()};
    }
    // All measures were taken along the lines, which run along the height of a rotated object.
    return isRotated ? TwipSize {size.height, size.width} : size;
}

RDScriptTextLayout RDTextObject::layOut() const
{
    const bool isRotated = getObjectFormat()->textRotation != 0;
    // Lines of a rotated text run along the height, so height and width swap roles here and in the
    // check below.
    const Twips width = isRotated ? getHeight() : getWidth();
    RDScriptTextLayout lines;
    lines.format(m_content, width);
    if (!getObjectFormat()->canGrow && lines.isWithinFirstLine(isRotated ? getWidth() : getHeight()))
        lines.reformat(width, RDTextWrap::characters);
    return lines;
}

std::optional<Twips> RDTextObject::getBaseline() const
{
    // An ascent of 0 means that the layout has no line to go by, and the default font stands in.
    if (const Twips ascent = layOut().getFirstLineAscent(); ascent > 0)
        return ascent;
    LogicalFont* font = getDefaultFontColour().getFont();
    return font ? std::optional(font->getAscent()) : std::nullopt;
}

// --- Fields that change

void RDTextObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDReportObject::visitConditionFormulas(visit);
    m_content.visitFields(visit);
}

void RDTextObject::sendChange()
{
    if (RDReportDefinition* report = getReport())
        report->sendChangeHint(RDChange::objectChanged, {.object = this});
}

void RDTextObject::applySystemDefaultFormats()
{
    bool hasChanged = false;
    for (RDFieldElement* element : getFieldElements())
        hasChanged |= element->applySystemDefaultFormat();
    // One message for the whole object, however many of its fields changed, and none if nothing
    // did.
    if (hasChanged)
        sendChange();
}

void RDTextObject::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // Only the content wraps its news in ElementChanged; what other senders report is left to the
    // base class.
    if (&sender != &m_content) {
        RDReportObject::dependeeChanged(sender, change);
        return;
    }
    const auto* changed = change.as<ElementChanged>();
    if (!changed || !getSection())
        return;
    // The code of the wrapped change decides. An element whose field goes away is removed, a
    // renamed field leaves the content as it is but is still reported, and other changes end here
    // without a message.
    const KTChange::Code code = changed->change.code;
    if (code == KTChange::goingAway || code == KTChange::fieldRemoved)
        m_content.removeElement(changed->element);
    else if (code != KTChange::renamed)
        return;
    sendChange();
}

// --- Headings

RDFieldHeadingObject::RDFieldHeadingObject(RDTextObject&& loaded)
{
    // Takes the base class's state; the lines below take that of the text. An option added to
    // RDTextObject must be added here too, or headings lose it on loading. The loading mark isn't
    // needed any more, since the object type now says that this is a heading.
    loaded.handOverTo(*this);
    m_content.takeParagraphs(loaded.m_content);
    m_suppressIfDuplicated = loaded.m_suppressIfDuplicated;
    dropBlankFieldParagraphs = loaded.dropBlankFieldParagraphs;
    m_maxNumberOfLines = loaded.m_maxNumberOfLines;
    m_reserved = loaded.m_reserved;
    m_headedFieldName = std::move(loaded.m_headedFieldName);
}

std::unique_ptr<RDReportObject> RDTextObject::replaceAfterLoading()
{
    // The new heading empties this object, so the caller must go on with the heading alone.
    return m_isLoadedHeading ? std::make_unique<RDFieldHeadingObject>(std::move(*this)) : nullptr;
}

KTString RDFieldHeadingObject::getToolTipText() const { return KTString::fromStringTable(codes::fieldHeading); }

RDFieldHeadingObject* findHeadingFor(RDReportDefinition& report, const KTString& fieldObjectName)
{
    // Headings that belong to no field have an empty name too, and without this check one of them
    // would be found.
    if (fieldObjectName.isEmpty())
        return nullptr;
    for (RDFieldHeadingObject* heading : report.getObjects<RDFieldHeadingObject>()) {
        if (heading->getHeadedFieldName() == fieldObjectName)
            return heading;
    }
    return nullptr;
}

// Only a reference is kept, so the grid must outlive its labels.
RDTextObjectInCrossTab::RDTextObjectInCrossTab(RDReportObject& grid)
    : m_grid(grid)
{
}

void RDTextObjectInCrossTab::setSize(TwipSize size)
{
    // The label sets its own size only when the grid hasn't taken care of it. During formatting
    // the grid isn't asked at all, so the order of the two conditions matters.
    if (isFormatting() || !m_grid.resizeObject(*this, size))
        RDTextObject::setSize(size);
}
