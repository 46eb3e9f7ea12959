// Random designs against a plain model of pages. Every section is one line, so the model only needs the rules: for what
// is hidden or blank, for requested breaks, for what keeps together, and for repeated headings.
//
//   PAGE_MODELS=10000 build/bin/test-print-format --gtest_filter='PageModel*'     tries more than ./check does
#include "print/format/TestPages.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// The conditions of a section or an area. Each holds for the records whose number leaves a rest.
struct ModelConditions {
    // With divisor 3 and rest 1 it holds for the records 1, 4 and 7. With divisor 1 the rest can
    // only be 0, and it holds for every record.
    struct Condition {
        int divisor;
        int rest;
    };
    std::map<RDFormattingKind, Condition> all;

    // A kind without a condition holds for no record.
    bool hold(RDFormattingKind kind, int record) const
    {
        auto found = all.find(kind);
        return found != all.end() && record % found->second.divisor == found->second.rest;
    }
    // The kind must have a condition, or at() throws. The column n counts the records from 1, as
    // hold() does, so the formula and the model agree on each record.
    KTString getFormula(RDFormattingKind kind) const
    {
        const auto [divisor, rest] = all.at(kind);
        return KTString::fromUtf8("{t.n} mod " + std::to_string(divisor) + " = " + std::to_string(rest));
    }
    std::string describe() const
    {
        std::string text;
        for (const auto& [kind, condition] : all)
            text += " " + std::to_string(static_cast<int>(kind)) + " if " + getFormula(kind).toUtf8() + ",";
        return text;
    }
};

struct ModelArea {
    const char* name;
    int level; // 0 for the report, 3 for the details
    bool isHeader;
    ModelConditions conditions = {};
    std::vector<ModelConditions> sections = {};
    bool keepsTogether = false;
};

struct ModelDesign {
    explicit ModelDesign(unsigned seed);
    std::string describe() const;

    // Counts the page header but not the page footer, for which showPages() adds one more line to
    // the page.
    int lines;
    std::vector<std::array<int, 2>> groups; // of each record, the outer one first
    // The order in which one record would print them. PageModel relies on the places: the header
    // of a group level is at that index, and its footer at 6 minus the level. showPages() lists
    // its sections in the same order.
    std::vector<ModelArea> areas {{"RH", 0, true}, {"GH1", 1, true}, {"GH2", 2, true}, {"D", 3, true},
        {"GF2", 2, false}, {"GF1", 1, false}, {"RF", 0, false}};
    std::array<bool, 2> keepsGroup;
    std::array<bool, 2> repeatsHeader;
};

// All choices come from one generator, so a seed always names the same design within one build. An
// added, removed or moved draw changes all that are drawn after it, and with them what a reported
// seed stands for.
ModelDesign::ModelDesign(unsigned seed)
{
    using enum RDFormattingKind;
    std::mt19937 random(seed);
    auto between = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
    auto chance = [&](int percent) { return between(1, 100) <= percent; };
    auto draw = [&](ModelConditions& conditions, RDFormattingKind kind, int percent) {
        // Drawn also when no condition comes of it. The rest stays below the divisor, as otherwise
        // the condition could never hold.
        const int divisor = between(1, 4);
        if (chance(percent))
            conditions.all[kind] = {divisor, between(0, divisor - 1)};
    };
    lines = between(5, 12);
    std::array<int, 2> group {};
    for (int count = between(1, 14); count > 0; --count) {
        // Adds 0 or 1, so the values never fall. The inner value doesn't start again with a new
        // outer group: 0/1 may be followed by 1/1, which is still another inner group.
        group[0] += chance(25);
        group[1] += chance(40);
        groups.push_back(group);
    }
    for (ModelArea& area : areas) {
        area.keepsTogether = chance(20);
        area.sections.resize(chance(50) ? 2 : 1);
        for (ModelConditions& section : area.sections)
            draw(section, suppressIfBlank, 12);
        // With a single section, front and back are the same one. It then gets two draws of each
        // kind, and the later condition replaces the earlier one.
        for (ModelConditions* conditions : {&area.conditions, &area.sections.front(), &area.sections.back()}) {
            draw(*conditions, suppressSection, 20);
            for (const RDFormattingKind kind : {newPageBefore, newPageAfter, resetPageNumberAfter})
                draw(*conditions, kind, 5);
            draw(*conditions, printAtBottomOfPage, area.name == std::string("RH") ? 0 : 2);
        }
    }
    for (const std::size_t level : {0, 1}) {
        keepsGroup[level] = chance(20);
        repeatsHeader[level] = chance(35);
    }
}

// Goes into the message of a failed comparison, where the numbers before "if" are those of the
// formatting kinds.
std::string ModelDesign::describe() const
{
    std::string text = std::to_string(lines) + " lines, records in";
    for (const auto& [outer, inner] : groups)
        text += " " + std::to_string(outer) + "/" + std::to_string(inner);
    for (const std::size_t level : {0, 1})
        text += std::string(keepsGroup[level] ? ", keeps" : ",") + (repeatsHeader[level] ? " repeats" : "");
    for (const ModelArea& area : areas) {
        text +=
            std::string("\n") + area.name + (area.keepsTogether ? " keeps together" : "") + area.conditions.describe();
        for (const ModelConditions& section : area.sections)
            text += " |" + section.describe();
    }
    return text + "\n";
}

// --- The model

class PageModel {
public:
    explicit PageModel(const ModelDesign& design);
    std::string layOut();

private:
    using enum RDFormattingKind;

    // A section for one record, whether it is shown or not.
    struct Step {
        const ModelArea* area;
        std::size_t section;
        std::size_t areaStart; // the step of its area's first section
        int record; // from 1

        const ModelConditions& getConditions() const { return area->sections[section]; }
        bool isLast() const { return section + 1 == area->sections.size(); }
        bool hasIn(RDFormattingKind kind) const { return getConditions().hold(kind, record); }
        bool hasInArea(RDFormattingKind kind) const { return area->conditions.hold(kind, record); }
        // Asks about any record, not just the step's own, because a repeated heading is judged and
        // printed for the first record shown on the new page.
        bool isShownFor(int other) const
        {
            return !area->conditions.hold(suppressSection, other) && !getConditions().hold(suppressSection, other)
                && !getConditions().hold(suppressIfBlank, other);
        }
        // A second section is marked by a plus, so record 5 gives "GH1:5 " for the first one and
        // "GH1+:5 " for the second. The formulas in showPages() must yield the same texts.
        std::string getText(int other) const
        {
            return area->name + std::string(section, '+') + ":" + std::to_string(other) + " ";
        }
    };
    struct Line {
        std::string text;
        int record;
        enum class Kind : std::uint8_t { pageHeader, groupHeader, other } kind;
        int level;
    };
    struct Page {
        std::vector<Line> lines;
        std::size_t next; // the first step of the next page
        // Stays false while a page shows nothing or only the report header. Such a page gets no
        // footer either, except at the end of the report, where layOut() adds both.
        bool hasPageHeader = false;
        bool resetsNumbering = false;
    };
    // Headings are left out when they would leave no room for a section of the page's own.
    enum class Headings : bool { leftOut, repeated };

    void add(std::size_t area, std::size_t record);
    std::vector<Line> repeatHeadings(std::size_t start, const Step& shown) const;
    Page layOutPage(std::size_t start, Headings) const;
    int getRecordOfFooter(const Page&) const;

    // The steps point to the areas in it, so the design must outlive the model.
    const ModelDesign& m_design;
    std::vector<Step> m_steps;
};

// Writes out all sections in the order of printing, hidden ones too. The groups 0/0, 0/1, 1/1 give
// RH GH1 GH2 D GF2 for record 1 with the report header, GH2 D GF2 GF1 for record 2, and GH1 GH2 D
// GF2 GF1 RF for record 3. There is at least one record, so count - 1 can't wrap around.
PageModel::PageModel(const ModelDesign& design)
    : m_design(design)
{
    const auto& groups = design.groups;
    const std::size_t count = groups.size();
    add(0, 0);
    for (std::size_t i = 0; i < count; ++i) {
        // An inner group also ends where the outer one does, even if its own value stays the same.
        auto isInOther = [&](std::size_t neighbour, std::size_t level) {
            return groups[i][0] != groups[neighbour][0] || (level == 1 && groups[i][1] != groups[neighbour][1]);
        };
        for (const std::size_t level : {0, 1}) {
            if (i == 0 || isInOther(i - 1, level))
                add(1 + level, i);
        }
        add(3, i);
        // Footers close the inner group first, the reverse of the headers.
        for (const std::size_t level : {1, 0}) {
            if (i + 1 == count || isInOther(i + 1, level))
                add(5 - level, i);
        }
    }
    add(6, count - 1);
}

void PageModel::add(std::size_t area, std::size_t record)
{
    const std::size_t start = m_steps.size();
    for (std::size_t section = 0; section < m_design.areas[area].sections.size(); ++section)
        m_steps.push_back({&m_design.areas[area], section, start, static_cast<int>(record) + 1});
}

// Returns those of the groups that go on from the page before.
std::vector<PageModel::Line> PageModel::repeatHeadings(std::size_t start, const Step& shown) const
{
    std::vector<Line> lines;
    // A group's footer belongs to its own level, so below GF1 only GH1 can be repeated. The report
    // footer has level 0 and repeats nothing.
    for (int level = 1; level <= std::min(shown.area->level, 2); ++level) {
        const ModelArea* header = &m_design.areas[static_cast<std::size_t>(level)];
        auto isHeader = [&](const Step& step) { return step.area == header && step.record <= shown.record; };
        // The latest header up to the shown record is that of its group. There always is one,
        // since the first record opens both groups.
        const auto last = std::find_if(m_steps.rbegin(), m_steps.rend(), isHeader);
        // Only sections from before the page are repeated. If the group starts on this page,
        // areaStart isn't below start and the loop does nothing. If the page begins between two
        // sections of a header, just the first is repeated.
        for (std::size_t i = last->areaStart; i < start && m_steps[i].area == header; ++i) {
            if (m_design.repeatsHeader[static_cast<std::size_t>(level - 1)] && m_steps[i].isShownFor(shown.record))
                lines.push_back({m_steps[i].getText(shown.record), shown.record, Line::Kind::groupHeader, level});
        }
    }
    return lines;
}

// Goes through the steps from start until one doesn't fit or must begin a new page, and then may
// move the last area or a kept group on to the next page. What moves is never the first section
// shown on the page, so each page gets further than the one before and layOut() comes to an end.
PageModel::Page PageModel::layOutPage(std::size_t start, Headings headings) const
{
    // A group that is to stay on one page: where its lines would start, and the step with which
    // the next page begins if it doesn't fit.
    struct Kept {
        int level;
        std::size_t line;
        std::size_t step;
    };
    Page page {.next = m_steps.size()};
    std::vector<Line>& lines = page.lines;
    const auto lineCount = static_cast<std::size_t>(m_design.lines);
    std::optional<Kept> kept;
    // Larger than any index, so std::min takes the first real value and then keeps it.
    constexpr std::size_t none = SIZE_MAX;
    std::size_t firstOfBody = none, firstOfArea = none, breakStep = none, resetLine = none;
    bool isBreakRequested = false;
    bool isFilled = false; // by something at its bottom
    // A section at the bottom leaves no room below it. If it belongs to the kept group's own
    // level, that group is no longer moved.
    auto fill = [&](const Step& step) {
        isFilled = true;
        if (kept && kept->level == step.area->level)
            kept.reset();
    };
    // Works for hidden sections too, but only once the page shows something. Otherwise a request
    // at the top could leave an empty page.
    auto applyEnd = [&](const ModelConditions& conditions, int record) {
        isBreakRequested |= firstOfBody != none && conditions.hold(newPageAfter, record);
        if (firstOfBody != none && conditions.hold(resetPageNumberAfter, record))
            resetLine = std::min(resetLine, lines.size());
    };

    for (std::size_t i = start; i < m_steps.size(); ++i) {
        const Step& step = m_steps[i];
        const ModelArea& area = *step.area;
        if (i == step.areaStart)
            firstOfArea = none;
        // GH2 right after GH1 doesn't begin anew, since the loop below has looked at both levels
        // from GH1. The first step is a report header, of level 0, so i - 1 is not reached for it.
        const bool beginsGroups =
            i == step.areaStart && area.isHeader && area.level % 3 != 0 && m_steps[i - 1].area != &m_design.areas[1];
        // The outermost group that keeps together wins, and one that is already kept stays. If
        // only the inner group keeps together, it is still kept from GH1 on, so that the outer
        // heading moves along. At the top of a page nothing is kept, as moving would gain no room.
        for (int level = area.level; beginsGroups && firstOfBody != none && !kept && level <= 2; ++level) {
            if (m_design.keepsGroup[static_cast<std::size_t>(level - 1)])
                kept = {level, lines.size(), i};
        }
        isBreakRequested |= firstOfBody != none
            && (step.hasIn(newPageBefore) || (i == step.areaStart && step.hasInArea(newPageBefore)));
        // A break waits until something is shown, but the next page begins where it was first due.
        // If step 7 asks for a page after it, step 8 is hidden and step 9 shown, the next page
        // starts with step 8.
        if (isBreakRequested)
            breakStep = std::min(breakStep, i);
        if (step.isShownFor(step.record)) {
            if (isBreakRequested) {
                page.next = breakStep;
                break;
            }
            // The report header stands above the page header, so the first section after it brings
            // the page header, with its own record.
            if (!page.hasPageHeader && &area != &m_design.areas.front()) {
                page.hasPageHeader = true;
                lines.push_back({"PH:" + std::to_string(step.record) + " ", step.record, Line::Kind::pageHeader, 0});
                if (start > 0 && headings == Headings::repeated)
                    std::ranges::copy(repeatHeadings(start, step), std::back_inserter(lines));
            }
            if (isFilled || lines.size() >= lineCount) {
                // Only the page header and repeated headings are there. On a page of 5 lines, two
                // groups with two header sections each and the page header fill it all. Without
                // the headings one line is taken, so this happens only once.
                if (firstOfBody == none)
                    return layOutPage(start, Headings::leftOut);
                // Takes back the area's sections that already stand here, unless they are the
                // first on the page, where moving them would make no progress.
                const bool movesArea =
                    area.keepsTogether && firstOfArea != none && firstOfArea != firstOfBody && step.areaStart >= start;
                page.next = movesArea ? step.areaStart : i;
                if (movesArea)
                    lines.resize(firstOfArea);
                break;
            }
            firstOfBody = std::min(firstOfBody, lines.size());
            firstOfArea = std::min(firstOfArea, lines.size());
            const bool isGroupHeader = area.isHeader && area.level % 3 != 0;
            lines.push_back({step.getText(step.record), step.record,
                isGroupHeader ? Line::Kind::groupHeader : Line::Kind::other, area.level});
            // If the area has the condition as well, the page isn't filled before its last
            // section, so that its sections stay together at the bottom.
            if (step.hasIn(printAtBottomOfPage) && !step.hasInArea(printAtBottomOfPage))
                fill(step);
        }
        applyEnd(step.getConditions(), step.record);
        if (!step.isLast())
            continue;
        applyEnd(area.conditions, step.record);
        if (firstOfArea != none && step.hasInArea(printAtBottomOfPage))
            fill(step);
        // The group has ended within the page, so there is nothing left to move. This counts for a
        // hidden footer too.
        if (!area.isHeader && kept && kept->level == area.level)
            kept.reset();
    }
    if (page.next < m_steps.size() && kept && kept->line < lines.size()) {
        const bool staysBelowHeader = lines[kept->line].kind == Line::Kind::pageHeader;
        lines.resize(kept->line + staysBelowHeader);
        page.next = kept->step;
    }
    // A reset counts only if its line is still here. One noted after 6 lines is void when the page
    // was cut back to 4, and comes again with the lines that moved.
    page.resetsNumbering = resetLine <= lines.size();
    return page;
}

// Returns that of the last line. A heading whose rows follow on the next page doesn't count, unless it is all there is.
int PageModel::getRecordOfFooter(const Page& page) const
{
    const Step& next = m_steps[std::min(page.next, m_steps.size() - 1)];
    // Rows can follow only if the next page goes on with a header or the details. Before a footer
    // or at the end level 0 makes the last line count, even if it is a heading.
    int level = page.next < m_steps.size() && next.area->isHeader ? next.area->level : 0;
    int record = next.record, recordOfHeading = 0;
    for (const Line& line : page.lines | std::views::reverse) {
        if (line.kind == Line::Kind::pageHeader)
            continue;
        // Goes up from what comes next. If the page ends with D:4 GH1:5 GH2:5 and D:5 follows,
        // both headings are passed over and the footer shows 4. The same level and record means
        // another section of the same header.
        const bool isAbove = line.level < level || (line.level == level && line.record == record);
        if (line.kind != Line::Kind::groupHeader || !isAbove)
            return line.record;
        recordOfHeading = recordOfHeading > 0 ? recordOfHeading : line.record;
        level = line.level;
        record = line.record;
    }
    return recordOfHeading > 0 ? recordOfHeading : next.record;
}

std::string PageModel::layOut()
{
    std::vector<Page> pages;
    for (std::size_t next = 0; next < m_steps.size(); next = pages.back().next)
        pages.push_back(layOutPage(next, Headings::repeated));
    std::string texts;
    for (std::size_t first = 0; first < pages.size();) { // a run of numbers
        // The run ends with the page that resets. If the third of five pages does, they are
        // numbered 1/3 to 3/3 and then 1/2 and 2/2. Without a reset the search gives the end, and
        // min takes back the 1 that is too many.
        auto last = std::ranges::find(
            pages.begin() + static_cast<std::ptrdiff_t>(first), pages.end(), true, &Page::resetsNumbering);
        const std::size_t count = std::min(static_cast<std::size_t>(last - pages.begin()) + 1, pages.size()) - first;
        for (std::size_t i = 0; i < count; ++i) {
            Page& page = pages[first + i];
            // Only the last page can have the end as its next step.
            if (page.next == m_steps.size() && !page.hasPageHeader) {
                page.hasPageHeader = true;
                const int record = m_steps.back().record;
                page.lines.push_back({"PH:" + std::to_string(record) + " ", record, Line::Kind::pageHeader, 0});
            }
            for (const Line& line : page.lines)
                texts += line.text;
            if (page.hasPageHeader)
                texts += "PF:" + std::to_string(getRecordOfFooter(page)) + " " + std::to_string(i + 1) + "/"
                    + std::to_string(count) + " ";
            texts += "| ";
        }
        first += count;
    }
    return texts;
}

// --- The engine

std::string showPages(const ModelDesign& design)
{
    using enum RDFormattingKind;
    std::string sql = "begin; create table t (g int, h int, n int);";
    for (std::size_t i = 0; i < design.groups.size(); ++i) {
        sql += "insert into t values (" + std::to_string(design.groups[i][0]) + ","
            + std::to_string(design.groups[i][1]) + "," + std::to_string(i + 1) + ");";
    }
    const DataFile data((sql + "commit").c_str());
    // One line more than the model counts, for the page footer.
    TestPages run(data, {5000, (design.lines + 1) * line});
    TestBuilder& report = run.report;
    const std::array<RDGroupAreaPair*, 2> groups {&run.group(u"g"), &run.group(u"h")};
    for (const std::size_t level : {0, 1}) {
        groups[level]->keepGroupTogether = design.keepsGroup[level];
        groups[level]->repeatGroupHeader = design.repeatsHeader[level];
    }
    auto putConditions = [&](RDSectionOptions& options, const ModelConditions& conditions) {
        for (const auto& [kind, condition] : conditions.all) {
            // This kind takes no formula here. The option is simply on, and the section's text is
            // made blank for the records of the condition.
            if (kind == suppressIfBlank)
                options.change().suppressIfBlank = true;
            else
                options.setConditionFormula(
                    &report.condition(kind, RDResultKind::boolean, conditions.getFormula(kind)), kind);
        }
    };
    RDSection* const firstSections[] = {&report.reportHeader(), &report.header(*groups[0]), &report.header(*groups[1]),
        &report.details(), &report.footer(*groups[1]), &report.footer(*groups[0]), &report.reportFooter()};
    for (std::size_t i = 0; i < design.areas.size(); ++i) {
        const ModelArea& model = design.areas[i];
        RDArea& area = firstSections[i]->getArea();
        area.options.change().keepTogether = model.keepsTogether;
        putConditions(area.options, model.conditions);
        // The quote stays open, so that each further section can add its plus before the text is
        // closed.
        KTString text = u"'" + KTString::fromUtf8(model.name);
        for (const ModelConditions& conditions : model.sections) {
            const bool isFirst = &conditions == &model.sections.front();
            RDSection& section = isFirst ? *firstSections[i] : report.definition.addSection(area);
            text += isFirst ? u"" : u"+";
            const KTString shown = text + u":' + ToText({t.n}, 0)";
            const bool mayBeBlank = conditions.all.contains(suppressIfBlank);
            run.put(section,
                mayBeBlank ? u"if not (" + conditions.getFormula(suppressIfBlank) + u") then " + shown : shown);
            section.setHeightValue(line);
            // The conditions are put into a local object, which reaches the section only through
            // setSectionOptions().
            RDSectionOptions options = section.getSectionOptions();
            putConditions(options, conditions);
            section.setSectionOptions(options);
        }
    }
    run.put(report.pageHeader(), u"'PH:' + ToText({t.n}, 0)");
    run.put(report.pageFooter(),
        u"'PF:' + ToText({t.n}, 0) + ' ' + ToText(PageNumber, 0) + '/' + ToText(TotalPageCount, 0)");
    std::string texts;
    for (const PFPagePtr& page : run.pages())
        texts += run.textsOf(*page) + " | ";
    return texts;
}

TEST(PageModel, foretellsThePages)
{
    const char* count = std::getenv("PAGE_MODELS");
    // Seeds count from 0, so a larger PAGE_MODELS includes the designs of a smaller one. The loop
    // stops at the first design that differs, which keeps the report to one.
    for (unsigned seed = 0; seed < (count ? std::stoul(count) : 100) && !HasFailure(); ++seed) {
        const ModelDesign design(seed);
        EXPECT_EQ(showPages(design), PageModel(design).layOut()) << "design " << seed << ": " << design.describe();
    }
}

} // namespace
