/*
 * Reads settings from two roots, the machine's for defaults and the user's for the profile, and
 * gives the caller's fallback when there is no value.
 */
#include "ktlib/files/KTSettings.h"

#include "platform/files/Settings.h"

using plat::SettingsRoot;

static std::int32_t readInt(SettingsRoot root, const KTString& section, const KTString& name, std::int32_t fallback)
{
    std::optional<std::u16string> text = plat::readSetting(root, section, name);
    // The fallback serves both a missing setting and a text that settingToInt can't convert.
    return text ? plat::settingToInt(*text).value_or(fallback) : fallback;
}

std::int32_t GetAppDefaultInt(const KTString& section, const KTString& name, std::int32_t fallback)
{
    return readInt(SettingsRoot::machine, section, name, fallback);
}

KTString GetAppDefaultString(const KTString& section, const KTString& name, const KTString& fallback)
{
    return plat::readSetting(SettingsRoot::machine, section, name).value_or(fallback.string());
}

std::int32_t GetAppProfileInt(const KTString& section, const KTString& name, std::int32_t fallback)
{
    return readInt(SettingsRoot::user, section, name, fallback);
}
