#pragma once

#include "dialogs/model/KTDialog.h"
#include "platform/system/UserInterface.h"

// What a toolkit does for the dialogs. It is used by the thread that created it.
class KTScreen {
public:
    struct FileChoice {
        std::u16string title;
        std::u16string filter; // "Reports|*.rpt|All files|*.*|"
        std::u16string path; // the initial path, and afterwards the chosen one
    };
    // The window of a dialog that stays open while its owner works. The dialog must outlive it.
    class Window {
    public:
        virtual ~Window() = default;
        virtual void refresh() = 0; // shows the changes of the dialog, and handles what the user did meanwhile
    };
    enum class FileUse { open, save, folder };

    virtual ~KTScreen() = default;

    // A parent of 0 means the dialog that is open, if there is one.
    virtual void run(plat::WindowNumber parent, KTDialog&) = 0; // returns when the dialog has a result
    virtual std::unique_ptr<Window> open(plat::WindowNumber parent, KTDialog&) = 0;
    virtual bool chooseFile(plat::WindowNumber parent, FileUse, FileChoice&) = 0;
    // Returns when the window has closed, or false if pages can't be shown.
    virtual bool showPrompt(plat::WindowNumber parent, const plat::Prompt&) = 0;

    virtual bool isWindow(plat::WindowNumber) = 0;
    virtual plat::WindowNumber activeWindow() = 0;
    virtual void showWaitCursor(bool) = 0;
};

// The entry of mobelux-ui.so. It returns null if the display can't be used. The screen is never destroyed.
extern "C" [[gnu::visibility("default")]] KTScreen* createScreen();
