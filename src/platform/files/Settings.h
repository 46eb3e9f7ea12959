#pragma once

#include "platform/files/FileError.h"

// Settings are kept in two text files of sections and values, one of the user and one of the machine:
//
//   ; Where drive letters of stored paths lead
//   [Drives]
//   C = /srv/reports
//
// $XDG_CONFIG_HOME/PRODUCT/PROFILE.ini (else below ~/.config) and the first PRODUCT/PROFILE.ini in $XDG_CONFIG_DIRS
// (else /etc/xdg). The variable MOBELUX_SETTINGS names a folder that holds user.ini and machine.ini in their place.
//
// Sections and names compare without case. Texts come back exactly as written. A missing or damaged file reads as
// an empty one. Files are read again when they have changed, and all of this may be called from any thread.
namespace plat {

enum class SettingsRoot {
    user,
    machine,
    classes, // component classes: read from the user's file, then from the machine's; written to the user's
};

// Call this once, at the start of the program. The names are "mobelux" and "settings" until then.
void setSettingsLocation(std::u16string_view product, std::u16string_view profile);

std::u16string getUserSettingsFolder(); // empty if the user has none

// A key is a section; keys below it are named with "\" between. The text of a key itself has an empty name.
std::optional<std::u16string> readSetting(SettingsRoot root, std::u16string_view key, std::u16string_view name);
FileError writeSetting(SettingsRoot root, std::u16string_view key, std::u16string_view name, std::u16string_view text);

struct Setting {
    std::u16string name;
    std::u16string text;
};
bool settingsKeyExists(SettingsRoot root, std::u16string_view key); // or one below it does
FileError removeSettingsTree(SettingsRoot root, std::u16string_view key); // with all keys below

// The user's value, else the machine's. A value that doesn't fit into `capacity` units with its terminator counts as
// absent.
std::optional<std::u16string> readUserThenMachine(
    std::u16string_view key, std::u16string_view name, std::size_t capacity = SIZE_MAX);

// The user's value, else the machine's, else the default. Numbers are decimal; another text counts as absent.
std::u16string getProfileText(std::u16string_view section, std::u16string_view name, std::u16string_view fallback);
std::int32_t getProfileInt(std::u16string_view section, std::u16string_view name, std::int32_t fallback);
FileError putProfileText(std::u16string_view section, std::u16string_view name, std::u16string_view text);
FileError putProfileInt(std::u16string_view section, std::u16string_view name, std::int32_t value);

std::optional<std::int32_t> settingToInt(std::u16string_view text);

// Between these two calls, this thread checks only once whether another program has changed the files.
void beginSettingsCall();
void endSettingsCall();

} // namespace plat
