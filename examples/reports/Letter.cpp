// A form letter to each customer, in the customer's language. Its text is HTML from the database. The engine finds
// fonts for the scripts that the chosen one lacks.

#include "Shop.h"

void designLetter(const Engine& engine, Designer& design, const Shop& shop)
{
    startDocument(engine, design, u"Letter about the new warehouse");
    shop.addTables(design, {u"customers", u"letters"});
    design.link(u"{customers.language}", u"{letters.language}");
    design.sortBy(u"{customers.id}");

    // The name becomes part of the HTML, so the characters that HTML reserves are escaped. The engine puts no space
    // between paragraphs and no bullets before the items of a list, so the formula adds them.
    design.addFormula(u"Body", uR"(
        Local StringVar name := if IsNull({customers.contact}) then {customers.name} else {customers.contact};
        Local StringVar body := {letters.body};
        body := Replace(body, '[name]', Replace(Replace(name, '&', '&amp;'), '<', '&lt;'));
        body := Replace(body, '</p>', '<br>&nbsp;</p>');
        body := Replace(body, '</ul>', '</ul><p>&nbsp;</p>');
        Replace(body, '<li>', '<li>&nbsp;&nbsp;&bull;&nbsp;&nbsp;'))");

    design.suppress({u"RH", u"PH", u"RF"});
    design.startSection(u"D", points(200));
    addLetterhead(design, u"");
    design.style = {.size = 10.5, .top = points(84)};
    addAddress(design, {0, points(240)});
    design.addText(u"15 January 2027", rightHalf);

    // A field that grows would cover what lies below it in its section, so it has a section to itself.
    design.appendSection(u"D", points(20), {.size = 11});
    const Ref<IFieldObject> body = design.addField(u"{@Body}", wholeLine);
    engine.check(body->put_TextFormat(vxHTMLText));

    design.appendSection(u"D", points(60), {.size = 11, .bold = true, .top = points(12)});
    design.addText(u"Eleanor Vale", wholeLine);
    design.style = {.colour = grey, .top = points(27)};
    design.addText(u"Managing Director", wholeLine);
    design.startPagesAnewAfter(u"D");

    design.startSection(u"PF", points(24));
    addSmallPrint(design);
}
