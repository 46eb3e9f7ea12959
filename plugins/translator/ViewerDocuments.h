/*
 * Declares the two writers that make a page or a group tree into the viewer's HTML.
 */
#pragma once

#include "export/interface/EXTranslator.h"
#include "plugins/pagereader/Page.h"

// These return whole HTML documents.
std::string writeViewerPage(const pages::Page&, const EXPageRequest&, const EXPageOptions&);
std::string writeViewerTree(const pages::GroupTree&, const EXPageRequest&, const EXPageOptions&);
