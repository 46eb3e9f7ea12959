#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <span>

// FUZZ_SEEDS=folder saves the input as an example for the fuzz target, in a folder of that target's name.
inline void keepSeed(const char* target, std::span<const std::byte> input)
{
    const char* root = std::getenv("FUZZ_SEEDS");
    if (!root)
        return;
    const std::string_view content(reinterpret_cast<const char*>(input.data()), input.size());
    const std::filesystem::path folder = std::filesystem::path(root) / target;
    std::filesystem::create_directories(folder);
    std::ofstream(folder / std::to_string(std::hash<std::string_view>()(content)), std::ios::binary) << content;
}
