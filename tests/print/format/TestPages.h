/*
 * Builds a report for a test, formats its pages and gives them back as objects, text or bitmaps.
 * The design helpers show a section as soon as something is put into it and return what they made,
 * so that calls can be nested. The page functions all go through page(), which creates the page
 * information on first use and then keeps using it. A test that changes the design after asking
 * for a page therefore calls startAnew first.
 */
#pragma once

#include "ktlib/drawing/KTPort.h"
#include "platform/pictures/Picture.h"
#include "platform/pictures/PictureFiles.h"
#include "print/TestRun.h"
#include "print/analysis/DSAnalysisData.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/PFPageFormatter.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"

#include <atomic>
#include <fstream>

// Adds the creators of page information and object instances to the upper layers and leaves the
// other entries as they are. TestPages names it as its first base, so this is done before the
// constructor of TestRun runs.
struct TestPageLayer {
    TestPageLayer()
    {
        RDUpperLayers layers = getUpperLayers();
        layers.createPageInfos = &PFInfoList::create;
        layers.createObjectInstances = DSAnalysisData::create;
        setUpperLayers(layers);
    }
};

// A report on table "t" with a printable area of the given size. All its sections are suppressed until something is put
// into them.
class TestPages : TestPageLayer, public TestRun {
public:
    static constexpr Twips line = 240;
    // An inch has 1440 twips, and 1440 / 96 = 15.
    static constexpr Twips twipsPerPixel = 15;

    TestPages(const DataFile& data, TwipSize printable)
        : TestRun(data, u"t")
    {
        // Two margins are zero and the other two take the rest of the paper: a paper 12000 wide
        // with 4000 printable gets a margin of 8000. The printable size must not exceed the paper.
        const TwipSize paper = report.definition.page.getSize();
        report.definition.page.setMargins({0, paper.width - printable.width, 0, paper.height - printable.height});
        for (RDSection* section : report.definition.getSections())
            hide(*section);
    }
    // Leaves the sections as the report file has them; none is hidden.
    explicit TestPages(const KTString& path)
        : TestRun(path)
    {
    }

    // --- The design
    template <typename Change>
    static void change(RDSection& section, Change changeOptions)
    {
        // The options are changed in a copy and handed back through the setter, so all others keep
        // their values.
        RDSectionOptions options = section.getSectionOptions();
        changeOptions(options.change());
        section.setSectionOptions(options);
    }
    static void set(RDSection& section, bool RDSectionOptionsInstance::*option, bool value = true)
    {
        change(section, [&](RDSectionOptionsInstance& options) { options.*option = value; });
    }
    static void set(RDReportObject& object, bool RDReportObjectFormatInstance::*option, bool value = true)
    {
        RDReportObjectFormat format = object.getObjectFormat();
        format.change().*option = value;
        object.setObjectFormat(format);
    }
    static void hide(RDSection& section)
    {
        set(section, &RDSectionOptionsInstance::visible, false);
        // use() doesn't touch the height, so a section that is shown later starts out one line
        // high.
        section.setHeightValue(line);
    }
    static RDSection& use(RDSection& section)
    {
        set(section, &RDSectionOptionsInstance::visible);
        return section;
    }

    RDFieldDefinition& field(const KTString& name) { return report.databaseField(u"t." + name); }
    RDFieldDefinition& formula(const KTString& text) { return formula(report, text); }
    RDFieldDefinition& formula(TestBuilder& builder, const KTString& text)
    {
        // The names f1, f2 and so on come from one counter for the main report and its subreports,
        // so no two formulas made here share a name.
        return builder.formula(KTString::fromUtf8("f" + std::to_string(++m_formulas)), text);
    }
    RDFieldDefinition& special(RDSpecialVarFieldDefinition::Kind kind)
    {
        return report.fields().getOrCreateSpecialVarField(kind);
    }
    RDGroupAreaPair& group(const KTString& name)
    {
        RDGroupAreaPair& pair = report.addGroup(field(name));
        // The constructor could hide only the sections that existed then, so those of a new group
        // are hidden here.
        hide(report.header(pair));
        hide(report.footer(pair));
        return pair;
    }
    // Shows the value of a formula, or a field.
    RDFieldObject& put(RDSection& section, const KTString& text, const TwipRect& rect = {0, 0, 1440, line})
    {
        return put(section, formula(text), rect);
    }
    RDFieldObject& put(RDSection& section, RDFieldDefinition& shownField, const TwipRect& rect = {0, 0, 1440, line})
    {
        return report.addField(use(section), shownField, rect);
    }
    RDBoxObject& putBox(RDSection& section, const RDDrawingObject::Shape& shape)
    {
        // Only the section that holds the box is shown. The one in which it ends stays hidden
        // until the test uses it.
        return static_cast<RDBoxObject&>(use(section).addObject(
            std::make_unique<RDBoxObject>(section, shape, RDBoxObject::Style {.closesAtPageBreak = false})));
    }
    RDReportObject& putLine(RDSection& section, const RDDrawingObject::Shape& shape)
    {
        return use(section).addObject(std::make_unique<RDLineObject>(section, shape));
    }

    // A subreport on table "s" that lists the items whose name is that of the main report's record.
    struct Subreport {
        TestBuilder builder;
        RDSubreportObject& object;
    };
    // The data needs a table "s" with the columns name and item. The sections are hidden first and
    // only the details are shown again. The parameter is created before the selection formula that
    // names it, and the link then fills it with t.name of the current record.
    Subreport putSubreport(RDSection& section, const DataFile& data, const TwipRect& rect)
    {
        RDReportDocument& document = *require(report.document.createSubreport(u"Items"));
        addTable(document, data, u"s");
        Subreport made {TestBuilder(document), report.addSubreport(use(section), document, rect)};
        for (RDSection* inner : made.builder.definition.getSections())
            hide(*inner);
        made.builder.addField(use(made.builder.details()), made.builder.databaseField(u"s.item"), {0, 0, 700, line});
        auto* key =
            require(made.builder.fields().addOrUpdatePromptingVarField(u"key", {.valueType = RDValueType::string}));
        require(made.builder.select(u"{s.name} = {?key}"));
        require(report.definition.setSubreportLink(made.object, *key, &field(u"name"), nullptr));
        return made;
    }

    // --- The pages
    PFInfo& startAnew() { return startAnew(getReference()); }
    PFInfo& startAnew(DSDataSourceRef& view)
    {
        // The old information is discarded for the subreports too. The pointer info is replaced
        // right after, since it would otherwise still point to what was discarded.
        report.document.discardPFInfos(KTDoc::Children::included);
        DSDataSourceBase& source = check(view);
        return *(info = &PFInfoList::of(report.document).addPFInfo(source, &view.getParameters()));
    }
    PFPagePtr page(std::uint32_t number, const PFPageOptions& options = {})
    {
        // The formatter lives for this call only; what one call leaves for the next is kept in
        // info.
        return require(PFPageFormatter(info ? *info : startAnew(), options).getPage(number));
    }
    std::vector<PFPagePtr> pages()
    {
        constexpr std::uint32_t tooMany = 2000;
        std::vector<PFPagePtr> all {page(1)};
        // The limit ends the loop for a report that never reaches its last page; the list then
        // ends with a page that isn't marked as last.
        while (!all.back()->isLastPage && all.size() < tooMany)
            all.push_back(page(static_cast<std::uint32_t>(all.size() + 1)));
        for (std::uint32_t number = 1; std::getenv("PAGE_PICTURES") && number <= all.size(); ++number)
            draw(number);
        return all;
    }
    std::string dump()
    {
        std::string text = "\n";
        for (const PFPagePtr& each : pages())
            text += each->dump().toUtf8();
        return text;
    }
    // Returns the texts of the pages without positions: "a b | c".
    static std::string textsOf(const PFFormattedPage& formatted)
    {
        const std::string lines = formatted.dump().toUtf8();
        std::string result;
        // Quotes are taken in pairs, so lines with "a b" and "c" give: a b c. The texts of a
        // design must not hold a double quote themselves.
        for (std::size_t start = lines.find('"'); start != lines.npos;) {
            const std::size_t end = lines.find('"', start + 1);
            result += (result.empty() ? "" : " ") + lines.substr(start + 1, end - start - 1);
            start = lines.find('"', end + 1);
        }
        return result;
    }
    std::string texts()
    {
        std::string result;
        // A page without text still gets its separator, so the pages can be counted in the result.
        for (const PFPagePtr& each : pages())
            result += (each->pageNumber == 1 ? "" : " | ") + textsOf(*each);
        return result;
    }

    // Draws a page at 96 pixels per inch. It is also saved if PAGE_PICTURES names a folder, for a person to look at.
    plat::Bitmap draw(std::uint32_t number)
    {
        const PFPagePtr formatted = page(number);
        plat::Bitmap bitmap;
        // The division rounds down and the added pixel makes room for the rest: a width of 4000
        // gives 266 + 1 = 267 pixels. The height also covers content that reaches below the body.
        bitmap.width = formatted->getContentWidth() / twipsPerPixel + 1;
        bitmap.height = std::max(formatted->bodySize.height, formatted->getContentHeight()) / twipsPerPixel + 1;
        bitmap.pixels.assign(static_cast<std::size_t>(bitmap.width * bitmap.height), 0xFFFFFFFF);
        {
            const std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
            KTPort port(*surface);
            formatted->drawPage(port);
        }
        if (const char* folder = std::getenv("PAGE_PICTURES")) {
            // One counter serves the whole run, so a test that draws several pages doesn't
            // overwrite its own files.
            static std::atomic<int> count;
            const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
            writeFile(folder + ("/" + test) + std::to_string(++count) + ".bmp", saveAsBitmapFile(bitmap));
        }
        return bitmap;
    }
    static std::uint32_t colourAt(const plat::Bitmap& bitmap, TwipPoint point) // 0xRRGGBB
    {
        // Pixels are stored row by row. With a width of 267, the point {30, 45} is column 2 of row
        // 3, index 3 * 267 + 2 = 803. The mask drops the alpha byte.
        return bitmap.pixels.at(
                   static_cast<std::size_t>(point.y / twipsPerPixel * bitmap.width + point.x / twipsPerPixel))
            & 0xFFFFFF;
    }
    static void writeFile(const std::string& path, std::span<const std::byte> bytes)
    {
        std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    }

    // Null until the first page is asked for or startAnew is called.
    PFInfo* info = nullptr;

private:
    int m_formulas = 0;
};

// Two groups of three and four records: a1 a2 a3 b4 b5 b6 b7.
inline constexpr const char* sevenRecords =
    "create table t (g varchar(9), name varchar(9), n int);"
    "insert into t values ('a','a1',1), ('a','a2',2), ('a','a3',3), ('b','b4',4),"
    "('b','b5',5), ('b','b6',6), ('b','b7',7)";

inline constexpr Twips line = TestPages::line;
