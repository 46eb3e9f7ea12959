#pragma once

#include "dialogs/model/KTScreen.h"
#include "ktlib/base/KTString.h"
#include "messages/dialogs.h"

// The base of the dialogs that wait for an answer.
class ModalDialog : public KTDialog {
public:
    bool run(plat::WindowNumber parent = 0); // returns false if the user cancelled

protected:
    using Kind = KTControl::Kind;
    using Event = KTControl::Event;

    ModalDialog(KTScreen&, std::u16string title);

    // Adds the last row: a default button that calls onOk, Cancel, and Help if there is a text for it.
    KTControl& addButtons(KTCode help = {}, KTCode okText = codes::dialogOk);
    // Adds a line with a box for a path and a button that lets the user choose one. Returns the box.
    KTControl& addPath(KTControl& form, std::u16string label, std::u16string path, KTScreen::FileUse);
    virtual void onOk() { result = Result::ok; }

    KTScreen& m_screen;
    KTControl* m_ok = nullptr;
    std::u16string m_chosenPath; // from the window behind that button, which asks before a file is replaced
};

plat::Answer showMessageBox(KTScreen&, plat::WindowNumber parent, const plat::MessageBox&);

std::u16string dialogText(KTCode);
std::u16string digitsOf(std::uint32_t);
// Reads digits, with blanks around them, as a number of at most `most`.
std::optional<std::uint32_t> readDigits(std::u16string_view, std::uint32_t most = UINT32_MAX);
