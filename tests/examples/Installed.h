#pragma once

#include "Commands.h"

// The folder into which the engine was installed for the tests of this program.
inline std::string getInstallation()
{
    static const ScratchFolder folder;
    static const std::string log = outputOf("cmake --install " BUILD_FOLDER " --prefix " + folder.getPath());
    return folder.getPath();
}

// A command that prints the blocks of code in one language from a page of the documentation.
inline std::string printCodeOf(const std::string& page, const std::string& language)
{
    return "sed -n '/^```" + language + "$/,/^```$/{/^```/!p}' " SOURCE_FOLDER "/" + page;
}

// A command that compiles a host against the installed engine.
inline std::string compileHost(const std::string& source, const std::string& program)
{
    return "c++ " HOST_FLAGS " " + source + " -o " + program + " $(PKG_CONFIG_PATH=$(dirname $(find "
        + getInstallation() + " -name mobelux.pc)) pkg-config --cflags --libs mobelux)";
}
