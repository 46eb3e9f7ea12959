#pragma once

#include "platform/files/FileCause.h"

namespace plat {

// The result of a file operation: no cause means that it succeeded.
struct [[nodiscard]] FileError {
    FileCause cause = FileCause::none;
    int systemError = 0; // errno, 0 when the system had no part in it

    bool failed() const { return cause != FileCause::none; }
    static FileError fromSystem(int error);
};

} // namespace plat
