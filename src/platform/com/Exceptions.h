#pragma once

#include "platform/com/Result.h"

#include <cstdint>
#include <exception>
#include <string>

// The exceptions of this layer. Memory that runs out is std::bad_alloc. None of them leaves an interface method.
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

// The numbers are part of the engine's message numbers.
enum class FileCause : std::int32_t {
    none = 0,
    general = 1,
    notFound = 2,
    badPath = 3,
    tooManyOpenFiles = 4,
    accessDenied = 5,
    invalidFile = 6,
    removeCurrentFolder = 7,
    folderFull = 8,
    badSeek = 9,
    hardware = 10,
    sharingViolation = 11,
    lockViolation = 12,
    diskFull = 13,
    endOfFile = 14,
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

// The result of the exception being handled, for the edge of an interface method.
HResult resultOfException();

} // namespace plat
