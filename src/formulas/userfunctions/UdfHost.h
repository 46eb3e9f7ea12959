#pragma once

#include "formulas/userfunctions/UdfRecords.h"

#include <memory>
#include <string_view>

// Returns the built-in host. It has no libraries, but it spells numbers.
const UdfHost& getBuiltInUdfHost();
// Loads the entry points of an installed host. Returns false if one is missing, but for those that spell numbers: then
// the built-in host spells them.
bool loadUdfHost(std::u16string_view path, UdfHost&);

// A text that a host has handed out, with the function that frees it.
using UdfText = std::unique_ptr<char16_t, void (*)(char16_t*)>;
