// Ids of 16 digits, such as card numbers, and very large amounts. A double holds them, so nothing may mix them up.
#include "automation/Model.h"

class LongNumbers : public HostTest {
protected:
    LongNumbers()
    {
        // The four numbers differ only in the last of their 16 digits. Rounded to 15 digits they
        // would all become 4111111111111110, and each comparison below would find too many cards
        // or none.
        data.run("create table cards (number bigint, owner text, balance double);"
                 "insert into cards values (4111111111111111, 'Ada', 12345678901234.56), (4111111111111112, 'Bob', 1),"
                 "(4111111111111113, 'Cy', 2), (4111111111111114, 'Di', 3)");
        addTable(u"cards");
    }
    std::string select(const std::u16string& formula) const
    {
        // The formula stays set until the next call replaces it, and an empty one selects all
        // records.
        report.put(u"RecordSelectionFormula", formula);
        return print();
    }
};

TEST_F(LongNumbers, areSelectedAndLinkedApart)
{
    addField(u"{cards.owner}");
    EXPECT_EQ(select(u"{cards.number} = 4111111111111112"), "Bob");
    EXPECT_EQ(select(u"{cards.number} + 0 = 4111111111111113"), "Cy"); // by the engine, not the database
    EXPECT_EQ(select(u"{cards.number} > 4111111111111113"), "Di");
    EXPECT_EQ(select(u"{cards.number} in [4111111111111111, 4111111111111114]"), "Ada Di");

    const Late object = details()(u"AddSubreportObject", u"Sub", 4000, 0);
    const Late sub = object(u"OpenSubreport");
    sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"cards");
    sub(u"Sections")[u"D"](u"AddFieldObject", u"{cards.owner}", 0, 0);
    object(u"Links")(u"Add", u"{cards.number}", u"{cards.number}");
    // Each owner appears once from the main report and once from the subreport. A link that
    // confused two numbers would print further names.
    EXPECT_EQ(select(u""), "Ada Ada Bob Bob Cy Cy Di Di");
}

TEST_F(LongNumbers, areWrittenWhole)
{
    const std::u16string number = u"{cards.number}, 0, '')";
    // The pieces join to ToText({cards.number}, 0, '') and two more calls. No decimals and an
    // empty separator leave the bare digits, and Round must return the number unchanged.
    report(u"FormulaFields")(u"Add", u"shown",
        u"ToText(" + number + u" + ' ' + ToText(Round({cards.number}), 0, '') + ' ' + ToText({cards.balance}, 2, '')");
    addField(u"{@shown}").put(u"Width", 8000);
    EXPECT_EQ(select(u"{cards.owner} in ['Ada', 'Cy']"),
        "4111111111111111 4111111111111111 12345678901234.56 4111111111111113 4111111111111113 2.00");
}
