/*
 * Drives a report through its late-bound automation interface and checks how sections, areas and
 * the objects in them behave when they are changed, deleted, printed and opened again. Each test
 * starts from the ModelTest report, orders grouped by customer, and adds what it needs with
 * helpers such as addField() and section(). Many results show only in a print, so countPages(),
 * print() and listValues() run the report, and a FormatEvent or ReportEvent that is alive at that
 * time calls back into the test. reopen() puts a newly opened report in the place of the old one,
 * so what was fetched before belongs to the old report and has to be fetched again.
 */
#include "automation/Model.h"
#include "lumo/ChangeEvents.h"
#include "messages/automation.h"

using namespace plat;
using testing::ElementsAre;

using Layout = ModelTest;

// Gives left, top, right and bottom in the order in which AddLineObject and AddBoxObject take
// them, so expected lists can be compared with the arguments.
static std::vector<int> cornersOf(const Late& drawing)
{
    return {
        drawing(u"Left").number(), drawing(u"Top").number(), drawing(u"Right").number(), drawing(u"Bottom").number()};
}

// A code without a letter finds the first section of its area: GH is the same as GH1a, as the
// report has a single group.
TEST_F(Layout, sectionsAreFoundByPositionNameAndCode)
{
    const Late second = area(u"D")(u"Sections")(u"Add");
    EXPECT_TRUE(section(u"Db").is(second));
    // Number is one less than the position in the report's whole list, so a section with Number 4
    // is found at index 5.
    EXPECT_TRUE(section(second(u"Number").number() + 1).is(second));
    EXPECT_TRUE(section(u"GH").is(section(u"GH1a")));
    // D has two sections here, so Dc is one too far; codes are case-sensitive; and there is no
    // second group. 4294967297 is 2^32 + 1 and would become 1 in 32 bits, so a parser that let it
    // overflow would find GH1.
    for (const char16_t* wrong : {u"Dc", u"d", u"GH2", u"GH4294967297", u""})
        EXPECT_TRUE(failed(report(u"Sections").tryCall(u"Item", wrong))) << KTString(wrong).toUtf8();
    EXPECT_TRUE(failed(area(u"RH")(u"Sections").tryCall(u"Item", u"D")));
    // A boolean is refused, not converted into a position.
    EXPECT_EQ(report(u"Sections").tryCall(u"Item", true), DISP_E_TYPEMISMATCH);
    // invoke() is used in place of put() because its outcome also carries the error text.
    const Late::Outcome moved = report(u"Sections")[1].invoke(u"Height", plat::CallKind::put, {u"tall"});
    EXPECT_EQ(moved.result, DISP_E_TYPEMISMATCH);
    EXPECT_EQ(moved.error, "Height: the argument value has a wrong type.");

    // RH is also the code of the report header. A given name goes before a code, so this lookup
    // now leads to the renamed section.
    second.put(u"Name", u"RH");
    EXPECT_TRUE(section(u"RH").is(second));
    // The index counts within the area, so 2 is the added section. The held object can still be
    // called but answers E_POINTER, and the single section that remains can't be deleted.
    area(u"D")(u"Sections")(u"Delete", 2);
    EXPECT_EQ(second.tryCall(u"Name"), E_POINTER);
    EXPECT_TRUE(failed(area(u"D")(u"Sections").tryCall(u"Delete", 1)));
}

TEST_F(Layout, aSectionGrowsWithItsObjects)
{
    const Late objects = details()(u"ReportObjects");
    const Late field = addField(u"{orders.amount}");
    // No height is set: the section has to reach down to the lower edge of the field, which is
    // 2000 plus the field's height.
    field.put(u"Top", 2000);
    EXPECT_EQ(details()(u"Height").number(), 2000 + field(u"Height").number());
    EXPECT_TRUE(objects[field(u"Name")].is(field));
    field.put(u"Top", INT32_MAX);
    EXPECT_EQ(field(u"Top").number(), 1 << 24); // a file can't have it farther below
    reopen();
    // The height of the section has the same limit as Top, so it is 16777216 and not Top plus the
    // height of the field.
    EXPECT_EQ(details()(u"Height").number(), 1 << 24);
}

TEST_F(Layout, aSectionDeletesOnlyItsOwnObjects)
{
    const Late field = addField(u"{orders.amount}");
    // The field lies in the details, so the report header refuses it and leaves it in place. The
    // next call can still delete it.
    EXPECT_EQ(section(u"RH").tryCall(u"DeleteObject", field), E_INVALIDARG);
    details()(u"DeleteObject", field);
    EXPECT_EQ(details()(u"ReportObjects")(u"Count").number(), 0);
    EXPECT_EQ(field.tryCall(u"Top"), E_POINTER);
}

TEST_F(Layout, aHeadingGoesWithTheLastFieldOfItsColumn)
{
    const Late header = section(u"PH");
    header(u"AddTextObject", u"amount", 0, 0);
    addField(u"{orders.amount}");
    addField(u"{orders.amount}");
    // The heading stands for two fields of one column. The first deletion leaves a field and so
    // the heading, the second takes both away: 1, then 0.
    for (const int headings : {1, 0}) {
        details()(u"DeleteObject", 1);
        EXPECT_EQ(header(u"ReportObjects")(u"Count").number(), headings);
    }
}

TEST_F(Layout, drawingsKeepTheirCornersWhenTheReportIsOpenedAgain)
{
    // The ends are given from right to left but are kept in order, so Left is 100 after the call
    // and putting 300 moves that end: 300, 50, 900, 50.
    details()(u"AddLineObject", 900, 50, 100, 50).put(u"Left", 300);
    // A slanting line becomes upright. Its left end counts for both, and top and bottom change
    // places: 100, 200, 100, 700.
    details()(u"AddLineObject", 100, 700, 400, 200);
    details()(u"AddBoxObject", 900, 600, 100, 200);
    // Bottom is measured in GF, where the box ends, and Top in the details. So 200 and 10 are not
    // exchanged as they would be within one section, and GF has to grow to hold a Bottom of 3000.
    details()(u"AddBoxObject", 100, 200, 900, 10, u"GF").put(u"Bottom", 3000);
    EXPECT_GE(section(u"GF")(u"Height").number(), 3000);
    // The first round looks at the drawings as they were made, the second at those of the opened
    // report, which is why the list is fetched inside the loop.
    for (int round = 0; round < 2; ++round, reopen()) {
        const Late drawings = details()(u"ReportObjects");
        EXPECT_THAT(cornersOf(drawings[1]), ElementsAre(300, 50, 900, 50));
        EXPECT_THAT(cornersOf(drawings[2]), ElementsAre(100, 200, 100, 700));
        EXPECT_THAT(cornersOf(drawings[3]), ElementsAre(100, 200, 900, 600));
        EXPECT_THAT(cornersOf(drawings[4]), ElementsAre(100, 200, 900, 3000));
        EXPECT_TRUE(drawings[4](u"BottomRightSection").is(section(u"GF")));
    }
}

TEST_F(Layout, picturesAreScaledAndCropped)
{
    const Late picture = details()(u"AddPictureObject", text(PICTURE), 0, 0);
    const int width = picture(u"Width").number();
    EXPECT_EQ(picture(u"XScaling").string(), "1");
    picture.put(u"XScaling", 2.0);
    EXPECT_EQ(picture(u"Width").number(), 2 * width);
    // NaN compares false with every number, so a test for "too small or too large" alone would let
    // it pass.
    EXPECT_EQ(picture.tryPut(u"XScaling", std::nan("")), resultOf(codes::invalidScaling));
    // Cropping is held against the unscaled picture: a crop of its full original width is refused
    // although the picture is now twice as wide.
    EXPECT_EQ(picture.tryPut(u"LeftCropping", width), resultOf(codes::invalidCropping));
}

TEST_F(Layout, aPlainValueRemovesTheFormulaAndEndsTheSystemDefaults)
{
    const Late field = addField(u"{orders.amount}");
    putFormula(field, u"DecimalPlaces", u"3");
    EXPECT_EQ(field(u"ConditionFormula", +vxNDecimalPlacesConditionFormulaType).string(), "3");
    // The plain value wins by removing the formula, whose text is empty afterwards. The unary plus
    // on the constants turns an enumerator into the number that a Variant takes.
    field.put(u"DecimalPlaces", 5);
    EXPECT_EQ(field(u"ConditionFormula", +vxNDecimalPlacesConditionFormulaType).string(), "");
    EXPECT_FALSE(field(u"UseSystemDefaults").isTrue());
    EXPECT_EQ(field.tryCall(u"ConditionFormula", +vxCaptionConditionFormulaType), E_INVALIDARG);
}

TEST_F(Layout, aPageOptionOfASectionIsItsOwn)
{
    const Late footers = area(u"GF1")(u"Sections");
    footers(u"Add");
    // Each footer section prints its own name and the page footer prints the page number, so the
    // text of the PDF shows on which page a section landed and how that page was numbered.
    for (const char16_t* name : {u"GF1a", u"GF1b"})
        section(name)(u"AddTextObject", name, 0, 0);
    section(u"PF")(u"AddSpecialVarFieldObject", +vxSVTPageNumber, 0, 0);
    auto listPages = [&] {
        print();
        return outputOf("pdftotext -layout " + folder / "out.pdf" + " -");
    };
    const std::string plain = listPages();
    // For each option and section, a formula that yields true must print the same pages as the
    // plain value true. A formula that yields false must print the untouched pages, even though
    // the plain value is still true, so the formula goes before it.
    for (const char16_t* option :
        {u"NewPageBefore", u"NewPageAfter", u"ResetPageNumberAfter", u"PrintAtBottomOfPage"}) {
        for (const char16_t* name : {u"GF1a", u"GF1b"}) {
            const std::string place = KTString(option).toUtf8() + " of " + KTString(name).toUtf8();
            section(name).put(option, true);
            const std::string expected = listPages();
            putFormula(section(name), option, u"true");
            EXPECT_EQ(listPages(), expected) << place;
            putFormula(section(name), option, u"false");
            EXPECT_EQ(listPages(), plain) << place;
            // A plain value also removes the formula, so the next round starts from the untouched
            // report.
            section(name).put(option, false);
        }
    }

    // The option of the area holds whatever its sections say: the break comes after the first of
    // two groups and not after the last, which makes two pages.
    putFormula(area(u"GF1"), u"NewPageAfter", u"not OnLastRecord");
    putFormula(section(u"GF1b"), u"NewPageAfter", u"false");
    EXPECT_EQ(countPages(), 2);
    area(u"GF1").put(u"NewPageAfter", false);
    // A break before each of the two footers makes three pages: the first group, its footer with
    // the second group, and the last footer.
    section(u"GF1a").put(u"NewPageBefore", true);
    EXPECT_EQ(countPages(), 3);
    // With one section left the letter is gone and GF1 names the section itself.
    footers(u"Delete", 2);
    EXPECT_TRUE(section(u"GF1").as<ISection>());
    section(u"GF1").put(u"NewPageBefore", false);
    EXPECT_EQ(countPages(), 1);
}

TEST_F(Layout, aHeldFontChangesItsObjectAndMayOutliveIt)
{
    const Late object = details()(u"AddTextObject", u"Text", 0, 0);
    const Late font = object(u"Font");
    font.put(u"Bold", true);
    reopen();
    // This font belongs to the report from before reopen(). Changing it must still succeed but
    // must not reach the new report, whose text stays bold.
    font.put(u"Bold", false);
    EXPECT_TRUE(details()(u"ReportObjects")[1](u"Font")(u"Bold").isTrue());

    const Late alone = details()(u"ReportObjects")[1](u"Font"); // a host needn't hold the text for it
    alone.put(u"Italic", true);
    EXPECT_TRUE(details()(u"ReportObjects")[1](u"Font")(u"Italic").isTrue());
}

TEST_F(Layout, fieldsInATextDieWhenTheyAreRemoved)
{
    const Late object = details()(u"AddTextObject", u"Page  of ", 0, 0);
    const Late elements = object(u"FieldElements");
    // Positions count from 1, and the text has nine characters, so 10 is behind the last one. The
    // element added next at 6 goes between the two blanks and thereby becomes the first in the
    // list, ahead of the older one.
    elements(u"Add", 10, u"{orders.amount}");
    elements(u"Add", 6, u"{orders.id}");
    EXPECT_EQ(object(u"Text").string(), "Page [] of []");
    const Late first = elements[1], second = elements[2];
    EXPECT_EQ(second(u"FieldDefinition")(u"Name").string(), "{orders.amount}");

    elements(u"Delete", 1);
    EXPECT_EQ(first.tryCall(u"Color"), E_POINTER);
    // Nine characters again stand before the remaining element, so it begins at 10.
    EXPECT_EQ(second(u"BeginPosition").number(), 10);
    object(u"SetText", u"None");
    EXPECT_EQ(second.tryCall(u"Color"), E_POINTER);
    // Starts at -1 so that a 0 can only have come from the getter.
    std::int32_t uses = -1;
    EXPECT_EQ(column(3).as<IFieldDefinition>()->get_UseCount(uses), S_OK);
    EXPECT_EQ(uses, 0);
}

TEST_F(Layout, whatAFormatEventChangesLastsForOnePrint)
{
    const Late field = addField(u"{orders.amount}");
    const Late words = details()(u"AddTextObject", u"Order", 3000, 0);
    words(u"FieldElements")(u"Add", 1, u"{orders.id}");
    // Members to change in the handler, on a section, a field, a text and an element inside the
    // text. The objects are held over the whole print, so they also have to stay usable from one
    // record to the next.
    const struct {
        Late object;
        const char16_t* member;
        Variant value;
    } changes[] = {
        {details(), u"BackColor", 255},
        {details(), u"Height", 1000},
        {field, u"Left", 500},
        {field, u"DecimalPlaces", 7},
        {field, u"TextColor", 255},
        {field, u"BorderColor", 255},
        {field, u"Suppress", true},
        {words, u"TextColor", 255},
        {words(u"FieldElements")[1], u"Color", 65280},
        {words(u"FieldElements")[1], u"DecimalPlaces", 7},
    };
    auto read = [&] {
        std::string values = words(u"Text").string();
        for (const auto& [object, member, value] : changes)
            values += " " + object(member).string();
        return values;
    };
    const std::string designed = read();

    int prints = 0;
    const FormatEvent event(details(), [&](const Late&) {
        ++prints;
        // From the second call on, this shows that the changes made for the previous record have
        // been undone.
        EXPECT_EQ(read(), designed);
        for (const auto& [object, member, value] : changes) {
            object.put(member, value);
            EXPECT_EQ(object(member).string(), Late(value).string()) << KTString(member).toUtf8();
        }
        // Comes after the loop because replacing the text ends its elements, and two of the
        // changes are made to one.
        words(u"SetText", u"Other");
        // A handler may change how objects look but not delete them.
        EXPECT_EQ(details().tryCall(u"DeleteObject", field), E_ACCESSDENIED);
    });
    countPages();
    EXPECT_GE(prints, 4);
    EXPECT_EQ(read(), designed);
}

TEST_F(Layout, aTextThatAFormatEventPutsHasRoom)
{
    const Late words = details()(u"AddTextObject", u"", 3000, 0);
    words.put(u"CanGrow", true);
    // The text is designed empty, so its own size gives no room for these words. The print has to
    // measure it again after the handler has run.
    const FormatEvent event(details(), [&](const Late&) { words(u"SetText", u"Paid at the end of the month"); });
    EXPECT_THAT(print(), testing::HasSubstr("Paid at the end of the month"));
}

TEST_F(Layout, anEventPutsNoConditionFormulaOrLinkIntoTheDesign)
{
    const Late field = addField(u"{orders.amount}");
    const Late subreport = addSubreport();
    // Returns the result and checks nothing itself, since the callers expect a refusal at some
    // times and success at others.
    auto suppress = [](const Late& object, const char16_t* formula = u"true") {
        return object.invoke(u"ConditionFormula", CallKind::put, {u"Suppress", formula}).result;
    };
    int events = 0;
    const ReportEvent beforePage(report, IReportEvent::BeforeFormatPage, [&](std::vector<Variant>&) {
        ++events;
        for (const Late& object : {field, details()})
            EXPECT_EQ(suppress(object, u"1 = 1"), E_ACCESSDENIED);
        EXPECT_EQ(field.tryPut(u"HyperlinkText", u"https://example.org"), E_ACCESSDENIED);
        EXPECT_EQ(field.tryPut(u"HyperlinkType", +vxHyperlinkEmail), E_ACCESSDENIED);
    });
    // The format event of a section accepts what the page event refuses, but only for the print:
    // both values read as empty after countPages().
    const FormatEvent inSection(details(), [&](const Late&) {
        EXPECT_EQ(suppress(field), S_OK);
        field.put(u"HyperlinkText", u"https://example.org");
    });
    const FormatEvent inFooter(section(u"GF"), [&](const Late&) {
        for (const char16_t* type : {u"FontColor", u"CaptionFormula", u"DrillDownTabTextFormula"})
            EXPECT_EQ(subreport.invoke(u"ConditionFormula", CallKind::put, {type, u"1"}).result, E_ACCESSDENIED);
    });
    countPages();
    // Without a call, the expectations inside the page handler would pass unnoticed.
    EXPECT_GT(events, 0);
    EXPECT_EQ(field(u"ConditionFormula", u"Suppress").string(), "");
    EXPECT_EQ(field(u"HyperlinkText").string(), "");
    EXPECT_EQ(suppress(field), S_OK);
}

TEST_F(Layout, theChangesOfAHandlerThatLeavesEndWithItsRecord)
{
    addField(u"{orders.amount}");
    std::optional<FormatEvent> event;
    // The handler disconnects itself during the first record, so no later call of it could take
    // the change back. The report footer must still find the details unsuppressed.
    event.emplace(details(), [&](const Late&) {
        details().put(u"Suppress", true);
        event.reset();
    });
    const FormatEvent atEnd(section(u"RF"), [&](const Late&) { EXPECT_FALSE(details()(u"Suppress").isTrue()); });
    countPages();
    EXPECT_FALSE(event);
}

TEST_F(Layout, groupsAreSortedAndCutByASummary)
{
    const Late group = area(u"GH");
    // Choosing groups needs a summary to compare them by, and there is none yet.
    EXPECT_EQ(group.tryPut(u"TopOrBottomNGroupSortOrder", +vxTopNGroups), resultOf(codes::invalidSummaryField));
    const Late sum = section(u"GF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    EXPECT_EQ(listValues(section(u"GF"), sum), "110 40 ");

    // Sorting all groups has no effect until a top or bottom choice has been made. After one it
    // keeps that direction, so bottom first gives 40 before 110.
    group.put(u"TopOrBottomNGroupSortOrder", +vxAllGroupsSorted);
    EXPECT_EQ(listValues(section(u"GF"), sum), "110 40 ");
    group.put(u"TopOrBottomNGroupSortOrder", +vxBottomNGroups);
    group.put(u"TopOrBottomNGroupSortOrder", +vxAllGroupsSorted);
    EXPECT_EQ(listValues(section(u"GF"), sum), "40 110 ");
    // One group is kept, 40, and the rest is dropped. Without discarding, the rest follows with
    // its sum of 110.
    group.put(u"TopOrBottomNGroupSortOrder", +vxBottomNGroups);
    EXPECT_EQ(listValues(section(u"GF"), sum), "40 ");
    group.put(u"DiscardOtherGroups", false);
    EXPECT_EQ(listValues(section(u"GF"), sum), "40 110 ");
    EXPECT_TRUE(area(u"GF")(u"TopOrBottomNSortField").is(sum(u"Field")));
    EXPECT_EQ(area(u"D").tryCall(u"GroupNumber"), resultOf(codes::notGroupArea));
}

TEST_F(Layout, aGroupDropsAConditionThatItsNewFieldLacks)
{
    const Late group = area(u"GH");
    group.put(u"GroupConditionField", addFormula(u"moment", u"DateTime(2020, 1, {orders.id}, 0, 0, 0)"));
    group.put(u"GroupCondition", +vxGCByHour);
    // An hour needs a time, which a plain date lacks, so the condition falls back to daily.
    group.put(u"GroupConditionField", addFormula(u"day", u"Date(2020, 1, {orders.id})"));
    EXPECT_EQ(group(u"GroupCondition").number(), vxGCDaily);
}

TEST_F(Layout, aLinkNarrowsTheWholeSelectionOfItsSubreport)
{
    const Late object = addSubreport();
    const Late subreport = object(u"OpenSubreport");
    // The link has to apply to the formula as a whole. As "and" binds more tightly than "or",
    // joining it without brackets would tie it to 'DE' alone and let the US customers through in
    // every group.
    subreport.put(u"RecordSelectionFormula", u"{customers.country} = 'US' or {customers.country} = 'DE'");
    object(u"Links")(u"Add", u"{orders.customer}", u"{customers.id}");
    EXPECT_EQ(object(u"Links").tryCall(u"Add", u"{orders.customer}", u"{customers.id}"), HResult {0x800700B7});

    const Late shownIn = subreport(u"Sections")[u"D"];
    EXPECT_EQ(listValues(shownIn, shownIn(u"ReportObjects")[1]), "Ames Bode ");
    // A subreport can't hold another one.
    EXPECT_EQ(shownIn.tryCall(u"AddSubreportObject", u"Deeper", 0, 0), E_INVALIDARG);
}

TEST_F(Layout, aSubreportTakesTheRangesOfALinkedParameterAndLeavesItsValues)
{
    const Late object = addSubreport();
    const Late subreport = object(u"OpenSubreport");
    const Late ids = addParameter(u"ids", vxNumberField);
    ids.put(u"DiscreteOrRangeKind", +vxDiscreteAndRangeValue);
    ids.put(u"EnableMultipleValues", true);
    // The range from 2 to 3 includes both ends, so the subreport lists customers 2 and 3 in each
    // of the two group footers.
    ids(u"AddCurrentRange", 2.0, 3.0, vxRangeIncludeLowerBound | vxRangeIncludeUpperBound);
    object(u"Links")(u"Add", u"{?ids}", u"{customers.id}");
    const Late shownIn = subreport(u"Sections")[u"D"];
    const std::string shown = listValues(shownIn, shownIn(u"ReportObjects")[1]);
    EXPECT_EQ(shown, "Bode Cruz Bode Cruz ");
    // Discarding the subreport's data must not lose the values that came from the main report's
    // parameter.
    subreport(u"DiscardSavedData");
    EXPECT_EQ(listValues(shownIn, shownIn(u"ReportObjects")[1]), shown);
}

TEST_F(Layout, anAlertFollowsItsNewCondition)
{
    addField(u"{orders.amount}");
    const Late alert = report(u"ReportAlerts")(u"Add", u"large", u"Large!", true, u"{orders.amount} > 15");
    countPages();
    EXPECT_EQ(alert(u"AlertInstances")(u"Count").number(), 3);
    // The sum belongs to a group, so the alert is raised once for each customer, 110 and 40, and
    // no longer for each record.
    alert.put(u"ConditionFormula", u"Sum({orders.amount}, {orders.customer}) > 15");
    countPages();
    EXPECT_EQ(alert(u"AlertInstances")(u"Count").number(), 2);
    EXPECT_EQ(alert(u"AlertInstances")[1](u"AlertMessage").string(), "Large!");

    alert.put(u"ConditionFormula", u"{orders.amount} > 15");
    alert.put(u"MessageFormula", u"'no. ' & ToText({orders.id}, 0)");
    countPages();
    std::string messages;
    for (int i = 1; i <= 3; ++i)
        messages += alert(u"AlertInstances")[i](u"AlertMessage").string() + " ";
    // The order is that of the groups, not of the ids.
    EXPECT_EQ(messages, "no. 2 no. 4 no. 3 ");
}

TEST_F(Layout, coloursCanBeTakenAway)
{
    // Kept as a double because the number is too large for a signed 32-bit integer.
    constexpr double none = 0xFFFFFFFF;
    const Late objects[] = {details(), details()(u"AddTextObject", u"Text", 0, 0)};
    for (const Late& object : objects) {
        const std::string before = object(u"BackColor").string();
        object.put(u"BackColor", 255);
        object.put(u"BackColor", none);
        EXPECT_EQ(object(u"BackColor").string(), before);
    }
}

TEST_F(Layout, eachChangeIsToldOnce)
{
    // Collects the codes in the order in which they arrive. It is connected after the field has
    // been added, so the list starts empty.
    struct Sink final : Implements<Object, IReportChangeSink> {
        HResult onChange(std::int32_t code, IUnknown*) override
        {
            codes.push_back(code);
            return S_OK;
        }
        std::vector<int> codes;
    };
    const Late field = addField(u"{orders.amount}");
    const auto sink = makeObject<Sink>();
    const Connection connection(report, IReportChangeSink::iid, static_cast<IReportChangeSink*>(sink.get()));
    auto codesOfPut = [&](const Late& object, std::u16string_view member, const Variant& value) {
        object.put(member, value);
        // Hands over the codes and empties the list, so each expectation sees the codes of its own
        // put.
        return std::exchange(sink->codes, {});
    };
    EXPECT_THAT(codesOfPut(field, u"Left", 100), ElementsAre(1003));
    EXPECT_THAT(codesOfPut(field, u"Name", u"Amount"), ElementsAre(2000));
    EXPECT_THAT(codesOfPut(field, u"DecimalPlaces", 6), ElementsAre(1018));
    // Putting the value that is already there tells nothing.
    EXPECT_THAT(codesOfPut(field, u"DecimalPlaces", 6), ElementsAre());
    EXPECT_THAT(codesOfPut(details(), u"Height", 900), ElementsAre(1000));
}
