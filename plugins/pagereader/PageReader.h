#pragma once

#include "ktlib/base/KTResult.h"
#include "plugins/pagereader/Page.h"

// These read what the engine hands to page formats and viewers. Damaged or incomplete bytes give an error code.
namespace pages {

KTResult<Page> readPage(std::span<const std::byte>);
KTResult<GroupTree> readGroupTree(std::span<const std::byte>);

} // namespace pages
