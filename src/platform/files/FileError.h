#pragma once

#include "platform/files/FileCause.h"

#include <exception>

namespace plat {

// The result of a file operation: no cause means that it succeeded.
struct [[nodiscard]] FileError {
    FileCause cause = FileCause::none;
    int systemError = 0; // errno, 0 when the system had no part in it

    bool failed() const { return cause != FileCause::none; }
    static FileError fromSystem(int error);
    // Throws a FileException. For callers that would otherwise treat the file as missing.
    void throwIfTooManyOpenFiles(std::u16string_view path) const;
};

class FileException : public std::exception {
public:
    FileException() = default;
    FileException(FileCause why, int error, std::u16string name)
        : cause(why)
        , systemError(error)
        , fileName(std::move(name))
    {
    }
    const char* what() const noexcept override { return "file failure"; }

    FileCause cause = FileCause::none;
    int systemError = -1;
    std::u16string fileName;
};

} // namespace plat
