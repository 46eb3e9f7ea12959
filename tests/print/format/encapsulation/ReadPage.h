#pragma once

#include "plugins/pagereader/PageReader.h"
#include "print/format/TestPages.h"
#include "print/format/encapsulation/PFPageWriter.h"
#include "print/pageformat/PageSections.h"

// Writes a page in the page format and reads it back. It must be the same when its sections stay values.
inline pages::Page readBothWays(const PFFormattedPage& page, const PFInfo& info,
    const PFEncapsulationProperties& properties = {}, std::uint32_t part = 1)
{
    static pages::Page emptied;
    PageSections sections;
    const std::vector<std::byte> rest = require(storeToPageArchive(page, part, info, properties, nullptr, &sections));
    pages::Page fromValues = require(pages::readPage(rest, sections, std::move(emptied)));
    pages::Page fromBytes = require(pages::readPage(require(storeToPageArchive(page, part, info, properties))));
    EXPECT_EQ(fromValues.dump().toUtf8(), fromBytes.dump().toUtf8());
    emptied = pages::emptyPage(std::move(fromValues));
    return fromBytes;
}
