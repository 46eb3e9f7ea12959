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

class WordPlaces : public HostTest {
protected:
    // Returns the words, the lines or the levels of words that other programs show elsewhere than the PDF.
    std::string compareWithPdf(const std::string& what = "words") const
    {
        EXPECT_EQ(exportPdf(report, folder / "out.pdf"), "");
        const Late options = report(u"ExportOptions");
        for (const auto& [type, name] : {std::pair {vxEFTExactRichText, "out.doc"}, {vxEFTHTML40, "out.html"}}) {
            options.put(u"FormatType", std::int32_t {type});
            options.put(u"DiskFileName", text(folder / name));
            report(u"Export", false);
        }
        return outputOf("/usr/bin/python3 places.py " + folder.getPath() + " " + what);
    }
};

// Word processors and browsers measure texts themselves. Where the engine says another size than it has measured, lines
// break elsewhere, or end beyond their frames.
TEST_F(WordPlaces, wordsAreWhereThePdfHasThemInAllSizes)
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
    EXPECT_EQ(compareWithPdf(), "");
}

// In a form, each digit has a box that was printed before. Letters are wider, and Chinese ones are twice as wide.
TEST_F(WordPlaces, charactersAreInTheMiddleOfTheirCells)
{
    std::int32_t top = 0;
    for (const auto& [shown, alignment] : {std::pair {u"123", vxLeftAlign}, {u"456", vxHorCenterAlign},
             {u"789", vxRightAlign}, {u"ABEKPSV", vxLeftAlign}, {u"\u7D0D\u54C1\u66F8", vxRightAlign}}) {
        const Late object = details()(u"AddTextObject", shown, 0, top += 300);
        object.put(u"HorAlignment", std::int32_t {alignment});
        object.put(u"Width", 3000);
        object.put(u"CharacterSpacing", 400);
    }
    EXPECT_EQ(compareWithPdf(), "");
}

// With spaces that don't break, behind a tab, without spaces, and where the frame cuts the paragraph.
TEST_F(WordPlaces, justifiedLinesEndWhereThePdfHasThem)
{
    const char* const texts[] = {
        "alpha weighs 1\u00A0kg, bravo 2\u00A0kg, charlie 3\u00A0kg, delta 4\u00A0kg, echo 5\u00A0kg, foxtrot "
        "6\u00A0kg",
        "golf\thotel and india, juliett and kilo, lima and mike, november and oscar, papa and quebec",
        "romeo sierra tango uniform victor whiskey xray yankee zulu first second third fourth fifth sixth seventh",
        "\u4E00\u4E8C\u4E09\u56DB\u4E94\u516D\u4E03\u516B\u4E5D\u5341\u767E\u5343\u4E07\u5104\u5146\u4EAC\u5793",
    };
    std::int32_t top = 0;
    for (const char* words : texts) {
        const Late object = details()(u"AddTextObject", text(words), 0, top);
        object.put(u"HorAlignment", +vxJustified);
        object.put(u"Width", 2900);
        object.put(u"Height", 460); // two lines
        top += 600;
    }
    std::string words; // in wide lines, which are easily stretched too far
    for (int number = 1000; number < 1060; ++number)
        words += (number == 1000 ? "" : " ") + std::to_string(number);
    const Late wide = details()(u"AddTextObject", text(words), 0, top);
    wide.put(u"HorAlignment", +vxJustified);
    wide.put(u"Width", 10000);
    wide.put(u"Height", 700);
    EXPECT_EQ(compareWithPdf(), "");
}

// Word processors leave a space between the letters and the figures.
TEST_F(WordPlaces, linesOfJapaneseWithFiguresAreThoseOfThePdf)
{
    std::int32_t top = 0;
    for (const VXAlignment alignment : {vxJustified, vxLeftAlign}) {
        const Late object = details()(u"AddTextObject",
            u"お客様の注文番号12345678は2024年12月31日に発送されました。請求額は税込で98,765円です。"
            u"お支払いは30日以内にお願いいたします。営業時間は9時から17時30分までです。",
            0, top);
        object.put(u"HorAlignment", std::int32_t {alignment});
        object.put(u"Width", 5000);
        object.put(u"Height", 1500);
        top += 1600;
    }
    EXPECT_EQ(compareWithPdf("lines"), "");
}

// The fonts leave much room above their letters, and values come without measures.
TEST_F(WordPlaces, textsAndValuesOfARowAreLevel)
{
    std::int32_t top = 0;
    std::u16string name = u"a";
    for (const auto& [face, label, value, number] :
        {std::tuple {u"Noto Sans CJK KR", u"항목", u"'일반관리비'", u"1001"},
            {u"Noto Serif CJK JP", u"品名", u"'価格表示'", u"1002"}, {u"Noto Sans", u"Label", u"'Value'", u"1003"}}) {
        std::vector<Late> row {details()(u"AddTextObject", label, 0, top)};
        for (const char16_t* formula : {value, number}) {
            report(u"FormulaFields")(u"Add", name, formula);
            row.push_back(addField(u"{@" + name + u"}"));
            name += u'a';
        }
        for (std::size_t i = 0; i < row.size(); ++i) {
            row[i](u"Font").put(u"Name", face);
            row[i](u"Font").put(u"Size", 24);
            row[i].put(u"Left", static_cast<std::int32_t>(i) * 3000);
            row[i].put(u"Top", top);
            row[i].put(u"Width", 2900);
        }
        top += 900;
    }
    EXPECT_EQ(compareWithPdf("levels"), "");
}

} // namespace
