#pragma once

#include <chrono>

// Starts a program directly, without a shell. It is searched for in PATH, and then in the system's sbin folders.
// Throws PluginError when it can't be started, reports a failure or is cancelled. One that still runs after `patience`
// is left running, and counts as a success.
void runProgram(std::vector<std::string> arguments, std::optional<int> inputDescriptor,
    std::optional<std::chrono::seconds> patience);
