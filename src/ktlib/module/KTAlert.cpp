/*
 * Shows messages to the user and logs the errors that the user can't act on. KTAlert builds the
 * message box and picks the interface for it, and DisplayErrorChain uses it for the text found in
 * the error chain. InternalError goes straight to the system log.
 */
#include "ktlib/module/KTAlert.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/KTModule.h"
#include "platform/files/Text.h"
#include "platform/system/Log.h"

plat::Answer KTAlert(const KTAlertText& title, const KTAlertText& text, plat::Icon icon, plat::Buttons buttons,
    plat::Answer unattended, plat::WindowNumber parent)
{
    const plat::MessageBox message {title.get().string(), text.get().string(), buttons, icon, unattended};
    const KTModule* module = GetModule();
    // Without a module there is no silent flag to ask, so the normal interface is used.
    if (module && module->isSilent())
        return plat::unattendedInterface().showMessage(parent, message);
    return plat::userInterface().showMessage(parent, message);
}

void DisplayErrorChain(plat::WindowNumber parent)
{
    KTCode code;
    KTString text;
    GetKTErrorChain().findErrorCode(code, text);
    if (!text.isEmpty())
        KTAlert(u"", text, plat::Icon::stop, plat::Buttons::ok, plat::Answer::ok, parent);
}

void InternalError(std::u16string_view label, std::u16string_view text, std::source_location place)
{
    // The finished line looks like "a.cpp:42: label: text".
    std::u16string line = plat::fromUtf8(std::string(place.file_name()) + ':' + std::to_string(place.line()) + ": ");
    plat::writeSystemLog(plat::LogLevel::error, line.append(label).append(u": ").append(text));
}
