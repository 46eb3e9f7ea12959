#include "Commands.h"

namespace {

// The documents of examples/documents, as their receivers see them. Without LibreOffice or Chromium, what that shows is
// left out.
TEST(Office, receiversSeeThePagesAndTheWordsOfThePdf)
{
    const ScratchFolder scratch;
    const char* wanted = std::getenv("OFFICE_PAGES");
    const std::string folder = wanted ? wanted : scratch.getPath();
    EXPECT_EQ(outputOf("/usr/bin/python3 office.py " DOCUMENTS_PROGRAM " " + folder), "");
    for (const std::string language : {"en", "de"}) { // the other formats
        EXPECT_EQ(
            outputOf("/usr/bin/python3 ../../examples/compare.py " RENDER_PROGRAM " " + folder + "/" + language), "");
    }
}

} // namespace
