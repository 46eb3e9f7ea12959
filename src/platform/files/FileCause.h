#pragma once

namespace plat {

// Why a file operation failed. The numbers are part of the engine's message numbers.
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

} // namespace plat
