#include "Target.h"

#include "plugins/pagereader/PageReader.h"

// Pages and group trees, as viewers and export formats receive them.
void readInput(std::span<const std::byte> input)
{
    if (KTResult<pages::Page> page = pages::readPage(input); page.succeeded())
        page->dump();
    (void)pages::readGroupTree(input);
}
