/*
 * Turns a page or a group tree that has already been read into one HTML document whose links lead
 * back to the host. Both writers first gather the base URL, the options and the current group in a
 * Viewer, and each link is a ViewerQuery that the Viewer makes into a URL. A page becomes either a
 * frame set, whose two frames request the tree and the page separately, or the page itself with
 * its toolbars. The tree is written recursively, down the groups that are open.
 */
#include "plugins/translator/ViewerDocuments.h"

#include "plugins/htmlpage/HtmlPage.h"
#include "plugins/htmlpage/HtmlText.h"
#include "plugins/translator/ViewerQuery.h"

namespace {

constexpr std::string_view pageFrameName = "VortaneViewerPageFrame"; // the engine names it for the links of a tree

// A string_view can't be made from a null pointer, so optional strings of the interface pass
// through here and count as empty.
std::string_view textOf(const char* text) { return text ? text : ""; }

// What all documents know of the view that they show.
struct Viewer {
    Viewer(const EXPageRequest& request, const EXPageOptions& options)
        : options(options)
        , baseUrl(textOf(request.baseUrl))
        , group(parseGroupPath(textOf(request.groupPath)))
    {
    }

    std::string urlOf(const ViewerQuery& query) const { return query.toUrl(baseUrl); }

    const EXPageOptions& options;
    const std::string_view baseUrl;
    const pages::GroupPath group;
};

// --- Pages

std::u16string_view getTitle(const pages::Page& page)
{
    // A page without a view gets an empty title. Otherwise the group's name goes before the
    // subreport's, and the result points into the page.
    if (!page.view)
        return {};
    return page.view->groupName.isEmpty() ? page.view->subreportName : page.view->groupName;
}

std::string writeToolbar(const pages::Page& page, const Viewer& viewer)
{
    auto urlOf = [&](std::uint32_t number) { return viewer.urlOf({.group = viewer.group, .page = number}); };
    // An unknown page count is passed as 0. Page 3 of an unknown number still gets all four links:
    // first 1, previous 2, next 4, and last, which is sent as a word and needs no count.
    html::Navigator navigator {.number = page.number, .count = page.isPageCountKnown ? page.knownPageCount : 0};
    if (page.number > 1) {
        navigator.first = urlOf(1);
        navigator.previous = urlOf(page.number - 1);
    }
    if (!page.isLastPage) {
        navigator.next = urlOf(page.number + 1);
        navigator.last = urlOf(ViewerQuery::lastPage);
    }

    std::string controls;
    if (!viewer.group.empty())
        controls += html::link(viewer.urlOf({.show = viewer.group}), "Whole report") + "\n";
    if (viewer.options.hasRefreshButton)
        controls += html::link(viewer.urlOf({.group = viewer.group, .page = 1, .refreshes = true}), "Refresh") + "\n";
    if (viewer.options.hasSearchBox) {
        // The form repeats the group and page as hidden fields, so the search starts from the view
        // that the user sees.
        controls += ViewerQuery {.group = viewer.group, .page = page.number}.toForm(viewer.baseUrl,
            "<input type=\"search\" name=\"search\" aria-label=\"Text to find\" required> <button>Find</button>");
    }
    return html::writeNavigator(navigator, controls);
}

// Addresses whose option is off keep their defaults. The functions set below hold references to
// page and viewer, so the result may only be used while both exist.
html::PageAddresses getAddresses(const pages::Page& page, const Viewer& viewer)
{
    html::PageAddresses addresses;
    if (viewer.options.showsPictures) // the browser can't reach the image folder, and nobody would empty it
        addresses.ofPicture = html::embedPicture;
    if (viewer.options.showsHyperlinks)
        addresses.ofHyperlink = pages::getSafeHyperlink;
    if (!viewer.options.hasDrillDownLinks)
        return addresses;

    addresses.ofGroup = [&](const pages::Section& section) {
        // Only sections below the current group get a link. In a view of group 2, a section of 2-5
        // leads to page 1 of 2-5, while a section of 2 itself gets an empty address.
        const bool isDeeper = section.groupPath.size() > viewer.group.size();
        return isDeeper ? viewer.urlOf({.group = section.groupPath, .page = 1}) : "";
    };
    addresses.ofPoints = viewer.urlOf({.group = viewer.group, .page = page.number});
    addresses.offsetOfPoints = page.offset;
    addresses.ofSubreport = [&](const pages::Object& object) {
        const TwipRect& rect = object.rect;
        // The subreport is named by the middle of its object, with the page's offset added to x
        // only. With an offset of 100 and an object at left 200, top 300, 50 wide and 20 high, the
        // point is 325, 310.
        TwipPoint middle {page.offset + rect.left + rect.width() / 2, rect.top + rect.height() / 2};
        return viewer.urlOf({.group = viewer.group, .page = page.number, .point = middle});
    };
    return addresses;
}

std::string writeFrames(const pages::Page& page, const Viewer& viewer)
{
    constexpr std::string_view styleSheet = "body{display:flex;height:100vh;margin:0}iframe{flex:1;border:0}\n"
                                            "iframe:first-child{flex:0 0 240px;border-right:1px solid #bbb}\n"
                                            "@media(max-width:700px){body{flex-direction:column}\n"
                                            "iframe:first-child{flex-basis:25vh;border-bottom:1px solid #bbb}}\n";
    // The current group goes to the tree as the path to open, but to the page frame as the group
    // to show. The page frame's name must stay the one that the links of the tree aim at.
    return html::startDocument(getTitle(page), styleSheet) + "<iframe title=\"Groups\""
        + html::attribute("src", viewer.urlOf({.part = ViewerQuery::Part::tree, .open = viewer.group}))
        + "></iframe>\n<iframe title=\"Page\"" + html::attribute("name", pageFrameName)
        + html::attribute("src", viewer.urlOf({.group = viewer.group, .page = page.number})) + "></iframe>\n"
        + std::string(html::endOfDocument);
}

// --- The group tree

constexpr std::string_view treeStyleSheet = R"(body{margin:8px;font:14px/1.7 sans-serif;white-space:nowrap}
ul{margin:0;padding-left:18px;list-style:none}
a{color:inherit;text-decoration:none}
a:hover{text-decoration:underline}
.toggle{display:inline-block;width:18px;margin-left:-18px;color:#666}
.drill{color:#888}
)";

// True when start is used up before a difference is found: 1-2-3 starts with 1-2 and with itself,
// but 1-2 doesn't start with 1-2-3. An empty start always matches.
bool startsWith(const pages::GroupPath& path, const pages::GroupPath& start)
{
    return std::ranges::mismatch(path, start).in2 == start.end();
}

// Declared ahead because writeGroup and writeGroups call each other. The recursion ends at groups
// that are closed or have no children.
std::string writeGroups(const std::vector<pages::Group>& groups, const Viewer&, const pages::GroupPath& openPath);

std::string writeGroup(const pages::Group& group, const Viewer& viewer, const pages::GroupPath& openPath)
{
    constexpr int hierarchyIndent = 14;
    using Part = ViewerQuery::Part;
    const EXPageOptions& options = viewer.options;
    // Leaves the tag open so that a caller can add more attributes; each caller must write the
    // closing bracket itself.
    auto symbol = [&](std::string_view className, const std::string& title, const ViewerQuery& query) {
        return "<a" + html::attribute("class", className) + html::attribute("title", title)
            + html::attribute("href", viewer.urlOf(query));
    };

    std::string item = group.hierarchyLevel == 0
        ? "<li>"
        : "<li style=\"margin-left:" + std::to_string(group.hierarchyLevel * hierarchyIndent) + "px\">";
    // A group is open when the path to open or the viewer's own group is this group or lies below
    // it, and its children are at hand.
    const bool isOpen =
        !group.children.empty() && (startsWith(openPath, group.path) || startsWith(viewer.group, group.path));
    // Tests the count and not the children, so a group whose children weren't delivered still gets
    // a plus sign, and its link requests the tree with that group open.
    if (group.childCount > 0) {
        ViewerQuery toggled {.part = Part::tree, .group = viewer.group, .open = group.path};
        // Closing a group opens the path to its parent instead: for 2-5 the link sends 2, so the
        // siblings stay visible.
        if (isOpen)
            toggled.open.pop_back();
        item += symbol("toggle", isOpen ? "Close" : "Open", toggled) + (isOpen ? ">&minus;</a>" : ">+</a>");
    }

    const bool hasName = group.name.view().find_first_not_of(u' ') != std::u16string_view::npos;
    const std::string name = hasName ? html::escape(group.name.view()) : "&ndash;"; // which can be clicked on
    item += options.hasGroupLinks
        ? html::link(viewer.urlOf({.show = group.path}), name, textOf(options.groupLinks.frameName))
        : name;
    if (options.hasDrillDownLinks) {
        // Without a frame name the target attribute is left out, and the link opens where the tree
        // is.
        const std::string_view frame = textOf(options.drillDownLinks.frameName);
        item += " " + symbol("drill", "Drill down", {.part = Part::frames, .group = group.path, .page = 1})
            + (frame.empty() ? "" : html::attribute("target", frame)) + ">&raquo;</a>";
    }
    // The children's list goes inside this group's own item, which is therefore closed last.
    return item + (isOpen ? writeGroups(group.children, viewer, openPath) : "") + "</li>\n";
}

std::string writeGroups(const std::vector<pages::Group>& groups, const Viewer& viewer, const pages::GroupPath& openPath)
{
    std::string list;
    for (const pages::Group& group : groups)
        list += writeGroup(group, viewer, openPath);
    // No groups give no text at all, not an empty list.
    return list.empty() ? "" : "<ul>\n" + list + "</ul>\n";
}

} // namespace

std::string writeViewerPage(const pages::Page& page, const EXPageRequest& request, const EXPageOptions& options)
{
    const Viewer viewer(request, options);
    if (options.drillDownLinks.kind == EXLinkTarget::Kind::frameSet)
        return writeFrames(page, viewer);
    // Written once, since the options can ask for it at the top, at the bottom, at both or at
    // neither.
    const std::string toolbar = writeToolbar(page, viewer);
    const std::string language = html::findLanguage(page);
    return html::startDocument(getTitle(page), html::writeStyleSheet(page), language)
        + (options.hasToolbarAtTop ? toolbar : "") + html::writePage(page, getAddresses(page, viewer), language)
        + (options.hasToolbarAtBottom ? toolbar : "") + std::string(html::endOfDocument);
}

std::string writeViewerTree(const pages::GroupTree& tree, const EXPageRequest& request, const EXPageOptions& options)
{
    // The path to open comes from the options and is separate from the request's group. The
    // temporary Viewer lives until the whole expression has been evaluated, which covers the
    // recursion.
    return html::startDocument(u"Groups", treeStyleSheet)
        + writeGroups(tree.groups, Viewer(request, options), parseGroupPath(textOf(options.openGroupPath)))
        + std::string(html::endOfDocument);
}
