// Fields inside texts, as their own formats show them.
#include "automation/Model.h"
#include "automation/output/Viewer.h"

TEST_F(HostTest, fieldsInTextsObeyTheirFormats)
{
    addTable(u"orders");
    report(u"FormulaFields")(u"Add", u"cost", u"CCur({orders.id})");
    // The pair of Chr(13) and Chr(10) must count as one break. As two, it would make "two" the
    // third line, which the limit of two lines cuts off.
    report(u"FormulaFields")(u"Add", u"lines", u"'one' + Chr(13) + Chr(10) + 'two' + Chr(13) + 'three'");
    const Late words = details()(u"AddTextObject", u"-", 0, 0);
    words.put(u"Width", 6000);
    words.put(u"Height", 2000);
    const Late elements = words(u"FieldElements");
    elements(u"Add", 1, u"{@cost}");
    const Late cost = elements[1];
    cost.put(u"CurrencySymbolType", +vxCSTFloatingSymbol);
    cost.put(u"CurrencySymbol", u"$");
    cost.put(u"UseOneSymbolPerPage", true);
    // Inserted at 1 again, this goes before the cost, so the text reads lines, cost, "-". From
    // here on elements[1] is the new element, which is why the cost was fetched before.
    elements(u"Add", 1, u"{@lines}");
    const Late lines = elements[1];
    lines.put(u"MaxNumberOfLines", std::int16_t {2});
    lines.put(u"CharacterSpacing", 200);
    lines.put(u"LeftIndent", 300);
    lines(u"SetLineSpacing", 400.0, +vxExactSpacing);

    std::vector<pages::Object> texts;
    toPage(report(u"PageEngine")(u"CreatePageGenerator", groupPath())(u"Pages")[1](u"RenderEPF", +vxUISafeArrayType))
        .forEachObject([&](const pages::Object& object, const pages::Section&) { texts.push_back(object); });
    ASSERT_GT(texts.size(), 2U);
    EXPECT_EQ(texts[0].text.getText().toUtf8(), "one\ntwo$1.00-");
    // The second record has no "$", since the symbol is used once a page.
    EXPECT_EQ(texts[1].text.getText().toUtf8(), "one\ntwo2.00-");
    const pages::Paragraph& first = texts[0].text.paragraphs.at(0);
    // Spacing and indent were set on the field alone, and must reach the paragraph made from it.
    EXPECT_EQ(first.lines.at(0).runs.at(0).characterSpacing, 200);
    EXPECT_EQ(first.leftIndent, 300);
    EXPECT_EQ(first.lineSpacing, 400U);
    const pages::Line& line = first.lines.at(0); // stands at the bottom of its room
    EXPECT_EQ(line.top + line.ascent + line.descent, 400);
}
