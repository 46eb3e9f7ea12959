/*
 * Sends requests to a report through its event interface and checks the answers that arrive at a
 * sink. A request names the sink by the cookie that connecting it gave. As an argument of take(),
 * the request runs first and has filled the sink by the time take() compares the recorded calls
 * and hands out the data. Taking also empties the record, so the calls of a request that isn't
 * taken would spoil the next comparison. The last test listens to export events with a sink of its
 * own.
 */
#include "automation/output/Viewer.h"
#include "lumo/ViewerInterfaces.h"
#include "messages/output.h"

namespace {

using Events = IVortaneReportSourceEvents;
using plat::S_OK;

// Writes the calls down as one string, so that a single comparison covers their number and their
// order.
class Sink final : public plat::Implements<plat::Object, Events> {
public:
    HResult onStartBinding(std::uint32_t) override { return note("start "); }
    HResult onStopBinding(HResult, std::u16string_view) override { return note(" stop"); }
    // Leaves no trace, so the tests accept any number of progress reports.
    HResult onProgress(std::uint32_t, std::uint32_t, std::uint32_t, std::u16string_view) override { return S_OK; }
    HResult onDataAvailable(const Variant& description, const Variant& given, const Variant& further) override
    {
        data = given;
        parameter = further;
        return note(std::to_string(Late(description).number()));
    }

    std::string calls;
    Late data;
    Late parameter;

private:
    HResult note(const std::string& call)
    {
        calls += call;
        return S_OK;
    }
};

class ReportSource : public ViewerTest {
protected:
    ReportSource()
    {
        EXPECT_EQ(report.as<plat::IConnectionPointContainer>()->findConnectionPoint(Events::iid, point), S_OK);
        EXPECT_EQ(point->advise(static_cast<Events*>(sink.get()), cookie), S_OK);
    }

    // Returns the data of a request that was answered with that description.
    Late take(HResult result, Events::Description description)
    {
        EXPECT_EQ(result, S_OK);
        // An exact match leaves room for just one answer between one start and one stop. On a
        // mismatch the parameter is shown if it is a string, since a failed request delivers its
        // message there.
        EXPECT_EQ(std::exchange(sink->calls, {}), "start " + std::to_string(description) + " stop")
            << (sink->parameter.getIf<plat::Bstr>() ? sink->parameter.string() : "");
        return sink->data;
    }
    pages::Page getPage(std::int32_t number, std::u16string_view branch = {}, std::u16string_view formula = {})
    {
        return toPage(take(source->getPage(cookie, branch, {}, formula, {}, number, {}), Events::bytes));
    }

    const Ref<IVortaneReportSourceEx2> source = report.as<IVortaneReportSourceEx2>();
    // Exists before the body of the constructor runs, which connects it.
    const Ref<Sink> sink = plat::makeObject<Sink>();
    Ref<plat::IConnectionPoint> point;
    std::uint32_t cookie = 0;
};

TEST_F(ReportSource, answersThroughTheSinkOfTheCookie)
{
    // Seven shops at three a page leave s7 alone on page 3.
    EXPECT_EQ(listTexts(getPage(3)), "s7");
    // West also holds s7, which would fit on this page. Ending with s6 means that the branch leads
    // down to the first town, though its second step is no number.
    EXPECT_THAT(listTexts(getPage(1, u"2-x")), testing::EndsWith("Dale s6"));
    // A number past the end is answered with an empty last page, not with a failure.
    const pages::Page beyond = getPage(999);
    EXPECT_TRUE(beyond.isLastPage && beyond.sections.empty());
    EXPECT_EQ(take(source->getLastPageNumber(cookie, {}, {}, {}, {}, {}), Events::pageNumber).number(), 3);
    // Groups count from 0, so 2-0 is Dale in West. Its s6 is the sixth shop, the last on page 2.
    EXPECT_EQ(take(source->findGroup(cookie, {}, {}, {}, {}, u"2-0", {}), Events::pageNumber).number(), 2);
    const Late tree = take(source->getTotaller(cookie, {}, {}, {}, {}, 1, 1, {}), Events::bytes);
    EXPECT_EQ(listGroups(pages::readGroupTree(toBytes(tree)).take().groups), "East North West");
    const TwipPoint west = findPoint(getPage(2), u"West");
    // The name of the group that was hit comes as the parameter, so the returned data isn't
    // needed.
    take(source->drillMap(cookie, {}, {}, {}, {}, 2, west.x, west.y, {}, {}, {}), Events::drilledGroup);
    EXPECT_EQ(sink->parameter.string(), "West");
    EXPECT_EQ(take(source->refresh(cookie, {}), Events::result).number(), 0);

    // An unknown cookie still gives S_OK, while a malformed path is refused by the result itself.
    // Neither may reach the sink, which the last line checks for both.
    EXPECT_EQ(source->getPage(cookie + 1, {}, {}, {}, {}, 1, {}), S_OK);
    for (const char16_t* malformed : {u"a:Sub:3", u"a:Sub:3:10", u"a:Sub:3:10-"})
        EXPECT_EQ(source->getPage(cookie, {}, malformed, {}, {}, 1, {}), plat::E_INVALIDARG);
    EXPECT_EQ(sink->calls, "");
}

TEST_F(ReportSource, aCancelledWayToALaterPageEndsAtThePageThatWasReached)
{
    ReportEvent cancel(report, IReportEvent::AfterFormatPage, [&](std::vector<Variant>& arguments) {
        if (Late(arguments[0]).number() == 2)
            report(u"CancelPrinting");
    });
    const pages::Page reached = getPage(3);
    EXPECT_EQ(reached.number, 2U);
    EXPECT_THAT(listTexts(reached), testing::HasSubstr("West"));
    // Here the cancel counts as a failure, unlike the cancelled count in the test further down.
    EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingFailed);
    // The handler is still connected and would stop the way again if page 2 were formatted once
    // more.
    EXPECT_EQ(getPage(3).number, 3U);
}

TEST_F(ReportSource, aCancelWithoutAJobHasNoEffect)
{
    EXPECT_EQ(source->cancel(cookie), S_OK);
    report(u"FormulaFields")(
        u"Add", u"Name", u"BeforeReadingRecords; numberVar n; while n < 1000 do n := n + 1; ToText(n)");
    // The selection needs the value of the formula, so a cancel that had been kept could strike
    // during its 1000 rounds.
    report.put(u"RecordSelectionFormula", u"{shops.name} = {@Name}");
    EXPECT_EQ(report.tryCall(u"SQLQueryString"), S_OK);
}

TEST_F(ReportSource, aCancelledCountGivesThePageThatWasReached)
{
    auto count = [&] {
        return take(source->getLastPageNumber(cookie, {}, {}, {}, {}, {}), Events::pageNumber).number();
    };
    {
        // Lives only to the end of this block, so that the second count below runs undisturbed and
        // gets to page 3.
        const ReportEvent cancel(report, IReportEvent::AfterFormatPage, [&](std::vector<Variant>& arguments) {
            if (Late(arguments[0]).number() == 2)
                report(u"CancelPrinting");
        });
        EXPECT_EQ(count(), 2);
        EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
        // The status has to outlast the data it was gained from.
        report(u"DiscardSavedData");
        EXPECT_EQ(report(u"PrintingStatus")(u"NumberOfPages").number(), 2);
        EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
    }
    EXPECT_EQ(count(), 3);
}

TEST_F(ReportSource, searchesForTextsAndFormulas)
{
    EXPECT_EQ(
        take(source->findText(cookie, {}, {}, {}, {}, 3, 0, u"s2", vxBackward, {}), Events::pageNumber).number(), 1);
    // The request itself succeeds; that nothing was found is told by the answer, with the code as
    // data and the message as parameter.
    const Late failure = take(source->findText(cookie, {}, {}, {}, {}, 2, 0, u"s2", vxForward, {}), Events::result);
    EXPECT_EQ(HResult(failure.number()), resultOf(codes::textNotFound));
    EXPECT_EQ(sink->parameter.string(), "The text cannot be found in the report.");

    auto search = [&](std::int32_t page, std::int32_t section, std::u16string_view formula) {
        return source->search(cookie, {}, {}, {}, {}, page, section, formula, {}, {});
    };
    // The first match is s5, the second shop on page 2. The data is the page and the parameter the
    // section.
    EXPECT_EQ(take(search(1, 0, u"{shops.name} > 's4'"), Events::foundSection).number(), 2);
    EXPECT_EQ(sink->parameter.number(), 1);
    // Section 5 lies behind s5 and s6, so the next match is s7 on page 3.
    EXPECT_EQ(take(search(2, 5, u"{shops.name} > 's4'"), Events::foundSection).number(), 3);
    EXPECT_EQ(HResult(take(search(1, 0, u"{shops.name} = 'x'"), Events::result).number()),
        resultOf(codes::formulaSearchNotFound));
    // A formula that can't be parsed also gets its answer through the sink, and the report must
    // stay usable.
    take(search(1, 0, u"1 +"), Events::result);
    EXPECT_EQ(listTexts(getPage(3)), "s7");
}

TEST_F(ReportSource, neverKeepsAViewersSelection)
{
    const std::string designed = "{shops.name} < 's3'";
    report.put(u"RecordSelectionFormula", text(designed));
    // The viewer's formula replaces the designed one: no shop is both below s3 and equal to s7. It
    // is applied anew before each check, so that each would notice if it had stayed.
    auto showOther = [&] { EXPECT_EQ(listTexts(getPage(1, {}, u"{shops.name} = 's7'")), "West Elm s7"); };
    showOther();
    EXPECT_EQ(report(u"RecordSelectionFormula").string(), designed);
    EXPECT_EQ(listTexts(render(view(), 1)), "East Ash s1 s2");
    showOther();
    EXPECT_EQ(countRecords(), 2);
    showOther();
    reopen();
    EXPECT_EQ(report(u"RecordSelectionFormula").string(), designed);
}

TEST_F(ReportSource, exportsAViewAndTellsTheOutcome)
{
    struct ExportSink final : plat::Implements<plat::Object, IVortaneReportExportEvents> {
        HResult exportCancelled() override { return note("cancelled "); }
        HResult exportFailed() override { return note("failed "); }
        HResult exportComplete(std::u16string_view, std::u16string_view) override { return note("complete "); }
        HResult note(const char* call)
        {
            calls += call;
            return S_OK;
        }
        std::string calls;
    };
    const Ref<ExportSink> events = plat::makeObject<ExportSink>();
    const Connection connection(
        report, IVortaneReportExportEvents::iid, static_cast<IVortaneReportExportEvents*>(events.get()));
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", vxEFTPortableDocFormat);
    options.put(u"DestinationType", vxEDTDiskFile);
    options.put(u"DiskFileName", text(folder / "view.pdf"));

    const auto exporter = report.as<IVortaneReportExport>();
    // A malformed path is refused and also reported as an event, hence the "failed " before the
    // "complete " of the next call.
    EXPECT_EQ(exporter->exportView(0, u"1", u"a:b", {}, {}), plat::E_INVALIDARG);
    EXPECT_EQ(exporter->exportView(0, u"1", {}, {}, {}), S_OK);
    EXPECT_EQ(events->calls, "failed complete ");
    // Group 1 is North, which has the two shops s4 and s5.
    EXPECT_EQ(report(u"PrintingStatus")(u"NumberOfRecordPrinted").number(), 2);
}

} // namespace
