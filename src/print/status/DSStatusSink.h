#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTRef.h"
#include "ktlib/objects/KTStatusSink.h"

namespace plat {
class ProgressWindow;
}

// Where the records that are being read come from.
enum class DSRecordSource : std::uint8_t { database, savedRecords, oldSavedRecords };

// Receives the progress of reading, totalling, formatting and saving. This class itself ignores everything.
// Sinks are created with `new` and held by KTRef; the last holder destroys them.
class DSStatusSink : public KTStatusSink {
public:
    void addRef() { usingStatusSink(); }
    void release();

    virtual void showGeneratingPage([[maybe_unused]] std::uint32_t page) { }
    virtual void showFormattingPage([[maybe_unused]] std::uint32_t page) { }
    virtual void showReadingRecords(std::uint32_t /*current*/, std::uint32_t /*total*/, DSRecordSource) { }
    virtual void setTotal([[maybe_unused]] std::uint32_t total) { }
    virtual void setProgress(std::uint32_t /*current*/, std::uint32_t /*total*/) { }
    virtual void showNumberOfTotal(std::uint32_t /*current*/, std::uint32_t /*total*/) { }
    virtual void showSavingSubreportData(std::uint32_t /*index*/, std::uint32_t /*count*/) { }

    // The events that consist of a message alone.
    void showRange(std::uint32_t from, std::uint32_t to);
    void showCrossTabSummaries();
    void showBuildingCrossTab();
    void showFillingCrossTab();
    void showAdjustingCrossTab();
    void showCalculatingAdvancedChart();
    void showLoadingSavedRecords();
    void showLoadingIndex();
    void showSavingDataRecords();
    void showSavingFormulaRecords();
    void showSavingMemoValues();
    void showSavingIndex();
    void showCompressingSummaries();
    void showLoadingSummaries();
    void showSavingSummaries();
    void showDeterminingPageCount();
    void showGeneratingGroupTree();
    void showSearchingReport();
    void showAccessingDatabase();

    // Nobody sends these: saved formulas and memos are read with their rows, the cells of a cube with their pages, and
    // old data while a report is opened.
    void showCountOf(std::uint32_t count, std::uint32_t total);
    void showLoadingFormulaRecords();
    void showLoadingMemoValues();
    void showLoadingOldSavedRecords();
    virtual void showOlapCellProgress(std::uint32_t /*current*/, std::uint32_t /*total*/) { }

protected:
    virtual void showMessage(KTCode, std::initializer_list<KTMessageArgument> = {}) { }
};

// Keeps the message and the progress of a synchronous run. Any thread may read them.
class DSSyncStatusSink final : public DSStatusSink {
public:
    struct Status {
        KTString message;
        std::uint32_t current = 0;
        std::uint32_t total = 0;
    };

    explicit DSSyncStatusSink(std::function<void()> afterEvent = {}); // called after each one

    void showPercentage(std::uint32_t current, std::uint32_t total, std::uint32_t scale, KTCode message) override;
    void clearStatusSink() override;
    void showGeneratingPage(std::uint32_t page) override;
    void showFormattingPage(std::uint32_t page) override;
    void showReadingRecords(std::uint32_t current, std::uint32_t total, DSRecordSource) override;
    void setTotal(std::uint32_t total) override;
    void setProgress(std::uint32_t current, std::uint32_t total) override;
    void showNumberOfTotal(std::uint32_t current, std::uint32_t total) override;
    void showSavingSubreportData(std::uint32_t index, std::uint32_t count) override;
    void showOlapCellProgress(std::uint32_t current, std::uint32_t total) override;

    // --- For designers
    Status getStatus() const;

private:
    void showMessage(KTCode, std::initializer_list<KTMessageArgument> = {}) override;
    template <typename Change>
    void update(Change);

    std::function<void()> m_afterEvent;
    mutable std::mutex m_lock; // guards m_status
    Status m_status;
};

// Shows the page and the copy in the window that is open while a report is printed. The window may be null.
class DSPrintProgressStatusSink final : public DSStatusSink {
public:
    explicit DSPrintProgressStatusSink(std::shared_ptr<plat::ProgressWindow> window)
        : m_window(std::move(window))
    {
    }

    void showGeneratingPage(std::uint32_t page) override;
    void showFormattingPage(std::uint32_t page) override;
    void showPrintingPage(std::uint32_t page);
    void showCopy(std::uint32_t copy);

private:
    std::shared_ptr<plat::ProgressWindow> m_window;
};

// Shows the record counts in the window that is open while a report is exported. The window may be null.
class DSExportProgressStatusSink final : public DSStatusSink {
public:
    explicit DSExportProgressStatusSink(std::shared_ptr<plat::ProgressWindow> window)
        : m_window(std::move(window))
    {
    }

    void showReadingRecords(std::uint32_t current, std::uint32_t, DSRecordSource) override;
    void setTotal(std::uint32_t total) override { setTotalRecords(total); }
    void setProgress(std::uint32_t current, std::uint32_t total) override;
    void setTotalRecords(std::uint32_t);
    void setCurrentRecord(std::uint32_t);
    void setPercentComplete(std::uint32_t);

private:
    std::shared_ptr<plat::ProgressWindow> m_window;
};

// --- For designers

// Keeps the message about the current page, for runs that have no window of their own.
class DSStatusBarStatusSink final : public DSStatusSink {
public:
    void showGeneratingPage(std::uint32_t page) override;
    void showFormattingPage(std::uint32_t page) override;

private:
    KTString m_message;
};
