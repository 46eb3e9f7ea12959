/*
 * Makes a grid act as one report object although it holds many: the header objects of its groups
 * and the objects in its cells. The grid definition supplies those groups and cells, and most
 * operations here gather the contained objects into one list and pass the call on to them. An
 * object path translates between a contained object and its place in the grid. When loading, the
 * grid's own record comes first, because it yields the counts of groups and cells that the
 * definition needs afterwards to load its parts.
 */
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/grid/RDCrossTabObject.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/sections/RDSection.h"

std::uint16_t RDGridObject::getGroupLevel() const
{
    // Level 0 stands both for a grid without a section and for one whose section is not in a group
    // area.
    const RDSection* section = getSection();
    return section && section->getAreaPair().isGroup() ? section->getAreaPair().getGroupLevel() : 0;
}

bool RDGridObject::getShowCellMargins() const
{
    // Only the height tells, because setShowCellMargins may keep the width of an OLAP grid's
    // margins even when they are switched off. A grid without a body cell counts as showing them.
    const RDGridCell* body = getDefinition().getBodyCell();
    return !body || body->margins.height == RDGridCell::defaultMargin;
}

void RDGridObject::setShowCellMargins(bool show)
{
    // With `show` false, an OLAP grid that has its header extras keeps the default width but gets
    // height 0; other grids get 0 for both. The new margins change the room that cells need, hence
    // the layout at the end.
    const bool needsRoomForButtons = isA<RDOlapGridObject>(*this) && !style.disableOlapHeaderExtras;
    for (const auto& cell : getDefinition().getCells())
        cell->margins = {
            show || needsRoomForButtons ? RDGridCell::defaultMargin : 0, show ? RDGridCell::defaultMargin : 0};
    layout();
}

// --- The objects inside

enum PathPart { rowLevel, columnLevel, indexInCell, headerKind };

std::vector<RDReportObject*> RDGridObject::getContainedObjects() const
{
    // Header objects come first, group by group, then the content of the cells. The pointers do
    // not own anything, and the list does not follow later changes to the grid.
    std::vector<RDReportObject*> objects;
    for (const RDGridGroup* group : getDefinition().getAllGroups())
        std::ranges::copy(group->getHeaderObjects(), std::back_inserter(objects));
    for (const auto& cell : getDefinition().getCells()) {
        for (const auto& object : cell->content.getObjects())
            objects.push_back(object.get());
    }
    return objects;
}

RDGridGroup* RDGridObject::findGroupOfObject(const RDReportObject& object) const
{
    // The test is whether there is a location, not its value, so a total label, whose location is
    // 0, is found as well.
    for (RDGridGroup* group : getDefinition().getAllGroups()) {
        if (group->getHeaderObjectLocation(object))
            return group;
    }
    return nullptr;
}

bool RDGridObject::containsObject(const RDReportObject& object) const
{
    return findGroupOfObject(object) || getDefinition().findCellOfObject(object);
}

bool RDGridObject::getPathOfContainedObject(const RDReportObject& object, RDObjectPath& path) const
{
    // A header object is described by one level and its header kind, a cell object by both levels
    // and its index in the cell. The header field object of row level 2 gives rowLevel 2 and
    // headerKind 1. The other parts are left untouched, so headerKind must be none beforehand for
    // a cell object, and columnLevel for a row header, or getContainedObjectAt would misread the
    // path.
    auto setLevel = [&](const RDGridGroup& group) {
        path.inner[group.getAxis() == RDGridAxis::rows ? rowLevel : columnLevel] =
            static_cast<std::uint16_t>(group.getIndex());
    };
    if (const RDGridGroup* group = findGroupOfObject(object)) {
        setLevel(*group);
        path.inner[headerKind] = *group->getHeaderObjectLocation(object);
        return true;
    }
    const RDGridCell* cell = getDefinition().findCellOfObject(object);
    if (!cell)
        return false;
    setLevel(*cell->groups.rows);
    setLevel(*cell->groups.columns);
    path.inner[indexInCell] = static_cast<std::uint16_t>(*cell->content.indexOf(object));
    return true;
}

RDReportObject* RDGridObject::getContainedObjectAt(const RDObjectPath& path) const
{
    const RDGridObjectDefinition& definition = getDefinition();
    // The header kind decides how the rest is read: if it is set, a column level selects the
    // columns, and otherwise the row level is used. A level or index past the end gives null, so a
    // path that no longer fits the grid finds nothing.
    if (path.inner[headerKind] != RDObjectPath::none) {
        const bool isOfColumn = path.inner[columnLevel] != RDObjectPath::none;
        auto groups = definition.getGroups(isOfColumn ? RDGridAxis::columns : RDGridAxis::rows);
        const std::size_t level = path.inner[isOfColumn ? columnLevel : rowLevel];
        return level < groups.size() ? groups[level]->getHeaderObjectAt(path.inner[headerKind]) : nullptr;
    }
    const RDGridCell* cell = definition.getCell(path.inner[rowLevel], path.inner[columnLevel]);
    return cell && path.inner[indexInCell] < cell->content.size() ? &cell->content[path.inner[indexInCell]] : nullptr;
}

void RDGridObject::adopt(RDReportObject& object) const
{
    // The reference is built from the section and the position that apply at this moment, so the
    // object must have its position before it is adopted.
    object.setContainerRef(std::make_unique<RDGridContainerRef>(
        RDGridContainerRef::Container::grid, getSection(), object.getPosition(), this));
}

KTCode RDGridObject::loadContained(KTRecordArchive& archive, RDReportObject& object) const
{
    // Loading comes before adopting, because adopt reads the object's position.
    TRY(object.load(archive, getSection()));
    adopt(object);
    return success;
}

KTCode RDGridObject::setSection(RDSection* section)
{
    // The grid moves first and its objects follow. The first failure ends the loop, so the objects
    // before it have then already been given the new section.
    TRY(RDReportObject::setSection(section));
    for (RDReportObject* object : getContainedObjects())
        TRY(object->setSection(section));
    return success;
}

void RDGridObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDReportObject::visitConditionFormulas(visit);
    for (const RDReportObject* object : getContainedObjects())
        object->visitConditionFormulas(visit);
}

void RDGridObject::recheckHyperlinkFormulas()
{
    RDReportObject::recheckHyperlinkFormulas();
    std::ranges::for_each(getContainedObjects(), &RDReportObject::recheckHyperlinkFormulas);
}

void RDGridObject::upgradeHyperlinkType()
{
    std::ranges::for_each(getContainedObjects(), &RDReportObject::upgradeHyperlinkType);
}

void RDGridObject::propagateRefresh()
{
    std::ranges::for_each(getContainedObjects(), &RDReportObject::propagateRefresh);
}

void RDGridObject::applyDefaultFormats()
{
    std::ranges::for_each(getContainedObjects(), &RDReportObject::applyDefaultFormats);
}

void RDGridObject::applySystemDefaultFormats()
{
    std::ranges::for_each(getContainedObjects(), &RDReportObject::applySystemDefaultFormats);
}

KTCode RDGridObject::finishLoading()
{
    for (RDReportObject* object : getContainedObjects())
        TRY(object->finishLoading());
    return success;
}

// --- Storage

KTCode RDGridObject::storeCounts(KTRecordArchive& archive) const
{
    // Columns, rows, then cells: loadCounts relies on this order.
    TRY(storeCount(archive, getDefinition().getNLevels(RDGridAxis::columns), UINT16_MAX));
    TRY(storeCount(archive, getDefinition().getNLevels(RDGridAxis::rows), UINT16_MAX));
    return storeCount(archive, getDefinition().getCells().size(), UINT16_MAX);
}

KTCode RDGridObject::loadCounts(KTRecordArchive& archive)
{
    constexpr std::uint16_t firstWithColumnIndent = 0x0A02;
    // This has to be settled here, because the counts stand before the fields in the record that
    // depend on it. A file of version 0x0A01 lacks the column indent fields and the flag for OLAP
    // header extras, so these are skipped and keep their values. Without a report the record is
    // taken to be recent.
    const RDReportDefinition* report = getReport();
    m_hasColumnIndentInRecord = !report || report->getFileVersion() >= firstWithColumnIndent;
    TRY(archive.loadCountOfRecords(m_groupsToLoad.columns));
    TRY(archive.loadCountOfRecords(m_groupsToLoad.rows));
    return archive.loadCountOfRecords(m_cellsToLoad);
}

KTRecordLayout RDGridObject::gridLayout()
{
    using Grid = RDGridObject;
    using Style = RDGridStyle;
    using Flags = RDPerAxis<bool>;
    using Lengths = RDPerAxis<Twips>;
    constexpr auto style = &Grid::style;
    constexpr auto isRecent = &Grid::m_hasColumnIndentInRecord;
    // The order of the entries is the order in the record. It is not uniform: columns precede rows
    // for suppressEmpty, but rows precede columns for totalsFirst. The entry "counts" must stay
    // ahead of the conditional ones.
    static constexpr KTRecordField fields[] = {
        baseRecord<Grid, RDReportObject>("object"),
        storedInside<style, &Style::hasLineStyles>("hasLineStyles"),
        storedInside<style, &Style::showGrid>("showGrid"),
        storedInside<style, &Style::styleWord>("styleWord"),
        storedInside<&Grid::m_headerSize, &TwipSize::height>("columnHeaderHeight"),
        storedInside<&Grid::m_headerSize, &TwipSize::width>("rowHeaderWidth"),
        stored<&Grid::m_arrangedPosition>("arrangedPosition"),
        stored<&Grid::m_gridId>("gridId"),
        storedInside<style, &Style::keepColumnsTogether>("keepColumnsTogether"),
        storedInside<style, &Style::repeatRowLabels>("repeatRowLabels"),
        storedInside<style, &Style::suppressEmpty, &Flags::columns>("suppressEmptyColumns"),
        storedInside<style, &Style::suppressEmpty, &Flags::rows>("suppressEmptyRows"),
        byHand<&Grid::storeCounts, &Grid::loadCounts>("counts"),
        storedInside<style, &Style::totalsFirst, &Flags::rows>("rowTotalsOnTop"),
        storedInside<style, &Style::totalsFirst, &Flags::columns>("columnTotalsOnLeft"),
        storedInside<style, &Style::indentLabels, &Flags::rows>("indentRowLabels"),
        storedInside<style, &Style::labelIndent, &Lengths::rows>("rowLabelIndent"),
        onlyIf<isRecent>(storedInside<style, &Style::indentLabels, &Flags::columns>("indentColumnLabels")),
        onlyIf<isRecent>(storedInside<style, &Style::labelIndent, &Lengths::columns>("columnLabelIndent")),
        onlyIf<isRecent>(storedInside<style, &Style::disableOlapHeaderExtras>("disableOlapHeaderExtras")),
        stored<&Grid::fitsNames>("fitsNames"),
    };
    return {RecordType::gridObject, 0x0700, 2, fields};
}

KTCode RDGridObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDReportObject::storeComponents(archive));
    TRY(style.lineStyles.store(archive));
    return getDefinition().store(archive);
}

KTCode RDGridObject::loadComponents(KTRecordArchive& archive)
{
    m_hasColumnIndentInRecord = true; // for the next save
    TRY(RDReportObject::loadComponents(archive));
    // A grid is not kept together on a page. This follows the base class's loading so that neither
    // a loaded setting nor a loaded formula for it remains.
    m_objectFormat.change().keepTogether = false;
    m_objectFormat.setConditionFormula(nullptr, RDFormattingKind::keepObjectTogether);
    // The type of the column records is where the search for line styles ends, so a file without
    // them keeps the present styles and the definition can still be loaded.
    TRY(style.lineStyles.load(archive, getColumnRecordType()));
    return getDefinition().load(archive, m_groupsToLoad, m_cellsToLoad);
}

void RDGridObject::dumpComponents(KTString& out) const
{
    RDReportObject::dumpComponents(out);
    for (const RDReportObject* object : getContainedObjects())
        out += object->dump();
}

KTCode RDGridObject::storePageValues(KTRecordArchive& archive) const
{
    const RDGridCell* body = getDefinition().getBodyCell();
    const bool isSideBySide =
        isA<RDCrossTabObject>(*this) && body && body->content.orientation == RDSummaryOrientation::sideBySide;
    // The flags fill the bits from the lowest up, in the order of the list, and the third is
    // always set. A cross-tab that shows its grid, has no line styles and puts its summaries side
    // by side gives 1 + 4 + 16 = 21. Reordering the list would change the meaning of the bits.
    std::uint8_t flags = 0;
    for (int bit = 0;
         const bool flag : {style.showGrid, style.hasLineStyles, true, isA<RDOlapGridObject>(*this), isSideBySide})
        flags |= static_cast<std::uint8_t>(flag << bit++);
    TRY(archive.store(flags));
    TRY(archive.store(style.styleWord));
    for (const RDGridAxis axis : bothAxes) {
        const std::size_t levels =
            getDefinition().getNHeaderLevels(axis, RDGridObjectDefinition::SummaryLabels::included);
        TRY(archive.storeCompressed(static_cast<std::uint16_t>(levels)));
    }
    return success;
}

std::optional<KTRecordLayout> RDGridObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        writtenByHand<&RDGridObject::storePageValues>("values"),
        written<&RDGridObject::getPageToolTip>("toolTip"),
        written<&RDGridObject::getPageName>("name"),
    };
    return KTRecordLayout {PageRecordType::gridObject, 0x0550, 2, fields};
}
