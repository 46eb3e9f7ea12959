// Reads what the reference shows from the objects themselves: the defaults of their properties, and the names of their
// condition formulas. With NEW_TABLES=1 it writes the two files.
#include "UserLocale.h"
#include "automation/Model.h"
#include "automation/Survey.h"
#include "automation/Tables.h"

#include <regex>

using namespace plat;

namespace {

// Each test fills a new report through makeReport, directly or by readDefaults, and then walks the
// objects that Survey finds in it. The properties to read or put come from the type descriptions,
// as puts with one parameter, so a property added there is covered without a change here.
class Defaults : public HostTest {
protected:
    Defaults() { data.run("create table pictures (picture blob)"); }

    // Two objects of each kind, with different arguments.
    void makeReport()
    {
        // Replaces the report of an earlier call, so that a second reading in the same test starts
        // with new objects too.
        report = application(u"NewReport");
        addTable(u"orders");
        addTable(u"customers");
        addTable(u"pictures");
        const Late columns = report(u"Database")(u"Tables")[1](u"Fields");
        // With place as the last character, the names and formulas of the two rounds differ:
        // formula1 is 1 + 1 and formula2 is 1 + 2. One character is added, so this works for
        // places up to 9.
        for (int place = 1; place <= 2; ++place) {
            const auto name = [&](std::u16string name) { return name + char16_t(u'0' + place); };
            const auto section = [&](const char16_t* code) { return report(u"Sections")[code]; };
            report(u"AddGroup", 0, columns[place], +vxGCAnyValue, +vxAscendingOrder);
            report(u"FormulaFields")(u"Add", name(u"formula"), name(u"1 + "));
            report(u"ParameterFields")(u"Add", name(u"parameter"), +(place == 1 ? vxNumberField : vxStringField));
            report(u"SQLExpressionFields")(u"Add", name(u"expression"), name(u"1 + "));
            const Late total = report(u"RunningTotalFields")(u"Add", name(u"total"));
            total(u"SetSummarizedField", columns[place]);
            report(u"ReportAlerts")(u"Add", name(u"alert"), u"", true, name(u"{orders.id} = "));
            const int left = place * 1000;
            section(u"D")(u"AddFieldObject", columns[place], left, 0);
            section(u"D")(u"AddFieldObject", u"{customers.name}", left + 300, 0);
            section(u"PF")(u"AddSpecialVarFieldObject", +vxSVTPrintDate, left, 0);
            section(u"PF")(u"AddSpecialVarFieldObject", +vxSVTPrintTime, left + 300, 0);
            section(u"GF1")(u"AddSummaryFieldObject", columns[3], +vxSTSum, left, 0);
            section(u"PH")(u"AddTextObject", name(u"Order "), left, 0)(u"FieldElements")(u"Add", 3, u"{orders.id}");
            section(u"RH")(u"AddPictureObject", text(PICTURE), left, 0);
            section(u"D")(u"AddBlobFieldObject", u"{pictures.picture}", left, 600);
            section(u"RF")(u"AddLineObject", left, 300, left + 900, 300);
            section(u"RF")(u"AddBoxObject", left, 10, left + 900, 100);
            const Late crossTab = section(u"RF")(u"AddCrossTabObject", left, 400);
            crossTab(u"RowGroups")(u"Add", columns[place]);
            crossTab(u"ColumnGroups")(u"Add", u"{customers.name}");
            crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
            const Late chart = section(u"RH")(u"AddGraphObject", +vxDetailGraph, left, 0);
            chart(u"ConditionFields")(u"Add", columns[place]);
            chart(u"SummaryFields")(u"Add", u"{orders.amount}");
            section(u"RF")(u"AddSubreportObject", name(u"Part "), left, 800);
        }
    }

    // Writes a value as the table shows it, by the declared type of the put's parameter and not by
    // the type of the value that came back.
    static std::string describe(const TypeReference& type, const Late& value)
    {
        if (type.type == vt::userDefined) {
            // An enumeration value becomes the name of the first constant with its number. A
            // number without a constant falls through to the last line and is written as it is.
            for (const ConstantDescription& constant : type.referred->constants) {
                if (constant.value == value.number())
                    return utf8(constant.name);
            }
        }
        if (type.type == vt::boolean)
            return value.isTrue() ? "true" : "false";
        if (type.type == vt::ui4 && value.string() == "4294967295")
            return "0xFFFFFFFF";
        return type.type == vt::bstr ? '"' + value.string() + '"' : value.string();
    }

    // The value of each property that a host can put, if all objects have the same.
    std::map<std::string, std::string> readDefaults()
    {
        // Positions come from the arguments in makeReport, such as lefts of 1000 and 2000, so they
        // would tell about this test and not about defaults. A name listed here is left out of
        // each type that has it.
        static const std::set<std::u16string_view> leftOut = {u"Name", u"Left", u"Top", u"Right", u"Bottom", u"Width",
            u"Height", u"PrintDate", u"DataTitle", u"YAxisTitle"};
        makeReport();
        // Collects the distinct values of a property over the objects of a type: {0} gives the
        // default 0, while {0, 1} gives no row.
        std::map<std::string, std::set<std::string>> values;
        std::deque<Survey::Object> objects = Survey(report).objects;
        const Late options = report(u"ExportOptions");
        objects.push_back({"", options, &typeOf(options)});
        for (const Survey::Object& object : objects) {
            for (const FunctionDescription& member : object.type->functions) {
                // A put with two parameters, such as ConditionFormula, takes an argument besides
                // the value and so has no single default.
                if (member.kind != CallKind::put || member.parameters.size() != 1 || leftOut.contains(member.name))
                    continue;
                // A property that one object can't read doesn't count against the others: the
                // failed get adds no value, and the default is what the remaining objects agree
                // on.
                const Late::Outcome outcome = object.late.invoke(member.name, CallKind::get, {});
                const std::string key = utf8(object.type->name) + "." + utf8(member.name);
                if (!failed(outcome.result) && outcome.value.getType() != vt::dispatch
                    && outcome.value.getType() != vt::empty)
                    values[key].insert(describe(member.parameters[0].type, outcome.value));
            }
        }
        std::map<std::string, std::string> defaults;
        for (const auto& [key, found] : values) {
            if (found.size() == 1)
                defaults[key] = *found.begin();
        }
        return defaults;
    }
};

TEST_F(Defaults, areThoseOfTheReference)
{
    const std::map<std::string, std::string> defaults = readDefaults();
    // Set between the two readings, so that the maps differ where a value depends on the locale.
    const UserLocale german("de_DE");
    std::map<std::string, std::string> others = readDefaults();
    std::vector<std::string> rows;
    // A property can be missing from the second map, if its objects have different values under
    // the other locale. operator[] then adds an empty text, and the row says that the value
    // follows the user's locale.
    for (const auto& [key, value] : defaults)
        rows.push_back(key + " " + (others[key] == value ? value : "as in the user's locale"));
    compareTable("defaults.txt", "The values of properties in new objects, if all have the same.", rows);
}

// The members that the reference calls refused while pages are formatted.
std::set<std::string> readRefusedMembers()
{
    // Group 1 is the name, and group 2 the remark in parentheses without the closing one: a quoted
    // Font followed by (no put) gives Font and " (no put".
    const std::regex namePattern("`(\\w+)`( \\([^)]*)?"); // with what differs from the other interface
    std::set<std::string> members;
    std::vector<std::pair<std::string, std::string>> alike; // members, and those of other interfaces that describe them
    std::vector<std::pair<std::string, std::string>> whole; // interfaces, and those whose members they have
    std::set<std::string> others; // members that differ there or are missing
    std::string type;
    std::ifstream reference(TABLES "/../docs/object-model.md");
    for (std::string line; std::getline(reference, line);) {
        if (line.starts_with("### "))
            type = line.substr(4);
        constexpr std::string_view remarks[] = {" put if ", "Refused while"};
        auto isThere = [&](std::string_view remark) { return line.find(remark) != line.npos; };
        if (line.starts_with("| `") && std::ranges::any_of(remarks, isThere)) {
            const std::string name = line.substr(3, line.find('`', 3) - 3);
            members.insert(name.find('.') == name.npos ? type + "." + name : name);
        }
        if (!line.starts_with("As in ["))
            continue;
        const std::string other = line.substr(7, line.find(']') - 7);
        const std::size_t with = std::min(line.find(", with "), line.size());
        const bool isWhole = line.find(": all") != line.npos; // but the names before "with"
        for (std::sregex_iterator found(line.begin(), line.end(), namePattern), end; found != end; ++found) {
            const std::string name = "." + found->str(1);
            const std::string difference = found->str(2);
            // In a line that takes over all but A, with B (no put), A stands before the "with" and
            // is missing, while B stands behind it and differs.
            const bool isMissing = isWhole && static_cast<std::size_t>(found->position()) < with;
            // Three cases: a remark with "put if" makes the member refused by itself, a name
            // without a remark about puts follows the other interface, and another such remark, or
            // a missing member, adds nothing.
            if (difference.find(" put if ") != difference.npos)
                members.insert(type + name);
            else if (!isMissing && difference.find(" put") == difference.npos)
                alike.emplace_back(type + name, other + name);
            others.insert(type + name);
        }
        if (isWhole)
            whole.emplace_back(type, other);
    }
    // Whole interfaces come before the single members below, because those may refer to a member
    // that is added only here.
    for (const auto& [type, other] : whole) {
        for (const std::string& member : std::set(members)) {
            // The dot keeps IField from matching members of IFieldObject. For IFieldObject.Width
            // the rest is .Width, which is then put behind the name of the describing type's
            // counterpart, unless that one's own line mentions it.
            const bool isShared =
                member.starts_with(other + ".") && !others.contains(type + member.substr(other.size()));
            if (isShared)
                members.insert(type + member.substr(other.size()));
        }
    }
    for (const auto& [member, other] : alike) {
        if (members.contains(other))
            members.insert(member);
    }
    return members;
}

// Puts another value into each property.
struct PutResults {
    explicit PutResults(const std::deque<Survey::Object>& objects)
    {
        for (const Survey::Object& object : objects) {
            for (const FunctionDescription& member : object.type->functions) {
                if (member.kind != CallKind::put || member.parameters.size() != 1)
                    continue;
                const Variant now = object.late.invoke(member.name, CallKind::get, {}).value;
                const bool isOne = now.getType() < vt::bstr && Late(now).string() == "1";
                // Picks a value that differs from the present one, since putting the same value
                // might change nothing: "x" becomes "y", other strings "x", true becomes false,
                // and a 1 of the types numbered below bstr becomes 2.
                const Variant other = now.getType() == vt::bstr ? Variant(Late(now).string() == "x" ? u"y" : u"x")
                    : now.getType() == vt::boolean              ? Variant(!Late(now).isTrue())
                                                                : Variant(isOne ? 2 : 1);
                const HResult result = object.late.invoke(member.name, CallKind::put, {other}).result;
                // Other errors, such as for a value that doesn't fit, say nothing about
                // formatting, so the member goes into neither set.
                if (result == plat::E_ACCESSDENIED || !failed(result))
                    (failed(result) ? refused : allowed).insert(utf8(object.type->name) + "." + utf8(member.name));
            }
        }
    }

    // A member can be in both sets, if one object of its type refuses the put and another accepts
    // it.
    std::set<std::string> refused;
    std::set<std::string> allowed;
};

TEST_F(Defaults, refusedMembersAreThoseOfTheReference)
{
    makeReport();
    const std::deque<Survey::Object> objects = Survey(report).objects;
    std::optional<PutResults> whileFormatting;
    {
        // The puts run inside the formatting of a page, and emplace replaces the results of an
        // earlier page. The block ends the life of the event before the second round of puts.
        const ReportEvent event(
            report, IReportEvent::BeforeFormatPage, [&](auto&) { whileFormatting.emplace(objects); });
        (void)countPages();
    }
    ASSERT_TRUE(whileFormatting);
    const PutResults afterwards(objects); // what is still refused has other reasons

    const std::set<std::string> documented = readRefusedMembers();
    std::set<std::string> missing;
    for (const std::string& member : whileFormatting->refused) {
        if (!documented.contains(member) && !afterwards.refused.contains(member))
            missing.insert(member);
    }
    EXPECT_THAT(missing, testing::IsEmpty()) << "the reference doesn't say that they are refused";
    std::set<std::string> wrong;
    std::ranges::set_intersection(whileFormatting->allowed, documented, std::inserter(wrong, wrong.end()));
    EXPECT_THAT(wrong, testing::IsEmpty()) << "the reference says that they are refused";
}

TEST_F(Defaults, conditionFormulasAreThoseOfTheReference)
{
    makeReport();
    std::map<std::pair<int, std::string>, std::set<std::string>> interfaces; // by the condition's number and name
    for (const Survey::Object& object : Survey(report).objects) {
        // The put with the name "-" is there for its error message, which gives the names after
        // the last colon. Without a colon, npos + 1 is 0 and the whole text is read.
        const std::string refusal = object.late.invoke(u"ConditionFormula", CallKind::put, {u"-", u""}).error;
        std::istringstream names(refusal.substr(refusal.find_last_of(':') + 1)); // which lists all that there are
        for (std::string name; names >> name;) {
            name = name.substr(0, name.find_first_of(",."));
            // Each condition gets a formula with its own name, so a get by number tells which name
            // the number belongs to, even while the formulas of earlier names are still set.
            const std::string formula = "'" + name + "'";
            (void)object.late.invoke(u"ConditionFormula", CallKind::put, {text(name), text(formula)});
            for (int number = 0; number < 240; ++number) {
                const Late::Outcome found = object.late.invoke(u"ConditionFormula", CallKind::get, {number});
                if (!failed(found.result) && Late(found.value).string() == formula)
                    interfaces[{number, name}].insert(utf8(object.type->name));
            }
        }
    }
    std::vector<std::string> rows;
    for (const auto& [condition, types] : interfaces) {
        rows.push_back(std::to_string(condition.first) + " " + condition.second);
        for (const std::string& type : types)
            rows.back() += " " + type;
    }
    compareTable(
        "conditions.txt", "The number and the name of each condition formula, and the objects that have it.", rows);
}

} // namespace
