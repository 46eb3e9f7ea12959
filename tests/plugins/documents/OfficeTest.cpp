#include "lumo/Host.h"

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

// Word processors and browsers measure texts themselves. Where the engine says another size than it has measured, lines
// break elsewhere, or end beyond their frames.
TEST_F(HostTest, wordsAreWhereThePdfHasThemInAllSizes)
{
    constexpr Twips width = 2700;
    int number = 0;
    for (int size = 7; size <= 14; ++size) {
        for (const VXAlignment alignment : {vxLeftAlign, vxHorCenterAlign, vxRightAlign, vxJustified}) {
            std::string words;
            for (int i = 0; i < 6; ++i, ++number)
                words += (i == 0 ? "" : i % 3 == 0 ? " will " : " ") + std::string("item") + std::to_string(number);
            const std::int32_t row = (size - 7) * 1400;
            const Late object = details()(u"AddTextObject", text(words), alignment % 4 * (width + 100), row);
            object(u"Font").put(u"Size", size);
            object.put(u"HorAlignment", std::int32_t {alignment});
            object.put(u"Width", width);
            object.put(u"Height", 1350);
        }
    }
    EXPECT_EQ(exportPdf(report, folder / "out.pdf"), "");
    const Late options = report(u"ExportOptions");
    for (const auto& [type, name] : {std::pair {vxEFTExactRichText, "out.doc"}, {vxEFTHTML40, "out.html"}}) {
        options.put(u"FormatType", std::int32_t {type});
        options.put(u"DiskFileName", text(folder / name));
        report(u"Export", false);
    }
    EXPECT_EQ(outputOf("/usr/bin/python3 places.py " + folder.getPath()), "");
}

} // namespace
