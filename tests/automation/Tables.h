#pragma once

#include "Commands.h"

// Compares a table of interfaces/ that tests measure. With NEW_TABLES=1 it is written anew.
inline void compareTable(const std::string& name, const std::string& about, const std::vector<std::string>& rows)
{
    std::string table = "# " + about + "\n# Written by tests/automation.\n\n";
    for (const std::string& row : rows)
        table += row + "\n";
    const std::string file = TABLES "/" + name;
    if (std::getenv("NEW_TABLES"))
        std::ofstream(file) << table;
    EXPECT_EQ(contentOf(file), table);
}
