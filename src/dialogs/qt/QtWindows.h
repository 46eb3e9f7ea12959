#pragma once

#include "dialogs/model/KTScreen.h"

#include <QDialog>

inline QString toQt(std::u16string_view text) { return QStringView(text).toString(); }

class QtControlView;

// Draws a dialog, and passes what the user does on to it.
class QtDialogWindow final : public QDialog {
public:
    explicit QtDialogWindow(KTDialog&);
    ~QtDialogWindow() override;

    KTDialog& getDialog() const { return m_dialog; }
    void refresh(); // shows the dialog's changes
    void act(const std::function<void()>& action); // runs an action of the user, unless refresh() has caused it

private:
    void reject() override;

    KTDialog& m_dialog;
    std::unique_ptr<QtControlView> m_root;
    bool m_isRefreshing = false;
};

// The entry of mobelux-ui-web.so. The caller runs and deletes the window, which the prompt must outlive. It is
// rejected only if the browser has failed.
extern "C" [[gnu::visibility("default")]] QDialog* createPromptWindow(const plat::Prompt&);
