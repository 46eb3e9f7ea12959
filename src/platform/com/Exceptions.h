#pragma once

#include "platform/com/Result.h"
#include "platform/files/FileError.h"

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

// Converts the exception that is being handled to a result, in the outermost catch block of an interface method.
HResult resultOfException();

} // namespace plat
