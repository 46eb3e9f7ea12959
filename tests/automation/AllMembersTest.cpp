// Walks the rows of the interface tables on a report that has one object of every kind.
#include "automation/Model.h"
#include "automation/Survey.h"

#include <random>

using namespace plat;

namespace {

// Callers take these facts before and after a call and compare the two lists, which shows whether
// a refused call left a trace in the object.
std::vector<std::string> factsOf(const Late& object) { return Survey(object, 1).facts; }

} // namespace

// The constructor fills the report, and the tests then survey it and call members by the rows of
// each object's type table. A new kind of object has to be added in the constructor, since a type
// that the survey doesn't meet isn't called.
class AllMembers : public ModelTest {
protected:
    AllMembers()
    {
        addFormula(u"twice", u"{orders.amount} * 2");
        addParameter(u"least", vxNumberField)(u"SetCurrentValue", 5.0);
        addParameter(u"word", vxStringField)(u"AddDefaultValue", u"one");
        report.put(u"RecordSelectionFormula", u"{orders.amount} > {?least}");
        report(u"SQLExpressionFields")(u"Add", u"next", u"1 + 1");
        report(u"RunningTotalFields")(u"Add", u"total")(u"SetSummarizedField", u"{orders.amount}");
        report(u"RecordSortFields")(u"Add", column(3), +vxDescendingOrder);
        report(u"ReportAlerts")(u"Add", u"large", u"Large!", true, u"{orders.amount} > 50");

        // Field objects come after the formula and the running total that they show, because a
        // field of an unknown name is refused.
        putFormula(addField(u"{@twice}"), u"Suppress", u"{orders.id} = 9");
        addField(u"{#total}");
        putFormula(details(), +vxSectionAreaBackgroundColorConditionFormulaType, u"255");
        section(u"GH")(u"AddFieldObject", report(u"GroupNameFields")[1], 0, 0);
        section(u"GF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
        section(u"PF")(u"AddSpecialVarFieldObject", +vxSVTPageNofM, 0, 0);
        section(u"RF")(u"AddUnboundFieldObject", +vxDateField, 0, 0);
        section(u"PH")(u"AddTextObject", u"Order ", 0, 0)(u"FieldElements")(u"Add", 7, u"{orders.id}");
        section(u"RH")(u"AddPictureObject", text(PICTURE), 0, 0);
        section(u"RF")(u"AddLineObject", 10, 300, 900, 300);
        section(u"GH")(u"AddBoxObject", 10, 10, 900, 100, u"GF");
        const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 400);
        crossTab.put(u"KeepTogether", false); // loading turns it off
        addFormula(u"day", u"Date(2026, 1, {orders.id})");
        crossTab(u"RowGroups")(u"Add", u"{@day}");
        crossTab(u"ColumnGroups")(u"Add", u"{@twice}");
        crossTab(u"SummaryFields")(u"Add", u"{orders.id}");
        area(u"D")(u"Sections")(u"Add");
        addSubreport()(u"Links")(u"Add", u"{orders.customer}", u"{customers.id}");
    }

    // Visits the members of one object of each type. Reports have tests of their own.
    void forEachMember(const Survey& survey, const std::function<void(const Late&, const FunctionDescription&)>& visit)
    {
        // A type in this set counts as visited, so reports and fonts are passed over from the
        // start. For another type insert() succeeds once: of two text objects, only the first is
        // visited.
        std::set<const TypeDescription*> seen = {&types::IReport, &types::IFontDisp};
        for (const Survey::Object& object : survey.objects) {
            if (!seen.insert(object.type).second)
                continue;
            for (const FunctionDescription& member : object.type->functions) {
                SCOPED_TRACE(utf8(object.type->name) + "." + utf8(member.name) + " of " + object.path);
                visit(object.late, member);
            }
        }
    }

    using Chooser = std::function<Variant(const TypeReference&)>;
    // Parameters by value get what the chooser gives. Those by reference get a local variable of a
    // fitting type, and what the member writes there is dropped on return, so callers judge by the
    // outcome alone.
    static Late::Outcome call(const Late& object, const FunctionDescription& member, const Chooser& choose)
    {
        // The arguments refer to these elements, which must stay in place while more are added. A
        // vector would move them as it grows; a deque doesn't.
        std::deque<Variant> changed;
        std::int32_t number = 0;
        VariantBool flag;
        Bstr message;
        std::vector<Variant> arguments;
        for (const auto& [name, type, isOptional, isReference] : member.parameters) {
            if (!isReference)
                arguments.push_back(choose(type));
            else if (type.type == vt::variant)
                arguments.push_back(Variant::reference(changed.emplace_back()));
            else if (type.type == vt::boolean)
                arguments.push_back(Variant::reference(flag));
            else
                arguments.push_back(type.type == vt::bstr ? Variant::reference(message) : Variant::reference(number));
        }
        return object.invoke(member.name, member.kind, arguments);
    }
    static HResult callWithSamples(const Late& object, const FunctionDescription& member)
    {
        // The last sample stands for its type, so the list of samples must not be empty.
        return call(object, member, [](const TypeReference& type) { return samplesOf(type).back(); }).result;
    }

    void expectSameAfterReopening()
    {
        const std::vector<std::string> before = Survey(report).facts;
        reopen();
        EXPECT_THAT(differences(before, Survey(report).facts), testing::IsEmpty());
    }
};

TEST_F(AllMembers, theReportIsTheSameAfterRunningSavingAndOpening)
{
    // The run comes first, so that saving has to cope with whatever a run leaves in the report.
    EXPECT_EQ(countPages(), 1);
    expectSameAfterReopening();
}

TEST_F(AllMembers, aPutIsReadBackAndSavedOrElseChangesNothing)
{
    // These may read back as something other than what was put, so the comparison is skipped for
    // them. A failed put must still change nothing, and the value that they end with must still
    // survive reopening.
    const std::set<std::u16string_view> adjusted = {u"Height", u"HyperlinkType", u"HorAlignment",
        u"DateWindowsDefaultType", u"EnableShowDescriptionOnly", u"EnableSortBasedOnDesc"};
    forEachMember(Survey(report), [&](const Late& object, const FunctionDescription& member) {
        // Puts that also take an index have more than one parameter and are left out, since the
        // get below passes no arguments.
        if (member.kind != CallKind::put || member.parameters.size() != 1)
            return;
        for (const Late sample : samplesOf(member.parameters[0].type)) {
            // Taken anew for each sample, because an accepted one has already changed the object.
            const std::vector<std::string> before = factsOf(object);
            const Late::Outcome outcome = object.invoke(member.name, member.kind, {sample});
            if (failed(outcome.result)) {
                EXPECT_THAT(differences(before, factsOf(object)), testing::IsEmpty());
                // The upper half of 0x80040200 is 0x8004, the interface's own range of errors,
                // which needs a text. E_INVALIDARG, 0x80070057, gives 0x8007 and may come without
                // one. The cast keeps the shift from filling the top with sign bits.
                const bool isMessage = static_cast<std::uint32_t>(outcome.result) >> 16 == 0x8004;
                EXPECT_TRUE(!isMessage || !outcome.error.empty());
            } else if (!adjusted.contains(member.name) && !sample.isMissing()) {
                const Late::Outcome read = object.invoke(member.name, CallKind::get, {});
                EXPECT_EQ(Late(read.value).string(), sample.string());
            }
        }
    });
    // The footer got an unbound field, a line and the cross-tab in that order, hence index 3. The
    // samples may have turned on what loading doesn't keep, so it is turned off before the facts
    // are compared.
    section(u"RF")(u"ReportObjects")[3].put(u"KeepTogether", false); // loading turns it off for a cross-tab
    report(u"ParameterFields")[1].put(u"EnableNullValue", false); // loading keeps it for procedures only
    report(u"ParameterFields")[1].put(u"EnableMultipleValues", false); // the selection compares it with one number
    expectSameAfterReopening();
}

TEST_F(AllMembers, argumentsOfAWrongTypeChangeNothing)
{
    // This one survey gives both the objects to visit and the facts to compare at the end. A
    // change would therefore show up, but without the name of the member that made it.
    const Survey before(report);
    forEachMember(before, [&](const Late& object, const FunctionDescription& member) {
        if (!member.parameters.empty() && !member.parameters[0].isOptional && !member.parameters[0].isReference) {
            EXPECT_TRUE(failed(call(object, member, [&](const TypeReference&) { return application; }).result));
        }
    });
    EXPECT_THAT(differences(before.facts, Survey(report).facts), testing::IsEmpty());
}

TEST_F(AllMembers, aFailureSaysWhyInItsOwnWords)
{
    const Ref<IApplication> typed = application.as<IApplication>();
    forEachMember(Survey(report), [&](const Late& object, const FunctionDescription& member) {
        // Three rounds reach up to three samples of a type. The remainder wraps shorter lists:
        // with two samples, choice 2 takes the first again.
        for (const std::size_t choice : {0, 1, 2}) {
            Ref<IReport> none;
            // This puts a known text in place before each call. A member that fails without
            // setting its own would hand out this one, and the check below would find "earlier" in
            // it.
            EXPECT_TRUE(failed(typed->OpenReport(u"/earlier.rpt", {}, none))); // and leaves its text
            const Late::Outcome outcome = call(object, member, [&](const TypeReference& type) {
                const std::vector<Variant> samples = samplesOf(type);
                return samples[choice % samples.size()];
            });
            if (failed(outcome.result)) {
                EXPECT_THAT(
                    outcome.error, testing::AllOf(testing::Ne(""), testing::Not(testing::HasSubstr("earlier"))));
            }
        }
    });
}

TEST_F(AllMembers, whatBelongedToADeletedSubreportRefusesEverything)
{
    const Late objects = section(u"GF")(u"ReportObjects");
    // Counting down matters, because a deletion renumbers the objects behind it: after deleting 2
    // of 3, the old 3 is 2 and would be skipped.
    for (int i = objects(u"Count").number(); i > 0; --i) {
        if (objects[i](u"Kind").number() == vxSubreportObject) // it can't have any itself
            section(u"GF")(u"DeleteObject", i);
    }
    reopen();
    const Late imported = details()(u"ImportSubreport", text(path), 0, 0);
    // The survey must come before the deletion. It keeps hold of the objects, which can no longer
    // be reached through the report afterwards.
    const Survey survey(imported);
    details()(u"DeleteObject", imported);
    forEachMember(survey, [&](const Late& object, const FunctionDescription& member) {
        // These answer without needing the subreport. Everything else, gets included, must give
        // E_POINTER.
        const bool isAlwaysThere = member.name == u"_NewEnum"
            || (member.name == u"Kind" && object.as<IGroupNameFieldDefinition>())
            || (member.name == u"Count" && object.as<IObjectSummaryFieldDefinitions>());
        EXPECT_EQ(callWithSamples(object, member), isAlwaysThere ? S_OK : E_POINTER);
    });
}

// Some members compare first, and accept the present value.
TEST_F(AllMembers, aRunningReportRefusesChanges)
{
    const std::set<std::u16string_view> allowed = {u"ConditionFormula", u"Prompt", u"Check", u"SetUnboundFieldSource"};
    const Survey survey(report);
    int refusals = 0;
    const ReportEvent event(report, IReportEvent::AfterFormatPage, [&](auto&) {
        forEachMember(survey, [&](const Late& object, const FunctionDescription& member) {
            if (member.kind == CallKind::get || allowed.contains(member.name))
                return;
            const std::vector<std::string> before = factsOf(object);
            // Only refusals for lack of access are counted. Another result is accepted too, as
            // long as the facts stay the same.
            refusals += callWithSamples(object, member) == E_ACCESSDENIED;
            EXPECT_THAT(differences(before, factsOf(object)), testing::IsEmpty());
        });
    });
    countPages();
    // Without a lower bound the test would also pass if the event never fired.
    EXPECT_GT(refusals, 200);
}

class RandomCalls : public AllMembers, public testing::WithParamInterface<int> { };

TEST_P(RandomCalls, leaveAReportThatSavesAndOpens)
{
    // The seed fixes the sequence of numbers, so a failing run can be repeated by its parameter.
    std::mt19937 random(GetParam());
    // Returns a copy, so that picks from a temporary list stay valid. The list must not be empty,
    // since its size is the divisor.
    auto pick = [&](const auto& all) { return all[random() % all.size()]; };
    std::deque<Survey::Object> objects = Survey(report).objects;
    const std::vector<Variant> names = {u"{orders.amount}", u"{orders.id} > 2", u"{@twice}", u"{?word}", u"{#total}",
        u"Sum ({orders.amount}, {orders.customer})", u"twice", u"total", u"GF", u"Db"};
    // The 1 is there three times, so 3 of 11 draws give an index that often exists and calls get
    // past the first check.
    const std::vector<Variant> numbers = {-1, 0, 1, 1, 1, 2, 3, 60, 5000, INT32_MAX, INT32_MIN};
    auto choose = [&](const TypeReference& type) -> Variant {
        // A variant first draws which type it will hold. If it draws variant again, it falls
        // through to the samples of the declared type.
        switch (
            type.type == vt::variant ? pick(std::vector {vt::i4, vt::bstr, vt::dispatch, vt::variant}) : type.type) {
        case vt::i2:
        case vt::i4:
            return pick(numbers);
        case vt::bstr:
            return pick(names);
        case vt::dispatch:
        case vt::pointer:
            return pick(objects).late;
        default:
            return pick(samplesOf(type));
        }
    };

    for (int step = 0; step < 6000; ++step) {
        const Survey::Object object = pick(objects);
        const FunctionDescription member = pick(object.type->functions);
        // Of the report's own members only those that handle groups are called. A skipped draw
        // still uses up a step, so fewer than 6000 calls are made.
        if (object.type == &types::IReport && !member.name.ends_with(u"Group") && member.name != u"SwapGroups")
            continue;
        const Late::Outcome outcome = call(object.late, member, choose);
        // Random arguments may well be refused, so a failure is fine here unless it is
        // E_UNEXPECTED.
        EXPECT_NE(outcome.result, E_UNEXPECTED) << utf8(member.name);
        // What a method returns joins the pool, so later steps can call it or pass it on, even
        // after its owner has been deleted.
        if (const Late made = outcome.value; made.object() && member.kind == CallKind::method)
            objects.push_back({"", made, &typeOf(made)});
    }
    report.put(u"EnableParameterPrompting", false);
    (void)report.tryCall(u"ReadRecords"); // formulas may have faults by now
    reopen();
}

// The end is excluded: seeds 0 to 7, eight runs.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomCalls, testing::Range(0, 8));
