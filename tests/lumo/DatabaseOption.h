#pragma once

#include "Commands.h"
#include "main/OptionGroups.h"
#include "platform/files/Settings.h"

// Turns on a switch of the user's DatabaseOptions while it lives.
class DatabaseOption {
public:
    explicit DatabaseOption(std::string_view name)
    {
        std::ofstream(m_folder / "user.ini") << "[DatabaseOptions]\n" << name << " = Yes\n";
        setenv("MOBELUX_SETTINGS", m_folder.getPath().c_str(), 1);
        reload();
    }
    ~DatabaseOption()
    {
        unsetenv("MOBELUX_SETTINGS");
        reload();
    }

private:
    static void reload()
    {
        plat::setSettingsLocation(u"mobelux", u"settings");
        freeAllOptionGroups();
    }

    ScratchFolder m_folder;
};
