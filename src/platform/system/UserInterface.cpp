#include "platform/system/UserInterface.h"

#include "platform/system/Log.h"

#include <cstdlib>

namespace plat {

static std::atomic<UserInterface*> chosenInterface;
static std::atomic<UserInterface*> displayInterface;

namespace {

class UnattendedInterface final : public UserInterface {
    bool isAttended() const override { return false; }

    Answer showMessage(WindowNumber, const MessageBox& message) override
    {
        const LogLevel level = message.icon == Icon::stop ? LogLevel::error
            : message.icon == Icon::warning               ? LogLevel::warning
                                                          : LogLevel::information;
        writeSystemLog(level, message.title.empty() ? message.text : message.title + u": " + message.text);
        return message.unattended;
    }
};

} // namespace

UserInterface& unattendedInterface()
{
    static UnattendedInterface unattended;
    return unattended;
}

UserInterface& userInterface()
{
    if (UserInterface* chosen = chosenInterface)
        return *chosen;
    UserInterface* dialogs = displayInterface;
    return dialogs && (std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY")) ? *dialogs : unattendedInterface();
}

void setUserInterface(UserInterface* chosen) { chosenInterface = chosen; }
void setDisplayInterface(UserInterface& dialogs) { displayInterface = &dialogs; }

} // namespace plat
