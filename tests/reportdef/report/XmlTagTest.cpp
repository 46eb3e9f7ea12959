/*
 * Writes XML tags to an archive and reads them back to pin down what survives: the attributes,
 * with the last one winning where a name occurs twice, and the name of the tag if isNamed is set.
 * A further test checks which characters a name may have.
 */
#include "reportdef/TestReport.h"
#include "reportdef/report/RDXmlTag.h"

TEST(XmlTag, comesBackFromItsRecords)
{
    TestReport report;
    RDXmlTag tag;
    tag.name = u"Customer";
    tag.isNamed = true;
    tag.isLeftOut = 1;
    tag.addAttribute({.name = u"city", .text = u"Orders.City", .valueKind = RDXmlAttribute::ValueKind::fieldObject});
    tag.addAttribute({.name = u"kind", .text = u"old"});
    tag.addAttribute({.name = u"kind", .text = u"new", .secondText = u"second", .option = 3}); // takes its place
    TestArchive archive(report);
    ASSERT_TRUE(tag.store(archive.toWrite()).succeeded());
    RDXmlTag loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_TRUE(loaded.isNamed);
    EXPECT_EQ(dumpRecord(loaded), dumpRecord(tag));
    EXPECT_EQ(loaded.attributes.size(), 2U);

    // A damaged load may fail; it just has to return. A new tag for each try keeps one load from
    // touching the next.
    loadDamaged(report, archive.getContent(), [](KTRecordArchive& damaged) { (void)RDXmlTag().load(damaged); });
}

TEST(XmlTag, keepsTheLastOfAttributesWithOneName)
{
    TestReport report;
    RDXmlTag tag;
    tag.name = u"Customer";
    tag.isNamed = true;
    // Assigned directly, past addAttribute, so two attributes named a reach the store. The first
    // of them is dropped, which moves b from place 1 to place 0.
    tag.attributes = {{.name = u"a", .text = u"1"}, {.name = u"b", .text = u"2"}, {.name = u"a", .text = u"3"}};
    RDXmlTag loaded;
    reload(report, tag, loaded);
    ASSERT_EQ(loaded.attributes.size(), 2U);
    EXPECT_EQ(loaded.attributes[0].name, u"b");
    EXPECT_EQ(loaded.attributes[1].text, u"3");
}

// A name that nobody gave on purpose isn't stored.
TEST(XmlTag, withoutNameLeavesTheOneThatLoadsAsItIs)
{
    TestReport report;
    RDXmlTag tag;
    tag.name = u"FormattedField";
    TestArchive archive(report);
    ASSERT_TRUE(tag.store(archive.toWrite()).succeeded());
    // The 7 stands right behind the tag and comes back as 7 if load takes exactly what store
    // wrote.
    ASSERT_TRUE(archive.toWrite().store(std::int32_t {7}).succeeded());
    RDXmlTag loaded;
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_TRUE(loaded.name.isEmpty());
    std::int32_t next = 0;
    EXPECT_TRUE(archive.archive.load(next).succeeded());
    EXPECT_EQ(next, 7);
}

TEST(XmlTag, namesHaveLettersDigitsAndFewMarks)
{
    for (char16_t unit : std::u16string_view(u"aZ9é_-:."))
        EXPECT_TRUE(isXmlNameChar(unit)) << static_cast<int>(unit);
    for (char16_t unit : std::u16string_view(u" /#<"))
        EXPECT_FALSE(isXmlNameChar(unit)) << static_cast<int>(unit);
}
