// Gives a target the files of the folders named, in place of new inputs.

#include "Target.h"

#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <vector>

int main(int count, char** arguments)
{
    for (const char* folder : std::span(arguments, count).subspan(1)) {
        if (!std::filesystem::exists(folder))
            continue; // nothing was found yet
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            std::cout << entry.path() << std::endl;
            std::ifstream file(entry.path(), std::ios::binary);
            std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
            readInput(std::as_bytes(std::span(bytes)));
        }
    }
}
