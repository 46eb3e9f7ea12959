#pragma once

// The page translator is a library that turns a page or a group tree in the page format into HTML for a viewer. Every
// record starts with its own size. Texts are UTF-8, end with a zero and may be null. A group path is written as decimal
// numbers joined by "-".

inline constexpr char16_t exLibraryName[] = u"exlate32.dll"; // found as exlate32.so
inline constexpr std::uint16_t exVersion = 0x100;

enum class EXInputKind : std::uint16_t { page = 0, groupTree = 1 };

struct EXPageRequest {
    std::uint16_t size = sizeof(EXPageRequest);
    const char* inputFile = nullptr;
    const char* baseUrl = nullptr; // all links are queries on it
    const char* groupPath = nullptr; // of a page's view, or the root of a tree
    EXInputKind kind = EXInputKind::page;
    std::uint8_t reserved1 = 0;
    std::uint32_t reserved2 = 0;
    std::uint8_t reserved3 = 0;
    std::uint32_t reserved4 = 0;
};

struct EXPageTarget {
    std::uint16_t size = sizeof(EXPageTarget);
    const char* outputFile = nullptr; // exists and is empty
};

// Where the links of one kind open.
struct EXLinkTarget {
    enum class Kind : std::uint16_t {
        unset = 0,
        ownFrame = 1, // or the named one, if there is a name
        unused = 2, // the page has no such link
        namedFrame = 3,
        frameSet = 4, // the page is shown in a frame, beside the group tree
        none = 5, // no drill-down links are wanted
    };
    const char* frameName = nullptr;
    Kind kind = Kind::unset;
    std::uint32_t reserved[2] = {};
};

enum class EXPictures : std::uint16_t { ofPage = 2, ofGroupTree = 3 };

struct EXPageOptions {
    std::uint16_t size = sizeof(EXPageOptions);
    std::uint16_t isPage = 0;
    const char* imageUrl = nullptr; // for a tree: where the server keeps its symbols
    std::uint32_t hasDrillDownLinks = 0;
    EXLinkTarget drillDownLinks;
    const char* imageFolder = nullptr; // for a page: where the translator may write its pictures
    EXPictures pictures = EXPictures::ofPage;
    std::uint32_t reserved1 = 0;
    std::uint16_t reserved2 = 2;

    // The toolbar of a page
    std::uint32_t hasToolbarAtTop = 0;
    std::uint32_t hasToolbarAtBottom = 0;
    std::uint32_t hasRefreshButton = 0;
    EXLinkTarget pagingLinks {.kind = EXLinkTarget::Kind::unused};
    EXLinkTarget refreshLink {.kind = EXLinkTarget::Kind::unused};
    EXLinkTarget searchLink {.kind = EXLinkTarget::Kind::unused};
    EXLinkTarget subreportLinks;

    // A tree
    const char* openGroupPath = nullptr; // the group whose children are shown
    std::uint32_t hasGroupLinks = 0;
    EXLinkTarget groupLinks;

    std::uint32_t hasSearchBox = 0; // in the toolbar
    std::uint32_t showsPictures = 0;
    std::uint32_t reserved3 = 0;
    std::uint32_t showsHyperlinks = 0;
    std::uint32_t reserved4 = 0;
    std::uint8_t reserved5[54] = {};
};

struct EXJob; // defined by the translator

// All return 0 for success. Several page engines, also on several threads, may use the library at the same time; each
// calls EXInitialize and EXTerminate once. The records stay valid until EXTermPageExport, which follows every
// successful EXInitPageExport.
#pragma GCC visibility push(default)
extern "C" {
std::int32_t EXInitialize(std::uint16_t version);
std::int32_t EXTerminate();
std::int32_t EXInitPageExport(std::uint16_t version, const EXPageRequest*, std::uint16_t format, const EXPageOptions*,
    std::uint16_t destination, const EXPageTarget*, EXJob**); // format and destination are 0: HTML into a file
std::int32_t EXFormatPage(EXJob*);
std::int32_t EXTermPageExport(EXJob*, std::uint16_t abort);
}
#pragma GCC visibility pop
