/*
 * Converts between the viewer's parameters and the text of URLs and forms. toUrl adds the
 * parameters that are set to the host's base URL, and toForm takes that finished URL apart again
 * into hidden fields. Group paths travel as numbers joined by hyphens.
 */
#include "plugins/translator/ViewerQuery.h"

#include "plugins/htmlpage/HtmlText.h"

#include <charconv>

static std::string toText(const pages::GroupPath& path)
{
    std::string text;
    for (const std::uint32_t number : path)
        text += (text.empty() ? "" : "-") + std::to_string(number);
    return text;
}

// Removes the text up to the next separator, and returns it.
static std::string_view takeUpTo(char separator, std::string_view& text)
{
    const std::string_view taken = text.substr(0, text.find(separator));
    // The separator goes too, if there was one: "2-5" gives "2" and leaves "5", which then gives
    // "5" and leaves nothing.
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

pages::GroupPath parseGroupPath(std::string_view text)
{
    pages::GroupPath path;
    while (!text.empty()) {
        const std::string_view number = takeUpTo('-', text);
        // The new element starts at 0 and keeps that value when its text is no number or too
        // large, so "2-x-5" gives 2, 0, 5.
        std::from_chars(number.begin(), number.end(), path.emplace_back());
    }
    return path;
}

std::string ViewerQuery::toUrl(std::string_view baseUrl) const
{
    // Parameters behind a fragment would never reach the host, so the fragment is dropped.
    std::string url(takeUpTo('#', baseUrl));
    auto add = [&](std::string_view name, const std::string& value) {
        if (value.empty())
            return;
        // "view" continues with ?, "view?id=7" with &, and "view?" with neither.
        if (!url.ends_with('?') && !url.ends_with('&'))
            url += url.find('?') == url.npos ? '?' : '&';
        url.append(name).append("=").append(value);
    };
    add("part", part == Part::tree ? "tree" : part == Part::frames ? "frames" : "page");
    add("group", toText(group));
    add("page", page == 0 ? "" : page == lastPage ? "last" : std::to_string(page));
    add("x", point ? std::to_string(point->x) : "");
    add("y", point ? std::to_string(point->y) : "");
    add("show", toText(show));
    add("open", toText(open));
    add("refresh", refreshes ? "1" : "");
    return url;
}

// A browser drops the query of a form's address, so all parameters, also the host's own, become hidden fields.
std::string ViewerQuery::toForm(std::string_view baseUrl, std::string_view controls) const
{
    const std::string url = toUrl(baseUrl);
    std::string_view rest = url;
    const std::string_view address = takeUpTo('?', rest);
    std::string form = "<form" + html::attribute("action", address.empty() ? "?" : address) + ">";
    while (!rest.empty()) {
        std::string_view value = takeUpTo('&', rest);
        if (const std::string_view name = takeUpTo('=', value); !name.empty()) {
            // Decoded because the browser encodes the fields again when it sends the form.
            form += "<input type=\"hidden\"" + html::attribute("name", html::decodeFromQuery(name))
                + html::attribute("value", html::decodeFromQuery(value)) + ">";
        }
    }
    return form.append(controls) + "</form>\n";
}
