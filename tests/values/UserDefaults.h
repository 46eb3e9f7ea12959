/*
 * Gives one test its own locale and a scratch folder for its settings, and undoes both when it is
 * destroyed.
 */
#pragma once

#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"
#include "values/RDDefaultFieldFormats.h"

// The user's locale and settings for one test, with the default formats that follow from them.
class UserDefaults {
public:
    struct Setting {
        const char16_t* name;
        const char16_t* value;
    };

    explicit UserDefaults(const char* locale, std::initializer_list<Setting> settings = {})
    {
        setenv("MOBELUX_SETTINGS", plat::toUtf8(m_folder.path).c_str(), 1);
        setenv("LC_ALL", locale, 1);
        plat::setSettingsLocation(u"mobelux", u"settings");
        for (const auto& [name, value] : settings)
            EXPECT_FALSE(plat::putProfileText(u"NewObject", name, value).failed());
        // Must come last: locales and default formats are kept once read, so earlier ones would
        // outlive the change.
        readLocaleAgain();
    }
    UserDefaults(const UserDefaults&) = delete;
    ~UserDefaults()
    {
        unsetenv("MOBELUX_SETTINGS");
        unsetenv("LC_ALL");
        plat::setSettingsLocation(u"mobelux", u"settings");
        readLocaleAgain();
    }

private:
    static void readLocaleAgain()
    {
        plat::reloadLocales();
        RDDefaultFieldFormats::releaseInstance();
    }

    // Destroyed after the destructor's body, when the settings no longer point to it.
    ScratchFolder m_folder;
};
