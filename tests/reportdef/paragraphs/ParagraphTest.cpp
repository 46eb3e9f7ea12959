/*
 * Tests text content, a list of paragraphs that hold texts and fields, through its editing calls
 * and its records. Most tests are tables: fill builds the content from a short notation, one call
 * changes it, and show writes the result so that the borders between elements are visible.
 * Positions count UTF-16 units across all paragraphs; a field counts as two, like the [] it is
 * shown as, and the border between paragraphs counts as nothing.
 */
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/paragraphs/RDTextContent.h"

class Paragraph : public testing::Test {
protected:
    Paragraph() { report.database.add(u"Orders", u"Amount", RDValueType::number, 8); }

    // "ab[]c|d": texts, a field, and the next paragraph.
    void fill(RDTextContent& text, std::u16string_view content)
    {
        // Elements can only be appended to an existing paragraph, so even empty content begins
        // with one.
        text.insertParagraph(std::make_unique<RDParagraph>());
        while (!content.empty()) {
            // Without a further mark the search gives npos, and the minimum turns that into the
            // rest of the content.
            std::size_t length = std::min(content.find_first_of(u"[|"), content.size());
            if (length > 0)
                append(text, std::make_unique<RDTextElement>(KTString(content.substr(0, length)), plain));
            else if (content[0] == u'|')
                text.insertParagraph(std::make_unique<RDParagraph>());
            else
                append(text, std::make_unique<RDFieldElement>(&report.databaseField(u"Orders.Amount"), plain));
            // A text is skipped by its length, a | by 1 and a [] by 2.
            content.remove_prefix(length > 0 ? length : content[0] == u'|' ? 1 : 2);
        }
    }
    static void append(RDTextContent& text, std::unique_ptr<RDParagraphElement> element)
    {
        ASSERT_TRUE(text.appendElement(std::move(element)).succeeded());
    }

    // Elements apart, those in red in capitals.
    static std::string show(const RDTextContent& text)
    {
        // A space stands between elements, so texts that were joined read as one word and separate
        // ones do not. An empty first paragraph leaves no trace, since the | is only written after
        // other output.
        std::string out;
        for (const auto& paragraph : text.getParagraphs()) {
            out += out.empty() ? "" : "|";
            for (const auto& element : paragraph->getElements()) {
                KTString shown = element->getText();
                if (element->fontColour.getColour() == red)
                    shown.makeUpper();
                out += (element == paragraph->getElements().front() ? "" : " ") + shown.toUtf8();
            }
        }
        return out;
    }

    static constexpr std::uint32_t red = 0xFF;
    TestReport report;
    // Both take their font from the report, so they have to be declared after it.
    RDFontColour plain {report.fonts.findFont(KTFontDesc()), 0};
    RDFontColour inRed {report.fonts.findFont(KTFontDesc()), red};
};

TEST_F(Paragraph, joinsTextsThatLookAlike)
{
    RDTextContent text;
    fill(text, u"ab");
    append(text, std::make_unique<RDTextElement>(u"c", plain));
    append(text, std::make_unique<RDTextElement>(u"d", inRed));
    // Same font and colour as the text before, but a character spacing of 200, and that alone
    // keeps it apart.
    append(text, std::make_unique<RDTextElement>(u"e", inRed, 200));
    append(text, std::make_unique<RDFieldElement>(nullptr, plain));
    // An empty text adds no element; otherwise the result would end in a space.
    append(text, std::make_unique<RDTextElement>(u"", inRed));
    EXPECT_EQ(show(text), "abc D E []");

    // A condition of its own keeps a text apart.
    RDFontColour conditional = plain;
    conditional.setConditionFormula(
        &report.condition(RDFormattingKind::fontColour, RDResultKind::colour, u"255"), RDFormattingKind::fontColour);
    RDTextContent other;
    fill(other, u"a");
    // The font and colour equal those of a, yet b stays apart. The c looks like a again, but only
    // neighbours are joined.
    append(other, std::make_unique<RDTextElement>(u"b", conditional));
    append(other, std::make_unique<RDTextElement>(u"c", plain));
    EXPECT_EQ(show(other), "a b c");
}

TEST_F(Paragraph, insertsFields)
{
    // An offset beyond the end means the end. In ab|cd the offset 3 lies after c, as the paragraph
    // border is not counted. In a[]b the offset 2 falls within the field, and the new one goes
    // behind it.
    struct {
        const char16_t* text;
        std::int32_t offset;
        const char* result;
    } const cases[] = {
        {u"abcdef", 0, "[] abcdef"},
        {u"abcdef", 3, "abc [] def"},
        {u"abcdef", 6, "abcdef []"},
        {u"abcdef", 99, "abcdef []"},
        {u"ab|cd", 3, "ab|c [] d"},
        {u"a[]b", 2, "a [] [] b"}, // never inside another field
        {u"", 0, "[]"},
    };
    for (const auto& [content, offset, result] : cases) {
        RDTextContent text;
        fill(text, content);
        text.insertFieldAtCharOffset(std::make_unique<RDFieldElement>(nullptr, plain), offset);
        EXPECT_EQ(show(text), result) << offset;
    }
}

TEST_F(Paragraph, deletesRanges)
{
    // Both ends belong to the range, may come in either order and are cut to the content. In
    // abcd|efgh the range 2 to 5 is c, d, e and f; deleting across the border merges the
    // paragraphs, but ab and gh remain two elements. Touching half of a field deletes all of it.
    struct {
        const char16_t* text;
        std::int32_t from, to;
        const char* result;
    } const cases[] = {
        {u"abcdef", 1, 3, "aef"}, {u"abcdef", 3, 1, "aef"}, {u"abcdef", 0, 99, ""}, {u"abcd|efgh", 2, 5, "ab gh"},
        {u"ab|cd[]|ef|gh", 1, 8, "a h"}, {u"ab[]cd", 1, 4, "a d"}, {u"ab[]cd", 2, 2, "ab cd"},
        {u"x\U0001F600y", 1, 1, "xy"}, // a surrogate pair is removed as a whole
    };
    for (const auto& [content, from, to, result] : cases) {
        RDTextContent text;
        fill(text, content);
        ASSERT_TRUE(text.deleteRange(from, to).succeeded());
        EXPECT_EQ(show(text), result) << from << " to " << to;
    }
    // Content without paragraphs has no valid range, not even one that could be cut to fit.
    EXPECT_EQ(RDTextContent().deleteRange(0, 1), codes::textRangeInvalid);
}

TEST_F(Paragraph, coloursRanges)
{
    // Here too the last position is included. A range within a text splits it into up to three
    // elements, and one that covers the whole text leaves a single element.
    struct {
        const char16_t* text;
        std::int32_t from, to;
        const char* result;
    } const cases[] = {
        {u"abcdef", 2, 3, "ab CD ef"},
        {u"abcdef", 0, 1, "AB cdef"},
        {u"abcdef", 4, 5, "abcd EF"},
        {u"abcdef", 0, 5, "ABCDEF"},
        {u"abcd|[]|efgh", 2, 7, "ab CD|[]|EF gh"},
    };
    for (const auto& [content, from, to, result] : cases) {
        RDTextContent text;
        fill(text, content);
        ASSERT_TRUE(text.applyFontColourToRange(inRed, from, to).succeeded());
        EXPECT_EQ(show(text), result) << from << " to " << to;
    }
}

TEST_F(Paragraph, copiesRanges)
{
    // Here the end is not included, unlike in deleting and colouring: 1 to 4 copies b, c and d. A
    // field is copied when the range contains its first half, so 3 to 5 leaves it out and 1 to 3
    // takes it whole. A range past the end copies nothing and still succeeds.
    struct {
        const char16_t* text;
        std::int32_t from, to;
        const char* result;
    } const cases[] = {
        {u"abcdef", 1, 4, "bcd"},
        {u"ab[]cd", 3, 5, "c"}, // begins inside the field
        {u"ab[]cd", 1, 3, "b []"}, // ends there
        {u"ab|cd|ef", 1, 5, "b|cd|e"},
        {u"ab", 5, 9, ""},
    };
    for (const auto& [content, from, to, result] : cases) {
        RDTextContent source, copy;
        fill(source, content);
        // The first part of the range goes into this paragraph; only later ones add their own.
        copy.insertParagraph(std::make_unique<RDParagraph>());
        ASSERT_TRUE(copy.appendRange(source, from, to).succeeded());
        EXPECT_EQ(show(copy), result) << from << " to " << to;
    }
}

TEST_F(Paragraph, breaksAppendedTextIntoParagraphs)
{
    using enum RDTextContent::LastBreak;
    RDTextContent text;
    fill(text, u"");
    text.getParagraphs()[0]->format.alignment = vxRightAlign;
    // The break at the end is ignored, so y stays the last paragraph. It was opened by the first
    // break and takes over the alignment of the paragraph before.
    ASSERT_TRUE(text.appendText(u"x\r\ny\n", plain, 0, isIgnored).succeeded());
    EXPECT_EQ(show(text), "x|y");
    EXPECT_EQ(text.getParagraphs()[1]->format.alignment, vxRightAlign);
    ASSERT_TRUE(text.appendText(u"z\u00A0\n", plain, 0, beginsParagraph).succeeded());
    // z continued the paragraph of y, the no-break space became a plain one, and the final break
    // opened a third, empty paragraph.
    EXPECT_EQ(text.getText(true), u"x\r\nyz \r\n");
    std::int32_t position = 1;
    EXPECT_TRUE(text.findText(u"Z", position, KTCase::ignore, false));
    // The search starts at 1, which is y, and finds z at 2: no position is spent on the break.
    EXPECT_EQ(position, 2);
    EXPECT_EQ(RDTextContent().appendText(u"x", plain), codes::notSupported);
}

TEST(ParagraphFormat, findsTheNextTabStop)
{
    RDParagraphFormat format;
    // Without stops of its own the format has one every 360, and the next one must lie strictly
    // beyond the position: 359 gives 360, but 360 gives 720. If it would lie beyond the limit,
    // there is none.
    EXPECT_EQ(format.getNextTabStop(0, 1000)->position, 360);
    EXPECT_EQ(format.getNextTabStop(359, 1000)->position, 360);
    EXPECT_EQ(format.getNextTabStop(360, 1000)->position, 720);
    EXPECT_FALSE(format.getNextTabStop(0, 300));
    format.addTabStop({500, 3});
    format.addTabStop({100, 2});
    // Stops are kept in order, with one at each position: the second 500 replaces the first and
    // reports its index, 1, behind the 100.
    EXPECT_EQ(format.addTabStop({500, 5}), 1U);
    EXPECT_EQ(*format.getNextTabStop(100, 1000), (RDTabStop {500, 5}));
    // Beyond the last own stop the regular ones apply again, and the first multiple of 360 after
    // 500 is 720.
    EXPECT_EQ(format.getNextTabStop(500, 1000)->position, 720);
}

TEST_F(Paragraph, comesBackFromItsRecords)
{
    report.databaseField(u"Orders.Amount");
    // The special fields have to exist before loading, so that the stored reference to the user
    // name finds its field.
    report.fields().createAllSpecialVarFields();
    RDFieldDefinition& user = report.fields().getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::currentUserName);
    RDTextContent text;
    fill(text, u"ab[]");
    append(text, std::make_unique<RDFieldElement>(nullptr, plain)); // isn't there any more when it is read
    append(text, std::make_unique<RDTextElement>(u"x\r\ny\n", inRed, 120));
    append(text, std::make_unique<RDFieldElement>(&user, inRed)); // old readers see another field
    RDParagraph& paragraph = *text.getParagraphs()[0];
    paragraph.format = {{100, 200, -300}, vxJustified, {vxExactSpacing, 0}, 1, {{100, 2}, {700, 5}}};

    TestArchive archive(report);
    ASSERT_TRUE(paragraph.store(archive.toWrite()).succeeded());
    std::unique_ptr<RDParagraph> loaded = RDParagraph::loadNext(archive.toRead()).take();
    EXPECT_EQ(loaded->format, paragraph.format);
    // Of five elements four come back: the field without a definition is dropped. The breaks
    // inside the text do not make paragraphs; the first becomes a space and the last disappears.
    EXPECT_EQ(loaded->getText(), u"ab[]x y[]");
    ASSERT_EQ(loaded->getElements().size(), 4U);
    EXPECT_EQ(loaded->getElements()[2]->characterSpacing, 120);
    EXPECT_EQ(static_cast<RDFieldElement&>(*loaded->getElements()[3]).getField(), &user);

    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) { (void)RDParagraph::loadNext(damaged); });
}

TEST_F(Paragraph, readsWhatOldWritersLeftOut)
{
    TestArchive archive(report);
    KTRecordArchive& out = archive.toWrite();
    // Written by hand to leave out what newer writers add. Loading must stop at the end of the
    // record and give the remaining values their defaults.
    ASSERT_TRUE(out.startRecord(RecordType {192}, 0x0700, 1).succeeded());
    for (std::int32_t value : {10, 20, 30, 0}) // indents and the default alignment
        ASSERT_TRUE(out.store(value).succeeded());
    ASSERT_TRUE(out.store(std::uint32_t {0}).succeeded()); // no tab stops, no elements
    ASSERT_TRUE(out.endRecord().succeeded());
    ASSERT_TRUE(out.startRecord(RecordType {193}, 0x0700, 0).succeeded());
    ASSERT_TRUE(out.endRecord().succeeded());
    std::unique_ptr<RDParagraph> loaded = RDParagraph::loadNext(archive.toRead()).take();
    EXPECT_EQ(loaded->format, (RDParagraphFormat {.indents = {10, 20, 30}}));
}

TEST_F(Paragraph, scalesFontsOfOldFiles)
{
    KTFontDesc description;
    description.mask = KTFontDesc::fontSize;
    description.size = 200;
    RDParagraph paragraph;
    paragraph.addElement(std::make_unique<RDTextElement>(u"a", RDFontColour(report.fonts.findFont(description))));
    TestArchive archive(report);
    ASSERT_TRUE(paragraph.store(archive.toWrite()).succeeded());
    // Set after storing and before loading, because the size is scaled only while reading: 90
    // percent of 200 gives 180.
    report.document.setVersion({7, 0});
    report.definition.settings.use70TextCompatibility = true;
    report.definition.settings.fontSizePercent = 90;
    std::unique_ptr<RDParagraph> loaded = RDParagraph::loadNext(archive.toRead()).take();
    EXPECT_EQ(loaded->getElements()[0]->fontColour.getFont()->getSizeValue(), 180);
}
