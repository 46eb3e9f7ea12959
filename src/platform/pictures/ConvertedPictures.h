#pragma once

#include "platform/system/RecentResults.h"

namespace plat {

// Pictures in the form that a document needs.
class ConvertedPictures : public RecentResults<std::vector<std::byte>> {
public:
    using Bytes = std::vector<std::byte>;

    std::shared_ptr<const Bytes> add(std::span<const std::byte> source, const Options& options, Bytes&& result)
    {
        auto shared = std::make_shared<const Bytes>(std::move(result));
        RecentResults::add(source, options, shared, shared->size());
        return shared;
    }
};

} // namespace plat
