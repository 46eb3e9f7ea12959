#pragma once

namespace plat {

class File;

// Tells whether a file is still the one that was seen before, with the same content. All are 0 when there is none.
struct FileIdentity {
    std::uint64_t device = 0;
    std::uint64_t number = 0;
    std::int64_t size = 0;
    std::int64_t modified = 0; // nanoseconds
    std::int64_t changed = 0; // the same for its entry, whose time no program can put back as it can the other one

    static FileIdentity of(const std::string& nativePath);
    static FileIdentity of(const File&);
    bool operator==(const FileIdentity&) const = default;
};

} // namespace plat
