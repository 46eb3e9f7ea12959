/*
 * Looks after one level of the rows or columns: its total label, header field and summary labels,
 * and its size as it follows from its cells. In a layout the gaps are evened out first, then
 * recomputeSize() takes the measurements of the cells, fitHeaderObjects() stretches the headings
 * to match, and positionHeaderObjects() places them outwards from the edge of the labels. Lengths
 * are taken along or across the group's axis, so rows and columns share the code. When loading,
 * the group record comes first, because it tells which header objects follow.
 */
#include "reportdef/grid/RDGridGroup.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/format/RDNewObjectDefaults.h"
#include "reportdef/grid/RDGridFonts.h"
#include "reportdef/grid/RDGridLengths.h"
#include "reportdef/grid/RDGridObject.h"

RDGridGroup::RDGridGroup(RDGridObject& grid, RDGridAxis axis)
    : m_grid(grid)
    , m_axis(axis)
{
}

RDGridGroup::~RDGridGroup() = default;

KTString RDGridGroup::getName() const
{
    // A name of its own wins over the condition field. A group with neither has an empty name.
    const RDFieldDefinition* field = m_name.isEmpty() ? getConditionField() : nullptr;
    return field ? field->getFormulaName() : m_name;
}

// --- Objects

RDReportObject* RDGridGroup::getHeaderObjectAt(std::size_t kind) const
{
    if (kind == totalLabel)
        return m_totalLabel.get();
    if (kind == headerField)
        return m_headerField.get();
    // The two fixed kinds are handled above. The subtraction is unsigned, so a smaller number
    // would wrap round to a huge one and give null like any kind past the end.
    return kind - firstSummaryLabel < m_summaryLabels.size() ? m_summaryLabels[kind - firstSummaryLabel].get()
                                                             : nullptr;
}

std::optional<std::uint16_t> RDGridGroup::getHeaderObjectLocation(const RDReportObject& object) const
{
    // The result is the number that getHeaderObjectAt() takes. Missing objects are null there and
    // so match nothing.
    for (std::size_t kind = 0; kind < firstSummaryLabel + m_summaryLabels.size(); ++kind) {
        if (getHeaderObjectAt(kind) == &object)
            return static_cast<std::uint16_t>(kind);
    }
    return {};
}

std::vector<RDReportObject*> RDGridGroup::getHeaderObjects() const
{
    std::vector<RDReportObject*> objects;
    for (std::size_t kind = 0; kind < firstSummaryLabel + m_summaryLabels.size(); ++kind) {
        if (RDReportObject* object = getHeaderObjectAt(kind))
            objects.push_back(object);
    }
    return objects;
}

static const LogicalFont& getHeadingFont(RDReportDefinition& report)
{
    return *findNewObjectFont(report.getFontManager(), RDNewObjectFont::fieldHeading);
}

static KTResult<std::unique_ptr<RDTextObjectInCrossTab>> createLabel(RDGridObject& grid, const KTString& text)
{
    RDReportDefinition* report = grid.getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    auto label = std::make_unique<RDTextObjectInCrossTab>(grid);
    grid.adopt(*label);
    label->getContent().insertParagraph(std::make_unique<RDParagraph>());
    TRY(label->getContent().appendText(
        text, RDFontColour(findGridFont(*report, RDNewObjectFont::text, KTFontDesc::boldWeight), 0)));
    // The grid's layout decides the size of a label, so the label may not grow by itself.
    RDReportObjectFormat format = label->getObjectFormat();
    format.change().canGrow = false;
    label->setObjectFormat(format);
    // The height comes from the font of field headings, though the text is set in the bold text
    // font.
    setOwnSize(*label, {RDGridGroup::defaultLabelWidth, getHeadingFont(*report).getHeight()});
    return label;
}

KTCode RDGridGroup::createHeaderObjects()
{
    const KTString total = KTString::fromStringTable(codes::gridTotal);
    m_totalLabel = TRY(createLabel(m_grid, total));
    // The header starts with the size of the total label; setHeaderExtent() later replaces the
    // part across the axis.
    headerOffset = m_totalLabel->getSize();
    if (RDFieldDefinition* field = getGroupNameField()) {
        // createLabel() has already failed if there is no report, so the report is used here
        // without a check. A group without a name field gets no header field.
        m_headerField = std::make_unique<RDFieldObjectInCrossTab>(m_grid, *m_grid.getSection(), *field, nullptr,
            nullptr, nullptr, findGridFont(*m_grid.getReport(), RDNewObjectFont::field, KTFontDesc::boldWeight), 0);
        m_grid.adopt(*m_headerField);
    }
    resetHeaderSizes();
    return success;
}

void RDGridGroup::resetHeaderSizes()
{
    if (m_headerField)
        setOwnSize(*m_headerField, m_headerField->getPreferredSize().value_or(TwipSize()));
    if (RDReportDefinition* report = m_grid.getReport(); report && m_totalLabel)
        setOwnSize(*m_totalLabel, {defaultLabelWidth, getHeadingFont(*report).getHeight()});
}

// Headings of columns stand over their figures, unless they are shared by several columns.
void RDGridGroup::alignHeadings()
{
    const VXAlignment usual = getObjectFormatDefaults(RDValueType::string)->horizontalAlignment;
    // Only the alignments up to left, and right, are replaced. Others, such as centred, stay as
    // they were set.
    auto mayChange = [](VXAlignment alignment) { return alignment <= vxLeftAlign || alignment == vxRightAlign; };
    // The first cell speaks for the whole group. Several summaries side by side don't count as
    // figures, because the heading then stands over more than one of them.
    const RDFieldGrid* content = m_cells.empty() ? nullptr : &m_cells.front()->content;
    const bool areFigures = m_axis == RDGridAxis::columns && content && content->size() > 0
        && (content->size() == 1 || content->orientation == RDSummaryOrientation::stacked)
        && std::ranges::all_of(content->getObjects(), [](const auto& object) {
               const RDFieldDefinition* field = object->getFieldDefinition();
               return field && isNumericType(field->getValueType());
           });
    if (m_totalLabel && mayChange(m_totalLabel->getHorizontalAlignment()))
        m_totalLabel->setHorizontalAlignment(areFigures ? vxRightAlign : usual);
    if (!m_headerField || !mayChange(m_headerField->getObjectFormat()->horizontalAlignment))
        return;
    // getGroups() includes the grand total, so with a total and two groups index 2 is the
    // innermost. The header field of an outer group spans several columns and keeps the usual
    // alignment, while a total label stands over its own column and needs no such test.
    const bool isInnermost = std::size_t {m_index} + 1 == m_grid.getDefinition().getGroups(m_axis).size();
    RDReportObjectFormat format = m_headerField->getObjectFormat();
    format.change().horizontalAlignment = areFigures && isInnermost ? vxRightAlign : usual;
    m_headerField->setObjectFormat(format);
}

void RDGridGroup::deleteHeaderObjects()
{
    m_summaryLabels.clear();
    m_totalLabel.reset();
    m_headerField.reset();
}

KTCode RDGridGroup::createSummaryLabels()
{
    const RDGridObjectDefinition& definition = m_grid.getDefinition();
    // The labels are collected here and replace the old ones only when all have been made. Cells
    // that sizeSummaryLabel() has widened by then stay wide even if a later label fails.
    std::vector<std::unique_ptr<RDTextObjectInCrossTab>> labels;
    for (std::size_t i = 0; i < definition.getNSummarizedFields(); ++i) {
        const RDFieldDefinition* field = definition.getSummarizedField(i);
        const auto* summary = castTo<RDSummaryFieldDefinition>(field);
        labels.push_back(TRY(createLabel(m_grid,
            summary     ? summary->getLabel()
                : field ? field->getDisplayName()
                        : KTString())));
        // For columns this reads object i of the first cell, so the cells must already hold an
        // object for each summarised field.
        sizeSummaryLabel(*labels.back(), i);
    }
    m_summaryLabels = std::move(labels);
    return success;
}

// Beside the rows a label is at least of the default width. Above the columns it widens the cells up to that width.
void RDGridGroup::sizeSummaryLabel(RDTextObject& label, std::size_t index)
{
    // Allows for two characters more than the text has: 8 characters with an average width of 100
    // give 1000.
    RDGridLength textWidth =
        (std::ssize(label.getText().view()) + 2) * getHeadingFont(*m_grid.getReport()).getAverageWidth();
    label.setHorizontalAlignment(m_axis == RDGridAxis::rows ? vxLeftAlign : vxRightAlign);
    if (m_axis == RDGridAxis::rows)
        return label.setWidth(toTwips(std::max<RDGridLength>(textWidth, defaultLabelWidth)));

    textWidth = std::min<RDGridLength>(textWidth, defaultLabelWidth);
    // Above the columns the wider of text and cell wins. A capped text width of 900 over objects
    // of 700 widens those to 900, while objects of 1200 keep their width and the label takes it
    // over. In a stack, widening one object widens them all.
    const RDGridLength cellWidth = m_cells.empty() ? 0 : m_cells.front()->content[index].getWidth();
    label.setWidth(toTwips(std::max(textWidth, cellWidth)));
    if (textWidth > cellWidth)
        resizeObjectInCells(index, textWidth);
}

void RDGridGroup::deleteSummaryLabel(std::size_t index)
{
    // An index without a label is ignored, so a summary can be deleted while no summary labels
    // exist.
    if (index < m_summaryLabels.size())
        m_summaryLabels.erase(m_summaryLabels.begin() + static_cast<std::ptrdiff_t>(index));
}

// --- Geometry

// A group without cells takes its margins from the next one that has some.
const RDGridCell* RDGridGroup::findMarginCell() const
{
    // Starts with this group and goes inwards, so the grand total can fall back on any other
    // group, the innermost only on itself.
    for (const auto& group : m_grid.getDefinition().getGroups(m_axis).subspan(m_index)) {
        if (!group->m_cells.empty())
            return group->m_cells.front();
    }
    return nullptr;
}

TwipSize RDGridGroup::getMargins() const
{
    TwipSize margins {RDGridCell::defaultMargin, RDGridCell::defaultMargin};
    if (const RDGridCell* cell = findMarginCell()) {
        // Margins of 100 and gaps of 20 count as 120 on each side, which keeps headings in line
        // with the content of the cells. Without any cell the default margin stands alone.
        for (const RDGridAxis axis : bothAxes)
            setAlong(axis, margins, along(axis, cell->margins) + along(axis, cell->content.gaps));
    }
    return margins;
}

RDGridLength RDGridGroup::getExtent(TwipSize content) const
{
    // Content of 500 with margins of 120 has an extent of 740. Empty content gives just the two
    // margins, which setHeaderExtent() and setTotalLabelExtent() use to turn an extent back into a
    // length.
    return across(m_axis, content) + 2 * across(m_axis, getMargins());
}

// The first label can stand for all, since recomputeSize() makes them equal across the axis.
RDGridLength RDGridGroup::getSummaryLabelExtent() const { return getExtentOf(getHeaderObjectAt(firstSummaryLabel)); }

RDGridLength RDGridGroup::getSummaryLabelRoom() const
{
    // Without labels the line beside them takes no room either.
    if (m_summaryLabels.empty())
        return 0;
    return getSummaryLabelExtent() + m_grid.getLineWidth(forAxis(m_axis, RDGridLine::rowLabelsVertical));
}

// --- Layout

void RDGridGroup::normalizeInnerGaps()
{
    std::vector<RDReportObject*> objects = getHeaderObjects();
    for (const RDGridCell* cell : m_cells)
        std::ranges::transform(
            cell->content.getObjects(), std::back_inserter(objects), [](auto& one) { return &*one; });
    // The largest distances from an object to the edge of its border, before and after it along
    // the axis, over all headings and cells of the group.
    RDGridLength before = 0;
    RDGridLength after = 0;
    for (const RDReportObject* object : objects) {
        const TwipRect inner = object->getRect();
        const TwipRect outer = object->getRectWithBorder();
        before = std::max(before,
            along(m_axis, TwipPoint {inner.left, inner.top}) - along(m_axis, TwipPoint {outer.left, outer.top}));
        after = std::max(after,
            along(m_axis, TwipPoint {outer.right, outer.bottom})
                - along(m_axis, TwipPoint {inner.right, inner.bottom}));
    }
    // Both sides get the mean, so borders needing 30 before and 10 after give gaps of 20, and an
    // odd sum is rounded down. The gaps enter into the size of a cell, so recomputeSize() must
    // follow. Only this axis is set; the gaps in the other direction belong to the group that
    // crosses it.
    for (RDGridCell* cell : m_cells)
        setAlong(m_axis, cell->content.gaps, (before + after) / 2);
}

void RDGridGroup::recomputeSize()
{
    RDGridLength thickness = 0;
    RDGridLength length = 0;
    for (RDGridCell* cell : m_cells) {
        cell->recomputeSize();
        // The first cell with a thickness sets that of the group, but the loop runs on because
        // each cell must be measured.
        thickness = thickness != 0 ? thickness : along(m_axis, cell->size);
        length += across(m_axis, cell->size);
    }
    // Lines stand only between cells: three cells of 1000 with lines of 20 make 3040. Cells
    // without any length get no lines.
    if (length > 0)
        length += (std::ssize(m_cells) - 1) * m_grid.getLineWidth(forAxis(m_axis, RDGridLine::cellsVertical));
    size = makeOnAxis<TwipSize>(m_axis, thickness, length);

    RDGridLength largest = 0;
    for (const auto& label : m_summaryLabels)
        largest = std::max(largest, across(m_axis, label->getSize()));
    // The labels all become as large across as the largest. Along the axis each follows its object
    // in the first cell, which has its final size only after the loop over the cells above.
    for (std::size_t i = 0; i < m_summaryLabels.size(); ++i) {
        setLengthAcross(m_axis, *m_summaryLabels[i], largest);
        if (!m_cells.empty() && i < m_cells.front()->content.size())
            setLengthAlong(m_axis, *m_summaryLabels[i], along(m_axis, m_cells.front()->content[i].getSize()));
    }
}

void RDGridGroup::fitHeaderObjects(RDGridLength ofHeaderField)
{
    // Needs the size from recomputeSize(). The total label fits this group alone, but the header
    // field gets its length from the caller, as it may span the groups within this one.
    const RDGridLength margins = 2 * along(m_axis, getMargins());
    if (m_totalLabel)
        setLengthAlong(m_axis, *m_totalLabel, along(m_axis, size) - margins);
    if (m_headerField)
        setLengthAlong(m_axis, *m_headerField, ofHeaderField - margins);
}

// The reverse of getExtent(): an extent of 740 with margins of 120 is kept as 500.
void RDGridGroup::setHeaderExtent(RDGridLength extent) { setAcross(m_axis, headerOffset, extent - getExtent({})); }

void RDGridGroup::setTotalLabelExtent(RDGridLength extent)
{
    if (m_totalLabel)
        setLengthAcross(m_axis, *m_totalLabel, extent - getExtent({}));
}

// The place is that of the object's margins in the section.
void RDGridGroup::placeObject(RDReportObject* object, RDGridLength placeAlong, RDGridLength placeAcross) const
{
    // Callers pass header objects without a check, so a missing one is ignored here.
    if (!object)
        return;
    const TwipPoint grid = m_grid.getPosition();
    const TwipSize margins = getMargins();
    // Turns a place in the section into one within the grid, past the margin: 1200 with a margin
    // of 120 in a grid at 1000 becomes 320.
    object->setPosition(makeOnAxis<TwipPoint>(m_axis, placeAlong + along(m_axis, margins) - along(m_axis, grid),
        placeAcross + across(m_axis, margins) - across(m_axis, grid)));
}

// Returns the edge that is left for the other labels.
RDGridLength RDGridGroup::positionSummaryLabels(RDGridLength labelEdge)
{
    const RDGridCell* cell = findMarginCell();
    RDGridLength next = along(m_axis, position);
    for (const auto& label : m_summaryLabels) {
        // The edge is where the labels end, so they are set back from it by their extent.
        placeObject(label.get(), next, labelEdge - getSummaryLabelExtent());
        next += along(m_axis, label->getSize()) + (cell ? cell->content.getSpacing(m_axis) : 0);
    }
    // An edge at 5000, labels of 1240 and a line of 20 leave 3740. Without labels the edge stays
    // where it was.
    return labelEdge - getSummaryLabelRoom();
}

void RDGridGroup::positionHeaderObjects(RDGridLength labelEdge, RDGridLength start)
{
    // A column group without a total label keeps no room for one, and then the line beside it is
    // left out below too.
    const RDGridLength extent = m_totalLabel || m_axis == RDGridAxis::rows ? getHeaderExtent() : 0;
    const RDGridLength ofLabel = positionSummaryLabels(labelEdge) - extent;
    RDGridLength ofField = ofLabel;
    // Works outwards from the edge. With 5000 left by the summary labels and a header extent of
    // 1240 the total label goes to 3760; a header field of 1000 and a line of 20 then put the
    // field at 2740. Indented labels share one strip, so there both start at 3760.
    if (!m_grid.style.indentLabels[m_axis]) {
        ofField -= getHeaderFieldExtent();
        ofField -= extent != 0 ? m_grid.getLineWidth(forAxis(m_axis, RDGridLine::rowLabelsVertical)) : 0;
    }
    // The field starts where the caller says its span begins, the total label at the position of
    // this group itself.
    placeObject(m_headerField.get(), start, ofField);
    placeObject(m_totalLabel.get(), along(m_axis, position), ofLabel);
}

void RDGridGroup::resizeObjectInCells(std::size_t index, RDGridLength length)
{
    for (RDGridCell* cell : m_cells)
        cell->content.setObjectLength(index, m_axis, length);
}

// --- Storage

KTRecordLayout RDGridGroup::layout()
{
    // The two flags are worked out from the objects when storing. When loading they are only
    // noted, for loadHeaderObjects() to act on.
    static constexpr KTRecordField fields[] = {
        stored<&RDGridGroup::backgroundColour>("backgroundColour"),
        stored<&RDGridGroup::size>("size"),
        stored<&RDGridGroup::position>("position"),
        stored<&RDGridGroup::headerOffset>("headerOffset"),
        stored<&RDGridGroup::isActive>("isActive"),
        stored<&RDGridGroup::m_index>("index"),
        exchanged<&RDGridGroup::hasHeaderField, &RDGridGroup::expectHeaderField>("hasHeaderField"),
        exchanged<&RDGridGroup::hasTotalLabel, &RDGridGroup::expectTotalLabel>("hasTotalLabel"),
        stored<&RDGridGroup::m_name>("name"),
    };
    return {RecordType::gridGroup, 0x0700, 1, fields};
}

KTRecordLayout RDGridGroup::getOuterLayout() const
{
    static constexpr KTRecordField fields[] = {innerRecord<&RDGridGroup::layout>("group")};
    // The record type tells rows from columns, and both wrap the same group record.
    return {m_axis == RDGridAxis::rows ? RecordType::gridRow : RecordType::gridColumn, 0x0700, 1, fields};
}

KTCode RDGridGroup::loadGroupRecord(KTRecordArchive& archive)
{
    constexpr std::uint32_t colourBits = 0x00FFFFFF;
    TRY(loadRecord(archive, getOuterLayout(), this));
    // noColour is kept as it was read, because the mask could turn it into a real colour. Other
    // values keep only their lower 24 bits.
    if (backgroundColour != noColour)
        backgroundColour &= colourBits;
    return success;
}

KTCode RDGridGroup::storeHeaderObjects(KTRecordArchive& archive) const
{
    // loadHeaderObjects() reads in this same order, so the two have to change together. The number
    // of summary labels is not written here; whoever loads them must know it.
    if (m_headerField)
        TRY(m_headerField->store(archive));
    if (m_totalLabel)
        TRY(m_totalLabel->store(archive));
    for (const auto& label : m_summaryLabels)
        TRY(label->store(archive));
    return success;
}

KTCode RDGridGroup::loadHeaderObjects(KTRecordArchive& archive, std::size_t summaryLabelCount)
{
    auto load = [&]<typename Object>(std::unique_ptr<Object>& object) {
        object = std::make_unique<Object>(m_grid);
        return m_grid.loadContained(archive, *object);
    };
    // Depends on the flags from loadGroupRecord(), which therefore has to run first. A wrong flag
    // or label count would make the next load meet the wrong record.
    if (m_loadsHeaderField)
        TRY(load(m_headerField));
    if (m_loadsTotalLabel)
        TRY(load(m_totalLabel));
    for (; summaryLabelCount > 0; --summaryLabelCount)
        TRY(load(m_summaryLabels.emplace_back()));
    // Fixes the name once the objects are loaded: a group stored without one takes the formula
    // name of its condition field, if it has such a field by now.
    m_name = getName();
    return success;
}
