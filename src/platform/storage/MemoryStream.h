#pragma once

#include "platform/storage/Storage.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace plat {

// A block of memory that several share and that may grow.
using MemoryBlock = std::shared_ptr<std::vector<std::byte>>;

// Reads and writes the block from its first byte on. Other holders of the block see what was written.
Ref<IStream> openMemoryStream(MemoryBlock block);

} // namespace plat
