// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/KTPort.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/paragraphs/RDParagraphElement.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDArea.h"
#include "reportdef/reportobj/sections/RDGuideline.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

// Returns false and changes nothing when either index is out of range.
bool RDFieldObject::swapHighlightingItems(std::size_t first, std::size_t second)
{
    if (first >= m_highlighting.size() || second >= m_highlighting.size())
        return false;
    m_highlighting[first].swap(m_highlighting[second]);
    // The order of the items has changed, so what is built from them has to follow.
    rebuildHighlighting();
    return true;
}

bool RDReportObject::isSuppressibleInShownArea() const
{
    RDSection* section = getSection();
    // An object outside any section gives false, as does one whose area isn't shown, whatever its
    // own formula allows.
    return section && section->getAreaOptions()->showArea && isSuppressibleByFormula();
}

// The range counts characters from the start of the whole text, and its end is exclusive. An index
// past the last paragraph gives no range.
std::optional<RDTextObject::Range> RDTextObject::getParagraphRange(std::size_t index) const
{
    auto paragraphs = m_content.getParagraphs();
    if (index >= paragraphs.size())
        return {};
    Range range {0, 0};
    // Each paragraph begins where the one before it ends. With lengths 5 and 3, index 1 goes
    // through {0, 5} to {5, 8}.
    for (std::size_t i = 0; i <= index; ++i)
        range = {range.end, range.end + paragraphs[i]->getCharCount()};
    return range;
}

// The first element supplies all values, and each later one removes those in which it differs. No
// result means a text without elements, while an empty member means that the elements disagree.
std::optional<RDCommonFont> RDTextObject::getCommonFont() const
{
    std::optional<RDCommonFont> common;
    for (const RDParagraphElement* element : m_content.getElements()) {
        LogicalFont* font = element->fontColour.getFont();
        // An element without a font takes part with a default description.
        const KTFontDesc description = font ? font->getFontDesc() : KTFontDesc();
        if (!common) {
            common = {description, element->fontColour.getColour(), element->characterSpacing};
            continue;
        }
        common->font.intersectWith(description);
        // Once reset, the colour stays empty, because later elements can only clear it.
        if (common->colour != element->fontColour.getColour())
            common->colour.reset();
        if (common->characterSpacing != element->characterSpacing)
            common->characterSpacing.reset();
    }
    return common;
}

RDParagraphProperties RDTextObject::getCommonProperties() const
{
    RDParagraphProperties common;
    for (const std::unique_ptr<RDParagraph>& paragraph : m_content.getParagraphs()) {
        const RDParagraphProperties own = RDParagraphProperties::of(paragraph->format);
        // This compares the addresses of the paragraphs, so it holds for the first one only.
        // Starting from the defaults instead would lose values that all paragraphs share but that
        // differ from the defaults. A text without paragraphs returns the defaults.
        if (paragraph == m_content.getParagraphs().front())
            common = own;
        else
            common.keepCommon(own);
    }
    return common;
}

// Draws the whole scaled picture, shifted so that its cropped left and top edges fall outside the
// rectangle, and lets the clip cut off the rest.
void RDOleObject::drawItem(KTPort& port, const TwipRect& rect) const
{
    if (!m_item)
        return;
    const KTPictureFormat& format = getPictureFormat();
    const TwipSize natural = getPreferredSize().value_or(scaledExtent({rect.width(), rect.height()}, format));
    // The product is formed in 64 bits, and half of the divisor is added to round to the nearest
    // twip. Limiting the result to a quarter of the 32-bit range leaves room for the offsets
    // below.
    auto scaled = [](std::int64_t length, std::int32_t scale) {
        constexpr std::int64_t whole = KTPictureFormat::naturalScale;
        return static_cast<Twips>(
            std::clamp<std::int64_t>((length * scale + whole / 2) / whole, -INT32_MAX / 4, INT32_MAX / 4));
    };
    TwipRect whole {0, 0, scaled(natural.width, format.scaleX), scaled(natural.height, format.scaleY)};
    // The crop is scaled like the picture itself. With rect.left at 1000 and a scaled crop of 200,
    // the picture begins at 800 and the clip hides its first 200 twips.
    whole = whole.offsetBy(rect.left, rect.top)
                .offsetBy(-scaled(format.cropLeft, format.scaleX), -scaled(format.cropTop, format.scaleY));

    // Saving and restoring the port keeps the narrowed clip from affecting what is drawn next.
    port.save();
    port.intersectClipRect(rect);
    m_item->draw(port, whole);
    port.restore();
}

KTCode RDOleObject::storePresentation(KTRecordArchive& archive) const
{
    const plat::OleObject* object = m_item ? m_item->getObject() : nullptr;
    std::vector<std::byte> bitmap = object ? object->getData(plat::DataFormat::packedBitmap) : std::vector<std::byte>();
    // A missing item, a missing object and an object without bitmap data all end here, before
    // anything is written.
    if (bitmap.empty())
        return KTRStoreError(codes::notSupported);
    return archive.storeBlock(bitmap.data(), bitmap.size());
}

HResult RDOleObject::setFormattingObject(IUnknown* object)
{
    // Outside formatting the call is refused, and the object set earlier stays.
    if (!isFormatting())
        return plat::E_FAIL;
    m_formattingObject = object;
    return plat::S_OK;
}

// Counts from 0, and only the sections that don't underlay the following ones. Whether a section
// is suppressed plays no part.
RDSection* RDArea::getNthVisibleSection(std::size_t index) const
{
    for (const auto& section : m_sections) {
        // The index is lowered only for sections that count, since the right side isn't evaluated
        // for the others. With index 1 the first counted section brings it to 0 and the second is
        // returned.
        if (!section->getSectionOptions()->underlaySection && index-- == 0)
            return section.get();
    }
    return nullptr;
}

// Only raises the height. Lines and boxes are passed over, as their lower end may lie in another
// section.
void RDSection::growToObjects()
{
    for (const auto& object : m_objects) {
        // The height is read again for each object, so bottoms of 500 and 400 in a section of 300
        // leave it at 500.
        if (const Twips bottom = object->getRectWithBorder().bottom;
            !isA<RDDrawingObject>(*object) && bottom > getHeight())
            setHeightValue(bottom);
    }
}

// Lines, boxes and all other objects are drawn in separate passes, so one step passes the next object of the same sort.
std::optional<std::size_t> RDSection::moveObjectInDrawingOrder(RDReportObject& object, OrderMove move)
{
    // The result is the new index, or nothing when the object isn't in this section or has no
    // neighbour of its sort in that direction.
    std::optional<std::size_t> index = indexOfObject(object);
    if (!index)
        return {};
    if (move == OrderMove::toFront || move == OrderMove::toBack) {
        index = move == OrderMove::toFront ? m_objects.size() - 1 : 0;
    } else {
        // The two tests together form three sorts: lines, boxes and everything else. In the order
        // line, box, line, a step forward takes the first line from 0 past the box to 2.
        auto isAlike = [&](const RDReportObject& other) {
            return isA<RDLineObject>(other) == isA<RDLineObject>(object)
                && isA<RDBoxObject>(other) == isA<RDBoxObject>(object);
        };
        do {
            index = move == OrderMove::forward ? *index + 1 : *index - 1; // wraps around below 0
            // One comparison covers both ends, because stepping below 0 gives the largest index.
            if (*index >= m_objects.size())
                return {};
        } while (!isAlike(*m_objects[*index]));
    }
    moveObjectToIndex(object, *index);
    return index;
}

// Runs the general visit of the condition formulas and checks whether it collected any field. The
// settings narrow the visit to print-time formulas, so false doesn't mean that there are no
// condition formulas at all.
bool RDReportObject::hasConditionFormulas() const
{
    RDFieldVisit visit;
    visit.onlyPrintTimeFormulas = true;
    visit.throughSummaries = true;
    visit.withFormattingFormulas = true;
    visitConditionFormulas(visit);
    return !visit.fields.empty();
}

bool RDArea::hasObject(KTClassTest test) const
{
    return std::ranges::any_of(m_sections, [=](const auto& section) { return section->hasObject(test); });
}

void RDArea::setConditionFormula(RDFormattingKind kind, RDFormulaFieldDefinition* formula)
{
    options.setConditionFormula(formula, kind);
}

std::vector<RDReportObject*> RDGuideline::collectObjects() const
{
    // A guideline that belongs to a section concerns that section's objects alone; any other runs
    // through all sections of the report. Without a report the result is empty.
    if (RDSection* section = getSection())
        return getObjectsOf({&section, 1});
    const RDReportDefinition* report = ruler.getReport();
    return report ? getObjectsOf(report->getSections()) : std::vector<RDReportObject*>();
}

void RDSection::setConditionFormula(RDFormattingKind kind, RDFormulaFieldDefinition* formula)
{
    // The options to write to are chosen by getOptionsToChange, whereas an area writes to its own
    // options directly.
    getOptionsToChange().setConditionFormula(formula, kind);
}

void RDSection::moveObjectToIndex(RDReportObject& object, std::size_t index)
{
    // The index applies to the list without the object. Moving A to 2 in A, B, C first leaves B, C
    // and then gives B, C, A. The local pointer owns the object in between, and an object of
    // another section isn't moved.
    if (std::unique_ptr<RDReportObject> removed = removeObject(object))
        addObject(std::move(removed), index);
}

// An object without links counts as valid.
bool RDSubreportPromptingVarLinkObject::isValid() const
{
    return std::ranges::all_of(m_items, [](const auto& item) { return item->isComplete(); });
}

// The delegated constructor places the copy in the same section as the source, with the same
// format and adornment.
RDReportObject::RDReportObject(const RDReportObject& source)
    : RDReportObject(source.getSection(), &source.m_objectFormat, &source.m_adornment)
{
    m_size = source.m_size;
    m_frame = source.m_frame;
    // The copy has a container reference of its own, so only the position is carried over.
    if (m_container)
        m_container->setPosition(source.m_container->getPosition());
    // The hyperlink data is built anew because it is bound to its object, which here is the copy.
    if (source.m_hyperlink)
        m_hyperlink = std::make_unique<RDHyperlinkInfo>(*this, *source.m_hyperlink);
}

RDGraphicObject::RDGraphicObject(const RDGraphicObject& source)
    : RDReportObject(source)
    , m_pictureFormat(source.m_pictureFormat)
    , m_graphicOption(source.m_graphicOption)
{
}

// The definition comes from the caller and not from the source, so the caller decides whether both
// objects share one.
RDAnalysisObject::RDAnalysisObject(
    const RDAnalysisObject& source, std::shared_ptr<RDAnalysisObjectDefinition> definition)
    : RDGraphicObject(source)
    , m_definition(std::move(definition))
{
}

std::uint16_t RDAnalysisObject::getGroupLevel() const
{
    // Without an area pair there is no group to refer to, which noLevel expresses.
    return m_areaPair ? m_areaPair->getGroupLevel() : RDAreaPair::noLevel;
}
