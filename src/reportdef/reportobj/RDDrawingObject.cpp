/*
 * Implements lines and boxes, which run from their position to an end point that may lie in
 * another section. The object and its end section know each other, and setEndSection keeps both
 * sides in step. After loading, the end section is at first only an index; finishLoading turns it
 * into a pointer, puts the ends in order and then derives the size from them. That order matters,
 * because the later steps use the end section and the corrected ends.
 */
#include "reportdef/reportobj/RDDrawingObject.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDSection.h"

RDDrawingObject::RDDrawingObject(RDSection& section, const Shape& shape)
    : RDReportObject(&section)
    , endPoint(shape.end)
    , extendsToBottomOfSection(shape.extendsToBottomOfSection)
{
    RDAdornmentTypeInstance& border = m_adornment.change();
    border.gapEnabled = false;
    border.lineWidth = shape.lineWidth;
    border.borderColour = shape.lineColour;
    // Without a given end section the object ends where it begins. The test for its own section
    // below relies on this.
    setEndSection(shape.endSection ? shape.endSection : &section);
    setPosition(shape.start);
    // The width is the distance from the position to the end point, so both must be set by now.
    measureWidth();
    if (endsInOwnSection())
        measureHeight(); // as after loading: hosts move the edges by it
}

// The end section keeps plain pointers to this object, which must not outlive it.
RDDrawingObject::~RDDrawingObject() { RDDrawingObject::setEndSection(nullptr); }

KTString RDDrawingObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::drawingObject); }

// Edits a copy of the adornment and passes the result to setAdornment, instead of writing to the
// member in place.
void RDDrawingObject::changeBorder(const std::function<void(RDAdornmentTypeInstance&)>& change)
{
    RDAdornmentType border = getAdornment();
    change(border.change());
    setAdornment(border);
}

// --- The end section

void RDDrawingObject::setEndSection(RDSection* section)
{
    // Returning here keeps the object from being registered twice with the same section.
    if (section == m_endSection)
        return;
    if (section) {
        section->addDependent(*this);
        section->addEndingObject(*this);
    }
    if (m_endSection) {
        m_endSection->removeDependent(*this);
        m_endSection->removeEndingObject(*this);
    }
    m_endSection = section;
    // The index serves only until a section is known, so a loaded number must not survive this.
    m_endSectionIndex = -1;
}

void RDDrawingObject::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The section is being destroyed, so the pointer is dropped without signing off from it.
    // Notices from other senders, and other changes of the end section, go to the base class.
    if (change.code == KTChange::goingAway && &sender == m_endSection) {
        m_endSection = nullptr; // together with its list
        m_endSectionIndex = -1;
    } else {
        RDReportObject::dependeeChanged(sender, change);
    }
}

// Succeeds only with both the own section and the end section present, which the ordering
// functions need. An end section that is already set is kept.
KTCode RDDrawingObject::resolveEndSection()
{
    RDSection* own = getSection();
    if (!own)
        return KTRStoreError(codes::notSupported);
    if (m_endSection)
        return success;
    endPoint = {limitReach(endPoint.x), limitReach(endPoint.y)}; // from a file
    RDSection* end = own;
    // Index 0, a negative one and one past the last section all fall back to the own section. With
    // 5 sections, only 1 to 4 select another entry.
    if (RDReportDefinition* report = own->getReport(); report && m_endSectionIndex > 0) {
        const std::span<RDSection* const> sections = report->getSections();
        if (static_cast<std::size_t>(m_endSectionIndex) < sections.size())
            end = sections[static_cast<std::size_t>(m_endSectionIndex)];
    }
    setEndSection(end);
    return success;
}

// Looks the section up at each call, so the number stays right when sections are added or moved.
// Without a report it returns the index kept from loading, or -1 once a section has been set.
std::int16_t RDDrawingObject::getEndSectionIndex() const
{
    RDReportDefinition* report = m_endSection ? m_endSection->getReport() : nullptr;
    if (!report)
        return m_endSectionIndex;
    const std::span<RDSection* const> sections = report->getSections();
    auto found = std::ranges::find(sections, m_endSection);
    return found == sections.end() ? std::int16_t {-1} : static_cast<std::int16_t>(found - sections.begin());
}

// --- Ends in order

void RDDrawingObject::orderHorizontally()
{
    const Twips left = getPosition().x;
    // Exchanges the two ends, so a position of 500 with an end at 200 becomes 200 with an end at
    // 500.
    if (endPoint.x < left) {
        setLeft(endPoint.x);
        endPoint.x = left;
    }
}

void RDDrawingObject::orderVertically()
{
    Twips top = getPosition().y;
    // The ends can be compared only within one section, since each y counts from the top of its
    // own section. After the swap, top holds the new upper edge: 700 and 300 become top 300 and
    // end 700.
    if (endsInOwnSection() && endPoint.y < top) {
        setTop(endPoint.y);
        std::swap(endPoint.y, top);
    }
    const Twips height = getSection()->getHeight();
    // In a section 400 high, a top of 300 passes and the end stays at 700. A top of 450 goes on
    // and is lowered to 400, and so is the end.
    if (endsInOwnSection() && top <= height)
        return; // the section may still grow to the end
    setTop(std::min(top, height));
    // Here the end is limited by the height of the section in which it lies, which may differ from
    // the one above.
    endPoint.y = std::min(endPoint.y, m_endSection->getHeight());
}

void RDDrawingObject::measureWidth() { setWidth(toTwips(std::int64_t {endPoint.x} - getPosition().x)); }

// Meaningful only when both ends lie in the same section, which the callers check first.
void RDDrawingObject::measureHeight() { setHeight(toTwips(std::int64_t {endPoint.y} - getPosition().y)); }

// --- Lines

RDLineObject::RDLineObject(RDSection& section, const Shape& shape)
    : RDDrawingObject(section, shape)
    , m_isHorizontal(endsInOwnSection() && shape.start.y == shape.end.y)
{
    // The orientation is already set by the initializer, and setLineStyle needs it to choose the
    // side. Ends with equal y in different sections still make a vertical line.
    setLineStyle(shape.lineStyle);
    m_adornment.change().placement = RDAdornmentTypeInstance::Placement::outsideExchanged;
    getName(); // assigns the default name
}

// A line is drawn as one side of a border: the top one when horizontal, the left one when
// vertical.
VXLineStyle RDLineObject::getLineStyle() const
{
    return m_isHorizontal ? getAdornment()->topLineStyle : getAdornment()->leftLineStyle;
}

void RDLineObject::setLineStyle(VXLineStyle style)
{
    changeBorder([&](RDAdornmentTypeInstance& border) {
        (m_isHorizontal ? border.topLineStyle : border.leftLineStyle) = style;
    });
}

KTCode RDLineObject::finishLoading()
{
    TRY(resolveEndSection());
    // A horizontal line can't leave its section, so a different end section or y from the file is
    // overridden by those of the start.
    if (m_isHorizontal) {
        endPoint.y = getPosition().y;
        setEndSection(getSection());
        orderHorizontally();
        measureWidth();
        return success;
    }
    // A vertical line takes the x of its start, whatever the file says about its end.
    endPoint.x = getPosition().x;
    orderVertically();
    if (endsInOwnSection())
        measureHeight();
    return success;
}

// --- Boxes

RDBoxObject::RDBoxObject(RDSection& section, const Shape& shape, const Style& style)
    : RDDrawingObject(section, shape)
    , closesAtPageBreak(style.closesAtPageBreak)
{
    setLineStyle(shape.lineStyle);
    RDAdornmentTypeInstance& border = m_adornment.change();
    border.placement = RDAdornmentTypeInstance::Placement::inside;
    border.hasDropShadow = style.hasDropShadow;
    border.fillStyle = RDAdornmentTypeInstance::FillStyle::solid;
    border.backgroundColour = style.fillColour;
    getName(); // assigns the default name
}

// The left side answers for all four, as setLineStyle sets them alike.
VXLineStyle RDBoxObject::getLineStyle() const { return getAdornment()->leftLineStyle; }

void RDBoxObject::setLineStyle(VXLineStyle style)
{
    changeBorder([&](RDAdornmentTypeInstance& border) {
        border.leftLineStyle = border.rightLineStyle = border.topLineStyle = border.bottomLineStyle = style;
    });
}

KTCode RDBoxObject::finishLoading()
{
    TRY(resolveEndSection());
    orderHorizontally();
    orderVertically();
    // A box that ends in another section isn't measured here, because its end point counts from
    // the top of that section.
    if (endsInOwnSection()) {
        measureWidth();
        measureHeight();
    }
    return success;
}

// --- Records

KTRecordLayout RDDrawingObject::layout()
{
    // A pointer to the end section can't be stored, so the record holds its index in report order,
    // which waits for resolveEndSection after loading.
    static constexpr KTRecordField fields[] = {
        baseRecord<RDDrawingObject, RDReportObject>("object"),
        exchanged<&RDDrawingObject::getEndSectionIndex, &RDDrawingObject::setEndSectionIndex>("endSection"),
        stored<&RDDrawingObject::endPoint>("end"),
        stored<&RDDrawingObject::extendsToBottomOfSection>("extendsToBottomOfSection"),
    };
    return {.type = RecordType::drawingObject, .level = 1, .fields = fields};
}

KTRecordLayout RDLineObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDLineObject, RDDrawingObject>("drawing"),
        stored<&RDLineObject::m_isHorizontal>("isHorizontal"),
    };
    return objectLayout(RecordType::lineObject, 1, fields, RecordType::endOfLineObject);
}

KTRecordLayout RDBoxObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDBoxObject, RDDrawingObject>("drawing"),
        stored<&RDBoxObject::closesAtPageBreak>("closesAtPageBreak"),
    };
    return objectLayout(RecordType::boxObject, 1, fields, RecordType::endOfBoxObject);
}

// The record for pages describes the line by its bounds and orientation, without the end point and
// end section of the definition.
std::optional<KTRecordLayout> RDLineObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        flagBits<RDLineObject, &RDLineObject::m_isHorizontal>("isHorizontal"),
        written<&RDLineObject::getPageName>("name"),
    };
    return KTRecordLayout {.type = PageRecordType::lineObject, .version = 0x0550, .level = 2, .fields = fields};
}

// As for lines, the bounds replace the end point, and the flag for page breaks takes the place of
// the orientation.
std::optional<KTRecordLayout> RDBoxObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        flagBits<RDBoxObject, &RDBoxObject::closesAtPageBreak>("closesAtPageBreak"),
        written<&RDBoxObject::getPageName>("name"),
    };
    return KTRecordLayout {.type = PageRecordType::boxObject, .version = 0x0550, .level = 2, .fields = fields};
}
