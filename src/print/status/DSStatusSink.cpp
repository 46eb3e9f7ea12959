/*
 * Turns the progress events of a run into messages and numbers for whoever displays them. Events
 * that consist of a message alone all go through the virtual showMessage, which does nothing in
 * the base class and is overridden here by DSSyncStatusSink. That sink makes each change in
 * update, under its lock, and then calls its callback, while getStatus copies the result for other
 * threads. The printing and exporting sinks write straight to the lines of a progress window
 * through setLine.
 */
#include "print/status/DSStatusSink.h"

#include "messages/datasource.h"
#include "platform/system/UserInterface.h"

namespace {

using Line = plat::ProgressWindow::Line;

// The one place that tests for a missing window, so the sinks can call it without a check of their
// own.
void setLine(const std::shared_ptr<plat::ProgressWindow>& window, Line line, const KTString& text)
{
    if (window)
        window->setText(line, text);
}

KTCode getReadingMessage(DSRecordSource origin)
{
    switch (origin) {
    case DSRecordSource::database:
        return codes::statusReadingRecords;
    case DSRecordSource::savedRecords:
        return codes::statusReadingSavedRecords;
    case DSRecordSource::oldSavedRecords:
        return codes::statusConvertingRecords;
    }
    // Reached only by a value outside the enumeration, which gets an empty code.
    return {};
}

} // namespace

void DSStatusSink::release()
{
    // The object may be gone after this, so neither this method nor the caller may touch it once
    // the count has been given up.
    if (--m_useCount == 0)
        delete this;
}

// This and the following one-line methods have an effect only in sinks that override showMessage;
// the window sinks let them pass.
void DSStatusSink::showCountOf(std::uint32_t count, std::uint32_t total)
{
    showMessage(codes::statusCountOf, {count, total});
}
void DSStatusSink::showRange(std::uint32_t from, std::uint32_t to) { showMessage(codes::statusRange, {from, to}); }
void DSStatusSink::showCrossTabSummaries() { showMessage(codes::statusCrossTabSummaries); }
void DSStatusSink::showBuildingCrossTab() { showMessage(codes::statusBuildingCrossTab); }
void DSStatusSink::showFillingCrossTab() { showMessage(codes::statusFillingCrossTab); }
void DSStatusSink::showAdjustingCrossTab() { showMessage(codes::statusAdjustingCrossTab); }
void DSStatusSink::showLoadingOldSavedRecords() { showMessage(codes::statusLoadingOldRecords); }
void DSStatusSink::showCalculatingAdvancedChart() { showMessage(codes::statusCalculatingChart); }
void DSStatusSink::showLoadingSavedRecords() { showMessage(codes::statusLoadingSavedRecords); }
void DSStatusSink::showLoadingFormulaRecords() { showMessage(codes::statusLoadingFormulaRecords); }
void DSStatusSink::showLoadingMemoValues() { showMessage(codes::statusLoadingMemoValues); }
void DSStatusSink::showLoadingIndex() { showMessage(codes::statusLoadingIndex); }
void DSStatusSink::showSavingDataRecords() { showMessage(codes::statusSavingDataRecords); }
void DSStatusSink::showSavingFormulaRecords() { showMessage(codes::statusSavingFormulaRecords); }
void DSStatusSink::showSavingMemoValues() { showMessage(codes::statusSavingMemoValues); }
void DSStatusSink::showSavingIndex() { showMessage(codes::statusSavingIndex); }
void DSStatusSink::showCompressingSummaries() { showMessage(codes::statusCompressingSummaries); }
void DSStatusSink::showLoadingSummaries() { showMessage(codes::statusLoadingSummaries); }
void DSStatusSink::showSavingSummaries() { showMessage(codes::statusSavingSummaries); }
void DSStatusSink::showDeterminingPageCount() { showMessage(codes::statusDeterminingPageCount); }
void DSStatusSink::showGeneratingGroupTree() { showMessage(codes::statusGeneratingGroupTree); }
void DSStatusSink::showSearchingReport() { showMessage(codes::statusSearchingReport); }
void DSStatusSink::showAccessingDatabase() { showMessage(codes::statusAccessingDatabase); }

// --- Synchronous runs

DSSyncStatusSink::DSSyncStatusSink(std::function<void()> afterEvent)
    : m_afterEvent(std::move(afterEvent))
{
}

// What follows an event runs after the lock is released, because it may wait for a thread that reads the status.
template <typename Change>
void DSSyncStatusSink::update(Change change)
{
    {
        // The mutex is not recursive, so a change must not call getStatus or send another event.
        const std::lock_guard lock(m_lock);
        change(m_status);
    }
    // The callback is optional, and calling an empty std::function would throw. It may call
    // getStatus, as the lock is free again.
    if (m_afterEvent)
        m_afterEvent();
}

DSSyncStatusSink::Status DSSyncStatusSink::getStatus() const
{
    // The copy is made under the lock, so the message and both numbers belong together.
    const std::lock_guard lock(m_lock);
    return m_status;
}

void DSSyncStatusSink::showMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments)
{
    // Only the message changes; the numbers of the event before remain.
    update([&](Status& status) { status.message.loadMessage(id, arguments); });
}

void DSSyncStatusSink::showPercentage(std::uint32_t current, std::uint32_t total, std::uint32_t scale, KTCode message)
{
    // With neither a total nor a scale there is nothing to show. The status stays and the callback
    // is not called.
    if (total == 0 && scale == 0)
        return;
    // More has been done than was expected, so the total is raised to a tenth above the current
    // number and the scale is ignored: 50 of 40 becomes 50 of 55.
    if (current > total) {
        total = current + current / 10;
    } else if (scale != 0) {
        // Converts to the scale and cuts off the fraction: 30 of 120 on a scale of 100 becomes 25
        // of 100. Dividing as double avoids an overflow of the 32-bit product. A total of 0 gets
        // here only with a current number of 0.
        current = total == 0 ? 0 : static_cast<std::uint32_t>(static_cast<double>(current) / total * scale);
        total = scale;
    }
    update([&](Status& status) {
        // An empty code keeps the message that is already shown.
        if (message != KTCode())
            status.message.loadString(message);
        status.current = current;
        status.total = total;
    });
}

void DSSyncStatusSink::clearStatusSink()
{
    // Clearing is an event like the others, so the callback runs here too.
    update([](Status& status) { status = {}; });
}

void DSSyncStatusSink::showGeneratingPage(std::uint32_t page) { showMessage(codes::statusGeneratingPage, {page}); }
void DSSyncStatusSink::showFormattingPage(std::uint32_t page) { showMessage(codes::statusFormattingPage, {page}); }

void DSSyncStatusSink::showReadingRecords(std::uint32_t current, std::uint32_t total, DSRecordSource origin)
{
    // Message and numbers are replaced in one step, so no reader sees the new text with old
    // numbers.
    update([&](Status& status) { status = {KTString::fromMessage(getReadingMessage(origin)), current, total}; });
}

void DSSyncStatusSink::setTotal(std::uint32_t total)
{
    // Unlike setProgress, this accepts 0 and leaves the current number alone.
    update([&](Status& status) { status.total = total; });
}

void DSSyncStatusSink::setProgress(std::uint32_t current, std::uint32_t total)
{
    // An unknown total leaves the last progress standing.
    if (total == 0)
        return;
    update([&](Status& status) {
        status.current = current;
        status.total = total;
    });
}

void DSSyncStatusSink::showNumberOfTotal(std::uint32_t current, std::uint32_t total)
{
    // No spaces are added here, so the text of the message between the numbers must bring its own.
    KTString text =
        KTString::fromInteger(current) + KTString::fromMessage(codes::statusOf) + KTString::fromInteger(total);
    update([&](Status& status) { status = {text, current, total}; });
}

void DSSyncStatusSink::showSavingSubreportData(std::uint32_t index, std::uint32_t count)
{
    KTString text = KTString::fromMessage(codes::statusSavingSubreportData, {index, count});
    // The lower bound of 1 keeps the subtraction from wrapping around when the count is 0: index 1
    // then gives 0.
    std::uint32_t current = index > count ? std::max(count, 1U) - 1 : index;
    update([&](Status& status) { status = {text, current, count}; });
}

void DSSyncStatusSink::showOlapCellProgress(std::uint32_t current, std::uint32_t total)
{
    // Keeps the division below from a total of 0 and the percentage from exceeding 100.
    if (total == 0 || current > total)
        return;
    // The product needs 64 bits, since 50,000,000 times 100 no longer fits into 32. The fraction
    // is cut off: 7 of 9 gives 77. The status itself keeps the plain numbers.
    KTString text = KTString::fromMessage(codes::statusReadingOlapCells, {std::int64_t {current} * 100 / total});
    update([&](Status& status) { status = {text, current, total}; });
}

// --- Printing

void DSPrintProgressStatusSink::showGeneratingPage(std::uint32_t page)
{
    // Generating, formatting and printing share one line of the window, so the latest of them is
    // shown. The copy has its own line and stays visible meanwhile.
    setLine(m_window, Line::page, KTString::fromMessage(codes::statusGeneratingPage, {page}));
}

void DSPrintProgressStatusSink::showFormattingPage(std::uint32_t page)
{
    setLine(m_window, Line::page, KTString::fromMessage(codes::statusFormattingPage, {page}));
}

void DSPrintProgressStatusSink::showPrintingPage(std::uint32_t page)
{
    setLine(m_window, Line::page, KTString::fromMessage(codes::statusPrintingPage, {page}));
}

void DSPrintProgressStatusSink::showCopy(std::uint32_t copy)
{
    setLine(m_window, Line::copy, KTString::fromMessage(codes::statusCopy, {copy}));
}

// --- Exporting

void DSExportProgressStatusSink::showReadingRecords(std::uint32_t current, std::uint32_t, DSRecordSource)
{
    // The total does not come from this event but through setTotal, which calls setTotalRecords.
    setCurrentRecord(current);
}

void DSExportProgressStatusSink::setProgress(std::uint32_t current, std::uint32_t total)
{
    // Counts the current item as done and stops at 100: with a total of 4, the numbers 0, 3 and 4
    // give 25, 100 and 100. The sum is formed in 64 bits, so it cannot overflow.
    if (total != 0)
        setPercentComplete(static_cast<std::uint32_t>(std::min<std::uint64_t>((current + 1ULL) * 100 / total, 100)));
}

void DSExportProgressStatusSink::setTotalRecords(std::uint32_t count)
{
    setLine(m_window, Line::total, KTString::fromInteger(count));
}

void DSExportProgressStatusSink::setCurrentRecord(std::uint32_t number)
{
    setLine(m_window, Line::current, KTString::fromInteger(number));
}

void DSExportProgressStatusSink::setPercentComplete(std::uint32_t percent)
{
    setLine(m_window, Line::percent, KTString::fromInteger(percent));
}

// --- Without a window

void DSStatusBarStatusSink::showGeneratingPage(std::uint32_t page)
{
    // Both page events write to the same message, so the later one replaces the earlier.
    m_message.loadMessage(codes::statusGeneratingPage, {page});
}

void DSStatusBarStatusSink::showFormattingPage(std::uint32_t page)
{
    m_message.loadMessage(codes::statusFormattingPage, {page});
}
