#pragma once

#include "formulas/userfunctions/UdfRecords.h"

// Returns the built-in host. It has no libraries, but it spells numbers.
const UdfHost& getBuiltInUdfHost();
// Loads the entry points of an installed host. Returns false if one is missing, but for those that spell numbers: then
// the built-in host spells them.
bool loadUdfHost(std::u16string_view path, UdfHost&);
