/*
 * Reads the area records of an old report into the sections of the new one, and finds the section
 * that belongs to an old area number. readArea picks the target by the record's kind; fillArea
 * sets the area's options and hands on to fillSection, or to readSplitArea when blank lines are to
 * vanish. Both read the text lines before the graphic objects and note in m_linePlaces, under the
 * first section, where each line went. The two fix methods belong after the reading, as
 * fixReportAreas looks for sections without such a note.
 */
#include "older/RDConversion.h"
#include "older/tagged/RDOldFormatConverter.h"
#include "reportdef/reportobj/RDTwips.h"

// --- Area numbers

bool RDOldFormatConverter::hasReportHeader() const { return m_header.version.major >= 4 && m_header.nAreas >= 5; }

// The areas are numbered in one sequence: the report header if there is one, the page header, the group headers, the
// details, the group footers, perhaps a grand total, the page footer and, with a report header, the report footer.
RDArea* RDOldFormatConverter::getAreaForOldArea(std::uint16_t oldNumber) const
{
    const RDAreaPair& report = *m_definition.getReportAreaPair();
    const RDAreaPair& page = *m_definition.getPageAreaPair();
    const int groups = m_header.nGroups;
    const int number = hasReportHeader() ? oldNumber - 1 : oldNumber; // from the page header
    // With 2 groups, 6 areas and a report header this is 6 + 4 - 3 = 7: 0 is the page header, 1
    // and 2 the group headers, 3 the details, 4 and 5 the group footers, 6 the grand total, and 8
    // the report footer.
    const int pageFooter = m_header.nAreas + 2 * groups - (hasReportHeader() ? 3 : 1);
    auto getGroup = [this](int index) { return m_definition.getGroupAreaPair(static_cast<std::size_t>(index)); };

    if (number < 0)
        return &report.getHeaderArea();
    if (number == 0)
        return &page.getHeaderArea();
    if (number <= groups)
        return &getGroup(number - 1)->getHeaderArea();
    if (number == groups + 1)
        return &m_definition.getDetailAreaPair()->getHeaderArea();
    // Footers come in the reverse order of the headers: with 2 groups, 4 is the footer of group 1
    // and 5 that of group 0.
    if (number <= 2 * groups + 1)
        return &getGroup(2 * groups + 1 - number)->getFooterArea();
    // Must precede the next test: without a grand total, the page footer itself has the number 2 *
    // groups + 2.
    if (number == pageFooter)
        return &page.getFooterArea();
    const bool isOfReport = number == 2 * groups + 2 || (hasReportHeader() && number == pageFooter + 1);
    return isOfReport ? &report.getFooterArea() : nullptr;
}

RDSection* RDOldFormatConverter::getSectionForOldArea(std::uint16_t number) const
{
    const RDArea* area = getAreaForOldArea(number);
    // This compares the old number, which still counts the report header: the last one is 6 + 4 -
    // 1 = 9 with 6 areas and 2 groups. Behind a grand total, that footer isn't in section 0.
    const bool isLastFooter = hasReportHeader() && number == m_header.nAreas + 2 * m_header.nGroups - 1;
    return area ? area->getSection(isLastFooter ? m_lastReportFooter : 0) : nullptr;
}

// --- Reading

KTCode RDOldFormatConverter::readArea()
{
    using enum RDOldArea::Kind;
    const RDOldArea record = TRY(RDOldArea::read(m_records));
    RDArea& footer = m_definition.getReportAreaPair()->getFooterArea();
    switch (record.kind) {
    case reportHeader:
        return fillArea(*m_definition.getReportAreaPair()->getHeaderArea().getSection(0), record);
    case pageHeader:
        return fillArea(*m_definition.getPageAreaPair()->getHeaderArea().getSection(0), record);
    case pageFooter:
        return fillArea(*m_definition.getPageAreaPair()->getFooterArea().getSection(0), record);
    case details: {
        RDSection& section = *m_definition.getDetailAreaPair()->getHeaderArea().getSection(0);
        if (!m_crossTabSection)
            return fillArea(section, record);
        // With a cross-tab, the options go to the section and leave the area alone, and the lines
        // stay in a single section.
        record.flags.applyToSection(section);
        return fillSection(section, record, Splitting::forbidden);
    }
    case grandTotal:
    case reportFooter: {
        // Where the two share the area, each has its options in its section.
        const bool isSecond = record.kind == reportFooter && m_hasFirstReportFooter;
        // A report footer gets a section of its own if a grand total has taken the first.
        RDSection* section = isSecond ? TRY(addConvertedSection(footer)) : footer.getSection(0);
        if (record.kind == grandTotal)
            m_hasFirstReportFooter = true;
        else
            m_lastReportFooter = section->getIndexInArea();
        const bool sharesArea = record.kind == grandTotal || (isSecond && m_header.nAreas % 2 == 0);
        // Lines are split for blank suppression through fillArea alone, so such a record goes
        // there even if the area is shared.
        if (record.flags.suppressBlankLines || !sharesArea)
            return fillArea(*section, record);
        record.flags.applyToSection(*section);
        return fillSection(*section, record, Splitting::allowed);
    }
    }
    return refuseOldRecord();
}

KTCode RDOldFormatConverter::readGroup(RDGroupAreaPair& group)
{
    RDGroupOptions options;
    TRY(readGroupOptions(options));
    group.setGroupOptions(options);
    // The records of the header and the footer follow the group's options in this order.
    for (const RDAreaSide side : {RDAreaSide::header, RDAreaSide::footer})
        TRY(fillArea(*group.getArea(side).getSection(0), TRY(RDOldArea::read(m_records))));
    return success;
}

static void setKeepTogether(RDSection& section, const RDOldArea& record)
{
    changeOptions(section, [&](auto& options) { options.keepTogether = record.flags.keepTogether; });
}

static void setHeightAtLeast(RDSection& section, Twips height)
{
    // A height of 0 thus shrinks the section to the minimum that it needs.
    section.setHeightValue(std::max(section.getMinimumHeight(), height));
}

static KTResult<RDSection*> addSectionAfter(const RDSection& section)
{
    return addConvertedSection(section.getArea(), section.getIndexInArea() + 1U);
}

// The options of the record become those of the section's area.
KTCode RDOldFormatConverter::fillArea(RDSection& section, const RDOldArea& record)
{
    record.flags.applyToArea(section.getArea());
    setKeepTogether(section, record);
    return record.flags.suppressBlankLines ? readSplitArea(section, record)
                                           : fillSection(section, record, Splitting::allowed);
}

KTCode RDOldFormatConverter::fillSection(RDSection& first, const RDOldArea& record, Splitting splitting)
{
    RDSection* section = TRY(readTextLines(record.nLines, first, splitting));
    // Graphics share the section of the lines unless these were split. Then they get another one
    // behind the last, which starts at height 0 and is raised below to the minimum that it needs.
    if (section != &first && record.nGraphicObjects > 0) {
        section = TRY(addSectionAfter(*section));
        section->setHeightValue(0);
        setKeepTogether(*section, record);
        changeOptions(*section, [](auto& options) { options.underlaySection = true; });
    }
    TRY(readGraphicObjects(record.nGraphicObjects, *section));
    setHeightAtLeast(*section, section->getHeight());
    return success;
}

// The lines below an object that can grow begin a new section, so that they move down with it.
KTResult<RDSection*> RDOldFormatConverter::readTextLines(std::uint16_t count, RDSection& first, Splitting splitting)
{
    std::vector<LinePlace> places;
    RDSection* section = &first;
    Twips top = 0;
    for (; count > 0; --count) {
        Line line {*section, top};
        TRY(readTextLine(line));
        places.push_back({section, top, line.height});
        top = toTwips(std::int64_t {top} + line.height);
        // Of three lines of 240 where the second can grow, two fill a section of 480 and the third
        // starts at 0 in the next. Below the last line there is nothing to move down, so it adds
        // no section.
        if (splitting == Splitting::allowed && count > 1 && line.canGrow()) {
            setHeightAtLeast(*section, std::exchange(top, 0));
            section = TRY(addSectionAfter(*section));
            section->setSectionOptions(first.getSectionOptions());
        }
    }
    setHeightAtLeast(*section, top);
    // An entry without height closes the list and marks where the text ends.
    places.push_back({section, top, 0});
    m_linePlaces[&first] = std::move(places);
    return section;
}

// Each line becomes a section, which is suppressed when it is blank. Graphics lie under them in the first section.
KTCode RDOldFormatConverter::readSplitArea(RDSection& first, const RDOldArea& record)
{
    first.getArea().options.change().suppressIfBlank = false;
    first.setHeightValue(0);
    std::vector<LinePlace> places;
    RDSection* section = &first;
    for (std::uint16_t i = 0; i < record.nLines; ++i) {
        // Graphics keep the first section to themselves: three lines make four sections with
        // graphics and three without.
        if (i > 0 || record.nGraphicObjects > 0)
            section = TRY(addSectionAfter(*section));
        setKeepTogether(*section, record);
        changeOptions(*section, [](auto& options) { options.suppressIfBlank = true; });
        Line line {*section};
        TRY(readTextLine(line));
        setHeightAtLeast(*section, line.height);
        places.push_back({section, 0, line.height});
    }
    places.push_back({section, section->getHeight(), 0});
    m_linePlaces[&first] = std::move(places);

    if (record.nGraphicObjects > 0) {
        TRY(readGraphicObjects(record.nGraphicObjects, first));
        changeOptions(first, [](auto& options) { options.underlaySection = true; });
        setHeightAtLeast(first, first.getHeight());
    }
    return success;
}

// --- After reading

// The oldest reports lack a report header and may lack a footer. Those sections must take no room.
void RDOldFormatConverter::fixReportAreas()
{
    for (const RDAreaSide side : {RDAreaSide::header, RDAreaSide::footer}) {
        RDSection& section = *m_definition.getReportAreaPair()->getArea(side).getSection(0);
        // No note means that no record has filled this section.
        if (!m_linePlaces.contains(&section))
            setHeightAtLeast(section, 0);
    }
}

// Page areas are suppressed through their sections.
void RDOldFormatConverter::fixPageAreas()
{
    for (const RDAreaSide side : {RDAreaSide::header, RDAreaSide::footer}) {
        RDArea& area = m_definition.getPageAreaPair()->getArea(side);
        // The area becomes visible in either case; its old value tells whether the sections are
        // hidden instead.
        if (std::exchange(area.options.change().visible, true))
            continue;
        for (const auto& section : area.getSections())
            changeOptions(*section, [](auto& options) { options.visible = false; });
    }
}
