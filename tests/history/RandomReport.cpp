/*
 * Drives a report through its automation interface with random steps that can be repeated, over
 * small sample databases. A step holds a kind, an index into one weighted table of operations and
 * a seed. The table leads from the index to a method, and the seed starts a fresh source of
 * choices for it. Steps work on one live report and choose among the objects it has at that
 * moment, so a step repeats its effect only after the same earlier steps. Changes write their
 * calls to a log, while outputs return text.
 */
#include "history/RandomReport.h"

#include "automation/Survey.h"
#include "history/Design.h"

#include <numeric>

namespace {

// The braces make each entry usable both as a field reference for the report and as a piece of
// formula text.
const std::vector<std::u16string> columns = {u"{orders.id}", u"{orders.customer}", u"{orders.amount}", u"{orders.city}",
    u"{orders.day}", u"{orders.paid}", u"{orders.placed}", u"{orders.note}", u"{customers.name}",
    u"{customers.country}"};
// The amount stands here twice, so it comes up in two of five draws.
const std::vector<std::u16string> numbers = {
    u"{orders.id}", u"{orders.customer}", u"{orders.amount}", u"{orders.amount}", u"{customers.id}"};

std::u16string utf16(const std::string& text) { return KTString::fromUtf8(text).string(); }

// Every value follows from n, so the data is the same on each run. Customers run from 1 to 5 but
// only 1 to 4 have a row, and number 4 has no name: order 2 gets 1 + 14 % 5 = 5 and finds no
// customer. Nulls fall on multiples of 9 for the amount, 6 for the city, 7 for the day and 8 for
// paid. Amounts can be negative: order 1 has 37 - 300.5 = -263.5. 'Oslo' and 'oslo' differ only in
// case.
const char* const tables = R"(
    create table customers (id integer primary key, name varchar(20), country varchar(2));
    insert into customers values (1, 'Ames', 'US'), (2, 'Bode', 'DE'), (3, 'Cruz', 'US'), (4, null, null);
    create table orders (id integer primary key, customer integer, amount numeric(10, 2), city varchar(10), day date,
        paid boolean, placed datetime, note text);
    with recursive numbers(n) as (select 1 union all select n + 1 from numbers where n < 40)
    insert into orders
    select n, 1 + n * 7 % 5, case when n % 9 = 0 then null else n * n * 37 % 2000 - 300.5 end,
        case n * 11 % 6 when 0 then null when 1 then 'Oslo' when 2 then 'oslo' when 3 then 'Rome' else 'Évry' end,
        case when n % 7 = 0 then null else date('2024-01-15', (n * 13 % 400) || ' days') end,
        case when n % 8 = 0 then null else n % 3 = 0 end, datetime('2024-02-01', (n * 97) || ' minutes'),
        'Note ' || n || substr(' about a rather long matter that takes more than one line', 1, n * 5 % 60)
    from numbers;)";

// Each entry runs after the statements above and gives a variant with the same tables and columns
// but other rows: fewer orders, none, a single one, or orders with nothing but an id. The single
// order 7 has no day, and its customer 5 has no row.
constexpr const char* otherRows[] = {
    "update orders set city = 'Other' where id % 2 = 0; delete from orders where id > 30;",
    "delete from orders;",
    "delete from orders where id <> 7;",
    "update orders set customer = null, amount = null, city = null, day = null, paid = null, placed = null, note = "
    "null;",
};

} // namespace

// Builds the main database and one more for each entry of otherRows.
SampleShop::SampleShop()
    : m_orders(tables)
{
    // The shared statements end in a semicolon, so the extra ones can follow directly.
    for (const char* const rows : otherRows)
        m_otherOrders.push_back(std::make_unique<DataFile>((std::string(tables) + rows).c_str()));
}

// Returns a reference into a file that the shop owns, so it is good only as long as the shop
// lives.
const std::string& SampleShop::pickPath(Draw& draw) const
{
    return draw.chance(50) ? getPath() : draw.pick(m_otherOrders)->getPath();
}

// A row of the table of steps. Rows of the kinds design and disturb set change, rows of the kind
// output set output, and the other pointer stays null. The caller has to use the method that fits
// the kind, since neither change nor run tests the pointer. The weight is relative to the sum of
// all weights.
struct RandomReport::Operation {
    const char* name;
    Step::Kind kind;
    int weight;
    void (RandomReport::*change)(Draw&) = nullptr;
    std::string (RandomReport::*output)(Draw&) = nullptr;
};

const std::vector<RandomReport::Operation>& RandomReport::getOperations()
{
    using enum Step::Kind;
    using R = RandomReport;
    // Steps refer to these rows by position, and drawStep counts through the weights in this
    // order. Adding, moving or reweighting a row therefore changes which steps a given seed leads
    // to.
    static const std::vector<Operation> operations = {
        {"add a group", design, 5, &R::addGroup},
        {"remove a group", design, 2, &R::removeGroup},
        {"change an area", design, 5, &R::changeArea},
        {"hide an area", design, 3, &R::hideArea},
        {"add a field", design, 8, &R::addField},
        {"add a summary", design, 6, &R::addSummary},
        {"add a text", design, 2, &R::addText},
        {"delete an object", design, 3, &R::deleteObject},
        {"add a formula", design, 5, &R::addFormula},
        {"change a formula", design, 6, &R::changeFormula},
        {"select", design, 6, &R::select},
        {"sort", design, 4, &R::sort},
        {"add a parameter", design, 3, &R::addParameter},
        {"change a parameter", design, 6, &R::changeParameter},
        {"add a running total", design, 2, &R::addRunningTotal},
        {"change a running total", design, 3, &R::changeRunningTotal},
        {"change a summary", design, 3, &R::changeSummary},
        {"add a subreport", design, 2, &R::addSubreport},
        {"change a subreport", design, 3, &R::changeSubreport},
        {"add a cross-tab", design, 1, &R::addCrossTab},
        {"change a cross-tab", design, 3, &R::changeCrossTab},
        {"add a chart", design, 1, &R::addChart},
        {"change a chart", design, 2, &R::changeChart},
        {"set a condition", design, 5, &R::setCondition},
        {"change an option", design, 4, &R::changeOption},
        {"change the date", design, 4, &R::changeDate},
        {"change the tables", design, 3, &R::changeTables},
        {"add an SQL expression", design, 1, &R::addSqlExpression},
        {"add a command", design, 2, &R::addCommand},
        {"add an alert", design, 2, &R::addAlert},
        {"listen", design, 2, &R::listen},
        {"stop listening", design, 2, &R::stopListening},
        {"put anything", design, 10, &R::putAnything},
        {"save and open", design, 4, &R::saveAndOpen},

        {"PDF", output, 12, nullptr, &R::exportPdf},
        {"records", output, 6, nullptr, &R::exportRecords},
        {"document", output, 3, nullptr, &R::exportDocument},
        {"print", output, 2, nullptr, &R::print},
        {"page", output, 8, nullptr, &R::viewPage},
        {"group tree", output, 1, nullptr, &R::viewTree},
        {"rows", output, 2, nullptr, &R::readRows},

        {"cancel while formatting", disturb, 3, &R::cancelPages},
        {"cancel while reading", disturb, 2, &R::cancelReading},
        {"cancel the prompt", disturb, 1, &R::cancelPrompt},
        {"discard the data", disturb, 3, &R::discardData},
        {"read the records", disturb, 2, &R::readRecords},
        {"save with data", disturb, 2, &R::saveWithData},
        {"look around", disturb, 2, &R::lookAround},
        {"browse", disturb, 2, &R::browse},
        {"change for a moment", disturb, 5, &R::changeForAMoment},
    };
    return operations;
}

// Chooses a row in proportion to its weight. Only the seed for the details is drawn here; the
// details themselves are drawn when the step runs, because they depend on what the report contains
// by then.
Step RandomReport::drawStep(Draw& draw)
{
    const std::vector<Operation>& operations = getOperations();
    int place = draw.below(std::accumulate(operations.begin(), operations.end(), 0,
        [](int sum, const Operation& operation) { return sum + operation.weight; }));
    std::size_t index = 0;
    // Takes away weights until the place falls below zero. A place of 6 becomes 1 after "add a
    // group" with 5 and -1 after "remove a group" with 2, so it means the second row. The place
    // starts below the sum of the weights, so the loop ends within the table.
    while ((place -= operations[index].weight) >= 0)
        ++index;
    return {operations[index].kind, index, static_cast<std::uint32_t>(draw.below(1'000'000))};
}

// Starts with a small report that already works: two linked tables, one group and one field in the
// details. Later steps rely on parts of this, such as the order of the tables.
RandomReport::RandomReport(const SampleShop& shop, std::string folder)
    : m_shop(shop)
    , m_folder(std::move(folder))
    , m_application(createObject<plat::IDispatch>(classes::Application))
    , m_report(m_application(u"NewReport"))
{
    m_report.put(u"PrintDate", m_date);
    const Late database = m_report(u"Database");
    // Orders must be added first. Other steps take tables[1] for the orders and tables[2] for the
    // customers.
    const Late added = database(u"Tables");
    added(u"Add", text(shop.getPath()), u"orders");
    added(u"Add", text(shop.getPath()), u"customers");
    // The outer join keeps the orders whose customer has no row, such as order 2 with customer 5.
    database(u"Links")(u"Add", added[1], added[2], u"{orders.customer}", u"{customers.id}", vxJTLeftOuter,
        vxLTLookupParallel, false, 0);
    // Collections count from 1, so field 4 of the orders is the city. The 0 puts the group in
    // front, as in addGroup, where positions run from 0 to the number of groups.
    m_report(u"AddGroup", 0, added[1](u"Fields")[4], vxGCAnyValue, vxAscendingOrder);
    m_report(u"Sections")[u"D"](u"AddFieldObject", u"{orders.id}", 0, 0);
}

RandomReport::~RandomReport() = default;

// --- Steps

void RandomReport::change(const Step& step)
{
    // The index must belong to a row with a change method, that is, of the kind design or disturb.
    const Operation& operation = getOperations()[step.operation];
    // Replaces the log of the previous step, so a caller who wants to keep that has to copy it
    // first.
    log = std::string(operation.name) + ": ";
    // makeName builds names from this number. Within a step the same prefix gives the same name
    // again, which changeSubreport uses, and a repeated step gives its objects the same names as
    // before.
    m_step = step.seed;
    Draw draw(step.seed);
    // The calls made through Late add themselves to this text from here on. The pointer is shared
    // by all Late objects, so it must be reset before the step ends, also after a refused call.
    // What the step changed before a refusal stays in the report.
    Late::log = &log;
    try {
        (this->*operation.change)(draw);
    } catch (const std::runtime_error&) {
        // The log has the refusal.
    }
    Late::log = nullptr;
}

// A disturbance runs just like a change; only the kind in the table tells them apart.
void RandomReport::disturb(const Step& step) { change(step); }

// Runs an output step and returns its text. A runtime error becomes part of the result instead of
// reaching the caller, so failures can be compared like any other output. The log gets only the
// name of the operation, since Late::log isn't set here.
std::string RandomReport::run(const Step& step)
{
    const Operation& operation = getOperations()[step.operation];
    log = operation.name;
    Draw draw(step.seed);
    try {
        return (this->*operation.output)(draw);
    } catch (const std::runtime_error& error) {
        // The name of the call comes first. Which of them fails depends on what is formatted already.
        const std::string message = error.what();
        // Keeps the text from the first colon and space on: "Export: no data" becomes "error: no
        // data". Without a colon, find gives npos, min turns that into the length, and the result
        // is just "error", where substr would otherwise throw.
        return "error" + message.substr(std::min(message.find(": "), message.size()));
    }
}

// --- Choices

std::u16string RandomReport::makeName(const char16_t* prefix) const { return prefix + utf16(std::to_string(m_step)); }

// Gives an empty Late for an empty collection, so callers have to test object() wherever the
// collection can be empty. In that case nothing is drawn.
Late RandomReport::pickFrom(Draw& draw, const Late& collection) const
{
    const int count = collection(u"Count").number();
    // Draws start at 0 and collections at 1.
    return count > 0 ? collection[1 + draw.below(count)] : Late();
}

Late RandomReport::pickSection(Draw& draw) const { return pickFrom(draw, m_report(u"Sections")); }

// Collects the objects of all sections in the order of the sections; kind 0 stands for objects of
// any kind. The order is fixed for a given report, so the same draw finds the same object.
std::vector<Late> RandomReport::listObjects(std::int32_t kind) const
{
    std::vector<Late> found;
    const Late sections = m_report(u"Sections");
    for (int section = 1; section <= sections(u"Count").number(); ++section) {
        const Late objects = sections[section](u"ReportObjects");
        for (int index = 1; index <= objects(u"Count").number(); ++index) {
            if (kind == 0 || objects[index](u"Kind").number() == kind)
                found.push_back(objects[index]);
        }
    }
    return found;
}

// Unlike pickFrom, this throws when there is nothing to pick. The exception ends the step in
// change, so the callers need no test of their own.
Late RandomReport::pickObject(Draw& draw, std::int32_t kind) const
{
    const std::vector<Late> objects = listObjects(kind);
    if (objects.empty())
        throw std::runtime_error("no such object");
    return draw.pick(objects);
}

// Gives the name of a field as text, for use as a reference or inside a formula. A kind of field
// that the report doesn't have yet falls back to a database column.
Variant RandomReport::pickField(Draw& draw) const
{
    // Three of eight entries are null and mean a plain column. Formulas stand twice and come up in
    // two of eight draws.
    const char16_t* kind = draw.pick<const char16_t*>({nullptr, nullptr, nullptr, u"FormulaFields", u"FormulaFields",
        u"ParameterFields", u"RunningTotalFields", u"SQLExpressionFields"});
    const Late field = kind ? pickFrom(draw, m_report(kind)) : Late();
    return field.object() ? text(field(u"Name").string()) : Variant(draw.pick(columns));
}

// Returns the text of a formula, some of which are meant to fail or to be refused in certain
// reports. It can also discard saved data, so it isn't free of effects on the report.
std::u16string RandomReport::drawFormula(Draw& draw)
{
    const std::u16string column = draw.pick(columns);
    const std::u16string number = draw.pick(numbers);
    // pickField returns a Variant; Late turns it into a string that can be joined with the other
    // pieces.
    const std::u16string field = utf16(Late(pickField(draw)).string());
    // Draws from 0 to 21, so the default stands for 21 alone. A new case needs a higher limit
    // here.
    switch (draw.below(22)) {
    case 0:
        return number + u" * 2";
    case 1:
        return u"ToText(" + column + u") & '!'";
    case 2:
        return u"if {orders.id} mod 3 = 0 then " + number + u" else 7";
    case 3:
        return u"Previous(" + column + u")";
    case 4:
        // This formula counts records in the order in which they are read, so its values would
        // differ if the order came from a file.
        releaseSavedOrder();
        return u"WhileReadingRecords; numberVar m; m := m + 1";
    case 5:
        return u"WhilePrintingRecords; numberVar p; p := p + {orders.id}";
    case 6:
        return u"Sum(" + number + u")";
    case 7:
        return u"Sum(" + number + u", {orders.city})";
    case 8:
        return u"Count({orders.id}, {orders.customer}) + RecordNumber";
    case 9:
        return field;
    case 10:
        return u"ToText(" + field + u") & 'x'";
    case 11:
        return u"not IsNull(" + column + u")";
    case 12:
        return u"{orders.day} + 3";
    case 13:
        return u"Maximum(" + column + u")";
    case 14:
        return u"PageNumber + GroupNumber";
    case 15:
        return u"1 / ({orders.id} - 12)"; // fails on one record
    case 16:
        return u"Next(" + column + u")";
    case 17:
        return u"UpperCase({orders.city})";
    case 18:
        return u"Date(Year(CurrentDate), Month(CurrentDate) - 1, 1)"; // fails in January
    case 19:
        return u"if Month(CurrentDate) = 1 then 'New year' else ToText(" + field + u")";
    case 20:
        return u"#2/29# - {orders.day}";
    default:
        return u"NthLargest(2, " + number + u", {orders.city})";
    }
}

// Data from a file stays in the order in which it was saved, so records that compare equal in a new order may differ in
// their places from those of the database, and so may what formulas count.
void RandomReport::releaseSavedOrder()
{
    // Clears the flag along with the test, so the data is discarded once. Without the flag nothing
    // happens and data that the report holds for another reason stays.
    if (std::exchange(m_hasDataOfFile, false))
        m_report(u"DiscardSavedData");
}

// By name, since a total that only a formula uses gets another place when the text of the formula changes and comes
// back.
Late RandomReport::pickSummary(Draw& draw) const
{
    // The map puts the summaries in order of their names, so a draw depends on which names exist
    // and not on their places in the collection. Of several with the same name, emplace keeps the
    // first. The result is empty if there are no summaries.
    const Late summaries = m_report(u"SummaryFields");
    std::map<std::string, Late> byName;
    for (int index = 1; index <= summaries(u"Count").number(); ++index)
        byName.emplace(summaries[index](u"Name").string(), summaries[index]);
    return byName.empty() ? Late() : std::next(byName.begin(), draw.below(static_cast<int>(byName.size())))->second;
}

// --- Groups and fields

void RandomReport::addGroup(Draw& draw)
{
    // Must come before the new group, which sorts the records anew.
    releaseSavedOrder();
    const int count = m_report(u"NumberOfGroup").number();
    // Four groups are the limit, so that repeated steps can't nest them further.
    if (count >= 4)
        return;
    Late field = findField(m_report, draw.pick(columns));
    if (draw.chance(25)) {
        // Without formulas the column drawn above stays.
        if (const Late formula = pickFrom(draw, m_report(u"FormulaFields")); formula.object())
            field = formula;
    }
    // The condition has to suit the type of the field: periods for dates, changes between yes and
    // no for booleans, and any value for the rest.
    const std::int32_t type = field(u"ValueType").number();
    std::int32_t condition = vxGCAnyValue;
    if (type == vxDateField || type == vxDateTimeField)
        condition = draw.pick<std::int32_t>({vxGCDaily, vxGCWeekly, vxGCMonthly, vxGCQuarterly, vxGCAnnually});
    else if (type == vxBooleanField)
        condition = draw.pick<std::int32_t>({vxGCToYes, vxGCEveryNo, vxGCNextIsYes, vxGCAnyValue});
    // Positions go from 0 to count inclusive, so with two groups the new one can come before,
    // between or after them.
    m_report(u"AddGroup", draw.below(count + 1), field, condition,
        draw.pick<std::int32_t>({vxAscendingOrder, vxAscendingOrder, vxDescendingOrder, vxOriginalOrder}));
}

void RandomReport::removeGroup(Draw& draw)
{
    releaseSavedOrder();
    const int count = m_report(u"NumberOfGroup").number();
    // Swapping needs at least two groups. Both numbers are drawn independently and may name the
    // same group; a single group can only be deleted.
    if (count > 1 && draw.chance(50))
        m_report(u"SwapGroups", 1 + draw.below(count), 1 + draw.below(count));
    else if (count > 0)
        m_report(u"DeleteGroup", 1 + draw.below(count));
}

void RandomReport::changeArea(Draw& draw)
{
    releaseSavedOrder();
    const int count = m_report(u"NumberOfGroup").number();
    const Late areas = m_report(u"Areas");
    if (count == 0)
        return;
    // Group header areas are named by number, so with two groups this is GH1 or GH2. The test for
    // zero above keeps the draw from running on an empty range.
    const Late area = areas[text("GH" + std::to_string(1 + draw.below(count)))];
    switch (draw.below(9)) {
    case 0:
        return area.put(
            u"SortDirection", draw.pick<std::int32_t>({vxAscendingOrder, vxDescendingOrder, vxOriginalOrder}));
    case 1:
        area.put(u"TopOrBottomNGroupSortOrder",
            draw.pick<std::int32_t>({vxAllGroupsUnsorted, vxAllGroupsSorted, vxTopNGroups, vxBottomNGroups}));
        return area.put(u"NumberOfTopOrBottomNGroups", draw.pick({1, 2, 3}));
    case 2:
        return area.put(u"DiscardOtherGroups", draw.chance(50));
    case 3:
        return area.put(u"RepeatGroupHeader", draw.chance(50));
    case 4:
        return area.put(u"KeepGroupTogether", draw.chance(50));
    case 5:
        // Any number from 0 to 18, without regard to the type of the field, where addGroup chooses
        // one that fits.
        return area.put(u"GroupCondition", draw.below(19));
    case 6:
        return area.put(u"GroupConditionField", pickFrom(draw, m_report(u"Database")(u"Tables")[1](u"Fields")));
    case 7: {
        // The first index tells the name (0) from the condition (1), the second index tells the
        // groups apart. For a field {orders.city} and "= 'Oslo'", the group "first" takes
        // {orders.city} = 'Oslo' and "second" takes IsNull({orders.city}). The comparison is drawn
        // without a look at the type, so it may not suit the field.
        plat::SafeArray groups = plat::SafeArray::of<Variant>(2, 2);
        const std::u16string condition = draw.pick<std::u16string>({u"> 6", u"= 'Oslo'", u"< 900"});
        const std::u16string field = utf16(area(u"GroupConditionField")(u"Name").string());
        (void)groups.putElement({0, 0}, Variant(u"first"));
        (void)groups.putElement({1, 0}, Variant(field + u" " + condition));
        (void)groups.putElement({0, 1}, Variant(u"second"));
        (void)groups.putElement({1, 1}, Variant(u"IsNull(" + field + u")"));
        area.put(u"SortDirection", vxSpecifiedOrder);
        return area.put(u"SpecifiedGroups", groups);
    }
    default:
        // The name of a group is found by the number of the group, not by the position of the
        // area.
        return m_report(u"GroupNameFields")[area(u"GroupNumber")].put(
            u"GroupNameConditionFormula", draw.pick<std::u16string>({u"", u"'Group ' & {orders.id}"}));
    }
}

void RandomReport::hideArea(Draw& draw)
{
    pickFrom(draw, m_report(u"Areas")).put(draw.chance(75) ? u"HideForDrillDown" : u"Suppress", draw.chance(75));
}

void RandomReport::addField(Draw& draw)
{
    const Late section = pickSection(draw);
    // Objects land on a coarse grid, from 0 to 8400 across in steps of 1200, so several can share
    // a place.
    const int left = draw.below(8) * 1200;
    const int top = draw.below(2) * 250;
    Late object;
    // A few fields are special ones or group names; most come from pickField. Group names need a
    // group, and without one the last branch takes over.
    if (draw.chance(12)) {
        object = section(u"AddSpecialVarFieldObject",
            draw.pick<std::int32_t>(
                {vxSVTPrintDate, vxSVTRecordNumber, vxSVTPageNumber, vxSVTGroupNumber, vxSVTTotalPageCount,
                    vxSVTRecordSelection, vxSVTGroupSelection, vxSVTPageNofM, vxSVHPageNumber, vxSVTReportTitle}),
            left, top);
    } else if (draw.chance(10) && m_report(u"NumberOfGroup").number() > 0) {
        object = section(u"AddFieldObject", pickFrom(draw, m_report(u"GroupNameFields")), left, top);
    } else {
        object = section(u"AddFieldObject", pickField(draw), left, top);
    }
    object.put(u"CanGrow", draw.chance(20));
}

void RandomReport::addSummary(Draw& draw)
{
    const int groups = m_report(u"NumberOfGroup").number();
    const char* const code = draw.pick({"GF", "GF", "GH", "RF", "RH"});
    // A group section needs the number of an existing group: with three groups, GF can become GF2.
    // Without groups the summary goes to RF, since GF and GH would name no section.
    const std::string section =
        code[0] == 'G' && groups > 0 ? code + std::to_string(1 + draw.below(groups)) : std::string("RF");
    m_report(u"Sections")[text(section)](u"AddSummaryFieldObject", draw.pick(numbers),
        draw.pick<std::int32_t>(
            {vxSTSum, vxSTSum, vxSTAverage, vxSTMaximum, vxSTCount, vxSTDistinctCount, vxSTDMedian, vxSTDMode}),
        draw.below(6) * 1500, draw.below(3) * 240);
}

void RandomReport::addText(Draw& draw)
{
    const Late section = pickSection(draw);
    if (draw.chance(20)) {
        section(u"AddLineObject", 100, 100, 3000, 100);
        return;
    }
    const Late object = section(u"AddTextObject", u"Some words", draw.below(5) * 1500, 0);
    if (draw.chance(60))
        object(u"FieldElements")(u"Add", 6, pickField(draw));
}

void RandomReport::deleteObject(Draw& draw)
{
    const Late object = pickObject(draw, 0);
    // The object is deleted through its own section, so the step doesn't have to remember where it
    // was found.
    object(u"Parent")(u"DeleteObject", object);
}

void RandomReport::addFormula(Draw& draw)
{
    const Late formula = m_report(u"FormulaFields")(u"Add", makeName(u"f"), drawFormula(draw));
    // Formulas that aren't placed are kept too, since others can refer to them through pickField
    // and changeFormula can still change them.
    if (draw.chance(70))
        pickSection(draw)(u"AddFieldObject", formula, draw.below(8) * 1200, 0);
}

void RandomReport::changeFormula(Draw& draw)
{
    const Late formulas = m_report(u"FormulaFields");
    const Late formula = pickFrom(draw, formulas);
    // With nothing to change, the step adds a formula, so it has an effect in a new report as
    // well. The steps for parameters and running totals do the same.
    if (!formula.object())
        return addFormula(draw);
    if (draw.chance(10))
        formulas(u"Delete", text(formula(u"FormulaFieldName").string()));
    else
        formula.put(u"Text", drawFormula(draw));
}

void RandomReport::select(Draw& draw)
{
    const std::u16string field = utf16(Late(pickField(draw)).string());
    if (draw.chance(20)) {
        m_report.put(u"GroupSelectionFormula",
            draw.pick<std::u16string>(
                {u"", u"Sum({orders.amount}, {orders.city}) > 2000", u"Count({orders.id}, {orders.customer}) > 7"}));
        return;
    }
    // The list includes extremes: ids end at 40, so {orders.id} > 99 finds nothing and {orders.id}
    // = 8 at most one order. The last formula treats January apart, because the month before it
    // would be month 0.
    m_report.put(u"RecordSelectionFormula",
        draw.pick<std::u16string>({u"", u"", u"{orders.id} > 5", u"{orders.amount} < 500", u"{orders.amount} < 900",
            u"{orders.city} = 'Oslo' or {orders.id} < 12", u"{orders.paid}", u"{orders.day} > Date(2024, 6, 1)",
            u"not IsNull({orders.city})", u"{customers.country} = 'US'", field + u" = " + field, u"{orders.id} > 99",
            u"{orders.id} = 8", u"{orders.day} in YearToDate",
            u"if Month(CurrentDate) = 1 then {orders.day} < CurrentDate else"
            u" {orders.day} >= Date(Year(CurrentDate), Month(CurrentDate) - 1, 1)"}));
}

void RandomReport::sort(Draw& draw)
{
    releaseSavedOrder();
    // Groups are sorted by summaries and records by fields of the first table, so the kind of list
    // decides below what is added to it.
    const bool ofGroups = draw.chance(20);
    const Late fields = m_report(ofGroups ? u"GroupSortFields" : u"RecordSortFields");
    // Changes or removes an existing sort field about half of the time; otherwise, or if there is
    // none, another is added.
    if (const int count = fields(u"Count").number(); count > 0 && draw.chance(50)) {
        const int index = 1 + draw.below(count);
        if (draw.chance(50))
            fields(u"Delete", index);
        else
            fields[index].put(u"SortDirection", draw.pick<std::int32_t>({vxAscendingOrder, vxDescendingOrder}));
        return;
    }
    const Late field = ofGroups ? pickSummary(draw) : pickFrom(draw, m_report(u"Database")(u"Tables")[1](u"Fields"));
    fields(u"Add", field, draw.pick<std::int32_t>({vxAscendingOrder, vxDescendingOrder}));
}

void RandomReport::addSqlExpression(Draw& draw)
{
    const Late expression = m_report(u"SQLExpressionFields")(
        u"Add", makeName(u"s"), draw.pick<std::u16string>({u"1 + 1", u"\"orders\".\"id\" * 3"}));
    pickSection(draw)(u"AddFieldObject", expression, 5000, 0);
}

// The parameter of the command is a number or, as long as nobody gives it a type, a text.
void RandomReport::addCommand(Draw& draw)
{
    const std::u16string name = makeName(u"c");
    // Both pieces stop inside the braces of the parameter. The name and the closing brace follow
    // below, for example "id + 0 > {?c123}".
    const std::u16string compared = draw.pick<std::u16string>({u"id + 0 > {?", u"city <> {?"});
    m_report(u"Database")(u"AddADOCommand", text("Data File=" + m_shop.getPath()),
        u"select id, amount * 2 as total from orders where " + compared + name + u"}");
    // The command brings its parameter with it, found here under the name used in the query. It
    // gets a value before the command is linked and its field is placed.
    const Late parameter = m_report(u"ParameterFields")(u"GetItemByName", name);
    // The piece of the query decides the type. The number 10 leaves the orders 11 to 40 of the
    // main database, and the text leaves cities other than Rome.
    if (compared.starts_with(u"id"))
        parameter(u"SetCurrentValue", 10.0, +vxNumberField);
    else
        parameter(u"SetCurrentValue", u"Rome");
    const Late tables = m_report(u"Database")(u"Tables");
    // The command just added is the last table.
    const Late added = tables[tables(u"Count")];
    m_report(u"Database")(u"Links")(u"Add", tables[1], added, u"{orders.id}",
        text("{" + added(u"Name").string() + ".id}"), vxJTLeftOuter, vxLTLookupParallel, false, 0);
    // The name of the command is read back from the report, while "total" is the alias in the
    // query.
    m_report(u"Sections")[u"D"](u"AddFieldObject", text("{" + added(u"Name").string() + ".total}"), 8000, 0);
}

void RandomReport::addAlert(Draw& draw)
{
    m_report(u"ReportAlerts")(u"Add", makeName(u"a"), u"Look!", true,
        draw.pick<std::u16string>({u"{orders.amount} > 900", u"{orders.city} = 'Oslo'", u"{customers.id} = 2"}));
}

// --- Parameters

void RandomReport::addParameter(Draw& draw)
{
    const std::int32_t type = draw.pick<std::int32_t>({vxNumberField, vxNumberField, vxStringField, vxDateField});
    const Late parameter = m_report(u"ParameterFields")(u"Add", makeName(u"p"), type);
    // Gives the new parameter a value before anything uses it. All other parameters of the main
    // report are set again too, so values from changeParameter are lost.
    giveParameters();
    // Formulas need the name as the report writes it, not the bare name passed to Add.
    const std::u16string name = utf16(parameter(u"Name").string());
    switch (draw.below(3)) {
    case 0:
        // The field compared has to match the type of the parameter: id for a number, city for a
        // text and day for a date.
        return m_report.put(u"RecordSelectionFormula",
            type == vxNumberField       ? u"{orders.id} > " + name
                : type == vxStringField ? u"{orders.city} = " + name
                                        : u"{orders.day} > " + name);
    case 1:
        pickSection(draw)(u"AddFieldObject", parameter, 0, 0);
        return;
    default:
        m_report(u"FormulaFields")(u"Add", makeName(u"fp"), u"ToText(" + name + u")");
    }
}

// Sets each parameter of the main report to a fixed value that depends only on its type.
void RandomReport::giveParameters()
{
    const Late parameters = m_report(u"ParameterFields");
    for (int index = 1; index <= parameters(u"Count").number(); ++index) {
        const Late parameter = parameters[index];
        if (!parameter(u"ReportName").string().empty())
            continue; // of a subreport
        // Clearing comes first because AddCurrentValue adds to the values that are there.
        parameter.tryCall(u"ClearCurrentValueAndRange");
        const std::int32_t type = parameter(u"ValueType").number();
        // Dates count days from 30 December 1899, so 45400 is 18 April 2024, which lies among the
        // days of the orders. Types other than text and date get the number 10.
        parameter.tryCall(u"AddCurrentValue",
            type == vxStringField     ? Variant(u"Oslo")
                : type == vxDateField ? Variant(plat::VariantDate {45400.0})
                                      : Variant(10.0));
    }
}

void RandomReport::changeParameter(Draw& draw)
{
    const Late parameter = pickFrom(draw, m_report(u"ParameterFields"));
    if (!parameter.object())
        return addParameter(draw);
    const std::int32_t type = parameter(u"ValueType").number();
    // The values lie on different sides of the data: 45300 is 9 January 2024, before every day in
    // the main orders, and 45500 is 27 July 2024. The empty text matches no city there.
    const Variant value = type == vxStringField ? Variant(draw.pick<std::u16string>({u"Oslo", u"Rome", u""}))
        : type == vxDateField                   ? Variant(plat::VariantDate {draw.pick({45300.0, 45500.0})})
                                                : Variant(draw.pick({3.0, 10.0, 25.0}));
    // Setting the current value takes three of twelve draws, and deleting the parameter takes only
    // the last.
    switch (draw.below(12)) {
    case 0:
    case 1:
    case 2:
        parameter(u"SetCurrentValue", value);
        return;
    case 3:
        parameter(u"ClearCurrentValueAndRange");
        return;
    case 4:
        parameter(u"SetDefaultValue", value);
        return;
    case 5:
        parameter(u"AddDefaultValue", value);
        return;
    case 6:
        return parameter.put(u"EnableMultipleValues", draw.chance(60));
    case 7:
        parameter(u"AddCurrentValue", value);
        return;
    case 8:
        return parameter.put(u"DiscreteOrRangeKind", draw.below(3));
    case 9:
        return parameter.put(u"PlaceInGroup", draw.chance(50));
    case 10:
        return parameter.put(u"EnableExclusiveGroup", draw.chance(50));
    default:
        m_report(u"ParameterFields")(u"Delete", text(parameter(u"ParameterFieldName").string()));
    }
}

// --- Totals

void RandomReport::addRunningTotal(Draw& draw)
{
    const Late total = m_report(u"RunningTotalFields")(u"Add", makeName(u"r"));
    total(u"SetSummarizedField", draw.pick(numbers));
    pickSection(draw)(u"AddFieldObject", total, draw.below(6) * 1300, 0);
}

void RandomReport::changeRunningTotal(Draw& draw)
{
    const Late total = pickFrom(draw, m_report(u"RunningTotalFields"));
    // Without a running total there is nothing to change, so one is added.
    if (!total.object())
        return addRunningTotal(draw);
    switch (draw.below(7)) {
    case 0:
        return total.put(u"SummaryType", draw.pick<std::int32_t>({vxSTSum, vxSTCount, vxSTMaximum, vxSTAverage}));
    case 1:
        total(u"SetSummarizedField", draw.pick(numbers));
        return;
    case 2:
        return total.put(u"ResetGroupNumber", 1);
    case 3:
        return total.put(
            u"EvaluateConditionFormula", draw.pick<std::u16string>({u"{orders.paid}", u"{orders.id} > 9"}));
    case 4:
        total(u"SetResetConditionField", draw.pick(columns));
        return;
    case 5:
        total(u"SetNoResetCondition");
        return;
    default:
        total(u"SetNoEvaluateCondition");
    }
}

void RandomReport::changeSummary(Draw& draw)
{
    const Late summaries = m_report(u"SummaryFields");
    const Late summary = pickSummary(draw);
    // Adds a summary if there is none, and now and then even if there is.
    if (!summary.object() || draw.chance(20)) {
        // Saving removes summaries that nothing shows.
        const int level = draw.below(m_report(u"NumberOfGroup").number() + 1);
        const Late added = summaries(u"Add", level, draw.pick(numbers), draw.pick<std::int32_t>({vxSTSum, vxSTCount}));
        m_report(u"Sections")[text(level > 0 ? "GF" + std::to_string(level) : "RF")](u"AddFieldObject", added, 0, 0);
        return;
    }
    switch (draw.below(4)) {
    case 0:
        summary(u"SetSummarizedField", draw.pick(numbers));
        return;
    case 1:
        summaries(u"Delete", text(summary(u"Name").string()));
        return;
    // Stands for two of the four draws, so the type changes more often than the field or the
    // existence of a summary.
    default:
        summary.put(u"SummaryType",
            draw.pick<std::int32_t>({vxSTSum, vxSTCount, vxSTMaximum, vxSTAverage, vxSTDNthLargest, vxSTDMode}));
    }
}

// --- Subreports, cross-tabs and charts

void RandomReport::addSubreport(Draw& draw)
{
    // D is listed twice. There the subreport belongs to each record, in the other sections to the
    // report or page as a whole.
    const std::string section = draw.pick<std::string>({"D", "D", "RF", "RH", "PF"});
    const Late object = m_report(u"Sections")[text(section)](u"AddSubreportObject", makeName(u"sub"), 4000, 0);
    // The subreport is a report of its own, with its own tables, sections and formulas, so it
    // needs a table before a field can be placed.
    const Late subreport = object(u"OpenSubreport");
    subreport(u"Database")(u"Tables")(u"Add", text(m_shop.getPath()), u"customers");
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{customers.name}", 0, 0);
    // The link limits the subreport to the customer of the current order. Without it, all
    // customers are listed.
    if (draw.chance(80))
        object(u"Links")(u"Add", u"{orders.customer}", u"{customers.id}");
}

void RandomReport::changeSubreport(Draw& draw)
{
    // Ends the step if there is no subreport; unlike changeFormula, this adds none.
    const Late object = pickObject(draw, vxSubreportObject);
    const Late subreport = object(u"OpenSubreport");
    const Late links = object(u"Links");
    switch (draw.below(6)) {
    case 0:
        if (links(u"Count").number() > 0)
            links(u"Delete", 1);
        return;
    case 1:
        links(u"Add", draw.pick<std::u16string>({u"{orders.customer}", u"{orders.id}"}), u"{customers.id}");
        return;
    case 2:
        // The subreport is set up with the customers table alone, and eight of the ten columns
        // belong to the orders, so only two of them name fields of its table.
        subreport(u"Sections")[u"D"](u"AddFieldObject", draw.pick(columns), 2000, 0);
        return;
    case 3:
        return subreport.put(u"RecordSelectionFormula", draw.pick<std::u16string>({u"", u"{customers.id} < 3"}));
    case 4:
        // makeName gives the same name in both lines, because m_step doesn't change within a step.
        // That is how the reference {@...} finds the new formula.
        subreport(u"FormulaFields")(u"Add", makeName(u"sf"), u"{customers.name} & 'z'");
        subreport(u"Sections")[u"RF"](u"AddFieldObject", text("{@" + KTString(makeName(u"sf")).toUtf8() + "}"), 0, 0);
        return;
    default:
        // Field 2 of the customers is the name.
        subreport(u"RecordSortFields")(u"Add", subreport(u"Database")(u"Tables")[1](u"Fields")[2],
            draw.pick<std::int32_t>({vxAscendingOrder, vxDescendingOrder}));
    }
}

void RandomReport::addCrossTab(Draw& draw)
{
    // GF1 exists only while the report has a group.
    const std::string section = draw.pick<std::string>({"RF", "RH", "GF1"});
    const Late crossTab = m_report(u"Sections")[text(section)](u"AddCrossTabObject", 0, 600);
    crossTab(u"RowGroups")(u"Add", draw.pick(columns));
    crossTab(u"ColumnGroups")(u"Add", draw.pick(columns));
    crossTab(u"SummaryFields")(u"Add", draw.pick(numbers));
}

void RandomReport::changeCrossTab(Draw& draw)
{
    const Late crossTab = pickObject(draw, vxCrossTabObject);
    const Late groups = crossTab(draw.pick({u"RowGroups", u"ColumnGroups"}));
    switch (draw.below(6)) {
    case 0:
        groups(u"Add", pickField(draw));
        return;
    case 1:
        groups(u"Delete", 1);
        return;
    case 2:
        crossTab(u"SummaryFields")(u"Add", pickField(draw));
        return;
    case 3:
        return groups[1].put(u"SortDirection", draw.pick<std::int32_t>({vxAscendingOrder, vxDescendingOrder}));
    case 4:
        return groups[1].put(u"Field", pickField(draw));
    default:
        // As in changeArea, the number from 0 to 18 is drawn without regard to the type of the
        // field.
        return groups[1].put(u"Condition", draw.below(19));
    }
}

void RandomReport::addChart(Draw& draw)
{
    // A chart of groups needs a summary to show, so one is added to the first group before the
    // chart.
    const Late total = m_report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", draw.pick(numbers), +vxSTSum, 0, 0);
    const Late chart =
        m_report(u"Sections")[u"RF"](u"AddGraphObject", draw.pick<std::int32_t>({vxGroupGraph, vxDetailGraph}), 0, 0);
    // Reads the type back from the chart, so the fields fit what the report accepted. A chart of
    // groups takes the field of the first group and a summary; the other kind takes plain columns.
    if (chart(u"DataType").number() == vxGroupGraph) {
        chart(u"ConditionFields")(u"Add", m_report(u"Areas")[u"GH1"](u"GroupConditionField"));
        chart(u"SummaryFields")(u"Add", total.object() ? total(u"Field") : pickSummary(draw));
    } else {
        chart(u"ConditionFields")(u"Add", draw.pick(columns));
        chart(u"SummaryFields")(u"Add", draw.pick(numbers));
    }
}

void RandomReport::changeChart(Draw& draw)
{
    const Late chart = pickObject(draw, vxGraphObject);
    switch (draw.below(4)) {
    case 0:
        return chart.put(u"GraphType",
            draw.pick<std::int32_t>({vxSideBySideBarGraph, vxRegularLineGraph, vxRegularPieGraph, vxStackedAreaGraph}));
    case 1:
        return chart.put(u"Title", u"A title");
    case 2:
        return chart.put(u"EnableForEachRecord", draw.chance(50));
    default:
        chart(u"SummaryFields")(u"Add", draw.pick(numbers));
    }
}

// --- Options, tables and events

// Some refuse the formula, for example because they know no such property.
static void putCondition(const Late& object, const Variant& type, const std::u16string& formula)
{
    (void)object.invoke(u"ConditionFormula", CallKind::put, {type, formula});
}

void RandomReport::setCondition(Draw& draw)
{
    const std::u16string formula = draw.pick<std::u16string>(
        {u"{orders.id} mod 2 = 0", u"{orders.amount} > 500", u"IsNull({orders.city})", u"", u"PageNumber > 1",
            u"Sum({orders.amount}, {orders.city}) > 100", u"WhilePrintingRecords; numberVar p; p > 20"});
    // A section has a choice of three properties, whereas objects get only Suppress. putCondition
    // drops the result of the call, so a refused formula doesn't end the step.
    if (draw.chance(40)) {
        putCondition(
            pickSection(draw), draw.pick<std::u16string>({u"Suppress", u"NewPageAfter", u"KeepTogether"}), formula);
        return;
    }
    putCondition(pickObject(draw, 0), u"Suppress", formula);
}

void RandomReport::changeOption(Draw& draw)
{
    // Some of these options affect how records compare or which are read, so an order saved in a
    // file can't be kept.
    releaseSavedOrder();
    const char16_t* const name = draw.pick({u"CaseInsensitiveSQLData", u"ConvertNullFieldToDefault",
        u"UseIndexForSpeed", u"PerformGroupingOnServer", u"EnableSelectDistinctRecords", u"VerifyOnEveryPrint",
        u"EnableAsyncQuery", u"EnableParameterPrompting", u"FormulaSyntax", u"ConvertDateTimeType", u"ReportTitle"});
    // The views compare the characters; comparing the pointers would compare addresses. These two
    // options need a number from 0 to 2 and a text, while the rest take yes or no.
    if (std::u16string_view(name) == u"ConvertDateTimeType")
        return m_report.put(name, draw.below(3));
    if (std::u16string_view(name) == u"ReportTitle")
        return m_report.put(name, draw.pick({u"One", u"Two"}));
    m_report.put(name, draw.chance(50));
}

// 1 January, 29 February and 31 December 2024, and a day like any other
void RandomReport::changeDate(Draw& draw)
{
    // Counted in days from 30 December 1899: 45292 is 1 January 2024 and 46000 is 9 December 2025.
    m_date = draw.pick({45292.0, 45351.0, 45657.0, 46000.0});
    m_report.put(u"PrintDate", m_date);
}

void RandomReport::changeTables(Draw& draw)
{
    const Late database = m_report(u"Database");
    const Late tables = database(u"Tables");
    // The other databases have the same tables and columns, so the fields still exist after a move
    // and only the rows differ. Just the first table is moved, so orders and customers can come
    // from different files.
    const std::string& path = m_shop.pickPath(draw);
    switch (draw.below(5)) {
    case 0:
        return tables[1].put(u"Location", text(path));
    case 1:
        tables[1](u"SetLogOnInfo", text(path));
        return;
    case 2:
        return tables[1].put(u"ConnectBufferString", text("Data File=" + path));
    case 3:
        database(u"Verify");
        return;
    default:
        // Adds a link between the fields that are linked from the start, possibly with the other
        // kind of join.
        database(u"Links")(u"Add", tables[1], tables[2], u"{orders.customer}", u"{customers.id}",
            draw.pick<std::int32_t>({vxJTEqual, vxJTLeftOuter}), vxLTLookupParallel, false, 0);
    }
}

// Adds a handler that hides a section for some orders while the report is formatted. It runs long
// after this step has ended, so it holds copies of the section, the field and the number. It stays
// in m_handlers until stopListening removes it.
void RandomReport::listen(Draw& draw)
{
    const Late section = pickSection(draw);
    const int hidden = draw.pick({2, 3});
    const Late id = m_report(u"Database")(u"Tables")[1](u"Fields")[1];
    m_handlers.push_back(std::make_unique<FormatEvent>(section, [=](const Late&) {
        // How often the handler runs depends on the formatting, so its calls must stay out of the
        // log. The previous pointer is put back at the end, as the handler can run in the middle
        // of a logged call.
        std::string* const log = std::exchange(Late::log, nullptr);
        const Variant value = id(u"Value");
        // With hidden = 3, order 6 is hidden and order 7 is shown. A missing id shows the section.
        // The property is set both ways each time, since otherwise a section hidden once would
        // stay hidden.
        section.put(u"Suppress", !Late(value).isMissing() && Late(value).number() % hidden == 0);
        Late::log = log;
    }));
}

void RandomReport::stopListening(Draw& draw)
{
    // Without handlers there is nothing to draw from. Erasing the pointer destroys the handler.
    if (!m_handlers.empty())
        m_handlers.erase(m_handlers.begin() + draw.below(static_cast<int>(m_handlers.size())));
}

// Puts a value into one of the hundreds of properties that the steps above don't name.
void RandomReport::putAnything(Draw& draw)
{
    // Names are compared exactly. PrintDate, Location, FormulaSyntax and Text have steps of their
    // own above that choose the values.
    static const std::set<std::u16string_view> leftOut = {u"Height", u"CopiesToPrint", u"PrintDate", u"Location",
        u"DllName", u"FormulaSyntax", u"DisplayProgressDialog", u"Text", u"SavePreviewPicture"};
    releaseSavedOrder(); // by CaseInsensitiveSQLData
    // The search for a target reads many counts and kinds, which would flood the log. It is
    // switched on again before the values are put. If pickObject throws in between, change resets
    // the pointer anyway.
    std::string* const log = std::exchange(Late::log, nullptr);
    // Mostly an object; the rest is split evenly between a section and the report itself.
    const Late root = draw.chance(85) ? pickObject(draw, 0) : draw.chance(50) ? pickSection(draw) : m_report;
    std::vector<const plat::FunctionDescription*> members;
    for (const plat::FunctionDescription& member : typeOf(root).functions) {
        // Only properties with a single parameter qualify, the value itself; those that also take
        // an index are left out.
        if (member.kind == CallKind::put && member.parameters.size() == 1 && !leftOut.contains(member.name))
            members.push_back(&member);
    }
    Late::log = log;
    for (int count = 0; count < 3; ++count) {
        // Each round draws anew, so one property can be set more than once. The sample is chosen
        // by the declared type of the value, not by what the property means.
        const plat::FunctionDescription& member = *draw.pick(members);
        root.tryPut(member.name, draw.pick(samplesOf(member.parameters[0].type)));
    }
}
