#pragma once

#include "ktlib/base/KTString.h"
#include "platform/system/UserInterface.h"

#include <source_location>

// A title or a text: either words, or the number of a message.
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

// Shows a text and answers the button. In a silent module, or without anybody to ask, the text goes to the log and the
// unattended answer is given: name the one that loses nothing and starts nothing long.
plat::Answer KTAlert(const KTAlertText& title, const KTAlertText& text, plat::Icon = plat::Icon::warning,
    plat::Buttons = plat::Buttons::ok, plat::Answer unattended = plat::Answer::ok, plat::WindowNumber parent = 0);

// Shows the newest text of the thread's errors. Without one nothing happens.
void DisplayErrorChain(plat::WindowNumber parent);

// A fault of the program itself, which nobody at the screen can mend: it goes to the log.
void InternalError(
    std::u16string_view label, std::u16string_view text, std::source_location = std::source_location::current());
