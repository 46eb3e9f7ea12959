#pragma once

#include "platform/com/Result.h"
#include "platform/files/FileCause.h"

#include <exception>

// The exceptions of this layer, which also uses std::bad_alloc. No exception may propagate out of an interface method.
namespace plat {

class OleException : public std::exception {
public:
    explicit OleException(HResult why)
        : result(why)
    {
    }
    const char* what() const noexcept override { return "interface failure"; }

    HResult result;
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

// Converts the exception that is being handled to a result, in the outermost catch block of an interface method.
HResult resultOfException();

} // namespace plat
