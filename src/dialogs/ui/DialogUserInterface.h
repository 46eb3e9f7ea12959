#pragma once

#include "dialogs/ProgressDialog.h"

// Puts the engine's questions to a person, with dialogs on a screen. Without a screen it gives the unattended answers.
class DialogUserInterface final : public plat::UserInterface {
public:
    enum class Need { screen, loadedScreen }; // the second doesn't load a toolkit
    using ScreenSource = std::function<KTScreen*(Need)>;

    DialogUserInterface(ScreenSource getScreen, ProgressDialog::Clock::duration progressDelay)
        : m_getScreen(std::move(getScreen))
        , m_progressDelay(progressDelay)
    {
    }

    // Returns the one that draws with mobelux-ui.so. The display belongs to the thread that first needs it; all other
    // threads are unattended.
    static DialogUserInterface& onDisplay();

    using WindowNumber = plat::WindowNumber;
    bool isAttended() const override { return m_getScreen(Need::screen); }
    bool isWindow(WindowNumber) override;
    WindowNumber activeWindow() override;
    plat::Answer showMessage(WindowNumber, const plat::MessageBox&) override;
    bool choosePrint(WindowNumber, plat::PrintChoice&) override;
    bool choosePageSetup(WindowNumber, plat::PageSetup&) override;
    bool chooseExport(WindowNumber, plat::ExportChoice&) override;
    bool editOptions(WindowNumber, plat::OptionForm&) override;
    bool mapFields(WindowNumber, plat::FieldMapping&) override;
    bool editCubeConnection(WindowNumber, plat::CubeConnection&) override;
    bool answerPrompts(WindowNumber, const plat::Prompt&) override;
    plat::LogonAnswer editLogonProperties(WindowNumber, plat::IUnknown& connection, std::u16string& folder) override;
    std::unique_ptr<plat::ProgressWindow> showProgress(
        WindowNumber, plat::ProgressWindow::Kind, std::function<void()> cancel) override;
    void showWaitCursor(bool) override;

private:
    template <typename Dialog, typename... Arguments>
    std::optional<bool> run(WindowNumber, Arguments&&...); // returns nothing without a screen

    const ScreenSource m_getScreen;
    const ProgressDialog::Clock::duration m_progressDelay;
};
