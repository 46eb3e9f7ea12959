/*
 * Writes an ini file with a single option to a scratch folder and points the settings variable of
 * the environment there. Both constructor and destructor change the variable first and reload
 * afterwards, since the reload has to see the new state.
 */
#pragma once

#include "Commands.h"
#include "main/OptionGroups.h"
#include "platform/files/Settings.h"

// Sets one of the user's DatabaseOptions while it lives.
class DatabaseOption {
public:
    explicit DatabaseOption(std::string_view name, std::string_view value = "Yes")
    {
        // The stream is a temporary, so the file is closed and complete before the settings are
        // reloaded.
        std::ofstream(m_folder / "user.ini") << "[DatabaseOptions]\n" << name << " = " << value << '\n';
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
