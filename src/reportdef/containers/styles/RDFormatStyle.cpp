/*
 * Gives a report the borders, colours, fonts and lines of its format style. applyFormatStyle
 * clears the old lines and boxes, makes guideline rows in the sections and, if the report accepts
 * a style, runs a Styler, whose steps share the report definition and depend on their order.
 * Title, captions and group names come first, since they need their final font and border before
 * anything is arranged. The layout is then reset, lines across the page are drawn at the rows of
 * the new layout, and a last arrangement follows. Places are found through rows, so the guidelines
 * must last until then.
 */
#include "reportdef/containers/styles/RDFormatStyle.h"

#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/drawing/FontManager.h"
#include "messages/document.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/containers/styles/RDStyleLayout.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

namespace {

// 0x00BBGGRR
enum Colour : std::uint32_t {
    black = 0,
    maroon = 0x80,
    red = 0xFF,
    // Only the blue byte is set, and to just 8 of 255, so a line in this colour looks almost
    // black.
    darkestBlue = 0x080000,
    navy = 0x800000,
    teal = 0x808000,
    silver = 0xC0C0C0,
};

// The border and text colour that a style gives to one object.
struct Look {
    RDAdornmentTypeInstance border;
    std::uint32_t textColour = black;

    // Changes line styles and the shadow but no colour, so setColours may come before or after it.
    void setShadowedBox(VXLineStyle line)
    {
        border.leftLineStyle = border.rightLineStyle = border.topLineStyle = border.bottomLineStyle = line;
        border.hasDropShadow = true;
    }
    // Sets no line styles, so a style that only shades shows through its fill and shadow.
    void setShaded()
    {
        border.backgroundColour = silver;
        border.hasDropShadow = true;
    }
    void setColours(Colour ofBorder, Colour ofText)
    {
        border.borderColour = ofBorder;
        textColour = ofText;
    }
};

// Where the objects of a group or report footer section lie.
struct Band {
    // Set for the header and the footer of group 0. The callers never set it together with
    // isReportFooter.
    bool isOutermostGroup = false;
    // False for a group footer and for the report footer; isReportFooter tells those two apart.
    bool isHeader = false;
    bool isReportFooter = false;
};

// Lives for one run of apply. It copies the style when it is built, so all steps see the same one,
// and it only refers to the definition, which must outlive it.
class Styler {
public:
    explicit Styler(RDReportDefinition& definition)
        : m_definition(definition)
        , m_style(definition.settings.reportFormatStyle)
    {
    }
    void apply();

private:
    bool isOneOf(std::initializer_list<VXReportFormatStyle> styles) const
    {
        return std::ranges::count(styles, m_style) > 0;
    }
    bool isTable() const { return isOneOf({vxRFTableStyle, vxRFDropTableStyle}); }
    // For a levelled report styleGroup places no group names and works on the first header section
    // instead of the last.
    bool isLevelled() const { return m_definition.settings.creationKind == RDCreationKind::levelled; }
    // Returns the colour for the red and blue style, or for the maroon and teal one; other styles use black.
    Colour pickColour(Colour ofRedBlue, Colour ofMaroonTeal) const;
    RDSection& getDetails() const;

    RDReportObject& createFieldObject(
        RDFieldDefinition&, RDGuideline&, Twips left, RDNewObjectFont = RDNewObjectFont::field);
    RDReportObject& putSpecialField(RDSpecialVarFieldDefinition::Kind, RDGuideline&);
    void setUpTitle(RDSection&);
    void styleTitle(RDReportObject&, const KTString& title);
    void setUpPageNumber(RDSection&);
    void setUpGrandTotal(RDSection&);

    void drawTable();
    void drawDropTable();
    void spaceFieldRow(RDSection&);
    // namePosition is carried from group to group, so that a newly placed name begins to the right
    // of the one placed before it.
    void styleGroup(RDGroupAreaPair&, Twips& namePosition);
    void placeGroupName(RDSection&, Twips& position);
    void addBreakLines(Look&, Band, bool isSummary) const;
    Look getLook(Band, bool isSummary) const;
    void styleSection(RDSection&, Band);

    void drawAcross(RDSection&, Twips y, RDDrawingObject::Shape);
    void drawHeadingLines(RDSection&);
    void drawGroupLines(const RDAreaPair&);
    void drawStyleLines();

    RDReportDefinition& m_definition;
    VXReportFormatStyle m_style;
};

} // namespace

// A point has 20 twips, so this line is two points thick.
static constexpr Twips thickLine = 40;

// --- Sections and rows

static RDSection& getLastHeader(const RDAreaPair& pair) { return *pair.getHeaderArea().getSections().back(); }

static RDSection& getFirstFooter(const RDAreaPair& pair) { return *pair.getFooterArea().getSections().front(); }

// The ruler is made on demand but may have no rows, so callers either test the result for null or
// first ask ensureGuidelines for a number of rows.
static RDGuideline* getFirstRow(RDSection& section) { return section.getOrCreateRuler().getFirstGuideline(); }

static RDGuideline* getLastRow(RDSection& section) { return section.getOrCreateRuler().getLastGuideline(); }

// Halves the gap above the row: a row at 600 that is 200 below its predecessor gives 500. Without
// a row the result is 0, the top of the section.
static Twips getMiddleAbove(const RDGuideline* row)
{
    return row ? row->position - row->getDistanceFromPrevious() / 2 : 0;
}

static void moveTo(RDReportObject& object, RDGuideline& row, Twips left)
{
    attachToGuideline(object, row);
    object.setLeft(left);
}

// The sections of the detail pair are reached through its header area. If there are several, the
// last one counts as the details.
RDSection& Styler::getDetails() const { return getLastHeader(*m_definition.getDetailAreaPair()); }

Colour Styler::pickColour(Colour ofRedBlue, Colour ofMaroonTeal) const
{
    return m_style == vxRFRedBlueBorderStyle ? ofRedBlue : m_style == vxRFMartoonTealBoxStyle ? ofMaroonTeal : black;
}

// --- Single objects

static void setTextColour(RDReportObject& object, std::uint32_t colour)
{
    if (auto* text = castTo<RDTextObject>(&object))
        return text->setTextColour(colour);
    // The cast is unchecked, so callers must pass either a text object or a field object.
    // styleSection filters its objects for this reason.
    auto& field = static_cast<RDFieldObject&>(object);
    // A copy of the present font and colour is changed and set again, so the font stays as it was.
    RDFontColour format = *field.getFontColour();
    format.setColour(colour);
    (void)field.setFontColour(format); // a formula that doesn't compile is kept
}

static void setAlignment(RDReportObject& object, VXAlignment alignment)
{
    RDReportObjectFormat format = object.getObjectFormat();
    format.change().horizontalAlignment = alignment;
    object.setObjectFormat(format);
}

static void setObjectBorder(RDReportObject& object, const RDAdornmentTypeInstance& values)
{
    // A text object may grow to its preferred size here but doesn't shrink: with 900 preferred and
    // 1200 present, the width stays 1200.
    if (auto size = isA<RDTextObject>(object) ? object.getPreferredSize() : std::nullopt)
        object.setSize({std::max(size->width, object.getWidth()), std::max(size->height, object.getHeight())});
    // Starts from a fresh adornment, so nothing of the object's former border is left over.
    RDAdornmentType border;
    border.change() = values;
    object.setAdornment(border);
    const TwipRect outer = object.getRectWithBorder();
    // A border reaches beyond the object and may cross the section's left or top edge. With an
    // outer left of -30 and an outer top of 10 the object moves 30 to the right and not down.
    object.setRect(object.getRect().offsetBy(std::max(-outer.left, 0), std::max(-outer.top, 0)));
    RDSection& section = *object.getSection();
    // Measured again because the object may just have moved. The section only grows here.
    if (const Twips bottom = object.getRectWithBorder().bottom; bottom > section.getHeight())
        section.setHeight(bottom, RDSection::Force::yes);
}

// Also makes the font bold and not underlined. A size of 0 keeps the font's.
static void applyLook(RDReportObject& object, const Look& look, Twips fontSize = 0)
{
    setTextColour(object, look.textColour);
    if (const LogicalFont* font = getObjectFont(object)) {
        KTFontDesc bold = font->getFontDesc();
        // The weight and the bold bit of the style are set together so that the description
        // doesn't contradict itself.
        bold.weight = KTFontDesc::boldWeight;
        bold.style = (bold.style | KTFontDesc::bold) & ~KTFontDesc::underline;
        bold.size = fontSize != 0 ? fontSize : bold.size;
        // The object's font isn't edited in place. The changed copy of its description is used to
        // find another font, which then replaces it.
        setObjectFont(object, *object.getReport()->getFontManager().findFont(bold));
    }
    // The border comes last because setObjectFont may resize and shift the object, and the checks
    // against the section's edges need the final rectangle.
    setObjectBorder(object, look.border);
}

static RDReportObject& placeNewObject(std::unique_ptr<RDReportObject> object, RDGuideline& row, Twips left)
{
    // The size must be settled before placing, because placeOnGuideline works out the top edge
    // from it. An object without a preferred size keeps its own.
    object->setSize(object->getPreferredSize().value_or(object->getSize()));
    object->setFollowsContent(true);
    return placeOnGuideline(std::move(object), row, left);
}

RDReportObject& Styler::createFieldObject(RDFieldDefinition& field, RDGuideline& row, Twips left, RDNewObjectFont kind)
{
    LogicalFont* font = findNewObjectFont(m_definition.getFontManager(), kind);
    auto object = std::make_unique<RDFieldObject>(*row.getSection(), field, font, getNewObjectColour(kind));
    object->applyDefaultFormats();
    return placeNewObject(std::move(object), row, left);
}

// --- Title, date, page number and grand total

RDReportObject& Styler::putSpecialField(RDSpecialVarFieldDefinition::Kind kind, RDGuideline& row)
{
    RDFieldDefinition& field = m_definition.getFieldManager().getOrCreateSpecialVarField(kind);
    // Looks for an object that already shows the field in this section, so applying a style again
    // moves that object instead of adding a second one.
    RDReportObject* object = row.getSection()->findFieldObjectForField(field);
    if (!object)
        return createFieldObject(field, row, 0);
    moveTo(*object, row, 0);
    return *object;
}

void Styler::styleTitle(RDReportObject& object, const KTString& title)
{
    // 320 twips are 16 points.
    constexpr Twips titleSize = 320;
    Look look;
    if (isOneOf({vxRFExecutiveLeadingBreakStyle, vxRFExecutiveTrailingBreakStyle, vxRFMartoonTealBoxStyle}))
        look.setShadowedBox(vxLSSingleLine);
    if (m_style == vxRFShadingStyle)
        look.setShaded();
    // Navy is given twice because both coloured styles share it for the text; the other styles
    // still get black.
    look.setColours(pickColour(black, teal), pickColour(navy, navy));
    applyLook(object, look, titleSize);
    setAlignment(object, isTable() ? vxHorCenterAlign : vxDefaultAlign);

    // Fetched only now, as applyLook may have given the object another font, and the width must be
    // measured with that one.
    const LogicalFont& font = *getObjectFont(object);
    const TwipPoint position = object.getPosition();
    // Fits the object to the title's actual text, with a space added as slack, and keeps its upper
    // left corner where it is.
    const TwipRect rect {0, 0, font.getWidth(title + u" "), font.getHeight()};
    (void)m_definition.setObjectBounds(object, rect.offsetBy(position.x, position.y)); // it lies in a section
    if (RDGuideline* row = object.getBaselineGuideline())
        row->attachObject(object, true); // the larger font needs more space above the row
}

// The title and the date get the first two rows, so column headings that lie there move down.
static void freeTopRows(RDSection& header)
{
    constexpr std::size_t topRows = 2;
    const RDGuideline* headings = findBestFieldRow(header);
    // Headings on row 0 get a new row above them in both passes and end on row 2. Headings on row
    // 1 are reached only by the second pass, which also leaves them on row 2. A header without
    // headings is left alone.
    for (std::size_t row = 0; headings && row < topRows; ++row) {
        if (header.getRuler()->getNthGuideline(row) == headings)
            header.addGuideline(0);
    }
}

// Moves the object's row down if the object begins above that place.
static void moveBelow(const RDReportObject& object, Twips place)
{
    RDGuideline* row = object.getBaselineGuideline();
    // If the place is 500 and the object's top is 420, the row's distance grows by 80. This moves
    // the whole row, with whatever else is attached to it. An object without a row stays.
    if (const Twips covered = place - object.getRect().top; row && covered > 0)
        row->setDistanceFromPrevious(row->getDistanceFromPrevious() + covered);
}

void Styler::setUpTitle(RDSection& header)
{
    freeTopRows(header);
    ensureGuidelines(header, 4);
    // There are at least four rows now, so the first one can be used without a test.
    RDGuideline& firstRow = *getFirstRow(header);
    RDGuideline* secondRow = header.getRuler()->getGuidelineAfter(firstRow.position);
    // The date is put in its row before the title is handled, because the finished title may have
    // to push it down.
    RDReportObject& date = putSpecialField(RDSpecialVarFieldDefinition::printDate, secondRow ? *secondRow : firstRow);
    setTextColour(date, pickColour(navy, maroon));
    setAlignment(date, isTable() ? vxHorCenterAlign : vxDefaultAlign);

    // A document without summary information is treated like one with an empty title.
    KTSummInfo* summary = m_definition.getReportDocument().getSummInfo();
    const KTString title = summary ? summary->GetTitle() : KTString();
    // Needed for an empty title too, since the field is the key by which an existing title object
    // is found and deleted.
    RDFieldDefinition& field =
        m_definition.getFieldManager().getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::reportTitle);
    if (!title.isEmpty()) {
        RDReportObject& object = putSpecialField(RDSpecialVarFieldDefinition::reportTitle, firstRow);
        styleTitle(object, title);
        // Must follow styleTitle, which settles the title's font and border and thus how far down
        // it reaches.
        moveBelow(date, object.getRectWithBorder().bottom);
    } else if (RDReportObject* object = header.findFieldObjectForField(field)) {
        m_definition.deleteObject(*object);
    }
}

void Styler::setUpPageNumber(RDSection& footer)
{
    if (RDGuideline* row = getLastRow(footer))
        setTextColour(putSpecialField(RDSpecialVarFieldDefinition::pageNumber, *row), pickColour(navy, navy));
}

void Styler::setUpGrandTotal(RDSection& footer)
{
    const KTString text = KTString::fromStringTable(codes::grandTotalCaption);
    // The caption is recognised by its text alone. One with another text isn't found, and a new
    // one is then added beside it.
    RDReportObject* caption = footer.findTextObjectByText(text);
    RDGuideline* row = findSummaryRow(footer);
    // These styles, and a footer without summaries, have no caption. One that is already there is
    // deleted, so that it doesn't outlast a change of style.
    if (!row || isTable() || isOneOf({vxRFTrailingBreakStyle, vxRFExecutiveTrailingBreakStyle})) {
        if (caption)
            m_definition.deleteObject(*caption);
        return;
    }
    if (caption) {
        moveTo(*caption, *row, 0);
    } else {
        const RDFontColour font(findNewObjectFont(m_definition.getFontManager(), RDNewObjectFont::text), black);
        caption = &placeNewObject(std::make_unique<RDTextObject>(footer, text, font), *row, 0);
    }

    Look look;
    if (m_style == vxRFStandardStyle)
        look.border.bottomLineStyle = vxLSDoubleLine;
    if (isOneOf({vxRFExecutiveLeadingBreakStyle, vxRFMartoonTealBoxStyle}))
        look.setShadowedBox(vxLSDoubleLine);
    if (m_style == vxRFShadingStyle)
        look.setShaded();
    look.setColours(pickColour(black, maroon), pickColour(navy, navy));
    // This look stays, because styleSection later passes over text objects in the report footer.
    applyLook(*caption, look);
}

// --- Tables

// Returns the row above the column headings, from whose middle the table starts.
static RDGuideline* findRowAboveHeadings(RDSection& header)
{
    RDGuideline* headings = findBestFieldRow(header);
    // Without headings the table starts above the last row. That may be null, which getMiddleAbove
    // turns into the top of the section.
    if (!headings)
        return getLastRow(header);
    RDGuideline* above = header.getRuler()->getGuidelineBefore(headings->position);
    // The headings are on the first row, so that row itself has to serve as the upper limit.
    if (!above)
        return headings;
    const Twips top = headings->position - headings->getSpaceAbove();
    // Uses the row above only if it is close to the headings. With headings at 1000, 200 of space
    // above them and a default space below of 50, the top is 800: a row at 770 is 30 away and is
    // used, while one at 300 is 500 away and a row at 800 is used instead.
    return top - above->position > headings->getDefaultSpaceBelow() ? &header.getRuler()->getOrAddGuidelineAt(top)
                                                                    : above;
}

void Styler::drawTable()
{
    RDSection& details = getDetails();
    RDTableEdges edges;
    if (const RDAreaPair* page = m_definition.getPageAreaPair()) {
        RDSection& header = getLastHeader(*page);
        RDSection& footer = getFirstFooter(*page);
        // The columns are taken from the details, but the grid is drawn from above the headings in
        // the page header to above the first row of the page footer, so that headings and records
        // share its lines.
        edges = drawTableGridForSection(details,
            {header, getMiddleAbove(findRowAboveHeadings(header)), footer, getMiddleAbove(getFirstRow(footer))});
    }
    // The lines at the top and bottom of the details belong to that section, so they are printed
    // with each record and rule the table into rows.
    drawLine(details, {.start = {edges.left, 0}, .end = {edges.right, 0}});
    Twips bottom = details.getHeight();
    drawLine(details, {.start = {edges.left, bottom}, .end = {edges.right, bottom}, .extendsToBottomOfSection = true});

    for (std::size_t i = 0; RDGroupAreaPair* group = m_definition.getGroupAreaPair(i); ++i) {
        // The call flips the setting, so it may be made only for a header area that isn't shown
        // yet.
        if (!isLevelled() && !group->getHeaderArea().options->showArea)
            m_definition.toggleAreaHideForDrillDown(group->getHeaderArea());
    }
}

void Styler::drawDropTable()
{
    RDSection& details = getDetails();
    // Unlike in drawTable, the grid starts and ends in the details themselves, from their top to
    // their last row.
    if (const RDGuideline* last = getLastRow(details))
        drawTableGridForSection(details, {details, 0, details, last->position});
    for (RDSection* section : m_definition.getSections()) {
        // Only group footers with at least one row get boxes around their summaries.
        if (const RDGuideline* last = getLastRow(*section);
            last && section->getAreaPair().isGroup() && !section->isHeader())
            drawSummaryBoxesForSection(*section, {*section, 0, *section, last->position});
    }
}

// Moves the column headings down until they clear the rows above them.
void Styler::spaceFieldRow(RDSection& header)
{
    RDGuideline* headings = findBestFieldRow(header);
    if (!headings)
        return;
    Twips bottom = 0;
    for (const auto& object : header.getObjects()) {
        // Only rows above the headings count. If they hold nothing, bottom stays 0 and the
        // headings keep their place.
        if (const RDGuideline* row = object->getBaselineGuideline(); row && row->position < headings->position)
            bottom = std::max(bottom, object->getRectWithBorder().bottom);
    }
    if (bottom == 0)
        return;
    headings->adjustSpacing({}, {});
    const int gapCount = isOneOf({vxRFStandardStyle, vxRFDropTableStyle}) ? 1 : 2;
    // With a bottom of 600, two gaps of 50 and 200 of space above, the headings belong at 900; if
    // they are at 800, their distance grows by 100. Headings that are already lower don't move up.
    // The sum is formed in 64 bits so that large positions can't overflow before toTwips.
    const std::int64_t wanted =
        std::int64_t {bottom} + gapCount * headings->getDefaultSpaceBelow() + headings->getSpaceAbove();
    if (headings->position < wanted)
        headings->setDistanceFromPrevious(toTwips(headings->getDistanceFromPrevious() + wanted - headings->position));
}

// --- Groups

void Styler::placeGroupName(RDSection& section, Twips& position)
{
    // 240 twips are 12 points.
    constexpr Twips gapBetweenNames = 240;
    // The name goes on the second row, which styleGroup has ensured. Tables get no group names, so
    // for them the null row ends the method below.
    RDGuideline* row = isTable() ? nullptr : section.getOrCreateRuler().getNthGuideline(1);
    const RDGroupOptions& group = *section.getAreaPair().getGroupOptions();
    RDFieldDefinition* condition = group.getConditionField();
    if (!row || !condition)
        return;
    // Summaries on another row are brought to the name's row, so that a group's name and totals
    // stand on one line. Other objects stay where they are.
    if (RDGuideline* totals = findSummaryRow(section); totals && totals != row) {
        for (RDReportObject* object : getAttachedObjects(*totals)) {
            if (showsSummary(*object))
                attachToGuideline(*object, *row);
        }
        totals->adjustSpacing({}, {});
        row->adjustSpacing({}, {});
    }

    // A group without a name field of its own shows its condition field.
    RDFieldDefinition* nameField = group.getGroupNameField() ? group.getGroupNameField() : condition;
    // An object that already shows the condition is taken over before one that shows the name, and
    // a new object is made only if neither exists.
    RDReportObject* name = isLevelled() ? nullptr : section.findFieldObjectForField(*condition);
    if (!name)
        name = section.findFieldObjectForField(*nameField);
    if (name) {
        moveTo(*name, *row, position);
        row->adjustSpacing({}, {});
    } else {
        name = &createFieldObject(*nameField, *row, position, RDNewObjectFont::groupNameField);
    }
    // If the details have a column for the condition, the name takes its left edge and width and
    // so lines up with it. This overrides the running position.
    if (const RDReportObject* column = getDetails().findFieldObjectForField(*condition)) {
        name->setLeft(column->getPosition().x);
        name->setWidth(column->getWidth());
    }
    // Taken from the final rectangle, after any alignment with a column: a right edge of 1200 lets
    // the next name begin at 1440.
    position = toTwips(std::int64_t {name->getRect().right} + gapBetweenNames);
}

// The lines of the styles that mark a break with lines above and below the objects.
void Styler::addBreakLines(Look& look, Band band, bool isSummary) const
{
    const bool isInnerGroup = !band.isOutermostGroup && !band.isReportFooter;
    bool hasTopLine = false;
    // Summaries of the outermost group start with a line below them; each style may add to this or
    // take it away.
    bool hasBottomLine = isSummary && band.isOutermostGroup;
    if (m_style == vxRFStandardStyle) {
        // In a group footer, a summary of the outermost group gets lines above and below, and one
        // of an inner group only the line above. In a levelled report the lines below are dropped.
        hasTopLine = isSummary && !band.isHeader && !band.isReportFooter;
        hasBottomLine = (hasBottomLine || band.isHeader) && !isLevelled();
    } else if (m_style == vxRFTrailingBreakStyle) {
        // Here all objects of an inner group get the line above, not just its summaries.
        hasTopLine = isInnerGroup;
    } else {
        // Summaries outside the outermost group get a line above. The line below also goes to
        // everything in an inner group's header, to mark where that group begins.
        hasTopLine = isSummary && !band.isOutermostGroup;
        hasBottomLine = hasBottomLine || (isInnerGroup && band.isHeader);
    }
    look.border.topLineStyle = hasTopLine ? vxLSSingleLine : vxLSNoLine;
    look.border.bottomLineStyle = hasBottomLine ? vxLSSingleLine : vxLSNoLine;
    // Comes last because it replaces the single line or the missing one: summaries in the report
    // footer end with a double line in all styles that get here.
    if (isSummary && band.isReportFooter)
        look.border.bottomLineStyle = vxLSDoubleLine;
}

Look Styler::getLook(Band band, bool isSummary) const
{
    Look look;
    if (isOneOf({vxRFStandardStyle, vxRFLeadingBreakStyle, vxRFTrailingBreakStyle, vxRFRedBlueBorderStyle}))
        addBreakLines(look, band, isSummary);
    // These two styles leave plain fields in a group footer unboxed, while
    // vxRFExecutiveTrailingBreakStyle boxes every object.
    const bool boxesBreaks = isOneOf({vxRFExecutiveLeadingBreakStyle, vxRFMartoonTealBoxStyle});
    if (m_style == vxRFExecutiveTrailingBreakStyle
        || (boxesBreaks && (isSummary || band.isHeader || band.isReportFooter)))
        look.setShadowedBox(band.isReportFooter ? vxLSDoubleLine : vxLSSingleLine);
    if (m_style == vxRFShadingStyle)
        look.setShaded();

    // Runs for all styles, as pickColour falls back to black. A field of an inner group gets a
    // navy border and teal text in the maroon and teal style, but black for both in the red and
    // blue one.
    if (band.isOutermostGroup)
        look.setColours(pickColour(navy, teal), pickColour(navy, navy));
    else if (band.isReportFooter)
        look.setColours(pickColour(black, maroon), pickColour(black, navy));
    else
        look.setColours(pickColour(black, navy), pickColour(black, teal));
    return look;
}

void Styler::styleSection(RDSection& section, Band band)
{
    for (const auto& row : section.getGuidelines()) {
        // The loop needs the list that getAttachedObjects copies, because a larger font can make
        // setObjectFont detach an object from this very row. Objects that are attached to no row
        // aren't styled.
        for (RDReportObject* object : getAttachedObjects(*row)) {
            if (isA<RDFieldObject>(*object) || (isA<RDTextObject>(*object) && !band.isReportFooter))
                applyLook(*object, getLook(band, showsSummary(*object)));
        }
    }
}

void Styler::styleGroup(RDGroupAreaPair& group, Twips& namePosition)
{
    RDSection& header = isLevelled() ? *group.getHeaderArea().getSection(0) : getLastHeader(group);
    RDSection& footer = getFirstFooter(group);
    if (!isTable()) {
        // placeGroupName puts names on the second row, so both sections need two. Tables place no
        // names and keep the rows they have.
        ensureGuidelines(header, 2);
        ensureGuidelines(footer, 2);
    }
    auto objects = footer.getObjects();
    if (isLevelled()) {
        if (footer.getSectionOptions()->visible != objects.empty())
            m_definition.toggleSectionSuppress(footer);
    } else {
        // A footer with nothing but a chart gets no group name.
        const bool holdsOnlyChart =
            objects.size() == 1 && objects.front()->getObjectTypeCode() == RDReportObjectType::chart;
        // The trailing break styles name a group only in its footer; the others name it in the
        // header too.
        if (!isOneOf({vxRFTrailingBreakStyle, vxRFExecutiveTrailingBreakStyle}))
            placeGroupName(header, namePosition);
        if (!holdsOnlyChart)
            placeGroupName(footer, namePosition);
    }
    const bool isOutermost = group.getGroupIndex() == 0;
    // Styling follows the placing of the names, so that new name objects get the look as well.
    styleSection(header, {.isOutermostGroup = isOutermost, .isHeader = true});
    styleSection(footer, {.isOutermostGroup = isOutermost});
}

// --- Lines across the page

void Styler::drawAcross(RDSection& section, Twips y, RDDrawingObject::Shape shape)
{
    // The line runs over the full page width, so the start and end that a caller may have set are
    // replaced.
    shape.start = {0, y};
    shape.end = {m_definition.page.getSize().width, y};
    drawLine(section, shape);
}

void Styler::drawHeadingLines(RDSection& header)
{
    const RDGuideline* row = findBestFieldRow(header);
    if (!row)
        return;
    std::int64_t extent = 0;
    for (const RDReportObject* object : getAttachedObjects(*row))
        extent = std::max(extent, std::int64_t {object->getHeight()} + object->getTopBorderExtent());
    if (extent == 0)
        return;
    // The thick line goes above the tallest heading by half the default space. With the row at
    // 1000, a space of 60 and an extent of 250 it lies at 720, and it doesn't leave the top of the
    // section.
    const Twips above = std::max(toTwips(row->position - row->getDefaultSpaceBelow() / 2 - extent), 0);
    drawAcross(header, above, {.lineWidth = thickLine, .lineColour = pickColour(red, maroon)});
    drawAcross(
        header, row->position, {.lineColour = pickColour(darkestBlue, maroon), .extendsToBottomOfSection = true});
}

void Styler::drawGroupLines(const RDAreaPair& group)
{
    RDSection& header = getLastHeader(group);
    RDSection& footer = getFirstFooter(group);
    // A count of 0 asks for no particular number: rows are created only if the section has none.
    ensureGuidelines(header, 0);
    ensureGuidelines(footer, 0);
    const Colour colour = pickColour(black, maroon);
    if (!isOneOf({vxRFLeadingBreakStyle, vxRFTrailingBreakStyle, vxRFRedBlueBorderStyle})) {
        // These styles close the group with one line at the last row of its footer.
        if (const RDGuideline* last = getLastRow(footer))
            drawAcross(footer, last->position, {.lineColour = colour, .extendsToBottomOfSection = true});
    } else if (const RDGuideline* last = getLastRow(header)) {
        // The break styles put one line below the header and another at the top of the footer,
        // which enclose the group's records.
        drawAcross(header, last->position, {.extendsToBottomOfSection = true});
        if (getFirstRow(footer))
            drawAcross(footer, 0, {.lineColour = colour});
    }
}

void Styler::drawStyleLines()
{
    if (m_style == vxRFStandardStyle || isTable())
        return;
    const RDAreaPair* page = m_definition.getPageAreaPair();
    if (page)
        drawHeadingLines(getLastHeader(*page));

    RDSection& reportFooter = getFirstFooter(*m_definition.getReportAreaPair());
    if (const RDGuideline* totals = findSummaryRow(reportFooter)) {
        // The line goes to the next row below the totals, so that it doesn't run through them. If
        // the totals are on the last row, a new row is added for it.
        const RDGuideline* below = reportFooter.getRuler()->getGuidelineAfter(totals->position);
        drawAcross(reportFooter, (below ? *below : reportFooter.addGuideline()).position,
            {.lineColour = pickColour(black, maroon)});
    }
    if (page) {
        RDSection& footer = getFirstFooter(*page);
        ensureGuidelines(footer, 0);
        const RDGuideline* first = getFirstRow(footer);
        if (!first)
            return;
        drawAcross(footer, first->position, {.lineWidth = thickLine, .lineColour = pickColour(red, maroon)});
    }
    // Inner groups get no lines across the page.
    if (const RDAreaPair* outermost = m_definition.getGroupAreaPair(0))
        drawGroupLines(*outermost);
}

// --- The whole style

void Styler::apply()
{
    const RDAreaPair* page = m_definition.getPageAreaPair();
    RDSection& reportFooter = getFirstFooter(*m_definition.getReportAreaPair());
    if (page)
        setUpTitle(getLastHeader(*page));
    // A subreport gets no page number, even if it has a page area pair.
    if (page && !m_definition.isSubreport())
        setUpPageNumber(getFirstFooter(*page));
    setUpGrandTotal(reportFooter);

    if (m_style == vxRFTableStyle)
        drawTable();
    else if (m_style == vxRFDropTableStyle)
        drawDropTable();
    // Runs after the title and date are finished, as their size decides how far the headings must
    // move.
    for (std::size_t i = 0; page && i < page->getHeaderArea().getSections().size(); ++i)
        spaceFieldRow(*page->getHeaderArea().getSection(i));
    Twips namePosition = 0;
    for (std::size_t i = 0; RDGroupAreaPair* group = m_definition.getGroupAreaPair(i); ++i)
        styleGroup(*group, namePosition);
    styleSection(reportFooter, {.isReportFooter = true});

    const RDArrangementModes modes {
        .pageHeader = isTable() ? RDArrangement::centred : RDArrangement::left,
        .pageFooter = RDArrangement::right,
        .columns = m_definition.isSubreport() ? RDArrangement::left : RDArrangement::asTheyAre,
    };
    // Gives the rows new positions, from which drawStyleLines takes the places of its lines.
    // arrangeReport must come after the lines, because it removes the guidelines they are found
    // by.
    resetLayout(m_definition, modes);
    drawStyleLines();
    arrangeReport(m_definition, modes);
}

void applyFormatStyle(RDReportDefinition& definition)
{
    removeStyleObjects(definition);
    // The Styler looks for headings, totals and names by row, so each section gets its rows first.
    // This also happens in a report that accepts no style.
    for (RDSection* section : definition.getSections())
        section->autoCreateGuidelines();
    if (acceptsFormatStyle(definition))
        Styler(definition).apply();
    definition.sendChangeHint(RDChange::formatStyle);
}
