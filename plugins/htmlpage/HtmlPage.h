#pragma once

#include "plugins/documents/PageParts.h"

namespace html {

// What a page refers to. A function that is missing or returns nothing leaves that picture or link out.
struct PageAddresses {
    std::function<std::string(const pages::PictureFile&)> ofPicture;
    std::function<std::string(const pages::Object&)> ofHyperlink;
    std::function<std::string(const pages::Section&)> ofGroup; // asked for group headers and footers
    std::function<std::string(const pages::Object&)> ofSubreport;
    // The page's own address, with a query. A click on a chart or map adds its point as the parameters x and y.
    std::string ofPoints;
    Twips offsetOfPoints = 0; // where the page begins, if it is a part of a wide one
};

// Returns one element that shows the page with its margins. Everything in it is placed where it would be printed.
// The language is that of the document.
std::string writePage(const pages::Page&, const PageAddresses&, std::string_view language);

std::string embedPicture(const pages::PictureFile&); // returns an address that holds the picture itself

// The links from one page to the others. The address of a page that isn't there is empty.
struct Navigator {
    std::string first, previous, next, last;
    std::uint32_t number = 1;
    std::uint32_t count = 0; // 0: not known
};
std::string writeNavigator(const Navigator&, std::string_view furtherControls = {});

std::string findLanguage(const pages::Page&); // for startDocument

// The style sheet for pages and navigators. It makes a browser print on the paper of this page.
std::string writeStyleSheet(const pages::Page&);

} // namespace html
