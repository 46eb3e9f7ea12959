// viewer REPORT [PORT]
//
// Serves a report to browsers on this machine. docs/viewer.md describes the queries that it answers.

#include "Engine.h"
#include "WebServer.h"

#include <charconv>
#include <cstdio>
#include <sstream>
#include <vector>

namespace {

using Numbers = std::vector<std::int32_t>;

constexpr auto nothingToDrillOn = static_cast<plat::HResult>(0x80047CB7);

template <typename Number>
Number toNumber(const std::string& text)
{
    Number number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || *end != '\0')
        throw std::runtime_error("\"" + text + "\" is not a number that fits here");
    return number;
}

Numbers toNumbers(const std::string& text, char separator = '-')
{
    Numbers numbers;
    std::istringstream parts(text);
    for (std::string part; std::getline(parts, part, separator);)
        numbers.push_back(toNumber<std::int32_t>(part));
    return numbers;
}

plat::Variant toPath(Numbers numbers) { return plat::SafeArray(std::move(numbers)); }
plat::Variant toLevel(const Numbers& path) { return static_cast<std::int32_t>(path.size() + 1); }

std::string toText(const plat::Variant& bytes)
{
    const std::vector<std::uint8_t>& elements = *bytes.getArray()->getIf<std::uint8_t>();
    return {elements.begin(), elements.end()};
}

// Handles one request. All state is in the query, so any number of browsers can look at the report.
class Answer {
public:
    Answer(const Engine& engine, IReport& report, WebServer::Query query)
        : m_engine(engine)
        , m_report(report)
        , m_query(std::move(query))
    {
    }

    std::string write();

private:
    bool has(const std::string& name) const { return m_query.contains(name); }
    void openView(const Numbers& group);
    void drill();
    void showGroup();
    void search();
    std::string writeTree();
    std::string writePage(VXHTMLPageStyle);
    std::u16string getBaseUrl();

    const Engine& m_engine;
    IReport& m_report;
    WebServer::Query m_query;
    Ref<IPageGenerator> m_view;
    std::int32_t m_page = 1;
};

// The translator's links name a group, but not the subreport that it is in. This host puts that into its base URL, as
// "subreport=PAGE_X_Y_GROUP...": the point at which the subreport was opened, and the view that has this page.
std::u16string Answer::getBaseUrl()
{
    return has("subreport") ? u"/?subreport=" + plat::fromUtf8(m_query["subreport"]) : u"/";
}

void Answer::openView(const Numbers& group)
{
    constexpr std::ptrdiff_t pointSize = 3;
    Ref<IPageEngine> pages = m_engine.get(m_report, &IReport::get_PageEngine);
    if (!has("subreport"))
        return m_engine.check(pages->CreatePageGenerator(toPath(group), toLevel(group), m_view));

    Numbers place = toNumbers(m_query["subreport"], '_');
    if (std::ssize(place) < pointSize)
        throw std::runtime_error("the subreport's place is incomplete");
    Numbers outerGroup(place.begin() + pointSize, place.end());
    Ref<IPageGenerator> outer, subreport;
    m_engine.check(pages->CreatePageGenerator(toPath(outerGroup), toLevel(outerGroup), outer));
    m_engine.check(outer->DrillOnSubreport(place[0], place[1], place[2], subreport), "open the subreport");
    m_engine.check(subreport->CreateSubreportPageGenerator(toPath(group), toLevel(group), m_view));
}

void Answer::drill()
{
    auto x = toNumber<std::int32_t>(m_query["x"]);
    auto y = toNumber<std::int32_t>(m_query["y"]);
    Ref<IPageGenerator> target; // of a chart, a map or a subreport
    plat::HResult result = m_view->DrillOnGraph(m_page, x, y, target);
    if (result == nothingToDrillOn) // a click beside the bars stays on the page
        return;
    m_engine.check(result, "drill down");
    if (!has("subreport") && m_engine.get(*target, &IPageGenerator::get_ContainingPageNumber) > 0) {
        std::string& place = m_query["subreport"];
        place = std::to_string(m_page) + "_" + std::to_string(x) + "_" + std::to_string(y);
        for (std::int32_t number : toNumbers(m_query["group"]))
            place += "_" + std::to_string(number);
    }
    m_view = target;
    m_page = 1;
}

// A group that is hidden until it is drilled on is on no page of the view, and gets a view of its own.
void Answer::showGroup()
{
    Numbers group = toNumbers(m_query["show"]);
    m_engine.check(m_view->GetPageNumberForGroup(toPath(group), m_page));
    if (m_page == 0) {
        openView(group);
        m_page = 1;
    }
}

void Answer::search()
{
    std::u16string text = plat::fromUtf8(m_query["search"]);
    std::int32_t count = m_engine.get(*m_engine.get(*m_view, &IPageGenerator::get_Pages), &IPages::get_Count);
    if (m_page < count && !failed(m_view->SearchForText(text, vxForward, ++m_page)))
        return;
    m_page = 1;
    m_engine.check(m_view->SearchForText(text, vxForward, m_page));
}

std::string Answer::writeTree()
{
    Numbers open = toNumbers(m_query["open"]);
    auto levels = static_cast<std::int16_t>(open.size() + 1);
    plat::Variant html;
    m_engine.check(m_view->RenderTotallerHTML(toPath(toNumbers(m_query["group"])), 1, levels, {}, toPath(open), true,
                       getBaseUrl(), vxUISafeArrayType, html),
        "list the groups");
    return toText(html);
}

std::string Answer::writePage(VXHTMLPageStyle style)
{
    Ref<IPage> page;
    m_engine.check(m_engine.get(*m_view, &IPageGenerator::get_Pages)->get_Item(m_page, page),
        "find page " + std::to_string(m_page));
    auto toolbar = static_cast<VXHTMLToolbarStyle>(vxToolbarRefreshButton | vxToolbarSearchBox);
    plat::Variant html;
    m_engine.check(page->RenderHTML(true, style, toolbar, getBaseUrl(), vxUISafeArrayType, html), "show the page");
    return toText(html);
}

std::string Answer::write()
{
    if (has("refresh"))
        m_engine.check(m_report.DiscardSavedData());
    if (m_query["part"] == "tree") {
        openView({});
        return writeTree();
    }

    openView(toNumbers(m_query["group"]));
    if (has("page")) {
        m_page = m_query["page"] == "last"
            ? m_engine.get(*m_engine.get(*m_view, &IPageGenerator::get_Pages), &IPages::get_Count)
            : toNumber<std::int32_t>(m_query["page"]);
    }
    if (has("x"))
        drill();
    else if (has("show"))
        showGroup();
    else if (has("search"))
        search();
    return writePage(m_query["part"] == "page" ? vxToolbarAtTopPageStyle : vxFramePageStyle);
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("viewer", [&] {
        if (argumentCount != 2 && argumentCount != 3)
            throw std::runtime_error("usage: viewer REPORT [PORT]");
        Engine engine;
        Ref<IReport> report = engine.openReport(arguments[1]);
        WebServer server(argumentCount == 3 ? toNumber<std::uint16_t>(arguments[2]) : 0);
        std::printf("http://%s/\n", server.getAddress().c_str());
        std::fflush(stdout);
        server.serve([&](const WebServer::Query& query) { return Answer(engine, *report, query).write(); });
    });
}
