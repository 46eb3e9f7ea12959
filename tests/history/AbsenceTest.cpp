// What isn't shown changes nothing. Random sheets in which something is hidden are compared with sheets that lack it,
// those whose sections are cut with the same on higher paper, and views and texts with their piece of the pages.
//
//   DESIGNS=100000 FIRST_DESIGN=500 build/bin/test-history --gtest_filter='*Absence*'     tries more than ./check does
//   FORMAT=8                                              compares texts, or another VXExportFormatType, and not PDFs

#include "automation/Survey.h"
#include "automation/output/Viewer.h"
#include "history/RandomReport.h"

#include <regex>

namespace {

// --- Sheets

using Names = std::vector<std::u16string_view>;

// Something that a section shows, or an option of it or of its area.
struct Item {
    // The order counts. describe() takes its words by position, and comparisons such as "<=
    // subreport" and "<= words" rely on field, words and subreport coming first.
    enum class Kind { field, words, subreport, special, line, box, section, area, paper };
    Kind kind;
    std::u16string place; // the section or the area
    std::u16string content = {}; // a field; what a subreport is linked by
    // For paper this is its height.
    std::int32_t number = 0; // the place from the left, or the kind of a special field
    Names options = {}; // that are true
    Names offOptions = {}; // that are false
    std::u16string suppressedIf = {};
};

using Sheet = std::vector<Item>;

// Paper has an empty place and so isn't of a page.
bool isOfPage(const Item& item) { return item.place.starts_with(u'P'); }

std::string describe(const Item& item)
{
    static constexpr const char* kinds[] = {
        "field", "text", "subreport", "special field", "line", "box", "section", "area", "paper"};
    std::string text = std::string(kinds[static_cast<int>(item.kind)]) + " " + utf8(item.place) + " "
        + utf8(item.content) + " " + std::to_string(item.number);
    for (const std::u16string_view option : item.options)
        text += ", " + utf8(option);
    for (const std::u16string_view option : item.offOptions)
        text += ", not " + utf8(option);
    return text + (item.suppressedIf.empty() ? "" : ", suppressed if " + utf8(item.suppressedIf));
}

constexpr const char* sheetTables = R"(
    create table lines (id integer primary key, shop integer, town integer, amount numeric(10, 2), name varchar(9),
        note text, empty varchar(9), gone integer);
    with recursive numbers(n) as (select 0 union all select n + 1 from numbers where n < 59)
    insert into lines select n, 1 + n / 12, n / 4 % 3, n * 37 % 50 + 0.5, 'N' || (n / 3),
        'Note ' || n || substr(' is about a matter that takes several lines in a narrow column, and then a few more', 1,
            n * 31 % 90), null, n % 4 < 3 and n * 7 % 5 < 3
    from numbers;
    create table parts (line integer, number integer);
    with recursive numbers(n) as (select 1 union all select n + 1 from numbers where n < 30)
    insert into parts select id, n from lines, numbers where n <= id * 13 % 31;)";

// True at every third evaluation. addItem() puts the item's number in place of %, so number 2
// counts in c2, and items with the same number count together.
const std::u16string counted = u"WhilePrintingRecords; numberVar c%; c% := c% + 1; c% mod 3 = 0";

// All choices come from draw, so a seed always gives the same object. One more draw anywhere
// shifts everything that is drawn after it, and a known seed then stands for another design.
Item drawObject(Draw& draw, const std::u16string& place, int slot)
{
    using enum Item::Kind;
    const bool isOfReport = place[0] == u'R';
    Item item {.kind = field, .place = place, .number = slot};
    if (isOfPage(item) && draw.chance(40)) {
        // A group's footer has the values of its last line, which may be hidden.
        item.content = draw.pick<std::u16string>({u"{lines.shop}", u"{lines.town}"});
        return item;
    }
    if (isOfPage(item) || (isOfReport && draw.chance(50))) {
        item.kind = special;
        // This overwrites the slot, so special fields all start at the left edge in addItem().
        item.number = draw.pick<std::int32_t>({vxSVTPageNumber, vxSVTPageNofM, vxSVTReportTitle});
        return item;
    }
    // Report headers and footers get here only if they have no special field, and then always take
    // a line or a box, never a value of a record.
    if (isOfReport || draw.chance(10)) {
        item.kind = draw.pick({line, box, line});
        return item;
    }
    // Group sections show only the value they are grouped by, which is the same for all their
    // lines. {lines.empty} is null in every record and makes sections that may count as blank.
    item.content = place == u"D" ? draw.pick<std::u16string>({u"{lines.id}", u"{lines.name}", u"{lines.note}",
                       u"{lines.note}", u"{lines.amount}", u"{lines.empty}", u"{lines.town}"})
        : place.ends_with(u"1")  ? u"{lines.shop}"
                                 : u"{lines.town}";
    if (draw.chance(12)) {
        item.kind = subreport;
        // Also in the sections of a town the link is the shop, as the town isn't used for links.
        item.content = place == u"D" ? u"{lines.id}" : u"{lines.shop}";
        return item;
    }
    if (draw.chance(15))
        item.kind = words;
    if (draw.chance(50))
        item.options.push_back(u"CanGrow");
    if (draw.chance(30))
        item.offOptions.push_back(u"KeepTogether");
    if (item.kind == field && draw.chance(25))
        item.options.push_back(u"SuppressIfDuplicated");
    if (item.kind == field && item.content == u"{lines.amount}" && draw.chance(50))
        item.options.push_back(u"UseOneSymbolPerPage");
    if (draw.chance(15))
        item.suppressedIf = counted;
    return item;
}

Sheet drawSheet(Draw& draw)
{
    using enum Item::Kind;
    // The slot 0 is kept for the number of the line, so every drawn sheet shows which records were
    // printed. The slots below start at 1.
    Sheet sheet {{.kind = field, .place = u"D", .content = u"{lines.id}"}};
    // D is listed twice, so details get two rounds of objects and options. Two objects may then
    // share a slot and cover each other.
    for (const std::u16string place : {u"PH", u"RH", u"GH1", u"GH2", u"D", u"D", u"GF2", u"GF1", u"RF", u"PF"}) {
        for (int slot = 1; slot < 4; ++slot) {
            if (draw.chance(place == u"D" ? 40 : 20))
                sheet.push_back(drawObject(draw, place, slot));
        }
        if (place[0] == u'P' || !draw.chance(25))
            continue;
        Item options {.kind = draw.pick({section, area}), .place = place};
        if (options.kind == section) {
            if (draw.chance(50))
                options.offOptions.push_back(u"KeepTogether");
            // SuppressIfBlank is listed twice to be drawn in half of the cases.
            options.options.push_back(
                draw.pick({u"SuppressIfBlank", u"SuppressIfBlank", u"UnderlaySection", u"PrintAtBottomOfPage"}));
        } else if (place.starts_with(u"GH")) {
            options.options.push_back(
                draw.pick({u"KeepGroupTogether", u"RepeatGroupHeader", u"KeepTogether", u"NewPageBefore"}));
        } else {
            options.options.push_back(draw.pick({u"KeepTogether", u"NewPageAfter", u"ResetPageNumberAfter"}));
        }
        sheet.push_back(std::move(options));
    }
    // The paper has to be drawn too, since its height decides where pages break. The four heights
    // range from very low to rather high, so the same sections are cut or kept together in
    // different ways.
    sheet.push_back({.kind = paper, .place = u"", .number = draw.pick({600, 900, 1500, 2970})});
    return sheet;
}

void addItem(const Late& report, const Item& item, const std::string& database)
{
    using enum Item::Kind;
    // Paper has no place to look up, so it is dealt with and left before the sections are asked
    // for one.
    if (item.kind == paper) {
        for (const char16_t* margin : {u"TopMargin", u"BottomMargin"})
            report.put(margin, 300);
        return (void)report(u"SetUserPaperSize", item.number, 2100);
    }
    const Late place = report(item.kind == area ? u"Areas" : u"Sections")[item.place];
    // Slots are 2500 apart and objects at most 2400 wide, so objects in different slots don't
    // touch.
    const int left = item.number * 2500;
    // For a section or an area this stays the target, and the options at the end then go to it
    // instead of to an object.
    Late object = place;
    switch (item.kind) {
    case field:
        object = place(u"AddFieldObject", item.content, left, 0);
        object.put(u"Width", 2400);
        if (item.content == u"{lines.amount}") {
            object.put(u"CurrencySymbolType", +vxCSTFloatingSymbol);
            object.put(u"CurrencySymbol", u"$");
        }
        break;
    case words:
        object = place(u"AddTextObject", u"Of ", left, 0);
        // The field goes behind the three characters of "Of ".
        object(u"FieldElements")(u"Add", 3, item.content);
        object.put(u"Width", 2400);
        break;
    case subreport: {
        object = place(u"AddSubreportObject", u"Parts", left, 0);
        object.put(u"Width", 2400);
        const Late inner = object(u"OpenSubreport");
        inner(u"Database")(u"Tables")(u"Add", text(database), u"parts");
        inner(u"Sections")[u"D"](u"AddFieldObject", u"{parts.number}", 0, 0);
        object(u"Links")(u"Add", item.content, u"{parts.line}");
        break;
    }
    case special:
        object = place(u"AddSpecialVarFieldObject", item.number, 0, 0);
        break;
    case line:
        object = place(u"AddLineObject", left, 100, left + 2000, 100);
        break;
    case box:
        object = place(u"AddBoxObject", left, 0, left + 2000, 200);
        break;
    case section:
    case area:
    case paper:
        break;
    }
    for (const std::u16string_view option : item.options)
        object.put(option, true);
    for (const std::u16string_view option : item.offOptions)
        object.put(option, false);
    // The formula is set last, on the finished object, after the number has replaced each %.
    if (!item.suppressedIf.empty()) {
        KTString formula(item.suppressedIf);
        formula.replace(u"%", KTString::fromUtf8(std::to_string(item.number)));
        putFormula(object, u"Suppress", formula.string());
    }
}

// --- The comparisons

class Absence {
public:
    // The data and the sheet are kept by reference and must outlive this object. The draws start
    // anew from the seed, independent of those that made the sheet, so a comparison can be
    // repeated with fewer items.
    Absence(const DataFile& data, const Sheet& sheet, std::uint32_t seed)
        : m_data(data)
        , m_sheet(sheet)
        , m_draw(seed)
    {
    }

    // Only details need hiding here, because every town keeps at least its last line and so its
    // header and footer.
    void hideRecords() { hideLines(u"{lines.gone} = 1", {u"D"}); }
    // The shops 2 and 4 vanish as a whole, so their headers and footers have to be hidden along
    // with the details.
    void hideGroups() { hideLines(u"{lines.shop} in [2, 4]", {u"GH1", u"GH2", u"D", u"GF2", u"GF1"}); }
    void hideSection();
    void hideObjects();
    void addBlankSection();
    void cutSections();
    void openViews();
    void exportTexts();

    std::string difference; // the first that was found

private:
    Late make(const Sheet&) const;
    Sheet without(Names options, std::initializer_list<Item::Kind> = {}) const;
    void hideLines(const std::u16string& condition, const Names& sections);
    void hide(const Late& sectionOrObject);
    std::string show(const Late& report) const;
    std::string listWords(const Late& report) const;
    void compare(const std::string& what, const std::string& shown, const std::string& expected);

    const DataFile& m_data;
    const Sheet& m_sheet;
    Draw m_draw;
    // Exports go to one file in here, which the next export overwrites.
    ScratchFolder m_folder;
    // Handlers must live until the report has been shown, or what they hide would appear.
    std::vector<std::unique_ptr<FormatEvent>> m_handlers;
    Late m_application {createObject<plat::IDispatch>(classes::Application)};
};

Late Absence::make(const Sheet& sheet) const
{
    const Late report = m_application(u"NewReport");
    const Late table = report(u"Database")(u"Tables")(u"Add", text(m_data.getPath()), u"lines");
    // Fields are counted from 1, so group 0 takes field 2, the shop, and group 1 takes field 3,
    // the town.
    const Late fields = report(u"Database")(u"Tables")[1](u"Fields");
    for (const std::int16_t group : {0, 1})
        report(u"AddGroup", group, fields[group + 2], +vxGCAnyValue, +vxAscendingOrder);
    // The groups come first, since items look up GH1 to GF2, which exist only once there are
    // groups.
    for (const Item& item : sheet)
        addItem(report, item, m_data.getPath());
    return report;
}

// Works on a copy. Whole items go if their kind is listed, while an item that merely loses an
// option stays, perhaps with none left. Options that are false aren't touched.
Sheet Absence::without(Names options, std::initializer_list<Item::Kind> kinds) const
{
    Sheet fewer = m_sheet;
    std::erase_if(fewer, [&](const Item& item) { return std::ranges::find(kinds, item.kind) != kinds.end(); });
    for (Item& item : fewer) {
        std::erase_if(item.options,
            [&](std::u16string_view option) { return std::ranges::find(options, option) != options.end(); });
    }
    return fewer;
}

std::string Absence::show(const Late& report) const
{
    // An error becomes part of the result. Two reports that fail alike are equal, and one that
    // fails alone is a difference.
    try {
        // Read once for the whole run, so both sides of every comparison have the same format.
        static const auto format = static_cast<VXExportFormatType>(readNumber("FORMAT", vxEFTPortableDocFormat));
        return exportTo(report, m_folder / "shown", format);
    } catch (const std::runtime_error& error) {
        return std::string("error: ") + error.what();
    }
}

void Absence::compare(const std::string& what, const std::string& shown, const std::string& expected)
{
    if (shown != expected && difference.empty())
        difference = what + ": " + showDifference(shown, expected);
}

void Absence::hideLines(const std::u16string& condition, const Names& sections)
{
    // What is hidden still breaks the page.
    const Sheet sheet = without({u"NewPageBefore", u"NewPageAfter", u"ResetPageNumberAfter"});
    // One report never selects the records, the other selects them all and suppresses the sections
    // where the condition holds. Everything else is the same on both sides.
    const Late expected = make(sheet);
    expected.put(u"RecordSelectionFormula", u"not (" + condition + u")");
    const Late hidden = make(sheet);
    const bool hidesAreas = m_draw.chance(50);
    // With areas, all sections in one are hidden at once. Either way has to give the same pages.
    for (const std::u16string_view section : sections)
        putFormula(hidden(hidesAreas ? u"Areas" : u"Sections")[section], u"Suppress", condition);
    compare(hidesAreas ? "areas" : "sections", show(hidden), show(expected));
}

// Picks one of three ways to hide: the plain property, a formula, or an event during formatting.
// Each of them must come out the same.
void Absence::hide(const Late& target)
{
    switch (m_draw.below(3)) {
    case 0:
        return target.put(u"Suppress", true);
    case 1:
        // Numbers of lines start at 0, so this holds for every record.
        return putFormula(target, u"Suppress", u"{lines.id} >= 0");
    default:
        const Late parent = target(u"Parent");
        // Events belong to sections. The parent of an object is a section and has ReportObjects,
        // while the parent of a section is an area and hasn't, so then the section itself is
        // taken.
        const Late section = parent.tryCall(u"ReportObjects") == plat::S_OK ? parent : target;
        m_handlers.push_back(
            std::make_unique<FormatEvent>(section, [=](const Late&) { target.put(u"Suppress", true); }));
    }
}

// An area has a section more, which is hidden.
void Absence::hideSection()
{
    const std::u16string place = m_draw.pick<std::u16string>({u"RH", u"GH1", u"GH2", u"D", u"GF2", u"GF1", u"RF"});
    const Late hidden = make(m_sheet);
    const Late area = hidden(u"Areas")[place];
    // The new section comes either before or after the first one of the area.
    const Late added = area(u"Sections")(u"Add", m_draw.below(2));
    const std::u16string name = KTString::fromUtf8(added(u"Name").string()).string();
    // Objects are drawn for the area, so that their values suit it, and then moved to the new
    // section by its name.
    for (int slot = 0; slot < 4; ++slot) {
        Item object = drawObject(m_draw, place, slot);
        object.place = name;
        // A counting formula would share c1 to c3 with the sheet's own objects. If it ran here, it
        // would change which of those are shown.
        object.suppressedIf = {};
        if (m_draw.chance(60))
            addItem(hidden, object, m_data.getPath());
    }
    // Enough height to push the following sections down, should the section not be hidden
    // completely.
    added.put(u"Height", 700);
    hide(added);
    compare("a section in " + utf8(place), show(hidden), show(make(m_sheet)));
}

// A section has some objects more, which are hidden.
void Absence::hideObjects()
{
    const std::u16string place = m_draw.pick<std::u16string>({u"GH1", u"GH2", u"D", u"D", u"GF2", u"GF1"});
    Sheet sheet = m_sheet;
    sheet.push_back({.kind = Item::Kind::field, .place = place, .content = u"{lines.id}", .suppressedIf = u"true"});
    const Late expected = make(sheet); // A section without any objects isn't blank.
    expected(u"Sections")[place].put(u"Height", 900);
    const Late hidden = make(sheet);
    const Late objects = hidden(u"Sections")[place](u"ReportObjects");
    // The sheet's own objects stay as they are. Only those with a greater index are new and get
    // hidden below.
    const int before = objects(u"Count").number();
    for (int slot = 0; slot < 4; ++slot) {
        Item object = drawObject(m_draw, place, slot);
        object.suppressedIf = {};
        if (m_draw.chance(40))
            addItem(hidden, object, m_data.getPath());
    }
    // Objects are counted from 1, so the last index is the count itself and the loop ends just
    // above the old ones.
    for (int index = objects(u"Count").number(); index > before; --index) {
        const std::int32_t kind = objects[index](u"Kind").number();
        if (kind == vxLineObject || kind == vxBoxObject) // which an event can't change
            objects[index].put(u"Suppress", true);
        else
            hide(objects[index]);
    }
    // Set after all objects have been added, so that both sections are equally high whatever was
    // added.
    hidden(u"Sections")[place].put(u"Height", 900);
    compare("objects in " + utf8(place), show(hidden), show(expected));
}

std::string Absence::listWords(const Late& report) const
{
    // The command below reads the file that this call has just written, so nothing may be exported
    // in between. Other formats and errors are returned as they are.
    const std::string pages = show(report);
    if (!pages.starts_with("%PDF"))
        return pages;
    // Puts each word on a line, then sorts and counts. Order, position and page no longer matter,
    // but a word that is lost or shown twice does.
    return runCommand("pdftotext " + (m_folder / "shown") + " - | tr -s ' \\f' '\\n\\n' | grep . | sort | uniq -c")
        .output;
}

// An area has a section more, in which nothing is seen.
void Absence::addBlankSection()
{
    const std::u16string place = m_draw.pick<std::u16string>({u"RH", u"GH1", u"GH2", u"D", u"GF2", u"GF1", u"RF"});
    const Late blank = make(m_sheet);
    const Late added = blank(u"Areas")[place](u"Sections")(u"Add", m_draw.below(2));
    // Unlike in hideSection(), nothing is suppressed here by hand: the section has to be found
    // blank from what its objects show.
    added.put(u"SuppressIfBlank", true);
    added.put(u"KeepTogether", m_draw.chance(50));
    Late object = added(u"AddFieldObject", u"{lines.empty}", 0, 0);
    if (m_draw.chance(50))
        object.put(u"CanGrow", true);
    if (m_draw.chance(40)) {
        object = added(u"AddTextObject", u" ", 2500, 0);
        // The text is a space followed by a null field, so it exists but has nothing to see.
        object(u"FieldElements")(u"Add", 1, u"{lines.empty}");
    }
    if (m_draw.chance(40)) {
        object = added(u"AddSubreportObject", u"None", 5000, 0);
        const Late inner = object(u"OpenSubreport");
        inner(u"Database")(u"Tables")(u"Add", text(m_data.getPath()), u"parts");
        // No part has a negative line, so the subreport has no records.
        inner.put(u"RecordSelectionFormula", u"{parts.line} < 0");
        inner(u"Sections")[u"D"](u"AddFieldObject", u"{parts.number}", 0, 0);
    }
    added.put(u"Height", 700);
    compare("a blank section in " + utf8(place), show(blank), show(make(m_sheet)));
}

// On high paper nothing is cut. Both show the same words.
void Absence::cutSections()
{
    // Where sections lie over each other, pdftotext takes the same word for one.
    Sheet sheet = without({u"SuppressIfDuplicated", u"UseOneSymbolPerPage", u"RepeatGroupHeader", u"UnderlaySection"},
        {Item::Kind::special, Item::Kind::paper});
    std::set<std::pair<std::u16string, std::int32_t>> taken; // The same goes for objects.
    // The first object in a slot stays and later ones in the same place go. Lines and boxes may
    // overlap, as they have no words.
    std::erase_if(sheet, [&](const Item& item) {
        return isOfPage(item) || (item.kind <= Item::Kind::subreport && !taken.emplace(item.place, item.number).second);
    });
    sheet.push_back({.kind = Item::Kind::paper, .place = u"", .number = 32'000});
    const Late high = make(sheet);
    // The paper is the last item, as the drawn one was removed above and this one appended. The
    // high report has to be made before the number is changed here.
    sheet.back().number = m_draw.pick({500, 800, 1200});
    compare("on low paper", listWords(make(sheet)), listWords(high));
}

// --- Views

// Returns the values that a document shows of a group: "[2/1.17:36]" is one of the line 17, in the town 1 of the
// shop 2.
std::set<std::string> listValues(const std::string& document, const std::string& group)
{
    // Captures what is between the brackets: shop, town, the key of a line or section, and the
    // value.
    static const std::regex value("\\[(\\d+/\\d+\\.\\w+:[^\\]]*)\\]");
    std::set<std::string> values;
    for (std::sregex_iterator found(document.begin(), document.end(), value), end; found != end; ++found) {
        if (found->str(1).starts_with(group))
            values.insert(found->str(1));
    }
    return values;
}

// Joins the texts of all pages, counted from 1, so a value can be found wherever a view breaks its
// pages.
std::string readPages(const Late& view)
{
    std::string pages;
    for (int page = 1; page <= view(u"Pages")(u"Count").number(); ++page)
        pages += listTexts(toPage(view(u"Pages")[page](u"RenderEPF", +vxUISafeArrayType))) + "\n";
    return pages;
}

// Adds formulas that count, total and hand values on. Each value says to which line or group it belongs.
// Returns what it has added.
std::string addValues(Draw& draw, const Late& report, const std::string& database)
{
    // Describes the formulas in the message of a difference, since they aren't items of the sheet.
    std::string added;
    const Late total = report(u"RunningTotalFields")(u"Add", u"total");
    total(u"SetSummarizedField", u"{lines.amount}");
    if (draw.chance(30))
        total.put(u"ResetGroupNumber", 1 + draw.below(2));
    int number = 0;
    // A statement changes or merely reads a variable, so its value depends on what was evaluated
    // before it and how often. The running total may be read only where the caller allows it: a
    // subreport has none of that name, and in the report header no group has begun.
    auto add = [&](const Late& target, const std::u16string& section, const std::u16string& key, bool mayRead) {
        const std::u16string statement = draw.pick<std::u16string>({u"numberVar a := a + 1",
            u"numberVar a := a * 2 + 1", u"shared numberVar s := s + 1", u"global numberVar g := 7", u"numberVar a",
            u"shared numberVar s", u"global numberVar g", mayRead ? u"{#total}" : u"shared numberVar s := s + 2"});
        const std::u16string name = u"v" + KTString::fromUtf8(std::to_string(number)).string();
        // Builds a text such as [2/1.17:36], the form that listValues() looks for.
        target(u"FormulaFields")(u"Add", name,
            u"WhilePrintingRecords; numberVar shown := (" + statement + u"); '[' & " + key
                + u" & ':' & ToText(shown, 0, '') & ']'");
        // Four heights in turn keep neighbouring values from covering each other.
        const Late field = target(u"Sections")[section](u"AddFieldObject", u"{@" + name + u"}", 0, number % 4 * 250);
        field.put(u"Width", 4000);
        // This formula is always false and hides nothing, but each evaluation adds 3 to a and 5 to
        // s. One evaluation too many or too few changes later values.
        if (draw.chance(25)) {
            const std::u16string counts =
                u"WhilePrintingRecords; numberVar a := a + 3; shared numberVar s := s + 5; false";
            putFormula(draw.chance(50) ? field : target(u"Sections")[section], u"Suppress", counts);
            added += "(counts) ";
        }
        ++number;
        added += utf8(section) + " " + utf8(statement) + "; ";
    };
    // Both pieces end inside an open quotation, which the rest of a key has to close.
    const std::u16string shop = u"ToText({lines.shop}, 0, '') & '/";
    const std::u16string town = shop + u"' & ToText({lines.town}, 0, '') & '.";
    for (const std::u16string section : {u"RH", u"GH1", u"GH2", u"D", u"D", u"GF2", u"GF1"}) {
        // A shop's own sections have 9 in place of a town, as in "2/9.GH1". No town is 9, so they
        // aren't expected in the view of a town.
        const std::u16string key = section == u"D" ? town + u"' & ToText({lines.id}, 0, '')"
            : section.ends_with(u"1")              ? shop + u"9." + section + u"'"
                                                   : town + section + u"'";
        // The key of the report header is just "first", without numbers, so listValues() passes
        // over it: a view of a group needn't show it.
        if (draw.chance(60))
            add(report, section, section == u"RH" ? u"'first'" : key, section != u"RH");
    }
    if (!draw.chance(40))
        return added;
    // Placed right of the values, which are 4000 wide.
    const Late object =
        report(u"Sections")[draw.pick({u"D", u"GH2", u"GF2"})](u"AddSubreportObject", u"Parts", 4200, 0);
    const Late inner = object(u"OpenSubreport");
    inner(u"Database")(u"Tables")(u"Add", text(database), u"lines");
    object(u"Links")(u"Add", u"{lines.id}", u"{lines.id}");
    // The q tells values of the subreport from those of the line itself: "2/1.q17D" against
    // "2/1.17". The linked number leaves one record, so all three sections belong to the same
    // line.
    for (const std::u16string section : {u"RH", u"D", u"RF"})
        add(inner, section, town + u"q' & ToText({lines.id}, 0, '') & '" + section + u"'", false);
    return added + "in a subreport";
}

void Absence::openViews()
{
    // A repeated header would be evaluated again at page breaks, which differ between a view and
    // the whole. Only the subreport of addValues() may remain.
    const Late report = make(without({u"RepeatGroupHeader"}, {Item::Kind::subreport}));
    const std::string values = addValues(m_draw, report, m_data.getPath());
    const Late engine = report(u"PageEngine");
    const Late whole = engine(u"CreatePageGenerator", groupPath());
    // The pages of the whole report are what every view below is measured by. A view has to show
    // the values that counting through all earlier groups gives, not those of a fresh start.
    const std::string pages = readPages(whole);
    auto compareValues = [&](const std::string& what, const std::string& shown, const std::string& group) {
        auto join = [](const std::set<std::string>& values) {
            std::string lines;
            for (const std::string& value : values)
                lines += value + "\n";
            return lines;
        };
        compare(what + " of " + group + ", " + values, join(listValues(shown, group)), join(listValues(pages, group)));
    };

    const int shop = m_draw.below(5);
    const int town = m_draw.below(3);
    const bool isTown = m_draw.chance(50);
    // Paths count groups from 0 but shops are numbered from 1, so shop 1 of the path is "2/".
    // Towns start at 0 and every shop has all three in order, so there place and number agree.
    const std::string group = std::to_string(shop + 1) + "/" + (isTown ? std::to_string(town) + "." : "");
    const Late view = engine(u"CreatePageGenerator", isTown ? groupPath({shop, town}) : groupPath({shop}));
    compareValues("pages", readPages(view), group);
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType",
        m_draw.pick<std::int32_t>(
            {vxEFTText, vxEFTCommaSeparatedValues, vxEFTXML, vxEFTHTML40, vxEFTEditableRichText}));
    // The format must be set before, as the view takes it from the report's options.
    const std::vector<std::byte> document = toBytes(view(u"Export", +vxUISafeArrayType));
    compareValues("format " + options(u"FormatType").string(),
        {reinterpret_cast<const char*>(document.data()), document.size()}, group);

    // The subreports of a page
    const int number = 1 + m_draw.below(whole(u"Pages")(u"Count").number());
    const pages::Page page = toPage(whole(u"Pages")[number](u"RenderEPF", +vxUISafeArrayType));
    std::vector<TwipPoint> points;
    page.forEachObject([&](const pages::Object& object, const pages::Section&) {
        // The middle of each subreport is where it gets opened.
        if (!object.subreportName.isEmpty())
            points.push_back({(object.rect.left + object.rect.right) / 2, (object.rect.top + object.rect.bottom) / 2});
    });
    for (const TwipPoint point : points) {
        // Called in the way that returns a failure instead of throwing, because a failure is
        // expected for some points.
        const Late::Outcome view = whole.invoke(u"DrillOnSubreport", CallKind::method, {number, point.x, point.y});
        if (failed(view.result)) // Another object covers the point.
            continue;
        const std::string shown = readPages(view.value);
        const std::set<std::string> own = listValues(shown, "");
        // Cuts the key before the section's name: "2/1.q17D:4" gives "2/1.q17". The search starts
        // at 5, behind the q, where the digits of the line begin.
        if (!own.empty()) // The first value tells which line the subreport belongs to.
            compareValues("subreport", shown, own.begin()->substr(0, own.begin()->find_first_of("RD", 5)));
    }
}

// --- Formats without pages

std::string listWordsOf(const std::string& text)
{
    std::istringstream stream(text);
    // Repeated words are kept, so a word must occur equally often on both sides, though its place
    // doesn't matter.
    const std::multiset<std::string> words {std::istream_iterator<std::string>(stream), {}};
    std::string lines;
    for (const std::string& word : words)
        lines += word + "\n";
    return lines;
}

// A text shows the same words as a page that is high enough for all records.
void Absence::exportTexts()
{
    using enum Item::Kind;
    Sheet sheet = without(
        {u"NewPageBefore", u"NewPageAfter", u"PrintAtBottomOfPage", u"RepeatGroupHeader", u"UseOneSymbolPerPage"},
        {special, subreport, paper});
    // Page headers and footers go as well, since the number of pages isn't the same in a text.
    std::erase_if(sheet, isOfPage);
    for (Item& item : sheet) {
        if (item.kind <= words) // A text isn't cut.
            item.options.push_back(u"CanGrow");
    }
    // High paper gives the pages room for all records, so that they don't lose or repeat words at
    // page breaks.
    sheet.push_back({.kind = paper, .place = u"", .number = 32'000});
    const Late report = make(sheet);
    const std::string values = m_draw.chance(60) ? addValues(m_draw, report, m_data.getPath()) : "";
    const std::string pages = readPages(report(u"PageEngine")(u"CreatePageGenerator", groupPath()));
    // For the same reason a page of a paginated text gets more lines than the records need.
    report(u"ExportOptions").put(u"NumberOfLinesPerPage", std::int16_t {30'000});
    const auto format = m_draw.pick({vxEFTText, vxEFTPaginatedText, vxEFTTabSeparatedText});
    std::string shown = exportTo(report, m_folder / "shown", format);
    // Some formats may enclose values in quotation marks, which would make other words of them.
    // Neither the data nor the formulas' results contain any.
    std::erase(shown, '"');
    compare("format " + std::to_string(format) + ", " + values, listWordsOf(shown), listWordsOf(pages));
}

// Pairs a comparison with the name that its test gets, which a filter can select.
struct AbsenceCase {
    const char* name;
    void (Absence::*compare)();
};

constexpr AbsenceCase absences[] = {
    {"Records", &Absence::hideRecords},
    {"Groups", &Absence::hideGroups},
    {"Section", &Absence::hideSection},
    {"Objects", &Absence::hideObjects},
    {"Blanks", &Absence::addBlankSection},
    {"Cuts", &Absence::cutSections},
    {"Views", &Absence::openViews},
    {"Texts", &Absence::exportTexts},
};

class Absences : public testing::TestWithParam<AbsenceCase> { };

} // namespace

TEST_P(Absences, changeNothing)
{
    // The database is made once for each kind of comparison and then only read, so all designs
    // share it.
    const DataFile data(sheetTables);
    const std::uint32_t first = readNumber("FIRST_DESIGN", 0);
    const std::uint32_t count = readNumber("DESIGNS", 15);
    for (std::uint32_t seed = first; seed < first + count; ++seed) {
        // Each attempt has a new Absence with the same seed. Its draws begin alike for the smaller
        // sheets too, which makes the attempts comparable.
        auto findDifference = [&](const Sheet& sheet) {
            Absence absence(data, sheet, seed);
            (absence.*GetParam().compare)();
            return absence.difference;
        };
        Draw draw(seed);
        Sheet sheet = drawSheet(draw);
        std::string difference = findDifference(sheet);
        if (difference.empty())
            continue;
        for (std::size_t place = 0; place < sheet.size();) { // Leaves out what isn't needed for the difference.
            Sheet fewer = sheet;
            fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(place));
            // Any difference counts, even if it isn't the one found first. If it remains, the item
            // is dropped and the same place tried again, since the next item has moved there.
            // Otherwise the item is needed and stays.
            if (std::string found = findDifference(fewer); found.empty()) {
                ++place;
            } else {
                sheet = std::move(fewer);
                difference = std::move(found);
            }
        }
        std::string items;
        for (const Item& item : sheet)
            items += "  " + describe(item) + "\n";
        // Doesn't end the test, so the remaining seeds are still tried. The seed in the message
        // can be given as FIRST_DESIGN to repeat the design.
        ADD_FAILURE() << "design " << seed << "\n" << items << difference;
    }
}

INSTANTIATE_TEST_SUITE_P(
    All, Absences, testing::ValuesIn(absences), [](const auto& info) { return std::string(info.param.name); });
