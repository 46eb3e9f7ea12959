// Random designs on random data, checked against rules that hold for every report.
#include "print/format/TestPages.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

namespace {

using Options = RDSectionOptionsInstance;
using Direction = RDReportInformation::Direction;
using Format = RDReportObjectFormatInstance;

// Every value that is printed is a word that begins with the letter of its series and occurs once.
class RandomReport {
public:
    // Each seed stands for one report, because all choices come from one generator; a draw added
    // anywhere shifts the draws after it. The page size is in braces, so the width is drawn before
    // the height. A width from 2500 to 3000 can be less than the 2800 at which the rightmost
    // objects end.
    explicit RandomReport(unsigned seed)
        : m_random(seed)
        , m_data(makeData().c_str())
        , run(m_data, {chance(50) ? 6000 : between(2500, 3000), between(2200, 6000)})
    {
        TestBuilder& report = run.report;
        if (chance(25)) {
            report.definition.settings.reportKind = RDReportKind::multiColumn;
            report.definition.reportInformation = {{}, {}, 2900, 0, 100, between(0, 60),
                chance(60) ? Direction::downThenAcross : Direction::acrossThenDown, chance(50)};
        }
        if (chance(50))
            vary(run.use(report.reportHeader()), 3000);
        if (chance(70))
            run.put(report.pageHeader(), u"WhilePrintingRecords; NumberVar onPage := 0; '('");
        if (chance(70)) {
            // The page header sets onPage to 0, the details add 1 for each record and this footer
            // prints the sum, as in "3)r7". The name is joined to the bracket without a blank, so
            // the word begins with a digit and isn't taken for a printed record.
            run.put(report.pageFooter(), u"WhilePrintingRecords; NumberVar onPage; ToText(onPage, 0) + ')' + {t.name}");
            if (chance(50))
                run.put(report.pageFooter(), run.special(RDSpecialVarFieldDefinition::pageNofM), {2000, 0, 4000, line});
        }
        for (int level = 0, count = between(0, 2); level < count; ++level)
            addGroup(level == 0 ? u"g" : u"h");
        addDetails();
        vary(*run.put(report.reportFooter(), u"'End'").getSection(), 2000);
    }

    // The words that must be printed, by first letter and in order. addDetails adds a series only
    // together with the object that prints it.
    std::map<char, std::vector<std::string>> expected {{'E', {"End"}}};

private:
    // Both ends can be drawn: between(0, 2) gives 0, 1 or 2, and chance(25) holds for 1 to 25 out
    // of 100.
    int between(int least, int most) { return std::uniform_int_distribution(least, most)(m_random); }
    bool chance(int percent) { return between(1, 100) <= percent; }

    std::string makeWords(char series, int count)
    {
        std::string text;
        // The number is the size of the series before the new word is added, so it runs on from
        // record to record: x0 and x1 in the first, then x2.
        for (; count > 0; --count)
            text += m_words[series].emplace_back(series + std::to_string(m_words[series].size()))
                + (chance(5) ? "\n" : " ");
        return text;
    }

    std::string makeData()
    {
        std::string sql = "create table t (g int, h int, name varchar(20), x varchar(4000), y varchar(4000));"
                          "create table s (name varchar(20), item varchar(20), part int);";
        for (int i = 0, count = between(1, 25), g = 0, h = 0; i < count; ++i) {
            // g and h never fall, so grouping by them leaves the records in the order of
            // insertion, which is also the order of the expected words.
            g += chance(20);
            h += chance(40);
            const std::string name = m_words['r'].emplace_back("r" + std::to_string(i));
            const std::string x = makeWords('x', chance(15) ? between(30, 150) : between(1, 8));
            const std::string y = makeWords('y', chance(10) ? between(30, 90) : between(1, 5));
            sql += "insert into t values (" + std::to_string(g) + "," + std::to_string(h) + ",'" + name + "','" + x
                + "','" + y + "');";
            // The part rises while items counts down, so a group on it keeps the order too: 13
            // items give two of part -2, six of part -1 and five of part 0.
            for (int items = chance(15) ? between(10, 40) : between(0, 3); items > 0; --items)
                sql += "insert into s values ('" + name + "','"
                    + m_words['s'].emplace_back("s" + std::to_string(m_words['s'].size())) + "',"
                    + std::to_string(-items / 6) + ");";
            // This series starts at 1, because the formula that prints it adds 1 to its variable
            // before showing it.
            m_words['c'].push_back("c" + std::to_string(i + 1));
        }
        return "begin;" + sql + "commit";
    }

    void vary(RDSection& section, Twips mostExtraHeight)
    {
        // The height can only grow, so objects that fitted the section still do.
        section.setHeightValue(section.getHeight() + (chance(50) ? 0 : between(0, mostExtraHeight)));
        run.set(section, &Options::keepTogether, chance(50));
        run.set(section, &Options::newPageBefore, chance(4));
        run.set(section, &Options::newPageAfter, chance(4));
        run.set(section, &Options::resetPageNumberAfter, chance(5));
        run.set(section, &Options::printAtBottomOfPage, chance(3));
        // Two detail sections share one area, so the draw made for the last of them stands.
        section.getArea().options.change().keepTogether = chance(30);
    }

    void vary(RDReportObject& object)
    {
        // Without this a long text would be cut off at the height of its object and its words
        // would be missing from the pages.
        run.set(object, &Format::canGrow);
        run.set(object, &Format::keepTogether, chance(40));
        run.set(object, &Format::splitAdornment, chance(50));
        if (chance(30)) {
            RDAdornmentType border;
            border.change().topLineStyle = border.change().bottomLineStyle = vxLSSingleLine;
            object.setAdornment(border);
        }
    }

    void addGroup(const KTString& column)
    {
        RDGroupAreaPair& pair = run.group(column);
        pair.keepGroupTogether = chance(40);
        pair.repeatGroupHeader = chance(40);
        if (chance(80))
            vary(*run.put(run.report.header(pair), u"'[' + {t.name}").getSection(), 300);
        if (chance(80))
            vary(*run.put(run.report.footer(pair), u"']' + {t.name}").getSection(), 1500);
        if (chance(30))
            run.putBox(run.report.header(pair), {{0, 0}, &run.report.footer(pair), {2000, 100}});
    }

    // The caller chooses the column and only the top and the height are drawn. Tops from 0 to 900
    // let objects of one section stand side by side or below each other.
    TwipRect place(Twips left, Twips right)
    {
        Twips top = chance(50) ? 0 : between(0, 900);
        return {left, top, right, top + (chance(70) ? line : between(line, 900))};
    }

    void addSubreportGroup(TestBuilder& inner)
    {
        RDGroupAreaPair& pair = inner.addGroup(inner.databaseField(u"s.part"));
        pair.keepGroupTogether = chance(40);
        pair.repeatGroupHeader = chance(40);
        // The sections of this new group came after putSubreport had hidden those of the
        // subreport, so they are hidden here.
        run.hide(inner.header(pair));
        run.hide(inner.footer(pair));
        inner.addField(run.use(inner.header(pair)),
            run.formula(inner, u"'{' + ToText(PageNumber, 0) + ToText(TotalPageCount, 0)"), {0, 0, 700, line});
        vary(inner.details(), 200);
    }

    void addDetails()
    {
        std::vector<RDSection*> sections {&run.report.details()};
        if (chance(50))
            sections.push_back(&run.report.definition.addSection(sections[0]->getArea()));
        auto pick = [&]() -> RDSection& { return *sections[between(0, static_cast<int>(sections.size()) - 1)]; };
        // Takes the words that makeData noted for the series. The list may be empty, as for items
        // when no record got one, and then none may be printed.
        auto expect = [&](char series) { expected[series] = m_words[series]; };

        run.set(run.put(pick(), run.field(u"name"), place(0, 500)), &Format::keepTogether, chance(50));
        expect('r');
        // The variable all shows whether a record is evaluated once: a second evaluation, say
        // after a page break, would print c7 after c5.
        run.put(pick(),
            u"WhilePrintingRecords; NumberVar onPage := onPage + 1; NumberVar all := all + 1; 'c' + ToText(all, 0)",
            place(500, 1000));
        expect('c');
        if (chance(70)) {
            vary(run.put(pick(), run.field(u"x"), place(1000, 2000)));
            expect('x');
        }
        if (chance(50)) {
            RDTextObject& text = run.report.addText(run.use(pick()), u"", place(2000, 2800));
            text.addFieldElement(run.field(u"y"), RDFontColour(run.report.getFont()), 0);
            vary(text);
            if (chance(50)) {
                // This comes after vary, which has just switched canGrow on; here it is drawn
                // again, and the words are expected in either case.
                text.setFollowsContent(true);
                run.set(text, &Format::canGrow, chance(30));
            }
            expect('y');
        }
        if (chance(35)) {
            TestPages::Subreport inner = run.putSubreport(pick(), m_data, place(chance(50) ? 1000 : 2000, 2800));
            vary(inner.object);
            if (chance(50))
                addSubreportGroup(inner.builder);
            expect('s');
        }
        for (RDSection* section : sections)
            vary(*section, 500);
    }

    // The order of these members matters: makeData draws numbers and fills m_words while m_data is
    // initialized, and run is built from m_data.
    std::mt19937 m_random;
    std::map<char, std::vector<std::string>> m_words;
    DataFile m_data;

public:
    TestPages run;
};

void checkGeometry(const PFFormattedPage& page)
{
    for (const auto& section : page.getSections()) {
        // Empty markers and page footers needn't fit into the body, but the inner loop below still
        // compares the other sections with them.
        if (section->isEmptyMarker() || (section->isPageSection() && !section->isHeader()))
            continue;
        ASSERT_LE(section->getBottom(), page.bodySize.height);
        for (const PFObjectPtr& object : section->getObjects())
            ASSERT_TRUE(object->top >= 0 && object->top + object->height <= section->height);
        for (const auto& other : page.getSections())
            ASSERT_TRUE(other == section || section->getRect().intersectionWith(other->getRect()).isEmpty());
    }
    for (const PFFormattedDrawingSpan& box : page.getBoxSpans())
        ASSERT_TRUE(box.rect.top >= 0 && box.rect.top <= box.rect.bottom && box.rect.bottom <= page.bodySize.height);
}

// Formats the report twice. The first pass goes from page to page, keeps each dump and sorts the
// printed words by series; the second starts anew, counts the pages and then asks for them from
// last to first. The function returns void because the ASSERT macros need that.
void checkRules(unsigned seed)
{
    RandomReport report(seed);
    TestPages& run = report.run;
    std::vector<std::string> dumps;
    std::map<char, std::vector<std::string>> printed;
    for (const PFPagePtr& page : run.pages()) {
        dumps.push_back(page->dump().toUtf8());
        SCOPED_TRACE(dumps.back());
        checkGeometry(*page);
        std::istringstream words(run.textsOf(*page));
        for (std::string word; words >> word;) {
            // Columns that stand side by side mix their words in a dump, so the order is checked
            // within each series only.
            if (report.expected.contains(word[0]))
                printed[word[0]].push_back(word);
        }
    }
    // A series of which nothing was printed gets an empty list here and so fails, unless no words
    // were expected.
    for (const auto& [series, words] : report.expected)
        ASSERT_EQ(printed[series], words) << run.dump();

    // Counting first changes nothing, and neither does the order in which pages are asked for.
    require(PFPageFormatter(run.startAnew()).countPages());
    ASSERT_EQ(run.info->getKnownPageCount(), dumps.size());
    for (auto number = static_cast<std::uint32_t>(dumps.size()); number > 0; --number)
        ASSERT_EQ(run.page(number)->dump().toUtf8(), dumps[number - 1]);
}

TEST(RandomLayouts, printEverythingOnceAndTheSameInAnyOrder)
{
    const char* count = std::getenv("RANDOM_LAYOUTS");
    // The loop ends at the first seed that fails, and the trace names it. To run seed 250 again,
    // RANDOM_LAYOUTS must be at least 251. Exceptions are caught inside the loop, while that trace
    // is still in force.
    for (unsigned seed = 0; seed < (count ? std::stoul(count) : 100) && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        EXPECT_NO_THROW(checkRules(seed));
    }
}

} // namespace
