/*
 * Writes the given text to a settings file in a scratch folder and points MOBELUX_SETTINGS to that
 * folder while the object lives.
 */
#pragma once

#include "platform/files/File.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"

#include <cstdlib>

// The machine's settings for one test, as the text of their file.
class MachineSettings {
public:
    explicit MachineSettings(const std::string& content)
    {
        (void)plat::replaceFile(m_folder / u"machine.ini", content);
        setenv("MOBELUX_SETTINGS", plat::toUtf8(m_folder.path).c_str(), 1);
        plat::setSettingsLocation(u"mobelux", u"settings");
    }
    MachineSettings(const MachineSettings&) = delete;
    MachineSettings& operator=(const MachineSettings&) = delete;
    ~MachineSettings()
    {
        // The variable goes before setSettingsLocation is called again, and the folder is deleted
        // only after this body.
        unsetenv("MOBELUX_SETTINGS");
        plat::setSettingsLocation(u"mobelux", u"settings");
    }

private:
    const ScratchFolder m_folder;
};
