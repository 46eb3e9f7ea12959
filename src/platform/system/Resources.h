#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace plat {

// The bytes of a file in resources/, by its name there; none for an unknown one.
std::span<const std::byte> findResource(std::string_view name);

} // namespace plat
