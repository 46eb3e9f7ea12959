/*
 * Shows the engine's dialogs with Qt widgets. createScreen starts a QApplication if the process
 * has none, and otherwise accepts the host's under conditions. Modal windows, whether drawn from a
 * KTDialog, choosing a file or taken from the web library, go through runModal, which ties them to
 * their parent, runs them and sends their end to the display. A modeless window has no loop of its
 * own, so its owner has to call refresh while it works.
 */
#include "dialogs/qt/QtWindows.h"

#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QLibrary>
#include <QLibraryInfo>
#include <QThread>
#include <QWindow>
#include <clocale>
#include <dlfcn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <xcb/xcb.h>

namespace {

using XConnection = std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)>;

XConnection connectToX()
{
    XConnection connection(xcb_connect(nullptr, nullptr), xcb_disconnect);
    // xcb_connect returns an object even when it fails, so the error must be asked for. reset()
    // frees the failed object, and callers need to test only for null.
    if (xcb_connection_has_error(connection.get()))
        connection.reset();
    return connection;
}

bool hasPlatformPlugin(const char* pattern)
{
    // A missing folder counts as empty. The wildcard allows for several variants of a plug-in,
    // such as libqwayland-egl.so and libqwayland-generic.so.
    return !QDir(QLibraryInfo::path(QLibraryInfo::PluginsPath) + "/platforms", pattern).isEmpty(QDir::Files);
}

bool canConnectToWayland()
{
    const QString name = qEnvironmentVariable("WAYLAND_DISPLAY");
    sockaddr_un address {.sun_family = AF_UNIX};
    // filePath() leaves an absolute name as it is, so the variable may hold either form:
    // "wayland-0" in /run/user/1000 becomes /run/user/1000/wayland-0, while a full path is used
    // unchanged.
    qstrncpy(address.sun_path, QFile::encodeName(QDir(qEnvironmentVariable("XDG_RUNTIME_DIR")).filePath(name)),
        sizeof address.sun_path);
    const int probe = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool answers = connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(probe);
    return answers;
}

// Qt ends the process when it can't reach the display, so that is tried first.
bool startApplication()
{
    // With both displays available, xcb wins. The plug-in is looked for first, so no connection is
    // tried that Qt couldn't use afterwards.
    const char* platform = hasPlatformPlugin("libqxcb*") && connectToX() ? "xcb"
        : hasPlatformPlugin("libqwayland*") && canConnectToWayland()     ? "wayland"
                                                                         : nullptr;
    if (!platform)
        return false;
    // QApplication keeps referring to the count and the array for as long as it lives, so both
    // must be static.
    static const char* arguments[] = {"mobelux", "-platform", platform, nullptr};
    static int count = 3;
    // The string is copied because a later setlocale may overwrite the one it returned. The locale
    // belongs to the whole process, so the host's number formats would change with it.
    const std::string hostLocale = std::setlocale(LC_ALL, nullptr); // Qt replaces it by the user's
    // Qt heeds this attribute only if it is set before the application object exists.
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts); // for the web view
    new QApplication(count, const_cast<char**>(arguments)); // lives until the process ends
    // The application outlives its dialogs, so closing the last one must not make it quit.
    QApplication::setQuitOnLastWindowClosed(false);
    std::setlocale(LC_ALL, hostLocale.c_str());
    return true;
}

// Keeps a window above its parent, which may belong to any toolkit.
class Placement {
public:
    Placement(QWidget& window, plat::WindowNumber number)
    {
        // QWidget::find knows only the widgets of this process's Qt. Any other number is wrapped
        // as a foreign window. With 0, the window goes above the modal dialog that is open, or has
        // no parent if there is none.
        QWidget* own = number != 0 ? QWidget::find(number) : QApplication::activeModalWidget();
        if (!own && number != 0)
            m_foreign.reset(QWindow::fromWinId(number));
        window.setWindowModality(Qt::ApplicationModal);
        window.winId(); // creates the handle
        window.windowHandle()->setTransientParent(own ? own->window()->windowHandle() : m_foreign.get());
    }

private:
    // The transient parent isn't owned by the window above it, so a Placement must live as long as
    // its window is shown.
    std::unique_ptr<QWindow> m_foreign;
};

// No event loop may follow a window, so its end must reach the display at once.
void flushDisplay() { QGuiApplication::sync(); }

int runModal(QDialog& window, plat::WindowNumber parent)
{
    const Placement placement(window, parent);
    const int result = window.exec();
    flushDisplay();
    return result;
}

// Visible from construction to destruction. The window must be declared before its placement,
// whose constructor needs it.
class ModelessWindow final : public KTScreen::Window {
public:
    ModelessWindow(plat::WindowNumber parent, KTDialog& dialog)
        : m_window(dialog)
        , m_placement(m_window, parent)
    {
        m_window.show();
    }
    ~ModelessWindow() override
    {
        m_window.hide();
        flushDisplay();
    }

    void refresh() override
    {
        // The changes are taken over first, so that the events handled next can paint them. The
        // same call delivers the user's clicks, as no exec() runs for this window.
        m_window.refresh();
        QApplication::processEvents();
    }

private:
    QtDialogWindow m_window;
    Placement m_placement;
};

// "Reports|*.rpt;*.old|" becomes "Reports (*.rpt *.old)".
QStringList toNameFilters(std::u16string_view filter)
{
    const QStringList parts = toQt(filter).split('|', Qt::SkipEmptyParts);
    QStringList filters;
    // Takes the parts in pairs: "Reports|*.rpt|All|*.*|" has four and gives "Reports (*.rpt)" and
    // "All (*)". A last part without a partner is dropped. "*.*" is replaced because Qt would
    // match only names with a dot.
    for (qsizetype index = 0; index + 1 < parts.size(); index += 2)
        filters.push_back(parts[index] + " (" + QString(parts[index + 1]).replace(';', ' ').replace("*.*", "*") + ")");
    return filters;
}

class QtScreen final : public KTScreen {
    void run(plat::WindowNumber parent, KTDialog& dialog) override
    {
        QtDialogWindow window(dialog);
        runModal(window, parent);
    }

    std::unique_ptr<Window> open(plat::WindowNumber parent, KTDialog& dialog) override
    {
        return std::make_unique<ModelessWindow>(parent, dialog);
    }

    bool chooseFile(plat::WindowNumber parent, FileUse use, FileChoice& choice) override
    {
        QFileDialog window(nullptr, toQt(choice.title), toQt(choice.path), toNameFilters(choice.filter).join(";;"));
        window.setAcceptMode(use == FileUse::save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
        window.setFileMode(use == FileUse::save ? QFileDialog::AnyFile
                : use == FileUse::open          ? QFileDialog::ExistingFile
                                                : QFileDialog::Directory);
        const bool isChosen = runModal(window, parent) == QDialog::Accepted && !window.selectedFiles().isEmpty();
        // The path is written only after a choice, so cancelling leaves the caller's value alone.
        if (isChosen)
            choice.path = window.selectedFiles().front().toStdU16String();
        return isChosen;
    }

    bool showPrompt(plat::WindowNumber parent, const plat::Prompt& prompt) override
    {
        Dl_info self {};
        // Finds the file that this code was loaded from, so that the web library is taken from the
        // same folder. It is loaded only when a prompt is shown, and the other dialogs work
        // without it.
        dladdr(reinterpret_cast<void*>(&flushDisplay), &self);
        const QString path = QFileInfo(QFile::decodeName(self.dli_fname)).dir().filePath("mobelux-ui-web.so");
        const auto create =
            reinterpret_cast<decltype(&createPromptWindow)>(QLibrary::resolve(path, "createPromptWindow"));
        if (!create)
            return false;
        // The temporary pointer lives to the end of the statement, so the window is deleted after
        // it has run.
        return runModal(*std::unique_ptr<QDialog>(create(prompt)), parent) == QDialog::Accepted;
    }

    bool isWindow(plat::WindowNumber number) override
    {
        if (QWidget::find(number))
            return true;
        // A window of another toolkit is unknown to Qt, so the X server is asked. It answers with
        // an error, and thus a null reply, if the number names no window. Without X, only Qt's own
        // widgets are recognised.
        const XConnection x = connectToX();
        if (!x)
            return false;
        const std::unique_ptr<xcb_get_window_attributes_reply_t, decltype(&std::free)> reply(
            xcb_get_window_attributes_reply(x.get(), xcb_get_window_attributes(x.get(), number), nullptr), std::free);
        return reply != nullptr;
    }

    plat::WindowNumber activeWindow() override
    {
        const QWidget* window = QApplication::activeWindow();
        // A number beyond 32 bits is given as 0, for no window, since cutting it could name a
        // different one.
        return window && window->winId() <= UINT32_MAX ? static_cast<plat::WindowNumber>(window->winId()) : 0;
    }

    void showWaitCursor(bool shows) override
    {
        // Qt stacks override cursors, so each call with true needs one with false.
        if (shows)
            QApplication::setOverrideCursor(Qt::WaitCursor);
        else
            QApplication::restoreOverrideCursor();
    }
};

} // namespace

KTScreen* createScreen()
{
    if (!QCoreApplication::instance() && !startApplication())
        return nullptr;
    // A host that uses Qt itself decides the thread, and must have widgets.
    const QCoreApplication* application = QCoreApplication::instance();
    // Widgets need a QApplication, not merely a QCoreApplication, and may be used only in the
    // thread it lives in. On any other thread the caller gets no screen.
    if (!application->inherits("QApplication") || application->thread() != QThread::currentThread())
        return nullptr;
    static QtScreen screen;
    return &screen;
}
