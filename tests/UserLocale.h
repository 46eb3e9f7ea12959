/*
 * Sets LC_ALL while an object lives, and reloads the locales after each change so that the
 * platform code notices it.
 */
#pragma once

#include "platform/locale/Locale.h"

#include <cstdlib>

// The user's locale for one test.
class UserLocale {
public:
    explicit UserLocale(const char* name)
    {
        setenv("LC_ALL", name, 1);
        plat::reloadLocales();
    }
    ~UserLocale()
    {
        unsetenv("LC_ALL");
        plat::reloadLocales();
    }
    UserLocale(const UserLocale&) = delete;
    UserLocale& operator=(const UserLocale&) = delete;
};
