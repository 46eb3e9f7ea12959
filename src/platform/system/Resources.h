#pragma once

namespace plat {

// Returns the bytes of a file in resources/ by its name there. The result is empty for an unknown name.
std::span<const std::byte> findResource(std::string_view name);

} // namespace plat
