#pragma once

#include "Engine.h"

#include <optional>
#include <vector>

// What a report file needs before it runs: values for its parameters, and a logon.
struct Inputs {
    static constexpr const char* usage =
        R"(  --param NAME=VALUE    gives a parameter a value; repeat it for several values. Write 19.75 and 2026-12-31,
                        and a range as 10..19.75, 10.. or ..19.75
  --user NAME           logs on as this user, or with '' as the one that the report names. The password comes from the
                        variable MOBELUX_PASSWORD, and goes to the servers that the report names)";

    bool take(const std::string& option, const std::string& value); // false if it is no such option
    void giveTo(const Engine&, const Ref<IReport>&) const;

    std::vector<std::pair<std::string, std::string>> parameters;
    std::optional<std::string> user;
};

std::vector<Ref<IDatabaseTable>> getTables(const Engine&, IReport&);
