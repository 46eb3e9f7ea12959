/*
 * Reads the cross-tab of an old report, builds a new one from it and moves that to its place in
 * the definition. readCrossTab puts it into a temporary section and goes on with one of two forms:
 * the simple one lists fields, the full one brings formatted cells whose objects serve as
 * patterns. placeCrossTab comes last: it takes the cross-tab out of the temporary section, which
 * then goes away together with the patterns, and gives it a new section in a footer.
 */
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "older/RDConversion.h"
#include "older/tagged/RDOldFormatConverter.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/reportobj/RDTextObject.h"

// An old report has at most one cross-tab, which takes the place of its details.

KTCode RDOldFormatConverter::readCrossTab()
{
    constexpr std::size_t simpleSize = 18;
    RDOldRecord record = TRY(m_records.read(RDOldTag::crossTab, {6, simpleSize}));
    const std::uint16_t columnGroups = record.word();
    const std::uint16_t rowGroups = record.word();
    if (m_crossTabSection)
        return refuseOldRecord();
    // Set before readArea is called, which treats the details differently as soon as this section
    // exists. It names the report footer as its area, but the converter owns it.
    m_crossTabSection = std::make_unique<RDSection>(m_definition.getReportAreaPair()->getFooterArea());

    // The size tells the two forms apart: with exactly 18, the record itself carries the section's
    // flags. The other form has an area record and a horizontal position, where a negative one
    // counts as 0.
    const bool isSimple = record.size() == simpleSize;
    if (isSimple)
        RDOldSectionFlags::read(record).applyToSection(*m_crossTabSection);
    else
        TRY(readArea());
    std::unique_ptr<RDCrossTabObject> crossTab = TRY(RDCrossTabObject::create(*m_crossTabSection));
    crossTab->setPosition({isSimple ? 0 : std::max<Twips>(record.signedWord(), 0), 0});
    // The plain pointer stays valid while the ownership passes to this section and later to the
    // final one.
    m_crossTab = crossTab.get();
    m_crossTabSection->addObject(std::move(crossTab));
    return isSimple ? readSimpleCrossTab(columnGroups, rowGroups) : readFullCrossTab(columnGroups, rowGroups);
}

KTCode RDOldFormatConverter::readSimpleCrossTab(std::uint16_t columnGroups, std::uint16_t rowGroups)
{
    RDCrossTabDefinition& grid = m_crossTab->getDefinition();
    RDFieldDefinition* summarised = TRY(readRequiredField());
    for (auto [axis, count] : {std::pair(RDGridAxis::columns, columnGroups), std::pair(RDGridAxis::rows, rowGroups)}) {
        for (; count > 0; --count)
            TRY(grid.addGroup(axis, RDGroupOptions(TRY(readRequiredField(Summaries::refused)))));
    }
    // A field that is a summary already brings its settings; another one is summarised with the
    // default ones.
    const auto* summary = castTo<RDSummaryFieldDefinition>(summarised);
    return grid.addSummarizedField(summary ? summary->getSettings() : RDSummarySettings {.field = summarised}).code();
}

// --- The form with formatted cells

// Returns the objects of the cells, row by row. They serve as patterns for those of the new cross-tab.
KTResult<std::vector<RDReportObject*>> RDOldFormatConverter::readCells()
{
    RDOldRecord grid = TRY(m_records.read(RDOldTag::cellGrid, {4}));
    // Wide enough for the product of two words: 65535 * 65535 = 4294836225 still fits 32 bits.
    std::uint32_t count = grid.word();
    Line line {.section = *m_crossTabSection, .use = Line::Use::inCrossTab};
    for (count *= grid.word(); count > 0; --count) {
        TRY(m_records.read(RDOldTag::cell));
        const RDOldTag tag = TRY(m_records.readAny()).tag;
        // A dropped cell is read like a text and removed again, so that the reader stays in step
        // with the records; an empty one adds no object.
        if (tag >= RDOldTag::firstObjectCell && tag <= RDOldTag::lastObjectCell)
            TRY(readLineObjects(1, line));
        else if (tag == RDOldTag::droppedCell)
            m_crossTabSection->removeObject(*TRY(readTextObject(line)));
        else if (tag != RDOldTag::emptyCell)
            return refuseOldRecord();
    }
    // The section still owns the objects, so these pointers hold until placeCrossTab resets it.
    return std::move(line.objects);
}

namespace {

enum class PatternSize : bool { widthOnly, whole };

struct CellPatterns {
    std::vector<RDReportObject*> summaries;
    std::vector<RDReportObject*> groupValues;
    std::vector<RDReportObject*> headings;
};

} // namespace

static KTCode copyPattern(const RDReportObject& pattern, RDReportObject* target, PatternSize size)
{
    if (!target)
        return KTRStoreError(codes::notSupported);
    target->setObjectFormat(pattern.getObjectFormat());
    target->setAdornment(pattern.getAdornment());
    // Pattern and target must be of the same sort: a field takes its formats from a field, and the
    // casts below rely on a text on both sides.
    if (auto* field = castTo<RDFieldObject>(target)) {
        TRY(field->setFieldFormat(*pattern.getFieldFormat()));
        TRY(field->setFontColour(*pattern.getFontColour()));
    } else {
        const auto& source = static_cast<const RDTextObject&>(pattern);
        auto& text = static_cast<RDTextObject&>(*target);
        TRY(text.setText(source.getText()));
        text.setHorizontalAlignment(source.getHorizontalAlignment());
        if (LogicalFont* font = source.getFont())
            text.setFont(font);
    }
    target->setSize({pattern.getWidth(), size == PatternSize::whole ? pattern.getHeight() : target->getHeight()});
    return success;
}

static KTCode applyPatterns(const CellPatterns& patterns, RDCrossTabDefinition& grid)
{
    using enum RDGridAxis;
    const std::size_t rowCount = grid.getNGroups(rows);
    const std::size_t columnCount = grid.getNGroups(columns);

    // The cells come from the innermost levels outwards, which is the order on the page.
    for (std::size_t i = 0; i < std::min(patterns.summaries.size(), grid.getCells().size()); ++i) {
        // Index 0 is the total. With 1 row group and 2 column groups, cells 0, 1 and 2 go to row 1
        // at columns 2, 1 and 0, and cell 3 starts row 0 at column 2.
        RDGridCell& cell = *grid.getCell(rowCount - i / (columnCount + 1), columnCount - i % (columnCount + 1));
        TRY(copyPattern(*patterns.summaries[i], &cell.content[0], PatternSize::whole));
    }
    for (std::size_t i = 0; i < std::min(patterns.headings.size(), columnCount + rowCount); ++i) {
        const bool isOfColumn = i < columnCount;
        // Total labels belong to groups 0 to n - 1, with columns counting up and rows counting
        // down: with 2 of each, headings 2 and 3 go to row groups 1 and 0.
        RDGridGroup& group =
            isOfColumn ? grid.getGroup(columns, i) : grid.getGroup(rows, rowCount + columnCount - 1 - i);
        TRY(copyPattern(
            *patterns.headings[i], group.getTotalLabel(), isOfColumn ? PatternSize::widthOnly : PatternSize::whole));
    }
    for (std::size_t i = 0; i < std::min(patterns.groupValues.size(), columnCount + rowCount); ++i) {
        const bool isOfColumn = i < columnCount;
        // Group values skip group 0, the total, and count up on both axes: with 2 of each, values
        // 0 to 3 go to column groups 1 and 2, then row groups 1 and 2.
        RDGridGroup& group = isOfColumn ? grid.getGroup(columns, i + 1) : grid.getGroup(rows, i - columnCount + 1);
        TRY(copyPattern(*patterns.groupValues[i], group.getHeaderFieldObject(),
            isOfColumn ? PatternSize::whole : PatternSize::widthOnly));
    }
    return success;
}

KTCode RDOldFormatConverter::readFullCrossTab(std::uint16_t columnGroups, std::uint16_t rowGroups)
{
    CellPatterns patterns;
    // Objects without a field are headings. Each list keeps the order of the cells, on which
    // applyPatterns depends.
    for (RDReportObject* object : TRY(readCells())) {
        const RDFieldDefinition* field = object->getFieldDefinition();
        (!field                                         ? patterns.headings
                : isA<RDSummaryFieldDefinition>(*field) ? patterns.summaries
                                                        : patterns.groupValues)
            .push_back(object);
    }

    RDCrossTabDefinition& grid = m_crossTab->getDefinition();
    for (auto [axis, count] : {std::pair(RDGridAxis::columns, columnGroups), std::pair(RDGridAxis::rows, rowGroups)}) {
        for (; count > 0; --count) {
            RDOldRecord record = TRY(m_records.read(RDOldTag::crossTabCondition, {14}));
            const std::uint16_t condition = record.skip(4).word();
            RDFieldDefinition* field = TRY(readRequiredField(Summaries::refused));
            TRY(grid.addGroup(axis, RDGroupOptions(field, condition, record.enumeration<VXSortDirection>())));
        }
    }
    // The first summary cell decides what is summarised; without one the cross-tab is refused.
    const auto* summary = castTo<RDSummaryFieldDefinition>(
        patterns.summaries.empty() ? nullptr : patterns.summaries.front()->getFieldDefinition());
    if (!summary)
        return KTRStoreError(codes::notSupported);
    TRY(grid.addSummarizedField({.field = summary->getSettings().field, .operation = summary->getOperation()}));
    // Needs the groups and the summary in place, since it addresses cells and groups of the
    // finished grid.
    TRY(applyPatterns(patterns, grid));

    // The options of the details were meant for the cross-tab, which is printed in their place.
    RDSection& details = *m_definition.getDetailAreaPair()->getHeaderArea().getSection(0);
    // Copied before the details are hidden, or the cross-tab would be hidden with them.
    changeOptions(*m_crossTabSection, [&](auto& options) { options = details.getSectionOptions().get(); });
    changeOptions(details, [](auto& options) { options.visible = false; });
    return success;
}

// --- Placing

// Whether the cross-tab is shown must not change whether the rest of its new area is.
static void showCrossTabSection(RDSection& section, bool isShown)
{
    RDArea& area = section.getArea();
    const bool isAlone = std::ranges::all_of(
        area.getSections(), [&](const auto& other) { return other.get() == &section || other->getObjects().empty(); });
    if (isAlone) {
        area.options.change().showArea = isShown;
    } else if (area.options->showArea) {
        changeOptions(section, [=](auto& options) { options.visible = isShown; });
    } else if (isShown) {
        // The area was hidden, so it is opened for the cross-tab, and the other sections are
        // hidden one by one to keep them out of sight. A hidden cross-tab in a hidden area needs
        // no change.
        area.options.change().showArea = true;
        for (const auto& other : area.getSections())
            changeOptions(*other, [&](auto& options) { options.visible = other.get() == &section; });
    }
}

KTCode RDOldFormatConverter::placeCrossTab()
{
    if (!m_crossTab)
        return success;
    const std::size_t groups = m_definition.getNGroups();
    // The footer of the innermost group, such as index 2 of 3 groups, or the report footer when
    // there are no groups.
    const RDAreaPair* pair = groups > 0 ? m_definition.getGroupAreaPair(groups - 1) : m_definition.getReportAreaPair();
    RDSection& section = *TRY(addConvertedSection(pair->getFooterArea()));
    section.addObject(m_crossTabSection->removeObject(*m_crossTab));

    // A copy, since the section that it comes from is destroyed next.
    const RDSectionOptionsInstance wanted = m_crossTabSection->getSectionOptions().get();
    m_crossTabSection.reset();
    changeOptions(section, [&](RDSectionOptionsInstance& options) {
        options.newPageBefore = wanted.newPageBefore;
        options.keepTogether = wanted.keepTogether;
        options.suppressIfBlank = wanted.suppressIfBlank;
        options.resetPageNumberAfter = wanted.resetPageNumberAfter;
        if (groups > 0) {
            options.printAtBottomOfPage = wanted.printAtBottomOfPage;
            options.newPageAfter = wanted.newPageAfter;
        }
    });
    showCrossTabSection(section, wanted.visible);

    // Old cells had narrow margins, and borders of their own in place of grid lines.
    for (const auto& cell : m_crossTab->getDefinition().getCells())
        cell->margins = {60, 7};
    m_crossTab->style.showGrid = m_crossTab->style.hasLineStyles = false;
    // Margins and style are set before the layout, and the minimum height is asked for after it,
    // so that the section fits the cross-tab in its final form.
    m_crossTab->layout();
    section.setHeightValue(section.getMinimumHeight());
    return success;
}
