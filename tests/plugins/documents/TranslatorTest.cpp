/*
 * Checks the HTML that a report's page engine makes: pages, toolbars, drill-down links and the
 * tree of groups. render and renderTree call the engine through late binding and hand the result
 * to toHtml, which copies the bytes into a string and runs expectTidy on it, so that these tests
 * check the markup too. The tests then search the string for fragments that are built from base.
 */
#include "SampleReport.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Translator : public SampleReport {
protected:
    enum class Links : bool { none, drillDown };
    using Path = std::vector<std::int32_t>;

    static Variant toVariant(Path numbers) { return plat::SafeArray(std::move(numbers)); }

    static std::string toHtml(const Variant& result)
    {
        // The result must hold an array of bytes, since the pointer is dereferenced at once.
        const std::vector<std::uint8_t>& bytes = *result.getArray()->getIf<std::uint8_t>();
        std::string html(bytes.begin(), bytes.end());
        expectTidy(html);
        return html;
    }

    std::string render(std::int32_t page, std::int32_t style, Links links = Links::drillDown,
        std::int32_t toolbar = vxToolbarRefreshButton, const Path& group = {}) const
    {
        Late view = report(u"PageEngine")(u"CreatePageGenerator", toVariant(group));
        return toHtml(view(u"Pages")[page](
            u"RenderHTML", links == Links::drillDown, style, toolbar, baseUrl, std::int32_t {vxUISafeArrayType}));
    }

    std::string renderTree(const Path& open, Links links) const
    {
        return toHtml(report(u"PageEngine")(u"RenderTotallerHTML", toVariant({}), 1, std::int16_t {2},
            toVariant({9, 9}), toVariant(open), links == Links::drillDown, baseUrl, std::int32_t {vxUISafeArrayType}));
    }

    // The id decodes to a"b, so its quote must be escaped anew wherever it goes into markup. base
    // is the same address as it stands in an attribute, with the ampersand that joins the next
    // parameter.
    static constexpr std::u16string_view baseUrl = u"/r?id=a%22b";
    const std::string base = "/r?id=a%22b&amp;";
};

TEST_F(Translator, thePageStyleDecidesWhereToolbarsAre)
{
    const struct {
        VXHTMLPageStyle style;
        std::size_t above, below;
    } cases[] = {{vxPlainPageStyle, 0, 0}, {vxToolbarPageStyle, 1, 1}, {vxToolbarAtTopPageStyle, 1, 0},
        {vxToolbarAtBottomPageStyle, 0, 1}};
    for (auto [style, above, below] : cases) {
        std::string html = render(2, style);
        // "Sieve" stands in the content of page 2, so a toolbar counts as above or below by its
        // side of that word.
        std::size_t page = html.find("Sieve");
        ASSERT_NE(page, html.npos);
        EXPECT_EQ(countOf(html.substr(0, page), "<nav"), above) << style;
        EXPECT_EQ(countOf(html.substr(page), "<nav"), below) << style;
    }
    EXPECT_THAT(render(2, vxFramePageStyle),
        AllOf(HasSubstr("src=\"" + base + "part=tree\""), HasSubstr("src=\"" + base + "part=page&amp;page=2\"")));
}

TEST_F(Translator, theToolbarKeepsTheBaseUrl)
{
    EXPECT_THAT(render(2, vxToolbarAtTopPageStyle),
        AllOf(HasSubstr(base + "part=page&amp;page=1\">Previous"), HasSubstr(base + "part=page&amp;page=3\">Next"),
            HasSubstr("page=last\">Last"), HasSubstr("refresh=1"), Not(HasSubstr("<form"))));
    // Page 3 has no next page, so Next is a span and not a link. The search form can't keep a
    // query in its action, hence the id becomes a hidden field, decoded from %22 and escaped as
    // &quot;.
    EXPECT_THAT(render(3, vxToolbarAtTopPageStyle, Links::none, vxToolbarSearchBox),
        AllOf(HasSubstr("<span>Next"), Not(HasSubstr("refresh")),
            HasSubstr("<form action=\"/r\"><input type=\"hidden\" name=\"id\" value=\"a&quot;b\">")));
}

TEST_F(Translator, drillDownLinksLeadToGroupsAndSubreports)
{
    EXPECT_THAT(render(1, vxPlainPageStyle),
        AllOf(HasSubstr("group=0&"), HasSubstr("group=0-1&"), HasSubstr("page=1&amp;x="), HasSubstr("data:image/png")));
    EXPECT_THAT(
        render(1, vxPlainPageStyle, Links::none), AllOf(Not(HasSubstr(base)), HasSubstr("https://example.org")));
    // With the path {2} the page holds that group alone: links lead on to its children, such as
    // 2-1, but not to itself.
    EXPECT_THAT(render(1, vxPlainPageStyle, Links::drillDown, vxToolbarSearchBox, {2}),
        AllOf(HasSubstr("group=2-1&"), Not(HasSubstr("group=2&")), Not(HasSubstr("Ames"))));
}

TEST_F(Translator, theTreeShowsTheChildrenOfTheOpenGroup)
{
    EXPECT_THAT(renderTree({2}, Links::drillDown),
        AllOf(HasSubstr(">Bode &lt;i&gt;<"), HasSubstr("show=2-1\" target=\"VortaneViewerPageFrame\">Quito"),
            HasSubstr("part=tree&amp;open=0\""), HasSubstr("part=frames&amp;group=1&amp;page=1\" target=\"_parent\""),
            Not(HasSubstr("York"))));
    EXPECT_THAT(
        renderTree({}, Links::none), AllOf(HasSubstr("Cruz"), Not(HasSubstr("Quito")), Not(HasSubstr("group="))));
}

TEST_F(Translator, theExampleHostWorksInABrowser)
{
    section(u"GF1")(u"AddSummaryFieldObject", u"{sales.amount}", std::int32_t {vxSTSum}, 5000, 0);
    const Late chart = section(u"RH")(u"AddGraphObject", std::int32_t {vxGroupGraph}, 0, 5000);
    chart(u"ConditionFields")(u"Add", u"{sales.customer}");
    chart(u"SummaryFields")(u"Add", u"Sum ({sales.amount}, {sales.customer})");
    reopen();
    // The limit of 300 seconds keeps a browser that hangs from blocking the tests.
    outputOf("timeout 300 python3 browse.py " VIEWER_PROGRAM " " + path + " " + folder / "profile");
}

} // namespace
