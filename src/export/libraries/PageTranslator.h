#pragma once

#include "export/interface/EXTranslator.h"
#include "interfaces/Enumerations.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "platform/system/Library.h"

// Calls the library that turns a file in the page format into HTML. It is loaded by the first request. Every failure is
// E_FAIL, since the library gives no reasons.
class PageTranslator {
public:
    struct Request {
        KTString inputFile;
        KTString outputFile;
        KTString groupPath; // of the page's view, or the root of the tree
        KTString baseUrl;
        bool hasDrillDownLinks = false;
    };

    PageTranslator() = default;
    PageTranslator(const PageTranslator&) = delete;
    PageTranslator& operator=(const PageTranslator&) = delete;
    ~PageTranslator();

    KTCode translatePage(const Request&, VXHTMLPageStyle, std::uint32_t toolbarStyle);
    KTCode translateGroupTree(const Request&, const KTString& openGroupPath);

private:
    bool load();
    KTCode formatPages(const Request&, EXInputKind, const EXPageOptions&);

    plat::Library m_library; // loaded only if it has all entries and has started
    decltype(&EXTerminate) m_terminate = nullptr;
    decltype(&EXInitPageExport) m_initPageExport = nullptr;
    decltype(&EXFormatPage) m_formatPage = nullptr;
    decltype(&EXTermPageExport) m_termPageExport = nullptr;
};
