#pragma once

#include "platform/com/Guid.h"
#include "platform/storage/StreamData.h"

namespace plat {

// The order in which the file format keeps names: shorter ones first, then by upper-case units.
struct ElementOrder {
    using is_transparent = void;
    bool operator()(std::u16string_view a, std::u16string_view b) const;
};

struct Folder;

// Either a stream or a storage.
struct Element {
    std::shared_ptr<StreamData> stream;
    std::shared_ptr<Folder> folder;
};

// What a storage holds.
struct Folder {
    std::map<std::u16string, Element, ElementOrder> elements;
    Guid classId;
    // Carried over from the file unread.
    std::uint32_t stateBits = 0;
    std::uint64_t created = 0;
    std::uint64_t modified = 0;

    // Returns an independent folder with the same content. Bytes are copied only when one of the two changes them.
    Folder copy() const;
};

} // namespace plat
