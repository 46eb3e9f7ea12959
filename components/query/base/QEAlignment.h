#pragma once

#include "ktlib/base/KTString.h"

// For each item of a former list its place in the present one, or none.
using QEPlaces = std::vector<std::optional<std::size_t>>;

// Finds the longest series of items that both lists have in the same order. Of several, the first is meant.
QEPlaces QEAlign(
    std::size_t formerSize, std::size_t presentSize, const std::function<bool(std::size_t, std::size_t)>& areSame);

// Finds the columns of a table or a command that may have changed since. Names decide, and their order where several
// have the same one, as those of "select * from customers join orders" may.
QEPlaces QEFollowColumns(std::span<const KTString> former, std::span<const KTString> present);
