// A view shows what the report's own page shows at its place.

#include "automation/output/Viewer.h"
#include "main/ScratchSettings.h"

using testing::HasSubstr;

namespace {

class Views : public ViewerTest {
protected:
    // The name comes from the section, so a section can get only one such formula in each report.
    static void addFormula(const Late& target, const char16_t* section, const std::u16string& text)
    {
        const std::u16string name = u"of" + std::u16string(section);
        target(u"FormulaFields")(u"Add", name, u"WhilePrintingRecords; " + text);
        target(u"Sections")[section](u"AddFieldObject", u"{@" + name + u"}", 2000, 0);
    }
    // The format is the one that the export options of the report hold at this moment, so callers
    // set it first.
    static std::string exportView(const Late& view)
    {
        const std::vector<std::byte> document = toBytes(view(u"Export", vxUISafeArrayType));
        return {reinterpret_cast<const char*>(document.data()), document.size()};
    }
    void compareGroups() const;
    std::string openSubreports() const;
};

// A base that stands before Views, so that the setting is in force before the fixture creates its
// report, and until after the report is gone.
struct OuterHeaders {
    const ScratchSettings settings {"[DatabaseOptions]\nShowAllHeadersOnDrillDown=Yes\n"};
};
class ViewsWithOuterHeaders : OuterHeaders, public Views { };

// Packs four counters into one number for each shop, so that a view that restarts or repeats any
// of them shows a wrong digit. For s1 it is 1 * 100000 + 7 * 1000 + 1 * 3 * 10 + 1 = 107031. The
// views of single groups must show the same numbers as the whole report, although they leave out
// the records before.
void Views::compareGroups() const
{
    const Late count = report(u"RunningTotalFields")(u"Add", u"count");
    count(u"SetSummarizedField", u"{shops.name}");
    count.put(u"SummaryType", +vxSTCount);
    addFormula(report, u"RH", u"numberVar rate := 3; shared numberVar steps := 5; 0"); // which is hidden
    // The condition counts as well: steps is 5 from the header, 6 after this, and 7 at the first
    // record.
    putFormula(section(u"RH"), u"Suppress", u"WhilePrintingRecords; shared numberVar steps := steps + 1; true");
    addFormula(report, u"GH1", u"global numberVar region := region + 1; 0");
    addFormula(report, u"D",
        u"numberVar n := n + 1; shared numberVar steps := steps + 1; numberVar rate; global numberVar region;"
        u"ToText({#count} * 100000 + steps * 1000 + n * rate * 10 + region, 0, '')");
    const std::pair<std::vector<std::int32_t>, std::vector<std::string>> cases[] = {
        {{}, {"107031", "208061", "309091", "410122", "511152", "612183", "713213"}},
        {{1}, {"410122", "511152"}},
        {{0, 1}, {"309091"}},
        {{2, 1}, {"713213"}},
    };
    const Late options = report(u"ExportOptions");
    for (const auto& [path, expected] : cases) {
        // Element 0 collects the rendered pages, and one document for each format follows. The
        // failure message names the index.
        std::vector<std::string> documents(1);
        // Each page comes from a new view, so it can't lean on pages that the same view rendered
        // before.
        for (int page = 1; page <= view(path)(u"Pages")(u"Count").number(); ++page)
            documents[0] += listTexts(render(view(path), page)) + " ";
        for (const std::int32_t format :
            {vxEFTHTML40, vxEFTEditableRichText, vxEFTText, vxEFTXML, vxEFTCommaSeparatedValues}) {
            options.put(u"FormatType", format);
            documents.push_back(exportView(view(path)));
        }
        for (const std::string& document : documents) {
            for (const std::string& value : expected)
                EXPECT_THAT(document, HasSubstr(value)) << &document - documents.data();
        }
    }
}

TEST_F(Views, ofAGroupGoOnWithItsVariablesAndRunningTotals) { compareGroups(); }
// With the outer headers shown, GH1 must not count the region a second time, which would change
// the last digit.
TEST_F(ViewsWithOuterHeaders, ofAGroupGoOnWithItsVariablesAndRunningTotals) { compareGroups(); }

// Returns what the subreport of each record shows in a view of its own, as a page and as text.
std::string Views::openSubreports() const
{
    const Late whole = view();
    std::string opened;
    for (int page = 1; page <= 3; ++page) {
        render(whole, page).forEachObject([&](const pages::Object& subreport, const pages::Section&) {
            if (subreport.subreportName.isEmpty())
                return;
            // The point lies a little inside the top left corner of the subreport, clear of its
            // edge.
            const Late inner = whole(u"DrillOnSubreport", page, subreport.rect.left + 10, subreport.rect.top + 10);
            opened += listTexts(render(inner, 1)) + "=";
            report(u"ExportOptions").put(u"FormatType", +vxEFTText);
            std::string document = exportView(inner);
            // The text format lays out with blanks and line ends, which the page's text doesn't
            // have. The letter is unsigned because isspace() isn't defined for negative values.
            std::erase_if(document, [](unsigned char letter) { return std::isspace(letter); });
            opened += document + " ";
        });
    }
    return opened;
}

TEST_F(Views, ofASubreportHaveTheSharedVariablesOfItsPlace)
{
    const Late object = section(u"D")(u"AddSubreportObject", u"Staff", 6000, 0);
    const Late staff = object(u"OpenSubreport");
    addShops(staff, u"staff");
    object(u"Links")(u"Add", u"{shops.name}", u"{staff.shop}");
    addFormula(report, u"GH1", u"shared stringVar region := {shops.region}; ''");
    // Counts the subreports across the whole report. Each is rendered and exported on its own, and
    // both must give the number of its place: the fourth shows North4 twice, without the opening
    // itself counting on.
    addFormula(staff, u"RF", u"shared stringVar region; shared numberVar n := n + 1; region & ToText(n, 0)");
    EXPECT_EQ(
        openSubreports(), "East1=East1 East2=East2 East3=East3 North4=North4 North5=North5 West6=West6 West7=West7 ");
}

TEST_F(Views, ofASubreportHaveTheSharedVariablesOfItsConditions)
{
    // No field of this subreport uses the shared variable, only the conditions of its texts do.
    // The variable must be handed to the view for their sake too.
    const Late staff = section(u"D")(u"AddSubreportObject", u"Staff", 6000, 0)(u"OpenSubreport");
    addShops(staff, u"staff");
    addFormula(report, u"GH1", u"shared stringVar region := {shops.region}; ''");
    for (const std::u16string region : {u"East", u"North", u"West"}) {
        // Hides each text unless its region is the current one, so just one of the three remains.
        putFormula(staff(u"Sections")[u"RF"](u"AddTextObject", region, 0, 0), u"Suppress",
            u"WhilePrintingRecords; shared stringVar region; region <> '" + region + u"'");
    }
    EXPECT_EQ(openSubreports(), "East=East East=East East=East North=North North=North West=West West=West ");
}

TEST_F(Views, ofDetailsThatAreHiddenElsewhereCountInTheirConditions)
{
    report(u"Areas")[u"D"].put(u"HideForDrillDown", true);
    // Two more fields with the name share one counter. Evaluated once a field, n runs from 1 to 6
    // over the three shops of East, which hides one name of s2 and one of s3. Evaluating more
    // often would shift that, so the text is compared with the pages.
    for (const int place : {2000, 4000}) {
        const Late field = details()(u"AddFieldObject", u"{shops.name}", place, 0);
        putFormula(field, u"Suppress", u"WhilePrintingRecords; numberVar n := n + 1; n mod 3 = 0");
    }
    const Late east = view({0});
    std::string pages;
    for (int page = 1; page <= east(u"Pages")(u"Count").number(); ++page)
        pages += listTexts(render(east, page)) + " ";
    report(u"ExportOptions").put(u"FormatType", +vxEFTText);
    for (const char* name : {"s1", "s2", "s3"}) {
        auto count = [&](const std::string& text) {
            std::size_t found = 0;
            for (std::size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1))
                ++found;
            return found;
        };
        EXPECT_EQ(count(exportView(east)), count(pages)) << name << ": " << pages << exportView(east);
    }
}

// On the second paper, a page ends early, since the next record doesn't fit.
TEST_F(Views, ofPaginatedTextHaveTheValuesOfTheirPages)
{
    for (const char16_t* name : {u"GH1", u"GH2"})
        section(name).put(u"Suppress", true);
    for (const char16_t* name : {u"PH", u"PF"})
        section(name).put(u"Suppress", false);
    addFormula(report, u"PH", u"numberVar n := 0; '>'");
    addFormula(report, u"D", u"numberVar n := n + 1; ToText(n, 0)");
    addFormula(report, u"PF", u"numberVar n; '=' & ToText(n, 0)");
    // The header and the footer take one line each and a record takes two. Six lines hold 1 + 2 *
    // 2 + 1, thus two records; a seventh line is too little for a third, so both papers give the
    // same four pages.
    for (const char16_t* name : {u"PH", u"PF"})
        section(name).put(u"Height", 240);
    // The region is printed again on each new page, even if it repeats the last one of the page
    // before: s3 shows East again and s5 North.
    details()(u"AddFieldObject", u"{shops.region}", 4000, 0).put(u"SuppressIfDuplicated", true);
    report(u"FormulaFields")(u"Add", u"cost", u"5");
    const Late cost = details()(u"AddFieldObject", u"{@cost}", 5500, 0);
    cost.put(u"CurrencySymbolType", +vxCSTFloatingSymbol);
    cost.put(u"CurrencySymbol", u"$");
    cost.put(u"UseOneSymbolPerPage", true);
    details()(u"AddSpecialVarFieldObject", +vxSVTPageNofM, 9000, 0);
    details().put(u"Height", 480);
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", +vxEFTPaginatedText);
    for (const std::int16_t lines : {6, 7}) {
        options.put(u"NumberOfLinesPerPage", lines);
        std::istringstream words(exportView(view()));
        std::string text;
        // Reading word by word drops the layout, so only the values and their order are compared.
        for (std::string word; words >> word;)
            text += word + " ";
        EXPECT_EQ(text,
            "> s1 1 East $5.00 Page 1 of 4 s2 2 5.00 Page 1 of 4 =2 "
            "> s3 1 East $5.00 Page 2 of 4 s4 2 North 5.00 Page 2 of 4 =2 "
            "> s5 1 North $5.00 Page 3 of 4 s6 2 West 5.00 Page 3 of 4 =2 > s7 1 West $5.00 Page 4 of 4 =1 ")
            << lines;
    }
}

TEST_F(Views, inHTMLLeaveNothingOut)
{
    const Late staff = section(u"RH")(u"AddSubreportObject", u"Staff", 0, 0)(u"OpenSubreport");
    section(u"RH").put(u"Suppress", false);
    addShops(staff, u"staff");
    staff(u"Sections")[u"D"](u"AddFieldObject", u"{staff.person}", 0, 0);
    // Although placeholders are allowed, the page has to hold the records of the subreport
    // themselves, here Kim, besides those of the report.
    report(u"PageEngine").put(u"PlaceHolderOptions", +vxAllowPlaceHolders);
    const std::vector<std::byte> bytes = toBytes(
        view()(u"Pages")[1](u"RenderHTML", true, +vxPlainPageStyle, +vxToolbarRefreshButton, u"", vxUISafeArrayType));
    const std::string page(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    EXPECT_THAT(page, HasSubstr("Kim"));
    EXPECT_THAT(page, HasSubstr("s1"));
}

} // namespace
