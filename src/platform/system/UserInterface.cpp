#include "platform/system/UserInterface.h"

#include "platform/system/Library.h"
#include "platform/system/Log.h"
#include "platform/system/System.h"

#include <atomic>
#include <cstdlib>

namespace plat {

static std::atomic<UserInterface*> chosenInterface;

Answer UserInterface::showMessage(WindowNumber, const MessageBox& message)
{
    LogLevel level = message.icon == Icon::stop ? LogLevel::error
        : message.icon == Icon::warning         ? LogLevel::warning
                                                : LogLevel::information;
    writeSystemLog(level, message.title.empty() ? message.text : message.title + u": " + message.text);
    return message.unattended;
}

static UserInterface* loadUserInterface()
{
    if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY"))
        return nullptr;
    static Library library; // stays loaded, as its windows may live until the end
    library.load(moduleFolder() + u"mobelux-ui.so");
    auto create = reinterpret_cast<UserInterface* (*)()>(library.symbol("createUserInterface"));
    return create ? create() : nullptr;
}

UserInterface& userInterface()
{
    if (UserInterface* chosen = chosenInterface)
        return *chosen;
    static struct : UserInterface {
        bool isAttended() const override { return false; }
    } unattended;
    static UserInterface* loaded = loadUserInterface();
    return loaded ? *loaded : unattended;
}

void setUserInterface(UserInterface* chosen) { chosenInterface = chosen; }

} // namespace plat
