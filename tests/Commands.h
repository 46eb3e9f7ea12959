#pragma once

#include "platform/files/ScratchFolder.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

// For tests that let outside programs judge what we write.

struct CommandResult {
    int status = -1;
    std::string output; // with what it wrote as errors
};

inline CommandResult runCommand(const std::string& command)
{
    CommandResult result;
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    char buffer[4096];
    while (std::size_t count = pipe ? std::fread(buffer, 1, sizeof buffer, pipe) : 0)
        result.output.append(buffer, count);
    if (pipe)
        result.status = WEXITSTATUS(pclose(pipe));
    return result;
}

// The output of a command that must succeed.
inline std::string outputOf(const std::string& command)
{
    CommandResult result = runCommand(command);
    EXPECT_EQ(result.status, 0) << command << "\n" << result.output;
    return result.output;
}

// As a database's literal x'...' wants it.
inline std::string hexOf(const std::string& bytes)
{
    std::string hex;
    for (unsigned char byte : bytes)
        hex += {"0123456789abcdef"[byte / 16], "0123456789abcdef"[byte % 16]};
    return hex;
}

inline std::string contentOf(const std::string& path)
{
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}
