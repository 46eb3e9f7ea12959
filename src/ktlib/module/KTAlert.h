#pragma once

#include "ktlib/base/KTString.h"
#include "platform/system/UserInterface.h"

// The title or text of an alert, given either as a string or as a message number.
class KTAlertText {
public:
    KTAlertText(KTString text)
        : m_text(std::move(text))
    {
    }
    KTAlertText(const char16_t* text)
        : m_text(text)
    {
    }
    KTAlertText(KTCode id) { m_text.loadString(id); }

    const KTString& get() const { return m_text; }

private:
    KTString m_text;
};

// Shows a message box and returns the button that was pressed. If the module is silent or there is no user interface,
// the text is logged and `unattended` is returned, so pass the button that loses no data and starts no long operation.
plat::Answer KTAlert(const KTAlertText& title, const KTAlertText& text, plat::Icon = plat::Icon::warning,
    plat::Buttons = plat::Buttons::ok, plat::Answer unattended = plat::Answer::ok, plat::WindowNumber parent = 0);

// Shows the newest text in the thread's error chain. Does nothing if there is none.
void DisplayErrorChain(plat::WindowNumber parent);

// Logs a programming error. It is not shown, because the user could do nothing about it.
void InternalError(
    std::u16string_view label, std::u16string_view text, std::source_location = std::source_location::current());
