#pragma once

#include "plugins/pagereader/Page.h"

// Every link and form of the translator is the host's base URL with some of these parameters added. docs/viewer.md
// says what the host must send back.
struct ViewerQuery {
    enum class Part { page, tree, frames };
    static constexpr std::uint32_t lastPage = UINT32_MAX;

    Part part = Part::page;
    pages::GroupPath group; // of the view, or the root of the tree
    std::uint32_t page = 0; // 0: none
    std::optional<TwipPoint> point; // on that page
    pages::GroupPath show;
    pages::GroupPath open;
    bool refreshes = false;

    std::string toUrl(std::string_view baseUrl) const;
    // Returns a form that sends this query with the values of the given controls.
    std::string toForm(std::string_view baseUrl, std::string_view controls) const;
};

pages::GroupPath parseGroupPath(std::string_view);
