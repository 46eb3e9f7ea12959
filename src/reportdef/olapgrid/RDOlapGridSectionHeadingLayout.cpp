// How the labels of an OLAP grid flow into lines.

#include "reportdef/grid/RDGridAxis.h"
#include "reportdef/olapgrid/RDOlapGridSectionHeadingObject.h"

namespace {

// Labels are set side by side, each with its border, and a new line starts where the next one
// would pass the wrap width. layoutLines decides the lines and then has positionLines place them
// and set the height. Sums are made in RDGridLength and turned back with toTwips. Whoever changes
// the width must set m_wrapWidth as well before the next layout, as resizeBy does.
TwipSize getSizeWithBorder(const RDReportObject& object)
{
    const TwipRect rect = object.getRectWithBorder();
    return {rect.width(), rect.height()};
}

RDGridLength getSideBorders(const RDReportObject& object)
{
    return RDGridLength {getSizeWithBorder(object).width} - object.getWidth();
}

// Places an object so that its border begins at that point of the grid.
void placeWithBorder(RDReportObject& object, RDGridLength x, RDGridLength y)
{
    const Twips leftBorder = object.getRect().left - object.getRectWithBorder().left;
    object.setPosition({toTwips(x + leftBorder), toTwips(y + object.getTopBorderExtent())});
}

void growBy(RDReportObject& object, TwipSize growth)
{
    // A side stops at zero: 300 with a growth of -500 gives 0.
    auto add = [](RDGridLength length, Twips more) { return toTwips(std::max<RDGridLength>(length + more, 0)); };
    object.setSize({add(object.getWidth(), growth.width), add(object.getHeight(), growth.height)});
}

} // namespace

TwipSize RDOlapGridSectionHeadingObject::getRoom() const
{
    if (!isShown())
        return {};
    const TwipSize size = getSizeWithBorder(*this);
    return m_settings.layoutMode == LayoutMode::above ? TwipSize {0, size.height} : TwipSize {size.width, 0};
}

void RDOlapGridSectionHeadingObject::fitWidth()
{
    for (const auto& element : m_elements) {
        // The width only ever grows here. A label of 1500 with gaps of 100 needs 1700.
        const RDGridLength needed =
            getSizeWithBorder(*element->label).width + RDGridLength {2} * m_settings.horizontalGap;
        setWidth(std::max(getWidth(), toTwips(needed)));
    }
}

void RDOlapGridSectionHeadingObject::layoutLines()
{
    m_lines.clear();
    if (!isShown())
        return setSize({});

    const RDGridLength gap = m_settings.horizontalGap;
    for (const auto& element : m_elements) {
        RDTextObject& label = *element->label;
        // A label is narrowed but not widened: in a width of 1700 with gaps of 100 and side
        // borders of 40, it may take 1460.
        const RDGridLength widest = std::max<RDGridLength>(getWidth() - 2 * gap - getSideBorders(label), 0);
        label.setWidth(std::min(label.getWidth(), toTwips(widest)));
        const TwipSize size = getSizeWithBorder(label);
        // A line starts with its closing gap. With gaps of 100, two labels of 800 make 1000 and
        // then 1900, so a wrap width of 1800 puts the second on a new line.
        if (m_lines.empty() || m_lines.back().width + gap + size.width > m_wrapWidth)
            m_lines.emplace_back().width = m_settings.horizontalGap;
        RDSectHeadLine& line = m_lines.back();
        line.elements.push_back(element.get());
        line.width = toTwips(line.width + gap + size.width);
        line.height = std::max(line.height, size.height);
    }
    // A single line pulls the object and the wrap width to its own width. The same labels fit
    // again next time, because only a greater width wraps.
    if (m_lines.size() == 1)
        setWidth(m_wrapWidth = m_lines.front().width);
    positionLines();
}

// Also sets the object's height.
void RDOlapGridSectionHeadingObject::positionLines()
{
    placeWithBorder(*this, 0, 0);
    const Twips left = getRect().left - getRectWithBorder().left;
    RDGridLength y = getTopBorderExtent();
    for (RDSectHeadLine& line : m_lines) {
        y += m_settings.verticalGap;
        line.position = {left, toTwips(y)};
        RDGridLength x = left;
        for (const RDSectHeadElement* element : line.elements) {
            x += m_settings.horizontalGap;
            placeWithBorder(*element->label, x, y);
            x += getSizeWithBorder(*element->label).width;
        }
        y += line.height;
    }
    // With a top border of 20, gaps of 100 and one line of 300, y ends at 420 and the height is
    // 500.
    setHeight(toTwips(y + m_settings.verticalGap - getTopBorderExtent()));
}

// The object grows and shrinks with its label if it has only one.
void RDOlapGridSectionHeadingObject::resizeBy(RDReportObject& target, TwipSize growth)
{
    auto resizeOwn = [&] {
        growBy(*this, growth);
        fitWidth();
        m_wrapWidth = getWidth();
    };
    // The object grows before its only label, or the layout would cut the label back. It shrinks
    // after the label, or fitWidth would hold it at the old width.
    const bool isOnlyLabel = m_elements.size() == 1 && &target != this;
    if (&target == this || (isOnlyLabel && growth.width > 0))
        resizeOwn();
    if (&target != this)
        growBy(target, growth); // the layout narrows it again if it is too wide
    if (isOnlyLabel && growth.width < 0)
        resizeOwn();
    layoutLines();
}
