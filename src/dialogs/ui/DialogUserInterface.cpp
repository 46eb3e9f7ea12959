/*
 * Puts each question to the user through a dialog on a KTScreen, which a source function provides
 * when it is asked. The source for the real display loads the toolkit's library on demand and
 * gives its screen to a single thread. Where there is no screen, the methods return a fixed answer
 * or turn to the unattended interface. Calls that only make sense beside an open dialog ask for
 * loadedScreen, which never loads the toolkit.
 */
#include "dialogs/ui/DialogUserInterface.h"

#include "dialogs/CExportDlg.h"
#include "dialogs/CMapFieldsDlg.h"
#include "dialogs/CReportPageSetupDlg.h"
#include "dialogs/CubeConnectionDialog.h"
#include "dialogs/PFPrintDialog.h"
#include "dialogs/dblogon/DbLogonSheet.h"
#include "main/OptionGroups.h"
#include "platform/system/Library.h"
#include "platform/system/System.h"
#include "query/QEConnectionInfo.h"

#include <unistd.h>

static KTScreen* getDisplayScreen(DialogUserInterface::Need need)
{
    // One pointer per thread: the thread that got the screen finds it here without locking, and in
    // the others it stays null.
    static thread_local KTScreen* screen = nullptr;
    if (screen || need == DialogUserInterface::Need::loadedScreen)
        return screen;

    static std::mutex lock;
    static plat::Library library; // it is linked so that it stays in memory
    static bool isTaken = false;
    const std::scoped_lock guard(lock);
    // isTaken is set only once a screen exists. After a failed attempt, a later question tries
    // again, from whichever thread asks; after a success, the other threads get null.
    if (isTaken || (!library.isLoaded() && !library.load(plat::moduleFolder() + u"mobelux-ui.so")))
        return nullptr;
    if (const auto create = reinterpret_cast<decltype(&createScreen)>(library.symbol("createScreen")))
        screen = create();
    isTaken = screen != nullptr;
    return screen;
}

DialogUserInterface& DialogUserInterface::onDisplay()
{
    // The duration is handed to each ProgressDialog as its delay.
    static DialogUserInterface dialogs(getDisplayScreen, std::chrono::milliseconds(500));
    return dialogs;
}

template <typename Dialog, typename... Arguments>
std::optional<bool> DialogUserInterface::run(WindowNumber parent, Arguments&&... arguments)
{
    KTScreen* screen = m_getScreen(Need::screen);
    if (!screen)
        return std::nullopt;
    // An empty result means that nobody could be asked, which differs from a false given by the
    // dialog, so each caller picks its own default with value_or. The arguments are passed as
    // lvalues, which lets a dialog refer to the caller's object and write the answer into it.
    return Dialog(*screen, arguments...).run(parent);
}

bool DialogUserInterface::isWindow(WindowNumber window)
{
    KTScreen* screen = m_getScreen(Need::screen);
    return screen && screen->isWindow(window);
}

plat::WindowNumber DialogUserInterface::activeWindow()
{
    KTScreen* screen = m_getScreen(Need::loadedScreen);
    return screen ? screen->activeWindow() : 0;
}

plat::Answer DialogUserInterface::showMessage(WindowNumber parent, const plat::MessageBox& message)
{
    KTScreen* screen = m_getScreen(Need::screen);
    return screen ? showMessageBox(*screen, parent, message) : plat::unattendedInterface().showMessage(parent, message);
}

bool DialogUserInterface::choosePrint(WindowNumber parent, plat::PrintChoice& choice)
{
    // With nobody to ask, the choice counts as not made.
    return run<PFPrintDialog>(parent, choice).value_or(false);
}

bool DialogUserInterface::choosePageSetup(WindowNumber parent, plat::PageSetup& setup)
{
    return run<CReportPageSetupDlg>(parent, setup).value_or(false);
}

bool DialogUserInterface::chooseExport(WindowNumber parent, plat::ExportChoice& choice)
{
    return run<CExportDlg>(parent, choice).value_or(false);
}

bool DialogUserInterface::editOptions(WindowNumber parent, plat::OptionForm& form)
{
    // Unlike the choices of a printer or an export, a form that can't be shown counts as accepted,
    // with the values it came with. mapFields does the same.
    return run<OptionFormDialog>(parent, form).value_or(true);
}

bool DialogUserInterface::mapFields(WindowNumber parent, plat::FieldMapping& mapping)
{
    using enum CMapFieldsDlg::Order;
    return run<CMapFieldsDlg>(parent, mapping, getDatabaseOptionGroup().sortFieldNames ? byText : asGiven)
        .value_or(true);
}

bool DialogUserInterface::editCubeConnection(WindowNumber parent, plat::CubeConnection& connection)
{
    return run<CubeConnectionDialog>(parent, connection).value_or(false);
}

bool DialogUserInterface::answerPrompts(WindowNumber parent, const plat::Prompt& prompt)
{
    // The message appears both when there is no screen and when showPrompt fails, for instance
    // because the web library can't be loaded. Without a screen, showMessage passes it to the
    // unattended interface.
    KTScreen* screen = m_getScreen(Need::screen);
    if (screen && screen->showPrompt(parent, prompt))
        return true;
    showMessage(
        parent, {prompt.title, dialogText(codes::dialogNoPromptWindow), plat::Buttons::ok, plat::Icon::warning});
    return false;
}

plat::LogonAnswer DialogUserInterface::editLogonProperties(
    WindowNumber parent, plat::IUnknown& connection, std::u16string& folder)
{
    auto* info = QEObjectIn<QEConnectionInfo>(plat::Ref<plat::IUnknown>(&connection));
    // If the connection holds no QEConnectionInfo, the screen isn't even asked for, so no toolkit
    // is loaded for nothing.
    KTScreen* screen = info ? m_getScreen(Need::screen) : nullptr;
    return screen ? runLogonSheet(*screen, parent, *info, folder) : plat::LogonAnswer::nothingToShow;
}

std::unique_ptr<plat::ProgressWindow> DialogUserInterface::showProgress(
    WindowNumber parent, plat::ProgressWindow::Kind kind, std::function<void()> cancel)
{
    // A job in the background must not take the display, or the main thread couldn't ask its questions any more.
    const Need need = gettid() == getpid() ? Need::screen : Need::loadedScreen;
    // On Linux, gettid() equals getpid() only in the main thread. The dialog gets the bound source
    // instead of a screen, so it can ask for one when it needs it.
    return std::make_unique<ProgressDialog>(
        std::bind_front(m_getScreen, need), parent, kind, std::move(cancel), m_progressDelay);
}

void DialogUserInterface::showWaitCursor(bool shows)
{
    if (KTScreen* screen = m_getScreen(Need::loadedScreen))
        screen->showWaitCursor(shows);
}
