// Tests hosts that delete objects, run the report and call every member while they handle an event.
#include "faults/Examples.h"
#include "interfaces/Types.h"
#include "messages/document.h"
#include "platform/com/TypeInfo.h"

#include <ranges>

namespace {

// --- What a handler does. The engine may refuse any of it.

Late tryGet(const Late& object, std::u16string_view member, const std::vector<Variant>& arguments = {})
{
    // Both kinds are allowed, so a caller needn't know whether the member is a method or a getter.
    // The status of the call is dropped.
    return object.invoke(member, CallKind::method | CallKind::get, arguments).value;
}

std::int32_t tryCount(const Late& collection)
{
    const Late count = tryGet(collection, u"Count");
    return count.isMissing() ? 0 : count.number();
}

void deleteItems(const Late& collection)
{
    // Counts down, so that a deletion doesn't shift the positions still to come. Each position is
    // tried once, and a refusal doesn't end the loop.
    for (std::int32_t position = tryCount(collection); position > 0; --position)
        (void)collection.tryCall(u"Delete", position);
}

void deleteObjects(const Late& report)
{
    const Late sections = tryGet(report, u"Sections");
    for (std::int32_t position = tryCount(sections); position > 0; --position) {
        const Late section = tryGet(sections, u"Item", {position});
        for (std::int32_t object = tryCount(tryGet(section, u"ReportObjects")); object > 0; --object)
            (void)section.tryCall(u"DeleteObject", object);
    }
}

// An area keeps its last section, so each gets a new one first.
void deleteSections(const Late& report)
{
    const Late areas = tryGet(report, u"Areas");
    for (std::int32_t position = tryCount(areas); position > 0; --position) {
        const Late sections = tryGet(tryGet(areas, u"Item", {position}), u"Sections");
        (void)sections.tryCall(u"Add", 0);
        deleteItems(sections);
    }
}

void deleteEverything(const Late& report)
{
    deleteObjects(report);
    deleteSections(report);
    // The next group moves up to number 1 after each deletion. The loop ends with the first
    // refusal, which the engine must give at the latest when no group is left.
    while (!failed(report.tryCall(u"DeleteGroup", 1))) { }
    for (const char16_t* name : {u"ReportAlerts", u"GroupSortFields", u"RecordSortFields", u"RunningTotalFields",
             u"SummaryFields", u"FormulaFields", u"SQLExpressionFields", u"ParameterFields"})
        deleteItems(tryGet(report, name));
    deleteItems(tryGet(tryGet(report, u"Database"), u"Tables"));
}

void runAgain(const Late& report)
{
    (void)report.tryCall(u"DiscardSavedData");
    tryGet(tryGet(report, u"PrintingStatus"), u"NumberOfPages");
    (void)report.tryCall(u"DiscardSavedData");
}

// Begins with the subreports, which come last in the list.
void destroy(const std::vector<Late>& reports)
{
    for (const Late& report : reports | std::views::reverse) {
        deleteEverything(report);
        runAgain(report);
    }
}

// --- The calls that raise the events

// One call of a member, on the object that a path of getters leads to.
struct Call {
    using Step = std::pair<std::u16string_view, std::vector<Variant>>;

    // Finds the object and the arguments, and returns the function that makes the call.
    std::function<void()> prepare(const Late& report) const;
    std::string describe() const
    {
        // For example "Areas.Item 2.Sections.Add, variation 0". Of a getter's arguments, just the
        // first is shown.
        std::string description;
        for (const auto& [getter, given] : path)
            description += KTString(getter).toUtf8() + (given.empty() ? "" : " " + Late(given[0]).string()) + ".";
        return description + KTString(member->name).toUtf8() + ", variation " + std::to_string(variation);
    }

    std::vector<Step> path;
    std::size_t objectNumber = 0; // the same for calls with the same path
    // Points into the type descriptions that CallFinder reads. It owns nothing, and they must live
    // as long as the call.
    const plat::FunctionDescription* member = nullptr;
    int variation = 0; // of the arguments
};

// Makes an argument that the member is likely to accept, and that changes something.
Variant guessArgument(const plat::ParameterDescription& parameter, const Late& report, int variation)
{
    // Variation 0 gives the name of the first column of the first table, while 1 and 2 give the
    // second and the third column as objects.
    const bool isField = parameter.name.find(u"Field") != std::u16string_view::npos;
    if (isField || parameter.type.type == plat::vt::dispatch || parameter.type.type == plat::vt::pointer) {
        const Late table = tryGet(report(u"Database")(u"Tables"), u"Item", {1});
        const Late column = tryGet(tryGet(table, u"Fields"), u"Item", {variation + 1});
        return variation == 0 ? tryGet(column, u"Name") : column;
    }
    // Stands after the test for fields, so an optional field still gets a value.
    if (parameter.isOptional)
        return Variant::missing();
    if (parameter.type.type == plat::vt::bstr)
        return variation == 0 ? Variant(u"Word") : Variant(u"true");
    if (parameter.type.type == plat::vt::boolean)
        return variation == 0;
    // The variation is the index here, so it must be below 3: this array and
    // CallFinder::variations have to change together.
    constexpr std::int32_t numbers[] = {1, 0, 5000};
    return numbers[variation];
}

// Looks everything up at once, so that the returned function makes nothing but the call itself.
// That function keeps a pointer to this Call, which must therefore outlive it.
std::function<void()> Call::prepare(const Late& report) const
{
    Late object = report;
    for (const auto& [getter, given] : path)
        object = tryGet(object, getter, given);
    std::vector<Variant> arguments;
    for (const plat::ParameterDescription& parameter : member->parameters)
        arguments.push_back(guessArgument(parameter, report, variation));
    return [this, object, arguments] { object.invoke(member->name, member->kind, arguments); };
}

// Lists the calls for each kind of object in a report, and for each kind in its subreports.
class CallFinder {
public:
    explicit CallFinder(const Late& report) { visit(report, {}, false); }

    std::vector<Call> calls;

private:
    static constexpr int variations = 3;

    // These lead out of the report, or to the disk, a printer or a server.
    static bool isLeftOut(std::u16string_view name)
    {
        return std::ranges::any_of(std::initializer_list<std::u16string_view> {u"Parent", u"Application", u"_NewEnum",
                                       u"PageEngine", u"ExportOptions", u"Save", u"PrintOut", u"Export", u"LogO"},
            [&](std::u16string_view start) { return name.starts_with(start); });
    }

    // Goes depth-first through whatever the getters lead to. A value that isn't an object, or that
    // has no type information, ends the branch.
    void visit(const Late& object, const std::vector<Call::Step>& path, bool isInSubreport)
    {
        Ref<plat::ITypeInfo> type;
        plat::TypeAttributes attributes;
        if (!object.object() || failed(object.object()->getTypeInfo(type)) || failed(type->getAttributes(attributes)))
            return;
        // A type counts once in the main report and once in subreports, since the flag is part of
        // the key.
        const bool isNew = m_seen.emplace(attributes.name.view(), isInSubreport).second;
        // The size is read before the recursion enlarges the set. Calls are recorded for new kinds
        // alone, so each of these has a number of its own, beginning with 1.
        const std::size_t objectNumber = m_seen.size();
        const bool holdsObjects = object.as<ISections>() || object.as<ISection>() || object.as<IReportObjects>();
        // Sections and their objects are visited again even if their kind is known, because
        // another section may hold a kind of object that hasn't been met. The depth limit applies
        // to these repeated visits and stops circles among them.
        if (!isNew && (!holdsObjects || path.size() > maxDepth))
            return;
        auto follow = [&](std::u16string_view getter, std::vector<Variant> given) {
            std::vector<Call::Step> longer = path;
            longer.emplace_back(getter, given);
            visit(tryGet(object, getter, given), longer, isInSubreport || getter == u"OpenSubreport");
        };
        for (const plat::FunctionDescription& member : getMembers(attributes.id)) {
            if (isLeftOut(member.name))
                continue;
            if (member.name == u"Item" && member.kind == CallKind::get) {
                for (std::int32_t position = 1, count = tryCount(object); position <= count; ++position)
                    follow(member.name, {position});
            } else if (member.parameters.empty() && (member.kind == CallKind::get || member.name == u"OpenSubreport")) {
                if (isNew || member.name == u"ReportObjects")
                    follow(member.name, {});
            }
            // A member without parameters is listed once, one with parameters three times, for
            // variations 0 to 2.
            for (int variation = 0; isNew && variation < (member.parameters.empty() ? 1 : variations); ++variation)
                calls.push_back({path, objectNumber, &member, variation});
        }
    }

    static std::span<const plat::FunctionDescription> getMembers(const plat::Guid& id)
    {
        const plat::TypeDescription* type = plat::findType(interfaces::getTypes(), id);
        return type ? type->functions : std::span<const plat::FunctionDescription>();
    }

    static constexpr std::size_t maxDepth = 12;
    std::set<std::pair<std::u16string, bool>> m_seen;
};

// Makes all calls on the same object as the given one, and a sample of the others that differs from call to call.
void makeRelatedCalls(std::span<const Call> calls, const Call& given, const Late& report)
{
    constexpr std::ptrdiff_t stride = 41;
    for (const Call& call : calls) {
        // `given` must be an element of `calls`, since the distance of the two addresses serves as
        // a difference of indices. With the given call at 100, the sample includes 18, 59, 141 and
        // 182.
        if (call.objectNumber == given.objectNumber || (&call - &given) % stride == 0)
            call.prepare(report)();
    }
}

// Whatever a handler has done to a report, it must still run without a crash, be saved and open again.
void expectSound(const OpenReport& opened)
{
    // The result is ignored, because the report may have lost what it needs to run. It's enough
    // that the call returns.
    tryGet(opened.report(u"PrintingStatus"), u"NumberOfPages");
    if (opened.write(asSaved) == resultOf(codes::savedDataIncomplete)) // the report no longer runs
        opened.report(u"DiscardSavedData");
    ASSERT_EQ(opened.write(asSaved), plat::S_OK);
    EXPECT_EQ(opened.application.tryCall(u"OpenReport", text(opened.folder / asSaved.file)), plat::S_OK);
}

class Listener : public ExampleTest { };
class Handler : public HostTest { };

} // namespace

TEST_P(Listener, mayDoMischiefAtEachChangeOfAnyCall)
{
    // The report that is searched lives just for this line. The calls can be made on a later copy,
    // as their paths hold getters and positions instead of objects.
    const std::vector<Call> calls = CallFinder(OpenReport(path).report).calls;
    ASSERT_GT(calls.size(), 1000U);
    const std::vector<int> chosen = choosePoints(static_cast<int>(calls.size()), 30);
    int changes = 0;
    for (int number : chosen) {
        const Call& call = calls[static_cast<std::size_t>(number - 1)];
        SCOPED_TRACE(call.describe());
        const OpenReport opened(path);
        // The subreports are opened and the call is prepared before there's a listener, so that
        // the changes it hears come from the call.
        const std::vector<Late> reports = opened.getWithSubreports();
        const std::function<void()> invoke = call.prepare(opened.report);
        const int changesBefore = changes;
        {
            bool isBusy = false;
            const ChangeListener listener(opened.report, [&] {
                // Destroying can raise changes as well. They return here, or the handler would
                // call itself again and again.
                if (std::exchange(isBusy, true))
                    return;
                destroy(reports);
                // True for the first change of this call alone, as the count only grows
                // afterwards. The related calls meet what `destroy` has left of the report.
                if (changes++ == changesBefore)
                    makeRelatedCalls(calls, call, opened.report);
                isBusy = false;
            });
            invoke();
        }
        if (changes > changesBefore)
            expectSound(opened);
    }
    EXPECT_GT(changes, 0);
    std::printf("             %zu of %zu calls tried, with %d changes\n", chosen.size(), calls.size(), changes);
}

TEST_P(Listener, cannotDeleteAnythingDuringARun)
{
    const Files right = OpenReport(path).produce();
    const OpenReport opened(path);
    const std::vector<Late> reports = opened.getWithSubreports();
    int count = 0;
    const EveryEvent events(opened, [&] {
        // Usually only events 25, 50, 75 and so on try the deletions; a thorough run tries them at
        // each event.
        if (++count % (isThorough() ? 1 : 25) == 0)
            destroy(reports);
    });
    EXPECT_EQ(opened.produce(), right);
    EXPECT_GT(count, 100);
}

TEST_P(Listener, mayCallEveryMemberDuringARun)
{
    const std::vector<Call> calls = CallFinder(OpenReport(path).report).calls;
    sweep({Seam::event}, 1, [&](const Fault& fault) {
        const OpenReport opened(path);
        const EveryEvent events(opened, [&] {
            // Each event counts as a point, and all the calls are made within the chosen one. In
            // the first run of the sweep, which has no fault, none is struck.
            if (!Fault::strikes(Seam::event))
                return;
            for (const Call& call : calls)
                call.prepare(opened.report)();
        });
        // The calls may have changed the report in the middle of the export, so its result isn't
        // checked, but the state of the report afterwards is.
        fault.during([&] { (void)opened.write(asPdf); });
        expectSound(opened);
    });
}

TEST_F(Handler, ofChangesMaySetPropertiesButNotDelete)
{
    const Late object = details()(u"AddSubreportObject", u"Orders", 0, 0);
    const Late subreport = object(u"OpenSubreport");
    subreport(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    bool isFirst = true;
    const ChangeListener listener(report, [&] {
        // The flag is cleared before anything else, so changes that the two `put` calls raise
        // aren't handled again.
        if (!std::exchange(isFirst, false))
            return;
        EXPECT_EQ(details().tryCall(u"DeleteObject", object), plat::E_ACCESSDENIED);
        object.put(u"Name", u"Changed");
        report.put(u"ReportTitle", u"Changed");
    });
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{orders.amount}", 0, 0);
    EXPECT_EQ(report(u"ReportTitle").string(), "Changed");
    // Succeeds under the new name: the refusal held just as long as the handler ran.
    details()(u"DeleteObject", u"Changed");
}

TEST_F(Handler, ofFieldMappingCannotDeleteWhatItMaps)
{
    addOrders();
    report.put(u"FieldMappingType", vxEventFieldMapping);
    // The report still refers to `amount`, so Verify finds a field without a column and asks for a
    // mapping.
    data.run("alter table orders rename column amount to total");
    int calls = 0;
    const ReportEvent event(report, IReportEvent::FieldMapping, [&](auto&) {
        ++calls;
        deleteEverything(report);
    });
    report(u"Database")(u"Verify");
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(report(u"Database")(u"Tables")(u"Count").number(), 1);
}

TEST_P(Listener, mayReleaseTheReportAndTheApplication)
{
    const Files right = OpenReport(path).produce();
    sweep({Seam::event}, 3, [&](const Fault& fault) {
        OpenReport opened(path);
        opened.produce(); // sets the export options
        // The files and the saved data of the first export go, so that the next one must run the
        // report and write everything anew.
        opened.emptyFolder();
        opened.report(u"DiscardSavedData");
        // A bare pointer, so that the test holds no reference to the report once the handler has
        // let go of it. It mustn't be used after the export.
        IReport* report = opened.report.as<IReport>().get();
        std::optional<EveryEvent> events;
        events.emplace(opened, [&] {
            if (Fault::strikes(Seam::event)) {
                opened.report = opened.application = Late();
                // Stands last, since it may destroy the very function that is running.
                events.reset();
            }
        });
        fault.during([&] { EXPECT_EQ(report->Export(false), plat::S_OK); });
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), right);
    });
}

FOR_EACH_EXAMPLE(Listener);
