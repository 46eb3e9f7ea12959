#pragma once

#include "dialogs/model/KTScreen.h"

#include <chrono>

// The progress box of exporting or printing. Its button only tells the owner, who closes the box by destroying it.
//
// It appears with the first text that arrives after the delay, so a short job shows nothing and loads no toolkit.
class ProgressDialog final : public plat::ProgressWindow, private KTDialog {
public:
    using Clock = std::chrono::steady_clock;
    using ScreenSource = std::function<KTScreen*()>; // may return null

    ProgressDialog(ScreenSource, plat::WindowNumber parent, Kind, std::function<void()> cancel, Clock::duration delay);

    void setText(Line, std::u16string_view) override;
    void setBusy(bool) override;

private:
    void addExportLines();
    void addPrintLines();
    void show();
    void onCancel() override { m_cancel(); }

    const ScreenSource m_getScreen;
    const plat::WindowNumber m_parent;
    const std::function<void()> m_cancel;
    std::map<Line, KTControl*> m_lines;
    Clock::time_point m_nextShowing;
    std::unique_ptr<KTScreen::Window> m_window;
};
