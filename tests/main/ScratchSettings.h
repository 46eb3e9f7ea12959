/*
 * Points the program at a temporary folder with a user's and a machine's settings file for as long
 * as the object lives, and drops cached options on both ends.
 */
#pragma once

#include "main/OptionGroups.h"
#include "platform/files/File.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"

// Settings files of a test's own.
class ScratchSettings {
public:
    explicit ScratchSettings(std::string_view user = {}, std::string_view machine = {})
    {
        EXPECT_FALSE(plat::replaceFile(folder / u"user.ini", user).failed());
        EXPECT_FALSE(plat::replaceFile(folder / u"machine.ini", machine).failed());
        setenv("MOBELUX_SETTINGS", plat::toUtf8(folder.path).c_str(), 1);
        reload();
    }
    ~ScratchSettings()
    {
        unsetenv("MOBELUX_SETTINGS");
        reload();
    }

    ScratchFolder folder;

private:
    static void reload()
    {
        // The location comes first, so that groups read after the freeing use the new files.
        plat::setSettingsLocation(u"mobelux", u"settings");
        freeAllOptionGroups();
    }
};
