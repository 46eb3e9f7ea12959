#pragma once

namespace plat {

// How many columns a text takes where all letters are equally wide: a Chinese character has two, and a mark on another
// character has none.
std::size_t countColumns(std::string_view utf8);

// Marks the gaps between texts that run from right to left, or programs would show the last column first.
void keepColumnsInOrder(std::string& line);

} // namespace plat
