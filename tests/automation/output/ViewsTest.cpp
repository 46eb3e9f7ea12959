// A view shows what the report's own page shows at its place.

#include "automation/output/Viewer.h"
#include "main/ScratchSettings.h"

using testing::HasSubstr;

namespace {

class Views : public ViewerTest {
protected:
    static void addFormula(const Late& target, const char16_t* section, const std::u16string& text)
    {
        const std::u16string name = u"of" + std::u16string(section);
        target(u"FormulaFields")(u"Add", name, u"WhilePrintingRecords; " + text);
        target(u"Sections")[section](u"AddFieldObject", u"{@" + name + u"}", 2000, 0);
    }
    static std::string exportView(const Late& view)
    {
        const std::vector<std::byte> document = toBytes(view(u"Export", vxUISafeArrayType));
        return {reinterpret_cast<const char*>(document.data()), document.size()};
    }
    void compareGroups() const;
};

struct OuterHeaders {
    const ScratchSettings settings {"[DatabaseOptions]\nShowAllHeadersOnDrillDown=Yes\n"};
};
class ViewsWithOuterHeaders : OuterHeaders, public Views { };

void Views::compareGroups() const
{
    const Late count = report(u"RunningTotalFields")(u"Add", u"count");
    count(u"SetSummarizedField", u"{shops.name}");
    count.put(u"SummaryType", +vxSTCount);
    addFormula(report, u"RH", u"numberVar rate := 3; shared numberVar steps := 5; 0"); // which is hidden
    addFormula(report, u"GH1", u"global numberVar region := region + 1; 0");
    addFormula(report, u"D",
        u"numberVar n := n + 1; shared numberVar steps := steps + 1; numberVar rate; global numberVar region;"
        u"ToText({#count} * 100000 + steps * 1000 + n * rate * 10 + region, 0, '')");
    const std::pair<std::vector<std::int32_t>, std::vector<std::string>> cases[] = {
        {{}, {"106031", "207061", "308091", "409122", "510152", "611183", "712213"}},
        {{1}, {"409122", "510152"}},
        {{0, 1}, {"308091"}},
        {{2, 1}, {"712213"}},
    };
    const Late options = report(u"ExportOptions");
    for (const auto& [path, expected] : cases) {
        std::vector<std::string> documents(1);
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
TEST_F(ViewsWithOuterHeaders, ofAGroupGoOnWithItsVariablesAndRunningTotals) { compareGroups(); }

TEST_F(Views, ofASubreportHaveTheSharedVariablesOfItsPlace)
{
    const Late object = section(u"D")(u"AddSubreportObject", u"Staff", 6000, 0);
    const Late staff = object(u"OpenSubreport");
    addShops(staff, u"staff");
    object(u"Links")(u"Add", u"{shops.name}", u"{staff.shop}");
    addFormula(report, u"GH1", u"shared stringVar region := {shops.region}; ''");
    addFormula(staff, u"RF", u"shared stringVar region; shared numberVar n := n + 1; region & ToText(n, 0)");

    const Late whole = view();
    std::string opened;
    for (int page = 1; page <= 3; ++page) {
        render(whole, page).forEachObject([&](const pages::Object& subreport, const pages::Section&) {
            if (subreport.subreportName.isEmpty())
                return;
            const Late inner = whole(u"DrillOnSubreport", page, subreport.rect.left + 10, subreport.rect.top + 10);
            opened += listTexts(render(inner, 1)) + "=";
            report(u"ExportOptions").put(u"FormatType", +vxEFTText);
            std::string document = exportView(inner);
            std::erase_if(document, [](unsigned char letter) { return std::isspace(letter); });
            opened += document + " ";
        });
    }
    EXPECT_EQ(opened, "East1=East1 East2=East2 East3=East3 North4=North4 North5=North5 West6=West6 West7=West7 ");
}

TEST_F(Views, inHTMLLeaveNothingOut)
{
    const Late staff = section(u"RH")(u"AddSubreportObject", u"Staff", 0, 0)(u"OpenSubreport");
    section(u"RH").put(u"Suppress", false);
    addShops(staff, u"staff");
    staff(u"Sections")[u"D"](u"AddFieldObject", u"{staff.person}", 0, 0);
    report(u"PageEngine").put(u"PlaceHolderOptions", +vxAllowPlaceHolders);
    const std::vector<std::byte> bytes = toBytes(
        view()(u"Pages")[1](u"RenderHTML", true, +vxPlainPageStyle, +vxToolbarRefreshButton, u"", vxUISafeArrayType));
    const std::string page(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    EXPECT_THAT(page, HasSubstr("Kim"));
    EXPECT_THAT(page, HasSubstr("s1"));
}

} // namespace
