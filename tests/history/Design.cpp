/*
 * Draws random designs for reports, as lists of numbered parts, and carries out such parts as
 * calls on a report. drawDesign appends the parts so that each refers only to formulas, groups and
 * parameters before it; addPart therefore has to be called in the order of the list. A part's
 * number gives it its name and its place on the page, and both halves have to build the names in
 * the same way. Nothing is remembered between the calls of addPart: groups and fields are looked
 * up in the report itself.
 */
#include "history/Design.h"

#include "automation/Survey.h"

using Kind = Part::Kind;

// --- Making the parts

int findGroup(const Late& report, const std::u16string& field)
{
    // No field stands for the whole report, which has the number 0 where summaries are added.
    if (field.empty())
        return 0;
    // Groups count from 1, and the number is also part of the names of their areas and sections,
    // such as GH2 and GF2. A field that no group has leads to the exception, for example when the
    // part that adds the group was left out.
    for (int number = report(u"NumberOfGroup").number(); number > 0; --number) {
        if (report(u"Areas")[text("GH" + std::to_string(number))](u"GroupConditionField")(u"Name").string()
            == utf8(field))
            return number;
    }
    throw std::runtime_error("no such group");
}

Late findField(const Late& report, const std::u16string& name)
{
    // Takes the name out of its braces: in "{orders.city}" the dot is at 7, so start is 8 and 13 -
    // 8 - 1 = 4 characters remain, "city". "{@f3}" gives "f3". The name has to have a dot or an at
    // sign.
    const std::size_t start = name.find_first_of(u".@") + 1;
    const std::u16string plain = name.substr(start, name.size() - start - 1);
    if (name.starts_with(u"{@"))
        return report(u"FormulaFields")(u"GetItemByName", plain);
    // The tables are told apart by position, so the orders have to be the first table and the
    // customers the second.
    return report(u"Database")(u"Tables")[name.starts_with(u"{customers") ? 2 : 1](u"Fields")(u"GetItemByName", plain);
}

static std::u16string nameOf(const char* prefix, const Part& part)
{
    // Part 3 with the prefix "f" is "f3". drawDesign writes the same name into the texts that
    // refer to the formula.
    return KTString::fromUtf8(prefix + std::to_string(part.number)).string();
}

static void addGroup(const Late& report, const Part& part)
{
    const Late field = findField(report, part.field);
    // The type is asked of the field, so formulas that give dates are grouped by months as well.
    // For the two date columns asArgument has the same rule; the two have to change together.
    const std::int32_t type = field(u"ValueType").number();
    const bool isDay = type == vxDateField || type == vxDateTimeField;
    report(u"AddGroup", -1, field, isDay ? +vxGCMonthly : +vxGCAnyValue, part.choice);
}

static void addCrossTab(const Late& section, const Part& part, int left, int top)
{
    // The cross-tab starts 300 below the row of its part, and its cells are always sums of the
    // amount. Only the columns may be missing.
    const Late crossTab = section(u"AddCrossTabObject", left, top + 300);
    crossTab(u"RowGroups")(u"Add", part.field);
    if (!part.other.empty())
        crossTab(u"ColumnGroups")(u"Add", part.other);
    crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
}

static void addChart(const Late& report, const Part& part)
{
    const Late chart = report(u"Sections")[u"RF"](u"AddGraphObject", part.choice, 0, 600);
    // A chart of details takes the values of the records as they are, and its part has a field but
    // no group.
    if (part.choice == vxDetailGraph) {
        chart(u"ConditionFields")(u"Add", part.field);
        chart(u"SummaryFields")(u"Add", u"{orders.amount}");
        return;
    }
    // A chart of groups needs a summary that belongs to the same group as its condition, so one is
    // added to the report for it. Both kinds of chart stand in the report footer, whatever group
    // the part has.
    chart(u"ConditionFields")(u"Add", part.group);
    chart(u"SummaryFields")(
        u"Add", report(u"SummaryFields")(u"Add", findGroup(report, part.group), u"{orders.amount}", +vxSTSum));
}

static void addSubreport(const Late& section, const Part& part, const ShopDatabase& database)
{
    const Late object = section(u"AddSubreportObject", nameOf("sub", part), 0, 500);
    const Late subreport = object(u"OpenSubreport");
    // The subreport gets its tables first, as its fields and the link name their columns. The link
    // can use the same name on both sides because the subreport has the orders as well.
    database.addTables(subreport);
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{customers.name}", 0, 0);
    subreport(u"Sections")[u"RF"](u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 3000, 0);
    object(u"Links")(u"Add", part.field, part.field);
}

// A command of its own, joined to the orders.
static void addCommand(const Late& report, const Part& part, const ShopDatabase& database)
{
    database.addCommand(report, u"orders where pieces + 0 > {?least}");
    // The parameter isn't added here: it comes with the command's text, which mentions it, and is
    // only looked up. Hence the command has to be added first.
    const Late least = report(u"ParameterFields")(u"GetItemByName", u"least");
    least(u"SetDefaultValue", part.choice * 1.0, +vxNumberField); // is saved without data, too
    const Late tables = report(u"Database")(u"Tables");
    // The command was added last, so it is the table at the position Count. The left outer join
    // keeps orders that have no partner in it.
    report(u"Database")(u"Links")(u"Add", tables[1], tables[tables(u"Count")], u"{orders.id}", u"{ado.id}",
        vxJTLeftOuter, vxLTLookupParallel, false, 0);
    report(u"Sections")[u"D"](u"AddFieldObject", u"{ado.city}", 0, 500);
}

Late addParameter(const Late& report, const std::u16string& name, int values)
{
    const Late chosen = report(u"ParameterFields")(u"Add", name, +vxNumberField);
    // Both properties are put before the values, since a second value needs the permission for
    // several, and a range the kind that allows it.
    chosen.put(u"EnableMultipleValues", values == severalValues);
    chosen.put(u"DiscreteOrRangeKind", values == range ? +vxRangeValue : +vxDiscreteValue);
    if (values == range) {
        // The upper bound is left out: of whole numbers, 2 and 3 are in the range and 4 isn't.
        chosen(u"AddCurrentRange", 2.0, 4.0, +vxRangeIncludeLowerBound);
    } else {
        chosen(u"AddCurrentValue", 1.0);
        if (values == severalValues)
            chosen(u"AddCurrentValue", 3.0);
    }
    return chosen;
}

static void setGroupOption(const Late& area, const std::u16string& field, GroupOption option)
{
    switch (option) {
    case GroupOption::specifiedOrder: {
        plat::SafeArray groups = plat::SafeArray::of<plat::Bstr>(2, 2);
        // The four strings fill the array one after the other as pairs of a name and its
        // condition: "None" for records without a value, "Odd" for odd ids. The views point into a
        // string that lives only until the end of this statement, so the copying must not be moved
        // into a later one.
        std::ranges::copy(std::initializer_list<std::u16string_view> {u"None", u"IsNull(" + field + u")", u"Odd",
                              u"{orders.id} mod 2 = 1"},
            groups.getIf<plat::Bstr>()->begin());
        area.put(u"SortDirection", +vxSpecifiedOrder);
        return area.put(u"SpecifiedGroups", groups);
    }
    case GroupOption::hierarchy:
        // The fields for the record and its parent come first; the hierarchy is switched on when
        // both are known.
        area(u"SetInstanceIDField", field);
        area(u"SetParentIDField", u"{orders.customer}");
        return area.put(u"EnableHierarchicalGroupSorting", true);
    case GroupOption::hidden:
        return area.put(u"HideForDrillDown", true);
    case GroupOption::ownPages:
        area.put(u"NewPageBefore", true);
        return area.put(u"ResetPageNumberAfter", true);
    case GroupOption::keptTogether:
        area.put(u"KeepGroupTogether", true);
        return area.put(u"RepeatGroupHeader", true);
    }
}

void addPart(const Late& report, const Part& part, const ShopDatabase& database)
{
    // Four parts stand side by side, 2600 apart, and a row is 250 high: part 7 is at 3 * 2600 =
    // 7800 and 1 * 250. Most fields are made 2500 wide, which leaves a gap of 100 to the next.
    const int left = part.number % 4 * 2600;
    const int top = part.number / 4 * 250;
    // A part that adds a group isn't looked up, as the report doesn't have its group yet.
    const int group = findGroup(report, part.kind == Kind::group ? u"" : part.group);
    // Without a group this is the report footer. Totals, shares and cross-tabs use it as it is.
    const Late footer = report(u"Sections")[text(group > 0 ? "GF" + std::to_string(group) : "RF")];
    const Late details = report(u"Sections")[u"D"];
    // Fields, texts, special fields, subreports and suppressions without a group belong to the
    // details instead, and with one to its footer.
    const Late section = part.group.empty() ? details : footer;
    const Late summaries = report(u"SummaryFields");
    switch (part.kind) {
    case Kind::formula:
        report(u"FormulaFields")(u"Add", nameOf("f", part), part.field);
        return;
    case Kind::group:
        return addGroup(report, part);
    case Kind::field:
        return section(u"AddFieldObject", part.field, left, top).put(u"Width", 2500);
    case Kind::total: {
        // The last argument is the second field, such as a weight, or else the number 2 as the
        // operation's parameter.
        const Variant second = part.other.empty() ? Variant(2) : Variant(part.other);
        return footer(u"AddSummaryFieldObject", part.field, part.choice, left, top, second).put(u"Width", 2500);
    }
    case Kind::share: {
        // Takes two summaries: the sum of the group, and its percentage of the sum in a group
        // further out. Without such a group findGroup gives 0, and the share is one of the whole
        // report.
        const Late total = summaries(u"Add", group, part.field, +vxSTSum);
        footer(u"AddFieldObject", summaries(u"Add", group, total, +vxSTDPercentage, findGroup(report, part.other)),
            left, top);
        return;
    }
    case Kind::runningTotal: {
        const Late total = report(u"RunningTotalFields")(u"Add", nameOf("r", part));
        total(u"SetSummarizedField", part.field);
        // With a group the total starts again for each of its groups; otherwise it runs through
        // the report. It is printed in the details, so every step of it can be seen.
        if (group > 0)
            total.put(u"ResetGroupNumber", group);
        if (!part.other.empty())
            total.put(u"EvaluateConditionFormula", part.other);
        details(u"AddFieldObject", total, left, top);
        return;
    }
    case Kind::crossTab:
        return addCrossTab(footer, part, left, top);
    case Kind::chart:
        return addChart(report, part);
    case Kind::sorting:
        report(u"RecordSortFields")(u"Add", findField(report, part.field), part.choice);
        return;
    case Kind::selection:
        return report.put(u"RecordSelectionFormula", part.field);
    case Kind::groupSelection:
        return report.put(u"GroupSelectionFormula", part.field);
    case Kind::topGroups: {
        // The group must not be empty here, as there is no area GH0. drawDesign adds this kind
        // only when it has groups.
        const Late area = report(u"Areas")[text("GH" + std::to_string(group))];
        report(u"GroupSortFields")(u"Add", summaries(u"Add", group, part.field, +vxSTSum), +vxDescendingOrder);
        // The sign of the choice tells the direction and its size the limit: 2 keeps the two
        // highest sums, -2 the two lowest, and 0 sorts all groups without a limit. The text in
        // part.other only says that the remaining groups are kept.
        area.put(u"TopOrBottomNGroupSortOrder",
            part.choice == 0      ? +vxAllGroupsSorted
                : part.choice > 0 ? +vxTopNGroups
                                  : +vxBottomNGroups);
        if (part.choice != 0)
            area.put(u"NumberOfTopOrBottomNGroups", std::abs(part.choice));
        return area.put(u"DiscardOtherGroups", part.other.empty());
    }
    case Kind::alert:
        // The message names the record that raised the alert, such as "id 7;". No decimals and an
        // empty separator keep the id in plain digits, and the semicolon ends each message when
        // several are put together.
        report(u"ReportAlerts")(
            u"Add", nameOf("a", part), u"", true, part.field, u"'id ' & ToText({orders.id}, 0, '') & ';'");
        return;
    case Kind::subreport:
        return addSubreport(section, part, database);
    case Kind::command:
        return addCommand(report, part, database);
    case Kind::parameter:
        addParameter(report, nameOf("p", part), part.choice);
        return;
    case Kind::groupOption:
        // The choice is cast without a check, so it has to be the value of a GroupOption.
        return setGroupOption(
            report(u"Areas")[text("GH" + std::to_string(group))], part.group, static_cast<GroupOption>(part.choice));
    case Kind::special:
        section(u"AddSpecialVarFieldObject", part.choice, left, top);
        return;
    case Kind::text: {
        const Late words = section(u"AddTextObject", u"Words ", left, top);
        // 6 is the length of "Words " with its space, so the field follows the words.
        words(u"FieldElements")(u"Add", 6, part.field);
        return words.put(u"Width", 2500);
    }
    case Kind::sqlExpression:
        details(u"AddFieldObject", report(u"SQLExpressionFields")(u"Add", nameOf("s", part), part.field), left, top);
        return;
    // The condition is a property with an argument, the name of what it controls. That takes a put
    // with two values, name and formula, and so goes through invoke.
    case Kind::suppression:
        (void)section.invoke(u"ConditionFormula", CallKind::put, {Variant(u"Suppress"), Variant(part.field)});
        return;
    case Kind::option:
        // The field holds the name of a property of the report here, not a column.
        return report.put(part.field, part.choice);
    }
}

std::string describe(const Part& part)
{
    // The names are found by the value of the kind, so they have to stand in the order of
    // Part::Kind; a new kind needs its name at the same position. A line reads like "top groups 4:
    // {orders.pieces}, group {orders.city}, others (2)".
    static constexpr const char* names[] = {"formula", "group", "field", "total", "share", "running total", "cross-tab",
        "chart", "sorting", "selection", "group selection", "subreport", "alert", "top groups", "command", "parameter",
        "group option", "special", "text", "SQL expression", "suppression", "option"};
    return std::string(names[static_cast<int>(part.kind)]) + " " + std::to_string(part.number) + ": " + utf8(part.field)
        + (part.group.empty() ? "" : ", group " + utf8(part.group))
        + (part.other.empty() ? "" : ", " + utf8(part.other)) + " (" + std::to_string(part.choice) + ")";
}

// --- Drawing a design

static std::u16string drawCondition(Draw& draw, int depth)
{
    // Each level halves the depth left to go by one step, so depth 2 gives at most four simple
    // conditions and the recursion ends at 0.
    if (depth > 0 && draw.chance(50)) {
        // Both sides are drawn in statements of their own, because C++ leaves open which operand
        // of a plus is evaluated first, and the same draws should give the same text. The second
        // one is drawn even where "not" then drops it.
        const std::u16string first = drawCondition(draw, depth - 1);
        const std::u16string second = drawCondition(draw, depth - 1);
        return draw.chance(20) ? u"not (" + first + u")"
                               : u"(" + first + draw.pick({u") and (", u") or ("}) + second + u")";
    }
    // Among these are conditions on missing values, on today's date and a division by zero for the
    // id 7. The last one wants the first day of the previous month; January is asked for first,
    // since there Month - 1 would be 0, which is no month.
    return draw.pick<std::u16string>({u"{orders.id} > 5", u"{orders.amount} < 500.5", u"{orders.city} = 'Oslo'",
        u"IsNull({orders.day})", u"{orders.day} <= CurrentDate", u"{orders.day} in YearToDate", u"{orders.paid}",
        u"not {orders.paid}", u"{customers.country} = 'US'", u"{orders.placed} > DateTime(2024, 3, 1, 12, 0, 0)",
        u"{orders.city} like 'O*'", u"{orders.city} startswith 'o'", u"Length({orders.note}) > 20",
        u"{orders.price} > 9.99", u"{orders.code} > 1646275244786000", u"{orders.customer} in [1, 3]",
        u"{orders.city} in 'Bern' to 'Oslo'", u"10 / ({orders.id} - 7) < 5", u"{orders.pieces} <> 9",
        u"{orders.pieces} * 2 > 30", u"{orders.placed} < CurrentDateTime", u"{customers.name} <> ReportTitle",
        u"IsNull({customers.name})", u"Year({orders.day}) = 2024", u"{orders.city} <> ''", u"{orders.id} = 8",
        u"{orders.id} < 0",
        u"if Month(CurrentDate) = 1 then {orders.day} < CurrentDate else"
        u" {orders.day} >= Date(Year(CurrentDate), Month(CurrentDate) - 1, 1)"});
}

// Groups of dates are months.
static std::u16string asArgument(const std::u16string& group)
{
    // Writes a group as a summary function in a formula wants it: "{orders.day}, 'monthly'",
    // "{orders.paid}, 'any change'" or just "{orders.city}". The period has to be the one that
    // addGroup chose, or the formula would ask for a group that the report doesn't have.
    const bool isDay = group == u"{orders.day}" || group == u"{orders.placed}";
    return group + (isDay ? u", 'monthly'" : group == u"{orders.paid}" ? u", 'any change'" : u"");
}

Design drawDesign(Draw& draw)
{
    const std::vector<std::u16string> columns = {u"{orders.customer}", u"{orders.amount}", u"{orders.price}",
        u"{orders.code}", u"{orders.pieces}", u"{orders.city}", u"{orders.day}", u"{orders.paid}", u"{orders.placed}",
        u"{orders.note}", u"{customers.name}", u"{customers.country}"};
    // Grows with each formula, so that later parts can use formulas wherever they can use columns.
    std::vector<std::u16string> fields = columns;
    std::vector<std::u16string> groups;
    Design design;
    auto add = [&](Part part) {
        // Numbers start at 1 and stay with the part. Names and places depend on them, so a part
        // keeps both even if others are left out.
        part.number = static_cast<int>(design.size()) + 1;
        design.push_back(std::move(part));
    };
    auto addFormula = [&](const std::u16string& text) {
        add({.kind = Kind::formula, .field = text});
        // The part has just been appended, so the size of the design is its number: a formula that
        // is the third part is "{@f3}", as nameOf has it.
        fields.push_back(u"{@f" + KTString::fromUtf8(std::to_string(design.size())).string() + u"}");
    };
    const std::vector<std::u16string> numbers = {
        u"{orders.id}", u"{orders.amount}", u"{orders.price}", u"{orders.code}", u"{orders.pieces}"};

    if (draw.chance(10)) {
        const std::u16string_view name = draw.pick({u"ConvertNullFieldToDefault", u"EnableSelectDistinctRecords",
            u"CaseInsensitiveSQLData", u"ConvertDateTimeType"});
        add({.kind = Kind::option, .field = std::u16string(name), .choice = 1});
    }
    std::u16string isChosen; // by a parameter
    if (draw.chance(20)) {
        // Draws one of the kinds that addParameter tells apart, with range as the highest.
        add({.kind = Kind::parameter, .choice = draw.below(range + 1)});
        isChosen = u"{orders.customer} = {?" + nameOf("p", design.back()) + u"}";
        // This formula uses the parameter in any case; the selection further down takes it up only
        // sometimes.
        addFormula(u"if " + isChosen + u" then {orders.city} else 'other'");
    }
    for (int count = draw.below(3); count > 0; --count)
        addFormula(draw.pick<std::u16string>({u"{orders.amount} * 2", u"if {orders.day} < CurrentDate then 1 else 0",
            u"ToText({orders.amount})", u"ToText({orders.day})", u"ToText(CurrentDate + 14)", u"Filename",
            u"if {orders.paid} then {orders.pieces} else 7", u"CurrentDate - {orders.day}", u"UpperCase({orders.city})",
            u"100 / ({orders.id} - 11)", u"ReportTitle & {orders.city}", u"{orders.day} + 3",
            u"if Month(CurrentDate) = 1 then {orders.id} else Month(Date(Year(CurrentDate), Month(CurrentDate) - 1, "
            u"1))"}));
    for (int count = draw.below(4); count > 0; --count) {
        const std::u16string field = draw.pick(fields);
        // A field that is already grouped is passed over and not replaced, so there may be fewer
        // groups than were drawn. Doubles would be ambiguous, as findGroup tells groups apart by
        // their field alone.
        if (std::ranges::find(groups, field) != groups.end())
            continue;
        groups.push_back(field);
        add({.kind = Kind::group,
            .field = field,
            .choice = draw.pick<std::int32_t>({vxAscendingOrder, vxAscendingOrder, vxDescendingOrder})});
    }
    // An empty result means the whole report or the details, depending on the kind of part.
    auto pickGroup = [&] { return groups.empty() || draw.chance(20) ? std::u16string() : draw.pick(groups); };
    // Formulas with totals come only after the groups have been drawn, so no group is ever made of
    // one. Later parts, such as fields and sortings, may still pick them.
    if (!groups.empty() && draw.chance(40)) {
        // The last group is the innermost, and the one before it encloses it. With customers and
        // cities this gives the percentage of a city within its customer; with a single group it
        // is the share of the whole report.
        const std::u16string outer = groups.size() > 1 ? u", " + asArgument(groups[groups.size() - 2]) : u"";
        const std::u16string inner = u", " + asArgument(groups.back());
        addFormula(draw.pick<std::u16string>(
            {u"Sum({orders.amount}" + inner + u")", u"PercentOfSum({orders.pieces}" + inner + outer + u")",
                u"Count({orders.id}" + inner + u") + RecordNumber", u"Previous({orders.city})"}));
    }

    // The 5 is the number of options that setGroupOption knows.
    if (!groups.empty() && draw.chance(30))
        add({.kind = Kind::groupOption, .group = draw.pick(groups), .choice = draw.below(5)});

    // Every design shows the id, so there is always a field that tells the records apart.
    add({.kind = Kind::field, .field = u"{orders.id}"});
    for (int count = draw.below(4); count > 0; --count)
        add({.kind = Kind::field, .field = draw.pick(fields), .group = draw.chance(30) ? pickGroup() : u""});
    for (int count = draw.below(4); count > 0; --count) {
        // Sums, averages and medians need numbers, so they get a number column. Counts and the
        // mode take any field, formulas of texts or dates included.
        const bool isNumber = draw.chance(80);
        add({.kind = Kind::total,
            .field = draw.pick(isNumber ? numbers : fields),
            .group = pickGroup(),
            .choice = isNumber ? draw.pick<std::int32_t>({vxSTSum, vxSTSum, vxSTAverage, vxSTMaximum, vxSTDMedian})
                               : draw.pick<std::int32_t>({vxSTCount, vxSTDistinctCount, vxSTDMode})});
    }
    // These operations relate two fields, so part.other is always filled and addPart passes it on
    // instead of the number 2.
    if (draw.chance(15))
        add({.kind = Kind::total,
            .field = draw.pick(numbers),
            .group = pickGroup(),
            .other = draw.pick(numbers),
            .choice = draw.pick<std::int32_t>({vxSTDWeightedAvg, vxSTDCorrelation, vxSTDCovariance})});
    if (draw.chance(15))
        add({.kind = Kind::special,
            .group = pickGroup(),
            .choice = draw.pick<std::int32_t>({vxSVTPageNumber, vxSVTRecordNumber, vxSVTGroupNumber,
                vxSVTTotalPageCount, vxSVTPageNofM, vxSVTPrintDate})});
    if (draw.chance(10))
        add({.kind = Kind::text, .field = draw.pick(fields), .group = pickGroup()});
    if (draw.chance(10))
        add({.kind = Kind::sqlExpression, .field = draw.pick<std::u16string>({u"orders.id * 3", u"1 + 1"})});
    if (draw.chance(10))
        add({.kind = Kind::suppression,
            .field = draw.pick<std::u16string>({u"{orders.id} mod 3 = 0", u"IsNull({orders.city})", u"PageNumber > 1",
                u"OnLastRecord", u"Sum({orders.pieces}) < 900"}),
            .group = pickGroup()});
    if (!groups.empty() && draw.chance(30))
        add({.kind = Kind::share,
            .field = draw.pick(numbers),
            .group = groups.back(),
            .other = groups.size() > 1 && draw.chance(60) ? groups[groups.size() - 2] : u""});
    if (draw.chance(20))
        add({.kind = Kind::runningTotal,
            .field = draw.pick(numbers),
            .group = pickGroup(),
            .other = draw.pick<std::u16string>({u"", u"", u"{orders.paid}", u"{orders.id} > 9"})});
    if (draw.chance(20))
        add({.kind = Kind::crossTab,
            .field = draw.pick(fields),
            .group = pickGroup(),
            .other = draw.chance(60) ? draw.pick(fields) : u""});
    if (draw.chance(15))
        add({.kind = Kind::chart, .field = draw.pick(fields), .choice = vxDetailGraph});
    // Uses the outermost group, and is possible only when there is one.
    if (!groups.empty() && draw.chance(15))
        add({.kind = Kind::chart, .group = groups.front(), .choice = vxGroupGraph});
    if (!groups.empty() && draw.chance(15))
        add({.kind = Kind::topGroups,
            .field = u"{orders.pieces}",
            .group = draw.pick(groups),
            .other = draw.pick<std::u16string>({u"", u"others"}),
            .choice = draw.pick({2, 2, 1, -2, 0})});
    // Selects whole groups by their total, so the text has to name a group that the design really
    // has, with its period.
    if (!groups.empty() && draw.chance(10))
        add({.kind = Kind::groupSelection,
            .field = u"Sum({orders.pieces}, " + asArgument(draw.pick(groups)) + u") > 150"});
    if (draw.chance(15))
        add({.kind = Kind::alert, .field = u"{orders.amount} > 900"});
    // The choice becomes the parameter's default, the least number of pieces that the command lets
    // through.
    if (draw.chance(10))
        add({.kind = Kind::command, .choice = draw.pick({0, 50})});
    if (draw.chance(15))
        add({.kind = Kind::subreport,
            .field =
                draw.pick<std::u16string>({u"{orders.customer}", u"{orders.id}", u"{orders.city}", u"{orders.day}"}),
            .group = groups.empty() ? u"" : groups.front()});
    if (draw.chance(70)) {
        const std::u16string condition = drawCondition(draw, 2);
        const bool isJoined = !isChosen.empty() && draw.chance(60);
        // The parentheses matter: "and" binds before "or", so in "(a) or (b) and c" the parameter
        // would restrict only b.
        add({.kind = Kind::selection, .field = isJoined ? u"(" + condition + u") and " + isChosen : condition});
    }
    // Comes before the sorting by id, which then decides only between records that are equal here.
    // The other way round this one would have nothing left to sort.
    if (draw.chance(40))
        add({.kind = Kind::sorting,
            .field = draw.pick(fields),
            .choice = draw.pick<std::int32_t>({vxAscendingOrder, vxDescendingOrder})});
    add({.kind = Kind::sorting, .field = u"{orders.id}"}); // which leaves no order to chance
    return design;
}
