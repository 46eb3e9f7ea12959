#pragma once

#include "ktlib/base/KTString.h"

// Settings of the installation and of the user. Callers pass the installation's value as the default for the user's.
// Each call reads what the files hold now. Values outside of sections are read through platform/files/Settings.h.
std::int32_t GetAppDefaultInt(const KTString& section, const KTString& name, std::int32_t fallback);
KTString GetAppDefaultString(const KTString& section, const KTString& name, const KTString& fallback);
std::int32_t GetAppProfileInt(const KTString& section, const KTString& name, std::int32_t fallback);
