#include "platform/system/UserInterface.h"
#include "print/status/DSStatusSink.h"

#include <gtest/gtest.h>

namespace {

std::string describe(const DSSyncStatusSink& sink)
{
    auto [message, current, total] = sink.getStatus();
    return message.toUtf8() + "|" + std::to_string(current) + "/" + std::to_string(total);
}

TEST(SyncStatusSink, keepsMessageAndProgress)
{
    const struct {
        void (*event)(DSStatusSink&);
        const char* status;
    } cases[] = {
        {[](DSStatusSink& sink) { sink.showPercentage(150, 100, 0, {}); }, "|150/165"},
        {[](DSStatusSink& sink) { sink.showPercentage(50, 200, 100, {}); }, "|25/100"},
        {[](DSStatusSink& sink) { sink.showPercentage(5, 0, 0, {}); }, "|0/0"},
        {[](DSStatusSink& sink) { sink.showSavingSubreportData(7, 5); }, "Saving data for subreports: 7 of 5|4/5"},
        {[](DSStatusSink& sink) { sink.showOlapCellProgress(1, 4); }, "Reading OLAP grid cells: 25%|1/4"},
        {[](DSStatusSink& sink) { sink.showOlapCellProgress(5, 4); }, "|0/0"},
        {[](DSStatusSink& sink) { sink.showNumberOfTotal(3, 9); }, "3 of 9|3/9"},
        {[](DSStatusSink& sink) { sink.showReadingRecords(2, 8, DSRecordSource::savedRecords); },
            "Reading Saved Records|2/8"},
    };
    for (const auto& [event, status] : cases) {
        DSSyncStatusSink sink;
        event(sink);
        EXPECT_EQ(describe(sink), status);
    }
}

TEST(SyncStatusSink, isNotLockedWhileTheHostRuns)
{
    std::string seen;
    DSSyncStatusSink sink([&] { seen = describe(sink); });
    sink.showFormattingPage(3);
    EXPECT_EQ(seen, "Formatting Page 3|0/0");
}

TEST(ExportStatusSink, showsAtMostAHundredPercent)
{
    struct Window : plat::ProgressWindow {
        void setText(Line, std::u16string_view text) override { shown += KTString(text).toUtf8() + " "; }
        std::string shown;
    };
    auto window = std::make_shared<Window>();
    DSExportProgressStatusSink sink(window);
    sink.setProgress(49, 100);
    sink.setProgress(5, 0);
    sink.setProgress(UINT32_MAX, 100);
    EXPECT_EQ(window->shown, "50 100 ");
}

} // namespace
