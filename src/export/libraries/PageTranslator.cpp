#include "export/libraries/PageTranslator.h"

#include "ktlib/files/KTSettings.h"
#include "platform/com/Result.h"
#include "platform/files/Path.h"

using LinkKind = EXLinkTarget::Kind;

PageTranslator::~PageTranslator()
{
    if (m_library.isLoaded())
        m_terminate();
}

bool PageTranslator::load()
{
    if (m_library.isLoaded())
        return true;
    const std::u16string path = plat::findLibrary(exLibraryName, plat::libraryFolders());
    if (path.empty() || !m_library.load(path))
        return false;
    auto find = [&]<typename Function>(Function& function, const char* name) {
        function = reinterpret_cast<Function>(m_library.symbol(name));
        return function != nullptr;
    };
    decltype(&EXInitialize) initialize = nullptr;
    const bool isUsable = find(initialize, "EXInitialize") && find(m_terminate, "EXTerminate")
        && find(m_initPageExport, "EXInitPageExport") && find(m_formatPage, "EXFormatPage")
        && find(m_termPageExport, "EXTermPageExport") && initialize(exVersion) == 0;
    if (!isUsable)
        m_library.unload();
    return isUsable;
}

KTCode PageTranslator::formatPages(const Request& request, EXInputKind kind, const EXPageOptions& options)
{
    constexpr KTCode failure(static_cast<std::uint32_t>(plat::E_FAIL));
    const std::string input = request.inputFile.toUtf8();
    const std::string output = request.outputFile.toUtf8();
    const std::string baseUrl = request.baseUrl.toUtf8();
    const std::string groupPath = request.groupPath.toUtf8();
    const EXPageRequest source {
        .inputFile = input.c_str(), .baseUrl = baseUrl.c_str(), .groupPath = groupPath.c_str(), .kind = kind};
    const EXPageTarget target {.outputFile = output.c_str()};

    EXJob* job = nullptr;
    if (!load() || m_initPageExport(exVersion, &source, 0, &options, 0, &target, &job) != 0)
        return failure;
    const bool isDone = m_formatPage(job) == 0;
    m_termPageExport(job, 0);
    return isDone ? success : failure;
}

KTCode PageTranslator::translatePage(const Request& request, VXHTMLPageStyle style, std::uint32_t toolbarStyle)
{
    const std::string imageFolder = GetAppDefaultString(u"VXImage", u"VXImagePath", plat::tempFolder()).toUtf8();
    EXPageOptions options {.isPage = 1,
        .hasDrillDownLinks = request.hasDrillDownLinks,
        .drillDownLinks = {.kind = LinkKind::none},
        .imageFolder = imageFolder.c_str(),
        .hasToolbarAtTop = style == vxToolbarPageStyle || style == vxToolbarAtTopPageStyle,
        .hasToolbarAtBottom = style == vxToolbarPageStyle || style == vxToolbarAtBottomPageStyle,
        .showsPictures = 1,
        .showsHyperlinks = 1};
    if (request.hasDrillDownLinks) {
        options.drillDownLinks.kind = style == vxFramePageStyle ? LinkKind::frameSet : LinkKind::ownFrame;
        options.subreportLinks.kind = LinkKind::ownFrame;
    }
    if (options.hasToolbarAtTop || options.hasToolbarAtBottom) {
        options.hasRefreshButton = (toolbarStyle & vxToolbarRefreshButton) != 0;
        options.hasSearchBox = (toolbarStyle & vxToolbarSearchBox) != 0;
        options.pagingLinks.kind = LinkKind::ownFrame;
        options.refreshLink.kind = options.hasRefreshButton ? LinkKind::ownFrame : LinkKind::unused;
        options.searchLink.kind = options.hasSearchBox ? LinkKind::ownFrame : LinkKind::unused;
    }
    return formatPages(request, EXInputKind::page, options);
}

KTCode PageTranslator::translateGroupTree(const Request& request, const KTString& openGroupPath)
{
    const std::string openPath = openGroupPath.toUtf8();
    EXPageOptions options {.imageUrl = "images/",
        .hasDrillDownLinks = request.hasDrillDownLinks,
        .drillDownLinks = {.kind = LinkKind::none},
        .pictures = EXPictures::ofGroupTree,
        .openGroupPath = openPath.c_str(),
        .hasGroupLinks = request.hasDrillDownLinks};
    if (request.hasDrillDownLinks) {
        options.drillDownLinks = {"_parent", LinkKind::namedFrame};
        options.groupLinks = {"VortaneViewerPageFrame", LinkKind::ownFrame};
    }
    return formatPages(request, EXInputKind::groupTree, options);
}
